/*
 * Plays edits in a protected chat whose service stays silent until the test settles the call, and
 * checks what the composer does when an edit is cancelled, fails, is opened again or is followed
 * by another Enter. Each test starts with `open`, which joins a played window to a real
 * `PendingChanges`, so that the text on show can be compared before and after. The tests settle
 * the recorded `calls` by hand, and as the timers are faked, `pause` has to move the clock on.
 */
import { ApiError } from '@nadri/api-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Message } from '../../content/message';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import { PendingChanges } from '../conversation/pending-changes';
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
 * The async variant also lets promise callbacks run between the timers, which the composer's
 * awaited steps need.
 */
const pause = (ms = 5_000) => vi.advanceTimersByTimeAsync(ms);

const message = (id: string): Message => ({
  id,
  senderId: 'anna',
  text: 'в семь',
  contentFormat: 'markdown',
  linkPreviewDisabled: false,
  createdAt: '',
});

/** A protected chat whose service answers when the test says so. */
async function open() {
  const calls: { id: string; text: unknown; resolve(): void; reject(error: unknown): void }[] = [];
  const pending = new PendingChanges(() => {});
  // Builds the message anew and lays the pending changes over it, so without any change its text
  // is 'в семь' again.
  const shown = (id: string) => pending.apply([message(id)])[0]!;
  const failures: string[] = [];
  let cancellations = 0;
  const window = new PlayedWindow(new PlayedService(), {
    messages: {
      ...noMessages,
      change: (id: string, fields: Partial<Message>) => pending.set(shown(id), fields),
      // Takes the edit back at once instead of following what became of it.
      followEdit: async (_: Message, undo: () => void) => undo(),
      noteCancellation: () => {
        cancellations += 1;
      },
      // Remembers the count as it is now, and the returned function tells whether a cancellation
      // was noted since. With a counter nobody has to reset a flag between two watches.
      watchCancellation: () => {
        const before = cancellations;
        return () => cancellations !== before;
      },
      showActionError: (title: string) => void failures.push(title),
    },
    protectedChats: {
      action: ((_: string, __: string, id: string, { textSource }: { textSource: string }) =>
        new Promise<void>((resolve, reject) => {
          // Stays unsettled until the test or `cancelPending` ends it.
          calls.push({ id, text: textSource, resolve, reject });
        })) as unknown as ProtectedChats['action'],
      unsentMessages: async () => [],
      // As the store does: what is on its way ends with that.
      cancelPending: async () => {
        // Rejecting a call that is settled already does nothing, so the whole list can be walked.
        for (const { reject } of calls) reject(new Error('Cancelled'));
        return 'cancelled';
      },
    },
  });
  await pause(20);
  const composer = window.composer(SAFE);
  const edit = async (id: string, text: string) => {
    composer.startEdit(shown(id));
    window.write(SAFE, text);
    // Not awaited, since the answer may come only after `edit` has returned.
    void composer.submit();
    await pause();
  };
  return { calls, shown, failures, window, composer, edit };
}

test('an edit that waits for an unanswered one does not go out after both were cancelled', async () => {
  const { calls, shown, composer, edit } = await open();
  await edit('one', 'в восемь');
  await edit('two', 'в девять');
  await composer.cancelPendingSend();
  await pause();
  // The second edit was still waiting for the first, so it must never reach `action`.
  expect(calls.map(({ id }) => id)).toEqual(['one']);
  expect([shown('one').text, shown('two').text]).toEqual(['в семь', 'в семь']);
});

test('whoever takes an edit back and saves another one at once is told of no failure', async () => {
  const { calls, failures, composer, edit } = await open();
  await edit('one', 'в восемь');
  // Not awaited, so that the next edit begins while the cancellation is still under way.
  void composer.cancelPendingSend();
  await edit('one', 'в девять');
  expect([calls.map(({ text }) => text), failures]).toEqual([['в восемь', 'в девять'], []]);
});

test('an edit that was opened again before it failed can be saved again', async () => {
  const { calls, shown, failures, composer, edit } = await open();
  await edit('one', 'в восемь');
  composer.startEdit(shown('one'));
  calls[0]!.reject(new ApiError('x', 400));
  await pause();
  // The failure is reported once, and the field that was opened meanwhile keeps the edited text.
  expect([failures.length, composer.state.getState().text]).toEqual([1, 'в восемь']);
  void composer.submit();
  await pause();
  expect(calls.map(({ text }) => text)).toEqual(['в восемь', 'в восемь']);
});

test('an edit that is opened again before it is answered takes the keys again', async () => {
  const { shown, composer, edit } = await open();
  await edit('one', 'в восемь');
  const before = composer.state.getState().focusAt;
  composer.startEdit(shown('one'));
  const { focusAt, sending } = composer.state.getState();
  // 'в восемь' has 8 characters, so the caret stands at its end.
  expect([focusAt, sending]).toEqual([{ start: 8, end: 8 }, false]);
  // Compares identity: the request for focus has to be a new object even where the position is the
  // same.
  expect(focusAt).not.toBe(before);
});

test('Enter pressed again while an edit is unanswered does not send the draft that follows it', async () => {
  const { calls, window, composer, edit } = await open();
  // Written before the edit begins, so it has to come back once the edit is answered.
  window.write(SAFE, 'Приду не');
  await edit('one', 'в восемь');
  void composer.submit();
  await pause(100);
  calls[0]!.resolve();
  await pause(150);
  expect(composer.state.getState()).toMatchObject({ text: 'Приду не', editingMessageId: null });
  // Only 150 ms after the answer, this Enter still counts as meant for the edit, and the draft
  // stays. The one 5 seconds later sends it.
  void composer.submit();
  await pause();
  expect(window.text(SAFE)).toBe('Приду не');
  // Meant for the draft.
  void composer.submit();
  await pause();
  expect(window.text(SAFE)).toBe('');
});
