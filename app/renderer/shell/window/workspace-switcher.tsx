/*
 * Lets the user change between chats and voice spaces and shows the unread total of each. The
 * totals are computed from the chat and community stores by two hooks, which are exported so that
 * other views can show the same numbers. A choice goes to navigation, and the pressed button
 * follows from the state that comes back.
 */
import { AudioLines, MessageSquare } from 'lucide-react';
import { useStore } from 'zustand';
import { useChats } from '../../chats/chats';
import { totalUnreadCount, unreadAriaLabel } from '../../chats/list/unread-count';
import { useCommunitiesState } from '../../communities/communities-context';
import { ToggleGroup, ToggleGroupItem } from '../../ui/toggle-group';
import { UnreadCountBadge } from '../../ui/unread-count-badge';
import type { WorkspaceName } from './navigation';
import { useNavigation, useNavigationState } from './navigation-context';
import styles from './workspace-header.module.css';

/**
 * The selector yields a number, so a change in the list that leaves the total as it was causes no
 * new render.
 */
export function useUnreadTotal(): number {
  return useStore(useChats().list.state, ({ chats }) => totalUnreadCount(chats));
}

export function useUnreadInCommunities(): number {
  return useCommunitiesState(({ communities }) => totalUnreadCount(communities));
}

export function WorkspaceSwitcher() {
  const navigation = useNavigation();
  const workspace = useNavigationState(({ activeWorkspace }) => activeWorkspace);
  const unread = useUnreadTotal();
  const unreadInCommunities = useUnreadInCommunities();
  // The group takes and reports its value as an array. If a change arrives with an empty one,
  // `chosen` is undefined and the current workspace stays, so there is always one selected.
  return (
    <ToggleGroup<WorkspaceName>
      aria-label="Рабочий контур"
      spacing={0}
      className={styles.switcher}
      value={[workspace]}
      onValueChange={([chosen]) => chosen && navigation.showWorkspace(chosen)}
    >
      <ToggleGroupItem value="messenger" aria-label={unreadAriaLabel('Открыть чаты', unread)}>
        <MessageSquare aria-hidden="true" />
        <span>Чаты</span>
        <UnreadCountBadge count={unread} />
      </ToggleGroupItem>
      <ToggleGroupItem
        value="community"
        aria-label={unreadAriaLabel('Открыть голосовые пространства', unreadInCommunities)}
      >
        <AudioLines aria-hidden="true" />
        <span>Голос</span>
        <UnreadCountBadge count={unreadInCommunities} />
      </ToggleGroupItem>
    </ToggleGroup>
  );
}
