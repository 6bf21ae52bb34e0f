/*
 * Checks that statuses without a text of their own, even names inherited from Object.prototype,
 * yield the direction label.
 */
import { expect, test } from 'vitest';
import { callHistoryLabel } from './call-record';

test.each(['other', 'constructor', 'toString'])('a call that ended as "%s" has a text', (status) => {
  const call = { id: 'c', chatId: 'c', callerId: 'anna', calleeId: 'boris', status, startedAt: '' };
  expect(callHistoryLabel(call, 'boris')).toBe('Входящий аудиозвонок');
});
