/*
 * Shows the newest pinned message as a clickable strip, and the whole set in a dialog when there
 * are at least two. The banner's one piece of state is whether that dialog is open. Pins and
 * permissions come from the parent, and jumps and unpins are handed back to it, so an unpinned
 * message leaves the dialog when the parent supplies a new list.
 */
import { Pin } from 'lucide-react';
import { useState } from 'react';
import { AttachmentThumbnail } from '../../attachments/attachment-thumbnail';
import { MessageAttachments } from '../../attachments/message-attachments';
import type { PinnedMessage } from '../../content/plain-messages';
import { describeMessagePreview, describeReplyQuote } from '../../messages/describe-message-preview';
import { MessageMarkdown } from '../../messages/markdown/message-markdown';
import { useMessageView } from '../../messages/message-view';
import { Button } from '../../ui/button';
import { Dialog, DialogContent, DialogHeader } from '../../ui/dialog';
import styles from './pinned-messages-banner.module.css';

interface PinnedMessagesBannerProps {
  /** The newest first; at least one. */
  pins: readonly PinnedMessage[];
  currentUserId: string;
  /** The sender's name. */
  nameOf: (pin: PinnedMessage) => string;
  /**
   * When false, the button is disabled but still shown.
   */
  canUnpin: boolean;
  onJump: (messageId: string) => void;
  onUnpin: (messageId: string) => void;
}

/**
 * `list` collects the props that the banner doesn't use itself and passes them on to the entries.
 */
export function PinnedMessagesBanner({ pins, onJump, ...list }: PinnedMessagesBannerProps) {
  const [isListOpen, setListOpen] = useState(false);
  const [newest] = pins;
  const hasSeveral = pins.length > 1;
  // Unpinning from two down to one closes the dialog. Setting state during render makes React
  // render again at once, and by then the condition is false, so this cannot loop. It stands
  // before the early return so that an emptied list resets it, too.
  if (isListOpen && !hasSeveral) setListOpen(false);
  if (!newest) return null;
  // Closes the dialog as well, which would otherwise stay open over the chat.
  const jump = (messageId: string) => {
    setListOpen(false);
    onJump(messageId);
  };
  return (
    <>
      <button
        type="button"
        className={styles.banner}
        onClick={() => (hasSeveral ? setListOpen(true) : onJump(newest.messageId))}
      >
        <Pin size={18} aria-hidden="true" />
        {newest.attachments[0] && <PinnedThumbnail attachment={newest.attachments[0]} />}
        <span className={styles.lines}>
          <b>Закреплённое сообщение</b>
          <span>{describeMessagePreview(newest)}</span>
        </span>
        {hasSeveral && (
          <span role="img" aria-label={`Закреплённых сообщений: ${pins.length}`} className={styles.count}>
            {pins.length}
          </span>
        )}
      </button>
      <Dialog open={isListOpen} onOpenChange={setListOpen}>
        <DialogContent className={styles.dialog}>
          <DialogHeader title="Закреплённые сообщения">
            Все закрепы этого чата, от новых к старым.
          </DialogHeader>
          <ul className={styles.pins}>
            {pins.map((pin) => (
              <PinnedEntry key={pin.messageId} pin={pin} onJump={jump} {...list} />
            ))}
          </ul>
        </DialogContent>
      </Dialog>
    </>
  );
}

function PinnedThumbnail({ attachment }: { attachment: PinnedMessage['attachments'][number] }) {
  const { mimeType, url, posterUrl, coverUrl, missingAt } = attachment;
  const isVideo = mimeType === 'video/mp4' || mimeType === 'video/webm';
  const isImage = mimeType.startsWith('image/');
  // An image stands for itself, a video is shown by its poster and a sound by its cover. Other
  // types give null, including videos such as `video/quicktime` that are not in the list above.
  const picture = isImage ? url : isVideo ? posterUrl : mimeType.startsWith('audio/') ? coverUrl : null;
  // A missing file loses its picture, but an image or video still counts as one in `isPicture`; a
  // sound with a cover does not.
  return (
    <AttachmentThumbnail
      url={missingAt ? null : picture}
      isPicture={isImage || isVideo}
      className={styles.thumbnail}
    />
  );
}

interface PinnedEntryProps extends Omit<PinnedMessagesBannerProps, 'pins'> {
  pin: PinnedMessage;
}

function PinnedEntry({ pin, currentUserId, nameOf, canUnpin, onJump, onUnpin }: PinnedEntryProps) {
  const { messageId, attachments, replyQuote, text } = pin;
  const own = pin.senderId === currentUserId;
  const { actions } = useMessageView();
  // React omits an attribute that is `undefined` but would write `false` out as text, and a
  // selector for the bare `data-own` would match that. Text of spaces alone counts as none, and
  // the preview steps in if there are no attachments either.
  return (
    <li data-own={own || undefined}>
      <bdi className={styles.sender}>{nameOf(pin)}</bdi>
      <div className={styles.bubble}>
        {replyQuote && <small>{describeReplyQuote(replyQuote)}</small>}
        {attachments.length > 0 && (
          <MessageAttachments attachments={attachments} messageId={messageId} own={own} />
        )}
        {text?.trim() ? (
          <div className={styles.text}>
            <MessageMarkdown text={text} copy={actions.copy} openLink={actions.openLink} />
          </div>
        ) : (
          attachments.length === 0 && <p>{describeMessagePreview(pin)}</p>
        )}
      </div>
      <footer>
        <Button look="link" onClick={() => onJump(messageId)}>
          Перейти к сообщению
        </Button>
        <Button look="link" disabled={!canUnpin} onClick={() => onUnpin(messageId)}>
          Открепить
        </Button>
      </footer>
    </li>
  );
}
