/*
 * Exercises the checks that stand between a new device and an account: the binding of a transfer
 * request, the contact labels shown after a key change, and the login by QR code. The login cases
 * follow its path from the text of the code, through the envelope that is sealed for the
 * computer's key, to the requests sent to the service. Keys, ids and digests are made afresh on
 * each run, so the expectations rest on shapes, equality and error names rather than on stored
 * values. Requests go to a mocked fetch, and the page is passed in as a plain object.
 */
import { API_ORIGIN } from '@nadri/shared/configuration';
import { b64, encodeJson, randomBytes, sha } from '@nadri/shared/e2ee/encoding';
import { transferText } from '@nadri/shared/e2ee/transfer-package';
import { expect, test, vi } from 'vitest';
import { contactCodeStatusLabel, verificationBinding } from '../contact-code-status';
import type { CoordinationScope } from '../coordination';
import type { ContactState } from '../groups/rosters';
import {
  exportLoginPublicKey,
  generateLoginKeyPair,
  loginEnvelopeCode,
  loginKeyDigest,
  loginQrText,
  openLoginEnvelope,
  parseLoginQr,
  postQrLogin,
  sealLoginEnvelope,
} from './qr-login';
import { assertTransferBinding, connectionCode, type TransferRequest } from './transfer-request';

const userId = crypto.randomUUID();
const transfer = {
  id: crypto.randomUUID(),
  userId,
  deviceId: crypto.randomUUID(),
  publicKey: b64(randomBytes(32)),
  ephemeralPublicKey: b64(randomBytes(65)),
  nonce: b64(randomBytes(32)),
  expiresAt: '2026-01-01T00:00:00Z',
  status: 'pending',
  version: 1,
} satisfies TransferRequest;

test('a transfer request is recognised by everything that was signed', async () => {
  // The same moment in another spelling must still match, so a service may reformat the time
  // without breaking the binding or changing the code that people compare.
  const rewritten = { ...transfer, expiresAt: '2026-01-01T00:00:00.000Z' };
  assertTransferBinding(userId, rewritten, transfer);
  const code = await connectionCode(userId, transfer);
  expect(code).toBe(await connectionCode(userId, rewritten));
  // The code is the start of the digest of the signed text: six groups of four hex digits, so its
  // first 24 digits with spaces between them.
  const digest = await sha(transferText(userId, transfer));
  expect(code).toMatch(/^[0-9a-f]{4}( [0-9a-f]{4}){5}$/);
  expect(digest.startsWith(code.replaceAll(' ', ''))).toBe(true);

  // Each entry replaces one field of a request that otherwise matches. One second more is already
  // another request, and a time that cannot be read is refused too.
  const changes: Partial<TransferRequest>[] = [
    { userId: crypto.randomUUID() },
    { ephemeralPublicKey: b64(randomBytes(65)) },
    { expiresAt: '2026-01-01T00:00:01Z' },
    { expiresAt: 'soon' },
  ];
  for (const change of changes) {
    expect(() => assertTransferBinding(userId, { ...transfer, ...change }, transfer)).toThrow(
      'SECURITY_TRANSFER_REQUEST_CHANGED',
    );
  }
});

test('a contact whose new keys a group has admitted differs from one whose code changed', () => {
  const contact = { status: 'changed', groupScoped: true, groupAdmitted: false } as ContactState;
  expect(contactCodeStatusLabel(contact)).toBe('Код изменился — сверьте снова');
  // Without an admission by the group the status picks the label; in the next case the admission
  // outweighs the status "changed".
  expect(contactCodeStatusLabel({ ...contact, status: 'unverified' })).toBe('Ждёт подключения — сверьте код');
  expect(contactCodeStatusLabel({ ...contact, groupAdmitted: true })).toBe(
    'Новые ключи подключены, код не сверен',
  );
  expect(verificationBinding(contact)).toBe('');
});

// Each row holds the end of the test's name, the value to encode and whether it is accepted.
// JSON.stringify keeps the order of members, so the first row really puts the id before the
// format. The refused id has a 1 where a random UUID has its version digit 4.
test.each([
  ['members in another order', { id: crypto.randomUUID(), format: 'nadri-login-v1' }, true],
  ['an id in upper case', { format: 'nadri-login-v1', id: crypto.randomUUID().toUpperCase() }, true],
  ['a third member', { format: 'nadri-login-v1', id: crypto.randomUUID(), more: 1 }, false],
  ['another format', { format: 'nadri-login-v2', id: crypto.randomUUID() }, false],
  [
    'an id that is not random',
    { format: 'nadri-login-v1', id: '00000000-0000-1000-8000-000000000000' },
    false,
  ],
  ['no object', null, false],
])('reads the code of a login with %s', (_, value, isLogin) => {
  const read = () => parseLoginQr(JSON.stringify(value));
  // The id comes back as it was written: one in upper case is not turned into lower case.
  if (isLogin) expect(read()).toBe(value?.id);
  else expect(read).toThrow('INVALID_LOGIN_QR');
});

test('a code of a login is refused by its length before it is read', () => {
  const id = crypto.randomUUID();
  // JSON ignores spaces at the end, so both texts hold the same valid login and only the length,
  // 200 against 201, decides.
  expect(parseLoginQr(loginQrText(id).padEnd(200))).toBe(id);
  expect(() => parseLoginQr(loginQrText(id).padEnd(201))).toThrow('INVALID_LOGIN_QR');
});

test('an older phone reads the code of a login that names the key of the computer', async () => {
  const id = crypto.randomUUID();
  const text = loginQrText(id, await loginKeyDigest(b64(randomBytes(65))));
  // A further member would make the reader refuse the code, as in the table above, so naming the
  // key must leave exactly these two after parsing.
  expect(JSON.parse(text)).toEqual({ format: 'nadri-login-v1', id });
  expect(parseLoginQr(text)).toBe(id);
});

test('only the computer that asked opens the response of the phone', async () => {
  const computer = await generateLoginKeyPair();
  const request = {
    id: crypto.randomUUID(),
    publicKey: await exportLoginPublicKey(computer),
    expiresAt: new Date(Date.now() + 60_000).toISOString(),
  };
  const invitation = {
    format: 'nadri-device-qr-v1',
    id: crypto.randomUUID(),
    userId,
    secret: b64(randomBytes(32)),
    authorizerDeviceId: crypto.randomUUID(),
    authorizerPublicKey: b64(randomBytes(32)),
    checkpoint: { version: 1, eventHash: await sha('event'), identityFingerprint: await sha('identity') },
    expiresAt: new Date(Date.now() + 60_000).toISOString(),
  };
  const envelope = await sealLoginEnvelope(request, invitation);
  expect(await openLoginEnvelope(request, computer, envelope)).toEqual(invitation);

  const other = await generateLoginKeyPair();
  // Expired by a millisecond, while the key pair and the envelope are the right ones: the time
  // alone is enough to refuse.
  const late = { ...request, expiresAt: new Date(Date.now() - 1).toISOString() };
  await expect(openLoginEnvelope(request, other, envelope)).rejects.toThrow('INVALID_LOGIN_ENVELOPE');
  await expect(openLoginEnvelope(late, computer, envelope)).rejects.toThrow('INVALID_LOGIN_ENVELOPE');
  await expect(openLoginEnvelope(request, computer, envelope.padEnd(8193, 'A'))).rejects.toThrow(
    'INVALID_LOGIN_ENVELOPE',
  );
  // Key and time stay the same here, so an envelope is also tied to the id of its request and
  // cannot be moved to another one.
  const moved = { ...request, id: crypto.randomUUID() };
  await expect(openLoginEnvelope(moved, computer, envelope)).rejects.toThrow();
  // Knowing the public key of the request is not enough to make an envelope that opens.
  const forged = encodeJson({ publicKey: request.publicKey, iv: b64(randomBytes(12)), ciphertext: 'AAAA' });
  await expect(openLoginEnvelope(request, computer, forged)).rejects.toThrow();

  // Unlike the transfer request above, the login code depends on the exact text of the time: "Z"
  // and "+00:00" mean the same moment but give different codes. Both sides must use the string
  // unchanged.
  const rewritten = { ...request, expiresAt: request.expiresAt.replace('Z', '+00:00') };
  expect(await loginEnvelopeCode(request)).toMatch(/^[0-9a-f]{4} [0-9a-f]{4}$/);
  expect(await loginEnvelopeCode(rewritten)).not.toBe(await loginEnvelopeCode(request));
});

test('a page proves with each login request that it is the one that began', async () => {
  const fetch = vi.fn(async (_url: string, _init: RequestInit) => new Response('{}'));
  // Each call makes a new object, which stands for another page; the binding is kept per object.
  const desktopPage = () => ({ desktopApi: {} }) as CoordinationScope;
  const desktop = desktopPage();
  const headersOf = (call: number) => fetch.mock.calls[call]![1].headers as Record<string, string>;
  await postQrLogin('create', {}, null, { fetch, scope: desktop });
  await postQrLogin('poll-history', {}, 'token', { fetch, scope: desktop });
  await postQrLogin('create', {}, null, { fetch, scope: desktopPage() });
  await postQrLogin('create', {}, null, { fetch, scope: {} });
  expect(fetch.mock.calls[1]![0]).toBe(`${API_ORIGIN}/crypto/qr-login/poll-history`);
  // 43 characters are what 32 bytes take in base64url without padding.
  const binding = headersOf(0)['X-Nadri-QR-Binding'];
  expect(binding).toMatch(/^[\w-]{43}$/);
  // A later request of the same page repeats the binding from the first one, also when it carries
  // a token.
  expect(headersOf(1)).toMatchObject({ 'X-Nadri-QR-Binding': binding, Authorization: 'Bearer token' });
  expect(headersOf(2)['X-Nadri-QR-Binding']).not.toBe(binding);
  // A page without the desktop interface sends no binding at all.
  expect(headersOf(3)).not.toHaveProperty('X-Nadri-QR-Binding');

  // The prepared response serves one call only. A 404 means that the login is over, while another
  // failure keeps its status, so a caller can tell the two apart.
  fetch.mockResolvedValueOnce(new Response('', { status: 404 }));
  await expect(postQrLogin('poll', {}, null, { fetch, scope: {} })).rejects.toThrow('QR_EXPIRED');
  fetch.mockResolvedValueOnce(new Response('', { status: 502 }));
  await expect(postQrLogin('poll', {}, null, { fetch, scope: {} })).rejects.toMatchObject({
    message: 'QR_LOGIN_UNAVAILABLE',
    status: 502,
  });
});
