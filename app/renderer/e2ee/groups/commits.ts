import type { AllowedDevices, OfferedCommit } from '@nadri/shared/e2ee/store/store-operations';
import { runInOrder } from '../coordination';
import type { DeviceLink } from '../device-link';
import { errorText } from '../transport-errors';
import type { ChatCryptoState } from './chat-records';
import { assertEventNotRefused, GroupMovedError, isConflict, isStuck, untrustedLeaf } from './conflicts';
import type { AcceptedEvent, Groups } from './groups';
import type { Rosters } from './rosters';

export type CommitOffer = Pick<OfferedCommit, 'membershipAction' | 'targetDeviceId'> &
  Partial<Pick<OfferedCommit, 'refreshWelcomeId' | 'keyPackageId'>> & { keyPackage?: string };

/** Changes a group and informs the service, one change of the account at a time. */
export class Commits {
  constructor(
    private readonly link: DeviceLink,
    private readonly groups: Groups,
    private readonly rosters: Rosters,
  ) {}

  /**
   * Changes the group and informs the service. `basis` is the state that the change was decided on; conflicts mean that
   * somebody else has changed the group first.
   */
  async commit(
    chatId: string,
    offer: CommitOffer,
    expectedRosterVersions: Record<string, number>,
    basis?: Pick<ChatCryptoState, 'epoch'>,
  ): Promise<void> {
    const local = await this.groups.localCheckpoint(chatId);
    const expectedEpoch = (basis ?? local).epoch;
    const allowedMembers = offer.keyPackage ? await this.devicesToLetIn(chatId, offer) : undefined;
    try {
      await this.link.store.prepare_commit({
        chatId,
        ...offer,
        allowedMembers,
        expectedSequence: local.sequence,
        expectedEpoch,
        expectedRosterVersions,
        clientEventId: crypto.randomUUID(),
      });
    } catch (error) {
      if ((await this.groups.localCheckpoint(chatId)).epoch !== expectedEpoch) throw new GroupMovedError();
      throw error;
    }
    await this.retryPendingCommit(chatId);
  }

  private async devicesToLetIn(chatId: string, { targetDeviceId }: CommitOffer): Promise<AllowedDevices> {
    const { allowed, undecided } = await this.rosters.groupDevices(chatId);
    if (undecided.has(targetDeviceId)) throw new Error(untrustedLeaf);
    return allowed;
  }

  /** What another chat finds between two turns, it may set aside. */
  private inTurn<T>(step: () => Promise<T>): Promise<T> {
    return runInOrder(this.link.coordination.commit, this.link.userId, () =>
      this.link.inOneTab('commit', step),
    );
  }

  /**
   * Delivers the account's pending commit, whatever its chat. Fails when the service refuses that of the given chat; that of
   * any other one is set aside then.
   */
  retryPendingCommit(chatId: string): Promise<void> {
    return this.inTurn(() => this.retryPendingCommitUnlocked(chatId));
  }

  deliverPendingCommit(chatId: string): Promise<void> {
    return this.inTurn(() => this.deliverPendingUnlocked(chatId));
  }

  /** If somebody else was first, what the commit was for is decided again after catching up. */
  private async deliverPendingUnlocked(chatId: string): Promise<void> {
    try {
      await this.retryPendingCommitUnlocked(chatId);
    } catch (error) {
      if (!isConflict(error)) throw error;
    }
  }

  /** Puts what was set aside in the chat back in its place, and delivers it if it is a commit. Returns whether there was anything. */
  takeUp(chatId: string): Promise<boolean> {
    return this.inTurn(async () => {
      await this.deliverPendingUnlocked(chatId);
      const { takenUp } = await this.link.store.take_up({ chatId });
      if (takenUp) await this.deliverPendingUnlocked(chatId);
      return takenUp;
    });
  }

  private async retryPendingCommitUnlocked(askingChatId: string): Promise<void> {
    const { pending } = await this.link.store.pending_commit();
    if (!pending) return;
    const { chatId, clientEventId } = pending;
    try {
      if (chatId !== this.groups.selfChatId) await this.checkParticipants(chatId);
      const accepted = await this.postCommit(pending);
      if (pending.welcome) {
        const { sequence, epoch } = accepted;
        const welcome = {
          recipientDeviceId: pending.targetDeviceId,
          epoch,
          sequence,
          bytes: pending.welcome,
        };
        const path = `${this.groups.groupPath(chatId)}/welcomes`;
        await this.link.request('POST', path, welcome, true).catch((error) => {
          // The change itself has been accepted. Whoever lacks a welcome asks to be let in again.
          if (!isConflict(error)) throw error;
        });
      }
      await this.acknowledgeCommit(pending, accepted);
    } catch (error) {
      // The service may have accepted it, and the account may get the chat back.
      if (await this.groups.isChatLost(chatId, error)) {
        await this.link.store.set_aside({ chatId, clientEventId });
      } else if (!(await this.groups.setAside(pending, askingChatId))) throw error;
    }
  }

  /**
   * Whose keys a commit contains was verified as it was prepared. When a participant has changed identity since, the
   * service refuses it for its outdated rosters: it must not stay and hold up all chats.
   */
  private async checkParticipants(chatId: string): Promise<void> {
    try {
      await this.rosters.groupDevices(chatId);
    } catch (error) {
      if (!isStuck(error)) throw error;
    }
  }

  private async postCommit(pending: OfferedCommit): Promise<AcceptedEvent> {
    const { chatId, clientEventId, bytes, expectedSequence, expectedEpoch, expectedRosterVersions } = pending;
    const versions =
      chatId === this.groups.selfChatId
        ? { expectedRosterVersion: expectedRosterVersions?.[this.link.userId] }
        : { expectedRosterVersions };
    const event = {
      kind: 'commit',
      membershipAction: pending.membershipAction,
      bytes,
      clientEventId,
      expectedSequence,
      expectedEpoch,
      targetDeviceId: pending.targetDeviceId,
      keyPackageId: pending.keyPackageId,
      refreshWelcomeId: pending.refreshWelcomeId,
      ...versions,
    };
    try {
      return await this.link.request('POST', `${this.groups.groupPath(chatId)}/events`, event, true);
    } catch (error) {
      if (!isConflict(error)) throw error;
      assertEventNotRefused(error);
      // An earlier post may have been accepted although its response was lost.
      const own = await this.groups.findOwnEvent(pending, 'commit');
      if (own) return own;
      await this.link.store.abort_commit({ chatId, clientEventId });
      throw error;
    }
  }

  private async acknowledgeCommit(
    { chatId, clientEventId }: OfferedCommit,
    accepted: AcceptedEvent,
  ): Promise<void> {
    const { sequence, epoch, createdAt } = accepted;
    try {
      await this.link.store.ack_commit({ chatId, clientEventId, sequence, epoch, createdAt });
    } catch (error) {
      if (!errorText(error).includes('Pending Commit mismatch')) throw error;
      const { pending } = await this.link.store.pending_commit();
      const isDone = !pending && (await this.groups.localCheckpoint(chatId)).sequence >= sequence;
      if (!isDone) throw error;
    }
  }
}
