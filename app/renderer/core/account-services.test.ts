/*
 * Runs `AccountServices` and `serviceFetch` against a local service that records what reaches it.
 * A new service starts for each test and closes after it, while the `refresh` mock is shared and
 * reset. Tests script the answers through `respond`, then compare the recorded requests and tokens
 * with what a renewal, a closed account or a foreign host should leave behind.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { importNode } from '../testing/import-node';
import { AccountServices } from './account-services';
import { serviceFetch } from './service-fetch';

interface Answer {
  status?: number;
  body?: unknown;
}

interface Service {
  readonly origin: string;
  readonly requests: { path: string; headers: Record<string, string | undefined> }[];
  /**
   * A test replaces this to script the answers; a promise that stays pending keeps the request
   * open.
   */
  respond: () => Answer | Promise<Answer>;
  close(): void;
}

let service: Service;
const refresh = vi.fn();

async function startService(): Promise<Service> {
  const { RecordingService } = await importNode<{ RecordingService: { start(): Promise<Service> } }>(
    '@nadri/api-client/testing/recording-service',
  );
  return RecordingService.start();
}

beforeEach(async () => {
  // The mock outlives a test, so the implementation that the last one gave it has to go first.
  refresh.mockReset().mockResolvedValue(true);
  service = await startService();
});
afterEach(() => service.close());

function signIn(): AccountServices {
  const account = new AccountServices('anna', { baseUrl: service.origin, refresh });
  account.authorize('annas-token');
  return account;
}

const tokens = () => service.requests.map(({ headers }) => headers['authorization']);

test('every client carries the newest token', async () => {
  const account = signIn();
  await account.usersApi.getPrivacySettings();
  // The settings call is request 1, so the post is request 2 and gets the 401; its repeat is
  // request 3 and gets 200.
  service.respond = () => ({ status: service.requests.length === 2 ? 401 : 200, body: {} });
  refresh.mockImplementation(async () => {
    // The new token must be in place before this resolves, because the repeat reads it when it is
    // sent.
    account.authorize('newer');
    return true;
  });
  await account.messagesApi.post('/messages', {});
  expect(tokens()).toEqual(['Bearer annas-token', 'Bearer annas-token', 'Bearer newer']);
});

test('a request under way when the account is closed is rejected, neither refreshed nor repeated', async () => {
  const account = signIn();
  let answer = (_answer: Answer) => {};
  service.respond = () => new Promise((resolve) => (answer = resolve));
  const sent = account.chatsApi.sendMessage('chat', 'от Анны', { clientMessageId: '1' });
  // Attached before the account closes, so that the rejection already has a handler when it comes.
  const outcome = expect(sent).rejects.toMatchObject({ name: 'AbortError' });
  // Closing earlier could hit a call that has not reached the service yet.
  await vi.waitFor(() => expect(service.requests).toHaveLength(1));
  account.close();
  answer({ status: 401 });
  await outcome;
  await expect(account.usersApi.getPrivacySettings()).rejects.toMatchObject({ name: 'AbortError' });
  expect(refresh).not.toHaveBeenCalled();
  expect(service.requests).toHaveLength(1);
});

test('an account closed over its refresh sends nothing again', async () => {
  const account = signIn();
  service.respond = () => ({ status: 401 });
  refresh.mockImplementation(async () => {
    // Refresh still reports success, so only the closed account can stop the repeat.
    account.close();
    return true;
  });
  await expect(account.chatsApi.getChats()).rejects.toMatchObject({ name: 'AbortError' });
  expect(service.requests).toHaveLength(1);
});

test('other hosts learn neither the token nor who asks', async () => {
  const stranger = await startService();
  const request = vi.spyOn(globalThis, 'fetch');
  await serviceFetch(`${stranger.origin}/photo.png`, 'token', { credentials: 'include' }, service.origin);
  await serviceFetch('/attachments/1', 'token', { credentials: 'include' }, service.origin);
  expect(stranger.requests[0]?.headers['authorization']).toBeUndefined();
  expect(tokens()).toEqual(['Bearer token']);
  expect(request.mock.calls.map(([, init]) => init?.credentials)).toEqual(['omit', 'include']);
  request.mockRestore();
  // `afterEach` closes the shared service only.
  stranger.close();
});
