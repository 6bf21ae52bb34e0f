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
import { otherAttachmentsUnderWayText, tooManyAttachmentsText } from '../core/user-error-message';
import { chatPath } from './chat-records';
import type { RunningUpload } from './coordination';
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
const interruptedText = 'Отправка прервана. Можно отменить её или повторить.';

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

interface MessageWithFiles extends FileMessageDetails {
  chatId: string;
  textSource: string;
  items: readonly AttachmentItem[];
  takenBack: AbortSignal | undefined;
}

/** Sends messages with files. What is being uploaded survives a restart. */
export class Attachments {
  constructor(
    private readonly link: DeviceLink,
    private readonly log: GroupLog,
  ) {}

  /** `takenBack` ends it until the files are stored. Later only a cancellation does. */
  sendAttachments(
    chatId: string,
    textSource: string,
    items: readonly AttachmentItem[],
    details: FileMessageDetails = {},
    takenBack?: AbortSignal,
  ): Promise<string> {
    for (const { isUnattended, controller } of this.link.coordination.uploads.values()) {
      if (isUnattended) controller.abort();
    }
    const message = { ...details, chatId, textSource, items, takenBack };
    return this.inOneTab(chatId, async () => {
      if (takenBack?.aborted) throw new Error(interruptedText);
      return this.abortable(chatId, false, (running) => this.sendInTurn(running, message));
    });
  }

  /** Continues the chat's interrupted upload; returns its message's id. */
  async resumeAttachmentUpload(chatId: string): Promise<string | null> {
    const { uploads } = await this.link.store.attachment_uploads();
    return uploads.some((one) => one.chatId === chatId) ? this.resume(chatId) : null;
  }

  private resume(chatId: string, isUnattended = false): Promise<string | null> {
    return this.inOneTab(chatId, async () => {
      const { pending } = await this.link.store.attachment_upload_status({ chatId });
      const isTakenBack = this.link.coordination.takingBack.has(`${this.link.userId}:${chatId}`);
      if (!pending || isTakenBack) return null;
      return this.abortable(chatId, isUnattended, async (running) => {
        // Reading large files takes a while, and their user may already take them back.
        const upload = await this.pendingUpload(chatId);
        if (upload?.messageId !== pending.messageId) return null;
        try {
          return await this.finish(running, upload);
        } catch (error) {
          if (!(await this.giveUpLostUpload(upload, error))) throw error;
          return null;
        }
      });
    });
  }

  /** It would wait for ever in a chat that the account has lost. */
  private async giveUpLostUpload(
    { chatId, messageId }: PendingAttachmentUpload,
    error: unknown,
  ): Promise<boolean> {
    if (!(await this.log.groups.isChatLost(chatId, error))) return false;
    const { clientEventId } = await this.bindUpload(messageId);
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
      const key = `${this.link.userId}:${chatId}`;
      // The chat that it belongs to shows what is wrong with it.
      await isOverSoon(
        shareRun(resumptions, key, () => this.resume(chatId, true)),
        LONGEST_WAIT_MS,
      );
    }
  }

  /** Other tabs would upload the same files again. They can take them back all the same. */
  private inOneTab<T>(chatId: string, step: () => Promise<T>): Promise<T> {
    return this.link.inOneTab(`attachments-${chatId}`, () => this.serializeAttachments(chatId, step));
  }

  serializeAttachments<T>(chatId: string, step: () => Promise<T>): Promise<T> {
    const { coordination, userId } = this.link;
    return runInOrder(coordination.attachments, `${userId}:${chatId}`, step);
  }

  /** The registered controller lets a cancellation end the upload and its requests. */
  private async abortable<T>(
    chatId: string,
    isUnattended: boolean,
    step: (running: RunningUpload) => Promise<T>,
  ): Promise<T> {
    const { uploads } = this.link.coordination;
    const running = { controller: new AbortController(), isUnattended };
    const key = `${this.link.userId}:${chatId}`;
    uploads.set(key, running);
    try {
      return await step(running);
    } finally {
      if (uploads.get(key) === running) uploads.delete(key);
    }
  }

  /** With the ciphertext of every object; that of a lost one is empty. */
  async pendingUpload(chatId: string): Promise<PendingAttachmentUpload | null> {
    return (await this.link.store.attachment_upload_get({ chatId })).pending;
  }

  /** Gives the upload an event id, unless it has one, and returns the id that it keeps. */
  bindUpload(
    messageId: string,
    clientEventId: string = crypto.randomUUID(),
  ): Promise<{ clientEventId: string }> {
    return this.link.store.attachment_upload_bind({ messageId, clientEventId });
  }

  private async sendInTurn(running: RunningUpload, message: MessageWithFiles): Promise<string> {
    const { chatId, messageId } = message;
    const earlier = await this.pendingUpload(chatId);
    const isSame = !messageId || earlier?.messageId === messageId;
    if (!isSame && (await this.log.delivery.storedMessage(chatId, messageId))) return messageId;
    // An interruption has left it: its files go first.
    if (earlier) {
      try {
        const sent = await this.finish(running, earlier);
        if (isSame) return sent;
      } catch (error) {
        if (!(error instanceof FilesLost)) throw isSame ? error : new Error(otherAttachmentsUnderWayText);
        await this.withdraw(earlier);
      }
    }
    const { upload, pending } = await this.store(message);
    if (pending.messageId !== upload.messageId) {
      throw new Error('Другое окно уже отправляет вложение. Дождитесь завершения отправки.');
    }
    try {
      return await this.finish(running, upload, message.draftVersion);
    } catch (error) {
      await this.giveUpLostUpload(upload, error);
      throw error;
    }
  }

  private async withdraw({ chatId, messageId, attachments }: PendingAttachmentUpload): Promise<void> {
    const { clientEventId } = await this.bindUpload(messageId);
    const objectIds = attachmentObjectIds(attachments);
    await this.log.delivery.withdraw({ chatId, messageId, clientEventId, attachmentObjectIds: objectIds });
  }

  /** Until then only the page has the files, so the application waits for that when it is closed. */
  private async store(message: MessageWithFiles) {
    // Not while they go up: that may take an hour, in which the account has other things to do.
    const endActivity = beginCryptoActivity(this.link.userId);
    const work = this.encrypt(message).then(async (upload) => {
      // Known by now as a rule: then the message ends its caption's draft also after a restart.
      upload.draftVersion = await Promise.race([message.draftVersion, undefined]);
      if (message.takenBack?.aborted) throw new Error(interruptedText);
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
      messageId: message.messageId ?? crypto.randomUUID(),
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
    running: RunningUpload,
    upload: PendingAttachmentUpload,
    preparing?: Promise<DraftVersion | undefined>,
  ): Promise<string> {
    const { chatId, messageId } = upload;
    running.messageId = messageId;
    if (!(await this.log.delivery.storedMessage(chatId, messageId))) {
      await this.uploadAndSend(running.controller.signal, upload, preparing);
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
      if (signal.aborted) throw new Error(interruptedText);
      await this.uploadObject(signal, envelope, ciphertext, clientEventId);
    }
    const draftVersion = (await preparing) ?? upload.draftVersion ?? (await this.draftWithCaption(upload));
    if (signal.aborted) throw new Error(interruptedText);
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
    const response = await fetch(this.link.baseUrl + path, init).catch((error) => {
      throw signal.aborted ? error : cryptoNetworkError();
    });
    await this.link.readResponse(response, 'PUT', path);
  }
}
