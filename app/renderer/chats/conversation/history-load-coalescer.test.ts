/*
 * Checks that refreshes requested during a load wait for it, even if it fails, then load once
 * together.
 */
import { expect, test, vi } from 'vitest';
import { HistoryLoadCoalescer } from './history-load-coalescer';

test('two refreshes behind one load share the next', async () => {
  const coalescer = new HistoryLoadCoalescer<string>();
  let fail: (error: Error) => void = () => {};
  const first = coalescer.start('chat', () => new Promise((_resolve, reject) => (fail = reject)));
  const load = vi.fn(async () => 'fresh');
  expect(coalescer.refresh('chat', load, true)).toBe(first);
  // Without `join` both wait: after `first` rejects, the earlier one calls `load` and the later
  // one joins that run.
  const waiting = [coalescer.refresh('chat', load), coalescer.refresh('chat', load)];
  fail(new Error('lost'));
  await expect(first).rejects.toThrow('lost');
  expect(await Promise.all(waiting)).toEqual(['fresh', 'fresh']);
  expect(load).toHaveBeenCalledTimes(1);
});
