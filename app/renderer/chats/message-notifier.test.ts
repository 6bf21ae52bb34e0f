import { expect, it } from 'vitest';
import { MessageNotifier } from './message-notifier';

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
  for (let sequence = 1; sequence <= 40; sequence++) {
    notifier.protectedEvent({ chatId: 'muted', sequence });
    if (sequence % 20 === 5) notifier.protectedEvent({ chatId: 'boris', sequence });
    if (sequence === 10) notifier.protectedEvent({ chatId: 'vera', sequence });
  }
  while (answers.length > 0) {
    answers.pop()!();
    await new Promise((resolve) => setTimeout(resolve));
  }
  expect(shown).toEqual(['boris 5', 'vera 10', 'boris 25']);
});
