/*
 * Turns a document tree into markdown by recursion: lists and quotes write their inner blocks
 * first and then prefix the lines. A document of nothing but plain paragraphs takes another path,
 * where the reader is asked whether the bare text comes back unchanged, and escapes are added only
 * if it does not. The same check lets single addresses stay bare inside escaped text.
 */
import { type MarkdownNode, plainParagraphsDocument, textOf } from './document';
import { longestBacktickRun, paddingOfInlineCode } from './fences';
import { parseMessageMarkdownSource } from './reader';

/** Writes a document as markdown that reads back as the same document. */
export function serializeMessageMarkdown(document: MarkdownNode): string {
  const blocks = document.content ?? [];
  if (!blocks.every(isPlainParagraph)) return writeBlocks(blocks);
  const lines = blocks.map(textOf);
  const asTyped = lines.join('\n');
  // Text without markup must not get backslashes.
  return readsAsTyped(asTyped) ? asTyped : lines.map(escapeLine).join('\n');
}

function isPlainParagraph({ type, content }: MarkdownNode): boolean {
  // Even an empty array of marks makes a paragraph count as formatted, while one without content
  // is plain.
  return type === 'paragraph' && !content?.some((node) => node.type !== 'text' || node.marks);
}

function readsAsTyped(text: string): boolean {
  // Link marks are tolerated because the reader puts them on bare addresses without changing the
  // visible text.
  const isWritten = ({ type, content }: MarkdownNode) =>
    type === 'sourceBlankLines' ||
    (type === 'paragraph' && !content?.some(({ marks }) => marks?.some((mark) => mark.type !== 'link')));
  const blocks = parseMessageMarkdownSource(text).content ?? [];
  return blocks.every(isWritten) && linesOf(blocks).join('\n') === text;
}

/** The visible lines. */
function linesOf(blocks: readonly MarkdownNode[]): string[] {
  return blocks.flatMap((block) =>
    block.type === 'sourceBlankLines' ? Array<string>(block.attrs?.lines ?? 1).fill('') : [textOf(block)],
  );
}

/** White space at the ends of a line would be dropped, so it is written as entities. */
function escapeLine(line: string): string {
  const text = line.trim();
  // A line of white space alone trims to nothing, which is found at index 0, so the last term
  // below writes all of it.
  const start = line.indexOf(text);
  const entities = (space: string) => space.replace(/./gsu, (character) => `&#${character.codePointAt(0)};`);
  return entities(line.slice(0, start)) + escapeText(text) + entities(line.slice(start + text.length));
}

function escapeText(text: string): string {
  return text.replace(/\S+/g, (word) => {
    // An address keeps its signs only if the reader returns it unchanged; other words get a
    // backslash before each sign, so "3." becomes "3\.".
    const isAddress = /^https?:\/\/[^\\<>*]*$/i.test(word) && readsAsTyped(word);
    return isAddress ? word : word.replace(/[\\`*_~[\]<>&#+\-=|!:.)]/g, '\\$&');
  });
}

function writeBlocks(blocks: readonly MarkdownNode[]): string {
  return blocks.map(writeBlock).join('\n\n');
}

function writeBlock({ type, attrs, content = [] }: MarkdownNode): string {
  // Puts `rest` before every line, then swaps the first one for `first`: with "10. " the later
  // lines get four spaces, which keeps them inside the item.
  const indent = (text: string, first: string, rest = ' '.repeat(first.length)) =>
    text.replace(/^/gm, rest).replace(rest, first);
  switch (type) {
    case 'heading':
      return `${'#'.repeat(attrs?.level ?? 1)} ${writeInline(content)}`;
    case 'bulletList':
      return content.map((item) => indent(writeBlocks(item.content ?? []), '- ')).join('\n');
    case 'orderedList':
      return content
        .map((item, index) => indent(writeBlocks(item.content ?? []), `${(attrs?.start ?? 1) + index}. `))
        .join('\n');
    case 'blockquote':
      return indent(writeBlocks(content), '> ', '> ');
    case 'horizontalRule':
      return '---';
    case 'codeBlock': {
      const code = content.map(textOf).join('');
      // The fence must be longer than any backtick run in the code: if the longest is 3, it gets
      // 4. Line breaks and backticks are cut from the language because either would spoil the
      // opening line.
      const fence = '`'.repeat(Math.max(3, longestBacktickRun(code) + 1));
      return `${fence}${attrs?.language?.replace(/[\r\n`]/g, '') ?? ''}\n${code}\n${fence}`;
    }
    default:
      return writeInline(content);
  }
}

const WRAPPERS = { bold: '**', italic: '*', strike: '~~' };

function writeInline(nodes: readonly MarkdownNode[]): string {
  return nodes
    .map(({ type, text = '', marks = [] }) => {
      if (type === 'hardBreak') return '\n';
      let written = marks.some((mark) => mark.type === 'code') ? writeInlineCode(text) : escapeText(text);
      // The first mark ends up innermost: with bold before link, the stars stand inside the square
      // brackets.
      for (const mark of marks) {
        if (mark.type === 'link') written = `[${written}](${mark.attrs?.href ?? ''})`;
        else if (mark.type !== 'code') written = WRAPPERS[mark.type] + written + WRAPPERS[mark.type];
      }
      return written;
    })
    .join('');
}

function writeInlineCode(text: string): string {
  const fence = '`'.repeat(longestBacktickRun(text) + 1);
  const padding = paddingOfInlineCode(text);
  return fence + padding + text + padding + fence;
}

/** A text typed without markup, as markdown that shows the same lines. */
export function markdownOfPlainText(text: string): string {
  return serializeMessageMarkdown(plainParagraphsDocument(text));
}
