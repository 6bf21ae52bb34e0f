/*
 * Translates between what the window shows and the query of the page's address. navigationUrl
 * writes a target into an address and parseNavigation reads one back, so a parameter changed in
 * one must change in the other. The community workspace is called 'voice' in the address.
 */
import { isLooseId } from '@nadri/shared/e2ee/identifiers';
import type { WorkspaceName } from '../window/navigation';

/** What the page's address can name. */
export type NavigationTarget =
  | { readonly kind: 'root'; readonly workspace: WorkspaceName }
  | { readonly kind: 'chat'; readonly chatId: string }
  | { readonly kind: 'community-channel'; readonly communityId: string; readonly channelId: string };

/** The address of a target; whatever else the current one says stays in it. */
export function navigationUrl(target: NavigationTarget, current: string): string {
  const { pathname, searchParams, hash } = new URL(current);
  // All four go first, or the old target would outlive the new one: '/?chat=a&x=1' with the
  // messenger root as target becomes '/?x=1'.
  for (const key of ['workspace', 'chat', 'community', 'channel']) searchParams.delete(key);
  if (target.kind === 'chat') searchParams.set('chat', target.chatId);
  else if (target.kind === 'community-channel') {
    searchParams.set('workspace', 'voice');
    searchParams.set('community', target.communityId);
    searchParams.set('channel', target.channelId);
  } else if (target.workspace === 'community') searchParams.set('workspace', 'voice');
  const query = searchParams.toString();
  // An empty query leaves no lone '?'. The origin is left out, so the result is resolved against
  // the page's own.
  return pathname + (query && `?${query}`) + hash;
}

/** Anybody can have made the address. */
export function parseNavigation(address: string): NavigationTarget {
  const { searchParams } = new URL(address);
  const [chatId, communityId, channelId] = ['chat', 'community', 'channel'].map((key) =>
    searchParams.get(key),
  );
  // A valid chat id wins over a community named beside it.
  if (isLooseId(chatId)) return { kind: 'chat', chatId };
  if (isLooseId(communityId) && isLooseId(channelId))
    return { kind: 'community-channel', communityId, channelId };
  // An invalid or incomplete target ends here: a community without a valid channel opens just a
  // list. Any workspace but 'voice', or none, means the messenger.
  return { kind: 'root', workspace: searchParams.get('workspace') === 'voice' ? 'community' : 'messenger' };
}
