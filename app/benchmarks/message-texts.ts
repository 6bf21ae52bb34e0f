/**
 * Prints how long the worst texts we know of keep the page busy, in milliseconds. Each has the greatest length that a
 * message may have. Run it with `npx tsx app/benchmarks/message-texts.ts`.
 */
import { detectCodeBlocks } from '../renderer/content/code-blocks';
import { firstPreviewUrl } from '../renderer/content/first-preview-url';
import { parseMessageMarkdownSource } from '../renderer/content/markdown/reader';

/**
 * Counted in UTF-16 units, the way a string's length counts: an emoji takes two.
 */
const LENGTH = 100_000;
/**
 * The number of repeats is rounded up and the surplus cut off, so any part gives exactly LENGTH
 * units. For '_*a', 33,334 repeats make 100,002 units, of which the last two go.
 */
const filled = (part: string) => part.repeat(Math.ceil(LENGTH / part.length)).slice(0, LENGTH);

const parts = [
  'Обычный текст с **нажимом**, `кодом` и https://example.org/a_b.\n\n',
  ...[
    '>',
    '> ',
    '1. ',
    '- a\n',
    '  - a\n',
    '_*a',
    '**a** ',
    '~a',
    '`a ``b ',
    '[',
    '[a](b',
    '![',
    '<',
    '<!--\n',
    '&',
  ],
  ...[
    'https://',
    'www.',
    'a@a.',
    'https://a/(',
    'https://a)',
    ')',
    '[a]: <',
    '> [a]:b\n',
    '|a',
    '```\n',
    'a\n',
    '😀',
  ],
  ...['SELECT a FROM\n', 'SELECT * a\n', '<a\n', 'const a = (\n', '{"a":1}\n', '/**/x\n'],
];

const tasks = {
  reading: (text: string) => parseMessageMarkdownSource(text),
  'preview of plain text': (text: string) => firstPreviewUrl(text),
  'code detection': (text: string) => detectCodeBlocks(text),
};

for (const [name, task] of Object.entries(tasks)) {
  // Warms the task up, so that the first measured text does not also pay for the engine's first
  // compilation. The round number makes each of these texts different.
  for (let round = 0; round < 50; round += 1) task(`${parts[0]}${round}`);
  const times = parts.map((part) => {
    const text = `https://a.test/${filled(part)}`;
    const start = performance.now();
    task(text);
    return { part: JSON.stringify(part), time: performance.now() - start };
  });
  // Puts the slowest first, since just the first six are printed for each task.
  times.sort((one, other) => other.time - one.time);
  console.log(`\n${name}`);
  for (const { part, time } of times.slice(0, 6)) console.log(`${time.toFixed(0).padStart(6)}  ${part}`);
}
