/*
 * Takes two running applications, each with its own account, through the life of one direct chat:
 * sending, editing, reacting, pinning, deleting, and sending and forwarding a file. After each
 * group of changes the history is read on both sides through seen(), which demands equality, so
 * the assertions need to look at one copy only. The steps depend on their order: the first send
 * sets chatId, and later actions refer to the ids of earlier messages.
 */
import { randomBytes } from 'node:crypto';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { ReadableMessage } from '../../renderer/e2ee/history-transport';
import type { RunningDevice } from './running-device';
import { RunningWorld } from './running-world';

vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 });

let world: RunningWorld;
let anna: RunningDevice;
let boris: RunningDevice;
let chatId: string;

beforeAll(async () => {
  world = await RunningWorld.start();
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
  // Chosen by the test because beginDirect is read only for its chatId, while the edit and the
  // reaction below need the id of this first message.
  const messageId = crypto.randomUUID();
  chatId = (await anna.transport.beginDirect(boris.userId, 'привет', 'plain', {}, messageId)).chatId;
  const answerId = await boris.transport.send(chatId, 'и тебе *привет*', 'markdown');
  expect((await seen()).map(({ textSource }) => textSource)).toEqual(['привет', 'и тебе *привет*']);

  const edit = { textSource: 'привет!', contentFormat: 'plain' };
  await anna.transport.action(chatId, 'edit', messageId, edit);
  await boris.transport.action(chatId, 'reaction', messageId, { emoji: '👍', operation: 'toggle' });
  await anna.transport.action(chatId, 'pin', answerId);
  expect(await seen()).toMatchObject([
    { textSource: 'привет!', reactionUsers: { '👍': [boris.userId] } },
    { pinned: { userId: anna.userId } },
  ]);
  await boris.transport.action(chatId, 'delete', answerId);

  // Random bytes, not a real picture: a comparison at the end succeeds only if the content came
  // through encryption and transfer unchanged.
  const bytes = new Uint8Array(randomBytes(300_000));
  const file = new File([bytes], 'Закат.png', { type: 'image/png' });
  const pictureId = await anna.transport.sendAttachments(chatId, 'смотри', 'plain', [
    { file, displayMode: 'file', kind: 'image' },
  ]);
  await boris.transport.forward(chatId, pictureId, chatId, { senderId: anna.userId });
  // The deleted message keeps its place in the history, so the four entries are the edited
  // greeting, the deleted answer, the picture and its forwarded copy.
  const [, deleted, picture, copy] = await seen();
  expect(deleted!.deletedAt).toBeDefined();
  expect(copy).toMatchObject({ forward: { attribution: { senderId: anna.userId } }, textSource: 'смотри' });
  // A forwarded file must not share the key of its original, even within the same chat.
  expect(copy!.attachments![0]!.fileKey).not.toBe(picture!.attachments![0]!.fileKey);
  // Each device fetches what the other one sent: Boris the picture from Anna, Anna the copy that
  // Boris forwarded.
  for (const [device, message] of [
    [boris, picture],
    [anna, copy],
  ] as const) {
    const received = await device.download(chatId, message!.attachments![0]!);
    expect(received.name).toBe('Закат.png');
    expect(Buffer.compare(Buffer.from(await received.arrayBuffer()), bytes)).toBe(0);
  }
});
