import type { ChatCryptoMode } from '@nadri/api-client';

/**
 * What this device has once seen of the account's chats, so that the service can't take it back after a restart. It
 * stays after a sign-out and when a chat is lost: either may end at the service's word. Each fact has a key of its own,
 * since several tabs write at the same time.
 */
export class SeenChats {
  constructor(
    private readonly storage: Pick<Storage, 'getItem' | 'setItem'>,
    private readonly userId: string,
  ) {}

  /** How the chat was protected last; undefined when it was never seen as protected. */
  protection(chatId: string): ChatCryptoMode | undefined {
    return this.read('protection', chatId) as ChatCryptoMode | undefined;
  }

  noteProtection(chatId: string, mode: ChatCryptoMode): void {
    if (this.protection(chatId) !== mode) this.write('protection', chatId, mode);
  }

  private key(fact: string, chatId: string): string {
    return `nadri:chat-${fact}:v1:${this.userId}:${chatId}`;
  }

  private read(fact: string, chatId: string): string | undefined {
    try {
      return this.storage.getItem(this.key(fact, chatId)) ?? undefined;
    } catch {
      return undefined;
    }
  }

  private write(fact: string, chatId: string, value: string): void {
    try {
      this.storage.setItem(this.key(fact, chatId), value);
    } catch {
      // Without room the page knows it only until it ends.
    }
  }
}
