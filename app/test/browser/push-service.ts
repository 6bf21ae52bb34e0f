/*
 * Plays the push service for the tests: `send` is what the local service calls to push, and
 * `deliver` hands the payload to the browser's service worker over the DevTools protocol. `join`
 * has to come before the application is opened, because its init script reaches only documents
 * loaded later. `enableNotifications` then clicks through the application until the database shows
 * a device bound to push.
 */
import type { LocalService } from '@nadri/local-service';
import type { PushSender } from '@nadri/local-service/push/push-sender';
import { PASSWORD, type TestClient } from '@nadri/local-service/testing/client';
import type { BrowserContext, CDPSession, Page } from 'playwright-core';
import { expect } from 'vitest';
import { keepRecoverySet, logIn, workspaceMenu } from '../support/application';

/** Stands between the service and a browser, in place of the push service of the browser's maker. */
export class PushService {
  #session: CDPSession | undefined;
  #registrationId: string | undefined;
  #origin = '';

  sent = 0;

  readonly send: PushSender = async (_subscription, payload) => {
    // Counted before the delivery, so an attempt counts even when the browser has no worker yet
    // and `deliver` throws.
    this.sent += 1;
    await this.deliver(payload);
  };

  /** Every page of the browser can then subscribe, also after a restart of the page. */
  async join(context: BrowserContext, origin: string): Promise<void> {
    this.#origin = origin;
    await context.grantPermissions(['notifications'], { origin });
    await context.addInitScript(playSubscriptions);
    // The session hangs on the first page of the context, so that page has to exist already and to
    // stay open. The application gets a page of its own.
    const [page] = context.pages();
    this.#session = await context.newCDPSession(page!);
    this.#session.on('ServiceWorker.workerRegistrationUpdated', ({ registrations }) => {
      for (const { registrationId, scopeURL, isDeleted } of registrations) {
        // The latest registration of the tested origin wins; deleted ones and those of other
        // origins are passed over.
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
  // Declared inside, because only the source of the function is sent to the page, where the names
  // of this module do not exist.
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
  // Init scripts run in every document, also in those where the browser offers no PushManager,
  // such as insecure ones.
  if (!('PushManager' in window)) return;
  PushManager.prototype.getSubscription = async () => subscription();
  PushManager.prototype.subscribe = async () => {
    localStorage.setItem(KEY, `https://push.example/${crypto.randomUUID()}`);
    return subscription()!;
  };
}

/** Opens the application, signs in and turns notifications on. */
export async function enableNotifications(
  context: BrowserContext,
  { origin, service }: LocalService,
  client: TestClient,
): Promise<Page> {
  const page = await context.newPage();
  await page.goto(origin);
  await logIn(page, client.email, PASSWORD);
  await keepRecoverySet(page);
  // Resolves once a worker is active; before there is one, nothing can be delivered.
  await page.evaluate(() => navigator.serviceWorker.ready);
  await workspaceMenu(page).click();
  await page.getByRole('menuitem', { name: 'Настройки' }).click();
  await page.getByRole('button', { name: 'Уведомления' }).click();
  await page.getByRole('button', { name: 'Включить уведомления' }).click();
  await page.getByText('Уведомления включены').waitFor();
  // Else it would hear of no protected message.
  const isBound = () =>
    service.database.get('SELECT 1 FROM cryptoDevices WHERE pushInstallationId IS NOT NULL');
  await expect.poll(isBound).toBeTruthy();
  return page;
}
