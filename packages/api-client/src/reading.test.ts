/*
 * Feeds the record readers with honest answers and with altered ones, to show that whatever they
 * let through has the form that pages expect. The honest fixtures serve twice: as input from which
 * `variants` makes odd values, and as the pattern against which `fits` compares each result. A
 * reader may refuse a value or repair it, but must not pass on a member of a wrong type.
 */
import { variants } from '@nadri/shared/e2ee/odd-values-fixture';
import { isPlainRecord } from '@nadri/shared/values';
import { beforeEach, expect, test, vi } from 'vitest';
import { chatDetails, conversationRequest } from './chat-records';
import { community, communityBan, communityMember, inviteDetails, rolePolicy } from './community-records';
import { USELESS } from './reading';
import { legalStatus, user } from './user-records';

/**
 * Also a marker: `fits` demands a parsable time wherever an honest value equals this string. The
 * shorter `effectiveAt` of the documents is therefore checked as a plain string only.
 */
const time = '2026-01-01T00:00:00.000Z';
const picture = '/avatars/a';
const role = { id: 'r', name: 'Гид', color: '#fff', position: 1, permissions: ['a'], isEveryone: false };
const person = { id: 'u', displayName: 'Анна', avatarUrl: picture };
const chat = {
  ...{ id: 'c', type: 'direct', title: 'Чат', avatarUrl: picture, searchAliases: ['a'] },
  ...{ directUserId: 'u', directUserLastSeen: { kind: 'exact', at: time }, cryptoMode: 'legacy_plain' },
  ...{ lastMessagePreview: 'x', lastMessageAt: time, unreadCount: 1, muted: true, mutedUntil: time },
  participants: [{ userId: 'u', username: 'u', displayName: 'Анна', avatarUrl: picture, role: 'owner' }],
};
const club = {
  ...{ id: 'c', name: 'Клуб', avatar: picture, description: 'x', unreadCount: 1 },
  currentMember: { isOwner: false, effectivePermissions: ['a'], nickname: 'x' },
  categories: [{ id: 'k', name: 'Всё', position: 0 }],
  channels: [{ id: 'h', chatId: 'c', name: 'общий', type: 'text', position: 0, effectivePermissions: ['a'] }],
};
const member = {
  ...{ userId: 'u', displayName: 'Анна', avatarUrl: picture, roles: [role], online: true },
  voice: { channelId: 'v', serverMuted: false },
};
const request = {
  ...{ id: 'r', direction: 'incoming', status: 'pending', reason: 'x', createdAt: time, resolvedAt: time },
  ...{ senderUserId: 'u', recipientUserId: 'v', chatId: 'c', canAccept: true },
};
const documents = [{ code: 'terms', title: 'Условия', effectiveAt: '2026-01-01', acceptedAt: time }];

beforeEach(() => {
  // Lists that leave out entries warn each time, which the many odd values would repeat.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

/** Each member has the type of the honest one, or is absent or null. A time stays one. */
function fits(value: unknown, honest: unknown): boolean {
  if (value == null) return true;
  // The first honest entry is the pattern for all entries, so each honest list needs at least one.
  if (Array.isArray(honest)) return Array.isArray(value) && value.every((one) => fits(one, honest[0]));
  if (honest === time) return !Number.isNaN(Date.parse(value as string));
  // Compares types only: a string other than the honest one still fits.
  if (!isPlainRecord(honest)) return typeof value === typeof honest;
  // Goes by the honest names, so further members of the result are not looked at.
  return isPlainRecord(value) && Object.keys(honest).every((name) => fits(value[name], honest[name]));
}

test.each([
  ['a chat', chatDetails, chat],
  ['a community', community, club],
  ['a member', communityMember, member],
  ['a ban', communityBan, { userId: 'u', user: person, reason: 'x', createdAt: time, expiresAt: time }],
  ['the roles', rolePolicy, { roles: [role], effectivePermissions: ['a'], maxRolePosition: 1 }],
  ['a request', conversationRequest, request],
  [
    'an invitation',
    inviteDetails,
    { kind: 'group', name: 'Клуб', memberCount: 1, targetChannel: { name: 'a' } },
  ],
  ['the user', user, { ...person, email: 'a@b', name: 'Анна', username: 'a', emailVerifiedAt: time }],
  [
    'the documents',
    legalStatus,
    { canUseAuthenticatedRuntime: true, documents, missingRequiredCodes: ['a'] },
  ],
])('%s has the form that the pages rely on, whatever the service answers', (_, read, honest) => {
  const further = { ...honest, newer: { kept: true } };
  // An honest answer must come through unchanged, with a member that the reader does not know
  // still in place.
  expect(read(further)).toMatchObject(further);
  for (const odd of variants(honest)) {
    const result = read(odd);
    // The inner assertion cannot hold for an odd value; it is there to fail and print the value
    // that slipped through.
    if (result !== USELESS && !fits(result, honest)) expect(odd).toBe('refused or put right');
  }
});

test('a missing member stays missing, and what fits in no lookup or address is no id', () => {
  expect(chatDetails({ id: 'c' })).not.toHaveProperty('cryptoMode');
  // An unknown mode must not be taken for the plain one, so it reads as still enrolling.
  expect(chatDetails({ id: 'c', cryptoMode: 'newer' })).toMatchObject({ cryptoMode: 'e2ee_enrolling' });
  // The first two names exist on `Object.prototype`, and the last is half of a surrogate pair.
  // `id` has no fallback in the record, so the whole chat is refused.
  for (const id of ['constructor', '__proto__', '\ud800']) expect(chatDetails({ id })).toBe(USELESS);
});
