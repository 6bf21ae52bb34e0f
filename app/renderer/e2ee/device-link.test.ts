/*
 * Tests how DeviceLink sends requests and asks the crypto store, with fetch and invokeCrypto
 * replaced. A signed request gets a proof from the store and goes out with headers made from it; a
 * failure becomes an error whose name and text callers rely on. The later tests cover time limits,
 * an expired token, cancelled uploads, answers shared within one operation and repeated store
 * calls. Before each test a new link is built and both mocks are reset, so a test may replace
 * their behaviour freely.
 */
import { slowResponse } from '@nadri/api-client/testing/slow-response';
import { encodeJson, sha, unb64 } from '@nadri/shared/e2ee/encoding';
import { recipientAdmissionWaiting } from '@nadri/shared/e2ee/enrollment-error';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DeviceLink, pause } from './device-link';
import { CRYPTO_NETWORK_ERROR } from './transport-errors';
import { pageServices, type TransportServices } from './transport-services';

const chatId = '00000000-0000-4000-8000-000000000001';
const invokeCrypto = vi.fn();
const fetch = vi.fn<TransportServices['fetch']>();
let transport: DeviceLink;

beforeEach(() => {
  invokeCrypto
    .mockReset()
    .mockImplementation(async (_, op) => (op === 'get_trust' ? {} : { id: 'device', signature: 'signed' }));
  // A new Response for each call, since a body can be read just once.
  fetch.mockReset().mockImplementation(async () => Response.json([{ version: 1 }]));
  const runtime = { capabilities: { kind: 'electron' }, getToken: () => 'token', invokeCrypto };
  const observeClient = () => ({ platform: 'Линукс' });
  const services = { ...pageServices, fetch, scope: {}, observeClient };
  transport = new DeviceLink(runtime, 'anna', 'https://api.example', services);
});
afterEach(() => void vi.useRealTimers());

const signedText = () => {
  // The third argument carries the signed bytes in base64. Decoded, they are lines in a fixed
  // order: label, method, path, body hash, timestamp and nonce.
  const [, , { bytes }] = invokeCrypto.mock.calls.find(([, op]) => op === 'device_proof')!;
  return new TextDecoder().decode(unb64(bytes)).split('\n');
};

test('what is signed is what is sent: the path without its query and the very text of the body', async () => {
  const body = { kind: 'application', messageId: 'm' };
  await transport.request('POST', `/crypto/chats/${chatId}/events?x=1`, body, true);
  const [url, { headers, body: sent }] = fetch.mock.calls[0]!;
  expect(url).toBe(`https://api.example/crypto/chats/${chatId}/events?x=1`);
  const [label, method, path, hash, timestamp, nonce] = signedText();
  expect([label, method, path]).toEqual([
    'nadri-device-request-v1',
    'POST',
    `/crypto/chats/${chatId}/events`,
  ]);
  // The hash is taken over the very text handed to fetch, because serialising the object
  // separately could give other bytes.
  expect(hash).toBe(await sha(sent as string));
  expect(headers).toMatchObject({
    Authorization: 'Bearer token',
    'X-Crypto-Device-Id': 'device',
    'X-Crypto-Signature': 'signed',
    'X-Crypto-Timestamp': timestamp,
    'X-Crypto-Nonce': nonce,
  });
  // A header with other than plain characters would make every request throw.
  expect(() => new Headers(headers)).not.toThrow();
});

test('a request without a body signs the hash of an empty object and sends nothing', async () => {
  await transport.request('GET', '/crypto/welcomes', undefined, true);
  expect(signedText()[3]).toBe(await sha('{}'));
  expect(fetch.mock.calls[0]![1].body).toBeUndefined();
});

/**
 * The path in the message lacks the query with which the request below is made.
 */
const message = (status: number, text = 'request failed') =>
  `Crypto API POST /crypto/devices ${status}: ${text}`;

test.each([
  [409, { message: 'Group exists' }, message(409, 'Group exists'), 'Error'],
  [409, { code: 'RECIPIENT_ADMISSION_PENDING' }, recipientAdmissionWaiting, 'ChatWaitingError'],
  [400, { code: 'RECIPIENT_ADMISSION_PENDING' }, message(400), 'Error'],
  [410, { message: 'ATTACHMENT_EXPIRED' }, /^Срок отправки вложений истёк/, 'Error'],
  [401, { message: 'Device proof replayed' }, /^Не удалось связаться/, CRYPTO_NETWORK_ERROR],
  [429, {}, message(429), CRYPTO_NETWORK_ERROR],
  [502, '<html>Bad gateway</html>', message(502), CRYPTO_NETWORK_ERROR],
])('an answer of %i with %j becomes the error that callers look for', async (status, body, text, name) => {
  fetch.mockResolvedValue(new Response(typeof body === 'string' ? body : JSON.stringify(body), { status }));
  const error = await transport.request('POST', '/crypto/devices?x=1', {}).catch((failure) => failure);
  // For an exact text the empty pattern lets any message pass here, and the next line compares it
  // in full.
  expect(error).toMatchObject({ message: expect.stringMatching(text instanceof RegExp ? text : ''), name });
  if (typeof text === 'string') expect(error.message).toBe(text);
});

test('a lost connection and a service that does not respond are the same error', async () => {
  vi.useFakeTimers();
  // This service never answers: the promise settles through the abort signal alone, so the link's
  // own time limit has to fire.
  fetch.mockImplementation(
    (_, { signal }) =>
      new Promise((_, reject) => signal!.addEventListener('abort', () => reject(signal!.reason))),
  );
  const failure = expect(transport.request('GET', '/crypto/devices')).rejects.toMatchObject({
    name: CRYPTO_NETWORK_ERROR,
    message: 'Не удалось связаться с сервером. Повторите отправку.',
  });
  await vi.advanceTimersByTimeAsync(15_000);
  await failure;
});

test('over a slow line a long event goes out, and a long page of them is read', async () => {
  vi.useFakeTimers();
  // At this pace the 4,000,000 characters take some 40 s to send, far beyond the 15 s within which
  // the silent service above is given up. The answer's 100 pieces of 20,000 are paced at 200 ms,
  // about 20 s more.
  const bytesPerMs = 100;
  const events = 'x'.repeat(20_000);
  fetch.mockImplementation(async (_, { body, signal }) => {
    await pause(String(body ?? '').length / bytesPerMs);
    signal!.throwIfAborted();
    return slowResponse(['"', ...Array(100).fill(events), '"'], events.length / bytesPerMs, signal);
  });
  const bytes = 'x'.repeat(4_000_000);
  const answer = transport.request('POST', `/crypto/chats/${chatId}/events`, { bytes });
  await vi.advanceTimersByTimeAsync(2 * 60_000);
  // The two quotes make the pieces one JSON string and are gone after parsing, which leaves 100
  // times 20,000 characters.
  expect(await answer).toHaveLength(2_000_000);
});

test('a request is repeated with a new token only when its own has expired', async () => {
  fetch.mockImplementation(async () => new Response(null, { status: 401 }));
  const refreshToken = vi.fn(async () => {
    fetch.mockImplementation(async () => Response.json({ version: 2 }));
    return true;
  });
  Object.assign(transport.services, { refreshToken });
  // The text 'token' holds no expiry that could be read, so the 401 is final and no new token is
  // asked for.
  await expect(transport.request('POST', '/crypto/devices', {}, true)).rejects.toThrow('401');
  expect(refreshToken).not.toHaveBeenCalled();

  // The middle part of the token carries the expiry, in seconds, here one second in the past.
  transport.runtime.getToken = () => `.${encodeJson({ exp: Date.now() / 1000 - 1 })}.`;
  expect(await transport.request('POST', '/crypto/devices', {}, true)).toEqual({ version: 2 });
  expect(refreshToken).toHaveBeenCalledOnce();
});

test('a cancelled upload ends its own requests only', async () => {
  const messageId = crypto.randomUUID();
  const { uploads } = transport.coordination;
  // An upload that stays open, registered under account and chat; the next line stops it because
  // it is unattended.
  void uploads.run({ place: `anna:${chatId}`, messageId, isUnattended: true }, () => new Promise(() => {}));
  uploads.stopUnattended();
  fetch.mockImplementation(async (_, { signal }) => {
    signal!.throwIfAborted();
    return Response.json({});
  });
  const post = (path: string, body = {}) =>
    transport.request('POST', `/crypto/chats/${chatId}/${path}`, body);
  await expect(post('events', { messageId })).rejects.toMatchObject({ name: CRYPTO_NETWORK_ERROR });
  await expect(post('events', { messageId: crypto.randomUUID() })).resolves.toEqual({});
  // No message is named here, yet the request ends with the stopped upload of its chat, while a
  // cancel still has to go out.
  await expect(post('attachments')).rejects.toMatchObject({ name: CRYPTO_NETWORK_ERROR });
  await expect(post('cancel')).resolves.toEqual({});
  const elsewhere = `/crypto/chats/${crypto.randomUUID()}/events`;
  await expect(transport.request('POST', elsewhere, {})).resolves.toEqual({});
});

test('one operation asks for the rosters once until it changes something; two at a time share nothing', async () => {
  const path = `/crypto/chats/${chatId}/rosters`;
  await transport.withMetadataSnapshot(async () => {
    const first = await transport.request<{ version: number }[]>('GET', path);
    // Changing what was returned must not reach the remembered answer, or the next caller would
    // read version 5.
    first[0]!.version = 5;
    expect(await transport.request('GET', path)).toEqual([{ version: 1 }]);
    expect(fetch).toHaveBeenCalledTimes(1);
    await transport.request('POST', '/crypto/devices', {});
    await transport.request('GET', path);
    // The first read, the POST and the read after it: the change made the link forget the rosters.
    expect(fetch).toHaveBeenCalledTimes(3);
    await transport.withMetadataSnapshot(() => transport.request('GET', path));
    await transport.request('GET', path);
    // The inner operation overlaps the outer one, so neither uses a remembered answer: one request
    // more for each.
    expect(fetch).toHaveBeenCalledTimes(5);
  });
  expect(transport.remembersChats).toBe(false);
});

test('the store is asked again while a send or commit is half done, for what has to wait for it', async () => {
  vi.useFakeTimers();
  const pending = new Error('Error invoking remote method: Pending operation must be resolved');
  invokeCrypto.mockRejectedValue(pending);
  await expect(transport.store.sign({ bytes: '' })).rejects.toThrow(`[sign] ${pending.message}`);
  expect(invokeCrypto).toHaveBeenCalledTimes(1);

  invokeCrypto.mockClear();
  // Its owner waits for a slow network: the outbox must go on trying.
  const refused = expect(transport.store.prepare_send({} as never)).rejects.toMatchObject({
    name: CRYPTO_NETWORK_ERROR,
    message: `[prepare_send] ${pending.message}`,
  });
  await vi.advanceTimersByTimeAsync(2000);
  await refused;
  // The first call and 40 repetitions within the 2,000 ms, which fits one every 50 ms.
  expect(invokeCrypto).toHaveBeenCalledTimes(41);

  invokeCrypto.mockRejectedValue(new Error('SECURITY_ROSTER_GAP'));
  // This code comes out bare, without the operation's name in brackets that the errors above have,
  // so it can be compared whole.
  await expect(transport.store.contact_observe({ roster: {} as never })).rejects.toThrow(
    /^SECURITY_ROSTER_GAP$/,
  );
});
