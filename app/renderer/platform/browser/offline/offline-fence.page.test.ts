/*
 * Runs the fence module as several tabs would, each with its own `ownSession` over one shared
 * `localStorage`. The tests check which tab still gets a fence once another has begun a session,
 * and what remains of the former user when the new mark can't be written.
 */
import { expect, test, vi } from 'vitest';

/** Each tab has modules of its own, and all share the storage. */
async function openTab() {
  // Without the reset, a second import would return the same module and thus the same tab.
  vi.resetModules();
  return import('./offline-fence');
}

test('a tab that has not heard of the next session yet can not save its account under that', async () => {
  const before = await openTab();
  expect(before.isCurrentOfflineFence(before.currentOfflineFence())).toBe(true);
  const next = await openTab();
  const fence = next.startOfflineSession();
  expect(before.currentOfflineFence()).toBeNull();
  expect(next.currentOfflineFence()).toBe(fence);
});

test('a tab that the next session has signed out can not end it, however late its own sign-out is done', async () => {
  const before = await openTab();
  const stop = before.onOtherOfflineSession(before.endOfflineSession);
  const next = await openTab();
  const fence = next.startOfflineSession();
  // Sent by hand, since a browser doesn't fire `storage` in the window that made the change.
  window.dispatchEvent(new StorageEvent('storage', { key: 'nadri:offline-session-fence:v1' }));
  before.endOfflineSession();
  expect(next.currentOfflineFence()).toBe(fence);
  stop();
});

test('a browser whose storage is full takes nobody who signs in for the user before', async () => {
  const tokenOf = (sub: string) => `x.${btoa(JSON.stringify({ sub, sessionId: 'session' }))}.x`;
  const tab = await openTab();
  tab.startOfflineSession(tokenOf('anna'));
  expect(tab.isOfFormerUser(tokenOf('boris'))).toBe(true);
  const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  tab.startOfflineSession(tokenOf('boris'));
  // The failed write has also removed anna's mark, so there is no former user to compare with.
  expect(tab.isOfFormerUser(tokenOf('boris'))).toBe(false);
  full.mockRestore();
});
