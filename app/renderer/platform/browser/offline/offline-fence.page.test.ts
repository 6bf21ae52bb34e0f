import { expect, test, vi } from 'vitest';

/** Each tab has modules of its own, and all share the storage. */
async function openTab() {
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
