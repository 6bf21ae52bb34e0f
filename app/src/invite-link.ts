/*
 * Reads the application's own links, given as text or found among command line arguments. Both
 * parsers get the path segment from `linkSegment` and then test it against a shared pattern, and
 * anything that doesn't fit gives null.
 */
import { INVITE_TOKEN_PATTERN, USER_LINK_USERNAME_PATTERN } from '@nadri/shared/links/public-invite';

export const LINK_SCHEME = 'nadri';

/** The token of a "nadri://invite/…" link. */
export function parseInviteDeepLink(text: string): string | null {
  const token = linkSegment(text, 'invite');
  return token !== null && INVITE_TOKEN_PATTERN.test(token) ? token : null;
}

/** The username of a "nadri://user/…" link. */
export function parseUserDeepLink(text: string): string | null {
  const segment = linkSegment(text, 'user');
  if (segment === null) return null;
  try {
    // Throws on a broken escape such as `%zz`, which then counts as no link. The pattern must see
    // the decoded name, since `anna%2Eb` means `anna.b`.
    const username = decodeURIComponent(segment);
    return USER_LINK_USERNAME_PATTERN.test(username) ? username : null;
  } catch {
    return null;
  }
}

export function findInviteToken(argv: readonly string[]): string | null {
  return firstFound(argv, parseInviteDeepLink);
}

export function findUserLinkUsername(argv: readonly string[]): string | null {
  return firstFound(argv, parseUserDeepLink);
}

/** The one path segment of a link that carries nothing else. */
function linkSegment(text: string, host: string): string | null {
  if (!URL.canParse(text)) return null;
  const url = new URL(text);
  if (url.protocol !== `${LINK_SCHEME}:` || url.host !== host) return null;
  if (url.username || url.password || url.search || url.hash) return null;
  // One closing slash is allowed: `/abc/` gives `abc`, while `/abc/more` and an empty path give
  // null.
  return /^\/([^/]+)\/?$/.exec(url.pathname)?.[1] ?? null;
}

function firstFound(argv: readonly string[], parse: (text: string) => string | null): string | null {
  for (const argument of argv) {
    const found = parse(argument);
    if (found !== null) return found;
  }
  return null;
}
