import type { ReactNode } from 'react';
import { isImageMimeType, isInlineAudio, isInlineVideo } from '../content/media-files';
import type { MessageAttachment } from '../content/register-encrypted-attachment';

export const ATTACHMENT_KINDS = ['album', 'voice', 'audio', 'file'] as const;

/** "album": pictures and videos that are seen in the message. */
export type AttachmentKind = (typeof ATTACHMENT_KINDS)[number];

export interface AttachmentViewProps {
  /** The message's attachments of the view's kind; at least one. */
  attachments: readonly MessageAttachment[];
  messageId: string;
  /** The user's own message, which has another background colour. */
  own: boolean;
}

/**
 * Draws a message's attachments of one kind. It mounts and unmounts as the list scrolls, so what took long to load
 * is kept elsewhere. Its height must be right at the first rendering, or the messages around it jump.
 */
export type AttachmentView = (props: AttachmentViewProps) => ReactNode;

export function attachmentKindOf(attachment: MessageAttachment): AttachmentKind {
  const { type, mimeType, displayMode, missingAt } = attachment;
  if (missingAt) return 'file';
  if (type === 'voice') return 'voice';
  if (displayMode === 'media' && (isImageMimeType(mimeType) || isInlineVideo(mimeType, displayMode))) {
    return 'album';
  }
  return type === 'audio' && isInlineAudio(mimeType, displayMode) ? 'audio' : 'file';
}

/** These come before the message's text, which is their caption. */
export function hasInlineMedia(attachments: readonly MessageAttachment[] | undefined): boolean {
  return !!attachments?.some((attachment) => attachmentKindOf(attachment) !== 'file');
}
