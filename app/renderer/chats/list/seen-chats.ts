import type { ChatCryptoMode } from '@nadri/api-client';

/**
 * What this device has once seen of the account's chats, so that the service can't take it back after a restart. It
 * stays after a sign-out and when a chat is lost: either may end at the service's word. Each fact has a key of its own,
 * since several tabs write at the same time.
 */
export class SeenChats {
  private readonly partners = new Map<string, string>();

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

  /** The other person of a chat of two: whoever was named first. Empty for what was listed as a group before. */
  partner(chatId: string): string | undefined {
    return this.partners.get(chatId) ?? this.read('partner', chatId);
  }

  notePartner(chatId: string, userId: string): void {
    if (this.partners.has(chatId)) return;
    const first = this.read('partner', chatId);
    if (first === undefined) this.write('partner', chatId, userId);
    this.partners.set(chatId, first ?? userId);
  }

  /** What is written there has shown that it is somebody else. */
  correctPartner(chatId: string, userId: string): void {
    this.write('partner', chatId, userId);
    this.partners.set(chatId, userId);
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
