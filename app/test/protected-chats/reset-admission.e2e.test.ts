/*
 * Plays what becomes of protected groups when a member resets the account and returns with new
 * keys: who lets the new devices in, whose word is enough for others, and what is withheld or not
 * sent until codes have been compared. A test changes the answers of the service through `falsify`
 * or a replaced `fetch`, and cuts the line through `watch` and `isOnline`. Anna, Boris and Clara
 * are registered once and used by later tests, so what is replaced on them has to be put back,
 * while people registered within a test may stay altered.
 */
import { TestClient } from '@nadri/local-service/testing/client';
import {
  existingChatPeerWaiting,
  groupAdmissionWaiting,
  newCodeWaiting,
} from '@nadri/shared/e2ee/enrollment-error';
import { type MembershipPolicyProof, membershipPolicyText } from '@nadri/shared/e2ee/group-membership-policy';
import type { DeviceRoster } from '@nadri/shared/e2ee/roster-trust';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { type ChatCryptoState, type ChatRoster, lastReset } from '../../renderer/e2ee/chat-records';
import type { KnownHistory } from '../../renderer/e2ee/history';
import { acceptDevice } from './device';
import type { Installation } from './installation';
import { retryUntilReady } from './retry-until-ready';
import { compareCodes, maintain, resetAccount, signIn, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
let anna: Installation;
let boris: Installation;
let clara: Installation;
/**
 * Serves the first test alone, in which Clara resets her account; the other tests create groups of
 * their own.
 */
let groupId: string;

beforeAll(async () => {
  world = await World.start();
  [anna, boris, clara] = await world.registerAll('Анна', 'Борис', 'Клара');
  groupId = await world.createGroup([anna, boris, clara]);
  await clara.transport.send(groupId, 'это я');
  // By reading this, Anna and Boris get to know Clara's former keys, so that the reset is a change
  // for them and not a first meeting.
  expect(await anna.read(groupId)).toEqual(['это я']);
  expect(await boris.read(groupId)).toEqual(['это я']);
});
afterEach(() => void vi.useRealTimers());
afterAll(() => world.close());

/** Anna compares the codes and lets the person in again. */
async function approve(chatId: string, person: Installation): Promise<void> {
  // The comparison has to come first: without it the approval is refused, as the first test shows.
  await compareCodes(anna, chatId, person);
  await anna.transport.approveGroupReset(chatId, person.userId);
}

test('a group takes a participant back after an account reset once a member has approved it', async () => {
  // The returned installation has the new keys. The user id outlives the reset, so `clara` can
  // still be used to name the person.
  const renewed = await resetAccount(world, clara);

  // The others go on talking, without the new devices and without the lost ones.
  await anna.transport.send(groupId, 'Клара, это ты?');
  expect(await boris.read(groupId)).toEqual(['это я', 'Клара, это ты?']);
  await expect(renewed.transport.send(groupId, 'пустите')).rejects.toThrow(groupAdmissionWaiting);
  // Nothing of what the others write counts as read.
  expect(await renewed.transport.history(groupId)).toMatchObject({ length: 0, pendingMaterial: true });
  // Asked anew at each call, since the comparison and the approval change the answer.
  const stateOfClara = async () =>
    (await anna.transport.contactStates(groupId)).find(({ targetUserId }) => targetUserId === clara.userId)!;
  const state = await stateOfClara();
  expect(state).toMatchObject({ status: 'changed', groupScoped: true, resetPending: true, canSponsor: true });

  await expect(anna.transport.approveGroupReset(groupId, clara.userId)).rejects.toThrow(
    'SECURITY_CONTACT_VERIFICATION_REQUIRED',
  );
  // Payload and revision come from the state read above, so the comparison applies to exactly the
  // keys that were shown there.
  await anna.transport.verifyContact(groupId, clara.userId, state.payload!, state.revision);
  await anna.transport.approveGroupReset(groupId, clara.userId);
  expect(await stateOfClara()).toMatchObject({
    status: 'verified',
    groupAdmitted: true,
    resetPending: false,
  });

  await anna.transport.send(groupId, 'с возвращением');
  // Admission opens only what is written after it: neither the first message nor the question
  // asked in the meantime appears.
  expect(await renewed.read(groupId)).toEqual(['с возвращением']);
  const steps: string[] = [];
  // Notes each step and lets it happen, so that the requests made by this one send can be counted.
  renewed.watch = (step) => {
    steps.push(step);
    return 'go on';
  };
  await renewed.transport.send(groupId, 'спасибо');
  // On a slow line each question would delay the message.
  expect(steps.filter((step) => step.endsWith('/reset-admissions'))).toHaveLength(1);
  expect(await boris.read(groupId)).toEqual(['это я', 'Клара, это ты?', 'с возвращением', 'спасибо']);
});

test('whose new code was compared before is not told to have it compared again on the next computer', async () => {
  const vera = await world.register('Вера');
  const chatId = await world.createGroup([anna, vera, boris]);
  const renewed = await resetAccount(world, vera);
  await approve(chatId, vera);
  await renewed.read(chatId);
  const laptop = await signIn(world, vera);
  await acceptDevice(renewed, laptop);
  // Vera is left with the laptop alone, and that has not been taken into the group yet.
  await trustOf(laptop).revokeDevice((await renewed.transport.identity()).id);
  await boris.transport.send(chatId, 'где Вера?');
  // This error differs from the one after a reset: the laptop waits for another member to bring it
  // in, not for a comparison of codes.
  await expect(laptop.transport.send(chatId, 'я здесь')).rejects.toThrow(existingChatPeerWaiting);
  // With a key package available, the next message of Boris can take the laptop in, and the same
  // send then succeeds.
  await laptop.transport.ensureKeyPackage();
  await boris.transport.send(chatId, 'вот она');
  await laptop.transport.send(chatId, 'я здесь');
});

test('after an account reset any of its new devices can found a group', async () => {
  const dina = await world.register('Дина');
  const renewed = await resetAccount(world, dina);
  // The group is founded by the device added later, not by the one with which the account was
  // reset.
  const laptop = await world.addDevice(renewed);
  const chatId = await world.createGroup([laptop, anna, boris]);
  await laptop.transport.send(chatId, 'новая группа');
  expect(await anna.read(chatId)).toEqual(['новая группа']);
  await anna.transport.send(chatId, 'я здесь');
  expect(await boris.read(chatId)).toEqual(['новая группа', 'я здесь']);
});

test('who has founded a group after an account reset comes back there with another computer', async () => {
  const dina = await resetAccount(world, await world.register('Дина'));
  const chatId = await world.createGroup([dina, anna, boris]);
  await anna.read(chatId);
  const laptop = await world.addDevice(dina);
  // The device that founded the group is gone, so the laptop has to be taken back without its
  // help.
  await trustOf(laptop).revokeDevice((await dina.transport.identity()).id);
  await anna.transport.send(chatId, 'где Дина?');
  await laptop.transport.send(chatId, 'я здесь');
  expect(await anna.read(chatId)).toEqual(['где Дина?', 'я здесь']);
});

test('a new group begins with a participant who has reset the account before', async () => {
  const emma = await world.register('Эмма');
  // He knows her former keys.
  await boris.transport.beginDirect(emma.userId, 'привет');
  const renewed = await resetAccount(world, emma);
  const chatId = await world.createGroup([anna, renewed, boris]);
  await anna.transport.send(chatId, 'новая группа');
  expect(await renewed.read(chatId)).toEqual(['новая группа']);
  await renewed.transport.send(chatId, 'я здесь');
  expect(await boris.read(chatId)).toEqual(['новая группа', 'я здесь']);
  await boris.transport.send(chatId, 'и я');
  // Messages go in all directions, so the new keys are accepted by the founder and also by Boris,
  // who knew others.
  expect(await renewed.read(chatId)).toEqual(['новая группа', 'я здесь', 'и я']);
});

test('new keys of a member let nobody in, though the founder was away as long as she had others', async () => {
  const vera = await world.register('Вера');
  const chatId = await world.createGroup([anna, boris]);
  // Vera is added after the founding, so the group did not begin with her.
  await anna.client.post(`/chats/${chatId}/participants`, { participantUserId: vera.userId });
  await boris.transport.send(chatId, 'Вера, привет');
  expect(await vera.read(chatId)).toEqual(['Вера, привет']);
  const stranger = await resetAccount(world, vera);
  await boris.transport.send(chatId, 'где Вера?');
  // Anna's device has neither read nor written here since the group was created, so it learns of
  // Vera's former and new keys in one go. It must not take the new ones for those that were let
  // in.
  await anna.transport.send(chatId, 'тайна');
  expect(await stranger.transport.history(chatId)).toHaveLength(0);
});

test.each([
  ['a founder has never met them', undefined],
  ['somebody else signs that the group began otherwise', 'stranger'],
  ['new keys of somebody else whose code they know sign that', 'friend'],
])(
  'nobody writes to new keys of somebody with whom they have compared codes, because %s',
  async (_, liar) => {
    const [vera, dina, spy] = await world.registerAll('Вера', 'Дина', 'Ева');
    // Dina always compares codes with Vera and the founder, and with the spy only where the liar
    // has to be somebody she knows.
    for (const person of liar === 'friend' ? [vera, anna, spy] : [vera, anna]) {
      const { chatId: ownId } = await dina.transport.beginDirect(person.userId, 'привет');
      await compareCodes(dina, ownId, person);
    }
    const stranger = await resetAccount(world, vera);
    const chatId = await world.createGroup([anna, stranger, dina]);
    if (liar) {
      // As a friend, the spy resets the account after the comparison and signs with keys that Dina
      // has not compared. Otherwise the spy signs with the first keys, which Dina has never
      // compared either.
      const { transport, userId } = liar === 'friend' ? await resetAccount(world, spy) : spy;
      const path = `/crypto/chats/${chatId}`;
      const { membershipPolicyProof } = await anna.transport.request<ChatCryptoState>('GET', `${path}/state`);
      const { id: deviceId, publicKey: credentialPublicKey } = await transport.identity();
      const roster = await transport.request<DeviceRoster>('GET', '/crypto/devices');
      const rosterVersions = { [userId]: roster.version };
      // The founder's real proof with only the signer replaced: user, device, key and roster
      // version all belong to the liar.
      const proof = { ...membershipPolicyProof!, userId, deviceId, credentialPublicKey, rosterVersions };
      // Signed after the fields have been replaced, so the signature fits the text and the refusal
      // has to rest on who has signed.
      proof.signature = await transport.sign(membershipPolicyText(proof));
      dina.falsify = (asked, answer) => {
        if (asked === `${path}/state`) return { ...(answer as object), membershipPolicyProof: proof };
        if (asked !== `${path}/rosters`) return answer;
        // The liar's roster is added as well, so that Dina's device can look up the signer;
        // without it the proof could fail merely because its key is unknown.
        return [...(answer as ChatRoster[]), { ...roster, userId, canRead: false }];
      };
    }
    await stranger.transport.send(chatId, 'это Вера');
    expect(await dina.read(chatId)).toEqual([]);
    // Dina neither sees the message nor writes to the new keys. Her own comparison settles both,
    // and the withheld message then appears without being sent again.
    await expect(dina.transport.send(chatId, 'тайна')).rejects.toThrow('CHAT_RESET_ADMISSION_REQUIRED');
    await compareCodes(dina, chatId, vera);
    expect(await dina.read(chatId)).toEqual(['это Вера']);
  },
);

test.each(['', ', also after that of somebody else'])(
  'who has compared codes with a founder and a participant takes the word of the founder, who has compared the new ones%s',
  async (isSecond) => {
    const [vera, dina, gleb] = await world.registerAll('Вера', 'Дина', 'Глеб');
    const chatId = await world.createGroup([anna, vera, dina, gleb]);
    await dina.read(chatId);
    // Dina compares the codes of both before the reset and never compares Vera's new one herself.
    for (const person of [anna, vera]) await compareCodes(dina, chatId, person);
    const renewed = await resetAccount(world, vera);
    // The value is the end of the title and also the switch: in the second case Gleb, whose code
    // Dina has not compared, is the first to vouch for Vera.
    if (isSecond) {
      await gleb.read(chatId);
      await compareCodes(gleb, chatId, vera);
      await gleb.transport.send(chatId, 'Вера вернулась');
    }
    await compareCodes(anna, chatId, vera);
    await anna.transport.send(chatId, 'с возвращением');
    await renewed.read(chatId);
    await renewed.transport.send(chatId, 'это я');
    // Checked by containment, as the messages of Anna and, in one case, of Gleb are there too.
    expect(await dina.read(chatId)).toContain('это я');
    await dina.transport.send(chatId, 'привет');
  },
);

test.each([
  ['', ''],
  [', though the service lists an admission that nobody has signed', 'reset-admissions'],
  [', though the service calls one of the new devices a member', 'state'],
])(
  'who has accepted new keys in a chat of two without comparing lets them into no group%s',
  async (_, lie) => {
    const vera = await world.register('Вера');
    const chatId = await world.createGroup([anna, vera, boris]);
    const { chatId: ownId } = await anna.transport.beginDirect(vera.userId, 'привет');
    const stranger = await resetAccount(world, vera);
    const laptop = await world.addDevice(stranger);
    await laptop.transport.ensureKeyPackage();
    const [contact] = await anna.transport.contactStates(ownId);
    // Anna accepts the new keys in the chat of two only; nothing is compared.
    await anna.transport.continueUnverified(ownId, vera.userId, contact!.payload!);

    const { events } = await stranger.transport.request<DeviceRoster>('GET', '/crypto/devices');
    // Hash and device come from the real reset, so the false answers below are right in every
    // detail except that no member has admitted the device.
    const { eventHash: resetEventHash, targetDeviceId } = lastReset({ events })!;
    const { falsify } = anna;
    anna.falsify = (path, answer) => {
      // `lie` is the last part of the path whose answer is changed, so a case falsifies one kind
      // of answer and leaves the others alone.
      if (path !== `/crypto/chats/${chatId}/${lie}`) return answer;
      const { members } = answer as ChatCryptoState;
      return lie === 'state'
        ? { ...(answer as object), members: { ...members, 99: targetDeviceId } }
        : { ...(answer as object), admissions: [{ targetUserId: vera.userId, resetEventHash }] };
    };
    // The send may fail or go through; what counts is that the new devices can read nothing, which
    // the last line checks.
    await anna.transport.send(chatId, 'тайна').catch(() => {});
    anna.falsify = falsify;
    // With true answers again the group has to be usable, so the lie has left no lasting damage at
    // Anna's device.
    await anna.transport.send(chatId, 'без Веры');
    expect(await boris.read(chatId)).toContain('без Веры');
    for (const device of [stranger, laptop]) expect(await device.transport.history(chatId)).toHaveLength(0);
  },
);

test('a founder who loses the computer on which a group began still vouches for whoever was there', async () => {
  const [dina, emma] = await world.registerAll('Дина', 'Эмма');
  const phone = await world.addDevice(dina);
  // He knows her former keys.
  await boris.transport.beginDirect(emma.userId, 'привет');
  const renewed = await resetAccount(world, emma);
  const chatId = await world.createGroup([dina, renewed, boris]);
  await phone.read(chatId);
  // The device on which the group was founded is revoked before Boris writes for the first time,
  // so he has to accept Emma's new keys on the word of a device that is no longer active.
  await trustOf(phone).revokeDevice((await dina.transport.identity()).id);
  await phone.transport.send(chatId, 'ноутбук украден');
  await boris.transport.send(chatId, 'понял');
  expect(await renewed.read(chatId)).toEqual(['ноутбук украден', 'понял']);
});

test('nobody whom the service calls the founder of a group vouches for others without comparing codes', async () => {
  const [dina, vera] = await world.registerAll('Дина', 'Вера');
  const chatId = await world.createGroup([anna, boris]);
  // Vera resets the account before she is added, so the group never knew her former keys.
  await resetAccount(world, vera);
  for (const participantUserId of [dina.userId, vera.userId])
    await anna.client.post(`/chats/${chatId}/participants`, { participantUserId });
  await anna.transport.send(chatId, 'Дина, привет');
  const path = `/crypto/chats/${chatId}`;
  const { services } = dina;
  const { fetch } = services;
  let proof: MembershipPolicyProof | undefined;
  services.fetch = async (url, init) => {
    // The upload of Dina's policy is held back and answered as if it had been stored. The
    // falsified state then returns the kept proof, so her device sees its own word confirmed.
    if (!url.endsWith(`${path}/membership-policy`)) return fetch(url, init);
    proof = JSON.parse(String(init.body));
    return Response.json({});
  };
  dina.falsify = (asked, answer) => {
    if (asked !== `${path}/state`) return answer;
    const policy = { membershipPolicy: proof?.policy, membershipPolicyProof: proof };
    // Epoch and sequence of zero make the group look as if it had just begun, with Dina at its
    // beginning.
    return { ...(answer as object), epoch: 0, sequence: 0, canUseReadyDevices: true, ...policy };
  };
  await dina.transport.history(chatId);
  // Failure and success are both fine here, since only the admissions that reach the service
  // matter.
  await dina.transport.resumeEnrollment(chatId).catch(() => {});
  // Asked through Anna, whose answers are not falsified, so this is the real list.
  const { admissions } = await anna.transport.request('GET', `${path}/reset-admissions`);
  expect(admissions).toEqual([]);
});

/** Vera writes with new keys, but Boris has compared only the code of the former ones. */
async function writeWithNewKeys() {
  const vera = await world.register('Вера');
  const chatId = await world.createGroup([anna, vera, boris]);
  await boris.read(chatId);
  await compareCodes(boris, chatId, vera);
  const renewed = await resetAccount(world, vera);
  await anna.transport.send(chatId, 'Вера, это ты?');
  // Only Anna compares the new code and approves, which lets Vera write while Boris still lacks a
  // comparison of his own.
  await approve(chatId, vera);
  await anna.transport.send(chatId, 'с возвращением');
  await renewed.read(chatId);
  await renewed.transport.send(chatId, 'это я');
  await anna.transport.send(chatId, 'мы рады');

  // The history call updates this object, so the same one has to be passed at each reading.
  const known: KnownHistory = { revision: null, rows: [] };
  const read = async () => {
    const rows = await boris.transport.history(chatId, undefined, known);
    return rows.map(({ textSource }) => textSource);
  };
  expect(await read()).toEqual(['Вера, это ты?', 'с возвращением', 'мы рады']);
  // The second row is the greeting by Anna, and the withheld message was written after it, so the
  // mark has to be later than that row.
  expect(known.withheldSince! > known.rows[1]!.createdAt).toBe(true);
  return { vera, renewed, chatId, known, read };
}

test('who has compared codes with a participant reads on with new keys after comparing the new codes', async () => {
  const { vera, chatId, known, read } = await writeWithNewKeys();
  await compareCodes(boris, chatId, vera);
  // The message takes its place in the order of writing, before the last one, and is not appended
  // at the end.
  expect(await read()).toEqual(['Вера, это ты?', 'с возвращением', 'это я', 'мы рады']);
  expect(known.withheldSince).toBeUndefined();
});

test.each(['is removed', 'leaves'])(
  'a group counts as read again once somebody %s whose new codes its reader never compared',
  async (how) => {
    const { vera, renewed, chatId, known, read } = await writeWithNewKeys();
    // The two ways differ in who acts: Vera leaves by herself, or Anna removes her.
    if (how === 'leaves') await renewed.client.post(`/chats/${chatId}/leave`);
    else await anna.client.delete(`/chats/${chatId}/participants/${vera.userId}`);
    // The message stays hidden. Only the mark disappears, as nobody is left whose code could still
    // be compared.
    expect(await read()).toEqual(['Вера, это ты?', 'с возвращением', 'мы рады']);
    expect(known.withheldSince).toBeUndefined();
  },
);

test('nobody writes copies for the new devices of a participant whom no member has approved', async () => {
  const vera = await world.register('Вера');
  // Without keys he can't be added yet: authors write copies for him.
  const gleb = world.install(await TestClient.register(world.service.origin, 'Глеб'));
  await gleb.transport.registerFirstDevice();
  const chatId = await world.createGroup([anna, vera, gleb]);
  const renewed = await resetAccount(world, vera);
  // Goes through without an approval, because the new device is simply left out.
  await anna.transport.send(chatId, 'Вера, это ты?');

  const { id } = await renewed.transport.identity();
  const { falsify } = anna;
  anna.falsify = (path, answer) => {
    if (path !== `/crypto/chats/${chatId}/state`) return answer;
    const state = answer as ChatCryptoState;
    // Gleb's device is in this list rightly; Vera's new one is added to it, so that Anna's device
    // would write a copy for it as well.
    return { ...state, deferredHistoryDeviceIds: [...state.deferredHistoryDeviceIds!, id] };
  };
  await expect(anna.transport.send(chatId, 'тайна')).rejects.toThrow('CHAT_RESET_ADMISSION_REQUIRED');
  anna.falsify = falsify;
  // The refusal concerns the whole message: it does not appear in Anna's own history either.
  expect(await anna.read(chatId)).toEqual(['Вера, это ты?']);
});

test('a group without a membership policy takes a participant back as soon as a member has approved it', async () => {
  const { falsify } = anna;
  // Set before the group is created, so that it begins without a policy and not merely loses it
  // later.
  anna.falsify = (path, answer) =>
    path.endsWith('/state')
      ? { ...(answer as object), canUseReadyDevices: false, canUseDeferredHistory: false }
      : answer;
  const vera = await world.register('Вера');
  const chatId = await world.createGroup([anna, vera, boris]);
  const renewed = await resetAccount(world, vera);
  await anna.transport.send(chatId, 'Вера, это ты?');
  await approve(chatId, vera);
  await anna.transport.send(chatId, 'с возвращением');
  expect(await renewed.read(chatId)).toEqual(['с возвращением']);
  anna.falsify = falsify;
});

test('who had no keys yet reads the copies also of a participant who has reset the account since', async () => {
  const vera = await world.register('Вера');
  const gleb = world.install(await TestClient.register(world.service.origin, 'Глеб'));
  await gleb.transport.registerFirstDevice();
  const chatId = await world.createGroup([anna, vera, gleb]);
  // Gleb has no key package yet, so he is not in the group when Vera writes with her new keys.
  expect(await gleb.read(chatId)).toEqual([]);
  const renewed = await resetAccount(world, vera);
  await approve(chatId, vera);
  await renewed.read(chatId);
  await renewed.transport.send(chatId, 'это снова я');

  // From here on he can be added, which Anna's next message does. Vera's message is older than
  // that, so he can have it only from the copy.
  await gleb.transport.ensureKeyPackage();
  await anna.transport.send(chatId, 'Глеб с нами');
  expect(await gleb.read(chatId)).toEqual(['это снова я', 'Глеб с нами']);
});

/** What these devices do by themselves while nobody opens a chat. */
async function idle(...devices: Installation[]): Promise<void> {
  // Only this clock is replaced: waiting times measured with it can be skipped, while timers and
  // requests go on in real time.
  vi.useFakeTimers({ toFake: ['performance'] });
  // What one device does may be needed by another in the next pass, so one is not enough. Four
  // passes of 15 seconds let a minute go by.
  for (let pass = 0; pass < 4; pass++) {
    for (const device of devices) await maintain(device);
    vi.advanceTimersByTime(15_000);
  }
}

test('whose new code a member has compared in any chat comes into all common groups', async () => {
  const vera = await world.register('Вера');
  const chatId = await world.createGroup([boris, anna, vera]);
  const { chatId: ownId } = await anna.transport.beginDirect(vera.userId, 'привет');
  await compareCodes(anna, ownId, vera);
  const renewed = await resetAccount(world, vera);
  await boris.transport.send(chatId, 'тайна');
  // Nobody has compared the new code yet, so the devices must not admit Vera by themselves.
  await idle(renewed, anna, boris);
  expect(await renewed.transport.history(chatId)).toMatchObject({ length: 0, pendingMaterial: true });

  // Compared in the chat of two; neither group is touched by hand afterwards.
  await compareCodes(anna, ownId, renewed);
  // The second group is created after the comparison, and Vera joins it later, so both orders are
  // covered.
  const laterId = await world.createGroup([boris, anna]);
  await boris.client.post(`/chats/${laterId}/participants`, { participantUserId: vera.userId });
  await idle(anna, boris, renewed);
  for (const id of [chatId, laterId]) {
    await renewed.transport.send(id, 'это снова я');
    expect(await boris.read(id)).toContain('это снова я');
  }
  // The admission does not open what was written while she was outside.
  expect(await renewed.read(chatId)).not.toContain('тайна');
});

test('a new group with nobody but somebody whose compared code has changed says that it waits for the new one', async () => {
  const vera = await world.register('Вера');
  const { chatId: ownId } = await anna.transport.beginDirect(vera.userId, 'привет');
  await compareCodes(anna, ownId, vera);
  const renewed = await resetAccount(world, vera);
  // Created directly at the service, so that the enrollment can be started by hand and its refusal
  // observed.
  const { body } = await anna.client.post('/chats/group', {
    title: 'Поход',
    participantIds: [vera.userId],
    cryptoMode: 'e2ee_enrolling',
  });
  await expect(anna.transport.resumeEnrollment(body.chatId, 'send')).rejects.toThrow(newCodeWaiting);
  await compareCodes(anna, ownId, vera);
  // The same call succeeds after the comparison, so the refused attempt has left the group in a
  // state from which it can go on.
  await anna.transport.resumeEnrollment(body.chatId, 'send');
  await anna.transport.send(body.chatId, 'собираемся');
  expect(await renewed.read(body.chatId)).toEqual(['собираемся']);
});

test.each(['somebody with new keys', 'somebody with new keys and somebody without any'])(
  'what is written in a group with nobody but %s waits until the codes were compared',
  async (others) => {
    const [dina, vera] = await world.registerAll('Дина', 'Вера');
    const chatId = await world.createGroup([dina, vera]);
    // Nina has a device but no key package, so she is one more participant and still nobody who
    // could read the message at once.
    if (others.endsWith('without any')) {
      const nina = world.install(await TestClient.register(world.service.origin, 'Нина'));
      await nina.transport.registerFirstDevice();
      await dina.client.post(`/chats/${chatId}/participants`, { participantUserId: nina.userId });
    }
    await dina.transport.send(chatId, 'привет');
    const renewed = await resetAccount(world, vera);
    // Without Vera the message would have no reader, so it is held back instead of being sent to
    // an empty group.
    await expect(dina.transport.send(chatId, 'куда идём?')).rejects.toThrow(newCodeWaiting);
    await compareCodes(dina, chatId, vera);
    await dina.transport.send(chatId, 'куда идём?');
    expect(await renewed.read(chatId)).toEqual(['куда идём?']);
  },
);

test('what is written right after comparing codes reaches their owner, though the word for the new keys comes late', async () => {
  const [dina, vera] = await world.registerAll('Дина', 'Вера');
  const chatId = await world.createGroup([dina, vera]);
  await dina.transport.send(chatId, 'привет');
  const renewed = await resetAccount(world, vera);
  // A fixed id makes each repetition the same message, so retries can't produce a second one.
  const messageId = crypto.randomUUID();
  const send = () => dina.transport.send(chatId, 'куда идём?', { messageId });
  await expect(send()).rejects.toThrow(newCodeWaiting);
  // Until it is settled who is in the group.
  let isSettled = false;
  dina.watch = (step) => {
    // Once true it stays true. Until the history has been read, each offer of an admission meets a
    // dead line, while all other requests pass.
    isSettled ||= step === 'core.get_history';
    dina.isOnline = isSettled || !/^POST .*reset-admissions$/.test(step);
    return 'go on';
  };
  await compareCodes(dina, chatId, vera);
  // The first attempts may still be refused, since the late word has to arrive before the message
  // can leave.
  await retryUntilReady(send);
  expect(await renewed.read(chatId)).toEqual(['куда идём?']);
});

test('what a lost connection has held up waits, too, when its only reader has new keys meanwhile', async () => {
  const [dina, vera] = await world.registerAll('Дина', 'Вера');
  const chatId = await world.createGroup([dina, vera]);
  const earlierId = await dina.transport.send(chatId, 'привет');
  const messageId = crypto.randomUUID();
  const send = () => dina.transport.send(chatId, 'код от двери 4711', { messageId });
  dina.watch = (step) => {
    // Set anew at each step, so only the posting of an event fails; what comes before it is done,
    // and the message is left prepared but undelivered.
    dina.isOnline = !/^POST .*events$/.test(step);
    return 'go on';
  };
  await expect(send()).rejects.toThrow('Не удалось связаться');
  dina.watch = () => 'go on';
  dina.isOnline = true;
  const renewed = await resetAccount(world, vera);
  // Gives the device the chance to deliver the held message by itself, which it must not do now
  // that the reader's keys are others.
  await maintain(dina);
  await expect(send()).rejects.toThrow(newCodeWaiting);
  // A deletion is turned away as well while the held message is waiting.
  await expect(dina.transport.action(chatId, 'delete', earlierId)).rejects.toThrow(newCodeWaiting);
  await compareCodes(dina, chatId, vera);
  await send();
  // Exactly one message arrives, although the send was tried three times.
  expect(await renewed.read(chatId)).toEqual(['код от двери 4711']);
});

test('a deletion that a lost connection has held up waits for nobody with new keys', async () => {
  const [dina, vera] = await world.registerAll('Дина', 'Вера');
  const chatId = await world.createGroup([dina, vera]);
  // Dina's second device shows whether the deletion has arrived, as Vera's former one is lost with
  // the reset.
  const sibling = await world.addDevice(dina);
  const messageId = await dina.transport.send(chatId, 'код от двери 4711');
  expect(await sibling.read(chatId)).toEqual(['код от двери 4711']);
  dina.watch = (step) => {
    dina.isOnline = !/^POST .*events$/.test(step);
    return 'go on';
  };
  await expect(dina.transport.action(chatId, 'delete', messageId)).rejects.toThrow('Не удалось связаться');
  dina.watch = () => 'go on';
  dina.isOnline = true;
  await resetAccount(world, vera);
  await maintain(dina);
  await dina.transport.sync(chatId);
  // The row remains and bears the time of its deletion. Unlike a held message, the deletion has
  // left without any comparison of codes.
  expect(await sibling.transport.history(chatId)).toMatchObject([{ deletedAt: expect.anything() }]);
});

test('a service that refuses the word of a member is asked again after a while, but not with each message', async () => {
  // The clock stands still from the beginning, so no waiting time can run out during the first
  // part, however slow the machine is.
  vi.useFakeTimers({ toFake: ['performance'] });
  const [vera, dina] = await world.registerAll('Вера', 'Дина');
  const chatId = await world.createGroup([dina, boris, vera]);
  const renewed = await resetAccount(world, vera);
  const { services } = dina;
  const { fetch } = services;
  let offers = 0;
  services.fetch = async (url, init) => {
    // Reading the admissions still reaches the service; only the offers are counted and refused.
    if (init.method !== 'POST' || !url.endsWith('/reset-admissions')) return fetch(url, init);
    offers++;
    return Response.json({ message: 'Group state changed' }, { status: 409 });
  };
  await compareCodes(dina, chatId, vera);
  for (const text of ['раз', 'два', 'три']) await dina.transport.send(chatId, text);
  await maintain(dina);
  expect(await boris.read(chatId)).toEqual(['раз', 'два', 'три']);
  // The comparison, three messages and a maintenance pass together lead to a single offer.
  expect(offers).toBe(1);

  services.fetch = fetch;
  // Moves the clock by eleven minutes, after which the device must be willing to ask again.
  vi.advanceTimersByTime(11 * 60_000);
  await maintain(dina);
  // This send is the check itself: it would throw if Vera had not been admitted.
  await renewed.transport.send(chatId, 'это снова я');
});
