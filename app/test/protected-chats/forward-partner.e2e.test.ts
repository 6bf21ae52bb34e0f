/*
 * Plays one forward across two runs of Anna's application, with the service changing its story in
 * between. The global fetch is wrapped so that answers to `/chats` pass through `listed`, which
 * the test swaps to say whose chat it is. In the first run the target chat is presented as Clara's
 * and its requests hang; in the second the claim about the partner is gone. The half-done forward
 * has to end as a visible error, and Eva, who really shares that chat, has to read nothing.
 */
import type { Chat } from '@nadri/api-client';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { ChatWindow, playPage } from './chat-window';
import type { Installation } from './installation';
import { World } from './world';

const SECRET = 'Клара, это тайна';
let world: World;
let anna: Installation;
let clara: Installation;
/** She is the service. */
let eva: Installation;
/**
 * Looked up at the moment of each answer, so a test can change it between runs. It must be set
 * before `/chats` returns a non-empty list.
 */
let listed: (chat: Chat) => Partial<Chat>;

beforeAll(async () => {
  world = await World.start();
  playPage();
  // Taken before the spy is in place; a call to the global fetch from inside the mock would come
  // back to the mock.
  const { fetch } = globalThis;
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    const answer = await fetch(url, init);
    if (new URL(String(url)).pathname !== '/chats') return answer;
    const { chats } = (await answer.json()) as { chats: Chat[] };
    // `json()` has used up the body, so a new response is built. The fields from `listed` are
    // spread last and win over those of the service.
    return Response.json({ chats: chats.map((chat) => ({ ...chat, ...listed(chat) })) });
  });
  [anna, clara, eva] = await world.registerAll('Анна', 'Клара', 'Ева');
});
afterAll(async () => {
  vi.restoreAllMocks();
  await world.close();
});

async function openWindow(): Promise<ChatWindow> {
  const opened = new ChatWindow(anna, 'Анна');
  // Each window has its own chat list, so the lookup is tied anew to the list of the window just
  // opened.
  anna.services.partnerOf = (...asked) => opened.chats.list.partnerOf(...asked);
  await opened.chats.list.refresh();
  return opened;
}

test('a message that was being forwarded to somebody when the application ended goes to nobody to whom the service gives their chat', async () => {
  const sourceId = await world.createGroup([anna, clara]);
  await anna.transport.send(sourceId, SECRET);
  const { chatId } = (await eva.client.post('/chats/direct/enroll', { participantUserId: anna.userId })).body;
  for (const one of [eva, anna, eva]) await one.transport.resumeEnrollment(chatId).catch(() => {});
  anna.restart();
  const { fetch } = anna.services;
  // While this holds, requests that name the target chat neither succeed nor fail, which leaves
  // the forward half done.
  let isSilent = true;
  anna.services.fetch = (url, init) =>
    isSilent && String(url).includes(chatId) ? new Promise(() => {}) : fetch(url, init);
  listed = ({ id }) => (id === chatId ? { title: 'Клара', directUserId: clara.userId } : {});
  let window = await openWindow();
  window.open(sourceId);
  await expect.poll(() => window.texts(sourceId)).toEqual([SECRET]);
  const source = window.chats.conversation(sourceId);
  source.forward([source.state.getState().messages[0]!.id], chatId, () => 'Анна').catch(() => {});
  const isNoted = async () => JSON.stringify(await anna.run('get_draft_journal')).includes('"changes":{');
  // Closing earlier could leave nothing in the journal to resume, and Eva's empty history would
  // then prove nothing.
  await expect.poll(isNoted).toBe(true);
  window.close();
  isSilent = false;
  // The title stays, but `directUserId` is now whatever the service itself answers.
  listed = ({ id }) => (id === chatId ? { title: 'Клара' } : {});
  anna.restart();
  window = await openWindow();
  const heard = () => eva.read(chatId).catch(() => []);
  const told = () => window.chats.conversation(sourceId).state.getState().actionError?.title;
  // Either ending stops the wait: an error shown to Anna or a message that reached Eva. Both are
  // then compared together.
  const isOver = async () => !!told() || (await heard()).length > 0;
  await expect.poll(isOver, { timeout: 30_000 }).toBe(true);
  const outcome = [await heard(), told()];
  window.close();
  expect(outcome).toEqual([[], 'Не удалось переслать сообщение в чат «Клара»']);
}, 60_000);
