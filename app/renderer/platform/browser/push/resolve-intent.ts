/*
 * Chooses a navigation target from the stored notification records and the pending navigation,
 * without changing either. A wanted record comes first, then a pending navigation that is not
 * stale, then the only fresh record. If several fresh ones compete, the target is null and they
 * are returned as ambiguous. The result also carries diagnostics for the trace and tells the
 * caller which records and whether the pending navigation have had their time.
 */
import { isChatMessageNotificationType, readPushTarget } from '@nadri/shared/push/push-message';
import type { PendingNavigation, PushNotificationRecord } from './push-database';

export type IntentSource =
  'NOTIFICATION_CLICK' | 'DECLARATIVE_MARKER' | 'UNIQUE_PENDING_WITHOUT_CLICK' | 'LEGACY';

/** Where a notification leads, with what the trace tells of it. */
export interface PushNavigationTarget {
  readonly kind: 'chat' | 'call' | 'settings';
  readonly chatId?: string;
  readonly messageId?: string;
  readonly callId?: string;
  readonly eventId?: string;
  readonly notificationId?: string;
  readonly pushInteractionId?: string;
  readonly notificationTag?: string;
  readonly messageCreatedAt?: string;
  readonly expiresAt?: string;
  readonly notificationType?: string;
  readonly sequence?: number;
  /**
   * For a target made from a record this equals `pushInteractionId`; a pending navigation brings
   * its own.
   */
  readonly intentId?: string;
  readonly intentSource?: IntentSource;
}

export interface IntentDiagnostic {
  readonly target: PushNavigationTarget;
  readonly outcome: string;
  readonly activated: boolean;
}

export interface ResolvedIntent {
  readonly target: PushNavigationTarget | null;
  /** Unhandled notifications among which only a click could choose. */
  readonly ambiguous: readonly PushNavigationTarget[];
  readonly diagnostics: readonly IntentDiagnostic[];
}

const MOST_DIAGNOSTICS = 4;

/**
 * A missing or unreadable date parses to NaN, and NaN is never greater than `now`, so it counts as
 * expired, as does a date equal to `now`.
 */
export const isStillGood = (expiresAt: string | undefined, now: number): boolean =>
  Date.parse(expiresAt ?? '') > now;

const isHandled = ({ consumedAt, readAt }: PushNotificationRecord) => !!consumedAt || !!readAt;

function pushTargetFromRecord(
  record: PushNotificationRecord,
  intentSource: IntentSource,
): PushNavigationTarget | null {
  const target = readPushTarget(record.target);
  const { notificationType, sequence, pushInteractionId } = record;
  const isProtected = notificationType === 'encrypted_message';
  // Only chat targets that name a message qualify, except for encrypted messages, which may do
  // without the id and pass on their `sequence` if they have one.
  if (target?.kind !== 'chat' || (!target.messageId && !isProtected)) return null;
  const { eventId, notificationId, notificationTag, messageCreatedAt, expiresAt } = record;
  return {
    ...target,
    eventId,
    notificationId,
    pushInteractionId,
    notificationTag,
    messageCreatedAt,
    expiresAt,
    notificationType,
    ...(isProtected && sequence && { sequence }),
    intentId: pushInteractionId,
    intentSource,
  };
}

/**
 * Finds out where the user wants to go: to the clicked notification, or else to the only one that came since they last
 * dealt with any. Also returns which records are of no use any more.
 */
export function resolveIntent(
  records: readonly PushNotificationRecord[],
  pending: PendingNavigation | undefined,
  clickedId: string | undefined,
  now: number,
): ResolvedIntent & { expired: readonly string[]; isPendingStale: boolean } {
  const isLive = ({ notificationType, expiresAt }: PushNotificationRecord) =>
    isChatMessageNotificationType(notificationType) && isStillGood(expiresAt, now);
  const live = records.filter(isLive);
  // The latest arrival among handled records. With arrivals 1, 2 and 3 of which 2 is handled, it
  // is 2 and only 3 is fresh. The leading 0 covers the case that none is handled.
  const watermark = Math.max(0, ...live.filter(isHandled).map(({ receivedAt }) => receivedAt));
  const unhandled = live.filter((record) => !isHandled(record));
  const fresh = unhandled.filter(({ receivedAt }) => receivedAt > watermark);
  // A click may have come before anybody was signed in here, or its chat could not be opened.
  const lastFollowed = Math.max(0, ...live.map(({ consumedAt = 0 }) => consumedAt));
  // Searches all unhandled records, not just the fresh ones, since the user may click an older
  // notification. A click counts only if it is later than the last consumption: clicked at 2 after
  // one consumed at 1 counts, clicked at 1 does not. The latest click wins.
  const lastClicked = unhandled
    .filter(({ activatedAt = 0 }) => activatedAt > lastFollowed)
    .toSorted((a, b) => b.activatedAt! - a.activatedAt!)[0];
  // The id from the signal outranks the one in the pending navigation, which outranks the last
  // recorded click.
  const wantedId = clickedId ?? pending?.pushInteractionId ?? lastClicked?.pushInteractionId;

  // The first matching reason is given, so a record that is both expired and read is `EXPIRED`,
  // and one both read and consumed is `EXCLUDED_READ`.
  const outcomeOf = (record: PushNotificationRecord): string => {
    const { notificationType, expiresAt } = record;
    if (!isChatMessageNotificationType(notificationType) || Number.isNaN(Date.parse(expiresAt)))
      return 'INVALID';
    if (!isLive(record)) return 'EXPIRED';
    if (record.readAt) return 'EXCLUDED_READ';
    if (record.consumedAt) return 'EXCLUDED_CONSUMED';
    return record.receivedAt <= watermark ? 'SUPERSEDED' : 'PENDING';
  };
  const isWanted = (record: PushNotificationRecord) => record.pushInteractionId === wantedId;
  // The wanted record is sorted to the front so that the limit cannot cut it off; the rest follow
  // from newest to oldest. Records without a usable target are dropped before the limit applies
  // and take up no place.
  const diagnostics = records
    .toSorted((a, b) => Number(isWanted(b)) - Number(isWanted(a)) || b.receivedAt - a.receivedAt)
    .flatMap((record) => {
      const target = pushTargetFromRecord(record, 'UNIQUE_PENDING_WITHOUT_CLICK');
      return target ? [{ target, outcome: outcomeOf(record), activated: !!record.activatedAt }] : [];
    })
    .slice(0, MOST_DIAGNOSTICS);
  // Also contains records of other notification types and those with unreadable dates, because
  // neither are live.
  const expired = records.filter((record) => !isLive(record)).map((record) => record.pushInteractionId);
  const found = (target: PushNavigationTarget | null, isPendingStale = false) => ({
    target,
    ambiguous: [],
    diagnostics,
    expired,
    isPendingStale,
  });

  // Looks among `unhandled`, so a wanted record is found even if it arrived before the watermark.
  const clicked = wantedId ? unhandled.find(isWanted) : undefined;
  if (clicked) {
    // The id came with the signal, but no click was recorded for it.
    const isFromAddress = !!clickedId && !clicked.activatedAt;
    return found(pushTargetFromRecord(clicked, isFromAddress ? 'DECLARATIVE_MARKER' : 'NOTIFICATION_CLICK'));
  }
  const isPendingStale = !!pending && isStale(pending, live, now);
  if (pending && !isPendingStale) {
    const target = readPushTarget(pending.target);
    // Takes out the fixed key `pending`, which is no part of a target; `intentId` stays in the
    // context.
    const { id: _, ...context } = pending;
    if (target) return found({ ...context, ...target, intentSource: 'LEGACY' });
  }
  // Its second signal may come after the user has been there; it must not lead to another chat.
  if (clickedId) return found(null, isPendingStale);
  const targets = fresh.flatMap((record) => {
    const target = pushTargetFromRecord(record, 'UNIQUE_PENDING_WITHOUT_CLICK');
    return target ? [target] : [];
  });
  // Exactly one fresh target is followed without a click; with none or several, the choice is left
  // open.
  const [only, ...others] = targets;
  if (only && others.length === 0) return found(only, isPendingStale);
  return { ...found(null, isPendingStale), ambiguous: targets };
}

function isStale(
  { expiresAt, pushInteractionId, notificationType }: PendingNavigation,
  live: readonly PushNotificationRecord[],
  now: number,
): boolean {
  // A navigation without an expiry is judged by its record or type alone.
  if (expiresAt !== undefined && !isStillGood(expiresAt, now)) return true;
  const record = live.find((one) => one.pushInteractionId === pushInteractionId);
  // If there is no live record for it, a navigation about a chat message is stale, while one about
  // a call, for instance, remains good.
  return record ? isHandled(record) : isChatMessageNotificationType(notificationType);
}
