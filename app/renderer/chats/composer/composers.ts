import type { OutboxItem } from '@nadri/shared/chat/outbox-state';
import type { ComposerTarget } from './composer';
import { type Drafts, personKey } from './drafts';
import { type ComposerServices, MessageComposer } from './message-composer';

/** The account's composers: one for each chat or person, kept for as long as the account is signed in. */
export class Composers {
  private readonly composers = new Map<string, MessageComposer>();

  constructor(
    private readonly services: ComposerServices,
    private readonly drafts: Pick<Drafts, 'moveToChat'>,
  ) {}

  composer(target: ComposerTarget): MessageComposer {
    const key = target.person ? personKey(target.person.userId) : target.chatId;
    const composer = this.composers.get(key) ?? new MessageComposer(target, this.services);
    this.composers.set(key, composer);
    return composer;
  }

  /** A first message has arrived in the chat that was made for it: what is written to that person goes on there. */
  async followFirstMessage({ targetUserId }: OutboxItem, chatId: string): Promise<void> {
    if (!targetUserId) return;
    await this.drafts.moveToChat(targetUserId, chatId);
    const key = personKey(targetUserId);
    this.composers.get(key)?.openedAs(chatId);
    this.composers.delete(key);
  }
}
