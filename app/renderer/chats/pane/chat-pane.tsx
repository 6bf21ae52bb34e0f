import { API_ORIGIN } from '@nadri/shared/configuration';
import { ArrowLeft, MessageSquare } from 'lucide-react';
import type { ReactNode } from 'react';
import { useStore } from 'zustand';
import { profileAvatarUrl } from '../../content/profile-links';
import type { PersonReference } from '../../core/page-actions';
import { usePeople } from '../../people/people-context';
import { Button } from '../../ui/button';
import { EmptyState } from '../../ui/empty-state';
import { UserAvatar } from '../../ui/user-avatar';
import { ChatAvatar } from '../chat-avatar';
import { useChats } from '../chats';
import type { ComposerTarget } from '../composer/composer';
import { chatTitle } from '../list/entry-texts';
import styles from './chat-pane.module.css';

interface ChatPaneProps {
  /** The open chat, or a person there is no chat with yet. */
  target: ComposerTarget | null;
  /** Leads to the chat list where that isn't on the screen. */
  onBack?: (() => void) | undefined;
}

export function ChatPane({ target, onBack }: ChatPaneProps) {
  if (target?.chatId) return <OpenChat key={target.chatId} chatId={target.chatId} onBack={onBack} />;
  if (target?.person) return <NewConversation person={target.person} onBack={onBack} />;
  return (
    <EmptyState icon={<MessageSquare />} title="О чём поговорим?">
      Выберите чат слева, чтобы вернуться к обсуждению, или создайте новый разговор.
    </EmptyState>
  );
}

function OpenChat({ chatId, onBack }: { chatId: string; onBack: ChatPaneProps['onBack'] }) {
  const chat = useStore(useChats().list.state, ({ chats }) => chats.find(({ id }) => id === chatId));
  const { state: people } = usePeople();
  const online = useStore(people, ({ onlineUserIds }) => onlineUserIds.has(chat?.directUserId ?? ''));
  const typing = useStore(people, ({ typingUsers }) => !!typingUsers[chatId]?.length);
  const title = chatTitle(chat ?? { id: chatId, title: '' });
  const isDirect = chat?.type === 'direct';
  return (
    <ChatHeader
      title={title}
      avatar={chat && <ChatAvatar chat={chat} />}
      status={isDirect && (typing ? `${title} печатает…` : online ? 'Онлайн' : null)}
      onBack={onBack}
    />
  );
}

function NewConversation({ person, onBack }: { person: PersonReference; onBack: ChatPaneProps['onBack'] }) {
  const { userId, displayName, avatarUrl = null } = person;
  return (
    <>
      <ChatHeader
        title={displayName}
        avatar={
          <UserAvatar
            userId={userId}
            avatarUrl={profileAvatarUrl({ baseUrl: API_ORIGIN }, avatarUrl)}
            label={displayName}
          />
        }
        onBack={onBack}
      />
      <EmptyState icon={<MessageSquare />} title={`Начните разговор с ${displayName}`}>
        Чат появится в списке только после первого сообщения.
      </EmptyState>
    </>
  );
}

interface ChatHeaderProps {
  title: string;
  avatar: ReactNode;
  status?: ReactNode;
  onBack: ChatPaneProps['onBack'];
}

function ChatHeader({ title, avatar, status, onBack }: ChatHeaderProps) {
  return (
    <header className={styles.header}>
      {onBack && (
        <Button look="icon" aria-label="Вернуться к списку чатов" onClick={onBack}>
          <ArrowLeft size={19} aria-hidden="true" />
        </Button>
      )}
      {avatar}
      <div className={styles.text}>
        <h2>{title}</h2>
        <output>{status}</output>
      </div>
    </header>
  );
}
