/**
 * Splits text into single emoji and the stretches between them, so "ab🔥🔥c" gives four runs.
 * Splitting by grapheme keeps an emoji of several code points whole.
 */
export interface EmojiRun {
  text: string;
  /** True for a run that is exactly one emoji. */
  emoji: boolean;
}

const graphemes = new Intl.Segmenter(undefined, { granularity: 'grapheme' });
const EMOJI = /[\p{Extended_Pictographic}\p{Regional_Indicator}\p{Emoji_Modifier}]|\u20e3/u;

export function segmentEmojiRuns(text: string): EmojiRun[] {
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
  const runs = segmentEmojiRuns(text);
  // Blank text between emoji is allowed, but a text without an emoji gives false.
  return runs.some((run) => run.emoji) && runs.every((run) => run.emoji || !run.text.trim());
}
