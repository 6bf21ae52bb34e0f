import MarkdownIt, { type Env, type Token } from 'markdown-it';
import { RecentTexts } from '../recent-texts';
import { type MarkdownMark, type MarkdownNode, plainParagraphsDocument, textOf } from './document';
import { closesFence, fenceOf } from './fences';

/** Deeper blocks are shown as typed, since each level costs time. */
const MAX_DEPTH = 30;
/** A text with more nodes is shown as typed: rendering it would take seconds. */
const MAX_PIECES = 10_000;
const MAX_LINES = 10_000;
const MAX_ADDRESS = 2_000;

/** One block of the outermost level. */
interface Block {
  tokens: Token[];
  /** Its lines, without blank ones at the end. */
  first: number;
  last: number;
}

/** Targets and labels stay as typed; which links are allowed is decided when they are rendered. */
const reader = new MarkdownIt({ html: true, breaks: true, linkify: true, maxNesting: MAX_DEPTH + 3 });
reader.normalizeLink = (url) => url;
reader.normalizeLinkText = (text) => text;
reader.validateLink = () => true;

reader.linkify
  .set({ fuzzyLink: false })
  .add('ftp:', null)
  .add('//', null)
  .add('www.', {
    validate(text, position, self) {
      const address = self.re.get_http_validator();
      address.lastIndex = 0;
      const length = address.exec(`//${text.slice(position, position + MAX_ADDRESS)}`)?.[0].length ?? 2;
      return length - 2;
    },
    normalize(match) {
      match.url = `http://${match.url}`;
    },
  });

/** The outermost blocks of a text, by their first lines. */
interface ReadingNotes extends Env {
  block: number;
  definitions: Map<number, Env['references']>;
  tooDeep: Set<number>;
}

// A definition holds only within its outermost block. A block with nothing else is shown as typed.
reader.block.ruler.before('table', 'note_block', (state, line) => {
  const notes = state.env as ReadingNotes;
  if (state.level === 0) {
    notes.block = line;
    notes.references = {};
    notes.definitions.set(line, notes.references);
  }
  if (state.level >= MAX_DEPTH) notes.tooDeep.add(notes.block);
  return false;
});
reader.core.ruler.disable(['strip_references', 'replacements', 'smartquotes']);
reader.core.ruler.at('inline', ({ tokens, env, Token }) => {
  let references: Env['references'];
  for (const token of tokens) {
    if (token.level === 0 && token.map) references = (env as ReadingNotes).definitions.get(token.map[0]);
    if (token.type !== 'inline' || !token.children) continue;
    if ((token.content.match(/[*_~[\\\n]/g)?.length ?? 0) > MAX_PIECES) {
      const text = new Token('text', '', 0);
      text.content = token.content;
      token.children.push(text);
    } else {
      reader.inline.parse(token.content, reader, { references }, token.children);
    }
  }
});

/** Marks runs of "~" with codes beyond all characters, so that only runs of the same length match. */
const STRIKE = 0x110000;

/** One or two "~" on both sides, as many before as behind. */
reader.inline.ruler.at('strikethrough', (state, silent) => {
  if (silent || state.src[state.pos] !== '~') return false;
  const run = state.scanDelims(state.pos, true);
  const token = state.push('text', '', 0);
  token.content = '~'.repeat(run.length);
  if (run.length <= 2) {
    state.delimiters.push({
      marker: STRIKE + run.length,
      length: 0,
      token: state.tokens.length - 1,
      end: -1,
      open: run.can_open,
      close: run.can_close,
    });
  }
  state.pos += run.length;
  return true;
});
reader.inline.ruler2.at('strikethrough', (state) => {
  for (const delimiters of [state.delimiters, ...state.tokens_meta.map((meta) => meta?.delimiters ?? [])]) {
    for (const { marker, end, token } of delimiters) {
      if (marker <= STRIKE || end < 0) continue;
      Object.assign(state.tokens[token]!, { type: 's_open', nesting: 1, content: '' });
      Object.assign(state.tokens[delimiters[end]!.token]!, { type: 's_close', nesting: -1, content: '' });
    }
  }
  return false;
});

function blocksOf(tokens: readonly Token[], lines: readonly string[]): Block[] {
  const blocks: Block[] = [];
  for (const token of tokens) {
    if (token.level === 0 && token.map && token.nesting >= 0) {
      const [first, end] = token.map;
      let last = Math.min(end, lines.length) - 1;
      while (last > first && !lines[last]!.trim()) last -= 1;
      blocks.push({ tokens: [], first, last });
    }
    blocks.at(-1)?.tokens.push(token);
  }
  return blocks;
}

/** Raw HTML, pictures, tables and tasks are no part of the format. */
function isForeign(token: Token, index: number, tokens: readonly Token[]): boolean {
  const { type, level, content, children } = token;
  if (type === 'html_block' || type === 'table_open') return true;
  if (type === 'reference_definition') return level === 0;
  if (type !== 'inline') return false;
  const isTask = tokens[index - 2]?.type === 'list_item_open' && /^\[[ x]\]\s+\S/i.test(content);
  return isTask || !!children?.some((child) => child.type === 'html_inline' || child.type === 'image');
}

const CONTAINERS: Record<string, MarkdownNode['type']> = {
  paragraph_open: 'paragraph',
  heading_open: 'heading',
  bullet_list_open: 'bulletList',
  ordered_list_open: 'orderedList',
  list_item_open: 'listItem',
  blockquote_open: 'blockquote',
};

function codeBlock(language: string, code: string): MarkdownNode {
  const node: MarkdownNode = { type: 'codeBlock', attrs: { language } };
  return code ? { ...node, content: [{ type: 'text', text: code }] } : node;
}

/** "2. +" answers a question: the sign is no empty list, heading or quote. */
const isSign = ({ type, markup }: Token, content: readonly MarkdownNode[]): boolean =>
  !!markup && type !== 'list_item_close' && content.every((node) => node.content?.length === 0);

/**
 * Answers keep the numbers of their questions: where one is left out, a further list begins. The same number for all
 * items leaves the counting to the reader.
 */
function orderedLists(
  items: readonly MarkdownNode[],
  numbers: ReadonlyMap<MarkdownNode, number>,
): MarkdownNode[] {
  const lists: MarkdownNode[] = [];
  const isCounted = new Set(items.map((item) => numbers.get(item))).size === 1;
  let last: number | undefined;
  for (const item of items) {
    const start = numbers.get(item) ?? 1;
    if (last !== undefined && (isCounted || start === last + 1)) lists.at(-1)!.content!.push(item);
    else lists.push({ type: 'orderedList', attrs: { start }, content: [item] });
    last = start;
  }
  return lists;
}

function nodesOf(tokens: readonly Token[]): MarkdownNode[] {
  const root: MarkdownNode[] = [];
  const open: MarkdownNode[][] = [root];
  const numbers = new Map<MarkdownNode, number>();
  for (const token of tokens) {
    const siblings = open.at(-1)!;
    const type = CONTAINERS[token.type];
    if (type) {
      const content: MarkdownNode[] = [];
      const attrs = type === 'heading' && { level: Number(token.tag.slice(1)) };
      const node: MarkdownNode = { type, ...(attrs && { attrs }), content };
      if (type === 'listItem') numbers.set(node, Number(token.info));
      siblings.push(node);
      open.push(content);
    } else if (token.nesting < 0) {
      open.pop();
      const parent = open.at(-1)!;
      if (token.type === 'ordered_list_close') parent.splice(-1, 1, ...orderedLists(siblings, numbers));
      else if (isSign(token, siblings)) parent.splice(-1, 1, asTyped(token.markup));
    } else if (token.type === 'inline') {
      for (const node of inlineNodesOf(token.children ?? [])) siblings.push(node);
    } else if (token.type === 'hr') {
      siblings.push({ type: 'horizontalRule' });
    } else if (token.type === 'fence' || token.type === 'code_block') {
      siblings.push(codeBlock(languageOf(token.info), token.content.replace(/\n$/, '')));
    }
  }
  return root;
}

const MARKS: Record<string, 'bold' | 'italic' | 'strike'> = { strong: 'bold', em: 'italic', s: 'strike' };

function inlineNodesOf(tokens: readonly Token[]): MarkdownNode[] {
  const nodes: MarkdownNode[] = [];
  const open = { bold: 0, italic: 0, strike: 0 };
  let link: MarkdownMark | undefined;
  const addText = (text: string, code: boolean) => {
    if (!text) return;
    const marks: MarkdownMark[] = code ? [{ type: 'code' }] : [];
    for (const type of ['bold', 'italic', 'strike'] as const) if (open[type] > 0) marks.push({ type });
    if (link) marks.push(link);
    nodes.push(marks.length > 0 ? { type: 'text', text, marks } : { type: 'text', text });
  };
  for (const token of tokens) {
    const mark = MARKS[token.type.replace(/_(?:open|close)$/, '')];
    if (mark) open[mark] += token.nesting;
    else if (token.type === 'link_open')
      link = { type: 'link', attrs: { href: String(token.attrGet('href')) } };
    else if (token.type === 'link_close') link = undefined;
    else if (token.type === 'softbreak' || token.type === 'hardbreak') nodes.push({ type: 'hardBreak' });
    else addText(token.content, token.type === 'code_inline');
  }
  return nodes;
}

function languageOf(info: string): string {
  return reader.utils.unescapeMd(info).trim();
}

/** The code between the fences, character for character. Without a closing fence it runs to the end of the text. */
function readFence(block: Block, lines: readonly string[]): MarkdownNode | undefined {
  const fence = fenceOf(lines[block.first]!);
  if (!fence) return undefined;
  const isClosed = block.last > block.first && closesFence(lines[block.last]!, fence.marks);
  if (!isClosed) block.last = lines.length;
  return codeBlock(languageOf(fence.info), lines.slice(block.first + 1, block.last).join('\n'));
}

interface Reading {
  blocks: Block[];
  lines: string[];
  tooDeep: ReadonlySet<number>;
}

function read(text: string): Reading {
  const notes: ReadingNotes = { block: 0, definitions: new Map(), tooDeep: new Set() };
  const lines = text.split('\n');
  return { blocks: blocksOf(reader.parse(text, notes), lines), lines, tooDeep: notes.tooDeep };
}

function nodesOfBlock(block: Block, { lines, tooDeep }: Reading): MarkdownNode[] {
  const { tokens, first, last } = block;
  const isSigns = tokens.length > 1 && !tokens.some(({ content }) => content.trim());
  if (tooDeep.has(first) || isSigns || tokens.some(isForeign)) {
    return plainParagraphsDocument(lines.slice(first, last + 1).join('\n')).content ?? [];
  }
  return nodesOf(tokens);
}

function parseSource(text: string): MarkdownNode {
  if (text.split('\n', MAX_LINES + 1).length > MAX_LINES) return asTypedDocument(text);
  const reading = read(text);
  const { blocks, lines } = reading;
  const content: MarkdownNode[] = [];
  let position = 0;
  const addBlankLines = (end: number) => {
    if (end > position) content.push({ type: 'sourceBlankLines', attrs: { lines: end - position } });
  };
  for (const block of blocks) {
    addBlankLines(block.first);
    const fence = block.tokens[0]?.type === 'fence' ? readFence(block, lines) : undefined;
    for (const node of fence ? [fence] : nodesOfBlock(block, reading)) content.push(node);
    position = block.last + 1;
  }
  // A final line break adds no further line.
  if (blocks.length > 0) addBlankLines(lines.length - 1);
  // Nobody sends an empty bubble: "***" alone is no rule.
  if (text.trim() && content.every(isBlank)) return plainParagraphsDocument(text);
  return countPieces(content) > MAX_PIECES ? asTypedDocument(text) : { type: 'doc', content };
}

const isBlank = (node: MarkdownNode): boolean => node.type !== 'codeBlock' && !textOf(node).trim();

function countPieces(nodes: readonly MarkdownNode[]): number {
  return nodes.reduce((sum, { content }) => sum + 1 + (content ? countPieces(content) : 0), 0);
}

const asTyped = (text: string): MarkdownNode => ({ type: 'paragraph', content: [{ type: 'text', text }] });
const asTypedDocument = (text: string): MarkdownNode => ({ type: 'doc', content: [asTyped(text)] });

/** Total length of the texts whose trees are cached for rows that come back into view. */
const CACHED_LENGTH = 1_000_000;
const trees = new RecentTexts<MarkdownNode>(CACHED_LENGTH);

/** Reads a message for display. The tree is shared and must not be changed. */
export function parseMessageMarkdownSource(text: string): MarkdownNode {
  return trees.get(text, () => parseSource(text.replace(/\r\n?/g, '\n')));
}
