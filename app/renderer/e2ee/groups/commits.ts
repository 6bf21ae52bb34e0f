import type { AllowedDevices, OfferedCommit } from '@nadri/shared/e2ee/store/store-operations';
import type { ChatCryptoState } from '../chat-records';
import type { DeviceLink } from '../device-link';
import type { Turn } from '../queues';
import { apiFailureStatus, errorText } from '../transport-errors';
import { assertEventNotRefused, GroupMovedError, isConflict, isStuck, untrustedLeaf } from './conflicts';
import type { AcceptedEvent, Groups } from './groups';
import type { Rosters } from './rosters';

export type CommitOffer = Pick<OfferedCommit, 'membershipAction' | 'targetDeviceId'> &
  Partial<Pick<OfferedCommit, 'refreshWelcomeId' | 'keyPackageId'>> & { keyPackage?: string };

interface Outcome {
  accepted?: AcceptedEvent | undefined;
  /** Why the service will never take it. */
  refusal?: unknown;
}

const REFUSED_STATUSES = new Set([400, 403]);

const isRefused = (error: unknown): boolean =>
  isConflict(error) || REFUSED_STATUSES.has(apiFailureStatus(error) ?? 0);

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
    // Prepared within the turn: before it, another chat would set the change aside.
    await this.inTurn(chatId, async (turn) => {
      await this.deliverIfFirst(chatId, turn);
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
      await this.deliver(chatId, turn);
    });
  }

  private async devicesToLetIn(chatId: string, { targetDeviceId }: CommitOffer): Promise<AllowedDevices> {
    const { allowed, undecided } = await this.rosters.groupDevices(chatId);
    if (undecided.has(targetDeviceId)) throw new Error(untrustedLeaf);
    return allowed;
  }

  private inTurn<T>(chatId: string, step: (turn: Turn) => Promise<T>): Promise<T> {
    return this.link.inTurn(this.link.coordination.commit, chatId, step, 'commit');
  }

  /** Goes on with the change that the chat has on its way. Fails when the service refuses it. */
  retryPendingCommit(chatId: string): Promise<void> {
    return this.inTurn(chatId, (turn) => this.deliver(chatId, turn));
  }

  deliverPendingCommit(chatId: string): Promise<void> {
    return this.inTurn(chatId, (turn) => this.deliverIfFirst(chatId, turn));
  }

  /** If somebody else was first, what the commit was for is decided again after catching up. */
  private async deliverIfFirst(chatId: string, turn: Turn): Promise<void> {
    try {
      await this.deliver(chatId, turn);
    } catch (error) {
      if (!isConflict(error)) throw error;
    }
  }

  /** Puts the message that the chat has set aside back in the account's place. */
  takeUp(chatId: string): Promise<void> {
    return this.inTurn(chatId, async () => {
      await this.makeRoomFor(chatId);
      await this.link.store.take_up({ chatId });
    });
  }

  /** In the account's place: another chat's change waits with that chat from now on, this one's is returned. */
  private async makeRoomFor(chatId: string): Promise<OfferedCommit | null> {
    const { pending } = await this.link.store.pending_commit();
    if (!pending || pending.chatId === chatId) return pending;
    await this.setAside(pending);
    return null;
  }

  private async setAside({ chatId, clientEventId }: OfferedCommit): Promise<void> {
    await this.link.store.set_aside({ chatId, clientEventId });
  }

  private async deliver(chatId: string, turn: Turn): Promise<void> {
    const takeUp = () => this.link.store.take_up({ chatId });
    let pending = await this.makeRoomFor(chatId);
    if (!pending) {
      ({ pending } = await this.link.store.pending_commit({ chatId }));
      if (!pending) return;
      await takeUp();
    }
    const commit = pending;
    const setAside = () => this.setAside(commit);
    let outcome: Outcome;
    try {
      outcome = await turn.giveWay(this.post(commit), setAside, takeUp);
    } catch (error) {
      // The service may have accepted it.
      await setAside();
      throw error;
    }
    if (outcome.accepted) return this.acknowledgeCommit(commit, outcome.accepted);
    await this.link.store.abort_commit({ chatId, clientEventId: commit.clientEventId });
    throw outcome.refusal;
  }

  private async post(pending: OfferedCommit): Promise<Outcome> {
    const { chatId, welcome: bytes, targetDeviceId: recipientDeviceId } = pending;
    if (chatId !== this.groups.selfChatId) await this.checkParticipants(chatId);
    const outcome = await this.postCommit(pending);
    if (bytes && outcome.accepted) {
      const { sequence, epoch } = outcome.accepted;
      const welcome = { recipientDeviceId, epoch, sequence, bytes };
      const path = `${this.groups.groupPath(chatId)}/welcomes`;
      // Whether more is to be changed is decided next.
      if (chatId !== this.groups.selfChatId) this.groups.askAhead(chatId);
      await this.link.signedRequest('POST', path, welcome).catch((error) => {
        // The change itself has been accepted. Whoever lacks a welcome asks to be let in again.
        if (!isRefused(error)) throw error;
      });
    }
    return outcome;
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

  private async postCommit(pending: OfferedCommit): Promise<Outcome> {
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
      const path = `${this.groups.groupPath(chatId)}/events`;
      return { accepted: await this.link.signedRequest<AcceptedEvent>('POST', path, event) };
    } catch (error) {
      if (!isRefused(error)) throw error;
      assertEventNotRefused(error);
      // An earlier post may have been accepted although its response was lost.
      return { accepted: await this.groups.findOwnEvent(pending, 'commit'), refusal: error };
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
