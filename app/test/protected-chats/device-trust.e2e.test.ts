/*
 * Takes one account's devices through their whole life at the level of the transports: the first
 * set-up, the handing over of the history, backups, key changes, revocation and long outages. Many
 * operations are run with the application killed after chosen steps and started again, to show
 * that what is on the disk is enough to go on. The tests share their devices, one chat and a
 * movable clock, and build on each other in order: the second one creates the laptop and the chat
 * that later ones use, so they can not be reordered or run alone.
 */
import { TestClient } from '@nadri/local-service/testing/client';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { ChatCryptoState } from '../../renderer/e2ee/chat-records';
import { Gate } from './gate';
import type { Installation } from './installation';
import { breakOff } from './interrupt';
import { surviveDeaths } from './many-deaths';
import { maintain, signIn, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
let phone: Installation;
let laptop: Installation;
let boris: Installation;
let chatId: string;

/**
 * Taken before Date.now is replaced, so that the mock can still reach the real clock.
 */
const { now } = Date;
/**
 * Milliseconds by which the clock runs ahead, for the service and the devices alike. A test that
 * raises it has to set it back, unless it is the last.
 */
let later = 0;

beforeAll(async () => {
  // The service takes over this clock.
  vi.spyOn(Date, 'now').mockImplementation(() => now() + later);
  world = await World.start();
  phone = world.install(await TestClient.register(world.service.origin, 'Анна'));
  boris = await world.register('Борис');
});
afterAll(() => world.close());

test('a first device that is killed after every step comes to one recovery code', async () => {
  // Matches store calls by name, and requests whose method begins with P, such as POST and PUT.
  // GET is left out.
  const steps =
    /^core\.(bootstrap_(bind|confirm)|recovery_(init|certify|prepare|attest|ack))|^P\w+ \/crypto\/(devices|recovery|archives)/;
  const { result, deaths } = await surviveDeaths(phone, steps, () => trustOf(phone).initialize());
  // Guards the pattern: if the steps were renamed and nothing matched, nobody would be killed and
  // the test would prove nothing.
  expect(deaths.length).toBeGreaterThan(10);
  expect(result).toMatchObject({ created: true, code: expect.stringMatching(/^NADRI1-/) });
  await trustOf(phone).confirmSaved();
  expect(await trustOf(phone).initialize()).toEqual({ created: false });
  expect(await trustOf(phone).flush()).toEqual({ unchanged: true });
});

test('a second device gets the history by two codes, whichever of the two is killed', async () => {
  const begun = await phone.transport.beginDirect(boris.userId, 'привет');
  chatId = begun.chatId;
  laptop = await signIn(world, phone);
  await expect(trustOf(laptop).initialize()).rejects.toThrow('Trusted device approval required');
  const asked = await surviveDeaths(laptop, /transfer_create$|^POST/, () => trustOf(laptop).createTransfer());
  const code = await trustOf(laptop).fingerprint(asked.result);
  // Asking lists nobody: the phone is still the only device.
  expect((await trustOf(laptop).devices()).devices).toMatchObject([{ status: 'active' }]);

  // Run again after each death, so it must bear a decision that has already reached the service: a
  // request no longer pending is left as it is.
  const accept = async () => {
    const [request] = await trustOf(phone).pending();
    if (request!.status === 'pending') await trustOf(phone).decide(request!, true, code);
  };
  const [listed] = await trustOf(phone).pending();
  await expect(trustOf(phone).decide(listed!, true, '0000')).rejects.toThrow('SECURITY_TRANSFER_FINGERPRINT');
  await surviveDeaths(phone, /transfer_approve$|decision$/, accept);
  expect(await trustOf(laptop).initialize()).toEqual({ created: false, transferPending: true });

  const offered = await surviveDeaths(phone, /transfer_seal$|^PUT .*envelope$/, async () => {
    const [request] = await trustOf(phone).pending();
    return trustOf(phone).finishAccepted(request!);
  });
  // None of these three attempts may use the transfer up: without a code, with a wrong one, and
  // with the right one over falsified content. The right code must still work afterwards.
  expect(await trustOf(laptop).consumeTransfer()).toMatchObject({ confirmationRequired: true });
  await expect(trustOf(laptop).consumeTransfer('0000')).rejects.toThrow('SECURITY_TRANSFER_CONFIRMATION');
  laptop.falsify = (path, answer) => (path.endsWith('/download') ? { ciphertext: 'AAAA' } : answer);
  await expect(trustOf(laptop).consumeTransfer(offered.result.confirmationCode)).rejects.toThrow(
    'SECURITY_TRANSFER_DIGEST',
  );
  laptop.falsify = (_, answer) => answer;
  const steps = /chunk_put$|transfer_(open|complete)$|^POST .*complete$/;
  const taken = await surviveDeaths(laptop, steps, async () => {
    const { pending, restored } = await laptop.run('transfer_pending');
    // A run that was killed after the last step finds nothing left to take; asking for the
    // transfer again would then be wrong.
    if (!pending && !restored) return;
    await trustOf(laptop).consumeTransfer(offered.result.confirmationCode);
  });
  // The pattern names four steps, and the laptop is to die once for each.
  expect(taken.deaths).toHaveLength(4);

  expect(await trustOf(laptop).initialize()).toEqual({ created: false });
  await maintain(phone);
  await boris.transport.send(chatId, 'привет обоим');
  // The first message was sent before the laptop signed in, so it can come only from the history;
  // the second one came after.
  expect(await laptop.read(chatId)).toEqual(['привет', 'привет обоим']);
});

test('two devices settle on one backup', async () => {
  const answers: unknown[] = [];
  // What one device uploads may be news to the other, so the early rounds may still change
  // something. Only the last has to be quiet on both sides.
  for (let round = 0; round < 3; round++) {
    answers.push([await trustOf(phone).flush(), await trustOf(laptop).flush()]);
  }
  expect(answers.at(-1)).toEqual([{ unchanged: true }, { unchanged: true }]);

  // A device with nothing new neither fetches nor opens the backup's content.
  const steps: string[] = [];
  phone.watch = (step) => {
    steps.push(step);
    return 'go on';
  };
  await trustOf(phone).flush();
  expect(steps.filter((step) => /recovery_merge|archive/.test(step))).toEqual([]);
});

test('a device that is listed already gets the history without being listed again', async () => {
  const request = await trustOf(laptop).createTransfer();
  const bodies: Record<string, unknown>[] = [];
  const { fetch } = phone.services;
  // Only records the bodies of decisions and passes every request on; it is taken off again right
  // after the decision.
  phone.services.fetch = (url, init) => {
    if (url.endsWith('/decision')) bodies.push(JSON.parse(String(init.body)));
    return fetch(url, init);
  };
  const decision = await trustOf(phone).decide(request, true, await trustOf(laptop).fingerprint(request));
  phone.services.fetch = fetch;
  expect(decision.status).toBe('accepted');
  // A new device is added by a signature over the next roster event. This one is listed already,
  // so the decision must carry the approval's signature only and leave the roster alone.
  expect(bodies).toEqual([expect.objectContaining({ approvalSignature: expect.any(String) })]);
  expect(bodies[0]).not.toHaveProperty('signature');
  const { confirmationCode } = await trustOf(phone).finishAccepted(decision);
  await trustOf(laptop).consumeTransfer(confirmationCode);
});

test('a device that changes its key goes on in its chats, though killed after every step', async () => {
  const before = await laptop.transport.identity();
  const steps = /credential_rotation$|^POST .*rotate$/;
  const { deaths } = await surviveDeaths(laptop, steps, () => trustOf(laptop).rotateSigningCredential());
  // Makes sure that one of the deaths fell right after the new key was activated.
  expect(deaths).toContain('core.activate_credential_rotation');
  const after = await laptop.transport.identity();
  expect(after.id).toBe(before.id);
  expect(after.publicKey).not.toBe(before.publicKey);
  await laptop.transport.send(chatId, 'новый ключ');
  expect(await boris.read(chatId)).toEqual(['привет', 'привет обоим', 'новый ключ']);
});

test('a lost device is revoked and can come back only as a new one', async () => {
  const { id } = await laptop.transport.identity();
  // Leaves a key change prepared on the disk but not carried out, so the revocation meets a device
  // in the middle of it.
  laptop.watch = (step) => (step === 'core.prepare_credential_rotation' ? 'die after' : 'go on');
  // A call cut off by a death never settles, so awaiting it alone would hang; the race ends with
  // the death.
  await Promise.race([trustOf(laptop).rotateSigningCredential(), laptop.death]);
  laptop.restart();
  const { devices } = await trustOf(phone).revokeDevice(id);
  await expect(trustOf(laptop).initialize()).rejects.toThrow('Trusted device approval required');
  expect(devices.find((device) => device.id === id)?.status).toBe('revoked');
  await expect(trustOf(phone).revokeDevice(id)).rejects.toThrow('Устройство уже отозвано. Обновите список.');
  await expect(laptop.transport.send(chatId, 'чужой')).rejects.toThrow();
  await boris.transport.send(chatId, 'без ноутбука');
  expect(await phone.read(chatId)).toContain('без ноутбука');
  await expect(laptop.read(chatId)).rejects.toThrow();

  const request = await trustOf(laptop).createTransfer();
  expect(request.deviceId).not.toBe(id);
  const [listed] = await trustOf(phone).pending();
  expect(await trustOf(phone).decide(listed!, false)).toMatchObject({ status: 'declined' });
  // A declined request is not handed out again: asking anew makes another one.
  expect((await trustOf(laptop).createTransfer()).id).not.toBe(request.id);
});

test('a computer whose clock is ahead can ask as well', async () => {
  // The test before left a request open. It is declined first, so that the laptop has to make a
  // new one under the shifted clock.
  const [open] = await trustOf(phone).pending();
  await trustOf(phone).decide(open!, false);
  const { invokeCrypto } = laptop.runtime;
  laptop.runtime = {
    ...laptop.runtime,
    async invokeCrypto(userId, op, input) {
      if (op !== 'transfer_create') return invokeCrypto(userId, op, input);
      // The service reads the same clock, so it is moved only while the store makes the request:
      // the request is then dated 200 seconds ahead of the service that receives it. The reset in
      // finally() also holds when the call fails.
      later = 200_000;
      return invokeCrypto(userId, op, input).finally(() => {
        later = 0;
      });
    },
  };
  expect((await trustOf(laptop).createTransfer()).status).toBe('pending');
});

// Each row gives a name, the store call to die after, the action, and the texts Boris must read in
// the end. The actions are functions because this table is built before beforeAll has set the
// phone.
test.each<[string, string, (chatId: string) => Promise<unknown>, string[]]>([
  ['message', 'prepare_send', (id) => phone.transport.send(id, 'недослано'), ['недослано']],
  ['change of keys', 'prepare_commit', (id) => phone.transport.updateLeaf(id), []],
])('a half-sent %s goes on at the start, though nobody opens its chat', async (_, step, act, texts) => {
  const ownChat = await world.createGroup([phone, boris]);
  await boris.read(ownChat);
  phone.watch = (name) => (name === `core.${step}` ? 'die after' : 'go on');
  // Not awaited, because the phone dies during it and the promise never settles.
  void act(ownChat);
  await phone.death;
  // Takes one of the keys by which others let this device in: it is to be replaced at the start.
  await world.createGroup([boris, phone]);
  phone.restart();
  const gate = new Gate(phone);
  await gate.pass();
  gate.stop();
  // Polled, since the work may go on after the pass has returned. A change of keys brings no text,
  // hence its empty list.
  await expect.poll(() => boris.read(ownChat)).toEqual(texts);
  for (const kind of ['send', 'commit']) {
    await expect.poll(() => phone.run(`pending_${kind}`)).toEqual({ pending: null });
  }
  expect(await phone.run('set_aside_chats')).toEqual({ chatIds: [] });
});

test('a chat that fails keeps no other from the new key of a device', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const [badChat, otherChat] = [
    await world.createGroup([phone, boris]),
    await world.createGroup([phone, boris]),
  ];
  // Matches on the chat's id, so the other chat is not touched.
  const mend = breakOff(phone, new RegExp(badChat));
  await trustOf(phone).rotateSigningCredential();
  const { id, publicKey } = await phone.transport.identity();
  // Asks the service which public key the chat has for this device. The id stays the same through
  // a change, so it finds the entry before and after.
  const keyIn = async (chat: string) =>
    (await phone.transport.request<ChatCryptoState>('GET', `/crypto/chats/${chat}/state`)).credentialBindings[
      id
    ];
  expect(await keyIn(otherChat)).toBe(publicKey);
  expect(await keyIn(badChat)).not.toBe(publicKey);
  mend();
  // Sending is enough to bring the new key into the chat that had been left behind.
  await phone.transport.send(badChat, 'с новым ключом');
  expect(await boris.read(badChat)).toEqual(['с новым ключом']);
  expect(await keyIn(badChat)).toBe(publicKey);
});

test('a message that can not go out for weeks costs this device neither its keys nor its other chats', async () => {
  const badChat = await world.createGroup([phone, boris]);
  world.service.faults!.add({ method: 'POST', path: '/events$', status: 503 });
  await expect(phone.transport.send(badChat, 'потом')).rejects.toThrow('503');
  // It is to be encrypted again, and nothing can be asked about its chat any more.
  await phone.run('take_up', { chatId: badChat });
  // Gives up the encrypted form only; the text itself must stay, as the last line of the test
  // reads it back.
  await phone.run('abort_send', (await phone.run('pending_send')).pending);
  const { fetch } = phone.services;
  // Only requests that name this chat fail, so whatever else the phone does goes through.
  phone.services.fetch = async (url, init) =>
    url.includes(badChat) ? Response.json({}, { status: 500 }) : fetch(url, init);
  later = 40 * 24 * 60 * 60_000;
  for (const device of [phone, boris]) await device.client.login();
  await maintain(phone);
  await boris.transport.ensureKeyPackage();
  // Boris sets the group up and adds the phone to it, which needs keys of the phone that are still
  // valid after the 40 days.
  const nextChat = await world.createGroup([boris, phone]);
  await boris.transport.send(nextChat, 'сюда');
  expect(await phone.read(nextChat)).toEqual(['сюда']);
  await phone.transport.send(nextChat, 'здесь');
  expect(await boris.read(nextChat)).toEqual(['сюда', 'здесь']);
  phone.services.fetch = fetch;
  // As soon as the chat can be reached again, the message is there, without being sent by hand
  // once more.
  expect(await phone.read(badChat)).toEqual(['потом']);
});
