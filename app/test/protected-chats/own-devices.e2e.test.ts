/*
 * Checks how drafts and verified contacts travel between the devices of one account through
 * `selfGroup`. A write names the revision it builds on and a mutation id, and `syncSelf()` on a
 * device that already has the data hands it to newer ones. The tests depend on their order: the
 * first adds the laptop that the second uses, and the later ones find the shared chat with the
 * revisions that earlier ones have left.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { emptyDraftValue } from '../../renderer/content/draft-value';
import { acceptDevice } from './device';
import type { Installation } from './installation';
import { breakOff } from './interrupt';
import { begin, compareCodes, protect, signIn, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
let computer: Installation;
let laptop: Installation;
let boris: Installation;
let chatId: string;

beforeAll(async () => {
  world = await World.start();
  [computer, boris] = await world.registerAll('Анна', 'Борис');
  const messageId = crypto.randomUUID();
  chatId = (await computer.transport.beginDirect(boris.userId, 'привет', { messageId })).chatId;
});
afterAll(() => world.close());

const draft = (text: string) => ({ ...emptyDraftValue(), text });

test('a draft follows its author to a device that came after it was written', async () => {
  const { selfGroup } = computer;
  const mutationId = crypto.randomUUID();
  // Revision 0 means that there is no draft yet, so the row comes back with revision 1. The row is
  // what the service holds, hence the check that the text can't be read in it. Repeating the same
  // mutation id must return this very row, though revision 0 is outdated by then.
  const row = await selfGroup.write(chatId, 0, mutationId, draft('не забыть'));
  expect(row).toMatchObject({ revision: 1, mutationId, value: { format: 'nadri.e2ee.draft.mls.v1' } });
  expect(JSON.stringify(row)).not.toContain('забыть');
  // The page repeats it when it doesn't know that a former one has delivered it.
  expect(await selfGroup.write(chatId, 0, mutationId, draft('не забыть'))).toEqual(row);

  laptop = await world.addDevice(computer);
  // The laptop can't let itself in. The computer, which has the draft, has to sync first, and only
  // then can the laptop read it.
  await expect(laptop.selfGroup.syncSelf()).rejects.toThrow('Черновики пока недоступны на этом устройстве.');
  await selfGroup.syncSelf();
  const { state, value } = await laptop.selfGroup.read(chatId);
  expect(value).toEqual(draft('не забыть'));

  // Both write at the same revision: one is taken, and the other is told so.
  const writes = await Promise.all(
    [computer, laptop].map((device, index) =>
      device.selfGroup.write(chatId, state.revision, crypto.randomUUID(), draft(`мысль ${index}`)),
    ),
  );
  // Either write may win, so the test asks only that both devices agree and that the state they
  // read is one of the two returned. The write that lost resolves too; a rejection would have
  // ended `Promise.all`.
  const [first, second] = await Promise.all([selfGroup.read(chatId), laptop.selfGroup.read(chatId)]);
  expect(second).toEqual(first);
  expect(writes).toContainEqual(first.state);

  // A null value removes the draft, but it is a write like others and needs the current revision.
  await laptop.selfGroup.write(chatId, first.state.revision, crypto.randomUUID(), null);
  expect((await selfGroup.read(chatId)).value).toBeNull();
});

test('a contact verified on one device is verified on the other', async () => {
  const stateOf = async (device: Installation) => (await device.transport.contactStates(chatId))[0]!;
  const { payload, revision, status } = await stateOf(computer);
  expect(status).toBe('unverified');
  // The revision is right and only the payload differs by one character, so the refusal shows that
  // a code other than the one on display can't be confirmed. It changes nothing: the next call
  // succeeds with the same revision.
  await expect(
    computer.transport.verifyContact(chatId, boris.userId, `${payload}0`, revision),
  ).rejects.toThrow('CONTACT_VERIFICATION_STALE');
  await computer.transport.verifyContact(chatId, boris.userId, payload!, revision);
  expect((await stateOf(computer)).status).toBe('verified');
  await laptop.selfGroup.syncSelf();
  expect((await stateOf(laptop)).status).toBe('verified');
});

test('a computer that was accepted and never opened since holds up nothing', async () => {
  await protect(computer);
  const tablet = await signIn(world, computer);
  // The tablet now belongs to the account but has neither registered its device nor made a key
  // package. Until it does so further down, the others must be able to write, verify and back up
  // without it.
  await acceptDevice(computer, tablet);
  const { revision } = (await computer.selfGroup.read(chatId)).state;
  await computer.selfGroup.write(chatId, revision, crypto.randomUUID(), draft('без планшета'));
  const clara = await world.register('Клара');
  const { chatId: nextChat } = await computer.transport.beginDirect(clara.userId, 'привет');
  await compareCodes(computer, nextChat, clara);
  await expect(trustOf(computer).flush()).resolves.toMatchObject({ version: expect.any(Number) });

  // This computer comes while the tablet is still silent, and gets both the draft and the
  // verification.
  const next = await world.addDevice(computer);
  await computer.selfGroup.syncSelf();
  expect((await next.selfGroup.read(chatId)).value).toEqual(draft('без планшета'));
  expect((await next.transport.contactStates(nextChat))[0]!.status).toBe('verified');

  // The key package has to exist before the computer syncs, since that sync is what brings the
  // tablet in.
  await tablet.transport.registerFirstDevice();
  await tablet.transport.ensureKeyPackage();
  await computer.selfGroup.syncSelf();
  expect((await tablet.selfGroup.read(chatId)).value).toEqual(draft('без планшета'));
});

test('a new computer gets the drafts of all chats but the one whose draft the service does not take', async () => {
  const otherId = await world.createGroup([computer, boris]);
  for (const id of [chatId, otherId]) {
    const { revision } = (await computer.selfGroup.read(id)).state;
    await computer.selfGroup.write(id, revision, crypto.randomUUID(), draft(`черновик ${id}`));
  }
  // Matches the draft of the first chat alone, so the other chat's draft shows whether one failure
  // stops the rest.
  const mend = breakOff(computer, new RegExp(`${chatId}/draft$`));
  const next = await world.addDevice(computer);
  await computer.selfGroup.syncSelf();
  expect((await next.selfGroup.read(otherId)).value).toEqual(draft(`черновик ${otherId}`));
  // The undelivered draft is reported as an error and not as an empty one, which the user might
  // take for the truth and write over.
  await expect(next.selfGroup.read(chatId)).rejects.toThrow('Черновик пока недоступен');
  mend();
  await computer.selfGroup.syncSelf();
  expect((await next.selfGroup.read(chatId)).value).toEqual(draft(`черновик ${chatId}`));
});

test('a draft that was lost with its computer keeps no later one from the other devices', async () => {
  const { device: stolen, code } = await begin(world, 'Вера');
  const { chatId: id } = await stolen.transport.beginDirect(boris.userId, 'привет');
  await trustOf(stolen).flush();
  // No backup has it any more.
  await stolen.selfGroup.write(id, 0, crypto.randomUUID(), draft('до кражи'));

  const next = await signIn(world, stolen);
  await trustOf(next).restore(code);
  // The service still counts the lost draft, so the revision is 1 while the value is null. Writing
  // has to go on from 1; a write based on 0 would be outdated.
  const { state, value } = await next.selfGroup.read(id);
  expect([state.revision, value]).toEqual([1, null]);
  await next.selfGroup.write(id, state.revision, crypto.randomUUID(), draft('после'));
  expect((await next.selfGroup.read(id)).value).toEqual(draft('после'));
});
