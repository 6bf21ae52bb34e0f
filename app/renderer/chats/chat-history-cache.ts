export const chatHistoryCacheLimits = {
  maxChats: 12,
  maxMessagesPerChat: 500,
  ttlMs: 30 * 60 * 1000,
} as const;

export interface CachedConversation {
  /** Somebody looks at it, or will read there what has failed. */
  readonly isInUse: boolean;
  /** Keeps the newest messages only. */
  trim(count: number): void;
}

interface Entry<Item> {
  item: Item;
  usedAt: number;
}

/** Decides how long conversations keep their messages. One that is in use stays whole. */
export class ChatHistoryCache<Item extends CachedConversation> {
  /** The last used at the end. */
  private readonly entries = new Map<string, Entry<Item>>();

  constructor(
    private readonly create: (chatId: string) => Item,
    private readonly now: () => number,
  ) {}

  /** The conversation if it is remembered; this doesn't count as using it. */
  peek(chatId: string): Item | undefined {
    return this.entries.get(chatId)?.item;
  }

  get(chatId: string): Item {
    const known = this.entries.get(chatId);
    const isOver = known && !known.item.isInUse && this.now() - known.usedAt >= chatHistoryCacheLimits.ttlMs;
    const item = known && !isOver ? known.item : this.create(chatId);
    this.entries.delete(chatId);
    this.entries.set(chatId, { item, usedAt: this.now() });
    if (!known) this.tidy();
    return item;
  }

  values(): Item[] {
    return [...this.entries.values()].map(({ item }) => item);
  }

  delete(chatId: string): void {
    this.entries.delete(chatId);
  }

  /** Lets go of what has not been used for long, and of what is too much. Call it now and then. */
  tidy(): void {
    const { maxChats, maxMessagesPerChat, ttlMs } = chatHistoryCacheLimits;
    const latest = [...this.entries.keys()].at(-1);
    for (const [chatId, entry] of this.entries) {
      if (entry.item.isInUse) entry.usedAt = this.now();
      if (entry.item.isInUse || chatId === latest) continue;
      if (this.entries.size > maxChats || this.now() - entry.usedAt >= ttlMs) this.entries.delete(chatId);
      else entry.item.trim(maxMessagesPerChat);
    }
  }
}
