import { ArrowDown } from 'lucide-react';
import {
  type KeyboardEvent,
  type ReactElement,
  type ReactNode,
  useLayoutEffect,
  useMemo,
  useRef,
} from 'react';
import { Virtualizer, type VirtualizerHandle } from 'virtua';
import { MessageScrollerContext } from '../message-scroller-context';
import { copySelection } from './copy-selection';
import styles from './message-scroller.module.css';
import { useKeptRows } from './use-kept-rows';
import { type ReadingPlace, useReadingPosition } from './use-reading-position';
import { useStayAtEnd } from './use-stay-at-end';

interface MessageScrollerProps<Item> {
  label?: string;
  /** Oldest first. */
  items: readonly Item[];
  /** The same for the same message from its first appearance on. */
  keyOf: (item: Item) => string;
  idOf: (item: Item) => string;
  /** Called for what is in view only. Its element should be memoised. */
  renderItem: (item: Item, index: number) => ReactElement;
  /** One line above the messages. */
  before?: ReactNode;
  after?: ReactNode;
  /** Without it the list begins at its end. */
  place?: ReadingPlace | undefined;
  /** The user comes near the first message. */
  onNearStart?: () => void;
  /** Parts that need `useMessageScroller`. */
  children?: ReactNode;
}

/** Of `before`, which the virtual list has to know. */
const BEFORE_HEIGHT = 52;
const ROW_HEIGHT_GUESS = 64;
/** A selection over more rows than this loses those in its middle. */
const MAX_KEPT_ROWS = 500;

/**
 * A list of messages of any length: only the rows in view exist. It begins at its end and stays there until the user
 * scrolls away, and what is being read stays in place when older messages come in above it.
 */
export function MessageScroller<Item>({
  label = 'Сообщения',
  items,
  keyOf,
  idOf,
  renderItem,
  before,
  after,
  place,
  onNearStart,
  children,
}: MessageScrollerProps<Item>) {
  const viewport = useRef<HTMLElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const rows = useRef<VirtualizerHandle>(null);
  const newestKey = items.length > 0 ? keyOf(items.at(-1)!) : undefined;
  const { isAway, hold, stay, leave } = useStayAtEnd(viewport, content, newestKey);
  const kept = useKeptRows(viewport);

  const latest = useRef({ items, idOf });
  const heldId = useRef<string | null>(null);
  const lastKey = useRef<string | undefined>(undefined);
  /** What came or went did so above what is being read. */
  const isShift = () => {
    const { current: list } = viewport;
    if (!list || !rows.current || lastKey.current !== newestKey) return false;
    const held = latest.current.items.findIndex((item) => idOf(item) === heldId.current);
    const place = held < 0 ? rows.current.findItemIndex(list.scrollTop + list.clientHeight / 2) : held;
    const before = latest.current.items[place];
    const now = items[place];
    return !!before && (!now || keyOf(before) !== keyOf(now));
  };
  useLayoutEffect(() => {
    if (items !== latest.current.items) heldId.current = null;
    latest.current = { items, idOf };
    lastKey.current = newestKey;
  });

  const leaveStart = useReadingPosition(place, viewport, content, leave, ({ messageId, offset }) => {
    const index = items.findIndex((item) => idOf(item) === messageId);
    rows.current?.scrollToIndex(index, { align: 'start', offset: -offset });
  });

  const actions = useMemo(
    () => ({
      scrollToEnd() {
        leaveStart();
        stay();
      },
      holdInPlace(messageId: string) {
        heldId.current = messageId;
      },
      scrollToMessage(messageId: string) {
        const index = latest.current.items.findIndex((item) => latest.current.idOf(item) === messageId);
        if (index < 0) return false;
        leaveStart();
        leave();
        rows.current?.scrollToIndex(index, { align: 'center' });
        return true;
      },
    }),
    [stay, leave, leaveStart],
  );

  const keepMounted = useMemo(() => {
    if (kept.size === 0) return [];
    const indexes = items.flatMap((item, index) => (kept.has(keyOf(item)) ? [index] : []));
    const [first = 0, last = -1] = [indexes[0], indexes.at(-1)];
    if (last - first >= MAX_KEPT_ROWS) return indexes;
    // With their neighbours, to which the arrow keys lead also when the row was scrolled out of sight.
    const start = Math.max(0, first - 1);
    const end = Math.min(items.length - 1, last + 1);
    return Array.from({ length: end - start + 1 }, (_, offset) => start + offset);
  }, [kept, items, keyOf]);

  /** The arrows go from message to message; everything else scrolls as usual. */
  const moveFocus = (event: KeyboardEvent) => {
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    const list = viewport.current;
    const handle = rows.current;
    if (!step || !list || !handle || event.defaultPrevented || event.altKey || event.shiftKey) return;
    const target = event.target as HTMLElement;
    if (target !== list && !target.matches('[data-slot="message-scroller-item"]')) return;
    const key = target.dataset['rowKey'];
    const current = items.findIndex((item) => keyOf(item) === key);
    const bottom = handle.findItemIndex(list.scrollTop + list.clientHeight - 1);
    const next = current < 0 ? bottom : current + step;
    const item = items[next];
    if (!item) return;
    const row = document.getElementById(`message-${idOf(item)}`);
    if (!row) return;
    event.preventDefault();
    row.focus({ preventScroll: true });
    handle.scrollToIndex(next, { align: 'nearest' });
  };

  return (
    <MessageScrollerContext value={actions}>
      <div data-slot="message-scroller" className={styles.root}>
        <section
          ref={viewport}
          data-slot="message-scroller-viewport"
          aria-label={label}
          // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by keys
          tabIndex={0}
          className={styles.viewport}
          onKeyDown={moveFocus}
          onCopy={copySelection}
        >
          <div ref={content} data-slot="message-scroller-content" className={styles.content}>
            <div className={styles.before} style={{ height: BEFORE_HEIGHT }}>
              {before}
            </div>
            <Virtualizer
              ref={rows}
              as="ol"
              item="li"
              data={items}
              scrollRef={viewport}
              startMargin={BEFORE_HEIGHT}
              itemSize={ROW_HEIGHT_GUESS}
              bufferSize={400}
              shift={isShift()}
              keepMounted={keepMounted}
              // Before the browser draws the rows that were just measured.
              onResize={hold}
              onScroll={(offset) => {
                const list = viewport.current;
                if (list && offset < list.clientHeight) onNearStart?.();
              }}
            >
              {(item, index) => {
                const key = keyOf(item);
                return (
                  <div
                    key={key}
                    id={`message-${idOf(item)}`}
                    data-slot="message-scroller-item"
                    data-row-key={key}
                    tabIndex={-1}
                    className={styles.item}
                  >
                    {renderItem(item, index)}
                  </div>
                );
              }}
            </Virtualizer>
            {after}
          </div>
        </section>
        <button
          type="button"
          data-slot="message-scroller-button"
          data-direction="end"
          data-active={isAway}
          disabled={!isAway}
          title="К последнему сообщению"
          aria-label="К последнему сообщению"
          className={styles.toEnd}
          onClick={actions.scrollToEnd}
        >
          <ArrowDown size={20} aria-hidden="true" />
        </button>
        {children}
      </div>
    </MessageScrollerContext>
  );
}
