/*
 * Checks that a failed sign-out leaves push notifications and their preferences as the user had
 * them, and that nothing is turned on for the next user or against a later choice. Two plain
 * objects hold the state: `browser` the subscription and `service` the record, which the fake
 * client and service worker read and change. Each test starts subscribed with `messagesEnabled:
 * false`, which differs from a new registration, so that a lost preference shows. From there
 * `unbind` is the sign-out, `rebind` the return after it has failed, and `retryRebind` a later
 * attempt to restore what is missing.
 */
import type { WebPushClient } from '@nadri/api-client';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { listenDuringTest } from '../../../testing/listen-during-test';
import { WebPushController } from './web-push-controller';

const browserSubscription = {
  options: {},
  toJSON: () => ({ endpoint: 'https://push.example/1', keys: { p256dh: 'p', auth: 'a' } }),
  unsubscribe: async () => {
    // Throws before anything changes, so the browser stays subscribed.
    if (!browser.canUnsubscribe) throw new Error('The push service is away');
    browser.subscription = null;
    return true;
  },
};
const browser = {
  subscription: null as object | null,
  canUnsubscribe: true,
  /** The browser subscribes once this has resolved. */
  subscribing: Promise.resolve(),
};
const service = { record: null as object | null, isOnline: true, losesAnswers: false };

/**
 * The order of the two checks matters. Offline, the call fails before `work` and the record stays
 * as it was; with a lost answer it fails afterwards, so the service has changed although the
 * caller gets the same error.
 */
const answer = async <Answer>(work: () => Answer): Promise<Answer> => {
  if (!service.isOnline) throw new Error('offline');
  const result = work();
  if (service.losesAnswers) throw new Error('offline');
  return result;
};
/**
 * Spreading a record that is null adds nothing, so this also creates the first one.
 */
const change = (changes: object) => {
  service.record = { ...service.record, ...changes };
  return { subscription: service.record };
};
const client = {
  getConfig: () => answer(() => ({ enabled: true, publicKey: 'key' })),
  getCurrent: () => answer(() => ({ subscription: service.record })),
  // A record that exists keeps its preferences. Only a new one starts with `messagesEnabled:
  // true`.
  register: () =>
    answer(() => change(service.record ?? { id: 'record', enabled: true, messagesEnabled: true })),
  remove: () =>
    answer(() => {
      service.record = null;
    }),
  updatePreferences: (_: string, changes: object) => answer(() => change(changes)),
} as unknown as WebPushClient;

let controller: WebPushController;

/**
 * Only the controller is new, as after a reload: `localStorage`, `service` and `browser` keep
 * their contents. The controller before it can still be used, which lets a test treat it as
 * another tab.
 */
const openPage = () => {
  controller = new WebPushController();
  listenDuringTest(() => controller.start());
};
/**
 * Takes both halves: a record without a subscription, or the reverse, notifies nobody.
 */
const isNotified = () => !!service.record && !!browser.subscription;

beforeEach(async () => {
  localStorage.clear();
  Object.assign(browser, { subscription: null, canUnsubscribe: true, subscribing: Promise.resolve() });
  Object.assign(service, { record: null, isOnline: true, losesAnswers: false });
  vi.stubGlobal('isSecureContext', true);
  vi.stubGlobal('Notification', { permission: 'granted' });
  vi.stubGlobal('PushManager', {});
  const pushManager = {
    getSubscription: async () => browser.subscription,
    subscribe: async () => {
      // Lets a test hold the subscription back halfway.
      await browser.subscribing;
      browser.subscription = browserSubscription;
      return browserSubscription;
    },
  };
  const workers = Object.assign(new EventTarget(), {
    getRegistration: async () => ({ active: {}, pushManager, getNotifications: async () => [] }),
  });
  // `configurable` is needed because this runs before each test, and defining the property again
  // with another object would throw otherwise.
  Object.defineProperty(navigator, 'serviceWorker', { value: workers, configurable: true });
  // Runs the work at once without queueing, so calls that overlap in a test really do interleave.
  const locks = { request: async (_: string, work: () => unknown) => work() };
  Object.defineProperty(navigator, 'locks', { value: locks, configurable: true });
  openPage();
  await controller.enable(client);
  // Enabling has registered a record with `true`; this turns it into the `false` that the tests
  // look for.
  await controller.updatePreferences(client, { messagesEnabled: false });
  expect(isNotified()).toBe(true);
});
afterEach(() => vi.unstubAllGlobals());

// Each row completes the test's title and gives the steps that make the sign-out fail. The common
// part then brings the connection back and tries again.
it.each<[string, () => Promise<unknown>]>([
  [
    'without a connection',
    async () => {
      service.isOnline = false;
      await controller.unbind(client);
      await controller.rebind(client);
    },
  ],
  [
    'in a page that was opened without a connection',
    async () => {
      service.isOnline = false;
      openPage();
      await controller.refreshRegistered(client);
      await controller.unbind(client);
      await controller.rebind(client);
    },
  ],
  [
    'before the page is loaded again',
    async () => {
      service.isOnline = false;
      await controller.unbind(client);
      await controller.rebind(client);
      // The new controller wasn't there for the failure, so the retry has to rely on what the
      // first one left behind.
      openPage();
    },
  ],
  [
    'because it is unknown whether notifications have ended',
    async () => {
      // The service may have dropped the record, but its answer is lost, and the browser refuses
      // to unsubscribe. With neither side confirming the end, `unbind` rejects.
      service.losesAnswers = true;
      browser.canUnsubscribe = false;
      await expect(controller.unbind(client)).rejects.toThrow('Не удалось безопасно отключить');
      browser.canUnsubscribe = true;
    },
  ],
  [
    'because that is unknown, and the page is loaded again',
    async () => {
      service.losesAnswers = true;
      browser.canUnsubscribe = false;
      await expect(controller.unbind(client)).rejects.toThrow();
      service.losesAnswers = false;
      browser.canUnsubscribe = true;
      openPage();
      await controller.refreshRegistered(client);
    },
  ],
  [
    'after the service has ended them, and the page is loaded again',
    async () => {
      await controller.unbind(client);
      // The sign-out was complete on the service; it is the return that fails for lack of a
      // connection.
      service.isOnline = false;
      await controller.rebind(client);
      openPage();
    },
  ],
  [
    'twice, with the page loaded again in between',
    async () => {
      await controller.unbind(client);
      service.isOnline = false;
      await controller.rebind(client);
      openPage();
      service.isOnline = true;
      await controller.refresh(client);
      await controller.unbind(client);
      service.isOnline = false;
      await controller.rebind(client);
    },
  ],
  [
    'that was asked for twice',
    async () => {
      await controller.unbind(client);
      // The second call must not replace the preference remembered from the first with nothing.
      await controller.unbind(client);
      await controller.rebind(client);
    },
  ],
  [
    'and the preferences could not be saved at first',
    async () => {
      await controller.unbind(client);
      // Fails once only, so the retry can save what `rebind` could not.
      vi.spyOn(client, 'updatePreferences').mockRejectedValueOnce(new Error('offline'));
      await controller.rebind(client);
    },
  ],
])('notifies again after a sign-out has failed %s', async (_, failToSignOut) => {
  await failToSignOut();
  Object.assign(service, { isOnline: true, losesAnswers: false });
  await controller.retryRebind(client);
  expect(isNotified()).toBe(true);
  // A fresh registration would say `true`, so `false` shows that the old preference was restored.
  expect(service.record).toMatchObject({ messagesEnabled: false });
});

it('keeps what the user wants to hear of', async () => {
  await controller.unbind(client);
  await controller.rebind(client);
  expect(service.record).toMatchObject({ messagesEnabled: false });
});

it('leaves no notifications to the next user when the second attempt comes while they return', async () => {
  service.isOnline = false;
  await controller.unbind(client);
  await controller.rebind(client);
  service.isOnline = true;
  let subscribe = () => {};
  // The executor runs immediately, so `subscribe` is the real resolver before anything waits for
  // it.
  browser.subscribing = new Promise((resolve) => (subscribe = resolve));
  const returning = controller.retryRebind(client);
  // Completes while the browser is still subscribing, so it can't wait for the return. The
  // subscription that arrives afterwards must not stay.
  await controller.unbind(client);
  subscribe();
  await returning;
  expect(isNotified()).toBe(false);
});

it('leaves notifications as the user has set them since a sign-out was stopped', async () => {
  service.losesAnswers = true;
  browser.canUnsubscribe = false;
  await expect(controller.unbind(client)).rejects.toThrow();
  // The record comes back without `messagesEnabled`, so the `true` below can only be the user's
  // own update, which the retry must not overwrite with the earlier `false`.
  Object.assign(service, { losesAnswers: false, record: { id: 'record', enabled: true } });
  browser.canUnsubscribe = true;
  await controller.updatePreferences(client, { messagesEnabled: true });
  await controller.retryRebind(client);
  expect(service.record).toMatchObject({ messagesEnabled: true });
});

it('leaves notifications off that the user has turned off since a sign-out was stopped', async () => {
  service.isOnline = false;
  browser.canUnsubscribe = false;
  await expect(controller.unbind(client)).rejects.toThrow();
  service.isOnline = true;
  browser.canUnsubscribe = true;
  await controller.disable(client);
  await controller.retryRebind(client);
  expect(isNotified()).toBe(false);
});

it('keeps what the user wants to hear of when the answer to the new registration is lost', async () => {
  await controller.unbind(client);
  const register = vi.spyOn(client, 'register').mockImplementationOnce(async () => {
    // The service has the new record, with `true`, although the caller sees a failure.
    change({ id: 'record', enabled: true, messagesEnabled: true });
    throw new Error('offline');
  });
  await controller.rebind(client);
  expect(register).toHaveBeenCalledOnce();
  // Meets that `true` before the retry does, and must not take it for the user's choice.
  await controller.refresh(client);
  await controller.retryRebind(client);
  expect(service.record).toMatchObject({ messagesEnabled: false });
});

describe('since a sign-out has failed', () => {
  // Runs after the outer setup: the sign-out succeeds, the return fails offline, and each test
  // begins online with a retry still due.
  beforeEach(async () => {
    await controller.unbind(client);
    service.isOnline = false;
    await controller.rebind(client);
    service.isOnline = true;
  });

  it('leaves notifications off that were turned off in another tab', async () => {
    // `openPage` replaces `controller`, so the first tab is kept here to retry after the second
    // has turned notifications off.
    const firstTab = controller;
    openPage();
    await controller.disable(client);
    await firstTab.retryRebind(client);
    expect(isNotified()).toBe(false);
  });

  it('turns no notifications on for the next user', async () => {
    openPage();
    // Not awaited yet, so that the retry runs while the account is changing.
    const entering = controller.enterAccount('next');
    await controller.retryRebind(client);
    await entering;
    expect(isNotified()).toBe(false);
  });
});
