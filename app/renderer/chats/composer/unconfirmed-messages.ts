import type { ChatsClient } from '@nadri/api-client';
import { createStore } from 'zustand/vanilla';
import type { PageSignals } from '../../core/page-signals';
import type { RealtimeClient } from '../../core/realtime-client';
import { subscribeRealtime } from '../../core/realtime-subscription';
import { SingleRuns } from '../../core/single-run';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import type { AccountConversation } from '../conversation/account-conversation';
import { PageRecords, type PageRecordsServices } from '../page-records';
import type { Caption, Drafts } from './drafts/drafts';
import { isRetryable, type SeenMessage } from './outbox/outbox-delivery-queue';

/** A message with files or a voice note. */
export interface FilesMessage {
  /** In a plain chat the id that the client gives it. */
  readonly messageId: string;
  readonly chatId: string;
  readonly names: readonly string[];
  readonly isProtected: boolean;
  readonly caption?: Caption | undefined;
}

/** `hasFailed`: the user has seen the failure, but what is stored already still goes out by itself after a restart. */
type Progress =
  /** Its page has the files. */
  | { readonly state: 'sending'; readonly hasFailed?: boolean }
  /** That page has ended: it goes out by itself, has arrived or is lost. */
  | { readonly state: 'left'; readonly hasFailed?: boolean }
  /** Only its caption is still to be ended. */
  | { readonly state: 'arrived' }
  /** The user is told. */
  | { readonly state: 'lost' }
  /** By its user, but it may have arrived. */
  | { readonly state: 'discarded' };

export type UnconfirmedMessage = FilesMessage &
  Progress & {
    readonly id: string;
    /** The name of a community's channel, which the list of chats doesn't have. */
    readonly channelName?: string | undefined;
    /** The page that sends it, or finds out what became of it. */
    readonly pageId: string;
    /**
     * `isDraft`: the text field had it when its page had ended, or has got it back. Since then the user may have sent or
     * deleted it there.
     */
    readonly caption?: (Caption & { readonly isDraft?: boolean }) | undefined;
  };

export interface UnconfirmedMessagesServices extends PageRecordsServices {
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
  messages(chatId: string): Pick<AccountConversation, 'showActionError'>;
  refreshChat(chatId: string): void;
}

/**
 * The account's files and voice notes on their way out. Only the page has them until they are stored for their upload, so
 * the device keeps a record of each message: if the application is closed before, the next start tells the user. What the
 * user has discarded, also a text, has a record until it is certain that nobody gets it.
 */
export class UnconfirmedMessages {
  readonly state = createStore(() => ({ records: [] as readonly UnconfirmedMessage[] }));
  private readonly stored: PageRecords<UnconfirmedMessage>;
  private readonly steps = new SingleRuns();

  constructor(private readonly services: UnconfirmedMessagesServices) {
    this.stored = new PageRecords('files', services);
  }

  start(): () => void {
    const { realtime, signals } = this.services;
    const end = this.stored.hold();
    const goOn = () => {
      // The next event tries again.
      this.takeOver().catch(() => {});
      for (const { messageId } of this.records) void this.takeStep(messageId);
    };
    const stops = [subscribeRealtime(realtime, { 'realtime:ready': goOn }), signals.onReturn(goOn), end];
    goOn();
    return () => {
      for (const stop of stops) stop();
    };
  }

  /** What the sign-out cuts off keeps its record: the next sign-in tells the user. */
  signedOut(): void {
    this.stored.signedOut();
  }

  private get records(): readonly UnconfirmedMessage[] {
    return this.state.getState().records;
  }

  isSending(chatId: string): boolean {
    return this.records.some((one) => one.chatId === chatId && one.state !== 'lost');
  }

  private find(messageId: string): UnconfirmedMessage | undefined {
    return this.records.find((one) => one.messageId === messageId);
  }

  /** Null ends the record. */
  private set(record: UnconfirmedMessage, next: UnconfirmedMessage | null): void {
    void this.stored.write(record.id, next);
    this.show(record, next);
  }

  private show({ id, messageId }: UnconfirmedMessage, next: UnconfirmedMessage | null): void {
    const others = this.records.filter((one) => one.id !== id);
    this.state.setState({ records: next ? [...others, next] : others });
    void this.takeStep(messageId);
  }

  private change(messageId: string, progress: Partial<Progress> | null): void {
    const record = this.find(messageId);
    if (record) this.set(record, progress && { ...record, ...progress });
  }

  private add(message: FilesMessage, state: 'sending' | 'discarded'): void {
    const id = this.find(message.messageId)?.id ?? crypto.randomUUID();
    const channelName = this.services.channelName(message.chatId);
    const record = { ...message, id, channelName, pageId: this.stored.pageId, state };
    this.set(record, record);
  }

  /** Resolves once the device has its record. */
  async begin(message: FilesMessage): Promise<void> {
    this.add(message, 'sending');
    await this.stored.allWritten;
  }

  failed(messageId: string): void {
    this.change(messageId, { hasFailed: true });
  }

  /** It is sent, or its user has taken it back. */
  end(messageId: string): void {
    this.change(messageId, null);
  }

  /** For what has failed: it may have arrived all the same, or still go out by itself. Its caption is a draft again at once. */
  discard(messageId: string): void {
    this.change(messageId, { state: 'discarded' });
  }

  /** The same for a text of a plain chat, which had no record. */
  discardText(chatId: string, messageId: string): void {
    this.add({ chatId, messageId, names: [], isProtected: false }, 'discarded');
  }

  /** The user knows that they are lost. */
  forgetLost(chatId?: string): void {
    for (const record of this.records) {
      if (record.state === 'lost' && (!chatId || record.chatId === chatId)) this.set(record, null);
    }
  }

  /** The user has cancelled what the chat was sending. */
  async cancelled(chatId: string): Promise<void> {
    for (const record of this.records) {
      if (record.chatId !== chatId || record.state === 'discarded') continue;
      await this.takeStep(record.messageId);
      // Before anybody sees it.
      this.forgetLost(chatId);
    }
  }

  /** The chat shows these messages. */
  observeAccepted(chatId: string, messages: readonly SeenMessage[]): void {
    for (const { messageId, state, ...one } of this.records) {
      if (one.chatId !== chatId || !messages.some(isMessage(messageId))) continue;
      if (state === 'left' || state === 'lost') this.change(messageId, { state: 'arrived' });
      else void this.takeStep(messageId);
    }
  }

  /** Something has happened in protected chats: an upload that went on by itself may be out. */
  chatsChanged(): void {
    for (const { messageId, isProtected, state } of this.records) {
      if (isProtected && state !== 'lost') void this.takeStep(messageId);
    }
  }

  // What becomes of those that their page or their user has given up

  private async takeOver(): Promise<void> {
    // Another tab may be on the screen.
    if (this.services.signals.isHidden()) return;
    await this.stored.takeOver(
      (record) => this.show(record, record),
      async (record) => (record.state === 'sending' ? this.asLeft(record) : record),
    );
  }

  private async asLeft({ caption, ...record }: UnconfirmedMessage): Promise<UnconfirmedMessage> {
    const { chatId, isProtected } = record;
    if (!caption) return { ...record, state: 'left' };
    const isDraft = await this.services.drafts.isDraft(chatId, caption.mutationId, isProtected);
    return { ...record, state: 'left', caption: { ...caption, isDraft } };
  }

  /** Never fails: the next event tries again. */
  private takeStep(messageId: string): Promise<void> {
    const step = async () => {
      // The application may close at any moment, and the next start must know where the caption is.
      if (this.find(messageId)?.caption) await this.stored.allWritten;
      const record = this.find(messageId);
      if (!record) return;
      const next = await this.next(record);
      // A change meanwhile has asked for a step of its own.
      if (next !== record && this.find(messageId) === record) this.set(record, next);
    };
    return this.steps.of(messageId, () => step().catch(() => {})).run();
  }

  /** What the record becomes: the same until something happens, null when all is done. */
  private async next(record: UnconfirmedMessage): Promise<UnconfirmedMessage | null> {
    if (record.state === 'left') return this.findOut(record);
    if (record.state === 'lost') return this.returnCaption(record);
    if (record.state === 'discarded') return this.withdraw(record);
    if (record.state === 'sending') return record;
    await this.endCaption(record);
    return null;
  }

  private async findOut(
    record: Extract<UnconfirmedMessage, { state: 'left' }>,
  ): Promise<UnconfirmedMessage | null> {
    const { chatId, messageId, isProtected, caption, hasFailed } = record;
    const { protectedChats } = this.services;
    if (isProtected && (await protectedChats.unsentMessages(chatId)).includes(messageId)) {
      // The user waits for it again, and would miss it.
      if (hasFailed || caption?.isDraft) {
        return { ...record, hasFailed: false, caption: caption && { ...caption, isDraft: false } };
      }
      await this.endCaption(record);
      return record;
    }
    if (await this.findArrived(record)) return { ...record, state: 'arrived' };
    // The chat has shown it meanwhile.
    if (this.find(messageId) !== record) return record;
    if (hasFailed) return null;
    // If its chat is gone, too, the record keeps the caption.
    const returned = await this.returnCaption(record).catch(() => record);
    return { ...returned, state: 'lost' };
  }

  private async withdraw(record: UnconfirmedMessage): Promise<UnconfirmedMessage | null> {
    // First: the service may be out of reach for long.
    const returned = await this.returnCaption(record);
    if (returned !== record) return returned;
    const { signals, messages, refreshChat } = this.services;
    await this.deleteArrived(record).catch((error) => {
      if (isRetryable(error, signals.isOnline())) throw error;
      messages(record.chatId).showActionError('Не удалось удалить сообщение', error);
    });
    refreshChat(record.chatId);
    return null;
  }

  private async deleteArrived(record: UnconfirmedMessage): Promise<void> {
    const { chatId, messageId, isProtected } = record;
    const { chatsApi, protectedChats } = this.services;
    if (isProtected) {
      const outcome = await protectedChats.cancelPending(chatId, messageId);
      if (outcome === 'accepted') await protectedChats.action(chatId, 'delete', messageId);
      return;
    }
    const arrived = await this.findArrived(record);
    if (arrived) await chatsApi.deleteMessage(chatId, arrived.id);
  }

  private async findArrived({ chatId, messageId, isProtected }: UnconfirmedMessage) {
    const { protectedChats, newestMessages, signals } = this.services;
    const messages: readonly SeenMessage[] = isProtected
      ? (await protectedChats.localHistory(chatId)).map((one) => ({ id: one.messageId }))
      : await newestMessages(chatId).catch((error) => {
          if (isRetryable(error, signals.isOnline())) throw error;
          return [];
        });
    return messages.find(isMessage(messageId));
  }

  /** As a draft it could be sent once more. */
  private async endCaption({ chatId, caption }: UnconfirmedMessage): Promise<void> {
    if (caption) await this.services.drafts.endCaption(chatId, caption);
  }

  /** Unless the text field has it, it gets it back. */
  private async returnCaption(record: UnconfirmedMessage): Promise<UnconfirmedMessage> {
    const { chatId, caption } = record;
    if (!caption || caption.isDraft) return record;
    await this.endCaption(record);
    await this.services.drafts.putBack(chatId, caption.value);
    return { ...record, caption: { ...caption, isDraft: true } };
  }
}

export const isMessage =
  (messageId: string) =>
  ({ id, clientMessageId }: SeenMessage): boolean =>
    id === messageId || clientMessageId === messageId;
