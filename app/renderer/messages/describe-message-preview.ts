/*
 * Reduces a message or a quoted one to a short text. Words come first, then the first attachment,
 * then the quote, and a general word is left for a message with none of these.
 */
import type { ReplyQuote } from '@nadri/api-client';
import { shownFileName } from '../content/file-name';
import { plainPreview } from '../content/markdown/plain-preview';
import type { MessageAttachment } from '../content/register-encrypted-attachment';

interface DescribedMessage {
  text: string | null;
  attachments?: readonly MessageAttachment[];
  replyQuote?: ReplyQuote | null;
}

/**
 * The order decides. A picture is called one even when sent as a file, while a video whose
 * displayMode isn't 'media' ends up as "Файл".
 */
function attachmentLabel({ mimeType, type, displayMode }: MessageAttachment): string {
  if (mimeType.startsWith('image/')) return 'Изображение';
  if (type === 'voice') return 'Голосовое сообщение';
  if (displayMode === 'media' && type === 'video') return 'Видео';
  return displayMode === 'media' && mimeType.startsWith('audio/') ? 'Аудио' : 'Файл';
}

export function describeReplyQuote({ isDeleted, text, attachment }: ReplyQuote): string {
  if (isDeleted) return 'Ответ: сообщение удалено';
  // Uses || so that text which is empty once its markup is gone also falls back to the file name.
  return `Ответ: ${plainPreview(text ?? '') || (attachment && shownFileName(attachment.originalName)) || 'сообщение'}`;
}

/** A message in one line. */
export function describeMessagePreview({ text, attachments, replyQuote }: DescribedMessage): string {
  // Text of nothing but spaces counts as none.
  if (text?.trim()) return plainPreview(text);
  const [first] = attachments ?? [];
  if (first) {
    const label = first.missingAt ? 'Вложение недоступно' : attachmentLabel(first);
    return `${label}: ${shownFileName(first.originalName)}`;
  }
  return replyQuote ? describeReplyQuote(replyQuote) : 'Сообщение';
}
