import type { Chat, ChatParticipant } from '@nadri/api-client';
import { type ComponentProps, useEffect, useMemo } from 'react';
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
  const names = useMemo(() => {
    const known = new Map(participants.map(({ userId, displayName }) => [userId, displayName]));
    if (directUserId && title) known.set(directUserId, title);
    return known;
  }, [participants, directUserId, title]);
  const partnerId = type === 'direct' ? directUserId : undefined;
  return (
    <>
      <ProtectionButton
        key={JSON.stringify([id, partnerId])}
        chatId={id}
        directUserId={partnerId}
        names={names}
      />
      <CallButton chat={chat} />
    </>
  );
}

/** Only for a protected chat, or one that is on its way to it. */
export function ProtectionButton(props: Omit<ComponentProps<typeof ChatProtectionDialog>, 'cryptoMode'>) {
  const { chatId } = props;
  const { list } = useChats();
  const cryptoMode = useStore(list.state, ({ chatCryptoModes }) => chatCryptoModes[chatId]);
  useEffect(() => {
    // A channel that opens with its stage hasn't loaded its messages, nor their protection.
    if (!cryptoMode) list.cryptoMode(chatId).catch(() => {});
  }, [list, chatId, cryptoMode]);
  if (cryptoMode !== 'e2ee_required' && cryptoMode !== 'e2ee_enrolling') return null;
  return <ChatProtectionDialog cryptoMode={cryptoMode} {...props} />;
}
