/*
 * Runs SessionRefresher and its schedule against a played service on a fake clock, to show that a
 * renewal whose answer is lost signs nobody out. Each opened window keeps its own session, while
 * the refresh token lies in a cookie object that windows may share. A renewal reads that cookie,
 * asks the service and writes the replacement back before the window gets its tokens. Online
 * events are dispatched on the one global window, so they aren't aimed at a single opened one.
 */
import { ApiError, type AuthTokens, type RefreshOptions } from '@nadri/api-client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { SessionRefresher } from '../../core/session-refresh';
import { startTokenRefreshSchedule } from './token-refresh-schedule';

const SECOND = 1000;
const MINUTE = 60 * SECOND;

beforeEach(() => {
  vi.useFakeTimers();
  for (const level of ['info', 'log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(() => {
  // Stops the schedules while the fake clock is still in place, and empties the list for the next
  // test.
  for (const { stop } of windows.splice(0)) stop();
  vi.useRealTimers();
  vi.restoreAllMocks();
  localStorage.clear();
});

/** As the service keeps them: a replaced token works for 30 seconds, and for two minutes under the id that has replaced it. */
class PlayedService {
  /** The requests that come now arrive, but their answers are lost. */
  losesAnswers = false;
  isAway = false;
  private readonly tokens = new Map([['first', { replacedAt: 0, by: '' }]]);

  async refresh(token: string, { requestId = '', timeoutMs = 0 }: RefreshOptions): Promise<AuthTokens> {
    const { losesAnswers } = this;
    const used = this.tokens.get(token)!;
    if (!this.isAway) {
      const isRepeat = used.by === requestId;
      // A token replaced at 0 s and sent again at 40 s is refused under another id, since 40 is
      // over 30, but accepted under the id that replaced it, since 40 is under 120.
      if (used.replacedAt && Date.now() - used.replacedAt >= (isRepeat ? 120 : 30) * SECOND)
        throw new ApiError('', 401);
      // Only the first use sets time and id, so a repeat doesn't prolong either limit. The token
      // counts as replaced even if the answer is lost below.
      used.replacedAt ||= Date.now();
      used.by ||= requestId;
    }
    if (this.isAway || losesAnswers) {
      await new Promise((resolve) => setTimeout(resolve, timeoutMs));
      throw new TypeError('Failed to fetch');
    }
    const refreshToken = crypto.randomUUID();
    this.tokens.set(refreshToken, { replacedAt: 0, by: '' });
    return { accessToken: newToken(), refreshToken };
  }
}

/**
 * The expiry, in seconds, follows the fake clock, and the random first part keeps two tokens of
 * the same millisecond apart.
 */
const newToken = () =>
  `${crypto.randomUUID()}.${btoa(JSON.stringify({ exp: (Date.now() + 15 * MINUTE) / 1000 }))}.x`;

const windows: { stop(): void }[] = [];

/** All windows of a browser have one cookie. */
function openWindow(service: PlayedService, cookie = { value: 'first' }) {
  let session: { accessToken: string; refreshToken: string } | null = {
    accessToken: newToken(),
    refreshToken: '',
  };
  let sleep = Promise.resolve();
  const refresher = new SessionRefresher({
    getSession: () => session,
    saveSession: (accessToken) => {
      session = { accessToken, refreshToken: '' };
    },
    clearSession: () => {
      session = null;
    },
    refresh: async (_, options) => {
      const tokens = await service.refresh(cookie.value, options);
      // The cookie changes before the sleep: other windows already send the new token while this
      // one still waits for its answer.
      cookie.value = tokens.refreshToken;
      await sleep;
      return tokens;
    },
    authorize() {},
    connectRealtime() {},
    disconnectRealtime() {},
    onRecovered: () => window.dispatchEvent(new Event('nadri:session-refreshed')),
    onTransientFailure() {},
    onSessionExpired() {},
  });
  // The socket notices a dead network only after 45 seconds.
  const realtime = { connected: true, on() {}, off() {} };
  const stop = startTokenRefreshSchedule({
    accessToken: () => session?.accessToken ?? null,
    refresh: (reason) => refresher.refresh(reason),
    realtime,
    onRealtimeReady() {},
  });
  /** The browser gets the answers, the window only when it wakes up. Returns what wakes it. */
  const fallAsleep = () => {
    let wake = () => {};
    // The executor runs at once, so the returned function is the resolver. A renewal reads this
    // variable when its answer arrives, so falling asleep later doesn't hold it back.
    sleep = new Promise((resolve) => (wake = resolve));
    return wake;
  };
  const opened = { isSignedIn: () => !!session, refresher, fallAsleep, stop };
  windows.push(opened);
  return opened;
}

const comeBack = () => window.dispatchEvent(new Event('online'));

/** The network comes back for a moment, in which a renewal reaches the service, and after 40 seconds for good. */
async function playOutage(service: PlayedService, meanwhile = () => {}) {
  await vi.advanceTimersByTimeAsync(3 * MINUTE);
  // A renewal that arrives now marks its token as replaced. When the service is back, 1 + 39 = 40
  // seconds later, only a repeat under the same id is still accepted.
  service.losesAnswers = true;
  comeBack();
  await vi.advanceTimersByTimeAsync(SECOND);
  service.isAway = true;
  meanwhile();
  await vi.advanceTimersByTimeAsync(39 * SECOND);
  service.isAway = service.losesAnswers = false;
}

it.each([
  ['', () => {}],
  [
    ', also if the user looks elsewhere whether there is a network, and comes back',
    () => {
      vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('visible');
      document.dispatchEvent(new Event('visibilitychange'));
    },
  ],
])('an outage of 40 seconds that swallows the answer to a renewal signs nobody out%s', async (_, then) => {
  const service = new PlayedService();
  const { isSignedIn } = openWindow(service);
  await playOutage(service);
  then();
  await vi.advanceTimersByTimeAsync(30 * MINUTE);
  expect(isSignedIn()).toBe(true);
});

it('nor does it in a browser with two tabs', async () => {
  const service = new PlayedService();
  const cookie = { value: 'first' };
  const tabs = [openWindow(service, cookie), openWindow(service, cookie)];
  await playOutage(service);
  comeBack();
  await vi.advanceTimersByTimeAsync(30 * MINUTE);
  expect(tabs.map(({ isSignedIn }) => isSignedIn())).toEqual([true, true]);
});

it.each(['gets the answer to an earlier renewal', 'hears that somebody has signed in'])(
  'nor when another tab wakes up during the outage and %s',
  async (news) => {
    const service = new PlayedService();
    const cookie = { value: 'first' };
    const [used, other] = [openWindow(service, cookie), openWindow(service, cookie)];
    // An answer to the renewal that starts next changes the shared cookie at once, but this tab
    // gets its tokens only when wake is called.
    const wake = other.fallAsleep();
    comeBack();
    await playOutage(service, () => (news.startsWith('gets') ? wake() : other.refresher.cancel()));
    await vi.advanceTimersByTimeAsync(30 * MINUTE);
    expect(used.isSignedIn()).toBe(true);
  },
);

it('whoever signs in next does not go on with a renewal of the user before', async () => {
  const service = new PlayedService();
  const { refresher } = openWindow(service);
  const refresh = vi.spyOn(service, 'refresh');
  service.isAway = true;
  const renewal = refresher.refresh('online');
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(await renewal).toBe('transient-failure');
  refresher.beginSession();
  void refresher.refresh('online');
  // Read without waiting, so the second refresh has to reach the service synchronously; otherwise
  // the last id would still be one of the first renewal.
  const ids = refresh.mock.calls.map(([, { requestId }]) => requestId);
  expect(ids.at(-1)).not.toBe(ids[0]);
});
