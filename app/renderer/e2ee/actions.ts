import type { AttachmentEnvelope } from '@nadri/shared/e2ee/attachment-envelope';
import { attachmentObjectIds } from '@nadri/shared/e2ee/attachment-envelope';
import type { ApplicationPayload, ContentFormat } from '@nadri/shared/e2ee/history-types';
import type { OfferedSend } from '@nadri/shared/e2ee/store/store-operations';
import { fetchAttachmentBlob } from '../content/fetch-attachment-blob';
import type { AttachmentItem } from '../content/prepare-encrypted-attachment';
import { registerEncryptedAttachment } from '../content/register-encrypted-attachment';
import { beforeClosing } from '../core/closing';
import { UserError } from '../core/user-error';
import type { Attachments } from './attachments';
import type { DeviceLink } from './device-link';
import { cancelledText } from './groups/conflicts';
import type { Enrollment } from './groups/enrollment';
import type { GroupLog } from './groups/group-log';
import type { SendDetails } from './groups/sending';
import type { History } from './history';
import { apiFailureStatus, isCryptoNetworkError, onItsWay } from './transport-errors';

export type MessageActionKind = 'edit' | 'reaction' | 'delete' | 'pin' | 'unpin';

export type CancelOutcome = 'accepted' | 'cancelled' | 'empty';

/** Something of a chat that the service has not taken yet. */
interface Unsent {
  chatId: string;
  messageId: string;
  clientEventId: string;
  attachmentObjectIds?: string[];
  isUpload?: true;
}

interface ForwardData {
  snapshot: { sourceChatId?: string; sourceMessageId?: string };
}

interface CopyDetails extends Pick<SendDetails, 'partnerId' | 'isWanted'> {
  /** The message as its user sees it, while its correction is still on its way. */
  corrected?: { textSource: string; contentFormat: ContentFormat } | undefined;
}

const unavailableText = 'Сообщение недоступно.';

/** Changes messages, passes them on and takes unsent ones back. */
export class Actions {
  constructor(
    private readonly link: DeviceLink,
    private readonly log: GroupLog,
    private readonly attachments: Attachments,
    private readonly histories: History,
    private readonly enrollment: Enrollment,
  ) {}

  /**
   * Resolves once the service has taken the action. When that is interrupted, `isOnItsWay` says whether it still will. `isWanted`
   * is asked right before it is encrypted: its user may have taken it back since.
   */
  async action(
    chatId: string,
    kind: MessageActionKind,
    targetMessageId: string,
    fields: Record<string, unknown> = {},
    isWanted?: SendDetails['isWanted'],
  ): Promise<void> {
    try {
      await this.link.withMetadataSnapshot(() => this.act(chatId, kind, targetMessageId, fields, isWanted));
    } catch (error) {
      const isStored =
        isCryptoNetworkError(error) &&
        isSameAction(await this.log.delivery.pendingSend(chatId), chatId, kind, targetMessageId, fields);
      throw isStored ? onItsWay(error) : error;
    }
  }

  private async act(
    chatId: string,
    kind: MessageActionKind,
    targetMessageId: string,
    fields: Record<string, unknown>,
    isWanted: SendDetails['isWanted'],
  ): Promise<void> {
    await this.log.rosters.assertContactSend(chatId);
    await this.log.sending.prepareChatSend(chatId);
    const pending = await this.log.delivery.pendingSend(chatId);
    await this.log.receiving.sync(chatId);
    await this.log.sending.regroupForOvertaken(chatId);
    if (await this.log.membership.reconcileMembership(chatId)) await this.log.receiving.sync(chatId);
    if (isSameAction(pending, chatId, kind, targetMessageId, fields)) return;

    const target = await this.log.delivery.storedMessage(chatId, targetMessageId);
    // Everybody would ignore the new text, and its author would lose it.
    if (kind === 'edit' && target?.deletedAt) throw new UserError('Сообщение уже удалено.');
    if (!target?.senderUserId) throw new UserError(unavailableText);
    await this.log.membership.routineUpdate(chatId);
    const isForeign = target.senderUserId !== this.link.userId;
    const payload: ApplicationPayload = {
      ...(kind === 'edit' ? await this.withPreviews(fields) : fields),
      chatId,
      senderUserId: this.link.userId,
      contentVersion: 1,
      kind,
      messageId: crypto.randomUUID(),
      targetMessageId,
      targetSequence: target.sequence,
      clientEventId: crypto.randomUUID(),
      moderation: kind === 'pin' || kind === 'unpin' || (kind === 'delete' && isForeign),
    };
    const deliver = (event: ApplicationPayload) =>
      this.log.delivery.prepareAndDeliver(chatId, event, event.messageId, isWanted);
    try {
      await deliver(payload);
    } catch (error) {
      if (!(await this.log.delivery.takeBackOvertaken(chatId, payload.messageId))) throw error;
      await this.log.membership.reconcileMembership(chatId);
      const again = { ...payload, clientEventId: crypto.randomUUID() };
      await deliver(again).catch(async (reason) => {
        // Its user reads that it has failed, and may do it again.
        await this.log.delivery.takeBackOvertaken(chatId, payload.messageId);
        throw reason;
      });
    }
  }

  private withPreviews(fields: Record<string, unknown>): Promise<Record<string, unknown>> {
    const contentFormat: ContentFormat = fields['contentFormat'] === 'markdown' ? 'markdown' : 'plain';
    return this.log.sending.previewData(String(fields['textSource'] ?? ''), contentFormat, fields);
  }

  /** Files are downloaded, decrypted, and encrypted again for the other chat. */
  async forward(
    sourceChatId: string,
    messageId: string,
    targetChatId: string,
    attribution: unknown,
    // An id of its own, or an earlier unsent message with the same text would be taken for this one.
    copyId: string = crypto.randomUUID(),
    { corrected, ...sending }: CopyDetails = {},
  ): Promise<string> {
    // A copy that is just being taken back won't arrive.
    await this.link.coordination.uploads.cancellationOf(`${this.link.userId}:${targetChatId}`, copyId);
    const underWay = await this.copyUnderWay(targetChatId);
    const source = (await this.histories.history(sourceChatId)).find(
      (message) => message.messageId === messageId,
    );
    if (!source || source.deletedAt) throw new UserError(unavailableText);
    const snapshot = underWay?.forward?.snapshot;
    if (underWay && snapshot?.sourceChatId === sourceChatId && snapshot.sourceMessageId === messageId) {
      return underWay.messageId;
    }

    const { textSource, contentFormat } = corrected ?? source;
    const { linkPreviewDisabled, linkPreview = null, nadriLinkPreview = null } = source;
    const messageData = {
      forward: {
        snapshot: { sourceChatId, sourceMessageId: messageId, textSource, contentFormat },
        attribution: source.forward?.attribution ?? attribution,
      },
      linkPreviewDisabled,
      // A corrected text gets previews of its own.
      ...(!corrected && { linkPreview, nadriLinkPreview }),
    };
    const items: AttachmentItem[] = [];
    for (const envelope of source.attachments ?? []) items.push(await this.download(sourceChatId, envelope));
    return this.sendCopy(targetChatId, copyId, textSource, { ...sending, contentFormat, messageData }, items);
  }

  /** When this fails, nothing goes out later but what a bad connection has held up. */
  async sendCopy(
    chatId: string,
    messageId: string,
    textSource: string,
    data: Pick<SendDetails, 'contentFormat' | 'messageData' | 'partnerId' | 'isWanted'>,
    items: readonly AttachmentItem[] = [],
  ): Promise<string> {
    const details = { ...data, messageId };
    try {
      // Its members may have got their first device since anybody has opened it.
      if (!(await this.enrollment.isProtected(chatId)))
        await this.enrollment.resumeEnrollment(chatId, 'send');
      // Its first message may still wait after another device has set the chat up. One that is refused stops no other.
      else
        await this.enrollment.resumeEnrollment(chatId, 'first message').catch((error) => {
          if (isCryptoNetworkError(error)) throw error;
        });
      // For files nobody asks later: from here on their upload can be ended.
      if ((await data.isWanted?.()) === false) throw new Error(cancelledText);
      return items.length
        ? await this.attachments.sendAttachments(chatId, textSource, items, details)
        : await this.log.sending.send(chatId, textSource, details);
    } catch (error) {
      if (isCryptoNetworkError(error)) throw error;
      // It may have gone out meanwhile.
      const outcome = await this.cancelPending(chatId, messageId).catch(async (failure) => {
        // What the service has refused already can be taken back without it.
        if (await this.log.delivery.takeBackOvertaken(chatId, messageId)) return 'cancelled';
        if (isCryptoNetworkError(failure)) throw failure;
        return null;
      });
      if (outcome !== 'accepted') throw error;
      return messageId;
    }
  }

  private async copyUnderWay(
    chatId: string,
  ): Promise<{ messageId: string; forward?: ForwardData } | undefined> {
    const upload = await this.attachments.pendingUpload(chatId);
    const send = await this.log.delivery.pendingSend(chatId);
    if (upload) {
      const { forward } = (upload.messageData ?? {}) as { forward?: ForwardData };
      return { messageId: upload.messageId, forward };
    }
    if (send?.chatId !== chatId) return undefined;
    return { messageId: send.messageId, forward: send.payload.forward as ForwardData | undefined };
  }

  private async download(chatId: string, envelope: AttachmentEnvelope): Promise<AttachmentItem> {
    const { url } = registerEncryptedAttachment(chatId, envelope, this.link.baseUrl);
    const blob = await fetchAttachmentBlob(url, this.link.runtime.getToken(), undefined, this.link.baseUrl);
    const { originalName, mimeType, displayMode, type, duration, waveform } = envelope;
    return {
      file: new File([blob], originalName, { type: mimeType }),
      displayMode,
      kind: type,
      duration,
      waveform,
    };
  }

  async pendingStatus(chatId: string): Promise<{ pending: boolean }> {
    return { pending: (await this.unsentMessages(chatId)).length > 0 };
  }

  /** The ids of the messages that `cancelPending` would take back. */
  async unsentMessages(chatId: string): Promise<string[]> {
    const { delivery } = this.log;
    const { uploads } = await this.link.store.attachment_uploads();
    const held = [
      await delivery.pendingSend(chatId),
      await delivery.overtakenSend(chatId),
      ...uploads.filter((one) => one.chatId === chatId),
    ];
    return [...new Set(held.flatMap((one) => one?.messageId ?? []))];
  }

  /** Takes back what is unsent in the chat, or the given message alone, unless the service has it already. */
  cancelPending(chatId: string, onlyId?: string): Promise<CancelOutcome> {
    return this.attachments.takeBack(chatId, onlyId, async (ended) => {
      const forgetting = this.forgetFiles(chatId, onlyId);
      // Whoever has chosen the wrong chat may close the application right after.
      const files = await forgetting.finally(beforeClosing(() => forgetting));
      await ended;
      return this.cancelUnsent(chatId, onlyId, files);
    });
  }

  /**
   * Before the service is asked and the files are read: both may take long, and if the application ended meanwhile, the next
   * start would send them. What is encrypted already may have arrived, and stays until the service says so.
   */
  private async forgetFiles(chatId: string, onlyId: string | undefined): Promise<Unsent[]> {
    const { pending } = await this.link.store.attachment_upload_status({ chatId });
    if (!pending || (onlyId && pending.messageId !== onlyId)) return [];
    if (await this.log.delivery.storedMessage(chatId, pending.messageId)) return [];
    const clientEventId = await this.attachments.eventIdOf(pending);
    const event = { chatId, clientEventId, isUnencrypted: true };
    const { cancelled, objectIds = [] } = await this.link.store.cancel_local_send(event);
    return cancelled ? [{ ...pending, clientEventId, attachmentObjectIds: objectIds, isUpload: true }] : [];
  }

  private async cancelUnsent(
    chatId: string,
    onlyId: string | undefined,
    files: readonly Unsent[],
  ): Promise<CancelOutcome> {
    const isMeant = ({ messageId }: Unsent) => !onlyId || messageId === onlyId;
    let unsent = [...files, ...(await this.unsent(chatId))].filter(isMeant);
    const messageIds = [...new Set(unsent.map(({ messageId }) => messageId))];
    if (!messageIds.length) {
      const isForgotten = await this.enrollment.forgetFirstMessage(chatId, onlyId);
      if (onlyId && (await this.log.delivery.storedMessage(chatId, onlyId))) return 'accepted';
      return isForgotten ? 'cancelled' : 'empty';
    }
    // While its event is being cancelled, a message may be encrypted again and sent as another event.
    while (unsent[0]) {
      await this.takeBack(unsent[0]);
      unsent = (await this.unsent(chatId)).filter(({ messageId }) => messageIds.includes(messageId));
    }
    for (const messageId of messageIds) {
      if (await this.log.delivery.storedMessage(chatId, messageId)) return 'accepted';
    }
    const { initial } = await this.link.store.get_initial_send({ chatId });
    if (initial && messageIds.includes(initial.messageId)) {
      await this.link.store.clear_initial_send({ chatId, messageId: initial.messageId });
    }
    return 'cancelled';
  }

  private async unsentFiles(chatId: string): Promise<Unsent | null> {
    const upload = await this.attachments.pendingUpload(chatId);
    if (!upload) return null;
    const clientEventId = await this.attachments.eventIdOf(upload);
    const objectIds = attachmentObjectIds(upload.attachments);
    return { ...upload, clientEventId, attachmentObjectIds: objectIds, isUpload: true };
  }

  private async unsent(chatId: string): Promise<Unsent[]> {
    const held: (Unsent | null)[] = [
      await this.unsentFiles(chatId),
      await this.log.delivery.overtakenSend(chatId),
      await this.log.delivery.pendingSend(chatId),
      // Again, or one that is taken back between the two would slip by.
      await this.log.delivery.overtakenSend(chatId),
    ];
    return held.filter((one) => one !== null);
  }

  private async takeBack(unsent: Unsent): Promise<void> {
    const { chatId, messageId, clientEventId, isUpload } = unsent;
    if (isUpload && (await this.log.delivery.storedMessage(chatId, messageId))) {
      await this.link.store.attachment_upload_clear({ messageId });
      return;
    }
    if (!clientEventId) throw new Error('Старая отправка требует сверки с сервером.');
    try {
      const outcome = await this.log.delivery.withdraw(unsent);
      // It may still be set aside, as if the service didn't have it.
      if (outcome === 'accepted') await this.log.delivery.retryPendingSend(chatId);
    } catch (error) {
      // Files whose message was never encrypted: the service forgets them by itself.
      const isUnheard = isCryptoNetworkError(error) || !!apiFailureStatus(error);
      const isUnknownThere = isUpload && isUnheard && !(await this.isEncrypted(unsent));
      if (!isUnknownThere && !(await this.log.groups.isChatLost(chatId, error))) throw error;
      await this.link.store.cancel_local_send({ chatId, clientEventId });
    }
  }

  private async isEncrypted({ chatId, messageId }: Unsent): Promise<boolean> {
    const { delivery } = this.log;
    const pending = await delivery.pendingSend(chatId);
    return pending?.messageId === messageId || delivery.isOvertaken(chatId, messageId);
  }
}

const isSameAction = (
  pending: OfferedSend | null,
  chatId: string,
  kind: MessageActionKind,
  targetMessageId: string,
  fields: Record<string, unknown>,
): boolean =>
  pending?.chatId === chatId &&
  pending.payload.kind === kind &&
  pending.payload.targetMessageId === targetMessageId &&
  Object.entries(fields).every(
    ([name, value]) => JSON.stringify(value) === JSON.stringify(pending.payload[name]),
  );
