/*
 * Runs `ChatSession` against a stubbed `fetch` and a fake clock. Each test sets what polls and
 * sendings are answered with, moves the clock, and then reads the state or the recorded requests.
 * The user is `anna`, by the part of the leave token before the dot, so messages from `boris`
 * count as those of others.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ChatSession } from './chat-session';

const message = (sequence: number, senderId = 'boris', text = `№ ${sequence}`) => ({
  id: `m${sequence}`,
  sequence,
  senderId,
  senderName: 'Борис',
  createdAt: '2026-05-14T12:00:00Z',
  text,
  imageSize: 0,
});

const polls: string[] = [];
const sent: FormData[] = [];
/**
 * The stub calls whichever function is set at the time of the request, so a test can change the
 * answers midway.
 */
let respond: () => Response | Promise<Response>;
let respondToSending: () => Response | Promise<Response>;
let stop = () => {};
const revoked = vi.fn();

function open(): ChatSession {
  const chat = new ChatSession({ link: 'link', leaveToken: 'anna.secret', revoked });
  stop = chat.start();
  return chat;
}

beforeEach(() => {
  vi.useFakeTimers();
  revoked.mockClear();
  polls.length = 0;
  sent.length = 0;
  respond = () => Response.json([]);
  respondToSending = () => Response.json({});
  vi.stubGlobal('fetch', async (url: string, { body }: RequestInit) => {
    // Only sending has a form as its body; every other request counts as a poll.
    if (!(body instanceof FormData)) {
      polls.push(url);
      return respond();
    }
    sent.push(body);
    return respondToSending();
  });
});
afterEach(() => {
  // The chat's timer belongs to the fake clock, so it is cleared while that clock is still in
  // place.
  stop();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('counts what others write while it is hidden, and lists a repeated message once', async () => {
  respond = () => Response.json([message(1), message(2, 'anna')]);
  const chat = open();
  // Moving by 0 ms lets the first poll's promises settle without reaching the next poll.
  await vi.advanceTimersByTimeAsync(0);
  respond = () => Response.json([message(2, 'anna', 'Новее'), message(3)]);
  await vi.advanceTimersByTimeAsync(2000);
  respond = () => Response.json([]);
  const { messages, unreadCount } = chat.state.getState();
  expect(messages.map(({ text }) => text)).toEqual(['№ 1', 'Новее', '№ 3']);
  // Messages 1 and 3 are from `boris`; message 2 is the user's own and is not counted, though it
  // came twice.
  expect(unreadCount).toBe(2);
  expect(polls[1]).toMatch(/after=2$/);
  chat.setVisible(true);
  expect(chat.state.getState().unreadCount).toBe(0);
});

test('reads on at once after a full page', async () => {
  respond = () => Response.json(Array.from({ length: 100 }, (_, index) => message(index + 1)));
  open();
  await vi.advanceTimersByTimeAsync(0);
  respond = () => Response.json([message(101)]);
  // A full page is followed by the next poll after 50 ms. At the usual 2000 ms there would be just
  // one poll by now.
  await vi.advanceTimersByTimeAsync(1000);
  expect(polls).toHaveLength(2);
});

test('sends a failed message again under its id, and a changed one under a new id', async () => {
  const chat = open();
  chat.setText('Привет');
  respondToSending = () => Promise.reject(new TypeError('offline'));
  await chat.send();
  expect(chat.state.getState()).toMatchObject({
    text: 'Привет',
    sending: false,
    sendError: 'Не удалось отправить. Проверьте сеть и повторите.',
  });
  // This one fails too, with the draft untouched, so it must repeat the first id.
  await chat.send();
  chat.setText('Привет!');
  respondToSending = () => Response.json({});
  await chat.send();
  const [first, second, changed] = sent.map((form) => form.get('id'));
  expect(second).toBe(first);
  expect(changed).not.toBe(first);
  expect(chat.state.getState()).toMatchObject({ text: '', sendError: null });
});

test('lets the user write on when their message has arrived without its answer', async () => {
  const chat = open();
  let fail = (_: Error) => {};
  respondToSending = () => new Promise((_, reject) => (fail = reject));
  chat.setText('Привет');
  void chat.send();
  // The id is read when the poll is answered, because the form exists only after sending has
  // begun.
  respond = () => Response.json([{ ...message(1, 'anna', 'Привет'), id: sent[0]?.get('id') }]);
  await vi.advanceTimersByTimeAsync(2000);
  expect(chat.state.getState()).toMatchObject({ messages: [{ text: 'Привет' }], sending: false, text: '' });
  chat.setText('Как дела?');
  // The failure comes after the poll has already confirmed the message, so it must not touch the
  // new draft.
  fail(new TypeError('offline'));
  await vi.advanceTimersByTimeAsync(0);
  expect(chat.state.getState()).toMatchObject({ sendError: null, text: 'Как дела?' });
});

// The limit itself, 5242880 bytes, is still taken and one byte more is not; a GIF is refused by
// its type, however small.
test.each([
  { type: 'image/png', size: 5 * 1024 * 1024, isTaken: true },
  { type: 'image/png', size: 5 * 1024 * 1024 + 1, isTaken: false },
  { type: 'image/gif', size: 1, isTaken: false },
])('takes a $type of $size bytes: $isTaken', ({ type, size, isTaken }) => {
  const chat = open();
  chat.pickImage(new File([new Uint8Array(size)], 'picture', { type }));
  const { file, sendError } = chat.state.getState();
  expect([file !== null, sendError === null]).toEqual([isTaken, isTaken]);
});

test('ends with the participation', async () => {
  respond = () => Response.json({ message: 'Встреча завершена' }, { status: 410 });
  open();
  // Long enough for several polls at the 5-second pause after a failure, so a single poll proves
  // that the chat has stopped.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(revoked).toHaveBeenCalledOnce();
  expect(polls).toHaveLength(1);
});

test('a message of another form costs nobody the others', async () => {
  // The entry that is no record is dropped, while a bad field falls back: the name to an empty
  // text, the time to the epoch.
  respond = () => Response.json([null, { ...message(1), createdAt: 'gestern', senderName: {} }, message(2)]);
  const chat = open();
  await vi.advanceTimersByTimeAsync(0);
  const { messages } = chat.state.getState();
  expect(messages).toMatchObject([{ id: 'm1', senderName: '' }, message(2)]);
  expect(Date.parse(messages[0]!.createdAt)).toBe(0);
});
