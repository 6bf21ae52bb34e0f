/*
 * Shows recent emojis, a search field and the catalogue in a grid that draws only part of its
 * rows. The catalogue comes from a hook that handles loading and retrying; it is filtered by the
 * query on each redraw, and the results go to the grid. There the scroll position and the active
 * cell decide which rows exist. An arrow key first changes the active cell, and a layout effect
 * then scrolls and moves the focus, once that cell has been drawn.
 */
import { Search } from 'lucide-react';
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { type EmojiCatalogEntry, emojiCatalog, searchEmojiCatalog } from '../../content/emoji/emoji-catalog';
import { Button } from '../../ui/button';
import { useFocusWhenShown } from '../../ui/use-focus-when-shown';
import { EmojiGlyph } from './emoji-glyph';
import styles from './emoji-picker.module.css';

/**
 * Rows are placed by calculation from these numbers, so the stylesheet has to fit them. The view
 * of 288 pixels holds 9 rows of 32.
 */
const COLUMNS = 8;
const ROW_HEIGHT = 32;
const VIEW_HEIGHT = 288;
/** Rows drawn above and below those in view. */
const OVERSCAN = 3;
const MAX_RECENT = 15;

/**
 * Distances in the flat list of results, so ArrowRight at the end of a row goes on to the next
 * one: from 7 to 8.
 */
const STEPS: Record<string, number> = {
  ArrowRight: 1,
  ArrowLeft: -1,
  ArrowDown: COLUMNS,
  ArrowUp: -COLUMNS,
};

interface EmojiPickerProps {
  recent: readonly string[];
  /** The picker doesn't close itself. */
  onSelect: (emoji: string) => void;
  autoFocus?: boolean;
}

type CatalogStatus = 'loading' | 'ready' | 'error';

/**
 * A cached list is shown at once while the load still runs, so 'loading' appears only when there
 * is nothing to show.
 */
function useCatalog() {
  const [emojis, setEmojis] = useState(() => emojiCatalog.cached);
  const [status, setStatus] = useState<CatalogStatus>(() =>
    emojiCatalog.cached.length > 0 ? 'ready' : 'loading',
  );
  // Changing it runs the effect again, and any value above 0 makes the load a forced one.
  const [retries, setRetries] = useState(0);

  useEffect(() => {
    const show = (list: EmojiCatalogEntry[]) => {
      setEmojis(list);
      setStatus('ready');
    };
    // The load can't be cancelled, so its late answer is ignored after unmounting or after a retry
    // has started a newer one.
    let isOpen = true;
    const unsubscribe = emojiCatalog.subscribe(show);
    // A failure matters only while nothing is cached; otherwise the list already shown stays.
    emojiCatalog.load({ force: retries > 0 }).then(
      (list) => isOpen && show(list),
      () => isOpen && emojiCatalog.cached.length === 0 && setStatus('error'),
    );
    return () => {
      isOpen = false;
      unsubscribe();
    };
  }, [retries]);

  const retry = () => {
    setStatus('loading');
    setRetries((count) => count + 1);
  };
  return { emojis, status, retry };
}

export default function EmojiPicker({ recent, onSelect, autoFocus = true }: EmojiPickerProps) {
  const { emojis, status, retry } = useCatalog();
  const [query, setQuery] = useState('');
  // An empty query leaves the whole catalogue.
  const results = searchEmojiCatalog(emojis, query);
  const search = useRef<HTMLInputElement>(null);

  useFocusWhenShown(search, autoFocus);

  return (
    <section className={styles.picker} aria-label="Выбор эмодзи">
      <label className={styles.search}>
        <Search size={16} aria-hidden="true" />
        <input
          ref={search}
          type="text"
          value={query}
          placeholder="Поиск эмодзи"
          aria-label="Поиск эмодзи"
          onChange={(event) => setQuery(event.target.value)}
        />
      </label>
      {recent.length > 0 && !query && (
        <>
          <h3 className={styles.heading}>Последние</h3>
          <div className={styles.recent}>
            {recent.slice(0, MAX_RECENT).map((emoji) => (
              <button
                key={emoji}
                type="button"
                className={styles.cell}
                aria-label={`Вставить ${emoji}`}
                onClick={() => onSelect(emoji)}
              >
                <EmojiGlyph emoji={emoji} className={styles.glyph} />
              </button>
            ))}
          </div>
        </>
      )}
      <h3 className={styles.heading}>Все эмодзи</h3>
      {results.length > 0 ? (
        // A new query begins at the first result.
        <EmojiGrid
          key={query}
          results={results}
          label={query ? 'Результаты поиска эмодзи' : 'Все эмодзи'}
          onSelect={onSelect}
        />
      ) : (
        <div className={styles.empty} role="status">
          {emptyText(emojis.length > 0, status)}
          {emojis.length === 0 && status === 'error' && <Button onClick={retry}>Повторить</Button>}
        </div>
      )}
    </section>
  );
}

/**
 * With a catalogue present, an empty result can only come from the query, so the status isn't
 * consulted.
 */
function emptyText(hasCatalog: boolean, status: CatalogStatus): string {
  if (hasCatalog) return 'Ничего не найдено';
  return status === 'loading' ? 'Загрузка каталога эмодзи…' : 'Каталог эмодзи пока недоступен';
}

interface EmojiGridProps {
  results: readonly EmojiCatalogEntry[];
  label: string;
  onSelect: (emoji: string) => void;
}

/** Draws the rows in view only. One cell at a time is reached by Tab; arrows go on from there. */
function EmojiGrid({ results, label, onSelect }: EmojiGridProps) {
  const view = useRef<HTMLDivElement>(null);
  // Null while the active cell isn't drawn.
  const activeCell = useRef<HTMLButtonElement>(null);
  // Set by an arrow key and cleared once the focus has moved. Redraws from scrolling find it false
  // and leave the focus alone. It is a ref because changing it needs no redraw.
  const focusPending = useRef(false);
  const [chosen, setActive] = useState(0);
  const [scrollTop, setScrollTop] = useState(0);
  // The list may have become shorter since the cell was chosen. The picker draws the grid only for
  // at least one result, so this doesn't fall below 0.
  const active = Math.min(chosen, results.length - 1);
  const rowCount = Math.ceil(results.length / COLUMNS);
  // With 400 results and scrollTop 320, this gives 10 - 3 = 7 and the end 19 + 3 = 22, so rows 7
  // to 21 are drawn.
  const firstRow = Math.max(0, Math.floor(scrollTop / ROW_HEIGHT) - OVERSCAN);
  const endRow = Math.min(rowCount, Math.ceil((scrollTop + VIEW_HEIGHT) / ROW_HEIGHT) + OVERSCAN);

  // The scroll position can lag behind a list that became shorter, putting the end before the
  // start; the length is then 0.
  const rows = Array.from({ length: Math.max(0, endRow - firstRow) }, (_, index) => firstRow + index);
  const activeRow = Math.floor(active / COLUMNS);
  // Scrolled out of view, it may still hold the focus.
  if (!rows.includes(activeRow)) rows.push(activeRow);

  // After every drawing, since the cell is there only then.
  useLayoutEffect(() => {
    const grid = view.current;
    if (!focusPending.current || !grid) return;
    // Scrolls no further than needed to show the whole row. Row 12 begins at 384, so in a view 288
    // high scrollTop must be at least 384 + 32 - 288 = 128.
    const top = activeRow * ROW_HEIGHT;
    if (top < grid.scrollTop) grid.scrollTop = top;
    else {
      const lowest = top + ROW_HEIGHT - grid.clientHeight;
      if (lowest > grid.scrollTop) grid.scrollTop = lowest;
    }
    // Leaves the request pending, so that the next drawing tries again.
    if (!activeCell.current) return;
    focusPending.current = false;
    // The scrolling is done already, and the browser's own would shift the grid once more.
    activeCell.current.focus({ preventScroll: true });
  });

  const handleKey = (event: KeyboardEvent) => {
    const step = STEPS[event.key];
    if (step === undefined && event.key !== 'Enter' && event.key !== ' ') return;
    // Keeps the arrows and the space bar from scrolling, and Enter from also clicking the focused
    // button, which would choose the emoji twice.
    event.preventDefault();
    if (step === undefined) {
      const result = results[active];
      if (result) onSelect(result.emoji);
      return;
    }
    // Stops at both ends: with 400 results, down from 396 leads to 399, and up from 3 leads to 0.
    const next = Math.min(results.length - 1, Math.max(0, active + step));
    // Must come before the focus is requested: without a change there is no redraw, and the
    // request would wait and take the focus at some later one.
    if (next === active) return;
    focusPending.current = true;
    setActive(next);
  };

  // Each row is placed by its own top offset, so the active row may be added at the end of the
  // list without appearing there. aria-rowindex gives its true position, since the rows around it
  // may be absent.
  const drawRow = (row: number) => (
    // biome-ignore lint/a11y/useFocusableInteractive: the cells take the focus
    // biome-ignore lint/a11y/useSemanticElements: a table can't draw only some of its rows
    <div
      key={row}
      role="row"
      aria-rowindex={row + 1}
      className={styles.row}
      style={{ top: row * ROW_HEIGHT }}
    >
      {results.slice(row * COLUMNS, (row + 1) * COLUMNS).map(({ emoji, nameRu }, column) => {
        // The position among all results, comparable with the active one: row 30, column 1 is 241.
        const index = row * COLUMNS + column;
        return (
          // biome-ignore lint/a11y/useSemanticElements: as above
          <button
            key={emoji}
            ref={index === active ? activeCell : undefined}
            type="button"
            role="gridcell"
            aria-colindex={column + 1}
            aria-label={nameRu}
            title={nameRu}
            tabIndex={index === active ? 0 : -1}
            className={styles.cell}
            onFocus={() => setActive(index)}
            onClick={() => onSelect(emoji)}
          >
            <EmojiGlyph emoji={emoji} className={styles.glyph} />
          </button>
        );
      })}
    </div>
  );

  return (
    // biome-ignore lint/a11y/useSemanticElements: as above
    <div
      ref={view}
      role="grid"
      aria-label={label}
      aria-colcount={COLUMNS}
      aria-rowcount={rowCount}
      className={styles.grid}
      style={{ maxHeight: VIEW_HEIGHT }}
      onKeyDown={handleKey}
      onScroll={(event) => setScrollTop(event.currentTarget.scrollTop)}
    >
      <div role="presentation" style={{ height: rowCount * ROW_HEIGHT - 4 }}>
        {rows.map(drawRow)}
      </div>
    </div>
  );
}
