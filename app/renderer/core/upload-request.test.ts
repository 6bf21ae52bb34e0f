/*
 * Sends uploads through `serviceFetch` with a played `XMLHttpRequest` and a fake clock. The tests
 * report progress, let time pass and then answer or abort, which shows when the time limit ends an
 * upload and when it must not. The outcome is either status and text or the name of the error.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { serviceFetch } from './service-fetch';

const MINUTE = 60_000;
const TOTAL = 24_000_000;
let request: PlayedRequest;

/** A page engine's request, whose line the test plays. */
class PlayedRequest {
  readonly upload: { onprogress?: (event: { loaded: number; total: number }) => void } = {};
  readonly headers: Record<string, string> = {};
  status = 0;
  responseText = '';
  onload = () => {};
  onabort = () => {};
  onloadend = () => {};
  open = vi.fn();
  send = vi.fn();

  constructor() {
    request = this;
  }
  setRequestHeader(name: string, value: string): void {
    this.headers[name] = value;
  }
  /**
   * Keeps the order of a browser: the outcome first, then `onloadend`, which clears the timer.
   */
  abort(): void {
    this.onabort();
    this.onloadend();
  }
  answer(status: number, text: string): void {
    Object.assign(this, { status, responseText: text });
    this.onload();
    this.onloadend();
  }
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('XMLHttpRequest', PlayedRequest);
  // Never settles, so an upload that went through `fetch` would have no outcome.
  vi.stubGlobal('fetch', () => new Promise(() => {}));
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function upload(signal?: AbortSignal) {
  const init = { method: 'PUT', headers: { 'X-Proof': '1' }, body: new FormData(), signal, isUpload: true };
  const outcome = vi.fn();
  void serviceFetch('/file', 'token', init, 'https://api.example')
    .then(async (response) => [response.status, await response.text()])
    .catch((error) => error.name)
    .then(outcome);
  return outcome;
}

test('an upload on a dead line ends after a minute, a slow one goes on until it is answered', async () => {
  const dead = upload();
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(dead).toHaveBeenCalledWith('TypeError');

  const slow = upload();
  // Steps of 400,000 bytes, 54 seconds apart, stay below the limit, which is at least 60 seconds
  // after each report.
  for (let loaded = 0; loaded <= TOTAL; loaded += TOTAL / 60) {
    request.upload.onprogress!({ loaded, total: TOTAL });
    await vi.advanceTimersByTimeAsync(0.9 * MINUTE);
  }
  // The last bytes are still on their way.
  await vi.advanceTimersByTimeAsync(MINUTE);
  request.answer(409, 'no');
  await vi.advanceTimersByTimeAsync(0);
  expect(slow).toHaveBeenCalledWith([409, 'no']);
  expect(request.headers).toEqual({ authorization: 'Bearer token', 'x-proof': '1' });
  // A timer left behind would abort a request that is already over.
  expect(vi.getTimerCount()).toBe(0);
});

test('an upload goes on while a program on the computer, which has taken much of it at once, still sends that', async () => {
  const outcome = upload();
  // Before the end at most 2,000,000 bytes count as buffered: at 8 per millisecond that adds 250
  // seconds to the minute, enough for pauses of 3 minutes. After the last report it is 8,000,000
  // bytes, so 1,060 seconds cover the 14 minutes.
  for (const loaded of [6_000_000, 7_600_000, 9_200_000, TOTAL]) {
    request.upload.onprogress!({ loaded, total: TOTAL });
    await vi.advanceTimersByTimeAsync(loaded < TOTAL ? 3 * MINUTE : 14 * MINUTE);
  }
  request.answer(200, '');
  await vi.advanceTimersByTimeAsync(0);
  expect(outcome).toHaveBeenCalledWith([200, '']);
});

test('an upload that its user takes back ends at once', async () => {
  const cancellation = new AbortController();
  const outcome = upload(cancellation.signal);
  cancellation.abort();
  await vi.advanceTimersByTimeAsync(0);
  // The signal's own reason is passed on; without it this would be the `TypeError` of a stuck
  // upload.
  expect(outcome).toHaveBeenCalledWith('AbortError');
});
