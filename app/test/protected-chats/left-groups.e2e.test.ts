/*
 * Follows a device out of a chat and a month onwards, and checks what it still has when it looks
 * again. One world and its sixteen installations serve both scenarios, so each makes a chat of its
 * own. The month passes only as the `now` handed to `forget_left_groups`, which is called after
 * `noteLeft` has recorded the leaving. A group is then marked as removed and has to be entered
 * anew, while a chat of two keeps its messages.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { RecoveryTransport } from '../../renderer/e2ee/recovery-transport';
import type { Installation } from './installation';
import { retryUntilReady } from './retry-until-ready';
import { World } from './world';

const MONTH = 31 * 86_400_000;

/** Those of a smaller group keep their keys. */
const DEVICES = 16;

let world: World;
let anna: Installation;
let boris: Installation;
let others: Installation[];

beforeAll(async () => {
  world = await World.start();
  [anna, boris, ...others] = (await Promise.all(
    Array.from({ length: DEVICES }, () => world.register('Участник')),
  )) as [Installation, Installation, ...Installation[]];
});
afterAll(() => world.close());

/** What an application does all the time. */
const maintain = (device: Installation) => {
  const recovery = device.open(RecoveryTransport);
  return recovery.withAccountSnapshot(() => recovery.maintainGroups());
};

test.each(['a member has taken the device out', 'nobody else was there'])(
  'who left a group and comes back after a month reads on from there, when %s',
  async (meanwhile) => {
    const chatId = await world.createGroup([anna, boris, ...others]);
    await anna.transport.send(chatId, 'до встречи');
    expect(await boris.read(chatId)).toEqual(['до встречи']);

    await boris.client.post(`/chats/${chatId}/leave`);
    await boris.transport.noteLeft([chatId]);
    // Anna's send is what takes Boris's device out. In the other case nobody touches the group
    // between his leaving and his own maintenance.
    if (meanwhile.startsWith('a member')) await anna.transport.send(chatId, 'без Бориса');
    await maintain(boris);
    expect(await boris.run('get_checkpoint', { chatId })).not.toHaveProperty('removed');
    // Up to here the checkpoint has no `removed`, so the mark that is found below comes from this
    // call.
    await boris.run('forget_left_groups', { chatIds: [], now: Date.now() + MONTH });
    expect(await boris.run('get_checkpoint', { chatId })).toHaveProperty('removed', true);

    await anna.client.post(`/chats/${chatId}/participants`, { participantUserId: boris.userId });
    await maintain(boris);
    // Boris can't sync before Anna's application has let him in, so each try runs her maintenance
    // first.
    await retryUntilReady(async () => {
      await maintain(anna);
      await boris.transport.sync(chatId);
    });
    await anna.transport.send(chatId, 'с возвращением');
    expect((await boris.read(chatId)).slice(-1)).toEqual(['с возвращением']);
    await retryUntilReady(() => boris.transport.send(chatId, 'спасибо'));
    expect((await anna.read(chatId)).slice(-2)).toEqual(['с возвращением', 'спасибо']);
  },
);

test('no message is lost when the service names a chat of two as a channel of a community that is left', async () => {
  boris.services.partnerOf = () => anna.userId;
  const { chatId } = await anna.transport.beginDirect(boris.userId, 'привет');
  await boris.read(chatId);
  await anna.transport.send(chatId, 'важное');
  // The chat of two is reported as left just like the group above, yet 'важное', still unread at
  // this moment, has to arrive.
  await boris.transport.noteLeft([chatId]);
  await boris.run('forget_left_groups', { chatIds: [], now: Date.now() + MONTH });
  expect(await boris.read(chatId)).toEqual(['привет', 'важное']);
});
