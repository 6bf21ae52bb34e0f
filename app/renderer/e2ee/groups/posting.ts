import {
  createDeferredEnvelopes,
  type DeferredEnvelope,
  deferredEventDigest,
  MOST_DEFERRED_COPIES,
} from '@nadri/shared/e2ee/deferred-history';
import { b64, utf8 } from '@nadri/shared/e2ee/encoding';
import { DEFERRED_HISTORY_POLICY } from '@nadri/shared/e2ee/group-membership-policy';
import { withoutPictures } from '@nadri/shared/e2ee/inline-image';
import type { HeldSend, OfferedSend } from '@nadri/shared/e2ee/store/store-operations';
import type { Answers } from '../answer-memory';
import { activeDevices, type ChatCryptoState, type CryptoEvent, chatPath } from '../chat-records';
import type { DeviceLink } from '../device-link';
import type { Turn } from '../queues';
import { apiFailureStatus, isCryptoNetworkError } from '../transport-errors';
import {
  assertEventNotRefused,
  cancelledText,
  GroupMovedError,
  isConflict,
  MAX_CONFLICTS,
  pauseAfterConflict,
  resetAdmissionRequired,
} from './conflicts';
import type { GroupPolicy } from './group-policy';
import type { Groups } from './groups';
import type { Rosters } from './rosters';

/** Reads on in a chat in the midst of a send. */
interface Reader {
  /** Takes messages that have overtaken the send, without asking for anything. False when that doesn't suffice. */
  takeNews(chatId: string, events: readonly CryptoEvent[]): Promise<boolean>;
  /** Reads on whatever has happened in the chat. False when the message can't go out there for now. */
  catchUp(chatId: string): Promise<boolean>;
  /** Encrypts the message again and posts it. */
  resend(message: HeldSend, turn: Turn): Promise<void>;
}

/** Where the service has put an event. */
interface AcceptedPlace {
  sequence: number;
  createdAt: string;
}

/** What was in the way of a refused event. */
interface Overtaking {
  events: readonly CryptoEvent[];
  /** What was read for the refused event. */
  answers: Answers;
}

/** The chat has moved on: the event was not taken. */
export class TooLateError extends GroupMovedError {
  constructor(readonly overtaking?: Overtaking) {
    super();
  }
}

/** Somebody is to get copies who takes no part in the chat. */
const UNKNOWN_RECIPIENTS = 'SECURITY_DEFERRED_RECIPIENTS';
/** All copies go out with the message, in one request. If they would be longer, they lack the pictures of links. */
const LONGEST_COPIES = 4 * 1024 * 1024;

/** A message that was only overtaken by others costs fewer requests than one whose group has to be looked at again. */
const MAX_OVERTAKINGS = 4 * MAX_CONFLICTS;

/** Posts events to chats where others write, too. */
export class Posting {
  constructor(
    private readonly link: DeviceLink,
    private readonly groups: Groups,
    private readonly rosters: Rosters,
    private readonly policy: GroupPolicy,
    private readonly reader: Reader,
  ) {}

  /** `isRepeated` says that others were faster before. */
  async post(pending: OfferedSend, isRepeated: boolean): Promise<AcceptedPlace> {
    const { chatId } = pending;
    await this.assertNotPaused(pending);
    await this.rosters.assertContactSend(chatId);
    const copies = await this.link.withFittingAnswers(UNKNOWN_RECIPIENTS, () =>
      this.deferredEnvelopes(pending),
    );
    const event = eventOf(pending, copies);
    await this.assertNotPaused(pending);

    const answers = this.link.chatAnswers;
    // They may be faster again: what they have written is then here together with the refusal.
    const reading = isRepeated ? this.readAfter(pending).catch(() => []) : [];
    const post = () => this.policy.post<AcceptedPlace>(chatId, 'POST', `${chatPath(chatId)}/events`, event);
    try {
      return await post().catch((error) => {
        // Now and then a service denies for a moment what it has. Taken at its word, it would end a message with its files.
        if (apiFailureStatus(error) !== 404) throw error;
        return post();
      });
    } catch (error) {
      const isTooLate =
        isConflict(error) || (isCryptoNetworkError(error) && (await this.isPlaceTaken(pending)));
      if (!isTooLate) throw error;
      assertEventNotRefused(error);
      const read = await reading;
      const events = read.length ? read : await this.readAfter(pending);
      // The service may have the event already, although its response was lost.
      const own = await this.groups.findOwnEvent(pending, 'application', undefined, events);
      if (!own) throw new TooLateError(error instanceof GroupMovedError ? undefined : { events, answers });
      return own;
    }
  }

  /** The service may take from others what it does not take from here: nothing of theirs can be read while the event waits. */
  private async isPlaceTaken(pending: OfferedSend): Promise<boolean> {
    const events = await this.readAfter(pending).catch(() => []);
    return events.some(({ clientEventId }) => clientEventId !== pending.clientEventId);
  }

  private readAfter({ chatId, expectedSequence }: OfferedSend): Promise<CryptoEvent[]> {
    return this.groups.groupEvents(chatId, expectedSequence);
  }

  async acknowledge(
    { chatId, clientEventId }: Pick<HeldSend, 'chatId' | 'clientEventId'>,
    { sequence, createdAt }: AcceptedPlace,
  ): Promise<void> {
    await this.link.store.ack_send({ chatId, clientEventId, sequence, createdAt });
  }

  /** A message that has failed for good waits for its user; later ones go first. */
  private async assertNotPaused(pending: OfferedSend): Promise<void> {
    if (await this.isPaused(pending)) throw new Error(cancelledText);
  }

  async isPaused({ chatId, messageId }: Pick<OfferedSend, 'chatId' | 'messageId'>): Promise<boolean> {
    const { items } = await this.link.store.outbox_list();
    if (!Array.isArray(items)) throw new Error('Не удалось проверить сохранённую очередь отправки.');
    return items.some(
      (item) =>
        item.chatId === chatId && item.id === messageId && item.state === 'error' && item.retryable === false,
    );
  }

  /**
   * In a busy chat others may be first several times. What is still too late then stays set aside. Other chats don't wait
   * while this one is read.
   */
  async catchUpAndResend(message: HeldSend, refusal: TooLateError, turn: Turn): Promise<void> {
    const { chatId } = message;
    let { overtaking } = refusal;
    let [conflicts, overtakings] = [0, 0];
    while (conflicts < MAX_CONFLICTS && overtakings < MAX_OVERTAKINGS) {
      const isOvertaken = await turn.giveWay(this.takeNews(chatId, overtaking));
      try {
        const isReady = isOvertaken || (await turn.giveWay(this.reader.catchUp(chatId)));
        if (isReady) await this.reader.resend(message, turn);
        return;
      } catch (error) {
        if (!isConflict(error)) throw error;
        overtaking = error instanceof TooLateError ? error.overtaking : undefined;
        if (isOvertaken) {
          overtakings++;
          continue;
        }
        this.link.forgetAnswers();
        await pauseAfterConflict(++conflicts);
      }
    }
  }

  /** Whether nothing but messages was in the way: who is in the group and who may be has not changed by them. */
  private async takeNews(chatId: string, overtaking: Overtaking | undefined): Promise<boolean> {
    if (!overtaking) return false;
    this.link.recallAnswers(overtaking.answers);
    if (await this.reader.takeNews(chatId, overtaking.events)) return true;
    this.link.forgetAnswers();
    return false;
  }

  /** Copies for devices that will join later; the first list made for an event is the one that is always sent. */
  private async deferredEnvelopes(pending: OfferedSend): Promise<DeferredEnvelope[]> {
    const { chatId, clientEventId, bytes, expectedSequence, expectedEpoch } = pending;
    const state = await this.groups.requireGroupState(chatId);
    const { envelopes: bound } = await this.link.store.deferred_send_read({ chatId, clientEventId });
    if (bound) return bound;
    // Messages that have come since the state was read don't change it.
    const isCurrent = state.sequence <= expectedSequence && state.epoch === expectedEpoch;
    const envelopes =
      isCurrent && state.membershipPolicy === DEFERRED_HISTORY_POLICY
        ? await this.createDeferredEnvelopes(pending, state)
        : [];
    return (await this.link.store.deferred_send_bind({ chatId, clientEventId, bytes, envelopes })).envelopes;
  }

  private async createDeferredEnvelopes(
    pending: OfferedSend,
    state: ChatCryptoState,
  ): Promise<DeferredEnvelope[]> {
    const { chatId, clientEventId, bytes, payload, expectedSequence, expectedEpoch } = pending;
    const { rosters, allowed, undecided } = await this.rosters.groupDevices(chatId);
    const me = await this.link.identity();
    // Whoever gets no copy reads the chat from the time of the first one, or from when they come in.
    const deviceIds = state.deferredHistoryDeviceIds?.slice(0, MOST_DEFERRED_COPIES);
    if (deviceIds?.some((id) => undecided.has(id))) throw new Error(resetAdmissionRequired);
    const recipients = rosters
      .filter(({ canRead }) => canRead)
      .flatMap((roster) => activeDevices(roster).map(({ id }) => ({ userId: roster.userId, deviceId: id })))
      .filter(({ deviceId }) => deviceIds?.includes(deviceId) && Object.hasOwn(allowed, deviceId));
    if (recipients.length !== deviceIds?.length) throw new Error(UNKNOWN_RECIPIENTS);
    const context = {
      chatId,
      groupId: state.groupId,
      generation: state.generation,
      epoch: expectedEpoch,
      sequence: expectedSequence + 1,
      clientEventId,
      eventDigest: await deferredEventDigest(bytes),
      senderUserId: this.link.userId,
      senderDeviceId: me.id,
    };
    const isLong = utf8(JSON.stringify(payload)).length * recipients.length > LONGEST_COPIES;
    return createDeferredEnvelopes(
      context,
      isLong ? withoutPictures(payload) : payload,
      recipients,
      rosters,
      signTogether(async (bytes) => (await this.link.store.sign({ bytes })).signatures ?? []),
    );
  }
}

/**
 * On a desktop each request for signatures starts a process, and the account's store waits for it: texts that come while
 * others are being signed go together.
 */
function signTogether(sign: (texts: string[]) => Promise<string[]>): (text: Uint8Array) => Promise<string> {
  let running: Promise<unknown> = Promise.resolve();
  let next: { texts: string[]; signatures: Promise<string[]> } | undefined;
  return async (text) => {
    if (!next) {
      const texts: string[] = [];
      const signatures = running.then(() => {
        next = undefined;
        return sign(texts);
      });
      next = { texts, signatures };
      running = signatures.catch(() => {});
    }
    const { texts, signatures } = next;
    const place = texts.push(b64(text)) - 1;
    return (await signatures)[place]!;
  };
}

function eventOf(pending: OfferedSend, deferredEnvelopes: DeferredEnvelope[]): object {
  const { payload, bytes, clientEventId, expectedSequence, expectedEpoch, draftVersion } = pending;
  const routing = payload.chatId && {
    applicationKind: payload.kind,
    messageId: payload.messageId,
    targetMessageId: payload.targetMessageId ?? null,
    targetSequence: payload.targetSequence ?? null,
    moderation: !!payload.moderation,
  };
  return {
    kind: 'application',
    bytes,
    clientEventId,
    expectedSequence,
    expectedEpoch,
    deferredEnvelopes,
    ...(draftVersion && { draftVersion }),
    attachmentObjectIds: pending.attachmentObjectIds ?? [],
    ...routing,
  };
}
