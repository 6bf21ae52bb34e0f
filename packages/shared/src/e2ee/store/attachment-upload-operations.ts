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
import { uploadsOf, withSetAside } from './set-aside';

const MAX_OBJECTS = 20;

function assertUpload(upload: PendingAttachmentUpload): void {
  const attachments = validateAttachments(upload.chatId, upload.attachments);
  const { messageId, textSource, contentFormat, objects } = upload;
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

const isObjectOf = (
  envelope: AttachmentEnvelope,
  object: PendingAttachmentUpload['objects'][number] | undefined,
) =>
  JSON.stringify(object?.envelope) === JSON.stringify(envelope) &&
  typeof object?.ciphertext === 'string' &&
  object.ciphertext.length === Math.ceil(envelope.ciphertextSize / 3) * 4;

const holds = (history: readonly HistoryMessage[] | undefined, messageId: unknown) =>
  !!history?.some((message) => message.messageId === messageId);

/** The chat's upload gets the place; that of another one waits with its chat. */
function makeRoom(record: CryptoRecord, chatId: string): void {
  const other = record.attachmentUpload;
  if (!other || other.chatId === chatId) return;
  record.setAside = withSetAside(record, other.chatId, { attachmentUpload: other }).setAside;
  delete record.attachmentUpload;
}

function takeTurn(record: CryptoRecord, chatId: string): boolean {
  const upload = ownEntry(record.setAside, chatId)?.attachmentUpload;
  if (!upload) return false;
  makeRoom(record, chatId);
  record.attachmentUpload = upload;
  record.setAside = withSetAside(record, chatId, { attachmentUpload: undefined }).setAside;
  return true;
}

function requireUpload(record: CryptoRecord, messageId: unknown, failure: string): PendingAttachmentUpload {
  const upload = record.attachmentUpload;
  if (!upload || upload.messageId !== messageId) throw new Error(failure);
  return upload;
}

/** A chat has at most one pending message with encrypted attachments; the store keeps its ciphertexts in files. */
export const attachmentUploadOperations: HandoffFamily = {
  attachment_upload_status({ record }) {
    const upload = record.attachmentUpload;
    return { pending: upload ? { chatId: upload.chatId, messageId: upload.messageId } : null };
  },

  attachment_uploads({ record }) {
    return { uploads: uploadsOf(record).map(({ chatId, messageId }) => ({ chatId, messageId })) };
  },

  attachment_upload_take: ({ record, input }) => ({ taken: takeTurn(record, String(input.chatId)) }),

  /** For uploads of earlier versions, which had no event id yet. */
  attachment_upload_bind({ record, input }) {
    const upload = requireUpload(record, input.messageId, 'SECURITY_ATTACHMENT_PENDING');
    upload.clientEventId ??= String(input.clientEventId);
    return { clientEventId: upload.clientEventId };
  },

  attachment_upload_get: ({ record }) => ({ pending: record.attachmentUpload ?? null }),

  /** An existing upload stays. The caller checks by its message id whether it is the given one. */
  attachment_upload_set({ record, input }) {
    const upload = input.pending as PendingAttachmentUpload;
    // Another window may have sent files there, which wait for those of a third chat.
    const waiting = ownEntry(record.setAside, upload.chatId)?.attachmentUpload;
    if (waiting) return { pending: waiting };
    makeRoom(record, upload.chatId);
    if (!record.attachmentUpload) {
      assertUpload(upload);
      record.attachmentUpload = upload;
    }
    return { pending: record.attachmentUpload };
  },

  attachment_upload_clear({ record, input }) {
    const { messageId } = input;
    // Another window may have sent files meanwhile.
    const held = Object.values(record.setAside ?? {}).find(
      ({ attachmentUpload }) => attachmentUpload?.messageId === messageId,
    );
    if (held?.attachmentUpload) takeTurn(record, held.attachmentUpload.chatId);
    const histories = record.historyByChat ?? {};
    const isRepeat =
      !record.attachmentUpload && Object.values(histories).some((history) => holds(history, messageId));
    if (isRepeat) return { cleared: true };
    const { chatId } = requireUpload(record, messageId, 'SECURITY_ATTACHMENT_ACK');
    if (!holds(ownEntry(histories, chatId), messageId)) throw new Error('SECURITY_ATTACHMENT_ACK');
    delete record.attachmentUpload;
    return { cleared: true };
  },
};
