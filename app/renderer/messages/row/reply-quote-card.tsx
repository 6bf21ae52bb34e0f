/*
 * Renders a quoted message as an optional thumbnail, a name and a short description. The same
 * content goes into a button when the caller can jump to the original, and into a plain div
 * otherwise.
 */
import type { ReplyQuote } from '@nadri/api-client';
import { useId } from 'react';
import { AttachmentThumbnail } from '../../attachments/attachment-thumbnail';
import { shownFileName } from '../../content/file-name';
import { plainPreview } from '../../content/markdown/plain-preview';
import { isImageMimeType } from '../../content/media-files';
import styles from './reply-quote-card.module.css';

interface ReplyQuoteCardProps {
  quote: ReplyQuote;
  /** For a quote that doesn't name its author. */
  fallbackName?: string;
  onNavigate?: (() => void) | undefined;
}

/** The message that this one replies to. */
export function ReplyQuoteCard({ quote, fallbackName, onNavigate }: ReplyQuoteCardProps) {
  // The button's aria-label replaces its content as the accessible name, so aria-describedby has
  // to point back at these lines for a screen reader to get the name and the text.
  const id = useId();
  const { attachment } = quote;
  const fileName = attachment && shownFileName(attachment.originalName);
  // An attachment's name wins over the quote's text, so a photo with a caption shows its file
  // name. The text is used only when there is no such name, and the wording for a deleted message
  // only when both are empty.
  const attachmentName = attachment?.type === 'voice' ? 'Голосовое сообщение' : fileName;
  const isPicture = !!attachment && isImageMimeType(attachment.mimeType);
  const content = (
    <>
      {attachment && (
        <AttachmentThumbnail
          url={isPicture && !attachment.missingAt ? attachment.url : null}
          isPicture={isPicture}
        />
      )}
      <span id={id} className={styles.lines} data-clamped={attachment ? 1 : 2}>
        <bdi>{quote.senderDisplayName || fallbackName || 'Пользователь Nadri'}</bdi>
        <span title={fileName}>
          {attachment?.missingAt
            ? 'Вложение недоступно'
            : attachmentName || plainPreview(quote.text ?? '') || 'Сообщение удалено'}
        </span>
      </span>
    </>
  );
  if (!onNavigate)
    return (
      <div data-slot="reply-quote" className={styles.quote}>
        {content}
      </div>
    );
  return (
    <button
      type="button"
      data-slot="reply-quote"
      aria-label="Перейти к исходному сообщению"
      aria-describedby={id}
      className={styles.quote}
      onClick={onNavigate}
    >
      {content}
    </button>
  );
}
