/*
 * Builds one account's drafts, outbox, unconfirmed messages and composers, and joins them by
 * callbacks. A composer enqueues an item in the outbox; the outbox then releases its draft,
 * returns it to the draft, or reports delivery, which refreshes the chat and informs the
 * composers. `start` must run for the parts to work, and the function it returns undoes it. The
 * waiting methods read the parts' shared state, while `observeAccepted` passes on the messages
 * that a chat shows.
 */
import type { ChatsClient } from '@nadri/api-client';
import type { OutboxItem } from '@nadri/shared/chat/outbox-state';
import type { AccountPart } from '../../core/account-part';
import type { RealtimeClient } from '../../core/realtime-client';
import { until } from '../../core/until';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import type { ComposerServices } from './composer-services';
import { Composers } from './composers';
import { Drafts, type DraftsServices } from './drafts/drafts';
import { Outbox, type OutboxServices } from './outbox/outbox';
import { goesOutAlone, hasMoreToSend, type SeenMessage } from './outbox/outbox-delivery-queue';
import { TypingNotifier } from './typing-notifier';
import { UnconfirmedMessages, type UnconfirmedMessagesServices } from './unconfirmed-messages';

export interface WritingServices
  extends Omit<DraftsServices, 'api' | 'realtime'>,
    Pick<
      ComposerServices,
      'uploads' | 'uploadPart' | 'messages' | 'refreshChat' | 'partnerOf' | 'assertMayWrite'
    >,
    Pick<UnconfirmedMessagesServices, 'newestMessages' | 'channelName'>,
    Pick<OutboxServices, 'locks' | 'notePartner'> {
  readonly chatsApi: ChatsClient;
  readonly protectedChats: ProtectedChats;
  readonly realtime: Pick<RealtimeClient, 'on' | 'off' | 'typingStart' | 'typingStop'>;
}

/** The account's composers, drafts and outbox. */
export class Writing implements AccountPart {
  readonly drafts: Drafts;
  readonly outbox: Outbox;
  readonly unconfirmed: UnconfirmedMessages;
  readonly composers: Composers;
  private readonly typing: TypingNotifier;

  constructor(private readonly services: WritingServices) {
    const { chatsApi, refreshChat, realtime } = services;
    this.typing = new TypingNotifier(realtime);
    // The order matters: `unconfirmed` and `composers` are handed the drafts object itself, so it
    // has to exist before them.
    this.drafts = new Drafts({ ...services, api: chatsApi });
    this.unconfirmed = new UnconfirmedMessages({ ...services, drafts: this.drafts });
    this.outbox = new Outbox({
      ...services,
      releaseDraft: (item) => this.drafts.release(item),
      returnToDraft: (item) => this.drafts.returnToDraft(item),
      discarded: (chatId, messageId) => this.unconfirmed.discardText(chatId, messageId),
      // `composers` is assigned only after the outbox is built. This works because the arrow
      // function looks it up when called, so the outbox must not report a delivery from within its
      // constructor.
      delivered: (chatId, item) => {
        refreshChat(chatId);
        this.composers.followFirstMessage(item, chatId);
      },
    });
    this.composers = new Composers(
      {
        ...services,
        drafts: this.drafts,
        unconfirmed: this.unconfirmed,
        typing: this.typing,
        enqueue: (item) => this.outbox.enqueue(item),
        cancelPending: (chatId) => this.outbox.cancelPending(chatId),
      },
      this.drafts,
    );
  }

  start(): () => void {
    // Kept in a constant because `off` needs the very function that was given to `on`.
    const disconnected = () => this.typing.disconnected();
    this.services.realtime.on('disconnect', disconnected);
    const stops = [this.drafts.start(), this.outbox.start(), this.unconfirmed.start()];
    return () => {
      for (const stop of stops) stop();
      this.typing.stop();
      this.services.realtime.off('disconnect', disconnected);
    };
  }

  /** Resolves once nothing that the user has written in these chats waits to be sent. */
  allSent(chatIds: readonly string[]): Promise<void> {
    const { outbox, composers, unconfirmed } = this;
    // An item without a `chatId` belongs to none of the given chats and is not waited for, nor is
    // one that `goesOutAlone` rejects. With an empty `chatIds` the condition holds at once.
    const isWaiting = (item: OutboxItem) =>
      !!item.chatId && chatIds.includes(item.chatId) && goesOutAlone(item);
    const isSending = (chatId: string) => composers.isSending(chatId) || unconfirmed.isSending(chatId);
    return until(
      () => !chatIds.some(isSending) && !outbox.state.getState().items.some(isWaiting),
      [outbox.state, composers.state, unconfirmed.state],
    );
  }

  /** Like `allSent`, for all chats. What waits for others may do so for ever. */
  async everythingSent(): Promise<void> {
    const { outbox, composers } = this;
    // A failed `hurry` is ignored: the wait below depends on what is left in the outbox, not on
    // this call.
    await outbox.hurry().catch(() => {});
    return until(
      () => !composers.isSendingAnything && !hasMoreToSend(outbox.state.getState().items),
      [outbox.state, composers.state],
    );
  }

  /** The chat shows these messages. */
  observeAccepted(chatId: string, messages: readonly SeenMessage[]): Promise<void> {
    this.composers.observeAccepted(chatId, messages);
    this.unconfirmed.observeAccepted(chatId, messages);
    for (const { id, clientMessageId } of messages) {
      // Pairs the sender's own id with the message's `id`. Messages without a `clientMessageId`
      // have no such pair and are skipped.
      if (clientMessageId) this.services.uploads.acknowledge(clientMessageId, id);
    }
    // The returned promise covers the outbox alone; the calls above are not awaited.
    return this.outbox.observeAccepted(chatId, messages);
  }

  async forget(): Promise<void> {
    // Runs before the first `await`, so `unconfirmed`, which holds these drafts, knows of the
    // sign-out before they are forgotten.
    this.unconfirmed.signedOut();
    await this.drafts.forget();
  }
}
