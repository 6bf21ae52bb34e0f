/** Limits of attachments in ordinary chats; protected chats have lower ones. */
const MIB = 1024 * 1024;

export const ATTACHMENT_UPLOAD_LIMITS = {
  video: 1024 * MIB,
  audio: 100 * MIB,
  other: 25 * MIB,
} as const;

export const ATTACHMENT_SIZE_LIMIT_TEXT =
  'Видео должно быть не больше 1 ГБ, аудио — не больше 100 МБ, остальные вложения — не больше 25 МБ.';

export type AttachmentSizeKind = keyof typeof ATTACHMENT_UPLOAD_LIMITS;

/** The fields that the limits depend on; a browser's File has them. */
export interface SizedFile {
  readonly size: number;
  readonly type: string;
}

export function attachmentSizeKind(mediaType: string): AttachmentSizeKind {
  const type = mediaType.toLowerCase();
  if (type.startsWith('video/')) return 'video';
  return type.startsWith('audio/') ? 'audio' : 'other';
}

export function attachmentSizeLimit(mediaType: string): number {
  return ATTACHMENT_UPLOAD_LIMITS[attachmentSizeKind(mediaType)];
}

export function exceedsAttachmentSizeLimit(file: SizedFile): boolean {
  return file.size > attachmentSizeLimit(file.type);
}

/** Whether the file is uploaded in parts instead of one request. */
export function usesMultipartUpload(file: SizedFile): boolean {
  const kind = attachmentSizeKind(file.type);
  return kind === 'video' || (kind === 'audio' && file.size > ATTACHMENT_UPLOAD_LIMITS.other);
}
