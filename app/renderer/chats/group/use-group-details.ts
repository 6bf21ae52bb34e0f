import type { ChatDetails } from '@nadri/api-client';
import { useCallback, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { useSignedIn } from '../../core/account-context';
import { userErrorMessage } from '../../core/user-error-message';
import { useChats } from '../chats';
import { HistoryLoadCoalescer } from '../conversation/history-load-coalescer';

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
  const [loads] = useState(() => new HistoryLoadCoalescer<void>());
  const [group, setGroup] = useState<ChatDetails | null>(null);
  const [failure, setFailure] = useState<{ chatId: string; text: string } | null>(null);

  const reload = useCallback(async () => {
    if (!chatId) return;
    await loads.refresh(chatId, async () => {
      try {
        setGroup((await services.chatsApi.getChat(chatId)).chat);
        setFailure(null);
      } catch (error) {
        setFailure({ chatId, text: userErrorMessage(error) });
      }
    });
  }, [services, loads, chatId]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each change is asked for
  useEffect(() => void reload(), [reload, change]);

  return {
    group: group?.id === chatId ? group : null,
    error: failure?.chatId === chatId ? failure.text : null,
    reload,
  };
}
