/*
 * Runs VisibleChat with stub conversations under fake timers, so its 500 ms wait after a null chat
 * passes at once. The stubs record their markRead calls in an array, which shows which chats were
 * read and how often.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { VisibleChat } from './visible-chat';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('leaves a chat unread that only shows until the one of a clicked notification opens', () => {
  const read: string[] = [];
  const visible = new VisibleChat((chatId) => ({
    isShown: true,
    state: { subscribe: () => () => {} },
    markRead: async () => void read.push(chatId),
    checkPendingSend: async () => {},
  }));
  visible.set('from before');
  visible.set('notified');
  // 'from before' follows null and only waits; the second set clears that timer and reads
  // 'notified' at once.
  vi.runAllTimers();
  expect(read).toEqual(['notified']);

  // set ignores a repeated id, so without this step 'notified' would not be read again.
  visible.set(null);
  visible.set('notified');
  vi.runAllTimers();
  expect(read).toEqual(['notified', 'notified']);
});

it('leaves a chat unread in whose place a request for conversation stands', () => {
  const read: string[] = [];
  const change = { now: () => {} };
  const conversation = {
    isShown: false,
    state: {
      subscribe: (listener: () => void) => {
        change.now = listener;
        return () => {};
      },
    },
    markRead: async () => void read.push('closed'),
    checkPendingSend: async () => {},
  };
  const visible = new VisibleChat(() => conversation);
  visible.set('closed');
  vi.runAllTimers();
  change.now();
  expect([read, visible.isSeen('closed')]).toEqual([[], false]);

  // Both may write to each other again.
  conversation.isShown = true;
  change.now();
  expect([read, visible.isSeen('closed')]).toEqual([['closed'], true]);
});
