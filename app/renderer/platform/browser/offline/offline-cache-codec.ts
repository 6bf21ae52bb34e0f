/*
 * Defines the JSON document kept for one account so that its chats can be read without a
 * connection, together with the operations that change it. `invokeProtectedJsonStore` hands the
 * decrypted document, or `empty()`, to `update`, whose helpers change that same object in place.
 * `update` checks the shape, drops what has expired, applies the operation and then evicts chats
 * until both limits hold. An error at any of these steps leaves the stored document as it was,
 * because the store writes only after `update` has returned.
 */
import type { Chat, User } from '@nadri/api-client';
import type { ProtectedJsonCodec } from '@nadri/shared/chat/protected-json-state';
import { isLooseId } from '@nadri/shared/e2ee/identifiers';
import { isPlainRecord } from '@nadri/shared/values';

/** Where somebody stopped reading a chat. */
export interface ReadingPosition {
  /** The first message that is not wholly above the view. */
  readonly messageId: string;
  /** Pixels from the top of the view to that message. */
  readonly offset: number;
  readonly atEnd: boolean;
}

export interface SavedChat {
  /**
   * Expiry and eviction both go by this time. Only `open` renews it; saving a position does not
   * prolong a chat's stay.
   */
  openedAt: number;
  chat: Pick<Chat, 'id' | 'type' | 'title' | 'directUserId' | 'unreadCount'> & {
    cryptoMode: 'e2ee_required';
  };
  position?: ReadingPosition;
}

export type RetentionDays = 1 | 7 | 30;

/** What a start without a connection needs besides the protected store. */
export interface OfflineChatCache {
  version: 1;
  days: RetentionDays;
  user: Partial<User> | null;
  /** This device, as the account's list of devices had it when the user was verified. */
  trustedDeviceId: string | null;
  /**
   * 0 before any verification, which counts as expired under each retention.
   */
  verifiedAt: number;
  entries: Record<string, SavedChat>;
}

export const MAX_SAVED_CHATS = 100;
export const MAX_OFFLINE_CACHE_BYTES = 1024 * 1024;

const DAY_MS = 86_400_000;
const MAX_OFFSET = 100_000;

/**
 * Counts UTF-8 bytes, not characters: a Cyrillic letter in a title takes two.
 */
const offlineCacheBytes = (cache: OfflineChatCache) => new TextEncoder().encode(JSON.stringify(cache)).length;

const isRetention = (days: unknown): days is RetentionDays => days === 1 || days === 7 || days === 30;

/**
 * The store writes back after a `read`, so expired entries leave the disk as well. A `peek` gives
 * the same view without writing.
 */
export const offlineCacheCodec: ProtectedJsonCodec<OfflineChatCache> = {
  namespace: 'offline-chat-cache',
  readOp: 'peek',
  empty: () => ({ version: 1, days: 7, user: null, trustedDeviceId: null, verifiedAt: 0, entries: {} }),
  update(cache, op, input) {
    if (cache?.version !== 1 || !isPlainRecord(cache.entries) || !isRetention(cache.days)) {
      throw new Error('Invalid offline cache');
    }
    // Comes before the operation, so that `open` can't carry over the position of a chat whose
    // time is up.
    dropExpired(cache);
    if (op !== 'read' && op !== 'peek') {
      change(cache, op, isPlainRecord(input) ? input : {});
      dropOldest(cache);
    }
    return { cache, bytes: offlineCacheBytes(cache) };
  },
};

function dropExpired(cache: OfflineChatCache): void {
  // The limit itself is expired: with one day, a chat opened exactly 86,400,000 ms ago goes.
  const isExpired = (time: number) => Date.now() - time >= cache.days * DAY_MS;
  for (const [id, { openedAt }] of Object.entries(cache.entries)) {
    if (isExpired(openedAt)) delete cache.entries[id];
  }
  if (isExpired(cache.verifiedAt)) Object.assign(cache, { user: null, trustedDeviceId: null });
}

function change(cache: OfflineChatCache, op: string, input: Record<string, unknown>): void {
  const { entries } = cache;
  const chatId = String(input['chatId']);
  switch (op) {
    case 'clear':
      Object.assign(cache, { entries: {}, user: null, trustedDeviceId: null, verifiedAt: 0 });
      return;
    case 'policy': {
      const days = Number(input['days']);
      if (!isRetention(days)) throw new Error('Invalid retention');
      cache.days = days;
      // The earlier pass used the old number of days. Going from 30 to 7, a chat opened 10 days
      // ago is dropped here, within the same operation.
      dropExpired(cache);
      return;
    }
    case 'verify': {
      const { user, trustedDeviceId } = input;
      if (!isPlainRecord(user) || !isLooseId(user['id']) || !isLooseId(trustedDeviceId)) {
        throw new Error('Invalid offline user or trust');
      }
      Object.assign(cache, { user: savedUser(user), trustedDeviceId, verifiedAt: Date.now() });
      return;
    }
    case 'open': {
      const chat = savedChat(input['chat']);
      // The spread keeps the reading position of a chat that was saved before.
      entries[chat.id] = { ...entries[chat.id], openedAt: Date.now(), chat };
      return;
    }
    case 'position': {
      const position = readingPosition(input['position']);
      if (!isLooseId(chatId) || !position) throw new Error('Invalid reading position');
      // A position for a chat that isn't saved is ignored without an error.
      if (entries[chatId]) entries[chatId].position = position;
      return;
    }
    case 'forget':
      delete entries[chatId];
      return;
    default:
      throw new Error('Invalid offline operation');
  }
}

/** Without what leads to a person elsewhere, and without pictures, which need the service. */
function savedUser(user: Partial<User>): Partial<User> {
  const { id, email, displayName, username, firstName, lastName, displayNameMode } = user;
  return {
    ...{ id, email, displayName, username, firstName, lastName, displayNameMode },
    ...{ phone: null, phoneNormalized: null, avatarUrl: null, avatarAttachmentId: null },
  };
}

function savedChat(value: unknown): SavedChat['chat'] {
  const { id, type, title, directUserId, cryptoMode } = (value ?? {}) as Partial<Chat>;
  const isKnownType = type === 'direct' || type === 'group';
  if (!isLooseId(id) || cryptoMode !== 'e2ee_required' || !isKnownType) {
    throw new Error('Invalid offline chat');
  }
  return { id, type, title: String(title ?? ''), directUserId, cryptoMode, unreadCount: 0 };
}

function readingPosition(value: unknown): ReadingPosition | null {
  const { messageId, offset, atEnd } = (value ?? {}) as Partial<ReadingPosition>;
  // The offset may be negative, down to -100,000; `NaN` and infinities are refused.
  const isValid =
    typeof messageId === 'string' &&
    messageId.length <= 128 &&
    Number.isFinite(offset) &&
    Math.abs(offset!) <= MAX_OFFSET &&
    typeof atEnd === 'boolean';
  return isValid ? { messageId, offset: offset!, atEnd } : null;
}

function dropOldest(cache: OfflineChatCache): void {
  const oldestFirst = Object.entries(cache.entries).sort(
    ([, one], [, other]) => one.openedAt - other.openedAt,
  );
  let count = oldestFirst.length;
  // With 102 small chats the two oldest go, and the third round returns at a count of 100. The
  // size is measured anew after each deletion.
  for (const [id] of oldestFirst) {
    if (count <= MAX_SAVED_CHATS && offlineCacheBytes(cache) <= MAX_OFFLINE_CACHE_BYTES) return;
    delete cache.entries[id];
    count -= 1;
  }
  // Reached once no chat is left: the rest of the document alone may still be too large.
  if (offlineCacheBytes(cache) > MAX_OFFLINE_CACHE_BYTES) throw new Error('Offline cache quota');
}
