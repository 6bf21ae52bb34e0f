/*
 * Builds profile links; encoding turns a slash in the username into %2F.
 */
import { PUBLIC_WEB_ORIGIN } from '../configuration';

export function publicProfilePath(username: string): string {
  return `/u/${encodeURIComponent(username)}`;
}

export function publicProfileUrl(username: string): string {
  return PUBLIC_WEB_ORIGIN + publicProfilePath(username);
}
