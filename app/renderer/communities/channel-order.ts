/*
 * Works out how channels and categories are ordered, grouped, named and moved, without changing
 * the community it is given. Order lives in the position fields and not in the arrays, so readers
 * sort first. A move takes the sorted list, puts the item in its new place and numbers the list
 * from 0; null tells the caller that there is nothing to save. The layout for the service is then
 * derived from the moved community by the same sorting.
 */
import type { Community, CommunityCategory, CommunityChannel, CommunityLayout } from '@nadri/api-client';
import { searchForm } from '@nadri/shared/search-form';

export type Placement = 'before' | 'after';

/** Where a channel goes: beside another one, or to the end of a category; null for the channels without one. */
export interface ChannelPlace {
  readonly categoryId: string | null;
  readonly beside?: { readonly channelId: string; readonly placement: Placement };
}

export interface ChannelGroup {
  readonly id: string;
  readonly kind: 'pinned' | 'uncategorized' | 'category';
  readonly categoryId: string | null;
  readonly name: string | null;
  readonly channels: readonly CommunityChannel[];
}

interface Named {
  readonly id: string;
  readonly name: string;
}

type Structure = Pick<Community, 'categories' | 'channels'>;

const byPosition = (one: { position: number }, other: { position: number }) => one.position - other.position;

/**
 * Copied first, as sort would reorder the array of the community itself.
 */
export const sortedCategories = ({ categories }: Pick<Community, 'categories'>): CommunityCategory[] =>
  [...categories].sort(byPosition);

/** By the list of channels: menus and searches ask for hundreds of channels at once. */
const sharedNames = new WeakMap<readonly Named[], ReadonlySet<string>>();

/**
 * The result is kept under the array itself, so a changed list must come as a new array, or the
 * old names would be found. Names are compared in their search form, so two that differ only in
 * what searchForm evens out count as the same.
 */
function sharedNamesIn(channels: readonly Named[]): ReadonlySet<string> {
  const known = sharedNames.get(channels);
  if (known) return known;
  const seen = new Set<string>();
  const shared = new Set<string>();
  for (const name of channels.map((channel) => searchForm(channel.name))) {
    if (seen.has(name)) shared.add(name);
    seen.add(name);
  }
  sharedNames.set(channels, shared);
  return shared;
}

/** What tells the channel from another one of the same name: each course may have its own "Homework". */
export function tellingCategory(
  { categories, channels }: { readonly categories: readonly Named[]; readonly channels: readonly Named[] },
  { name, categoryId }: { readonly name: string; readonly categoryId?: string | null },
): string | null {
  if (!sharedNamesIn(channels).has(searchForm(name))) return null;
  return categories.find(({ id }) => id === categoryId)?.name ?? null;
}

/** As it is called away from its category. */
export function fullChannelName(community: Structure, channel: CommunityChannel): string {
  const category = tellingCategory(community, channel);
  return category ? `${channel.name} · ${category}` : channel.name;
}

export const withFullNames = (community: Structure): CommunityChannel[] =>
  community.channels.map((channel) => ({ ...channel, name: fullChannelName(community, channel) }));

/**
 * filter has already made a new array, so sorting it leaves the community as it was.
 */
const channelsIn = ({ channels }: Pick<Community, 'channels'>, categoryId: string | null) =>
  channels.filter((channel) => channel.categoryId === categoryId).sort(byPosition);

/** The sidebar's sections: pinned channels, those without a category, then the categories, also empty ones. */
export function groupChannels(
  community: Structure,
  pinnedIds: readonly string[],
  query = '',
): ChannelGroup[] {
  // Keeps the order of the pins, not of the positions. A pinned id without a channel yields an
  // empty array, which flatMap drops.
  const pinned = pinnedIds.flatMap((id) => community.channels.find((channel) => channel.id === id) ?? []);
  const others = { channels: community.channels.filter(({ id }) => !pinnedIds.includes(id)) };
  const groups: ChannelGroup[] = [
    { id: 'pinned', kind: 'pinned', categoryId: null, name: null, channels: pinned },
    {
      id: 'uncategorized',
      kind: 'uncategorized',
      categoryId: null,
      name: null,
      channels: channelsIn(others, null),
    },
    ...sortedCategories(community).map(({ id, name }) => ({
      id,
      kind: 'category' as const,
      categoryId: id,
      name,
      channels: channelsIn(others, id),
    })),
  ];
  const wanted = searchForm(query.trim());
  const matching = wanted
    ? groups.map((group) => ({
        ...group,
        channels: group.channels.filter(({ name }) => searchForm(name).includes(wanted)),
      }))
    : groups;
  // Empty pinned and uncategorized sections are always left out. An empty category stays, so that
  // a channel can be dropped there, but not during a search.
  return matching.filter(({ kind, channels }) => channels.length > 0 || (kind === 'category' && !wanted));
}

function inserted<Item extends { id: string }>(
  items: readonly Item[],
  item: Item,
  neighbourId: string | undefined,
  placement: Placement,
): Item[] {
  // The item is taken out before the neighbour is looked up, so the index counts without it.
  // Moving "a" after "b" in p, a, b, c leaves p, b, c; "b" is at 1, "a" goes in at 2, and the
  // result is p, b, a, c.
  const others = items.filter(({ id }) => id !== item.id);
  const neighbour = others.findIndex(({ id }) => id === neighbourId);
  // With no neighbour, or one that is not in this list, the item goes to the end.
  const index = neighbour < 0 ? others.length : neighbour + (placement === 'after' ? 1 : 0);
  return others.toSpliced(index, 0, item);
}

const orderOf = (items: readonly { id: string }[]) => items.map(({ id }) => id).join();

/** Null when the channel is there already, or gone. */
export function withChannelMoved<Record extends Structure>(
  community: Record,
  channelId: string,
  { categoryId, beside }: ChannelPlace,
): Record | null {
  const channel = community.channels.find(({ id }) => id === channelId);
  if (!channel || beside?.channelId === channelId) return null;
  const before = channelsIn(community, categoryId);
  const after = inserted(before, { ...channel, categoryId }, beside?.channelId, beside?.placement ?? 'after');
  // Moving "b" after "a" in a, b gives a, b again, and such a drop needs no request.
  if (channel.categoryId === categoryId && orderOf(before) === orderOf(after)) return null;
  // Numbers the channels of the target category alone. The category that was left keeps a gap in
  // its positions, which does not matter as they are only compared.
  const moved = new Map(after.map((one, position) => [one.id, { ...one, position }]));
  // The array keeps its sequence here, so whoever reads the result must sort by position.
  return { ...community, channels: community.channels.map((one) => moved.get(one.id) ?? one) };
}

export function withCategoryMoved<Record extends Structure>(
  community: Record,
  categoryId: string,
  neighbourId: string,
  placement: Placement,
): Record | null {
  const before = sortedCategories(community);
  const category = before.find(({ id }) => id === categoryId);
  if (!category || categoryId === neighbourId) return null;
  const after = inserted(before, category, neighbourId, placement);
  if (orderOf(before) === orderOf(after)) return null;
  return { ...community, categories: after.map((one, position) => ({ ...one, position })) };
}

/** The whole order as the service wants it. */
export function layoutOf(community: Structure): Omit<CommunityLayout, 'expectedCommunityUpdatedAt'> {
  const categoryIds = sortedCategories(community).map(({ id }) => id);
  return {
    categoryIds,
    channelGroups: [null, ...categoryIds].map((categoryId) => ({
      categoryId,
      channelIds: channelsIn(community, categoryId).map(({ id }) => id),
    })),
  };
}
