// Prints what reading chats costs: opening them, and taking in what is new. Times are the chats' own, without drawing.
//   npx tsx app/benchmarks/conversations.ts [MESSAGES] [MISSED]
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import type { Chat, MessageRecord } from '@nadri/api-client';
import type { CryptoRecord } from '@nadri/shared/e2ee/crypto-record';
import { recordApplications } from '@nadri/shared/e2ee/message-actions';
import { AccountConversation } from '../renderer/chats/conversation/account-conversation';
import type { ConversationServices } from '../renderer/chats/conversation/conversation-services';
import { AccountChatList } from '../renderer/chats/list/account-chat-list';
import { SeenChats } from '../renderer/chats/list/seen-chats';
import { CryptoTransport } from '../renderer/e2ee/crypto-transport';
import { pageServices } from '../renderer/e2ee/transport-services';
import { DesktopCryptoStore } from '../src/e2ee/desktop-crypto-store';
import { ProtectedRecordStore } from '../src/e2ee/protected-record-store';
import { TestCipher } from '../src/e2ee/testing/test-cipher';
import { ChatWindow, playPage } from '../test/protected-chats/chat-window';
import { post } from '../test/protected-chats/post-message';
import { World } from '../test/protected-chats/world';

const MESSAGES = Number(process.argv[2] ?? 20_000);
/**
 * An explicit 0 survives the ?? and ends the run before the second part, in which two devices
 * exchange messages.
 */
const MISSED = Number(process.argv[3] ?? 1_000);
const LISTED_CHATS = 300;
const CACHED_MESSAGES = 500;

const userId = randomUUID();
const chatId = randomUUID();
/**
 * One second per number: 0 gives 2026-01-01T00:00:00.000Z and 61 gives 00:01:01 of that day. A
 * higher number is a later time, so messages sort by time as they do by number.
 */
const timeOf = (number: number) => new Date(Date.UTC(2026, 0, 1) + number * 1000).toISOString();

/**
 * Awaits whatever `work` gives back, so a plain function and one that returns a promise are timed
 * alike. The repetition's number lets the work make new input each time.
 */
async function print(name: string, work: (repetition: number) => unknown, repetitions = 1): Promise<void> {
  const times: number[] = [];
  for (let repetition = 0; repetition < repetitions; repetition++) {
    const started = performance.now();
    await work(repetition);
    times.push(performance.now() - started);
  }
  // Without the comparison, numbers would be sorted as text, 10 before 9. For 21 repetitions the
  // place is 10, the middle one; for a single repetition it is 0, the one time taken.
  const median = times.sort((first, second) => first - second)[repetitions >> 1]!;
  console.log(`${name}: ${median.toFixed(2)} ms${repetitions > 1 ? ' (median)' : ''}`);
}

const listed = (id: string, cryptoMode: Chat['cryptoMode']): Chat => ({
  id,
  type: 'group',
  title: `Чат ${id}`,
  avatarUrl: null,
  cryptoMode,
  lastMessagePreview: 'Привет',
  lastMessageAt: timeOf(0),
  unreadCount: 0,
  pinnedAt: null,
  scrollPinnedAt: null,
  mutedUntil: null,
  muteIndefinitely: false,
  muted: false,
});

const record = (number: number): MessageRecord => ({
  id: `m${number}`,
  senderId: 'other',
  senderDisplayName: 'Борис',
  senderAvatarUrl: null,
  text: `Короткое сообщение номер ${number}`,
  createdAt: timeOf(number),
});

/** The chats of a service that answers at once, and a protected store whose answers travel as copies. */
async function openChats(folder: string) {
  const crypto: CryptoRecord = { id: 'device', publicKey: 'key', state: 'state' };
  // Sequences begin at 1 while numbers begin at 0, so with 20,000 messages the last is m19999 with
  // sequence 20000.
  const event = (number: number) => ({
    payload: {
      contentVersion: 1,
      kind: 'message',
      clientEventId: randomUUID(),
      messageId: `m${number}`,
      chatId,
      senderUserId: userId,
      textSource: `Короткое сообщение номер ${number}`,
      contentFormat: 'plain' as const,
    },
    senderDeviceId: 'device',
    senderUserId: userId,
    sequence: number + 1,
    createdAt: timeOf(number),
  });
  // Fills `crypto` in place, so the record may be written only after this.
  recordApplications(
    crypto,
    chatId,
    Array.from({ length: MESSAGES }, (_, number) => event(number)),
  );
  const records = new ProtectedRecordStore(folder, new TestCipher());
  await records.write(userId, crypto);
  // The core does no work here: each binary call is answered with an empty object, which keeps
  // encryption out of the figures.
  const core = { prepare() {}, close() {}, invokeBinary: async () => '{}' };
  const store = new DesktopCryptoStore(folder, core as never, new TestCipher());
  const runtime = {
    capabilities: { kind: 'electron' },
    getToken: () => null,
    // Answers pass through JSON, so their copying is part of each measured call and the page never
    // holds the store's own objects. Only the answer is copied here, not the input.
    invokeCrypto: async (user: string, op: string, input = {}) =>
      JSON.parse(JSON.stringify(await store.invoke(user, op, input))),
  };
  const transport = new CryptoTransport(runtime, userId, 'http://service', {
    ...pageServices,
    isOnline: () => false,
  });
  // Newest first, from m500 down to m451. Whatever page is asked for, the service gives these 50
  // and says that there are more.
  const page = Array.from({ length: 50 }, (_, number) => record(CACHED_MESSAGES - number));
  const chats = [
    listed(chatId, 'e2ee_required'),
    ...Array.from({ length: LISTED_CHATS - 1 }, (_, index) => listed(`plain${index}`, 'legacy_plain')),
  ];
  const list = new AccountChatList({
    chatsApi: { getChats: async () => ({ chats, legacyHistoryPurged: false }) } as never,
    protectedChats: {
      localPreviews: async () => ({}),
      protectedAmong: async () => [],
      checkPartners: async () => ({ partners: {}, doubles: [] }),
    },
    legacyHistory: { purged: false, purge: async () => {} },
    seenChats: new SeenChats({ getItem: () => null, setItem: () => {} }, userId),
    newestCall: async () => null,
    now: Date.now,
  });
  await list.refresh();
  const services = {
    user: { id: userId, displayName: 'Анна' },
    baseUrl: 'http://service',
    chatsApi: { getPinnedMessages: async () => ({ pinnedMessages: [] }) },
    messagesApi: { getMessages: async () => ({ messages: page, nextCursor: 'x', hasMore: true }) },
    protectedChats: transport,
    list,
    legacyHistory: { purged: false },
    readByOthers: { get: () => '' },
    unsent: {
      merge: (_chatId: string, messages: unknown) => messages,
      beginHistoryLoad: () => () => {},
      observeAccepted: async () => {},
    },
    isConnected: () => true,
    isOnline: () => false,
  } as unknown as ConversationServices;
  return { list, services, store, open: (id: string) => new AccountConversation(id, services) };
}

const folder = mkdtempSync(join(tmpdir(), 'nadri-chats-'));
const { list, store, open } = await openChats(folder);

const cached = open('plain0');
await cached.load();
// Sends the open chat messages 1 to 500. The last fifty have the same ids as the page that the
// service gives out.
for (let number = 1; number <= CACHED_MESSAGES; number++) {
  cached.plain!.receive({ ...record(number), contentFormat: 'plain' } as never);
}
await print(`opening a cached chat of ${CACHED_MESSAGES} messages`, () => cached.load(), 21);
await print(
  `one incoming message with ${LISTED_CHATS} chats`,
  (number) => {
    // Numbers go on from MESSAGES, so each repetition has a new id and a later time than the one
    // before. That needs MESSAGES above 500, or the first ids would be among those received
    // already.
    list.noteLatest('plain0', { preview: 'Привет', at: timeOf(MESSAGES + number), isUnread: true });
    cached.plain!.receive({ ...record(MESSAGES + number), contentFormat: 'plain' } as never);
  },
  201,
);

// Asks about a chat without messages, so that what the store does once, at its first call for an
// account, is over before the clock starts.
await store.invoke(userId, 'get_history', { chatId: 'none' });
const long = open(chatId);
/**
 * Not awaited, because the next two figures divide this one load: the first ends when the state
 * says `loaded`, the second covers only the rest until the promise settles.
 */
const whole = long.load();
await print(`the newest messages of a protected chat of ${MESSAGES}, opened for the first time`, () => {
  // The subscription is made in the same turn as the call to load, with no await between, so a
  // change that comes later cannot slip past. Further changes call resolve again, which does
  // nothing.
  return new Promise<void>((resolve) => long.state.subscribe(({ loaded }) => loaded && resolve()));
});
await print('all of them, after that', () => whole);
await print('opening it again', () => long.load(), 21);
store.close();
rmSync(folder, { recursive: true });

if (MISSED === 0) process.exit();
playPage();
console.info = () => {};
const world = await World.start();
const devices = await Promise.all([world.register('Анна'), world.register('Борис')]);
const [anna, boris] = devices;
const first = await anna.transport.beginDirect(boris.userId, 'привет');
// Read before the others are written, so that only the MISSED messages are waiting when the window
// opens.
await boris.read(first.chatId);
for (let count = 0; count < MISSED; count++) await post(anna, first.chatId, `пропущенное ${count}`);
const window = new ChatWindow(boris, 'Борис');
const blocking = monitorEventLoopDelay({ resolution: 1 });
blocking.enable();
const started = performance.now();
const conversation = window.open(first.chatId);
await new Promise<void>((resolve) => {
  const look = () => {
    // The chat also holds the first greeting: with 1,000 missed it is complete at 1,001 messages,
    // hence > and not >=.
    if (conversation.state.getState().messages.length > MISSED) resolve();
  };
  conversation.state.subscribe(look);
});
console.log(`${MISSED} waiting protected messages: ${((performance.now() - started) / 1000).toFixed(2)} s`);
console.log(
  `longest block meanwhile, of page, host and core together: ${(blocking.max / 1e6).toFixed(0)} ms`,
);
window.close();
await world.close();
process.exit();
