/*
 * Reads an invite token from two forms of link: a lone query parameter at the root of the web
 * application, or an /invite/ path on any service host. Both end in acceptToken, which checks
 * length and alphabet.
 */
import { SERVICE_HOSTS } from '../configuration';

export const INVITE_TOKEN_PATTERN = /^[A-Za-z0-9_-]{20,128}$/;
export const USER_LINK_USERNAME_PATTERN = /^[A-Za-z0-9._]{3,32}$/;

/** The invite token of a public web link of the service, or null for any other text. */
export function parsePublicInviteLink(text: string): string | null {
  if (!URL.canParse(text)) return null;
  const url = new URL(text);
  // An explicit :443 passes, since URL drops the default port.
  if (url.protocol !== 'https:' || url.port || url.username || url.password || url.hash) return null;

  // Counts pairs, so a repeated "invite" is refused too.
  const query = [...url.searchParams];
  if (url.hostname === SERVICE_HOSTS.webApp && url.pathname === '/' && query.length === 1) {
    return acceptToken(url.searchParams.get('invite'));
  }
  if (url.search || !Object.values<string>(SERVICE_HOSTS).includes(url.hostname)) return null;
  return acceptToken(/^\/invite\/([^/]+)\/?$/.exec(url.pathname)?.[1]);
}

function acceptToken(token: string | null | undefined): string | null {
  return token && INVITE_TOKEN_PATTERN.test(token) ? token : null;
}
