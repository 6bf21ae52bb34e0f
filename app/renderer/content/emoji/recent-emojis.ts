import { guardedLocalStorage } from '../../core/guarded-storage';
import { readStoredJson } from '../../core/stored-json';

const MAX_RECENT = 15;
const QUICK_REACTIONS = 8;

/** Offered until the user has reactions of their own. */
export const defaultQuickReactions = ['👍', '\u2764\ufe0f', '😂', '😮', '😢', '😡', '🔥', '🎉'] as const;

export const recentEmojisKey = (userId: string) => `nadri.recent-emojis.v1.${userId}`;
const recentReactionsKey = (userId: string) => `nadri.recent-reactions.v1.${userId}`;

export function normalizeRecentEmojis(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  const texts = value.filter((one): one is string => typeof one === 'string' && one !== '');
  return [...new Set(texts)].slice(0, MAX_RECENT);
}

/** The emoji an account used last, the newest first. */
class RecentList {
  constructor(private readonly keyOf: (userId: string) => string) {}

  read(userId: string): string[] {
    return normalizeRecentEmojis(readStoredJson(guardedLocalStorage, this.keyOf(userId)));
  }

  record(userId: string, emoji: string): void {
    const recent = normalizeRecentEmojis([emoji, ...this.read(userId)]);
    try {
      localStorage.setItem(this.keyOf(userId), JSON.stringify(recent));
    } catch {
      // The list isn't important enough to report an error.
    }
  }
}

export const recentEmojis = new RecentList(recentEmojisKey);
export const recentReactions = new RecentList(recentReactionsKey);

/** The same for all spellings of one emoji. */
const pictureOf = (emoji: string) => emoji.replaceAll('\ufe0f', '');

/** The emoji as the message already has it, so that one picture isn't counted twice. */
export function reactionSpelling(emoji: string, present: readonly string[]): string {
  if (present.includes(emoji)) return emoji;
  return [...present, ...defaultQuickReactions].find((one) => pictureOf(one) === pictureOf(emoji)) ?? emoji;
}

/** One row of reactions: those used last, then the usual ones. */
export function quickReactionList(recent: readonly string[], usual: readonly string[]): string[] {
  const byPicture = new Map<string, string>();
  for (const emoji of [...recent, ...usual]) {
    const key = pictureOf(emoji);
    if (!byPicture.has(key)) byPicture.set(key, emoji);
  }
  return [...byPicture.values()].slice(0, QUICK_REACTIONS);
}

export function insertEmojiAt(
  text: string,
  emoji: string,
  start: number,
  end: number,
): { text: string; caret: number } {
  return { text: text.slice(0, start) + emoji + text.slice(end), caret: start + emoji.length };
}
