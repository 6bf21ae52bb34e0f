/*
 * Draws one message as a row: an outer div carries the row's state as data attributes, a checkbox
 * appears while messages are being selected, and the content is picked by the message's kind and
 * status. Selection state comes in through props, while the current user and the actions come from
 * the message view. The content sits inside RowBoundary but the checkbox doesn't, so a message
 * that throws while rendering can still be selected.
 */
import { type MouseEvent, memo } from 'react';
import type { Message } from '../../content/message';
import { isInsideModalGestureBoundary } from '../../ui/gesture-boundary';
import { describeMessagePreview } from '../describe-message-preview';
import { isSettled, senderNameOf, useMessageView } from '../message-view';
import { CallRow } from './call-row';
import { MessageBubble } from './message-bubble';
import styles from './message-row.module.css';
import { RowBoundary } from './row-boundary';

interface MessageRowProps {
  message: Message;
  /** The same person wrote the message above. */
  isNext?: boolean;
  isSelected?: boolean;
  /** At least one message is selected, so clicks select more. */
  isSelecting?: boolean;
  /** The user has just jumped here. */
  isHighlighted?: boolean;
}

/** One message of any kind. An error in it doesn't affect the others. */
export const MessageRow = memo(function MessageRow(props: MessageRowProps) {
  const { message, isNext, isSelected, isSelecting, isHighlighted } = props;
  const view = useMessageView();
  const { currentUser, actions } = view;
  // Reaches the DOM as true or not at all: React would write false as the text "false", which a
  // [data-own] selector still matches. The other flags are passed in the same way.
  const own = message.senderId === currentUser.id;
  // Until a message is settled it has neither a checkbox nor a click handler, though its row still
  // carries data-selecting.
  const isSelectable = isSelecting && isSettled(message);

  // The checkbox is an input, so isInteractive stops its click here and onChange alone toggles it.
  // Without that check one click on the box would toggle twice and change nothing.
  const select = (event: MouseEvent) => {
    if (isInsideModalGestureBoundary(event.nativeEvent) || isInteractive(event)) return;
    actions.toggleSelection(message.id);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its checkbox does the same
    // biome-ignore lint/a11y/useKeyWithClickEvents: its checkbox does the same
    <div
      className={styles.row}
      data-own={own || undefined}
      data-next={isNext || undefined}
      data-selected={isSelected || undefined}
      data-selecting={isSelecting || undefined}
      data-highlighted={isHighlighted || undefined}
      onClick={isSelectable ? select : undefined}
    >
      {isSelectable && (
        <input
          type="checkbox"
          checked={!!isSelected}
          aria-label={isSelected ? 'Снять выделение с сообщения' : 'Выделить сообщение'}
          aria-description={`${senderNameOf(message, view)}: ${describeMessagePreview(message)}`}
          className={styles.box}
          onChange={() => actions.toggleSelection(message.id)}
        />
      )}
      <RowBoundary message={message}>
        <RowContent message={message} own={own} isSelecting={isSelecting} />
      </RowBoundary>
    </div>
  );
});

interface RowContentProps extends Pick<MessageRowProps, 'message' | 'isSelecting'> {
  own: boolean;
}

/**
 * The order of the checks matters: a call is shown as a call even if it is deleted, and a deleted
 * message is shown as deleted whatever its status.
 */
function RowContent({ message, own, isSelecting }: RowContentProps) {
  const { actions } = useMessageView();
  if (message.eventType === 'call' && message.call) return <CallRow call={message.call} />;
  if (message.isDeleted) return <p className={styles.ghost}>Сообщение удалено</p>;
  if (message.status === 'sending') return <p className={styles.ghost}>Отправляется...</p>;
  if (message.status === 'error') {
    return (
      <p className={styles.failed}>
        Ошибка отправки
        <button type="button" onClick={() => actions.retry(message)}>
          Повторить
        </button>
      </p>
    );
  }
  return <MessageBubble message={message} own={own} canSwipe={!isSelecting} />;
}

const INTERACTIVE = [
  'a, button, input, select, textarea, label, audio, video, img, iframe, summary',
  '[contenteditable]:not([contenteditable="false"])',
  ...['button', 'checkbox', 'link', 'menuitem', 'option', 'slider', 'switch', 'tab'].map(
    (role) => `[role="${role}"]`,
  ),
  '[data-message-selection-interactive]',
].join(', ');

/**
 * Looks at the target and then at its ancestors, so a click on an icon inside a button counts as a
 * click on the button.
 */
const isInteractive = ({ target }: MouseEvent) => target instanceof Element && !!target.closest(INTERACTIVE);
