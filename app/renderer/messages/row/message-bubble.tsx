/*
 * Draws one readable message inside its frame: sender, forward note, quote, attachments, text,
 * link preview, time, delivery state and reactions. MessageBubble takes names, rights and actions
 * from the message view, so it needs a conversation around it. It works out first where the text
 * belongs and whether sending has failed, then lays out the parts. MessageText picks one of four
 * ways to draw the text, from the most restrictive to the plainest.
 */
import { isKeyWaitingText } from '@nadri/shared/e2ee/enrollment-error';
import { EllipsisVertical, Forward } from 'lucide-react';
import type { ReactNode } from 'react';
import { attachmentKindOf, hasInlineMedia } from '../../attachments/attachment-view';
import { MessageAttachments } from '../../attachments/message-attachments';
import { isEmojiOnlyText } from '../../content/emoji/emoji-text';
import type { Message } from '../../content/message';
import { formatMessageTimeLabel } from '../../content/moment-texts';
import { containsProfileLink } from '../../content/profile-links';
import { absoluteApiUrl } from '../../core/service-url';
import { useDay } from '../../core/use-day';
import { openContextMenuFrom } from '../../ui/open-context-menu';
import { UserAvatar } from '../../ui/user-avatar';
import { MessageLinkPreview } from '../link-preview/message-link-preview';
import { isTangled, TangledText } from '../long-text';
import { MessageMarkdown } from '../markdown/message-markdown';
import { MentionText } from '../mention-text';
import { MessageFrame, MessageFrameAvatar, MessageFrameContent } from '../message-frame';
import { forwardedNameOf, quotedNameOf, senderNameOf, useMessageView } from '../message-view';
import { MessageWithProfileCards } from '../profile-link-card';
import { DeliveryMark } from './delivery-mark';
import styles from './message-bubble.module.css';
import { ReactionsStrip } from './reactions-strip';
import { ReplyQuoteCard } from './reply-quote-card';
import { SendFailureNotice } from './send-failure-notice';
import { SwipeToReply } from './swipe-to-reply';

interface MessageBubbleProps {
  message: Message;
  /**
   * Decides the side of the frame and replaces the sender's avatar and name with the delivery
   * mark.
   */
  own: boolean;
  /**
   * Only one part of the condition: a swipe also needs the right to send and a message without an
   * outbox entry.
   */
  canSwipe: boolean;
}

/** A readable message: text, attachments, quote, reactions and state. */
export function MessageBubble({ message, own, canSwipe }: MessageBubbleProps) {
  // Re-renders the bubble when the day changes, since the footer may say "today" or "yesterday".
  useDay();
  const view = useMessageView();
  const { partnerName, canSend, actions } = view;
  const { attachments = [], replyQuote, forwardedFrom, reactions = [], outbox } = message;
  // May be empty when nobody knows the sender, hence the general words used in its place for the
  // avatar and the name line.
  const name = senderNameOf(message, view);
  const { senderId, senderAvatarUrl = null } = message;
  // Used for the picture: `currentProfile` replaces the one stored with the message if a newer one
  // is known.
  const sender = view.currentProfile({ id: senderId, displayName: name, avatarUrl: senderAvatarUrl });
  const hasMedia = hasInlineMedia(attachments);
  const hasAlbum = attachments.some((attachment) => attachmentKindOf(attachment) === 'album');
  // One that only waits for keys goes out by itself; the composer says so.
  const isWaiting = outbox?.durable && isKeyWaitingText(outbox.error);
  // An entry that waits for keys also has the state `error`; without the exception it would show
  // the failure notice and a retry button.
  const hasFailed = outbox?.state === 'error' && !isWaiting;

  // `false` without attachments, which React draws as nothing and which also makes the text take
  // the caption's place below.
  const files = attachments.length > 0 && (
    <MessageAttachments attachments={attachments} messageId={message.id} own={own} />
  );
  // The text is built once and placed at one of two spots. `data-inline` is left out, not set to
  // "false", when the text is more than plain words, so styles can test for the mere presence of
  // the attribute.
  const text = message.text && (
    <div className={styles.text} data-inline={isPlainLine(message) || undefined}>
      <MessageText message={message} text={message.text} />
    </div>
  );
  // Media come before their caption, files after the text.
  const isCaption = hasMedia || !files;
  // With inline media or without any attachment, `isCaption` is true and the text stands after
  // `files`, in one block with the preview and the footer; with other files only, it stands before
  // them. The avatar is left out for own messages and in direct chats, where `partnerName` is not
  // null. The quote card gets a name resolved by `quotedNameOf`, while `jumpToQuote` receives the
  // quote as it came. The link preview is told whether the chat is protected.
  return (
    <div data-slot="context-menu-trigger">
      <SwipeToReply enabled={canSwipe && canSend && !outbox} onReply={() => actions.reply(message)}>
        <MessageFrame align={own ? 'end' : 'start'}>
          {!own && partnerName === null && (
            <MessageFrameAvatar>
              <UserAvatar
                userId={message.senderId}
                avatarUrl={absoluteApiUrl(sender.avatarUrl)}
                label={name || 'Пользователь'}
                className={styles.avatar}
              />
            </MessageFrameAvatar>
          )}
          <MessageFrameContent>
            <div
              data-slot="bubble"
              data-own={own || undefined}
              data-album={hasAlbum || undefined}
              data-failed={hasFailed || undefined}
              className={styles.bubble}
            >
              <div data-slot="bubble-content" className={styles.content}>
                {!own && <bdi className={styles.sender}>{name || 'Пользователь Nadri'}</bdi>}
                {forwardedFrom && (
                  <p className={styles.forwarded}>
                    <Forward size={15} aria-hidden="true" />
                    <span>
                      Переслано от <bdi>{forwardedNameOf(forwardedFrom, view)}</bdi>
                    </span>
                  </p>
                )}
                {replyQuote && (
                  <ReplyQuoteCard
                    quote={{ ...replyQuote, senderDisplayName: quotedNameOf(replyQuote, view) }}
                    onNavigate={replyQuote.isDeleted ? undefined : () => actions.jumpToQuote(replyQuote)}
                  />
                )}
                {!isCaption && text}
                {files}
                <div className={styles.say}>
                  {isCaption && text}
                  {message.text && (
                    <MessageLinkPreview
                      text={message.text}
                      contentFormat={message.contentFormat}
                      disabled={message.linkPreviewDisabled}
                      protectedContent={view.isProtected}
                      snapshot={message.linkPreview}
                      nadriSnapshot={message.nadriLinkPreview}
                    />
                  )}
                  <footer className={styles.footer}>
                    <time dateTime={message.createdAt}>{formatMessageTimeLabel(message.createdAt)}</time>
                    {message.isEdited && <em>изменено</em>}
                    {own && <DeliveryMark message={message} />}
                  </footer>
                </div>
                {hasFailed && (
                  <SendFailureNotice
                    error={outbox.error}
                    code={outbox.failureCode}
                    durable={outbox.durable}
                    retry={() => actions.retry(message)}
                  />
                )}
              </div>
              <button
                type="button"
                aria-label="Дополнительные действия сообщения"
                className={styles.more}
                onClick={openContextMenuFrom}
              >
                <EllipsisVertical size={16} aria-hidden="true" />
              </button>
            </div>
            {reactions.length > 0 && (
              <ReactionsStrip messageId={message.id} reactions={reactions} own={own} />
            )}
          </MessageFrameContent>
        </MessageFrame>
      </SwipeToReply>
    </div>
  );
}

/** Whether the text consists of nothing but words. */
const isPlainLine = ({ text, contentFormat }: Message) =>
  contentFormat !== 'markdown' && !!text && !containsProfileLink(text) && !isEmojiOnlyText(text);

/**
 * Draws the text by the first rule that fits. Markdown and plain texts both reach MentionText for
 * their mentions, with the current names from the view.
 */
function MessageText({ message, text }: { message: Message; text: string }): ReactNode {
  const { displayNames, profiles, actions } = useMessageView();
  const { contentFormat, mentions } = message;
  // Has to come first: a tangled text would freeze the window if drawn as one piece, and this
  // holds for markdown as well. Such a text is drawn without mentions, formatting or cards.
  if (isTangled(text)) return <TangledText text={text} />;
  // Comes before the check for profile links, because the markdown renderer receives the profile
  // client and draws such links itself.
  if (contentFormat === 'markdown') {
    return (
      <MessageMarkdown
        text={text}
        copy={actions.copy}
        openLink={actions.openLink}
        mentions={mentions}
        renderMention={(raw, mention) => (
          <MentionText text={raw} mentions={[mention]} displayNames={displayNames} />
        )}
        profileClient={profiles}
        onProfileWrite={actions.writeTo}
      />
    );
  }
  // Only plain text gets here. Each piece between the cards arrives with the mentions that lie
  // within it, so MentionText must be given `within` and not the mentions of the whole text.
  if (containsProfileLink(text)) {
    return (
      <MessageWithProfileCards
        text={text}
        mentions={mentions}
        client={profiles}
        onWrite={actions.writeTo}
        renderText={(part, within) => (
          <MentionText text={part} mentions={within} displayNames={displayNames} />
        )}
      />
    );
  }
  return <MentionText text={text} mentions={mentions} displayNames={displayNames} />;
}
