import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { VisibleChat } from './visible-chat';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('leaves a chat unread that only shows until the one of a clicked notification opens', () => {
  const read: string[] = [];
  const visible = new VisibleChat((chatId) => ({
    state: { subscribe: () => () => {} },
    markRead: async () => void read.push(chatId),
    checkPendingSend: async () => {},
  }));
  visible.set('from before');
  visible.set('notified');
  vi.runAllTimers();
  expect(read).toEqual(['notified']);

  visible.set(null);
  visible.set('notified');
  vi.runAllTimers();
  expect(read).toEqual(['notified', 'notified']);
});
