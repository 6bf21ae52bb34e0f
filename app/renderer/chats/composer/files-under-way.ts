import type { ChatsClient } from '@nadri/api-client';
import { createStore } from 'zustand/vanilla';
import type { DraftValue } from '../../content/draft-value';
import type { PageSignals } from '../../core/page-signals';
import type { RealtimeClient } from '../../core/realtime-client';
import { subscribeRealtime } from '../../core/realtime-subscription';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import { shareRun } from '../../e2ee/queues';
import { PageRecords, type PageRecordsServices } from '../page-records';
import type { ShownMessages } from './composer-services';
import type { Drafts } from './drafts/drafts';
import { isRetryable, type SeenMessage } from './outbox/outbox-delivery-queue';

/** A message with files or a voice note. */
export interface FilesMessage {
  /** In a plain chat the id that the client gives it. */
  readonly messageId: string;
  readonly chatId: string;
  readonly names: readonly string[];
  readonly isProtected: boolean;
  /** The draft that is its caption. */
  readonly caption?: Caption | undefined;
}

export interface Caption {
  readonly mutationId: string;
  readonly value: DraftValue;
  /** What else the draft had, which doesn't go out. */
  readonly below?: DraftValue | null;
  /** When its page had ended it still was the draft: since then the user may have sent or deleted it there. */
  readonly isDraft?: boolean;
}

export interface FilesRecord extends FilesMessage {
  readonly id: string;
  /** The name of a community's channel, which the list of chats doesn't have. */
  readonly channelName?: string | undefined;
  /** The page that sends it, or looks what became of it. */
  readonly pageId: string;
  /**
   * `left`: by a page that has ended. Its upload may go on by itself.
   * `discarded`: by its user, but it may have arrived.
   */
  readonly state: 'sending' | 'left' | 'discarded' | 'lost';
  /** The user has seen that, but what is stored already still goes out by itself after a restart. */
  readonly hasFailed?: boolean;
}

export interface FilesUnderWayServices extends PageRecordsServices {
  readonly chatsApi: Pick<ChatsClient, 'deleteMessage'>;
  readonly protectedChats: Pick<
    ProtectedChats,
    'unsentMessages' | 'localHistory' | 'cancelPending' | 'action'
  >;
  readonly drafts: Pick<Drafts, 'isDraft' | 'endCaption' | 'putBack'>;
  readonly realtime: Pick<RealtimeClient, 'on' | 'off'>;
  readonly signals: Pick<PageSignals, 'isHidden' | 'isOnline' | 'onReturn'>;
  /** Reads a plain chat's newest messages from the service. */
  newestMessages(chatId: string): Promise<readonly SeenMessage[]>;
  /** With its community's, if the chat is a channel. */
  channelName(chatId: string): string | undefined;
  messages(chatId: string): Pick<ShownMessages, 'showActionError'>;
  refreshChat(chatId: string): void;
}

/**
 * The account's files and voice notes on their way out. Only the page has them until they are stored for their upload, so
 * the device keeps a record of each message: if the application is closed before, the next start tells the user.
 */
export class FilesUnderWay {
  readonly state = createStore(() => ({ records: [] as readonly FilesRecord[] }));
  private readonly stored: PageRecords<FilesRecord>;
  private readonly withdrawals = new Map<string, Promise<unknown>>();

  constructor(private readonly services: FilesUnderWayServices) {
    this.stored = new PageRecords('files', services);
  }

  start(): () => void {
    const { realtime, signals } = this.services;
    const end = this.stored.hold();
    const look = () => {
      // The next look tries again.
      this.takeOver().catch(() => {});
      this.lookAgain(() => true);
    };
    const stops = [subscribeRealtime(realtime, { 'realtime:ready': look }), signals.onReturn(look), end];
    look();
    return () => {
      for (const stop of stops) stop();
    };
  }

  /** What the sign-out cuts off keeps its record: the next sign-in tells the user. */
  signedOut(): void {
    this.stored.signedOut();
  }

  /** Resolves once the device has its record. */
  async begin(message: FilesMessage): Promise<void> {
    const known = this.find(message.messageId);
    if (!known || known.hasFailed) {
      const id = known?.id ?? crypto.randomUUID();
      const channelName = this.services.channelName(message.chatId);
      this.change({ ...message, id, channelName, pageId: this.stored.pageId, state: 'sending' });
    }
    await this.stored.allWritten;
  }

  failed(messageId: string): void {
    const record = this.find(messageId);
    if (record) this.change({ ...record, hasFailed: true });
  }

  /** It is sent, or its user has taken it back. */
  end(messageId: string): void {
    const record = this.find(messageId);
    if (record) this.drop(record);
  }

  /** For what has failed: it may have arrived all the same, or still go out by itself. Its caption is a draft again at once. */
  discard(messageId: string): void {
    const record = this.find(messageId);
    if (!record) return;
    void this.change({ ...record, state: 'discarded' });
    this.lookAgain((one) => one.messageId === messageId);
  }

  /** The same for a text of a plain chat: it has no record yet. */
  discardText(chatId: string, messageId: string): void {
    const record = { id: crypto.randomUUID(), pageId: this.stored.pageId, state: 'sending' } as const;
    this.show({ ...record, chatId, messageId, names: [], isProtected: false });
    this.discard(messageId);
  }

  private find(messageId: string): FilesRecord | undefined {
    return this.state.getState().records.find((one) => one.messageId === messageId);
  }

  isSending(chatId: string): boolean {
    return this.state.getState().records.some((one) => one.chatId === chatId && one.state !== 'lost');
  }

  /** The user knows that they are lost. */
  forgetLost(chatId?: string): void {
    for (const record of this.state.getState().records) {
      if (record.state === 'lost' && (!chatId || record.chatId === chatId)) this.drop(record);
    }
  }

  /** The chat shows these messages. */
  observeAccepted(chatId: string, messages: readonly SeenMessage[]): void {
    for (const record of this.state.getState().records) {
      if (record.chatId !== chatId || record.state === 'sending' || !isAmong(record, messages)) continue;
      const seen = record.state === 'discarded' ? this.look(record) : this.arrived(record);
      seen.catch(() => {});
    }
  }

  /** The user has cancelled what the chat was sending. */
  async cancelled(chatId: string): Promise<void> {
    for (const record of this.state.getState().records) {
      if (record.chatId === chatId) await this.look(record, true).catch(() => {});
    }
    // Another look may have taken them for lost.
    this.forgetLost(chatId);
  }

  /** Something has happened in protected chats: an upload that went on by itself may be out. */
  chatsChanged(): void {
    this.lookAgain(({ isProtected }) => isProtected);
  }

  private lookAgain(isMeant: (record: FilesRecord) => boolean): void {
    // The next event tries again.
    for (const record of this.state.getState().records.filter(isMeant)) this.look(record).catch(() => {});
  }

  // Those of pages that have ended

  private async takeOver(): Promise<void> {
    // Another tab may be on the screen.
    if (this.services.signals.isHidden()) return;
    const taken = (own: FilesRecord) => {
      this.show(own);
      // The next start tries again.
      if (own.state === 'lost') this.returnCaption(own).catch(() => {});
      else this.lookAgain((one) => one === own);
    };
    await this.stored.takeOver(taken, async (record) =>
      record.state === 'sending' ? this.leave(record) : record,
    );
  }

  private async leave({ caption, ...record }: FilesRecord): Promise<FilesRecord> {
    const { chatId, isProtected } = record;
    if (!caption) return { ...record, state: 'left' };
    const isDraft = await this.services.drafts.isDraft(chatId, caption.mutationId, isProtected);
    return { ...record, state: 'left', caption: { ...caption, isDraft } };
  }

  private async look(record: FilesRecord, isCancelled = false): Promise<void> {
    if (record.state === 'discarded') {
      return shareRun(this.withdrawals, record.id, () => this.withdraw(record));
    }
    if (record.state !== 'left') return;
    const { chatId, messageId, isProtected } = record;
    const { protectedChats } = this.services;
    if (isProtected && (await protectedChats.unsentMessages(chatId)).includes(messageId)) {
      const { hasFailed, caption } = record;
      if ((hasFailed || caption?.isDraft) && this.find(messageId) === record) {
        const goingOut = caption && { ...caption, isDraft: false };
        await this.change({ ...record, hasFailed: false, caption: goingOut });
      }
      return this.endCaption(record);
    }
    if (isAmong(record, await this.messages(record))) return this.arrived(record);
    // Another look may have been faster.
    if (this.find(messageId) !== record) return;
    if (record.hasFailed && !isCancelled) return this.drop(record);
    const lost = { ...record, state: 'lost' } as const;
    if (isCancelled) this.hide(record);
    else this.show(lost);
    await this.stored.write(record.id, lost);
    await this.returnCaption(lost);
    if (isCancelled) this.drop(lost);
  }

  private async withdraw(record: FilesRecord): Promise<void> {
    const { chatId } = record;
    // First: the service may be out of reach for long.
    await this.endCaption(record);
    await this.returnCaption(record);
    try {
      await this.takeBack(record);
    } catch (error) {
      if (isRetryable(error, this.services.signals.isOnline())) throw error;
      this.services.messages(chatId).showActionError('Не удалось удалить сообщение', error);
    }
    this.drop(record);
    this.services.refreshChat(chatId);
  }

  private async takeBack(record: FilesRecord): Promise<void> {
    const { chatId, messageId, isProtected } = record;
    const { chatsApi, protectedChats } = this.services;
    if (isProtected) {
      const outcome = await protectedChats.cancelPending(chatId, messageId);
      if (outcome === 'accepted') await protectedChats.action(chatId, 'delete', messageId);
      return;
    }
    const arrived = (await this.messages(record)).find((message) => isAmong(record, [message]));
    if (arrived) await chatsApi.deleteMessage(chatId, arrived.id);
  }

  private async messages({ chatId, isProtected }: FilesRecord): Promise<readonly SeenMessage[]> {
    const { protectedChats, newestMessages } = this.services;
    if (isProtected) {
      return (await protectedChats.localHistory(chatId)).map(({ messageId }) => ({ id: messageId }));
    }
    return newestMessages(chatId).catch((error) => {
      if (isRetryable(error, this.services.signals.isOnline())) throw error;
      return [];
    });
  }

  private async arrived(record: FilesRecord): Promise<void> {
    await this.endCaption(record);
    this.drop(record);
  }

  /** As a draft it could be sent once more. */
  private async endCaption({ chatId, caption }: FilesRecord): Promise<void> {
    if (caption) await this.services.drafts.endCaption(chatId, caption);
  }

  private async returnCaption({ caption, ...record }: FilesRecord): Promise<void> {
    if (!caption || caption.isDraft) return;
    await this.services.drafts.putBack(record.chatId, caption.value);
    if (!this.state.getState().records.some(({ id }) => id === record.id)) return;
    await this.change(record);
  }

  // Records

  private show(record: FilesRecord): void {
    this.state.setState(({ records }) => ({
      records: [...records.filter(({ id }) => id !== record.id), record],
    }));
  }

  private change(record: FilesRecord): Promise<unknown> {
    this.show(record);
    return this.stored.write(record.id, record);
  }

  private hide({ id }: FilesRecord): void {
    this.state.setState(({ records }) => ({ records: records.filter((one) => one.id !== id) }));
  }

  private drop(record: FilesRecord): void {
    this.hide(record);
    void this.stored.write(record.id, null);
  }
}

const isAmong = ({ messageId }: FilesRecord, messages: readonly SeenMessage[]): boolean =>
  messages.some(({ id, clientMessageId }) => id === messageId || clientMessageId === messageId);
