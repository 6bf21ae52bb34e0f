import type { ChatsClient } from '@nadri/api-client';
import type { OutboxItem } from '@nadri/shared/chat/outbox-state';
import type { AccountPart } from '../../core/account-part';
import type { RealtimeClient } from '../../core/realtime-client';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import { Composers } from './composers';
import { Drafts, type DraftsServices } from './drafts';
import type { ComposerServices } from './message-composer';
import { Outbox, type OutboxServices } from './outbox';
import { TypingNotifier } from './typing-notifier';

export interface WritingServices
  extends Omit<DraftsServices, 'api' | 'realtime'>,
    Pick<
      ComposerServices,
      'uploads' | 'uploadPart' | 'messages' | 'newestMessages' | 'refreshChat' | 'partnerOf'
    >,
    Pick<OutboxServices, 'locks' | 'notePartner'> {
  readonly chatsApi: ChatsClient;
  readonly protectedChats: ProtectedChats;
  readonly realtime: Pick<RealtimeClient, 'on' | 'off' | 'typingStart' | 'typingStop'>;
}

const FILES_LOOK_MS = 5_000;

/** The account's composers, drafts and outbox. */
export class Writing implements AccountPart {
  readonly drafts: Drafts;
  readonly outbox: Outbox;
  readonly composers: Composers;
  private readonly typing: TypingNotifier;

  constructor(private readonly services: WritingServices) {
    const { chatsApi, refreshChat, realtime } = services;
    this.typing = new TypingNotifier(realtime);
    this.drafts = new Drafts({ ...services, api: chatsApi });
    this.outbox = new Outbox({
      ...services,
      releaseDraft: (item) => this.drafts.release(item),
      returnToDraft: (item) => this.drafts.returnToDraft(item),
      delivered: (chatId, item) => {
        refreshChat(chatId);
        this.composers.followFirstMessage(item, chatId);
      },
    });
    this.composers = new Composers(
      {
        ...services,
        drafts: this.drafts,
        typing: this.typing,
        enqueue: (item) => this.outbox.enqueue(item),
        cancelPending: (chatId, messageId) => this.outbox.cancelPending(chatId, messageId),
      },
      this.drafts,
    );
  }

  start(): () => void {
    const disconnected = () => this.typing.disconnected();
    this.services.realtime.on('disconnect', disconnected);
    const stops = [this.drafts.start(), this.outbox.start()];
    const timer = setInterval(() => {
      if (this.services.signals.isOnline()) this.composers.lookAtFiles();
    }, FILES_LOOK_MS);
    return () => {
      clearInterval(timer);
      for (const stop of stops) stop();
      this.typing.stop();
      this.services.realtime.off('disconnect', disconnected);
    };
  }

  /** Resolves once nothing that the user has written in these chats waits to be sent. */
  allSent(chatIds: readonly string[]): Promise<void> {
    const { outbox, composers } = this;
    const isWaiting = ({ chatId, state, retryable }: OutboxItem) =>
      !!chatId && chatIds.includes(chatId) && (state === 'waiting' || (state === 'error' && !!retryable));
    return new Promise((resolve) => {
      const look = () => {
        const isSending = chatIds.some((chatId) => composers.isSending(chatId));
        if (isSending || outbox.state.getState().items.some(isWaiting)) return;
        for (const stop of stops) stop();
        resolve();
      };
      const stops = [outbox.state.subscribe(look), composers.state.subscribe(look)];
      look();
    });
  }

  async forget(): Promise<void> {
    await this.drafts.forget();
  }
}
