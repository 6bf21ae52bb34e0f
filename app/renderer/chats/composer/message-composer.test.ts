/*
 * Plays whole stories of writing and sending against a pretended service. A test opens one or more
 * windows on that service, writes through a composer, makes the disk, the connection or a call
 * fail, and compares what the service got with the text field, the draft and the outbox. The clock
 * is fake, so timers run when a test lets time pass. A restart is played by killing a window and
 * giving its disk to the next one, which loses whatever was in memory alone. Calls held open by
 * hand let a test act in the middle of a request.
 */
import { ApiError, type ChatsClient } from '@nadri/api-client';
import {
  ChatWaitingError,
  DirectEnrollmentPending,
  enrollmentKeyWaiting,
  groupRekeyWaiting,
} from '@nadri/shared/e2ee/enrollment-error';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Message } from '../../content/message';
import { finishBeforeClosing } from '../../core/closing';
import { chatNotReadyText } from '../../core/user-error-message';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import { PendingChanges } from '../conversation/pending-changes';
import type { VoiceNote } from './composer';
import { PlayedService } from './testing/played-service';
import { noMessages, OTHER, PLAIN, PlayedWindow, playLocks, SAFE } from './testing/played-window';

let service: PlayedService;

beforeEach(() => {
  // Timers stand still until a test moves the clock, so a retry or a delayed save happens at a
  // moment that the test has picked. Awaiting something that needs a timer without moving the
  // clock would hang.
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Windows opened within one test share this service, as two devices of an account would. A new
  // one per test keeps messages and drafts of the previous test out of the expectations.
  service = new PlayedService();
});
afterEach(() => {
  // The real clock and console come back after a test, so that a spy or a fake timer doesn't reach
  // into the next one.
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * The code ENOSPC at the start matters. The test with 'встреча в 6' throws this error and expects
 * the words to leave the text field, whereas the one that throws a plain 'диск полон' expects its
 * text to stay there.
 */
const diskFull = new Error('ENOSPC: no space left on device, write');
/**
 * The async variant also lets promise callbacks run between timers. That is needed because a send
 * is a chain of awaited steps, some of which start the next timer. Without an argument it moves
 * the clock by 5 seconds.
 */
const pause = (ms = 5_000) => vi.advanceTimersByTimeAsync(ms);

async function open(options?: ConstructorParameters<typeof PlayedWindow>[1]): Promise<PlayedWindow> {
  const window = new PlayedWindow(service, options);
  // Gives the window 20 ms to start up and read its disk. Tests that must interfere before that
  // create a PlayedWindow directly and don't use this helper.
  await pause(20);
  return window;
}

/** A call whose result the test gives by hand. */
function held<T>() {
  // Calls are kept in the order in which they were made, so calls[0] is the first try and calls[1]
  // the second. A call that a test doesn't settle stays pending, and calls.length tells whether
  // something was requested twice.
  const calls: { resolve(value: T): void; reject(error: unknown): void; args: unknown[] }[] = [];
  const call = (...args: unknown[]) =>
    new Promise<T>((resolve, reject) => void calls.push({ resolve, reject, args }));
  return { calls, call };
}

/** The device has stored these files, and they never arrive. */
function endlessUploads() {
  const ids: string[] = [];
  // The first three arguments are skipped, as the message id in the fourth is what matters here.
  // Tests return the same ids array from unsentMessages, so emptying it later means that the
  // device no longer has the files.
  const sendAttachments: ProtectedChats['sendAttachments'] = (...[, , , details]) => {
    ids.push(details!.messageId!);
    return new Promise(() => {});
  };
  return { ids, sendAttachments };
}

/** The names of files that the user is told about. */
const lostIn = ({ writing }: PlayedWindow) =>
  writing.unconfirmed.state.getState().records.flatMap(({ state, names }) => (state === 'lost' ? names : []));

/**
 * The text is misspelt on purpose. An edit begins with 'опечатко', so submitting it untouched is
 * an edit without a change, while 'опечатка' is a real one.
 */
const own: Message = {
  id: 'm1',
  senderId: 'anna',
  text: 'опечатко',
  contentFormat: 'markdown',
  createdAt: '',
};
/**
 * The content is zeros, since the tests look at names and sizes alone. Three bytes are enough
 * unless a test wants to exceed the size limit.
 */
const picture = (name: string, size = 3) => new File([new Uint8Array(size)], name);

test('two presses of Enter send one message, blanks none, and what is typed on stays', async () => {
  const window = await open();
  const composer = window.composer(PLAIN);
  window.write(PLAIN, '  \n ');
  await composer.submit();
  window.write(PLAIN, '  код\n');
  // Neither call is awaited, so the second press comes while the first is still being handled.
  // 'дальше' is typed in the same moment and must survive when the sent text is taken out of the
  // field.
  void composer.submit();
  void composer.submit();
  window.write(PLAIN, 'дальше');
  await pause();
  // One message is expected from three submits. It keeps its leading blanks and its line break:
  // blanks decide whether there is anything to send, but they aren't trimmed from what is sent.
  expect(service.messages.map(({ text }) => text)).toEqual(['  код\n']);
  expect(window.text(PLAIN)).toBe('дальше');
});

test('a message that could not be stored is the same one when it is sent again', async () => {
  const window = await open();
  // The hook runs ahead of a disk operation and gets its name. Throwing makes that operation fail,
  // returning a promise delays it, and other operations go on as usual.
  window.disk.store.before = (operation) => {
    if (operation === 'outbox_put') throw new Error('диск полон');
  };
  await window.say(PLAIN, 'важное');
  const [failed] = window.writing.outbox.state.getState().items;
  expect([window.text(PLAIN), failed?.state]).toEqual(['важное', 'error']);
  window.disk.store.before = () => {};
  // The text is still in the field and also in the failed item. This submit has to take up that
  // item: with a second id, the same words could go out twice, once from the retry and once from
  // here.
  await window.composer(PLAIN).submit();
  await pause();
  expect(service.messages).toMatchObject([{ text: 'важное', clientMessageId: failed!.id }]);
  expect([window.text(PLAIN), service.draft(PLAIN).value]).toEqual(['', null]);
});

test('what did not fit on the disk stands in the list alone, and goes out before the next words', async () => {
  const window = await open();
  window.disk.store.before = (operation) => {
    if (operation === 'outbox_put') throw diskFull;
  };
  await window.say(SAFE, 'встреча в 6');
  expect(window.text(SAFE)).toBe('');
  window.disk.store.before = () => {};
  // The first message is in memory alone at this point, while this one can be stored at once. It
  // still has to wait its turn, or the correction 'нет, в 7' would arrive before what it corrects.
  await window.say(SAFE, 'нет, в 7');
  await pause(60_000);
  expect(service.messages.map(({ text }) => text)).toEqual(['встреча в 6', 'нет, в 7']);
});

test('what did not fit on the disk is not lost if the application is closed once there is room', async () => {
  const window = await open();
  window.disk.store.before = (operation) => {
    // Both places on the disk refuse to write, the outbox and the draft journal, so after the send
    // no stored copy of the text exists yet.
    if (/^(?:outbox_put|set_draft_journal)$/.test(operation)) throw diskFull;
  };
  await window.say(SAFE, 'важное');
  window.disk.store.before = () => {};
  // Awaited without moving the clock, so the last attempt to store the text can't depend on a
  // retry timer. The window is killed right after it, and the next one knows just what the disk
  // holds.
  await finishBeforeClosing();
  await open({ disk: window.kill() });
  await pause();
  expect(service.messages).toMatchObject([{ text: 'важное' }]);
});

test('a message that failed without a connection is sent as soon as it is back', async () => {
  const window = await open();
  service.isReachable = false;
  await window.say(PLAIN, 'привет');
  await pause(1_000);
  service.isReachable = true;
  await pause(1_000);
  // The service has been reachable for a second, yet the message still waits for its next try.
  // Hearing of the connection through reconnect() brings that try forward.
  expect(service.messages).toEqual([]);
  window.reconnect();
  await pause(1_000);
  expect(service.messages).toMatchObject([{ text: 'привет' }]);
});

test('a message that failed although there is a connection goes out soon, also after others', async () => {
  // This refusal keeps a message of another chat failing throughout the test, so that its repeated
  // tries run beside those of the plain chat.
  const send = async () => {
    throw new ApiError('Forbidden', 403);
  };
  const window = await open({ protectedChats: { send } });
  await window.say(SAFE, 'не дойдёт');
  service.isReachable = false;
  await window.say(PLAIN, 'долго');
  await pause(40_000);
  // No reconnect() here: the window isn't told that the service is back. Having failed for 40
  // seconds, 'долго' must still be tried again within the next 30.
  service.isReachable = true;
  await pause(30_000);
  service.isReachable = false;
  // This message fails once and has to be out 5 seconds after the service returns. A delay that
  // 'долго' or the refused message has built up must therefore not carry over to it.
  await window.say(PLAIN, 'привет');
  await pause(5_000);
  service.isReachable = true;
  await pause(5_000);
  expect(service.messages).toMatchObject([{ text: 'долго' }, { text: 'привет' }]);
});

test('typing is reported in plain chats only, and stops being reported', async () => {
  const window = await open();
  window.write(SAFE, 'тайна');
  window.write(PLAIN, 'п');
  window.write(PLAIN, 'пр');
  await pause(1_000);
  window.write(PLAIN, 'при');
  window.write(OTHER, 'а');
  await pause(3_000);
  const [start, stop] = ['start', 'stop'].map((what) => (chat: string) => `${what} ${chat}`);
  // Three writes to the plain chat give two starts, so keystrokes in quick succession aren't
  // reported one by one. The stop for it stands before the start for the other chat, because
  // moving on ends the first report. The protected chat with 'тайна' doesn't appear at all.
  expect(window.typed).toEqual([start!(PLAIN), start!(PLAIN), stop!(PLAIN), start!(OTHER), stop!(OTHER)]);
  const leave = window.composer(PLAIN).show();
  window.write(PLAIN, 'прив');
  leave();
  // No time passes between leaving and this check, so the stop has to come from leaving the chat
  // and not from a timer.
  expect(window.typed.slice(5)).toEqual([start!(PLAIN), stop!(PLAIN)]);
});

test('an edit keeps the unsent text, is saved once, and its failure loses nothing', async () => {
  const shown: Partial<Message>[] = [];
  const messages = {
    ...noMessages,
    // Stands in for the chat's list: it shows the edit before the service has answered and returns
    // the way to undo it. One entry in shown therefore means an edit on display, and none means
    // that it was withdrawn or not begun.
    change: (_: string, fields: Partial<Message>) => {
      shown.push(fields);
      return () => void shown.pop();
    },
  };
  const { calls, call } = held<void>();
  const window = await open({ messages, protectedChats: { action: call as ProtectedChats['action'] } });
  const composer = window.composer(SAFE);
  const state = () => composer.state.getState();
  window.write(SAFE, 'черновик');
  composer.startEdit(own);
  expect(state()).toMatchObject({ text: 'опечатко', editingMessageId: 'm1' });
  // Nothing was changed, so no request is made. The edit simply ends, and the draft that startEdit
  // had put aside is in the field again.
  await composer.submit();
  expect([state().text, calls.length]).toEqual(['черновик', 0]);

  composer.startEdit(own);
  window.write(SAFE, 'опечатка');
  void composer.submit();
  void composer.submit();
  await pause();
  expect([calls.length, shown.length]).toEqual([1, 1]);
  // The failed edit must stay open with its corrected text. The list is put back to the old text
  // at the same time, so shown is empty again, and the reason stands in composerError.
  calls[0]!.reject(new ApiError('x', 500));
  await pause();
  expect(state()).toMatchObject({ text: 'опечатка', editingMessageId: 'm1' });
  expect([state().composerError, shown]).toEqual([
    expect.stringMatching(/^Не удалось сохранить изменения\. .*недоступен/),
    [],
  ]);

  void composer.submit();
  await pause();
  // When the second try succeeds, the edit closes and the draft returns, also in the copy that the
  // service keeps. A successful edit must not clear the draft as a sent message would.
  calls[1]!.resolve();
  await pause();
  expect(state()).toMatchObject({ text: 'черновик', editingMessageId: null, sending: false });
  expect(service.draft(SAFE).value?.text).toBe('черновик');
  // A message may be emptied only if it has an attachment. This one has none, so the blank edit is
  // refused with a reason.
  composer.startEdit(own);
  window.write(SAFE, ' ');
  await composer.submit();
  expect(state().composerError).toContain('только у сообщения с вложением');
});

test('whoever leaves an edit that is not answered yet writes on; further edits wait for it, and its failure is told', async () => {
  const { calls, call } = held<{ editedAt: string }>();
  const failures: unknown[] = [];
  // The real bookkeeping of changes is used here and not a stub, since the test depends on how two
  // overlapping edits of the same message are undone separately.
  const pending = new PendingChanges(() => {});
  const shown = () => pending.apply([own])[0]!;
  const messages = {
    ...noMessages,
    change: (_: string, fields: Partial<Message>) => pending.set(shown(), fields),
    showActionError: (title: string) => failures.push(title),
  };
  const window = await open({ messages, chatsApi: { editMessage: call } as never });
  const composer = window.composer(PLAIN);
  const state = () => composer.state.getState();
  const edit = async (text: string) => {
    composer.startEdit(own);
    window.write(PLAIN, text);
    void composer.submit();
    await pause();
  };
  await edit('опечатка');
  // Leaving the edit frees the text field while the request is still open. 'дальше' is then an
  // ordinary message, and doesn't wait for the answer to the edit.
  composer.cancelEdit();
  window.write(PLAIN, 'дальше');
  await composer.submit();
  await pause();
  expect(service.messages.map(({ text }) => text)).toEqual(['дальше']);

  // The older text must not arrive last.
  await edit('опечатки');
  // The second edit is already on display, but its request hasn't been made: calls still holds the
  // first one alone. Sent side by side, the two could arrive in the wrong order and leave
  // 'опечатка' as the final text.
  expect([calls.length, state().sending, shown().text]).toEqual([1, true, 'опечатки']);
  // This failure belongs to the edit that was left. It is reported through showActionError, as the
  // composer now holds another edit, and undoing it must not take 'опечатки' out of the list.
  calls[0]!.reject(new ApiError('x', 500));
  await pause();
  expect(failures).toEqual(['Не удалось сохранить изменения']);
  expect(shown().text).toBe('опечатки');
  expect(state()).toMatchObject({ sending: true, text: 'опечатки', composerError: null });
  calls[1]!.resolve({ editedAt: '2026-01-01T00:00:00.000Z' });
  await pause();
  // The third argument is the text, which shows that the second request was made after the first
  // had ended, and with the newer words.
  expect(calls.map(({ args }) => args[2])).toEqual(['опечатка', 'опечатки']);
  expect(state()).toMatchObject({ sending: false, text: '', editingMessageId: null });
});

test('nobody reads that an edit which was not saved goes out later', async () => {
  const action = async () => {
    // For a message this error means that it waits and goes out later. An edit isn't queued like
    // that, so the user has to read that it wasn't saved and why.
    throw new ChatWaitingError(groupRekeyWaiting);
  };
  const window = await open({ protectedChats: { action } });
  const composer = window.composer(SAFE);
  composer.startEdit(own);
  window.write(SAFE, 'опечатка');
  await composer.submit();
  expect(composer.state.getState()).toMatchObject({
    text: 'опечатка',
    composerError: `Не удалось сохранить изменения. ${chatNotReadyText}`,
  });
});

test('files of a protected chat go out once, with their caption, wherever the user is meanwhile', async () => {
  const { calls, call } = held<string>();
  const sendAttachments = call as ProtectedChats['sendAttachments'];
  const filesUntilShown: number[] = [];
  // Notes how many files the dialog still shows when the chat is asked to read the sent message.
  // It must be 1: if the dialog were emptied earlier, the files would be nowhere on the screen for
  // a moment.
  const readStored = async () =>
    void filesUntilShown.push(window.composer(SAFE).state.getState().composerFiles.length);
  const scrollToLatest = vi.fn();
  const window = await open({
    protectedChats: { sendAttachments },
    messages: { ...noMessages, readStored, scrollToLatest },
  });
  const composer = window.composer(SAFE);
  window.write(SAFE, 'смотри');
  // The second size is one byte above 32 MiB (32 × 1,048,576 = 33,554,432). That file is refused
  // with a reason, the small one is kept, and the result is true because something was added. The
  // text becomes the caption.
  expect(composer.addFiles([picture('a.png'), picture('b.bin', 33_554_433)])).toBe(true);
  expect(composer.state.getState()).toMatchObject({
    text: '',
    attachmentCaption: 'смотри',
    attachmentError: expect.stringContaining('32 МиБ'),
  });
  composer.changeCaption('смотри сюда', []);
  // Two presses again, with one call expected. The user then writes in another chat, which must
  // not be disturbed when the files are finished.
  void composer.sendAttachments(false);
  void composer.sendAttachments(false);
  window.write(OTHER, 'а тут другое');
  await pause();
  expect(calls.length).toBe(1);
  calls[0]!.reject(new TypeError('Failed to fetch'));
  await pause();
  expect(composer.state.getState().attachmentError).toContain('Нет соединения');

  void composer.sendAttachments(false);
  await pause();
  const [first, second] = calls.map(({ args }) => args as Parameters<ProtectedChats['sendAttachments']>);
  expect(second).toMatchObject([SAFE, 'смотри сюда', [{ displayMode: 'media' }], {}, {}]);
  // Both tries carry the same message id. The first may have arrived although its answer was lost,
  // and the id is what lets the second be recognized as the same message.
  expect(second![3]!.messageId).toBe(first![3]!.messageId);
  calls[1]!.resolve('');
  await pause();
  expect(filesUntilShown).toEqual([1]);
  expect(scrollToLatest).toHaveBeenCalledOnce();
  expect(composer.state.getState()).toMatchObject({ text: '', composerFiles: [], sending: false });
  expect([service.draft(SAFE).value, window.text(OTHER)]).toEqual([null, 'а тут другое']);
});

test('files taken back while they are prepared do not go out, also behind those of another chat', async () => {
  const uploaded: string[] = [];
  const registered: string[] = [];
  const waiting: (AbortSignal | undefined)[] = [];
  const window = await open({
    protectedChats: {
      // Preparing takes two steps of 600 ms. The files are registered at 600 ms and uploaded at
      // 1,200 ms, unless the registration was withdrawn in between. The signal is noted but not
      // obeyed, so stopping depends on cancelPending.
      sendAttachments: async (_chatId, text, _items, _details, signal) => {
        waiting.push(signal);
        await new Promise((resolve) => setTimeout(resolve, 600));
        registered.push(text);
        await new Promise((resolve) => setTimeout(resolve, 600));
        if (!registered.includes(text)) throw new Error('Отправка прервана.');
        uploaded.push(text);
        return text;
      },
      unsentMessages: async () => [],
      // Answers 'cancelled' if something was registered, and forgets it. Before 600 ms the answer
      // is 'empty', which doesn't mean that the files are stopped: they get registered afterwards
      // and would go out unless the question is asked again.
      cancelPending: async () => (registered.splice(0).length > 0 ? 'cancelled' : 'empty'),
    },
  });
  const composer = window.composer(SAFE);
  // Cancelling after 0 and 100 ms falls before the registration at 600 ms, and after 900 ms
  // between registration and upload at 1,200 ms. In each case the files stay in the dialog without
  // an error until it is closed.
  for (const delay of [0, 100, 900]) {
    composer.addFiles([picture(`${delay}.jpg`)]);
    composer.changeCaption(`через ${delay}`, []);
    void composer.sendAttachments(false);
    await pause(delay);
    void composer.cancelPendingSend();
    await pause();
    expect(composer.state.getState()).toMatchObject({ composerFiles: [{}], attachmentError: null });
    composer.closeAttachments();
    await pause();
  }
  expect(uploaded).toEqual([]);
  // The device's own part looks at it before it stores the files.
  expect(waiting.every((signal) => signal?.aborted)).toBe(true);
});

test('a message refused in a plain chat gives way when it is deleted, and its text comes back', async () => {
  const window = await open({
    chatsApi: {
      sendMessage: async (chatId, text, options) => {
        // A 400 isn't a matter of waiting, so the refused message stays first in the chat and
        // holds back 'можно'. Deleting it is what lets the queue go on.
        if (text === 'нельзя') throw new ApiError('Bad request', 400);
        return service.sendMessage(chatId, text, options);
      },
    },
  });
  await window.say(PLAIN, 'нельзя');
  await window.say(PLAIN, 'можно');
  await pause();
  expect(service.messages).toEqual([]);
  const refused = window.writing.outbox.state.getState().items.find(({ text }) => text === 'нельзя');
  expect(await window.writing.outbox.discard(PLAIN, refused!.id)).toBe('cancelled');
  await pause();
  expect(service.messages).toMatchObject([{ text: 'можно' }]);
  expect(window.text(PLAIN)).toBe('нельзя');
});

test.each([PLAIN, SAFE])('waiting messages can be taken back, and join what is written: %s', async (chat) => {
  const { calls, call } = held<string>();
  const window = await open({
    chatsApi: { sendMessage: call as unknown as ChatsClient['sendMessage'] },
    protectedChats: {
      send: call as unknown as ProtectedChats['send'],
      unsentMessages: async () => [],
      cancelPending: async () => 'empty',
    },
  });
  // Messages of one chat go out one after the other, so 'один' is being sent while 'два' and 'три'
  // wait.
  for (const text of ['один', 'два', 'три']) await window.say(chat, text);
  await pause();
  window.write(chat, 'дальше');
  const { outbox } = window.writing;
  const [first, second] = outbox.itemsOf(chat);
  // This message wasn't handed over yet, so it can be withdrawn without waiting for an answer. Its
  // text is put below what is being written, with a blank line between them.
  expect(await outbox.discard(chat, second!.id)).toBe('cancelled');
  expect(window.text(chat)).toBe('дальше\n\nдва');
  // Pressed twice, as nothing seems to happen.
  const late = [outbox.discard(chat, first!.id), outbox.discard(chat, first!.id)];
  // While its request is open, nobody can say whether 'один' has arrived. Both presses wait for
  // the end of the request and get the same answer, and the text comes back once.
  calls[0]!.reject(new TypeError('Failed to fetch'));
  expect(await Promise.all(late)).toEqual(['cancelled', 'cancelled']);
  await pause();
  // The two calls are those of 'один' and 'три'. The withdrawn first message isn't tried again,
  // although its request ended with an error that usually leads to a retry.
  expect(calls).toHaveLength(2);
  expect(outbox.itemsOf(chat)).toMatchObject([{ text: 'три' }]);
  expect(window.text(chat)).toBe('дальше\n\nдва\n\nодин');
});

test('what one tab of a browser deletes does not go out from another one that still prepares it', async () => {
  const { calls, call } = held<void>();
  const protectedChats: Partial<ProtectedChats> = {
    async send(chatId, text, details) {
      await call();
      // The sender asks just before handing the message over whether it is still wanted. In this
      // test the deletion is made in another tab, so the answer has to come from something that
      // both tabs share.
      if (!(await details!.isWanted!())) throw new Error('Cancelled');
      await service.sendMessage(chatId, text);
      return '';
    },
    unsentMessages: async () => [],
    cancelPending: async () => 'empty',
  };
  const locks = playLocks();
  const first = await open({ locks, protectedChats });
  await first.say(SAFE, 'ой');
  await pause();
  // The second window shares the disk and the locks, which makes it another tab of the same
  // browser. It finds the item in the common outbox, though the first tab is the one preparing it.
  const { outbox } = (await open({ locks, protectedChats, disk: first.disk })).writing;
  const { id } = outbox.itemsOf(SAFE)[0]!;
  expect(await outbox.discard(SAFE, id)).toBe('cancelled');
  // The first tab may be asked as well, after the item has gone. It must give the same answer and
  // not report a failure.
  expect(await first.writing.outbox.discard(SAFE, id)).toBe('cancelled');
  calls[0]!.resolve();
  await pause();
  expect([calls.length, service.messages, first.writing.outbox.itemsOf(SAFE)]).toEqual([1, [], []]);
});

test('a tab does not call deleted what another one is just sending to a plain chat', async () => {
  const { calls, call } = held<void>();
  // The request stays open until the test lets it go, and then the message does reach the service.
  // The other tab can't stop it at this point.
  const sendMessage = async (...message: Parameters<PlayedService['sendMessage']>) => {
    await call();
    return service.sendMessage(...message);
  };
  const options = { locks: playLocks(), chatsApi: { sendMessage } as Partial<ChatsClient> };
  const first = await open(options);
  await first.say(PLAIN, 'ой');
  await first.say(PLAIN, 'ещё');
  await pause();
  const second = await open({ ...options, disk: first.disk });
  const { outbox } = second.writing;
  const outcomes = outbox.itemsOf(PLAIN).map(({ id }) => outbox.discard(PLAIN, id));
  await pause();
  calls[0]!.resolve();
  await pause();
  // The first message was under way and arrives, so its deletion has to answer 'accepted' and its
  // text doesn't return. The second one was still waiting, and comes back in the tab where it was
  // deleted.
  expect(await Promise.all(outcomes)).toEqual(['accepted', 'cancelled']);
  expect([service.messages.map(({ text }) => text), second.text(PLAIN)]).toEqual([['ой'], 'ещё']);
});

test('a text that is taken back is in the field at once, also while another device competes for the draft', async () => {
  const refuse = async () => Promise.reject(new ApiError('Forbidden', 403));
  // Two windows without a common disk are two devices. The laptop's sends are refused, so its
  // message stays in the outbox and can be taken back.
  const [phone, laptop] = [await open(), await open({ chatsApi: { sendMessage: refuse } })];
  await laptop.say(PLAIN, 'завтра в семь');
  phone.write(PLAIN, 'с телефона');
  // The phone's draft gets a head start of 200 ms. The laptop then writes on the basis of an older
  // draft, which gives the conflict that the next check asks for.
  await pause(200);
  laptop.write(PLAIN, 'с ноутбука');
  await pause();
  expect(laptop.composer(PLAIN).state.getState().draftConflict?.value?.text).toBe('с телефона');
  const { outbox } = laptop.writing;
  await outbox.discard(PLAIN, outbox.itemsOf(PLAIN)[0]!.id);
  // Typed on without it, it would be lost.
  expect(laptop.text(PLAIN)).toBe('с ноутбука\n\nзавтра в семь');
});

test('the unsent texts of a lost chat are its draft when it returns, but for one that has gone out', async () => {
  const window = await open({
    protectedChats: {
      send: () => new Promise(() => {}),
      unsentMessages: async () => [],
      // The device answers that the first message has gone out. The function reads outbox, which
      // is declared below, but it isn't run before removeChat.
      cancelPending: async (_, id) => (id === outbox.itemsOf(SAFE)[0]!.id ? 'accepted' : 'empty'),
    },
  });
  const { outbox } = window.writing;
  for (const text of ['Здравствуйте', 'Моё сочинение', 'И упражнение']) await window.say(SAFE, text);
  await outbox.removeChat(SAFE);
  // The two texts that were still unsent are joined in the order in which they were written. The
  // accepted one isn't among them, as bringing it back would invite sending it twice.
  expect(window.text(SAFE)).toBe('Моё сочинение\n\nИ упражнение');
  expect(outbox.itemsOf(SAFE).map(({ text }) => text)).toEqual(['Здравствуйте']);
});

test.each([PLAIN, SAFE])(
  'a text is nowhere lost when its application is killed while it is taken back: %s',
  async (chat) => {
    const protectedChats: Partial<ProtectedChats> = {
      send: () => new Promise(() => {}),
      unsentMessages: async () => [],
      cancelPending: async () => 'empty',
    };
    // Each round cuts the application off one disk operation later: the first seven are covered in
    // turn. If taking a text back came to need more operations than that, the bound would have to
    // grow.
    for (let step = 0; step < 7; step += 1) {
      const before = await open({ protectedChats });
      service.isReachable = false;
      await before.say(chat, 'ой');
      await pause(20);
      const [item] = before.writing.outbox.itemsOf(chat);
      let steps = 0;
      // Lets the first operations pass and leaves the next one hanging for good. With step 2, the
      // operations counted 0 and 1 go through and the third doesn't return, as if the process had
      // ended there.
      before.disk.store.before = () => (steps++ < step ? undefined : new Promise(() => {}));
      void before.writing.outbox.discard(chat, item!.id);
      await pause(20);
      // The next window uses the same disk, so the hanging hook must go before it is opened.
      before.disk.store.before = () => {};
      const after = await open({ protectedChats, disk: before.kill() });
      const texts = after.writing.outbox.itemsOf(chat).map(({ text }) => text);
      // The text has to be in the outbox or be the whole content of the field. Both at once is
      // accepted here; being in neither place isn't.
      expect([...texts, after.text(chat)]).toContain('ой');
      after.kill();
    }
  },
);

test('an unsent message outlives an hour and a restart in which the service denies its chat', async () => {
  const refuse = { sendMessage: async () => Promise.reject(new ApiError('Forbidden', 403)) };
  const before = await open({ chatsApi: refuse });
  await before.say(PLAIN, 'не теряйся');
  await pause();
  // Created without open(), so that no time passes before cryptoMode is replaced. Otherwise the
  // window could already have learnt the mode of the chat when the refusals begin.
  const { modes, writing } = new PlayedWindow(service, { disk: before.kill() });
  const { cryptoMode } = modes;
  modes.cryptoMode = () => Promise.reject(new ApiError('Chat not found', 404));
  // For an hour the service claims that the chat doesn't exist. That must not remove the message
  // from the outbox, as the claim turns out to be temporary.
  await pause(3_600_000);
  modes.cryptoMode = cryptoMode;
  for (const { id } of writing.outbox.itemsOf(PLAIN)) await writing.outbox.retry(id);
  await pause();
  expect(service.messages.map(({ text }) => text)).toEqual(['не теряйся']);
});

test('a refused first message can be deleted before there is a chat, and its text comes back', async () => {
  const window = await open({
    protectedChats: {
      beginDirect: async () => {
        throw new ApiError('This user accepts messages from contacts only', 403);
      },
    },
  });
  const person = { userId: '44444444-4444-4444-8444-444444444444', displayName: 'Вера' };
  // There is no chat id yet, so the composer is found by the person. For the same reason discard()
  // gets undefined as its chat below.
  const composer = window.writing.composers.composer({ person });
  composer.change({ text: 'привет' });
  await composer.submit();
  await pause();
  const { outbox } = window.writing;
  const [refused] = outbox.state.getState().items;
  // The refusal can't be overcome by waiting, so the item is marked as not retryable. Deleting it
  // is how its text gets back to the person's composer.
  expect(refused).toMatchObject({ state: 'error', retryable: false });
  expect(await outbox.discard(undefined, refused!.id)).toBe('cancelled');
  expect([outbox.state.getState().items, composer.state.getState().text]).toEqual([[], 'привет']);
});

test('a text too long for a message stays where it is written, with the reason until the chat is left', async () => {
  const window = await open();
  const composer = window.composer(PLAIN);
  // The dot stands for whatever character separates the thousands, for instance a special kind of
  // space.
  const error = expect.stringMatching(/помещается 100.000/);
  // One character above the limit of 100,000 that the error names.
  const tooLong = 'ж'.repeat(100_001);
  await window.say(PLAIN, tooLong);
  expect(composer.state.getState()).toMatchObject({ text: tooLong, composerError: error });
  // show() returns the function for leaving the chat, so this enters and leaves at once. The
  // reason disappears with that, but the long text must not.
  composer.show()();
  expect(composer.state.getState()).toMatchObject({ text: tooLong, composerError: null });
  window.write(PLAIN, '');
  composer.startEdit(own);
  await window.say(PLAIN, tooLong);
  expect(composer.state.getState()).toMatchObject({ editingMessageId: 'm1', composerError: error });
  composer.cancelEdit();
  composer.addFiles([picture('a.jpg')]);
  composer.changeCaption(tooLong, []);
  // The limit holds for a caption just as for a text and an edit. The files stay in the dialog,
  // and neither the uploads nor the outbox have received anything by the end.
  await composer.sendAttachments(false);
  expect(composer.state.getState()).toMatchObject({ composerFiles: [{}], attachmentError: error });
  expect([window.uploads, window.writing.outbox.state.getState().items]).toEqual([[], []]);
});

test('files whose message was out before it could be stopped do not stay in the dialog', async () => {
  const sent: string[] = [];
  const window = await open({
    protectedChats: {
      sendAttachments: async (_chatId, _text, _items, details) => {
        const id = details!.messageId!;
        // The first try does send the message and then throws, as if the answer had been lost. A
        // further try with the same id is recognized and doesn't send it a second time.
        if (sent.includes(id)) return id;
        sent.push(id);
        throw new TypeError('Failed to fetch');
      },
      unsentMessages: async () => [],
      cancelPending: async () => 'accepted',
      localHistory: async () => sent.map((messageId) => ({ messageId })) as never,
    },
  });
  const composer = window.composer(SAFE);
  composer.change({ text: 'подпись' });
  composer.addFiles([new File(['a'], 'a.txt')]);
  void composer.sendAttachments(true);
  await pause();
  expect(composer.state.getState()).toMatchObject({
    composerFiles: [{}],
    attachmentError: expect.any(String),
  });
  // The cancellation comes too late, as the device answers 'accepted'. The dialog has to be
  // emptied and the caption dropped, with the reason given: files that stayed there would seem
  // unsent.
  void composer.cancelPendingSend();
  await pause();
  expect(sent).toHaveLength(1);
  expect(composer.state.getState()).toMatchObject({
    composerFiles: [],
    text: '',
    composerError: 'Сообщение уже отправлено.',
  });
});

test.each([
  ['cancelled', 'лови'],
  ['accepted', ''],
] as const)(
  'files given up after a failed try do not leave their caption in two places (%s)',
  async (outcome, text) => {
    // The outcome decides where the caption belongs. If the device could still cancel, it returns
    // to the field; if the message was accepted, it is part of that message and must not appear as
    // a draft, too.
    const cancelPending = vi.fn(async () => outcome);
    const sendAttachments = vi.fn<ProtectedChats['sendAttachments']>(async () => {
      throw new TypeError('Failed to fetch');
    });
    const window = await open({ protectedChats: { sendAttachments, cancelPending } });
    const composer = window.composer(SAFE);
    window.write(SAFE, 'лови');
    composer.addFiles([picture('a.jpg')]);
    void composer.sendAttachments(false);
    await pause();
    composer.closeAttachments();
    await pause();
    // Closing the dialog must ask about the id that was used for the failed try. The failure alone
    // doesn't say whether the files have arrived.
    expect(cancelPending).toHaveBeenCalledWith(SAFE, sendAttachments.mock.calls[0]![3]!.messageId);
    expect([window.text(SAFE), service.draft(SAFE).value?.text ?? '']).toEqual([text, text]);
  },
);

// The fourth column tells which files are reported as lost, the fifth what the field holds after
// the restart. Once the files are stored or sent, the caption belongs to them, so it is neither
// reported nor brought back.
test.each([
  ['before they are stored', SAFE, [], ['а.pdf', 'б.pdf'], 'три договора'],
  ['while they are uploaded', SAFE, ['stored'], [], ''],
  ['when they are out', SAFE, ['stored', 'sent'], [], ''],
  ['before they are uploaded', PLAIN, [], ['а.pdf', 'б.pdf'], 'три договора'],
  ['before it hears that they are out', PLAIN, ['stored', 'sent'], [], ''],
])('files whose application is closed %s are not lost without a word', async (_, chat, steps, lost, text) => {
  const { ids, sendAttachments } = endlessUploads();
  const protectedChats: Partial<ProtectedChats> = {
    sendAttachments,
    // The length of steps says how far the files had come. With one step the device lists them as
    // unsent, with two they are in its history, and with none it knows nothing of them.
    unsentMessages: async () => (steps.length === 1 ? ids : []),
    localHistory: async () => (steps.length === 2 ? ids.map((messageId) => ({ messageId })) : []) as never,
  };
  const before = await open({ protectedChats });
  before.write(chat, 'три договора');
  before.composer(chat).addFiles([picture('а.pdf'), picture('б.pdf')]);
  void before.composer(chat).sendAttachments(true);
  await pause(20);
  if (chat === PLAIN && steps.length > 0) {
    // Not awaited at once, because saving the draft needs the clock to move. The version is read
    // after the pause and sent along, which ties the caption in the draft to this message.
    const draftVersion = before.uploads[0]!.prepareDraft();
    await pause(20);
    const options = { clientMessageId: 'desktop-attachments-1', draftVersion: await draftVersion };
    void service.sendMessage(chat, 'три договора', options);
    await pause(20);
  }

  // The new window has just the disk to go by. From the record left there and the answers above it
  // must decide whether the files are out, still under way or lost.
  const after = await open({ disk: before.kill(), protectedChats });
  after.composer(chat).show();
  await pause();
  expect([lostIn(after), after.text(chat)]).toEqual([lost, text]);
  const sent = steps.length > 0 ? ids : [];
  void after.writing.observeAccepted(
    chat,
    sent.map((id) => ({ id })),
  );
  // The user has read the notice. It disappears, but the caption that came back with it must stay
  // in the field.
  after.writing.unconfirmed.forgetLost();
  await pause();
  expect([lostIn(after), after.text(chat)]).toEqual([[], text]);

  // A third start finds no records, neither of the lost files nor of those that went out. A record
  // left over would bring the same notice back at each start.
  const later = await open({
    disk: after.kill(),
    protectedChats: { ...protectedChats, unsentMessages: async () => [] },
  });
  await pause();
  expect([lostIn(later), later.writing.unconfirmed.state.getState().records]).toEqual([[], []]);
});

test('files that are still uploaded after a restart are last words, and their caption comes back when they are cancelled', async () => {
  const { ids, sendAttachments } = endlessUploads();
  const protectedChats: Partial<ProtectedChats> = {
    sendAttachments,
    // After the restart the device still lists the files, so they go on without a dialog.
    // allSent() has to count them as well, though this window didn't send them itself.
    unsentMessages: async () => ids,
    localHistory: async () => [],
    cancelPending: async () => {
      ids.length = 0;
      return 'cancelled';
    },
  };
  const before = await open({ protectedChats });
  before.write(SAFE, 'три договора');
  before.composer(SAFE).addFiles([picture('а.pdf')]);
  void before.composer(SAFE).sendAttachments(true);
  await pause(20);
  const after = await open({ disk: before.kill(), protectedChats });
  await pause();
  const allSent = vi.fn();
  void after.writing.allSent([SAFE]).then(allSent);
  await pause();
  expect(allSent).not.toHaveBeenCalled();
  after.write(SAFE, 'дальше');
  await pause(20);
  const { disk } = after;
  // A copy of the stored drafts from before the cancellation. Putting it back later plays an
  // application that ended before it could store what the cancellation had changed.
  const asBefore = structuredClone(disk.store.drafts);
  await after.composer(SAFE).cancelPendingSend();
  await pause();
  expect(allSent).toHaveBeenCalled();
  expect(after.text(SAFE)).toBe('дальше\n\nтри договора');

  // Closed before it had heard of the cancellation.
  after.kill();
  Object.assign(disk.store.drafts, asBefore);
  const later = await open({ disk, protectedChats });
  await pause();
  // The device no longer has the files, but the restored record still names them. They are
  // reported as lost, and the caption is put below 'дальше' once.
  expect([later.text(SAFE), lostIn(later)]).toEqual(['дальше\n\nтри договора', ['а.pdf']]);
});

test('a caption is not lost if the application closes as soon as a restart has taken it out of the text field', async () => {
  const { ids, sendAttachments } = endlessUploads();
  const protectedChats = { sendAttachments, unsentMessages: async () => ids };
  const before = await open({ protectedChats });
  before.write(SAFE, 'три договора');
  before.composer(SAFE).addFiles([picture('а.pdf')]);
  void before.composer(SAFE).sendAttachments(true);
  await pause();
  const disk = before.kill();
  disk.store.before = (operation, input) => {
    const { entry } = input as { entry?: { files?: unknown } };
    // An entry without files is the one written when the caption leaves the text field. Killing
    // the window at just that write is the worst moment: by then the caption must be recorded
    // elsewhere.
    if (operation === 'set_draft_journal' && !entry?.files) restarted.kill();
    return new Promise((resolve) => setTimeout(resolve, 5));
  };
  // Created directly, since the hook above refers to this window by name and ends it during its
  // start.
  const restarted = new PlayedWindow(service, { disk, protectedChats });
  await pause();
  // Now the device has lost the files as well, so the last window has nothing but the disk to
  // bring the caption back from.
  ids.length = 0;
  const after = await open({ disk, protectedChats });
  await pause();
  expect([lostIn(after), after.text(SAFE)]).toEqual([['а.pdf'], 'три договора']);
});

test('after a restart the user is told of files that failed while another chat was open', async () => {
  const { calls, call } = held<string>();
  const protectedChats = {
    sendAttachments: call as unknown as ProtectedChats['sendAttachments'],
    unsentMessages: async () => [],
  };
  const before = await open({ protectedChats });
  const leave = before.composer(SAFE).show();
  before.composer(SAFE).addFiles([picture('а.pdf')]);
  void before.composer(SAFE).sendAttachments(true);
  await pause();
  // The user has left the chat before the failure arrives, so nobody has seen it. That is why the
  // file must be named after the restart, unlike one whose failure was on the screen.
  leave();
  calls[0]!.reject(new Error('NotReadableError'));
  await pause();
  const after = await open({ protectedChats, disk: before.kill() });
  await pause();
  expect(lostIn(after)).toEqual(['а.pdf']);
});

test.each([
  ['goes on by itself', true, ''],
  ['was changed since', false, 'другая подпись'],
])(
  'after a restart nobody is told of files whose failure was seen, and a caption that %s is in one place',
  async (_, isStored, text) => {
    const ids: string[] = [];
    const protectedChats: Partial<ProtectedChats> = {
      async sendAttachments(_chatId, _text, _items, details) {
        // In the first case the device has stored the files although the call failed. It goes on
        // with them after the restart, and their caption with them, so the field stays empty.
        if (isStored) ids.push(details!.messageId!);
        throw new TypeError('Failed to fetch');
      },
      unsentMessages: async () => ids,
    };
    const before = await open({ protectedChats });
    before.composer(SAFE).show();
    before.write(SAFE, 'подпись');
    before.composer(SAFE).addFiles([picture('а.pdf')]);
    await before.composer(SAFE).sendAttachments(true);
    // In the second case the device has nothing, and the user has gone on with the caption. The
    // changed text is the one to keep, and it must replace the older one.
    if (!isStored) before.composer(SAFE).changeCaption(text, []);
    await pause();
    const after = await open({ protectedChats, disk: before.kill() });
    await pause();
    expect([lostIn(after), after.text(SAFE)]).toEqual([[], text]);
  },
);

test.each([PLAIN, SAFE])(
  'the caption of lost files does not come back to whoever has sent it as a text: %s',
  async (chat) => {
    // One held call answers for both kinds of chat: the device's unsent messages and the service's
    // newest ones. Until it is settled, the window can't know what became of the files.
    const { calls, call } = held<[]>();
    const protectedChats: Partial<ProtectedChats> = {
      sendAttachments: () => new Promise(() => {}),
      unsentMessages: call,
    };
    const before = await open({ protectedChats });
    before.write(chat, 'три договора');
    before.composer(chat).addFiles([picture('а.pdf')]);
    void before.composer(chat).sendAttachments(true);
    await pause();
    const after = await open({ disk: before.kill(), protectedChats, newestMessages: call });
    // The caption is in the field again after the restart, and the user sends it as a text before
    // the answers arrive.
    await after.composer(chat).submit();
    await pause();
    // The empty answers now show that the files are lost. They are reported, but their caption has
    // already gone out as a message, so the field must stay empty.
    for (const { resolve } of calls) resolve([]);
    await pause();
    expect(service.messages.map(({ text }) => text)).toEqual(['три договора']);
    expect([lostIn(after), after.text(chat)]).toEqual([['а.pdf'], '']);
  },
);

/** The user has typed on below the caption of a file when the application ends. */
async function endWhileUploading() {
  const before = await open();
  before.write(PLAIN, 'подпись');
  before.composer(PLAIN).addFiles([picture('а.pdf')]);
  // In the plain chat this ends once the upload has been handed over, not when the files are out.
  // The user can type on, and the disk then holds both the caption and 'дальше'.
  await before.composer(PLAIN).sendAttachments(true);
  before.write(PLAIN, 'дальше');
  await pause();
  return before.kill();
}

test('a caption does not come back if its message arrives while a restarted application looks for it', async () => {
  const disk = await endWhileUploading();
  const { calls, call } = held<[]>();
  const after = await open({ disk, newestMessages: call });
  const { unconfirmed } = after.writing;
  const { messageId } = unconfirmed.state.getState().records[0]!;
  // News of the message arrives on another way while the question is still open. The empty answer
  // that follows is older than this news and must not turn the file into a lost one.
  unconfirmed.observeAccepted(PLAIN, [{ id: 'server', clientMessageId: messageId }]);
  calls[0]!.resolve([]);
  await pause();
  expect([lostIn(after), after.text(PLAIN)]).toEqual([[], 'дальше']);
});

test('while the disk is full, lost files are told once, and their caption comes back once', async () => {
  const disk = await endWhileUploading();
  disk.store.before = (operation) => {
    // The records can be read but not changed, so the window can't note on the disk that it has
    // already told about the files. It has to remember that itself.
    if (operation === 'set_draft_journal') throw diskFull;
  };
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const after = await open({ disk });
  expect([lostIn(after), after.text(PLAIN)]).toEqual([['а.pdf'], 'дальше\n\nподпись']);
  after.writing.unconfirmed.forgetLost();
  after.write(PLAIN, 'о другом');
  // Reconnecting makes the window look at its records again. The disk still holds the old one, but
  // the notice and the caption must not come a second time, nor disturb 'о другом'.
  after.reconnect();
  await pause();
  expect([lostIn(after), after.text(PLAIN)]).toEqual([[], 'о другом']);
  disk.store.before = () => {};
  after.reconnect();
  await pause();
  // There was room on the disk before this window opened. That its notice list is empty shows that
  // the forgotten record was removed from the disk after all.
  const later = await open({ disk: after.kill() });
  expect([lostIn(later), later.text(PLAIN)]).toEqual([[], 'о другом']);
});

test('files that a sign-out has cut off are told at the next sign-in, and their caption comes back', async () => {
  const before = await open();
  before.write(PLAIN, 'три договора');
  before.composer(PLAIN).addFiles([picture('а.pdf')]);
  await before.composer(PLAIN).sendAttachments(true);
  // Not awaited yet, because the upload is cancelled while the sign-out is running. This
  // cancellation isn't the user's, so it must not remove the record from which the next sign-in
  // tells about the file.
  const signedOut = before.signOut();
  // The account's uploads end with it.
  before.uploads[0]!.onCancelled();
  await signedOut;
  await pause();
  const after = await open({ disk: before.disk });
  await pause();
  expect([lostIn(after), after.text(PLAIN)]).toEqual([['а.pdf'], 'три договора']);
});

test('a voice note that waits for another one is a last word, too, and is not lost without a word', async () => {
  const { calls, call } = held<string>();
  const protectedChats = {
    sendAttachments: call as unknown as ProtectedChats['sendAttachments'],
    unsentMessages: async () => [],
  };
  const locks = playLocks();
  const before = await open({ locks, protectedChats });
  const note = { file: picture('голос.ogg'), duration: 1, waveform: [1] };
  // Voice notes go out one at a time: the first is held in its call, and the other two wait behind
  // it.
  for (let count = 0; count < 3; count += 1) before.composer(SAFE).sendVoiceNote(note);
  const allSent = vi.fn();
  void before.writing.allSent([SAFE]).then(allSent);
  await pause();
  calls[0]!.resolve('');
  await pause();
  // One of three notes is out, so whoever waits for the chat must go on waiting. The restart then
  // finds the two others unsent, and names them by what they are and not by their file.
  expect(allSent).not.toHaveBeenCalled();
  const after = await open({ locks, protectedChats, disk: before.kill() });
  await pause();
  const lost = ['голосовое сообщение', 'голосовое сообщение'];
  expect(lostIn(after)).toEqual(lost);
});

test('whoever leaves chats knows when their texts and files are sent', async () => {
  const window = await open();
  service.isReachable = false;
  await window.say(PLAIN, 'пока');
  window.composer(OTHER).addFiles([picture('на память.jpg')]);
  await window.composer(OTHER).sendAttachments(false);
  const left: string[] = [];
  void window.writing.allSent([PLAIN]).then(() => left.push('one'));
  void window.writing.allSent([PLAIN, OTHER]).then(() => left.push('both'));
  await pause();
  expect(left).toEqual([]);
  service.isReachable = true;
  await pause(40_000);
  // The text is out, which settles the wait for the plain chat alone. The wait for both chats goes
  // on until the upload of the other one reports that it is sent.
  expect(left).toEqual(['one']);
  window.uploads[0]!.onSent();
  await pause();
  expect(left).toEqual(['one', 'both']);
});

test('whoever signs out waits for their texts, but not for those that wait for others', async () => {
  const send = async () => {
    // These messages wait for somebody else's device, for which there is no end in sight. A
    // sign-out that waited for them might not finish.
    throw new ChatWaitingError(enrollmentKeyWaiting);
  };
  const window = await open({ protectedChats: { send } });
  service.isReachable = false;
  await window.say(SAFE, 'есть кто?');
  await window.say(SAFE, 'ау');
  await window.say(PLAIN, 'пока');
  const allSent = vi.fn();
  void window.writing.everythingSent().then(allSent);
  await pause();
  // 'пока' lacks nothing but a connection, so it is worth waiting for. Once it is out, the two
  // messages that wait for others don't hold the sign-out back.
  expect(allSent).not.toHaveBeenCalled();
  service.isReachable = true;
  await pause(40_000);
  expect(allSent).toHaveBeenCalled();
});

test('whoever signs out waits for a correction and a voice note, but not for one that has failed', async () => {
  const { calls, call } = held<void>();
  // A separate list of held calls, so that the correction and the voice note can be settled
  // independently.
  const notes = held<string>();
  const window = await open({
    protectedChats: {
      action: call as ProtectedChats['action'],
      sendAttachments: notes.call as ProtectedChats['sendAttachments'],
    },
  });
  window.composer(SAFE).startEdit(own);
  window.write(SAFE, 'опечатка');
  void window.composer(SAFE).submit();
  window.composer(SAFE).sendVoiceNote({ file: picture('голос'), duration: 1, waveform: [1] });
  await pause();
  const allSent = vi.fn();
  void window.writing.everythingSent().then(allSent);
  calls[0]!.resolve();
  await pause();
  expect(allSent).not.toHaveBeenCalled();
  // The correction is saved by now, and the note is the last thing under way. Its failure ends the
  // wait just as success would, since it isn't tried again by itself.
  notes.calls[0]!.reject(new ApiError('x', 500));
  await pause();
  expect(allSent).toHaveBeenCalled();
});

test('whoever signs out does not wait for further words to somebody who has no device yet', async () => {
  const person = { userId: '44444444-4444-4444-8444-444444444444', displayName: 'Борис' };
  const waiting = new ChatWaitingError(enrollmentKeyWaiting);
  const refuse = async () => {
    throw waiting;
  };
  const window = await open({
    protectedChats: {
      beginDirect: async () => {
        // The chat is already known by its id, but the other person has no device that could read
        // it. 'как дела?' is therefore queued in that chat behind 'привет', and neither can go out
        // for now.
        throw new DirectEnrollmentPending(SAFE, waiting);
      },
      resumeEnrollment: refuse,
      send: refuse,
    },
  });
  const composer = window.writing.composers.composer({ person });
  for (const text of ['привет', 'как дела?']) {
    composer.change({ text });
    await composer.submit();
    await pause();
  }
  const allSent = vi.fn();
  void window.writing.everythingSent().then(allSent);
  await pause(15_000);
  expect(allSent).toHaveBeenCalled();
});

test('whoever signs out waits for what had to wait for others, and can go out now', async () => {
  const { calls, call } = held<string>();
  const send = vi.fn(call as ProtectedChats['send']);
  // The first try has to wait for others, and the one after it is held by the test. The single
  // held call shows that the message is already being tried again.
  send.mockRejectedValueOnce(new ChatWaitingError(enrollmentKeyWaiting));
  const window = await open({ protectedChats: { send } });
  await window.say(SAFE, 'ключ под ковриком');
  await pause();
  expect(calls).toHaveLength(1);
  const allSent = vi.fn();
  void window.writing.everythingSent().then(allSent);
  await pause();
  // The item has waited for others before, yet now it is really being sent. The wait must go by
  // its present state and not by its earlier error.
  expect(allSent).not.toHaveBeenCalled();
  calls[0]!.resolve('');
  await pause();
  expect(allSent).toHaveBeenCalled();
});

test('whoever signs out does not lose unawares what did not fit on the disk', async () => {
  const window = await open();
  window.disk.store.before = (operation) => {
    if (/^(?:outbox_put|set_draft_journal)$/.test(operation)) throw diskFull;
  };
  await window.say(SAFE, 'важное');
  const allSent = vi.fn();
  void window.writing.everythingSent().then(allSent);
  await pause(15_000);
  // The text is in memory alone, so signing out now would lose it. It counts as unsent although no
  // request is under way, and the wait ends after there is room on the disk again.
  expect(allSent).not.toHaveBeenCalled();
  window.disk.store.before = () => {};
  await pause(60_000);
  expect(allSent).toHaveBeenCalled();
});

test('whoever signs out does not wait for the next try, but for what another tab still sends', async () => {
  const locks = playLocks();
  const { calls, call } = held<string>();
  const window = await open({ locks });
  service.isReachable = false;
  await window.say(PLAIN, 'пока');
  // After 40 seconds without a service the next try may be some time away. Asking whether
  // everything is sent must start one at once, as the wait has to end within 5 seconds.
  await pause(40_000);
  service.isReachable = true;
  const allSent = vi.fn();
  void window.writing.everythingSent().then(allSent);
  await pause();
  expect(allSent).toHaveBeenCalledTimes(1);

  const other = await open({ locks, disk: window.disk, protectedChats: { send: call as never } });
  await other.say(SAFE, 'и спасибо');
  await pause(1_000);
  void window.writing.everythingSent().then(allSent);
  await pause();
  // The message lies in the outbox that both tabs share, but the other tab is sending it. Still
  // one call: this tab must wait for the other's work, too, and is released when that request
  // ends.
  expect(allSent).toHaveBeenCalledTimes(1);
  calls[0]!.resolve('');
  await pause();
  expect(allSent).toHaveBeenCalledTimes(2);
});

test.each([PLAIN, SAFE])(
  'of two tabs the one that stays open tells which files of the other are lost, once: %s',
  async (chat) => {
    const { calls, call } = held<string>();
    const ids: string[] = [];
    const protectedChats: Partial<ProtectedChats> = {
      sendAttachments: (_chatId, _text, _items, details) => {
        ids.push(details!.messageId!);
        return call() as never;
      },
      unsentMessages: async () => [],
    };
    // Common locks let a tab find out whether another one is still open. That decides whether its
    // unfinished files are under way or lost.
    const locks = playLocks();
    const first = await open({ locks, protectedChats });
    const send = async (name: string) => {
      first.composer(chat).addFiles([picture(name)]);
      void first.composer(chat).sendAttachments(true);
      await pause();
    };
    await send('первый.mkv');
    const { disk } = first;
    const others = [
      await open({ locks, protectedChats, disk }),
      await open({ locks, protectedChats, disk }),
    ] as const;
    await pause();
    // The first file goes out properly, so that after the end of its tab just the second may be
    // reported. Plain chats learn it from the upload, protected ones from the device's answer.
    if (chat === PLAIN) first.uploads[0]!.onSent();
    else calls[0]!.resolve('');
    await pause();
    await send('второй.mkv');
    // Writing in the same chat stores a draft from a tab that doesn't own the files. This must
    // neither touch the record of the other tab nor be a reason to call its file lost.
    others[0].write(chat, 'что-то ещё');
    await pause();
    expect(others.flatMap(lostIn)).toEqual([]);
    first.kill();
    for (const other of others) other.reconnect();
    await pause();
    // Both remaining tabs look at the record at the same time, and the joined list has one name.
    // So exactly one of them has taken over the report.
    expect(others.flatMap(lostIn)).toEqual(['второй.mkv']);
    const after = await open({ locks, protectedChats, disk });
    await pause();
    // A tab opened later finds nothing more to tell. The one name in the list is still that of the
    // earlier notice.
    expect([...others, after].flatMap(lostIn)).toEqual(['второй.mkv']);
  },
);

test('a caption that comes back while other files are chosen stays below theirs', async () => {
  const { ids, sendAttachments } = endlessUploads();
  const protectedChats: Partial<ProtectedChats> = {
    sendAttachments,
    unsentMessages: async () => ids,
  };
  const before = await open({ protectedChats });
  before.write(SAFE, 'три договора');
  before.composer(SAFE).addFiles([picture('а.pdf')]);
  void before.composer(SAFE).sendAttachments(true);
  await pause();
  const after = await open({ disk: before.kill(), protectedChats });
  await pause();
  const composer = after.composer(SAFE);
  composer.addFiles([picture('б.pdf')]);
  // The device has given the files up. chatsChanged() makes the window look again, and the old
  // caption returns while the dialog for 'б.pdf' is open.
  ids.length = 0;
  after.writing.unconfirmed.chatsChanged();
  await pause();
  composer.changeCaption('к другому', []);
  composer.closeAttachments();
  await pause();
  // The caption of the files being chosen comes first, and the one that returned stands below it.
  // Had it been mixed in earlier, changing the caption to 'к другому' would have overwritten it.
  expect([lostIn(after), after.text(SAFE)]).toEqual([['а.pdf'], 'к другому\n\nтри договора']);
});

test('a text deleted after a lost answer is taken back once there is a line, though the first try was cut off', async () => {
  const { calls, call } = held<{ id: string; clientMessageId: string }[]>();
  const deleteMessage = vi.fn();
  const window = await open({ newestMessages: call, chatsApi: { deleteMessage } });
  service.isReachable = false;
  await window.say(PLAIN, 'не туда');
  await pause(1_000);
  const { outbox } = window.writing;
  const { id } = outbox.itemsOf(PLAIN)[0]!;
  // The user deletes a message whose request failed without an answer, so it may have arrived. It
  // has to be looked up among the newest messages by its own id, and deleted there if found.
  await outbox.discard(PLAIN, id);
  await pause();
  window.reconnect();
  // The search itself is cut off. That says nothing about the message, so the wish to delete it
  // must be kept and the search repeated.
  calls[0]!.reject(new TypeError('Failed to fetch'));
  await pause();
  // If no second search was made, the optional call does nothing, and the expectation below fails
  // with a clear message.
  calls[1]?.resolve([{ id: 'server', clientMessageId: id }]);
  await pause();
  expect(deleteMessage).toHaveBeenCalledWith(PLAIN, 'server');
});

test('a text deleted after a lost answer is taken back at once, also while the device is busy', async () => {
  const deleteMessage = vi.fn();
  const window = await open({ chatsApi: { deleteMessage } });
  service.isDeaf = true;
  await window.say(PLAIN, 'не туда');
  await pause(1_000);
  // Storing the draft hangs for good. Deleting the message at the service must not wait behind it,
  // because the other person may read the message meanwhile.
  window.disk.store.before = (operation) => operation === 'set_draft_journal' && new Promise(() => {});
  const { outbox } = window.writing;
  await outbox.discard(PLAIN, outbox.itemsOf(PLAIN)[0]!.id);
  await pause(1_000);
  expect(deleteMessage).toHaveBeenCalledOnce();
});

test('lost files of a chat that the account has left are told, too, and nothing goes on asking for them', async () => {
  const before = await open();
  before.composer(PLAIN).addFiles([picture('а.pdf')]);
  await before.composer(PLAIN).sendAttachments(true);
  const newestMessages = vi.fn(async () => Promise.reject(new ApiError('Bad Gateway', 502)));
  const after = await open({ disk: before.kill(), newestMessages });
  await pause(3_600_000);
  // A 502 leaves open whether the file has arrived, so nothing is reported. The window has asked
  // once in an hour, and waits for a reason to ask again.
  expect([newestMessages.mock.calls.length, lostIn(after)]).toEqual([1, []]);
  // A 403 is an answer: the account has no access to the chat any more, so asking further is
  // pointless. The file is then reported as lost.
  newestMessages.mockRejectedValue(new ApiError('Forbidden', 403));
  after.reconnect();
  await pause();
  expect(lostIn(after)).toEqual(['а.pdf']);
});

test('a browser that is opened without a connection calls nothing lost that may have arrived', async () => {
  const before = await open();
  before.composer(PLAIN).addFiles([picture('а.pdf')]);
  await before.composer(PLAIN).sendAttachments(true);
  // The window and the question below share this object, so setting one field brings both online
  // together.
  const line = { isOnline: false };
  const newestMessages = async () => {
    if (!line.isOnline) throw new TypeError('Not signed in yet');
    return [];
  };
  const after = await open({ disk: before.kill(), line, newestMessages });
  await pause();
  // The question failed because there was no connection yet. An error of this kind must not be
  // read as an empty list, which is what would prove the file lost.
  expect(lostIn(after)).toEqual([]);
  line.isOnline = true;
  after.reconnect();
  await pause();
  expect(lostIn(after)).toEqual(['а.pdf']);
});

test('a text that is deleted while files go out brings back their caption only when they are cancelled, too', async () => {
  const window = await open();
  service.isReachable = false;
  await window.say(PLAIN, 'завтра в семь');
  window.write(PLAIN, 'вот карта');
  window.composer(PLAIN).addFiles([picture('карта.png')]);
  await window.composer(PLAIN).sendAttachments(true);
  const { outbox } = window.writing;
  void outbox.discard(PLAIN, outbox.itemsOf(PLAIN)[0]!.id);
  await pause();
  // The deleted text comes back alone. The caption still belongs to an upload that is under way,
  // and would be sent and shown as a draft at once if it returned now.
  expect(window.text(PLAIN)).toBe('завтра в семь');
  window.uploads[0]!.onCancelled();
  await pause();
  expect(window.text(PLAIN)).toBe('завтра в семь\n\nвот карта');
});

test('files without a caption neither bring back nor take away that of others under way', async () => {
  const window = await open();
  const composer = window.composer(PLAIN);
  window.write(PLAIN, 'вот карта');
  // The first round takes 'вот карта' as its caption, which leaves the field empty for the two
  // others. They go without a caption, while that of the first is still waiting.
  for (const name of ['карта.png', 'кот.png', 'дом.png']) {
    composer.addFiles([picture(name)]);
    await composer.sendAttachments(true);
  }
  const [map, cat, house] = window.uploads;
  cat!.onCancelled();
  await pause();
  expect(window.text(PLAIN)).toBe('');
  map!.onCancelled();
  // The third file goes out just after the first was cancelled. Its draft version must not cover
  // the caption that has come back, or sending a picture without words would clear it.
  void house!.prepareDraft().then((version) => version && house!.onDraftSent(version));
  await pause();
  expect(window.text(PLAIN)).toBe('вот карта');
});

test('files of a plain chat are handed over at once, and the caption is kept until they are sent', async () => {
  const window = await open();
  const composer = window.composer(PLAIN);
  window.write(PLAIN, 'смотри');
  composer.addFiles([picture('a.jpg')]);
  await composer.sendAttachments(true);
  const [upload] = window.uploads;
  // Files sent with true are handed over as plain files; the test with false above gets the
  // display mode 'media'.
  expect(upload).toMatchObject({ chatId: PLAIN, caption: 'смотри', files: [{ displayMode: 'file' }] });
  await pause();
  // The field is empty, but the service's draft keeps the caption until the files are out. If the
  // upload broke off on a device that is gone, the words would still be there.
  expect([window.text(PLAIN), service.draft(PLAIN).value?.text]).toEqual(['', 'смотри']);
  // No time passes before the next check, so the caption is back in the field at once and becomes
  // that of the next files.
  upload!.onCancelled();
  expect(window.text(PLAIN)).toBe('смотри');

  composer.addFiles([picture('a.jpg')]);
  await composer.sendAttachments(true);
  const [, again] = window.uploads;
  const version = await again!.prepareDraft();
  // The version names the draft that this message uses up. The service clears it on sending, and
  // onDraftSent() tells the window to drop its own copy.
  void service.sendMessage(PLAIN, 'смотри', { draftVersion: version });
  await pause(5);
  again!.onDraftSent(version!);
  await pause();
  expect([window.text(PLAIN), service.draft(PLAIN).value]).toEqual(['', null]);
});

test('a caption that another text has replaced still goes out', async () => {
  const window = await open();
  window.write(PLAIN, 'подпись');
  window.composer(PLAIN).addFiles([picture('a.jpg')]);
  await window.composer(PLAIN).sendAttachments(false);
  await window.say(PLAIN, 'текст вдогонку');
  await pause();
  // The draft that held the caption has been replaced and sent as another message. Preparing it
  // must still succeed, since an error here would stop an upload that has its caption already.
  await expect(window.uploads[0]!.prepareDraft()).resolves.not.toThrow();
  expect([window.text(PLAIN), service.draft(PLAIN).value]).toEqual(['', null]);
});

test.each([
  ['sent', 'лишнее'],
  ['closed', 'подпись\n\nлишнее'],
])(
  'a text that comes back while files are chosen is no caption, and is there when they are %s',
  async (end, text) => {
    const sendMessage = async () => {
      throw new ApiError('Forbidden', 403);
    };
    const window = await open({ chatsApi: { sendMessage } });
    const composer = window.composer(PLAIN);
    await window.say(PLAIN, 'лишнее');
    await pause();
    composer.addFiles([picture('a.jpg')]);
    composer.changeCaption('под', []);
    const { outbox } = window.writing;
    // The deleted text returns while the dialog is open. It must not get into the caption, as it
    // would then be sent with the picture without the user's wish.
    await outbox.discard(PLAIN, outbox.itemsOf(PLAIN)[0]!.id);
    expect(composer.state.getState().attachmentCaption).toBe('под');
    composer.changeCaption('подпись', []);
    await pause();
    // It would outlive a crash.
    expect(service.draft(PLAIN).value?.text).toBe('подпись\n\nлишнее');
    if (end === 'closed') composer.closeAttachments();
    else {
      await composer.sendAttachments(false);
      expect(window.uploads).toMatchObject([{ caption: 'подпись' }]);
    }
    await pause();
    // When the files are sent, the caption goes with them and 'лишнее' remains. When the dialog is
    // closed, both stand in the field, the caption first. The service's draft has to agree in
    // either case.
    expect([window.text(PLAIN), service.draft(PLAIN).value?.text]).toEqual([text, text]);
  },
);

test('a caption and a text that have both come back are there once', async () => {
  const refuse = async () => Promise.reject(new ApiError('Forbidden', 403));
  const window = await open({ chatsApi: { sendMessage: refuse } });
  const composer = window.composer(PLAIN);
  await window.say(PLAIN, 'лишнее');
  await pause();
  composer.addFiles([picture('a.jpg')]);
  composer.changeCaption('подпись', []);
  const { outbox } = window.writing;
  await outbox.discard(PLAIN, outbox.itemsOf(PLAIN)[0]!.id);
  await composer.sendAttachments(false);
  window.uploads[0]!.onCancelled();
  await pause();
  // The order differs from that after closing the dialog. Here 'лишнее' is in the field first, and
  // the caption joins it when the upload is cancelled.
  expect(window.text(PLAIN)).toBe('лишнее\n\nподпись');
});

test('a text that comes back while files are sent in vain would outlive a crash', async () => {
  const { calls, call } = held<string>();
  const window = await open({
    protectedChats: {
      send: async () => {
        throw new ApiError('Forbidden', 403);
      },
      sendAttachments: call as ProtectedChats['sendAttachments'],
      unsentMessages: async () => [],
      cancelPending: async () => 'empty',
    },
  });
  await window.say(SAFE, 'лишнее');
  await pause();
  const composer = window.composer(SAFE);
  composer.addFiles([picture('a.jpg')]);
  composer.changeCaption('подпись', []);
  void composer.sendAttachments(false);
  await pause();
  const { outbox } = window.writing;
  await outbox.discard(SAFE, outbox.itemsOf(SAFE)[0]!.id);
  calls[0]!.reject(new TypeError('Failed to fetch'));
  await pause();
  // The failed files are still in the dialog, and the service's draft holds their caption together
  // with the returned text. After the second try succeeds, the caption alone must disappear from
  // it.
  expect(service.draft(SAFE).value?.text).toBe('подпись\n\nлишнее');
  void composer.sendAttachments(false);
  await pause();
  calls[1]!.resolve('');
  await pause();
  expect([window.text(SAFE), service.draft(SAFE).value?.text]).toEqual(['лишнее', 'лишнее']);
});

test('a text that comes back while files are sent is there after a crash, and so is their caption', async () => {
  const protectedChats: Partial<ProtectedChats> = {
    send: async () => Promise.reject(new ApiError('Forbidden', 403)),
    sendAttachments: () => new Promise(() => {}),
    unsentMessages: async () => [],
    cancelPending: async () => 'empty',
  };
  const before = await open({ protectedChats });
  await before.say(SAFE, 'лишнее');
  await pause();
  before.composer(SAFE).addFiles([picture('a.jpg')]);
  before.composer(SAFE).changeCaption('подпись', []);
  void before.composer(SAFE).sendAttachments(false);
  await pause();
  // Taking the chat's messages back while its files are being sent puts 'лишнее' into the empty
  // field. The caption isn't in the field then, and has to be recorded separately to survive the
  // crash.
  await before.writing.outbox.removeChat(SAFE);
  const after = await open({ protectedChats, disk: before.kill() });
  await pause();
  expect(after.text(SAFE)).toBe('лишнее\n\nподпись');
});

test('a text that came back below a caption stays when the files go out after a restart', async () => {
  const { ids, sendAttachments } = endlessUploads();
  const protectedChats: Partial<ProtectedChats> = {
    send: async () => Promise.reject(new ApiError('Forbidden', 403)),
    sendAttachments,
    unsentMessages: async () => ids,
    cancelPending: async () => 'empty',
  };
  const before = await open({ protectedChats });
  await before.say(SAFE, 'лишнее');
  await pause();
  before.composer(SAFE).addFiles([picture('a.jpg')]);
  before.composer(SAFE).changeCaption('подпись', []);
  const { outbox } = before.writing;
  await outbox.discard(SAFE, outbox.itemsOf(SAFE)[0]!.id);
  void before.composer(SAFE).sendAttachments(false);
  await pause();
  const after = await open({ protectedChats, disk: before.kill() });
  await pause();
  // The device still has the files after the restart, so their caption is spoken for. The draft
  // held both texts before, and removing the caption must leave the other one whole.
  expect([after.text(SAFE), service.draft(SAFE).value?.text]).toEqual(['лишнее', 'лишнее']);
});

test.each([
  ['write', 'send'],
  ['write', 'caption', 'send'],
  ['caption', 'write', 'send'],
  ['caption', 'send', 'write'],
] as const)(
  'what is written elsewhere while files are chosen is there when they are out: %s, %s, %s',
  async (...steps) => {
    const { calls, call } = held<string>();
    const protectedChats = { sendAttachments: call as ProtectedChats['sendAttachments'] };
    const [desktop, phone] = [await open({ protectedChats }), await open()];
    // Its user is at the phone.
    desktop.isTyping = false;
    const composer = desktop.composer(SAFE);
    composer.show();
    composer.addFiles([picture('кот.jpg')]);
    // The steps of a case are played in its order, with time to settle after each. 'send' doesn't
    // wait for its end, so that 'write' can also happen while the files are under way.
    const play = {
      caption: async () => composer.changeCaption('кот', []),
      send: async () => void composer.sendAttachments(false),
      async write() {
        // The phone first learns the current draft, possibly with the caption in it. Its text then
        // replaces that draft properly and doesn't lead to a conflict.
        phone.hearOfDraft(SAFE);
        await pause();
        phone.write(SAFE, 'написано в дороге');
        await pause();
        desktop.hearOfDraft(SAFE);
      },
    };
    for (const step of steps) {
      await play[step]();
      await pause();
    }
    calls[0]!.resolve('');
    await pause();
    // The files end their own caption and nothing else. In whichever order the steps came, the
    // phone's text is newer than the caption and must remain in both places.
    expect(desktop.text(SAFE)).toBe('написано в дороге');
    expect(service.draft(SAFE).value?.text).toBe('написано в дороге');
  },
);

/** Files with a caption are chosen on one device, and their user is at another one. */
async function captionAndPhone() {
  const { calls, call } = held<string>();
  const protectedChats = { sendAttachments: call as ProtectedChats['sendAttachments'] };
  const [desktop, phone] = [await open({ protectedChats }), await open()];
  desktop.isTyping = false;
  const composer = desktop.composer(SAFE);
  composer.addFiles([picture('кот.jpg')]);
  composer.changeCaption('кот', []);
  await pause();
  const write = async (text: string) => {
    phone.hearOfDraft(SAFE);
    await pause();
    phone.write(SAFE, text);
    await pause();
    desktop.hearOfDraft(SAFE);
    await pause();
  };
  const send = async () => {
    void composer.sendAttachments(false);
    await pause();
    // The latest call is the one that the test wants to settle, as a failed send may have left an
    // earlier one in the list.
    return calls.at(-1)!;
  };
  return { desktop, write, send };
}

test('a caption that another device goes on with or sends stands nowhere twice', async () => {
  const { desktop, write } = await captionAndPhone();
  const composer = desktop.composer(SAFE);
  for (const text of ['кот на доске', 'кот спит на доске', 'кит спит на доске']) {
    // Each text is a small change of the one before it, so it counts as the same caption written
    // on elsewhere. It replaces the caption in the dialog and isn't kept beside it.
    await write(text);
    expect(composer.state.getState().attachmentCaption).toBe(text);
  }
  composer.closeAttachments();
  expect(desktop.text(SAFE)).toBe('кит спит на доске');
  composer.addFiles([picture('кот.jpg')]);
  // An empty draft means that the phone has sent or deleted the words. Closing the dialog must not
  // bring them back from this window's own copy.
  await write('');
  composer.closeAttachments();
  expect(desktop.text(SAFE)).toBe('');
});

test.each(['before the files go out', 'meanwhile'])(
  'what another device has written over a caption and sent %s does not come back',
  async (when) => {
    const { desktop, write, send } = await captionAndPhone();
    // In the case 'meanwhile' the files are under way before the phone writes. Otherwise this is
    // false, and they are sent after the phone has finished.
    const sendFirst = when === 'meanwhile' && (await send());
    await write('написано в дороге');
    await write('');
    (sendFirst || (await send())).resolve('');
    await pause();
    // The phone's text differs from the caption, but it was emptied there as well. Neither of the
    // two may reappear when the files are out.
    expect([desktop.text(SAFE), service.draft(SAFE).value]).toEqual(['', null]);
  },
);

test('what another device has written over a caption stays though the response for the files is lost', async () => {
  const { desktop, write, send } = await captionAndPhone();
  await write('написано в дороге');
  // The failed answer puts the files back into the dialog after the phone has written its own
  // text. That text must be kept apart from the caption until the second try ends.
  (await send()).reject(new TypeError('Failed to fetch'));
  await pause();
  // The message has ended the draft.
  await write('');
  (await send()).resolve('');
  await pause();
  expect(desktop.text(SAFE)).toBe('написано в дороге');
});

test('a caption does not come back because the message that it replies to was deleted on its way', async () => {
  const { calls, call } = held<string>();
  const protectedChats = { sendAttachments: call as ProtectedChats['sendAttachments'] };
  const composer = (await open({ protectedChats })).composer(SAFE);
  composer.startReply('m1', { id: 'm1', senderId: 'boris', text: 'где?', isDeleted: false });
  composer.addFiles([picture('кот.jpg')]);
  composer.changeCaption('вот', []);
  void composer.sendAttachments(false);
  // The deletion removes the reply while the files are under way. This changes the composer but
  // not the words, and must not be taken for something new that the user has written.
  composer.messageDeleted('m1');
  await pause();
  calls[0]!.resolve('');
  await pause();
  expect(composer.state.getState().text).toBe('');
});

test('closing the dialog brings the caption back; nothing is dropped into an edit', async () => {
  const window = await open();
  const composer = window.composer(PLAIN);
  window.write(PLAIN, 'текст');
  composer.addFiles([picture('a.png')]);
  composer.changeCaption('текст и ещё', []);
  composer.closeAttachments();
  expect(composer.state.getState()).toMatchObject({ text: 'текст и ещё', composerFiles: [] });
  composer.startEdit(own);
  // An edit has no room for files, so they are refused with false, and the text being corrected
  // stays as it was.
  expect([composer.addFiles([picture('a.png')]), window.text(PLAIN)]).toEqual([false, 'опечатко']);
});

test('voice notes go out one after the other; a failed one is repeated without a second upload', async () => {
  const note = (name: string): VoiceNote => ({ file: picture(name), duration: 1, waveform: [1] });
  const uploaded: string[] = [];
  const sent: unknown[] = [];
  let fails = true;
  const chatsApi = {
    // push() returns the new length, so the files get the ids 1 and 2 in the order of their
    // upload. A repeated upload would show up as a third entry.
    uploadAttachment: async (_: string, file: File) => ({
      attachment: { id: `${uploaded.push(file.name)}` },
    }),
    sendMessage: async (...args: unknown[]) => {
      if (fails) throw new TypeError('Failed to fetch');
      sent.push(args);
      return { messageId: '' };
    },
  } as unknown as ChatsClient;
  const window = await open({ chatsApi });
  const composer = window.composer(PLAIN);
  composer.sendVoiceNote(note('один.ogg'));
  composer.sendVoiceNote(note('два.ogg'));
  await pause();
  const notes = () => composer.state.getState().voiceNotes;
  // Both notes have failed, so the failure of the first doesn't keep the second from being tried.
  expect(notes().map(({ error }) => error)).toEqual([expect.any(String), expect.any(String)]);
  const { state } = window.writing.composers;
  expect(state.getState().failedVoiceNotes).toBe(2);
  fails = false;
  const [first, second] = notes();
  composer.discardVoiceNote(second!.id);
  composer.retryVoiceNote(first!.id);
  await pause();
  // The retried note is sent with the attachment from its first try: there are still two uploads,
  // and one message. The discarded one hasn't gone out.
  expect([notes(), uploaded, sent.length]).toEqual([[], ['один.ogg', 'два.ogg'], 1]);
  expect(state.getState()).toEqual({ hasUnsaved: false, failedVoiceNotes: 0 });
  expect(sent[0]).toMatchObject([PLAIN, undefined, { clientMessageId: first!.id, attachmentIds: ['1'] }]);
});

test.each([PLAIN, SAFE])('a voice note is in view until its chat shows the message: %s', async (chat) => {
  const shown: string[] = [];
  const show = async (id: string) => {
    // Checked inside the callback, at the very moment when the chat is given the message. Removed
    // any earlier, the note would vanish from the screen before the message appears.
    expect(window.composer(chat).state.getState().voiceNotes).toHaveLength(1);
    shown.push(id);
  };
  const messages = {
    ...noMessages,
    readStored: () => show('stored'),
    showSent: ({ messageId }: { messageId: string }) => void show(messageId),
  };
  const window = await open({
    messages,
    chatsApi: {
      uploadAttachment: async () => ({ attachment: { id: 'a1' } }),
      sendMessage: async () => ({ messageId: 'answered' }),
    } as unknown as ChatsClient,
    protectedChats: { sendAttachments: async () => '' },
  });
  window.composer(chat).sendVoiceNote({ file: picture('голос.ogg'), duration: 1, waveform: [1] });
  await pause();
  // A plain chat is shown the message by the id in the service's answer, whereas a protected one
  // reads what the device has stored.
  expect(shown).toEqual([chat === PLAIN ? 'answered' : 'stored']);
  expect(window.composer(chat).state.getState().voiceNotes).toEqual([]);
});

test('a voice note that failed yesterday is uploaded again, since the service has forgotten its file', async () => {
  const stored = new Set<string>();
  const sent: string[][] = [];
  let isConnected = false;
  const chatsApi = {
    uploadAttachment: async () => {
      const id = crypto.randomUUID();
      stored.add(id);
      return { attachment: { id } };
    },
    sendMessage: async (_chat: string, _text: undefined, options: { attachmentIds: string[] }) => {
      if (!isConnected) throw new TypeError('Failed to fetch');
      // The service accepts an attachment only while it still remembers it. After stored.clear()
      // the id from the first upload gets a 400.
      if (!options.attachmentIds.every((id) => stored.has(id))) throw new ApiError('Unknown attachment', 400);
      sent.push(options.attachmentIds);
      return { messageId: '' };
    },
  } as unknown as ChatsClient;
  const window = await open({ chatsApi });
  const composer = window.composer(PLAIN);
  composer.sendVoiceNote({ file: picture('голос.ogg'), duration: 60, waveform: [1] });
  await pause();
  stored.clear();
  isConnected = true;
  composer.retryVoiceNote(composer.state.getState().voiceNotes[0]!.id);
  await pause();
  // One retry by the user is enough: the note has to get a new attachment and then be sent,
  // without ending in an error about the old one.
  expect([sent.length, composer.state.getState().voiceNotes]).toEqual([1, []]);
});

test('what arrived by itself after its sending failed is no longer offered', async () => {
  const arrived: string[] = [];
  const sendAttachments: ProtectedChats['sendAttachments'] = async (_chatId, _text, _items, details) => {
    const id = details!.messageId!;
    if (arrived.includes(id)) return id;
    arrived.push(id);
    throw new TypeError('Failed to fetch');
  };
  const localHistory = async () => arrived.map((messageId) => ({ messageId }));
  const window = await open({
    protectedChats: { sendAttachments, localHistory } as unknown as ProtectedChats,
  });
  const composer = window.composer(SAFE);
  composer.sendVoiceNote({ file: picture('голос.ogg'), duration: 1, waveform: [1] });
  await pause();
  composer.addFiles([picture('a.jpg')]);
  await composer.sendAttachments(false);
  const state = () => composer.state.getState();
  // Both sends have reached the history and then thrown, so the note and the picture are still
  // offered for another try.
  expect([state().voiceNotes.length, state().composerFiles.length]).toEqual([1, 1]);

  window.writing.composers.observeAccepted(
    SAFE,
    arrived.map((id) => ({ id })),
  );
  await pause();
  expect(state()).toMatchObject({ voiceNotes: [], composerFiles: [], attachmentError: null });
  // The two entries are those of the first tries. The offers were withdrawn because the messages
  // were seen, not by sending them again.
  expect(arrived).toHaveLength(2);
});

test.each([
  [
    'the chat shows it',
    (window: PlayedWindow, id: string) => window.writing.composers.observeAccepted(SAFE, [{ id }]),
  ],
  ['the user closes the dialog', (window: PlayedWindow) => window.composer(SAFE).closeAttachments()],
])('a caption written after a picture seemed to fail stays when %s', async (_, close) => {
  const arrived: string[] = [];
  const protectedChats = {
    sendAttachments: async (...[, , , details]: Parameters<ProtectedChats['sendAttachments']>) => {
      arrived.push(details!.messageId!);
      throw new TypeError('Failed to fetch');
    },
    localHistory: async () => arrived.map((messageId) => ({ messageId })),
    cancelPending: async () => 'accepted',
  } as unknown as ProtectedChats;
  const window = await open({ protectedChats });
  const composer = window.composer(SAFE);
  composer.addFiles([picture('кот.jpg')]);
  await composer.sendAttachments(false);
  // The picture went out without a caption, so these words can't be part of its message. They are
  // new text, and must stay in the field however the dialog ends.
  composer.changeCaption('Это Барсик', []);
  close(window, arrived[0]!);
  await pause();
  expect(composer.state.getState().composerFiles).toEqual([]);
  expect([window.text(SAFE), arrived.length]).toEqual(['Это Барсик', 1]);
});

test.each([
  ['at once', 0],
  ['late', 5_000],
])('a cancelled text whose request ends %s comes back and never goes out', async (_, delay) => {
  const { calls, call } = held<string>();
  const window = await open({
    protectedChats: {
      send: call as ProtectedChats['send'],
      unsentMessages: async () => window.writing.outbox.state.getState().items.map(({ id }) => id),
      cancelPending: async () => {
        // The device confirms the cancellation at once, but the open send request ends 0 or 5
        // seconds later with an error. That error must not count as a failure that deserves
        // another try.
        setTimeout(() => calls[0]!.reject(new Error('Отправка отменена.')), delay);
        return 'cancelled';
      },
    },
  });
  await window.say(SAFE, 'лишнее');
  await pause(50);
  await window.composer(SAFE).cancelPendingSend();
  // A minute leaves room for a retry that shouldn't happen. One call in the end shows that the
  // cancelled text wasn't sent again.
  await pause(60_000);
  expect([window.text(SAFE), calls.length]).toEqual(['лишнее', 1]);
  expect(window.writing.outbox.state.getState().items).toEqual([]);
});

test('the application closes once the device has heard that all of a chat is taken back', async () => {
  const cancelPending = vi.fn(async () => 'cancelled' as const);
  const unsentMessages = async () => {
    await new Promise((resolve) => setTimeout(resolve, 300));
    return ['files'];
  };
  const localHistory = async () => [];
  const window = await open({ protectedChats: { unsentMessages, cancelPending, localHistory } });
  void window.composer(SAFE).cancelPendingSend();
  // Reads the number of cancellations at the moment when closing is allowed. The device needs 300
  // ms to list its messages first, so closing too early would give 0.
  const heard = finishBeforeClosing().then(() => cancelPending.mock.calls.length);
  await pause();
  expect(await heard).toBe(1);
});

test('the application closes once a deleted message is a draft again', async () => {
  const cancelPending = async () => {
    await new Promise((resolve) => setTimeout(resolve, 300));
    return 'cancelled' as const;
  };
  const send = held<string>().call as ProtectedChats['send'];
  const window = await open({ protectedChats: { send, cancelPending } });
  await window.say(SAFE, 'лишнее');
  const { disk, writing } = window;
  disk.store.before = () => new Promise((resolve) => setTimeout(resolve, 5));
  void writing.outbox.discard(SAFE, writing.outbox.itemsOf(SAFE)[0]!.id);
  // The window ends as soon as closing is allowed. What the deletion still has to write, at 5 ms
  // per operation, must be on the disk by then, so the outbox is looked at there and not in
  // memory.
  void finishBeforeClosing().then(() => window.kill());
  await pause();
  expect(disk.store.outbox.items).toEqual([]);
});

test('a text that went out before the rest of its chat was cancelled does not come back', async () => {
  const ids = () => window.writing.outbox.state.getState().items.map(({ id }) => id);
  const window = await open({
    protectedChats: {
      send: held<string>().call as ProtectedChats['send'],
      unsentMessages: async () => ids(),
      cancelPending: async () => 'cancelled',
      // The history already contains the message, although cancelPending answers 'cancelled' for
      // the chat. The history decides here: the text has gone out and must not return as a draft.
      localHistory: async () => ids().map((messageId) => ({ messageId })) as never,
    },
  });
  await window.say(SAFE, 'ушло');
  await pause(50);
  await window.composer(SAFE).cancelPendingSend();
  await pause();
  expect(window.text(SAFE)).toBe('');
});

test('a first message takes the unsent text along into the new chat with the person', async () => {
  const person = { userId: '44444444-4444-4444-8444-444444444444', displayName: 'Борис' };
  const { calls, call } = held<{ chatId: string }>();
  const window = await open({ protectedChats: { beginDirect: call as never } });
  const composer = window.writing.composers.composer({ person });
  composer.change({ text: 'привет' });
  await composer.submit();
  // Typed while the chat is still being created, so it is written in the person's composer. It has
  // to move into the new chat without being sent along with 'привет'.
  composer.change({ text: 'как де' });
  await pause();
  calls[0]!.resolve({ chatId: SAFE });
  await pause(20_000);
  expect(composer.state.getState()).toMatchObject({ openedChatId: SAFE, text: '' });
  expect([window.text(SAFE), service.draft(SAFE).value?.text]).toEqual(['как де', 'как де']);
  expect(service.messages).toMatchObject([{ chatId: SAFE, text: 'привет' }]);
});

test('what was begun for somebody stays for them when files are added to it or put away', async () => {
  const partners = { [SAFE]: 'clara' };
  const sendAttachments = vi.fn(async (..._: Parameters<ProtectedChats['sendAttachments']>) => '');
  const window = await open({ partners, protectedChats: { sendAttachments } });
  const composer = window.composer(SAFE);
  window.write(SAFE, 'Клара, это тайна');
  // Somebody else is now behind the same chat id. The text was begun for 'clara', and neither
  // adding files, closing the dialog nor adding them again may bind it to 'eva'.
  partners[SAFE] = 'eva';
  composer.addFiles([picture('а.png')]);
  composer.closeAttachments();
  composer.addFiles([picture('а.png')]);
  void composer.sendAttachments(true);
  await pause();
  const [chatId, caption, , details] = sendAttachments.mock.lastCall!;
  expect([chatId, caption, details]).toMatchObject([SAFE, 'Клара, это тайна', { partnerId: 'clara' }]);
});

test.each([
  [
    'a correction in front of it is begun anew',
    (window: PlayedWindow) => {
      window.composer(SAFE).startEdit(own);
      // Emptying the field normally ends what was begun there. During an edit it concerns the
      // correction alone, and the text put aside must keep its person.
      window.write(SAFE, '');
      window.write(SAFE, 'опечатка');
      window.composer(SAFE).cancelEdit();
    },
  ],
  [
    'it could not be stored and is corrected',
    async (window: PlayedWindow) => {
      window.disk.store.before = (operation) => {
        if (operation === 'outbox_put') throw new Error('диск сломан');
      };
      await window.composer(SAFE).submit();
      window.disk.store.before = () => {};
      window.write(SAFE, 'тайна для Клары!');
    },
  ],
  [
    'it is taken back',
    async (window: PlayedWindow) => {
      await window.composer(SAFE).submit();
      const { outbox } = window.writing;
      await outbox.discard(SAFE, outbox.itemsOf(SAFE)[0]!.id);
    },
  ],
  [
    'it is taken back below something that was begun since',
    async (window: PlayedWindow) => {
      await window.composer(SAFE).submit();
      // 'привет' is begun after the change of person, and the older text then joins it. Together
      // they are for the person of the older text, as its words were meant for nobody else.
      window.write(SAFE, 'привет');
      const { outbox } = window.writing;
      await outbox.discard(SAFE, outbox.itemsOf(SAFE)[0]!.id);
    },
  ],
])('a text stays for its person when %s', async (_, act) => {
  const [clara, eva] = [crypto.randomUUID(), crypto.randomUUID()];
  const partners = { [SAFE]: clara };
  const protectedChats: Partial<ProtectedChats> = {
    send: () => new Promise(() => {}),
    unsentMessages: async () => [],
    cancelPending: async () => 'empty',
  };
  const window = await open({ partners, protectedChats });
  window.write(SAFE, 'тайна для Клары');
  partners[SAFE] = eva;
  await act(window);
  await window.composer(SAFE).submit();
  const { items } = window.writing.outbox.state.getState();
  // Not a single item may be addressed to the new person. The check of the length below makes sure
  // that this doesn't hold merely because nothing was queued.
  expect(items.filter(({ targetUserId }) => targetUserId !== clara)).toEqual([]);
  expect(items.length).toBeGreaterThan(0);
});

test('a text refused because somebody else is there can be deleted and sent to them', async () => {
  const [clara, eva] = [crypto.randomUUID(), crypto.randomUUID()];
  const partners = { [SAFE]: clara };
  const send = async () => {
    // The refusal tells the user that somebody else is in the chat. Unlike the texts above, which
    // were taken back without it, this one may be sent to the new person after that.
    throw new Error('SECURITY_CHAT_PARTNER');
  };
  const window = await open({
    partners,
    protectedChats: { send, unsentMessages: async () => [], cancelPending: async () => 'empty' },
  });
  await window.say(SAFE, 'привет');
  await pause();
  partners[SAFE] = eva;
  const { outbox } = window.writing;
  await outbox.discard(SAFE, outbox.itemsOf(SAFE)[0]!.id);
  await window.composer(SAFE).submit();
  expect(outbox.itemsOf(SAFE)).toMatchObject([{ text: 'привет', targetUserId: eva }]);
});

test('a caption is for whom its files were chosen, also as a text after a restart', async () => {
  const [clara, eva] = [crypto.randomUUID(), crypto.randomUUID()];
  const partners = { [SAFE]: clara };
  const before = await open({ partners });
  before.composer(SAFE).addFiles([picture('а.png')]);
  partners[SAFE] = eva;
  // The words are written after the change, but the files were chosen before it. The caption
  // follows its files, and keeps their person on the disk when it comes back as a text.
  before.composer(SAFE).changeCaption('тайна для Клары', []);
  await pause();
  const after = await open({ partners, disk: before.kill() });
  await after.composer(SAFE).submit();
  const { items } = after.writing.outbox.state.getState();
  expect(items).toMatchObject([{ text: 'тайна для Клары', targetUserId: clara }]);
});

test('a voice note is for whom it was recorded, until its user has read that somebody else is there', async () => {
  const partners = { [SAFE]: 'clara' };
  const sendAttachments = vi.fn<ProtectedChats['sendAttachments']>(async () => {
    throw new TypeError('Failed to fetch');
  });
  const window = await open({ partners, protectedChats: { sendAttachments } });
  const composer = window.composer(SAFE);
  composer.sendVoiceNote({ file: picture('тайна.ogg'), duration: 1, waveform: [1] });
  await pause();
  partners[SAFE] = 'eva';
  const retry = async () => {
    composer.retryVoiceNote(composer.state.getState().voiceNotes[0]!.id);
    await pause();
    return sendAttachments.mock.lastCall![3]!.partnerId;
  };
  sendAttachments.mockRejectedValueOnce(new Error('SECURITY_CHAT_PARTNER'));
  // The first retry still names 'clara', and is refused because of the person. After that failure
  // was shown, the next retry is the user's decision and no longer names anybody.
  expect([await retry(), await retry()]).toEqual(['clara', undefined]);
});

test('a text that is taken back during an edit comes back alone, though another one is just being stored', async () => {
  const sendMessage = (() => new Promise(() => {})) as unknown as ChatsClient['sendMessage'];
  const window = await open({ chatsApi: { sendMessage } });
  await window.say(PLAIN, 'один');
  const [first] = window.writing.outbox.itemsOf(PLAIN);
  // Storing 'два' takes 3 seconds, so the edit begins while that message is between the text field
  // and the outbox.
  window.disk.store.before = (operation) => operation === 'outbox_put' && pause(3_000);
  void window.say(PLAIN, 'два');
  window.composer(PLAIN).startEdit(own);
  await window.writing.drafts.returnToDraft(first!);
  window.composer(PLAIN).cancelEdit();
  // 'два' belongs to its own message. It must not be caught in the draft that the edit puts aside,
  // or it would come back here together with 'один'.
  expect(window.text(PLAIN)).toBe('один');
});

test('a link card that is closed while files go out leaves no caption behind', async () => {
  const { calls, call } = held<string>();
  const window = await open({
    protectedChats: { sendAttachments: call as ProtectedChats['sendAttachments'] },
  });
  const composer = window.composer(SAFE);
  window.write(SAFE, 'см. https://example.org');
  composer.addFiles([picture('a.jpg')]);
  void composer.sendAttachments(false);
  await pause();
  // The words are unchanged and just the closed link is new. Without a new word there is nothing
  // to keep, so the field and the draft must be empty when the files are out.
  composer.changeCaption('см. https://example.org', ['https://example.org']);
  await pause();
  calls[0]!.resolve('');
  await pause();
  expect([window.text(SAFE), service.draft(SAFE).value]).toEqual(['', null]);
});

test('what is being written when a first message opens its chat goes on there', async () => {
  const person = { userId: '44444444-4444-4444-8444-444444444444', displayName: 'Борис' };
  const window = await open({ protectedChats: { beginDirect: async () => ({ chatId: SAFE }) } as never });
  const composer = window.writing.composers.composer({ person });
  // The function tells where the cursor stands. The person's composer hands this place on with the
  // text, so that writing goes on at the same spot in the chat.
  const leave = composer.show(() => ({ start: 1, end: 2 }));
  composer.change({ text: 'привет' });
  await composer.submit();
  await pause();
  composer.change({ text: 'как де' });
  // The chat is open, but the text stays in the composer that the user is still typing in. It
  // moves when they leave that composer.
  expect(composer.state.getState()).toMatchObject({ openedChatId: SAFE, text: 'как де' });
  leave();
  const leaveChat = window.composer(SAFE).show();
  expect(window.composer(SAFE).state.getState()).toMatchObject({
    text: 'как де',
    focusAt: { start: 1, end: 2 },
  });
  leaveChat();
  // Whoever comes back to the chat has another place in the text, or only reads.
  window.composer(SAFE).show();
  // The place was meant for the first showing alone, and is used up by it.
  expect(window.composer(SAFE).state.getState().focusAt).toBeNull();
  await pause();
  expect(service.draft(SAFE).value?.text).toBe('как де');
  expect(window.writing.composers.composer({ person }).state.getState().text).toBe('');
});

test('what is being written when a first message is answered with a plain chat leaves nothing there in clear', async () => {
  const person = { userId: '44444444-4444-4444-8444-444444444444', displayName: 'Борис' };
  // The answer names a plain chat. What is typed from now on was meant for a protected one, so it
  // must not move there, nor reach the service as its draft.
  const answer = { chatId: PLAIN, legacy: true };
  const window = await open({ protectedChats: { beginDirect: async () => answer } as never });
  const composer = window.writing.composers.composer({ person });
  const leave = composer.show();
  composer.change({ text: 'привет' });
  await composer.submit();
  await pause();
  composer.change({ text: 'а теперь тайна' });
  expect(composer.state.getState().openedChatId).toBe(PLAIN);
  leave();
  window.composer(PLAIN).show();
  await pause(20_000);
  expect([window.text(PLAIN), service.draft(PLAIN).value]).toEqual(['', null]);
  // The text stays with the person, where the user can decide what to do with it.
  expect(window.writing.composers.composer({ person }).state.getState().text).toBe('а теперь тайна');
});

test.each([
  ['protected', SAFE, 'я как раз пишу'],
  ['plain', PLAIN, ''],
])('what is written to a person goes on in a %s chat that they have begun', async (_, chatId, expected) => {
  const person = { userId: '44444444-4444-4444-8444-444444444444', displayName: 'Борис' };
  const window = await open({ modes: {}, partners: { [chatId]: person.userId } });
  const composer = window.writing.composers.composer({ person });
  composer.change({ text: 'я как раз пишу' });
  const mode = chatId === SAFE ? 'e2ee_required' : 'legacy_plain';
  window.modes.state.setState({ chatCryptoModes: { [chatId]: mode } });
  // Asking for the chat's composer is enough to bring the person's text over, once the mode of the
  // chat is known. For a plain chat it stays where it was.
  window.composer(chatId);
  await pause();
  expect(window.text(chatId)).toBe(expected);
  // A message that goes out there changes nothing about it.
  await window.say(chatId, 'привет');
  await pause();
  expect([window.text(chatId), service.draft(chatId).value]).toEqual(['', null]);
  expect(window.writing.composers.composer({ person }).state.getState().text).toBe(
    expected ? '' : 'я как раз пишу',
  );
});

test('the same words written again are a new message, also after one that was stored late', async () => {
  const window = await open();
  window.disk.store.before = (operation) => {
    if (operation === 'outbox_put') throw new Error('диск полон');
  };
  await window.say(PLAIN, 'да');
  window.disk.store.before = () => {};
  // The message is stored later than it was submitted, and its words have stood in the field
  // meanwhile. They must leave the field now, or they would seem to be unsent.
  await window.writing.outbox.retry(window.writing.outbox.state.getState().items[0]!.id);
  await pause();
  expect(window.text(PLAIN)).toBe('');
  // The same word again is a second message. A comparison by text alone would take it for the one
  // that has just gone out.
  await window.say(PLAIN, 'да');
  await pause();
  expect(service.messages.map(({ text }) => text)).toEqual(['да', 'да']);
});

test.each([PLAIN, SAFE])(
  'equal short messages that follow each other quickly all go out: %s',
  async (chat) => {
    const window = await open();
    // A slow disk, or a store that is busy with another chat.
    window.disk.store.before = (operation) =>
      operation === 'outbox_put' ? new Promise((resolve) => setTimeout(resolve, 300)) : undefined;
    // The third message is submitted after 200 ms, while storing the first takes 300. Three equal
    // texts are therefore under way at once, and none may be taken for another press of the same
    // one.
    for (let number = 0; number < 3; number += 1) {
      void window.say(chat, '+');
      await pause(100);
    }
    await pause(20_000);
    expect(service.messages.map(({ text }) => text)).toEqual(['+', '+', '+']);
    expect([window.text(chat), service.draft(chat).value]).toEqual(['', null]);
  },
);

test('half a sentence does not go out because its beginning was sent too early', async () => {
  const window = await open({ modes: {} });
  const { calls, call } = held<'legacy_plain'>();
  // The mode of the chat is unknown and the question about it stays open, so the submit has to
  // wait before it can choose how to send.
  window.modes.cryptoMode = call;
  window.write(PLAIN, 'Приду');
  const sending = window.composer(PLAIN).submit();
  window.write(PLAIN, 'Приду не');
  window.modes.state.setState({ chatCryptoModes: { [PLAIN]: 'legacy_plain' } });
  for (const { resolve } of calls) resolve('legacy_plain');
  await sending;
  await pause();
  // The text was changed while the submit was waiting. Neither 'Приду' nor the unfinished sentence
  // goes out, as the words no longer are those that were submitted.
  expect([service.messages, window.text(PLAIN)]).toEqual([[], 'Приду не']);
});

test('a reply to a message that is deleted is dropped, also after an edit', async () => {
  const window = await open();
  const composer = window.composer(PLAIN);
  const quote = { id: 'm2', senderId: 'boris', text: 'когда?', isDeleted: false };
  window.write(PLAIN, 'завтра');
  composer.startReply('m2', quote);
  // The edit puts the draft aside together with its reply. A deletion that arrives now has to
  // reach the reply there, or it would come back with the draft.
  composer.startEdit(own);
  window.writing.composers.messageDeleted(PLAIN, 'm2');
  composer.cancelEdit();
  expect(composer.state.getState()).toMatchObject({ text: 'завтра', reply: null });
  composer.startReply('m2', quote);
  window.writing.composers.messageDeleted(PLAIN, 'm2');
  expect(composer.state.getState()).toMatchObject({ text: 'завтра', reply: null });
});

test('a reply that is chosen during an edit is for what is written after it', async () => {
  const window = await open();
  const composer = window.composer(PLAIN);
  window.write(PLAIN, 'завтра');
  composer.startEdit(own);
  // The edit itself can't become a reply. The choice is kept for the draft behind it, though the
  // state shows it right away beside the text being corrected.
  composer.startReply('m2', { id: 'm2', senderId: 'boris', text: 'когда?', isDeleted: false });
  expect(composer.state.getState()).toMatchObject({ text: 'опечатко', reply: { messageId: 'm2' } });
  composer.cancelEdit();
  await pause();
  expect(composer.state.getState()).toMatchObject({ text: 'завтра', reply: { messageId: 'm2' } });
});
