import type { Mention } from '@nadri/api-client';
import { memo } from 'react';
import { countEmoji, isEmojiOnlyText, segmentEmojiRuns } from '../content/emoji/emoji-text';
import { type MentionSegment, splitMentionSegments } from '../content/mention-segments';
import { EmojiGlyph } from './emoji/emoji-glyph';
import styles from './message-text.module.css';

/** Offered first in a message's quick reactions. */
export const defaultQuickReactions = ['👍', '\u2764\ufe0f', '😂', '😮', '😢', '😡', '🔥', '🎉'] as const;

export const OPEN_COMMUNITY_CHANNEL = 'nadri:open-community-channel';

/** Pictures are slow in large numbers: a text with more emoji is left to the font. */
export const MAX_EMOJI_PICTURES = 500;

export const EmojiText = memo(function EmojiText({ text, large = false }: { text: string; large?: boolean }) {
  if (countEmoji(text, MAX_EMOJI_PICTURES + 1) > MAX_EMOJI_PICTURES) return text;
  const className = large ? `${styles.emoji} ${styles.large}` : styles.emoji;
  return segmentEmojiRuns(text).map((run, index) =>
    run.emoji ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: the runs of a text have no other identity
      <EmojiGlyph key={index} emoji={run.text} label={run.text} className={className} />
    ) : (
      run.text
    ),
  );
});

interface MentionTextProps {
  text: string;
  mentions?: readonly Mention[];
  /** Current names by user id. */
  displayNames?: ReadonlyMap<string, string>;
}

/** A plain message text with its mentions as chips. */
export const MentionText = memo(function MentionText({ text, mentions, displayNames }: MentionTextProps) {
  if (!mentions?.length) return <EmojiText text={text} large={isEmojiOnlyText(text)} />;
  return splitMentionSegments(text, mentions, displayNames).map((segment, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the segments of a text have no other identity
    <Segment key={index} segment={segment} />
  ));
});

function Segment({ segment: { text, mention, entity } }: { segment: MentionSegment }) {
  const content = <EmojiText text={text} />;
  if (!mention) return content;
  const channelId = entity?.channelId;
  if (!channelId) return <span className={styles.chip}>{content}</span>;
  const open = () => window.dispatchEvent(new CustomEvent(OPEN_COMMUNITY_CHANNEL, { detail: { channelId } }));
  return (
    <button type="button" className={styles.chip} onClick={open}>
      {content}
    </button>
  );
}
