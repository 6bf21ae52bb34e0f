/*
 * Combines the communities already opened with details fetched for the others while a search wants
 * them.
 */
import type { Community } from '@nadri/api-client';
import { useEffect, useState } from 'react';
import { useCommunities, useCommunitiesState } from '../../communities/communities-context';
import type { SearchedCommunity } from './workspace-search';

/** All communities of the user. Of those that were never opened, only the name is known until the service responds. */
export function useSearchedCommunities(isWanted: boolean): readonly SearchedCommunity[] {
  const { api, state } = useCommunities();
  const communities = useCommunitiesState((current) => current.communities);
  const records = useCommunitiesState((current) => current.records);
  const [loaded, setLoaded] = useState<Readonly<Record<string, Community>>>({});
  // Joined into a string, so that a new array with the same ids doesn't start the requests again.
  const ids = communities.map(({ id }) => id).join();
  useEffect(() => {
    if (!isWanted || !ids) return;
    let isOver = false;
    // Read once from the store, so that opening a community doesn't restart the effect.
    const opened = state.getState().records;
    for (const id of ids.split(',')) {
      if (opened[id]) continue;
      // A failed request is ignored, and the community stays in the result with empty channels.
      api.getCommunity(id).then(
        ({ community }) => !isOver && setLoaded((before) => ({ ...before, [id]: community })),
        () => {},
      );
    }
    return () => {
      isOver = true;
    };
  }, [isWanted, api, state, ids]);
  if (!isWanted) return [];
  // An opened community's record takes precedence over the copy fetched here.
  return communities.map(
    (community) =>
      records[community.id] ?? loaded[community.id] ?? { ...community, categories: [], channels: [] },
  );
}
