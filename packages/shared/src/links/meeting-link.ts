import { MEETINGS_WEB_ORIGIN } from '../configuration';

const MEETING_PATH = /^\/m\/([A-Za-z0-9_-]{32})\/?$/;

/** The id in a link to a meeting, or null for any other text. */
export function parseMeetingLink(text: string): string | null {
  if (!URL.canParse(text.trim())) return null;
  const { origin, username, password, pathname, href } = new URL(text.trim());
  // A lone "?" or "#" counts as well.
  if (origin !== MEETINGS_WEB_ORIGIN || username || password || /[?#]/.test(href)) return null;
  return MEETING_PATH.exec(pathname)?.[1] ?? null;
}
