/*
 * Checks that `longCode` loses no text and leaves emojis whole when it cuts, yet still limits each
 * piece when a single sign never ends.
 */
import type { ReactElement } from 'react';
import { expect, test } from 'vitest';
import { longCode } from './long-text';

const pieces = (text: string) =>
  (longCode(text) as ReactElement<{ children: string }>[]).map(({ props }) => props.children);

test('hundreds of emojis in a row stay whole', () => {
  const segmenter = new Intl.Segmenter('ru');
  const emojis = (text: string) => Array.from(segmenter.segment(text), ({ segment }) => segment);
  // Zero to three letters in front move the cut to another part of each emoji.
  for (const start of ['', 'а', 'аб', 'абв']) {
    for (const emoji of ['👩‍❤️‍💋‍👨', '🧑🏽‍🚀', '🇵🇹', '❤️‍🔥', '👨‍👩‍👧‍👦🇷🇺']) {
      const text = start + emoji.repeat(900);
      expect(pieces(text).join('')).toBe(text);
      expect(pieces(text).flatMap(emojis)).toEqual(emojis(text));
    }
  }
});

test('one endless emoji is still taken apart, and so are fifty thousand flags', () => {
  for (const text of ['👩‍'.repeat(50_000), '🇵🇹'.repeat(50_000), 'е\u0301'.repeat(50_000)]) {
    // A piece has at most 500 + 20 + 1 signs, and `length` counts two for an emoji: 1,042.
    expect(Math.max(...pieces(text).map(({ length }) => length))).toBeLessThan(1_100);
  }
});
