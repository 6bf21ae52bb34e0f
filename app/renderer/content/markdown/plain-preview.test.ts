/*
 * Each row pairs a message with the single line that plainPreview must give for it, covering
 * markup left open, fenced code, list numbers and signs that stay as typed.
 */
import { expect, test } from 'vitest';
import { plainPreview } from './plain-preview';

test.each([
  ['**жирно** и _косо_, `a_b`, [ссылка](https://x.ru)', 'жирно и косо, a_b, ссылка'],
  ['**жирно', 'жирно'],
  ['```typescript', 'typescript'],
  ['```ts\nconst a = **b;\n```\nвот', 'const a = **b; вот'],
  ['> # Заголовок\n\n- раз\n- два', 'Заголовок раз два'],
  ['3. три\n4. четыре', '3. три 4. четыре'],
  ['2. да\n5. нет', '2. да 5. нет'],
  ['2 ** 3 = 8, a*b, snake_case', '2 ** 3 = 8, a*b, snake_case'],
  ['---', '---'],
])('%s', (text, plain) => expect(plainPreview(text)).toBe(plain));
