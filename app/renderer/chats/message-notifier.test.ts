/*
 * Drives MessageNotifier with a fake chat service and records what it shows. The first test holds
 * back each answer, so that events pile up beyond the ten that may wait; the second loses answers
 * and moves a fake clock past the retries.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { MessageNotifier } from './message-notifier';

afterEach(() => void vi.useRealTimers());

it('announces friends although a muted chat is busy and the connection slow', async () => {
  const shown: string[] = [];
  const answers: (() => void)[] = [];
  const notifier = new MessageNotifier({
    storage: { getItem: () => null },
    protectedChats: {
      notification: async (chatId: string, sequence: number) => {
        await new Promise<void>((resolve) => answers.push(resolve));
        const notification = { eventId: `${chatId} ${sequence}`, chatId, title: 'Nadri', body: '' };
        return chatId === 'muted' ? undefined : { ...notification, kind: 'message' };
      },
    } as never,
    show: async ({ eventId }) => shown.push(eventId!),
    playSound: () => {},
    isVisible: () => false,
  });
  // Reading is stuck on muted 1 meanwhile, and each event beyond ten pushes out the oldest one of
  // the busiest chat. What remains is muted 1, boris 5, vera 10, boris 25 and muted 35 to 40.
  for (let sequence = 1; sequence <= 40; sequence++) {
    notifier.protectedEvent({ chatId: 'muted', sequence });
    if (sequence % 20 === 5) notifier.protectedEvent({ chatId: 'boris', sequence });
    if (sequence === 10) notifier.protectedEvent({ chatId: 'vera', sequence });
  }
  while (answers.length > 0) {
    answers.pop()!();
    // The pause lets the notifier take its next event and push another answer; without it the loop
    // would end after the first.
    await new Promise((resolve) => setTimeout(resolve));
  }
  expect(shown).toEqual(['boris 5', 'vera 10', 'boris 25']);
});

it('announces a message although an answer about it was lost, unless it was read meanwhile', async () => {
  vi.useFakeTimers();
  const shown: (string | undefined)[] = [];
  const notification = vi.fn(async (chatId: string, sequence: number) => {
    // The running call is already recorded, so a chat's second call counts 2.
    const isRepeated = notification.mock.calls.filter(([id]) => id === chatId).length > 1;
    if (chatId === 'lost' || (chatId !== 'vera' && !isRepeated)) throw new TypeError('Failed to fetch');
    return { eventId: `${chatId} ${sequence}`, chatId, title: 'Nadri', body: '', kind: 'message' };
  });
  const notifier = new MessageNotifier({
    storage: { getItem: () => null },
    protectedChats: { notification } as never,
    show: async ({ eventId }) => shown.push(eventId),
    playSound: () => {},
    isVisible: () => false,
  });
  for (const chatId of ['boris', 'read', 'lost', 'vera']) notifier.protectedEvent({ chatId, sequence: 1 });
  await vi.advanceTimersByTimeAsync(1_000);
  notifier.chatRead('read');
  await vi.advanceTimersByTimeAsync(600_000);
  expect(shown).toEqual(['vera 1', 'boris 1']);
  const asked = () => notification.mock.calls.filter(([chatId]) => chatId === 'lost').length;
  // Asked at once, after 10 s and after 20 s; the third failure ends it.
  expect(asked()).toBe(3);

  // Nothing is asked for an account that has gone.
  notifier.protectedEvent({ chatId: 'lost', sequence: 2 });
  await vi.advanceTimersByTimeAsync(1_000);
  notifier.clear();
  await vi.advanceTimersByTimeAsync(600_000);
  expect(asked()).toBe(4);
});
