import type { WebPushClient, WebPushPreferences, WebPushSubscription } from '@nadri/api-client';
import { b64url } from '@nadri/shared/e2ee/encoding';
import { createStore } from 'zustand/vanilla';
import { within } from '../../../core/time-limit';
import { UserError } from '../../../core/user-error';
import { actionErrorMessage } from '../../../core/user-error-message';
import { PushIntents } from './push-intents';
import { PushTrace } from './push-trace';
import {
  forgetRegistration,
  installationId,
  isLastAccount,
  isRegistrationCurrent,
  registrationReceipt,
  rememberAccount,
  rememberRegistration,
  returningPreferences,
  setReturning,
  wasRegistered,
  wasRegisteredWithKey,
} from './registration-receipt';
import { closeNotifications, closeReadNotifications, notifiedChats } from './shown-notifications';

export interface WebPushState {
  readonly supported: boolean;
  readonly permission: NotificationPermission | 'unsupported';
  /** The service's record of this browser. */
  readonly subscription: WebPushSubscription | null;
  readonly browserSubscribed: boolean;
  /**
   * "active": the service's record is about this browser's subscription; "unverified": it may be about another one;
   * "unavailable": the check has failed.
   */
  readonly verification: 'unchecked' | 'active' | 'unverified' | 'inactive' | 'unavailable';
  readonly pending: boolean;
  readonly error: string | null;
}

/** The browser asks a service of its maker, which may never respond. */
const PUSH_SERVICE_LIMIT_MS = 30_000;

const OFF = { subscription: null, browserSubscribed: false, verification: 'inactive' } as const;

export const isPushDeliverable = ({ permission, browserSubscribed, subscription }: WebPushState): boolean =>
  permission === 'granted' && browserSubscribed && !!subscription?.enabled && !subscription.invalidatedAt;

export const isPushVerified = (state: WebPushState): boolean =>
  state.verification === 'active' && isPushDeliverable(state);

/** Notifications of this installation that come from the service, also while no page is open. */
export class WebPushController {
  readonly state = createStore<WebPushState>(() => ({
    supported: false,
    permission: 'unsupported',
    subscription: null,
    browserSubscribed: false,
    verification: 'unchecked',
    pending: false,
    error: null,
  }));
  readonly trace = new PushTrace(installationId);
  readonly intents = new PushIntents(installationId, this.trace);
  /** By chat: what was written until then has been read, also when its notification comes late. */
  private readonly readUntil = new Map<string, number>();
  private cryptoBinding: ((installationId: string) => Promise<unknown>) | null = null;
  private running = 0;
  /** A change that the user asked for is running, so further ones are ignored. Checks don't count. */
  private isChanging = false;
  /** Rises whenever a result that is still to come may be out of date. */
  private changes = 0;
  private signOuts = 0;
  /** What a sign-out has ended that may still fail. Once it has failed, the browser's storage says what returns. */
  private unbound: { client: WebPushClient; preferences: Partial<WebPushPreferences> | null } | null = null;

  get installationId(): string {
    return installationId();
  }

  start(): void {
    const supported =
      isSecureContext && 'Notification' in window && 'serviceWorker' in navigator && 'PushManager' in window;
    if (!supported || this.state.getState().supported) return;
    this.state.setState({ supported, permission: Notification.permission });
    this.intents.start();
  }

  /** Lets the service send notifications of protected chats. Only a device that can read them may have it. */
  setCryptoBinding(binding: ((installationId: string) => Promise<unknown>) | null): void {
    this.cryptoBinding = binding;
  }

  private async bind(): Promise<void> {
    await this.cryptoBinding?.(this.installationId);
  }

  private async perform(failureText: string, work: () => Promise<Partial<WebPushState>>): Promise<void> {
    this.changes += 1;
    this.isChanging = true;
    this.begin();
    const change = await work().catch((error) => ({ error: actionErrorMessage(error, failureText) }));
    this.isChanging = false;
    this.running -= 1;
    this.changes += 1;
    this.finish(change);
  }

  private begin(): void {
    this.running += 1;
    this.state.setState({ pending: true, error: null });
  }

  private finish(change: Partial<WebPushState>): void {
    this.state.setState({ permission: Notification.permission, ...change, pending: this.running > 0 });
  }

  /** The same for a browser that was registered once. Others need not ask. */
  async refreshRegistered(client: WebPushClient): Promise<void> {
    if (wasRegistered()) await this.refresh(client);
  }

  /** Finds out whether notifications reach this browser. */
  async refresh(client: WebPushClient): Promise<void> {
    if (!this.state.getState().supported) return;
    const change = ++this.changes;
    // While notifications work, a check is not shown: it would disable the buttons for a moment, and clicks would be lost.
    const isSeen = !isPushVerified(this.state.getState());
    if (isSeen) this.begin();
    const result = await this.examine(client, () => change === this.changes).catch((error) => ({
      verification: 'unavailable' as const,
      error: actionErrorMessage(error, 'Не удалось проверить уведомления.'),
    }));
    if (isSeen) this.running -= 1;
    this.finish(change === this.changes ? result : {});
  }

  private async examine(client: WebPushClient, isCurrent: () => boolean): Promise<Partial<WebPushState>> {
    const receipt = registrationReceipt();
    const browserSubscription = await findSubscription();
    const { subscription } = await client.getCurrent(this.installationId);
    // The user may have turned notifications on since the service was asked.
    if (!isCurrent()) return {};
    // So in another tab.
    if (receipt !== registrationReceipt()) return this.examine(client, isCurrent);
    // What the user is turning on this moment, the service doesn't know yet.
    if (!subscription && wasRegistered() && !this.isChanging) {
      // The session that it belonged to has ended, perhaps another user's.
      const isGone = !browserSubscription || (await unsubscribe(browserSubscription).catch(() => false));
      // Otherwise the next check tries again.
      if (isGone) forgetRegistration();
      await this.forgetNotifications();
      return OFF;
    }
    const isUsable =
      Notification.permission === 'granted' && !!subscription?.enabled && !subscription.invalidatedAt;
    let verification: WebPushState['verification'] = 'inactive';
    if (isUsable && browserSubscription) {
      const isCurrent = await isRegistrationCurrent(subscription.id, browserSubscription);
      verification = isCurrent ? 'active' : 'unverified';
    }
    if (subscription?.enabled) await this.bind();
    return { subscription, browserSubscribed: !!browserSubscription, verification };
  }

  async enable(client: WebPushClient): Promise<void> {
    if (!this.state.getState().supported || this.isChanging) return;
    const { signOuts } = this;
    await this.perform('Не удалось включить уведомления.', async () => {
      if (Notification.permission === 'default') await Notification.requestPermission();
      if (Notification.permission !== 'granted') return {};
      const { enabled, publicKey } = await client.getConfig();
      if (!enabled || !publicKey) throw new UserError('Web Push временно недоступен на сервере.');
      const browserSubscription = await this.subscribe(publicKey);
      // The next user of the browser would get this account's notifications.
      if (signOuts !== this.signOuts) {
        await unsubscribe(browserSubscription).catch(() => {});
        return OFF;
      }
      const { endpoint, keys = {} } = browserSubscription.toJSON();
      const { p256dh, auth } = keys;
      if (!endpoint || !p256dh || !auth)
        throw new UserError('Браузер не предоставил ключи Push subscription.');
      let { subscription } = await client.register(this.installationId, {
        endpoint,
        keys: { p256dh, auth },
      });
      if (signOuts !== this.signOuts) return OFF;
      await rememberRegistration(publicKey, subscription.id, browserSubscription);
      await this.bind();
      const wanted = returningPreferences() ?? {};
      if (Object.keys(wanted).length > 0)
        ({ subscription } = await client.updatePreferences(this.installationId, wanted));
      if (signOuts !== this.signOuts) return OFF;
      this.forgetUnbound();
      return { subscription, browserSubscribed: true, verification: 'active' };
    });
  }

  /** The browser's subscription, or a new one where the service could not use it. */
  private async subscribe(publicKey: string): Promise<PushSubscription> {
    const registration = await navigator.serviceWorker.getRegistration();
    if (!registration?.active) {
      throw new UserError('Nadri ещё готовится к уведомлениям. Повторите попытку через несколько секунд.');
    }
    const { pushManager } = registration;
    const current = await within(PUSH_SERVICE_LIMIT_MS, pushManager.getSubscription());
    const isGivenUp = !!this.state.getState().subscription?.invalidatedAt;
    if (current && !isGivenUp && isMadeWith(current, publicKey)) return current;
    if (current && !(await unsubscribe(current)) && (await findSubscription()))
      throw new UserError('Не удалось заменить старую подписку. Повторите попытку.');
    return within(
      PUSH_SERVICE_LIMIT_MS,
      pushManager.subscribe({ userVisibleOnly: true, applicationServerKey: publicKey }),
    );
  }

  async disable(client: WebPushClient): Promise<void> {
    if (this.isChanging) return;
    await this.perform('Не удалось отключить уведомления.', async () => {
      await client.remove(this.installationId);
      await findSubscription()
        .then((subscription) => subscription && unsubscribe(subscription))
        .catch(() => {});
      forgetRegistration();
      this.forgetUnbound();
      this.syncBadge(0);
      return OFF;
    });
  }

  /**
   * Before a sign-out: nobody who uses the browser later may get this account's notifications. Fails when neither the
   * browser's subscription nor the service's record could be removed.
   */
  async unbind(client: WebPushClient): Promise<void> {
    if (!this.state.getState().supported) return;
    this.changes += 1;
    this.signOuts += 1;
    const { verification } = this.state.getState();
    // A page that was opened offline knows only that it was registered.
    const isUnknown = verification === 'unchecked' || verification === 'unavailable';
    const wasNotified = isPushDeliverable(this.state.getState()) || (isUnknown && wasRegistered());
    const returning =
      returningPreferences() ?? (this.unbound?.client === client ? this.unbound.preferences : null);
    // The answer to a change of preferences may still come.
    const ended = () => returning ?? (wasNotified ? (this.state.getState().subscription ?? {}) : null);
    this.forgetUnbound();
    const subscription = await findSubscription().catch(() => undefined);
    const isRemovedHere =
      subscription === null || (!!subscription && (await unsubscribe(subscription).catch(() => false)));
    if (subscription !== null || wasRegistered()) {
      await client.remove(this.installationId).catch((error) => {
        if (isRemovedHere) return;
        // The sign-out stops here, and the service may have removed its record all the same.
        setReturning(ended());
        console.warn('[push] the registration remains', error);
        throw new UserError(
          'Не удалось безопасно отключить уведомления этой установки. Проверьте соединение и повторите выход.',
        );
      });
    }
    await this.forgetNotifications();
    forgetRegistration();
    this.syncBadge(0);
    this.changes += 1;
    this.unbound = { client, preferences: ended() };
    this.state.setState({ ...OFF, permission: Notification.permission });
  }

  /** For a sign-out that can't be waited for. The service worker does it, since the page may be closing. */
  endAtOnce(): void {
    if (!this.state.getState().supported) return;
    navigator.serviceWorker.controller?.postMessage({ type: 'NADRI_END_NOTIFICATIONS' });
  }

  /** For an account whose sign-out has failed: it wants to be notified again. */
  async rebind(client: WebPushClient): Promise<void> {
    if (this.unbound?.client === client) setReturning(this.unbound.preferences);
    await this.retryRebind(client);
  }

  /** Once the connection is back. A sign-out may still be under way. */
  async retryRebind(client: WebPushClient): Promise<void> {
    const isOther = !!this.unbound && this.unbound.client !== client;
    if (returningPreferences() && !isOther) await this.enable(client);
  }

  private forgetUnbound(): void {
    this.unbound = null;
    setReturning(null);
  }

  /** Drops what another account has left, when its session ended without a sign-out. */
  async enterAccount(userId: string): Promise<void> {
    if (!this.state.getState().supported || isLastAccount(userId)) return;
    this.forgetUnbound();
    await this.forgetNotifications();
    rememberAccount(userId);
  }

  private async forgetNotifications(): Promise<void> {
    this.readUntil.clear();
    await closeNotifications();
    await this.intents.forget();
  }

  async updatePreferences(client: WebPushClient, preferences: Partial<WebPushPreferences>): Promise<void> {
    if (!this.state.getState().subscription || this.isChanging) return;
    await this.perform('Не удалось сохранить настройки уведомлений.', async () => {
      const changed = await client.updatePreferences(this.installationId, preferences);
      if (returningPreferences()) setReturning(changed.subscription);
      await this.bind();
      return changed;
    });
  }

  async test(client: WebPushClient): Promise<void> {
    if (!this.state.getState().subscription || this.isChanging) return;
    await this.perform('Не удалось отправить тестовое уведомление.', async () => {
      await client.test(this.installationId);
      return {};
    });
  }

  syncBadge(count: number): void {
    const change = count > 0 ? navigator.setAppBadge?.(count) : navigator.clearAppBadge?.();
    change?.catch(() => {});
  }

  /** What the service should know, so that it doesn't notify of what the user sees. */
  reportActivity(foreground: boolean, activeChatId: string | null = null) {
    return {
      installationId: this.installationId,
      foreground,
      activeChatId: foreground ? activeChatId : null,
    };
  }

  /** The call has been answered, or has ended. */
  async closeCallNotification(callId: string): Promise<void> {
    if (!this.state.getState().supported) return;
    await closeNotifications(({ target }) => target?.kind === 'call' && target.callId === callId);
  }

  /** The user sees all that has been written there. By this computer's clock, later messages could count as read. */
  async closeShownChat(chatId: string): Promise<void> {
    if (!this.state.getState().supported) return;
    await closeReadNotifications(new Map([...this.readUntil, [chatId, Number.POSITIVE_INFINITY]]));
  }

  /** By chat: the time of the message that its notification is about. */
  async notifiedChats(): Promise<Map<string, string>> {
    return this.state.getState().supported ? notifiedChats() : new Map();
  }

  /** By chat: until when it has been read. */
  async closeReadNotifications(readUntil: ReadonlyMap<string, string>): Promise<number> {
    if (!this.state.getState().supported || readUntil.size === 0) return 0;
    for (const [chatId, text] of readUntil) {
      const time = Date.parse(text);
      if (time > (this.readUntil.get(chatId) ?? 0)) this.readUntil.set(chatId, time);
    }
    return closeReadNotifications(this.readUntil);
  }
}

/** Null when there is none. A page without a service worker has none either. */
async function findSubscription(): Promise<PushSubscription | null> {
  const registration = await navigator.serviceWorker.getRegistration();
  return registration ? within(PUSH_SERVICE_LIMIT_MS, registration.pushManager.getSubscription()) : null;
}

const unsubscribe = (subscription: PushSubscription) =>
  within(PUSH_SERVICE_LIMIT_MS, subscription.unsubscribe());

function isMadeWith({ options }: PushSubscription, publicKey: string): boolean {
  if (!options?.applicationServerKey) return wasRegisteredWithKey(publicKey);
  return b64url(new Uint8Array(options.applicationServerKey)) === publicKey.replace(/=+$/, '');
}
