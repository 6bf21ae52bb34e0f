import { isPlainRecord } from '@nadri/shared/values';

const keyOf = (userId: string) => `nadri:read-positions:v1:${userId}`;

/**
 * How far others have read the account's protected chats. The service reports it only once, in an event, so it has to
 * outlive a restart.
 */
export class ReadByOthers {
  private readonly times = new Map<string, string>();

  constructor(
    private readonly storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>,
    private readonly userId: string,
  ) {
    try {
      const stored: unknown = JSON.parse(storage.getItem(keyOf(userId)) ?? '{}');
      for (const [chatId, time] of Object.entries(isPlainRecord(stored) ? stored : {})) {
        if (typeof time === 'string') this.times.set(chatId, time);
      }
    } catch {
      // Marks only say "sent" until somebody reads the chat again.
    }
  }

  /** An empty text when nothing is known. */
  get(chatId: string): string {
    return this.times.get(chatId) ?? '';
  }

  raise(chatId: string, time: string): void {
    if (time <= this.get(chatId)) return;
    this.times.set(chatId, time);
    try {
      this.storage.setItem(keyOf(this.userId), JSON.stringify(Object.fromEntries(this.times)));
    } catch {
      // As above.
    }
  }

  forget(): void {
    this.times.clear();
    this.storage.removeItem(keyOf(this.userId));
  }
}
