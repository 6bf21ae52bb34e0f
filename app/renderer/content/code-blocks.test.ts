import { expect, test, vi } from 'vitest';
import { detectCodeBlocks, fenceDetectedCode } from './code-blocks';
import { detectLineLanguage } from './code-language';

vi.mock('./code-language', async (original) => {
  const language = await original<typeof import('./code-language')>();
  return { ...language, detectLineLanguage: vi.fn(language.detectLineLanguage) };
});

const families = (text: string) =>
  detectCodeBlocks(text).map((block) => [block.family, text.slice(block.start, block.end)]);

test.each([
  ['javascript', 'const a = 1;'],
  ['javascript', 'function f(a) {\n  const b = a;\n\n  return b + 1;\n}'],
  ['python', 'import os\nimport sys'],
  ['python', 'def f(a):\n    return a + 1'],
  [
    'python',
    'def total(prices):\n    result = 0\n\n    for each in prices:\n        result += each\n    return result',
  ],
  [
    'javascript',
    'function names(people) {\n  const known = people\n    .map((one) => one.name);\n  return known;\n}',
  ],
  ['sql', 'SELECT name FROM users;'],
  ['sql', 'select *\nfrom users'],
  ['json', '{"a": [1, 2]}'],
  ['bash', 'git -C src status'],
  ['html', '<div class="a">\n  <b>x</b><br>\n</div>\n\n<p>y</p>'],
  ['css', '.a { color: red }\n\n#b > a { top: 0; }'],
])('%s between sentences: %s', (family, code) => {
  expect(families(`Вот:\n${code}\nи всё`)).toEqual([[family, code]]);
});

test.each([
  ['one import', 'import os'],
  ['a line that only opens a block', 'if ready:'],
  ['a sentence that introduces a list', 'if you come:\n  - milk\n  - bread'],
  ['a question to a table', 'SELECT name FROM users'],
  ['an empty object', '{}'],
  ['an open bracket', 'const a = [1,'],
  ['an unknown element', '<magic>\n</magic>'],
  ['an element that never closes, and what follows', '<div>\nconst a = 1;'],
  ['a rule without a known property', '.a { magic: 1 }'],
  ['a command without arguments', 'git push'],
  ['fenced code', '~~~\nconst a = 1;\n~~~'],
  ['fenced code in a list', '- ```\nconst a = 1;\n```'],
  ['inline code over several lines', 'see `\nconst a = 1;\n` there'],
  ['fenced code after inline code between three backticks', '```a```\n```\nconst a = 1;\n```'],
  ['prose', 'Привет! Как дела?'],
])('%s is left alone', (_name, text) => {
  expect(fenceDetectedCode(text)).toEqual({ text, mentions: [] });
});

test('fences are longer than what they hold, and name the language', () => {
  expect(fenceDetectedCode('const a: string = "```";').text).toBe(
    '````typescript\nconst a: string = "```";\n````',
  );
  expect(fenceDetectedCode('x\r\nconst a = 1;\r\ny').text).toBe('x\r\n```javascript\nconst a = 1;\n```\r\ny');
});

test('mentions move with the text; those inside code go', () => {
  const text = '@a\nconst at = 1;\n@b';
  const mention = (start: number) => ({ type: 'user' as const, userId: 'u', start, length: 2 });
  const fenced = fenceDetectedCode(text, [mention(0), mention(9), mention(text.length - 2)]);
  expect(fenced.mentions.map(({ start }) => fenced.text.slice(start, start + 2))).toEqual(['@a', '@b']);
});

test.each([
  ['without a table', 'SELECT a\n', 0],
  ['without an end', 'SELECT a FROM t\n', 0],
  ['of both kinds', 'SELECT a FROM t\nSELECT * b\n', 1],
  ['in open brackets', 'const a = (\n', 0],
])('many lines %s are looked at a few times each', (_name, part, found) => {
  vi.mocked(detectLineLanguage).mockClear();
  expect(detectCodeBlocks(part.repeat(2_000))).toHaveLength(found);
  expect(vi.mocked(detectLineLanguage).mock.calls.length).toBeLessThan(20_000);
});
