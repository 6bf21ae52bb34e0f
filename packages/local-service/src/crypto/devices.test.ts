/*
 * Tests device proofs, the device mark, rosters and key packages over HTTP against one running
 * service. The service reads its time from `now`, so a test moves the clock by changing that
 * variable. Before each test the clock returns to the present, and a new account with a first
 * device is registered, which keeps tests apart although they share the service and its database.
 * Test devices sign their own requests, and some tests build the proof by hand to alter it or to
 * date it.
 */
import { randomUUID } from 'node:crypto';
import { verifyRoster } from '@nadri/shared/e2ee/roster-trust';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { LocalService } from '../index';
import { startTestService, TestClient } from '../testing/client';
import { CryptoDevice, opaque } from '../testing/crypto-device';

let service: LocalService;
let client: TestClient;
let device: CryptoDevice;
/**
 * Read by the service through a closure at each call, so a change takes effect at once.
 */
let now = Date.now();

beforeAll(async () => {
  service = await startTestService({ clock: () => now });
});
afterAll(() => service.close());
beforeEach(async () => {
  // Undoes the jumps of an earlier test before anything is registered or signed.
  now = Date.now();
  client = await TestClient.register(service.origin);
  device = await CryptoDevice.first(client);
});

describe('device proofs', () => {
  it('accepts each signed request once, for its body and from a trusted device only', async () => {
    const path = '/crypto/devices/name';
    const body = { displayName: 'Nadri Desktop · Linux' };
    const headers = device.proof('POST', path, body);
    const send = (sent: object, proof: Record<string, string>) => client.request('POST', path, sent, proof);
    // The altered body doesn't fit the signed hash. The same headers succeed right afterwards,
    // which shows that a failed signature leaves the nonce unused.
    expect(await send({ displayName: 'Чужое' }, headers)).toMatchObject({
      status: 401,
      body: { message: 'Invalid device proof' },
    });
    expect((await send(body, headers)).status).toBe(200);
    expect(await send(body, headers)).toMatchObject({
      status: 401,
      body: { message: 'Device proof replayed' },
    });
    expect(await send(body, {})).toMatchObject({ status: 401, body: { message: 'Device proof required' } });
    // Six minutes old, one more than the tolerance.
    const old = device.proof('POST', path, body, now - 6 * 60_000);
    expect((await send(body, old)).status).toBe(401);

    // Same account, but the device isn't in its roster.
    const stranger = new CryptoDevice(client);
    expect(await stranger.post(path, body)).toMatchObject({
      status: 403,
      body: { message: 'Device is not trusted' },
    });
    // A valid proof is worth nothing in another account's session: the device is found, but its
    // owner is someone else, hence 403.
    const other = await TestClient.register(service.origin);
    const borrowed = device.proof('POST', path, body);
    expect((await other.request('POST', path, body, borrowed)).status).toBe(403);
    // The name from the accepted request stands; the refused ones have changed nothing.
    expect((await device.roster()).devices[0]).toMatchObject(body);
  });
});

it('gives an idle device another mark as soon as something waits for it, and to nobody else', async () => {
  const path = `/crypto/devices/${device.id}/mark`;
  const marks = new Set<string>();
  // Returns the number of different marks seen so far, so an unchanged mark leaves the count as it
  // was and a new one raises it by one.
  const look = async () => marks.add((await client.get(path)).body.mark).size;
  await look();
  expect(await look()).toBe(1);
  await device.publishKeyPackage();
  expect(await look()).toBe(2);
  await client.post('/crypto/transfers', new CryptoDevice(client).transferRequest());
  expect(await look()).toBe(3);
  await device.admitSibling();
  expect(await look()).toBe(4);
  const other = await TestClient.register(service.origin);
  expect((await other.get(path)).status).toBe(404);
});

describe('rosters', () => {
  it('registers the first device once and nobody beside it', async () => {
    // The set-up has registered this device already, so this is a repeat and succeeds.
    expect((await client.post('/crypto/devices', device.genesis())).status).toBe(200);
    const rival = new CryptoDevice(client);
    expect(await client.post('/crypto/devices', rival.genesis())).toMatchObject({
      status: 409,
      body: { message: 'ROSTER_CHANGED' },
    });
    // A device id that is taken can't be registered again under another account.
    const thief = await TestClient.register(service.origin);
    const stolen = new CryptoDevice(thief, device.id);
    expect((await thief.post('/crypto/devices', stolen.genesis())).status).toBe(409);
  });

  it('rotates a key once, whatever happens to the answer, and lets the old key finish its work', async () => {
    const { next, body } = await device.rotation();
    const path = `/crypto/devices/${device.id}/rotate`;
    // The service carries out the rotation, but the client doesn't get the answer. The second post
    // must be recognized as the same request.
    service.faults?.add({ method: 'POST', path: '/rotate$', dropAnswer: true });
    await expect(client.post(path, body)).rejects.toThrow();
    expect((await client.post(path, body)).status).toBe(200);
    // The same version with another key is a conflict and not a repeat.
    expect((await client.post(path, { ...body, publicKey: opaque(32) })).status).toBe(409);

    const roster = await device.roster();
    await verifyRoster(roster);
    expect(roster.devices[0]).toMatchObject({ credentialPublicKey: next.publicKey });
    expect(roster.devices[0]?.deferredHistoryKey).toBeUndefined();
    // Still signed with the old key, which the grace period allows.
    expect((await device.get('/crypto/key-packages/available')).body.count).toBe(0);

    // Two views of one device: `old` keeps the previous key while `device` goes on with the new
    // one. The first request with the new key ends the grace period, so the old key is refused
    // although no time has passed.
    const old = new CryptoDevice(client, device.id);
    old.key = device.key;
    device.key = next;
    expect((await device.get('/crypto/recovery/device-keys')).body).toEqual([]);
    expect((await old.get('/crypto/recovery/device-keys')).status).toBe(401);
  });

  it('takes a request that arrives twice at the same moment for one', async () => {
    const fresh = new CryptoDevice(await TestClient.register(service.origin));
    const sibling = await device.admitSibling();
    const { text: _, ...revocation } = await device.sign('revoke', sibling.id, sibling.key.publicKey);
    const rotated = await CryptoDevice.first(await TestClient.register(service.origin));
    const { body: rotation } = await rotated.rotation();
    const requests = {
      register: () => fresh.client.post('/crypto/devices', fresh.genesis()),
      revoke: () => device.post(`/crypto/devices/${sibling.id}/revoke`, revocation),
      rotate: () => rotated.client.post(`/crypto/devices/${rotated.id}/rotate`, rotation),
    };
    for (const [name, send] of Object.entries(requests)) {
      // The three copies are under way together, so a later one may arrive before the first has
      // been appended. Each must still be answered as a success.
      const answers = await Promise.all([send(), send(), send()]);
      expect(
        answers.map(({ status }) => status),
        name,
      ).toEqual([200, 200, 200]);
    }
    // A roster that had taken one change twice wouldn't be a valid chain.
    for (const one of [fresh, device, rotated]) await verifyRoster(await one.roster());
  });

  it('lets the old key go after ten minutes at the latest', async () => {
    const { body } = await device.rotation();
    await client.post(`/crypto/devices/${device.id}/rotate`, body);
    const ask = () => {
      const path = '/crypto/key-packages/available';
      // Dated with the moved clock, so a refusal comes from the age of the key and not from the
      // timestamp.
      return client.get(path, device.proof('GET', path, undefined, now));
    };
    now += 9 * 60_000;
    expect((await ask()).status).toBe(200);
    // Eleven minutes after the rotation, one past the grace period. The new key hasn't been used
    // in this test, so time alone ends the old one.
    now += 2 * 60_000;
    expect((await ask()).status).toBe(401);
  });

  it('revokes devices permanently, also the asking one', async () => {
    const sibling = await device.admitSibling();
    expect((await device.revoke(sibling)).status).toBe(200);
    expect((await sibling.get('/crypto/welcomes')).status).toBe(403);
    expect((await sibling.client.post('/crypto/transfers', sibling.transferRequest())).status).toBe(409);

    // The device now revokes itself. A wrong signature is refused first and must leave it active,
    // otherwise the real request after it would fail.
    const { text: _, ...signed } = await device.sign('revoke', device.id, device.key.publicKey);
    const path = `/crypto/devices/${device.id}/revoke`;
    expect((await device.post(path, { ...signed, signature: opaque(64) })).body.message).toBe(
      'Invalid roster signature',
    );
    expect((await device.post(path, signed)).status).toBe(200);
    // The device can't give a valid proof any more; the repeat is recognized before one is asked
    // for.
    expect((await device.post(path, signed)).status).toBe(200);
    const roster = await device.roster();
    await verifyRoster(roster);
    expect(roster.devices.map(({ status }) => status)).toEqual(['revoked', 'revoked']);
  });

  it('lets the remaining devices start their group again when nobody is left to let them in', async () => {
    const path = '/crypto/self/state';
    await device.post(path, { groupId: randomUUID() });
    const sibling = await device.admitSibling();
    // The sibling is in the roster but not in the group, and it can't replace a group that still
    // has a member.
    expect((await sibling.post(path, { groupId: randomUUID() })).status).toBe(409);
    // Removes the last member, which ends the group: the state is empty, and the sibling may start
    // a new one.
    await sibling.revoke(device);
    expect((await client.get(path)).status).toBe(204);
    const groupId = randomUUID();
    expect((await sibling.post(path, { groupId })).body).toMatchObject({ groupId, rekeyRequired: false });
  });

  it('shows other people no names of devices', async () => {
    await device.post('/crypto/devices/name', { displayName: 'Домашний' });
    const friend = await TestClient.register(service.origin);
    const { body } = await friend.post('/chats/direct/enroll', { participantUserId: client.id });
    const rosters = (await friend.get(`/crypto/chats/${body.chatId}/rosters`)).body;
    const listed = rosters.find(({ userId }: { userId: string }) => userId === client.id);
    await verifyRoster(listed);
    // The exact list of keys matters: a display name, or another field added later, would make
    // this fail.
    expect(Object.keys(listed.devices[0]).sort()).toEqual([
      'credentialPublicKey',
      'deferredHistoryKey',
      'id',
      'status',
    ]);
  });
});

describe('key packages', () => {
  it('counts the fresh ones and keeps those whose welcome may still come', async () => {
    const week = 7 * 24 * 60 * 60_000;
    const kept = await device.publishKeyPackage();
    const short = await device.publishKeyPackage(60);
    // One second past the lifetime of the short package.
    now += 61_000;
    const stock = async () => {
      const path = '/crypto/key-packages/available';
      return (await client.get(path, device.proof('GET', path, undefined, now))).body;
    };
    expect(await stock()).toEqual({ count: 4, freshCount: 4 });
    const path = '/crypto/key-packages/status';
    // One expired, one valid and one unknown reference; the answer names the valid one alone.
    const body = { refs: [short.ref, kept.ref, randomUUID()] };
    const answer = await client.post(path, body, device.proof('POST', path, body, now));
    expect(answer.body).toEqual({ retainedRefs: [kept.ref] });
    // Half a week later the packages still count, but none is fresh.
    now += week / 2;
    // Renews the session's tokens after the jump, before the next request is sent.
    client.useTokens(await client.post('/auth/refresh', { refreshToken: client.refreshToken }));
    expect(await stock()).toEqual({ count: 4, freshCount: 0 });
  });
});
