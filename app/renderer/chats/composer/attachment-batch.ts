import type { ChatCryptoMode, ContentFormat, DraftVersion, Mention } from '@nadri/api-client';
import {
  ATTACHMENT_SIZE_LIMIT_TEXT,
  exceedsAttachmentSizeLimit,
} from '@nadri/shared/attachments/upload-limits';
import { E2EE_ATTACHMENT_LIMIT, E2EE_ATTACHMENT_LIMIT_MESSAGE } from '@nadri/shared/e2ee/attachment-envelope';
import { clientMessageIdOf } from '../../attachments/uploads/attachment-upload-queue';
import { fixFileType, isMediaType } from '../../content/media-files';
import { alreadySentText, chatNotReadyText, draftConflictText } from '../../core/user-error-message';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import { isFolder } from './attachments/sortable-files';
import type { ComposedText } from './composed-text';
import type { ComposerState } from './composer';
import type { DraftStore } from './draft-store';
import type { FilesMessage, FilesUnderWay } from './files-under-way';

interface FileToSend {
  file: File;
  displayMode: 'media' | 'file';
}

/** One message with files for a plain chat. */
export interface AttachmentUpload {
  chatId: string;
  senderId: string;
  caption: string;
  contentFormat: ContentFormat;
  linkPreviewDisabled: boolean;
  replyToMessageId?: string;
  mentions: Mention[];
  files: FileToSend[];
  /** Awaited before the message is sent; never fails. */
  prepareDraft(): Promise<DraftVersion | undefined>;
  onDraftSent(version: DraftVersion): void;
  onSent(): void;
  onCancelled(): void;
}

/** Uploads the files of plain chats and then sends their messages, independently of the open chat. */
export interface AttachmentUploads {
  /** Returns the job's id. */
  enqueue(upload: AttachmentUpload): string;
}

export interface AttachmentServices {
  readonly userId: string;
  readonly protectedChats: Pick<ProtectedChats, 'sendAttachments' | 'localHistory' | 'cancelPending'>;
  readonly uploads: AttachmentUploads;
  readonly files: Pick<FilesUnderWay, 'begin' | 'failed' | 'end'>;
}

export interface PickedFiles {
  readonly taken: readonly File[];
  readonly error: string | null;
}

const folderText = 'Папку прикрепить нельзя. Откройте её и перетащите сами файлы.';

export function pickFiles(given: readonly File[], isProtected: boolean): PickedFiles {
  const files = given.filter((file) => !isFolder(file));
  const fixed = files.map(fixFileType);
  const taken = fixed.filter(
    (file) => !exceedsAttachmentSizeLimit(file) && !(isProtected && file.size > E2EE_ATTACHMENT_LIMIT),
  );
  const limitText = isProtected ? E2EE_ATTACHMENT_LIMIT_MESSAGE : ATTACHMENT_SIZE_LIMIT_TEXT;
  if (taken.length < fixed.length) return { taken, error: limitText };
  return { taken, error: files.length < given.length ? folderText : null };
}

/** What one click on the dialog's send button sends. */
export interface AttachmentMessage {
  readonly files: readonly File[];
  readonly sendAsFile: boolean;
  readonly caption: ComposedText;
  readonly reply: ComposerState['reply'];
  readonly mode: ChatCryptoMode;
  readonly store: DraftStore;
  /** The one that is its caption. */
  readonly draft: FilesMessage['caption'];
  /** For whom alone it is, in a chat of two. */
  readonly partnerId: string | undefined;
  /** Called when the upload was cancelled: its caption may be a draft again. */
  cancelled(): void;
  /** Aborted when the user takes it back while it is still being prepared. */
  readonly signal: AbortSignal;
}

interface Batch extends Pick<AttachmentMessage, 'files' | 'sendAsFile'> {
  readonly messageId: string;
  readonly caption: string;
}

const namesOf = (files: readonly FileToSend[]): string[] => files.map(({ file }) => file.name);

const isSameBatch = (batch: Batch, { files, sendAsFile, caption }: AttachmentMessage): boolean =>
  batch.sendAsFile === sendAsFile &&
  batch.caption === caption.text &&
  batch.files.length === files.length &&
  batch.files.every((file, index) => file === files[index]);

/** Sends the files of one chat's dialog. */
export class AttachmentSender {
  /** The last try in a protected chat: a repeated one keeps its id, so it never makes a second message. */
  private batch: Batch | null = null;

  constructor(
    private readonly chatId: string,
    private readonly services: AttachmentServices,
  ) {}

  /** Resolves once the message is out, in a plain chat once it is on its way. */
  async send(message: AttachmentMessage): Promise<void> {
    const { files, sendAsFile, mode } = message;
    if (mode === 'e2ee_enrolling') throw new Error(chatNotReadyText);
    const items = files.map(
      (file): FileToSend => ({
        file,
        displayMode: !sendAsFile && isMediaType(file.type) ? 'media' : 'file',
      }),
    );
    if (mode === 'legacy_plain') await this.handOver(message, items);
    else await this.sendProtected(message, items);
  }

  /** The user sees that the last try has failed. */
  failureSeen(): void {
    if (this.batch) this.services.files.failed(this.batch.messageId);
  }

  /** What the last try has sent, if it only seemed to fail. */
  async arrived(): Promise<Batch | null> {
    const { batch } = this;
    if (!batch) return null;
    const history = await this.services.protectedChats.localHistory(this.chatId);
    return history.some(({ messageId }) => messageId === batch.messageId) ? batch : null;
  }

  /** Takes back the last try, which would still go out by itself. Resolves with it when it has gone out already. */
  async giveUp(): Promise<Batch | null> {
    const { batch } = this;
    if (!batch) return null;
    const outcome = await this.services.protectedChats.cancelPending(this.chatId, batch.messageId);
    if (this.batch === batch) this.batch = null;
    this.services.files.end(batch.messageId);
    return outcome === 'accepted' ? batch : null;
  }

  private async handOver(
    { caption, reply, store, draft, cancelled }: AttachmentMessage,
    files: FileToSend[],
  ): Promise<void> {
    const { chatId, services } = this;
    const preparing = draft && store.prepareSend(chatId, draft.mutationId).catch(() => undefined);
    const jobId = services.uploads.enqueue({
      chatId,
      senderId: services.userId,
      caption: caption.text,
      contentFormat: 'markdown',
      linkPreviewDisabled: caption.linkPreviewDisabled,
      replyToMessageId: reply?.messageId,
      mentions: caption.mentions,
      files,
      prepareDraft: async () => {
        const version = await preparing;
        if (draft && !version) await store.releaseToOutbox(chatId, draft.mutationId);
        return version;
      },
      onCancelled: () => {
        services.files.end(messageId);
        cancelled();
      },
      onSent: () => services.files.end(messageId),
      onDraftSent: (version) => void store.releaseToOutbox(chatId, version.mutationId, version),
    });
    const messageId = clientMessageIdOf(jobId);
    await services.files.begin({
      chatId,
      messageId,
      names: namesOf(files),
      isProtected: false,
      caption: draft,
    });
  }

  private async sendProtected(message: AttachmentMessage, items: FileToSend[]): Promise<void> {
    const { caption, reply, store, draft, files, sendAsFile, partnerId } = message;
    const { chatId, services } = this;
    if (!this.batch || !isSameBatch(this.batch, message)) {
      if (await this.giveUp()) throw new Error(alreadySentText);
      this.batch = { messageId: crypto.randomUUID(), files, sendAsFile, caption: caption.text };
    }
    const { messageId } = this.batch;
    try {
      if (store.entry(chatId).conflict) throw new Error(draftConflictText);
      await services.files.begin({
        chatId,
        messageId,
        names: namesOf(items),
        isProtected: true,
        caption: draft,
      });
      // Without a version the message can't end the draft, so it is ended below.
      const draftVersion = draft
        ? store.prepareSend(chatId, draft.mutationId).catch(() => undefined)
        : Promise.resolve(undefined);
      const messageData = { linkPreviewDisabled: caption.linkPreviewDisabled, ...(reply && { reply }) };
      const details = { contentFormat: 'markdown', messageId, draftVersion, messageData, partnerId } as const;
      await services.protectedChats.sendAttachments(chatId, caption.text, items, details, message.signal);
      if (draft) await store.releaseToOutbox(chatId, draft.mutationId, await draftVersion);
      services.files.end(messageId);
      this.batch = null;
    } finally {
      if (message.signal.aborted) services.files.end(messageId);
    }
  }
}
