/*
 * Tests the markdown reader, the writer and the mention markers together. Trees are compared as
 * short outlines, so a case is one line of source and one of structure. Later tests feed the
 * reader very long or deeply nested texts and limit the depth and number of nodes, then send texts
 * through the writer and back through the reader, which must give the same lines or the same
 * outline.
 */
import type { Mention } from '@nadri/api-client';
import { expect, test } from 'vitest';
import { type MarkdownNode, plainParagraphsDocument, textOf } from './document';
import { MarkedText } from './mention-markers';
import { parseMessageMarkdownSource } from './reader';
import { serializeMessageMarkdown } from './writer';

/** A tree on one line: "p(a b(bold))" for "a **bold**". */
function outline({ type, text, marks = [], attrs, content = [] }: MarkdownNode): string {
  if (type === 'text') {
    // Marks run from the innermost outwards, so each step wraps what is there already: bold, then
    // link, gives "link:address(bold(a))".
    return marks.reduce(
      (inner, mark) => `${mark.attrs ? `${mark.type}:${mark.attrs.href}` : mark.type}(${inner})`,
      text ?? '',
    );
  }
  // Attribute values follow the type without their names, so a code block with an empty language
  // is written "codeBlock:".
  const name = attrs ? `${type}:${Object.values(attrs).join()}` : type;
  return content.length > 0 ? `${name}(${content.map(outline).join(' ')})` : name;
}
/**
 * The root itself is left out. An empty text must still give a content list, since without one the
 * result would be undefined and not "".
 */
const read = (text: string) => parseMessageMarkdownSource(text).content?.map(outline).join(' ');

// The last line break only ends its line: "\n\na\n\n" has two blank lines before "a" but one after
// it. A list goes on while its numbers rise by one, and a repeated 5 starts a new list, yet "1."
// twice stays one list.
test.each([
  ['nothing', '', ''],
  ['a line break', 'a\nb\n', 'paragraph(a hardBreak b)'],
  ['other line ends', 'a\r\nb\rc', 'paragraph(a hardBreak b hardBreak c)'],
  ['blank lines between', 'a\n\n \n\nb', 'paragraph(a) sourceBlankLines:3 paragraph(b)'],
  ['blank lines around', '\n\na\n\n', 'sourceBlankLines:2 paragraph(a) sourceBlankLines:1'],
  ['marks', '**b** _i_ ~s~ ~~s~~ `c`', 'paragraph(bold(b)   italic(i)   strike(s)   strike(s)   code(c))'],
  ['unequal strikes', '~~a~ ~~~b~~~', 'paragraph(~~a~ ~~~b~~~)'],
  ['a heading and a rule', '## a\n***', 'heading:2(a) horizontalRule'],
  ['lists', '3) a\n   - b', 'orderedList:3(listItem(paragraph(a) bulletList(listItem(paragraph(b)))))'],
  [
    'answers with the numbers of their questions',
    '2. a\n3. b\n5. c\n5. d',
    'orderedList:2(listItem(paragraph(a)) listItem(paragraph(b))) orderedList:5(listItem(paragraph(c))) orderedList:5(listItem(paragraph(d)))',
  ],
  ['items to be counted', '1. a\n1. b', 'orderedList:1(listItem(paragraph(a)) listItem(paragraph(b)))'],
  [
    'signs as answers',
    '7. a\n8. +\n9. #\n\n>>\n\n+\n+',
    'orderedList:7(listItem(paragraph(a)) listItem(paragraph(+)) listItem(paragraph(#))) sourceBlankLines:1 paragraph(>>) sourceBlankLines:1 paragraph(+) paragraph(+)',
  ],
  ['a fence in a fence', '~~~\n```\n~~~', 'codeBlock:(```)'],
  ['an indented fence', '   ``` a\\*b c\n  x\n   ```\ny', 'codeBlock:a*b c(  x) paragraph(y)'],
  ['an open fence', '```js\nx\n\n', 'codeBlock:js(x\n\n)'],
  ['backticks on one line', '```a```\nb', 'paragraph(code(a) hardBreak b)'],
  ['HTML', 'a <b>x</b>\n\n*c*', 'paragraph(a <b>x</b>) sourceBlankLines:1 paragraph(italic(c))'],
  ['a picture', '*a* ![b](https://x.ru)', 'paragraph(*a* ![b](https://x.ru))'],
  ['a table', '|a|\n|-|', 'paragraph(|a|) paragraph(|-|)'],
  ['a task', '- [x] a\n- *b*', 'paragraph(- [x] a) paragraph(- *b*)'],
  ['a link', '[a](https://x.ru "t")', 'paragraph(link:https://x.ru(a))'],
  ['addresses', 'www.x.ru/a_b_c.', 'paragraph(link:http://www.x.ru/a_b_c(www.x.ru/a_b_c) .)'],
  ['no addresses', 'x.ru ftp://x.ru //x.ru', 'paragraph(x.ru ftp://x.ru //x.ru)'],
  [
    'a definition in one quote',
    '> [a]: b:c\n>\n> [a]\n\n[a]',
    'blockquote(paragraph(link:b:c(a))) sourceBlankLines:1 paragraph([a])',
  ],
  ['a definition alone', '[a]: https://x.ru "t"', 'paragraph([a]: https://x.ru "t")'],
])('markdown: %s', (_name, text, tree) => {
  expect(read(text)).toBe(tree);
});

// Read as markup, these would leave empty blocks and the reader would see nothing of what was
// typed.
test.each(['+', '-', '1.', '#', '>', '>>>', '***', '---', '- ---', '[]()', '1. +\n2. -'])(
  'nothing but "%s" is shown as it was typed',
  (text) => {
    // Blocks are joined by a line break, so two lines may come back as two paragraphs or as one
    // with a hardBreak.
    const { content = [] } = parseMessageMarkdownSource(text);
    expect(content.map(textOf).join('\n')).toBe(text);
  },
);

/**
 * Repeats the part often enough, then cuts to the exact length, so the last copy may be
 * incomplete: "1. " is repeated 33,334 times and loses its last two characters.
 */
const filled = (part: string, length = 100_000) =>
  part.repeat(Math.ceil(length / part.length)).slice(0, length);

test.each([
  ['quotes in quotes', filled('>', 5_000)],
  ['lists in lists', filled('1. ')],
  ['ever deeper items', Array.from({ length: 300 }, (_, depth) => `${'  '.repeat(depth)}- a`).join('\n')],
  ['open emphasis', filled('_*a')],
  ['brackets after a link', `[a](https://x.ru)${filled('[')}`],
  ['open links', filled('[a](b')],
  ['addresses', filled('https://x.ru/(')],
  ['lines', filled('a\n')],
  ['marked words', filled('**a** ')],
  ['items', filled('- a\n')],
])('a hostile text of %s becomes a small tree that shows it', (_name, text) => {
  const document = parseMessageMarkdownSource(text);
  let pieces = 0;
  // Counts the nodes while it measures the depth, so it has to run before `pieces` is compared.
  const depthOf = ({ content = [] }: MarkdownNode): number => {
    pieces += 1;
    return 1 + content.reduce((deepest, node) => Math.max(deepest, depthOf(node)), 0);
  };
  expect(depthOf(document)).toBeLessThan(40);
  expect(pieces).toBeLessThanOrEqual(10_001);
  // Only word characters, "[" and "(" count, as signs such as "*" and ">" may rightly disappear
  // into the tree. For "1. " repeated, 33,334 digits go in and at least 16,667 must be shown.
  const letters = (value: string) => value.replace(/[^\w[(]/g, '').length;
  expect(letters(textOf(document))).toBeGreaterThanOrEqual(letters(text) / 2);
});

test.each([
  ['ordinary', 'Привет, a_b! 2 * 2 = 4\n\nhttps://x.ru/a_b?c=*'],
  ['markup', '# a\n- *b*\n1. c\n> d\n\n```\n<b>&amp;\n===\n|a|\n|-|'],
  ['white space', '  a\n\tb  \n   \nc  \\\nd '],
  ['addresses among markup', '*a* https://x.ru/_a_ **b** http://y.ru/* _c_'],
])('a plain text written as markdown reads as the same lines: %s', (_name, text) => {
  // Each line becomes a paragraph of literal text, so the writer has to escape whatever the reader
  // would take for markup.
  const written = serializeMessageMarkdown(plainParagraphsDocument(text));
  const blocks = parseMessageMarkdownSource(written).content ?? [];
  // Turns blocks back into lines: a node for two blank lines gives two empty strings, and a
  // paragraph is split at its hard breaks.
  const lines = blocks.flatMap((node) =>
    node.type === 'sourceBlankLines' ? Array(node.attrs?.lines).fill('') : textOf(node).split('\n'),
  );
  expect(lines).toEqual(text.split('\n'));
  // Equal lines alone aren't enough, because a heading or list could have the same text.
  expect(blocks.some(({ type }) => type !== 'paragraph' && type !== 'sourceBlankLines')).toBe(false);
});

// A fence must be longer than the longest run of backticks inside: one inside needs two, three
// need four. The language loses its backtick, since an opening line with a further one isn't read
// as a fence.
test.each([
  ['code in a line', { type: 'text', text: 'a`b', marks: [{ type: 'code' }] }, '``a`b``'],
  ['code that begins with a backtick', { type: 'text', text: '`a', marks: [{ type: 'code' }] }, '`` `a ``'],
  [
    'a block with a fence',
    { type: 'codeBlock', attrs: { language: 'm`d' }, content: [{ type: 'text', text: '```' }] },
    '````md\n```\n````',
  ],
] as [string, MarkdownNode, string][])('the writer fences %s', (_name, node, written) => {
  // Text is inline and needs a paragraph around it; a code block stands in the document directly.
  const block: MarkdownNode = node.type === 'text' ? { type: 'paragraph', content: [node] } : node;
  expect(serializeMessageMarkdown({ type: 'doc', content: [block] })).toBe(written);
});

test('written lists and quotes read as they were', () => {
  const text = '# a\n\n> b\n>\n> - c\n>   d\n\n2. **e** [f](https://x.ru)\n3. ~~g~~';
  expect(serializeMessageMarkdown(parseMessageMarkdownSource(text))).toBeTypeOf('string');
  const document = parseMessageMarkdownSource(text);
  // Without these nodes the writer has to put the blank lines between blocks itself, and the
  // outlines below still compare them.
  const blocks = (document.content ?? []).filter(({ type }) => type !== 'sourceBlankLines');
  const written = serializeMessageMarkdown({ type: 'doc', content: blocks });
  expect(read(written)).toBe(read(text));
});

// The mentions are out of order, and some can't be used: one lies inside another, one runs past
// the end of the text, and one has a fraction as its length.
test('mentions stay out of the markup and come back wherever they end up', () => {
  const text = '*@a_b_* https://x.ru/@c NADRIMENTIONTOKENXX';
  const mention = (start: number, length: number): Mention => ({ type: 'user', start, length });
  const whole = mention(1, 5);
  const marked = new MarkedText(text, [
    mention(21, 2),
    whole,
    mention(3, 2),
    mention(40, 99),
    mention(0, 0.5),
  ]);
  // The text already contains the marker's beginning with two X, so the marker has three and can't
  // be confused with it. Number 0 goes to the mention that comes first in the text, though it is
  // second in the list.
  expect(read(marked.text)).toContain('italic(NADRIMENTIONTOKENXXX0END)');
  expect(marked.restore(marked.text)).toBe(text);
  // The mention at 3 lies within the one at 1 to 6, and only the outer one comes back.
  expect(marked.split(marked.text).slice(0, 3)).toEqual([
    '*',
    { raw: '@a_b_', mention: whole },
    '* https://x.ru/',
  ]);
});
