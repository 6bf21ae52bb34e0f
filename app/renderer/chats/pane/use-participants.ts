import type { ChatParticipant } from '@nadri/api-client';
import { useEffect } from 'react';
import { type Chats, useChats } from '../chats';
import { useGroupDetails } from '../group/use-group-details';

const NOBODY: readonly ChatParticipant[] = [];

/**
 * Who was last seen in each group. Protected messages contain no names, so without these a group opened again would
 * have nameless authors until the service has answered.
 */
const lastSeen = new WeakMap<Chats, Map<string, readonly ChatParticipant[]>>();

/** The people in a group. */
export function useParticipants(chatId: string, isGroup: boolean) {
  const chats = useChats();
  const { group, error, reload } = useGroupDetails(isGroup ? chatId : null);
  useEffect(() => {
    if (!group) return;
    const groups = lastSeen.get(chats) ?? new Map();
    lastSeen.set(chats, groups.set(group.id, group.participants));
  }, [chats, group]);
  const participants = group?.participants ?? lastSeen.get(chats)?.get(chatId);
  return {
    participants: participants ?? NOBODY,
    isKnown: participants !== undefined,
    hasFailed: error !== null,
    reload,
  };
}
