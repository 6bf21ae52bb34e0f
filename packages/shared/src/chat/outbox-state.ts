/*
 * Keeps messages to be sent in one JSON document and reads or changes it through four named
 * operations. A put adds a waiting item, patches record how delivery went, and an accepted item is
 * final. Accepted items leave in two ways: a put keeps only the last ones stored, and dropAccepted
 * removes more when the document's text is too large. Operations check their input before they
 * change anything, so one that throws leaves the state as it was. Put and patch return the stored
 * object itself, by which dropAccepted recognises the item it must keep.
 */
import { isLooseId, matches } from '../e2ee/identifiers';
import { isPlainRecord } from '../values';
import { copyJson, type ProtectedJsonCodec } from './protected-json-state';
import { isSendFailureCode, type SendFailureCode } from './send-failure';

export interface OutboxItem {
  id: string;
  clientEventId: string;
  /** "chat:" and a chat id, or "direct:" and the id of a user without a chat so far. */
  route: string;
  chatId?: string;
  targetUserId?: string;
  text: string;
  /** The content of the composer. */
  sourceText: string;
  contentFormat: 'plain' | 'markdown';
  createdAt: string;
  /**
   * Taken from nextOrder when the item is first stored; a value sent by the caller is overwritten.
   */
  order: number;
  state: 'waiting' | 'error' | 'accepted';
  draftMutationId?: string;
  draftStorage?: 'legacy' | 'protected';
  draftVersion?: { revision: number; mutationId: string };
  messageData?: {
    linkPreviewDisabled?: boolean;
    mentions?: unknown[];
    reply?: { messageId: string; quote: unknown };
  };
  serverMessageId?: string;
  error?: string;
  failureCode?: SendFailureCode;
  retryable?: boolean;
  /** The item was returned to delivery once after a deferred key update. */
  deferredRekeyRecoveryAttempted?: true;
}

export interface OutboxState {
  version: 1;
  /**
   * Only grows, so the number of a removed item is not given out again.
   */
  nextOrder: number;
  /** In the order in which they were first stored. */
  items: OutboxItem[];
}

export const outboxOps = ['outbox_list', 'outbox_put', 'outbox_patch', 'outbox_remove'] as const;

/** More than this the service takes of no message. */
export const MAX_MESSAGE_LENGTH = 100_000;
/**
 * Items in the error state count as well as waiting ones.
 */
const MAX_UNCONFIRMED_ITEMS = 1000;
/** Accepted items are kept for a while, so that the page can match them with messages of the history. */
const MAX_ACCEPTED_ITEMS = 128;
const ROUTE = /^(?:chat|direct):[0-9a-f-]{36}$/i;
const STATES: readonly unknown[] = ['waiting', 'error', 'accepted'];
/**
 * Text, route and the other compared content are absent on purpose of the check in hasSameContent:
 * a repeated put must still match what was first stored.
 */
const PATCHABLE_FIELDS = [
  'state',
  'error',
  'failureCode',
  'retryable',
  'chatId',
  'serverMessageId',
  'deferredRekeyRecoveryAttempted',
];

export function emptyOutbox(): OutboxState {
  return { version: 1, nextOrder: 1, items: [] };
}

export function updateOutbox(state: OutboxState, op: string, input: unknown): unknown {
  if (state?.version !== 1 || !Array.isArray(state.items)) throw new Error('Повреждена очередь отправки.');
  const { item, id, patch } = (input ?? {}) as Record<string, unknown>;
  if (op === 'outbox_list') return { items: state.items };
  if (op === 'outbox_put') return { item: putItem(state, item) };
  if (op === 'outbox_patch' && typeof id === 'string') return { item: patchItem(state, id, patch) };
  if (op === 'outbox_remove' && typeof id === 'string') return { removed: removeItem(state, id) };
  // Also reached by a patch or removal whose id is not a string.
  throw new Error('Invalid outbox operation');
}

/**
 * A repeated put with the same content returns the stored item in its present state, so a caller
 * can retry without creating a duplicate. The lookup therefore comes before the limit: a retry
 * must succeed even when the queue is full.
 */
function putItem(state: OutboxState, value: unknown): OutboxItem {
  if (!isNewItem(value)) throw new Error('Некорректное сообщение в очереди.');
  const stored = state.items.find((item) => item.id === value.id);
  if (stored) {
    if (!hasSameContent(stored, value)) throw new Error('SECURITY_OUTBOX_ID_REUSED');
    return stored;
  }
  const unconfirmed = state.items.filter((item) => item.state !== 'accepted').length;
  if (unconfirmed >= MAX_UNCONFIRMED_ITEMS) {
    throw new Error('Очередь заполнена. Дождитесь отправки сообщений.');
  }
  // order and state follow the spread so that they override whatever the caller sent.
  const item: OutboxItem = { ...copyJson(value), order: state.nextOrder, state: 'waiting' };
  state.nextOrder += 1;
  // The negative end leaves out the last 128: of 129 accepted items this gives the first, of 128
  // or fewer none.
  const surplus = new Set(acceptedItems(state).slice(0, -MAX_ACCEPTED_ITEMS));
  state.items = [...state.items.filter((kept) => !surplus.has(kept)), item];
  return item;
}

const acceptedItems = (state: OutboxState) => state.items.filter((item) => item.state === 'accepted');

/**
 * order and state are not checked, because putItem sets both itself.
 */
function isNewItem(value: unknown): value is OutboxItem {
  const item = (value ?? {}) as Partial<Record<keyof OutboxItem, unknown>>;
  return (
    isLooseId(item.id) &&
    isLooseId(item.clientEventId) &&
    matches(ROUTE, item.route) &&
    isTextWithin(item.text) &&
    item.text.length > 0 &&
    isTextWithin(item.sourceText) &&
    (item.contentFormat === 'plain' || item.contentFormat === 'markdown') &&
    typeof item.createdAt === 'string' &&
    !Number.isNaN(Date.parse(item.createdAt))
  );
}

function isTextWithin(value: unknown): value is string {
  // Counts UTF-16 units, not bytes, so a text within this limit can take several times as many
  // bytes in the document.
  return typeof value === 'string' && value.length <= MAX_MESSAGE_LENGTH;
}

/**
 * messageData is compared as JSON text, so the same members in another order count as different;
 * two absent values are equal.
 */
function hasSameContent(first: OutboxItem, second: OutboxItem): boolean {
  return (
    first.text === second.text &&
    first.route === second.route &&
    first.clientEventId === second.clientEventId &&
    first.contentFormat === second.contentFormat &&
    JSON.stringify(first.messageData) === JSON.stringify(second.messageData)
  );
}

function patchItem(state: OutboxState, id: string, patch: unknown): OutboxItem {
  const item = state.items.find((candidate) => candidate.id === id);
  if (!item) throw new Error('Сообщение отсутствует в очереди.');
  if (!isPlainRecord(patch)) {
    throw new Error('Invalid outbox update');
  }
  // An undefined value means "not given"; left in, Object.assign would erase the stored one. Null
  // stays and is treated as a value.
  const changes = Object.fromEntries(Object.entries(patch).filter(([, value]) => value !== undefined));
  if (!Object.keys(changes).every((field) => PATCHABLE_FIELDS.includes(field))) {
    throw new Error('Invalid outbox update');
  }
  const { failureCode, deferredRekeyRecoveryAttempted, state: nextState, chatId } = changes;
  if (failureCode !== undefined && !isSendFailureCode(failureCode)) {
    throw new Error('Invalid send failure code');
  }
  if (deferredRekeyRecoveryAttempted !== undefined && deferredRekeyRecoveryAttempted !== true) {
    throw new Error('Invalid deferred recovery marker');
  }
  if (nextState !== undefined && !STATES.includes(nextState)) throw new Error('Invalid outbox state');
  if (chatId !== undefined && !isLooseId(chatId)) throw new Error('Invalid outbox chat');

  // A late "waiting" or "error" must not cause a delivered message to be sent again, so the entire
  // patch is ignored. One without a state, or with "accepted" again, is applied.
  const reopensAccepted = item.state === 'accepted' && nextState !== undefined && nextState !== 'accepted';
  return reopensAccepted ? item : Object.assign(item, copyJson(changes));
}

/** For a cancelled message. An accepted one stays; returns whether none is left. */
function removeItem(state: OutboxState, id: string): boolean {
  state.items = state.items.filter((item) => item.id !== id || item.state === 'accepted');
  // An unknown id also gives true, so a removal can be repeated.
  return !state.items.some((item) => item.id === id);
}

/** Long messages can fill the document before the limit on their number applies; delivered ones are removed first. */
function dropAccepted(state: OutboxState, bytes: number, result: unknown): void {
  // Results of put and patch carry the item; a removal has none, so nothing is spared then.
  const changed = (result as { item?: OutboxItem }).item;
  const dropped = new Set<OutboxItem>();
  let freed = 0;
  for (const item of acceptedItems(state)) {
    // Oldest items go first, and no more than needed. If they run out early, encodeProtectedJson
    // finds the text still too large and throws.
    if (freed >= bytes) break;
    if (item === changed) continue;
    dropped.add(item);
    // The extra byte is the comma between array members.
    freed += new TextEncoder().encode(JSON.stringify(item)).length + 1;
  }
  state.items = state.items.filter((item) => !dropped.has(item));
}

export const outboxCodec: ProtectedJsonCodec<OutboxState> = {
  namespace: 'outbox',
  readOp: 'outbox_list',
  empty: emptyOutbox,
  update: updateOutbox,
  makeRoom: dropAccepted,
};
