import type { ChatCryptoMode } from '@nadri/api-client';

/**
 * How this device has once seen the account's chats protected, so that the service can't take it back after a restart. It
 * stays after a sign-out and when a chat is lost: either may end at the service's word. Each chat has a key of its own,
 * since several tabs write at the same time.
 */
export class SeenChats {
  constructor(
    private readonly storage: Pick<Storage, 'getItem' | 'setItem'>,
    private readonly userId: string,
  ) {}

  /** How the chat was protected last; undefined when it was never seen as protected. */
  protection(chatId: string): ChatCryptoMode | undefined {
    try {
      return (this.storage.getItem(this.key(chatId)) as ChatCryptoMode | null) ?? undefined;
    } catch {
      return undefined;
    }
  }

  noteProtection(chatId: string, mode: ChatCryptoMode): void {
    if (this.protection(chatId) === mode) return;
    try {
      this.storage.setItem(this.key(chatId), mode);
    } catch {
      // Without room the page knows it only until it ends.
    }
  }

  private key(chatId: string): string {
    return `nadri:chat-protection:v1:${this.userId}:${chatId}`;
  }
}
