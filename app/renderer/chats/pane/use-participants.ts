import type { ChatParticipant } from '@nadri/api-client';
import { useGroupDetails } from '../group/use-group-details';

const NOBODY: readonly ChatParticipant[] = [];

/** The people in a group. */
export function useParticipants(chatId: string, isGroup: boolean) {
  const { group, error, reload } = useGroupDetails(isGroup ? chatId : null);
  const participants = group?.participants ?? NOBODY;
  return { participants, isKnown: group !== null, hasFailed: error !== null, reload };
}
