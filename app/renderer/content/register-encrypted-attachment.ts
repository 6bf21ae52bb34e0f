/*
 * Converts the envelope of an encrypted file into the attachment that the pages show, and keeps
 * the envelope in the shared attachmentRegistry under its download address. An address stays tied
 * to the content first registered for it: the same envelope may come again, a different one
 * throws. registerEncryptedAttachment passes such errors on, while readEncryptedAttachment turns
 * them into an entry marked as missing.
 */
import type { Attachment } from '@nadri/api-client';
import { applicationFingerprint } from '@nadri/shared/e2ee/application-fingerprint';
import { type AttachmentEnvelope, validateAttachments } from '@nadri/shared/e2ee/attachment-envelope';
import { attachmentRegistry } from '@nadri/shared/e2ee/attachment-registry';
import { withoutDirectionMarks } from './direction-marks';

/** An attachment as the pages hold it, whether the service listed it or its envelope came with a protected message. */
export interface MessageAttachment extends Attachment {}

export const encryptedAttachmentUrl = (
  apiBaseUrl: string,
  { chatId, objectId }: Pick<AttachmentEnvelope, 'chatId' | 'objectId'>,
): string => `${apiBaseUrl}/crypto/chats/${chatId}/attachments/${objectId}`;

/** Makes an encrypted attachment, and its thumbnail, available under download addresses. */
export function registerEncryptedAttachment(
  chatId: string,
  envelope: AttachmentEnvelope,
  apiBaseUrl: string,
): MessageAttachment {
  validateAttachments(chatId, [envelope]);
  const { objectId, thumbnail, type } = envelope;
  const url = encryptedAttachmentUrl(apiBaseUrl, envelope);
  const known = attachmentRegistry.get(url);
  // Compared by fingerprint, because a history that is read again may bring the same envelope as
  // another object.
  if (known && applicationFingerprint(known) !== applicationFingerprint(envelope)) {
    throw new Error('SECURITY_ATTACHMENT_RESOURCE_CHANGED');
  }
  // Comes after both checks, so a refused envelope does not replace the registered one.
  attachmentRegistry.set(url, envelope);
  // The thumbnail has an envelope and an address of its own and passes the same checks; if it is
  // refused, the error refuses the whole attachment.
  const thumbnailUrl = thumbnail ? registerEncryptedAttachment(chatId, thumbnail, apiBaseUrl).url : undefined;
  const { originalName, mimeType, displayMode, width, height, duration } = envelope;
  const { title, artist, album, waveform } = envelope;
  return {
    id: objectId,
    fileName: objectId,
    originalName: withoutDirectionMarks(originalName),
    mimeType,
    size: envelope.plaintextSize,
    type,
    displayMode,
    url,
    width,
    height,
    duration,
    title,
    artist,
    album,
    waveform,
    ...(type === 'audio' && { coverUrl: thumbnailUrl }),
    ...(type === 'video' && {
      playbackUrl: url,
      posterUrl: thumbnailUrl,
      processingStatus: 'ready' as const,
    }),
  };
}

/** One that claims the place of another file is shown as missing: the rest of the chat must stay readable. */
export function readEncryptedAttachment(
  chatId: string,
  envelope: AttachmentEnvelope,
  baseUrl: string,
): MessageAttachment {
  try {
    return registerEncryptedAttachment(chatId, envelope, baseUrl);
  } catch (error) {
    console.warn(`[chats] an attachment of chat ${chatId} is refused`, error);
    const { objectId, originalName, mimeType, plaintextSize, type, displayMode } = envelope;
    // The constant time makes repeated readings of a refused envelope give equal entries.
    return {
      id: objectId,
      fileName: objectId,
      originalName,
      mimeType,
      size: plaintextSize,
      type,
      displayMode,
      url: '',
      missingAt: new Date(0).toISOString(),
    };
  }
}
