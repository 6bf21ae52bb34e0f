import type { WebPushPreferences } from '@nadri/api-client';
import { sha } from '@nadri/shared/e2ee/encoding';
import { readLocalText, writeLocalText } from '../local-text';

const INSTALLATION = 'nadri:web-installation-id';
const KEY = 'nadri:web-push-vapid-public-key';
const RECEIPT = 'nadri:web-push-registration-receipt';
const ACCOUNT = 'nadri:web-push-account';
const RETURNING = 'nadri:web-push-returning';
const PREFERENCES: (keyof WebPushPreferences)[] = [
  'messagesEnabled',
  'callsEnabled',
  'systemEventsEnabled',
  'messagePreviewEnabled',
];
const INSTALLATION_ID = /^[A-Za-z0-9][A-Za-z0-9._:-]{7,127}$/;

let ownId: string | undefined;

/** Names this browser to the service; the same in all tabs and after a restart. */
export function installationId(): string {
  if (ownId) return ownId;
  const stored = readLocalText(INSTALLATION);
  ownId = stored && INSTALLATION_ID.test(stored) ? stored : `web:${crypto.randomUUID()}`;
  if (ownId !== stored) writeLocalText(INSTALLATION, ownId);
  return ownId;
}

/** What the service was told of the browser's subscription, for recognising it later. */
async function receiptOf(id: string, subscription: PushSubscription): Promise<string> {
  const { endpoint, keys = {} } = subscription.toJSON();
  const { p256dh, auth } = keys;
  const fingerprint = await sha(JSON.stringify({ endpoint, keys: { p256dh, auth } }));
  return JSON.stringify({ id, fingerprint });
}

export const registrationReceipt = (): string | null => readLocalText(RECEIPT);

export const wasRegistered = (): boolean => registrationReceipt() !== null;

export const wasRegisteredWithKey = (publicKey: string): boolean => readLocalText(KEY) === publicKey;

export async function isRegistrationCurrent(id: string, subscription: PushSubscription): Promise<boolean> {
  return registrationReceipt() === (await receiptOf(id, subscription));
}

export async function rememberRegistration(
  publicKey: string,
  id: string,
  subscription: PushSubscription,
): Promise<void> {
  writeLocalText(KEY, publicKey);
  writeLocalText(RECEIPT, await receiptOf(id, subscription));
}

export function forgetRegistration(): void {
  writeLocalText(KEY, null);
  writeLocalText(RECEIPT, null);
}

/** Whether the notifications kept in this browser are the account's. */
export const isLastAccount = (userId: string): boolean => readLocalText(ACCOUNT) === userId;

export const rememberAccount = (userId: string): void => writeLocalText(ACCOUNT, userId);

/** What the account wants to hear of once its notifications return, which a failed sign-out took away. */
export function returningPreferences(): Partial<WebPushPreferences> | null {
  const text = readLocalText(RETURNING);
  // Earlier versions kept only that they return.
  return text === 'yes' ? {} : text && JSON.parse(text);
}

export const setReturning = (preferences: Partial<WebPushPreferences> | null): void =>
  writeLocalText(RETURNING, preferences && JSON.stringify(preferences, PREFERENCES));
