export interface ChannelGroup {
  categoryId: string | null;
  channelIds: readonly string[];
}

interface Placed {
  id: string;
  categoryId: string | null;
}

/**
 * The order requested by a member, completed with the channels that the member can't see. Those stay in their category,
 * behind the same neighbour. Null when the groups don't contain each visible channel exactly once.
 */
export function completeOrder(
  groups: readonly ChannelGroup[],
  channels: readonly Placed[],
  isVisible: (channelId: string) => boolean,
): Map<string | null, string[]> | null {
  const visible = channels.filter(({ id }) => isVisible(id));
  const named = groups.flatMap(({ channelIds }) => channelIds);
  const isComplete =
    named.length === visible.length &&
    new Set(named).size === named.length &&
    visible.every(({ id }) => named.includes(id)) &&
    new Set(groups.map(({ categoryId }) => categoryId)).size === groups.length;
  if (!isComplete) return null;

  const order = new Map(groups.map(({ categoryId, channelIds }) => [categoryId, [...channelIds]]));
  const neighbours = new Map<string | null, string>();
  for (const { id, categoryId } of channels) {
    const group = order.get(categoryId) ?? [];
    order.set(categoryId, group);
    if (!isVisible(id)) group.splice(group.indexOf(neighbours.get(categoryId) ?? '') + 1, 0, id);
    // A neighbour that moved to another category can't be used.
    if (group.includes(id)) neighbours.set(categoryId, id);
  }
  return order;
}
