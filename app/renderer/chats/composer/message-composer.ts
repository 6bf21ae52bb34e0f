import { MAX_MESSAGE_LENGTH, type OutboxItem } from '@nadri/shared/chat/outbox-state';
import { sendFailureCode } from '@nadri/shared/chat/send-failure';
import { isDiskFull } from '@nadri/shared/full-disk';
import { createStore } from 'zustand/vanilla';
import { canonicalJson, type DraftValue, emptyDraftValue } from '../../content/draft-value';
import type { Message } from '../../content/message';
import { serverNow } from '../../core/server-clock';
import {
  alreadySentText,
  draftConflictText,
  mentionsUnavailableText,
  userErrorMessage,
} from '../../core/user-error-message';
import { AttachmentSender, pickFiles } from './attachment-sender';
import {
  type Caret,
  type Composer,
  type ComposerState,
  type ComposerTarget,
  emptyComposer,
  type VoiceNote,
} from './composer';
import type { ComposerServices } from './composer-services';
import { Corrections } from './corrections';
import { type DraftStore, withTextBelow } from './drafts/draft-store';
import { type DraftFollower, editKey, personKey } from './drafts/drafts';
import type { SeenMessage } from './outbox/outbox-delivery-queue';
import { UnsentVoiceNotes } from './unsent-voice-notes';
import {
  asMarkdown,
  type ComposedText,
  composeText,
  draftOf,
  NOTHING_WRITTEN,
  rewritten,
  textTooLongText,
  type Written,
  writtenOf,
} from './written';

/** Whoever presses Enter again for an edit may do so just after it was saved: the draft must not go out then. */
const PRESSED_AGAIN_MS = 500;

/** The composer of a chat or person. */
export class MessageComposer implements Composer, DraftFollower {
  readonly state = createStore<ComposerState>(() => emptyComposer);
  private readonly key: string;
  private readonly attachments: AttachmentSender;
  private readonly voice: UnsentVoiceNotes | null;
  /** What goes out next. While files are chosen it is their caption. */
  private draft = NOTHING_WRITTEN;
  private readonly corrections: Corrections;
  /** Nothing was done here since the chat was opened: an interrupted edit may still come into the field. */
  private isUntouched = true;
  /** When the draft came back after an edit, on the monotonic clock, unless something was typed since. */
  private savedAt = Number.NEGATIVE_INFINITY;
  private hasStore = false;
  /** For whom the draft and the files are: the service may give the chat to somebody else before they are sent. */
  private partnerId: string | undefined;
  isShown = false;
  private leftAt: Caret | null = null;
  /** While files are chosen: what else the draft has. It is no part of their caption, and waits until their dialog closes. */
  private below: DraftValue | null = null;
  /** What that was when the caption went out last. */
  private belowSent: DraftValue | null = null;
  /** A text is being prepared, or files are being sent. */
  private isSending = false;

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
    this.corrections = new Corrections(this.key, services, (also) => this.refresh(also));
    services.drafts.follow(this.key, this);
    if (chatId) services.drafts.follow(editKey(chatId), this);
  }

  private get partnerNow(): string | undefined {
    const { chatId, person } = this.target;
    return person ? person.userId : this.services.partnerOf(chatId);
  }

  private get isPlain(): boolean {
    return this.services.modes.state.getState().chatCryptoModes[this.key] === 'legacy_plain';
  }

  private get hasFiles(): boolean {
    return this.state.getState().composerFiles.length > 0;
  }

  /** Shows what stands here now: in the text field the correction or the draft, in the dialog of files the caption. */
  private refresh(changes: Partial<ComposerState> = {}): void {
    const { draft, key } = this;
    const edit = this.corrections.current;
    const { composerFiles } = { ...this.state.getState(), ...changes };
    const hasFiles = composerFiles.length > 0;
    const [inField, inDialog] = hasFiles ? [NOTHING_WRITTEN, draft] : [draft, NOTHING_WRITTEN];
    const store = this.services.drafts.store(key);
    this.state.setState({
      ...draft,
      text: inField.text,
      dismissedPreviewUrls: inField.dismissedPreviewUrls,
      attachmentCaption: inDialog.text,
      attachmentDismissedUrls: inDialog.dismissedPreviewUrls,
      ...edit?.written,
      editingMessageId: edit?.message.id ?? null,
      sending: edit ? edit.isSaving : this.isSending,
      ...(store && { draftDurable: store.isDurable(edit ? editKey(key) : key) }),
      ...changes,
    });
  }

  // Drafts

  show(caretOf = (): Caret | null => null): () => void {
    const predecessor = this.takePredecessor();
    if (predecessor) this.continueFrom(predecessor);
    const stopShowing = this.services.drafts.show(this.key);
    this.isShown = true;
    this.noteSeenFailure();
    if (!this.corrections.current) {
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
      if (!this.hasFiles) this.clearAttachmentError();
    };
  }

  private noteSeenFailure(): void {
    const { attachmentError, attachmentsUnsent } = this.state.getState();
    if (this.isShown && attachmentError && attachmentsUnsent) this.attachments.failureSeen();
  }

  private continueFrom(predecessor: MessageComposer): void {
    const { draft, stored } = predecessor;
    if (!this.draft.text && (draft.text || draft.reply)) {
      this.take(stored);
      this.saveDraft();
      this.refresh();
      predecessor.write(NOTHING_WRITTEN);
    }
    this.state.setState({ focusAt: predecessor.leftAt });
  }

  /** Whoever begins something anew does so for the person who is in the chat now. */
  private begin(): void {
    if (!this.draft.text && !this.hasFiles) this.partnerId = undefined;
    this.partnerId ??= this.partnerNow;
  }

  private write(draft: Written): void {
    this.begin();
    this.draft = draft;
    this.saveDraft();
    this.refresh();
  }

  /** It comes from elsewhere, and may be for somebody who is no longer in the chat. */
  private take(draft: DraftValue): void {
    this.begin();
    this.draft = writtenOf(draft);
    this.partnerId = draft.partnerId ?? this.partnerId;
  }

  private saveDraft(): void {
    // The caption of files that are being sent must not change: it would stay behind when they are out.
    if (this.isSending && this.hasFiles && this.draft.text) return;
    const { key, services, stored } = this;
    const store = services.drafts.store(key);
    if (store) store.edit(key, stored);
    else services.drafts.open(key).catch(() => {});
  }

  /** The draft as the device keeps it. */
  private get stored(): DraftValue {
    const { below } = this;
    const value = draftOf(this.draft, this.partnerId);
    if (!below) return value;
    return value.text ? withTextBelow(value, below) : below;
  }

  draftChanged(): void {
    const { key, draft } = this;
    const store = this.services.drafts.store(key);
    if (!store) return;
    this.resumeEdit();
    // Typed before it was known how the chat is protected.
    if (!this.hasStore && draft.text) store.edit(key, this.stored);
    this.hasStore = true;
    const { conflict = null } = store.entry(key);
    const [value, stored] = [store.value(key), this.stored];
    // A draft without text isn't stored, so a reply chosen here stays.
    const isSame =
      (!stored.text && !value.text) || canonicalJson(writtenOf(value)) === canonicalJson(writtenOf(stored));
    if (!isSame) {
      if (!this.hasFiles || this.changesCaption(value)) this.take(value);
      // What another device has written over a caption waits below it.
      else if (!draft.text || !this.isOfCaption(value)) this.below = value.text ? value : null;
    }
    this.refresh({ draftConflict: conflict });
  }

  /** Another device shows the caption as its draft: what comes from there is the new one, or its end if it can't have gone out here. */
  private changesCaption({ text }: DraftValue): boolean {
    const { text: caption } = this.draft;
    if (!caption || this.below || this.isSending) return false;
    if (!text) return !this.state.getState().attachmentsUnsent;
    const beginsAlike = caption.startsWith(text.slice(0, 2));
    // Otherwise it is another text.
    return beginsAlike || caption.endsWith(text.slice(-2)) || text.includes(caption);
  }

  /** While the caption goes out, its reply may change here, and its draft ends with it, also when the response is lost. */
  private isOfCaption({ text }: DraftValue): boolean {
    return text ? text === this.stored.text : this.below === this.belowSent;
  }

  keepReturned(value: DraftValue): boolean {
    if (!this.hasFiles) return false;
    this.below = this.below ? withTextBelow(this.below, value) : value;
    // A caption that is on its way comes back by itself if it has to.
    const kept = this.isSending ? this.below : this.stored;
    this.services.drafts.store(this.key)?.edit(this.key, kept);
    return true;
  }

  draftError(draftError: string | null): void {
    if (this.state.getState().draftError !== draftError) this.state.setState({ draftError });
  }

  resolveDraftConflict(keepLocal: boolean): void {
    this.services.drafts.store(this.key)?.resolve(this.key, keepLocal);
    this.state.setState({ sendFailure: null });
  }

  // Writing

  change(value: Parameters<Composer['change']>[0]): void {
    if (this.hasFiles) return;
    const { current } = this.corrections;
    const before = current?.written ?? this.draft;
    const written = rewritten(before, value);
    this.isUntouched = false;
    if (current) this.corrections.write(current, written);
    else this.write(written);
    this.state.setState({ composerError: null });
    if (written.text === before.text) return;
    this.savedAt = Number.NEGATIVE_INFINITY;
    if (this.isPlain) this.services.typing.activity(this.key, written.text !== '');
  }

  stopTyping(): void {
    this.services.typing.stop();
  }

  startReply(messageId: string, quote: NonNullable<ComposerState['reply']>['quote']): void {
    this.setReply({ messageId, quote });
    // A swipe takes no focus from a search.
    this.focusEnd();
  }

  private focusEnd(): void {
    const { length } = this.state.getState().text;
    this.state.setState({ focusAt: { start: length, end: length } });
  }

  cancelReply(): void {
    this.setReply(null);
  }

  /** During an edit it is for what is written after that. */
  private setReply(reply: ComposerState['reply']): void {
    const { current } = this.corrections;
    if (current) current.written = { ...current.written, reply };
    this.write({ ...this.draft, reply });
  }

  /** A reply to it is no longer possible. */
  messageDeleted(messageId: string): void {
    if (this.draft.reply?.messageId === messageId) this.cancelReply();
  }

  async submit(): Promise<void> {
    const { current } = this.corrections;
    this.services.typing.stop();
    if (current) {
      this.isUntouched = false;
      if (await this.corrections.save(current)) this.savedAt = performance.now();
      return;
    }
    if (this.hasFiles || this.isSending || performance.now() - this.savedAt < PRESSED_AGAIN_MS) return;
    const { draft } = this;
    const composed = composeText(draft);
    if (!composed.text) return;
    if (composed.text.length > MAX_MESSAGE_LENGTH || draft.text.length > MAX_MESSAGE_LENGTH) {
      this.state.setState({ composerError: textTooLongText });
      return;
    }
    const store = this.services.drafts.store(this.key) ?? (await this.openStore());
    if (!store) return;
    // The text has changed while the store was opened: half a sentence must not be sent.
    if (draft.text !== this.draft.text || this.corrections.current || this.hasFiles) return;
    if (store.entry(this.key).conflict) {
      this.state.setState({ sendFailure: draftConflictText });
    } else if (composed.mentions.length > 0 && !this.isPlain) {
      this.state.setState({ composerError: mentionsUnavailableText });
    } else {
      await this.sendText(composed, store);
    }
  }

  clearErrors(): void {
    this.state.setState({ composerError: null, sendFailure: null });
  }

  private async openStore(): Promise<DraftStore | null> {
    this.isSending = true;
    this.refresh();
    try {
      return await this.services.drafts.open(this.key);
    } catch (error) {
      this.state.setState({ sendFailure: userErrorMessage(error) });
      return null;
    } finally {
      this.isSending = false;
      this.refresh();
    }
  }

  /** The text leaves the composer at once, so that what is typed next is not mixed with it. */
  private async sendText(composed: ComposedText, store: DraftStore): Promise<void> {
    const { key, services, target } = this;
    const item = this.outboxItem(composed, store);
    const { draftMutationId = '' } = item;
    store.goesOut(key, draftMutationId);
    this.draft = NOTHING_WRITTEN;
    this.refresh({ sendFailure: null, composerError: null });
    if (target.chatId) services.messages(target.chatId).scrollToLatest(item.id);
    try {
      await services.enqueue(item);
    } catch (error) {
      // It goes out by itself once there is room: corrected in the field, it would be said twice.
      // Otherwise the list shows it as failed, and the text is a draft again.
      if (!isDiskFull(error)) store.staysHere(key, draftMutationId);
    }
  }

  private outboxItem(composed: ComposedText, store: DraftStore): OutboxItem {
    const { key, isPlain } = this;
    const { chatId } = this.target;
    const { text: sourceText, contentFormat, reply } = this.draft;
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
    if (this.hasFiles || message.isDeleted) return;
    this.isUntouched = false;
    this.corrections.start(message);
    // The field doesn't notice when the last correction of the same message is still on its way.
    this.focusEnd();
  }

  private resumeEdit(): void {
    if (this.isUntouched && !this.hasFiles) this.corrections.resume();
  }

  cancelEdit(): void {
    this.isUntouched = false;
    this.corrections.end();
  }

  // Files

  addFiles(files: readonly File[]): boolean {
    if (this.corrections.current || this.target.person || this.isSending || files.length === 0) return false;
    const { taken, error } = pickFiles(files, !this.isPlain);
    this.state.setState({ attachmentError: error, attachmentsUnsent: false });
    if (taken.length === 0) return false;
    this.write(asMarkdown(this.draft));
    this.services.unconfirmed.forgetLost(this.key);
    this.refresh({ composerFiles: [...this.state.getState().composerFiles, ...taken] });
    return true;
  }

  changeFiles(composerFiles: readonly File[]): void {
    if (this.isSending) return;
    if (composerFiles.length > 0) this.state.setState({ composerFiles });
    else this.closeAttachments();
  }

  changeCaption(text: string, dismissedPreviewUrls: readonly string[]): void {
    this.write(rewritten(this.draft, { text, dismissedPreviewUrls: [...dismissedPreviewUrls] }));
  }

  closeAttachments(): void {
    if (!this.hasFiles || this.isSending) return;
    const caption = this.draft;
    this.putFilesAway(this.stored);
    void this.giveUpAttachments(caption);
  }

  private putFilesAway(draft: DraftValue): void {
    this.below = null;
    this.take(draft);
    this.refresh({ composerFiles: [], attachmentError: null });
    if (draft.text) this.saveDraft();
  }

  /** After a failed attempt the caption is in the text field again, so its message must not be sent as well. */
  private async giveUpAttachments(caption: Written): Promise<void> {
    try {
      const sent = await this.attachments.giveUp();
      // Written after the attempt, it was no part of it.
      if (sent?.caption !== composeText(caption).text) return;
      if (this.draft.text === caption.text && !this.hasFiles) this.write(NOTHING_WRITTEN);
    } catch (error) {
      console.warn('[composer] files that were given up may still go out', error);
    }
  }

  clearAttachmentError(): void {
    this.state.setState({ attachmentError: null });
  }

  async sendAttachments(sendAsFile: boolean): Promise<void> {
    const { services, draft, below, partnerId } = this;
    const { chatId } = this.target;
    if (!chatId || this.isSending || !this.hasFiles) return;
    // Else the caption would take along what another device has written over it.
    this.saveDraft();
    this.belowSent = below;
    this.isSending = true;
    this.refresh({ attachmentError: null });
    try {
      const { composerFiles: files } = this.state.getState();
      if (!(await this.attachments.send({ files, sendAsFile, written: draft, below, partnerId }))) return;
      // The files would be nowhere for a moment if the dialog closed before.
      await services.messages(chatId).readStored();
      services.messages(chatId).scrollToLatest(crypto.randomUUID());
      this.putFilesAway(this.below ?? emptyDraftValue());
      services.refreshChat(chatId);
    } catch (error) {
      this.state.setState({ attachmentError: userErrorMessage(error), attachmentsUnsent: true });
      // It tells them to look with whom the chat is: what they begin anew is for that person.
      if (sendFailureCode(error) === 'SEND_OTHER_PARTNER') this.partnerId = undefined;
      this.noteSeenFailure();
    } finally {
      this.isSending = false;
      if (this.below) this.saveDraft();
      this.refresh();
    }
  }

  async cancelPendingSend(): Promise<void> {
    const { chatId } = this.target;
    if (!chatId) return;
    this.services.messages(chatId).noteCancellation();
    const { text } = this.draft;
    try {
      const outcome = await this.attachments.cancel();
      if (outcome !== 'empty') await this.services.unconfirmed.cancelled(chatId);
      // Below texts that have come back it would seem to be about them.
      const isInVain = outcome === 'accepted' && this.draft.text === text;
      this.state.setState({ composerError: isInVain ? alreadySentText : null, attachmentError: null });
      if (outcome === 'accepted') await this.putAwaySentFiles();
    } catch (error) {
      this.state.setState({ composerError: `Не удалось отменить отправку. ${userErrorMessage(error)}` });
    }
    this.services.refreshChat(chatId);
  }

  /** The files were sent although the response was lost: the dialog must not offer to send them again. */
  private async putAwaySentFiles(): Promise<void> {
    const sent = await this.attachments.arrived();
    if (sent?.files !== this.state.getState().composerFiles) return;
    // With the same id the message isn't sent twice. A caption written since then stays as a draft.
    if (sent.caption === composeText(this.draft).text) await this.sendAttachments(sent.sendAsFile);
    else this.closeAttachments();
  }

  /** The chat's history contains these messages: what seemed to fail may be among them. */
  observeAccepted(messages: readonly SeenMessage[]): void {
    this.voice?.observeAccepted(messages);
    this.resumeEdit();
    if (this.state.getState().attachmentError && !this.isSending) {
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
