import type { ChatDetails } from '@nadri/api-client';
import { useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { useSignedIn } from '../../core/account-context';
import { SingleRun } from '../../core/single-run';
import { userErrorMessage } from '../../core/user-error-message';
import { useChats } from '../chats';

interface GroupDetails {
  /** Null until it is known; then it stays while newer details are being loaded. */
  readonly group: ChatDetails | null;
  readonly error: string | null;
  /** Never rejects. */
  readonly reload: () => Promise<void>;
}

/** A group with its people, as the service has it now. Asks for nothing without a chat. */
export function useGroupDetails(chatId: string | null): GroupDetails {
  const { services } = useSignedIn();
  const change = useStore(useChats().list.state, ({ changes }) => (chatId ? changes[chatId] : undefined));
  const [group, setGroup] = useState<ChatDetails | null>(null);
  const [failure, setFailure] = useState<{ chatId: string; text: string } | null>(null);

  const reload = useMemo(() => {
    const reading = new SingleRun(async () => {
      if (!chatId) return;
      try {
        setGroup((await services.chatsApi.getChat(chatId)).chat);
        setFailure(null);
      } catch (error) {
        setFailure({ chatId, text: userErrorMessage(error) });
      }
    });
    return () => reading.run();
  }, [services, chatId]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each change is asked for
  useEffect(() => void reload(), [reload, change]);

  return {
    group: group?.id === chatId ? group : null,
    error: failure?.chatId === chatId ? failure.text : null,
    reload,
  };
}
