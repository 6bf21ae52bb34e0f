import { ApiError, type Chat, type ChatsClient } from '@nadri/api-client';
import type { AccountPart } from '../core/account-part';
import { beforeClosing } from '../core/closing';
import { LatestValueQueue } from './latest-value-queue';

const ALL = 'all:';
/** Somebody may write many messages a second to somebody who reads them all. */
const PAUSE_MS = 1_000;

interface ReadReceiptServices {
  readonly chatsApi: Pick<ChatsClient, 'markChatAsRead'>;
  readonly list: {
    find(chatId: string): Chat | undefined;
    setRead(chatId: string): void;
    refresh(): Promise<void>;
  };
}

/** Reports to the service what the user has read, and clears the chat's badge. */
export class ReadReceipts implements AccountPart {
  private readonly queue = new LatestValueQueue<string>();
  private readonly sentAt = new Map<string, number>();
  private readonly sending = new Set<Promise<void>>();
  /** The last message read in each chat while the service was out of reach. */
  private readonly unsent = new Map<string, string>();
  private readonly skipPause = new AbortController();

  constructor(private readonly services: ReadReceiptServices) {}

  start(): () => void {
    return beforeClosing(async () => {
      this.skipPause.abort();
      await Promise.allSettled(this.sending);
    });
  }

  /**
   * With `isAll`, everything in the chat is read; with `isRestUnread`, there is more than the user can see yet. Never fails:
   * the next look at the chat sends it again, or `resend`. Returns whether the service has it.
   */
  async mark(chatId: string, id: string, isAll: boolean, isRestUnread = false): Promise<boolean> {
    const { chatsApi, list } = this.services;
    const unread = list.find(chatId)?.unreadCount ?? 0;
    let isSent = false;
    const sending = this.queue.enqueue(chatId, isAll ? ALL + id : id, async (value) => {
      await this.pause((this.sentAt.get(chatId) ?? Number.NEGATIVE_INFINITY) + PAUSE_MS - performance.now());
      this.sentAt.set(chatId, performance.now());
      await chatsApi.markChatAsRead(chatId, value.startsWith(ALL) ? undefined : value);
      isSent = true;
      this.unsent.delete(chatId);
    });
    this.sending.add(sending);
    try {
      await sending;
    } catch (error) {
      // With everything, what came later would be read, too.
      if (!isAll && !(error instanceof ApiError && error.status < 500)) this.unsent.set(chatId, id);
      return false;
    } finally {
      this.sending.delete(sending);
    }
    if (isRestUnread) {
      if (isSent) void list.refresh();
      return true;
    }
    const current = list.find(chatId)?.unreadCount ?? 0;
    // Something new came while the receipt was on its way: only the service knows how much.
    if (current > unread) void list.refresh();
    // Also without a badge: a list that was asked for before the receipt may still bring one.
    else list.setRead(chatId);
    return true;
  }

  /** What was read without a connection, in chats that the user has left since. */
  async resend(): Promise<void> {
    const unsent = [...this.unsent];
    this.unsent.clear();
    await Promise.all(unsent.map(([chatId, id]) => this.mark(chatId, id, false, true)));
  }

  private async pause(time: number): Promise<void> {
    const { signal } = this.skipPause;
    if (time <= 0 || signal.aborted) return;
    await new Promise<void>((resolve) => {
      const end = () => {
        clearTimeout(timer);
        signal.removeEventListener('abort', end);
        resolve();
      };
      const timer = setTimeout(end, time);
      signal.addEventListener('abort', end);
    });
  }
}
