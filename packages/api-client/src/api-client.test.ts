import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type ApiClient, createApiClient } from './api-client';
import { createAuthClient } from './auth-client';
import { createChatsClient } from './chats-client';
import { errorMessageFromBody } from './response';
import { RecordingService } from './testing/recording-service';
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
    refresh ??= new Promise((resolve) =>
      setTimeout(() => {
        client.setAuthorization('new');
        resolve(true);
      }, 20),
    );
    return refresh;
  });
  const answers = await Promise.all([client.get('/a'), client.post('/b', {}), client.get('/c')]);
  expect(answers).toEqual([{ ok: true }, { ok: true }, { ok: true }]);
  expect(service.requests).toHaveLength(6);
});

test('a second refusal is final', async () => {
  service.respond = () => ({ status: 401 });
  let calls = 0;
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

  const allowed = ['/chats', '/chats/1', '/chats/1/calls?', '/chats/1/read', '/attachments-of-others'];
  for (const path of allowed) await client.get(path);
  client.setLegacyHistoryPurged(false);
  await client.get('/chats/1/messages');
  expect(service.requests).toHaveLength(allowed.length + 1);
});

test('a response that was under way when the history was removed is dropped', async () => {
  service.respond = () => {
    client.setLegacyHistoryPurged(true);
    return { body: { messages: ['old'] } };
  };
  await expect(client.get('/chats/1/messages')).rejects.toMatchObject({ status: 410 });
});

test('bodies and their type', async () => {
  await client.delete('/a');
  await client.post('/b');
  client.setAuthorization('token');
  client.setAuthorization('');
  await client.get('/c');
  expect(service.requests.map(({ body, headers }) => [body, headers['content-type']])).toEqual([
    ['', 'application/json'],
    ['', 'application/json'],
    ['', undefined],
  ]);
  expect(service.requests[2]?.headers).toMatchObject({ 'x-nadri-platform': 'electron' });
  expect(service.requests[2]?.headers.authorization).toBeUndefined();
});

/** Time limits end when the returned function says how many seconds have passed. */
function playLimits(): (seconds: number) => void {
  const limits: { ms: number; end: AbortController }[] = [];
  const timeout = vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => {
    const end = new AbortController();
    limits.push({ ms, end });
    return end.signal;
  });
  onTestFinished(() => timeout.mockRestore());
  return (seconds) => {
    for (const { ms, end } of limits) if (ms <= seconds * 1000) end.abort();
  };
}

const fileOf = (kilobytes: number) => new File([new Uint8Array(kilobytes * 1000)], 'a.ogg');
const upload = (kilobytes: number, signal?: AbortSignal) =>
  createChatsClient(service.origin).uploadAttachment('c', fileOf(kilobytes), { signal });

test.each([
  ['reading', 20, 60, () => client.get('/chats')],
  [
    'reading that can be cancelled',
    20,
    60,
    () => client.get('/chats', { signal: new AbortController().signal }),
  ],
  ['a message', 10, 30, () => client.post('/chats/c/messages', { text: 'привет' })],
  ['a deletion', 10, 30, () => client.delete('/chats/c')],
  ['a registration', 10, 30, () => createAuthClient(service.origin).register('a', 'b', 'c', [], 'd')],
  ['a picture', 120, 600, () => createUsersClient(service.origin).uploadAvatar(fileOf(100))],
  ['a voice note over a slow line', 120, 600, () => upload(100)],
  ['photos that share a slow line', 600, 3600, () => upload(5_000, new AbortController().signal)],
])('%s without a response goes on for %i s and has failed after %i s', async (_, still, over, send) => {
  const pass = playLimits();
  service.respond = () => new Promise(() => {});
  const settled = vi.fn();
  const sent = send();
  sent.then(settled, settled);
  await vi.waitFor(() => expect(service.requests).toHaveLength(1));
  pass(still);
  await new Promise((resolve) => setTimeout(resolve));
  expect(settled).not.toHaveBeenCalled();
  pass(over);
  await expect(sent).rejects.toMatchObject({ name: 'RequestTimeoutError' });
});

test('a response that breaks off in the middle fails, too', async () => {
  const pass = playLimits();
  service.respond = () => ({ headers: { 'Content-Length': '100' }, body: '{' });
  const sent = client.get('/chats');
  await vi.waitFor(() => expect(service.requests).toHaveLength(1));
  pass(60);
  await expect(sent).rejects.toMatchObject({ name: 'RequestTimeoutError' });
});

test('a long list over a slow line is read as long as it comes', async () => {
  vi.useFakeTimers();
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => {
    const limit = new AbortController();
    setTimeout(() => limit.abort(), ms);
    return limit.signal;
  });
  onTestFinished(() => {
    vi.useRealTimers();
    vi.restoreAllMocks();
  });
  const pieces = ['{"members":[', ...Array(9).fill('1,'), '1]}'];
  const connection = {
    fetch: async (_: string, { signal }: RequestInit) => {
      const body = new ReadableStream({
        start(controller) {
          signal?.addEventListener('abort', () => controller.error(signal.reason));
        },
        async pull(controller) {
          await new Promise((resolve) => setTimeout(resolve, 10_000));
          const piece = pieces.shift();
          if (signal?.aborted) return;
          if (piece) controller.enqueue(new TextEncoder().encode(piece));
          else controller.close();
        },
      });
      return new Response(body);
    },
  };
  const answer = createChatsClient('', {}, connection).get('/communities/c/members');
  answer.catch(() => {});
  await vi.advanceTimersByTimeAsync(200_000);
  await expect(answer).resolves.toEqual({ members: Array(10).fill(1) });
});
