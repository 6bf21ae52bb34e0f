/*
 * Filters the chats by title or alias and divides the matches so that each lands in exactly one
 * section.
 */
import type { Chat } from '@nadri/api-client';
import { searchForm } from '@nadri/shared/search-form';

export interface ChatSections {
  readonly fixed: readonly Chat[];
  readonly pinned: readonly Chat[];
  readonly regular: readonly Chat[];
}

/** The chats that match the search, each in its section and in the list's order. */
export function chatSections(chats: readonly Chat[], query: string): ChatSections {
  const wanted = searchForm(query.trim());
  const found = chats.filter(({ title, searchAliases = [] }) =>
    [title, ...searchAliases].some((name) => searchForm(name).includes(wanted)),
  );
  // `scrollPinnedAt` outranks `pinnedAt`: a chat with both appears under `fixed` only. Filtering
  // keeps the incoming order.
  return {
    fixed: found.filter((chat) => chat.scrollPinnedAt),
    pinned: found.filter((chat) => !chat.scrollPinnedAt && chat.pinnedAt),
    regular: found.filter((chat) => !chat.scrollPinnedAt && !chat.pinnedAt),
  };
}
