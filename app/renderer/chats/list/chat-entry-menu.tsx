import { Bell, BellOff, FoldVertical, Pin, PinOff, Trash2, UnfoldVertical } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import { useStore } from 'zustand';
import {
  ContextMenu,
  ContextMenuTrigger,
  MenuContent,
  MenuItem,
  MenuSeparator,
  SubMenu,
} from '../../ui/menu';
import { useChats } from '../chats';
import styles from './chat-entries.module.css';
import { chatEntryId } from './chat-entry';
import { DeleteChatDialog, MuteDialog } from './chat-entry-dialogs';
import { isChatMuted } from './chat-summary';

/** One menu for all entries inside: what it offers is that of the entry it was opened on. */
export function ChatEntryMenu({ children }: { children: ReactNode }) {
  const { list } = useChats();
  const [chatId, setChatId] = useState<string | null>(null);
  const [dialog, setDialog] = useState<{ kind: 'mute' | 'delete'; chatId: string } | null>(null);
  const pressed = useRef<string | null>(null);
  /** The finger that opened the menu by resting on an entry: its release is neither a click nor a press elsewhere. */
  const heldByTouch = useRef(false);
  const chat = useStore(list.state, ({ chats }) => chats.find(({ id }) => id === chatId));

  function notePressed(target: EventTarget) {
    const entry = target instanceof Element ? target.closest<HTMLElement>('[data-chat-id]') : null;
    pressed.current = entry?.dataset['chatId'] ?? null;
  }

  return (
    <>
      <ContextMenu
        onOpenChange={(open, details) => {
          if (!open) {
            if (heldByTouch.current && details.event.type.startsWith('mouse')) details.cancel();
            return;
          }
          if (!pressed.current) {
            details.cancel();
            return;
          }
          if (details.event.type.startsWith('touch')) {
            heldByTouch.current = true;
            const release = () => {
              heldByTouch.current = false;
            };
            window.addEventListener('pointerdown', release, { once: true, capture: true });
          }
          setChatId(pressed.current);
        }}
      >
        <ContextMenuTrigger
          className={styles.menuArea}
          onPointerDownCapture={(event) => notePressed(event.target)}
          onContextMenuCapture={(event) => notePressed(event.target)}
          onClickCapture={(event) => {
            if (!heldByTouch.current) return;
            event.preventDefault();
            event.stopPropagation();
          }}
        >
          {children}
        </ContextMenuTrigger>
        {chat && (
          <MenuContent finalFocus={() => document.getElementById(chatEntryId(chat.id))}>
            {isChatMuted(chat) ? (
              <MenuItem icon={<Bell />} onClick={() => list.unmute(chat.id)}>
                Включить звук и уведомления
              </MenuItem>
            ) : (
              <SubMenu icon={<BellOff />} label="Выключить уведомления">
                <MenuItem onClick={() => list.mute(chat.id, { hours: 1 })}>На 1 час</MenuItem>
                <MenuItem onClick={() => list.mute(chat.id, { hours: 24 })}>На 1 день</MenuItem>
                <MenuItem onClick={() => setDialog({ kind: 'mute', chatId: chat.id })}>На время…</MenuItem>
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
            <MenuItem danger icon={<Trash2 />} onClick={() => setDialog({ kind: 'delete', chatId: chat.id })}>
              Удалить
            </MenuItem>
          </MenuContent>
        )}
      </ContextMenu>
      <MuteDialog chatId={dialog?.kind === 'mute' ? dialog.chatId : null} onClose={() => setDialog(null)} />
      <DeleteChatDialog
        chatId={dialog?.kind === 'delete' ? dialog.chatId : null}
        onClose={() => setDialog(null)}
      />
    </>
  );
}
