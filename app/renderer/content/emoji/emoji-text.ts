export interface EmojiRun {
  text: string;
  /** True for a run that is exactly one emoji. */
  emoji: boolean;
}

const graphemes = new Intl.Segmenter(undefined, { granularity: 'grapheme' });
const EMOJI = /[\p{Extended_Pictographic}\p{Regional_Indicator}\p{Emoji_Modifier}]|\u20e3/u;
const EMOJI_ALL = new RegExp(EMOJI, 'gu');

export function segmentEmojiRuns(text: string): EmojiRun[] {
  if (text && !EMOJI.test(text)) return [{ text, emoji: false }];
  const runs: EmojiRun[] = [];
  for (const { segment } of graphemes.segment(text)) {
    const emoji = EMOJI.test(segment);
    const previous = runs.at(-1);
    if (emoji || !previous || previous.emoji) runs.push({ text: segment, emoji });
    else previous.text += segment;
  }
  return runs;
}

export function isEmojiOnlyText(text: string): boolean {
  // Most texts begin with a letter.
  if (/^\s*\p{Letter}/u.test(text)) return false;
  const runs = segmentEmojiRuns(text);
  return runs.some((run) => run.emoji) && runs.every((run) => run.emoji || !run.text.trim());
}

/** How many emoji a text holds; counting ends at `limit`. */
export function countEmoji(text: string, limit: number): number {
  let count = 0;
  for (const _ of text.matchAll(EMOJI_ALL)) {
    count += 1;
    if (count >= limit) break;
  }
  return count;
}
