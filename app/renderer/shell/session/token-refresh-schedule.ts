import type { RefreshOutcome } from '../../core/session-refresh';
import { bindRealtimeSessionEvents, REPEATED_ANSWER_MS, refreshDelayMs } from '../../core/session-refresh';

/** Timers above this fire at once. */
const LONGEST_TIMER_MS = 2_147_483_647;
/** A fresh token that already looks expired means a clock ahead of the service's, not a need for another token. */
const CLOCK_AHEAD_RETRY_MS = 60_000;
/** Rhythm of the session restore, also used while the socket waits for a refresh that failed, or is closed each time. */
const CONNECTION_RETRY_MS = 15_000;
/** Once no lost answer is repeated any more. The socket notices sooner when a service is back after hours. */
const LONG_OUTAGE_RETRY_MS = 60_000;
const FOREGROUND_MARGIN_MS = 5_000;

interface ScheduleServices {
  accessToken(): string | null;
  refresh(reason: string): Promise<RefreshOutcome>;
  realtime: Parameters<typeof bindRealtimeSessionEvents>[0]['realtime'] & { readonly connected: boolean };
  onRealtimeReady(): void;
}

/** Keeps the signed-in session's access token fresh; returns the undo. */
export function startTokenRefreshSchedule(services: ScheduleServices): () => void {
  const ended = new AbortController();
  const { signal } = ended;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let closedAt = Number.NEGATIVE_INFINITY;
  /** Since when renewals have been in vain. */
  let failingSince: number | null = null;

  function arm(delay: number, run: () => void = () => void refreshNow('scheduled')) {
    clearTimeout(timer);
    if (signal.aborted) return;
    timer = setTimeout(run, Math.min(delay, LONGEST_TIMER_MS));
  }

  function schedule() {
    const token = services.accessToken();
    if (token) arm(refreshDelayMs(token));
    else clearTimeout(timer);
  }

  function scheduleFresh() {
    failingSince = null;
    const token = services.accessToken();
    if (token) arm(refreshDelayMs(token) || CLOCK_AHEAD_RETRY_MS);
  }

  function scheduleRetry() {
    // Saved chats are open without a token. There the restore of the session asks again.
    if (!services.accessToken()) return;
    failingSince ??= performance.now();
    const mayBeRepeated = performance.now() - failingSince < REPEATED_ANSWER_MS;
    arm(mayBeRepeated ? CONNECTION_RETRY_MS : LONG_OUTAGE_RETRY_MS);
  }

  async function refreshNow(reason: string) {
    clearTimeout(timer);
    if ((await services.refresh(reason)) === 'transient-failure') scheduleRetry();
    else scheduleFresh();
  }

  function onVisibilityChange() {
    if (document.visibilityState !== 'visible') return;
    const token = services.accessToken();
    // Without a connection the timer may be what brings it back.
    const isFresh = failingSince === null && services.realtime.connected;
    if (token && isFresh && refreshDelayMs(token) > FOREGROUND_MARGIN_MS) schedule();
    else void refreshNow('foreground');
  }

  /** A refused handshake ends the protocol client's own attempts; asking again at once could loop for ever. */
  function onRefusedHandshake() {
    arm(CONNECTION_RETRY_MS);
  }

  /** A new token opens a new connection, which the service may close as well. */
  function onClosed(reason: string) {
    const pause = closedAt + CONNECTION_RETRY_MS - performance.now();
    if (pause > 0) {
      arm(pause, () => onClosed(reason));
      return;
    }
    closedAt = performance.now();
    void refreshNow(reason);
  }

  window.addEventListener('online', () => void refreshNow('online'), { signal });
  document.addEventListener('visibilitychange', onVisibilityChange, { signal });
  // Not only this schedule renews the session: requests that are refused do so, too.
  window.addEventListener('nadri:session-refreshed', scheduleFresh, { signal });
  window.addEventListener('nadri:session-refresh-failed', scheduleRetry, { signal });
  services.realtime.on('realtime:refused', onRefusedHandshake);
  const unbind = bindRealtimeSessionEvents({
    realtime: services.realtime,
    refresh: onClosed,
    onReady: services.onRealtimeReady,
  });
  schedule();

  return () => {
    ended.abort();
    clearTimeout(timer);
    services.realtime.off('realtime:refused', onRefusedHandshake);
    unbind();
  };
}
