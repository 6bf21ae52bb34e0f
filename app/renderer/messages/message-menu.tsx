import { CircleCheck, Copy, Forward, Pencil, Pin, PinOff, Reply, SmilePlus, Trash2 } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, type SyntheticEvent, useRef, useState } from 'react';
import type { Message } from '../content/message';
import { isTypingText } from '../core/page-environment';
import {
  ContextMenu,
  ContextMenuTrigger,
  MenuContent,
  MenuGrid,
  MenuGridItem,
  MenuItem,
  MenuSeparator,
  SubMenu,
} from '../ui/menu';
import { EmojiGlyph } from './emoji/emoji-glyph';
import styles from './message-menu.module.css';
import { type ForwardTarget, useMessageView } from './message-view';

interface MessageMenuProps {
  /** Called when the menu opens. */
  findMessage: (messageId: string) => Message | undefined;
  isSelected: (messageId: string) => boolean;
  isPinned: (messageId: string) => boolean;
  /** The message that is being pinned or unpinned. */
  pinBusyMessageId: string | null;
  quickReactions: () => readonly string[];
  forwardTargets: () => readonly ForwardTarget[];
  /** The message list. */
  children: ReactNode;
}

const ID_PREFIX = 'message-';

/** The row on which an event happened, when its message has a menu. */
function menuMessageId({ target }: SyntheticEvent): string | undefined {
  const row = target instanceof Element ? target.closest('[data-slot="message-scroller-item"]') : null;
  return row?.querySelector('[data-slot="context-menu-trigger"]')
    ? row.id.slice(ID_PREFIX.length)
    : undefined;
}

/** One menu for all messages of a list, filled for the one on which it opens. */
export function MessageMenu({ children, findMessage, ...menu }: MessageMenuProps) {
  const [messageId, setMessageId] = useState<string>();
  const returnTo = useRef<HTMLElement | null>(null);
  const [isOpen, setOpen] = useState(false);
  const message = messageId === undefined ? undefined : findMessage(messageId);
  // Deleted while the menu is open.
  if (isOpen && (!message || message.isDeleted)) setOpen(false);

  const aim = (event: SyntheticEvent & { preventBaseUIHandler?: () => void }) => {
    const id = menuMessageId(event);
    setMessageId(id);
    const row = id === undefined ? null : document.getElementById(ID_PREFIX + id);
    const isMouse = (event.nativeEvent as PointerEvent).pointerType === 'mouse';
    returnTo.current = isMouse && isTypingText() ? (document.activeElement as HTMLElement) : row;
    if (id === undefined) event.preventBaseUIHandler?.();
  };
  // Some actions lead elsewhere, such as into the composer.
  const focusAfterwards = () => {
    const { activeElement } = document;
    const isHere = activeElement === document.body || !!activeElement?.closest('[role="menu"]');
    return isHere && returnTo.current;
  };
  const openByKey = (event: KeyboardEvent) => {
    const target = event.target as HTMLElement;
    if (event.key !== 'Enter' || target.dataset['slot'] !== 'message-scroller-item') return;
    event.preventDefault();
    const { left, top } = target.getBoundingClientRect();
    const place = { clientX: left + 48, clientY: Math.max(0, top) + 24 };
    target.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true, ...place }));
  };
  return (
    <ContextMenu open={isOpen} onOpenChange={setOpen}>
      <ContextMenuTrigger
        className={styles.area}
        // The text field keeps the focus: after a reaction, the user writes on.
        onMouseDown={(event) => event.button === 2 && event.preventDefault()}
        onContextMenu={aim}
        onTouchStart={aim}
        onKeyDown={openByKey}
      >
        {children}
      </ContextMenuTrigger>
      <MenuContent className={styles.menu} finalFocus={focusAfterwards}>
        {message && <Items message={message} {...menu} />}
      </MenuContent>
    </ContextMenu>
  );
}

type ItemsProps = Omit<MessageMenuProps, 'children' | 'findMessage'> & { message: Message };

function Items({
  message,
  isSelected,
  isPinned,
  pinBusyMessageId,
  quickReactions,
  forwardTargets,
}: ItemsProps) {
  const { currentUser, canSend, canPin, canModerate, actions } = useMessageView();
  const { id, text } = message;
  const own = message.senderId === currentUser.id;
  // The service doesn't know it yet.
  const isUnsent = !!message.outbox;
  const pinned = isPinned(id);
  // In the list, chats change places with every new message: a click would reach somebody else.
  const [targets] = useState(forwardTargets);
  const isNaming = useRef(false);
  /** Names can be typed there. After a pause, their space would choose a chat before its name is complete. */
  const keepSpaceOfName = (event: KeyboardEvent) => {
    if (event.key === ' ' && isNaming.current) event.preventDefault();
    else if (event.key.startsWith('Arrow')) isNaming.current = false;
    else if (event.key.length === 1) isNaming.current = true;
  };
  return (
    <>
      {!isUnsent && (
        <>
          <MenuGrid label="Быстрые реакции">
            {quickReactions().map((emoji) => (
              <MenuGridItem
                key={emoji}
                aria-label={`Реакция ${emoji}`}
                onClick={() => actions.toggleReaction(id, emoji)}
              >
                <EmojiGlyph emoji={emoji} className={styles.emoji} />
              </MenuGridItem>
            ))}
          </MenuGrid>
          <MenuItem icon={<SmilePlus />} onClick={() => actions.chooseReaction(id)}>
            Выбрать реакцию
          </MenuItem>
          <MenuSeparator />
        </>
      )}
      <MenuItem icon={<CircleCheck />} disabled={isUnsent} onClick={() => actions.toggleSelection(id)}>
        {isSelected(id) ? 'Снять выделение' : 'Выделить'}
      </MenuItem>
      <MenuItem icon={<Reply />} disabled={isUnsent || !canSend} onClick={() => actions.reply(message)}>
        Ответить
      </MenuItem>
      <MenuItem
        icon={<Pencil />}
        disabled={isUnsent || !own || !canSend}
        onClick={() => actions.edit(message)}
      >
        Изменить
      </MenuItem>
      <MenuItem icon={<Copy />} disabled={!text} onClick={() => void actions.copy(text ?? '')}>
        Копировать текст
      </MenuItem>
      <MenuItem
        icon={pinned ? <PinOff /> : <Pin />}
        disabled={isUnsent || pinBusyMessageId === id || !canPin}
        onClick={() => actions.togglePin(id)}
      >
        {pinned ? 'Открепить' : 'Закрепить'}
      </MenuItem>
      <MenuSeparator />
      <SubMenu label="Переслать" icon={<Forward />} disabled={isUnsent || targets.length === 0}>
        {targets.map((chat) => (
          <MenuItem
            key={chat.id}
            // Typed names are looked for here, since the text begins with the letter in a group's picture.
            label={chat.title}
            icon={chat.picture}
            onKeyDown={keepSpaceOfName}
            onClick={() => actions.forward(id, chat.id)}
          >
            {chat.title}
          </MenuItem>
        ))}
      </SubMenu>
      <MenuSeparator />
      <MenuItem
        danger
        icon={<Trash2 />}
        disabled={isUnsent ? message.outbox?.state === 'accepted' : !(own || canModerate)}
        onClick={() => (isUnsent ? actions.discard(message) : actions.askToDelete([id]))}
      >
        Удалить
      </MenuItem>
    </>
  );
}
