/*
 * Exercises sign-in, registration, password reset and cross-origin answers against a running
 * service, over HTTP and sockets as a client would. One service and one clock serve all tests, so
 * time that one test adds stays for those after it. Most tests register a client of their own and
 * then repeat, delay or overlap requests, because lost answers and races are what the accounts
 * code has to withstand.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import type { LocalService } from '../index';
import { PASSWORD, startTestService, TestClient } from '../testing/client';
import { PASSWORD_COST } from './passwords';

let service: LocalService;
/**
 * The service reads this through a function, so raising it moves the service's time at once,
 * without waiting.
 */
let now = Date.now();

beforeAll(async () => {
  // Some requests have to come while a password is still being checked.
  service = await startTestService({ clock: () => now, passwordCost: PASSWORD_COST });
});
afterAll(() => service.close());

/**
 * Without a request id the header is left out altogether.
 */
const refresh = (client: TestClient, refreshToken: string, requestId?: string) =>
  client.post('/auth/refresh', { refreshToken }, requestId ? { 'X-Refresh-Request-Id': requestId } : {});

describe('refreshing a session', () => {
  it('gives a working pair again when the answer was lost', async () => {
    const client = await TestClient.register(service.origin);
    const old = client.refreshToken;
    // The call rejects and the client never sees the new pair, so it still holds only the old
    // token.
    service.faults?.add({ path: '/auth/refresh', dropAnswer: true });
    await expect(refresh(client, old, 'run-1')).rejects.toThrow();

    // A minute later the old token is still accepted, because the request id is the same as in the
    // lost call.
    now += 60_000;
    client.useTokens(await refresh(client, old, 'run-1'));
    expect((await client.get('/auth/me')).body.email).toBe(client.email);
    // The repeated answer must carry a refresh token that can itself be exchanged, not just an
    // access token.
    expect((await refresh(client, client.refreshToken, 'run-2')).status).toBe(200);
  });

  it('ends the session when a replaced token comes back late', async () => {
    const client = await TestClient.register(service.origin);
    // The open socket lets the test see the session end, through the auth:error awaited below.
    await client.connect();
    const renewed = await refresh(client, client.refreshToken, 'run-1');
    now += 40_000;
    // The client hasn't taken over the renewed pair, so this sends the replaced token again. The
    // different request id marks it as a new use instead of a repeat.
    const stolen = await refresh(client, client.refreshToken, 'another run');
    expect(stolen).toMatchObject({ status: 401, body: { statusCode: 401 } });
    expect(stolen.body.message).toBeUndefined();

    await client.next('auth:error');
    // The pair from the valid refresh stops working too, since the whole session was ended.
    client.useTokens(renewed);
    expect((await client.get('/auth/me')).status).toBe(401);
    client.disconnect();
  });

  it('lets the tabs of one browser share their cookie', async () => {
    const client = await TestClient.register(service.origin);
    const web = { 'X-Nadri-Platform': 'web', Origin: 'http://localhost:5173' };
    const signedIn = await client.post('/auth/login', { email: client.email, password: PASSWORD }, web);
    expect(signedIn.body.refreshToken).toBe('');
    // Only the name and value before the first semicolon go back to the server; the rest are
    // attributes for the browser.
    const Cookie = signedIn.headers.get('set-cookie')?.split(';', 1)[0] ?? '';

    // Both rounds send the same cookie and no request id, as two tabs would that wake up together.
    for (let tab = 0; tab < 2; tab++) {
      expect((await client.post('/auth/refresh', {}, { ...web, Cookie })).status).toBe(200);
    }
    // The cookie is ignored for these origins, and as the body holds no token either, the answer
    // is 401.
    for (const Origin of ['null', 'https://elsewhere.example']) {
      expect((await client.post('/auth/refresh', {}, { ...web, Origin, Cookie })).status).toBe(401);
    }
  });
});

it('opens one account however often a registration is repeated', async () => {
  const client = new TestClient(service.origin);
  const form = {
    email: client.email,
    password: PASSWORD,
    name: 'Анна',
    legalDocumentCodes: ['terms', 'personal-data-consent'],
  };
  // The account exists after this call although the client got no answer. The repeat with id "a"
  // has to open it instead of reporting a conflict.
  service.faults?.add({ path: '/auth/register', dropAnswer: true });
  await expect(client.post('/auth/register', form, { 'X-Request-Id': 'a' })).rejects.toThrow();
  client.useTokens(await client.post('/auth/register', form, { 'X-Request-Id': 'a' }));
  // Shows that the accepted documents were stored together with the account.
  expect((await client.get('/legal/status')).body.canUseAuthenticatedRuntime).toBe(true);

  // A client that has timed out repeats the request while the first one is still being processed.
  const slow = { ...form, email: `slow-${client.email}` };
  // Both requests hash the password at the same time. The one that finishes later finds the
  // account and recognises its own request id.
  const answers = await Promise.all(
    [1, 2].map(() => client.post('/auth/register', slow, { 'X-Request-Id': 'c' })),
  );
  expect(answers.map(({ status }) => status)).toEqual([200, 200]);

  // In capitals the address has the same key, so a different request id leads to a conflict.
  const other = { ...form, email: client.email.toUpperCase() };
  expect((await client.post('/auth/register', other, { 'X-Request-Id': 'b' })).status).toBe(409);
  // The right request id isn't enough: the password is checked before a session is opened.
  const guessed = { ...form, password: 'another password' };
  expect((await client.post('/auth/register', guessed, { 'X-Request-Id': 'a' })).status).toBe(400);
});

it('keeps the name of the registration when the profile gets a username', async () => {
  const client = new TestClient(service.origin);
  // 100 characters is the most that registration accepts according to its message.
  const name = 'Ж'.repeat(100);
  const legalDocumentCodes = ['terms', 'personal-data-consent'];
  client.useTokens(
    await client.post('/auth/register', {
      email: client.email,
      password: PASSWORD,
      name,
      legalDocumentCodes,
    }),
  );
  // The names go back just as they were read, so only the username is new.
  const { firstName, lastName } = (await client.get('/users/me')).body;
  const saved = await client.patch('/users/me', { username: 'zhanna', firstName, lastName });
  expect(saved.body.displayName).toBe(name);
});

it('refuses wrong credentials the same way for every address, and then makes guessers wait', async () => {
  const client = await TestClient.register(service.origin);
  const wrong = await client.post('/auth/login', { email: client.email, password: 'wrong password' });
  const unknown = await client.post('/auth/login', { email: 'nobody@nadri.example', password: PASSWORD });
  expect(wrong.status).toBe(400);
  expect(unknown.body).toEqual(wrong.body);
  // The wrong attempt above already counts as one failure. Nine of these twelve bring the account
  // to its limit of ten, and the other three get 429. The attempt for the unknown address counts
  // for another account.
  const guesses = Array.from({ length: 12 }, () =>
    client.post('/auth/login', { email: client.email, password: 'wrong password' }),
  );
  const refused = (await Promise.all(guesses)).filter(({ status }) => status === 429);
  expect(refused).toHaveLength(3);
  // The right password has to wait as well, because the limit is checked before the password.
  expect((await client.post('/auth/login', { email: client.email, password: PASSWORD })).status).toBe(429);
  // Ten minutes exceed the five-minute window, so these failures don't weigh on later tests.
  now += 600_000;
});

it('resets a password with a mailed token that works once and ends all sessions', async () => {
  const client = await TestClient.register(service.origin);
  now += 60_000;
  await client.post('/auth/request-password-reset', { email: client.email });
  const folder = join(service.dataFolder, 'mail');
  // The verification mail goes to the same address, but its text lacks this word.
  const mail = readdirSync(folder)
    .map((name) => join(folder, name))
    .find(
      (file) =>
        readFileSync(file, 'utf8').includes(client.email) && /пароль/.test(readFileSync(file, 'utf8')),
    );
  // No permission bits for group or others: 0o600 passes, while 0o640 would leave 0o040.
  expect(statSync(mail ?? '').mode & 0o077).toBe(0);
  const token = readFileSync(mail ?? '', 'utf8')
    .trim()
    .split('\n')
    .at(-1);

  // The address in the mail must lead to a page with the form that takes the token.
  const [address = ''] = readFileSync(mail ?? '', 'utf8').match(/http\S+/) ?? [];
  expect(await (await fetch(address)).text()).toContain('action="/auth/reset-password"');

  const reset = () => client.post('/auth/reset-password', { token, newPassword: 'brand new password' });
  const login = () => client.post('/auth/login', { email: client.email, password: PASSWORD });
  // Logins with the old password overlap the reset. Some may be refused and others may open a
  // session first, so their status isn't checked, only that no access token works afterwards.
  const [done, ...logins] = await Promise.all([reset(), ...Array.from({ length: 6 }, login)]);
  expect(done.status).toBe(200);
  expect((await reset()).status).toBe(400);
  // A refused login has no access token. It becomes "Bearer undefined", which gets 401 too.
  const tokens = [client.accessToken, ...logins.map(({ body }) => body.accessToken)];
  for (const token of tokens) {
    const answer = await client.get('/auth/me', { Authorization: `Bearer ${token}` });
    expect(answer.status).toBe(401);
  }
});

it('asks a socket with a bad token to renew it, and ends the sockets of a closed session', async () => {
  const client = await TestClient.register(service.origin);
  const token = client.accessToken;
  client.accessToken = 'wrong';
  client.open();
  await client.next('auth:error');
  expect(client.received).toEqual([]);

  client.accessToken = token;
  // The same socket connects again, now with the valid token.
  client.socket.connect();
  await client.next('realtime:ready');
  // Ending the session over HTTP has to reach the socket that is already open.
  await client.post('/auth/logout-session');
  await client.next('auth:error');
  client.disconnect();
});

it('answers pages of the application across origins, refusals included', async () => {
  const Origin = 'http://nadri.localhost';
  // A preflight carries no access token, so it has to succeed without one.
  const preflight = await fetch(`${service.origin}/auth/me`, {
    method: 'OPTIONS',
    headers: {
      Origin,
      'Access-Control-Request-Method': 'PATCH',
      'Access-Control-Request-Headers': 'x-crypto-nonce',
    },
  });
  expect(preflight.ok).toBe(true);
  expect(preflight.headers.get('access-control-allow-headers')).toContain('X-Crypto-Nonce');
  for (const [origin, allowed] of [
    [Origin, Origin],
    ['null', 'null'],
    ['https://elsewhere.example', null],
  ] as const) {
    // A page can read the 401 only if the refusal carries the cross-origin headers as well. The
    // origin "null" is allowed here, though the refresh cookie isn't accepted from it.
    const refused = await fetch(`${service.origin}/auth/me`, { headers: { Origin: origin } });
    expect(refused.status).toBe(401);
    expect(refused.headers.get('access-control-allow-origin')).toBe(allowed);
    if (allowed) expect(refused.headers.get('access-control-expose-headers')).toContain('ETag');
  }
});
