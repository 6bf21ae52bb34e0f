/*
 * Turns a message into a short text for the chat list or a notification. Both take the text first,
 * then a label for the attachments, then a fixed phrase. They differ in length: the list gets one
 * line, a notification up to three.
 */
import type { Attachment } from '@nadri/api-client';

type PreviewedAttachment = Pick<Attachment, 'mimeType' | 'displayMode' | 'type' | 'missingAt'>;
type Attachments = readonly PreviewedAttachment[] | null | undefined;

const NOTHING_TO_SHOW = 'Новое сообщение';

export function isAnyImageMimeType(mimeType: string): boolean {
  return mimeType.toLowerCase().startsWith('image/');
}

/** One word for what a message carries besides text; null without attachments. */
export function attachmentSummaryLabel(attachments: Attachments): string | null {
  if (!attachments?.length) return null;
  const available = attachments.filter((attachment) => !attachment.missingAt);
  if (available.length === 0) return 'Вложение недоступно';
  const media = available.filter((attachment) => attachment.displayMode === 'media');
  // The order decides for mixed attachments: an image beside a voice message gives 'Изображение'.
  // An image whose `displayMode` isn't 'media' falls through to 'Файл'.
  if (media.some((attachment) => isAnyImageMimeType(attachment.mimeType))) return 'Изображение';
  if (media.some((attachment) => attachment.type === 'video')) return 'Видео';
  if (available.some((attachment) => attachment.type === 'voice')) return 'Голосовое сообщение';
  if (media.some((attachment) => attachment.mimeType.toLowerCase().startsWith('audio/'))) return 'Аудио';
  return 'Файл';
}

function linesOf(text: string | null | undefined): string[] {
  // Trimmed before the split, so leading blank lines can't become the preview. Empty text gives
  // one empty string, which lets the callers' `||` go on to the label.
  return (text ?? '').trim().split(/\r?\n/);
}

/** What the chat list shows of a message. */
export function messagePreviewText(text: string | null | undefined, attachments?: Attachments): string {
  return linesOf(text)[0] || attachmentSummaryLabel(attachments) || NOTHING_TO_SHOW;
}

/** What a notification shows of a message. */
export function notificationBodyText(text: string | null | undefined, attachments?: Attachments): string {
  // Blank lines go before the cut: 'a', '', 'b', 'c', 'd' gives a, b and c.
  const lines = linesOf(text).filter(Boolean).slice(0, 3);
  return lines.join('\n') || attachmentSummaryLabel(attachments) || NOTHING_TO_SHOW;
}
