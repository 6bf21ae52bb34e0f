import type { OfferedCommit } from '@nadri/shared/e2ee/store/store-operations';
import { runInOrder } from '../coordination';
import type { DeviceLink } from '../device-link';
import { errorText } from '../transport-errors';
import type { ChatCryptoState } from './chat-records';
import { assertEventNotRefused, GroupMovedError, isConflict, isStuck } from './conflicts';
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
    const allowedMembers = offer.keyPackage ? await this.rosters.allowedMembers(chatId) : undefined;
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
    await this.retryPendingCommit();
  }

  /** Delivers the account's pending commit, whatever its chat; fails when the service refuses it. */
  retryPendingCommit(): Promise<void> {
    return runInOrder(this.link.coordination.commit, this.link.userId, () =>
      this.link.inOneTab('commit', () => this.retryPendingCommitUnlocked()),
    );
  }

  /** If somebody else was first, what the commit was for is decided again after catching up. */
  async deliverPendingCommit(): Promise<void> {
    try {
      await this.retryPendingCommit();
    } catch (error) {
      if (!isConflict(error)) throw error;
    }
  }

  private async retryPendingCommitUnlocked(): Promise<void> {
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
        await this.link.request('POST', `${this.groups.groupPath(chatId)}/welcomes`, welcome, true);
      }
      await this.acknowledgeCommit(pending, accepted);
    } catch (error) {
      if (!(await this.groups.isChatLost(chatId, error))) throw error;
      await this.link.store.abort_commit({ chatId, clientEventId });
    }
  }

  /**
   * Whose keys a commit contains was verified as it was prepared. When a participant has changed identity since, the
   * service refuses it for its outdated rosters: it must not stay and hold up all chats.
   */
  private async checkParticipants(chatId: string): Promise<void> {
    try {
      await this.rosters.checkChatRosters(chatId);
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
