/*
 * Plays tabs of one browser on fake time with a replaced fetch, to check who is signed in after a
 * sign-out that could not reach the service. Each test starts from two tabs with the same user,
 * breaks the network, moves the clock and then looks at a tab that stayed or was opened later.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { loadTab, PlayedService, PlayedTab, playStorage } from './testing/played-tabs';

const MINUTE = 60_000;
const pause = (ms: number) => vi.advanceTimersByTimeAsync(ms);

beforeEach(playStorage);
afterEach(() => {
  // splice(0) empties the shared list while handing out its tabs, so the next test does not close
  // them again.
  for (const tab of tabs.splice(0)) tab.close();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  localStorage.clear();
});

const tabs: PlayedTab[] = [];
async function open() {
  const tab = new PlayedTab(await loadTab());
  tabs.push(tab);
  await pause(1000);
  return tab;
}

async function openTwo() {
  const service = new PlayedService();
  vi.stubGlobal('fetch', service.fetch);
  const first = await open();
  void first.signIn('anna');
  await pause(1000);
  const second = await open();
  expect([first.user, second.user]).toEqual(['anna', 'anna']);
  return { service, first, second };
}

test.each([
  ['opens a third tab', false],
  ['closes the first', true],
])(
  'who could not sign out in one tab, goes on in the other and then %s stays signed in',
  async (_, closes) => {
    const { service, first, second } = await openTwo();
    vi.stubGlobal('fetch', async () => Promise.reject(new TypeError('Failed to fetch')));
    void first.signOut();
    await pause(MINUTE);
    vi.stubGlobal('fetch', service.fetch);
    // A minute of rejected requests has not signed the user out in the tab that asked for it.
    expect(first.user).toBe('anna');

    second.write();
    await pause(10 * MINUTE);
    if (closes) window.dispatchEvent(new Event('pagehide'));
    else await open();
    await pause(MINUTE);
    expect(second.user).toBe('anna');
  },
);

// The page is hidden about 6 seconds after the sign-out began. A request that takes 4 seconds has
// failed by then, one that takes a minute is still open.
test.each([
  ['has failed', 4000],
  ['is still under way', MINUTE],
])(
  'who writes a last word in another tab and closes the browser once the sign-out %s is signed out',
  async (_, ms) => {
    const { service, first, second } = await openTwo();
    vi.stubGlobal('fetch', async () => {
      await new Promise((resolve) => setTimeout(resolve, ms));
      throw new TypeError('Failed to fetch');
    });
    void first.signOut();
    await pause(3000);
    second.write();
    await pause(3000);
    window.dispatchEvent(new Event('pagehide'));
    await pause(1000);
    vi.stubGlobal('fetch', service.fetch);
    const next = await open();
    await pause(MINUTE);
    expect(next.user).toBeNull();
  },
);
