import { isCanonicalUuid, isDigest } from './identifiers';

export interface GroupMember {
  userId: string;
  publicKey: string;
  identityFingerprint: string;
}

/** The members of a group at one point of its local sequence, by device id. */
export interface MemberCheckpoint {
  sequence: number;
  members: Record<string, GroupMember>;
}

/** 32 bytes in base64. */
const PUBLIC_KEY = /^[A-Za-z0-9+/]{43}=$/;

/** The texts are equal exactly when the memberships are. */
export function memberCheckpointText({ members }: MemberCheckpoint): string {
  const rows = Object.keys(members)
    .sort()
    .map((deviceId) => {
      const { userId, publicKey, identityFingerprint } = members[deviceId]!;
      return [deviceId, userId, publicKey, identityFingerprint];
    });
  return JSON.stringify(rows);
}

/** The later of the two; an equal or older one never replaces the stored one. */
export function mergeMemberCheckpoint(
  old: MemberCheckpoint | null | undefined,
  next: MemberCheckpoint | null | undefined,
): MemberCheckpoint | undefined {
  if (!next) return old ?? undefined;
  if (!isMemberCheckpoint(next)) throw new Error('SECURITY_RECOVERY_GROUP_MEMBERS');
  if (old?.sequence === next.sequence && memberCheckpointText(old) !== memberCheckpointText(next)) {
    throw new Error('SECURITY_RECOVERY_GROUP_MEMBERS_FORK');
  }
  return !old || next.sequence > old.sequence ? next : old;
}

function isMemberCheckpoint({ sequence, members }: MemberCheckpoint): boolean {
  return (
    Number.isSafeInteger(sequence) &&
    sequence >= 0 &&
    typeof members === 'object' &&
    members !== null &&
    !Array.isArray(members) &&
    Object.entries(members).every(([deviceId, member]) => isCanonicalUuid(deviceId) && isMember(member))
  );
}

const isMember = (member: GroupMember | null) =>
  isCanonicalUuid(member?.userId) &&
  typeof member.publicKey === 'string' &&
  PUBLIC_KEY.test(member.publicKey) &&
  isDigest(member.identityFingerprint);
