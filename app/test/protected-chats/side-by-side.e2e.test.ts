/*
 * Makes two things happen at the same moment and checks that neither spoils the other: sends,
 * reactions, removals, key changes and backups. The tests hook an action onto a named step of one
 * installation with interrupt, so the overlap comes at a chosen point and not by luck. World,
 * Anna, Boris and the first chat are shared, and the tests build on each other in the order
 * written. Boris leaves that chat during the test of a chat left while the key changes, so the
 * later tests that need a chat found groups of their own.
 */
import { isGroupMaterialPending } from '@nadri/shared/e2ee/enrollment-error';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { cryptoCoordination } from '../../renderer/e2ee/coordination';
import { CryptoTransport } from '../../renderer/e2ee/crypto-transport';
import { RecoveryTransport } from '../../renderer/e2ee/recovery-transport';
import type { Installation } from './installation';
import { interrupt } from './interrupt';
import { begin, maintain, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
let anna: Installation;
let boris: Installation;
let chatId: string;

beforeAll(async () => {
  world = await World.start();
  // Boris goes through begin because later tests change his key and make his backups. Anna is only
  // registered.
  [anna, boris] = await Promise.all([
    world.register('Анна'),
    begin(world, 'Борис').then(({ device }) => device),
  ]);
  chatId = await world.createGroup([anna, boris]);
  await anna.transport.send(chatId, 'один');
  await boris.read(chatId);
});
afterAll(() => world.close());

test('a message goes out although a newer list of devices was seen while it was prepared', async () => {
  // The send already holds the rosters when Boris gets another device. A second transport of
  // Anna's then reads the newer list, so her installation knows more than the message being
  // prepared was based on.
  interrupt(anna, /^after GET .*rosters$/, async () => {
    await world.addDevice(boris);
    await anna.open(CryptoTransport).contactStates(chatId);
  });
  await anna.transport.send(chatId, 'два');
  expect(await boris.read(chatId)).toEqual(['один', 'два']);
});

test('a reaction that comes while a message is prepared waits for its turn', async () => {
  const before = await anna.transport.history(chatId);
  const { sends } = cryptoCoordination(anna.services.scope);
  let reaction: Promise<void> | undefined;
  interrupt(anna, /^before core\.prepare_send$/, async () => {
    // The entry under this user and chat is the last turn in the queue. Once it is no longer the
    // one noted here, the reaction has lined up behind the running send. The reaction itself must
    // not be awaited in here: it waits for the send, and the send waits for this function.
    const turn = sends.get(`${anna.userId}:${chatId}`);
    const fields = { emoji: '👍', operation: 'toggle' };
    reaction = anna.open(CryptoTransport).action(chatId, 'reaction', before[0]!.messageId, fields);
    await vi.waitFor(() => expect(sends.get(`${anna.userId}:${chatId}`)).not.toBe(turn));
  });
  await anna.transport.send(chatId, 'три');
  await reaction;
  const history = await boris.transport.history(chatId);
  // Only the message adds an entry. The reaction shows up on the first message instead, so its
  // arrival is checked there.
  expect(history).toHaveLength(before.length + 1);
  expect(history[0]!.reactionUsers).toEqual({ '👍': [anna.userId] });
});

test('a first message goes out although the other one has set up their chat in the same moment', async () => {
  const [clara, dima] = await world.registerAll('Клара', 'Дима');
  // Clara's whole beginDirect, greeting included, runs before Dima's claim reaches the service.
  // His own call then has to go on in the chat she has set up, which is why both read the two
  // texts in one chat, hers first.
  interrupt(dima, /^before POST .*\/enrollment\/claim$/, () =>
    clara.transport.beginDirect(dima.userId, 'привет'),
  );
  const greeting = await dima.transport.beginDirect(clara.userId, 'и тебе');
  for (const one of [clara, dima]) expect(await one.read(greeting.chatId)).toEqual(['привет', 'и тебе']);
});

test('a message that came too late goes out again although the chat is read at the same time', async () => {
  const { sends } = cryptoCoordination(anna.services.scope);
  let reading: Promise<unknown> | undefined;
  // Replaced by the resolver of the held request as soon as the reading gets to its events.
  // Calling it later lets that request go on.
  let readOn = () => {};
  interrupt(anna, /^before core\.prepare_send$/, async () => {
    const isReading = new Promise<void>((reach) => {
      // Set only when the message is being prepared, so that a read of events made earlier by the
      // send itself is not the one held up. Waiting for isReading makes sure that the second
      // transport is stopped at its request before the send continues.
      interrupt(anna, /^before GET .*events/, () => {
        reach();
        return new Promise<void>((resolve) => (readOn = resolve));
      });
    });
    reading = anna.open(CryptoTransport).sync(chatId);
    await isReading;
  });
  // Boris's message takes the place that Anna's was prepared for, so hers is turned down and has
  // to be prepared anew.
  interrupt(anna, /^before POST .*events$/, () => boris.transport.send(chatId, 'раньше'));
  interrupt(anna, /^after core\.abort_send$/, async () => {
    const turn = sends.get(`${anna.userId}:${chatId}`);
    readOn();
    // Boris's second message waits until the released reading has put a new turn into the queue.
    // Without this wait the send could be over before the two had met.
    await vi.waitFor(() => expect(sends.get(`${anna.userId}:${chatId}`)).not.toBe(turn));
    await boris.transport.send(chatId, 'и ещё раньше');
  });
  await anna.transport.send(chatId, 'опоздала');
  await reading;
  expect((await boris.read(chatId)).slice(-3)).toEqual(['раньше', 'и ещё раньше', 'опоздала']);
});

test('a member who is invited again before the removal is done stays', async () => {
  await anna.client.delete(`/chats/${chatId}/participants/${boris.userId}`);
  // The rosters were answered while Boris was out, and he is back before the send goes on. A send
  // that trusted its first answer would carry out the removal and leave him unable to read the
  // message.
  interrupt(anna, /^after GET .*rosters$/, () =>
    anna.client.post(`/chats/${chatId}/participants`, { participantUserId: boris.userId }),
  );
  await anna.transport.send(chatId, 'останься');
  expect((await boris.read(chatId)).at(-1)).toBe('останься');
});

test('a file whose message went out by another way leaves the place to the next', async () => {
  const sendFile = (messageId: string) =>
    anna.transport.sendAttachments(
      chatId,
      'файл',
      [{ file: new File(['содержимое'], 'заметка.txt'), displayMode: 'file' }],
      { messageId },
    );
  // The ids are chosen here so that the first file can be sent twice as the same message. The
  // first try fails with 503, the sync gives the message another way out, and the repeat must then
  // end well without taking the place of the second file.
  const [first, second] = [crypto.randomUUID(), crypto.randomUUID()];
  world.service.faults!.add({ method: 'POST', path: '/events$', status: 503 });
  await expect(sendFile(first)).rejects.toThrow('503');
  await anna.transport.sync(chatId);
  await sendFile(first);
  await sendFile(second);
  const sent = (await boris.transport.history(chatId)).slice(-2);
  expect(sent.map(({ messageId }) => messageId)).toEqual([first, second]);
});

test('a device that dies while it changes its key holds up others for a while, and itself for no backup', async () => {
  const laptop = await world.addDevice(boris);
  await trustOf(laptop).initialize();
  await maintain(boris);
  await maintain(laptop);
  await anna.transport.send(chatId, 'шесть');
  laptop.watch = (step) => (step === 'core.activate_credential_rotation' ? 'die after' : 'go on');
  // A device that died in the middle may leave the rotation unsettled for good, so its death ends
  // the wait as well.
  await Promise.race([trustOf(laptop).rotateSigningCredential(), laptop.death]);
  laptop.restart();

  // It has no key for this device, whose certificate was signed with the old one.
  await maintain(boris);
  // Only a rejection can give true: the handler then tells whether the error means that group
  // material is still pending. A send that succeeds gives its own result, and the check fails.
  expect(await anna.transport.send(chatId, 'семь').catch(isGroupMaterialPending)).toBe(true);
  await trustOf(laptop).initialize();
  // The laptop died after the new key became active but before the rotation was wound up. Starting
  // again must finish it, so nothing is pending, and only then does Anna's repeated message go
  // through.
  expect(await laptop.run('credential_rotation')).toEqual({ pending: null });
  await anna.transport.send(chatId, 'семь');
  expect((await laptop.read(chatId)).at(-1)).toBe('семь');
});

test('a chat that is left while the key changes does not keep it from changing', async () => {
  // The inner interruption is set only after the new key is active, so it meets a list of chats
  // read for the rotation's last part. Boris leaves right after that answer, which can still name
  // the chat he is no longer in.
  interrupt(boris, /^after core\.activate_credential_rotation$/, async () =>
    interrupt(boris, /^after GET .*recovery\/chats/, () => boris.client.post(`/chats/${chatId}/leave`)),
  );
  expect(await trustOf(boris).rotateSigningCredential()).toEqual({ completed: true });
});

test('a chat that is left while a backup begins does not stop it', async () => {
  const groupId = await world.createGroup([anna, boris]);
  await boris.read(groupId);
  await anna.transport.send(groupId, 'пока');
  // The list of chats for the backup is answered before Boris leaves, so the backup goes on with a
  // chat that he can't reach any more.
  interrupt(boris, /^after GET .*recovery\/chats/, () => boris.client.post(`/chats/${groupId}/leave`));
  await expect(trustOf(boris).flush()).resolves.toHaveProperty('version');
});

test('a message is not called sent when its sender is removed between two tries', async () => {
  const groupId = await world.createGroup([anna, boris]);
  const post = /^before POST .*events$/;
  // The first try comes too late because of Anna's message. The removal is hooked on from within,
  // so it can only meet the next try, which the service refuses with 403.
  interrupt(boris, post, async () => {
    await anna.transport.send(groupId, 'раньше');
    interrupt(boris, post, () => anna.client.delete(`/chats/${groupId}/participants/${boris.userId}`));
  });
  await expect(boris.transport.send(groupId, 'поздно')).rejects.toThrow('403');
  expect(await anna.read(groupId)).toEqual(['раньше']);
  // A refused message must leave nothing behind, neither a send to be repeated nor a chat put
  // aside.
  expect(await boris.run('pending_send')).toEqual({ pending: null });
  expect(await boris.run('set_aside_chats')).toEqual({ chatIds: [] });
});

test('a device that changed its key while it was out of a chat makes up for it there', async () => {
  const groupId = await world.createGroup([anna, boris]);
  await boris.read(groupId);
  const path = `/chats/${groupId}/participants`;
  await anna.client.delete(`${path}/${boris.userId}`);
  await trustOf(boris).rotateSigningCredential();
  await anna.client.post(path, { participantUserId: boris.userId });
  // Boris was let in again with a key that he changed while he was out, so Anna can't send yet.
  // His own message has to come first: it is what brings the chat up to date, and hers goes
  // through after it.
  await expect(anna.transport.send(groupId, 'ждёт')).rejects.toThrow(
    'Защищённый чат ожидает завершения обновления доступа.',
  );
  await boris.transport.send(groupId, 'снова здесь');
  await anna.transport.send(groupId, 'добро пожаловать');
  expect(await boris.read(groupId)).toEqual(['снова здесь', 'добро пожаловать']);
});

test('two members whose reactions meet a removal do not wait for each other', async () => {
  const dima = await world.register('Дима');
  const groupId = await world.createGroup([anna, boris, dima]);
  await anna.transport.send(groupId, 'трое');
  const target = (await boris.transport.history(groupId))[0]!.messageId;
  const react = { emoji: '👍', operation: 'toggle' };
  const post = /^before POST .*events$/;
  let removal: Promise<unknown> | undefined;
  // Whichever reaction is posted first starts the removal, and the other waits for the same
  // promise. So both posts go out after Dima is gone, and the removal is asked for once.
  const remove = () => (removal ??= anna.client.delete(`/chats/${groupId}/participants/${dima.userId}`));
  for (const one of [anna, boris]) interrupt(one, post, remove);
  await Promise.all([anna, boris].map((one) => one.transport.action(groupId, 'reaction', target, react)));
  // Either reaction may get in first, so both sides are sorted before they are compared.
  const users = [anna, boris].map(({ userId }) => userId).sort();
  for (const one of [anna, boris]) {
    const [message] = await one.transport.history(groupId);
    expect([...message!.reactionUsers!['👍']!].sort()).toEqual(users);
  }
});

test('two devices that take out a third at the same time both make their backups', async () => {
  const { device: phone } = await begin(world, 'Вера');
  const [laptop, lost] = [await world.addDevice(phone), await world.addDevice(phone)];
  // The laptop has a second turn because the lost device syncs after its first, and it is the
  // laptop that does the revoking.
  for (const device of [phone, laptop, lost, laptop]) await device.selfGroup.syncSelf();
  await trustOf(laptop).revokeDevice((await lost.transport.identity()).id);
  // The phone has just read the state of the account's own group when the laptop changes that
  // group, so the phone's step for taking out the lost device rests on an outdated state.
  interrupt(phone, /^after GET .*self\/state$/, () => laptop.selfGroup.syncSelf());
  const trust = phone.open(RecoveryTransport);
  await expect(trust.withAccountSnapshot(() => trust.flush())).resolves.toHaveProperty('version');
});

test('a member who changes the key while somebody reads is no reason to warn of the chat', async () => {
  const groupId = await world.createGroup([anna, boris]);
  await boris.transport.send(groupId, 'новость');
  const areRostersRead = new Promise<void>((resolve) =>
    interrupt(anna, /^after GET .*rosters$/, async () => resolve()),
  );
  interrupt(anna, /^before GET .*state$/, async () => {
    // Holding the state back until the rosters are there gives Anna old rosters beside a state
    // from after the key change. This works only because the two are asked for together: if the
    // rosters were asked for after the state, both would wait forever.
    await areRostersRead;
    await trustOf(boris).rotateSigningCredential();
  });
  await expect(anna.transport.sync(groupId)).resolves.toMatchObject([{ textSource: 'новость' }]);
});
