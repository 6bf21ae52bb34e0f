/*
 * Takes a query, collects the matching messages and lets the user step through them, reporting
 * each choice through onSelect. A submitted query is answered either from localMessages or by the
 * search prop, by way of ask, and the answer is stored in `searched`. From there choose and step
 * move chosenId, and step first fetches a further page when nextSearchResult calls for it. The
 * position shown to the user is derived from chosenId on each render, so it stays right when
 * results are added around it.
 */
import { ChevronDown, ChevronUp, X } from 'lucide-react';
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import {
  type LocalMessage,
  type MessageSearchResult,
  searchMessageFragments,
} from '../../content/local-content';
import { nextSearchResult } from '../../content/search-results';
import { userErrorMessage } from '../../core/user-error-message';
import { SearchResultFragment } from '../../messages/search-result-fragment';
import { Button } from '../../ui/button';
import { useLayer } from '../../ui/layers';
import { SearchField } from '../../ui/search-field';
import styles from './message-search-bar.module.css';

interface ResultPage {
  results: readonly MessageSearchResult[];
  hasMore: boolean;
  nextCursor?: string | null;
}

interface MessageSearchBarProps {
  /** Asks the service; only for chats that it can read. */
  search: (query: string, cursor?: string) => Promise<ResultPage>;
  /** The messages of a protected chat, which only this device can search. */
  localMessages: readonly LocalMessage[] | null;
  /**
   * A rejection is shown as the bar's failure text; the resolved value is not looked at.
   */
  onSelect: (messageId: string) => Promise<unknown>;
  onClose: () => void;
}

interface Found extends ResultPage {
  query: string;
}

/**
 * Local matches are complete at once, so there is no cursor and no further page.
 */
const foundHere = (messages: readonly LocalMessage[], query: string): Found => ({
  query,
  results: searchMessageFragments(messages, query),
  hasMore: false,
});

/** Drawing thousands of results takes seconds: further ones follow while the user scrolls. */
const RESULTS_AT_ONCE = 100;

const resultTime = new Intl.DateTimeFormat('ru-RU', { dateStyle: 'short', timeStyle: 'short' });

/**
 * Formatting an invalid date throws a RangeError, which would break the rendering of the whole
 * list, so such a time is left blank.
 */
function timeOf(createdAt: string): string {
  const time = new Date(createdAt);
  return Number.isNaN(time.getTime()) ? '' : resultTime.format(time);
}

/** Finds messages of the open chat and steps through them. Mounted separately for each chat. */
export function MessageSearchBar({ search, localMessages, onSelect, onClose }: MessageSearchBarProps) {
  const [input, setInput] = useState('');
  const [searched, setSearched] = useState<Found | null>(null);
  // Kept as an id and not as an index, because messages that join the results shift the indexes.
  const [chosenId, setChosenId] = useState<string | null>(null);
  const [isListHidden, setListHidden] = useState(false);
  const [listedCount, setListedCount] = useState(RESULTS_AT_ONCE);
  const [searching, setSearching] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const field = useRef<HTMLInputElement>(null);
  // Registered for as long as the bar is mounted, and not modal, so the chat beside it stays
  // usable.
  useLayer(true, { modal: false, close: onClose });
  /** Answers to earlier searches are dropped, and all of them once the bar is gone. */
  const serial = useRef(0);
  // Runs once per mount. Raising the serial on the way out makes an answer still under way count
  // as outdated, so ask reports nothing from it.
  useEffect(() => {
    field.current?.focus();
    return () => {
      serial.current += 1;
    };
  }, []);

  // The chosen entry is gone, or the arrow has no further to go.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each choice may take the focus away
  useLayoutEffect(() => {
    // Focus counts as lost when the focused element was removed, which leaves the body active, or
    // when it has just become disabled, like the arrow at the last result. Focus that rests
    // elsewhere is left alone, and before the first choice nothing is moved.
    const { activeElement } = document;
    const isLost = !activeElement || activeElement === document.body || activeElement.matches(':disabled');
    if (chosenId && isLost) field.current?.focus();
  }, [chosenId, isListHidden]);

  // Messages that arrive in a protected chat join the results by themselves.
  const found = useMemo(
    () => (searched && localMessages ? foundHere(localMessages, searched.query) : searched),
    [searched, localMessages],
  );
  const { results = [], hasMore = false } = found ?? {};
  // This is -1 while nothing is chosen, or when the chosen message is no longer among the results.
  const chosen = results.findIndex(({ messageId }) => messageId === chosenId);

  /** Returns nothing when it failed or something newer was asked for. */
  const ask = async (query: string, cursor?: string): Promise<ResultPage | undefined> => {
    // The number is taken before waiting and compared afterwards. If request 1 is still under way
    // when request 2 starts, serial is 2, so the answer, the error and the end of request 1 all
    // leave the state alone.
    const current = ++serial.current;
    setSearching(true);
    setFailure(null);
    try {
      const page = await search(query, cursor);
      return current === serial.current ? page : undefined;
    } catch (error) {
      if (current === serial.current) setFailure(userErrorMessage(error));
      return undefined;
    } finally {
      // An outdated request must not clear the busy state, which by then belongs to a newer one.
      if (current === serial.current) setSearching(false);
    }
  };
  const submit = async () => {
    const query = input.trim();
    if (!query || searching) return;
    setListHidden(false);
    setListedCount(RESULTS_AT_ONCE);
    // A local search needs no request and leaves the busy state untouched. When ask yields
    // nothing, the return below keeps the former results, their query and the choice.
    const page = localMessages ? foundHere(localMessages, query) : await ask(query);
    if (!page) return;
    // Cleared only once an answer is there, so a failed search does not lose the user's place.
    setChosenId(null);
    setSearched({ ...page, query });
  };
  const choose = async (result: MessageSearchResult | undefined) => {
    if (!result) return;
    // The choice and the hidden list are set before onSelect is awaited, so the bar reacts at
    // once, however long it takes to reach the message.
    setChosenId(result.messageId);
    setListHidden(true);
    setFailure(null);
    await Promise.resolve(onSelect(result.messageId)).catch((error) => setFailure(userErrorMessage(error)));
  };
  const step = async (direction: 'previous' | 'next') => {
    // Nothing comes back when there is no step to take; otherwise the answer is an index into the
    // present results or a wish to load more.
    const next = nextSearchResult(chosen, results.length, direction, hasMore);
    if (!next || !found) return;
    if (!next.loadMore) return choose(results[next.index]);
    if (!found.nextCursor || searching) return;
    // Uses the query of the shown results and not the input, which the user may have edited since;
    // the cursor belongs to the former.
    const page = await ask(found.query, found.nextCursor);
    if (!page) return;
    // The new page supplies hasMore and nextCursor, while its results are put behind those already
    // there. The order matters: the spread of page would otherwise overwrite the joined list.
    setSearched({ ...page, query: found.query, results: [...results, ...page.results] });
    // The first result of the new page follows the last one seen. For an empty page this is
    // undefined, and choose leaves the choice as it was.
    await choose(page.results[0]);
  };

  const more = hasMore ? '+' : '';
  // With one result loaded and more to come, this reads "Найдено: 1+" before a choice and "1 из
  // 1+" after it. The plus goes away with the last page.
  const count =
    chosen >= 0 ? `${chosen + 1} из ${results.length}${more}` : `Найдено: ${results.length}${more}`;
  return (
    <search
      aria-label="Поиск по сообщениям чата"
      className={styles.bar}
      onKeyDown={(event) => {
        // Listens on the whole bar, so Escape closes it from the field, the buttons and the list
        // alike.
        if (event.key !== 'Escape') return;
        event.preventDefault();
        onClose();
      }}
    >
      <form
        className={styles.form}
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load a page.
          event.preventDefault();
          void submit();
        }}
      >
        <SearchField
          ref={field}
          label="Текст для поиска"
          placeholder="Найти в этом чате"
          value={input}
          onChange={setInput}
        />
        <Button
          type="submit"
          small
          look="primary"
          busy={searching}
          disabled={!input.trim()}
          onMouseDown={(event) => event.preventDefault()}
        >
          Найти
        </Button>
        <Button look="icon" aria-label="Закрыть поиск" onClick={onClose}>
          <X size={18} aria-hidden="true" />
        </Button>
      </form>
      {(found || failure) && (
        <div className={styles.status}>
          <output data-failed={failure ? true : undefined}>
            {failure ?? (results.length === 0 ? 'Совпадений не найдено' : count)}
          </output>
          {results.length > 0 && (
            <>
              {isListHidden && (
                <Button look="link" onClick={() => setListHidden(false)}>
                  Показать список
                </Button>
              )}
              <Button
                look="icon"
                small
                aria-label="Предыдущий результат"
                disabled={chosen <= 0}
                onClick={() => step('previous')}
              >
                <ChevronUp aria-hidden="true" />
              </Button>
              <Button
                look="icon"
                small
                aria-label="Следующий результат"
                disabled={searching || (chosen === results.length - 1 && !hasMore)}
                onClick={() => step('next')}
              >
                <ChevronDown aria-hidden="true" />
              </Button>
            </>
          )}
        </div>
      )}
      {!isListHidden && results.length > 0 && (
        <ul
          aria-label="Результаты поиска"
          className={styles.results}
          onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
            // True when less than one visible height remains below the view. With a height of
            // 1000, 600 visible and no scrolling yet, 1000 is less than 1200, so more is drawn
            // before the user reaches the end.
            const isNearEnd = scrollHeight - scrollTop < 2 * clientHeight;
            // The count may pass the number of results, which slice tolerates: 250 results are
            // drawn as 100, 200 and then 250.
            if (isNearEnd && listedCount < results.length) setListedCount(listedCount + RESULTS_AT_ONCE);
          }}
        >
          {results.slice(0, listedCount).map((result) => (
            <li key={result.messageId}>
              <button type="button" onClick={() => choose(result)}>
                <b>
                  <bdi>{result.author.displayName}</bdi>
                </b>
                <time dateTime={result.createdAt}>{timeOf(result.createdAt)}</time>
                <span>
                  <SearchResultFragment fragment={result.fragment} query={found?.query ?? ''} />
                </span>
              </button>
            </li>
          ))}
        </ul>
      )}
    </search>
  );
}
