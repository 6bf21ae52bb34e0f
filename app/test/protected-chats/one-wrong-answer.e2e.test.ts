/*
 * Runs a real client against a service that answers falsely, and checks that the harm ends when
 * the lie does or when the user has decided. A lie is a function put into an installation's
 * `falsify`, which gets the path and the true answer and returns what the device is to see. Four
 * of the tests plant it for a single step with `whileLyingTo` and then go on with true answers;
 * the last one leaves its lies in place. The world is shared and starts once, so each test
 * registers accounts of its own.
 */
import { TestAccount } from '@nadri/shared/e2ee/roster-fixture';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ChatRoster, RecoveryChat } from '../../renderer/e2ee/chat-records';
import type { Installation } from './installation';
import { breakOff } from './interrupt';
import { begin, compareCodes, maintain, resetAccount, signIn, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
beforeAll(async () => {
  world = await World.start();
});
afterAll(() => world.close());

/**
 * Puts the lie in place for one step and then restores whatever `falsify` was there before. A
 * failure of the step is swallowed, because the lie may well make it fail and the tests judge by
 * the state that is left; it also must not keep the last line from running, or the lie would reach
 * into later steps.
 */
async function whileLyingTo(
  device: Installation,
  lie: (path: string, answer: unknown) => unknown,
  step: () => Promise<unknown>,
): Promise<void> {
  const { falsify } = device;
  device.falsify = lie;
  await step().catch(() => {});
  device.falsify = falsify;
}

test.each(['who has never reset the account', 'who has once reset the account'])(
  'a reset by somebody %s, which the service takes back, ends a group only until the user has decided',
  async (who) => {
    const [anna, dina, first] = await world.registerAll('Анна', 'Дина', 'Клара');
    const chatId = await world.createGroup([anna, first, dina]);
    await anna.transport.send(chatId, 'привет');
    let clara: Installation = first;
    // In this case Clara's roster already holds a true reset that Anna has confirmed, so the false
    // one below comes on top of it. `clara` has to become the new installation, since the one from
    // before the reset no longer speaks for her account.
    if (who.includes('once')) {
      clara = await resetAccount(world, first);
      await compareCodes(anna, chatId, clara);
      await anna.transport.approveGroupReset(chatId, clara.userId);
      await anna.transport.send(chatId, 'с возвращением');
      await clara.read(chatId);
    }

    // Continues Clara's true events with one more reset, so the false roster begins exactly like
    // the real one. The devices are cloned so that `reset()` can't alter the objects of the
    // answer. The spread keeps the fields of the answer that the test account doesn't set.
    const reset = (roster: ChatRoster) => {
      if (roster.userId !== clara.userId) return roster;
      const account = new TestAccount(clara.userId);
      account.events.push(...roster.events);
      account.devices.push(...structuredClone(roster.devices));
      account.reset();
      return { ...roster, ...account.roster };
    };
    // The lie lasts for this send alone. The later sends see the true roster again and must still
    // be refused, twice, so that a mere repetition doesn't count as the user's decision.
    await whileLyingTo(
      anna,
      (path, answer) =>
        path === `/crypto/chats/${chatId}/rosters` ? (answer as ChatRoster[]).map(reset) : answer,
      () => anna.transport.send(chatId, 'тайна'),
    );

    // It may have been true: then somebody else has her old devices.
    for (const _ of [1, 2])
      await expect(anna.transport.send(chatId, 'ещё тайна')).rejects.toThrow(
        'SECURITY_CONTACT_IDENTITY_CHANGED',
      );
    const codeOf = async (device: Installation, other: Installation) =>
      (await device.transport.contactStates(chatId)).find(
        ({ targetUserId }) => targetUserId === other.userId,
      );
    // The status stays 'changed' although the service tells the truth again. The code to compare
    // is already the true one: it equals what Clara's own device shows for Anna.
    const shown = await codeOf(anna, clara);
    expect(shown).toMatchObject({ status: 'changed', groupScoped: false });
    expect(shown!.payload).toBe((await codeOf(clara, anna))!.payload);

    // Both ways to decide are covered: comparing codes anew, or going on unverified with exactly
    // the payload that was shown.
    if (who.includes('once')) await compareCodes(anna, chatId, clara);
    else await anna.transport.continueUnverified(chatId, clara.userId, shown!.payload!);
    await anna.transport.send(chatId, 'снова правда');
    expect((await clara.read(chatId)).at(-1)).toBe('снова правда');
  },
);

test('a device that is told once that its account has none keeps its history', async () => {
  const { device: anna } = await begin(world, 'Анна');
  const clara = await world.register('Клара');
  const laptop = await world.addDevice(anna);
  const { chatId } = await anna.transport.beginDirect(clara.userId, 'привет');
  expect(await laptop.read(chatId)).toEqual(['привет']);

  // Counts down inside the condition: the first request for the devices finds 1 and is lied to,
  // the second finds 0 and gets the true answer, even if both belong to the same `initialize()`.
  let lies = 1;
  const forget = (path: string, answer: unknown) =>
    path === '/crypto/devices' && lies-- > 0 ? { version: 0, events: [], devices: [] } : answer;
  await whileLyingTo(laptop, forget, () => trustOf(laptop).initialize());
  await trustOf(laptop).initialize();
  expect(await laptop.read(chatId)).toEqual(['привет']);
});

test('files that wait on a computer go out although it was denied once, and has asked to be let in', async () => {
  const { device: anna } = await begin(world, 'Анна');
  const clara = await world.register('Клара');
  const chatId = await world.createGroup([anna, clara]);
  // Uploads fail from here until `reconnect()`, so the send is rejected and the files stay behind
  // on the computer.
  const reconnect = breakOff(anna, /\/attachments$/);
  const photos = [{ file: new File(['озеро'], 'озеро.jpg'), displayMode: 'file' as const }];
  await expect(anna.transport.sendAttachments(chatId, 'смотри', photos)).rejects.toThrow();
  reconnect();

  // Unlike the lie in the test before, this one holds for each request that `createTransfer()`
  // makes for the devices.
  const deny = (path: string, answer: unknown) =>
    path === '/crypto/devices' ? { version: 0, events: [], devices: [] } : answer;
  await whileLyingTo(anna, deny, () => trustOf(anna).createTransfer());
  // The request to be let in is withdrawn by the id under which it is pending. Nothing below sends
  // the files again: loading the history must be enough to get them out.
  await anna.run('transfer_discard', { id: (await anna.run('transfer_pending'))['pending'].id });
  await anna.transport.history(chatId);
  await expect.poll(() => clara.read(chatId)).toEqual(['смотри']);
});

test('a chat whose groups the service has once counted wrongly comes back after the loss of all devices', async () => {
  const { device: anna, code } = await begin(world, 'Анна');
  const { device: clara } = await begin(world, 'Клара');
  const { chatId } = await anna.transport.beginDirect(clara.userId, 'привет');
  // Raises the generation of each chat by one, so a chat in generation 1 is told as being in 2.
  const countOneMore = (path: string, answer: unknown) =>
    path.startsWith('/crypto/recovery/chats')
      ? (answer as RecoveryChat[]).map((chat) => ({ ...chat, generation: chat.generation + 1 }))
      : answer;
  await whileLyingTo(anna, countOneMore, () => trustOf(anna).flush());

  await resetAccount(world, clara);
  const computer = await signIn(world, anna);
  await trustOf(computer).restore(code);
  await maintain(computer);
  expect((await computer.run('get_checkpoint', { chatId }))['groupId']).toBeTruthy();
});

test('somebody who shows each of two computers another device ends neither backups nor verified contacts', async () => {
  const { device: phone } = await begin(world, 'Анна');
  const laptop = await world.addDevice(phone);
  await trustOf(laptop).initialize();
  const groupId = await world.createGroup([phone, await world.register('Клара')]);
  // Both computers are shown the same beginning, with `signer` as the first device, and then a
  // different second device each. The copy needs the signer's key because `add(signer)` lets the
  // new device in on its behalf.
  const stranger = new TestAccount();
  const signer = stranger.add();
  const before = stranger.roster;
  for (const device of [phone, laptop]) {
    const shown = new TestAccount(stranger.userId);
    shown.events.push(...before.events);
    shown.devices.push(...structuredClone(before.devices));
    shown.keys.set(signer, stranger.keyOf(signer));
    shown.add(signer);
    device.falsify = (path, answer) =>
      path === `/crypto/chats/${groupId}/rosters`
        ? [...(answer as ChatRoster[]), { ...shown.roster, canRead: true }]
        : answer;
    // Makes the device fetch the rosters now, so each has seen its own variant before the phone
    // compares codes and the laptop hears of it.
    await device.transport.contactStates(groupId);
  }
  await compareCodes(phone, groupId, stranger);
  await trustOf(phone).flush();
  await laptop.selfGroup.syncSelf();
  expect(await laptop.run('contact_view', { targetUserId: stranger.userId })).toMatchObject({
    status: 'verified',
  });
  expect(await trustOf(laptop).flush()).toMatchObject({ version: expect.any(Number) });
});
