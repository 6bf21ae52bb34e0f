/*
 * Keeps the typed text apart from the last answer: found is replaced only when a request succeeds,
 * so earlier results stay while the text changes, while a request runs and after one fails. The
 * busy state and the error come from useAction.
 */
import type { PublicProfile } from '@nadri/api-client';
import { useState } from 'react';
import { useSignedIn } from '../core/account-context';
import { useAction } from '../core/forms/use-action';

const SHORTEST_QUERY = 2;

export interface UserSearch {
  readonly query: string;
  readonly canSearch: boolean;
  readonly isSearching: boolean;
  /** Of the last search; null before the first answer. */
  readonly found: readonly PublicProfile[] | null;
  readonly error: string | null;
  setQuery(query: string): void;
  search(): void;
}

/** Finds people on request, not while typing. */
export function useUserSearch(): UserSearch {
  const { services } = useSignedIn();
  const [query, setQuery] = useState('');
  const [found, setFound] = useState<readonly PublicProfile[] | null>(null);
  const { busy: isSearching, error, run } = useAction();
  // Spaces at the ends don't count: ' a ' has length 1 and can't be searched.
  const canSearch = query.trim().length >= SHORTEST_QUERY;

  const search = () => {
    if (canSearch) void run(async () => setFound((await services.usersApi.searchUsers(query)).users));
  };
  return { query, canSearch, isSearching, found, error, setQuery, search };
}
