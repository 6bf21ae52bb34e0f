/*
 * Checks that `LoginApproval` counts a request's time by the service's clock and not the phone's.
 * A simulated answer carries the service's `Date`, from which the shared clock module learns the
 * difference.
 */
import { afterEach, expect, it, vi } from 'vitest';

const ORIGIN = 'https://service.test';
const SERVICE_TIME = Date.UTC(2026, 11, 25);

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.resetModules();
});

it.each([
  ['200 s ahead', 200_000, 175],
  ['an hour behind', -3_600_000, 175],
])('a phone whose clock is %s lets a computer in as long as the service waits', async (_, lead, seconds) => {
  // By its own clock, the phone that is 200 s ahead would have 175 - 200 = -25 s left and refuse
  // the request.
  vi.useFakeTimers({ now: SERVICE_TIME + lead });
  vi.stubGlobal('__NADRI_API_ORIGIN__', ORIGIN);
  vi.resetModules();
  // Loaded only now, after the origin is stubbed, and both from the same fresh set of modules, so
  // they share one clock.
  const { LoginApproval } = await import('./login-approval');
  const { observeServerClock } = await import('../../core/server-clock');
  const request = {
    id: crypto.randomUUID(),
    status: 'pending',
    expiresAt: new Date(SERVICE_TIME + 175_000).toISOString(),
    publicKey: 'key',
    deviceLabel: 'Nadri Desktop',
  };
  // As every request to the service does.
  const inspectLogin = async () => {
    const response = new Response('', { headers: { Date: new Date(SERVICE_TIME).toUTCString() } });
    Object.defineProperty(response, 'url', { value: `${ORIGIN}/crypto/qr-login/inspect` });
    observeServerClock(ORIGIN, response, performance.now());
    return request;
  };
  const approval = new LoginApproval({ inspectLogin } as never);
  await approval.inspect('code');
  expect(approval.state.getState()).toMatchObject({ request, secondsLeft: seconds });
  vi.advanceTimersByTime(175_000);
  expect(approval.state.getState().secondsLeft).toBe(0);
  approval.reset();
});
