/*
 * Feeds the workspace search with the loaded chats and, if asked for, the communities, and turns a
 * chosen result into navigation.
 */
import { useStore } from 'zustand';
import { useChats } from '../../chats/chats';
import { useNavigation } from './navigation-context';
import { useSearchedCommunities } from './use-searched-communities';
import { WorkspaceSearchResults } from './workspace-search-results';

export function FoundPlaces({ query, withCommunities }: { query: string; withCommunities: boolean }) {
  const { openChat, openChannel, toggleSidebarSearch } = useNavigation();
  const chats = useStore(useChats().list.state, (state) => state.chats);
  const communities = useSearchedCommunities(withCommunities);
  return (
    <WorkspaceSearchResults
      query={query}
      chats={chats}
      communities={communities}
      onSelect={({ chatId, communityId, channelId }) => {
        // A chat id decides first, even if a community id comes with it. Otherwise the search is
        // toggled before the channel opens, and `channelId` may be missing.
        if (chatId) {
          openChat(chatId);
          return;
        }
        toggleSidebarSearch();
        if (communityId) openChannel(communityId, channelId);
      }}
    />
  );
}
