/*
 * Finds out whether a run of HTML elements or CSS rules begins at a given position, and how far it
 * reaches. Both scanners move a position forward and note an end only where nothing is left open
 * and the rest of the line is blank, so that text which fails later can leave an earlier end
 * standing. For elements a stack of tag names tracks the nesting, while for styles each
 * declaration block is judged by readRule.
 */
import { cssPropertyRule, cssSelectorRule, markupTagNames, voidMarkupTagNames } from './code-language';

export interface MarkupScan {
  /** Where the block ends; absent if there is none. */
  end?: number;
  /** Where the scan stopped. */
  scanned: number;
}

/**
 * Sticky, so it matches only at lastIndex, which must be set before each exec. The groups hold the
 * closing slash, the name and the self-closing slash.
 */
const TAG =
  /<(\/?)([a-z][\w-]*)(?:\s+[a-z_:][\w:.-]*(?:\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'=<>`]+))?)*\s*(\/?)>/iy;

/** Looks for a whole block of elements or of style rules that begins at `start`. */
export function scanMarkupBlock(text: string, start: number, family: 'html' | 'css'): MarkupScan {
  return family === 'html' ? scanElements(text, start) : scanRules(text, start);
}

function skipWhiteSpace(text: string, position: number): number {
  const space = /\s*/y;
  space.lastIndex = position;
  space.test(text);
  return space.lastIndex;
}

/** The end of the line when nothing but white space follows on it. */
function endOfBlankRest(text: string, position: number): number | undefined {
  const lineFeed = text.indexOf('\n', position);
  const end = lineFeed < 0 ? text.length : lineFeed;
  if (!/^[ \t\r]*$/.test(text.slice(position, end))) return undefined;
  // Leaves the carriage return before a line feed out of the block, but never goes back before
  // `position`.
  return text[end - 1] === '\r' && end > position ? end - 1 : end;
}

function scanElements(text: string, start: number): MarkupScan {
  const open: string[] = [];
  let position = start;
  let seen = false;
  let end: number | undefined;
  while (position < text.length) {
    const innermost = open.at(-1);
    if (!innermost) {
      position = skipWhiteSpace(text, position);
    } else {
      const next = nextTagWithin(text, position, innermost);
      if (next < 0) return { scanned: text.length };
      position = next;
    }

    if (text.startsWith('<!--', position)) {
      const close = text.indexOf('-->', position + 4);
      if (close < 0) break;
      position = close + 3;
    } else {
      TAG.lastIndex = position;
      const tag = TAG.exec(text);
      const name = tag?.[2]?.toLowerCase() ?? '';
      if (!tag || !markupTagNames.has(name)) break;
      if (tag[1]) {
        // A closing tag must name the innermost open element; with nothing open, pop gives
        // undefined and the scan stops here too.
        if (open.pop() !== name) return { scanned: position };
      } else {
        seen = true;
        // Void and self-closed elements get no closing tag, so they stay off the stack.
        if (!tag[3] && !voidMarkupTagNames.has(name)) open.push(name);
      }
      position = TAG.lastIndex;
    }
    // When more text follows on the line, the earlier end stays: if one element ends its line at 8
    // and a word follows the next element, the result is 8. A comment alone sets no end, since
    // `seen` is still false.
    if (seen && open.length === 0) end = endOfBlankRest(text, position) ?? end;
  }
  return { end: open.length === 0 ? end : undefined, scanned: position };
}

/** Scripts and styles hold no tags of their own but the closing one. */
function nextTagWithin(text: string, position: number, element: string): number {
  if (element !== 'script' && element !== 'style') return text.indexOf('<', position);
  const closing = element === 'script' ? /<\/script\s*>/gi : /<\/style\s*>/gi;
  closing.lastIndex = position;
  // The index is that of the closing tag itself, so the caller reads it with TAG and pops the
  // element.
  return closing.exec(text)?.index ?? -1;
}

function scanRules(text: string, start: number): MarkupScan {
  let position = start;
  let end: number | undefined;
  for (;;) {
    position = skipWhiteSpace(text, position);
    while (text.startsWith('/*', position)) {
      const close = text.indexOf('*/', position + 2);
      if (close < 0) return { end, scanned: text.length };
      position = skipWhiteSpace(text, close + 2);
    }
    const brace = text.indexOf('{', position);
    if (brace < 0 || !cssSelectorRule.test(text.slice(position, brace).trim()))
      return { end, scanned: position };
    const rule = readRule(text, brace + 1);
    position = rule.position;
    // A rule that doesn't count stops the scan, but the end noted for the rules before it is kept.
    if (!rule.counts) return { end, scanned: position };
    end = endOfBlankRest(text, position) ?? end;
  }
}

/** Reads declarations up to the closing brace. The rule counts when all are well formed and one is well known. */
function readRule(text: string, start: number): { counts: boolean; position: number } {
  let declaration = '';
  let quote = '';
  let depth = 0;
  let valid = true;
  let known = false;
  for (let position = start; position < text.length; position += 1) {
    const character = text[position]!;
    if (quote) {
      // Skips the escaped character, so that an escaped quote doesn't close the string.
      if (character === '\\') position += 1;
      else if (character === quote) quote = '';
      declaration += character;
      continue;
    }
    if (text.startsWith('/*', position)) {
      const close = text.indexOf('*/', position + 2);
      if (close < 0) break;
      declaration += ' ';
      // The loop adds one more, which steps past the final slash.
      position = close + 1;
      continue;
    }
    if (character === '{') return { counts: false, position };
    if (character === '"' || character === "'") quote = character;
    // Inside brackets a semicolon belongs to the value, as in url(a;b).
    if (character === '(' || character === '[') depth += 1;
    if (character === ')' || character === ']') depth -= 1;
    if (depth < 0) valid = false;
    if (character === '}' || (character === ';' && depth === 0)) {
      const property = /^\s*([\w-]+)\s*:\s*\S/.exec(declaration)?.[1];
      // In "color: red; }" only "color" is tested: the blank piece after the semicolon is ignored,
      // while a property without a value makes the rule invalid.
      if (property) known ||= cssPropertyRule.test(property);
      else if (declaration.trim()) valid = false;
      // An empty rule doesn't count, as `known` is still false.
      if (character === '}') return { counts: valid && known && depth === 0, position: position + 1 };
      declaration = '';
      continue;
    }
    declaration += character;
  }
  return { counts: false, position: text.length };
}
