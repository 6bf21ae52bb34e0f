import type { PushSender } from '@nadri/local-service/push/push-sender';
import type { BrowserContext, CDPSession } from 'playwright-core';

/** Stands between the service and a browser, in place of the push service of the browser's maker. */
export class PushService {
  #session: CDPSession | undefined;
  #registrationId: string | undefined;
  #origin = '';

  sent = 0;

  readonly send: PushSender = async (_subscription, payload) => {
    this.sent += 1;
    await this.deliver(payload);
  };

  /** Every page of the browser can then subscribe, also after a restart of the page. */
  async join(context: BrowserContext, origin: string): Promise<void> {
    this.#origin = origin;
    await context.grantPermissions(['notifications'], { origin });
    await context.addInitScript(playSubscriptions);
    const [page] = context.pages();
    this.#session = await context.newCDPSession(page!);
    this.#session.on('ServiceWorker.workerRegistrationUpdated', ({ registrations }) => {
      for (const { registrationId, scopeURL, isDeleted } of registrations) {
        if (!isDeleted && scopeURL.startsWith(origin)) this.#registrationId = registrationId;
      }
    });
    await this.#session.send('ServiceWorker.enable');
  }

  async deliver(data: string): Promise<void> {
    if (!this.#session || !this.#registrationId) throw new Error('The browser has no service worker yet');
    await this.#session.send('ServiceWorker.deliverPushMessage', {
      origin: this.#origin,
      registrationId: this.#registrationId,
      data,
    });
  }
}

/** Without the network of its maker a browser never answers whether it has subscribed. */
function playSubscriptions(): void {
  const KEY = 'played-push-subscription';
  const subscription = () => {
    const endpoint = localStorage.getItem(KEY);
    if (!endpoint) return null;
    return {
      endpoint,
      options: {},
      toJSON: () => ({ endpoint, keys: { p256dh: 'p', auth: 'a' } }),
      async unsubscribe() {
        localStorage.removeItem(KEY);
        return true;
      },
    } as unknown as PushSubscription;
  };
  if (!('PushManager' in window)) return;
  PushManager.prototype.getSubscription = async () => subscription();
  PushManager.prototype.subscribe = async () => {
    localStorage.setItem(KEY, `https://push.example/${crypto.randomUUID()}`);
    return subscription()!;
  };
}
