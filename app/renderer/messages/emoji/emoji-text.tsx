import { Fragment, memo } from 'react';
import { countEmoji, segmentEmojiRuns } from '../../content/emoji/emoji-text';
import { longText } from '../long-text';
import { EmojiGlyph } from './emoji-glyph';
import styles from './emoji-text.module.css';

/** Pictures are slow in large numbers: a text with more emoji is left to the font. */
export const MAX_EMOJI_PICTURES = 500;

export const EmojiText = memo(function EmojiText({ text, large = false }: { text: string; large?: boolean }) {
  if (countEmoji(text, MAX_EMOJI_PICTURES + 1) > MAX_EMOJI_PICTURES) return longText(text);
  const className = large ? `${styles.emoji} ${styles.large}` : styles.emoji;
  return segmentEmojiRuns(text).map((run, index) =>
    run.emoji ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: the runs of a text have no other identity
      <EmojiGlyph key={index} emoji={run.text} label={run.text} className={className} />
    ) : (
      // biome-ignore lint/suspicious/noArrayIndexKey: the runs of a text have no other identity
      <Fragment key={index}>{longText(run.text)}</Fragment>
    ),
  );
});
