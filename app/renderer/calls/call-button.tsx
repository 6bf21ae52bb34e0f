import type { Chat } from '@nadri/api-client';
import { Phone } from 'lucide-react';
import { usePageActions } from '../core/page-actions';
import { Button } from '../ui/button';

/** In the header of a chat between two people. */
export function CallButton({ chat }: { chat: Chat }) {
  const { startCall } = usePageActions();
  const { directUserId: userId } = chat;
  if (!startCall || chat.type !== 'direct' || !userId) return null;
  const person = { userId, displayName: chat.title ?? '', avatarUrl: chat.avatarUrl ?? null };
  return (
    <Button look="icon" aria-label="Позвонить" title="Позвонить" onClick={() => startCall(chat.id, person)}>
      <Phone size={18} aria-hidden="true" />
    </Button>
  );
}
