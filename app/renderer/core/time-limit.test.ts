/*
 * Plays up to two requests on a fake clock to see which answer `firstAnswer` passes on. Each case
 * gives the seconds and the outcome of both requests; the second starts when the first fails, or
 * after 5 seconds.
 */
import { ApiError } from '@nadri/api-client';
import { beforeEach, expect, it, vi } from 'vitest';
import { firstAnswer } from './time-limit';

beforeEach(() => {
  vi.useFakeTimers();
  return () => vi.useRealTimers();
});

const after = (seconds: number, text: string) => ({ seconds, text });
/**
 * Far beyond the 60 seconds that the test lets pass, so this request stays open.
 */
const LOST = after(1e6, 'yes');

// In the second case the other request starts at 5 s, the first fails at 6 s, and the answer comes
// at 7 s.
it.each([
  { when: 'the first is slow', requests: [after(9, 'yes'), after(30, 'no')], result: 'yes' },
  { when: 'the first fails late', requests: [after(6, 'no'), after(2, 'yes')], result: 'yes' },
  { when: 'the second fails', requests: [after(9, 'yes'), after(1, 'no')], result: 'yes' },
  {
    when: 'the first is lost and the second is refused',
    requests: [LOST, after(1, 'refused')],
    result: 'refused',
  },
  {
    when: 'the first is refused late, and the second is lost',
    requests: [after(6, 'refused'), LOST],
    result: 'refused',
  },
  { when: 'both fail', requests: [after(30, 'no'), after(30, 'not again')], result: 'not again' },
])('the answer counts, whichever request brings it: $when', async ({ requests, result }) => {
  const ask = async () => {
    const { seconds, text } = requests.shift()!;
    await new Promise((resolve) => setTimeout(resolve, seconds * 1000));
    if (text === 'refused') throw new ApiError(text, 403);
    if (text !== 'yes') throw new Error(text);
    return text;
  };
  const answer = firstAnswer(ask).catch(({ message }) => message);
  await vi.advanceTimersByTimeAsync(60_000);
  // `nothing` wins only while the answer is still open, so a hanging call fails instead of
  // blocking.
  expect(await Promise.race([answer, 'nothing'])).toBe(result);
});

it('asks only once when the service refuses', async () => {
  const ask = vi.fn().mockRejectedValue(new ApiError('Forbidden', 403));
  await expect(firstAnswer(ask)).rejects.toThrow('Forbidden');
  expect(ask).toHaveBeenCalledOnce();
});
