/*
 * Checks that a target with a malformed or missing id, or an unknown kind, is refused whole, even
 * if its other ids are valid.
 */
import { expect, it } from 'vitest';
import { readPushTarget } from './push-message';

const ID = '00000000-0000-4000-8000-000000000000';

it.each([
  ['a path in place of a chat', { kind: 'chat', chatId: '../auth/logout' }],
  ['a path in place of a message', { kind: 'chat', chatId: ID, messageId: '..' }],
  ['a call without its id', { kind: 'call', chatId: ID }],
  ['an unknown place', { kind: 'profile', chatId: ID }],
])('does not lead to %s', (_, target) => expect(readPushTarget(target)).toBeNull());

it('leads to a chat', () => {
  const target = { kind: 'chat', chatId: ID, messageId: ID };
  // The extra title must not reach the result.
  expect(readPushTarget({ ...target, title: 'x' })).toEqual(target);
});
