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
    const known = this.composers.get(key);
    if (known) return known;
    const composer = new MessageComposer(target, this.services);
    this.composers.set(key, composer);
    // The other one may have begun the chat while the user was still writing.
    if (target.chatId) this.followPerson(this.services.partnerOf(target.chatId), target.chatId);
    return composer;
  }

  /** There is a chat with this person now: what was written to them before goes on there, unless the chat is plain. */
  followPerson(userId: string | undefined, chatId: string): void {
    if (!userId) return;
    this.moveToChat(userId, chatId).catch((error) =>
      console.warn('[composer] a draft stays with its person', error),
    );
  }

  private async moveToChat(userId: string, chatId: string): Promise<void> {
    if ((await this.services.modes.cryptoMode(chatId)) === 'legacy_plain') return;
    await this.drafts.moveToChat(userId, chatId);
    const key = personKey(userId);
    this.composers.get(key)?.openedAs(chatId);
    this.composers.delete(key);
  }

  messageDeleted(chatId: string, messageId: string): void {
    this.composers.get(chatId)?.messageDeleted(messageId);
  }
}
