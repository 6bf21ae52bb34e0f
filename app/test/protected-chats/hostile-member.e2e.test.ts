import { createCore } from '@nadri/e2ee-crypto/core';
import { invokeCore } from '@nadri/e2ee-crypto/node';
import { nodePrimitives } from '@nadri/e2ee-crypto/primitives-node';
import { TestClient } from '@nadri/local-service/testing/client';
import { recoveryDeviceCertificateText } from '@nadri/shared/e2ee/deferred-history';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { acceptDevice } from './device';
import type { Installation } from './installation';
import { signIn } from './trusted-devices';
import { World } from './world';

/** Takes the core's place as long as a changed application runs. */
const changed = vi.hoisted(() => ({ core: undefined as typeof invokeCore | undefined }));
vi.mock('@nadri/e2ee-crypto/node', async (original) => {
  const real = await original<typeof import('@nadri/e2ee-crypto/node')>();
  const invoke: typeof invokeCore = (request) => (changed.core ?? real.invokeCore)(request);
  return { ...real, invokeCore: invoke };
});

let world: World;
let anna: Installation;
let boris: Installation;
/** Uses an application that she has changed. */
let eva: Installation;

beforeAll(async () => {
  world = await World.start();
  [anna, boris, eva] = await world.registerAll('Анна', 'Борис', 'Ева');
});
afterAll(() => world.close());

/** Encrypts what no honest application would, and announces it as an ordinary message. */
async function post(chatId: string, fields: object, announced: object = {}): Promise<void> {
  await eva.transport.sync(chatId);
  const { sequence, epoch } = await eva.run('get_checkpoint', { chatId });
  const clientEventId = crypto.randomUUID();
  const payload = {
    contentVersion: 1,
    kind: 'message',
    chatId,
    senderUserId: eva.userId,
    messageId: crypto.randomUUID(),
    clientEventId,
    textSource: 'подделка',
    contentFormat: 'plain',
    ...fields,
  };
  const { bytes } = await eva.run('send', { chatId, payload, expectedEpoch: epoch });
  const event = {
    kind: 'application',
    bytes,
    clientEventId,
    expectedSequence: sequence,
    expectedEpoch: epoch,
    deferredEnvelopes: [],
    attachmentObjectIds: [],
    applicationKind: 'message',
    messageId: payload.messageId,
    targetMessageId: null,
    targetSequence: null,
    moderation: false,
    ...announced,
  };
  const accepted = await eva.transport.request('POST', `/crypto/chats/${chatId}/events`, event, true);
  await eva.run('checkpoint', { chatId, sequence: accepted['sequence'], expectedEpoch: epoch });
}

test('what a member may not do is passed over by all devices alike', async () => {
  const chatId = await world.createGroup([anna, boris, eva]);
  const messageId = await anna.transport.send(chatId, 'встреча в семь');
  await anna.transport.send(chatId, 'не опаздывайте');
  const { sequence } = (await anna.transport.localHistory(chatId))[0]!;
  const target = { targetMessageId: messageId, targetSequence: sequence };

  await post(chatId, { kind: 'edit', ...target, textSource: 'встречи не будет' });
  await post(chatId, { kind: 'delete', ...target, moderation: true });
  await post(chatId, { senderUserId: anna.userId });
  await post(chatId, { textSource: '' });
  await post(chatId, { extra: JSON.parse('{"__proto__":1}') });
  await post(chatId, { clientEventId: crypto.randomUUID() });
  await post(chatId, { attachments: [{ chatId }] });
  await post(chatId, { textSource: 'а '.repeat(600_000) });
  await post(chatId, {
    forward: { snapshot: { textSource: 'подделка' }, attribution: 'а'.repeat(1_000_000) },
  });
  const reaction = { kind: 'reaction', ...target, emoji: 'не эмодзи', operation: 'toggle' };
  await post(chatId, reaction, { applicationKind: 'reaction', ...target });

  const expected = ['встреча в семь', 'не опаздывайте'];
  expect(await anna.read(chatId)).toEqual(expected);
  expect(await boris.read(chatId)).toEqual(expected);
  await boris.transport.send(chatId, 'буду');
  expect(await anna.read(chatId)).toEqual([...expected, 'буду']);
  const rows = await anna.transport.localHistory(chatId);
  expect(rows[0]).toMatchObject({ edits: [], reactionUsers: {} });
  expect(await boris.transport.localHistory(chatId)).toEqual(rows);
});

test('who joins later gets past the copies that a member has spoilt', async () => {
  const clara = world.install(await TestClient.register(world.service.origin, 'Клара'));
  // Without keys she can't be added yet: authors write copies for her.
  await clara.transport.registerFirstDevice();
  const chatId = await world.createGroup([anna, boris, eva, clara]);
  await anna.transport.send(chatId, 'один');

  const { invokeCrypto } = eva.runtime;
  const spoilt = [{ senderUserId: anna.userId }, { textSource: '' }, { attachments: [{ chatId }] }];
  for (const fields of spoilt) {
    eva.runtime.invokeCrypto = async (userId, op, input) => {
      const answer = (await invokeCrypto(userId, op, input)) as { pending?: { payload: object } };
      if (op === 'pending_send' && answer.pending) Object.assign(answer.pending.payload, fields);
      return answer;
    };
    await eva.transport.send(chatId, 'всё в порядке');
  }
  eva.runtime.invokeCrypto = invokeCrypto;
  await boris.transport.send(chatId, 'два');

  await clara.transport.ensureKeyPackage();
  await anna.transport.resumeEnrollment(chatId);
  await anna.transport.send(chatId, 'три');
  expect(await clara.read(chatId)).toEqual(['один', 'два', 'три']);
});

async function newKeyPackage(device: Installation) {
  const { id: targetDeviceId } = await device.transport.identity();
  const { keyPackage } = await device.run('key_package', { identity: targetDeviceId, ttlSeconds: 3600 });
  return { keyPackage, targetDeviceId };
}

test('who is welcomed into another group than the chat gets another welcome', async () => {
  const chatId = await world.createGroup([anna, eva]);
  await eva.read(chatId);
  const trap = { chatId: crypto.randomUUID() };
  await eva.run('create_group', { ...trap, identity: (await eva.transport.identity()).id });
  await eva.run('add_member', { ...trap, ...(await newKeyPackage(anna)) });
  const { welcome } = await eva.run('add_member', { ...trap, ...(await newKeyPackage(boris)) });

  const { invokeCrypto } = eva.runtime;
  eva.runtime.invokeCrypto = async (userId, op, input) => {
    const answer = (await invokeCrypto(userId, op, input)) as { pending?: { welcome?: string } };
    if (op === 'pending_commit' && answer.pending?.welcome) Object.assign(answer.pending, { welcome });
    return answer;
  };
  await anna.client.post(`/chats/${chatId}/participants`, { participantUserId: boris.userId });
  await eva.transport.send(chatId, 'добро пожаловать');
  eva.runtime.invokeCrypto = invokeCrypto;

  expect(await boris.transport.history(chatId)).toMatchObject({ length: 0, pendingMaterial: true });
  await anna.transport.maintainGroupMaterial(chatId);
  await anna.transport.send(chatId, 'теперь все здесь');
  expect(await boris.read(chatId)).toEqual(['теперь все здесь']);
});

const publish = (laptop: Installation, bytes: string) =>
  laptop.transport.request(
    'POST',
    '/crypto/key-packages',
    { id: crypto.randomUUID(), bytes, ttlSeconds: 3600 },
    true,
  );

test.each<[string, (laptop: Installation, identity: string) => Promise<unknown>]>([
  ['make no sense', (laptop) => publish(laptop, 'AAAA')],
  [
    'nobody has verified',
    async (laptop, identity) => {
      const { state } = await invokeCore({ op: 'create_device' });
      const terms = { state: String(state), identity, ttlSeconds: 3600, retainedRefs: [] };
      await publish(laptop, String((await invokeCore({ op: 'key_package', ...terms }))['keyPackage']));
    },
  ],
  [
    'are for nobody',
    async (laptop) => {
      let pairs = 0;
      // The first pair opens the welcome; the second stands in the group.
      const x25519PublicKey = (key: Uint8Array) =>
        ++pairs % 2 ? nodePrimitives.x25519PublicKey(key) : new Uint8Array(32);
      changed.core = createCore({ ...nodePrimitives, x25519PublicKey });
      await laptop.transport.ensureKeyPackage();
      changed.core = undefined;
    },
  ],
])('nobody has to wait for a device whose keys %s', async (_, publishKeys) => {
  const chatId = await world.createGroup([anna, boris, eva]);
  const laptop = await signIn(world, eva);
  await acceptDevice(eva, laptop);
  const { id } = await laptop.transport.registerFirstDevice();
  await publishKeys(laptop, id);
  await anna.transport.send(chatId, 'один');
  await boris.transport.send(chatId, 'два');
  expect(await anna.read(chatId)).toEqual(['один', 'два']);
  expect(await eva.read(chatId)).toEqual(['один', 'два']);
  // Whoever leaves is taken out with new keys for all others.
  await anna.client.delete(`/chats/${chatId}/participants/${boris.userId}`);
  await anna.transport.send(chatId, 'три');
  expect(await eva.read(chatId)).toEqual(['один', 'два', 'три']);
});

test('nobody is kept from writing by a participant for whom no copies can be sealed', async () => {
  const mallory = world.install(await TestClient.register(world.service.origin, 'Мэллори'));
  const { id } = await mallory.transport.registerFirstDevice();
  const publicKey = Buffer.alloc(32).toString('base64');
  const signature = await mallory.transport.sign(
    recoveryDeviceCertificateText(mallory.userId, id, publicKey),
  );
  const certificate = { publicKey, signature };
  await mallory.transport.request('PUT', '/crypto/recovery/device-key', certificate, true);
  const chatId = await world.createGroup([anna, boris, mallory]);
  await anna.transport.send(chatId, 'один');
  await boris.transport.send(chatId, 'два');
  expect(await anna.read(chatId)).toEqual(['один', 'два']);
});
