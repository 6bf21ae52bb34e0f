/*
 * Draws one row of the chat list as a button inside a list item, with title, time, preview and
 * unread badge. The chat itself comes in through props, while the local history state and the
 * number of people typing are read from the stores for this chat alone. Typing takes the place of
 * the preview for as long as it lasts. The component is memoized, so it relies on unchanged chats
 * staying the same objects and on a stable `onOpen`.
 */
import type { Chat } from '@nadri/api-client';
import { BellOff } from 'lucide-react';
import { memo, useMemo } from 'react';
import { useStore } from 'zustand';
import { plainPreview } from '../../content/markdown/plain-preview';
import { usePageActions } from '../../core/page-actions';
import { usePeople } from '../../people/people-context';
import { isOpenedToWrite } from '../../ui/is-opened-to-write';
import { UnreadCountBadge } from '../../ui/unread-count-badge';
import { ChatAvatar } from '../chat-avatar';
import { useChats } from '../chats';
import styles from './chat-entry.module.css';
import { chatTitle, entryLabel, entryPreview, entryTime, notificationMuteLabel } from './entry-texts';

interface ChatEntryProps {
  chat: Chat;
  /** In its section, from 1 on. */
  place: number;
  /** Of the section's chats. */
  count: number;
  active: boolean;
  /** The one entry that the Tab key reaches; the arrow keys lead to the others. */
  tabbable: boolean;
  /** To the minute. */
  now: number;
  onOpen: (chatId: string) => void;
}

/**
 * The keyboard handling and the menu find the button by this id, so all of them have to build it
 * here.
 */
export function chatEntryId(chatId: string): string {
  return `chat-entry-${chatId}`;
}

export const ChatEntry = memo(function ChatEntry(props: ChatEntryProps) {
  const { chat, place, count, active, tabbable, now, onOpen } = props;
  const localHistory = useStore(useChats().list.state, (state) => state.localHistoryStates[chat.id]);
  // Selects the number and not the array, so a new array of the same length causes no new render.
  const typing = useStore(usePeople().state, (state) => state.typingUsers[chat.id]?.length ?? 0);
  const previewText = entryPreview(chat, localHistory);
  // The minute tick renders every mounted entry again; the markup is stripped anew only when the
  // text has changed.
  const preview = useMemo(() => plainPreview(previewText), [previewText]);
  const { focusTextField } = usePageActions();
  // Judged by the current time at each render, so a mute that runs out disappears with the next
  // minute tick at the latest. Null also gives the badge its unmuted look. The badge's text stops
  // at 99, while the spoken label keeps the full number.
  const muteLabel = notificationMuteLabel(chat);
  return (
    // biome-ignore lint/a11y/useSemanticElements: the virtual list has its own elements around it
    <div role="listitem" aria-posinset={place} aria-setsize={count}>
      <button
        type="button"
        id={chatEntryId(chat.id)}
        data-chat-id={chat.id}
        className={styles.entry}
        aria-label={entryLabel(chat)}
        aria-current={active || undefined}
        tabIndex={tabbable ? 0 : -1}
        onClick={(event) => {
          // Opening comes first, so the text field is asked to take the focus only after the chat
          // has been requested.
          onOpen(chat.id);
          if (isOpenedToWrite(event)) focusTextField();
        }}
      >
        <ChatAvatar chat={chat} className={styles.avatar} />
        <span className={styles.title}>
          <b>{chatTitle(chat)}</b>
          {muteLabel && (
            <span title={muteLabel} aria-hidden="true">
              <BellOff size={13} />
            </span>
          )}
        </span>
        <time className={styles.time}>{entryTime(chat.lastMessageAt, now)}</time>
        <span className={styles.preview} data-typing={typing > 0 || undefined}>
          {typing > 0 ? (typing > 1 ? 'печатают…' : 'печатает…') : preview}
        </span>
        <span className={styles.badge}>
          <UnreadCountBadge
            count={chat.unreadCount}
            text={String(Math.min(chat.unreadCount, 99))}
            muted={muteLabel !== null}
          />
        </span>
      </button>
    </div>
  );
});
