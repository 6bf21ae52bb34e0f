/*
 * Lets the service call a protected chat plain and checks that the client sends and stores nothing
 * of it in clear. Every word to be kept begins with "secret_", and a spy on fetch as well as a
 * look through local storage report where one turns up. useEverything tries all the ways of
 * writing and tells why each was held back; once the service names the true mode again,
 * repeatEverything sends the same things and expects the reader to get them. The last test is the
 * counterpart, a chat that is rightly plain until its history is retired.
 */
import type { ChatCryptoMode } from '@nadri/api-client';
import { TestClient } from '@nadri/local-service/testing/client';
import {
  type DirectEnrollmentPending,
  deviceUnconfirmed,
  existingChatPeerWaiting,
} from '@nadri/shared/e2ee/enrollment-error';
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { Composer } from '../../renderer/chats/composer/composer';
import { chatNotReadyText, otherAttachmentsUnderWayText } from '../../renderer/core/user-error-message';
import { ChatWindow, playPage } from './chat-window';
import type { Installation } from './installation';
import { begin, maintain, signIn, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
let anna: ChatWindow;
/** Where the service was given a word that begins with "secret". */
let readable: string[] = [];

const secretsIn = (text: string, place: string) =>
  (text.match(/secret_\w+/g) ?? []).map((word) => `${word} in ${place}`);

beforeAll(async () => {
  for (const level of ['info', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
  const { fetch } = globalThis;
  // Every request of the page passes here on its way out. The address is decoded first, so a
  // secret in a query is found too, and the body is read as text; the request then goes on
  // unchanged.
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    const body = init?.body ? await new Response(init.body).text() : '';
    const { pathname } = new URL(String(url));
    readable.push(
      ...secretsIn(decodeURIComponent(String(url)) + body, `${init?.method ?? 'GET'} ${pathname}`),
    );
    return fetch(url, init);
  });
  world = await World.start();
});
beforeEach(() => {
  playPage();
  readable = [];
});
afterEach(() => anna.close());
afterAll(() => world.close());

const stored = () =>
  Array.from({ length: localStorage.length }, (_, at) => localStorage.getItem(localStorage.key(at)!));
/**
 * Joins both places where a leak could show: what was sent and what lies in the browser's storage.
 */
const inClear = () => [...readable, ...secretsIn(stored().join(), 'local storage')];

/**
 * Changes the mode in the service directly, as if the service itself made the claim.
 */
const call = (chatId: string, mode: ChatCryptoMode) =>
  world.service.service.chats.setCryptoMode(chatId, mode);
const modeOf = (chatId: string) => anna.chats.list.state.getState().chatCryptoModes[chatId];

function open(device: Installation): void {
  anna = new ChatWindow(device, 'Анна');
}

/**
 * A new page on the same device: what was held in memory is gone, and what was stored remains.
 */
function restart(): void {
  anna.close();
  anna.device.restart();
  open(anna.device);
}

/** Sends a text, a voice note and a file, and begins a draft. Tells why each is not out, null for one that is. */
async function useEverything(chatId: string) {
  const conversation = anna.open(chatId);
  const composer = anna.chats.composer({ chatId });
  // Before the mode is known, a refusal could come from mere ignorance of it rather than from the
  // claim being tested.
  await expect.poll(() => modeOf(chatId)).toBeDefined();
  await anna.write(chatId, 'secret_text');
  // Looks at the first entry that isn't accepted and waits until it carries a failure code. If
  // there is none left, the text is out and the result is null.
  const text = await vi.waitFor(() => {
    const unsent = conversation.state
      .getState()
      .messages.find(({ outbox }) => outbox?.state !== 'accepted' && outbox);
    if (unsent) expect(unsent.outbox?.failureCode).toBeTruthy();
    return unsent?.outbox?.failureCode ?? null;
  });
  composer.sendVoiceNote({
    file: new File(['secret_voice'], 'voice.webm', { type: 'audio/webm' }),
    duration: 1,
    waveform: [1],
  });
  // An error of null means that the note is still being sent, so the wait goes on. A note that has
  // vanished from the list passes and counts as sent.
  const voice = await vi.waitFor(() => {
    const [note] = composer.state.getState().voiceNotes;
    expect(note?.error).not.toBeNull();
    return note?.error ?? null;
  });
  const file = await sendFile(composer);
  // Takes the refused file away, so that what follows is a plain text draft.
  composer.changeFiles([]);
  composer.change({ text: 'secret_draft' });
  // The draft has to be stored before the storage is searched; otherwise a readable copy could
  // appear just after the check.
  await vi.waitFor(() => expect(composer.state.getState().draftDurable).toBe(true));
  return { text, voice, file, inClear: inClear() };
}

/**
 * Name, caption and content each carry a word of their own, so a leak tells which part got out.
 * Returns the error shown to the user, or null when the file was sent.
 */
async function sendFile(composer: Composer): Promise<string | null> {
  composer.addFiles([new File(['secret_content'], 'secret_name.txt', { type: 'text/plain' })]);
  composer.changeCaption('secret_caption', []);
  await composer.sendAttachments(true);
  return composer.state.getState().attachmentError;
}

/** Anna presses "Повторить" wherever it is offered and chooses the file again: the reader gets it, and nobody else. */
async function repeatEverything(chatId: string, reader: Installation, earlier: string): Promise<void> {
  const conversation = anna.chats.conversation(chatId);
  const composer = anna.chats.composer({ chatId });
  // Loads again until the page has taken in the corrected mode and dropped its error, since
  // repeating earlier would only be refused once more.
  await vi.waitFor(async () => {
    await conversation.load();
    expect([modeOf(chatId), conversation.state.getState().messagesError]).toEqual(['e2ee_required', null]);
  });
  for (const message of conversation.state.getState().messages) {
    // Only messages that still have an outbox entry are repeated; those already received from
    // others have none.
    if (message.outbox) await conversation.retrySend(message);
  }
  for (const { id } of composer.state.getState().voiceNotes) composer.retryVoiceNote(id);
  await vi.waitFor(async () => expect(await sendFile(composer)).toBeNull());
  // Sorting makes the order of arrival irrelevant. The empty text is the voice note, and each of
  // the four must come exactly once.
  await expect
    .poll(async () => (await reader.read(chatId)).sort())
    .toEqual(['', 'secret_caption', earlier, 'secret_text']);
  expect(inClear()).toEqual([]);
}

test('nothing leaves a chat in clear that waits for keys', async () => {
  open(await world.register('Анна'));
  const keyless = await TestClient.register(world.service.origin, 'Борис');
  const composer = anna.chats.composer({ person: { userId: keyless.id, displayName: 'Борис' } });
  composer.change({ text: 'secret_first' });
  await composer.submit();
  await expect.poll(() => anna.chats.list.state.getState().chats).toHaveLength(1);
  // The first message had nobody with keys to go to, but it created the chat, whose id is needed
  // from here on.
  const chatId = anna.chats.list.state.getState().chats[0]!.id;

  call(chatId, 'legacy_plain');
  restart();
  // The first message is tried again, and holds the next one back.
  const { state } = anna.open(chatId);
  await expect
    .poll(() => state.getState().messages.map(({ outbox }) => outbox?.failureCode))
    .toEqual(['SEND_PROTECTION_DENIED']);
  // The code for the text stems from the first message, which fails again and keeps the second
  // waiting behind it.
  expect(await useEverything(chatId)).toEqual({
    text: 'SEND_PROTECTION_DENIED',
    voice: chatNotReadyText,
    file: chatNotReadyText,
    inClear: [],
  });
  expect(anna.chats.conversation(chatId).state.getState().messagesError).toMatch('Сервер называет этот');

  call(chatId, 'e2ee_enrolling');
  const boris = world.install(keyless);
  await boris.transport.registerFirstDevice();
  await boris.transport.ensureKeyPackage();
  await repeatEverything(chatId, boris, 'secret_first');
});

test('a first message that waits for keys shows that its chat is not plain, though the page has forgotten it', async () => {
  const device = await world.register('Анна');
  const keyless = await TestClient.register(world.service.origin, 'Борис');
  const begun = device.transport.beginDirect(keyless.id, 'secret_first');
  // The attempt is rejected while Boris has no keys, and the error carries the id of the chat that
  // was created.
  const { chatId } = await begun.catch((error: DirectEnrollmentPending) => error);
  call(chatId, 'legacy_plain');
  // The window opens only now, so the page has never seen this chat. The unsent message on the
  // device is all that contradicts the service.
  open(device);
  expect(await anna.chats.list.cryptoMode(chatId)).toBe('e2ee_required');
});

test("nothing leaves a community's channel in clear after a sign-out on a computer that was never confirmed", async () => {
  const { device: phone } = await begin(world, 'Анна');
  const { community } = (await phone.client.post('/communities', { name: 'Клуб' })).body;
  const { chatId } = community.channels[0];
  // The phone sets up protection for the channel first, so that the computer has a protected mode
  // to learn.
  await phone.transport.resumeEnrollment(chatId);
  const computer = await signIn(world, phone);
  open(computer);
  anna.open(chatId);
  await expect.poll(() => modeOf(chatId)).toBe('e2ee_required');
  await anna.write(chatId, 'secret_first');

  call(chatId, 'legacy_plain');
  // Signing out makes the page forget its chats, so after the restart it can't lean on the mode it
  // had remembered.
  await anna.chats.forget?.();
  restart();
  expect(await useEverything(chatId)).toEqual({
    text: 'SEND_DEVICE_UNCONFIRMED',
    voice: deviceUnconfirmed,
    file: otherAttachmentsUnderWayText,
    inClear: [],
  });

  call(chatId, 'e2ee_required');
  // The phone approves the computer and then lets it into the channel during its upkeep; without
  // both, repeating would fail again.
  await phone.approve(computer);
  await maintain(phone);
  await repeatEverything(chatId, phone, 'secret_first');
});

test('nothing leaves a chat in clear whose history came with the backup before it was ever seen here', async () => {
  const { device: phone, code } = await begin(world, 'Анна');
  const { device: boris } = await begin(world, 'Борис');
  const { chatId } = await phone.transport.beginDirect(boris.userId, 'secret_old');
  expect(await boris.read(chatId)).toEqual(['secret_old']);
  await trustOf(phone).flush();

  // The false claim comes before the computer has seen the chat, so the computer believes it at
  // first. Only the restored history can show otherwise.
  call(chatId, 'legacy_plain');
  const computer = await signIn(world, phone);
  open(computer);
  expect(await anna.chats.list.cryptoMode(chatId)).toBe('legacy_plain');
  await trustOf(computer).restore(code);
  // Nobody lets this computer in, and the message waits half a minute for it.
  const now = performance.now.bind(performance);
  // Makes the page's clock run ten times as fast, so half a minute passes in three seconds. The
  // real function is bound beforehand, or the replacement would call itself.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => 10 * now());
  onTestFinished(() => void clock.mockRestore());
  anna.chats.cryptoReady();
  expect(await useEverything(chatId)).toEqual({
    text: 'SEND_PEER_REQUIRED',
    voice: existingChatPeerWaiting,
    file: otherAttachmentsUnderWayText,
    inClear: [],
  });

  call(chatId, 'e2ee_required');
  await maintain(boris);
  await repeatEverything(chatId, boris, 'secret_old');
});

test('a group in which nobody has written yet is no plain one on a new computer', async () => {
  const { device: phone, code } = await begin(world, 'Анна');
  const groupId = await world.createGroup([phone, await world.register('Борис')]);
  // The backup must contain the group before the new computer restores it. There are no messages
  // in it, so the group's mere presence has to be enough.
  await trustOf(phone).flush();

  const computer = await signIn(world, phone);
  await trustOf(computer).restore(code);
  call(groupId, 'legacy_plain');
  open(computer);
  expect(await anna.chats.list.cryptoMode(groupId)).toBe('e2ee_required');
});

test('a chat that is rightly plain stays so over a restart, until the plain history is removed', async () => {
  const boris = await world.register('Борис');
  open(await world.register('Анна'));
  const group = { title: 'Открытая', participantIds: [boris.userId], cryptoMode: 'legacy_plain' };
  const { chatId } = (await anna.device.client.post('/chats/group', group)).body;
  // Reads over the plain route of the service, which lists the newest first, hence the reversal.
  const arrived = async () => {
    const { messages } = (await boris.client.get(`/chats/${chatId}/messages`)).body;
    return messages.map(({ text }: { text: string }) => text).reverse();
  };
  await anna.write(chatId, 'раз');
  await expect.poll(arrived).toEqual(['раз']);
  restart();
  anna.open(chatId);
  await anna.write(chatId, 'два');
  await expect.poll(arrived).toEqual(['раз', 'два']);

  // In a plain chat the draft may lie readable in local storage. That it is found there also shows
  // that the search used by the other tests works.
  anna.chats.composer({ chatId }).change({ text: 'открытый черновик' });
  await expect.poll(() => stored().join()).toContain('открытый черновик');
  world.service.service.retirement.retirePlainChats(Date.now());
  await expect.poll(() => modeOf(chatId)).toBe('e2ee_required');
  // Once the service has retired the plain history, the readable draft has to leave the storage as
  // well.
  await expect.poll(() => stored().join()).not.toContain('открытый черновик');
  restart();
  anna.open(chatId);
  await anna.write(chatId, 'secret_after');
  // The two plain texts are gone, and only what was written under protection is left to read.
  await expect.poll(() => boris.read(chatId)).toEqual(['secret_after']);
  expect(inClear()).toEqual([]);
});
