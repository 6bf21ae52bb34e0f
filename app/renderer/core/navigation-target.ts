/**
 * Describes a place to navigate to and tells whether two places are the same. Kinds must match
 * before ids are compared, so a chat never equals a channel with the same id.
 */
export type NavigationTarget =
  | { kind: 'root'; workspace: string }
  | { kind: 'chat'; chatId: string }
  | { kind: 'community-channel'; communityId: string; channelId: string };

export function sameNavigationTarget(first: NavigationTarget, second: NavigationTarget): boolean {
  if (first.kind === 'root') return second.kind === 'root' && first.workspace === second.workspace;
  if (first.kind === 'chat') return second.kind === 'chat' && first.chatId === second.chatId;
  return (
    second.kind === 'community-channel' &&
    first.communityId === second.communityId &&
    first.channelId === second.channelId
  );
}
