/*
 * Checks how `SingleRun` shares its runs when one fails while others wait.
 */
import { expect, test, vi } from 'vitest';
import { SingleRun } from './single-run';

test('two requests during a run share the next, also after a failure', async () => {
  let fail: (error: Error) => void = () => {};
  const task = vi.fn(async () => {});
  task.mockImplementationOnce(() => new Promise((_resolve, reject) => (fail = reject)));
  const single = new SingleRun(task);
  const first = single.run();
  expect(single.join()).toBe(first);
  // Both get the same promise. It starts the second run even though the first is rejected, hence
  // two calls, not three.
  const waiting = [single.run(), single.run()];
  fail(new Error('lost'));
  await expect(first).rejects.toThrow('lost');
  await Promise.all(waiting);
  expect(task).toHaveBeenCalledTimes(2);
  await single.run();
  expect(task).toHaveBeenCalledTimes(3);
});
