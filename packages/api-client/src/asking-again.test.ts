/*
 * Checks when a reading request is sent a second time, which of the two responses counts and which
 * request is given up. Each test lists the outcomes of successive requests, plays them through a
 * fake connection and moves fake timers forward. Whether the line is silent is remembered in a
 * module variable of `asking-again.ts`, so it carries over from one test to the next.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createChatsClient, createMessagesClient } from './index';
import { slowResponse } from './testing/slow-response';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const SECOND = 1000;

/** What comes of a request, and how many seconds after it was sent. */
type Outcome = readonly [seconds: number, preview: string];
/**
 * Never answered; only its signal can end it.
 */
const LOST: Outcome = [Number.POSITIVE_INFINITY, ''];
const BROKEN = 'Failed to fetch';
const REFUSED = 'Service Unavailable';

/** A connection on which the requests have these outcomes, one after the other. */
function connectionWith(...outcomes: Outcome[]) {
  const signals: AbortSignal[] = [];
  const fetch = vi.fn(async (_: string, init: RequestInit) => {
    // The number of signals so far is the index of this request, so it has to be read before the
    // new one is added. Requests beyond the list are lost.
    const [seconds, preview] = outcomes[signals.length] ?? LOST;
    const signal = init.signal!;
    signals.push(signal);
    await new Promise<void>((resolve, reject) => {
      // Rejects as a real `fetch` does when it is aborted.
      signal.addEventListener('abort', () => reject(signal.reason));
      // An infinite delay can't be handed to `setTimeout`, which would fire almost at once.
      if (Number.isFinite(seconds)) setTimeout(resolve, seconds * SECOND);
    });
    if (preview === BROKEN) throw new TypeError(BROKEN);
    if (preview === REFUSED) return Response.json({ message: REFUSED }, { status: 503 });
    return slowResponse([`{"url":"${preview}"}`], SECOND, signal);
  });
  // One entry for each request, in the order of sending.
  const isGivenUp = () => signals.map((signal) => signal.aborted);
  return { fetch, isGivenUp };
}

// Seconds count from the sending of each request, and the repeat leaves at 10 s. So 12 and 2 both
// arrive at 12 s, where the first request wins, while 14 and 1 mean a repeat that fails at 11 s
// and a first response at 14 s. A refusal counts only when it answers the first request.
test.each<[string, Outcome[], string, boolean[]]>([
  ['a response in time', [[9, 'first']], 'first', [false]],
  ['a lost response', [LOST, [1, 'second']], 'second', [true, false]],
  ['a slow response', [[12, 'first'], LOST], 'first', [false, true]],
  [
    'two responses at once',
    [
      [12, 'first'],
      [2, 'second'],
    ],
    'first',
    [false, true],
  ],
  [
    'a connection that breaks',
    [
      [12, BROKEN],
      [3, 'second'],
    ],
    'second',
    [true, false],
  ],
  [
    'a repeat that fails',
    [
      [14, 'first'],
      [1, BROKEN],
    ],
    'first',
    [false, true],
  ],
  [
    'a repeat that an overloaded service refuses',
    [
      [14, 'first'],
      [1, REFUSED],
    ],
    'first',
    [false, true],
  ],
  [
    'two refusals',
    [
      [14, REFUSED],
      [1, REFUSED],
    ],
    REFUSED,
    [false, true],
  ],
  ['a refusal without a repeated response', [[12, REFUSED], LOST], REFUSED, [false, true]],
  ['no connection', [[1, BROKEN]], BROKEN, [false]],
])('%s', async (_, outcomes, expected, isGivenUp) => {
  const connection = connectionWith(...outcomes);
  const preview = createChatsClient('', {}, connection).getLinkPreview('https://a');
  // Turns success and failure into a text, and handles a rejection before the clock moves.
  const shown = preview.then(
    ({ url }) => url,
    (error) => error.message,
  );
  // Long enough for the latest case, with its response at 14 s and the body after it.
  await vi.advanceTimersByTimeAsync(20 * SECOND);
  expect(await shown).toBe(expected);
  expect(connection.isGivenUp()).toEqual(isGivenUp);
  // Otherwise page engines let it wait for the first one.
  const [, repeat] = connection.fetch.mock.calls;
  if (repeat) expect(repeat[1]).toMatchObject({ cache: 'no-store' });
  // Neither the wait for a repeat nor a time limit may outlive the answer.
  expect(vi.getTimerCount()).toBe(0);
});

test('over a silent line one question is repeated, and the others as soon as anything is answered', async () => {
  const connection = connectionWith(LOST, LOST, LOST, LOST, [5, 'new'], [1, 'second'], [1, 'third']);
  const chats = createChatsClient('', {}, connection);
  const ask = (address: string) => chats.getLinkPreview(address).then(({ url }) => url);
  const questions = ['a', 'b', 'c'].map(ask);
  // Its outcome doesn't matter here, but a rejection has to be handled.
  questions[0]!.catch(() => {});
  await vi.advanceTimersByTimeAsync(40 * SECOND);
  // Three questions and the repeat of the first; the other two wait for a sign of life.
  expect(connection.fetch).toHaveBeenCalledTimes(4);

  const next = ask('d');
  // The new question is answered after 5 s, which releases the two waiting ones; their repeats
  // take 1 s more.
  await vi.advanceTimersByTimeAsync(10 * SECOND);
  expect(await Promise.all([next, ...questions.slice(1)])).toEqual(['new', 'second', 'third']);
});

test('what changes something is sent once', async () => {
  const connection = connectionWith(LOST, LOST, LOST);
  const chats = createChatsClient('', {}, connection);
  chats.pinChat('a').catch(() => {});
  chats.deleteChat('a').catch(() => {});
  chats.uploadAttachment('a', new File(['voice'], 'a.ogg')).catch(() => {});
  // Later than any repeat would leave, so three calls mean one for each change.
  await vi.advanceTimersByTimeAsync(25 * SECOND);
  expect(connection.fetch).toHaveBeenCalledTimes(3);
});

// After 5 s there is one request to give up, after 15 s there are two, and the caller's signal
// ends both.
test.each([5, 15])('a question that is cancelled after %i s is not asked again', async (seconds) => {
  const connection = connectionWith(LOST, LOST);
  const cancellation = new AbortController();
  const { signal } = cancellation;
  const page = createMessagesClient('', {}, connection).getMessages('a', { signal });
  const failure = page.catch((error) => error.name);
  await vi.advanceTimersByTimeAsync(seconds * SECOND);
  cancellation.abort();
  expect(await failure).toBe('AbortError');
  // Leaves time for a repeat that must not come.
  await vi.advanceTimersByTimeAsync(60 * SECOND);
  expect(connection.isGivenUp()).toEqual(seconds < 10 ? [true] : [true, true]);
});
