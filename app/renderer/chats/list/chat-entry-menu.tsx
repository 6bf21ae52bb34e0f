/*
 * Wraps the entries in one shared context menu and owns the dialogs that it opens. The chat id is
 * read from the `data-chat-id` attribute of the nearest enclosing element, and the items then look
 * the chat up in the store by that id. Muting for a fixed time, unmuting and both kinds of pinning
 * call the list directly; a custom mute and a deletion go through `dialog` first.
 */
import { Bell, BellOff, FoldVertical, Pin, PinOff, Trash2, UnfoldVertical } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useStore } from 'zustand';
import { ListMenu } from '../../ui/list-menu';
import { MenuItem, MenuSeparator, SubMenu } from '../../ui/menu';
import { useChats } from '../chats';
import styles from './chat-entries.module.css';
import { chatEntryId } from './chat-entry';
import { DeleteChatDialog, MuteDialog } from './chat-entry-dialogs';
import { isChatMuted } from './muting';

/**
 * Carries its own chat id, so the dialog doesn't depend on the menu still being open.
 */
interface EntryDialog {
  readonly kind: 'mute' | 'delete';
  readonly chatId: string;
}

/** One menu for all entries inside: what it offers is that of the entry it was opened on. */
export function ChatEntryMenu({ children }: { children: ReactNode }) {
  // A single value for both dialogs, so at most one is open. It is kept here and not in the items,
  // which may go away with the menu while the dialog has to stay.
  const [dialog, setDialog] = useState<EntryDialog | null>(null);
  return (
    <>
      <ListMenu
        className={styles.menuArea}
        keyOf={(target) => target.closest<HTMLElement>('[data-chat-id]')?.dataset['chatId'] ?? null}
        items={(chatId) => <ChatItems chatId={chatId} onDialog={setDialog} />}
        rowOf={(chatId) => document.getElementById(chatEntryId(chatId))}
      >
        {children}
      </ListMenu>
      <MuteDialog chatId={dialog?.kind === 'mute' ? dialog.chatId : null} onClose={() => setDialog(null)} />
      <DeleteChatDialog
        chatId={dialog?.kind === 'delete' ? dialog.chatId : null}
        onClose={() => setDialog(null)}
      />
    </>
  );
}

interface ChatItemsProps {
  chatId: string;
  /**
   * For the actions that need a further answer: a duration for the mute, a confirmation for the
   * deletion.
   */
  onDialog: (dialog: EntryDialog) => void;
}

function ChatItems({ chatId, onDialog }: ChatItemsProps) {
  const { list } = useChats();
  // Subscribed by id, so the labels follow the store: once the chat gets a `pinnedAt`, the same
  // item offers to unpin it.
  const chat = useStore(list.state, ({ chats }) => chats.find(({ id }) => id === chatId));
  // The chat can leave the list while its menu is open; there is nothing to offer then.
  if (!chat) return null;
  return (
    <>
      {isChatMuted(chat) ? (
        <MenuItem icon={<Bell />} onClick={() => list.unmute(chat.id)}>
          Включить звук и уведомления
        </MenuItem>
      ) : (
        <SubMenu icon={<BellOff />} label="Выключить уведомления">
          <MenuItem onClick={() => list.mute(chat.id, { hours: 1 })}>На 1 час</MenuItem>
          <MenuItem onClick={() => list.mute(chat.id, { hours: 24 })}>На 1 день</MenuItem>
          <MenuItem onClick={() => onDialog({ kind: 'mute', chatId: chat.id })}>На время…</MenuItem>
          <MenuItem onClick={() => list.mute(chat.id, 'forever')}>Навсегда</MenuItem>
        </SubMenu>
      )}
      <MenuSeparator />
      <MenuItem icon={chat.pinnedAt ? <PinOff /> : <Pin />} onClick={() => list.togglePinned(chat.id)}>
        {chat.pinnedAt ? 'Открепить' : 'Закрепить'}
      </MenuItem>
      <MenuItem
        icon={chat.scrollPinnedAt ? <UnfoldVertical /> : <FoldVertical />}
        onClick={() => list.toggleScrollPin(chat.id)}
      >
        {chat.scrollPinnedAt ? 'Снять фиксацию прокрутки' : 'Зафиксировать прокрутку'}
      </MenuItem>
      <MenuSeparator />
      <MenuItem danger icon={<Trash2 />} onClick={() => onDialog({ kind: 'delete', chatId: chat.id })}>
        Удалить
      </MenuItem>
    </>
  );
}
