/*
 * Holds the long-text parser to `JSON.parse`: equal results for valid text, a `SyntaxError` for
 * damaged text, and pauses in which other work can run.
 */
import { expect, test } from 'vitest';
import { parseLongJson } from './long-json';

const parse = (text: string) => parseLongJson(Buffer.from(text), () => {});

test.each([
  'null',
  ' "а\\"б\\\\" ',
  '-1.5e3',
  '{}',
  '[]',
  ' { "a" : [ 1 , "]" , { "b" : [ "}\\\\" , [ ] ] } ] , "c\\"" : { "d" : { "e" : { "f" : null } } } } ',
  '{"__proto__":{"x":1},"a":1,"a":[2]}',
  JSON.stringify({
    chats: { first: Array.from({ length: 9_000 }, (_, n) => ({ n, text: '"\\{['.repeat(n % 7) })) },
  }),
])('reads as usual: %.60s', async (text) => {
  // Strict equality also compares prototypes and undefined keys, which matters for the `__proto__`
  // case.
  expect(await parse(text)).toStrictEqual(JSON.parse(text));
});

test.each([
  '',
  '{',
  '{"a":1,}',
  '{"a" 1}',
  '{a:1}',
  '{"a":1 "b":2}',
  '[1,]',
  '[,1]',
  '[1 2]',
  '[1,,2]',
  '{"a":[}]}',
  '"a',
  '{"a":1}x',
  '[1]]',
])('refuses damaged text: %s', async (text) => {
  await expect(parse(text)).rejects.toThrow(SyntaxError);
});

test('lets other work go on', async () => {
  const text = JSON.stringify({ chats: { first: Array.from({ length: 200_000 }, (_, n) => ({ n })) } });
  let hasWorked = false;
  // Queued before parsing starts, this can run only if the parser gives the event loop a turn
  // before it finishes.
  setImmediate(() => {
    hasWorked = true;
  });
  await parse(text);
  expect(hasWorked).toBe(true);
});
