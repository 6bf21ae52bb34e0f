/*
 * Runs the renewal of a session's tokens against fakes: the request answers at once unless a test
 * replaces it, pauses end immediately, and the other dependencies write what they are told into
 * one list. Comparing that whole list proves the order of the calls and also that nothing else was
 * called. The session lives in a variable that tests can replace during a run, which plays a
 * sign-in that overtakes the renewal. The timing of the next renewal, the claims of a token and
 * the realtime binding are tested beside it, without the refresher.
 */
import { ApiError, type RefreshOptions, RequestTimeoutError } from '@nadri/api-client';
import { b64url, utf8 } from '@nadri/shared/e2ee/encoding';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { assertSameSession, readSessionClaims } from './access-token';
import { finishBeforeClosing } from './closing';
import { bindRealtimeSessionEvents, refreshDelayMs, SessionRefresher } from './session-refresh';

const NOW = Date.parse('2026-01-01T00:00:00.000Z');

/**
 * Only the middle part carries data; the other two are plain words, so what reads these tokens
 * can't depend on a signature.
 */
function tokenWith(claims: Record<string, unknown>): string {
  return `header.${b64url(utf8(JSON.stringify(claims)))}.signature`;
}

// The margin is a fifth of the remaining time, held between 5 and 60 seconds. With 900 s left, 180
// is cut to 60 and 840 remain; with 20 s left, 4 is raised to 5 and 15 remain. With 3 s left the
// result would be negative, so the lower bound of one second applies.
test.each([
  ['15 minutes left', tokenWith({ exp: NOW / 1000 + 900 }), 840_000],
  ['20 seconds left', tokenWith({ exp: NOW / 1000 + 20 }), 15_000],
  ['3 seconds left', tokenWith({ exp: NOW / 1000 + 3 }), 1_000],
  ['an ended token', tokenWith({ exp: NOW / 1000 - 1 }), 0],
  ['no end', tokenWith({ exp: 'soon' }), 60_000],
  ['no JSON', 'a.%%%.c', 60_000],
  ['no parts', 'token', 60_000],
])('the next refresh with %s', (_name, token, delay) => {
  expect(refreshDelayMs(token, NOW)).toBe(delay);
});

test('the claims of a session outlive a refresh, not another sign-in', () => {
  // The first letter takes two bytes in UTF-8, and the bytes 8E 3F 3E become `jj8-`, where
  // ordinary base64 has a `+`. A reader that knows only that alphabet, or takes bytes for letters,
  // fails here.
  const token = tokenWith({ sub: 'ю?>', sessionId: 's1' });
  const claims = readSessionClaims(token);
  expect(claims).toEqual({ userId: 'ю?>', sessionId: 's1' });
  const refreshed = tokenWith({ sub: 'ю?>', sessionId: 's1', exp: 5 });
  expect(assertSameSession(claims!, refreshed)).toBe(refreshed);
  for (const other of [tokenWith({ sub: 'ю?>', sessionId: 's2' }), null, 'a.b']) {
    expect(() => assertSameSession(claims!, other)).toThrow('QR_SESSION_CHANGED');
  }
  // An empty user id makes the claims as good as missing.
  expect(readSessionClaims(tokenWith({ sub: '', sessionId: 's1' }))).toBeNull();
});

const TOKENS = { accessToken: 'a2', refreshToken: 'r2' };

function setUp() {
  let session: { accessToken: string; refreshToken: string } | null = {
    accessToken: 'a1',
    refreshToken: 'r1',
  };
  const calls: string[] = [];
  // Turns a call into one line, such as `authorize a2`, so that names, arguments and order are
  // compared together.
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      void calls.push([name, ...args].join(' '));
  const refresh = vi.fn(async (_token: string, _options: RefreshOptions) => TOKENS);
  const sleep = vi.fn(async (_milliseconds: number) => {});
  const refresher = new SessionRefresher({
    // Read anew at each call: the refresher asks again after every wait to see whether its session
    // is still there.
    getSession: () => session,
    saveSession: (accessToken, refreshToken) => {
      session = { accessToken, refreshToken };
    },
    clearSession: () => {
      session = null;
      calls.push('clear');
    },
    refresh,
    authorize: note('authorize'),
    connectRealtime: note('connect'),
    disconnectRealtime: note('disconnect'),
    onRecovered: note('recovered'),
    onTransientFailure: note('transient'),
    onSessionExpired: note('expired'),
    sleep,
  });
  return {
    refresher,
    refresh,
    sleep,
    calls,
    session: () => session,
    // Replaces the session without telling the refresher, which has to notice by the access token
    // `other` instead of `a1`.
    signIn: (refreshToken: string) => {
      session = { accessToken: 'other', refreshToken };
    },
  };
}

beforeEach(() => void vi.spyOn(console, 'info').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

test('all who ask meanwhile share one refresh', async () => {
  const { refresher, refresh, calls, session } = setUp();
  // The first call stores its promise before it returns, so the second finds it. The run keeps the
  // reason of the first.
  const outcomes = await Promise.all([refresher.refresh('scheduled'), refresher.refresh('auth-error')]);
  expect(outcomes).toEqual(['success', 'success']);
  expect(refresh).toHaveBeenCalledTimes(1);
  expect(session()).toEqual(TOKENS);
  expect(calls).toEqual(['authorize a2', 'connect a2', 'recovered']);
});

test('at start-up the socket is left to the application', async () => {
  const { refresher, calls } = setUp();
  await refresher.refresh('startup');
  expect(calls).toEqual(['authorize a2', 'recovered']);
});

test('trouble of the service is tried again under the same request id', async () => {
  const { refresher, refresh, sleep } = setUp();
  refresh
    .mockRejectedValueOnce(new ApiError('', 503))
    .mockRejectedValueOnce(new RequestTimeoutError())
    // What a network's own sign-in page returns.
    .mockResolvedValueOnce(null as never);
  // Three failures use up the three pauses, and the fourth attempt gets the tokens. The `null`
  // counts as a failure because the answer is checked for tokens.
  expect(await refresher.refresh('online')).toBe('success');
  expect(sleep.mock.calls.flat()).toEqual([750, 1500, 3000]);
  // A new id is made only after a valid answer, so all four attempts carry the same one.
  expect(new Set(refresh.mock.calls.map(([, options]) => options.requestId)).size).toBe(1);
});

test.each([
  ['no connection', new TypeError('fetch failed')],
  ['too many requests', new ApiError('', 429)],
])('lasting trouble keeps the session: %s', async (_, trouble) => {
  const { refresher, refresh, calls, session } = setUp();
  refresh.mockRejectedValue(trouble);
  expect(await refresher.refresh('scheduled')).toBe('transient-failure');
  // One attempt and one more after each of the three pauses. A 429 is left out of the refusals,
  // and a `TypeError` has no status at all.
  expect(refresh).toHaveBeenCalledTimes(4);
  expect(calls).toEqual(['transient']);
  expect(session()?.refreshToken).toBe('r1');
});

test.each([400, 401, 403])('a refusal with %i ends the session once', async (status) => {
  const { refresher, refresh, calls } = setUp();
  refresh.mockRejectedValue(new ApiError('', status));
  expect(await refresher.refresh('scheduled')).toBe('expired');
  // The session is already cleared, so this sends no request, and the next line returns before it
  // reports the end a second time.
  expect(await refresher.refresh('scheduled')).toBe('no-session');
  refresher.expireCurrentSession();
  expect(calls).toEqual(['clear', 'disconnect', 'expired']);
});

test('a response for a session that another one replaced is dropped', async () => {
  const { refresher, refresh, calls, session, signIn } = setUp();
  refresh.mockImplementation(async () => {
    signIn('new');
    return TOKENS;
  });
  // The check for the current session comes before the tokens are saved; otherwise `r2` would
  // overwrite `new`.
  expect(await refresher.refresh('scheduled')).toBe('cancelled');
  expect([calls, session()?.refreshToken]).toEqual([[], 'new']);
});

test('a refusal that comes after a sign-in leaves the new session alone, also in a browser', async () => {
  const { refresher, refresh, calls, session, signIn } = setUp();
  refresh.mockImplementation(async () => {
    // Their refresh tokens are cookies: both sessions have the same text here.
    signIn('r1');
    throw new ApiError('', 401);
  });
  // With equal refresh tokens only the access token shows the change. Without that comparison the
  // 401 would clear the session that has just begun.
  expect(await refresher.refresh('startup')).toBe('cancelled');
  expect([calls, session()?.accessToken]).toEqual([[], 'other']);
});

test('whoever closes the application during a refresh is still signed in at the next start', async () => {
  const { refresher, refresh, session } = setUp();
  refresh.mockImplementation(async () => {
    // Lets the answer come only after closing has begun, so the test passes only if closing waits
    // for the run.
    await new Promise((resolve) => setTimeout(resolve));
    return TOKENS;
  });
  void refresher.refresh('startup');
  await finishBeforeClosing();
  expect(session()).toEqual(TOKENS);
});

test('a cancelled refresh breaks off its request, which could bring back the cookie of the session before', async () => {
  const { refresher, refresh } = setUp();
  const running = refresher.refresh('startup');
  // No `await` comes before the request, so it has been made by the time `refresh` returns, and
  // its signal can be read here.
  const { signal } = refresh.mock.lastCall![1];
  expect(signal?.aborted).toBe(false);
  refresher.cancel();
  expect(signal?.aborted).toBe(true);
  // The fake ignores the signal and still delivers tokens; they are dropped because `cancel` has
  // also let go of the run.
  expect(await running).toBe('cancelled');
});

test('a refresh cancelled during a pause sends nothing more', async () => {
  const { refresher, refresh, sleep } = setUp();
  refresh.mockRejectedValue(new ApiError('', 500));
  // Cancels from within the pause, so the check right after it must stop the loop before a second
  // attempt.
  sleep.mockImplementation(async () => refresher.cancel());
  expect(await refresher.refresh('scheduled')).toBe('cancelled');
  expect(refresh).toHaveBeenCalledTimes(1);
});

test('a fault after the response is not taken for one of the request', async () => {
  const { refresher, refresh, calls } = setUp();
  // Makes the first noted call, `authorize`, throw once the tokens are saved. Accepting them
  // happens outside the `try` around the request, so the error reaches the caller instead of
  // causing another attempt.
  calls.push = () => {
    throw new Error('broken');
  };
  await expect(refresher.refresh('scheduled')).rejects.toThrow('broken');
  expect(refresh).toHaveBeenCalledTimes(1);
});

test('only the end of a connection by the service asks for new tokens', () => {
  const listeners = new Map<string, (payload: unknown) => void>();
  const refresh = vi.fn();
  const unbind = bindRealtimeSessionEvents({
    realtime: {
      on: (event, listener) => void listeners.set(event, listener as (payload: unknown) => void),
      off: (event) => void listeners.delete(event),
    },
    refresh,
    onReady: () => {},
  });
  // The reason `transport close` is no refusal, so it must leave no entry in the list below.
  listeners.get('disconnect')?.({ reason: 'transport close' });
  listeners.get('disconnect')?.({ reason: 'io server disconnect' });
  listeners.get('auth:error')?.(undefined);
  expect(refresh.mock.calls.flat()).toEqual(['io-server-disconnect', 'auth-error']);
  unbind();
  expect(listeners.size).toBe(0);
});
