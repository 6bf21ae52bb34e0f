/*
 * Runs one scenario against a started World while the answer to the chat list is rewritten on its
 * way to the client. The global fetch is wrapped before each test and asks `listed` about every
 * chat at every refresh, so a test can tell a lie for one refresh and the truth for the next. The
 * window opened last is kept in `window`: the helpers write through it, so one has to be open
 * before they are called, and it is closed after each test.
 */
import type { Chat } from '@nadri/api-client';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { ChatWindow, playPage } from './chat-window';
import type { Installation } from './installation';
import { World } from './world';

let world: World;
let anna: Installation;
let clara: Installation;
let eva: Installation;
/** What the service says of chats in its list. */
let listed: (chat: Chat) => Partial<Chat> | null;
let window: ChatWindow | undefined;

beforeAll(async () => {
  world = await World.start();
});
afterAll(() => world.close());

beforeEach(async () => {
  playPage();
  listed = () => ({});
  // Taken before the spy takes its place: a call of the global function inside the mock would end
  // in the mock again.
  const { fetch } = globalThis;
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    const answer = await fetch(url, init);
    // The path has to match exactly, so a request such as `/chats/<id>/messages` gets its answer
    // untouched.
    if (new URL(String(url)).pathname !== '/chats') return answer;
    const { chats } = (await answer.json()) as { chats: Chat[] };
    const told = chats.flatMap((chat) => {
      // An empty object is truthy and leaves the chat as it is, while null takes it out of the
      // list.
      const lie = listed(chat);
      return lie ? { ...chat, ...lie } : [];
    });
    return Response.json({ chats: told });
  });
  [anna, clara, eva] = await world.registerAll('Анна', 'Клара', 'Ева');
});
afterEach(() => {
  window?.close();
  window = undefined;
  vi.restoreAllMocks();
});

const chats = () => world.service.service.chats;

async function openWindow(device: Installation): Promise<ChatWindow> {
  const opened = new ChatWindow(device, 'Анна');
  window = opened;
  // Set before the refresh, so that a question asked during it already goes to the list of this
  // window.
  device.services.partnerOf = (...asked) => opened.chats.list.partnerOf(...asked);
  await opened.chats.list.refresh();
  return opened;
}

/** The text has left, or it has been refused. */
async function isOver(device: Installation, text: string): Promise<void> {
  const state = async () =>
    (await device.run('outbox_list'))['items'].find((item: { text: string }) => item.text === text)?.state;
  // An entry that is not in the outbox yet gives undefined, which matches nothing, so the polling
  // goes on. A refusal ends the wait just as well, so whoever needs the delivery has to check it
  // separately.
  await expect.poll(state, { timeout: 30_000 }).toMatch(/error|accepted/);
}

async function writeFirst(text: string): Promise<void> {
  const composer = window!.chats.composer({ person: { userId: clara.userId, displayName: 'Клара' } });
  composer.change({ text });
  await composer.submit();
  await isOver(anna, text);
}

test('a plain chat that is once listed as one with somebody else can be written in after the next start', async () => {
  await openWindow(anna);
  await writeFirst('привет, Клара');
  const { id: plainId } = chats().create('direct', 'legacy_plain', [
    { userId: anna.userId, role: 'member' },
    { userId: eva.userId, role: 'member' },
  ]);
  listed = ({ id }) => (id === plainId ? { directUserId: clara.userId } : {});
  await window!.chats.list.refresh();
  // The lie lasts for exactly one refresh. The list is true again before the restart, so only what
  // the device kept from that refresh can still mislead it.
  listed = () => ({});
  window!.close();
  anna.restart();
  await openWindow(anna);
  window!.open(plainId);
  await window!.write(plainId, 'привет, Ева');
  await isOver(anna, 'привет, Ева');
  // Asked of the service itself, because `isOver` is also content with an error.
  const { body } = await anna.client.get(`/chats/${plainId}/messages`);
  expect(JSON.stringify(body)).toContain('привет, Ева');
});
