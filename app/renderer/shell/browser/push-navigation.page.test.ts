import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import type { PushNavigationTarget } from '../../platform/browser/push/resolve-intent';
import { PushNavigation } from './push-navigation';

const never = () => new Promise<never>(() => {});

afterEach(() => vi.useRealTimers());

it.each([
  { late: 'the messages of an earlier one never come', jumpTo: never },
  { late: 'the service never says where an earlier one leads', openNotifiedChat: never },
])('follows a click although $late', async ({ jumpTo = async () => false, openNotifiedChat }) => {
  vi.useFakeTimers();
  let click = async (_target: PushNavigationTarget) => {};
  const completeTarget = vi.fn(async () => {});
  const open = vi.fn(async (_chatId: string) => true);
  if (openNotifiedChat) open.mockImplementationOnce(openNotifiedChat);
  const navigation = new PushNavigation({
    userId: 'anna',
    realtime: { on() {}, off() {} },
    webPush: {
      enterAccount: async () => {},
      trace: { recordTrace() {} },
      intents: {
        onTarget: (listener: typeof click) => {
          click = listener;
          return () => {};
        },
        consumeTarget: () => null,
        notifyBootstrapReady: async () => {},
        completeTarget,
      },
    },
    chats: { conversation: () => ({ jumpTo }) },
    links: { openNotifiedChat: open },
    navigation: { state: { getState: () => ({}) }, awaitPush() {} },
  } as never);
  onTestFinished(navigation.start());
  await vi.advanceTimersByTimeAsync(0);

  const later = { kind: 'chat', chatId: 'garden', messageId: 'seeds' } as const;
  // Clicks come one after another: each waits for the one before.
  void click({ kind: 'chat', chatId: 'trip', messageId: 'six' } as never).then(() => click(later as never));
  await vi.advanceTimersByTimeAsync(6_000);
  expect(open.mock.lastCall?.[0]).toBe('garden');
  expect(completeTarget).toHaveBeenCalledWith(later);
});
