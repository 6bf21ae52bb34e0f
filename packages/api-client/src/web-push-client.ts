/*
 * Registers a browser for push messages and manages that registration under `/web-push`. The
 * installation id ties the calls together: `subscriptionPath` turns it into the address that
 * reading, registering, changing, testing, tracing and removing share. Only the unread count is
 * read through a record here; the other answers are returned under their declared types without
 * such a step.
 */
import { ApiClient } from './api-client';
import { amount, readAnswer, record } from './reading';
import { type Connection, type HeaderMap, segment } from './request';

export interface WebPushPreferences {
  messagesEnabled: boolean;
  callsEnabled: boolean;
  systemEventsEnabled: boolean;
  messagePreviewEnabled: boolean;
}

export interface WebPushSubscription extends WebPushPreferences {
  id: string;
  enabled: boolean;
  invalidatedAt: string | null;
}

/** The part of a browser's push subscription that the service needs. */
export interface BrowserSubscription {
  endpoint: string;
  keys: { p256dh: string; auth: string };
}

/** Push registration of one installation of the browser edition. */
export class WebPushClient extends ApiClient {
  getConfig(): Promise<{ enabled: boolean; publicKey: string }> {
    return this.get('/web-push/config');
  }

  getUnreadCount(): Promise<{ unreadCount: number }> {
    return readAnswer(record({ unreadCount: amount }), this.get('/web-push/unread-count'));
  }

  /**
   * The subscription may be null, which callers have to handle before they use its preferences.
   */
  getCurrent(installationId: string): Promise<{ subscription: WebPushSubscription | null }> {
    return this.get(subscriptionPath(installationId));
  }

  register(
    installationId: string,
    subscription: BrowserSubscription,
  ): Promise<{ subscription: WebPushSubscription }> {
    // Picks out the named fields, so whatever else the object carries, such as the
    // `expirationTime` of a serialized browser subscription, is not sent along.
    const { endpoint, keys } = subscription;
    return this.put(subscriptionPath(installationId), {
      endpoint,
      keys: { p256dh: keys.p256dh, auth: keys.auth },
    });
  }

  /**
   * Preferences are partial: a caller passes just the switches it wants to change.
   */
  updatePreferences(
    installationId: string,
    preferences: Partial<WebPushPreferences>,
  ): Promise<{ subscription: WebPushSubscription }> {
    return this.patch(`${subscriptionPath(installationId)}/preferences`, preferences);
  }

  remove(installationId: string): Promise<unknown> {
    return this.delete(subscriptionPath(installationId));
  }

  test(installationId: string): Promise<unknown> {
    return this.post(`${subscriptionPath(installationId)}/test`);
  }

  trace(installationId: string, events: readonly unknown[]): Promise<unknown> {
    return this.post(`${subscriptionPath(installationId)}/trace`, { events });
  }
}

/**
 * Encoding keeps the id one segment, so `a/b` gives `/web-push/subscriptions/a%2Fb` and a suffix
 * such as `/test` still follows the whole id.
 */
function subscriptionPath(installationId: string): string {
  return `/web-push/subscriptions/${segment(installationId)}`;
}

export function createWebPushClient(
  baseUrl: string,
  defaultHeaders?: HeaderMap,
  connection?: Connection,
): WebPushClient {
  return new WebPushClient(baseUrl, defaultHeaders, connection);
}
