import {
  ATTACHMENT_SIZE_LIMIT_TEXT,
  exceedsAttachmentSizeLimit,
} from '@nadri/shared/attachments/upload-limits';
import { MAX_MESSAGE_LENGTH } from '@nadri/shared/chat/outbox-state';
import { E2EE_ATTACHMENT_LIMIT, E2EE_ATTACHMENT_LIMIT_MESSAGE } from '@nadri/shared/e2ee/attachment-envelope';
import {
  type AttachmentUploadRequest,
  clientMessageIdOf,
} from '../../attachments/uploads/attachment-upload-queue';
import type { DraftValue } from '../../content/draft-value';
import { fixFileType, isMediaType } from '../../content/media-files';
import { UserError } from '../../core/user-error';
import {
  alreadySentText,
  chatNotReadyText,
  draftConflictText,
  mentionsUnavailableText,
} from '../../core/user-error-message';
import type { CancelOutcome } from '../../e2ee/actions';
import { isFolder } from './attachments/sortable-files';
import type { ComposerServices } from './composer-services';
import type { DraftStore } from './drafts/draft-store';
import type { Caption } from './drafts/drafts';
import { type ComposedText, composeText, draftOf, textTooLongText, type Written } from './written';

const CANCEL_AGAIN_MS = 250;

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
  /** The caption, which is the chat's draft. */
  readonly written: Written;
  /** What else the draft has. It stays. */
  readonly below: DraftValue | null;
  /** For whom alone it is, in a chat of two. */
  readonly partnerId: string | undefined;
}

interface Attempt extends AttachmentMessage {
  readonly caption: ComposedText;
  readonly items: AttachmentUploadRequest['files'];
  readonly store: DraftStore;
  /** The draft that is the caption. */
  readonly draft: Caption | undefined;
  /** Aborted when the user takes it back while it is still being prepared. */
  readonly signal: AbortSignal;
}

interface Batch extends Pick<AttachmentMessage, 'files' | 'sendAsFile'> {
  readonly messageId: string;
  readonly caption: string;
}

const isSameBatch = (batch: Batch, { files, sendAsFile, caption }: Attempt): boolean =>
  batch.sendAsFile === sendAsFile &&
  batch.caption === caption.text &&
  batch.files.length === files.length &&
  batch.files.every((file, index) => file === files[index]);

/** Sends the files of one chat's dialog. */
export class AttachmentSender {
  /** The last try in a protected chat: a repeated one keeps its id, so it never makes a second message. */
  private batch: Batch | null = null;
  private underWay: { readonly sent: Promise<void>; readonly cancellation: AbortController } | null = null;

  constructor(
    private readonly chatId: string,
    private readonly services: ComposerServices,
  ) {}

  /**
   * Resolves once the message is out, in a plain chat once it is on its way; with false if the user has taken it back.
   */
  async send(message: AttachmentMessage): Promise<boolean> {
    const cancellation = new AbortController();
    const sent = this.sendOnce(message, cancellation.signal);
    this.underWay = { sent, cancellation };
    try {
      await sent;
      return true;
    } catch (error) {
      if (!cancellation.signal.aborted) throw error;
      return false;
    } finally {
      this.underWay = null;
    }
  }

  private async sendOnce(message: AttachmentMessage, signal: AbortSignal): Promise<void> {
    const { chatId, services } = this;
    const { files, sendAsFile, written, below, partnerId } = message;
    const caption = composeText(written);
    if (caption.text.length > MAX_MESSAGE_LENGTH) throw new UserError(textTooLongText);
    const mode = await services.modes.cryptoMode(chatId);
    const store = await services.drafts.open(chatId);
    const isPlain = mode === 'legacy_plain';
    if (caption.mentions.length > 0 && !isPlain) throw new Error(mentionsUnavailableText);
    if (mode === 'e2ee_enrolling') throw new Error(chatNotReadyText);
    const items: Attempt['items'] = files.map((file) => ({
      file,
      displayMode: !sendAsFile && isMediaType(file.type) ? 'media' : 'file',
    }));
    const { mutationId } = store.entry(chatId);
    const draft = written.text ? { mutationId, value: draftOf(written, partnerId), below } : undefined;
    const attempt = { ...message, caption, items, store, draft, signal };
    if (isPlain) await this.handOver(attempt);
    else await this.sendProtected(attempt);
  }

  /** Takes back all that the chat is sending. */
  async cancel(): Promise<CancelOutcome> {
    const { chatId, services, underWay } = this;
    underWay?.cancellation.abort();
    let outcome = await services.cancelPending(chatId);
    // These files may still wait for others of the chat, where they can't be cancelled yet.
    while (outcome === 'empty' && underWay && this.underWay === underWay) {
      await new Promise((resolve) => setTimeout(resolve, CANCEL_AGAIN_MS));
      outcome = await services.cancelPending(chatId);
    }
    return outcome;
  }

  /** The user sees that the last try has failed. */
  failureSeen(): void {
    if (this.batch) this.services.unconfirmed.failed(this.batch.messageId);
  }

  /** What the last try has sent, if it only seemed to fail. */
  async arrived(): Promise<Batch | null> {
    await this.underWay?.sent.catch(() => {});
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
    this.services.unconfirmed.end(batch.messageId);
    return outcome === 'accepted' ? batch : null;
  }

  private begin(messageId: string, { items, draft: caption }: Attempt, isProtected: boolean): Promise<void> {
    const names = items.map(({ file }) => file.name);
    return this.services.unconfirmed.begin({ chatId: this.chatId, messageId, names, isProtected, caption });
  }

  private async handOver(attempt: Attempt): Promise<void> {
    const { caption, written, items: files, store, draft } = attempt;
    const { chatId, services } = this;
    const preparing = draft && store.prepareSend(chatId, draft.mutationId).catch(() => undefined);
    if (draft) store.goesOut(chatId, draft.mutationId);
    /** From then on the service may have the message. */
    let isSent = false;
    const jobId = services.uploads.enqueue({
      chatId,
      senderId: services.userId,
      caption: caption.text,
      contentFormat: 'markdown',
      linkPreviewDisabled: caption.linkPreviewDisabled,
      replyToMessageId: written.reply?.messageId,
      mentions: caption.mentions,
      files,
      prepareDraft: async () => {
        isSent = true;
        const version = await preparing;
        if (draft && !version) await store.releaseToOutbox(chatId, draft.mutationId);
        return version;
      },
      onCancelled: () => {
        if (isSent) return services.unconfirmed.discard(messageId);
        services.unconfirmed.end(messageId);
        if (!draft) return;
        store.staysHere(chatId, draft.mutationId);
        // Something else may stand there by now.
        services.drafts.putBack(chatId, draft.value).catch(() => {});
      },
      onSent: () => services.unconfirmed.end(messageId),
      onDraftSent: (version) => void store.releaseToOutbox(chatId, version.mutationId, version),
    });
    const messageId = clientMessageIdOf(jobId);
    await this.begin(messageId, attempt, false);
  }

  private async sendProtected(attempt: Attempt): Promise<void> {
    const { caption, written, files, sendAsFile, partnerId, items, store, draft, signal } = attempt;
    const { reply } = written;
    const { chatId, services } = this;
    if (!this.batch || !isSameBatch(this.batch, attempt)) {
      if (await this.giveUp()) throw new Error(alreadySentText);
      this.batch = { messageId: crypto.randomUUID(), files, sendAsFile, caption: caption.text };
    }
    const { messageId } = this.batch;
    try {
      if (store.entry(chatId).conflict) throw new Error(draftConflictText);
      await this.begin(messageId, attempt, true);
      // Without a version the message can't end the draft, so it is ended below.
      const draftVersion = draft
        ? store.prepareSend(chatId, draft.mutationId).catch(() => undefined)
        : Promise.resolve(undefined);
      const messageData = { linkPreviewDisabled: caption.linkPreviewDisabled, ...(reply && { reply }) };
      const details = { contentFormat: 'markdown', messageId, draftVersion, messageData, partnerId } as const;
      await services.protectedChats.sendAttachments(chatId, caption.text, items, details, signal);
      if (draft) await services.drafts.endCaption(chatId, draft, await draftVersion);
      services.unconfirmed.end(messageId);
      this.batch = null;
    } finally {
      if (signal.aborted) services.unconfirmed.end(messageId);
    }
  }
}
