import type { OutboxItem } from '@nadri/shared/chat/outbox-state';
import { createStore } from 'zustand/vanilla';
import type { ComposerState, ComposerTarget } from './composer';
import type { ComposerServices } from './composer-services';
import { type Drafts, personKey } from './drafts/drafts';
import { MessageComposer } from './message-composer';
import type { SeenMessage } from './outbox/outbox-delivery-queue';

const warn = (error: unknown) => console.warn('[composer] a draft stays with its person', error);

/** Whether the end of the page would destroy something in it. */
const hasUnsaved = (state: ComposerState): boolean =>
  (state.text !== '' && !state.draftDurable) ||
  state.sending ||
  state.composerFiles.length > 0 ||
  state.voiceNotes.length > 0;

/** The account's composers: one for each chat or person, kept for as long as the account is signed in. */
export class Composers {
  readonly state = createStore(() => ({ hasUnsaved: false, failedVoiceNotes: 0 }));
  private readonly composers = new Map<string, MessageComposer>();
  /** Opened before the list has said with whom they are. */
  private readonly unknownChats = new Set<string>();

  constructor(
    private readonly services: ComposerServices,
    private readonly drafts: Pick<Drafts, 'moveToChat'>,
  ) {}

  composer(target: ComposerTarget): MessageComposer {
    const key = target.person ? personKey(target.person.userId) : target.chatId;
    const known = this.composers.get(key);
    if (known) return known;
    const composer = new MessageComposer(target, this.services, () => this.takePredecessor(target));
    this.composers.set(key, composer);
    composer.state.subscribe(() => {
      const states = [...this.composers.values()].map(({ state }) => state.getState());
      const failed = states.flatMap(({ voiceNotes }) => voiceNotes.filter(({ error }) => error));
      this.state.setState({ hasUnsaved: states.some(hasUnsaved), failedVoiceNotes: failed.length });
    });
    if (target.chatId) void this.takeOver(target.chatId).catch(warn);
    return composer;
  }

  private takePredecessor({ chatId }: ComposerTarget): MessageComposer | undefined {
    if (!chatId) return undefined;
    const { partnerOf, modes } = this.services;
    const mode = modes.state.getState().chatCryptoModes[chatId];
    if (mode === 'legacy_plain') return undefined;
    const userId = mode && partnerOf(chatId);
    const [key, predecessor] =
      [...this.composers].find(
        ([known, { state }]) =>
          state.getState().openedChatId === chatId || (userId && known === personKey(userId)),
      ) ?? [];
    if (key) this.composers.delete(key);
    return predecessor;
  }

  /** The other person may have created the chat while the user was still writing. */
  private async takeOver(chatId: string): Promise<void> {
    const userId = this.services.partnerOf(chatId);
    if (userId) this.unknownChats.delete(chatId);
    else this.unknownChats.add(chatId);
    if (userId && (await this.keepsSecrets(chatId))) await this.moveToChat(userId, chatId);
  }

  chatsListed(): void {
    for (const chatId of this.unknownChats) void this.takeOver(chatId).catch(warn);
  }

  /** After the first message to a person, what is being written to them moves into the new chat. */
  followFirstMessage({ targetUserId, draftStorage }: OutboxItem, chatId: string): void {
    // A message of an existing plain chat leaves the person's own composer alone.
    if (targetUserId && draftStorage !== 'legacy') void this.follow(targetUserId, chatId).catch(warn);
  }

  private async follow(userId: string, chatId: string): Promise<void> {
    if (await this.keepsSecrets(chatId)) await this.moveToChat(userId, chatId);
    else this.composers.get(personKey(userId))?.openedAs(chatId);
  }

  /** A plain chat's draft is uploaded in clear: what was written for a protected one stays with its person. */
  private async keepsSecrets(chatId: string): Promise<boolean> {
    return (await this.services.modes.cryptoMode(chatId)) !== 'legacy_plain';
  }

  private async moveToChat(userId: string, chatId: string): Promise<void> {
    const key = personKey(userId);
    const composer = this.composers.get(key);
    composer?.openedAs(chatId);
    // One on the screen keeps its text until the chat's composer replaces it there.
    if (composer?.isShown) return;
    await this.drafts.moveToChat(userId, chatId);
    this.composers.delete(key);
  }

  observeAccepted(chatId: string, messages: readonly SeenMessage[]): void {
    this.composers.get(chatId)?.observeAccepted(messages);
  }

  /** Whether chosen files, voice notes or an edit of the chat are not sent yet. */
  isSending(chatId: string): boolean {
    const state = this.composers.get(chatId)?.state.getState();
    return !!state && (state.sending || state.voiceNotes.length > 0);
  }

  /** Whether files, voice notes or edits are on their way in any chat. What has failed waits for the user. */
  get isSendingAnything(): boolean {
    const states = [...this.composers.values()].map(({ state }) => state.getState());
    return states.some(({ sending, voiceNotes }) => sending || voiceNotes.some(({ error }) => !error));
  }

  messageDeleted(chatId: string, messageId: string): void {
    this.composers.get(chatId)?.messageDeleted(messageId);
  }
}
