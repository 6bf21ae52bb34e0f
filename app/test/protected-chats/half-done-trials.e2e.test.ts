/*
 * Ends Anna's application in the middle of deleting, forwarding, reacting or taking files back,
 * and checks through Boris what became of it. Most tests hold requests back or leave them
 * unanswered, so that the work is noted on the device but not finished. After a restart
 * `initialize` and `maintainGroups` have to complete it, or keep it cancelled. The last test goes
 * further and lets the application die at many steps of one forward.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { finishBeforeClosing } from '../../renderer/core/closing';
import { ChatWindow, playPage } from './chat-window';
import type { Installation } from './installation';
import { surviveDeaths } from './many-deaths';
import { trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
let anna: Installation;
let boris: Installation;

beforeAll(async () => {
  playPage();
  vi.spyOn(console, 'info').mockImplementation(() => {});
  world = await World.start();
  [anna, boris] = await world.registerAll('Анна', 'Борис');
});
afterAll(() => world.close());

test('files that their sender takes back stay back, though the application ends before the service has answered', async () => {
  const chatId = await world.createGroup([anna, boris]);
  const file = new File(['не для всех'], 'фото.txt', { type: 'text/plain' });
  const { fetch } = anna.services;
  // A line that is too slow for the file, and for the word that takes it back.
  anna.services.fetch = (url, init) =>
    /attachments|cancel/.test(url)
      ? new Promise((_, refuse) => {
          // An abort is what ends such a request, as with the platform's own fetch. Without this
          // the transport could not get free of an upload it has given up.
          init.signal?.addEventListener('abort', () => refuse(new DOMException('', 'AbortError')));
        })
      : fetch(url, init);
  anna.transport.sendAttachments(chatId, 'ой', [{ file, displayMode: 'file' }]).catch(() => {});
  // Waits until the upload is on record, so there is something to take back.
  await expect.poll(async () => (await anna.run('attachment_uploads')).uploads).toHaveLength(1);
  // Not awaited, because the request that tells the service hangs as well. The second that follows
  // gives the device time to note the wish.
  void anna.transport.cancelPending(chatId);
  await new Promise((resolve) => setTimeout(resolve, 1_000));
  anna.restart();
  await trustOf(anna).initialize();
  await trustOf(anna).maintainGroups();
  // Leaves time for files that were wrongly resumed to arrive; an empty history straight after the
  // start would prove little.
  await new Promise((resolve) => setTimeout(resolve, 2_000));
  expect(await boris.read(chatId)).toEqual([]);
});

/** The service leaves unanswered what the page asks from a moment on. Then the application ends, and starts again on a good line. */
class LastMoments {
  /**
   * Checked when a request begins, so those already on their way are still answered.
   */
  isSilent = false;
  /**
   * Replaced by `endAfter`. A test that took it out beforehand holds the closed window and must
   * read this field again.
   */
  window: ChatWindow;

  constructor(readonly device: Installation) {
    const { fetch } = device.services;
    device.services.fetch = (url, init) => (this.isSilent ? new Promise(() => {}) : fetch(url, init));
    this.window = new ChatWindow(device, 'Анна');
  }

  /**
   * The silence has to begin before the action, or its first requests could still get through.
   * What `begin` starts is not awaited, because it may never settle; one second is left for the
   * device to note it down.
   */
  async endAfter(begin: () => unknown): Promise<void> {
    this.isSilent = true;
    begin();
    await new Promise((resolve) => setTimeout(resolve, 1_000));
    this.window.close();
    this.device.restart();
    await trustOf(this.device).initialize();
    await trustOf(this.device).maintainGroups();
    this.window = new ChatWindow(this.device, 'Анна');
  }
}

test('what is shown as deleted disappears for everybody, though the application ends right after', async () => {
  const chatId = await world.createGroup([anna, boris]);
  const last = new LastMoments(anna);
  const { window } = last;
  await expect.poll(() => window.chats.list.find(chatId)).toBeDefined();
  const conversation = window.open(chatId);
  await window.write(chatId, 'первое');
  await window.write(chatId, 'второе');
  await expect.poll(() => boris.read(chatId)).toEqual(['первое', 'второе']);
  const shown = () => conversation.state.getState().messages;
  // Both messages must have left the outbox before the line goes silent. Otherwise this would test
  // deleting messages that are still unsent.
  await expect.poll(() => shown().every(({ outbox }) => !outbox)).toBe(true);
  await last.endAfter(() => {
    void conversation.deleteMessages(shown().map(({ id }) => id));
    // Checked in the same turn as the call, so the deletion has to show before any answer could
    // come.
    expect(shown().every(({ isDeleted }) => isDeleted)).toBe(true);
  });
  await expect.poll(() => boris.read(chatId), { timeout: 10_000 }).toEqual([]);
  last.window.close();
});

test('chosen messages are all forwarded once, though the application ends in the midst of it', async () => {
  const chatId = await world.createGroup([anna, boris]);
  const targetId = await world.createGroup([anna, boris]);
  for (const text of ['раз', 'два', 'три']) await boris.transport.send(chatId, text);
  const last = new LastMoments(anna);
  const { window } = last;
  await expect.poll(() => window.chats.list.find(targetId)).toBeDefined();
  const conversation = window.open(chatId);
  await expect.poll(() => window.texts(chatId)).toEqual(['раз', 'два', 'три']);
  const ids = conversation.state.getState().messages.map(({ id }) => id);
  // The first message is forwarded completely on a good line, the other two during the silence.
  // Resuming must add those two and not repeat the first.
  await conversation.forward([ids[0]!], targetId, () => 'Борис');
  await last.endAfter(() => {
    conversation.forward(ids.slice(1), targetId, () => 'Борис').catch(() => {});
  });
  await expect.poll(() => boris.read(targetId), { timeout: 10_000 }).toEqual(['раз', 'два', 'три']);
  last.window.close();
});

test('a reaction of the last moment goes out before the application closes', async () => {
  const chatId = await world.createGroup([anna, boris]);
  await boris.transport.send(chatId, 'ура');
  const { fetch } = anna.services;
  anna.services.fetch = async (url, init) => {
    // Slows each request by 30 ms, so the reaction is still on its way when closing begins.
    await new Promise((resolve) => setTimeout(resolve, 30));
    return fetch(url, init);
  };
  const window = new ChatWindow(anna, 'Анна');
  await expect.poll(() => window.chats.list.find(chatId)).toBeDefined();
  const conversation = window.open(chatId);
  await expect.poll(() => window.texts(chatId)).toEqual(['ура']);
  void conversation.toggleReaction(conversation.state.getState().messages[0]!.id, '👍');
  // The reaction was not awaited above, so this call has to wait for it. The window is closed only
  // afterwards.
  await finishBeforeClosing();
  window.close();
  anna.restart();
  expect(await boris.transport.history(chatId)).toMatchObject([{ reactionUsers: { '👍': [anna.userId] } }]);
});

/**
 * The steps at which the application may die: uploading file content, posting events or
 * attachments, and the operations of the store that note an upload, a send or a draft.
 */
const FORWARDING =
  /^PUT .*attachments|^POST .*(?:events|attachments)$|^core\.(?:attachment_upload|prepare_send|ack_send|set_draft)/;

test('forwarded files arrive once, whatever step the application dies of', async () => {
  const chatId = await world.createGroup([anna, boris]);
  const targetId = await world.createGroup([anna, boris]);
  for (const text of ['раз', 'два']) {
    const file = new File([text], `${text}.txt`, { type: 'text/plain' });
    await boris.transport.sendAttachments(chatId, text, [{ file, displayMode: 'file' }]);
  }
  // Brings Anna into the target group first, so the deaths fall into the forwarding and not into
  // her joining.
  await anna.read(targetId);
  const ids = (await anna.transport.history(chatId)).map(({ messageId }) => messageId);
  let window: ChatWindow | undefined;
  let isBegun = false;
  // The work is written to be run again after a death: it closes the window left over from the run
  // before and opens a new one.
  const { deaths } = await surviveDeaths(anna, FORWARDING, async () => {
    window?.close();
    const current = new ChatWindow(anna, 'Анна');
    window = current;
    if (!isBegun) {
      await expect.poll(() => current.chats.list.find(targetId)).toBeDefined();
      current.open(chatId);
      await expect.poll(() => current.texts(chatId)).toHaveLength(2);
      // Set before the forward is asked for. A death during it then leads to a run that merely
      // opens a window, and the application has to finish from its own notes; asking twice would
      // rightly give doubled files.
      isBegun = true;
      await current.chats.conversation(chatId).forward(ids, targetId, () => 'Борис');
    }
    await expect.poll(() => boris.read(targetId), { timeout: 20_000 }).toHaveLength(2);
  });
  // At least six deaths are required, so the test can't pass because the pattern has stopped
  // matching the steps.
  expect(deaths.length).toBeGreaterThan(5);
  window?.close();
  await anna.read(targetId);
  // Compares the texts themselves, so a doubled, missing or misplaced file fails.
  expect(await boris.read(targetId)).toEqual(['раз', 'два']);
});
