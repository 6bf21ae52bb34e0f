import { ApiError } from '@nadri/api-client';
import { usesMultipartUpload } from '@nadri/shared/attachments/upload-limits';
import { sendFailureCode } from '@nadri/shared/chat/send-failure';
import { chatNotReadyText, userErrorMessage } from '../../core/user-error-message';
import type { UnsentVoiceNote, VoiceNote } from './composer';
import type { ComposerServices } from './composer-services';
import type { SeenMessage } from './outbox/outbox-delivery-queue';
import { isMessage } from './unconfirmed-messages';

interface Entry extends UnsentVoiceNote {
  readonly reply?: { readonly messageId: string; readonly quote: unknown };
  /** For whom alone it is, in a chat of two. */
  readonly partnerId?: string | undefined;
  /** The uploaded file's id, so that a retry doesn't upload it again. */
  attachmentId?: string;
}

/** The voice notes of one chat on their way out, in the order of recording. */
export class UnsentVoiceNotes {
  private entries: readonly Entry[] = [];
  /** Of a plain chat. In protected ones `Attachments` (`e2ee`) sees to the order of all files. */
  private lastPlain: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly chatId: string,
    private readonly services: ComposerServices,
    private readonly changed: (notes: readonly UnsentVoiceNote[]) => void,
  ) {}

  /** A repeated try has the same id, so it never makes a second message. */
  send(note: VoiceNote, reply?: { messageId: string; quote: unknown }): void {
    const partnerId = this.services.partnerOf(this.chatId);
    const entry = { id: crypto.randomUUID(), note, error: null, reply, partnerId };
    this.set([...this.entries, entry]);
    void this.deliver(entry);
  }

  retry(id: string): void {
    const entry = this.entries.find((one) => one.id === id);
    if (!entry?.error) return;
    this.update(id, { error: null });
    void this.deliver(entry);
  }

  observeAccepted(messages: readonly SeenMessage[]): void {
    const accepted = this.entries.filter(({ id }) => messages.some(isMessage(id)));
    if (accepted.length === 0) return;
    for (const { id } of accepted) this.services.unconfirmed.end(id);
    this.set(this.entries.filter((entry) => !accepted.includes(entry)));
  }

  /** One that is being sent can't be discarded any more. */
  discard(id: string): void {
    const entry = this.entries.find((one) => one.id === id);
    if (!entry?.error) return;
    this.set(this.entries.filter((one) => one.id !== id));
    this.services.unconfirmed.discard(id);
  }

  private set(entries: readonly Entry[]): void {
    this.entries = entries;
    this.changed(entries);
  }

  private update(id: string, fields: Partial<Entry>): void {
    this.set(this.entries.map((entry) => (entry.id === id ? { ...entry, ...fields } : entry)));
  }

  private async deliver(entry: Entry): Promise<void> {
    const { id } = entry;
    try {
      await this.sendOne(entry);
      this.services.unconfirmed.end(id);
      this.set(this.entries.filter((one) => one.id !== id));
      this.services.refreshChat(this.chatId);
    } catch (error) {
      // It tells them to look with whom the chat is: sent anew, the note is for that person.
      const isForNow = sendFailureCode(error) === 'SEND_OTHER_PARTNER';
      const told = { error: userErrorMessage(error) };
      this.update(id, isForNow ? { ...told, partnerId: undefined } : told);
    }
  }

  /** Resolves once the chat shows the message, so that it never seems lost. */
  private async sendOne(entry: Entry): Promise<void> {
    const { chatId, services } = this;
    const { id, note, reply, partnerId } = entry;
    const mode = await services.modes.cryptoMode(chatId);
    const isPlain = mode === 'legacy_plain';
    // Only the page has it, also while it waits for others.
    const names = ['голосовое сообщение'];
    await services.unconfirmed.begin({ chatId, messageId: id, names, isProtected: !isPlain });
    if (isPlain) {
      const sent = this.lastPlain.then(() => this.sendPlain(entry));
      this.lastPlain = sent.catch(() => {});
      return sent;
    }
    if (mode === 'e2ee_enrolling') throw new Error(chatNotReadyText);
    const item = { ...note, displayMode: 'media', kind: 'voice' } as const;
    const messageData = { linkPreviewDisabled: false, ...(reply && { reply }) };
    const details = { messageId: id, messageData, partnerId };
    await services.protectedChats.sendAttachments(chatId, '', [item], details);
    await services.messages(chatId).readStored();
  }

  private async sendPlain(entry: Entry): Promise<void> {
    const { id, note, reply, attachmentId } = entry;
    const { chatsApi, uploadPart } = this.services;
    const { file, duration, waveform } = note;
    let uploadedId = attachmentId;
    if (!uploadedId) {
      const options = { displayMode: 'media', kind: 'voice', duration, waveform } as const;
      const partUploader = usesMultipartUpload(file) ? uploadPart : undefined;
      const answer = await chatsApi.uploadAttachment(this.chatId, file, { ...options, partUploader });
      if (!answer.attachment) throw new Error('Attachment upload returned no attachment');
      uploadedId = answer.attachment.id;
      this.update(id, { attachmentId: uploadedId });
    }
    try {
      const answer = await chatsApi.sendMessage(this.chatId, undefined, {
        clientMessageId: id,
        contentFormat: 'plain',
        linkPreviewDisabled: false,
        replyToMessageId: reply?.messageId,
        attachmentIds: [uploadedId],
      });
      this.services.messages(this.chatId).showSent(answer);
    } catch (error) {
      // The service forgets a file that no message has used for a day.
      const isForgotten = !!attachmentId && error instanceof ApiError && error.status === 400;
      if (!isForgotten) throw error;
      await this.sendPlain({ ...entry, attachmentId: undefined });
    }
  }
}
