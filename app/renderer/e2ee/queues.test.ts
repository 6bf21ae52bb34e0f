/*
 * Runs the helpers for queues, turns and flights against promises that each test settles by
 * itself, and compares the recorded order of events. The maps are looked at as well, since an
 * entry left behind would hold a key after its work is over. One test drives a fake clock; the
 * others use real time.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { type Flight, joinFlight, type Queue, runInOrder, Turn } from './queues';

// Also after a failed test, so that a fake clock doesn't stop the timers of the next one.
afterEach(() => void vi.useRealTimers());

test('steps of one key run in order, a failure reaches only its own caller, and nothing is left behind', async () => {
  const queue: Queue = new Map();
  const events: string[] = [];
  const step = (name: string, fails = false) =>
    runInOrder(queue, 'key', async () => {
      events.push(`${name} begins`);
      await new Promise((resolve) => setTimeout(resolve, 1));
      events.push(`${name} ends`);
      if (fails) throw new Error(name);
      return name;
    });
  const results = await Promise.allSettled([step('a', true), step('b'), step('c')]);
  expect(events).toEqual(['a begins', 'a ends', 'b begins', 'b ends', 'c begins', 'c ends']);
  expect(results.map(({ status }) => status)).toEqual(['rejected', 'fulfilled', 'fulfilled']);
  expect(queue.size).toBe(0);
});

test('a step that waits long leaves its turn to others, and takes it again for the rest', async () => {
  vi.useFakeTimers();
  const queue: Queue = new Map();
  const events: string[] = [];
  const note = (event: string) => async () => void events.push(event);
  const enter = (step: () => Promise<void>) => runInOrder(queue, 'key', step);
  let answer = (_: string) => {};
  const waiting = Turn.take(enter, async (turn) => {
    const request = new Promise<string>((resolve) => {
      answer = resolve;
    });
    events.push(await turn.giveWay(request, note('leaves'), note('comes back')));
  });
  const next = Turn.take(enter, note('next'));
  // One second is within the limit of 1,500 ms for a turn, so the queue is still held. The next
  // second passes the limit: the first step leaves, and `next` gets in although the request has no
  // answer yet.
  await vi.advanceTimersByTimeAsync(1_000);
  expect(events).toEqual([]);
  await vi.advanceTimersByTimeAsync(1_000);
  await next;
  answer('answer');
  await waiting;
  expect(events).toEqual(['leaves', 'next', 'comes back', 'answer']);
});

test('a run is shared until it has read what later callers wait for; they share the next one', async () => {
  const flights = new Map<string, Flight<number>>();
  const runs: { close: () => void; end: (result: number) => void }[] = [];
  const join = () =>
    joinFlight(flights, 'chat', (close) => new Promise<number>((end) => void runs.push({ close, end })));
  const early = [join(), join()];
  await vi.waitFor(() => expect(runs).toHaveLength(1));
  runs[0]!.close();
  // The first run is closed but not over: these two wait for its end, then share one second run.
  const late = [join(), join()];
  runs[0]!.end(1);
  expect(await Promise.all(early)).toEqual([1, 1]);
  await vi.waitFor(() => expect(runs).toHaveLength(2));
  // The second run hasn't called `close`, so even a caller who comes after its start may join it.
  late.push(join());
  runs[1]!.end(2);
  expect(await Promise.all(late)).toEqual([2, 2, 2]);
  expect(runs).toHaveLength(2);
  expect(flights.size).toBe(0);
});
