import type { ChatParticipant } from '@nadri/api-client';
import { useGroupDetails } from '../group/use-group-details';

const NOBODY: readonly ChatParticipant[] = [];

/** The people in a group. */
export function useParticipants(chatId: string, isGroup: boolean) {
  const { group } = useGroupDetails(isGroup ? chatId : null);
  return { participants: group?.participants ?? NOBODY, isKnown: group !== null };
}
