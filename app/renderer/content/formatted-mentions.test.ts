/*
 * Formats a marked selection, applies the returned replacement to the text, and checks that
 * rebaseMentions moves each mention to the same word in the result.
 */
import { expect, test } from 'vitest';
import { applyMarkdownFormat, type MarkdownFormat } from './composer-editing';
import { rebaseMentions } from './mention-typing';

/** Mentions are the words that begin with "@"; the selection is all between "|". */
test.each<[MarkdownFormat, string, string]>([
  ['bold', 'привет |@anna| и @boris', 'привет **@anna** и @boris'],
  ['bold', '**|@anna|**', '@anna'],
  ['bullet', '|@anna\n@boris|', '- @anna\n- @boris'],
])('%s keeps the mentions in %j', (format, marked, expected) => {
  const [start, end] = [marked.indexOf('|'), marked.lastIndexOf('|') - 1];
  const text = marked.replaceAll('|', '');
  const { from, to, text: put } = applyMarkdownFormat(text, start, end, format);
  const after = text.slice(0, from) + put + text.slice(to);
  expect(after).toBe(expected);
  const words = [...text.matchAll(/@\w+/g)];
  const mentions = words.map(({ 0: { length }, index }) => ({ type: 'user' as const, start: index, length }));
  const kept = rebaseMentions(text, after, mentions, from + put.length);
  expect(kept.map(({ start, length }) => after.slice(start, start + length))).toEqual(
    words.map(([word]) => word),
  );
  // Distinct starts show that no two mentions ended up on one word.
  expect(new Set(kept.map((mention) => mention.start)).size).toBe(words.length);
});
