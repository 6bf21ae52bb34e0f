import type { AttachmentEnvelope } from './attachment-envelope';

/** Envelopes, including the keys, of the encrypted attachments that the page has shown, by download URL. */
export const attachmentRegistry = new Map<string, AttachmentEnvelope>();

export function clearAttachmentRegistry(): void {
  attachmentRegistry.clear();
}

const CRYPTO_ATTACHMENT_URL = /\/crypto\/chats\/[0-9a-f-]+\/attachments\/[0-9a-f-]+(?:$|\?)/i;

/** Whether the address is that of an encrypted object, not of a plain file. */
export function isCryptoAttachmentUrl(url: string | null | undefined): boolean {
  return !!url && CRYPTO_ATTACHMENT_URL.test(url);
}
