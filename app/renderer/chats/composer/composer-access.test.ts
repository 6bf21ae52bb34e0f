/*
 * Checks when a direct chat lets the user write, when it shows the gate, and that a rejection
 * counts only while no newer request follows it.
 */
import type { ConversationRelationship, ConversationRequest } from '@nadri/api-client';
import { expect, test } from 'vitest';
import { directComposerGate, isOutgoingRequestRejected } from './composer-access';

const request = (createdAt: string, status: string, direction = 'outgoing') =>
  ({ createdAt, status, direction }) as ConversationRequest;
const between = (canMessage: boolean, ...requests: ConversationRequest[]) =>
  ({ canMessage, requests }) as ConversationRelationship;

const pending = request('2026-01-02T00:00:00Z', 'pending');
/**
 * 01:00 at +02:00 is 23:00 UTC on 1 January, an hour before pending, although the string sorts
 * after it. Comparing the strings would take the wrong request for the newest.
 */
const rejected = request('2026-01-02T01:00:00+02:00', 'rejected');

test.each([
  ['a group', { directUserId: null, relationship: null }, 'allowed'],
  ['a first load', { relationship: null, loading: true }, 'allowed unknown'],
  ['nothing known', { relationship: null }, 'gate'],
  ['open', { relationship: between(true) }, 'allowed'],
  ['closed', { relationship: between(false) }, 'gate'],
  ['asked anew', { relationship: between(true, rejected, pending) }, 'gate'],
  ['a failed refresh', { relationship: between(true), error: new Error() }, 'allowed gate'],
])('the composer of a direct chat: %s', (_name, known, expected) => {
  // known comes last, so each row overrides only the defaults it names; a row without directUserId
  // is a chat with u.
  const gate = directComposerGate({ directUserId: 'u', loading: false, error: null, ...known });
  // Flags that are false drop out, so 'allowed gate' means that both are set and unknown is not.
  const shown = [gate.composerAllowed && 'allowed', gate.showGate && 'gate', gate.unknown && 'unknown'];
  expect(shown.filter(Boolean).join(' ')).toBe(expected);
});

test('only the newest request counts', () => {
  expect(isOutgoingRequestRejected(between(false, rejected))).toBe(true);
  expect(isOutgoingRequestRejected(between(false, rejected, pending))).toBe(false);
  expect(isOutgoingRequestRejected(between(false, { ...rejected, direction: 'incoming' }))).toBe(false);
});
