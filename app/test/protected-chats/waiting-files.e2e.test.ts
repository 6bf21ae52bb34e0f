/*
 * Files that are interrupted, resumed or taken back must reach the other side once and in order,
 * or not at all. The tests cut connections or halt the device at a named step, start a competing
 * action, release the step and compare what the sender is told with what Boris reads. World and
 * windows are shared, and some tests put a new window in Anna's place; most create a group of
 * their own, so that leftovers elsewhere don't count.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { finishBeforeClosing } from '../../renderer/core/closing';
import { userErrorMessage } from '../../renderer/core/user-error-message';
import { waitForCryptoQuiet } from '../../renderer/e2ee/crypto-activity';
import { CryptoTransport } from '../../renderer/e2ee/crypto-transport';
import { ChatWindow, playPage } from './chat-window';
import { Gate } from './gate';
import { breakOff, interrupt, stopAt } from './interrupt';
import { signIn, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
let anna: ChatWindow;
let boris: ChatWindow;
let chatId: string;

beforeAll(async () => {
  playPage();
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  world = await World.start();
  const [first, second] = await world.registerAll('Анна', 'Борис');
  anna = new ChatWindow(first, 'Анна');
  boris = new ChatWindow(second, 'Борис');
  chatId = await world.createGroup([first, second]);
  await second.read(chatId);
  anna.open(chatId);
  boris.open(chatId);
  await anna.write(chatId, 'начало');
  await vi.waitFor(() => expect(boris.texts(chatId)).toContain('начало'));
});
// Tests may have replaced anna, so this closes the current window. Those before it were closed
// when they were replaced.
afterAll(async () => {
  anna.close();
  boris.close();
  await world.close();
});

/**
 * The file's name follows from its text: 'фото' becomes 'фото.txt', which later tests use to
 * recognise it.
 */
const fileOf = (text: string) => ({ file: new File([text], `${text}.txt`), displayMode: 'file' as const });

test('a text that is deleted before it is out takes no files of its chat with it', async () => {
  const put = stopAt(anna.device, /^before PUT /);
  const sending = anna.device.transport.sendAttachments(chatId, 'видео', [fileOf('видео')], {
    messageId: crypto.randomUUID(),
  });
  // Nothing awaits this promise, so a failure would otherwise surface as an unhandled rejection.
  sending.catch(() => {});
  await put.reached;

  const faults = world.service.faults!;
  // A thousand refusals outlast the retries made during the test, so the text stays in the outbox
  // until faults.clear().
  faults.add({ method: 'POST', path: '/events$', status: 503, times: 1_000 });
  await anna.write(chatId, 'опечатко');
  const conversation = anna.chats.conversation(chatId);
  const unsent = () => conversation.state.getState().messages.find(({ text }) => text === 'опечатко');
  await expect.poll(() => unsent()?.outbox?.state).toBe('error');
  const deleting = conversation.discardUnsent(unsent()!);
  // Gives the deletion time to get under way while the upload is still held and the service still
  // refuses messages.
  await new Promise((resolve) => setTimeout(resolve, 500));
  faults.clear();
  put.goOn();
  await deleting;
  // The deleted text returns to the composer for correction.
  expect(anna.chats.composer({ chatId }).state.getState().text).toBe('опечатко');
  await expect.poll(() => boris.texts(chatId), { timeout: 10_000 }).toContain('видео');
  expect(boris.texts(chatId)).not.toContain('опечатко');
});

test('interrupted files of one chat go out though the service never answers those of another', async () => {
  const { device } = anna;
  const otherId = await world.createGroup([device, boris.device]);
  await boris.device.read(otherId);
  const { fetch } = device.services;
  device.services.fetch = async (url, init) => {
    // Fails as fetch does without a connection, and only for uploads, so both chats are left with
    // an interrupted file.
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
  device.services.fetch = fetch;
  const thirdId = await world.createGroup([device, boris.device]);
  // Only reached is taken from the stop, so nothing ever releases this upload. It plays the
  // service that never answers.
  const { reached } = stopAt(device, new RegExp(`^before PUT .*${chatId}`));
  // The timers are replaced before the files are resumed, so that timeouts set from here on obey
  // the jump of 60 seconds below. They also advance with real time, which keeps short delays
  // working.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  // As the application does it by itself, while its user reads somewhere else.
  await device.transport.history(thirdId);
  await reached;
  vi.advanceTimersByTime(60_000);
  await expect.poll(() => boris.device.read(otherId)).toContain('после обрыва');
  vi.useRealTimers();
});

test('files that are cancelled while they are sent anew stay here, and so does what waits behind them', async () => {
  const { device } = anna;
  const id = await world.createGroup([device, boris.device]);
  const reconnect = breakOff(device, /\/attachments\/[^/]+$/);
  await expect(device.transport.sendAttachments(id, 'не тому', [fileOf('письмо')])).rejects.toThrow();
  reconnect();
  const put = stopAt(device, /^before PUT /);
  // Two transports open the chat together, and both come upon the same interrupted files.
  const opening = [device.transport.history(id), device.open(CryptoTransport).history(id)];
  await put.reached;
  const details = { messageId: crypto.randomUUID() };
  // Both outcomes become a text, so the rejection is handled at once and can be compared later.
  const waiting = device.transport
    .sendAttachments(id, 'и это', [fileOf('голос')], details)
    .then(() => 'отправлено', userErrorMessage);
  // Without a message id the cancellation covers all that waits in the chat, including the files
  // just queued.
  const cancelling = device.open(CryptoTransport).cancelPending(id);
  // A slow store takes longer to find them.
  await new Promise((resolve) => setTimeout(resolve, 500));
  put.goOn();
  expect(await cancelling).toBe('cancelled');
  // Nor does anything tell of a failure.
  expect((await Promise.all(opening)).map(({ failure }) => failure)).toEqual([undefined, undefined]);
  expect(await waiting).toMatch('Отправка прервана.');
  expect(await boris.device.read(id)).toEqual([]);
});

test('files that are taken back right before closing are forgotten, unless they may have arrived', async () => {
  // Nothing else reads there.
  const device = await world.register('Клара');
  const id = await world.createGroup([device, boris.device]);
  const send = (text: string) => device.transport.sendAttachments(id, text, [fileOf(text)]);
  const reconnect = breakOff(device, /\/events$/, true);
  await expect(send('уже там')).rejects.toThrow();
  reconnect();
  // The message had reached the service although its send failed. It can't be taken back, so the
  // answer is 'accepted' and it stays readable.
  expect(await device.transport.cancelPending(id)).toBe('accepted');
  expect(await device.read(id)).toEqual(['уже там']);

  const put = stopAt(device, /^before PUT /);
  send('не тому').catch(() => {});
  await put.reached;
  // Large files take long to be read, and the upload isn't answered. Closing waits for neither.
  stopAt(device, /^before core\.attachment_upload_get$/);
  // Not awaited, because two steps are held for good: the upload and the read of the stored file.
  // What closing waits for must be enough to make the cancellation last.
  void device.transport.cancelPending(id);
  await finishBeforeClosing();
  device.restart();
  // Reading the chat after the restart would resume files that were still stored as unsent.
  await device.read(id);
  expect(await boris.device.read(id)).toEqual(['уже там']);
});

test('whoever presses twice to take files back is told of no failure', async () => {
  const { device } = anna;
  const id = await world.createGroup([device, boris.device]);
  const reconnect = breakOff(device, /\/attachments\/[^/]+$/);
  await expect(device.transport.sendAttachments(id, 'не тому', [fileOf('письмо')])).rejects.toThrow();
  reconnect();
  // The first cancellation has looked up the status and halts before using it. The second one then
  // finishes, which leaves the first with outdated knowledge.
  const { reached, goOn } = stopAt(device, /^after core\.attachment_upload_status$/);
  const first = device.transport.cancelPending(id);
  await reached;
  expect(await device.transport.cancelPending(id)).toBe('cancelled');
  goOn();
  expect(await first).toBe('cancelled');
});

test('files count as taken back although the service refuses to hear of it', async () => {
  const { device } = anna;
  const id = await world.createGroup([device, boris.device]);
  const reconnect = breakOff(device, /\/attachments\/[^/]+$/);
  await expect(device.transport.sendAttachments(id, 'не тому', [fileOf('письмо')])).rejects.toThrow();
  reconnect();
  // The refusal hits the cancellation once. The user's answer must not depend on it.
  world.service.faults!.add({ method: 'POST', path: '/cancel$', status: 426, times: 1 });
  expect(await device.transport.cancelPending(id)).toBe('cancelled');
});

/**
 * Each pair holds the request that fails first and the step at which the next send is halted: the
 * upload here, the message that follows it below.
 */
const FILE = [/\/attachments\/[^/]+$/, /^before PUT /] as const;
const MESSAGE = [/\/events$/, /^before POST .*\/events$/] as const;

test.each([
  ['on their way up', 'alone', FILE],
  ['with their message', 'alone', MESSAGE],
  ['on their way up', 'with those that wait behind them', FILE],
])('files that were interrupted %s are taken back %s', async (_, extent, [lost, moment]) => {
  const { device } = anna;
  const id = await world.createGroup([device, boris.device]);
  await boris.device.read(id);
  const send = (text: string, messageId: string) =>
    device.transport.sendAttachments(id, text, [fileOf(text)], { messageId });
  const first = crypto.randomUUID();
  const reconnect = breakOff(device, lost);
  await expect(send('фото', first)).rejects.toThrow();
  reconnect();
  const { reached, goOn } = stopAt(device, moment);
  const second = send('голос', crypto.randomUUID()).then(() => 'отправлено', userErrorMessage);
  await reached;
  const isAlone = extent === 'alone';
  // With an id only the interrupted message is cancelled and 'голос' arrives. Without one both are
  // dropped and Boris reads nothing.
  const cancelling = device.open(CryptoTransport).cancelPending(id, isAlone ? first : undefined);
  // The cancellation has to be under way before the send is released, or it might find nothing
  // left to cancel.
  await new Promise((resolve) => setTimeout(resolve, 300));
  goOn();
  expect(await cancelling).toBe('cancelled');
  expect(await second).toMatch(isAlone ? 'отправлено' : 'Отправка прервана.');
  expect(await boris.device.read(id)).toEqual(isAlone ? ['голос'] : []);
});

test('files that are sent again while the service still hears of their cancellation go out', async () => {
  const { device } = anna;
  const id = await world.createGroup([device, boris.device]);
  const messageId = crypto.randomUUID();
  // Both calls use the same messageId, so the late cancellation and the new send concern the same
  // message.
  const send = () => device.transport.sendAttachments(id, 'всё же', [fileOf('фото')], { messageId });
  const reconnect = breakOff(device, /\/attachments\/[^/]+$/);
  await expect(send()).rejects.toThrow();
  reconnect();
  // The cancellation is held just before the service hears of it, and the new send starts in that
  // gap.
  const { reached, goOn } = stopAt(device, /^before POST .*\/cancel$/);
  const cancelling = device.open(CryptoTransport).cancelPending(id);
  await reached;
  const sending = send();
  await new Promise((resolve) => setTimeout(resolve, 300));
  goOn();
  expect(await cancelling).toBe('cancelled');
  await sending;
  // The cancellation is reported as done, yet it must not take the newer send with it.
  expect(await boris.device.read(id)).toEqual(['всё же']);
});

/** Speaks twice, and sends a photo while the first voice note still goes up. */
async function sendInARow() {
  const { device } = anna;
  const id = await world.createGroup([device, boris.device]);
  // Limited to this group, so that files resumed in other chats can't trigger the stop.
  const put = stopAt(device, new RegExp(`^before PUT .*${id}`));
  anna.close();
  anna = new ChatWindow(device, 'Анна');
  const composer = anna.chats.composer({ chatId: id });
  const speak = (text: string) =>
    composer.sendVoiceNote({ file: fileOf(text).file, duration: 1, waveform: [1] });
  speak('первое');
  await put.reached;
  // Neither note is awaited. The second note and the photo are queued while the first upload is
  // held, which is what puts their order to the test.
  speak('второе');
  composer.addFiles([fileOf('фото').file]);
  const sending = composer.sendAttachments(true);
  const arrived = async () => {
    // Messages are told apart by the name of their first attachment.
    const messages = await boris.device.transport.history(id);
    return messages.map(({ attachments }) => attachments?.[0]?.originalName);
  };
  return { composer, put, sending, arrived };
}

test('voice notes and photos arrive in the order in which they were sent', async () => {
  const { put, sending, arrived } = await sendInARow();
  put.goOn();
  await sending;
  await expect.poll(arrived).toHaveLength(3);
  expect(await arrived()).toEqual(['первое.txt', 'второе.txt', 'фото.txt']);
});

test('voice notes that are taken back with all of their chat can still be sent', async () => {
  const { composer, put, sending, arrived } = await sendInARow();
  const cancelling = composer.cancelPendingSend();
  put.goOn();
  await Promise.all([cancelling, sending]);
  const notes = () => composer.state.getState().voiceNotes;
  // Both notes stay in the composer, marked as failed, while the photo isn't among them.
  await expect.poll(() => notes().filter(({ error }) => error)).toHaveLength(2);
  expect(await arrived()).toEqual([]);
  composer.discardVoiceNote(notes()[0]!.id);
  // The list is read anew: after the first note is discarded, index 0 is the second one, so only
  // 'второе.txt' arrives.
  composer.retryVoiceNote(notes()[0]!.id);
  await expect.poll(arrived).toEqual(['второе.txt']);
});

test('a voice note that is discarded after a lost answer is gone for everybody', async () => {
  const { device } = anna;
  const id = await world.createGroup([device, boris.device]);
  // The error comes after the POST, so the message is there for Boris while Anna's composer counts
  // it as failed.
  interrupt(device, new RegExp(`^after POST .*${id}/events$`), async () => {
    throw new TypeError('fetch failed');
  });
  anna.close();
  anna = new ChatWindow(device, 'Анна');
  const composer = anna.chats.composer({ chatId: id });
  composer.sendVoiceNote({ file: fileOf('не то').file, duration: 1, waveform: [1] });
  const failed = () => composer.state.getState().voiceNotes.find(({ error }) => error);
  await expect.poll(failed).toBeDefined();
  const arrived = async () => (await boris.device.transport.history(id)).map(({ deletedAt }) => !!deletedAt);
  expect(await arrived()).toEqual([false]);
  composer.discardVoiceNote(failed()!.id);
  // The message still exists but is marked as deleted: false becomes true, and the list keeps its
  // one entry.
  await expect.poll(arrived).toEqual([true]);
  await anna.chats.allSent([id]);
});

test('while files go up, a new phone that wants to connect is shown', async () => {
  const { device } = anna;
  const id = await world.createGroup([device, boris.device]);
  const put = stopAt(device, new RegExp(`^before PUT .*${id}`));
  anna.close();
  anna = new ChatWindow(device, 'Анна');
  const composer = anna.chats.composer({ chatId: id });
  composer.addFiles([fileOf('видео').file]);
  const sending = composer.sendAttachments(true);
  await put.reached;
  const phone = await signIn(world, device);
  const request = await trustOf(phone).createTransfer();
  // The gate is given the wait for quiet encryption work, and the held upload must not keep it
  // from showing the request.
  const gate = new Gate(device, (isOver) => waitForCryptoQuiet(device.userId, isOver));
  await expect.poll(() => gate.state.incomingRequest).toMatchObject({ id: request.id });
  gate.stop();
  // The upload is released only after the request has been shown, which proves that the gate
  // didn't wait for its end.
  put.goOn();
  await sending;
  expect(await boris.device.read(id)).toHaveLength(1);
});
