/*
 * Renders the row of buttons that switches between chats, voice communities and settings, with
 * contacts and search added on a phone. All state comes from the shared navigation and the unread
 * counters; each press goes back to navigation as one or two calls, and the new state marks the
 * current place.
 */
import { AudioLines, Contact, MessageSquare, Search, Settings } from 'lucide-react';
import type { ReactNode } from 'react';
import { unreadAriaLabel } from '../../chats/list/unread-count';
import { UnreadCountBadge } from '../../ui/unread-count-badge';
import styles from './navigation-bar.module.css';
import { isUnderSettings, useNavigation, useNavigationState } from './navigation-context';
import { SEARCH_PANEL_ID } from './workspace-header';
import { useUnreadInCommunities, useUnreadTotal } from './workspace-switcher';

/** Where the user goes in a window that is too narrow for the header's switcher and the footer. */
export function NavigationBar() {
  const navigation = useNavigation();
  const isPhone = useNavigationState(({ layout }) => layout === 'phone');
  const workspace = useNavigationState(({ activeWorkspace }) => activeWorkspace);
  const searchOpen = useNavigationState(({ sidebarSearchOpen }) => sidebarSearchOpen);
  // Open settings take the mark from both workspaces, so at most one place is current even though
  // `activeWorkspace` keeps its value beneath them.
  const settingsOpen = useNavigationState(isUnderSettings);
  const unread = useUnreadTotal();
  const unreadInCommunities = useUnreadInCommunities();
  return (
    <nav className={styles.bar} aria-label="Разделы приложения">
      {isPhone && (
        <Place
          text="Контакты"
          name="Открыть контакты"
          icon={<Contact />}
          onClick={() => {
            // In this layout the settings cover everything but the bar, so they are closed before
            // something else is opened; the search button does the same.
            navigation.closeDialog('settings');
            navigation.openDialog({ kind: 'new-chat', mode: 'direct' });
          }}
        />
      )}
      <Place
        text="Чаты"
        name={unreadAriaLabel('Открыть чаты', unread)}
        icon={<MessageSquare />}
        current={!settingsOpen && workspace === 'messenger'}
        onClick={() => navigation.showList('messenger')}
      >
        <UnreadCountBadge count={unread} compact />
      </Place>
      <Place
        text="Голос"
        name={unreadAriaLabel('Открыть голосовые пространства', unreadInCommunities)}
        icon={<AudioLines />}
        current={!settingsOpen && workspace === 'community'}
        onClick={() => navigation.showList('community')}
      >
        <UnreadCountBadge count={unreadInCommunities} compact />
      </Place>
      {isPhone && (
        <Place
          text="Поиск"
          name={searchOpen ? 'Закрыть поиск' : 'Поиск'}
          icon={<Search />}
          expanded={searchOpen}
          onClick={() => {
            navigation.closeDialog('settings');
            navigation.toggleSidebarSearch();
          }}
        />
      )}
      <Place
        text="Настройки"
        name="Открыть настройки"
        icon={<Settings />}
        current={settingsOpen}
        onClick={() => {
          // The call is a toggle, so without this check it would open the search for a user who
          // had it closed.
          if (searchOpen) navigation.toggleSidebarSearch();
          navigation.openSettings();
        }}
      />
    </nav>
  );
}

interface PlaceProps {
  text: string;
  name: string;
  icon: ReactNode;
  /**
   * Left out by the two phone-only buttons, which open something over the current place and so are
   * never marked as the page.
   */
  current?: boolean;
  /** Of the search panel. */
  expanded?: boolean;
  onClick: () => void;
  children?: ReactNode;
}

/**
 * The `aria-label` replaces the button's content for screen readers, which is why the unread count
 * is put into `name` and the badge sits in the hidden span. `expanded` has three cases: undefined
 * leaves out both panel attributes, while false still counts as a button with a panel, now closed.
 */
function Place({ text, name, icon, current, expanded, onClick, children }: PlaceProps) {
  return (
    <button
      type="button"
      aria-label={name}
      aria-current={current ? 'page' : undefined}
      aria-expanded={expanded}
      aria-controls={expanded === undefined ? undefined : SEARCH_PANEL_ID}
      onClick={onClick}
    >
      <span className={styles.icon} aria-hidden="true">
        {icon}
        {children}
      </span>
      {text}
    </button>
  );
}
