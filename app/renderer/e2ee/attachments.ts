import { unlessSilent } from '@nadri/api-client/unless-silent';
import {
  type AttachmentEnvelope,
  attachmentObjectIds,
  E2EE_ATTACHMENT_LIMIT,
} from '@nadri/shared/e2ee/attachment-envelope';
import type { PendingAttachmentUpload } from '@nadri/shared/e2ee/crypto-record';
import { b64, unb64 } from '@nadri/shared/e2ee/encoding';
import type { DraftValue } from '../content/draft-value';
import type { AttachmentItem } from '../content/prepare-encrypted-attachment';
import { beforeClosing } from '../core/closing';
import { UserError } from '../core/user-error';
import {
  interruptedText,
  otherAttachmentsUnderWayText,
  tooManyAttachmentsText,
} from '../core/user-error-message';
import { chatPath } from './chat-records';
import { beginCryptoActivity } from './crypto-activity';
import type { DeviceLink } from './device-link';
import type { GroupLog } from './groups/group-log';
import type { DraftVersion } from './groups/self-delivery';
import type { MessageData, MessageDetails } from './groups/sending';
import { isOverSoon, runInOrder, shareRun } from './queues';
import { cryptoNetworkError, isAttachmentExpired } from './transport-errors';

const MAX_FILES = 10;
/** Then the interrupted files of other chats go on beside them: a service may never answer an upload. */
const LONGEST_WAIT_MS = 60_000;

/** A damaged store, or an earlier version, has lost what was still to go up. */
class FilesLost extends UserError {
  constructor() {
    super('Файлы неотправленного сообщения утеряны. Отмените отправку и выберите их снова.');
  }
}

interface FileMessageDetails extends Omit<MessageDetails, 'draftVersion'> {
  /** Awaited once the files are stored: the service may take long to answer. Never fails. */
  draftVersion?: Promise<DraftVersion | undefined>;
  /** For whom alone it is, in a chat of two. */
  partnerId?: string | undefined;
}

type HeldFiles = Pick<PendingAttachmentUpload, 'chatId' | 'messageId'>;

interface MessageWithFiles extends FileMessageDetails {
  chatId: string;
  messageId: string;
  textSource: string;
  items: readonly AttachmentItem[];
  /** Its caller has given no id: whatever was interrupted in the chat is taken for it. */
  isUnnamed: boolean;
}

/** Sends messages with files. What is being uploaded survives a restart. */
export class Attachments {
  constructor(
    private readonly link: DeviceLink,
    private readonly log: GroupLog,
  ) {}

  /** `takenBack` ends it, also while it waits for its turn. Once the files are stored, they are to be cancelled, too. */
  sendAttachments(
    chatId: string,
    textSource: string,
    items: readonly AttachmentItem[],
    details: FileMessageDetails = {},
    takenBack?: AbortSignal,
  ): Promise<string> {
    const { uploads } = this.link.coordination;
    uploads.stopUnattended();
    const signals = [uploads.chatSignal(this.placeOf(chatId)), ...(takenBack ? [takenBack] : [])];
    const { messageId = crypto.randomUUID() } = details;
    const message = { ...details, chatId, messageId, textSource, items, isUnnamed: !details.messageId };
    const send = async (cancelled: AbortSignal) => {
      const signal = AbortSignal.any([cancelled, ...signals]);
      try {
        return await this.sendInTurn(signal, message);
      } catch (error) {
        throw signal.aborted ? new UserError(interruptedText) : error;
      }
    };
    return this.inOneTab(chatId, () => this.run(message, send));
  }

  /** Continues the chat's interrupted upload; returns its message's id. */
  async resumeAttachmentUpload(chatId: string): Promise<string | null> {
    const { uploads } = await this.link.store.attachment_uploads();
    return uploads.some((one) => one.chatId === chatId) ? this.resume(chatId) : null;
  }

  private resume(chatId: string, isUnattended = false): Promise<string | null> {
    return this.inOneTab(chatId, async () => {
      const { pending } = await this.link.store.attachment_upload_status({ chatId });
      if (!pending || this.cancellationOf(pending)) return null;
      const goOn = async (signal: AbortSignal) => {
        // Reading large files takes a while, and their user may already take them back.
        const upload = await this.pendingUpload(chatId);
        if (upload?.messageId !== pending.messageId) return null;
        try {
          return await this.finish(signal, upload);
        } catch (error) {
          if (signal.aborted || (await this.giveUpLostUpload(upload, error))) return null;
          throw error;
        }
      };
      return this.run(pending, goOn, isUnattended);
    });
  }

  /** It would wait for ever in a chat that the account has lost. */
  private async giveUpLostUpload(upload: PendingAttachmentUpload, error: unknown): Promise<boolean> {
    const { chatId } = upload;
    if (!(await this.log.groups.isChatLost(chatId, error))) return false;
    const clientEventId = await this.eventIdOf(upload);
    await this.link.store.cancel_local_send({ chatId, clientEventId });
    return true;
  }

  /**
   * Goes on with files that a crash or a lost connection has stopped. Nobody waits for them here: with a slow connection that
   * takes minutes.
   */
  finishInterruptedUpload(): void {
    const { resumptions } = this.link.coordination;
    shareRun(resumptions, this.link.userId, () => this.resumeAll()).catch(() => {});
  }

  private async resumeAll(): Promise<void> {
    const { resumptions } = this.link.coordination;
    const { uploads } = await this.link.store.attachment_uploads();
    for (const { chatId } of uploads) {
      // The chat that it belongs to shows what is wrong with it.
      await isOverSoon(
        shareRun(resumptions, this.placeOf(chatId), () => this.resume(chatId, true)),
        LONGEST_WAIT_MS,
      );
    }
  }

  /** Other tabs would upload the same files again. They can take them back all the same. */
  private inOneTab<T>(chatId: string, step: () => Promise<T>): Promise<T> {
    return this.link.inOneTab(`attachments-${chatId}`, () => this.serializeAttachments(chatId, step));
  }

  private serializeAttachments<T>(chatId: string, step: () => Promise<T>): Promise<T> {
    return runInOrder(this.link.coordination.attachments, this.placeOf(chatId), step);
  }

  private placeOf(chatId: string): string {
    return `${this.link.userId}:${chatId}`;
  }

  /** The signal ends the upload when the message is taken back. */
  private run<T>(
    { chatId, messageId }: HeldFiles,
    send: (signal: AbortSignal) => Promise<T>,
    isUnattended = false,
  ): Promise<T> {
    const message = { place: this.placeOf(chatId), messageId, isUnattended };
    return this.link.coordination.uploads.run(message, send);
  }

  private cancellationOf({ chatId, messageId }: HeldFiles): Promise<unknown> | undefined {
    return this.link.coordination.uploads.cancellationOf(this.placeOf(chatId), messageId);
  }

  /** Ends what goes up of the chat, or the given message alone, and keeps it from going on until `cancel` is through. */
  takeBack<T>(
    chatId: string,
    onlyId: string | undefined,
    cancel: (ended: Promise<unknown>) => Promise<T>,
  ): Promise<T> {
    return this.link.coordination.uploads.takeBack(this.placeOf(chatId), onlyId, cancel);
  }

  /** With the ciphertext of every object; that of a lost one is empty. */
  async pendingUpload(chatId: string): Promise<PendingAttachmentUpload | null> {
    return (await this.link.store.attachment_upload_get({ chatId })).pending;
  }

  /** Uploads of earlier versions are given one now. */
  async eventIdOf({
    messageId,
    clientEventId,
  }: Pick<PendingAttachmentUpload, 'messageId' | 'clientEventId'>): Promise<string> {
    if (clientEventId) return clientEventId;
    const event = { messageId, clientEventId: crypto.randomUUID() };
    return (await this.link.store.attachment_upload_bind(event)).clientEventId;
  }

  private async sendInTurn(signal: AbortSignal, message: MessageWithFiles): Promise<string> {
    const { chatId, messageId } = message;
    const earlier = await this.pendingUpload(chatId);
    const isSame = message.isUnnamed || earlier?.messageId === messageId;
    if (!isSame && (await this.log.delivery.storedMessage(chatId, messageId))) return messageId;
    signal.throwIfAborted();
    // Otherwise it would find what is stored here next, or that would go up again.
    const cancellation = this.cancellationOf(message) ?? (earlier && this.cancellationOf(earlier));
    if (cancellation) {
      await cancellation;
      return this.sendInTurn(signal, message);
    }
    if (!earlier) return this.sendNew(signal, message);
    try {
      // An interruption has left it: its files go first.
      const sent = await this.run(earlier, (its) => this.finish(its, earlier));
      if (isSame) return sent;
    } catch (error) {
      if (error instanceof FilesLost) await this.withdraw(earlier);
      else if (isSame) throw error;
      else if (await this.isStillToSend(earlier)) throw new Error(otherAttachmentsUnderWayText);
    }
    return this.sendInTurn(signal, message);
  }

  /** Its user may have taken it back, also in another tab. */
  private async isStillToSend(files: HeldFiles): Promise<boolean> {
    const { pending } = await this.link.store.attachment_upload_status({ chatId: files.chatId });
    return pending?.messageId === files.messageId && !this.cancellationOf(files);
  }

  private async sendNew(signal: AbortSignal, message: MessageWithFiles): Promise<string> {
    const { upload, pending } = await this.store(signal, message);
    if (pending.messageId !== upload.messageId) {
      throw new Error('Другое окно уже отправляет вложение. Дождитесь завершения отправки.');
    }
    try {
      return await this.finish(signal, upload, message.draftVersion);
    } catch (error) {
      await this.giveUpLostUpload(upload, error);
      throw error;
    }
  }

  private async withdraw(upload: PendingAttachmentUpload): Promise<void> {
    const clientEventId = await this.eventIdOf(upload);
    const objectIds = attachmentObjectIds(upload.attachments);
    await this.log.delivery.withdraw({ ...upload, clientEventId, attachmentObjectIds: objectIds });
  }

  /** Until then only the page has the files, so the application waits for that when it is closed. */
  private async store(signal: AbortSignal, message: MessageWithFiles) {
    // Not while they go up: that may take an hour, in which the account has other things to do.
    const endActivity = beginCryptoActivity(this.link.userId);
    const work = this.encrypt(message).then(async (upload) => {
      // Known by now as a rule: then the message ends its caption's draft also after a restart.
      upload.draftVersion = await Promise.race([message.draftVersion, undefined]);
      signal.throwIfAborted();
      const { pending } = await this.link.store.attachment_upload_set({ pending: upload });
      return { upload, pending };
    });
    const closeAnyway = beforeClosing(() => work);
    try {
      return await work;
    } finally {
      endActivity();
      closeAnyway();
    }
  }

  private async encrypt(message: MessageWithFiles): Promise<PendingAttachmentUpload> {
    const { chatId, textSource, contentFormat = 'plain', items, messageData } = message;
    const total = items.reduce((sum, { file }) => sum + file.size, 0);
    if (!items.length || items.length > MAX_FILES || total > E2EE_ATTACHMENT_LIMIT) {
      throw new Error(tooManyAttachmentsText);
    }
    const attachments: AttachmentEnvelope[] = [];
    const objects: PendingAttachmentUpload['objects'] = [];
    for (const item of items) {
      const prepared = await this.link.services.prepareAttachment(chatId, item);
      attachments.push(prepared.envelope);
      for (const { envelope, ciphertext } of prepared.objects) {
        objects.push({ envelope, ciphertext: b64(new Uint8Array(await ciphertext.arrayBuffer())) });
      }
    }
    const partnerId = message.partnerId ?? (await this.link.partnerOf(chatId));
    return {
      chatId,
      ...(partnerId && { partnerId }),
      messageId: message.messageId,
      clientEventId: crypto.randomUUID(),
      messageData,
      textSource,
      contentFormat,
      attachments,
      objects,
    };
  }

  /** Uploads what is missing, sends the message and forgets the upload. */
  private async finish(
    signal: AbortSignal,
    upload: PendingAttachmentUpload,
    preparing?: Promise<DraftVersion | undefined>,
  ): Promise<string> {
    const { chatId, messageId } = upload;
    if (!(await this.log.delivery.storedMessage(chatId, messageId))) {
      await this.uploadAndSend(signal, upload, preparing);
    }
    await this.link.store.attachment_upload_clear({ messageId });
    return messageId;
  }

  private async uploadAndSend(
    signal: AbortSignal,
    upload: PendingAttachmentUpload,
    preparing?: Promise<DraftVersion | undefined>,
  ): Promise<void> {
    const { chatId, clientEventId } = upload;
    await this.log.rosters.assertContactSend(chatId);
    for (const { envelope, ciphertext } of upload.objects) {
      signal.throwIfAborted();
      await this.uploadObject(signal, envelope, ciphertext, clientEventId);
    }
    const draftVersion = (await preparing) ?? upload.draftVersion ?? (await this.draftWithCaption(upload));
    signal.throwIfAborted();
    const messageData = upload.messageData as MessageData | undefined;
    await this.log.sending.send(chatId, upload.textSource, { ...upload, messageData, draftVersion });
  }

  /** Uploads of earlier versions don't say which draft ends with their message. */
  private async draftWithCaption({ chatId, textSource }: PendingAttachmentUpload) {
    const { saved } = await this.link.store.get_draft_payload({ chatId });
    const draft = saved?.payload;
    if (!draft || (draft['value'] as DraftValue | null)?.text !== textSource) return undefined;
    return { revision: Number(draft['baseRevision']) + 1, mutationId: String(draft['mutationId']) };
  }

  private async uploadObject(
    signal: AbortSignal,
    { chatId, objectId, ciphertextSize, ciphertextSha256 }: AttachmentEnvelope,
    ciphertext: string,
    clientEventId: string | undefined,
  ): Promise<void> {
    const reservation = {
      objectId,
      ciphertextSize,
      ciphertextDigest: ciphertextSha256,
      formatVersion: 1,
      ...(clientEventId && { clientEventId }),
    };
    const reserve = () => this.link.signedRequest('POST', `${chatPath(chatId)}/attachments`, reservation);
    const { status } = await reserve().catch(async (error) => {
      if (!isAttachmentExpired(error)) throw error;
      // Only a cancellation frees the place. No event has this id: the message itself is still to be sent.
      const body = { clientEventId: crypto.randomUUID(), objectIds: [objectId] };
      await this.link.signedRequest('POST', `${chatPath(chatId)}/cancel`, body);
      return reserve();
    });
    if (status !== 'reserved') return;
    if (!ciphertext) throw new FilesLost();

    const path = `${chatPath(chatId)}/attachments/${objectId}`;
    const form = new FormData();
    form.append(
      'ciphertext',
      new Blob([unb64(ciphertext)], { type: 'application/octet-stream' }),
      'ciphertext',
    );
    // The form's own content type names its boundary.
    const { 'Content-Type': _, ...headers } = await this.link.proofHeaders('PUT', path);
    const fetch = unlessSilent(this.link.services.fetch);
    const init = {
      method: 'PUT',
      headers,
      body: form,
      credentials: 'include',
      signal,
      isUpload: true,
    } as const;
    const response = await fetch(this.link.baseUrl + path, init).catch(() => {
      throw cryptoNetworkError();
    });
    await this.link.readResponse(response, 'PUT', path);
  }
}
