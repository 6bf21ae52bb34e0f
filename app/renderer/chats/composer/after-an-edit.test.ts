/*
 * Checks what the composer shows and sends around an edit of an own message, run against a played
 * service and window on fake time. Each test gets a fresh set from `open`, whose `editMessage`
 * records the new text and stays unanswered until the test calls the matching entry of `answers`.
 * That lets a test act while an edit is still pending.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Message } from '../../content/message';
import { PlayedService } from './testing/played-service';
import { PLAIN, PlayedWindow } from './testing/played-window';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/**
 * Moves the fake clock and lets promise callbacks run in between, so no real time passes.
 */
const pause = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const own: Message = { id: 'm1', senderId: 'a', text: 'опечатко', contentFormat: 'markdown', createdAt: '' };

async function open() {
  const service = new PlayedService();
  const answers: (() => void)[] = [];
  const edited: unknown[] = [];
  // Skips the first two arguments and keeps the third, the text. `answers[0]` settles the first
  // call, `answers[1]` the second.
  const editMessage = (...[, , text]: unknown[]) => {
    edited.push(text);
    return new Promise((resolve) => answers.push(() => resolve({ editedAt: '2026-01-01T00:00:00.000Z' })));
  };
  const window = new PlayedWindow(service, { chatsApi: { editMessage } as never });
  await pause(20);
  return { service, window, composer: window.composer(PLAIN), answers, edited };
}

test('who leaves an edit that the service has not answered yet can write on', async () => {
  const { service, window, composer, answers, edited } = await open();
  composer.startEdit(own);
  window.write(PLAIN, 'опечатка');
  void composer.submit();
  await pause(3_000);
  composer.cancelEdit();
  await window.say(PLAIN, 'дальше');
  await pause(3_000);
  expect(service.messages.map(({ text }) => text)).toEqual(['дальше']);

  // Another edit waits for the first one, or the older text could come last.
  composer.startEdit({ ...own, text: 'опечатка' });
  window.write(PLAIN, 'опечатки');
  void composer.submit();
  await pause(100);
  expect(edited).toEqual(['опечатка']);
  answers[0]!();
  await pause(100);
  expect(edited).toEqual(['опечатка', 'опечатки']);
  // The second edit has only now reached `editMessage`, so its text stays in the composer until
  // `answers[1]` is called.
  expect(composer.state.getState()).toMatchObject({ sending: true, text: 'опечатки' });
  answers[1]!();
  await pause(100);
  expect(composer.state.getState()).toMatchObject({ sending: false, text: '', editingMessageId: null });
});

test('a reply chosen during an edit stands there after it', async () => {
  const { window, composer } = await open();
  window.write(PLAIN, 'черновик');
  composer.startEdit(own);
  const quote = { id: 'm2', senderId: 'b', text: 'вопрос', isDeleted: false } as never;
  composer.startReply('m2', quote);
  // The edited text hides the draft 'черновик', yet the reply is already set; cancelling brings
  // back the draft and keeps the reply.
  expect(composer.state.getState()).toMatchObject({ text: 'опечатко', reply: { messageId: 'm2' } });
  composer.cancelEdit();
  await pause(1_000);
  expect(composer.state.getState()).toMatchObject({ text: 'черновик', reply: { messageId: 'm2' } });
});
