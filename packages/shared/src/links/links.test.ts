/*
 * Checks what the link helpers accept and, above all, what they refuse. Most of the refused rows
 * differ from a valid link in one detail, so each of them points at one rule.
 */
import { expect, test } from 'vitest';
import { MEETINGS_WEB_ORIGIN, PUBLIC_WEB_ORIGIN } from '../configuration';
import { publicInviteAvatarPath } from './invite-avatar';
import { parseMeetingLink } from './meeting-link';
import { parsePublicInviteLink } from './public-invite';
import { publicProfilePath } from './public-profile';

/**
 * Has 21 characters, one above the minimum of 20, and includes both "_" and "-".
 */
const token = 'abcdefghij_klmnopq-12';

// The query form takes the invite parameter alone, and the path form takes no query at all.
// "short" fails on the token's length.
test.each([
  [`${PUBLIC_WEB_ORIGIN}/?invite=${token}`, token],
  [`${PUBLIC_WEB_ORIGIN}/invite/${token}`, token],
  [`${PUBLIC_WEB_ORIGIN}/invite/${token}/`, token],
  [`${PUBLIC_WEB_ORIGIN}/?invite=${token}&x=1`, null],
  [`${PUBLIC_WEB_ORIGIN}/?other=${token}`, null],
  [`${PUBLIC_WEB_ORIGIN}/invite/${token}?x=1`, null],
  [`${PUBLIC_WEB_ORIGIN}/invite/${token}#x`, null],
  [`${PUBLIC_WEB_ORIGIN}/invite/${token}/more`, null],
  [`${PUBLIC_WEB_ORIGIN}:8443/invite/${token}`, null],
  [`${PUBLIC_WEB_ORIGIN}/invite/short`, null],
  [`${PUBLIC_WEB_ORIGIN.replace('https:', 'http:')}/invite/${token}`, null],
  [`https://elsewhere.example/invite/${token}`, null],
  ['not a link', null],
])('invite token of %s', (link, expected) => {
  expect(parsePublicInviteLink(link)).toBe(expected);
});

/**
 * Exactly 32 characters, the only length a meeting id may have; the "4" added in a row below makes
 * 33.
 */
const meetingId = 'abcdefghijklmnopqrstuvwxyz_-0123';

// Spaces around the link are trimmed. A bare "?" leaves the parsed query empty, so it is refused
// only because the whole address is searched for the sign.
test.each([
  [` ${MEETINGS_WEB_ORIGIN}/m/${meetingId} `, meetingId],
  [`${MEETINGS_WEB_ORIGIN}/m/${meetingId}/`, meetingId],
  [`${MEETINGS_WEB_ORIGIN}/m/${meetingId}?`, null],
  [`${MEETINGS_WEB_ORIGIN}/m/${meetingId}#x`, null],
  [`${MEETINGS_WEB_ORIGIN}/m/${meetingId}4`, null],
  [`${MEETINGS_WEB_ORIGIN.replace('//', '//anna@')}/m/${meetingId}`, null],
  [`https://elsewhere.example/m/${meetingId}`, null],
])('meeting of %s', (link, expected) => {
  expect(parseMeetingLink(link)).toBe(expected);
});

const uuid = '0b0f6f1e-1c1a-4b53-9d3e-0d6c2ee1f001';

// The limit of 128 counts the name without its folder. An upper-case UUID is refused because the
// stored form takes lower-case hexadecimal only.
test.each([
  ['/group-avatars/a.b-1.c_2', 'group', true],
  ['/group-avatars/a.b', 'community', false],
  [`/community-avatars/nadri-v1%2Favatar%2F${uuid}`, 'community', true],
  [`/community-avatars/nadri-v1%2Favatar%2F${uuid.toUpperCase()}`, 'community', false],
  ['/group-avatars/.a', 'group', false],
  ['/group-avatars/a..b', 'group', false],
  ['/group-avatars/a/b', 'group', false],
  [`/group-avatars/${'a'.repeat(128)}`, 'group', true],
  [`/group-avatars/${'a'.repeat(129)}`, 'group', false],
  [null, 'group', false],
] as const)('avatar path %s of a %s', (path, kind, accepted) => {
  expect(publicInviteAvatarPath(path, kind)).toBe(accepted ? path : null);
});

test('a username can not leave its path segment', () => {
  expect(publicProfilePath('a b/c')).toBe('/u/a%20b%2Fc');
});
