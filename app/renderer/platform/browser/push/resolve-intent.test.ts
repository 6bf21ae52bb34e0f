/*
 * Checks `resolveIntent` against a fixed time with small lists of records. The table covers which
 * intent is chosen and what source it is given; the last test covers the expired ids, the
 * competing targets and the diagnostics. One digit serves as a record's id and as its
 * `receivedAt`, so a higher digit means a later arrival.
 */
import { expect, it } from 'vitest';
import type { PendingNavigation, PushNotificationRecord } from './push-database';
import { resolveIntent } from './resolve-intent';

const NOW = Date.parse('2026-01-10T12:00:00Z');
/**
 * `id(3)` gives `00000000-0000-4000-8000-333333333333`.
 */
const id = (digit: number) => `00000000-0000-4000-8000-${String(digit).repeat(12)}`;

/**
 * Unless changed, a record is unclicked, unhandled and good for another day after `NOW`.
 */
const record = (digit: number, change: Partial<PushNotificationRecord> = {}): PushNotificationRecord => ({
  pushInteractionId: id(digit),
  notificationId: id(digit),
  notificationType: 'message',
  notificationTag: 'chat',
  target: { kind: 'chat', chatId: id(digit), messageId: id(9) },
  eventId: id(9),
  messageCreatedAt: '2026-01-10T11:00:00Z',
  expiresAt: '2026-01-11T12:00:00Z',
  receivedAt: digit,
  ...change,
});
/**
 * Has neither an expiry nor a `pushInteractionId`, so it is not stale by default and points to no
 * record.
 */
const pending = (change: Partial<PendingNavigation> = {}): PendingNavigation => ({
  id: 'pending',
  intentId: 'call-intent',
  target: { kind: 'call', callId: id(8) },
  ...change,
});
/**
 * One second before `NOW`.
 */
const expired = { expiresAt: '2026-01-10T11:59:59Z' };

// The columns are the name, the records, the pending navigation, the id from the signal, the
// expected intent id and the expected source.
it.each([
  [
    'the clicked one',
    [record(1), record(2, { activatedAt: 1 })],
    undefined,
    id(2),
    id(2),
    'NOTIFICATION_CLICK',
  ],
  ['the one in the address', [record(1), record(2)], undefined, id(1), id(1), 'DECLARATIVE_MARKER'],
  ['the only one', [record(1)], undefined, undefined, id(1), 'UNIQUE_PENDING_WITHOUT_CLICK'],
  [
    'the one clicked before',
    [record(1, { activatedAt: 2 }), record(2), record(3, { consumedAt: 1 })],
    undefined,
    undefined,
    id(1),
    'NOTIFICATION_CLICK',
  ],
  ['none of two', [record(1), record(2)], undefined, undefined, undefined, undefined],
  [
    'none older than a handled one',
    [record(1), record(2, { readAt: 1 })],
    undefined,
    undefined,
    undefined,
    undefined,
  ],
  [
    'no other than the clicked one',
    [record(1, { consumedAt: 1 }), record(2)],
    undefined,
    id(1),
    undefined,
    undefined,
  ],
  ['no expired one', [record(1, expired)], undefined, id(1), undefined, undefined],
  ['a clicked call', [record(1)], pending(), undefined, 'call-intent', 'LEGACY'],
  ['no call that is long over', [], pending(expired), undefined, undefined, undefined],
])('leads to %s', (_, records, navigation, clickedId, intentId, intentSource) => {
  const { target } = resolveIntent(records, navigation, clickedId, NOW);
  expect(target?.intentId).toBe(intentId);
  expect(target?.intentSource).toBe(intentSource);
});

// Record 3 is consumed and sets the watermark to 3, so 2 is superseded while 4 and 5 compete.
// Diagnostics run from the newest, 5, 4, 3, 2, and the limit of four cuts off the expired record
// 1.
it('names what can be deleted, and says of each notification why it was not chosen', () => {
  const records = [record(1, expired), record(2), record(3, { consumedAt: 1 }), record(4), record(5)];
  const { expired: gone, ambiguous, diagnostics } = resolveIntent(records, undefined, undefined, NOW);
  expect(gone).toEqual([id(1)]);
  expect(ambiguous.map(({ chatId }) => chatId)).toEqual([id(4), id(5)]);
  expect(diagnostics.map(({ outcome }) => outcome)).toEqual([
    'PENDING',
    'PENDING',
    'EXCLUDED_CONSUMED',
    'SUPERSEDED',
  ]);
});
