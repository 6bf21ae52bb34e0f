import { variants } from '@nadri/shared/e2ee/odd-values-fixture';
import { isPlainRecord } from '@nadri/shared/values';
import { expect, test } from 'vitest';
import { chatDetails, community, communityMember, rolePolicy } from './record-readers';

const time = '2026-01-01T00:00:00.000Z';
const picture = '/avatars/a';
const role = { id: 'r', name: 'Гид', color: '#fff', position: 1, permissions: ['a'], isEveryone: false };
const chat = {
  ...{ id: 'c', title: 'Чат', avatarUrl: picture, searchAliases: ['a'], lastMessagePreview: 'x' },
  ...{
    lastMessageAt: time,
    unreadCount: 1,
    directUserId: 'u',
    directUserLastSeen: { kind: 'exact', at: time },
  },
  participants: [{ userId: 'u', username: 'u', displayName: 'Анна', avatarUrl: picture, role: 'owner' }],
};
const rights = { isOwner: false, effectivePermissions: ['a'], nickname: 'x' };
const club = {
  ...{ id: 'c', name: 'Клуб', avatar: picture, description: 'x', unreadCount: 1, currentMember: rights },
  categories: [{ id: 'k', name: 'Всё', position: 0 }],
  channels: [{ id: 'h', name: 'общий', type: 'text', position: 0, effectivePermissions: ['a'] }],
};
const member = { userId: 'u', displayName: 'Анна', avatarUrl: picture, roles: [role], online: true };

/** Each member has the type of the honest one, or is absent or null. */
function fits(value: unknown, honest: unknown): boolean {
  if (value == null) return true;
  if (Array.isArray(honest)) return Array.isArray(value) && value.every((one) => fits(one, honest[0]));
  if (!isPlainRecord(honest)) return typeof value === typeof honest;
  return isPlainRecord(value) && Object.keys(honest).every((name) => fits(value[name], honest[name]));
}

test.each([
  ['a chat', chatDetails, chat],
  ['a community', community, club],
  ['a member', communityMember, member],
  [
    'the roles',
    rolePolicy,
    { roles: [role], effectivePermissions: ['a'], isOwner: true, maxRolePosition: 1 },
  ],
])('%s has the form that the pages rely on, whatever the service answers', (_, read, honest) => {
  expect(read(honest)).toMatchObject(honest);
  for (const odd of variants(honest)) {
    const result = read(odd);
    if (!fits(result, honest)) expect(odd).toBe('refused or put right');
  }
});
