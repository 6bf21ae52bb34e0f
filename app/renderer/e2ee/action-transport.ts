/*
 * Sends edits, reactions, deletions and pins in encrypted chats, forwards messages, and cancels
 * what is unsent. An action is an event of its own that names its target by id and sequence and is
 * delivered like a message; a forward is a new message built from the source in the history. Both
 * first look at what is still pending, so that repeating an interrupted action doesn't produce a
 * second one. Cancelling gathers the records held for the chat and lets the service's answer
 * decide whether they are dropped or confirmed as sent.
 */
import type { AttachmentEnvelope } from '@nadri/shared/e2ee/attachment-envelope';
import { attachmentObjectIds } from '@nadri/shared/e2ee/attachment-envelope';
import type { PendingAttachmentUpload } from '@nadri/shared/e2ee/crypto-record';
import type { ApplicationPayload, ContentFormat } from '@nadri/shared/e2ee/history-types';
import { fetchAttachmentBlob } from '../content/fetch-attachment-blob';
import type { AttachmentItem } from '../content/prepare-encrypted-attachment';
import { registerEncryptedAttachment } from '../content/register-encrypted-attachment';
import { chatPath } from './chat-records';
import { HistoryTransport } from './history-transport';
import type { PendingSend } from './self-send-transport';

export type MessageActionKind = 'edit' | 'reaction' | 'delete' | 'pin' | 'unpin';

/**
 * `accepted` means that the service had the message already, so it stays sent; `empty` means that
 * nothing was held for the chat.
 */
export type CancelOutcome = 'accepted' | 'cancelled' | 'empty';

interface CancelAnswer {
  status: string;
  /**
   * Compared with the bytes of the local send before an acceptance is believed.
   */
  bytes?: string;
  sequence: number;
  createdAt: string;
}

/** What the account still has under way in one chat. */
interface Unsent {
  send: PendingSend | null;
  upload: PendingAttachmentUpload | null;
  /**
   * Without an event id, the service can't be asked to cancel it.
   */
  deferred: { chatId: string; messageId: string; clientEventId?: string } | null;
}

/**
 * Read from stored data by a cast alone, hence the optional ids.
 */
interface ForwardData {
  snapshot: { sourceChatId?: string; sourceMessageId?: string };
}

const unavailableText = 'Сообщение недоступно.';

/** Changes messages, passes them on and takes unsent ones back. */
export abstract class ActionTransport extends HistoryTransport {
  /** Resolves once the service has taken the action. */
  action(
    chatId: string,
    kind: MessageActionKind,
    targetMessageId: string,
    fields: Record<string, unknown> = {},
  ): Promise<void> {
    return this.withMetadataSnapshot(() => this.#act(chatId, kind, targetMessageId, fields));
  }

  async #act(
    chatId: string,
    kind: MessageActionKind,
    targetMessageId: string,
    fields: Record<string, unknown>,
  ): Promise<void> {
    // Both checks come before the payload is built, so a chat that may not be written to gets no
    // event.
    await this.assertContactSend(chatId);
    await this.prepareChatSend(chatId);
    // Taken before the sync, which may take a while: the comparison below is about what was
    // pending when the user acted, even if it has been settled since.
    const pending = await this.pendingSend();
    await this.sync(chatId);
    // A changed membership calls for a second sync, so that the target is looked up in the current
    // state.
    if (await this.reconcileMembership(chatId)) await this.sync(chatId);
    // Only the given fields are compared, by their JSON, so ids and previews added to the stored
    // payload don't matter. With no fields, as for a repeated pin, the chat, the kind and the
    // target decide.
    const isUnderWay =
      pending?.chatId === chatId &&
      pending.payload.kind === kind &&
      pending.payload.targetMessageId === targetMessageId &&
      Object.entries(fields).every(
        ([name, value]) => JSON.stringify(value) === JSON.stringify(pending.payload[name]),
      );
    // The same action was stored by an earlier attempt; a new event would carry it out twice.
    if (isUnderWay) return;

    const target = (await this.localHistory(chatId)).find(({ messageId }) => messageId === targetMessageId);
    if (!target) throw new Error(unavailableText);
    await this.routineUpdate(chatId);
    const isForeign = target.senderUserId !== this.userId;
    // The fields are spread first, so they can't override the sender, the ids or the kind. Pinning
    // and unpinning count as moderation, deleting only when the message is someone else's: an
    // author who deletes their own sends false.
    const payload: ApplicationPayload = {
      ...(kind === 'edit' ? await this.#withPreviews(fields) : fields),
      chatId,
      senderUserId: this.userId,
      contentVersion: 1,
      kind,
      messageId: crypto.randomUUID(),
      targetMessageId,
      targetSequence: target.sequence,
      clientEventId: crypto.randomUUID(),
      moderation: kind === 'pin' || kind === 'unpin' || (kind === 'delete' && isForeign),
    };
    try {
      await this.prepareAndDeliver(chatId, payload);
    } catch (error) {
      // False means that the event was not set aside for another try, so the failure is passed on.
      if (!(await this.takeBackDeferred(chatId, payload.messageId))) throw error;
      await this.reconcileMembership(chatId);
      // The message id stays, as it is still the same action, but the new encryption goes out
      // under a new event id. There is no third attempt.
      await this.prepareAndDeliver(chatId, { ...payload, clientEventId: crypto.randomUUID() });
    }
  }

  #withPreviews(fields: Record<string, unknown>): Promise<Record<string, unknown>> {
    // Anything but 'markdown', even a missing format, counts as plain.
    const contentFormat: ContentFormat = fields['contentFormat'] === 'markdown' ? 'markdown' : 'plain';
    return this.previewData(String(fields['textSource'] ?? ''), contentFormat, fields);
  }

  /** Files are downloaded, decrypted and encrypted anew for the other chat. */
  async forward(
    sourceChatId: string,
    messageId: string,
    targetChatId: string,
    attribution: unknown,
  ): Promise<string> {
    const underWay = await this.#copyUnderWay(targetChatId);
    const source = (await this.history(sourceChatId)).find((message) => message.messageId === messageId);
    // A deleted message can still be in the history, marked by `deletedAt`, and must not be passed
    // on.
    if (!source || source.deletedAt) throw new Error(unavailableText);
    const snapshot = underWay?.forward?.snapshot;
    // Repeating a forward whose copy is still pending returns the id of that copy. Once nothing is
    // pending, the same forward makes a new one.
    if (underWay && snapshot?.sourceChatId === sourceChatId && snapshot.sourceMessageId === messageId) {
      return underWay.messageId;
    }

    const { textSource, contentFormat, linkPreviewDisabled, linkPreview, nadriLinkPreview } = source;
    // A message that was itself forwarded keeps its earlier attribution; the one passed in only
    // serves for a first forward.
    const data = {
      forward: {
        snapshot: { sourceChatId, sourceMessageId: messageId, textSource, contentFormat },
        attribution: source.forward?.attribution ?? attribution,
      },
      linkPreviewDisabled,
      linkPreview: linkPreview ?? null,
      nadriLinkPreview: nadriLinkPreview ?? null,
    };
    // An id of its own, or an earlier unsent message with the same text would be taken for this one.
    const copyId = crypto.randomUUID();
    const items: AttachmentItem[] = [];
    // One after another, which keeps the order of the files. A download that fails ends the
    // forward before anything is sent.
    for (const envelope of source.attachments ?? []) items.push(await this.#download(sourceChatId, envelope));
    return items.length
      ? this.sendAttachments(targetChatId, textSource, contentFormat, items, undefined, copyId, data)
      : this.send(targetChatId, textSource, contentFormat, copyId, undefined, [], data);
  }

  async #copyUnderWay(chatId: string): Promise<{ messageId: string; forward?: ForwardData } | undefined> {
    const upload = await this.pendingUpload();
    const send = await this.pendingSend();
    // The upload is asked first; the stored send only counts when no upload is held for this chat.
    if (upload?.chatId === chatId) {
      const { forward } = (upload.messageData ?? {}) as { forward?: ForwardData };
      return { messageId: upload.messageId, forward };
    }
    if (send?.chatId !== chatId) return undefined;
    return { messageId: send.messageId, forward: send.payload.forward as ForwardData | undefined };
  }

  async #download(chatId: string, envelope: AttachmentEnvelope): Promise<AttachmentItem> {
    const { url } = registerEncryptedAttachment(chatId, envelope, this.baseUrl);
    const blob = await fetchAttachmentBlob(url, this.runtime.getToken(), undefined, this.baseUrl);
    const { originalName, mimeType, displayMode, type, duration, waveform } = envelope;
    // A blob has no file name, so name and type are restored from the envelope.
    return {
      file: new File([blob], originalName, { type: mimeType }),
      displayMode,
      kind: type,
      duration,
      waveform,
    };
  }

  async pendingStatus(chatId: string): Promise<{ pending: boolean }> {
    const { pending: upload } = await this.core('attachment_upload_status');
    const { deferred } = await this.core('deferred_send');
    const held = [await this.pendingSend(), upload, deferred];
    // The held records may belong to other chats, so each is compared with the asked one.
    return { pending: held.some((one) => one?.chatId === chatId) };
  }

  /** Takes back what is unsent in the chat, unless the service has it already. */
  async cancelPending(chatId: string): Promise<CancelOutcome> {
    // Stands outside the serialized part, so that a running upload is told to stop without waiting
    // for a turn there.
    this.coordination.uploads.get(this.userId)?.abort();
    return this.serializeAttachments(async () => {
      const unsent = await this.#unsent(chatId);
      const { send, upload, deferred } = unsent;
      // The message has arrived in the history already, and only the record of its upload is left
      // to clear.
      if (upload && (await this.storedMessage(chatId, upload.messageId))) {
        await this.core('attachment_upload_clear', { messageId: upload.messageId });
        return 'accepted';
      }
      // An upload interrupted early may have no event id yet. It takes that of the pending send or
      // a new one, and the id that the store answers with is used from here on.
      if (upload && !upload.clientEventId) {
        const binding = {
          messageId: upload.messageId,
          clientEventId: send?.clientEventId ?? crypto.randomUUID(),
        };
        upload.clientEventId = (await this.core('attachment_upload_bind', binding))['clientEventId'];
      }
      // A message that was encrypted anew has another event id than its upload: one left over would send the file later.
      const eventIds = new Set([send, upload, deferred].flatMap((held) => held?.clientEventId ?? []));
      // Equal ids count once, and records without one add nothing. If something is held but no id
      // is known, that is an error and not `empty`, which would claim that there was nothing to
      // cancel.
      if (!eventIds.size) {
        if (upload || deferred) throw new Error('Старая отправка требует сверки с сервером.');
        return 'empty';
      }
      for (const clientEventId of eventIds) {
        // One acceptance settles the outcome, and the remaining ids are no longer asked about.
        if ((await this.#cancel(chatId, clientEventId, unsent)) === 'accepted') return 'accepted';
      }
      return 'cancelled';
    });
  }

  async #unsent(chatId: string): Promise<Unsent> {
    // The store is asked without a chat, so a record of another chat has to be turned into null
    // here, or it would be cancelled along.
    const here = <T extends { chatId: string }>(held: T | null): T | null =>
      held?.chatId === chatId ? held : null;
    return {
      send: here(await this.pendingSend()),
      deferred: here((await this.core('deferred_send'))['deferred']),
      upload: here(await this.pendingUpload()),
    };
  }

  async #cancel(chatId: string, clientEventId: string, { send, upload }: Unsent): Promise<CancelOutcome> {
    const answer = await this.request<CancelAnswer>(
      'POST',
      `${chatPath(chatId)}/cancel`,
      {
        clientEventId,
        ...(send && { bytes: send.bytes }),
        objectIds: attachmentObjectIds(upload?.attachments),
      },
      true,
    );
    // The local send is dropped only after the service has answered. When the request fails, it
    // stays, and cancelling can be repeated.
    if (answer.status !== 'accepted') {
      await this.core('cancel_local_send', { chatId, clientEventId });
      return 'cancelled';
    }
    // An acceptance has to concern exactly the bytes held here. Otherwise the sequence and time of
    // some other event would be recorded for this message.
    if (!send || answer.bytes !== send.bytes) throw new Error('SECURITY_CANCEL_ACCEPTED_BINDING');
    const { sequence, createdAt } = answer;
    // The cancel came too late, so the message is confirmed with the sequence and time from the
    // answer, and the record of its upload goes after that.
    await this.core('ack_send', { chatId, clientEventId, sequence, createdAt });
    if (upload) await this.core('attachment_upload_clear', { messageId: upload.messageId });
    return 'accepted';
  }
}
