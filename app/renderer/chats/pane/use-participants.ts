import type { ChatParticipant } from '@nadri/api-client';
import { useEffect, useState } from 'react';
import { useSignedIn } from '../../core/account-context';

const NOBODY: readonly ChatParticipant[] = [];

/** The people in a group; null until they are known. `version` changes when they may have changed. */
export function useParticipants(chatId: string, isGroup: boolean, version: unknown) {
  const { services } = useSignedIn();
  const [participants, setParticipants] = useState<readonly ChatParticipant[] | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another version is asked for anew
  useEffect(() => {
    if (!isGroup) return;
    let isCurrent = true;
    services.chatsApi.getChat(chatId).then(
      ({ chat }) => isCurrent && setParticipants(chat.participants),
      // Names and the number of members stay as they were.
      () => undefined,
    );
    return () => {
      isCurrent = false;
    };
  }, [services, chatId, isGroup, version]);
  return { participants: participants ?? NOBODY, isKnown: participants !== null };
}
