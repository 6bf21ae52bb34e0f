import type { Reaction } from '@nadri/api-client';
import { useCallback, useEffect, useMemo, useState } from 'react';
import type { Message } from '../content/message';
import { isPageOnline } from '../core/page-environment';
import { isOverSoon } from '../e2ee/queues';
import { type KnownProfile, type PublicProfileClient, reactionProfilesOf } from './reaction-profile-cache';

type ReactionUser = Reaction['users'][number];

const POLL_MS = 10_000;
const NOBODY: readonly KnownProfile[] = [];
const NOTHING_READ: ReadonlyMap<string, KnownProfile> = new Map();

/** The one that is still current when the parts are the same as before. */
function useSameContent<Value>(value: Value): Value {
  const text = JSON.stringify(value);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the text stands for the value
  return useMemo(() => value, [text]);
}

/**
 * Returns a function that puts the newest name and picture on the author of a reaction or message. Without a chat,
 * others stay as they are in the messages.
 */
export function useReactionProfiles(
  currentUserId: string | null,
  chatId: string | null,
  messages: readonly Message[],
  currentUser: KnownProfile | null,
  client: PublicProfileClient,
  known: readonly KnownProfile[] = NOBODY,
): <User extends ReactionUser>(user: User) => User {
  const scope = currentUserId && chatId ? `${currentUserId}:${chatId}` : null;
  const [read, setRead] = useState<{ scope: string; profiles: ReadonlyMap<string, KnownProfile> }>();

  const knownById = useMemo(() => new Map(known.map((profile) => [profile.id, profile])), [known]);
  const ids = useMemo(() => {
    const reacted = new Set<string>();
    const left = new Set<string>();
    for (const { senderId, reactions = [] } of scope ? messages : []) {
      for (const { users } of reactions) for (const { id } of users) reacted.add(id);
      // Protected messages contain no names, and who has left the chat is no longer among its people.
      if (knownById.size > 0 && !knownById.has(senderId)) left.add(senderId);
    }
    for (const id of reacted) left.delete(id);
    const others = (people: Set<string>) => [...people].filter((id) => id !== currentUserId).sort();
    return { reacted: others(reacted), left: others(left) };
  }, [scope, messages, currentUserId, knownById]);
  const authors = useSameContent(ids);
  const seeds = useSameContent(authors.reacted.flatMap((id) => knownById.get(id) ?? []));

  useEffect(() => {
    if (!scope || !chatId) return;
    const cache = reactionProfilesOf(client, chatId);
    for (const seed of seeds) cache.seed(seed);
    let isCurrent = true;
    const show = () => {
      if (!isCurrent) return;
      const profiles = [...authors.reacted, ...authors.left].flatMap((id) => cache.known(id) ?? []);
      // One change for all of them, and none when nobody changed. Nobody stays who is not asked for any more.
      setRead((before) => {
        const shown = before?.scope === scope ? before.profiles : NOTHING_READ;
        const isSame = shown.size === profiles.length && profiles.every((one) => shown.get(one.id) === one);
        return isSame ? before : { scope, profiles: new Map(profiles.map((one) => [one.id, one])) };
      });
    };
    const refresh = async () => {
      if (!isPageOnline() || document.hidden) return show();
      const { reacted, left } = authors;
      const reading = Promise.all([
        ...reacted.map((id) => cache.read(id)),
        ...left.map((id) => cache.readOnce(id)),
      ]);
      // A request may never be answered: the other names don't wait for it.
      while (isCurrent && !(await isOverSoon(reading))) show();
      show();
    };
    const refreshSoon = () => void refresh();
    refreshSoon();
    const timer = setInterval(refreshSoon, POLL_MS);
    window.addEventListener('focus', refreshSoon);
    window.addEventListener('online', refreshSoon);
    document.addEventListener('visibilitychange', refreshSoon);
    return () => {
      isCurrent = false;
      clearInterval(timer);
      window.removeEventListener('focus', refreshSoon);
      window.removeEventListener('online', refreshSoon);
      document.removeEventListener('visibilitychange', refreshSoon);
    };
  }, [scope, chatId, authors, seeds, client]);

  return useCallback(
    (user) => {
      const isOwn = user.id === currentUserId;
      if (!scope && !isOwn) return user;
      const fetched = read?.scope === scope ? read.profiles.get(user.id) : undefined;
      const seeded = knownById.get(user.id);
      const isFetchedNewer = fetched && (fetched.observedAt ?? 0) >= (seeded?.observedAt ?? 0);
      const newest = isOwn ? currentUser : isFetchedNewer ? fetched : seeded;
      return newest ? { ...user, displayName: newest.displayName, avatarUrl: newest.avatarUrl } : user;
    },
    [scope, read, knownById, currentUserId, currentUser],
  );
}
