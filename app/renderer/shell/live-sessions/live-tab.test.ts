/*
 * A refused lock query counts as no live tab: isTabLive turns the rejection into null and answers
 * false instead of throwing.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { isTabLive } from './live-tab';

afterEach(() => vi.unstubAllGlobals());

test('a guest whose browser keeps nothing of websites is let into a meeting', async () => {
  const query = async () => {
    throw new DOMException('Access to the Locks API is denied in this context.', 'SecurityError');
  };
  vi.stubGlobal('navigator', { locks: { query } });
  expect(await isTabLive()).toBe(false);
});
