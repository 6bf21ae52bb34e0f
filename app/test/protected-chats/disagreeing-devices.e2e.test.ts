/*
 * Drives two devices of one account, phone and laptop, into states where they know different
 * things, and checks that their backups still settle and that a signing key can still be changed.
 * The tests share one world and run in order: the first one signs in the laptop that later ones
 * rely on, and the setup's group is used again when bindings are compared. The usual path is to
 * cause the difference, give the devices their turn through maintain or flush, and then compare
 * what each of them holds.
 */
import { TestClient } from '@nadri/local-service/testing/client';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Installation } from './installation';
import { begin, maintain, resetAccount, signIn, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
let phone: Installation;
/**
 * Set by the first test, so expectSettledBackup and the later tests that use the laptop can't run
 * without it.
 */
let laptop: Installation;
let boris: Installation;
let groupId: string;

beforeAll(async () => {
  world = await World.start();
  ({ device: phone } = await begin(world, 'Анна'));
  boris = await world.register('Борис');
  // As long as one of them can't be added, authors write copies for those who join later.
  const clara = world.install(await TestClient.register(world.service.origin, 'Клара'));
  await clara.transport.registerFirstDevice();
  groupId = await world.createGroup([phone, boris, clara]);
  await boris.read(groupId);
});
afterAll(() => world.close());

/**
 * One device's flush can give the other something new to take in, so the first two rounds may
 * answer anything. Just the third is compared: two devices that kept overwriting each other's
 * backup would still report a change there.
 */
async function expectSettledBackup(): Promise<void> {
  const answers: unknown[] = [];
  for (let round = 0; round < 3; round++) {
    answers.push([await trustOf(phone).flush(), await trustOf(laptop).flush()]);
  }
  expect(answers.at(-1)).toEqual([{ unchanged: true }, { unchanged: true }]);
}

test('a member who tells two devices different things ends neither their backups nor a key change', async () => {
  laptop = await signIn(world, phone);
  // While the laptop is being approved, its ensureKeyPackage does nothing, so it has no key
  // package from this call and Boris's message has to reach it as a copy.
  const withoutKeys = vi.spyOn(laptop.transport, 'ensureKeyPackage').mockResolvedValue();
  await phone.approve(laptop);
  withoutKeys.mockRestore();

  const { invokeCrypto } = boris.runtime;
  boris.runtime.invokeCrypto = async (userId, op, input) => {
    const answer = (await invokeCrypto(userId, op, input)) as { pending?: { payload: object } };
    // Changes the copied text alone, in the object that is about to be sent. The phone therefore
    // reads "да" from the message itself, while the laptop gets "нет" from its copy.
    if (op === 'pending_send' && answer.pending) Object.assign(answer.pending.payload, { textSource: 'нет' });
    return answer;
  };
  await boris.transport.send(groupId, 'да');
  boris.runtime.invokeCrypto = invokeCrypto;
  expect(await phone.read(groupId)).toEqual(['да']);
  await laptop.transport.history(groupId);
  const textsOnLaptop = async () =>
    (await laptop.transport.localHistory(groupId)).map(({ textSource }) => textSource);
  expect(await textsOnLaptop()).toEqual(['нет']);

  // The real ensureKeyPackage runs now, before the phone's maintenance, which can then take the
  // laptop into the group.
  await laptop.transport.ensureKeyPackage();
  await trustOf(laptop).initialize();
  await maintain(phone);
  await expectSettledBackup();
  // Neither device takes over the other's text. The backup has to settle with this difference in
  // place, or the two would go on correcting each other.
  expect(await phone.read(groupId)).toEqual(['да']);
  expect(await textsOnLaptop()).toEqual(['нет']);
  expect(await trustOf(laptop).rotateSigningCredential()).toEqual({ completed: true });
  await maintain(phone);
});

test('an identity that one device has accepted is still asked for on the other', async () => {
  const begun = await phone.transport.beginDirect(boris.userId, 'привет');
  const { chatId } = begun;
  await maintain(laptop);
  await maintain(phone);
  expect(await laptop.read(chatId)).toEqual(['привет']);

  await resetAccount(world, boris);
  const [seen] = await phone.transport.contactStates(chatId);
  // Hands back the payload of the very state that was shown, so the consent is tied to that
  // identity. It is given on the phone alone, which is why the laptop still reports "changed"
  // below.
  await phone.transport.continueUnverified(chatId, boris.userId, seen!.payload!);

  await expectSettledBackup();
  const states = [phone, laptop].map(async ({ transport }) => (await transport.contactStates(chatId))[0]);
  expect(await Promise.all(states)).toMatchObject([{ status: 'unverified' }, { status: 'changed' }]);

  // What the user has not decided yet keeps the laptop's key from changing in this chat alone.
  expect(await trustOf(laptop).rotateSigningCredential()).toEqual({ completed: true });
  // Nothing stays pending although one chat still has the old key; that chat must not hold up the
  // rotation as a whole.
  expect(await laptop.run('credential_rotation')).toEqual({ pending: null });
  const { id, publicKey } = await laptop.transport.identity();
  // Looks at the laptop's key through the phone's chat state, which shows what has reached another
  // device and not just what the laptop believes.
  const keyIn = async (chat: string) => (await phone.transport.chatState(chat))?.credentialBindings[id];
  expect(await keyIn(groupId)).toBe(publicKey);
  expect(await keyIn(chatId)).not.toBe(publicKey);

  const [asked] = await laptop.transport.contactStates(chatId);
  await laptop.transport.continueUnverified(chatId, boris.userId, asked!.payload!);
  await maintain(laptop);
  expect(await keyIn(chatId)).toBe(publicKey);
});

test('a key can be changed although an earlier commit has lost its race', async () => {
  const dima = await world.register('Дима');
  const chatId = await world.createGroup([phone, dima]);
  await dima.read(chatId);
  // The phone dies with a commit prepared in its store. Dima's message then moves the chat on, so
  // after the restart that commit belongs to an outdated state, and the rotation has to get past
  // it.
  phone.watch = (step) => (step === 'core.prepare_commit' ? 'die after' : 'go on');
  void phone.transport.updateLeaf(chatId);
  await phone.death;
  await dima.transport.send(chatId, 'я первый');
  phone.restart();
  expect(await trustOf(phone).rotateSigningCredential()).toEqual({ completed: true });
  expect(await phone.read(chatId)).toEqual(['я первый']);
});

test('a key can be changed again before the other devices have this one in their backup', async () => {
  const gleb = await world.register('Глеб');
  const chatId = await world.createGroup([phone, gleb]);
  await gleb.transport.send(chatId, 'привет');
  for (const device of [phone, laptop]) await maintain(device);

  const { fetch } = laptop.services;
  // Holds back the answer to the first rotation until the phone has flushed: by then the service
  // has replied, but the laptop hasn't seen it. The original fetch is put back before the flush,
  // so the second rotation runs undisturbed.
  laptop.services.fetch = async (url, init) => {
    const answer = await fetch(url, init);
    if (url.endsWith('/rotate')) {
      laptop.services.fetch = fetch;
      // What others seal for the laptop is still signed with the old key.
      await trustOf(phone).flush();
    }
    return answer;
  };
  // No maintenance runs between the two rotations. Gleb must still be able to read both texts,
  // each written after another key change.
  for (const text of ['один', 'два']) {
    expect(await trustOf(laptop).rotateSigningCredential()).toEqual({ completed: true });
    await laptop.transport.send(chatId, text);
  }
  for (const device of [phone, laptop]) await maintain(device);
  expect(await gleb.read(chatId)).toEqual(['привет', 'один', 'два']);
  await expectSettledBackup();
});
