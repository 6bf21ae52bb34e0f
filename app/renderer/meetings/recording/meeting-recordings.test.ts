/*
 * Drives MeetingRecordings without any UI, using fake timers and a replaced fetch. Each test opens
 * an instance, advances the clock to let polls happen, swaps responders to change what the service
 * says, and then checks the store or the log of requests. Most cases concern overlapping work: a
 * poll, a consent answer, a download or a repeated request that is still pending when something
 * else happens.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { MeetingsClient } from '../meetings-client';
import { isAskedForConsent, MeetingRecordings } from './meeting-recordings';
import type { MeetingRecording } from './recordings';

/**
 * In 'consenting', so together with `accepted: false` it makes the question appear.
 */
const recording: MeetingRecording = {
  id: 'r1',
  mode: 'audio',
  state: 'consenting',
  captureMayContinue: false,
  createdAt: '2026-05-14T12:00:00Z',
  expiresAt: '2026-05-21T12:00:00Z',
};

type Responder = (body: { requestKey?: string }) => Response | Promise<Response>;
/** By the end of the path. */
let responses: Record<string, Responder>;
const requests: string[] = [];
/**
 * Does nothing until `open` replaces it, so the cleanup also works for a test that opened nothing.
 */
let stop = () => {};

/**
 * The first poll is only begun here. Tests advance the timers by 0 ms to let its responses arrive
 * before they look at the state.
 */
function open(): MeetingRecordings {
  const recordings = new MeetingRecordings({
    link: 'link',
    leaveToken: 'anna.secret',
    client: new MeetingsClient(() => 'token'),
  });
  stop = recordings.start();
  return recordings;
}

beforeEach(() => {
  // Has to precede `open`, whose polling would otherwise run on real timers.
  vi.useFakeTimers();
  requests.length = 0;
  responses = {
    '/capabilities': () => Response.json({ enabled: true }),
    '/link/recording': () => Response.json({ recording, accepted: false }),
    '/meetings/recordings': () => Response.json([recording]),
    '/consent': () => Response.json({}),
  };
  vi.stubGlobal('fetch', async (url: string, { method, body }: RequestInit) => {
    requests.push(`${method} ${url}`);
    // Looked up anew for each request, so a responder replaced during a test applies from the next
    // request on. A URL that matches no ending makes the stub reject.
    const path = Object.keys(responses).find((end) => url.endsWith(end));
    return responses[path!]!(JSON.parse(String(body ?? '{}')));
  });
});
afterEach(() => {
  stop();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

// Inside a meeting `read` awaits only the current recording. The 401 for the account's list is
// swallowed, so it neither hides the question nor marks the status as unavailable.
test('asks for consent also when the account is refused', async () => {
  responses['/meetings/recordings'] = () => new Response(null, { status: 401 });
  const { state } = open();
  await vi.advanceTimersByTimeAsync(0);
  expect(isAskedForConsent(state.getState())).toBe(true);
  expect(state.getState().isUnavailable).toBe(false);
});

test("asks for consent while the account's own recordings are still being read", async () => {
  responses['/meetings/recordings'] = () => new Promise(() => {});
  responses['/link/recording'] = () => Response.json({ recording: null, accepted: false });
  const { state } = open();
  await vi.advanceTimersByTimeAsync(0);
  responses['/link/recording'] = () => Response.json({ recording, accepted: false });
  await vi.advanceTimersByTimeAsync(2000);
  expect(state.getState().current).toEqual(recording);
  // The change of `current` from null to 'consenting' makes the list due again, yet the second
  // poll joins the pending reading instead of sending another.
  expect(requests.filter((request) => request.endsWith('/meetings/recordings'))).toHaveLength(1);
});

test('does not ask again because of a response from before the consent', async () => {
  const recordings = open();
  await vi.advanceTimersByTimeAsync(0);
  let finish: (response: Response) => void = () => {};
  responses['/link/recording'] = () => new Promise((resolve) => (finish = resolve));
  await vi.advanceTimersByTimeAsync(2000);
  // `answer` triggers a new reading that overwrites `finish`, so the older one is saved first.
  // That older reading began with `actions` at 0; the answer raises it to 1, and the late response
  // is dropped.
  const finishOld = finish;
  await recordings.answer(true);
  finishOld(Response.json({ recording, accepted: false }));
  await vi.advanceTimersByTimeAsync(0);
  expect(isAskedForConsent(recordings.state.getState())).toBe(false);
});

test('asks only once, also while the service can not be reached: the question covers the meeting', async () => {
  const recordings = open();
  const isAsked = () => isAskedForConsent(recordings.state.getState());
  await vi.advanceTimersByTimeAsync(0);
  responses['/file'] = () => new Promise(() => {});
  void recordings.download(recording);
  // A failure without a status counts as 500 in `sendAnswer`, which therefore waits 2000 ms and
  // tries again instead of giving up.
  responses['/consent'] = () => Promise.reject(new TypeError('offline'));
  const answering = recordings.answer(false);
  expect(isAsked()).toBe(false);
  // Polls go on meanwhile and still report `accepted: false`; `answeredId` keeps the question
  // hidden.
  await vi.advanceTimersByTimeAsync(6000);
  expect(isAsked()).toBe(false);
  const answers: unknown[] = [];
  responses['/consent'] = (body) => {
    // From here on the service reports the answer as received, as the readings after it would.
    responses['/link/recording'] = () => Response.json({ recording, accepted: true });
    return Response.json(answers.push(body));
  };
  await vi.advanceTimersByTimeAsync(2000);
  await answering;
  expect(answers).toEqual([{ accepted: false }]);
  await vi.advanceTimersByTimeAsync(0);
  expect(isAsked()).toBe(false);
  expect(recordings.state.getState().error).toBeNull();
});

test('asks about the next recording while the answer about the last one is still being sent', async () => {
  const recordings = open();
  await vi.advanceTimersByTimeAsync(0);
  let arrive = (_: Response) => {};
  responses['/consent'] = () => new Promise((resolve) => (arrive = resolve));
  const answering = recordings.answer(false);
  // With 'r1' answered and 'r2' current, the ids differ and the question appears again.
  const next = { ...recording, id: 'r2' };
  responses['/link/recording'] = () => Response.json({ recording: next, accepted: false });
  await vi.advanceTimersByTimeAsync(2000);
  expect(isAskedForConsent(recordings.state.getState())).toBe(true);
  arrive(Response.json({}));
  await answering;
  // The refusal of 'r1' marks `current` as failed only if it is still 'r1', so 'r2' stays
  // untouched.
  expect(recordings.state.getState().current).toEqual(next);
});

// A status below 500 is final: the answer is not repeated, `answeredId` returns to null and the
// service's message is shown.
test('asks again when the service has refused the answer', async () => {
  const recordings = open();
  await vi.advanceTimersByTimeAsync(0);
  responses['/consent'] = () => Response.json({ message: 'Ответ не принят.' }, { status: 400 });
  await recordings.answer(true);
  expect(isAskedForConsent(recordings.state.getState())).toBe(true);
  expect(recordings.state.getState().error).toBe('Ответ не принят.');
});

test('repeats a failed request under its key, and forgets it with another mode', async () => {
  const recordings = open();
  await vi.advanceTimersByTimeAsync(0);
  const keys: unknown[] = [];
  responses['/link/recording'] = ({ requestKey }) => {
    // Polls use the same path but carry no key, so only real requests are collected.
    if (requestKey) keys.push(requestKey);
    return Promise.reject(new TypeError('offline'));
  };
  await recordings.request();
  await recordings.request();
  recordings.setMode('video');
  await recordings.request();
  // The key survives a failure, so a repeat can be recognized as the same request. `setMode`
  // clears it, which gives the third request a new one.
  expect(keys[1]).toBe(keys[0]);
  expect(keys[2]).not.toBe(keys[0]);
  expect(recordings.state.getState()).toMatchObject({ isBusy: false, error: expect.any(String) });
});

test('requests another recording although the answer to the last request was lost', async () => {
  responses['/link/recording'] = () => Response.json({ recording: null, accepted: false });
  const recordings = open();
  await vi.advanceTimersByTimeAsync(0);
  const keys: unknown[] = [];
  responses['/link/recording'] = ({ requestKey }) => {
    if (!requestKey) return Response.json({ recording: { ...recording, state: 'ready' }, accepted: true });
    keys.push(requestKey);
    return Promise.reject(new TypeError('offline'));
  };
  await recordings.request();
  // This poll finds 'r1' where `current` was null. The changed id shows that the lost request had
  // arrived, so its key is dropped and the next request gets another.
  await vi.advanceTimersByTimeAsync(2000);
  await recordings.request();
  expect(new Set(keys).size).toBe(2);
});

test('stops the running recording also while an older one is being downloaded', async () => {
  const recordings = open();
  await vi.advanceTimersByTimeAsync(0);
  responses['/file'] = () => new Promise(() => {});
  responses['/stop'] = () => Response.json({});
  // A download sets `downloadingId` but not `isBusy`, which is what would make `stop` return
  // early. The stop goes to the current 'r1', not to 'r0'.
  void recordings.download({ ...recording, id: 'r0' });
  expect(recordings.state.getState()).toMatchObject({ isBusy: false, downloadingId: 'r0' });
  await recordings.stop();
  expect(requests).toContainEqual(expect.stringMatching(/^POST .*\/recordings\/r1\/stop$/));
});

test('asks nothing more where nothing is recorded', async () => {
  responses['/capabilities'] = () => Response.json({ enabled: false });
  open();
  await vi.advanceTimersByTimeAsync(60_000);
  // The one request is for the capabilities; a negative answer aborts polling.
  expect(requests).toHaveLength(1);
});

test('reads the list of all recordings every ten seconds', async () => {
  open();
  // The first reading of `current` can make the list due again, so a second list request may fall
  // into these two seconds. Counting starts after them: lists read at 0 s come again at 10 and 20
  // s.
  await vi.advanceTimersByTimeAsync(2000);
  requests.length = 0;
  await vi.advanceTimersByTimeAsync(20_000);
  const lists = requests.filter((request) => request.endsWith('/meetings/recordings'));
  expect(lists).toHaveLength(2);
});
