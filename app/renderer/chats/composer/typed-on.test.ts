/*
 * Checks that what is typed in the composer while a correction of a message is on its way is still
 * there after the application has ended. Each test submits a correction through a fake
 * `editMessage`, types something newer, ends the window with `kill()` and opens a second one on
 * the disk that this returns. The clock is fake, so time passes only through `pause`.
 */
import { ApiError } from '@nadri/api-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Message } from '../../content/message';
import { PlayedService } from './testing/played-service';
import { noMessages, PLAIN, PlayedWindow } from './testing/played-window';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});
/**
 * The async variant also lets promise callbacks run between the timers, which awaited work in the
 * composer needs.
 */
const pause = (ms = 1_000) => vi.advanceTimersByTimeAsync(ms);

test.each([
  ['after', true],
  ['before', false],
])(
  'what is typed on while a correction is being saved outlives an end of the application %s the answer',
  async (_, isAnswered) => {
    const service = new PlayedService();
    let message = { id: 'm1', senderId: 'anna', text: 'Приду в семь', contentFormat: 'markdown' } as Message;
    const messages = { ...noMessages, find: () => message };
    const editMessage = async (...[, , text]: unknown[]) => {
      await new Promise((resolve) => setTimeout(resolve, 3_000));
      message = { ...message, text: String(text) };
      // The message has changed by now, but this window never learns of it.
      if (!isAnswered) await new Promise(() => {});
      return { editedAt: '2026-01-01T00:00:00.000Z' };
    };
    const window = new PlayedWindow(service, { messages, chatsApi: { editMessage } as never });
    await pause();
    window.composer(PLAIN).show();
    window.composer(PLAIN).startEdit(message);
    window.write(PLAIN, 'Приду в восемь');
    void window.composer(PLAIN).submit();
    await pause();
    window.write(PLAIN, 'Приду завтра в восемь');
    // The save takes 3 s and 6 s have passed since `submit`, so the window ends after the message
    // has changed.
    await pause(5_000);
    const next = new PlayedWindow(service, { messages, disk: window.kill() });
    next.composer(PLAIN).show();
    await pause();
    // That the message is seen in the chat must not clear the newer text.
    next.composer(PLAIN).observeAccepted([{ id: 'm1' }]);
    expect(next.text(PLAIN)).toBe('Приду завтра в восемь');
  },
);

test('what is typed after a refused correction was begun anew outlives the application', async () => {
  const service = new PlayedService();
  const message = { id: 'm1', senderId: 'anna', text: 'Приду в семь', contentFormat: 'markdown' } as Message;
  const messages = { ...noMessages, find: () => message };
  const editMessage = async () => {
    await new Promise((resolve) => setTimeout(resolve, 3_000));
    throw new ApiError('Too many requests', 429);
  };
  const window = new PlayedWindow(service, { messages, chatsApi: { editMessage } as never });
  await pause();
  window.composer(PLAIN).startEdit(message);
  window.write(PLAIN, 'Приду в восемь');
  void window.composer(PLAIN).submit();
  // As it is shown until the answer.
  window.composer(PLAIN).startEdit({ ...message, text: 'Приду в восемь' });
  // The refusal comes 3 s after `submit`, so during this pause, when the edit has already been
  // begun anew.
  await pause(5_000);
  window.write(PLAIN, 'Приду в девять');
  await pause();
  const next = new PlayedWindow(service, { messages, disk: window.kill() });
  next.composer(PLAIN).show();
  await pause();
  expect(next.text(PLAIN)).toBe('Приду в девять');
});
