import type { ReplyQuote } from '@nadri/api-client';
import { File as FileIcon, Image as ImageIcon } from 'lucide-react';
import { shownFileName } from '../../content/file-name';
import { isImageMimeType } from '../../content/media-files';
import styles from './reply-quote-card.module.css';

interface ReplyQuoteCardProps {
  quote: ReplyQuote;
  /** For a quote that doesn't name its author. */
  fallbackName?: string;
  onNavigate?: (() => void) | undefined;
}

/** What a message answers. */
export function ReplyQuoteCard({ quote, fallbackName, onNavigate }: ReplyQuoteCardProps) {
  const { attachment } = quote;
  const fileName = attachment && shownFileName(attachment.originalName);
  const AttachmentIcon = attachment && isImageMimeType(attachment.mimeType) ? ImageIcon : FileIcon;
  const content = (
    <>
      {attachment && (
        <span className={styles.media} aria-hidden="true">
          <AttachmentIcon size={18} />
        </span>
      )}
      <span className={styles.lines} data-clamped={attachment ? 1 : 2}>
        <bdi>{quote.senderDisplayName || fallbackName || 'Пользователь Nadri'}</bdi>
        <span title={fileName}>
          {attachment?.missingAt
            ? 'Вложение недоступно'
            : fileName || quote.text?.trim() || 'Сообщение удалено'}
        </span>
      </span>
    </>
  );
  if (!onNavigate) return <div className={styles.quote}>{content}</div>;
  return (
    <button
      type="button"
      aria-label="Перейти к исходному сообщению"
      className={styles.quote}
      onClick={onNavigate}
    >
      {content}
    </button>
  );
}
