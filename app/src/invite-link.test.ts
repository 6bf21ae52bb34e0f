/*
 * Checks which links yield an invite token or a username, mostly through near misses that must
 * give null.
 */
import { expect, it } from 'vitest';
import { findInviteToken, parseInviteDeepLink, parseUserDeepLink } from './invite-link';

/**
 * Has 20 characters, the shortest length accepted: the rows below refuse 19 and 129 and accept
 * 128.
 */
const TOKEN = 'abcdefghij_KLMNOPQ-9';

it.each([
  [`nadri://invite/${TOKEN}`, TOKEN],
  [`NADRI://invite/${TOKEN}/`, TOKEN],
  [`nadri://invite/${'a'.repeat(128)}`, 'a'.repeat(128)],
  [`nadri://invite/${'a'.repeat(129)}`, null],
  [`nadri://invite/${'a'.repeat(19)}`, null],
  [`nadri://INVITE/${TOKEN}`, null],
  [`nadri://invite/${TOKEN}/more`, null],
  [`nadri://invite/${TOKEN}?a=1`, null],
  [`nadri://invite/${TOKEN}#a`, null],
  [`nadri://invite:80/${TOKEN}`, null],
  [`nadri://me@invite/${TOKEN}`, null],
  [`https://invite/${TOKEN}`, null],
  ['no link', null],
])('reads an invite link: %s', (link, token) => {
  expect(parseInviteDeepLink(link)).toBe(token);
});

// `%2E` is decoded before the username is checked, `%20` becomes a space that the pattern refuses,
// and `%zz` can't be decoded at all.
it.each([
  ['nadri://user/anna%2Eb', 'anna.b'],
  ['nadri://user/an', null],
  [`nadri://user/${'a'.repeat(33)}`, null],
  ['nadri://user/anna%20b', null],
  ['nadri://user/anna%zz', null],
])('reads a user link: %s', (link, username) => {
  expect(parseUserDeepLink(link)).toBe(username);
});

it('finds a link among other arguments', () => {
  expect(findInviteToken(['node', '--autostart', `nadri://invite/${TOKEN}`, '--x'])).toBe(TOKEN);
});
