import type { ChatsClient } from '@nadri/api-client';
import { MAX_MESSAGE_LENGTH, type OutboxItem } from '@nadri/shared/chat/outbox-state';
import { isDiskFull } from '@nadri/shared/full-disk';
import { createStore } from 'zustand/vanilla';
import { canonicalJson, type DraftValue, emptyDraftValue } from '../../content/draft-value';
import { firstPreviewUrl } from '../../content/first-preview-url';
import { markdownOfPlainText } from '../../content/markdown/writer';
import { rebaseMentions } from '../../content/mention-typing';
import type { Message } from '../../content/message';
import { serverNow } from '../../core/server-clock';
import {
  alreadySentText,
  draftConflictText,
  mentionsUnavailableText,
  userErrorMessage,
  withoutPromise,
} from '../../core/user-error-message';
import type { CancelOutcome } from '../../e2ee/actions';
import { AttachmentSender, type AttachmentServices, pickFiles } from './attachment-batch';
import { type ComposedText, composeText } from './composed-text';
import {
  type Caret,
  type Composer,
  type ComposerState,
  type ComposerTarget,
  emptyComposer,
  type VoiceNote,
} from './composer';
import { type DraftStore, withTextBelow } from './draft-store';
import { type ChatModes, type DraftFollower, type Drafts, editKey, personKey } from './drafts';
import { type EditableMessages, type EditServices, editMessage } from './edit-message';
import type { FilesUnderWay } from './files-under-way';
import type { SeenMessage } from './outbox-delivery-queue';
import type { TypingNotifier } from './typing-notifier';
import { UnsentVoiceNotes, type VoiceNoteServices } from './unsent-voice-notes';

const CANCEL_AGAIN_MS = 250;
/** Whoever presses Enter again for an edit may do so just after it was saved: the draft must not go out then. */
const PRESSED_AGAIN_MS = 500;

const textTooLongText = `Текст слишком длинный: в одном сообщении помещается ${MAX_MESSAGE_LENGTH.toLocaleString('ru')} знаков.`;
const notSavedText = 'Не удалось сохранить изменения';
const textNeededText = 'Текст можно очистить только у сообщения с вложением';

/** What a composer does to the messages that are shown. */
export interface ShownMessages extends EditableMessages {
  /** Undefined while the message isn't loaded. */
  find(messageId: string): Message | undefined;
  /** Scrolls to an own message that was just added. */
  scrollToLatest(messageId: string): void;
  /** The user takes back what is on its way, so nothing will have failed. */
  noteCancellation(): void;
  /** Resolves once a protected chat shows what this device has just sent. */
  readStored(): Promise<void>;
  /** Shows a message of a plain chat as the service has returned it. */
  showSent(answer: { messageId: string }): void;
  /** Tells of a failure above the text field. */
  showActionError(title: string, error: unknown): void;
}

export interface ComposerServices extends AttachmentServices, VoiceNoteServices, EditServices {
  readonly chatsApi: Pick<ChatsClient, 'editMessage' | 'uploadAttachment' | 'sendMessage'>;
  readonly protectedChats: AttachmentServices['protectedChats'] & EditServices['protectedChats'];
  readonly modes: ChatModes;
  readonly files: Pick<FilesUnderWay, 'begin' | 'failed' | 'end' | 'cancelled' | 'forgetLost'>;
  readonly drafts: Pick<Drafts, 'store' | 'open' | 'follow' | 'show' | 'returnCaption'>;
  readonly typing: Pick<TypingNotifier, 'activity' | 'stop'>;
  enqueue(item: OutboxItem): Promise<unknown>;
  cancelPending(chatId: string, messageId?: string): Promise<CancelOutcome>;
  messages(chatId: string): ShownMessages;
  /** The other person in a direct chat. */
  partnerOf(chatId: string): string | undefined;
}

type Written = Pick<ComposerState, 'text' | 'contentFormat' | 'mentions' | 'dismissedPreviewUrls' | 'reply'>;

const NOTHING_WRITTEN: Written = {
  text: '',
  contentFormat: 'markdown',
  mentions: [],
  dismissedPreviewUrls: [],
  reply: null,
};

interface Edit {
  /** As it was before the edit or after the last save. */
  message: Message;
  written: Written;
  isSaving: boolean;
}

function writtenOf(draft: DraftValue): Written {
  const { replyToMessageId, replyQuote, partnerId: _, editedMessage: __, ...value } = draft;
  const reply = replyToMessageId && replyQuote ? { messageId: replyToMessageId, quote: replyQuote } : null;
  return { ...value, reply };
}

function draftOf({ reply, mentions, dismissedPreviewUrls, text, contentFormat }: Written): DraftValue {
  return {
    text,
    contentFormat,
    mentions: [...mentions],
    dismissedPreviewUrls: [...dismissedPreviewUrls],
    ...(reply && { replyToMessageId: reply.messageId, replyQuote: reply.quote }),
  };
}

function writtenIn({ text, contentFormat, linkPreviewDisabled, mentions = [] }: Message): Written {
  const url = linkPreviewDisabled ? firstPreviewUrl(text ?? '', contentFormat) : null;
  return {
    text: text ?? '',
    contentFormat,
    mentions: mentions.map(({ displayText: _, sourceText: __, ...mention }) => mention),
    dismissedPreviewUrls: url ? [url] : [],
    reply: null,
  };
}

/** The composer of a chat or person. */
export class MessageComposer implements Composer, DraftFollower {
  readonly state = createStore<ComposerState>(() => emptyComposer);
  private readonly key: string;
  private readonly attachments: AttachmentSender;
  private readonly voice: UnsentVoiceNotes | null;
  private edit: Edit | null = null;
  /** Nothing was done here since the chat was opened: an interrupted edit may still come into the field. */
  private isUntouched = true;
  /** Edits reach the service in the order in which they were made. */
  private lastSave: Promise<unknown> = Promise.resolve();
  /** When the draft came back after an edit, on the monotonic clock, unless something was typed since. */
  private savedAt = Number.NEGATIVE_INFINITY;
  private hasStore = false;
  /** The draft being sent: the device still stores it, but it must not return to the text field. */
  private outgoingDraft: string | null = null;
  /** A message that could not be stored; sent again unchanged, it keeps its id. */
  private unstored: { readonly content: string; readonly item: OutboxItem } | null = null;
  /** For whom all that is that stands here: the service may give the chat to somebody else before it is sent. */
  private partnerId: string | undefined;
  isShown = false;
  private leftAt: Caret | null = null;
  /** The text of a message that was cancelled while files are chosen. It waits here, as it is no part of their caption. */
  private returned: DraftValue | null = null;
  private filesUnderWay: Promise<void> | null = null;
  private filesCancellation: AbortController | null = null;

  constructor(
    readonly target: ComposerTarget,
    private readonly services: ComposerServices,
    /** Returns the person's composer from before the chat existed, which ends with that. */
    private readonly takePredecessor: () => MessageComposer | undefined = () => undefined,
  ) {
    const { chatId, person } = target;
    this.key = person ? personKey(person.userId) : chatId;
    this.attachments = new AttachmentSender(this.key, services);
    this.voice = chatId
      ? new UnsentVoiceNotes(chatId, services, (voiceNotes) => this.state.setState({ voiceNotes }))
      : null;
    this.state.subscribe((state, before) => {
      if (isEmpty(before) && !isEmpty(state)) this.partnerId = this.partnerNow;
    });
    services.drafts.follow(this.key, this);
    if (chatId) services.drafts.follow(editKey(chatId), this);
  }

  private get partnerNow(): string | undefined {
    const { chatId, person } = this.target;
    return person ? person.userId : this.services.partnerOf(chatId);
  }

  private get written(): Written {
    const { text, contentFormat, mentions, dismissedPreviewUrls, reply } = this.state.getState();
    return { text, contentFormat, mentions, dismissedPreviewUrls, reply };
  }

  private get isPlain(): boolean {
    return this.services.modes.state.getState().chatCryptoModes[this.key] === 'legacy_plain';
  }

  // Drafts

  show(caretOf = (): Caret | null => null): () => void {
    const predecessor = this.takePredecessor();
    if (predecessor) this.continueFrom(predecessor);
    const stopShowing = this.services.drafts.show(this.key);
    this.isShown = true;
    this.noteSeenFailure();
    if (!this.edit) {
      this.isUntouched = true;
      this.resumeEdit();
    }
    return () => {
      this.isShown = false;
      this.leftAt = caretOf();
      this.state.setState({ focusAt: null });
      stopShowing();
      this.services.typing.stop();
      this.clearErrors();
      if (this.state.getState().composerFiles.length === 0) this.clearAttachmentError();
    };
  }

  private noteSeenFailure(): void {
    const { attachmentError, attachmentsUnsent } = this.state.getState();
    if (this.isShown && attachmentError && attachmentsUnsent) this.attachments.failureSeen();
  }

  private continueFrom(predecessor: MessageComposer): void {
    const { written } = predecessor;
    if (!this.written.text && (written.text || written.reply)) {
      this.state.setState(written);
      this.saveDraft();
      predecessor.saveDraft({ ...draftOf(written), text: '' });
    }
    this.state.setState({ focusAt: predecessor.leftAt });
  }

  /** During an edit and while files are chosen, the text is not the chat's draft. */
  private get isDraftPaused(): boolean {
    return this.edit !== null || this.state.getState().composerFiles.length > 0;
  }

  draftChanged(): void {
    const { key } = this;
    const store = this.services.drafts.store(key);
    if (!store) return;
    this.resumeEdit();
    const { edit } = this;
    // A reply that is chosen during an edit is saved with what waits for its end.
    const before = edit?.written ?? this.written;
    const isPaused = !edit && this.isDraftPaused;
    if (!this.hasStore) {
      this.hasStore = true;
      // Typed before it was known how the chat is protected.
      if (before.text && !isPaused) store.edit(key, draftOf(before));
    }
    const { conflict = null, mutationId } = store.entry(key);
    this.state.setState({ draftConflict: conflict, draftDurable: this.isDurable(store) });
    if (conflict || isPaused || mutationId === this.outgoingDraft) return;
    const value = store.value(key);
    const written = value.text ? writtenOf(value) : { ...NOTHING_WRITTEN };
    // A draft without text isn't stored, so a reply chosen here stays.
    if ((!before.text && !value.text) || contentOf(written) === contentOf(before)) return;
    if (edit) edit.written = written;
    else this.state.setState(written);
    // Begun before a restart or on another device, when the service may have named somebody else.
    this.partnerId = value.partnerId ?? this.partnerId;
  }

  keepReturned(value: DraftValue): boolean {
    if (this.state.getState().composerFiles.length === 0) return this.replaceOutgoing(value);
    this.returned = this.returned ? withTextBelow(this.returned, value) : value;
    // A draft that is being sent must not change.
    if (!this.state.getState().sending) this.saveDraft(this.withReturned(this.caption));
    return true;
  }

  /** What the device still stores of a message that is being sent is no place for another text. */
  private replaceOutgoing(value: DraftValue): boolean {
    const mutationId = this.services.drafts.store(this.key)?.entry(this.key).mutationId;
    if (!mutationId || mutationId !== this.outgoingDraft || this.edit) return false;
    this.state.setState(writtenOf(value));
    this.saveDraft();
    return true;
  }

  private withReturned(written: Written): DraftValue {
    const value = draftOf(written);
    if (!this.returned) return value;
    return value.text ? withTextBelow(value, this.returned) : this.returned;
  }

  /** Called when no files are chosen any more. */
  private showReturned(written: Written): void {
    const value = this.withReturned(written);
    this.returned = null;
    this.state.setState(writtenOf(value));
    this.saveDraft();
  }

  draftError(draftError: string | null): void {
    if (this.state.getState().draftError !== draftError) this.state.setState({ draftError });
  }

  resolveDraftConflict(keepLocal: boolean): void {
    this.services.drafts.store(this.key)?.resolve(this.key, keepLocal);
    this.state.setState({ sendFailure: null });
  }

  private saveDraft(value = draftOf(this.written)): void {
    const { drafts } = this.services;
    const store = drafts.store(this.key);
    if (!store) {
      drafts.open(this.key).catch(() => {});
      return;
    }
    store.edit(this.key, value, store.entry(this.key).mutationId === this.outgoingDraft);
    this.state.setState({ draftDurable: this.isDurable(store) });
  }

  private isDurable(store: DraftStore): boolean {
    const { chatId } = this.target;
    return store.isDurable(this.edit && chatId ? editKey(chatId) : this.key);
  }

  // Writing

  change(value: Parameters<Composer['change']>[0]): void {
    const { text: before, mentions } = this.written;
    const text = value.text ?? before;
    this.isUntouched = false;
    if (text !== before) {
      this.unstored = null;
      this.savedAt = Number.NEGATIVE_INFINITY;
    }
    this.state.setState({
      ...value,
      mentions: value.mentions ?? rebaseMentions(before, text, mentions),
      composerError: null,
    });
    if (text !== before && this.isPlain) this.services.typing.activity(this.key, text !== '');
    if (this.edit) this.keepEdit(this.edit);
    else if (!this.isDraftPaused) this.saveDraft();
  }

  stopTyping(): void {
    this.services.typing.stop();
  }

  startReply(messageId: string, quote: NonNullable<ComposerState['reply']>['quote']): void {
    this.setReply({ messageId, quote });
    const { length } = this.state.getState().text;
    // A swipe takes no focus from a search.
    this.state.setState({ focusAt: { start: length, end: length } });
  }

  cancelReply(): void {
    this.setReply(null);
  }

  private setReply(reply: ComposerState['reply']): void {
    const { edit } = this;
    this.state.setState({ reply });
    if (edit) {
      // It is for what is written after the edit.
      edit.written = { ...edit.written, reply };
      this.saveDraft(draftOf(edit.written));
    } else if (!this.isDraftPaused) this.saveDraft();
  }

  /** A reply to it is no longer possible. */
  messageDeleted(messageId: string): void {
    const { reply } = this.edit?.written ?? this.written;
    if (reply?.messageId === messageId) this.cancelReply();
  }

  async submit(): Promise<void> {
    this.services.typing.stop();
    if (this.edit) return this.saveEdit(this.edit);
    const { composerFiles, sending } = this.state.getState();
    if (composerFiles.length > 0 || sending || performance.now() - this.savedAt < PRESSED_AGAIN_MS) return;
    const written = this.written;
    const composed = composeText(written);
    if (!composed.text) return;
    if (composed.text.length > MAX_MESSAGE_LENGTH || written.text.length > MAX_MESSAGE_LENGTH) {
      this.state.setState({ composerError: textTooLongText });
      return;
    }
    const store = this.services.drafts.store(this.key) ?? (await this.openStore());
    if (!store) return;
    // The text has changed while the store was opened: half a sentence must not be sent.
    if (written.text !== this.written.text || this.isDraftPaused) return;
    if (store.entry(this.key).conflict) {
      this.state.setState({ sendFailure: draftConflictText });
    } else if (composed.mentions.length > 0 && !this.isPlain) {
      this.state.setState({ composerError: mentionsUnavailableText });
    } else {
      await this.sendText(written, composed, store);
    }
  }

  clearErrors(): void {
    this.state.setState({ composerError: null, sendFailure: null });
  }

  private async openStore(): Promise<DraftStore | null> {
    this.state.setState({ sending: true });
    try {
      return await this.services.drafts.open(this.key);
    } catch (error) {
      this.state.setState({ sendFailure: userErrorMessage(error) });
      return null;
    } finally {
      this.state.setState({ sending: false });
    }
  }

  /** The text leaves the composer at once, so that what is typed next is not mixed with it. */
  private async sendText(written: Written, composed: ComposedText, store: DraftStore): Promise<void> {
    const { services } = this;
    const { chatId } = this.target;
    const item = this.outboxItem(written, composed, store);
    this.outgoingDraft = item.draftMutationId ?? null;
    this.state.setState({ ...NOTHING_WRITTEN, sendFailure: null, composerError: null });
    if (chatId) services.messages(chatId).scrollToLatest(item.id);
    try {
      await services.enqueue(item);
      this.unstored = null;
    } catch (error) {
      // It goes out by itself once there is room: corrected in the field, it would be said twice.
      if (isDiskFull(error)) return;
      // The list shows it as failed. The text returns to the field, unless something else is written there already.
      this.unstored = { content: contentOf(written), item };
      this.outgoingDraft = null;
      if (!this.written.text && !this.isDraftPaused) this.state.setState({ ...written });
    }
  }

  private outboxItem(written: Written, composed: ComposedText, store: DraftStore): OutboxItem {
    if (this.unstored?.content === contentOf(written)) return this.unstored.item;
    const { key, isPlain } = this;
    const { chatId } = this.target;
    const { text: sourceText, contentFormat, reply } = written;
    const { local, mutationId, server } = store.entry(key);
    const partnerId = this.partnerId ?? this.partnerNow;
    const isDraft = local?.text === sourceText;
    return {
      id: crypto.randomUUID(),
      clientEventId: crypto.randomUUID(),
      route: partnerId ? personKey(partnerId) : `chat:${chatId}`,
      ...(chatId && { chatId }),
      ...(partnerId && { targetUserId: partnerId }),
      text: composed.text,
      sourceText,
      contentFormat,
      createdAt: new Date(serverNow()).toISOString(),
      order: Number.MAX_SAFE_INTEGER,
      state: 'waiting',
      draftStorage: isPlain ? 'legacy' : 'protected',
      ...(isDraft && { draftMutationId: mutationId }),
      ...(isDraft &&
        server.mutationId === mutationId && { draftVersion: { revision: server.revision, mutationId } }),
      messageData: {
        linkPreviewDisabled: composed.linkPreviewDisabled,
        ...(isPlain && { mentions: composed.mentions }),
        ...(reply && { reply }),
      },
    };
  }

  /** The first message has created a chat. */
  openedAs(openedChatId: string): void {
    this.state.setState({ openedChatId });
  }

  // Editing a message

  startEdit(message: Message): void {
    if (this.state.getState().composerFiles.length > 0 || message.isDeleted) return;
    this.isUntouched = false;
    // Something typed at once may have kept it out of the field.
    const kept = this.edit ? null : this.keptEdit;
    const isSameEdit = kept?.message.id === message.id && !kept.isOver;
    this.showEdit(message, isSameEdit ? kept.correction : writtenIn(message));
  }

  private showEdit(message: Message, correction: Written): void {
    const written = this.edit?.written ?? this.written;
    this.edit = { message, written, isSaving: false };
    this.state.setState({
      ...correction,
      editingMessageId: message.serverId ?? message.id,
      composerError: null,
      // An earlier edit may still be on its way.
      sending: false,
    });
  }

  /** Stores the correction apart from the chat's draft, which waits behind it. */
  private keepEdit({ message }: Edit): void {
    const { chatId } = this.target;
    const store = chatId && this.services.drafts.store(chatId);
    if (!store) return;
    const { linkPreview: _, nadriLinkPreview: __, ...editedMessage } = message;
    store.edit(editKey(chatId), { ...draftOf(this.written), editedMessage });
    this.state.setState({ draftDurable: this.isDurable(store) });
  }

  /** With the message as it is now, if it is loaded. */
  private get keptEdit(): { message: Message; correction: Written; isOver: boolean } | null {
    const { chatId } = this.target;
    if (!chatId) return null;
    const value = this.services.drafts.store(chatId)?.value(editKey(chatId));
    if (!value?.editedMessage) return null;
    const { id, serverId = id, text } = value.editedMessage;
    const message = this.services.messages(chatId).find(serverId) ?? value.editedMessage;
    // Another tab may have saved more than this one has read.
    const isOver = !!message.isDeleted || (message.text ?? '') !== (text ?? '');
    return { message, correction: writtenOf(value), isOver };
  }

  /** Goes on with an edit that the end of the application has interrupted, unless the message has changed since. */
  private resumeEdit(): void {
    if (!this.isUntouched || this.state.getState().composerFiles.length > 0) return;
    const kept = this.keptEdit;
    if (!kept) return;
    const { message, correction, isOver } = kept;
    if (this.edit) this.edit.message = message;
    else this.showEdit(message, correction);
    if (isOver) this.cancelEdit();
  }

  cancelEdit(): void {
    if (!this.edit) return;
    const { written } = this.edit;
    const { chatId } = this.target;
    this.edit = null;
    this.isUntouched = false;
    if (chatId) this.services.drafts.store(chatId)?.edit(editKey(chatId), emptyDraftValue());
    // It may still be on its way.
    this.state.setState({ ...written, editingMessageId: null, composerError: null, sending: false });
    // Another device may have changed the draft meanwhile.
    this.draftChanged();
  }

  private closeSaved(): void {
    this.cancelEdit();
    this.savedAt = performance.now();
  }

  private async saveEdit(edit: Edit): Promise<void> {
    const { chatId } = this.target;
    if (!chatId || edit.isSaving) return;
    this.isUntouched = false;
    const { message } = edit;
    const written = this.written;
    const composed = composeText(written);
    const { text } = composed;
    if (!text && !message.attachments?.length) {
      this.state.setState({ composerError: textNeededText });
      return;
    }
    if (text.length > MAX_MESSAGE_LENGTH) {
      this.state.setState({ composerError: textTooLongText });
      return;
    }
    if (isSame(message, written, composed)) return this.closeSaved();

    edit.isSaving = true;
    this.state.setState({ sending: true, composerError: null });
    try {
      const save = editMessage(
        this.services,
        chatId,
        message,
        composed,
        written.contentFormat,
        this.lastSave,
      );
      this.lastSave = save.catch(() => {});
      edit.message = await save;
      // What was typed meanwhile is not saved yet.
      if (this.edit === edit && this.written.text === written.text) this.closeSaved();
    } catch (failure) {
      const error = withoutPromise(failure);
      if (this.edit === edit) {
        this.state.setState({ composerError: `${notSavedText}. ${userErrorMessage(error)}` });
      } else {
        // Opened again meanwhile, the text would count as saved.
        if (this.edit?.message.id === message.id) this.edit.message = message;
        this.services.messages(chatId).showActionError(notSavedText, error);
      }
    } finally {
      edit.isSaving = false;
      if (this.edit === edit) this.state.setState({ sending: false });
    }
  }

  // Files

  addFiles(files: readonly File[]): boolean {
    const { composerFiles, sending, text, contentFormat, mentions, dismissedPreviewUrls } =
      this.state.getState();
    if (this.edit || this.target.person || sending || files.length === 0) return false;
    const { taken, error } = pickFiles(files, !this.isPlain);
    this.state.setState({ attachmentError: error, attachmentsUnsent: false });
    if (taken.length === 0) return false;
    if (composerFiles.length === 0) {
      const caption = contentFormat === 'markdown' ? text : markdownOfPlainText(text);
      this.state.setState({
        text: '',
        contentFormat: 'markdown',
        mentions: caption === text ? mentions : [],
        dismissedPreviewUrls: [],
        attachmentCaption: caption,
        attachmentDismissedUrls: dismissedPreviewUrls,
      });
    }
    this.services.files.forgetLost(this.key);
    this.state.setState({ composerFiles: [...composerFiles, ...taken] });
    return true;
  }

  changeFiles(composerFiles: readonly File[]): void {
    if (this.state.getState().sending) return;
    if (composerFiles.length > 0) this.state.setState({ composerFiles });
    else this.closeAttachments();
  }

  private get caption(): Written {
    const { attachmentCaption, attachmentDismissedUrls, mentions, reply } = this.state.getState();
    return {
      text: attachmentCaption,
      contentFormat: 'markdown',
      mentions,
      dismissedPreviewUrls: attachmentDismissedUrls,
      reply,
    };
  }

  changeCaption(text: string, dismissedPreviewUrls: readonly string[]): void {
    const { attachmentCaption, mentions } = this.state.getState();
    this.state.setState({
      attachmentCaption: text,
      attachmentDismissedUrls: dismissedPreviewUrls,
      mentions: rebaseMentions(attachmentCaption, text, mentions),
    });
    this.saveDraft(this.withReturned(this.caption));
  }

  closeAttachments(): void {
    const { composerFiles, sending } = this.state.getState();
    if (composerFiles.length === 0 || sending) return;
    const caption = this.caption;
    // Nothing is begun anew: it stays for the same person.
    this.state.setState({ text: caption.text });
    this.clearAttachments();
    this.showReturned(caption);
    void this.giveUpAttachments(caption);
  }

  /** After a failed attempt the caption is in the text field again, so its message must not be sent as well. */
  private async giveUpAttachments(caption: Written): Promise<void> {
    try {
      const sent = await this.attachments.giveUp();
      // Written after the attempt, it was no part of it.
      if (sent?.caption !== composeText(caption).text) return;
      if (this.written.text !== caption.text || this.isDraftPaused) return;
      this.state.setState({ ...NOTHING_WRITTEN });
      this.saveDraft();
    } catch (error) {
      console.warn('[composer] files that were given up may still go out', error);
    }
  }

  private clearAttachments(): void {
    this.state.setState({
      composerFiles: [],
      attachmentCaption: '',
      attachmentDismissedUrls: [],
      attachmentError: null,
      mentions: [],
    });
  }

  clearAttachmentError(): void {
    this.state.setState({ attachmentError: null });
  }

  async sendAttachments(sendAsFile: boolean): Promise<void> {
    const send = this.sendFiles(sendAsFile);
    this.filesUnderWay ??= send;
    await send;
    if (this.filesUnderWay === send) this.filesUnderWay = null;
  }

  private async sendFiles(sendAsFile: boolean): Promise<void> {
    const { composerFiles: files, sending, reply } = this.state.getState();
    const { chatId } = this.target;
    if (!chatId || sending || files.length === 0) return;
    const caption = composeText(this.caption);
    const { services } = this;
    if (caption.text.length > MAX_MESSAGE_LENGTH) {
      this.state.setState({ attachmentError: textTooLongText, attachmentsUnsent: true });
      return;
    }
    const cancellation = new AbortController();
    const { signal } = cancellation;
    this.filesCancellation = cancellation;
    this.state.setState({ sending: true, attachmentError: null });
    try {
      const mode = await services.modes.cryptoMode(chatId);
      const store = await services.drafts.open(chatId);
      if (caption.mentions.length > 0 && mode !== 'legacy_plain') throw new Error(mentionsUnavailableText);
      const { mutationId, local } = store.entry(chatId);
      // Other files may still be going out with it.
      const draft = local && mutationId !== this.outgoingDraft ? { mutationId, value: local } : undefined;
      const cancelled = () => {
        if (!draft) return;
        if (this.outgoingDraft === mutationId) this.outgoingDraft = null;
        this.draftChanged();
        // Something else may stand there by now.
        services.drafts.returnCaption(chatId, draft.value).catch(() => {});
      };
      const message = { files, sendAsFile, caption, reply, mode, store, draft, cancelled, signal };
      await this.attachments.send({ ...message, partnerId: this.partnerId });
      this.outgoingDraft = mutationId;
      // The files would be nowhere for a moment if the dialog closed before.
      await services.messages(chatId).readStored();
      services.messages(chatId).scrollToLatest(crypto.randomUUID());
      if (this.state.getState().composerFiles === files) this.clearAttachments();
      if (this.state.getState().reply === reply) this.state.setState({ reply: null });
      if (this.returned && this.state.getState().composerFiles.length === 0) this.showReturned(this.written);
      services.refreshChat(chatId);
    } catch (error) {
      // Closed or cancelled meanwhile: there is nothing to report.
      if (this.state.getState().composerFiles === files && !signal.aborted) {
        this.state.setState({ attachmentError: userErrorMessage(error), attachmentsUnsent: true });
        // It tells them to look with whom the chat is: what they begin anew is for that person.
        if (String(error).includes('SECURITY_CHAT_PARTNER')) this.partnerId = undefined;
        this.noteSeenFailure();
      }
    } finally {
      this.state.setState({ sending: false });
      if (this.returned) this.saveDraft(this.withReturned(this.caption));
    }
  }

  async cancelPendingSend(): Promise<void> {
    const { chatId } = this.target;
    if (!chatId) return;
    this.services.messages(chatId).noteCancellation();
    try {
      const outcome = await this.cancelSend(chatId);
      if (outcome !== 'empty') await this.services.files.cancelled(chatId);
      const composerError = outcome === 'accepted' ? alreadySentText : null;
      this.state.setState({ composerError, attachmentError: null });
      if (outcome === 'accepted') await this.putAwaySentFiles();
    } catch (error) {
      this.state.setState({ composerError: `Не удалось отменить отправку. ${userErrorMessage(error)}` });
    }
    this.services.refreshChat(chatId);
  }

  private async cancelSend(chatId: string): Promise<CancelOutcome> {
    const { filesUnderWay } = this;
    if (filesUnderWay) this.filesCancellation?.abort();
    let outcome = await this.services.cancelPending(chatId);
    // These files may still wait for others of the chat, where they can't be cancelled yet.
    while (outcome === 'empty' && filesUnderWay && this.filesUnderWay === filesUnderWay) {
      await new Promise((resolve) => setTimeout(resolve, CANCEL_AGAIN_MS));
      outcome = await this.services.cancelPending(chatId);
    }
    return outcome;
  }

  /** The files were sent although the response was lost: the dialog must not offer to send them again. */
  private async putAwaySentFiles(): Promise<void> {
    await this.filesUnderWay;
    const sent = await this.attachments.arrived();
    if (sent?.files !== this.state.getState().composerFiles) return;
    // With the same id the message isn't sent twice. A caption written since then stays as a draft.
    if (sent.caption === composeText(this.caption).text) await this.sendAttachments(sent.sendAsFile);
    else this.closeAttachments();
  }

  /** The chat's history contains these messages: what seemed to fail may be among them. */
  observeAccepted(messages: readonly SeenMessage[]): void {
    this.voice?.observeAccepted(messages);
    this.resumeEdit();
    const { attachmentError, sending } = this.state.getState();
    if (attachmentError && !sending) {
      this.putAwaySentFiles().catch((error) => console.warn('[composer] sent files stay shown', error));
    }
  }

  // Voice notes

  sendVoiceNote(note: VoiceNote): void {
    this.voice?.send(note, this.state.getState().reply ?? undefined);
  }

  retryVoiceNote(id: string): void {
    this.voice?.retry(id);
  }

  discardVoiceNote(id: string): void {
    this.voice?.discard(id);
  }
}

const isEmpty = ({ text, attachmentCaption, composerFiles }: ComposerState): boolean =>
  !text && !attachmentCaption && composerFiles.length === 0;

const contentOf = (written: Written): string => canonicalJson(written);

const isSame = (message: Message, { contentFormat }: Written, composed: ComposedText): boolean =>
  composed.text === (message.text ?? '') &&
  contentFormat === message.contentFormat &&
  composed.linkPreviewDisabled === (message.linkPreviewDisabled ?? false);
