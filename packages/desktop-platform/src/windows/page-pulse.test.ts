/*
 * Checks how many beats a page that never answers is granted, with the machine's load faked.
 */
import { expect, test, vi } from 'vitest';
import { PagePulse } from './page-pulse';

vi.mock('node:os', () => ({ availableParallelism: () => 2, loadavg: () => [0.5, 0.5, 0.5] }));
let running = 1;
vi.mock('node:fs', () => ({ readFileSync: () => `0.50 0.50 0.50 ${running}/500 4242` }));

// A quiet beat counts 1, so the 16th exceeds 15; with 8 running on 2 processors it counts 0.25, so
// the 61st does.
test.each([
  ['a quiet computer', 1, 16],
  ['one that has just become busy', 8, 61],
])('on %s a silent page counts as stuck when it has had its time', (_, busy, beats) => {
  running = busy;
  const onStuck = vi.fn();
  const pulse = new PagePulse(() => new Promise(() => {}), onStuck);
  for (let beat = 1; beat < beats; beat++) pulse.beat();
  expect(onStuck).not.toHaveBeenCalled();
  pulse.beat();
  expect(onStuck).toHaveBeenCalledOnce();
});
