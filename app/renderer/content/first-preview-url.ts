import type { ContentFormat } from '@nadri/api-client';
import { Marked, type Token } from 'marked';
import { stripProfileLinks } from './profile-links';

const markdown = new Marked({ gfm: true, breaks: true });

/** The one web link of a text that gets a preview. Links to profiles have cards of their own. */
export function firstPreviewUrl(text: string, contentFormat: ContentFormat = 'plain'): string | null {
  if (!text) return null;
  return contentFormat === 'markdown' ? firstUrlOf(markdown.lexer(text)) : firstPlainUrl(text);
}

function firstPlainUrl(text: string): string | null {
  const url = /https?:\/\/[^\s<]*/i.exec(stripProfileLinks(text))?.[0];
  return url?.replace(/[),.!?;:]+$/, '') || null;
}

function firstUrlOf(tokens: readonly Token[]): string | null {
  for (const token of tokens) {
    const url = urlOf(token);
    if (url) return url;
  }
  return null;
}

function urlOf(token: Token): string | null {
  if (token.type === 'code' || token.type === 'codespan') return null;
  if (token.type === 'link') {
    const href: string = token.href;
    return /^https?:\/\//i.test(href) && stripProfileLinks(href) === href ? href : null;
  }
  const { tokens, items } = token as { tokens?: Token[]; items?: Token[] };
  const children = tokens ?? items;
  if (children) return firstUrlOf(children);
  return 'text' in token ? firstPlainUrl(token.text) : null;
}
