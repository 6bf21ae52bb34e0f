import type { Mention } from '@nadri/api-client';
import { PUBLIC_WEB_ORIGIN } from '@nadri/shared/configuration';
import type { MarkdownNode } from './markdown/document';

export type ProfileLinkSegment = { start: number; end: number } & (
  | { kind: 'text'; text: string }
  | { kind: 'profile'; username: string; url: string }
);

const host = new URL(PUBLIC_WEB_ORIGIN).host.replace(/[.]/g, '\\.');

/** A final full stop ends the sentence; it belongs to the name only if more of the name follows. */
const PROFILE_LINK = new RegExp(
  `(?<![\\p{L}\\p{N}_/?&=#.-])https://${host}/u/([a-z0-9._]{2,31}[a-z0-9_])/?` +
    '(?!\\.+[a-z0-9_])(?=$|[\\s)\\]},.!;:<]|\\?(?:$|\\s))',
  'giu',
);

/** Splits the text into links to profiles and everything else. */
export function splitProfileLinks(text: string): ProfileLinkSegment[] {
  const segments: ProfileLinkSegment[] = [];
  let position = 0;
  const addText = (end: number) => {
    if (end > position) {
      segments.push({ kind: 'text', text: text.slice(position, end), start: position, end });
    }
  };
  for (const match of text.matchAll(PROFILE_LINK)) {
    const [url, username = ''] = match;
    addText(match.index);
    position = match.index + url.length;
    segments.push({ kind: 'profile', username, url, start: match.index, end: position });
  }
  addText(text.length);
  return segments.length > 0 ? segments : [{ kind: 'text', text, start: 0, end: text.length }];
}

export function stripProfileLinks(text: string): string {
  return splitProfileLinks(text)
    .flatMap((segment) => (segment.kind === 'text' ? [segment.text] : []))
    .join(' ');
}

export function containsProfileLink(text: string): boolean {
  return splitProfileLinks(text).some(({ kind }) => kind === 'profile');
}

/** The users whose profiles a markdown text links to, outside of code. */
export function collectProfileLinkUsernames(document: MarkdownNode): string[] {
  const usernames = new Set<string>();
  const visit = ({ type, marks = [], content = [] }: MarkdownNode) => {
    if (type === 'codeBlock' || marks.some((mark) => mark.type === 'code')) return;
    for (const { attrs } of marks) {
      const [link, ...more] = attrs ? splitProfileLinks(attrs.href) : [];
      if (link?.kind === 'profile' && more.length === 0) usernames.add(link.username.toLowerCase());
    }
    content.forEach(visit);
  };
  visit(document);
  return [...usernames];
}

/** The mentions that lie wholly within a part of the text, counted from its start. */
export function mentionsInRange(
  mentions: readonly Mention[] | undefined,
  start: number,
  end: number,
): Mention[] | undefined {
  return mentions
    ?.filter((mention) => mention.start >= start && mention.start + mention.length <= end)
    .map((mention) => ({ ...mention, start: mention.start - start }));
}

export function profileAvatarUrl(client: { baseUrl: string }, avatarUrl: string | null): string | undefined {
  if (!avatarUrl) return undefined;
  return avatarUrl.startsWith('http') ? avatarUrl : client.baseUrl + avatarUrl;
}
