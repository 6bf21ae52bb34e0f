/*
 * Drives the outbox delivery queue through a small window class whose sending each test replaces,
 * with a played store beneath it and fake time. Messages enter by enqueue, and the tests read the
 * result from what was sent, what is shown, what went back to drafts and what the store holds.
 * Several windows over one store act out restarts and parallel use. Many tests block a send or a
 * store operation with a promise and release it later, so the order of the calls in them is part
 * of what is tested.
 */
import { ApiError } from '@nadri/api-client';
import type { OutboxItem } from '@nadri/shared/chat/outbox-state';
import { ChatWaitingError, existingChatPeerWaiting } from '@nadri/shared/e2ee/enrollment-error';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PlayedStore } from '../testing/played-store';
import { mergeOutboxIntoMessages } from './merge-outbox';
import { hasMoreToSend, isRetryable, OutboxDeliveryQueue, type QueuedItem } from './outbox-delivery-queue';

const CHAT = '11111111-1111-4111-8111-111111111111';
const OTHER_CHAT = '22222222-2222-4222-8222-222222222222';
const PARTNER = '33333333-3333-4333-8333-333333333333';

/**
 * Makes a waiting item with fresh ids. The given fields are spread last and win, while the route
 * follows a given chat id unless it is given too.
 */
function message(text: string, fields: Partial<OutboxItem> = {}): OutboxItem {
  return {
    id: crypto.randomUUID(),
    clientEventId: crypto.randomUUID(),
    route: `chat:${fields.chatId ?? CHAT}`,
    chatId: CHAT,
    text,
    sourceText: text,
    contentFormat: 'plain',
    createdAt: '2026-01-01T00:00:00.000Z',
    order: Number.MAX_SAFE_INTEGER,
    state: 'waiting',
    ...fields,
  };
}

/**
 * A message to a person without a known chat: the explicit undefined overrides the default chat
 * id, and the route names the person instead.
 */
const toPartner = (text: string) =>
  message(text, { chatId: undefined, route: `direct:${PARTNER}`, targetUserId: PARTNER });

/**
 * Holds one queue and records what it reports. Windows made over the same store share its outbox
 * but have their own queue, connection and lists.
 */
class Window {
  readonly sent: string[] = [];
  readonly drafts: string[] = [];
  shown: readonly QueuedItem[] = [];
  isOnline = true;
  send: (item: QueuedItem, onChatCreated: (chatId: string) => Promise<void>) => unknown = () => {};
  readonly queue: OutboxDeliveryQueue;

  constructor(readonly store: PlayedStore) {
    this.queue = new OutboxDeliveryQueue({
      userId: 'anna',
      runtime: store,
      // The text is recorded only after the send has succeeded, so refused and hanging messages
      // don't appear in the list of sent ones.
      send: async (item, onChatCreated) => {
        await this.send(item, onChatCreated);
        this.sent.push(item.text);
        return `server-${item.text}`;
      },
      changed: (items) => {
        this.shown = items;
      },
      stored: () => {},
      returnToDraft: async ({ sourceText }) => void this.drafts.push(sourceText),
      describe: (error) => `описание: ${(error as Error).message}`,
      isOnline: () => this.isOnline,
    });
  }

  /**
   * Keyed by text, so of several messages with the same text only the last one's state is seen.
   */
  get states(): Record<string, string> {
    return Object.fromEntries(this.shown.map(({ text, state }) => [text, state]));
  }
}

/**
 * Ten milliseconds of fake time, with the promises that settle meanwhile; retries that are due
 * later don't run.
 */
const settle = () => vi.advanceTimersByTimeAsync(10);

let store: PlayedStore;
let window: Window;

beforeEach(async () => {
  vi.useFakeTimers();
  store = new PlayedStore();
  window = new Window(store);
  await window.queue.start();
});
afterEach(() => void vi.useRealTimers());

test('a refused message holds back its own chat only, until the user repeats it', async () => {
  let isRefused = true;
  window.send = ({ text }) => {
    if (text === 'один' && isRefused) throw new ApiError('Bad request', 400);
  };
  for (const item of [message('один'), message('два'), message('три', { chatId: OTHER_CHAT })]) {
    void window.queue.enqueue(item);
  }
  await settle();
  expect(window.states).toEqual({ один: 'error', два: 'waiting', три: 'accepted' });
  // Coming online doesn't repeat a refusal with status 400, so the second message goes on waiting.
  // Only the explicit retry below frees both.
  await window.queue.online();
  await settle();
  expect(window.sent).toEqual(['три']);

  isRefused = false;
  await window.queue.retry(window.shown.find(({ text }) => text === 'один')!.id);
  await settle();
  expect(window.sent).toEqual(['три', 'один', 'два']);
});

test('whoever may write again is heard at once, whatever was refused before', async () => {
  let isSilenced = true;
  window.send = () => {
    if (isSilenced) throw new ApiError('Forbidden', 403);
  };
  for (const text of ['один', 'два']) void window.queue.enqueue(message(text));
  await settle();
  // Unlike after a 400, the second message was tried as well: a 403 holds back nothing behind it,
  // or the third could not go out at once.
  expect(window.states).toEqual({ один: 'error', два: 'error' });
  isSilenced = false;
  void window.queue.enqueue(message('три'));
  await settle();
  expect(window.sent).toEqual(['три']);
});

test('a message that was refused and now waits to be let in keeps its place before later ones', async () => {
  let failure: Error | undefined = new ApiError('Forbidden', 403);
  window.send = () => {
    if (failure) throw failure;
  };
  const first = message('один');
  void window.queue.enqueue(first);
  await settle();
  failure = new ChatWaitingError(existingChatPeerWaiting);
  await window.queue.retry(first.id);
  await settle();
  // From here sending works, but the first message still waits for its next attempt. The second
  // must not overtake it as it could overtake a refused one, hence the five seconds before the
  // order is checked.
  failure = undefined;
  void window.queue.enqueue(message('два'));
  await vi.advanceTimersByTimeAsync(5_000);
  expect(window.sent).toEqual(['один', 'два']);
});

test('a first message that is found in the history holds back nothing, though its sending had failed', async () => {
  window.send = ({ text }) => {
    if (text === 'первое') throw new ApiError('Bad request', 400);
  };
  void window.queue.enqueue(toPartner('первое'));
  await settle();
  // This one knows the chat while the first doesn't; the person's route they share still keeps
  // them in one line.
  void window.queue.enqueue({ ...toPartner('второе'), chatId: CHAT });
  await settle();
  expect(window.sent).toEqual([]);
  const [first] = window.shown;
  // The history entry has the item's own id and no client id, and that is enough to recognise it
  // and free the message behind it.
  await window.queue.observeAccepted(CHAT, [{ id: first!.id }]);
  await settle();
  expect(window.sent).toEqual(['второе']);
});

test('a message refused in a lost chat holds back nothing new to its person', async () => {
  window.send = ({ chatId }) => {
    if (chatId === CHAT) throw new ApiError('Chat not found', 404);
  };
  // Both messages go by the same person's route, but only this one has the chat id that is
  // answered with 404. Its failure must not block the newer one, which has no chat id.
  void window.queue.enqueue({ ...toPartner('старое'), chatId: CHAT });
  await settle();
  // Offline, the new message stays waiting, so the check sees it before it goes out. After
  // delivery only the refused one is left, and that doesn't count as more to send.
  window.isOnline = false;
  await window.queue.enqueue(toPartner('новое'));
  // Whoever signs out now waits for it.
  expect(hasMoreToSend(window.shown)).toBe(true);
  window.isOnline = true;
  window.queue.wake();
  await settle();
  expect(window.states).toEqual({ старое: 'error', новое: 'accepted' });
  expect(hasMoreToSend(window.shown)).toBe(false);
});

test('a draft that was being sent before a restart is not sent once more while the outbox is read', async () => {
  // This send never ends, so the message is still under way when the queue stops and the store
  // keeps it.
  window.send = () => new Promise(() => {});
  const draftMutationId = crypto.randomUUID();
  void window.queue.enqueue(message('один', { draftMutationId }));
  await settle();
  window.queue.stop();

  const next = new Window(store);
  // Each store operation now takes 5 ms, so the draft is enqueued while the new queue is still
  // reading the outbox. The two messages have different ids; the draft mutation id alone shows
  // that they are the same.
  store.before = () => new Promise((resolve) => setTimeout(resolve, 5));
  void next.queue.start();
  void next.queue.enqueue(message('один', { draftMutationId }));
  await vi.advanceTimersByTimeAsync(100);
  expect(next.sent).toEqual(['один']);
  expect(store.outbox.items).toHaveLength(1);
});

/** The user stops a message that the device is still storing; `write` ends that. */
async function holdWhileStoring() {
  let write = () => {};
  // Only the put is held up; for other operations the result is false and they go on at once.
  store.before = (operation) =>
    operation === 'outbox_put' && new Promise<void>((resolve) => (write = resolve));
  const item = message('один');
  void window.queue.enqueue(item);
  // The put has to begin before the return, because only then does `write` become its resolver.
  // Returned earlier, it would be the empty function and the put would stay blocked.
  await settle();
  void window.queue.hold([item.id]);
  return { item, write };
}

test('a message deleted while the device still stores it does not come back', async () => {
  const { item, write } = await holdWhileStoring();
  // Asked for before the put ends and awaited only after it, so that the removal really meets a
  // message that is half stored.
  const isBack = window.queue.takeBack(item.id);
  write();
  expect([await isBack, window.drafts]).toEqual([true, ['один']]);
  await settle();
  expect([window.sent, window.shown, store.outbox.items]).toEqual([[], [], []]);
});

test('a chat without a response holds up no other', async () => {
  let respond = () => {};
  // The first message hangs until `respond` is called; the others get false and are done at once.
  // So the second waits behind the first while the other chat goes on.
  window.send = ({ text }) => text === 'один' && new Promise<void>((resolve) => (respond = resolve));
  void window.queue.enqueue(message('один'));
  void window.queue.enqueue(message('два'));
  await settle();
  void window.queue.enqueue(message('три', { chatId: OTHER_CHAT }));
  await settle();
  expect(window.sent).toEqual(['три']);
  respond();
  await settle();
  expect(window.sent).toEqual(['три', 'один', 'два']);
});

test.each([
  [15_000, 'accepted'],
  [1_000_000, 'error'],
])(
  'what a newcomer writes, who is let in after %s ms, fails after half a minute at the earliest',
  async (afterMs, end) => {
    // After `settle` and 14 seconds about 14.01 s have passed, less than both limits, so the
    // newcomers wait in both cases. At about 39.01 s those let in after 15 s are accepted, and
    // those who would need 1000 s have failed.
    const start = Date.now();
    window.send = ({ chatId }) => {
      const isInside = chatId === OTHER_CHAT || Date.now() - start > afterMs;
      if (!isInside) throw new ChatWaitingError(existingChatPeerWaiting);
    };
    const chats = Array.from({ length: 5 }, () => crypto.randomUUID());
    for (const chatId of chats) void window.queue.enqueue(message('привет', { chatId }));
    await settle();
    // Those that wait take up no place.
    void window.queue.enqueue(message('рядом', { chatId: OTHER_CHAT }));
    await vi.advanceTimersByTimeAsync(14_000);
    expect(window.states).toEqual({ привет: 'waiting', рядом: 'accepted' });
    await vi.advanceTimersByTimeAsync(25_000);
    expect(window.states).toEqual({ привет: end, рядом: 'accepted' });
  },
);

test('what failed without a connection goes out with it, in order and once', async () => {
  window.send = () => {
    throw new TypeError('Failed to fetch');
  };
  void window.queue.enqueue(message('один'));
  void window.queue.enqueue(message('два'));
  await settle();
  expect(window.states).toEqual({ один: 'error', два: 'waiting' });

  window.isOnline = false;
  window.send = () => {};
  // The call alone isn't enough: while the window reports no connection, nothing may go out.
  await window.queue.online();
  await settle();
  expect(window.sent).toEqual([]);

  window.isOnline = true;
  // Two calls at once must not send twice, so the list has to hold each text exactly once.
  await Promise.all([window.queue.online(), window.queue.online()]);
  await settle();
  expect(window.sent).toEqual(['один', 'два']);
});

test('a killed window leaves its messages to the next one, with their ids', async () => {
  const ids: string[] = [];
  window.send = ({ id }) => {
    // The id is noted before the send hangs. The first window tries only the first message, so
    // `ids[0]` and `ids[1]` are the same message, tried by the old window and by the new one.
    ids.push(id);
    return new Promise(() => {});
  };
  void window.queue.enqueue(message('один'));
  void window.queue.enqueue(message('два'));
  await settle();

  const next = new Window(store);
  next.send = ({ id }) => void ids.push(id);
  await next.queue.start();
  await settle();
  expect(next.sent).toEqual(['один', 'два']);
  expect(ids[1]).toBe(ids[0]);

  // What an earlier run has delivered is in the history.
  const last = new Window(store);
  await last.queue.start();
  await settle();
  expect([last.shown, last.sent]).toEqual([[], []]);
});

test('a first message and the one behind it get the same chat, also when the chat is not ready', async () => {
  let isReady = false;
  window.send = async ({ chatId }, onChatCreated) => {
    // Called only without a chat id, so a repeated attempt creates no second chat. The new id is
    // also written to the message behind, as the stored items show, even though the send then
    // fails.
    if (!chatId) await onChatCreated(CHAT);
    if (!isReady) throw Object.assign(new Error('не готов'), { name: 'DirectEnrollmentPending' });
  };
  void window.queue.enqueue(toPartner('привет'));
  void window.queue.enqueue(toPartner('как дела'));
  await settle();
  expect(store.outbox.items.map(({ chatId }) => chatId)).toEqual([CHAT, CHAT]);
  isReady = true;
  await window.queue.online();
  await settle();
  expect(window.sent).toEqual(['привет', 'как дела']);
});

test('what is written while a first message goes out waits for it, though the chat exists already', async () => {
  let respond = () => {};
  window.send = async ({ text }, onChatCreated) => {
    if (text !== 'привет') return;
    await onChatCreated(CHAT);
    await new Promise<void>((resolve) => (respond = resolve));
  };
  void window.queue.enqueue(toPartner('привет'));
  await settle();
  // Written without a chat id although the chat exists by now. It must still queue behind the
  // first message, whose send hasn't returned.
  void window.queue.enqueue(toPartner('как дела'));
  await settle();
  expect(window.sent).toEqual([]);
  respond();
  await settle();
  expect(window.sent).toEqual(['привет', 'как дела']);
});

test('what is written after a first message that failed for a moment comes after it', async () => {
  let isReachable = false;
  window.send = async ({ chatId }, onChatCreated) => {
    if (!chatId) await onChatCreated(CHAT);
    if (!isReachable) throw new TypeError('Failed to fetch');
  };
  void window.queue.enqueue(toPartner('привет'));
  await settle();
  isReachable = true;
  // By now the first message has a chat id and this one has only the person's route. They must
  // still count as one line, or this one would go out first, since sending works again.
  void window.queue.enqueue(toPartner('как дела'));
  await settle();
  await window.queue.online();
  await settle();
  expect(window.sent).toEqual(['привет', 'как дела']);
});

test('a message that arrived though its sending failed is not shown as failed', async () => {
  window.send = () => {
    throw new ApiError('Unavailable', 500);
  };
  const item = message('один');
  await window.queue.enqueue(item);
  await settle();
  expect(window.states).toEqual({ один: 'error' });
  // The server's id differs from the item's, so the client id makes the match. The message leaves
  // the list, while the store keeps it as accepted with the server's id.
  await window.queue.observeAccepted(CHAT, [{ id: 'server-1', clientMessageId: item.id }]);
  expect(window.shown).toEqual([]);
  expect(store.outbox.items[0]).toMatchObject({ state: 'accepted', serverMessageId: 'server-1' });
});

test('a delivered message is shown until a history that was asked for later has come', async () => {
  // Returns the function that ends the load. This load began before the message was sent, so its
  // history may lack it and the message has to stay in sight.
  const early = window.queue.beginHistoryLoad(CHAT);
  await window.queue.enqueue(message('один'));
  await settle();
  early();
  expect(window.states).toEqual({ один: 'accepted' });
  window.queue.beginHistoryLoad(OTHER_CHAT)();
  expect(window.states).toEqual({ один: 'accepted' });
  // Begun after delivery and for the same chat, so the history holds the message and the outbox
  // can let go of it.
  window.queue.beginHistoryLoad(CHAT)();
  expect(window.shown).toEqual([]);
});

test('a message that can not be stored stays in sight and may be tried again', async () => {
  store.before = (operation) => {
    if (operation === 'outbox_put') throw new Error('диск полон');
  };
  const item = message('один');
  // The caller learns of the failure, yet the item stays in the list, marked as not durable.
  await expect(window.queue.enqueue(item)).rejects.toThrow('диск полон');
  expect(window.shown).toMatchObject([{ state: 'error', durable: false, error: 'описание: диск полон' }]);
  store.before = () => {};
  // Two retries at once must store and send the message only once.
  await Promise.all([window.queue.retry(item.id), window.queue.retry(item.id)]);
  await settle();
  expect(window.sent).toEqual(['один']);
});

test('messages written while the disk was full are stored and go out once there is room', async () => {
  store.before = (operation) => {
    if (operation === 'outbox_put') throw new Error('ENOSPC: no space left on device, write');
  };
  for (const text of ['один', 'два']) await window.queue.enqueue(message(text)).catch(() => {});
  // Tries to store both again and fails, as the disk is still full; they must survive that too, in
  // their order.
  await window.queue.online();
  expect(window.states).toEqual({ один: 'error', два: 'error' });
  store.before = () => {};
  await window.queue.online();
  await settle();
  expect(window.sent).toEqual(['один', 'два']);
});

test('a message that is deleted while others of a full disk are stored stays deleted', async () => {
  store.before = (operation) => {
    if (operation === 'outbox_put') throw new Error('ENOSPC: no space left on device, write');
  };
  const unwanted = message('два');
  for (const item of [message('один'), unwanted]) await window.queue.enqueue(item).catch(() => {});
  let isStored = () => {};
  store.before = (operation) =>
    operation === 'outbox_put' &&
    new Promise<void>((resolve) => {
      isStored = resolve;
    });
  const online = window.queue.online();
  await settle();
  await window.queue.hold([unwanted.id]);
  const removal = window.queue.takeBack(unwanted.id);
  // Lifted before the blocked put ends; otherwise a later put would block as well, with nobody to
  // release it.
  store.before = () => {};
  isStored();
  await Promise.all([online, removal]);
  await settle();
  expect(window.sent).toEqual(['один']);
});

test('a message stopped while it is sent neither goes on nor comes back', async () => {
  let fail = (_: Error) => {};
  window.send = () =>
    new Promise((_, reject) => {
      fail = reject;
    });
  const item = message('один');
  await window.queue.enqueue(item);
  await settle();
  await window.queue.hold([item.id]);
  fail(new TypeError('Failed to fetch'));
  await settle();
  // A failed fetch is normally repeated on coming online. Here the user stopped the message before
  // the failure came, and that has to win.
  await window.queue.online();
  await settle();
  expect(window.states).toEqual({ один: 'error' });

  void window.queue.enqueue(message('два'));
  await settle();
  // Until here each attempt would have hung. That the second message is sent now shows that it had
  // waited behind the stopped one and was not tried before.
  window.send = () => {};
  expect([await window.queue.takeBack(item.id), window.drafts]).toEqual([true, ['один']]);
  await settle();
  expect(window.sent).toEqual(['два']);
  expect(window.states).toEqual({ два: 'accepted' });
});

test('a message that is stopped while the device still stores it says so, and may be sent after all', async () => {
  const { item, write } = await holdWhileStoring();
  await settle();
  write();
  await settle();
  expect(window.shown).toMatchObject([{ state: 'error', failureCode: 'SEND_STOPPED' }]);
  await window.queue.retry(item.id);
  await settle();
  expect(window.sent).toEqual(['один']);
});

test('a message stopped in one window and repeated in another, which is closed, goes out from the first', async () => {
  window.isOnline = false;
  const item = message('один');
  await window.queue.enqueue(item);
  await window.queue.hold([item.id]);
  const other = new Window(store);
  other.isOnline = false;
  await other.queue.start();
  // The repeat is recorded in the shared store only, as this window is offline and then stops. The
  // first window still remembers the message as stopped, and has to learn of the change when it
  // comes online.
  await other.queue.retry(item.id);
  other.queue.stop();

  window.isOnline = true;
  await window.queue.online();
  await window.queue.enqueue(message('два'));
  await settle();
  expect(window.sent).toEqual(['один', 'два']);
});

test('messages that are stopped while others are tried again stay stopped', async () => {
  window.send = () => {
    throw new TypeError('Failed to fetch');
  };
  // Each message has its own chat, so none is held back by another and only the stops decide what
  // goes out.
  const items = ['один', 'два', 'три', 'четыре'].map((text) =>
    message(text, { chatId: crypto.randomUUID() }),
  );
  for (const item of items) void window.queue.enqueue(item);
  await settle();
  window.send = () => {};
  const patches: (() => void)[] = [];
  store.before = (operation) =>
    operation === 'outbox_patch' && new Promise<void>((resolve) => void patches.push(resolve));
  void window.queue.online();
  await settle();
  for (const index of [1, 3]) void window.queue.hold([items[index]!.id]);
  // In the order in which they were asked for, as the device does.
  for (const patch of patches) {
    // The loop also reaches resolvers that are added while it runs, so patches that begin only
    // after an earlier one has ended are released too.
    patch();
    await settle();
  }
  expect(window.sent).toEqual(['один', 'три']);
});

test('a message whose end the device can not store goes out after all, and holds back nothing', async () => {
  window.isOnline = false;
  const item = message('один');
  await window.queue.enqueue(item);
  store.before = () => {
    throw new Error('Защищённое локальное хранилище занято.');
  };
  // As the stop could not be stored, it must not stay in memory either: the message goes out later
  // and the one behind it isn't blocked.
  await expect(window.queue.hold([item.id])).rejects.toThrow('занято');
  store.before = () => {};
  window.isOnline = true;
  await window.queue.enqueue(message('два'));
  await settle();
  expect(window.sent).toEqual(['один', 'два']);
});

test('a message that an earlier version stopped still says so, until it is sent again', async () => {
  const item = message('один');
  await store.invokeCrypto('anna', 'outbox_put', { item });
  const error = 'Отправка остановлена. Нажмите «Повторить», чтобы отправить сообщение.';
  // The stored code speaks of the network although the text says that sending was stopped. After
  // the start the item has to carry SEND_STOPPED.
  const patch = { state: 'error', retryable: false, error, failureCode: 'SEND_NETWORK' };
  await store.invokeCrypto('anna', 'outbox_patch', { id: item.id, patch });
  const updated = new Window(store);
  await updated.queue.start();
  expect(updated.shown).toMatchObject([{ state: 'error', failureCode: 'SEND_STOPPED' }]);
  await updated.queue.retry(item.id);
  await settle();
  expect(updated.sent).toEqual(['один']);
});

test('nothing is asked of the store while nothing waits', async () => {
  await window.queue.enqueue(message('один'));
  await settle();
  const before = store.operations.length;
  // Waking the queue repeatedly must not read or write the store when everything has been
  // delivered.
  for (let tick = 0; tick < 10; tick++) window.queue.wake();
  await settle();
  expect(store.operations.length).toBe(before);
});

test('after its end nothing goes out, and what was under way is left as it was', async () => {
  let fail = (_: Error) => {};
  window.send = () =>
    new Promise((_, reject) => {
      fail = reject;
    });
  await window.queue.enqueue(message('один'));
  await settle();
  window.queue.stop();
  // The failure comes after the stop and must not be stored as an error. The item stays waiting,
  // so a new start sends it.
  fail(new Error('Аккаунт закрыт'));
  await settle();
  expect(store.outbox.items[0]).toMatchObject({ state: 'waiting' });

  window.send = () => {};
  await window.queue.start();
  await settle();
  expect(window.sent).toEqual(['один']);
});

/**
 * The chat id contains 502 and 503, which a careless search for status codes would take for a
 * gateway failure. The real status is the 403 after the address.
 */
const chatWithDigits = '/crypto/chats/50250350-4000-4000-8000-000000000000/events';

test.each<[string, unknown, boolean]>([
  ['no connection', new TypeError('Failed to fetch'), true],
  ['a gateway', new ApiError('Bad gateway', 502), true],
  [
    'a refusal whose address holds such digits',
    new Error(`Crypto API POST ${chatWithDigits} 403: no`),
    false,
  ],
  ['a conflict', new ApiError('timeout', 409), false],
  ['a broken protection, whatever else is said', new Error('SECURITY_X timeout'), false],
  [
    'a chat that the other one is preparing this moment',
    new Error(
      `Crypto API POST /crypto/chats/${CHAT}/enrollment/claim 409: Another trusted device is preparing this chat`,
    ),
    true,
  ],
  ['a computer that nobody has let in yet', new Error('SECURITY_TRANSFER_CONFIRMATION_REQUIRED'), true],
  ['a token that could not be renewed yet', new ApiError('Request failed with status 401', 401), true],
  ['a service that is asked too often', new ApiError('Too many requests', 429), true],
  ['a full disk', new Error('ENOSPC: no space left on device, write'), true],
  ['something unknown', new Error('странно'), false],
])('%s', (_, error, expected) => {
  // The second argument is true in each case, so the table says nothing about false.
  expect(isRetryable(error, true)).toBe(expected);
});

test('the list shows what it does not hold yet, and stays the same otherwise', async () => {
  await window.queue.enqueue(message('один'));
  await settle();
  const { id } = window.shown[0]!;
  const row = { id: 'server-один', clientMessageId: id, senderId: 'anna', text: 'один' };
  const messages = [{ ...row, contentFormat: 'plain' as const, createdAt: '' }];
  // Compared by identity: the row has the item's id as its client id, so nothing is missing and
  // the same array comes back.
  expect(mergeOutboxIntoMessages(messages, window.shown, 'anna')).toBe(messages);
  const [added] = mergeOutboxIntoMessages([], window.shown, 'anna');
  expect(added).toMatchObject({ id: 'server-один', clientMessageId: id, status: 'sent', text: 'один' });
  // Also by identity: the row is remembered for its item, so a second merge gives the same object
  // and not an equal copy.
  expect(mergeOutboxIntoMessages([], window.shown, 'anna')[0]).toBe(added);
});
