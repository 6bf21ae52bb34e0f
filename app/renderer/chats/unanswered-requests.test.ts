/*
 * Checks that a request the service leaves unanswered doesn't block what the user does next. The
 * real client runs over a connection that stays silent for a chosen request, inside the played
 * chats or composer. Each test starts that request without awaiting it, lets a minute of played
 * time pass so that the client gives up, and then looks at what was answered or shown.
 */
import { createChatsClient } from '@nadri/api-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { silentFor } from '../testing/silent-service';
import { PlayedService as PlayedWriting } from './composer/testing/played-service';
import { PLAIN, PlayedWindow } from './composer/testing/played-window';
import { ReadReceipts } from './read-receipts';
import { listed, PlayedService, record } from './testing/played-chats';

/**
 * Compared word for word with what the list and the composer show.
 */
const NO_ANSWER = 'Сервер не ответил вовремя. Попробуйте ещё раз.';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * The asynchronous form also lets promises settle between timers, so whatever follows a timeout
 * has run when this resolves.
 */
const pause = () => vi.advanceTimersByTimeAsync(60_000);

async function play(unanswered: RegExp) {
  const { answered, connection } = silentFor(unanswered);
  const client = createChatsClient('', {}, connection);
  const service = new PlayedService(listed('chat', 'legacy_plain'));
  service.records = [record(1), record(2, { senderId: 'me' })];
  // Assigned into the existing object, because the list and the services already hold a reference
  // to it. The methods are bound, as they are called on that object and not on the client.
  Object.assign(service.chatsApi, {
    addReaction: client.addReaction.bind(client),
    deleteMessage: client.deleteMessage.bind(client),
    updateChatNotificationSettings: client.updateChatNotificationSettings.bind(client),
    clearChatNotificationSettings: client.clearChatNotificationSettings.bind(client),
  });
  await service.list.refresh();
  const conversation = await service.open('chat');
  await conversation.load();
  return { answered, client, service, conversation };
}

test('a message is deleted after a reaction without an answer', async () => {
  const { answered, conversation } = await play(/POST .*reactions/);
  // Awaiting it here would hang: the played clock, and with it the timeout, moves only in pause.
  void conversation.toggleReaction('m1', '👍');
  void conversation.deleteMessages(['m2']);
  await pause();
  // The list has only requests that got an answer, so the reaction is absent.
  expect(answered).toEqual(['DELETE /chats/chat/messages/m2']);
});

test('a chat whose muting was not answered is shown as it is, and can be muted again', async () => {
  const { answered, service } = await play(/notification-settings/);
  const { list } = service;
  void list.mute('chat', 'forever');
  // Shown before the service has answered, and taken back below once the request has timed out.
  expect(list.find('chat')?.muted).toBe(true);
  await pause();
  expect(list.find('chat')?.muted).toBe(false);
  expect(list.state.getState().chatListMutationError).toBe(NO_ANSWER);
  await list.mute('chat', 'forever');
  // The second request matches the same pattern and is answered, so the silence covers just the
  // first one.
  expect([list.find('chat')?.muted, answered.length]).toEqual([true, 1]);
});

test('read marks go on after one without an answer', async () => {
  const { answered, client, service } = await play(/PATCH .*read/);
  const receipts = new ReadReceipts({ chatsApi: client, list: service.list });
  void receipts.mark('chat', 'm1', false);
  await pause();
  void receipts.mark('chat', 'm2', false);
  await pause();
  // The mark for m1 isn't sent again; the later one goes out by itself.
  expect(answered).toEqual(['PATCH /chats/chat/read {"messageId":"m2"}']);
});

test('after an edit without an answer the next message goes out', async () => {
  const { connection } = silentFor(/PATCH .*messages/);
  const client = createChatsClient('', {}, connection);
  const service = new PlayedWriting();
  const window = new PlayedWindow(service, { chatsApi: { editMessage: client.editMessage.bind(client) } });
  // Gives the window time for its first work before anything is written.
  await vi.advanceTimersByTimeAsync(20);
  const composer = window.composer(PLAIN);
  composer.startEdit({
    id: 'm1',
    senderId: 'me',
    text: 'опечатко',
    contentFormat: 'markdown',
    createdAt: '',
  });
  void window.say(PLAIN, 'опечатка');
  await pause();
  expect(composer.state.getState()).toMatchObject({
    sending: false,
    composerError: `Не удалось сохранить изменения. ${NO_ANSWER}`,
  });
  // Leaves the edit, so that the next text is sent as a new message.
  composer.cancelEdit();
  await window.say(PLAIN, 'привет');
  await pause();
  // The lengths must match too, so the unanswered edit has added no message.
  expect(service.messages).toMatchObject([{ text: 'привет' }]);
});
