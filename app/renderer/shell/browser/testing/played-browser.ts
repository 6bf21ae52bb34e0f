/*
 * Puts an in-memory browser in place of the real globals, so that page code and service worker
 * code can run together in one test. Page code subscribes through the stubbed registration, push()
 * and click() raise worker events on window, and the worker answers through the stubbed clients,
 * whose messages come out at navigator.serviceWorker. Notifications, permission and subscription
 * belong to the instance, but the stores are shared by the module and emptied by the constructor.
 * A test should therefore use one instance at a time.
 */
import type { PushMessage } from '@nadri/shared/push/push-message';
import { vi } from 'vitest';
import { listenInPage } from '../../../testing/listen-during-test';

interface Entry {
  id?: string;
  pushInteractionId?: string;
}

const stores = new Map<string, Map<string, Entry>>();

/**
 * A store comes into being on first use and is kept in the map, so later calls with the same name
 * see the same entries.
 */
function storeOf(name: string) {
  const entries = stores.get(name) ?? new Map<string, Entry>();
  stores.set(name, entries);
  return {
    get: async (key: string) => entries.get(key),
    getAll: async () => [...entries.values()],
    // An entry with a pushInteractionId is kept under that, even if it has an id too; a second put
    // with the same key replaces the first.
    put: async (entry: Entry) => void entries.set(entry.pushInteractionId ?? entry.id!, entry),
    delete: async (key: string) => void entries.delete(key),
    clear: async () => entries.clear(),
  };
}

/** What the service worker and the pages tell each other, in memory. It keeps no traces. */
export const playedDatabase = {
  put: (name: string, entry: Entry) => storeOf(name).put(entry),
  // Nothing is held back or rolled back here: writes count at once and done is resolved from the
  // start. With several names, store is the first of them.
  transaction: (names: string | string[]) => ({
    objectStore: storeOf,
    store: storeOf([names].flat()[0]!),
    done: Promise.resolve(),
  }),
};

interface Shown {
  readonly tag: string;
  readonly data: Omit<PushMessage, 'title' | 'body'>;
  close(): void;
}

/** A browser with its push service, the system's notifications and one page. The service worker shares its globals. */
export class PlayedBrowser {
  notifications: readonly Shown[] = [];
  permission: NotificationPermission = 'granted';
  isCut = false;
  isPageOpen = false;
  private subscription: { endpoint: string } | null = null;
  /**
   * It only grows, so an endpoint is not used twice: after unsubscribing from the one that ends in
   * 1, the next ends in 2, and a push to the old one reaches nobody.
   */
  private subscriptions = 0;
  private readonly workers = new EventTarget();
  private readonly locks = new Map<string, Promise<unknown>>();

  constructor(openPage: (address: string) => void) {
    stores.clear();
    localStorage.clear();
    const registration = {
      active: {},
      pushManager: {
        getSubscription: async () => this.subscription,
        subscribe: async () => this.subscribe(),
      },
      getNotifications: async () => this.notifications,
      showNotification: async (_: string, shown: Shown) => this.show(shown),
    };
    const page = {
      url: location.href,
      postMessage: (data: unknown) => this.workers.dispatchEvent(new MessageEvent('message', { data })),
      focus: async () => this.focus(),
    };
    const clients = {
      matchAll: async () => (this.isPageOpen ? [page] : []),
      openWindow: async (address: string) => {
        openPage(address);
        return page;
      },
    };
    // Read through a getter, so that setPermission takes effect without stubbing Notification
    // again.
    const getPermission = () => this.permission;
    const permission = Object.defineProperty({}, 'permission', { get: getPermission });
    const globals = {
      registration,
      clients,
      isSecureContext: true,
      PushManager: {},
      Notification: permission,
    };
    for (const [name, value] of Object.entries(globals)) vi.stubGlobal(name, value);
    vi.stubGlobal('matchMedia', () => ({ matches: false }));
    // The real one takes its time outside of the played one.
    vi.spyOn(crypto.subtle, 'digest').mockImplementation(async (_, data) => data as ArrayBuffer);
    const serviceWorker = Object.assign(this.workers, { getRegistration: async () => registration });
    // The callback of a lock request may follow an options argument, so the last argument is
    // taken.
    const request = (name: string, ...rest: unknown[]) => this.inTurn(name, rest.at(-1) as () => unknown);
    for (const [name, value] of Object.entries({ serviceWorker, locks: { request } })) {
      // Without configurable, the next PlayedBrowser would throw when it defines the same property
      // again.
      Object.defineProperty(navigator, name, { value, configurable: true });
    }
  }

  /**
   * Chains the work to the end of the previous holder of the same name; other names don't wait.
   */
  private inTurn(name: string, work: () => unknown): Promise<unknown> {
    const run = Promise.resolve(this.locks.get(name)).then(work);
    // Only the stored promise swallows a failure, so the next in line still runs while the caller
    // gets the rejection.
    const isOver = run.catch(() => {});
    this.locks.set(name, isOver);
    return run;
  }

  private subscribe(): object {
    if (this.permission !== 'granted') throw new Error('Not allowed');
    this.subscriptions += 1;
    const endpoint = `https://push.example/${this.subscriptions}`;
    const toJSON = () => ({ endpoint, keys: { p256dh: 'p', auth: 'a' } });
    const unsubscribe = async () => {
      if (this.isCut) throw new Error('The push service is away');
      this.subscription = null;
      return true;
    };
    const subscription = { endpoint, options: {}, toJSON, unsubscribe };
    this.subscription = subscription;
    return subscription;
  }

  setPermission(permission: NotificationPermission): void {
    this.permission = permission;
    if (permission === 'denied') this.subscription = null;
  }

  /** A newer notification with the same tag takes the place of the older one. */
  private show({ tag, data }: Shown): void {
    const close = () => {
      // Compared by identity, so closing a notification that was already replaced leaves the newer
      // one with its tag alone.
      this.notifications = this.notifications.filter((one) => one !== shown);
    };
    const shown = { tag, data, close };
    this.notifications = [...this.notifications.filter((one) => one.tag !== tag), shown];
  }

  push(endpoint: string, message: PushMessage): void {
    if (this.subscription?.endpoint === endpoint) this.tellWorker('push', { data: { json: () => message } });
  }

  click(): void {
    const [notification] = this.notifications;
    if (notification) this.tellWorker('notificationclick', { notification });
  }

  private tellWorker(name: string, fields: object): void {
    // The worker's listeners are on window because it shares the page's globals. Nothing waits for
    // what is passed to waitUntil.
    window.dispatchEvent(Object.assign(new Event(name), { waitUntil() {} }, fields));
  }

  focus(): void {
    if (this.isPageOpen) window.dispatchEvent(new Event('focus'));
  }

  /** Returns a function that closes the page. */
  openPage(start: () => void): () => void {
    this.isPageOpen = true;
    const close = listenInPage(start, [window, document, this.workers]);
    return () => {
      this.isPageOpen = false;
      close();
    };
  }
}
