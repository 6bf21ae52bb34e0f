/*
 * Checks on fake time when a wrapped request counts as silent. `ask` sends timed pieces through
 * `unlessSilent`, and `outcomeOf` lets an hour pass and reduces the result to a text or an error
 * name, so one comparison covers a whole scenario. The last test switches to real time because it
 * talks to a real server.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RecordingService } from './testing/recording-service';
import { slowResponse } from './testing/slow-response';
import { unlessSilent } from './unless-silent';

const SECOND = 1000;
const HOUR = 3600 * SECOND;
const line = 'x'.repeat(50_000);

beforeEach(() => {
  vi.useFakeTimers();
  // As page engines do it.
  const { text } = Response.prototype;
  // Hides the cause of a broken body, so the error names expected below appear only if
  // `unlessSilent` takes the reason from its signal.
  vi.spyOn(Response.prototype, 'text').mockImplementation(function (this: Response) {
    return text.call(this).catch(() => {
      throw new TypeError('Failed to fetch');
    });
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const ask = (pieces: readonly (string | undefined)[], pauseSeconds: number, init: RequestInit = {}) =>
  unlessSilent(async (_, { signal }) => slowResponse(pieces, pauseSeconds * SECOND, signal))('/', init);

/** Its text, or the name of its failure, once everything is over. */
async function outcomeOf(response: Promise<Response>): Promise<string> {
  // Reading starts, and failures are caught, before the clock moves; a rejection during that hour
  // would otherwise be unhandled.
  const text = response.then((one) => one.text()).catch((error) => error.name);
  await vi.advanceTimersByTimeAsync(HOUR);
  expect(vi.getTimerCount()).toBe(0);
  return text;
}

// With the limit of 60,000 ms, a pause of 50 s leaves 10,000, and the 50,000 bytes that follow
// fill it up again. A single byte costs 10,000 ms and brings back 1, so the drops run out of time
// during the seventh wait.
test.each([
  ['a long response is read to its end, however slow the line', Array(30).fill(line), 50, line.repeat(30)],
  ['a response that stops coming fails', [line, undefined], 1, 'RequestTimeoutError'],
  ['a response that comes in drops fails', Array(10_000).fill('x'), 10, 'RequestTimeoutError'],
])('%s', async (_, pieces, pauseSeconds, outcome) => {
  expect(await outcomeOf(ask(pieces, pauseSeconds))).toBe(outcome);
});

test('a caller may take its time to read', async () => {
  const response = await ask([line, line, line], 1);
  // Once a piece is queued, the stream stops pulling. No wait is running then, so this hour isn't
  // counted.
  await vi.advanceTimersByTimeAsync(HOUR);
  expect(await outcomeOf(Promise.resolve(response))).toBe(line.repeat(3));
});

test('a response that nobody reads gives its connection back', async () => {
  let connection: AbortSignal | null | undefined;
  await unlessSilent(async (_, { signal }) => {
    connection = signal;
    return slowResponse([undefined], 0, signal);
  })('/', {});
  // The stream pulls its first piece even without a reader, so the limit runs out and aborts the
  // request's signal.
  await vi.advanceTimersByTimeAsync(HOUR);
  expect([connection?.aborted, vi.getTimerCount()]).toEqual([true, 0]);
});

test("a caller's own cancellation is not taken for silence", async () => {
  const cancellation = new AbortController();
  const outcome = outcomeOf(ask([line, undefined], 1, { signal: cancellation.signal }));
  cancellation.abort();
  expect(await outcome).toBe('AbortError');
});

test('a response keeps what it says of itself, with a body or without', async () => {
  vi.useRealTimers();
  const service = await RecordingService.start();
  service.respond = ({ path }) => ({
    status: path === '/old' ? 307 : 404,
    headers: { Location: '/new', ETag: '1' },
  });
  const request = (path: string, method = 'GET') => unlessSilent(fetch)(service.origin + path, { method });
  const { url, redirected, status, headers } = await request('/old');
  // A constructed `Response` has an empty `url` and `redirected` false, so both must be carried
  // over.
  expect([url, redirected, status, headers.get('ETag')]).toEqual([`${service.origin}/new`, true, 404, '1']);
  expect((await request('/new', 'HEAD')).status).toBe(404);
  service.close();

  // Page engines give it an empty body.
  const noContent = Object.defineProperty(new Response(''), 'status', { value: 204 });
  // Building a `Response` with status 204 and a body throws, hence the same object has to come
  // back.
  expect(await unlessSilent(async () => noContent)('/', {})).toBe(noContent);
});
