/*
 * Plays a dishonest service that swaps in forged backups, rosters, groups and welcomes, and checks
 * that the device refuses them and keeps its state. A test usually records what the device holds,
 * installs false answers with lieTo, expects a certain refusal, and then compares the state or
 * restores the truth and sees that work goes on. Anna, Boris and the spy are shared, as is the
 * chat in which Anna has compared codes with Boris, so a test must leave that chat usable for the
 * next.
 */
import { PASSWORD } from '@nadri/local-service/testing/client';
import type { ContactPin } from '@nadri/shared/e2ee/contact-trust';
import { encodeJson, sha, unb64 } from '@nadri/shared/e2ee/encoding';
import { groupChangeRefused } from '@nadri/shared/e2ee/enrollment-error';
import {
  type RecoverySnapshot,
  recoverySnapshotText,
  sealRecovery,
} from '@nadri/shared/e2ee/recovery-crypto';
import { signText, TestAccount, type TestKey } from '@nadri/shared/e2ee/roster-fixture';
import { type DeviceRoster, verifyRoster } from '@nadri/shared/e2ee/roster-trust';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DraftValue } from '../../renderer/content/draft-value';
import type { ChatCryptoState, ChatRoster } from '../../renderer/e2ee/chat-records';
import { forgeAccount, forgeGroup } from './forged-group';
import type { Installation } from './installation';
import { begin, compareCodes, maintain, protect, signIn, trustOf } from './trusted-devices';
import { World } from './world';

/** What the service makes of its answers, by path. */
type Lies = Record<string, (answer: never) => unknown>;

let world: World;
let anna: Installation;
/** Anna has compared codes with him. */
let boris: Installation;
/** The service has the keys of this device. */
let spy: Installation;
let chatId: string;

beforeAll(async () => {
  world = await World.start();
  ({ device: anna } = await begin(world, 'Анна'));
  [boris, spy] = await world.registerAll('Борис', 'Ева');
  const begun = await anna.transport.beginDirect(boris.userId, 'привет');
  chatId = begun.chatId;
  await boris.transport.send(chatId, 'привет, Анна');
  await anna.read(chatId);
  await compareCodes(anna, chatId, boris);
  await maintain(anna);
});
afterAll(() => world.close());

/** Returns how the service comes back to the truth. */
function lieTo(device: Installation, lies: Lies): () => void {
  // The lies take the place of the falsify function found here and don't add to it, so lies from
  // an earlier call don't apply until this one is undone. Paths must match exactly; answers for
  // other paths pass unchanged.
  const { falsify } = device;
  device.falsify = (path, answer) => (lies[path] ?? (() => answer))(answer as never);
  return () => {
    device.falsify = falsify;
  };
}

/** The account's own group and identity, which nobody else may replace. */
const ownTrust = async (device: Installation) => [
  await device.run('get_checkpoint', { chatId: `self:${device.userId}` }),
  (await device.run('contact_view', { targetUserId: device.userId }))['currentFingerprint'],
];

test('a backup that the service has made is refused', async () => {
  const real = await anna.transport.request<RecoverySnapshot>('GET', '/crypto/recovery');
  const { events } = await anna.transport.request<DeviceRoster>('GET', '/crypto/devices');
  const keys = await anna.transport.request<{ deviceId: string; publicKey: string }[]>(
    'GET',
    '/crypto/recovery/device-keys',
    undefined,
    true,
  );

  // Ends with the account's true identity, whose key is public.
  const account = new TestAccount(anna.userId);
  // Builds a history whose first device belongs to the forger and whose reset ends at Anna's real
  // device. For that last entry just the public key is available, hence the partial TestKey.
  const signer = account.add();
  const { targetDeviceId, credentialPublicKey } = events[0]!;
  account.reset(targetDeviceId, signer, { publicKey: credentialPublicKey! } as TestKey);
  // A second invented history under Anna's own user id. Its checkpoint goes into the backup as the
  // pin for her account, so accepting the backup would replace the identity she trusts for
  // herself.
  const impostor = new TestAccount(anna.userId);
  impostor.add();
  const checkpoint = await verifyRoster(impostor.roster);
  const pin: ContactPin = {
    version: 1,
    fingerprint: checkpoint.identityFingerprint,
    revision: 1,
    mutationId: crypto.randomUUID(),
    verifiedAt: new Date().toISOString(),
    checkpoint,
  };
  const content = {
    formatVersion: 2,
    userId: anna.userId,
    historyByChat: {},
    draftPayloads: {},
    trustedRosters: {},
    contactPins: { [anna.userId]: pin },
  };
  // One above the real version, so the forged backup counts as newer: if the real one is 3, this
  // one is 4.
  const version = real.version + 1;
  // Sealed for the account's real device keys, so the device can open it and the refusal doesn't
  // come from a failed decryption.
  const recipients = Object.fromEntries(keys.map(({ deviceId, publicKey }) => [deviceId, publicKey]));
  const ciphertext = encodeJson(await sealRecovery(real, anna.userId, version, content, recipients));
  const digest = await sha(unb64(ciphertext));
  // Names roster version 1, where the signer was the account's device before the reset. Digest and
  // signature fit the ciphertext, which leaves the signer's standing as the thing to refuse.
  const text = recoverySnapshotText(anna.userId, version, 1, signer, digest);
  const forged: RecoverySnapshot = {
    ...real,
    formatVersion: 2,
    version,
    recipientRosterVersion: 1,
    authorizerDeviceId: signer,
    ciphertext,
    digest,
    snapshotSignature: signText(account.keyOf(signer), text),
  };

  const before = await ownTrust(anna);
  // The device sees its true roster until it has fetched the forged backup, and the invented one
  // from then on. The two lies have to appear together to support each other.
  let isGiven = false;
  const tellTruth = lieTo(anna, {
    '/crypto/recovery': () => {
      isGiven = true;
      return forged;
    },
    '/crypto/devices': (roster) => (isGiven ? account.roster : roster),
  });
  await expect(trustOf(anna).flush()).rejects.toThrow('SECURITY_ROSTER_AUTHORIZER');
  expect(await ownTrust(anna)).toEqual(before);
  tellTruth();
  // The refusal must leave nothing behind that blocks the next honest backup.
  await trustOf(anna).flush();
});

test("a revoked device of the account doesn't come back with keys that it never had", async () => {
  const laptop = await world.addDevice(anna);
  const { id } = await laptop.transport.identity();
  await trustOf(anna).revokeDevice(id);
  await maintain(anna);
  const { publicKey } = await spy.transport.identity();
  // The spy founds the group under the revoked device's id, and the false roster lists the spy's
  // key for that device. The two agree with each other, so just the earlier knowledge of the
  // device's key gives them away.
  await expectSameOwnGroup(anna, spy, id, 'SECURITY_ROSTER_CREDENTIAL', {
    '/crypto/devices': ({ devices, ...roster }: DeviceRoster) => ({
      ...roster,
      devices: devices.map((device) =>
        device.id === id ? { ...device, credentialPublicKey: publicKey } : device,
      ),
    }),
  });
});

test("a device from before a reset doesn't come back among the account's own", async () => {
  const { device: lost } = await begin(world, 'Клара');
  const clara = await signIn(world, lost);
  await trustOf(clara).prepareAccountReset(PASSWORD);
  await trustOf(clara).completeAccountReset();
  await protect(clara);
  await maintain(clara);
  // No roster is falsified here: the lost device uses its own id and keys. It has to be refused
  // because the reset has ended its place in the account.
  await expectSameOwnGroup(clara, lost, (await lost.transport.identity()).id, 'SECURITY_UNTRUSTED_MLS_LEAF');
});

test('no draft reaches a revoked device whose group has come in the midst of the writing', async () => {
  const { device: dina } = await begin(world, 'Дина');
  const { chatId } = await dina.transport.beginDirect(boris.userId, 'привет');
  const laptop = await world.addDevice(dina);
  const { id } = await laptop.transport.identity();
  await trustOf(dina).revokeDevice(id);
  await maintain(dina);

  // The first write counts how often it pauses, and the second counts down to its last pause. With
  // three pauses the counter goes 2, 1, 0, and the false group appears at the third. This needs
  // both writes to pause equally often; further pauses would go below zero and do nothing.
  let pauses = 0;
  const write = (revision: number, pause: () => Promise<void> | void) =>
    dina.selfGroup.write(chatId, revision, crypto.randomUUID(), { text: 'тайна' } as DraftValue, pause);
  await write(0, () => void pauses++);
  const { groupId, bytes } = await forgeGroup(laptop, id, dina);
  // The forged state and welcome claim a sequence nine above this one, so they look newer than
  // what the device holds: 13 if the checkpoint stands at 4.
  const { sequence } = await dina.run('get_checkpoint', { chatId: `self:${dina.userId}` });
  const writing = write(1, async () => {
    // Right after the last look at the group, the background pass takes its turn.
    if (--pauses !== 0) return;
    lieTo(dina, {
      '/crypto/self/state': (state: ChatCryptoState) => ({
        ...state,
        ...{ groupId, sequence: sequence + 9, epoch: 1 },
      }),
      '/crypto/self/welcomes': () => [{ id: crypto.randomUUID(), sequence: sequence + 9, epoch: 1, bytes }],
      '/crypto/self/events': () => [],
    });
    // The pass itself ends in an error, but by then the group may have changed under the write, so
    // the write has to notice that by itself.
    await expect(dina.selfGroup.syncSelf()).rejects.toThrow('did not converge');
  });
  await expect(writing).rejects.toThrow('Self group rekey required');
});

/** The founder's welcome doesn't replace the group of the account's own devices. */
async function expectSameOwnGroup(
  device: Installation,
  founder: Installation,
  identity: string,
  refusal: string,
  lies: Lies = {},
): Promise<void> {
  const { groupId, bytes } = await forgeGroup(founder, identity, device);
  const before = await ownTrust(device);
  // Ahead of the device's own checkpoint, so that the welcome isn't passed over as something
  // already known.
  const sequence = Number((before[0] as ChatCryptoState).sequence) + 9;
  const tellTruth = lieTo(device, {
    ...lies,
    '/crypto/self/state': (state: ChatCryptoState) => ({ ...state, groupId }),
    '/crypto/self/welcomes': () => [{ id: crypto.randomUUID(), sequence, epoch: 1, bytes }],
  });
  await expect(device.selfGroup.syncSelf()).rejects.toThrow(refusal);
  expect(await ownTrust(device)).toEqual(before);
  tellTruth();
  // With true answers the same call has to succeed, which shows that the refused welcome hasn't
  // damaged the group.
  await device.selfGroup.syncSelf();
}

/** The service has founded another group for the chat and welcomes Anna there. */
async function liesAboutGroup(chatId: string, founder: Installation, identity: string): Promise<Lies> {
  const { groupId, bytes } = await forgeGroup(founder, identity, anna);
  const { sequence } = await anna.run('get_checkpoint', { chatId });
  const welcome = { id: crypto.randomUUID(), chatId, sequence: sequence + 9, epoch: 1, bytes };
  return {
    '/crypto/welcomes': () => [welcome],
    // Starts from the true state and changes what a newly founded group would change: another
    // group id, the next generation, and no membership policy or proof, since those of the real
    // group don't belong to it.
    [`/crypto/chats/${chatId}/state`]: (state: ChatCryptoState) => ({
      ...state,
      groupId,
      generation: state.generation + 1,
      membershipPolicy: undefined,
      membershipPolicyProof: undefined,
    }),
  };
}

test('nobody gets into a chat of two under the device id of a verified partner', async () => {
  const { id } = await boris.transport.identity();
  // An account with another user id, but with Boris's device id and the spy's keys. A check by
  // device id alone would take it for him.
  const stranger = { ...(await forgeAccount(spy, id)), canRead: false };
  const before = await anna.run('get_checkpoint', { chatId });
  const tellTruth = lieTo(anna, {
    ...(await liesAboutGroup(chatId, spy, id)),
    [`/crypto/chats/${chatId}/rosters`]: (rosters: ChatRoster[]) => [
      ...rosters.filter(({ userId }) => userId === anna.userId),
      stranger,
    ],
  });
  await expect(anna.transport.joinWelcomes(chatId)).rejects.toThrow('SECURITY_CHAT_ROSTER');
  expect(await anna.run('get_checkpoint', { chatId })).toEqual(before);
  tellTruth();
  await anna.transport.send(chatId, 'только Борису');
  expect(await boris.read(chatId)).toContain('только Борису');
});

test('a first message to somebody else makes them the partner of no other chat', async () => {
  const stranger = await spy.transport.request<DeviceRoster>('GET', '/crypto/devices');
  // Tells the device who the partner in this chat is, independently of the service. It isn't taken
  // back, so the later tests run with it too.
  anna.services.partnerOf = (id) => (id === chatId ? boris.userId : undefined);
  // Anna asks for a chat with the spy, but the service answers with the id of her chat with Boris
  // and lists the spy as its other member.
  const tellTruth = lieTo(anna, {
    '/chats/direct/enroll': (enrollment: object) => ({ ...enrollment, chatId }),
    [`/crypto/chats/${chatId}/rosters`]: (rosters: ChatRoster[]) => [
      ...rosters.filter(({ userId }) => userId === anna.userId),
      { ...stranger, userId: spy.userId, canRead: true },
    ],
  });
  const begun = anna.transport.beginDirect(spy.userId, 'привет, Ева');
  await expect(begun).rejects.toThrow('SECURITY_CHAT_ROSTER');
  // The refused first message must not have recorded the spy as partner. If it had, this ordinary
  // send would pass the roster check while the lies still hold.
  await expect(anna.transport.send(chatId, 'тайна')).rejects.toThrow('SECURITY_CHAT_ROSTER');
  tellTruth();
  await anna.transport.send(chatId, 'по-прежнему Борису');
  expect(await boris.read(chatId)).toContain('по-прежнему Борису');
});

test("a verified partner's reset stops the sending, though members are said to decide on it", async () => {
  const path = `/crypto/chats/${chatId}/rosters`;
  const rosters = await anna.transport.request<ChatRoster[]>('GET', path);
  const partner = rosters.find(({ userId }) => userId === boris.userId)!;
  const account = new TestAccount(boris.userId);
  // The reset is added to Boris's true events, so the history stays a continuation of what Anna
  // already knows. The devices are cloned, so changes made to the test account don't reach the
  // fetched roster.
  account.events.push(...partner.events);
  account.devices.push(...structuredClone(partner.devices));
  account.reset();
  const tellTruth = lieTo(anna, {
    [path]: () => rosters.map((roster) => (roster === partner ? { ...roster, ...account.roster } : roster)),
    // Claims that admissions after a reset are a matter for the members and that none are waiting.
    // For a partner with compared codes this must not replace Anna's own decision.
    [`/crypto/chats/${chatId}/reset-admissions`]: () => ({ scoped: true, canSponsor: false, admissions: [] }),
  });
  await expect(anna.transport.send(chatId, 'тайна')).rejects.toThrow('SECURITY_CONTACT_IDENTITY_CHANGED');
  tellTruth();
});

test('nothing is sent to a group that a welcome has brought in the midst of the send', async () => {
  const gleb = await world.register('Глеб');
  const laptop = await world.addDevice(gleb);
  // A chat of its own, hiding the shared one: the forged group here is founded by a revoked laptop
  // that really belonged to the partner.
  const { chatId } = await anna.transport.beginDirect(gleb.userId, 'привет');
  const { id } = await laptop.transport.identity();
  await trustOf(gleb).revokeDevice(id);
  let posts = 0;
  /** After the checks, the device looks for new groups, as it does all the time. */
  const send = (text: string, lies: Lies) => {
    const { runtime } = anna;
    const { invokeCrypto } = runtime;
    runtime.invokeCrypto = async (userId, op, input) => {
      if (op === 'prepare_send') {
        // Put back before anything else, so the crypto calls made while joining go straight
        // through and the interruption happens once.
        runtime.invokeCrypto = invokeCrypto;
        lieTo(anna, lies);
        await trustOf(anna).joinAvailableWelcomes();
        // Posts made while joining don't count; from here the counter shows just what the send
        // itself does.
        posts = 0;
      }
      return invokeCrypto(userId, op, input);
    };
    return anna.transport.send(chatId, text);
  };
  anna.watch = (step) => {
    if (step === `POST /crypto/chats/${chatId}/events`) posts++;
    return 'go on';
  };
  // The same interruption without any lies goes through with exactly one post. This shows that the
  // zero further down comes from the forged group and not from the interruption.
  await send('ноутбук украден', {});
  expect(await gleb.read(chatId)).toContain('ноутбук украден');
  expect(posts).toBe(1);

  await expect(send('тайна', await liesAboutGroup(chatId, laptop, id))).rejects.toThrow(groupChangeRefused);
  expect(posts).toBe(0);
});
