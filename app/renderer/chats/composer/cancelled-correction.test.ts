/*
 * Checks what becomes of a corrected message's text when its sending is cancelled before the
 * service has answered. takeBack starts an edit, submits it and cancels it; the cancellation
 * rejects the pending action with whatever error the caller builds. That error decides the
 * outcome: a plain one leaves the edit open, while one made by onItsWay closes it and keeps the
 * text for the next edit of the same message.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Message } from '../../content/message';
import { onItsWay } from '../../e2ee/transport-errors';
import { PlayedService } from './testing/played-service';
import { noMessages, PlayedWindow, SAFE } from './testing/played-window';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});
/**
 * Longer than the 100 ms of followEdit, so one pause also lets that answer arrive.
 */
const pause = () => vi.advanceTimersByTimeAsync(1_000);

/** Corrects a message, and takes that back before the service has answered. */
async function takeBack(fail: (cancelled: Error) => unknown) {
  const message = { id: 'm1', senderId: 'anna', text: 'Коротко', contentFormat: 'markdown' } as Message;
  let cancellations = 0;
  let cancel = () => {};
  const window = new PlayedWindow(new PlayedService(), {
    messages: {
      ...noMessages,
      find: () => message,
      noteCancellation: () => {
        cancellations += 1;
      },
      // Remembers the count when the watching starts; the returned function is true once another
      // cancellation has been noted since.
      watchCancellation: () => {
        const before = cancellations;
        return () => cancellations !== before;
      },
      // Only the service knows what became of it.
      followEdit: () => new Promise((resolve) => setTimeout(resolve, 100)),
    },
    protectedChats: {
      action: () =>
        new Promise<never>((_, reject) => {
          // The promise settles only through cancel, so the correction hangs until cancelPending
          // is called.
          cancel = () => reject(fail(new Error('Отправка отменена.')));
        }),
      unsentMessages: async () => ['m1'],
      cancelPending: async () => {
        cancel();
        return 'cancelled';
      },
    },
  });
  await pause();
  const composer = window.composer(SAFE);
  composer.startEdit(message);
  window.write(SAFE, 'Длинное письмо с опечаткай');
  void composer.submit();
  await pause();
  await composer.cancelPendingSend();
  await pause();
  return { composer, message };
}

test('whoever takes a correction back on a slow line keeps what they have written', async () => {
  const { composer } = await takeBack((cancelled) => cancelled);
  expect(composer.state.getState()).toMatchObject({
    text: 'Длинное письмо с опечаткай',
    editingMessageId: 'm1',
    composerError: null,
  });
});

test('whoever takes a correction back that is on its way finds the text when they edit the message again', async () => {
  const { composer, message } = await takeBack(onItsWay);
  expect(composer.state.getState()).toMatchObject({ text: '', editingMessageId: null });
  composer.startEdit(message);
  expect(composer.state.getState().text).toBe('Длинное письмо с опечаткай');
});
