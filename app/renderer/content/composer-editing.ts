/*
 * Computes what a formatting command or a key in a list does to the composer's text, without
 * touching any input field. Each command gets the whole text and the selection, and returns one
 * replaced stretch together with the selection that follows. Inline formats, links and code blocks
 * go through `replaceAround`, while headings, lists and quotes rewrite whole lines in
 * `toggleLines`. The functions keep no state between calls, so whether a format is added or
 * removed is read from the text itself.
 */
import { isInsideOpenFence, longestBacktickRun, paddingOfInlineCode } from './markdown/fences';

export { isInsideOpenFence, longestBacktickRun };

/** One change of the composer's text, and what is selected after it. */
export interface ComposerTextEdit {
  /**
   * `from` and `to` count in the text before the change, and `to` is exclusive; `start` and `end`
   * below count in the text after it.
   */
  from: number;
  to: number;
  text: string;
  start: number;
  end: number;
}

type HeadingLevel = 1 | 2 | 3 | 4 | 5 | 6;
export type MarkdownFormat =
  | 'bold'
  | 'italic'
  | 'strike'
  | 'inlineCode'
  | 'code'
  | 'bullet'
  | 'ordered'
  | 'quote'
  | 'link'
  | `heading${HeadingLevel}`;

/** The commands in the order of the menu; the one for links asks for an address first. */
export const markdownFormatLabels: readonly (readonly [Exclude<MarkdownFormat, 'link'>, string])[] = [
  ['bold', 'Жирный'],
  ['italic', 'Курсив'],
  ['strike', 'Зачёркивание'],
  ['inlineCode', 'Код в строке'],
  ['code', 'Блок кода'],
  ['bullet', 'Маркированный список'],
  ['ordered', 'Нумерованный список'],
  ['quote', 'Цитата'],
];

interface Selection {
  text: string;
  start: number;
  end: number;
  selected: string;
}

/** Puts markdown around the selection, or takes it away again. Without an address, `link` removes the link. */
export function applyMarkdownFormat(
  text: string,
  start: number,
  end: number,
  format: MarkdownFormat,
  address = '',
): ComposerTextEdit {
  const selection = { text, start, end, selected: text.slice(start, end) };
  switch (format) {
    case 'bold':
      return toggleMarker(selection, '**');
    case 'italic':
      return toggleMarker(selection, '*');
    case 'strike':
      return toggleMarker(selection, '~~');
    case 'inlineCode':
      return toggleInlineCode(selection);
    case 'code':
      return toggleCodeBlock(selection);
    case 'link':
      return changeLink(selection, address);
    default:
      return toggleLines(selection, format);
  }
}

/** Replaces a stretch that begins `before` characters ahead of the selection; `offset` says where the selected part is. */
function replaceAround(
  { start, end, selected }: Selection,
  before: number,
  after: number,
  text: string,
  offset: number,
  length = selected.length,
): ComposerTextEdit {
  const from = start - before;
  return { from, to: end + after, text, start: from + offset, end: from + offset + length };
}

const isOdd = (length: number) => length % 2 === 1;

/**
 * Looks for the marker just outside the selection, then at the selection's own ends, and adds it
 * only if neither place has it.
 */
function toggleMarker(selection: Selection, marker: string): ComposerTextEdit {
  const { text, start, end, selected } = selection;
  const size = marker.length;
  // Two asterisks are bold, so one of an even run is never italic.
  const mayEnd = (run: string | undefined) => marker !== '*' || isOdd(run?.length ?? 0);
  // `startsWith` treats a negative position as 0, so a selection too close to the beginning has to
  // be ruled out first.
  const isAround = start >= size && text.startsWith(marker, start - size) && text.startsWith(marker, end);
  // The whole run of asterisks counts, not just the nearest one. Italic on `***‹b›***` finds three
  // and takes one away; on `**‹b›**` it finds two and adds a third.
  const runBefore = /(?<!\*)\*+$/.exec(text.slice(0, start))?.[0];
  if (isAround && mayEnd(runBefore) && mayEnd(/^\*+/.exec(text.slice(end))?.[0])) {
    return replaceAround(selection, size, size, selected, 0);
  }
  // The length check keeps the two markers from overlapping: a selected `***` begins and ends with
  // `**` but doesn't hold it twice.
  const isInside = selected.length >= 2 * size && selected.startsWith(marker) && selected.endsWith(marker);
  if (isInside && mayEnd(/^\*+/.exec(selected)?.[0])) {
    const inner = selected.slice(size, -size);
    return replaceAround(selection, 0, 0, inner, 0, inner.length);
  }
  return replaceAround(selection, 0, 0, marker + selected + marker, size);
}

function toggleInlineCode(selection: Selection): ComposerTextEdit {
  const { text, start, end, selected } = selection;
  // The match includes one space of padding, so removing the fence removes that too: before the
  // selection in "`` ‹`b› ``" it is three characters long.
  const [before = '', openingFence] = /(?<!`)(`+) ?$/.exec(text.slice(0, start)) ?? [];
  const [after = '', closingFence] = /^ ?(`+)/.exec(text.slice(end)) ?? [];
  if (openingFence && openingFence === closingFence) {
    return replaceAround(selection, before.length, after.length, selected, 0);
  }
  // The inner part may neither begin nor end with a backtick, so the fence is the full run at both
  // ends. From "``a`b``" this leaves "a`b".
  const inner = /^(`+)([^`](?:.*[^`])?)\1$/s.exec(selected)?.[2];
  if (inner !== undefined) return replaceAround(selection, 0, 0, inner, 0, inner.length);
  // One backtick more than the longest run inside, so the code can't close its own fence: "a`b"
  // gets two.
  const fence = '`'.repeat(longestBacktickRun(selected) + 1);
  const padding = paddingOfInlineCode(selected);
  const wrapped = fence + padding + selected + padding + fence;
  return replaceAround(selection, 0, 0, wrapped, fence.length + padding.length);
}

function changeLink(selection: Selection, address: string): ComposerTextEdit {
  const { text, start, end, selected } = selection;
  const link = address ? `[${selected}](${address})` : selected;
  const offset = address ? 1 : 0;
  // An existing link is found only if the selection is its entire label, with the address closed
  // on the same line.
  const [oldTarget] = (text[start - 1] === '[' && /^\]\([^)\n]*\)/.exec(text.slice(end))) || [];
  return oldTarget
    ? replaceAround(selection, 1, oldTarget.length, link, offset)
    : replaceAround(selection, 0, 0, link, offset);
}

function toggleCodeBlock(selection: Selection): ComposerTextEdit {
  const { text, start, end, selected } = selection;
  // Only a selection that spans the whole block is unwrapped, and its last line must repeat the
  // opening fence exactly. A language after the opening fence is dropped with it.
  const code = /^(`{3,})[^\n]*\n(.*)\n\1$/s.exec(selected)?.[2];
  if (code !== undefined) return replaceAround(selection, 0, 0, code, 0, code.length);
  const fence = '`'.repeat(Math.max(3, longestBacktickRun(selected) + 1));
  const block = `${fence}\n${selected}\n${fence}`;
  // Fences need lines of their own, so a break is added wherever the neighbouring character isn't
  // one. The new selection leaves these breaks out and covers just the block, which lets the same
  // command undo it.
  const lineBefore = start > 0 && text[start - 1] !== '\n' ? '\n' : '';
  const lineAfter = end < text.length && text[end] !== '\n' ? '\n' : '';
  return replaceAround(selection, 0, 0, lineBefore + block + lineAfter, lineBefore.length, block.length);
}

/**
 * Matches both kinds of list, so changing from one to the other replaces the marker instead of
 * adding a second.
 */
const LIST_MARKER = /^(?:[-+*]|\d+[.)]) /;

/** How a command marks its lines, and which existing marks it replaces. */
function lineMarksOf(format: string): { own: RegExp; replaced?: RegExp; mark: (line: number) => string } {
  switch (format) {
    case 'bullet':
      return { own: /^[-+*] /, replaced: LIST_MARKER, mark: () => '- ' };
    case 'ordered':
      return { own: /^\d+[.)] /, replaced: LIST_MARKER, mark: (line) => `${line}. ` };
    case 'quote':
      return { own: /^> ?/, mark: () => '> ' };
    default: {
      const marks = '#'.repeat(Number(format.slice('heading'.length)));
      return { own: new RegExp(`^${marks} `), replaced: /^#{1,6} /, mark: () => `${marks} ` };
    }
  }
}

function startOfLine(text: string, position: number): number {
  // On the first line `lastIndexOf` gives -1, which makes the result 0.
  return text.slice(0, position).lastIndexOf('\n') + 1;
}

function toggleLines({ text, start, end }: Selection, format: string): ComposerTextEdit {
  const from = startOfLine(text, start);
  // A selection that ends right after a line break doesn't reach into the next line, so that line
  // stays as it is.
  const last = end > start && text[end - 1] === '\n' ? end - 1 : end;
  const lineEnd = text.indexOf('\n', last);
  const to = lineEnd < 0 ? text.length : lineEnd;
  const { own, replaced, mark } = lineMarksOf(format);
  const lines = text
    .slice(from, to)
    .split('\n')
    .map((line) => {
      const rest = line.trimStart();
      return { indent: line.slice(0, line.length - rest.length), rest };
    });
  // Marks are removed only if every line with content has the command's own kind; otherwise all
  // such lines get it. Blank lines have no say and are never marked.
  const isMarked = lines.every(({ rest }) => !rest || own.test(rest));
  const changed = lines
    .map(({ indent, rest }, index) => {
      if (!rest) return indent;
      if (isMarked) return indent + rest.replace(own, '');
      // Blank lines still count in the numbering: "a", an empty line and "- c" become "1. a", an
      // empty line and "3. c".
      return indent + mark(index + 1) + (replaced ? rest.replace(replaced, '') : rest);
    })
    .join('\n');
  return { from, to, text: changed, start: from, end: from + changed.length };
}

/** At most nine digits: longer numbers begin no list. */
const LIST_ITEM = /^([ \t]*)([-+*]|\d{1,9}[.)]) (.*)$/s;
const INDENT = 4;

/** What Enter or Tab does in a list; nothing where the key has its usual meaning. */
export function continueMarkdownList(
  text: string,
  start: number,
  end: number,
  key: 'Enter' | 'Tab',
  shift: boolean,
): ComposerTextEdit | undefined {
  if (isInsideOpenFence(text, start)) return undefined;
  const lineStart = startOfLine(text, start);
  const lineEnd = text.indexOf('\n', start);
  const line = text.slice(lineStart, lineEnd < 0 ? text.length : lineEnd);
  const [, indent = '', marker = '', content = ''] = LIST_ITEM.exec(line) ?? [];
  // With the caret before the item's content, as in "-| a", the key isn't handled here. The 1 is
  // the space after the marker.
  if (!marker || start < lineStart + indent.length + marker.length + 1) return undefined;

  // An edit without effect, unlike undefined, still counts as handling the key.
  const unchanged = { from: start, to: start, text: '', start, end };
  const outdent = (): ComposerTextEdit => {
    const removed = indent.endsWith('\t') ? 1 : Math.min(INDENT, indent.length);
    // Keeps a caret that stood within the removed indent from sliding into the line above.
    const moved = (position: number) => Math.max(lineStart, position - removed);
    if (removed === 0) return unchanged;
    return { from: lineStart, to: lineStart + removed, text: '', start: moved(start), end: moved(end) };
  };

  if (key === 'Tab') {
    if (shift) return outdent();
    // Blank lines are skipped, so the comparison is with the nearest line that has content.
    const previous = text.slice(0, lineStart).trimEnd();
    const [, parentIndent] = LIST_ITEM.exec(previous.slice(startOfLine(previous, previous.length))) ?? [];
    // An item can go only one level below the one before it: under "- a", "- b" may move in, but "
    // - b" is already deeper and stays.
    if (parentIndent === undefined || parentIndent.length < indent.length) return unchanged;
    const inserted = ' '.repeat(INDENT);
    return { from: lineStart, to: lineStart, text: inserted, start: start + INDENT, end: end + INDENT };
  }
  // Enter on an empty item moves it out level by level, and without an indent removes its marker,
  // which ends the list.
  if (!content.trim()) {
    if (indent) return outdent();
    return { from: lineStart, to: lineStart + line.length, text: '', start: lineStart, end: lineStart };
  }
  // "3)" becomes "4)", while a bullet has no digits and is repeated as it is.
  const nextMarker = marker.replace(/\d+/, (number) => String(Number(number) + 1));
  const inserted = `\n${indent}${nextMarker} `;
  const caret = start + inserted.length;
  return { from: start, to: end, text: inserted, start: caret, end: caret };
}
