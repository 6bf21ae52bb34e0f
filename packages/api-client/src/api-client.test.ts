/*
 * Checks how the client sends, repeats, refuses and times out requests. The first tests talk to a
 * recording service that is started for each of them: a test sets `respond`, calls the shared
 * client and then looks at `requests`. The timing tests need no service; they pass in a connection
 * whose `fetch` is silent or slow and move fake timers forward.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { ApiClient, createApiClient } from './api-client';
import { createChatsClient } from './chats-client';
import type { Connection } from './request';
import { errorMessageFromBody } from './response';
import { RecordingService } from './testing/recording-service';
import { slowResponse } from './testing/slow-response';
import { createUsersClient } from './users-client';

let service: RecordingService;
let client: ApiClient;

beforeEach(async () => {
  service = await RecordingService.start();
  client = createApiClient(service.origin, { 'X-Nadri-Platform': 'electron' });
});
afterEach(() => service.close());

test('a new token reaches the request that is sent again, and every waiting one', async () => {
  service.respond = ({ headers }) =>
    headers.authorization === 'Bearer new' ? { body: { ok: true } } : { status: 401 };
  client.setAuthorization('old');
  let refresh: Promise<boolean> | undefined;
  client.setUnauthorizedHandler(() => {
    // Three requests are refused at about the same time, and `??=` lets them all wait for one
    // refresh.
    refresh ??= new Promise((resolve) =>
      setTimeout(() => {
        // Set before the promise resolves, because each request is sent again with the client's
        // current headers as soon as the handler says true.
        client.setAuthorization('new');
        resolve(true);
      }, 20),
    );
    return refresh;
  });
  const answers = await Promise.all([client.get('/a'), client.post('/b', {}), client.get('/c')]);
  expect(answers).toEqual([{ ok: true }, { ok: true }, { ok: true }]);
  // Three refused requests and three repeats.
  expect(service.requests).toHaveLength(6);
});

test('a second refusal is final', async () => {
  service.respond = () => ({ status: 401 });
  let calls = 0;
  // Promises a new token every time, yet is asked once: the response to the repeat is parsed
  // whatever its status.
  client.setUnauthorizedHandler(async () => {
    calls += 1;
    return true;
  });
  await expect(client.get('/a')).rejects.toMatchObject({
    name: 'ApiError',
    status: 401,
    message: 'Request failed with status 401',
  });
  expect([calls, service.requests.length]).toEqual([1, 2]);
});

// A single text keeps its spaces. In a list, blank texts and values that aren't texts are left out
// and the rest is joined. With nothing usable, the status makes the message.
test.each([
  ['a text', { message: ' Занято ' }, ' Занято '],
  ['several texts', { message: ['one', ' ', 7, 'two'] }, 'one; two'],
  ['a blank text', { message: ' ' }, 'Request failed with status 400'],
  ['no JSON', null, 'Request failed with status 400'],
])('the message of an error body with %s', (_name, body, message) => {
  expect(errorMessageFromBody(body, 400)).toBe(message);
});

test('an empty or unreadable success is null', async () => {
  service.respond = ({ path }) => (path === '/empty' ? { status: 204 } : { body: '<html>' });
  expect([await client.get('/empty'), await client.get('/page')]).toEqual([null, null]);
});

// The refusal comes before anything is sent, so the service records no request.
test('paths of plain history are refused once it is gone, others are not', async () => {
  client.setLegacyHistoryPurged(true);
  const refused = [
    '/chats/1/messages?before=x',
    '/chats/1/draft',
    '/chats/direct/messages',
    '/attachments/7',
    '/chats/link-preview?url=x',
  ];
  for (const path of refused) await expect(client.get(path)).rejects.toMatchObject({ status: 410 });
  expect(service.requests).toEqual([]);

  // The last path only begins like a refused one: the pattern wants a slash, a question mark or
  // the end after `attachments`.
  const allowed = ['/chats', '/chats/1', '/chats/1/calls?', '/chats/1/read', '/attachments-of-others'];
  for (const path of allowed) await client.get(path);
  client.setLegacyHistoryPurged(false);
  await client.get('/chats/1/messages');
  // The allowed paths and the one that was refused until the flag was cleared.
  expect(service.requests).toHaveLength(allowed.length + 1);
});

test('a response that was under way when the history was removed is dropped', async () => {
  service.respond = () => {
    // Set while the request is under way, so the check before sending has passed and only the one
    // after parsing can refuse.
    client.setLegacyHistoryPurged(true);
    return { body: { messages: ['old'] } };
  };
  await expect(client.get('/chats/1/messages')).rejects.toMatchObject({ status: 410 });
});

test('bodies and their type', async () => {
  await client.delete('/a');
  await client.post('/b');
  client.setAuthorization('token');
  // An empty token removes the header instead of sending a bare `Bearer`.
  client.setAuthorization('');
  await client.get('/c');
  // Writing requests name the JSON type even without a body; reading ones don't.
  expect(service.requests.map(({ body, headers }) => [body, headers['content-type']])).toEqual([
    ['', 'application/json'],
    ['', 'application/json'],
    ['', undefined],
  ]);
  expect(service.requests[2]?.headers).toMatchObject({ 'x-nadri-platform': 'electron' });
  expect(service.requests[2]?.headers.authorization).toBeUndefined();
});

const fileOf = (kilobytes: number) => new File([new Uint8Array(kilobytes * 1000)], 'a.ogg');
const upload = (kilobytes: number, signal?: AbortSignal) => (connection: Connection) =>
  createChatsClient('', {}, connection).uploadAttachment('c', fileOf(kilobytes), { signal });

// The numbers enclose each time limit: still waiting after the first, failed by the second. The
// message with its body outlasts 30 s, by which time the deletion without one has failed.
test.each<[string, number, number, (connection: Connection) => Promise<unknown>]>([
  ['reading', 59, 60, (connection) => new ApiClient('', {}, connection).get('/chats')],
  ['a message', 30, 31, (connection) => new ApiClient('', {}, connection).post('/messages', { text: 'да' })],
  ['a deletion', 29, 30, (connection) => new ApiClient('', {}, connection).delete('/chats/c')],
  ['a picture', 300, 320, (connection) => createUsersClient('', {}, connection).uploadAvatar(fileOf(100))],
  ['photos that share a slow line', 900, 930, upload(5_000)],
  ['photos that can be cancelled', 900, 930, upload(5_000, new AbortController().signal)],
])('%s without a response goes on for %i s and has failed after %i s', async (_, still, over, send) => {
  vi.useFakeTimers();
  // Registered at once, so that real timers return even if an expectation fails.
  onTestFinished(() => void vi.useRealTimers());
  const settled = vi.fn();
  // Handles both outcomes, so the failure doesn't surface as an unhandled rejection.
  send({ fetch: () => new Promise(() => {}) }).then(settled, settled);
  await vi.advanceTimersByTimeAsync(still * 1000);
  expect(settled).not.toHaveBeenCalled();
  // Only the rest of the time: for reading, 60 - 59 = 1 s more.
  await vi.advanceTimersByTimeAsync((over - still) * 1000);
  expect(settled).toHaveBeenCalledWith(expect.objectContaining({ name: 'RequestTimeoutError' }));
});

test('a list that takes minutes over a slow line is read', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // 20 pieces of 5000 names and one name in the closing piece make 100,001. At 20 s a piece, the
  // 22 pieces need about 440 of the 600 s.
  const members = Array(20).fill('"Анна",'.repeat(5000));
  const pieces = ['[', ...members, '"Анна"]'];
  const connection: Connection = { fetch: async (_, { signal }) => slowResponse(pieces, 20_000, signal) };
  const answer = new ApiClient('', {}, connection).get('/communities/c/members');
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(await answer).toHaveLength(100_001);
});
