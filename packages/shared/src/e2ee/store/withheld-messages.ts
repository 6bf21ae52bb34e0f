import { ownEntry } from '../../values';
import type { ByChat, CryptoRecord } from '../crypto-record';
import { withoutPictures } from '../inline-image';
import { type ApplicationEvent, recordApplications } from '../message-actions';
import { type AcceptedApplication, withApplication } from './application-record';

type Incoming = Omit<AcceptedApplication, 'chatId'>;

/** Of one sender in one chat, as JSON: thousands of messages, and still little beside a history. */
const MOST_TEXT = 4 * 1024 * 1024;
const restLostText =
  'Nadri: отсюда и до сверки защитных кодов сообщения этого участника не сохранились, их было слишком много. Попросите отправить важное ещё раз.';

/**
 * The record with messages that may not be shown yet: their sender's account was reset, and nobody whom this device
 * believes has accepted the new keys. Throws if no history would take them.
 */
export function withhold(
  userId: string,
  record: CryptoRecord,
  chatId: string,
  messages: readonly Incoming[],
): CryptoRecord {
  const withheld = [...(ownEntry(record.withheldMessages, chatId) ?? [])];
  const places = new Map<string, SenderPlace>();
  const placeOf = ({ senderUserId }: ApplicationEvent) => {
    const place = places.get(senderUserId) ?? new SenderPlace();
    places.set(senderUserId, place);
    return place;
  };
  for (const event of withheld) placeOf(event).add(event);
  for (const message of messages) {
    const event = eventOf(userId, record, chatId, message);
    const kept = placeOf(event).fit(event);
    if (kept) withheld.push(kept);
  }
  return { ...record, withheldMessages: { ...record.withheldMessages, [chatId]: withheld } };
}

/** As a history would have it. */
function eventOf(
  userId: string,
  { id, publicKey, state }: CryptoRecord,
  chatId: string,
  message: Incoming,
): ApplicationEvent {
  const { applicationEventsByChat } = withApplication(
    userId,
    { id, publicKey, state },
    { chatId, ...message },
  );
  const [event] = ownEntry(applicationEventsByChat, chatId) ?? [];
  if (!event) throw new Error('SECURITY_APPLICATION_EVENT');
  return event;
}

/** Events never change. */
const lengths = new WeakMap<ApplicationEvent, number>();

function lengthOf(event: ApplicationEvent): number {
  const length = lengths.get(event) ?? JSON.stringify(event).length;
  lengths.set(event, length);
  return length;
}

/** What one sender takes of a chat's withheld messages. */
class SenderPlace {
  private length = 0;
  private isClosed = false;

  add(event: ApplicationEvent): void {
    this.length += lengthOf(event);
    this.isClosed ||= event.payload['isRestLost'] === true;
  }

  /**
   * What is kept of the event: no pictures where words may need the place, and at the end a notice to the user in place of all
   * that follow.
   */
  fit(event: ApplicationEvent): ApplicationEvent | undefined {
    if (this.isClosed) return undefined;
    let kept = event;
    if (this.length + lengthOf(kept) > MOST_TEXT / 2)
      kept = { ...event, payload: withoutPictures(event.payload) };
    if (this.length + lengthOf(kept) > MOST_TEXT) kept = noticeFor(event);
    this.add(kept);
    return kept;
  }
}

function noticeFor(event: ApplicationEvent): ApplicationEvent {
  const { contentVersion, clientEventId, messageId, chatId, senderUserId } = event.payload;
  const ids = { contentVersion, clientEventId, messageId, chatId, senderUserId };
  const text = { textSource: restLostText, contentFormat: 'plain' } as const;
  return { ...event, payload: { ...ids, kind: 'message', ...text, isRestLost: true } };
}

/** When the chat's first message was sent that is withheld. What others do to messages, nobody has to read. */
export function withheldSince(record: CryptoRecord, chatId: string): string | undefined {
  let first: string | undefined;
  for (const { payload, createdAt } of ownEntry(record.withheldMessages, chatId) ?? []) {
    if (payload.kind === 'message' && !(first && first <= createdAt)) first = createdAt;
  }
  return first;
}

/** Takes over what another device of the account withholds: once read, a message can't be decrypted again. */
export function mergeWithheld(
  userId: string,
  record: CryptoRecord,
  incoming: ByChat<ApplicationEvent[]>,
): void {
  for (const [chatId, messages] of Object.entries(incoming)) {
    const known = [record.withheldMessages, record.applicationEventsByChat].flatMap(
      (lists) => ownEntry(lists, chatId) ?? [],
    );
    const ids = new Set(known.map(({ payload }) => payload.clientEventId));
    const added = messages.filter(({ payload }) => !ids.has(payload.clientEventId));
    if (added.length) record.withheldMessages = withhold(userId, record, chatId, added).withheldMessages;
  }
}

/**
 * The same record, unless messages can be shown by now: those whose devices still belong to their senders, by `owners`,
 * and are not `undecided` any more.
 */
export function releaseWithheld(
  record: CryptoRecord,
  chatId: string,
  owners: Record<string, string>,
  undecided: readonly string[],
): CryptoRecord {
  const withheld = ownEntry(record.withheldMessages, chatId) ?? [];
  const isReleased = ({ senderDeviceId, senderUserId }: ApplicationEvent) =>
    ownEntry(owners, senderDeviceId) === senderUserId && !undecided.includes(senderDeviceId);
  const released = withheld.filter(isReleased);
  if (!released.length) return record;
  const { [chatId]: _, ...others } = record.withheldMessages!;
  const rest = withheld.filter((event) => !isReleased(event));
  const next = { ...record, withheldMessages: rest.length ? { ...others, [chatId]: rest } : others };
  // All at once: each time that events come in between others, the whole history is derived again.
  recordApplications(next, chatId, released, 'leave out');
  return next;
}
