/*
 * Shows the messages of a conversation as a scrolling list, with buttons where history can still
 * be loaded and uploads at the end. State comes down from the conversation's store, one selector
 * for each value, and wishes go back as calls on the conversation, which changes the store in
 * turn. Jumps take the same path: the store names a target, a component inside the scroller moves
 * there, and the conversation is told the outcome. Those components have to be children of
 * MessageScroller or its slots, because they take the scroller from its context.
 */
import { memo, use, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { useUploads } from '../../attachments/uploads/uploads-context';
import { type Message, messageKey } from '../../content/message';
import { useSignedIn } from '../../core/account-context';
import { MessageScroller } from '../../messages/list/message-scroller';
import { useMessageScroller } from '../../messages/message-scroller-context';
import { MessageRow } from '../../messages/row/message-row';
import { Button } from '../../ui/button';
import { useChats } from '../chats';
import type { Conversation, HistoryGap } from '../conversation/conversation';
import { ScrollToLatest } from '../conversation/scroll-to-latest';
import { AfterMessagesContext } from './after-messages-context';
import styles from './conversation-messages.module.css';
import { PendingUploadBubble } from './pending-upload-bubble';

/**
 * Kept outside the component so that the scroller gets the same function at each render.
 */
const idOf = (message: Message) => message.id;

/** The messages of a conversation that has some. */
export function ConversationMessages({ conversation }: { conversation: Conversation }) {
  const { state } = conversation;
  const messages = useStore(state, (current) => current.messages);
  const gaps = useStore(state, (current) => current.historyGaps);
  const selectedIds = useStore(state, (current) => current.selectedMessageIds);
  const highlightedId = useStore(state, (current) => current.highlightedMessageId);
  const latestTarget = useStore(state, (current) => current.scrollToLatestTarget);
  // Each row asks whether it is selected, and a set answers without going through the ids. It is
  // rebuilt only when the selection changes.
  const selected = useMemo(() => new Set(selectedIds), [selectedIds]);

  const { readingPositions } = useChats();
  // The initializer runs once, at mount, so messages that arrive later don't change the place to
  // start from. Plain chats get none. The messages are passed as a function, which reads the store
  // at the moment it is called.
  const [place] = useState(() => {
    if (state.getState().cryptoMode === 'legacy_plain') return undefined;
    return readingPositions?.placeIn(conversation.chatId, () => state.getState().messages);
  });

  // Reads the store at the time of the call instead of subscribing, so the callback stays the same
  // while loading starts and ends. Reaching the start again during a load, or with nothing older
  // left, does nothing.
  const loadOlder = useCallback(() => {
    const { hasMoreHistory, loadingOlderHistory } = state.getState();
    if (hasMoreHistory && !loadingOlderHistory) void conversation.loadOlder();
  }, [conversation, state]);
  const scrolled = useCallback((id: string) => conversation.scrolledToLatest(id), [conversation]);

  return (
    <MessageScroller
      items={messages}
      place={place}
      keyOf={messageKey}
      idOf={idOf}
      after={
        <>
          {use(AfterMessagesContext)}
          <PendingUploads chatId={conversation.chatId} messages={messages} />
        </>
      }
      before={<HistoryStart conversation={conversation} />}
      onNearStart={loadOlder}
      renderItem={(message, index) => {
        const previous = messages[index - 1];
        // A gap is found by the time of the message after it. Several messages can share that
        // time, so only the first of them gets the button: with messages at 10:00, 12:00 and 12:00
        // and a gap before 12:00, the second row shows it and the third doesn't.
        const gap =
          previous?.createdAt === message.createdAt
            ? undefined
            : gaps.find(({ before }) => before === message.createdAt);
        // A row continues the one above only with the same sender, no gap between them and no call
        // on either side. The first row has no previous message, so it never continues one and
        // never shows a gap.
        return (
          <>
            {gap && previous && (
              <GapLoader conversation={conversation} gap={gap} previousId={previous.id} nextId={message.id} />
            )}
            <MessageRow
              message={message}
              isNext={!gap && previous?.senderId === message.senderId && !previous.call && !message.call}
              isSelected={selected.has(message.id)}
              isSelecting={selected.size > 0}
              isHighlighted={highlightedId === message.id}
            />
          </>
        );
      }}
    >
      <ScrollToLatest targetId={latestTarget} onScrolled={scrolled} />
      <ScrollToJumpTarget conversation={conversation} />
    </MessageScroller>
  );
}

/** Messages whose files are still going to the service, until they are among the others. */
function PendingUploads({ chatId, messages }: { chatId: string; messages: readonly Message[] }) {
  const uploads = useUploads();
  const jobs = useStore(uploads.state, (state) => state.jobs);
  // The client's own id links an upload to its message. The check is made while rendering, so the
  // bubble goes in the same step in which the message appears and the two are never side by side.
  const isListed = ({ clientMessageId }: (typeof jobs)[number]) =>
    messages.some((message) => message.clientMessageId === clientMessageId);
  return jobs
    .filter((job) => job.chatId === chatId && !isListed(job))
    .map((job) => (
      <div key={job.id} className={styles.upload}>
        <PendingUploadBubble upload={job} uploads={uploads} />
      </div>
    ));
}

function ScrollToJumpTarget({ conversation }: { conversation: Conversation }) {
  const targetId = useStore(conversation.state, (state) => state.jumpTargetMessageId);
  const scroller = useMessageScroller();
  useEffect(() => {
    if (!targetId) return;
    // Waits for a frame so that rows added along with the target can be laid out first. A new
    // target or an unmount cancels the frame, so a jump that is out of date neither scrolls nor
    // reports.
    const frame = requestAnimationFrame(() =>
      conversation.jumped(targetId, scroller.scrollToMessage(targetId)),
    );
    return () => cancelAnimationFrame(frame);
  }, [targetId, conversation, scroller]);
  return null;
}

function HistoryStart({ conversation }: { conversation: Conversation }) {
  const hasMore = useStore(conversation.state, (state) => state.hasMoreHistory);
  const loading = useStore(conversation.state, (state) => state.loadingOlderHistory);
  const loaded = useStore(conversation.state, (state) => state.loaded);
  const isProtected = useStore(conversation.state, ({ cryptoMode }) => cryptoMode === 'e2ee_required');
  const { kind } = useSignedIn().platform.capabilities;
  // Before the first load hasMore says nothing yet, and the beginning of the history would be
  // announced too early.
  if (!loaded) return null;
  if (!hasMore)
    return (
      <small className={styles.start}>
        {isProtected && kind === 'web' ? 'Начало сохранённой на устройстве истории' : 'Начало истории'}
      </small>
    );
  return (
    <Button look="quiet" small busy={loading} onClick={() => void conversation.loadOlder()}>
      {loading ? 'Загрузка...' : 'Загрузить ещё'}
    </Button>
  );
}

interface GapLoaderProps {
  conversation: Conversation;
  gap: HistoryGap;
  /** The message before it. */
  previousId: string;
  /**
   * The message after it. It is held in place when the reader came from below.
   */
  nextId: string;
}

/** Stands where messages between two loaded parts of the history are missing. */
const GapLoader = memo(function GapLoader({ conversation, gap, previousId, nextId }: GapLoaderProps) {
  const scroller = useMessageScroller();
  const button = useRef<HTMLButtonElement>(null);
  /** The reader came here from the messages before it: it appeared at the lower end of the list. */
  const isReadingOn = useRef(false);
  // Measured once, before the first paint, since the button moves as soon as the reader scrolls
  // on. In a list from 100 to 900 the middle is 500: a button first seen at 700 came in from
  // below, so the reader is going down; one at 200 means the reader is going up.
  useLayoutEffect(() => {
    const list = button.current?.closest('section')?.getBoundingClientRect();
    const { top = 0 } = button.current?.getBoundingClientRect() ?? {};
    isReadingOn.current = !!list && top > (list.top + list.bottom) / 2;
  }, []);
  const [loading, setLoading] = useState(false);
  // The scroller is told which message to hold before the new ones arrive. Reading on, that is the
  // message above the gap, so the loaded ones appear below it; otherwise it is the one below, and
  // they appear above. fillGap gets the same flag, so both work from the same end.
  const load = async () => {
    setLoading(true);
    scroller.holdInPlace(isReadingOn.current ? previousId : nextId);
    await conversation.fillGap(gap, isReadingOn.current);
    setLoading(false);
  };
  return (
    <button ref={button} type="button" disabled={loading} className={styles.gap} onClick={load}>
      {loading ? 'Загрузка…' : 'Загрузить сообщения между этими датами'}
    </button>
  );
});
