/*
 * Lets the user pick a chat and forwards the selected messages to it. The outer dialog holds the
 * id of the chat being forwarded to, because that locks the dialog itself as well as the list
 * inside. ChatChoice does the searching and the forwarding, and reports through onBusy when the
 * lock begins and ends.
 */
import type { Chat } from '@nadri/api-client';
import { ChevronRight } from 'lucide-react';
import { useEffect, useState } from 'react';
import { searchKey } from '../../content/search-results';
import { userErrorMessage } from '../../core/user-error-message';
import { Dialog, DialogContent, DialogHeader } from '../../ui/dialog';
import { EmptyState } from '../../ui/empty-state';
import { Notice } from '../../ui/notice';
import { SearchField } from '../../ui/search-field';
import { Spinner } from '../../ui/spinner';
import { ChatAvatar } from '../chat-avatar';
import styles from './forward-messages-dialog.module.css';

/**
 * The list is filtered this long after the last keystroke, not at each one.
 */
const TYPING_PAUSE_MS = 1_000;

interface ForwardMessagesDialogProps {
  open: boolean;
  /** Where to the messages may go. */
  chats: readonly Chat[];
  messageCount: number;
  /** Rejects when a message could not be forwarded. */
  onForward: (chatId: string) => Promise<void>;
  onClose: () => void;
}

export function ForwardMessagesDialog({ open, onClose, ...choice }: ForwardMessagesDialogProps) {
  // Null while idle. Until it is null again the dialog refuses to close, hides its close button
  // and disables every chat.
  const [forwardingTo, setForwardingTo] = useState<string | null>(null);
  return (
    <Dialog open={open} onOpenChange={() => !forwardingTo && onClose()}>
      <DialogContent showCloseButton={!forwardingTo}>
        <DialogHeader title="Переслать сообщения">
          Выберите чат для пересылки {choice.messageCount} сообщ.
        </DialogHeader>
        <ChatChoice {...choice} forwardingTo={forwardingTo} onBusy={setForwardingTo} onClose={onClose} />
      </DialogContent>
    </Dialog>
  );
}

interface ChatChoiceProps extends Omit<ForwardMessagesDialogProps, 'open'> {
  forwardingTo: string | null;
  onBusy: (chatId: string | null) => void;
}

/** Exists for one opening of the dialog. */
function ChatChoice({ chats, onForward, onClose, forwardingTo, onBusy }: ChatChoiceProps) {
  const [input, setInput] = useState('');
  const [query, setQuery] = useState('');
  const [failure, setFailure] = useState<string | null>(null);
  // In the list, chats change places with every new message: a click would reach somebody else.
  const [offered] = useState(chats);
  // Each keystroke cancels the timer before it. Letters typed at 0 and 400 ms change the query
  // once, at 1400 ms.
  useEffect(() => {
    const timer = setTimeout(() => setQuery(searchKey(input)), TYPING_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [input]);

  // The query has already been through searchKey, so the names go through it too and both sides
  // compare alike. The query starts empty, which every name includes, so at first all chats are
  // listed.
  const found = offered.filter(({ title, searchAliases = [] }) =>
    [title, ...searchAliases].some((name) => searchKey(name).includes(query)),
  );
  const forward = async (chatId: string) => {
    onBusy(chatId);
    setFailure(null);
    try {
      await onForward(chatId);
      // Calls the owner directly, past the dialog's own check, which would still refuse because
      // the lock is on.
      onClose();
    } catch (error) {
      // The dialog stays open with the reason, and any chat can be tried again.
      setFailure(userErrorMessage(error));
    }
    // Needed after success too: the outer dialog stays mounted while closed and would open locked
    // the next time.
    onBusy(null);
  };
  return (
    <>
      <SearchField
        label="Поиск чата"
        placeholder="Название чата, имя или юзернейм"
        value={input}
        onChange={setInput}
      />
      {failure && (
        <Notice tone="error" title="Не удалось переслать сообщения">
          {failure}
        </Notice>
      )}
      <div aria-live="polite" className={styles.found}>
        {found.length === 0 && (
          <EmptyState icon={null} title="Чаты не найдены">
            Попробуйте изменить поисковый запрос.
          </EmptyState>
        )}
        {found.map((chat) => (
          <button
            key={chat.id}
            type="button"
            disabled={forwardingTo !== null}
            className={styles.chat}
            onClick={() => forward(chat.id)}
          >
            <ChatAvatar chat={chat} />
            <b>{chat.title || 'Чат'}</b>
            {forwardingTo === chat.id ? <Spinner /> : <ChevronRight size={18} aria-hidden="true" />}
          </button>
        ))}
      </div>
    </>
  );
}
