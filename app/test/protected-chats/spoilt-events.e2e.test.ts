/*
 * Puts events into a chat that honest devices can't or must not accept, and checks how far the
 * damage reaches. Eva's installation makes them and posts them straight to the service, past the
 * usual sending. A message that can't be opened is skipped, while a refused change stops its chat
 * and makes it report the failure. After the spoilt events, expectAllElseGoesOn proves with the
 * chat of Anna and Boris that sending, backups and key changes still work, so that chat must stay
 * out of Eva's reach.
 */
import { randomBytes } from 'node:crypto';
import { groupChangeRefused } from '@nadri/shared/e2ee/enrollment-error';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type ChatRoster, type CryptoEvent, readableVersions } from '../../renderer/e2ee/chat-records';
import type { Installation } from './installation';
import { interrupt } from './interrupt';
import { begin, maintain, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
let anna: Installation;
let boris: Installation;
/** Uses an application that she has changed. */
let eva: Installation;
/** Anna's and Boris's: what must go on whatever happens elsewhere. */
let otherId: string;

beforeAll(async () => {
  world = await World.start();
  [anna, boris, eva] = (await Promise.all(
    ['Анна', 'Борис', 'Ева'].map(async (name) => (await begin(world, name)).device),
  )) as [Installation, Installation, Installation];
  otherId = await world.createGroup([anna, boris]);
  await boris.read(otherId);
});
afterAll(() => world.close());

const spoiltBytes = () => randomBytes(300).toString('base64');

async function post(chatId: string, event: object): Promise<void> {
  // Read anew for every event, because the service is told the expected sequence and epoch. With
  // outdated numbers the event would be turned down for its place and not get as far as the
  // others.
  const { sequence, epoch } = (await eva.transport.chatState(chatId))!;
  const place = { clientEventId: crypto.randomUUID(), expectedSequence: sequence, expectedEpoch: epoch };
  await eva.transport.request('POST', `/crypto/chats/${chatId}/events`, { ...place, ...event }, true);
}

/** The service can't look into a change: it believes what it is called. */
async function postAsUpdate(chatId: string, bytes: string): Promise<void> {
  const rosters = await eva.transport.request<ChatRoster[]>('GET', `/crypto/chats/${chatId}/rosters`);
  const { id: targetDeviceId } = await eva.transport.identity();
  const expectedRosterVersions = readableVersions(rosters);
  // Whatever the bytes really do, the change is declared as an update of Eva's own device. The
  // roster versions are the current ones, so they give no reason to refuse it.
  await post(chatId, {
    kind: 'commit',
    membershipAction: 'update',
    targetDeviceId,
    bytes,
    expectedRosterVersions,
  });
}

async function expectAllElseGoesOn(): Promise<void> {
  // The chat is shared by several tests, so a text of its own shows that Boris has read this
  // message and not one from an earlier call.
  const text = `дальше ${crypto.randomUUID()}`;
  await anna.transport.send(otherId, text);
  expect((await boris.read(otherId)).at(-1)).toBe(text);
  // The first flush may still have something to save. The second must find nothing new, which
  // shows that the backup has settled and is not made over and over.
  await trustOf(anna).flush();
  expect(await trustOf(anna).flush()).toEqual({ unchanged: true });
  expect(await trustOf(anna).rotateSigningCredential()).toEqual({ completed: true });
  expect(await anna.run('pending_send')).toEqual({ pending: null });
  expect(await anna.run('pending_commit')).toEqual({ pending: null });
}

test('a message that nobody can open is passed over by everybody', async () => {
  const chatId = await world.createGroup([anna, boris, eva]);
  await anna.transport.send(chatId, 'один');
  await boris.read(chatId);
  await post(chatId, { kind: 'application', bytes: spoiltBytes(), messageId: crypto.randomUUID() });
  await boris.transport.send(chatId, 'два');
  expect(await anna.read(chatId)).toEqual(['один', 'два']);
  await expectAllElseGoesOn();
});

async function admitStranger(chatId: string): Promise<string> {
  const stranger = await world.register('Никто');
  const { id: targetDeviceId } = await stranger.transport.identity();
  const { pending } = await stranger.run('prepare_key_package', { ttlSeconds: 3600, retainedRefs: [] });
  // Eva has to be at the newest epoch, or the addition would be refused for its age and not for
  // the stranger. Only the commit is returned; the caller posts it under the name of an update.
  await eva.transport.sync(chatId);
  const { epoch } = await eva.run('get_checkpoint', { chatId });
  const addition = { chatId, keyPackage: pending.bytes, targetDeviceId, expectedEpoch: epoch };
  return (await eva.run('add_member', addition))['commit'];
}

test.each([
  ['makes no sense', async () => spoiltBytes()],
  ["lets in somebody's device that doesn't belong there", admitStranger],
])('a change that %s stops its own chat alone, which says so', async (_, makeCommit) => {
  const chatId = await world.createGroup([anna, boris, eva]);
  await anna.transport.send(chatId, 'один');
  const commit = await makeCommit(chatId);
  // Just as Anna is sending there.
  interrupt(anna, /^before POST .*\/events$/, () => postAsUpdate(chatId, commit));
  await expect(anna.transport.send(chatId, 'два')).rejects.toThrow(groupChangeRefused);
  await expectAllElseGoesOn();

  const history = await anna.transport.history(chatId);
  expect(history.map(({ textSource }) => textSource)).toEqual(['один']);
  // The history is still given, with the reason attached to the list itself, so the older messages
  // stay readable in a stopped chat.
  expect(history.failure).toMatchObject({ message: groupChangeRefused });
  await expect(anna.transport.send(chatId, 'два')).rejects.toThrow(groupChangeRefused);
  const sendFile = (id: string) => {
    const file = new File(['содержимое'], 'заметка.txt');
    return anna.transport.sendAttachments(id, 'файл', [{ file, displayMode: 'file' }]);
  };
  await expect(sendFile(chatId)).rejects.toThrow(groupChangeRefused);
  // A file refused in the stopped chat must not block the queue for files elsewhere.
  await sendFile(otherId);
  expect((await boris.read(otherId)).at(-1)).toBe('файл');
});

test('who is taken out behind the back of the service is let in again', async () => {
  const chatId = await world.createGroup([anna, boris, eva]);
  await anna.transport.send(chatId, 'один');
  await boris.read(chatId);
  await eva.read(chatId);
  const { id: targetDeviceId } = await anna.transport.identity();
  const { epoch } = await eva.run('get_checkpoint', { chatId });
  // Eva makes a genuine removal of Anna, but the service records it as an update and goes on
  // counting Anna as a member.
  const { commit } = await eva.run('remove_member', { chatId, targetDeviceId, expectedEpoch: epoch });
  await postAsUpdate(chatId, commit);

  await boris.transport.send(chatId, 'где Анна?');
  await expect(anna.transport.sync(chatId)).rejects.toThrow(groupChangeRefused);
  await expectAllElseGoesOn();
  // Boris's maintenance is what brings Anna back. Before it her sync is refused, and after it both
  // can send and read again.
  await maintain(boris);
  await anna.transport.send(chatId, 'здесь');
  await boris.transport.send(chatId, 'хорошо');
  expect((await anna.read(chatId)).slice(-2)).toEqual(['здесь', 'хорошо']);
  expect((await boris.read(chatId)).slice(-2)).toEqual(['здесь', 'хорошо']);
});

test('what came before an event that a device has to refuse is read all the same', async () => {
  const chatId = await world.createGroup([anna, boris]);
  await boris.read(chatId);
  const texts = ['один', 'два', 'три', 'четыре', 'пять'];
  for (const text of texts) await anna.transport.send(chatId, text);
  const { falsify } = boris;
  boris.falsify = (path, answer) => {
    // Raises the epoch of the last event in an answer, so that it no longer fits. An empty answer
    // has no last event and passes unchanged. Of the five texts the first four are read, and the
    // fifth follows once the true answers are back.
    const last = path.endsWith(`${chatId}/events`) && (answer as CryptoEvent[]).at(-1);
    if (last) last.epoch += 1;
    return answer;
  };
  const history = await boris.transport.history(chatId);
  expect(history.map(({ textSource }) => textSource)).toEqual(texts.slice(0, -1));
  boris.falsify = falsify;
  expect(await boris.read(chatId)).toEqual(texts);
});
