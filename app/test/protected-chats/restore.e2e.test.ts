/*
 * These tests bring trust and history back to a device through a recovery code, an emergency code
 * or an account reset, while the device dies, loses its connection or is revoked on the way. The
 * world, Anna, Boris, Anna's code and their chat are shared, and the tests depend on their order:
 * the first one puts the restored device in Anna's place and leaves a second text in the chat, and
 * the next one reads both texts there. Most tests follow one path: back up with flush, lose or
 * revoke the device, restore, and then read and send to prove that chats work in both directions.
 */
import { PASSWORD, TestClient } from '@nadri/local-service/testing/client';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { ChatCryptoState } from '../../renderer/e2ee/chat-records';
import type { ContactState } from '../../renderer/e2ee/groups/rosters';
import { Installation } from './installation';
import { breakOff } from './interrupt';
import { surviveDeaths } from './many-deaths';
import { PlayedStore } from './played-store';
import { begin, maintain, protect, signIn, trustOf } from './trusted-devices';
import { World } from './world';

/**
 * Set once before the tests and then shared. Another order of the tests would break the texts that
 * are expected in the chat.
 */
let world: World;
/** Anna's only device. */
let anna: Installation;
let code: string;
let boris: Installation;
let chatId: string;

beforeAll(async () => {
  world = await World.start();
  // The parentheses are needed, since a statement that begins with a brace would be read as a
  // block and not as an assignment.
  ({ device: anna, code } = await begin(world, 'Анна'));
  boris = await world.register('Борис');
  const begun = await anna.transport.beginDirect(boris.userId, 'привет');
  chatId = begun.chatId;
  await anna.selfGroup.write(chatId, 0, crypto.randomUUID(), { text: 'черновик' } as never);
  // The chat and the draft must be flushed before any test signs in a second device, because the
  // first test expects both of them after its restore.
  await trustOf(anna).flush();
});
afterAll(() => world.close());

test('a restore that comes too late is given up and started again', async () => {
  const device = await signIn(world, anna);
  await expect(trustOf(device).restore()).rejects.toThrow('Recovery material required');
  // Changes just the last character, so the code keeps its length: a final 7 becomes 0, and a
  // final 0 becomes 1. It therefore differs from the right one in any case.
  const wrong = code.replace(/.$/, (digit) => (digit === '0' ? '1' : '0'));
  await expect(trustOf(device).restore(wrong)).rejects.toThrow('RECOVERY_CODE_INVALID');

  // Let in by a device that was lost before it could hand the history over.
  const request = await trustOf(device).createTransfer();
  await trustOf(anna).decide(request, true, await trustOf(device).fingerprint(request));
  // The device dies once this step is done, so what it set pending is already there at the
  // restart. The race ends with the death, whether or not the interrupted restore ever settles.
  device.watch = (step) => (step === 'core.restore_set_pending' ? 'die after' : 'go on');
  await Promise.race([trustOf(device).restore(code), device.death]);
  device.restart();

  // After this rotation the acceptance from above no longer helps: a restore without a code asks
  // for recovery material again, as it did before the request.
  await trustOf(anna).rotateSigningCredential();
  await expect(trustOf(device).restore()).rejects.toThrow('Recovery material required');
  // Matches core steps that begin with restore_, the decryption, and posts to the recovery paths.
  // The lookahead leaves out only names where "pending" follows restore_ at once, so
  // restore_set_pending still matches.
  const steps = /^core\.(restore_(?!pending)|recovery_decrypt)|^POST \/crypto\/recovery/;
  const { deaths } = await surviveDeaths(device, steps, () => trustOf(device).restore(code));
  // An exact count also fails when the pattern stops matching the steps, which would let the
  // restore pass without having been interrupted.
  expect(deaths).toHaveLength(7);

  expect(await device.read(chatId)).toEqual(['привет']);
  expect((await device.selfGroup.read(chatId)).value).toEqual({ text: 'черновик' });
  const { devices } = await trustOf(device).devices();
  // The restore leaves one active device. Anna's former one is no longer among them, which is why
  // its sending must fail on the next line.
  expect(devices.filter(({ status }) => status === 'active')).toHaveLength(1);
  await expect(anna.transport.send(chatId, 'чужой')).rejects.toThrow();
  await boris.transport.send(chatId, 'с возвращением');
  expect(await device.read(chatId)).toEqual(['привет', 'с возвращением']);
  // From here on the restored device is Anna's; the old one can not send any more.
  anna = device;
});

test('an emergency code brings back a device that is still trusted, and a group that has lost everybody', async () => {
  const { device: vera, code: codeOfVera } = await begin(world, 'Вера');
  const groupId = await world.createGroup([anna, vera]);
  await anna.transport.send(groupId, 'до потери');
  expect(await vera.read(groupId)).toEqual(['до потери']);
  await trustOf(vera).flush();
  await trustOf(anna).flush();
  // Vera revokes the only device she has. When Anna then comes back under a new identity, none of
  // the devices that made up the group is left in it.
  await trustOf(vera).revokeDevice((await vera.transport.identity()).id);

  // The recovery code from the beginning still opens this, though a restore has used it already.
  const made = await surviveDeaths(anna, /emergency_(prepare|ack)|^PUT .*emergency-set/, () =>
    trustOf(anna).generateEmergencyCodes(code),
  );
  const emergencyCode = made.result.codes![3]!;
  const { id } = await anna.transport.identity();
  const steps = /prepare_reenrollment$|revoke$|recovery-reset$/;
  // Small letters and spaces around the code must not matter, as people type it by hand.
  const { result, deaths } = await surviveDeaths(anna, steps, () =>
    trustOf(anna).restore(` ${emergencyCode.toLowerCase()} `),
  );
  expect(deaths).toHaveLength(3);
  // The installation stays the same but gets a new device identity, while its chats remain
  // readable.
  expect(result.id).not.toBe(id);
  expect(await trustOf(anna).initialize()).toEqual({ created: false });
  expect(await anna.read(chatId)).toEqual(['привет', 'с возвращением']);

  await trustOf(vera).restore(codeOfVera);
  // Anna's upkeep runs after Vera is back and before the next message, so that this message
  // reaches Vera too.
  await maintain(anna);
  await anna.transport.send(groupId, 'после потери');
  expect(await vera.read(groupId)).toEqual(['до потери', 'после потери']);
  expect(await anna.read(groupId)).toEqual(['до потери', 'после потери']);
});

test.each(['a code', 'an account reset'])(
  'one chat that fails does not keep whoever comes back by %s from the others',
  async (way) => {
    const { device: before, code: ownCode } = await begin(world, 'Галя');
    const dora = await world.register('Дора');
    // Nobody else is left there to let her in again.
    const lostId = await world.createGroup([before, dora]);
    const { chatId: otherId } = await before.transport.beginDirect(boris.userId, 'привет');
    await boris.read(otherId);
    await trustOf(before).flush();
    // Dora's only device goes, so the returning device finds no one in this group who could add
    // it.
    await trustOf(dora).revokeDevice((await dora.transport.identity()).id);

    const device = await signIn(world, before);
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    // Steps that name the lost chat fail until mend is called; the other chat is not touched by
    // the pattern.
    const mend = breakOff(device, new RegExp(lostId));
    if (way === 'a code') {
      expect(await trustOf(device).restore(ownCode)).not.toHaveProperty('backupPending');
    } else {
      await trustOf(device).prepareAccountReset(PASSWORD);
      await trustOf(device).completeAccountReset();
      await trustOf(device).initialize();
    }
    expect(await device.run('account_reset_status')).toEqual({ pending: null });
    const [contact] = (await boris.transport.contactStates(otherId)) as [ContactState];
    // After a changed identity Boris has to accept the new one before he writes. With any other
    // status there is nothing to accept.
    if (contact.status === 'changed') {
      await boris.transport.continueUnverified(otherId, device.userId, contact.payload!);
    }
    await boris.transport.send(otherId, 'снова здесь?');
    await device.transport.send(otherId, 'снова');
    expect(await boris.read(otherId)).toEqual(['привет', 'снова здесь?', 'снова']);

    // With the chat still cut off, this attempt settles nothing and the operation stays noted as
    // pending. The same call after mend finishes it and clears the note.
    await trustOf(device).resumeLostGroups();
    expect(await device.run('restore_pending')).toHaveProperty('lostGroupsOperation');
    mend();
    await trustOf(device).resumeLostGroups();
    expect(await device.run('restore_pending')).toEqual({ pending: null });
    const { members } = await device.transport.request<ChatCryptoState>(
      'GET',
      `/crypto/chats/${lostId}/state`,
    );
    // The group is opened anew with the returned device as its one member; neither its former
    // identity nor Dora's is left.
    expect(Object.values(members)).toEqual([(await device.transport.identity()).id]);
  },
);

test.each(['before', 'after'])(
  'a group opens again for whoever lost the computer and was left alone there %s the restore',
  async (when) => {
    const { device: lost, code: ownCode } = await begin(world, 'Ева');
    const [dora, clara] = [await world.register('Дора'), await world.register('Клара')];
    const groupId = await world.createGroup([lost, dora]);
    await lost.transport.send(groupId, 'привет');
    await dora.read(groupId);
    await trustOf(lost).flush();
    // The status is checked here because the client hands back a refusal as an answer, and a leave
    // that failed would make the test pointless.
    const leave = async () => expect((await dora.client.post(`/chats/${groupId}/leave`)).status).toBe(200);

    if (when === 'before') await leave();
    const device = await signIn(world, lost);
    await trustOf(device).restore(ownCode);
    if (when === 'after') await leave();
    // Upkeep runs once to take the group up again, and once more after Clara is added, so that she
    // has its keys before the message is sent.
    await maintain(device);
    await device.client.post(`/chats/${groupId}/participants`, { participantUserId: clara.userId });
    await maintain(device);
    await device.transport.send(groupId, 'Клара, привет');
    // Clara sees only what was sent after she came, while the restored device also has the earlier
    // greeting.
    expect(await clara.read(groupId)).toEqual(['Клара, привет']);
    expect(await device.read(groupId)).toEqual(['привет', 'Клара, привет']);
    expect(await device.run('restore_pending')).toEqual({ pending: null });
  },
);

test('files that are sent on a revoked computer while its restore goes on arrive', async () => {
  const { device, code: ownCode } = await begin(world, 'Зоя');
  const groupId = await world.createGroup([device, boris]);
  await trustOf(device).revokeDevice((await device.transport.identity()).id);
  const reconnect = breakOff(device, /recovery\/restore$/, true);
  await expect(trustOf(device).restore(ownCode)).rejects.toThrow();
  reconnect();
  const photo = { file: new File(['озеро'], 'озеро.jpg'), displayMode: 'file' as const };
  // The call fails because the device is not back yet, but the files are kept and must go out
  // later without being sent again by hand.
  await expect(device.transport.sendAttachments(groupId, 'смотри', [photo])).rejects.toThrow();

  // No code is needed this time: the restore that was cut off above goes on from what it had
  // stored.
  await trustOf(device).restore();
  const arrived = async () => {
    // Each poll gives both sides a turn of upkeep before Boris reads, as the files may need
    // several turns to arrive.
    for (const one of [boris, device]) await maintain(one);
    return boris.read(groupId);
  };
  await expect.poll(arrived).toEqual(['смотри']);
});

test('a computer that can not take the history in ends the trust in no other one', async () => {
  // The factory hands out the same store at each call, so the history written through it is the
  // one that the installation works with.
  const install = (client: TestClient) => {
    const store = new PlayedStore();
    return { store, device: new Installation(() => store as never, client) };
  };
  const home = install(await TestClient.register(world.service.origin, 'Жанна'));
  const set = await protect(home.device);
  await home.store.write('привет', 'message');
  await trustOf(home.device).flush();
  const laptop = install(await new TestClient(world.service.origin, home.device.client.email).login());
  await trustOf(laptop.device).ownPlace();
  // Both devices now have a message that the other lacks. Neither history continues the other, so
  // the restore ends in a fork.
  await laptop.store.write('другое', 'message');
  await expect(trustOf(laptop.device).restore(set)).rejects.toThrow('SECURITY_RECOVERY_HISTORY_FORK');
  // The refused restore must not have ended the trust of the device at home, or the account would
  // be left with none.
  expect(await trustOf(home.device).ownPlace()).toMatchObject({ isActive: true });
});
