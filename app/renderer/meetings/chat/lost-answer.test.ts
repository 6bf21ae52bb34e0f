/*
 * Runs a chat session against a stubbed fetch that stores each posted message but leaves the post
 * unanswered, so the session can learn of its arrival only from a later read. Fake timers move the
 * session along.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ChatSession } from './chat-session';

const messages: object[] = [];
let stop = () => {};

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('fetch', (_url: string, { body }: RequestInit) => {
    // A request without a form is a read. It empties the list, so each message is handed out once.
    if (!(body instanceof FormData)) return Promise.resolve(Response.json(messages.splice(0)));
    const text = body.get('text');
    messages.push({
      id: body.get('id'),
      sequence: 1,
      senderId: 'anna',
      senderName: 'Анна',
      createdAt: '2026-05-14T12:00:00Z',
      text,
      imageSize: 0,
    });
    // The others have the message, but its answer never comes.
    return new Promise(() => {});
  });
});
afterEach(() => {
  // Stops the session while the fake timers and the stub are still in place.
  stop();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('lets the user write on when their message has arrived without its answer', async () => {
  const chat = new ChatSession({ link: 'link', leaveToken: 'anna.secret', revoked() {} });
  stop = chat.start();
  await vi.advanceTimersByTimeAsync(0);
  chat.setText('Привет');
  // Not awaited, because the post itself never gets an answer.
  void chat.send();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(chat.state.getState()).toMatchObject({ messages: [{ text: 'Привет' }], sending: false, text: '' });
  chat.setText('Как дела?');
  void chat.send();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(chat.state.getState()).toMatchObject({ sendError: null, text: '' });
});
