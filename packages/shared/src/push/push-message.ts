import { isLooseId, isVersion, matches } from '../e2ee/identifiers';
import { isPlainRecord } from '../values';

/** Where a notification leads. */
export type PushTarget =
  | { readonly kind: 'chat'; readonly chatId: string; readonly messageId?: string }
  | { readonly kind: 'call'; readonly callId: string; readonly chatId?: string }
  | { readonly kind: 'settings' };

/** Notifications of messages; the user can turn them off together. */
const MESSAGE_TYPES = ['chat-message', 'encrypted_message', 'message'] as const;
const TYPES = [...MESSAGE_TYPES, 'call', 'missed-call', 'device', 'test'] as const;

export type ChatMessageNotificationType = (typeof MESSAGE_TYPES)[number];
export type NotificationType = (typeof TYPES)[number];

/** What the service sends to a browser. Of a protected message it knows ids only. */
export interface PushMessage {
  /** Names the notification between the service worker and the pages. */
  readonly pushInteractionId: string;
  readonly notificationType: NotificationType;
  readonly title: string;
  readonly body: string;
  /** A newer notification with the same tag takes the place of the older one. */
  readonly notificationTag: string;
  /** Without one, a click only opens the application. */
  readonly target?: PushTarget;
  readonly eventId: string;
  /** The place of a protected message in its group. */
  readonly sequence?: number;
  readonly messageCreatedAt: string;
  readonly expiresAt: string;
}

const INTERACTION_ID = /^[A-Za-z0-9-]{8,64}$/;

export const isPushInteractionId = (value: unknown): value is string => matches(INTERACTION_ID, value);

export const isChatMessageNotificationType = (value: unknown): value is ChatMessageNotificationType =>
  MESSAGE_TYPES.some((type) => type === value);

/** The target with its ids checked, since a link with one may come from anybody; null for anything else. */
export function readPushTarget(value: unknown): PushTarget | null {
  if (!isPlainRecord(value)) return null;
  const { kind, chatId, messageId, callId } = value;
  if ([chatId, messageId, callId].some((id) => id !== undefined && !isLooseId(id))) return null;
  if (kind === 'settings') return { kind };
  if (kind === 'chat' && isLooseId(chatId))
    return { kind, chatId, ...(isLooseId(messageId) && { messageId }) };
  if (kind === 'call' && isLooseId(callId)) return { kind, callId, ...(isLooseId(chatId) && { chatId }) };
  return null;
}

export function readPushMessage(value: unknown): PushMessage | null {
  if (!isPlainRecord(value)) return null;
  const { pushInteractionId, notificationType, sequence, target, ...texts } = value;
  const { title, body, notificationTag, eventId, messageCreatedAt, expiresAt } = texts;
  const type = TYPES.find((one) => one === notificationType);
  const readTarget = readPushTarget(target);
  const isComplete =
    isPushInteractionId(pushInteractionId) &&
    (target === undefined || readTarget !== null) &&
    (sequence === undefined || isVersion(sequence));
  if (!type || !isComplete) return null;
  const message = { title, body, notificationTag, eventId, messageCreatedAt, expiresAt };
  if (!Object.values(message).every((text) => typeof text === 'string')) return null;
  return {
    ...(message as Record<keyof typeof message, string>),
    pushInteractionId,
    notificationType: type,
    ...(readTarget && { target: readTarget }),
    ...(isVersion(sequence) && { sequence }),
  };
}
