/*
 * Lets two installed applications talk through one service and compares what both see after edits,
 * attachments, killed pages, lost answers and falsified ones. The tests share one world and one
 * direct chat and must run in order: the first creates `chatId`, and the later ones compare
 * against the history left so far.
 */
import { randomBytes } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ReadableMessage } from '../../renderer/e2ee/history';
import { CRYPTO_NETWORK_ERROR } from '../../renderer/e2ee/transport-errors';
import { surviveDeaths } from '../protected-chats/many-deaths';
import type { RunningDevice } from './running-device';
import { RunningWorld } from './running-world';

let world: RunningWorld;
let anna: RunningDevice;
let boris: RunningDevice;
let chatId: string;

beforeAll(async () => {
  world = await RunningWorld.start({ withCoreProgram: true });
  [anna, boris] = await Promise.all([world.register('Анна'), world.register('Борис')]);
});
afterAll(() => world?.close());

/** What either side sees; both must see the same. */
async function seen(): Promise<ReadableMessage[]> {
  const [own, other] = await Promise.all([anna, boris].map((one) => one.transport.history(chatId)));
  expect(other).toEqual(own);
  return own!;
}

test('two applications exchange messages, changes to them and an encrypted picture', async () => {
  // The test picks the id itself, so the edit and the reaction below can name this message.
  const messageId = crypto.randomUUID();
  chatId = (await anna.transport.beginDirect(boris.userId, 'привет', { messageId })).chatId;
  const answerId = await boris.transport.send(chatId, 'и тебе *привет*', { contentFormat: 'markdown' });
  expect((await seen()).map(({ textSource }) => textSource)).toEqual(['привет', 'и тебе *привет*']);

  const edit = { textSource: 'привет!', contentFormat: 'plain' };
  await anna.transport.action(chatId, 'edit', messageId, edit);
  await boris.transport.action(chatId, 'reaction', messageId, { emoji: '👍', operation: 'toggle' });
  await anna.transport.action(chatId, 'pin', answerId);
  // Matching an array also demands equal length, so the edit, the reaction and the pin must change
  // the two messages without adding a third.
  expect(await seen()).toMatchObject([
    { textSource: 'привет!', reactionUsers: { '👍': [boris.userId] } },
    { pinned: { userId: anna.userId } },
  ]);
  await boris.transport.action(chatId, 'delete', answerId);

  const bytes = new Uint8Array(randomBytes(300_000));
  const file = new File([bytes], 'Закат.png', { type: 'image/png' });
  const pictureId = await anna.transport.sendAttachments(chatId, 'смотри', [
    { file, displayMode: 'file', kind: 'image' },
  ]);
  await boris.transport.forward(chatId, pictureId, chatId, { senderId: anna.userId });
  // Four entries are expected: the greeting, the deleted answer, the picture and its forwarded
  // copy. The deleted message keeps its place and carries `deletedAt`.
  const [, deleted, picture, copy] = await seen();
  expect(deleted!.deletedAt).toBeDefined();
  expect(copy).toMatchObject({ forward: { attribution: { senderId: anna.userId } }, textSource: 'смотри' });
  // The forwarded copy must have a file key of its own, not the one of the original picture.
  expect(copy!.attachments![0]!.fileKey).not.toBe(picture!.attachments![0]!.fileKey);
  // Each side downloads what the other sent: Boris the original, Anna the copy that he forwarded.
  for (const [device, message] of [
    [boris, picture],
    [anna, copy],
  ] as const) {
    const received = await device.download(chatId, message!.attachments![0]!);
    expect(received.name).toBe('Закат.png');
    expect(Buffer.compare(Buffer.from(await received.arrayBuffer()), bytes)).toBe(0);
  }
});

test('applications that are killed right after every kind of step lose and double nothing', async () => {
  const before = await seen();
  const messageId = crypto.randomUUID();
  const file = new File(['содержимое'], 'заметка.txt', { type: 'text/plain' });
  const items = [{ file, displayMode: 'file' as const }];
  // Covers the upload and send requests as well as three core operations; together they account
  // for the six deaths expected below.
  const sendSteps = /^(?:POST|PUT) |^core\.(?:attachment_upload_set|prepare_send|ack_send)$/;
  const group = { title: 'Поход', participantIds: [boris.userId], cryptoMode: 'e2ee_enrolling' };
  // The group is created by a plain request and is still enrolling; `resumeEnrollment` then does
  // its protected part.
  const groupId: string = (await anna.client.post('/chats/group', group)).body.chatId;
  // Three core operations and the POST to `events` make the four deaths expected for Anna.
  const groupSteps = /^POST .*events$|^core\.(?:create_group|prepare_commit|ack_commit)$/;
  const [sent, opened] = await Promise.all([
    surviveDeaths(boris, sendSteps, () =>
      boris.transport.sendAttachments(chatId, 'файл', items, { messageId }),
    ),
    surviveDeaths(anna, groupSteps, () => anna.transport.resumeEnrollment(groupId)),
  ]);
  expect([sent.deaths.length, opened.deaths.length]).toEqual([6, 4]);

  // The roles are swapped now: Anna receives the file that Boris sent, and Boris joins the group
  // that Anna opened. Each is killed once on the way.
  const [received, joined] = await Promise.all([
    surviveDeaths(anna, /^core\.receive/, () => anna.read(chatId)),
    surviveDeaths(boris, /^core\.join$/, () => boris.read(groupId)),
  ]);
  expect([received.deaths.length, joined.deaths.length]).toEqual([1, 1]);
  const after = await seen();
  // Everything but the last entry must equal the old history and the last must be the file, so
  // after six deaths exactly one message was added.
  expect(after.slice(0, -1)).toEqual(before);
  expect(after.at(-1)).toMatchObject({ messageId, attachments: [{ originalName: 'заметка.txt' }] });
  await boris.transport.send(groupId, 'я в группе');
  expect(await anna.read(groupId)).toEqual(['я в группе']);
});

test('lost answers, a reloaded page and a lying service do no harm', async () => {
  const before = await anna.read(chatId);
  const ids = [crypto.randomUUID(), crypto.randomUUID()] as const;
  // Both ids are fixed outside the call, so the second `send()` repeats the same message. With new
  // ids it would count as another one, and `слышно?` could appear twice.
  const send = () => anna.transport.send(chatId, 'слышно?', { messageId: ids[0], clientEventId: ids[1] });
  world.service.faults!.add({ method: 'POST', path: '/events$', dropAnswer: true });
  await expect(send()).rejects.toMatchObject({ name: CRYPTO_NETWORK_ERROR });
  // The reload discards whatever the page held in memory, so the repeated send cannot lean on it.
  // The session has to be back first.
  await anna.application.reload();
  await anna.awaitSession();
  await send();

  // Cuts the first event out of each answer whose path ends in `/events`. With `ау` waiting, Boris
  // must notice the gap and refuse to sync.
  boris.falsify = (path, answer) => (path.endsWith('/events') ? (answer as unknown[]).slice(1) : answer);
  await anna.transport.send(chatId, 'ау');
  await expect(boris.transport.sync(chatId)).rejects.toThrow('MLS event gap');
  // Answers pass unchanged again. Boris then reads both messages in order, so the refused sync did
  // not skip anything.
  boris.falsify = (_, answer) => answer;
  expect(await boris.read(chatId)).toEqual([...before, 'слышно?', 'ау']);
});
