import type { Chat, ChatParticipant } from '@nadri/api-client';
import { useMemo } from 'react';
import { useStore } from 'zustand';
import { CallButton } from '../../calls/call-button';
import { useChats } from '../../chats/chats';
import { ChatProtectionDialog } from '../../security/chat-protection-dialog';

interface ChatHeaderActionsProps {
  chat: Chat;
  participants: readonly ChatParticipant[];
}

/** What other features than the chats offer for an open one. */
export function ChatHeaderActions({ chat, participants }: ChatHeaderActionsProps) {
  const { id, title, type, directUserId } = chat;
  const cryptoMode = useStore(
    useChats().list.state,
    ({ chatCryptoModes }) => chatCryptoModes[id] ?? chat.cryptoMode,
  );
  const names = useMemo(() => {
    const known = new Map(participants.map(({ userId, displayName }) => [userId, displayName]));
    if (directUserId && title) known.set(directUserId, title);
    return known;
  }, [participants, directUserId, title]);
  const isProtected = cryptoMode === 'e2ee_required' || cryptoMode === 'e2ee_enrolling';
  const partnerId = type === 'direct' ? directUserId : undefined;
  return (
    <>
      {isProtected && (
        <ChatProtectionDialog
          key={JSON.stringify([id, partnerId])}
          chatId={id}
          directUserId={partnerId}
          cryptoMode={cryptoMode}
          names={names}
        />
      )}
      <CallButton chat={chat} />
    </>
  );
}
