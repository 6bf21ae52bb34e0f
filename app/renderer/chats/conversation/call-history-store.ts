import type { MessagePage, MessagesClient } from '@nadri/api-client';
import type { Message } from '../../content/message';
import { readMessagePage } from '../../content/plain-messages';
import { mergeMessages } from './message-pages';

const PAGE_SIZE = 100;
/** For one page: over a slow network a long history takes minutes. */
const PAGE_LIMIT_MS = 10_000;

const isMissing = (error: unknown) => (error as { status?: number }).status === 404;

/** The ended calls of one chat, which a protected history does not hold. */
export class CallHistoryStore {
  private calls: readonly Message[] = [];
  /** All pages have been read once. */
  private isComplete = false;
  /** The service keeps its calls among the messages. */
  private isLegacy = false;

  constructor(
    private readonly chatId: string,
    private readonly client: Pick<MessagesClient, 'getCalls' | 'getMessages'>,
  ) {}

  /** Oldest first. The same list as long as nothing changes. */
  list(): readonly Message[] {
    return this.calls;
  }

  observe(calls: readonly Message[]): void {
    this.calls = mergeMessages(this.calls, calls);
  }

  /** Reads what is new. What had come before a failure stays. */
  async load(): Promise<void> {
    const cursors = new Set<string>();
    let cursor: string | undefined;
    for (;;) {
      const page = await this.readPage(cursor);
      const rows = readMessagePage(page.messages).filter(({ call }) => call?.endedAt);
      const known = new Set(this.calls.map(({ id }) => id));
      const isKnown = rows.length > 0 && rows.every(({ id }) => known.has(id));
      this.observe(rows);
      if (!page.hasMore) {
        this.isComplete = true;
        return;
      }
      if (isKnown && this.isComplete) return;
      cursor = page.nextCursor ?? undefined;
      if (!cursor || cursors.has(cursor)) throw new Error('Не удалось загрузить историю звонков.');
      cursors.add(cursor);
    }
  }

  private async readPage(cursor: string | undefined): Promise<MessagePage> {
    const options = { limit: PAGE_SIZE, signal: AbortSignal.timeout(PAGE_LIMIT_MS) };
    if (!this.isLegacy) {
      try {
        return await this.client.getCalls(this.chatId, { ...options, ...(cursor && { cursor }) });
      } catch (error) {
        if (!isMissing(error)) throw error;
      }
    }
    const page = await this.client.getMessages(this.chatId, {
      ...options,
      ...(cursor && { before: cursor }),
    });
    // Both fail for a chat that is gone.
    this.isLegacy = true;
    return page;
  }
}
