/*
 * Runs InstallationActivity with fake timers against stores and a service stub whose count and
 * response time the test sets. Changes in the chat and community stores make it ask again, and the
 * last badge written is compared with the newest count. Stopping it must leave the badge at 0.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { InstallationActivity } from './installation-activity';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('shows the newest count at the icon, and none of an account that has left', async () => {
  let [unreadCount, delay, badge] = [3, 1_000, 0];
  const listed = () => ({ chats: [{ unreadCount }] });
  const list = { state: createStore(listed) };
  const communities = createStore(() => ({ communities: [{ unreadCount: 0 }] }));
  const services = {
    list,
    webPush: {
      syncBadge: (count: number) => (badge = count),
      reportActivity: () => ({}),
      trace: { setAppDiagnosticContext() {}, recordLifecycle() {}, setSelectedChatDiagnostic() {} },
    },
    webPushApi: {
      async getUnreadCount() {
        // Taken before the wait, so a slow response carries the count of when it was asked.
        const answer = { unreadCount };
        await new Promise((resolve) => setTimeout(resolve, delay));
        return answer;
      },
    },
    realtime: { on() {}, off() {}, reportInstallationActivity() {} },
    communities,
    navigation: { state: createStore(() => ({})) },
  };
  const change = async (count: number, responseTime: number, pause: number) => {
    [unreadCount, delay] = [count, responseTime];
    list.state.setState(listed());
    await vi.advanceTimersByTimeAsync(pause);
  };
  const activity = new InstallationActivity(
    services as unknown as ConstructorParameters<typeof InstallationActivity>[0],
  );
  const stop = activity.start();
  await vi.advanceTimersByTimeAsync(500);
  // The first request leaves at 150 ms and answers 3 at 1,150; an overlapping second one would
  // bring 1 at 660 and be overwritten.
  await change(1, 10, 2_000);
  expect(badge).toBe(1);
  unreadCount = 2;
  communities.setState({ communities: [{ unreadCount: 1 }] });
  await vi.advanceTimersByTimeAsync(500);
  expect(badge).toBe(2);
  // Asked after 150 ms and due 1,000 later, the 5 arrives only after the stop.
  await change(5, 1_000, 500);
  stop();
  await vi.advanceTimersByTimeAsync(2_000);
  expect(badge).toBe(0);
});
