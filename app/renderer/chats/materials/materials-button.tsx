/*
 * Draws an icon button and the dialog it opens with a chat's shared media, files and links. The
 * button keeps the open state and the names handed to the dialog, built from the participants, the
 * signed-in user and, in a direct chat, the title. Choosing a message there calls onJump first and
 * then asks the chat's conversation to jump to it, without waiting for the jump to end.
 */
import type { ChatParticipant } from '@nadri/api-client';
import { Images } from 'lucide-react';
import { useMemo, useState } from 'react';
import { mentionDisplayNames } from '../../content/mention-typing';
import { useSignedIn } from '../../core/account-context';
import { nameOfUser } from '../../core/user-record';
import { Button } from '../../ui/button';
import { useChats } from '../chats';
import { ChatMaterialsDialog } from './chat-materials-dialog';

interface MaterialsButtonProps {
  chatId: string;
  title: string;
  participants: readonly ChatParticipant[];
  /** The other person of a direct chat, whose name is its title. */
  partnerId?: string | undefined;
  /** Called before the list of messages scrolls to one. */
  onJump?: (() => void) | undefined;
}

/** Opens everything that was shared in a chat. */
export function MaterialsButton({ chatId, title, participants, partnerId, onJump }: MaterialsButtonProps) {
  const chats = useChats();
  const { user } = useSignedIn();
  const [isOpen, setOpen] = useState(false);
  const names = useMemo(() => {
    const currentUser = { id: user.id, displayName: nameOfUser(user) };
    const known = mentionDisplayNames(participants, undefined, currentUser);
    // The partner is written last, so the chat's title replaces whatever name the participants
    // gave for that id. A changed title therefore has to rebuild the names.
    return partnerId ? known.set(partnerId, title) : known;
  }, [participants, user, partnerId, title]);
  return (
    <>
      <Button
        look="icon"
        aria-label="Открыть медиа, файлы и ссылки чата"
        title="Медиа, файлы и ссылки"
        onClick={() => setOpen(true)}
      >
        <Images size={18} aria-hidden="true" />
      </Button>
      <ChatMaterialsDialog
        chatId={chatId}
        chatTitle={title}
        names={names}
        open={isOpen}
        onOpenChange={setOpen}
        onJumpToMessage={(id) => {
          onJump?.();
          void chats.conversation(chatId).jumpTo(id);
        }}
      />
    </>
  );
}
