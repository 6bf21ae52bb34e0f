export {
  attachmentSummaryLabel,
  messagePreviewText,
  notificationBodyText,
} from '@nadri/shared/chat/message-content';

/**
 * Accepts any image subtype, also those that isImageMimeType doesn't list.
 */
export function isAnyImageMimeType(mimeType: string): boolean {
  return mimeType.toLowerCase().startsWith('image/');
}
