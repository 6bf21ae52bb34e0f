/*
 * Runs the real controller against a stubbed service worker, push manager and API client, and
 * judges it by its state and by the calls it makes. Most cases concern overlap: a promise is held
 * open by keeping its resolver, something else happens meanwhile, and then the answer is released.
 * Registration data lies in localStorage, so it outlives a single call and is shared by two
 * controllers, as between tabs.
 */
import type { WebPushClient } from '@nadri/api-client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { listenDuringTest } from '../../../testing/listen-during-test';
import { WebPushController } from './web-push-controller';

const never = () => new Promise<never>(() => {});
/**
 * A real event target, so that a test can dispatch the messages that the service worker would send
 * on a click.
 */
const workers = Object.assign(new EventTarget(), { getRegistration: vi.fn() });
const pushManager = { getSubscription: vi.fn(), subscribe: vi.fn() };
const browserSubscription = {
  options: {},
  toJSON: () => ({ endpoint: 'https://push.example/1', keys: { p256dh: 'p', auth: 'a' } }),
  unsubscribe: vi.fn(),
};
/**
 * Enabled and not invalidated, which the controller demands before it calls a subscription
 * deliverable.
 */
const record = { id: 'record', enabled: true, invalidatedAt: null };
const api = {
  getConfig: async () => ({ enabled: true, publicKey: 'key' }),
  getCurrent: vi.fn(),
  register: vi.fn(),
  remove: vi.fn(),
  updatePreferences: vi.fn(),
};
const client = api as unknown as WebPushClient;

let controller: WebPushController;

beforeEach(() => {
  // Resetting also drops the mocks' implementations, so the defaults below have to be set again
  // before each test. They describe a browser without a subscription and a service without a
  // record.
  vi.resetAllMocks();
  localStorage.clear();
  vi.stubGlobal('isSecureContext', true);
  vi.stubGlobal('Notification', { permission: 'granted' });
  vi.stubGlobal('PushManager', {});
  // Unstubbing the globals doesn't undo these two properties. They are configurable, so that the
  // next run can define them again.
  Object.defineProperty(navigator, 'serviceWorker', { value: workers, configurable: true });
  Object.defineProperty(navigator, 'locks', {
    value: { request: async (_: string, work: () => unknown) => work() },
    configurable: true,
  });
  workers.getRegistration.mockResolvedValue({ active: {}, pushManager });
  pushManager.getSubscription.mockResolvedValue(null);
  pushManager.subscribe.mockResolvedValue(browserSubscription);
  browserSubscription.unsubscribe.mockResolvedValue(true);
  api.getCurrent.mockResolvedValue({ subscription: null });
  api.register.mockResolvedValue({ subscription: record });
  api.updatePreferences.mockResolvedValue({ subscription: record });
  controller = new WebPushController();
  listenDuringTest(() => controller.start());
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('gives up on a push service that does not respond', async () => {
  vi.useFakeTimers();
  pushManager.subscribe.mockImplementation(never);
  const enabling = controller.enable(client);
  // The limit is 30 seconds: after 29 the change is still pending, after 31 it has failed.
  await vi.advanceTimersByTimeAsync(29_000);
  expect(controller.state.getState().pending).toBe(true);
  await vi.advanceTimersByTimeAsync(2_000);
  await enabling;
  expect(controller.state.getState()).toMatchObject({
    pending: false,
    error: 'Не удалось включить уведомления.',
  });
});

it('does not let a slow check undo what was done meanwhile', async () => {
  let respond = (_: unknown) => {};
  let register = (_: unknown) => {};
  api.register.mockReturnValue(new Promise((resolve) => (register = resolve)));
  api.getCurrent.mockReturnValue(new Promise((resolve) => (respond = resolve)));
  localStorage.setItem('nadri:web-push-vapid-public-key', 'key');
  pushManager.getSubscription.mockResolvedValue(browserSubscription);
  const enabling = controller.enable(client);
  const refreshing = controller.refresh(client);
  await vi.waitFor(() => expect(api.register).toHaveBeenCalled());
  register({ subscription: record });
  await enabling;
  // Enabling raised the change counter to 1 and the check took 2. The end of enabling makes it 3,
  // so the check's answer is out of date. Pending stays true because the check is still running.
  expect(controller.state.getState()).toMatchObject({ verification: 'active', pending: true });
  respond({ subscription: null });
  await refreshing;
  expect(browserSubscription.unsubscribe).not.toHaveBeenCalled();
  expect(controller.state.getState()).toMatchObject({ verification: 'active', pending: false });
});

it('leaves alone what the user is turning on again after the session has ended', async () => {
  await controller.enable(client);
  pushManager.getSubscription.mockResolvedValue(browserSubscription);
  let register = (_: unknown) => {};
  api.register.mockReturnValue(new Promise((resolve) => (register = resolve)));
  const enabling = controller.enable(client);
  // The service has no record while the browser was registered before, which otherwise means an
  // ended session and leads to unsubscribing. Only the change under way prevents that here, since
  // the check itself is still current.
  await controller.refresh(client);
  register({ subscription: record });
  await enabling;
  expect(browserSubscription.unsubscribe).not.toHaveBeenCalled();
  expect(controller.state.getState().verification).toBe('active');
});

it('leaves alone what another tab has registered meanwhile', async () => {
  let respond = (_: unknown) => {};
  api.getCurrent.mockReturnValueOnce(new Promise((resolve) => (respond = resolve)));
  const refreshing = controller.refresh(client);
  const otherTab = new WebPushController();
  listenDuringTest(() => otherTab.start());
  await otherTab.enable(client);
  pushManager.getSubscription.mockResolvedValue(browserSubscription);
  api.getCurrent.mockResolvedValue({ subscription: record });
  // The other controller has its own change counter, so this check still takes itself for current.
  // It notices the changed receipt in the shared storage and asks the service a second time, which
  // is why the new answers must be in place before this line.
  respond({ subscription: null });
  await refreshing;
  expect(controller.state.getState().verification).toBe('active');
});

it('takes the subscription away from a browser whose session has ended', async () => {
  await controller.enable(client);
  pushManager.getSubscription.mockResolvedValue(browserSubscription);
  api.getCurrent.mockResolvedValue({ subscription: record });
  await controller.refresh(client);
  expect(controller.state.getState().verification).toBe('active');
  api.getCurrent.mockResolvedValue({ subscription: null });
  // Since the first attempt fails, the registration is not forgotten, and the next check finds the
  // same situation and unsubscribes again. Had it been forgotten at once, there would be one call
  // instead of two.
  browserSubscription.unsubscribe.mockRejectedValueOnce(new Error('offline'));
  await controller.refresh(client);
  await controller.refresh(client);
  expect(browserSubscription.unsubscribe).toHaveBeenCalledTimes(2);
  expect(controller.state.getState()).toMatchObject({ verification: 'inactive', browserSubscribed: false });
});

it('refuses the sign-out only when neither the browser nor the service can be told', async () => {
  await controller.enable(client);
  pushManager.getSubscription.mockResolvedValue(browserSubscription);
  api.remove.mockRejectedValue(new Error('offline'));
  // Applies to the first sign-out only. There both removals fail; in the second the browser
  // unsubscribes, and the service's error no longer matters.
  browserSubscription.unsubscribe.mockResolvedValueOnce(false);
  await expect(controller.unbind(client)).rejects.toThrow('Не удалось безопасно отключить');
  await controller.unbind(client);
  expect(controller.state.getState().verification).toBe('inactive');
});

it('notifies again after a sign-out that failed, as soon as the service can be reached, but nobody else', async () => {
  api.remove.mockResolvedValue({});
  await controller.enable(client);
  await controller.unbind(client);
  const verification = () => controller.state.getState().verification;
  // The connection was lost and is back while the sign-out still waits for its answer.
  await controller.retryRebind(client);
  // The ended preferences are still held in memory only. Until the failed sign-out is reported
  // through rebind, nothing in storage asks for a return.
  expect(verification()).toBe('inactive');
  api.register.mockRejectedValueOnce(new Error('offline'));
  await controller.rebind(client);
  // A copy is another client to the controller, which compares by identity, so it counts as
  // another account. The failed registration before it has left the wish to return in place for
  // the right one.
  await controller.retryRebind({ ...client } as WebPushClient);
  expect(verification()).toBe('inactive');
  await controller.retryRebind(client);
  expect(verification()).toBe('active');
  await controller.disable(client);
  // Turning notifications off has dropped that wish, so a rebind finds nothing to restore.
  await controller.rebind(client);
  expect(verification()).toBe('inactive');
});

it('follows a click again at once after a failure, but not twice', async () => {
  const listener = vi.fn();
  controller.intents.onTarget(listener);
  const message = { type: 'NADRI_NOTIFICATION_NAVIGATE', intentId: 'intent', target: { kind: 'settings' } };
  const click = () => workers.dispatchEvent(new MessageEvent('message', { data: message }));
  click();
  click();
  expect(listener).toHaveBeenCalledTimes(1);
  // Releasing the target that the listener received lets the same intent through again; until then
  // its repetition is swallowed.
  controller.intents.releaseTarget(listener.mock.calls[0]![0]);
  click();
  expect(listener).toHaveBeenCalledTimes(2);
});

it('closes a notification that comes after its message has been read, whatever is reported later', async () => {
  const close = vi.fn();
  const getNotifications = vi.fn(async (): Promise<object[]> => []);
  // The default registration has no getNotifications, which the controller treats as nothing
  // shown.
  workers.getRegistration.mockResolvedValue({ active: {}, pushManager, getNotifications });
  const [early, late] = ['2026-12-25T10:00:00.000Z', '2026-12-25T12:00:00.000Z'];
  await controller.closeReadNotifications(new Map([['chat', late]]));
  const data = { target: { kind: 'chat', chatId: 'chat' }, messageCreatedAt: '2026-12-25T11:00:00.000Z' };
  getNotifications.mockResolvedValue([{ data, close }]);
  // The controller keeps the latest time for each chat: 10:00 doesn't replace 12:00, so the
  // message of 11:00 counts as read.
  expect(await controller.closeReadNotifications(new Map([['chat', early]]))).toBe(1);
  expect(close).toHaveBeenCalledOnce();
});
