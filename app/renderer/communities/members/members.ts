/*
 * Decides who may act on whom, and how members are grouped, searched and named. Rank is the
 * highest position among somebody's roles, and ranks are compared strictly, so equals cannot act
 * on each other. An owner who acts is exempt from the comparison. Nothing here keeps state, so the
 * answers are as fresh as the members and policy passed in.
 */
import type { Community, CommunityMember, CommunityRole } from '@nadri/api-client';
import { searchForm } from '@nadri/shared/search-form';
import { formatLastSeen } from '../../content/moment-texts';
import { absoluteApiUrl } from '../../core/service-url';

/**
 * Roles at positions 2 and 7 give 7. The 0 covers a member without roles, for whom Math.max would
 * otherwise give -Infinity.
 */
const rankOf = ({ roles }: Pick<CommunityMember, 'roles'>) =>
  Math.max(0, ...roles.map(({ position }) => position));

const isManaged = ({ roles }: Pick<CommunityMember, 'roles'>) =>
  roles.some(({ managed, isEveryone }) => managed && !isEveryone);

export function canEditRole(
  role: Pick<CommunityRole, 'position'>,
  isOwner: boolean,
  maxRolePosition: number,
): boolean {
  return isOwner || role.position < maxRolePosition;
}

/** In the list of all members; the panel beside a channel asks `canModerateMember`. */
export function canManageMemberRoles(
  member: Pick<CommunityMember, 'userId' | 'isOwner' | 'roles'>,
  currentUserId: string,
  isOwner: boolean,
  maxRolePosition: number,
): boolean {
  // Comes before the check for oneself, so owners may change their own roles too.
  if (isOwner) return true;
  if (member.userId === currentUserId || member.isOwner || isManaged(member)) return false;
  return rankOf(member) < maxRolePosition;
}

/**
 * Refuses oneself and the owner as targets first. The MANAGE_MEMBERS right is then required even
 * of the owner, who skips just the rank comparison. Anybody else needs an entry in members, a
 * target without a managed role and a higher rank: 5 may act on 4 but not on 5.
 */
export function canModerateMember(
  community: Pick<Community, 'ownerId' | 'currentMember'>,
  members: readonly CommunityMember[],
  currentUserId: string,
  target: CommunityMember,
): boolean {
  const { ownerId, currentMember } = community;
  if (target.userId === currentUserId || target.userId === ownerId) return false;
  if (!currentMember.effectivePermissions.includes('MANAGE_MEMBERS')) return false;
  if (currentUserId === ownerId) return true;
  const current = members.find(({ userId }) => userId === currentUserId);
  return !isManaged(target) && !!current && rankOf(current) > rankOf(target);
}

/** For people in voice channels. Callers also check the right that the action needs. */
export function canModerateVoiceParticipant(
  { ownerId }: Pick<Community, 'ownerId'>,
  members: readonly CommunityMember[],
  currentUserId: string,
  targetId: string,
): boolean {
  if (targetId === currentUserId || targetId === ownerId) return false;
  if (currentUserId === ownerId) return true;
  const current = members.find(({ userId }) => userId === currentUserId);
  const target = members.find(({ userId }) => userId === targetId);
  // Without both entries the ranks cannot be compared, so the answer is no. The owner has already
  // been let through, even for a target missing from the list.
  if (!current || !target || isManaged(target)) return false;
  return rankOf(current) > rankOf(target);
}

/**
 * Between equal positions the earlier role in the list wins, so the result is stable for the same
 * input.
 */
export function highestRole({ roles }: Pick<CommunityMember, 'roles'>): CommunityRole | undefined {
  return roles
    .filter(({ isEveryone }) => !isEveryone)
    .reduce<CommunityRole | undefined>(
      (highest, role) => (highest && highest.position >= role.position ? highest : role),
      undefined,
    );
}

export interface MemberGroup {
  /**
   * A role's id, or 'owner', 'members' or 'offline' for the fixed groups.
   */
  readonly id: string;
  readonly name: string;
  readonly members: readonly CommunityMember[];
}

/** The owner, one group for each role from the most senior down, the others, then everybody who is offline. */
export function groupMembers(members: readonly CommunityMember[], ownerId: string): MemberGroup[] {
  const owner: CommunityMember[] = [];
  const others: CommunityMember[] = [];
  const offline: CommunityMember[] = [];
  const byRole = new Map<string, { role: CommunityRole; members: CommunityMember[] }>();
  for (const member of members) {
    const role = highestRole(member);
    // Tested first, so an owner who is offline is listed with the offline members and the owner
    // group disappears. Each member lands in exactly one group.
    if (!member.online) offline.push(member);
    else if (member.userId === ownerId) owner.push(member);
    else if (!role) others.push(member);
    else {
      const group = byRole.get(role.id) ?? { role, members: [] };
      byRole.set(role.id, group);
      group.members.push(member);
    }
  }
  const roles = [...byRole.values()].sort((one, other) => other.role.position - one.role.position);
  return [
    { id: 'owner', name: 'Владелец', members: owner },
    ...roles.map((group) => ({ id: group.role.id, name: group.role.name, members: group.members })),
    { id: 'members', name: 'Участники', members: others },
    { id: 'offline', name: 'Не в сети', members: offline },
  ].filter((group) => group.members.length > 0);
}

export function searchMembers(
  members: readonly CommunityMember[],
  query: string,
): readonly CommunityMember[] {
  // Query and names go through the same searchForm, so they are compared in like form. A blank
  // query gives back the same array and not a copy.
  const wanted = searchForm(query.trim());
  if (!wanted) return members;
  return members.filter(({ displayName, globalDisplayName }) =>
    searchForm(`${displayName} ${globalDisplayName}`).includes(wanted),
  );
}

const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

/** Never an email address, which is private. */
export function shownMemberName({ displayName, username }: CommunityMember): string {
  // An empty username falls through to the general label as well, which is why this is || and not
  // ??.
  return EMAIL.test(displayName) ? username || 'Участник Nadri' : displayName;
}

export const memberAvatarUrl = ({ communityAvatarUrl, avatarUrl }: CommunityMember): string | null =>
  absoluteApiUrl(communityAvatarUrl ?? avatarUrl) ?? null;

export function presenceText({ online, lastSeen }: CommunityMember): string {
  if (!lastSeen) return 'Статус недоступен';
  // Being online does not decide alone: with another kind of lastSeen the text comes from
  // formatLastSeen, and without lastSeen the status is unavailable.
  if (online && (lastSeen.kind === 'exact' || lastSeen.kind === 'unavailable')) return 'В сети';
  return lastSeen.kind === 'unavailable' ? 'Статус недоступен' : formatLastSeen(lastSeen);
}
