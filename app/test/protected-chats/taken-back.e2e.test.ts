/*
 * Checks that a message discarded while the network holds back its preparation does not reach the
 * recipient. One test takes a single chat window through three cases: a group message, a first
 * message to a new person, and a retry after the recipient's keys were missing. Requests wait for
 * the shared promise in answers, so a case puts an unresolved one there, discards the message and
 * then calls answer. The cases build on the same window and world and must run in this order.
 */
import { TestClient } from '@nadri/local-service/testing/client';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { ChatWindow, playPage } from './chat-window';
import { retryUntilReady } from './retry-until-ready';
import { World } from './world';

let world: World;
let anna: ChatWindow;

beforeAll(async () => {
  playPage();
  vi.spyOn(console, 'info').mockImplementation(() => {});
  world = await World.start();
});
afterAll(async () => {
  anna.close();
  await world.close();
});

/**
 * For steps that show no sign to poll for, such as a request that has come to a halt.
 */
const aMoment = () => new Promise((resolve) => setTimeout(resolve, 500));

test('what is deleted while a slow network still prepares it does not go out', async () => {
  const [first, boris, clara] = await world.registerAll('Анна', 'Борис', 'Клара');
  const chatId = await world.createGroup([first, boris]);
  let answers = Promise.resolve();
  let slow = /./;
  const { fetch } = first.services;
  // Reads slow and answers at each request, so the test can change them later. Only matching GET
  // requests wait; writes pass at once.
  first.services.fetch = async (url, init) => {
    if (init.method === 'GET' && slow.test(url)) await answers;
    return fetch(url, init);
  };
  anna = new ChatWindow(first, 'Анна');
  await expect.poll(() => anna.chats.list.find(chatId)).toBeDefined();
  const conversation = anna.open(chatId);
  await anna.write(chatId, 'Всем привет');
  await expect.poll(() => boris.read(chatId)).toEqual(['Всем привет']);

  let answer = () => {};
  answers = new Promise((resolve) => (answer = resolve));
  await anna.write(chatId, 'Кате дарим наушники');
  const message = () =>
    conversation.state.getState().messages.find(({ text }) => text === 'Кате дарим наушники');
  await expect.poll(message).toBeDefined();
  await aMoment();
  await conversation.discardUnsent(message()!);
  expect(message()).toBeUndefined();
  answer();
  // A later message proves that sending works again, so the absence of the discarded one means
  // something.
  await anna.write(chatId, 'До завтра');
  await expect.poll(() => boris.read(chatId)).toEqual(['Всем привет', 'До завтра']);

  answers = new Promise((resolve) => (answer = resolve));
  const composer = anna.chats.composer({ person: { userId: clara.userId, displayName: 'Клара' } });
  composer.change({ text: 'Ой, это не тебе' });
  await composer.submit();
  const { outbox } = anna.chats;
  const item = () => outbox.state.getState().items.find(({ targetUserId }) => targetUserId === clara.userId);
  await expect.poll(item).toBeDefined();
  await aMoment();
  // Not awaited yet, as it may need the answers that are still held back.
  const late = outbox.discard(undefined, item()!.id);
  await aMoment();
  answer();
  expect(await late).toBe('cancelled');
  const chat = anna.chats.list.state.getState().chats.find(({ id }) => id !== chatId);
  // The chat may have been created before the cancellation; then it must be empty.
  expect(chat ? [...(await clara.transport.history(chat.id))] : []).toEqual([]);

  // Her keys come later; then it is tried again.
  const client = await TestClient.register(world.service.origin, 'Дина');
  const toDina = anna.chats.composer({ person: { userId: client.id, displayName: 'Дина' } });
  toDina.change({ text: 'Передумала' });
  await toDina.submit();
  const waiting = () => outbox.state.getState().items.find(({ targetUserId }) => targetUserId === client.id);
  await expect.poll(waiting).toMatchObject({ state: 'error', chatId: expect.any(String) });
  const { id, chatId: newChatId } = waiting()!;
  const dina = world.install(client);
  // From here only these requests are held, and the new person's keys can be set up while the
  // retry waits.
  slow = /\/crypto\//;
  answers = new Promise((resolve) => (answer = resolve));
  await dina.transport.registerFirstDevice();
  await dina.transport.ensureKeyPackage();
  await outbox.retry(id);
  await aMoment();
  const deletion = outbox.discard(newChatId, id);
  await aMoment();
  answer();
  expect(await deletion).toBe('cancelled');
  await retryUntilReady(() => first.transport.resumeEnrollment(newChatId!));
  expect(await dina.read(newChatId!)).toEqual([]);
});
