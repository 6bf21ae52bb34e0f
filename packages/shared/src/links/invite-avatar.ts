export type InviteKind = 'community' | 'group';

const PLAIN_NAME = /^[A-Za-z0-9_-]+(?:\.[A-Za-z0-9_-]+)*$/;
const STORED_NAME = /^nadri-v1%2Favatar%2F[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/;
const MAX_NAME_LENGTH = 128;

/** The path if it is a public avatar of that kind on the API origin; anything else must not be requested. */
export function publicInviteAvatarPath(path: unknown, kind: InviteKind): string | null {
  const folder = `/${kind}-avatars/`;
  if (typeof path !== 'string' || !path.startsWith(folder)) return null;
  const name = path.slice(folder.length);
  if (name.length > MAX_NAME_LENGTH) return null;
  return PLAIN_NAME.test(name) || STORED_NAME.test(name) ? path : null;
}
