/*
 * Supplies messages, chats and a played service for tests of the chat list and of conversations.
 * The builders derive id, text and time from one minute number, so tests can name messages m1, m2
 * and so on. The service answers from plain fields that a test may replace at any time, and wires
 * its mocked calls into a real chat list and real conversations. Answers that pass through the
 * gate can be held back, to test what happens while a request is under way.
 */
import type { Chat, ChatCryptoMode, MessageRecord } from '@nadri/api-client';
import type { HistoryMessage } from '@nadri/shared/e2ee/history-types';
import { vi } from 'vitest';
import type { ChatHistory, KnownHistory } from '../../e2ee/history';
import { AccountConversation } from '../conversation/account-conversation';
import { BegunChanges } from '../conversation/begun-changes';
import type { ConversationServices } from '../conversation/conversation-services';
import { AccountChatList } from '../list/account-chat-list';
import { SeenChats } from '../list/seen-chats';
import { ReadByOthers } from '../read-by-others';

export const userId = 'me';
/**
 * Minutes after a fixed moment in UTC, so the results are the same in any time zone; 61 gives one
 * minute past one.
 */
export const timeOf = (minute: number) => new Date(Date.UTC(2026, 0, 1, 0, minute)).toISOString();

export const record = (minute: number, fields: Partial<MessageRecord> = {}): MessageRecord => ({
  id: `m${minute}`,
  senderId: 'other',
  senderDisplayName: 'Борис',
  senderAvatarUrl: null,
  text: `text ${minute}`,
  createdAt: timeOf(minute),
  ...fields,
});

/**
 * Shares id, text and time with the record of the same minute; the minute is also the sequence
 * number.
 */
export const row = (minute: number, fields: Partial<HistoryMessage> = {}) => ({
  messageId: `m${minute}`,
  textSource: `text ${minute}`,
  contentFormat: 'plain' as const,
  senderDeviceId: 'device',
  senderUserId: 'other',
  sequence: minute,
  createdAt: timeOf(minute),
  ...fields,
});

export const listed = (id: string, cryptoMode: ChatCryptoMode): Chat => ({
  id,
  type: 'group',
  title: id,
  avatarUrl: null,
  cryptoMode,
  lastMessagePreview: null,
  lastMessageAt: null,
  unreadCount: 0,
  pinnedAt: null,
  scrollPinnedAt: null,
  mutedUntil: null,
  muteIndefinitely: false,
  muted: false,
});

/** A service that holds the messages m1, m2, … of one chat, and a device with its protected history. */
export class PlayedService {
  /**
   * Oldest first: getMessages reverses them, and its paging is right only for this order.
   */
  records: MessageRecord[] = [];
  history: ChatHistory = [];
  withheldSince: string | undefined;
  groups = new Set<string>();
  chats: Chat[];
  connected = true;
  private gate: Promise<void> = Promise.resolve();

  constructor(...chats: Chat[]) {
    this.chats = chats;
  }

  /** Answers are made at once, as the service would, but arrive only when the returned function is called. */
  hold(): () => void {
    // Replaced at once, as a promise runs its function while it is being created.
    let open = () => {};
    this.gate = new Promise((resolve) => {
      open = resolve;
    });
    // Answers that already wait hold the old promise and arrive when it opens; later requests meet
    // the new gate and aren't delayed.
    return () => {
      this.gate = Promise.resolve();
      open();
    };
  }

  /**
   * The caller has worked out the value before the wait, so replacing the records or chats during
   * a hold doesn't change an answer under way.
   */
  private async answer<Answer>(value: Answer): Promise<Answer> {
    await this.gate;
    return value;
  }

  private readHistory(known?: KnownHistory): ChatHistory {
    // This part of the result goes into the caller's object; undefined clears what an earlier
    // reading left there.
    if (known) known.withheldSince = this.withheldSince;
    return this.history;
  }

  readonly chatsApi = {
    getChats: vi.fn(() => this.answer({ chats: this.chats, legacyHistoryPurged: false })),
    getChat: vi.fn((id: string) => this.answer({ chat: this.chats.find((chat) => chat.id === id)! })),
    getPinnedMessages: vi.fn(() => this.answer({ pinnedMessages: [] })),
    addReaction: vi.fn(),
    getReactions: vi.fn(),
    deleteMessage: vi.fn(async () => ({})),
    forwardMessage: vi.fn(async () => ({})),
    markChatAsRead: vi.fn(async () => ({})),
  };

  readonly messagesApi = {
    getMessages: vi.fn((_chatId: string, options: { before?: string; around?: string } = {}) => {
      // A copy, because reverse would turn the records themselves around.
      const newestFirst = [...this.records].reverse();
      const { before, around } = options;
      // The first message strictly older than the given time, or -1 when there is none, which
      // gives an empty page.
      let start = before ? newestFirst.findIndex(({ createdAt }) => createdAt < before) : 0;
      // Wins over before. With 100 records, m50 has index 50, so the page starts at 25 and holds
      // m75 to m26. Near the newest message, or for an unknown id, it starts at 0.
      if (around) start = Math.max(0, newestFirst.findIndex(({ id }) => id === around) - 25);
      const messages = start < 0 ? [] : newestFirst.slice(start, start + 50);
      // With 60 records the first page is m60 to m11 and there is more; its cursor is the time of
      // m11, and the next page, m10 to m1, is the last.
      const hasMore = start >= 0 && start + 50 < newestFirst.length;
      return this.answer({ messages, hasMore, nextCursor: hasMore ? messages.at(-1)!.createdAt : null });
    }),
    getCalls: vi.fn(async () => ({ messages: [], hasMore: false, nextCursor: null })),
  };

  /**
   * The local and recent history come from the device and pass a hold; history and
   * incrementalHistory wait at the gate, like the service's answers.
   */
  readonly protectedChats = {
    protectedAmong: vi.fn(async (ids: readonly string[]) => ids.filter((id) => this.groups.has(id))),
    checkPartners: async () => ({ partners: {}, doubles: [] }),
    localPreviews: vi.fn(async (): Promise<Record<string, HistoryMessage | null>> => ({})),
    resumeEnrollment: vi.fn(async () => {}),
    localHistory: vi.fn(async (_chatId: string, known?: KnownHistory) => this.readHistory(known)),
    recentHistory: vi.fn(async (_chatId: string, last: number, known?: KnownHistory) =>
      this.readHistory(known).slice(-last),
    ),
    history: vi.fn((_chatId: string, _alive?: () => boolean, known?: KnownHistory) =>
      this.answer(this.readHistory(known)),
    ),
    incrementalHistory: vi.fn((_chatId: string, known?: KnownHistory) =>
      this.answer(this.readHistory(known)),
    ),
    action: vi.fn(async () => {}),
    forward: vi.fn(async () => 'id'),
    sendCopy: vi.fn(async () => 'id'),
    latestMessage: vi.fn(async () => null as HistoryMessage | null),
    notification: vi.fn(async (): Promise<unknown> => undefined),
  };

  readonly stored = new Map<string, string>();
  readonly storage = {
    // Null for a missing key, as browser storage has it.
    getItem: (key: string) => this.stored.get(key) ?? null,
    setItem: (key: string, value: string) => void this.stored.set(key, value),
    removeItem: (key: string) => void this.stored.delete(key),
  };

  /**
   * Fields are set in the order they are written, so this one has to stay below the calls and the
   * storage it takes, and above the services that take it.
   */
  readonly list = new AccountChatList({
    chatsApi: this.chatsApi as never,
    protectedChats: this.protectedChats,
    legacyHistory: { purged: false, purge: async () => {} },
    seenChats: new SeenChats(this.storage, userId),
    newestCall: async () => null,
    // The list's clock stands still.
    now: () => 0,
  });

  readonly readByOthers = new ReadByOthers(this.storage, userId);

  /**
   * The cast hides missing members from the type checker: a service that conversations come to
   * need must be added here by hand.
   */
  readonly services = {
    user: { id: userId, displayName: 'Анна' },
    baseUrl: 'http://service',
    chatsApi: this.chatsApi,
    messagesApi: this.messagesApi,
    protectedChats: this.protectedChats,
    list: this.list,
    channels: { find: () => undefined, refresh: async () => {} },
    legacyHistory: { purged: false },
    readByOthers: this.readByOthers,
    unsent: {
      // Unsent messages add nothing, so a conversation shows just what was loaded.
      merge: (_chatId: string, messages: unknown) => messages,
      beginHistoryLoad: () => () => {},
      observeAccepted: async () => {},
      retry: vi.fn(),
      discard: vi.fn(),
    },
    begunChanges: new BegunChanges({
      userId,
      runtime: { invokeCrypto: async () => ({}) },
      realtime: { on() {}, off() {}, connected: true },
      protectedChats: { unsentMessages: async () => [] },
      goOn: async () => {},
    }),
    markRead: vi.fn(async () => true),
    // Read at each call, so a test can cut the connection by changing the field.
    isConnected: () => this.connected,
    joinChat: vi.fn(async () => ({ ok: true })),
    isOnline: () => true,
    refreshChat: vi.fn(),
  } as unknown as ConversationServices;

  async open(chatId: string): Promise<AccountConversation> {
    // The list must know the chat before its conversation is created. This request passes the
    // gate, so opening waits during a hold; the conversation itself isn't loaded yet.
    await this.list.refresh();
    return new AccountConversation(chatId, this.services);
  }
}

/**
 * Both ends are included: 3 to 5 gives [3, 4, 5].
 */
export const minutes = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => from + index);
