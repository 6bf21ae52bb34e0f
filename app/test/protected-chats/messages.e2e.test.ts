/*
 * Takes Anna and Boris through one direct chat at a local service and checks what both read after
 * each message, action and failure. The chat is opened once, and the tests build on each other:
 * they must run in this order, since later ones look for messages that earlier ones have left.
 * Failures come either from faults added to the service or from a replaced fetch of Anna's, which
 * is put back in a finally block because all tests share her installation.
 */
import { randomBytes } from 'node:crypto';
import { groupRekeyWaiting } from '@nadri/shared/e2ee/enrollment-error';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { fetchAttachmentBlob } from '../../renderer/content/fetch-attachment-blob';
import { registerEncryptedAttachment } from '../../renderer/content/register-encrypted-attachment';
import { userErrorMessage } from '../../renderer/core/user-error-message';
import type { ReadableMessage } from '../../renderer/e2ee/history';
import type { Installation } from './installation';
import { World } from './world';

let world: World;
let anna: Installation;
let boris: Installation;
let chatId: string;

beforeAll(async () => {
  world = await World.start();
  [anna, boris] = await world.registerAll('Анна', 'Борис');
  const messageId = crypto.randomUUID();
  chatId = (await anna.transport.beginDirect(boris.userId, 'привет', { messageId })).chatId;
});
afterAll(() => world.close());

/** What either side sees; both must see the same. */
async function seen(): Promise<ReadableMessage[]> {
  // The result keeps the order of the list, so own is Anna's history and other is that of Boris.
  const [own, other] = await Promise.all([anna, boris].map((one) => one.transport.history(chatId)));
  expect(other).toEqual(own);
  return own!;
}

const texts = async () => (await seen()).map(({ textSource }) => textSource);

test('the first message opens the chat and the other side answers', async () => {
  const messageId = await boris.transport.send(chatId, 'и тебе *привет*', { contentFormat: 'markdown' });
  // A repeat, as after a lost confirmation, sends nothing.
  await boris.transport.send(chatId, 'и тебе *привет*', { contentFormat: 'markdown', messageId });
  expect(await texts()).toEqual(['привет', 'и тебе *привет*']);
});

test('messages are edited, reacted to, pinned and deleted on both sides', async () => {
  const [first, second] = (await seen()) as [ReadableMessage, ReadableMessage];
  await anna.transport.action(chatId, 'edit', first.messageId, {
    textSource: 'привет!',
    contentFormat: 'plain',
  });
  await boris.transport.action(chatId, 'reaction', first.messageId, { emoji: '👍', operation: 'toggle' });
  await anna.transport.action(chatId, 'pin', second.messageId);
  // For arrays toMatchObject also compares the length, so the chat must hold exactly these two
  // messages, and no edit or reaction may show up as one of its own.
  expect(await seen()).toMatchObject([
    { textSource: 'привет!', reactionUsers: { '👍': [boris.userId] } },
    { pinned: { userId: anna.userId } },
  ]);
  await anna.transport.action(chatId, 'unpin', second.messageId);
  await anna.transport.action(chatId, 'delete', second.messageId);
  const after = await seen();
  expect(after[1]!.pinned).toBeUndefined();
  // A deleted message keeps its place in the history, so index 1 still finds it.
  expect(after[1]!.deletedAt).toBeDefined();
  // The random id belongs to no message, so the action has nothing to refer to.
  await expect(anna.transport.action(chatId, 'pin', crypto.randomUUID())).rejects.toThrow(
    'Сообщение недоступно.',
  );
});

test('an edit of a message that somebody has just deleted fails, so that its text stays with its author', async () => {
  const messageId = await anna.transport.send(chatId, 'план');
  // Boris has to know the message before he can delete it. Anna reads nothing between his deletion
  // and her edit, so her device learns of it only while it sends.
  await boris.read(chatId);
  await boris.transport.action(chatId, 'delete', messageId);
  const changed = { textSource: 'план на две страницы', contentFormat: 'plain' };
  // The catch turns the rejection into a value. If the edit went through, its result would land
  // here and the text below would not match.
  const error = await anna.transport.action(chatId, 'edit', messageId, changed).catch((reason) => reason);
  // Trying again would never help.
  expect(userErrorMessage(error)).toBe('Сообщение уже удалено.');
});

test('a reaction that failed in a busy chat is not made later, so that the next try does not take it back', async () => {
  const messageId = await anna.transport.send(chatId, 'кто за?');
  // A toggle that is applied twice takes the reaction back. Were the failed one made later in
  // addition to the second call, Anna would end up with no reaction.
  const react = () =>
    anna.transport.action(chatId, 'reaction', messageId, { emoji: '🔥', operation: 'toggle' });
  const faults = world.service.faults!;
  // Far more conflicts than the action has patience for, so it gives up instead of getting through
  // in the end.
  faults.add({ method: 'POST', path: '/events$', status: 409, times: 1_000 });
  // Nobody else tries again at the same time.
  const random = vi.spyOn(Math, 'random').mockReturnValue(0);
  await expect(react()).rejects.toThrow(groupRekeyWaiting);
  random.mockRestore();
  faults.clear();
  await react();
  expect((await boris.transport.history(chatId)).at(-1)?.reactionUsers).toEqual({ '🔥': [anna.userId] });
});

test('a picture arrives as it was sent, and is encrypted again when it is forwarded', async () => {
  // These bytes are no real picture. As the item is sent as a file, they have to come back
  // unchanged, and random ones show any difference.
  const bytes = new Uint8Array(randomBytes(1_500_000));
  const file = new File([bytes], 'Закат.png', { type: 'image/png' });
  const item = { file, displayMode: 'file', kind: 'image' } as const;
  const messageId = await anna.transport.sendAttachments(chatId, 'смотри', [item]);
  const received = (await boris.transport.history(chatId)).at(-1)!;
  expect(received).toMatchObject({ messageId, attachments: [{ originalName: 'Закат.png', type: 'image' }] });
  const download = async ({ attachments }: ReadableMessage, inChat: string, by: Installation) => {
    const { url } = registerEncryptedAttachment(inChat, attachments![0]!, world.service.origin);
    const blob = await fetchAttachmentBlob(url, by.client.accessToken, undefined, world.service.origin);
    // Gives 0 only when both have the same length and the same bytes.
    return Buffer.compare(Buffer.from(await blob.arrayBuffer()), bytes);
  };
  expect(await download(received, chatId, boris)).toBe(0);

  const clara = await world.register('Клара');
  const groupId = await world.createGroup([boris, clara]);
  // The copy comes from Boris, while the attribution goes on naming Anna as the one who wrote it.
  await boris.transport.forward(chatId, messageId, groupId, { senderId: anna.userId });
  const copy = (await clara.transport.history(groupId)).at(-1)!;
  expect(copy).toMatchObject({
    textSource: 'смотри',
    senderUserId: boris.userId,
    forward: { attribution: { senderId: anna.userId }, snapshot: { sourceMessageId: messageId } },
  });
  // Another key shows that the file was encrypted anew for the group; that the content is still
  // the same is checked next.
  expect(copy.attachments![0]!.fileKey).not.toBe(received.attachments![0]!.fileKey);
  expect(await download(copy, groupId, clara)).toBe(0);
});

test('an unsent message is taken back, a sent one is not', async () => {
  // cancelPending has three answers here: empty when nothing waits, cancelled when the message was
  // taken back in time, accepted when the service already has it.
  expect(await anna.transport.cancelPending(chatId)).toBe('empty');
  const before = await texts();
  // The fixed id makes both calls of send the same event, so the second one meets the cancellation
  // instead of sending a new message.
  const clientEventId = crypto.randomUUID();
  world.service.faults!.add({ method: 'POST', path: '/events$', status: 503 });
  const send = () => anna.transport.send(chatId, 'передумала', { clientEventId });
  await expect(send()).rejects.toThrow('503');
  expect(await anna.transport.pendingStatus(chatId)).toEqual({ pending: true });
  expect(await anna.transport.cancelPending(chatId)).toBe('cancelled');
  await expect(send()).rejects.toThrow('SEND_CANCELLED');
  expect(await texts()).toEqual(before);

  // The service stores the message but its answer is lost. The sender sees an error, and only
  // cancelPending finds out that the message has arrived.
  world.service.faults!.add({ method: 'POST', path: '/events$', dropAnswer: true });
  await expect(anna.transport.send(chatId, 'уже там')).rejects.toThrow('Не удалось связаться');
  expect(await anna.transport.cancelPending(chatId)).toBe('accepted');
  expect(await texts()).toEqual([...before, 'уже там']);
});

test('a catch-up that meets a message on its way out of the same device goes on', async () => {
  const { services } = anna;
  const { fetch } = services;
  const isEvents = (url: string) => new URL(url).pathname.endsWith('/events');
  // Two gates fix the order: atPage opens when the catch-up asks for its page, accepted opens when
  // the service has answered the message. The page is thus fetched only after the message is
  // stored. Both functions are set at once, since a promise runs its executor immediately.
  let reachPage!: () => void;
  let accept!: () => void;
  const atPage = new Promise<void>((resolve) => {
    reachPage = resolve;
  });
  const accepted = new Promise<void>((resolve) => {
    accept = resolve;
  });
  // Brings Anna up to date, so that the page held back below has little more to bring than her own
  // new message.
  await anna.read(chatId);
  services.fetch = async (url, init) => {
    if (isEvents(url) && init.method === 'GET') {
      reachPage();
      await accepted;
    }
    const answer = await fetch(url, init);
    if (isEvents(url) && init.method === 'POST') accept();
    return answer;
  };
  try {
    const catchUp = anna.transport.sync(chatId);
    // Sending may start only when the catch-up is already waiting, or the two would not meet.
    await atPage;
    await Promise.all([catchUp, anna.transport.send(chatId, 'одновременно')]);
  } finally {
    services.fetch = fetch;
  }
  expect((await boris.read(chatId)).at(-1)).toBe('одновременно');
});

test('an action that the service refuses permanently holds up nothing', async () => {
  const [{ messageId }] = (await seen()) as [ReadableMessage];
  world.service.faults!.add({ method: 'POST', path: '/events$', status: 403 });
  await expect(anna.transport.action(chatId, 'pin', messageId)).rejects.toThrow('403');
  // A refusal for good must leave nothing pending. Otherwise the next message would have to wait
  // behind an action that can never succeed.
  expect(await anna.run('pending_send')).toEqual({ pending: null });
  await anna.transport.send(chatId, 'дальше');
  const history = await seen();
  expect(history.at(-1)!.textSource).toBe('дальше');
  // The refused pin must not show at either side, not even at the one that tried it.
  expect(history[0]!.pinned).toBeUndefined();
});

test('an upload that can not go on keeps no other chat from being read', async () => {
  const other = await world.createGroup([anna, boris]);
  const file = new File(['содержимое'], 'заметка.txt', { type: 'text/plain' });
  world.service.faults!.add({ method: 'POST', path: '/attachments$', status: 410, times: 3 });
  const sending = anna.transport.sendAttachments(other, '', [{ file, displayMode: 'file' }]);
  await expect(sending).rejects.toThrow('410');
  expect((await anna.read(chatId)).at(-1)).toBe('дальше');
  // The history does not reject because of the stuck upload; it is returned with the error in
  // failure.
  expect(String((await anna.transport.history(other)).failure)).toContain('410');
  expect(await anna.transport.cancelPending(other)).toBe('cancelled');
  world.service.faults!.clear();
  // What was cancelled must not be sent after all, now that the service would take it again.
  expect(await anna.read(other)).toEqual([]);
});

test('files that were never uploaded are taken back without the service', async () => {
  const { services } = anna;
  const { fetch } = services;
  const file = new File(['раздумала'], 'заметка.txt', { type: 'text/plain' });
  const messageId = crypto.randomUUID();
  services.fetch = async (url, init) => {
    // Both the request for a place and the one that gives it up fail as on a dead line, so the
    // cancellation below has to succeed without any answer to them.
    if (/\/(attachments|cancel)$/.test(url)) throw new TypeError('Failed to fetch');
    return fetch(url, init);
  };
  try {
    const items = [{ file, displayMode: 'file' as const }];
    const send = anna.transport.sendAttachments(chatId, '', items, { messageId });
    await expect(send).rejects.toThrow('Не удалось связаться');
    expect(await anna.transport.cancelPending(chatId, messageId)).toBe('cancelled');
  } finally {
    services.fetch = fetch;
  }
  expect(await anna.transport.pendingStatus(chatId)).toEqual({ pending: false });
});

test('files whose place at the service has expired are uploaded once more', async () => {
  const { services } = anna;
  const { fetch } = services;
  const file = new File(['вчерашнее'], 'заметка.txt', { type: 'text/plain' });
  // The service refuses each new place until the old one has been cancelled. The upload can
  // therefore succeed only if the device cancels first and then asks again.
  let isExpired = true;
  services.fetch = async (url, init) => {
    if (init.method === 'POST' && url.endsWith('/cancel')) isExpired = false;
    const isReservation = init.method === 'POST' && url.endsWith('/attachments');
    if (isExpired && isReservation) return Response.json({ message: 'ATTACHMENT_EXPIRED' }, { status: 410 });
    return fetch(url, init);
  };
  try {
    // The caller hears nothing of the 410, since the second attempt happens within this one call.
    await anna.transport.sendAttachments(chatId, '', [{ file, displayMode: 'file' }]);
  } finally {
    services.fetch = fetch;
  }
  expect((await seen()).at(-1)?.attachments?.[0]?.originalName).toBe('заметка.txt');
});
