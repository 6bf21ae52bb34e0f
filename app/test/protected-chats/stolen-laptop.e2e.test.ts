/*
 * Checks that a stolen laptop, revoked by Anna but with its keys in the hands of the service,
 * can't make her devices take a false Boris for a verified contact. The setup builds a pin for an
 * identity of Boris that he never made. One test brings the pin in through the group of Anna's own
 * devices, the other through a backup signed by the laptop. The service's lies are played by
 * falsify, which changes answers on their way to an installation, and Anna's view of Boris is
 * compared before and after.
 */
import type { ContactPin } from '@nadri/shared/e2ee/contact-trust';
import { encodeJson, sha, unb64 } from '@nadri/shared/e2ee/encoding';
import {
  type RecoverySnapshot,
  recoverySnapshotText,
  sealRecovery,
} from '@nadri/shared/e2ee/recovery-crypto';
import { TestAccount } from '@nadri/shared/e2ee/roster-fixture';
import { type DeviceRoster, verifyRoster } from '@nadri/shared/e2ee/roster-trust';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { ChatCryptoState, ChatRoster } from '../../renderer/e2ee/chat-records';
import type { Installation } from './installation';
import { begin, compareCodes, maintain, signIn, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
let anna: Installation;
let code: string;
/** Anna has compared codes with him. */
let boris: Installation;
/** Of Anna's; stolen, and revoked by her. The service has its keys. */
let laptop: Installation;
let laptopId: string;
/** Anna's devices before the revocation. */
let former: DeviceRoster;
/** Says that the service's own identity of Boris was verified. */
let pin: ContactPin;

beforeAll(async () => {
  world = await World.start();
});
afterAll(() => world.close());

// Account, contact and laptop are made anew for every case, because the false groups and backups
// change what Anna's device holds.
beforeEach(async () => {
  ({ device: anna, code } = await begin(world, 'Анна'));
  boris = await world.register('Борис');
  const begun = await anna.transport.beginDirect(boris.userId, 'привет');
  await compareCodes(anna, begun.chatId, boris);

  laptop = await world.addDevice(anna);
  ({ id: laptopId } = await laptop.transport.identity());
  // Fetched before the revocation, so it still lists the laptop. The backup test signs against its
  // version and also serves it as an outdated answer.
  former = await anna.transport.request<DeviceRoster>('GET', '/crypto/devices');
  await trustOf(anna).revokeDevice(laptopId);
  await maintain(anna);

  const rosters = await anna.transport.request<ChatRoster[]>('GET', `/crypto/chats/${begun.chatId}/rosters`);
  const { events, devices } = rosters.find(({ userId }) => userId === boris.userId)!;
  // Continues Boris's real events and devices with a reset, so the roster is consistent in itself
  // and passes verifyRoster. The pin then fails for who vouches for it and not for its form. The
  // devices are cloned to keep the fetched answer apart from this account.
  const impostor = new TestAccount(boris.userId);
  impostor.events.push(...events);
  impostor.devices.push(...structuredClone(devices));
  impostor.reset();
  const checkpoint = await verifyRoster(impostor.roster);
  const fingerprint = checkpoint.identityFingerprint;
  const mutationId = crypto.randomUUID();
  pin = {
    version: 1,
    fingerprint,
    revision: 99,
    mutationId,
    verifiedAt: new Date().toISOString(),
    checkpoint,
  };
});

const viewOfBoris = () => anna.run('contact_view', { targetUserId: boris.userId });

test("a revoked device verifies nobody in the group of the account's own devices", async () => {
  const before = await viewOfBoris();
  const place = { chatId: `self:${anna.userId}` };
  const { id: targetDeviceId } = await anna.transport.identity();
  // The laptop founds a second group under the chat id of the account's own one and adds Anna's
  // device with a key package from that very device, so she is able to join it.
  const { groupId } = await laptop.run('create_group', { ...place, identity: laptopId });
  const { keyPackage } = await anna.run('key_package', { identity: targetDeviceId, ttlSeconds: 3600 });
  const { welcome } = await laptop.run('add_member', { ...place, keyPackage, targetDeviceId });
  // Puts the false group ahead of the one Anna knows, so that it doesn't look old. If her
  // checkpoint stands at 4, the group starts at 13, and its event and the claimed state have 14.
  const sequence = Number((await anna.run('get_checkpoint', place))['sequence']) + 9;
  await laptop.run('checkpoint', { ...place, sequence });
  const clientEventId = crypto.randomUUID();
  const payload = {
    ...{ kind: 'contact-trust', contentVersion: 1, userId: anna.userId, selfGroupId: groupId, epoch: 1 },
    ...{ clientEventId, pins: { [boris.userId]: pin } },
  };
  const { bytes } = await laptop.run('send', { ...place, payload });
  const event = { kind: 'application', sequence: sequence + 1, epoch: 1, bytes, clientEventId };
  const lies: Record<string, (answer: unknown) => unknown> = {
    '/crypto/self/welcomes': () => [
      { id: crypto.randomUUID(), ...place, sequence, epoch: 1, bytes: welcome },
    ],
    '/crypto/self/state': (state) => ({
      ...(state as ChatCryptoState),
      groupId,
      sequence: sequence + 1,
      epoch: 1,
    }),
  };
  let isGiven = false;
  anna.falsify = (path, answer) => {
    // Paths without an entry get their true answer. The event is given out once and the list is
    // empty from then on, as it would be for a device that has read everything.
    if (path !== '/crypto/self/events') return (lies[path] ?? (() => answer))(answer);
    if (isGiven) return [];
    isGiven = true;
    return [{ ...event, senderDeviceId: laptopId, createdAt: new Date().toISOString() }];
  };
  await expect(anna.selfGroup.syncSelf()).rejects.toThrow('Self group membership did not converge');
  // The group and its event have been taken, and only the contact has not.
  expect(await anna.run('get_checkpoint', place)).toMatchObject({ groupId, sequence: sequence + 1 });
  expect(await viewOfBoris()).toEqual(before);
});

test.each([
  ['given with the true list of devices', 'merge'],
  ['given with an older list of devices', 'merge with an older list'],
  ['restored by the code on a new computer', 'restore'],
])('a revoked device verifies nobody with a backup of its own, %s', async (_, way) => {
  const before = await viewOfBoris();
  const real = await anna.transport.request<RecoverySnapshot>('GET', '/crypto/recovery');
  const path = '/crypto/recovery/device-keys';
  const keys = await anna.transport.request<{ deviceId: string; publicKey: string }[]>(
    'GET',
    path,
    undefined,
    true,
  );
  // The backup is sealed for the account's listed devices, so Anna's device can open it and has to
  // judge what is inside.
  const recipients = Object.fromEntries(keys.map(({ deviceId, publicKey }) => [deviceId, publicKey]));
  const content = {
    ...{ formatVersion: 2, userId: anna.userId, historyByChat: {}, draftPayloads: {}, trustedRosters: {} },
    contactPins: { [boris.userId]: pin },
  };
  // A backup to be merged must be newer than the one Anna holds: if that is 3, this one is 4. The
  // new computer holds none yet, so the real number will do.
  const version = way === 'restore' ? real.version : real.version + 1;
  const ciphertext = encodeJson(await sealRecovery(real, anna.userId, version, content, recipients));
  const digest = await sha(unb64(ciphertext));
  // The signature covers the roster version from before the revocation, when the laptop still
  // belonged to the account. It is a valid signature by a device that has since been taken out.
  const text = recoverySnapshotText(anna.userId, version, former.version, laptopId, digest);
  const forged = {
    ...{ ...real, formatVersion: 2, version, recipientRosterVersion: former.version, ciphertext, digest },
    ...{ authorizerDeviceId: laptopId, snapshotSignature: await laptop.transport.sign(text) },
  };
  if (way === 'restore') {
    const device = await signIn(world, anna);
    device.falsify = (asked, answer) => {
      if (asked !== '/crypto/recovery') return answer;
      // Only the first answer is false. After that the new computer gets the true backup.
      device.falsify = (_, honest) => honest;
      return forged;
    };
    await trustOf(device).restore(code);
    const view = await device.run('contact_view', { targetUserId: boris.userId });
    // Restoring succeeds, but the pin from the laptop's backup is not taken over, so Boris has to
    // be compared again.
    expect(view).toMatchObject({ status: 'unverified' });
    return;
  }
  let isGiven = false;
  anna.falsify = (asked, answer) => {
    if (asked === '/crypto/recovery') {
      isGiven = true;
      return forged;
    }
    // The older list of devices is served only after the false backup, so that the two support
    // each other. Until then Anna gets the true list.
    return way !== 'merge' && isGiven && asked === '/crypto/devices' ? former : answer;
  };
  const flush = trustOf(anna).flush();
  if (way === 'merge') await flush;
  else await expect(flush).rejects.toThrow('SECURITY_ROSTER_ROLLBACK');
  const { version: held } = await anna.run('recovery_status');
  // With the true list the flush succeeds, and Anna's device ends at the false version or a later
  // one. With the older list the rollback is noticed, and it stays below. Either way her view of
  // Boris is unchanged.
  expect(held >= version).toBe(way === 'merge');
  expect(await viewOfBoris()).toEqual(before);
});
