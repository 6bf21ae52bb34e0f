/*
 * Searches chats, communities, categories and channels that are already in memory for a piece of
 * text. The query and the candidates pass through the same normalisation before they are compared,
 * and matches become flat results that carry the ids needed to open them. Results are gathered
 * into sections in a fixed order, and sections without results are dropped. Nothing is kept
 * between calls.
 */
import { searchForm } from '@nadri/shared/search-form';
import { tellingCategory } from '../../communities/channel-order';

/**
 * `id` carries a prefix such as `chat:` or `channel:`, so a chat and a community with the same id
 * stay apart as list keys. Chats fill in `chatId`; the other kinds fill in `communityId`, and
 * channels `channelId` as well.
 */
export interface WorkspaceSearchResult {
  readonly id: string;
  readonly kind: 'chat' | 'community' | 'category' | 'text-channel' | 'voice-channel';
  readonly label: string;
  readonly description: string;
  readonly chatId?: string;
  readonly communityId?: string;
  readonly channelId?: string;
}

export interface WorkspaceSearchSection {
  readonly id: string;
  readonly label: string;
  readonly results: readonly WorkspaceSearchResult[];
}

interface Named {
  readonly id: string;
  readonly name: string;
}

export interface SearchedCommunity extends Named {
  readonly description?: string | null;
  readonly categories: readonly Named[];
  /**
   * Any `type` other than `voice` is listed among the text channels.
   */
  readonly channels: readonly (Named & { readonly type: string; readonly categoryId?: string | null })[];
}

/**
 * A missing text is treated as an empty one, so callers may pass null titles and descriptions.
 */
const normalised = (text: string | null | undefined) => searchForm(text ?? '').trim();

/** What contains the query, grouped by kind; nothing for a blank query. */
export function searchWorkspace(
  query: string,
  chats: readonly { readonly id: string; readonly title?: string | null }[],
  communities: readonly SearchedCommunity[],
): WorkspaceSearchSection[] {
  const wanted = normalised(query);
  // Every string includes the empty one, so without this exit a blank query would match
  // everything.
  if (!wanted) return [];
  const matches = (text: string | null | undefined) => normalised(text).includes(wanted);
  // Channels are matched once and divided by kind further down. The description joins the
  // community's name and the category with " · ", and `filter(Boolean)` leaves no stray separator
  // when there is no category.
  const channels = communities.flatMap((community) =>
    community.channels
      .filter(({ name }) => matches(name))
      .map((channel) => ({
        id: `channel:${channel.id}`,
        kind: channel.type === 'voice' ? ('voice-channel' as const) : ('text-channel' as const),
        label: channel.name,
        description: [community.name, tellingCategory(community, channel)].filter(Boolean).join(' · '),
        communityId: community.id,
        channelId: channel.id,
      })),
  );
  // The order of this array is the order in which the sections are returned.
  const sections: WorkspaceSearchSection[] = [
    {
      id: 'chats',
      label: 'Чаты',
      results: chats
        .filter(({ title }) => matches(title))
        .map(({ id, title }) => ({
          id: `chat:${id}`,
          kind: 'chat',
          label: title ?? '',
          description: 'Чат',
          chatId: id,
        })),
    },
    {
      id: 'communities',
      label: 'Сообщества',
      results: communities
        .filter(({ name, description }) => matches(name) || matches(description))
        .map(({ id, name }) => ({
          id: `community:${id}`,
          kind: 'community',
          label: name,
          description: 'Сообщество',
          communityId: id,
        })),
    },
    {
      id: 'categories',
      label: 'Категории',
      results: communities.flatMap((community) =>
        community.categories
          .filter(({ name }) => matches(name))
          .map(({ id, name }) => ({
            id: `category:${id}`,
            kind: 'category' as const,
            label: name,
            description: community.name,
            communityId: community.id,
          })),
      ),
    },
    {
      id: 'text-channels',
      label: 'Текстовые каналы',
      results: channels.filter(({ kind }) => kind === 'text-channel'),
    },
    {
      id: 'voice-channels',
      label: 'Голосовые каналы',
      results: channels.filter(({ kind }) => kind === 'voice-channel'),
    },
  ];
  // Callers can therefore tell "nothing found" from an empty array.
  return sections.filter(({ results }) => results.length > 0);
}
