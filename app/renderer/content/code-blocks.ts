import type { Mention } from '@nadri/api-client';
import { type CodeFamily, codeFenceLanguage, detectLineLanguage } from './code-language';
import { longestBacktickRun } from './markdown/fences';
import { scanMarkupBlock } from './markup-scan';

export interface CodeBlock {
  start: number;
  /** Before the line end of its last line. */
  end: number;
  family: CodeFamily;
}

interface Line {
  text: string;
  start: number;
  end: number;
}

/** Brackets, quotes and comments that are still open at the end of a line of code. */
export interface LineScanState {
  depth: number;
  quote: string;
  comment: boolean;
}

/** Also inside quotes and list items. Behind backticks the line holds no further one, or else it is inline code. */
const FENCE = /^\s*(?:>\s*)*(?:(?:[-+*]|\d+[.)])\s+)?(`{3,}(?=[^`]*$)|~{3,})(.*)$/;

function splitLines(text: string): Line[] {
  let start = 0;
  return text.split('\n').map((raw) => {
    const line = raw.endsWith('\r') ? raw.slice(0, -1) : raw;
    const result = { text: line, start, end: start + line.length };
    start += raw.length + 1;
    return result;
  });
}

export function detectCodeBlocks(text: string): CodeBlock[] {
  const lines = splitLines(text);
  const blocks: CodeBlock[] = [];
  let fence = '';
  let codeSpan = 0;
  // No line before these can begin a statement that names a table, or one that ends.
  let tablelessUntil = 0;
  let endlessUntil = 0;
  const lastCommentEnd = text.lastIndexOf('-->');
  let index = 0;
  while (index < lines.length) {
    const line = lines[index]!;
    const [, marks, rest] = FENCE.exec(line.text) ?? [];
    if (marks || fence) {
      if (marks && !fence) fence = marks;
      else if (marks?.startsWith(fence) && !rest?.trim()) fence = '';
      index += 1;
      continue;
    }
    const family = detectLineLanguage(line.text.trim());
    if (codeSpan > 0 || !family) {
      codeSpan = scanCodeSpans(line.text, codeSpan);
      index += 1;
      continue;
    }
    if (line.start > lastCommentEnd && line.text.trimStart().startsWith('<!--')) {
      index += 1;
      continue;
    }
    if (family === 'html' || family === 'css') {
      const { end, scanned } = scanMarkupBlock(text, line.start, family);
      if (end !== undefined) blocks.push({ start: line.start, end, family });
      index += 1;
      while (index < lines.length && lines[index]!.start < (end ?? scanned)) index += 1;
      continue;
    }
    if (
      family === 'sql' &&
      (index < tablelessUntil || (index < endlessUntil && !isWholeQuery(text.slice(line.start))))
    ) {
      index += 1;
      continue;
    }
    const { last, balanced } = growBlock(lines, index, family);
    const block = { start: line.start, end: lines[last]!.end, family };
    const code = text.slice(block.start, block.end);
    if (!balanced || (family === 'json' && !isFilledJson(code))) {
      index = last + 1;
    } else if (isTooLittle(code, family)) {
      if (family === 'sql' && !namesTable(code)) tablelessUntil = last + 1;
      else if (family === 'sql') endlessUntil = last + 1;
      index += 1;
    } else {
      blocks.push(block);
      index = last + 1;
    }
  }
  return blocks;
}

/** The length of the backtick run whose inline code is still open at the line's end; 0 for none. */
function scanCodeSpans(line: string, open: number): number {
  let current = open;
  for (const [run] of line.matchAll(/(?<!\\)`+/g)) {
    if (current === 0) current = run.length;
    else if (run.length === current) current = 0;
  }
  return current;
}

const indentOf = (line: string) => line.length - line.trimStart().length;

function growBlock(
  lines: readonly Line[],
  first: number,
  family: CodeFamily,
): { last: number; balanced: boolean } {
  const state: LineScanState = { depth: 0, quote: '', comment: false };
  const indent = indentOf(lines[first]!.text);
  let last = first;
  let hasBody = false;
  for (let index = first; index < lines.length; index += 1) {
    const { text } = lines[index]!;
    const trimmed = text.trim();
    // A blank line belongs to the block only if another line of it follows.
    if (!trimmed) continue;
    const inside = state.quote !== '' || state.comment;
    // The lines of a function or condition are indented, whatever they say.
    if (family === 'python') hasBody ||= lines[last]!.text.trimEnd().endsWith(':');
    else hasBody = family === 'javascript' && state.depth > 0;
    const isBody = hasBody && indentOf(text) > indent;
    if (index > first && !inside && !isBody && !continuesCodeBlock(trimmed, family, state.depth > 0)) break;
    scanCodeLine(text, state, family);
    last = index;
    if (state.depth < 0) break;
    if (state.quote) continue;
    if (family === 'json' && state.depth === 0) break;
    if (family === 'sql' && trimmed.endsWith(';')) break;
  }
  return { last, balanced: state.depth === 0 && !state.quote && !state.comment };
}

function isFilledJson(code: string): boolean {
  try {
    const value: unknown = JSON.parse(code);
    return typeof value === 'object' && value !== null && Object.keys(value).length > 0;
  } catch {
    return false;
  }
}

function namesTable(statement: string): boolean {
  return /\b(?:(?:FROM|INTO)\s+["'`\w]|SET\s+\w+\s*=|TABLE\s+\w+\s*\()/i.test(statement);
}

/** Queries that are recognised without a ";". */
function isWholeQuery(statement: string): boolean {
  return /^\s*SELECT\s+(?:\*|COUNT\s*\()/i.test(statement);
}

/** Whether the code could also be a sentence. */
function isTooLittle(code: string, family: CodeFamily): boolean {
  if (family === 'sql') return !namesTable(code) || !(code.trimEnd().endsWith(';') || isWholeQuery(code));
  if (family !== 'python') return false;
  const [first = '', ...others] = code.split('\n').map((line) => line.trim());
  if (!first.endsWith(':')) return /^import\s+\w+$/.test(code.trim());
  // "if you come:" may introduce a list.
  return !others.some(
    (line) => line && (/^(?:async\s+)?def\b/.test(first) || continuesCodeBlock(line, family, false)),
  );
}

/** Follows brackets, quotes and comments over one line. */
export function scanCodeLine(line: string, state: LineScanState, family: CodeFamily): void {
  for (let index = 0; index < line.length; index += 1) {
    const character = line[index]!;
    if (state.comment) {
      if (line.startsWith('*/', index)) {
        state.comment = false;
        index += 1;
      }
    } else if (state.quote) {
      if (character === '\\') index += 1;
      else if (character === state.quote) state.quote = '';
    } else if (family === 'javascript' && line.startsWith('/*', index)) {
      state.comment = true;
      index += 1;
    } else if (
      (family === 'javascript' && line.startsWith('//', index)) ||
      (family === 'python' && character === '#')
    ) {
      return;
    } else if (`"'\``.includes(character)) {
      state.quote = character;
    } else if ('([{'.includes(character)) {
      state.depth += 1;
    } else if (')]}'.includes(character)) {
      state.depth -= 1;
    }
  }
}

const SCRIPT_CONTINUATIONS = [
  // Only closing brackets.
  /^[}\]);,]+\s*;?$/,
  /^(?:return|throw|raise|yield|await)\s+(?:\S+["'`();+*/.[\]{}]|\S+\s*[+*/=-])/,
  /^(?:if|else|for|while|try|catch|except|finally)\b.*[{:]$/,
  // A call, then an assignment.
  /^[\w$.]+\s*\([^)]*\)\s*;?$/,
  /^[\w$.]+\s*[+*/-]?=.+[;"'\d)]$/,
  /^(?:\/\/|#)/,
];
/** Members and arguments between brackets. */
const BRACKETED_SCRIPT = [/^[\w$"']+\s*[:(]/, /^[\w$"'.`]+[,;]?$/];

const CONTINUATIONS: Partial<Record<CodeFamily, RegExp[]>> = {
  json: [/^(?:["}\]\d[{]|(?:true|false|null)\b)/],
  sql: [
    /^(?:FROM|WHERE|(?:(?:LEFT|RIGHT|INNER)\s+)?JOIN|ON|AND|OR|(?:GROUP|ORDER)\s+BY|HAVING|LIMIT|VALUES|SET|UNION|AS)\b/i,
  ],
  bash: [/^\w+=["'$\d/]/, /^#/, /^(?:fi|done|then|do)$/],
  javascript: SCRIPT_CONTINUATIONS,
  python: SCRIPT_CONTINUATIONS,
};

const BRACKETED_CONTINUATIONS: Partial<Record<CodeFamily, RegExp[]>> = {
  sql: [/^["'`\w]+\s+(?:INT|TEXT|VARCHAR|BOOLEAN)\b/i],
  javascript: BRACKETED_SCRIPT,
  python: BRACKETED_SCRIPT,
};

/** Whether a trimmed line belongs to the block above it. */
export function continuesCodeBlock(line: string, family: CodeFamily, insideBrackets: boolean): boolean {
  const fits = (patterns: RegExp[] = []) => patterns.some((pattern) => pattern.test(line));
  return (
    detectLineLanguage(line) === family ||
    fits(CONTINUATIONS[family]) ||
    (insideBrackets && fits(BRACKETED_CONTINUATIONS[family]))
  );
}

/** Puts every block of code into a fence of its own and moves the mentions along; those inside code are dropped. */
export function fenceDetectedCode(
  text: string,
  mentions: readonly Mention[] = [],
): { text: string; mentions: Mention[] } {
  const blocks = detectCodeBlocks(text);
  const insertions: { at: number; text: string }[] = [];
  for (const { start, end, family } of blocks) {
    const code = text.slice(start, end);
    const fence = '`'.repeat(Math.max(3, longestBacktickRun(code) + 1));
    insertions.push({ at: start, text: `${fence}${codeFenceLanguage(code, family)}\n` });
    insertions.push({ at: end, text: `\n${fence}` });
  }

  let fenced = '';
  let position = 0;
  for (const insertion of insertions) {
    fenced += text.slice(position, insertion.at) + insertion.text;
    position = insertion.at;
  }
  fenced += text.slice(position);

  const outside = mentions.filter(
    ({ start, length }) => !blocks.some((block) => start < block.end && start + length > block.start),
  );
  return {
    text: fenced,
    mentions: outside.map((mention) => ({
      ...mention,
      start: insertions
        .filter(({ at }) => at <= mention.start)
        .reduce((moved, insertion) => moved + insertion.text.length, mention.start),
    })),
  };
}
