/*
 * Draws the account's chats in three sections and moves the keyboard focus among them. Chats come
 * from the list store, are held still for a moment after a press, and are then filtered and
 * divided by `chatSections`. The sections joined in display order decide both where the arrow keys
 * lead and which single entry Tab reaches. The store's loading and error fields decide which
 * notice, skeleton or empty state appears around them.
 */
import type { Chat } from '@nadri/api-client';
import { MessageSquare } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { useOfflineMode } from '../../core/offline-context';
import { EmptyState } from '../../ui/empty-state';
import { Notice } from '../../ui/notice';
import { SkeletonRows } from '../../ui/skeleton';
import { Spinner } from '../../ui/spinner';
import { useChats } from '../chats';
import styles from './chat-entries.module.css';
import { ChatEntry, chatEntryId } from './chat-entry';
import { ChatEntryMenu } from './chat-entry-menu';
import { ChatSection } from './chat-section';
import { chatSections } from './chat-sections';

interface ChatEntriesProps {
  selectedChatId: string | null;
  query: string;
  onOpen: (chatId: string) => void;
  /** For somebody who has no chats yet. */
  emptyAction?: ReactNode;
}

const MINUTE_MS = 60_000;
/** Longer than the button is held down for a click. */
const PRESS_MS = 500;

/** Times and mutes in the list are exact to the minute. */
function useMinute(): number {
  const [now, setNow] = useState(Date.now);
  // Each tick changes the `now` prop, which is what makes the memoized entries draw their times
  // again.
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), MINUTE_MS);
    return () => clearInterval(timer);
  }, []);
  return now;
}

/**
 * The chats as they were when one of them was pressed, for a moment. A new message would put another one under the pointer,
 * and the click would open none.
 */
function useStillWhilePressed(chats: readonly Chat[]) {
  // Null means that nothing is held and the live chats are shown. Every hold is a new object, so
  // the effect clears the old timer and starts another: presses at 0 and 300 ms release the list
  // at 800 ms.
  const [held, setHeld] = useState<{ readonly chats: readonly Chat[] } | null>(null);
  useEffect(() => {
    const timer = held && setTimeout(() => setHeld(null), PRESS_MS);
    return () => clearTimeout(timer ?? undefined);
  }, [held]);
  const still = held?.chats ?? chats;
  // Holds what is on screen rather than the latest chats, so a second press during the hold
  // doesn't let a new order in.
  return { still, hold: () => setHeld({ chats: still }) };
}

/** The account's chats in their sections. */
export function ChatEntries({ selectedChatId, query, onOpen, emptyAction }: ChatEntriesProps) {
  const { list } = useChats();
  const offline = useOfflineMode();
  const chats = useStore(list.state, (state) => state.chats);
  const loaded = useStore(list.state, (state) => state.loaded);
  // True only before the first successful load. A later refresh leaves it false, so the loading
  // flag alone doesn't draw the whole list again.
  const isFirstLoad = useStore(list.state, ({ chatsLoading, loaded }) => chatsLoading && !loaded);
  const chatListError = useStore(list.state, (state) => state.chatListError);
  const chatListMutationError = useStore(list.state, (state) => state.chatListMutationError);
  const { still, hold } = useStillWhilePressed(chats);
  const { fixed, pinned, regular } = useMemo(() => chatSections(still, query), [still, query]);
  // Must follow the order in which the sections are rendered below, because the arrow keys step
  // through this array.
  const shown = useMemo(() => [...fixed, ...pinned, ...regular], [fixed, pinned, regular]);
  // Set by focus events that bubble up from the entries. Focus on an element without a chat id
  // resets it to null, and the tab stop falls back to the selected chat.
  const [focusedChatId, setFocusedChatId] = useState<string | null>(null);
  const now = useMinute();
  // A phone closes the chat before its entry gets the focus back.
  const [openedChatId, setOpenedChatId] = useState(selectedChatId);
  // State is set during rendering, and the comparison is what ends the repetition. When the
  // selection becomes null the last id stays, so that entry remains mounted and can take the
  // focus.
  if (selectedChatId && selectedChatId !== openedChatId) setOpenedChatId(selectedChatId);
  const isShown = (chatId: string | null) => shown.some(({ id }) => id === chatId);
  // The first candidate that is still shown wins: the focused chat, then the selected one, then
  // the top of the list. A search that hides the focused chat thus never leaves a non-empty list
  // without a tab stop.
  const tabbableId = [focusedChatId, selectedChatId].find(isShown) ?? shown[0]?.id;

  // Places and counts are those of the section. The tabbable entry is kept mounted even when
  // scrolled away, since otherwise Tab would find nothing to stop at.
  const entries = (label: string, section: readonly Chat[]) => (
    <ChatSection label={label} chats={section} keptIds={[tabbableId, openedChatId]}>
      {(chat, index) => (
        <ChatEntry
          key={chat.id}
          chat={chat}
          place={index + 1}
          count={section.length}
          active={chat.id === selectedChatId}
          tabbable={chat.id === tabbableId}
          now={now}
          onOpen={onOpen}
        />
      )}
    </ChatSection>
  );

  function moveFocus(event: KeyboardEvent) {
    // Goes by the element that got the key; a key pressed on anything but an entry gives -1 and is
    // ignored below.
    const at = shown.findIndex(({ id }) => chatEntryId(id) === (event.target as Element).id);
    const steps: Record<string, number> = {
      ArrowDown: at + 1,
      ArrowUp: at - 1,
      Home: 0,
      End: shown.length - 1,
    };
    // Other keys map to -1, and steps past either end miss the array too, so there is no wrapping:
    // with three entries, ArrowDown on the last looks up `shown[3]` and finds nothing.
    const next = shown[steps[event.key] ?? -1];
    if (at < 0 || !next) return;
    // Called only when the focus will move, so other keys keep their usual effect and the arrows
    // don't scroll on their own.
    event.preventDefault();
    // Works only for a mounted entry. Each section keeps its first and last entries and the
    // neighbours of the tabbable one, which covers all four keys, also across the border between
    // sections.
    document.getElementById(chatEntryId(next.id))?.focus();
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys and the focus are those of the entries inside
    <div
      className={styles.list}
      onPointerDown={({ currentTarget, target }) => {
        // The menu of an entry lies elsewhere on the page.
        if (currentTarget.contains(target as Node)) hold();
      }}
      onKeyDown={moveFocus}
      onFocus={(event) => setFocusedChatId(event.target.dataset['chatId'] ?? null)}
    >
      {chatListError && !(offline && loaded) && (
        <div className={styles.notice}>
          <Notice tone="error" title="Не удалось загрузить чаты" onRetry={() => list.refresh()}>
            {chatListError}
          </Notice>
        </div>
      )}
      {chatListMutationError && (
        <div className={styles.notice}>
          <Notice
            tone="error"
            title="Не удалось изменить список чатов"
            onClose={() => list.dismissMutationError()}
          >
            {chatListMutationError}
          </Notice>
        </div>
      )}
      {isFirstLoad && (
        <div className={styles.resting}>
          <SkeletonRows count={6} />
        </div>
      )}
      {loaded && chats.length === 0 && !chatListError && (
        <EmptyState icon={<MessageSquare />} title="Здесь появятся чаты" action={emptyAction}>
          Найдите собеседника и начните разговор
        </EmptyState>
      )}
      {chats.length > 0 && shown.length === 0 && <p className={styles.nothing}>Чаты не найдены</p>}
      <ChatEntryMenu>
        {fixed.length > 0 && (
          <div className={styles.fixed}>
            <h2 className={styles.label}>Зафиксированные</h2>
            {entries('Зафиксированные', fixed)}
          </div>
        )}
        {pinned.length + regular.length > 0 && (
          <div className={styles.scroller}>
            {pinned.length > 0 && <h2 className={styles.label}>Закреплённые</h2>}
            {pinned.length > 0 && entries('Закреплённые', pinned)}
            {fixed.length + pinned.length > 0 && regular.length > 0 && (
              <h2 className={styles.label}>Обычные</h2>
            )}
            {regular.length > 0 && entries('Обычные', regular)}
          </div>
        )}
      </ChatEntryMenu>
      <RefreshSign />
    </div>
  );
}

/** On its own, since it comes and goes while the list stays as it is. */
function RefreshSign() {
  const { list } = useChats();
  const isLoading = useStore(list.state, ({ chatsLoading }) => chatsLoading);
  return isLoading ? (
    <span role="status" aria-label="Обновляем список чатов" className={styles.loading}>
      <Spinner />
    </span>
  ) : null;
}
