import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Message } from '../../renderer/content/message';
import { ChatWindow, playPage } from './chat-window';
import { stopAt } from './interrupt';
import { World } from './world';

let world: World;
let anna: ChatWindow;
let boris: ChatWindow;
let chatId: string;
/** To the service, for each of Anna's requests. */
let wayMs = 0;

beforeAll(async () => {
  playPage();
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  world = await World.start();
  const [first, second] = await world.registerAll('Анна', 'Борис');
  const { fetch } = first.services;
  first.services.fetch = async (url, init) => {
    await new Promise((resolve) => setTimeout(resolve, wayMs));
    return fetch(url, init);
  };
  anna = new ChatWindow(first, 'Анна');
  boris = new ChatWindow(second, 'Борис');
  chatId = await world.createGroup([first, second]);
  await second.read(chatId);
  anna.open(chatId);
  boris.open(chatId);
  await anna.write(chatId, 'начало');
  await vi.waitFor(() => expect(boris.texts(chatId)).toContain('начало'));
});
afterAll(async () => {
  anna.close();
  boris.close();
  await world.close();
});

const fileOf = (text: string) => ({ file: new File([text], `${text}.txt`), displayMode: 'file' as const });

test('a text that is deleted before it is out takes no files of its chat with it', async () => {
  const put = stopAt(anna.device, /^before PUT /);
  const sending = anna.device.transport.sendAttachments(chatId, 'видео', [fileOf('видео')], {
    messageId: crypto.randomUUID(),
  });
  sending.catch(() => {});
  await put.reached;

  const faults = world.service.faults!;
  faults.add({ method: 'POST', path: '/events$', status: 503, times: 1_000 });
  await anna.write(chatId, 'опечатко');
  const conversation = anna.chats.conversation(chatId);
  const unsent = () => conversation.state.getState().messages.find(({ text }) => text === 'опечатко');
  await expect.poll(() => unsent()?.outbox?.state).toBe('error');
  const deleting = conversation.discardUnsent(unsent()!);
  await new Promise((resolve) => setTimeout(resolve, 500));
  faults.clear();
  put.goOn();
  await deleting;
  expect(anna.chats.composer({ chatId }).state.getState().text).toBe('опечатко');
  await expect.poll(() => boris.texts(chatId), { timeout: 10_000 }).toContain('видео');
  expect(boris.texts(chatId)).not.toContain('опечатко');
});

/** Sends a voice note and gives for how long it was nowhere on the screen until it was listed. */
async function timeGone(id: string, meanwhile: () => Promise<unknown> = async () => {}): Promise<number> {
  const composer = anna.chats.composer({ chatId: id });
  const { state } = anna.chats.conversation(id);
  const isVoice = ({ attachments }: Message) => attachments?.some(({ type }) => type === 'voice');
  const isListed = () => state.getState().messages.some(isVoice);
  const file = new File(['звук'], 'voice.webm', { type: 'audio/webm' });
  composer.sendVoiceNote({ file, duration: 3, waveform: [0.5] });
  void meanwhile();
  let gone = 0;
  let lookedAt = performance.now();
  await vi.waitFor(
    () => {
      const now = performance.now();
      if (!isListed() && composer.state.getState().voiceNotes.length === 0) gone += now - lookedAt;
      lookedAt = now;
      expect([isListed(), composer.state.getState().voiceNotes.length]).toEqual([true, 0]);
    },
    { timeout: 30_000, interval: 5 },
  );
  return gone;
}

test('a voice note is never gone between its sending and the list', async () => {
  wayMs = 300;
  const gone = await timeGone(chatId);
  wayMs = 0;
  expect(gone).toBeLessThan(50);
});

test('a voice note of a plain chat stays until the chat can be read again', async () => {
  const group = { title: 'Открыто', participantIds: [boris.device.userId], cryptoMode: 'legacy_plain' };
  const { chatId: plainId } = (await anna.device.client.post('/chats/group', group)).body;
  await vi.waitFor(() => expect(anna.chats.list.find(plainId)).toBeDefined());
  const conversation = anna.open(plainId);
  await vi.waitFor(() => expect(conversation.state.getState().loaded).toBe(true));
  const faults = world.service.faults!;
  faults.add({ method: 'GET', path: `${plainId}/messages`, status: 503, times: 1_000 });
  // The socket is cut, and nobody has noticed yet.
  (anna as unknown as { realtime: { disconnect(): void } }).realtime.disconnect();
  const gone = await timeGone(plainId, async () => {
    await new Promise((resolve) => setTimeout(resolve, 3_000));
    faults.clear();
    await conversation.refresh();
  });
  expect(gone).toBeLessThan(50);
});

test('interrupted files of one chat go out though the service never answers those of another', async () => {
  const { device } = anna;
  const otherId = await world.createGroup([device, boris.device]);
  await boris.device.read(otherId);
  const { fetch } = device.services;
  device.services.fetch = async (url, init) => {
    if (init.method === 'PUT') throw new TypeError('fetch failed');
    return fetch(url, init);
  };
  for (const id of [chatId, otherId]) {
    // 30 MB would keep the others for an hour.
    const file = new File([new Uint8Array(1_000_000)], 'запись');
    const items = [{ file, displayMode: 'file' as const }];
    const sending = device.transport.sendAttachments(id, 'после обрыва', items);
    await expect(sending).rejects.toThrow();
  }
  device.services.fetch = async (url, init) => {
    if (init.method === 'PUT' && url.includes(chatId)) return new Promise(() => {});
    return fetch(url, init);
  };
  // As the application does it by itself, while its user reads somewhere else.
  const thirdId = await world.createGroup([device, boris.device]);
  await device.transport.history(thirdId);
  const texts = () => boris.device.read(otherId);
  await expect.poll(texts, { timeout: 75_000, interval: 1_000 }).toContain('после обрыва');
});
