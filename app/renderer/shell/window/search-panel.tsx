/*
 * Keeps the search field mounted but hidden while the search is closed. The query and the open
 * flag live in the navigation state, so typing goes through searchChats, and the list filters by
 * the same value. Closing by toggleSidebarSearch also empties the query.
 */
import { useEffect, useRef } from 'react';
import { useLayer } from '../../ui/layers';
import { SearchField } from '../../ui/search-field';
import { FoundPlaces } from './found-places';
import { useNavigation, useNavigationState } from './navigation-context';
import styles from './search-panel.module.css';
import { SEARCH_PANEL_ID } from './workspace-header';

/** The search of a window with one pane: over the list that it filters. */
export function SearchPanel() {
  const { searchChats, toggleSidebarSearch } = useNavigation();
  const isMessenger = useNavigationState(({ activeWorkspace }) => activeWorkspace === 'messenger');
  const open = useNavigationState(({ sidebarSearchOpen }) => sidebarSearchOpen);
  const query = useNavigationState(({ chatSearchQuery }) => chatSearchQuery);
  const isPhone = useNavigationState(({ layout }) => layout === 'phone');
  const field = useRef<HTMLInputElement>(null);
  // Joins the stack of layers while open, so that closing the top layer toggles the search off. It
  // isn't modal, so the page behind stays usable.
  useLayer(open, { modal: false, close: toggleSidebarSearch });
  useEffect(() => {
    if (!open) return;
    field.current?.focus();
    return () => {
      // Returns the focus to the button that opened it, unless the user has moved on.
      const isLost = !document.activeElement || document.activeElement === document.body;
      // Hiding the field can drop the focus to the body, or the field may still hold it at this
      // moment. Both count as not having moved on.
      if (isLost || field.current?.matches(':focus'))
        document.querySelector<HTMLElement>(`[aria-controls="${SEARCH_PANEL_ID}"]`)?.focus();
    };
  }, [open]);
  return (
    <search id={SEARCH_PANEL_ID} className={styles.search} hidden={!open}>
      {isPhone && open && <FoundPlaces query={query} withCommunities={!isMessenger} />}
      <SearchField
        ref={field}
        label={isMessenger ? 'Быстрый поиск чатов' : 'Поиск каналов'}
        value={query}
        onChange={searchChats}
      />
    </search>
  );
}
