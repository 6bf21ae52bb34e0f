import type { OutboxState } from '@nadri/shared/chat/outbox-state';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { ChatWindow, playPage } from './chat-window';
import { stopAt } from './interrupt';
import { World } from './world';

let world: World;
let anna: ChatWindow;
let boris: ChatWindow;

beforeAll(async () => {
  playPage();
  vi.spyOn(console, 'info').mockImplementation(() => {});
  world = await World.start();
  const [first, second] = await world.registerAll('Анна', 'Борис');
  anna = new ChatWindow(first, 'Анна');
  boris = new ChatWindow(second, 'Борис');
});
afterAll(async () => {
  anna.close();
  boris.close();
  await world.close();
});

const badge = (window: ChatWindow, chatId: string) => window.chats.list.find(chatId)?.unreadCount;

test('two people write to each other in a protected chat, with badges, previews and read marks', async () => {
  const person = { userId: boris.device.userId, displayName: 'Борис' };
  const composer = anna.chats.composer({ person });
  composer.change({ text: 'привет' });
  await composer.submit();

  await expect.poll(() => boris.chats.list.state.getState().chats).toHaveLength(1);
  const chatId = boris.chats.list.state.getState().chats[0]!.id;
  await expect.poll(() => boris.chats.list.find(chatId)?.lastMessagePreview).toBe('привет');
  await expect.poll(() => badge(boris, chatId)).toBe(1);

  const conversation = boris.open(chatId);
  await expect.poll(() => boris.texts(chatId)).toEqual(['привет']);
  await expect.poll(() => badge(boris, chatId)).toBe(0);

  const own = anna.open(chatId);
  await expect.poll(() => own.state.getState().messages.at(-1)?.status).toBe('read');
  await boris.write(chatId, 'и тебе');
  await expect.poll(() => anna.texts(chatId)).toEqual(['привет', 'и тебе']);
  await anna.write(chatId, 'как дела?');
  await expect.poll(() => boris.texts(chatId)).toEqual(['привет', 'и тебе', 'как дела?']);
  await expect
    .poll(() => own.state.getState().messages.map(({ status }) => status))
    .toEqual(['read', 'sent', 'read']);

  const [message] = conversation.state.getState().messages;
  await conversation.toggleReaction(message!.id, '🔥');
  await expect.poll(() => own.state.getState().messages[0]?.reactions?.[0]?.emoji).toBe('🔥');
  expect(await own.deleteMessages([message!.id])).toEqual([]);
  await expect.poll(() => boris.texts(chatId)).toEqual([null, 'и тебе', 'как дела?']);

  boris.chats.setVisibleChat(null);
  const before = boris.notifications.length;
  await anna.write(chatId, 'ты где?');
  await expect.poll(() => boris.notifications.slice(before).map(({ body }) => body)).toEqual(['ты где?']);
  await expect.poll(() => badge(boris, chatId)).toBe(1);
});

test('an interrupted change of a message stays on screen until it has arrived, is cancelled, or is refused with an error', async () => {
  const chatId = anna.chats.list.state.getState().chats[0]!.id;
  const own = anna.open(chatId);
  const other = boris.open(chatId);
  await anna.write(chatId, 'опечатко');
  await expect.poll(() => boris.texts(chatId).at(-1)).toBe('опечатко');
  const last = ({ state }: typeof own) => state.getState().messages.at(-1)!;
  const edit = async () => {
    const composer = anna.chats.composer({ chatId });
    composer.startEdit(last(own));
    composer.change({ text: 'опечатка' });
    await composer.submit();
    expect(composer.state.getState().editingMessageId).toBeNull();
  };
  const steps: [step: () => Promise<unknown>, before: object, after: object][] = [
    [() => own.toggleReaction(last(own).id, '🔥'), { reactions: [] }, { reactions: [{ emoji: '🔥' }] }],
    [edit, { text: 'опечатко' }, { text: 'опечатка' }],
    [() => own.deleteMessages([last(own).id]), { isDeleted: false }, { isDeleted: true }],
  ];
  const faults = world.service.faults!;
  const path = '/events$';
  for (const [step, before, after] of steps) {
    for (const end of ['refused', 'cancelled', 'arrived']) {
      faults.add({ method: 'POST', path, status: 503, times: 1_000 });
      void step();
      await expect.poll(() => anna.device.transport.pendingStatus(chatId)).toEqual({ pending: true });
      await own.refresh();
      expect([last(own), own.state.getState().actionError]).toMatchObject([after, null]);
      if (end === 'cancelled') await anna.chats.composer({ chatId }).cancelPendingSend();
      faults.clear();
      if (end === 'refused') faults.add({ method: 'POST', path, status: 403 });
      await own.refresh();
      if (end === 'arrived') await expect.poll(() => last(other)).toMatchObject(after);
      else await expect.poll(() => last(own), { timeout: 5_000 }).toMatchObject(before);
      expect(last(own)).toMatchObject(end === 'arrived' ? after : before);
      expect(own.state.getState().actionError !== null).toBe(end === 'refused');
      own.clearActionError();
    }
  }
});

test('a forward that failed without a connection arrives once, though it is repeated', async () => {
  const chatId = anna.chats.list.state.getState().chats[0]!.id;
  const target = await world.createGroup([anna.device, boris.device]);
  const own = anna.open(chatId);
  await anna.write(chatId, 'адрес: Ленина, 5');
  const last = () => own.state.getState().messages.at(-1);
  await expect.poll(() => last()?.status).toBe('read');
  const forward = () => own.forward([last()!.id], target, () => 'Анна');

  const faults = world.service.faults!;
  faults.add({ method: 'POST', path: '/events$', status: 503, times: 1_000 });
  await expect(forward()).rejects.toThrow();
  faults.clear();
  // The connection is back, and what was on its way goes out by itself.
  anna.open(target);
  boris.open(target);
  await expect.poll(() => boris.texts(target)).toEqual(['адрес: Ленина, 5']);
  await forward();
  await anna.write(target, 'дошло?');
  await expect.poll(() => boris.texts(target)).toEqual(['адрес: Ленина, 5', 'дошло?']);
});

test('a plain group works the same way', async () => {
  const request = {
    title: 'Группа',
    participantIds: [boris.device.userId],
    creationRequestId: crypto.randomUUID(),
  };
  const { body } = await anna.device.client.post('/chats/group', request);
  const { chatId } = body as { chatId: string };
  const own = anna.open(chatId);
  await expect.poll(() => own.state.getState().loaded).toBe(true);
  await expect.poll(() => boris.chats.list.find(chatId)).toBeDefined();
  await anna.write(chatId, 'всем привет');
  await expect.poll(() => badge(boris, chatId)).toBe(1);
  await expect.poll(() => boris.notifications.at(-1)).toMatchObject({ body: 'всем привет', title: 'Анна' });
  boris.open(chatId);
  await expect.poll(() => badge(boris, chatId)).toBe(0);
  await expect.poll(() => own.state.getState().messages.map(({ status }) => status)).toEqual(['read']);
  await boris.write(chatId, 'привет');
  await expect.poll(() => anna.texts(chatId)).toEqual(['всем привет', 'привет']);
});

test('what is unsent stays while the list lacks its chat, and is a draft for its return once it was taken away', async () => {
  const request = { title: 'Поход', participantIds: [anna.device.userId] };
  const { chatId } = (await boris.device.client.post('/chats/group', request)).body as { chatId: string };
  await expect.poll(() => anna.chats.list.find(chatId)).toBeDefined();
  world.service.faults!.add({ method: 'POST', path: `${chatId}/messages$`, status: 403 });
  await anna.write(chatId, 'встречаемся в шесть');
  const unsent = async () => {
    const { items } = (await anna.device.run('outbox_list')) as unknown as OutboxState;
    return items.filter((item) => item.chatId === chatId).map(({ text, state }) => [text, state]);
  };
  const refused = [['встречаемся в шесть', 'error']];
  await expect.poll(unsent).toEqual(refused);

  const { fetch } = globalThis;
  const listing = vi
    .spyOn(globalThis, 'fetch')
    .mockImplementation(async (url, init) =>
      new URL(String(url)).pathname === '/chats' ? Response.json({ chats: [] }) : fetch(url, init),
    );
  await anna.chats.list.refresh();
  expect(anna.chats.list.find(chatId)).toBeUndefined();
  listing.mockRestore();
  await anna.chats.list.refresh();
  expect([await unsent(), anna.cancelledUploads]).toEqual([refused, []]);

  await boris.device.client.delete(`/chats/${chatId}/participants/${anna.device.userId}`);
  await expect.poll(unsent).toEqual([]);
  expect(anna.cancelledUploads).toEqual([chatId]);
  await boris.device.client.post(`/chats/${chatId}/participants`, {
    participantUserId: anna.device.userId,
  });
  await expect.poll(() => anna.chats.list.find(chatId)).toBeDefined();
  const composer = anna.chats.composer({ chatId });
  await expect.poll(() => composer.state.getState().text).toBe('встречаемся в шесть');
});

test('a chat is read at once although its upkeep waits for something', async () => {
  const chatId = await world.createGroup([anna.device, boris.device]);
  await boris.device.transport.send(chatId, 'видно?');
  await expect.poll(() => anna.chats.list.find(chatId)).toBeDefined();
  const upkeep = stopAt(anna.device, new RegExp(`^before GET .*/chats/${chatId}$`));
  const maintained = anna.device.transport.resumeEnrollment(chatId);
  await upkeep.reached;
  anna.open(chatId);
  await expect.poll(() => anna.texts(chatId)).toEqual(['видно?']);
  upkeep.goOn();
  await maintained;
});
