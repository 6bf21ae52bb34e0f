/*
 * Draws a plain text with its mentions as chips, split into segments that are drawn one by one. A
 * click on a channel chip doesn't navigate by itself but sends an event on `window`, so whoever
 * opens channels has to listen there.
 */
import type { Mention } from '@nadri/api-client';
import { memo } from 'react';
import { isEmojiOnlyText } from '../content/emoji/emoji-text';
import { type MentionSegment, splitMentionSegments } from '../content/mention-segments';
import { EmojiText } from './emoji/emoji-text';
import styles from './mention-text.module.css';

export const OPEN_COMMUNITY_CHANNEL = 'nadri:open-community-channel';

interface MentionTextProps {
  text: string;
  mentions?: readonly Mention[];
  /** Current names by user id. */
  displayNames?: ReadonlyMap<string, string>;
}

/** A plain message text with its mentions as chips. */
export const MentionText = memo(function MentionText({ text, mentions, displayNames }: MentionTextProps) {
  // Only a text without mentions can have large emoji; segments are drawn at the usual size.
  if (!mentions?.length) return <EmojiText text={text} large={isEmojiOnlyText(text)} />;
  return splitMentionSegments(text, mentions, displayNames).map((segment, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the segments of a text have no other identity
    <Segment key={index} segment={segment} />
  ));
});

/**
 * Text outside mentions stays bare, and a mention becomes a button only when its entity has a
 * channel id. Other mentions are spans that do nothing on a click.
 */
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
