/*
 * Plays a renewal whose answer gets lost, followed by a minute without a connection, on a fake
 * clock and against a fake service. The callbacks share `session`, `replaced` and `isOut`: the
 * first request replaces the token and starts the outage in one step. That renewal ends as a
 * transient failure, and the next one must succeed without the session expiring.
 */
import { ApiError } from '@nadri/api-client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { SessionRefresher } from './session-refresh';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'log').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it('an outage of a minute that swallows the answer to a renewal ends no session', async () => {
  let session: { accessToken: string; refreshToken: string } | null = {
    accessToken: 'access 1',
    refreshToken: 'refresh 1',
  };
  let replaced: { at: number; by: string | undefined } | null = null;
  let isOut = false;
  const onSessionExpired = vi.fn();
  const refresher = new SessionRefresher({
    getSession: () => session,
    saveSession: (accessToken, refreshToken) => {
      session = { accessToken, refreshToken };
    },
    clearSession: () => {
      session = null;
    },
    // The service takes a replaced token for 30 seconds, and for two minutes under the id that has replaced it.
    refresh: async (_, { requestId }) => {
      if (isOut) throw new TypeError('Failed to fetch');
      const age = replaced ? Date.now() - replaced.at : 0;
      // After 60 seconds the 30-second limit has passed, so the last renewal gets through only
      // under the id of the first request, which has 120 seconds.
      if (replaced && age > (replaced.by === requestId ? 120_000 : 30_000)) throw new ApiError('', 401);
      const isFirst = !replaced;
      // Set once, so time and id stay those of the first request, although it throws below.
      replaced ??= { at: Date.now(), by: requestId };
      isOut = isFirst;
      if (isFirst) throw new TypeError('Failed to fetch');
      return { accessToken: 'access 2', refreshToken: 'refresh 2' };
    },
    authorize() {},
    connectRealtime() {},
    disconnectRealtime() {},
    onRecovered() {},
    onTransientFailure() {},
    onSessionExpired,
  });
  // Awaited only after the clock has moved, since fake timers don't advance by themselves.
  const renewal = refresher.refresh('scheduled');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await renewal).toBe('transient-failure');
  isOut = false;
  expect(await refresher.refresh('online')).toBe('success');
  expect(onSessionExpired).not.toHaveBeenCalled();
});
