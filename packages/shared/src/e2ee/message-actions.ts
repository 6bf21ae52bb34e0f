import { ownEntry } from '../values';
import { applicationFingerprint } from './application-fingerprint';
import { HistoryReplay, MAX_PAYLOAD_DEPTH, requireApplicationEvent } from './history-replay';
import type {
  ApplicationEvent,
  ApplicationPayload,
  ApplicationRouting,
  HistoryMessage,
  HistoryRecord,
} from './history-types';
import { MAX_INLINE_IMAGE_LENGTH } from './inline-image';

export { applicationFingerprint } from './application-fingerprint';
export type * from './history-types';

/**
 * The whole history of a chat: its base rows, changed by the events in sequence order. Events that their senders had no
 * right to change nothing, so that all devices with the same events show the same history.
 */
export function deriveHistory(
  chatId: string,
  base: readonly HistoryMessage[],
  events: readonly ApplicationEvent[],
): HistoryMessage[] {
  return replay(chatId, base, events).rows;
}

function replay(
  chatId: string,
  base: readonly HistoryMessage[],
  events: readonly ApplicationEvent[],
): HistoryReplay {
  const history = new HistoryReplay(chatId, structuredClone(base) as HistoryMessage[]);
  history.apply([...events].sort((first, second) => first?.sequence - second?.sequence));
  return history;
}

/**
 * Replays by the event list that they have applied, so that a new event only costs one step. A replay is used only
 * while the record contains exactly that list and its rows; otherwise the history is derived from the beginning.
 * Records must therefore be changed by replacing lists and rows, never in place.
 */
const replays = new WeakMap<
  readonly ApplicationEvent[],
  { replay: HistoryReplay; rows: readonly HistoryMessage[] }
>();

interface ChatHistory {
  base: HistoryMessage[];
  events: ApplicationEvent[];
  replay: HistoryReplay;
}

function openChat(record: HistoryRecord, chatId: string): ChatHistory {
  const events = ownEntry(record.applicationEventsByChat, chatId) ?? [];
  const rows = ownEntry(record.historyByChat, chatId) ?? [];
  const base = ownEntry(record.historyBaseByChat, chatId) ?? rows;
  const known = replays.get(events);
  if (known?.rows === rows) return { base, events, replay: known.replay };
  const opened = { replay: replay(chatId, base, events), rows };
  replays.set(events, opened);
  return { base, events, replay: opened.replay };
}

/**
 * Adds events to a chat of the record and derives its history. If this throws, the record is unchanged. Events that
 * contradict others are refused with all the rest, unless they are to be left out.
 */
export function recordApplications(
  record: HistoryRecord,
  chatId: string,
  incoming: readonly ApplicationEvent[],
  contradictions: 'refuse' | 'leave out' = 'refuse',
): void {
  if (chatId.startsWith('self:')) return;
  const chat = openChat(record, chatId);
  const added = selectNew(
    chat.replay,
    incoming.map((event) => completeOlderForm(event, chatId)),
    contradictions === 'refuse',
  );
  if (!added.length) return;

  const events = chat.events.concat(added);
  const continuesReplay = added.every(
    ({ sequence }, index) => sequence > (added[index - 1]?.sequence ?? chat.replay.lastSequence),
  );
  if (continuesReplay) chat.replay.apply(added);
  const next = continuesReplay ? chat.replay : replay(chatId, chat.base, events);
  replays.delete(chat.events);
  replays.set(events, { replay: next, rows: next.rows });

  record.historyBaseByChat = { ...record.historyBaseByChat, [chatId]: chat.base };
  record.applicationEventsByChat = { ...record.applicationEventsByChat, [chatId]: events };
  record.historyByChat = { ...record.historyByChat, [chatId]: next.rows };
}

function completeOlderForm(event: ApplicationEvent, chatId: string): ApplicationEvent {
  const { payload, senderUserId } = event;
  if (payload?.kind !== 'message' || payload.chatId) return event;
  return { ...event, payload: { ...payload, chatId, senderUserId } };
}

/**
 * The events that are new in the chat. If all must fit, one that has the id or sequence of another event is refused. If a
 * known event arrives with another text, the first text stays: its author may send different texts to devices that join
 * later, and this must not block the chat.
 */
function selectNew(
  history: HistoryReplay,
  incoming: readonly ApplicationEvent[],
  mustFit: boolean,
): ApplicationEvent[] {
  const added: ApplicationEvent[] = [];
  const addedByKey = new Map<string | number, ApplicationEvent>();
  for (const event of incoming) {
    const { payload, sequence } = event;
    const recorded =
      history.findRecorded(event) ?? addedByKey.get(payload?.clientEventId) ?? addedByKey.get(sequence);
    if (recorded) {
      requireApplicationEvent(
        !mustFit ||
          isSameEvent(recorded, event) ||
          applicationFingerprint(recorded) === applicationFingerprint(event),
      );
      continue;
    }
    added.push(event);
    addedByKey.set(payload?.clientEventId, event).set(sequence, event);
  }
  return added;
}

const isSameEvent = (first: ApplicationEvent, second: ApplicationEvent) =>
  first.payload.clientEventId === second.payload?.clientEventId &&
  first.sequence === second.sequence &&
  first.senderDeviceId === second.senderDeviceId &&
  first.senderUserId === second.senderUserId;

export function recordApplication(
  record: HistoryRecord,
  chatId: string,
  payload: ApplicationPayload,
  senderDeviceId: string,
  sequence: number,
  createdAt: string,
  senderUserId?: string,
): void {
  if (chatId.startsWith('self:')) return;
  const sender = senderUserId ?? payload?.senderUserId ?? '';
  recordApplications(record, chatId, [
    { payload, senderDeviceId, senderUserId: sender, sequence, createdAt },
  ]);
}

/**
 * Throws if the payload could not be recorded as the chat's next event; the record doesn't change. Own payloads are
 * checked before they are posted, because one that failed afterwards would block the account.
 */
export function assertApplicationFits(
  record: HistoryRecord,
  chatId: string,
  payload: ApplicationPayload,
  senderDeviceId: string,
  senderUserId: string,
): void {
  if (chatId.startsWith('self:')) return;
  const chat = openChat(record, chatId);
  const sequence = Math.max(chat.replay.lastSequence, 0) + 1;
  const event = { payload, senderDeviceId, senderUserId, sequence, createdAt: '' };
  const undo = chat.replay.apply([completeOlderForm(event, chatId)], true);
  undo();
}

/** Far more than applications write. The record stores many messages as one text, whose length engines limit. */
const MAX_PAYLOAD_LENGTH = 2 * 1024 * 1024;

/** Applications write nothing longer than a preview's picture. The window would stand still over a longer text. */
function isDrawable(value: unknown, depth = 0): boolean {
  if (typeof value === 'string') return value.length <= MAX_INLINE_IMAGE_LENGTH;
  return depth < MAX_PAYLOAD_DEPTH && Object.values(value ?? {}).every((one) => isDrawable(one, depth + 1));
}

/** Throws unless a decrypted payload can be shown and agrees with the service's unencrypted routing fields. */
export function assertApplicationBinding(payload: ApplicationPayload, routing: ApplicationRouting): void {
  requireApplicationEvent(
    payload && isDrawable(payload) && JSON.stringify(payload).length <= MAX_PAYLOAD_LENGTH,
  );
  if (!routing.applicationKind) {
    requireApplicationEvent(payload.kind === 'message');
    return;
  }
  requireApplicationEvent(
    payload.kind === routing.applicationKind &&
      payload.messageId === routing.messageId &&
      (payload.targetMessageId ?? null) === (routing.targetMessageId ?? null) &&
      (payload.targetSequence ?? null) === (routing.targetSequence ?? null) &&
      Boolean(payload.moderation) === Boolean(routing.moderation),
  );
}
