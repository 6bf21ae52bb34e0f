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
    const allowedMembers = offer.keyPackage ? await this.devicesToLetIn(chatId, offer) : undefined;
    // In one turn: what was prepared before it, another chat would set aside.
    await this.inTurn(async () => {
      await this.deliverIfFirst(chatId);
      const local = await this.groups.localCheckpoint(chatId);
      const expectedEpoch = (basis ?? local).epoch;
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
      await this.deliver(chatId);
    });
  }

  private async devicesToLetIn(chatId: string, { targetDeviceId }: CommitOffer): Promise<AllowedDevices> {
    const { allowed, undecided } = await this.rosters.groupDevices(chatId);
    if (undecided.has(targetDeviceId)) throw new Error(untrustedLeaf);
    return allowed;
  }

  private inTurn<T>(step: () => Promise<T>): Promise<T> {
    return runInOrder(this.link.coordination.commit, this.link.userId, () =>
      this.link.inOneTab('commit', step),
    );
  }

  /** Goes on with the change that the chat has on its way. Fails when the service refuses it. */
  retryPendingCommit(chatId: string): Promise<void> {
    return this.inTurn(() => this.deliver(chatId));
  }

  deliverPendingCommit(chatId: string): Promise<void> {
    return this.inTurn(() => this.deliverIfFirst(chatId));
  }

  /** If somebody else was first, what the commit was for is decided again after catching up. */
  private async deliverIfFirst(chatId: string): Promise<void> {
    try {
      await this.deliver(chatId);
    } catch (error) {
      if (!isConflict(error)) throw error;
    }
  }

  /** Puts what was set aside in the chat back in its place, and delivers it if it is a commit. */
  takeUp(chatId: string): Promise<void> {
    return this.inTurn(async () => {
      await this.deliverIfFirst(chatId);
      const { takenUp } = await this.link.store.take_up({ chatId });
      if (takenUp) await this.deliverIfFirst(chatId);
    });
  }

  /** Whatever a killed application has left in the account's place waits with its chat from now on. */
  makeRoom(): Promise<unknown> {
    return this.inTurn(() => this.inPlace());
  }

  /** That of another chat is set aside with it. */
  private async inPlace(chatId?: string): Promise<OfferedCommit | null> {
    const { pending } = await this.link.store.pending_commit();
    if (!pending || pending.chatId === chatId) return pending;
    await this.setAside(pending);
    return null;
  }

  private async setAside({ chatId, clientEventId }: OfferedCommit): Promise<void> {
    await this.link.store.set_aside({ chatId, clientEventId });
  }

  private async deliver(chatId: string): Promise<void> {
    const pending = await this.inPlace(chatId);
    if (!pending) return;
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
      // Unless it was taken back: the service may have accepted it.
      await this.setAside(pending);
      throw error;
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
