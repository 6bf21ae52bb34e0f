/*
 * Keeps the pending attachment upload of a chat in the crypto record until the message it belongs
 * to has been sent. A new upload is checked in full before it is stored, and later requests find
 * it by chat or by message id. Storing and clearing share one helper, so both places in the record
 * that can hold an upload change together. Clearing comes last: it is refused until the local
 * history holds the message.
 */
import { ownEntry } from '../../values';
import {
  type AttachmentEnvelope,
  attachmentObjectIds,
  E2EE_ATTACHMENT_LIMIT,
  validateAttachments,
} from '../attachment-envelope';
import type { CryptoRecord, PendingAttachmentUpload } from '../crypto-record';
import type { HistoryMessage } from '../history-types';
import type { HandoffFamily } from './handoff-operation';
import { heldBy, uploadsOf, withSetAside } from './set-aside';

/**
 * A thumbnail counts as an object of its own, so ten attachments with thumbnails already reach
 * this limit.
 */
const MAX_OBJECTS = 20;

function assertUpload(upload: PendingAttachmentUpload): void {
  const attachments = validateAttachments(upload.chatId, upload.attachments);
  const { messageId, textSource, contentFormat, objects } = upload;
  // Only the attachments themselves are summed here. Thumbnails count towards the number of
  // objects, not towards this size.
  const size = attachments.reduce((sum, { plaintextSize }) => sum + plaintextSize, 0);
  const valid =
    typeof messageId === 'string' &&
    typeof textSource === 'string' &&
    (contentFormat === 'plain' || contentFormat === 'markdown') &&
    Array.isArray(objects) &&
    objects.length <= MAX_OBJECTS &&
    attachments.length > 0 &&
    size <= E2EE_ATTACHMENT_LIMIT &&
    objects.length === attachmentObjectIds(attachments).length &&
    objectEnvelopes(attachments).every((envelope, index) => isObjectOf(envelope, objects[index]));
  if (!valid) throw new Error('SECURITY_ATTACHMENT_PENDING');
}

/** In the order of `attachmentObjectIds`. */
const objectEnvelopes = (attachments: readonly AttachmentEnvelope[]): AttachmentEnvelope[] =>
  attachments.flatMap((envelope) => (envelope.thumbnail ? [envelope, envelope.thumbnail] : [envelope]));

/**
 * The envelopes are compared as JSON text, so their fields must also be in the same order. The
 * ciphertext must have the length of padded base64: 100 bytes make 34 groups of three, hence 136
 * characters. A missing object fails the first comparison.
 */
const isObjectOf = (
  envelope: AttachmentEnvelope,
  object: PendingAttachmentUpload['objects'][number] | undefined,
) =>
  JSON.stringify(object?.envelope) === JSON.stringify(envelope) &&
  typeof object?.ciphertext === 'string' &&
  object.ciphertext.length === Math.ceil(envelope.ciphertextSize / 3) * 4;

const holds = (history: readonly HistoryMessage[] | undefined, messageId: unknown) =>
  !!history?.some((message) => message.messageId === messageId);

const findUpload = (record: CryptoRecord, messageId: unknown): PendingAttachmentUpload | undefined =>
  uploadsOf(record).find((upload) => upload.messageId === messageId);

function setUpload(record: CryptoRecord, chatId: string, upload: PendingAttachmentUpload | undefined): void {
  // This field may hold the upload of another chat, which has to stay.
  if (record.attachmentUpload?.chatId === chatId) delete record.attachmentUpload;
  record.setAside = withSetAside(record, chatId, { attachmentUpload: upload }).setAside;
}

/** A chat has at most one pending message with encrypted attachments; the store keeps its ciphertexts in files. */
export const attachmentUploadOperations: HandoffFamily = {
  attachment_upload_status({ record, input }) {
    const upload = heldBy(record, String(input.chatId), 'attachmentUpload');
    if (!upload) return { pending: null };
    const { chatId, messageId, clientEventId } = upload;
    return { pending: { chatId, messageId, clientEventId } };
  },

  attachment_uploads({ record }) {
    return { uploads: uploadsOf(record).map(({ chatId, messageId }) => ({ chatId, messageId })) };
  },

  /** For uploads of earlier versions, which had no event id yet. */
  attachment_upload_bind({ record, input }) {
    const upload = findUpload(record, input.messageId);
    if (!upload) throw new Error('SECURITY_ATTACHMENT_PENDING');
    // The first event id wins. A repeated call with another id gets the stored one back, so
    // callers must go on with the returned id.
    upload.clientEventId ??= String(input.clientEventId);
    return { clientEventId: upload.clientEventId };
  },

  attachment_upload_get: ({ record, input }) => ({
    pending: heldBy(record, String(input.chatId), 'attachmentUpload') ?? null,
  }),

  /** An existing upload of the chat stays. The caller checks by its message id whether it is the given one. */
  attachment_upload_set({ record, input }) {
    const upload = input.pending as PendingAttachmentUpload;
    const existing = heldBy(record, upload.chatId, 'attachmentUpload');
    // This comes before the check, so the given upload is neither validated nor stored when the
    // chat already has one.
    if (existing) return { pending: existing };
    assertUpload(upload);
    setUpload(record, upload.chatId, upload);
    return { pending: upload };
  },

  attachment_upload_clear({ record, input: { messageId } }) {
    const upload = findUpload(record, messageId);
    const histories = record.historyByChat ?? {};
    // While the upload is there, only the history of its own chat counts. Once it is gone, a
    // message in the history of some chat is enough, so repeating a successful clear succeeds
    // again instead of throwing.
    const isSent = upload
      ? holds(ownEntry(histories, upload.chatId), messageId)
      : Object.values(histories).some((history) => holds(history, messageId));
    if (!isSent) throw new Error('SECURITY_ATTACHMENT_ACK');
    if (upload) setUpload(record, upload.chatId, undefined);
    return { cleared: true };
  },
};
