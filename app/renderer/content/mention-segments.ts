import type { Mention } from '@nadri/api-client';
import { mentionsWithin } from './markdown/mention-markers';

export interface MentionSegment {
  text: string;
  mention: boolean;
  /** The record behind the mention of a channel. */
  entity?: Mention;
}

/** Cuts a text at its mentions. One whose text has changed since, or that overlaps another, is plain text. */
export function splitMentionSegments(
  text: string,
  mentions: readonly Mention[],
  displayNames?: ReadonlyMap<string, string>,
): MentionSegment[] {
  const segments: MentionSegment[] = [];
  let position = 0;
  const isCurrent = (mention: Mention) =>
    text.slice(mention.start, mention.start + mention.length) === (mention.sourceText ?? mention.displayText);
  for (const mention of mentionsWithin(text, mentions.filter(isCurrent))) {
    const end = mention.start + mention.length;
    const covered = text.slice(mention.start, end);
    if (mention.start > position) {
      segments.push({ text: text.slice(position, mention.start), mention: false });
    }
    const currentName = mention.type === 'user' && mention.userId && displayNames?.get(mention.userId);
    segments.push({
      text: currentName ? `@${currentName}` : (mention.displayText ?? covered),
      mention: true,
      ...(mention.type === 'channel' && { entity: mention }),
    });
    position = end;
  }
  if (position < text.length) segments.push({ text: text.slice(position), mention: false });
  return segments;
}
