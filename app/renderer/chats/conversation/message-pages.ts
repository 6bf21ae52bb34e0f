import { isSameMessage, type Message } from '../../content/message';
import type { HistoryGap } from './conversation';

export interface LoadedMessages {
  messages: readonly Message[];
  gaps: readonly HistoryGap[];
}

const byTime = (first: Message, second: Message): number => {
  if (first.createdAt !== second.createdAt) return first.createdAt < second.createdAt ? -1 : 1;
  return first.id < second.id ? -1 : Number(first.id > second.id);
};

const keysOf = ({ id, clientMessageId }: Message) => [id, clientMessageId].filter((key) => key !== undefined);

/**
 * Both lists in one, by time. A message that both have takes the fields of `added`; it stays the same object when that
 * changes nothing, and so does the list.
 */
export function mergeMessages(loaded: readonly Message[], added: readonly Message[]): readonly Message[] {
  const places = new Map<string, number>();
  for (const [place, message] of loaded.entries()) {
    for (const key of keysOf(message)) places.set(key, place);
  }
  const merged = loaded.slice();
  let isChanged = false;
  for (const message of added) {
    const place = keysOf(message)
      .map((key) => places.get(key))
      .find((found) => found !== undefined);
    const known = place === undefined ? undefined : merged[place];
    if (place === undefined || !known) {
      for (const key of keysOf(message)) places.set(key, merged.length);
      merged.push(message);
      isChanged = true;
      continue;
    }
    const next = { ...known, ...message };
    if (isSameMessage(known, next)) continue;
    merged[place] = next;
    isChanged = true;
  }
  return isChanged ? merged.sort(byTime) : loaded;
}

interface Range {
  oldest: string;
  newest: string;
}

/** Null without messages. */
export function rangeOf(messages: readonly Message[]): Range | null {
  let range: Range | null = null;
  for (const { createdAt } of messages) {
    range ??= { oldest: createdAt, newest: createdAt };
    if (createdAt < range.oldest) range.oldest = createdAt;
    if (createdAt > range.newest) range.newest = createdAt;
  }
  return range;
}

/** What remains of the gaps once a page without holes is there. */
export function closeGaps(gaps: readonly HistoryGap[], page: Range): readonly HistoryGap[] {
  const isApart = ({ before, until }: HistoryGap) => page.newest <= until || page.oldest >= before;
  if (gaps.every(isApart)) return gaps;
  return gaps.flatMap((gap) => {
    if (isApart(gap)) return [gap];
    const rest: HistoryGap[] = [];
    if (page.oldest > gap.until) rest.push({ before: page.oldest, until: gap.until });
    if (page.newest < gap.before) rest.push({ before: gap.before, until: page.newest });
    return rest;
  });
}

/** Adds a page from anywhere in the history, and a gap where it does not touch what is loaded. */
export function mergeMessagePage(
  { messages, gaps }: LoadedMessages,
  page: readonly Message[],
): LoadedMessages {
  const loaded = rangeOf(messages);
  const added = rangeOf(page);
  const merged = mergeMessages(messages, page);
  if (!loaded || !added) return { messages: merged, gaps };
  const left = closeGaps(gaps, added);
  if (added.newest < loaded.oldest) {
    return { messages: merged, gaps: [...left, { before: loaded.oldest, until: added.newest }] };
  }
  if (added.oldest > loaded.newest) {
    return { messages: merged, gaps: [...left, { before: added.oldest, until: loaded.newest }] };
  }
  return { messages: merged, gaps: left };
}
