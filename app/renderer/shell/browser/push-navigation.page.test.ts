/*
 * Sends clicks to PushNavigation through stubbed services and checks which chat is opened. start
 * captures the listener that the code registers, so click plays the part of a notification click.
 * The stubs either answer or hang for good, which shows whether one stuck click holds up the next
 * and whether a late answer still moves the user.
 */
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import type { PushNavigationTarget } from '../../platform/browser/push/resolve-intent';
import { PushNavigation } from './push-navigation';

/**
 * Stands for a request without an answer: it neither resolves nor rejects, so only a time limit
 * ends the wait.
 */
const never = () => new Promise<never>(() => {});

const open = vi.fn(async (_chatId: string) => true);
const completeTarget = vi.fn(async () => {});
/** Changes whenever the user goes somewhere. */
let place = {};
let click: (target: PushNavigationTarget) => Promise<void>;

type Services = Partial<Record<'jumpTo' | 'resumeCall', () => unknown>>;

async function start({ jumpTo, resumeCall = never }: Services) {
  vi.useFakeTimers();
  const navigation = new PushNavigation({
    userId: 'anna',
    realtime: { on() {}, off() {}, connected: true, resumeCall },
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
    navigation: {
      state: { getState: () => ({}) },
      awaitPush() {},
      beginLookup() {
        const before = place;
        // Compared by identity: assigning a new object to place counts as having moved.
        return () => place === before;
      },
    },
  } as never);
  onTestFinished(navigation.start());
  // Lets the pending promises settle, so that click is registered before the test uses it.
  await vi.advanceTimersByTimeAsync(0);
}

afterEach(() => {
  vi.useRealTimers();
  open.mockReset();
});

it.each([
  { late: 'the messages of an earlier one never come', jumpTo: never },
  { late: 'the service never says where an earlier one leads', openNotifiedChat: never },
])('follows a click although $late', async ({ jumpTo = async () => false, openNotifiedChat }) => {
  await start({ jumpTo });
  if (openNotifiedChat) open.mockImplementationOnce(openNotifiedChat);
  const later = { kind: 'chat', chatId: 'garden', messageId: 'seeds' } as const;
  // Clicks come one after another: each waits for the one before.
  void click({ kind: 'chat', chatId: 'trip', messageId: 'six' } as never).then(() => click(later as never));
  // Longer than the 5,000 ms that a stuck opening may take, so the second click has its turn.
  await vi.advanceTimersByTimeAsync(6_000);
  expect(open.mock.lastCall?.[0]).toBe('garden');
  expect(completeTarget).toHaveBeenCalledWith(later);
});

it('leaves a user who has gone elsewhere while the service was asked about a call', async () => {
  let answer = (_call: object) => {};
  await start({
    resumeCall: () =>
      new Promise((resolve) => {
        answer = resolve;
      }),
  });
  for (const isElsewhere of [true, false]) {
    void click({ kind: 'call', callId: 'missed', chatId: 'trip' });
    await vi.advanceTimersByTimeAsync(0);
    // First round: the user moves before the answer, and nothing opens. Second: place stays, and
    // the ended call leads to its chat, so the count becomes 1.
    if (isElsewhere) place = {};
    answer({ active: false, chatId: 'trip' });
    await vi.advanceTimersByTimeAsync(0);
    expect(open).toHaveBeenCalledTimes(isElsewhere ? 0 : 1);
  }
});
