/*
 * Draws the top of the sidebar in three arrangements chosen by the layout in the navigation state.
 * A phone gets a plain title, a tablet the workspace switcher with a button for the search, and a
 * wide window the switcher with a second row holding the search field itself. Menu items, typing
 * and toggling go back to navigation as calls, and the new state then redraws the header; only
 * logging out is left to the parent.
 */
import { Info, LogOut, Menu as MenuIcon, Search, Settings, User, X } from 'lucide-react';
import { CreateMenu } from '../../chats/new-chat/create-menu';
import { Button } from '../../ui/button';
import { Menu, MenuContent, MenuItem, MenuSeparator, MenuTrigger } from '../../ui/menu';
import { SearchField } from '../../ui/search-field';
import { Tooltip } from '../../ui/tooltip';
import { isUnderSettings, useNavigation, useNavigationState } from './navigation-context';
import styles from './workspace-header.module.css';
import { WorkspaceSwitcher } from './workspace-switcher';

/**
 * `aria-controls` of the search toggle points to this id, so the panel it opens has to bear the
 * same one.
 */
export const SEARCH_PANEL_ID = 'sidebar-chat-search';

interface WorkspaceHeaderProps {
  onLogout: () => void;
}

export function WorkspaceHeader({ onLogout }: WorkspaceHeaderProps) {
  const { openDialog, openSettings, searchChats } = useNavigation();
  const layout = useNavigationState((state) => state.layout);
  // Makes the whole header inert while the settings cover it, so that neither the pointer nor the
  // Tab key reaches it.
  const isCovered = useNavigationState(isUnderSettings);
  const isMessenger = useNavigationState(({ activeWorkspace }) => activeWorkspace === 'messenger');
  // The field shows the same stored text in both workspaces; only its label differs.
  const query = useNavigationState(({ chatSearchQuery }) => chatSearchQuery);
  // Outside the messenger this is `false`, which React draws as nothing. The element is placed in
  // the first row or in the search row, and the two conditions on `wide` exclude each other, so it
  // can't appear twice.
  const createMenu = isMessenger && (
    <CreateMenu
      onCreate={(mode) => openDialog({ kind: 'new-chat', mode })}
      onMeeting={() => openDialog({ kind: 'meeting' })}
    />
  );

  return (
    <header className={styles.header} data-layout={layout} inert={isCovered}>
      <div className={styles.row}>
        {/* On a phone the settings hold what the menu offers. */}
        {layout !== 'phone' && (
          <Menu>
            <MenuTrigger
              render={<Button look="icon" aria-label="Открыть меню Nadri" className={styles.menu} />}
            >
              <MenuIcon size={19} aria-hidden="true" />
            </MenuTrigger>
            <MenuContent>
              <MenuItem icon={<User />} onClick={() => openSettings('profile')}>
                Профиль
              </MenuItem>
              <MenuItem icon={<Settings />} onClick={() => openSettings()}>
                Настройки
              </MenuItem>
              <MenuItem icon={<Info />} onClick={() => openSettings('about')}>
                О приложении
              </MenuItem>
              <MenuSeparator />
              <MenuItem danger icon={<LogOut />} onClick={onLogout}>
                Выйти
              </MenuItem>
            </MenuContent>
          </Menu>
        )}
        {layout === 'phone' ? (
          <h1 className={styles.title}>{isMessenger ? 'Чаты' : 'Голос'}</h1>
        ) : (
          <WorkspaceSwitcher />
        )}
        {layout === 'tablet' && <SearchToggle isMessenger={isMessenger} />}
        {layout !== 'wide' && createMenu}
      </div>
      {layout === 'wide' && (
        <div className={styles.row} data-search="">
          <SearchField
            label={isMessenger ? 'Быстрый поиск чатов' : 'Поиск каналов'}
            value={query}
            onChange={searchChats}
          />
          {createMenu}
        </div>
      )}
    </header>
  );
}

/**
 * Used in the tablet layout alone, where the first row has no space for a field.
 */
function SearchToggle({ isMessenger }: { isMessenger: boolean }) {
  const { toggleSidebarSearch } = useNavigation();
  const open = useNavigationState(({ sidebarSearchOpen }) => sidebarSearchOpen);
  // Tooltip and accessible name share this text, which tells what a click will do: with the field
  // closed in the messenger it reads "Показать поиск чатов".
  const name = `${open ? 'Скрыть' : 'Показать'} поиск ${isMessenger ? 'чатов' : 'каналов'}`;
  // JSX takes a lower-case name for an HTML tag, so the chosen icon needs a capitalised variable.
  const Icon = open ? X : Search;
  return (
    <Tooltip text={name}>
      <Button
        look="icon"
        aria-label={name}
        aria-expanded={open}
        aria-controls={SEARCH_PANEL_ID}
        onClick={toggleSidebarSearch}
      >
        <Icon size={19} aria-hidden="true" />
      </Button>
    </Tooltip>
  );
}
