/*
 * Draws one message of a meeting's chat: a header with the time, then the text and the picture if
 * there are any. Own messages stand at the end side and go without the sender's name. The picture
 * is fetched through the media services of the surrounding context, under an address built from
 * the meeting's link and the message's id.
 */
import { memo } from 'react';
import { useAuthorizedBlobUrl } from '../../attachments/blobs/use-authorized-blob-url';
import { useMediaServices } from '../../attachments/media-services';
import { useOpenMedia } from '../../attachments/viewer/media-viewer-host';
import { timeOfDay } from '../../content/moment-texts';
import { MessageFrame, MessageFrameContent } from '../../messages/message-frame';
import { Button } from '../../ui/button';
import { LoadingText } from '../../ui/skeleton';
import styles from './chat-message.module.css';
import { chatPictureUrl } from './chat-pictures';
import type { MeetingChatMessage } from './chat-session';

interface ChatMessageProps {
  message: MeetingChatMessage;
  link: string;
  isOwn: boolean;
}

/**
 * `memo` skips messages whose props are unchanged. `ChatSession` keeps the object of a message
 * until a poll brings the same id again, so a new message does not redraw the earlier ones.
 */
export const ChatMessage = memo(function ChatMessage({ message, link, isOwn }: ChatMessageProps) {
  const { id, senderName, createdAt, text, imageSize } = message;
  return (
    <MessageFrame align={isOwn ? 'end' : 'start'} className={styles.message ?? ''}>
      <MessageFrameContent>
        <small data-slot="message-header" className={styles.header}>
          {!isOwn && <b>{senderName}</b>}{' '}
          <time dateTime={createdAt}>{timeOfDay.format(new Date(createdAt))}</time>
        </small>
        {text && (
          <p data-slot="bubble" className={styles.bubble}>
            {text}
          </p>
        )}
        {imageSize > 0 && <MeetingChatImage url={chatPictureUrl(link, id)} />}
      </MessageFrameContent>
    </MessageFrame>
  );
});

/**
 * A component of its own, so that its hooks run just for messages with an image.
 */
function MeetingChatImage({ url }: { url: string }) {
  const { blobs } = useMediaServices();
  const open = useOpenMedia();
  // A loaded blob wins over an error, and with neither the loading text stays. The viewer gets the
  // same `url` as the item's id and as its source, not the blob's address.
  const { blobUrl, error } = useAuthorizedBlobUrl(url);
  const alt = 'Изображение из чата встречи';
  return (
    <div data-slot="image" className={styles.image}>
      {blobUrl ? (
        <button
          type="button"
          aria-label="Открыть изображение крупнее"
          onClick={({ currentTarget }) =>
            open([{ id: url, kind: 'image', originalUrl: url, alt }], url, currentTarget)
          }
        >
          <img src={blobUrl} alt={alt} />
        </button>
      ) : error ? (
        <Button look="link" onClick={() => blobs.retryFailed()}>
          Повторить загрузку изображения
        </Button>
      ) : (
        <LoadingText>Загрузка изображения…</LoadingText>
      )}
    </div>
  );
}
