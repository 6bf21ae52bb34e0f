/*
 * Offers an audio call in a direct chat. The outer component drops chats without another person
 * and builds the person from the chat; the inner one reads the contexts and hands the chat id and
 * the person to `startCall`.
 */
import type { Chat } from '@nadri/api-client';
import { Phone } from 'lucide-react';
import { createContext, useContext } from 'react';
import { type PersonReference, usePageActions } from '../core/page-actions';
import { useRelationship } from '../people/relationships-context';
import { Button } from '../ui/button';

/** False while the user is in a call, or one session replaces another. */
export const CanCallContext = createContext(true);

/** In the header of a chat between two people. */
export function CallButton({ chat }: { chat: Chat }) {
  const { directUserId: userId } = chat;
  // Returning here is possible because the hooks are in a component of their own, which is
  // rendered only with a user id.
  if (chat.type !== 'direct' || !userId) return null;
  const person = { userId, displayName: chat.title ?? '', avatarUrl: chat.avatarUrl ?? null };
  return <CallPerson chatId={chat.id} person={person} />;
}

function CallPerson({ chatId, person }: { chatId: string; person: PersonReference }) {
  const { startCall } = usePageActions();
  const canCall = useContext(CanCallContext);
  const { relationship } = useRelationship(person.userId);
  // Where the page actions have no `startCall`, there is no button at all, not a disabled one.
  if (!startCall) return null;
  // A relationship that isn't known yet disables the button, since `!undefined` is true.
  return (
    <Button
      look="icon"
      aria-label="Начать аудиозвонок"
      title="Аудиозвонок"
      disabled={!canCall || !relationship?.canMessage}
      onClick={() => startCall(chatId, person)}
    >
      <Phone size={18} aria-hidden="true" />
    </Button>
  );
}
