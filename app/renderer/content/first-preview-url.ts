/*
 * Finds the first http or https address of a message. Plain text is searched by pattern; markdown
 * is parsed first and its tree walked depth first, so that code is left out and a link counts by
 * its target.
 */
import type { ContentFormat } from '@nadri/api-client';
import type { MarkdownNode } from './markdown/document';
import { parseMessageMarkdownSource } from './markdown/reader';
import { stripProfileLinks } from './profile-links';

/** The one web link of a text that gets a preview. Links to profiles have cards of their own. */
export function firstPreviewUrl(text: string, contentFormat: ContentFormat = 'plain'): string | null {
  if (!text) return null;
  return contentFormat === 'markdown' ? urlOf(parseMessageMarkdownSource(text)) : firstPlainUrl(text);
}

function firstPlainUrl(text: string): string | null {
  const url = /https?:\/\/[^\s<]*/i.exec(stripProfileLinks(text))?.[0];
  return url?.replace(/(?<![),.!?;:])[),.!?;:]+$/, '') || null;
}

function urlOf({ type, text, marks, content = [] }: MarkdownNode): string | null {
  if (type === 'codeBlock' || marks?.some((mark) => mark.type === 'code')) return null;
  const href = marks?.find((mark) => mark.type === 'link')?.attrs?.href;
  if (href !== undefined) {
    // A target that stripping changes holds a profile link, so it gives null and the search goes
    // on with the next node.
    return /^https?:\/\//i.test(href) && stripProfileLinks(href) === href ? href : null;
  }
  if (text) return firstPlainUrl(text);
  for (const node of content) {
    const url = urlOf(node);
    if (url) return url;
  }
  return null;
}
