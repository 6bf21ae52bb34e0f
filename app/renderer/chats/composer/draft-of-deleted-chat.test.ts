/*
 * Plays an hour of fake time against a service that answers each draft save with 404, for a plain
 * and a protected chat.
 */
import { ApiError } from '@nadri/api-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PlayedService } from './testing/played-service';
import { PLAIN, PlayedWindow, SAFE } from './testing/played-window';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

test.each([
  ['plain', PLAIN],
  ['protected', SAFE],
])('%s: a draft whose chat the other one has deleted is not sent again and again', async (_, chat) => {
  const service = new PlayedService();
  const saveDraft = vi.fn(async (): Promise<never> => {
    // DraftStore takes a 404 for a chat that is gone: `reconnect` then skips its draft unless
    // events were missed.
    throw new ApiError('Чат не найден', 404);
  });
  service.saveDraft = saveDraft;
  const phone = new PlayedWindow(service);
  await vi.advanceTimersByTimeAsync(20);
  phone.write(chat, 'И ещё: я купила билет на');
  await vi.advanceTimersByTimeAsync(3_600_000);
  // It was 240 times an hour.
  expect(saveDraft.mock.calls.length).toBeLessThan(5);
  // Giving up on the service must not cost the user their text.
  expect(phone.text(chat)).toBe('И ещё: я купила билет на');
});
