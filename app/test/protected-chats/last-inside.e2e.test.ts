/*
 * Checks what the last device inside a group does for those who wait outside, before it leaves or
 * sends something. Each test starts from `beginWithoutBoris`, where Anna alone can still use the
 * group; `forgetKeys` makes it impossible to add Boris, and `leaveTo` takes Anna out in the proper
 * order. Whether the group lives on shows in the next message, sent by the heir and read by
 * somebody else.
 */
import { enrollmentParticipantWaiting } from '@nadri/shared/e2ee/enrollment-error';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Installation } from './installation';
import { World } from './world';

interface Chat {
  chat: object;
}

let world: World;
beforeAll(async () => {
  world = await World.start();
});
afterAll(() => world.close());

/** Boris counts as a member, but his computer was set back to an earlier state and waits to be let in again. */
async function beginWithoutBoris() {
  const [anna, boris] = await world.registerAll('Анна', 'Борис');
  const chatId = await world.createGroup([anna, boris]);
  await anna.transport.send(chatId, 'начало');
  await boris.read(chatId);
  await world.setBack([boris], () => boris.transport.updateLeaf(chatId));
  await boris.transport.history(chatId);
  return { anna, boris, chatId };
}

/** Nobody can let the device in until it is opened again. */
async function forgetKeys({ transport }: Installation): Promise<void> {
  const { id } = await transport.identity();
  // Deletes the keys on the service alone, used ones included; the device isn't told and has to
  // find out by itself.
  world.service.service.database.run('DELETE FROM keyPackages WHERE deviceId = ?', id);
}

async function leaveTo(heir: Installation, { client, transport }: Installation, chatId: string) {
  // Asked while Anna is still inside, because letting others in takes a member of the group.
  // Ownership and leaving follow once it has said true.
  expect(await transport.admitBeforeLeaving(chatId)).toBe(true);
  const ownership = { newOwnerUserId: heir.userId, confirmed: true };
  await client.post(`/chats/${chatId}/transfer-ownership`, ownership);
  await client.post(`/chats/${chatId}/leave`);
}

test('who asks to be let in again is let in before the last one inside leaves', async () => {
  const { anna, boris, chatId } = await beginWithoutBoris();
  const [clara] = await world.registerAll('Клара');
  await leaveTo(boris, anna, chatId);
  // Clara joins after Anna has gone, so Boris has to be inside himself to let her in. She gets his
  // new message but not the earlier one.
  await boris.client.post(`/chats/${chatId}/participants`, { participantUserId: clara.userId });
  await boris.transport.send(chatId, 'теперь моя');
  expect(await clara.read(chatId)).toEqual(['теперь моя']);
});

test('newcomers are let in before the last one inside leaves, though another member waits outside', async () => {
  const { anna, boris, chatId } = await beginWithoutBoris();
  await forgetKeys(boris);
  const [clara, dmitri] = await world.registerAll('Клара', 'Дмитрий');
  for (const { userId } of [clara, dmitri])
    await anna.client.post(`/chats/${chatId}/participants`, { participantUserId: userId });
  // Boris can't be added without keys, yet the answer must still be true, since Clara and Dmitri
  // can carry the group on.
  await leaveTo(clara, anna, chatId);
  await clara.transport.send(chatId, 'теперь моя');
  expect(await dmitri.read(chatId)).toEqual(['теперь моя']);
});

test('a message that would reach nobody waits, though the service once names no participants', async () => {
  const { anna, boris, chatId } = await beginWithoutBoris();
  await forgetKeys(boris);
  // Empties the list of participants in the answer about this chat and leaves its other fields
  // alone. Taken at its word, it would mean that there is nobody to wait for, and the message
  // would be encrypted for no one else.
  anna.falsify = (path, answer) =>
    path === `/chats/${chatId}` ? { chat: { ...(answer as Chat).chat, participants: [] } } : answer;
  await expect(anna.transport.send(chatId, 'важное')).rejects.toThrow(enrollmentParticipantWaiting);
});
