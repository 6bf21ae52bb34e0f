/*
 * Runs the wait for quiet on fake timers; observe starts a wait, and its flag tells whether that
 * wait has ended.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { beginCryptoActivity, markCryptoActivity, waitForCryptoQuiet } from './crypto-activity';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function observe(userId: string, cancelled = () => false) {
  const seen = { quiet: false };
  void waitForCryptoQuiet(userId, cancelled).then(() => {
    seen.quiet = true;
  });
  return seen;
}

test('background work waits for the end of all operations and a moment more', async () => {
  const ends = [beginCryptoActivity('anna'), beginCryptoActivity('anna')];
  const [anna, boris] = [observe('anna'), observe('boris')];
  await vi.advanceTimersByTimeAsync(5_000);
  expect([anna.quiet, boris.quiet]).toEqual([false, true]);

  // A second call must not end the other operation.
  ends[0]!();
  ends[0]!();
  // Five seconds far exceed the 1,200 ms of quiet, so it is the second operation that holds the
  // work back.
  await vi.advanceTimersByTimeAsync(5_000);
  expect(anna.quiet).toBe(false);

  ends[1]!();
  await vi.advanceTimersByTimeAsync(1_000);
  markCryptoActivity('anna');
  // The mark at 1,000 ms moves the end of the wait to 2,200 ms: at 2,100 the work still waits, at
  // 2,300 it goes on.
  await vi.advanceTimersByTimeAsync(1_100);
  expect(anna.quiet).toBe(false);
  await vi.advanceTimersByTimeAsync(200);
  expect(anna.quiet).toBe(true);
});

test('cancelled work is let go while the account is still busy', async () => {
  const end = beginCryptoActivity('vera');
  let cancelled = false;
  const vera = observe('vera', () => cancelled);
  await vi.advanceTimersByTimeAsync(1_000);
  cancelled = true;
  // Cancellation is looked at between pauses of at most 200 ms, so the wait ends although the
  // operation still runs.
  await vi.advanceTimersByTimeAsync(1_200);
  expect(vera.quiet).toBe(true);
  end();
});
