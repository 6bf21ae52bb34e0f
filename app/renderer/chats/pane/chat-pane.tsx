/*
 * Lays out the pane beside the chat list: an open chat, a person without a chat yet, or an
 * invitation to choose one. ChatPane decides between them by its target. OpenChat takes the chat
 * from the list's store and the participants from a hook and hands both to the header, the
 * messages and the composer. Two flags live in OpenChat because siblings share them: the header's
 * toggle opens the search that the conversation shows, and the composer reports a recording that
 * PartnerGate has to know about. A person without a chat gets the same header and gate, but
 * nothing that needs a chat id.
 */
import type { Chat, ChatParticipant } from '@nadri/api-client';
import { groupChangeRefused } from '@nadri/shared/e2ee/enrollment-error';
import { ArrowLeft, MessageSquare, Search } from 'lucide-react';
import { type ComponentType, type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { formatLastSeen } from '../../content/moment-texts';
import { participantCountLabel } from '../../content/participant-count';
import { useSignedIn } from '../../core/account-context';
import { useOfflineMode } from '../../core/offline-context';
import { type PersonReference, usePageActions } from '../../core/page-actions';
import { absoluteApiUrl } from '../../core/service-url';
import { useDay } from '../../core/use-day';
import { ContactPrompt } from '../../people/contact-prompt';
import { usePeople } from '../../people/people-context';
import { Button } from '../../ui/button';
import { EmptyState } from '../../ui/empty-state';
import { UserAvatar } from '../../ui/user-avatar';
import { ChatAvatar } from '../chat-avatar';
import { useChats } from '../chats';
import type { ComposerTarget } from '../composer/composer';
import { ComposerArea } from '../composer/composer-area';
import { FileDropArea } from '../composer/file-drop-area';
import { canDeleteGroupMessages } from '../group-roles';
import { chatTitle, typingLabel } from '../list/entry-texts';
import { MaterialsButton } from '../materials/materials-button';
import styles from './chat-pane.module.css';
import { ConversationView } from './conversation-view';
import { FirstMessages } from './first-messages';
import { PartnerGate } from './partner-gate';
import { useParticipants } from './use-participants';

interface PaneProps {
  /** Leads to the chat list where that isn't on the screen. */
  onBack?: (() => void) | undefined;
  /** Buttons of other features in a chat's header: its protection, a call. */
  HeaderActions?: ComponentType<{ chat: Chat; participants: readonly ChatParticipant[] }>;
  /** Makes the name in a chat's header a button. */
  openDetails?: (chat: Chat) => void;
}

interface ChatPaneProps extends PaneProps {
  /** The open chat, or a person there is no chat with yet. */
  target: ComposerTarget | null;
}

/**
 * A chat id goes before a person when the target has both. The key makes another chat a new
 * component, so an open search or a recording flag isn't carried from one chat to the next.
 */
export function ChatPane({ target, ...props }: ChatPaneProps) {
  if (target?.chatId) return <OpenChat key={target.chatId} chatId={target.chatId} {...props} />;
  if (target?.person) {
    // HeaderActions and openDetails are left out, as both take a Chat and there is none yet.
    return <NewConversation key={target.person.userId} person={target.person} onBack={props.onBack} />;
  }
  return (
    <EmptyState icon={<MessageSquare />} title="О чём поговорим?">
      Выберите чат слева, чтобы вернуться к обсуждению, или создайте новый разговор.
    </EmptyState>
  );
}

function OpenChat({ chatId, onBack, HeaderActions, openDetails }: PaneProps & { chatId: string }) {
  const chats = useChats();
  // Undefined while the list doesn't hold the chat. Everything below copes with that: the header
  // has no avatar and no details button, and the chat counts neither as a group nor as direct.
  const chat = useStore(chats.list.state, (state) => state.chats.find(({ id }) => id === chatId));
  const [isSearchOpen, setSearchOpen] = useState(false);
  // Set by ComposerArea and read by PartnerGate: if the other person closes the chat during a
  // recording, the composer has to stay until the voice note is sent or discarded.
  const [isRecording, setRecording] = useState(false);
  const isGroup = chat?.type === 'group';
  // isKnown separates a group that isn't loaded from an empty one; without it the header would
  // count 0 participants at first. The retry button needs a failure with nothing known, so a
  // failed reload over known participants stays silent, and so does one while offline.
  const { participants, isKnown, hasFailed, reload } = useParticipants(chatId, isGroup);
  const offline = useOfflineMode();
  const { user } = useSignedIn();
  // Undefined until the participants are loaded, and also when the user isn't among them.
  const ownRole = participants.find(({ userId }) => userId === user.id)?.role;
  // Only a plain group limits moderation by role. For a direct chat, or a group in another mode,
  // this is false and canModerate below is true at once; in a plain group an admin gets true and a
  // member false.
  const isPlainGroup = useStore(
    chats.list.state,
    ({ chatCryptoModes }) => isGroup && chatCryptoModes[chatId] === 'legacy_plain',
  );
  const title = chatTitle(chat ?? { id: chatId, title: '' });
  // Undefined for a group and for a chat that isn't listed yet. PartnerGate is mounted either way
  // and simply receives the new value: mounting it only with a partner would rebuild the text
  // field when the list names the person, and a user already writing would lose the focus.
  const partnerId = chat?.type === 'direct' ? chat.directUserId : undefined;
  return (
    <FileDropArea chatId={chatId} className={styles.pane}>
      <ChatHeader
        title={title}
        avatar={chat && <ChatAvatar chat={chat} />}
        onBack={onBack}
        detailsLabel={isGroup ? 'Открыть информацию о группе' : `Открыть профиль ${title}`}
        onDetails={chat && openDetails && (() => openDetails(chat))}
        status={
          chat?.type === 'direct' ? (
            <PartnerStatus userId={chat.directUserId} name={title} chat={chat} />
          ) : (
            isKnown && <GroupStatus chatId={chatId} participants={participants} />
          )
        }
      >
        {chat && HeaderActions && <HeaderActions chat={chat} participants={participants} />}
        <SearchToggle isOpen={isSearchOpen} onToggle={() => setSearchOpen((open) => !open)} />
        <MaterialsButton chatId={chatId} title={title} participants={participants} partnerId={partnerId} />
      </ChatHeader>
      <RefreshNotice chatId={chatId} />
      {hasFailed && !isKnown && !offline && (
        <output className={styles.refresh}>
          <Button look="link" onClick={() => void reload()}>
            Участники не загружены. Повторить
          </Button>
        </output>
      )}
      {partnerId && <ContactPrompt key={partnerId} userId={partnerId} />}
      <PartnerGate partnerId={partnerId} isRecording={isRecording}>
        <ConversationView
          chatId={chatId}
          partnerName={chat?.type === 'direct' ? title : null}
          participants={participants}
          canModerate={!isPlainGroup || canDeleteGroupMessages(ownRole)}
          isSearchOpen={isSearchOpen}
          onCloseSearch={() => setSearchOpen(false)}
          composer={
            <ComposerArea
              target={{ chatId }}
              participants={participants}
              partnerName={chat?.type === 'direct' ? title : null}
              onRecording={setRecording}
            />
          }
        />
      </PartnerGate>
    </FileDropArea>
  );
}

/** What is on the screen could not be brought up to date. */
export function RefreshNotice({ chatId }: { chatId: string }) {
  const chats = useChats();
  // Asks for the conversation again only when the chat or the store of chats changes, so the
  // subscription below stays on one state.
  const conversation = useMemo(() => chats.conversation(chatId), [chats, chatId]);
  const offline = useOfflineMode();
  // The notice is for messages that are shown but may be stale. With none on the screen the
  // selector gives null, whatever the error is.
  const error = useStore(conversation.state, ({ backgroundHistoryError, messages }) =>
    messages.length > 0 ? backgroundHistoryError : null,
  );
  if (!error || offline) return null;
  // The visible text is a general one, and the actual error is in the tooltip and the accessible
  // label. A refused group change is the exception and is shown in its own words.
  return (
    <output className={styles.refresh} title={error}>
      <Button
        look="link"
        aria-label={`${error} Повторить обновление сообщений`}
        onClick={() => void conversation.refresh()}
      >
        {error === groupChangeRefused ? error : 'Сообщения не обновлены. Повторить'}
      </Button>
    </output>
  );
}

interface PartnerStatusProps {
  userId: string | undefined;
  name: string;
  /** Undefined before the first message. */
  chat?: Chat;
}

/**
 * The most immediate news wins: typing, then being online, then the time last seen. Typing is
 * recorded by chat id, so it can't appear for a person without a chat.
 */
function PartnerStatus({ userId = '', name, chat }: PartnerStatusProps) {
  useDay();
  const { state: people } = usePeople();
  // Both selectors reduce the store to a boolean, so news about other people doesn't render this
  // line again.
  const online = useStore(people, ({ onlineUserIds }) => onlineUserIds.has(userId));
  const typing = useStore(people, ({ typingUsers }) => !!chat && !!typingUsers[chat.id]?.includes(userId));
  if (typing) return <span className={styles.live}>{name} печатает…</span>;
  if (online) return <span className={styles.live}>Онлайн</span>;
  return formatLastSeen(chat?.directUserLastSeen);
}

interface GroupStatusProps {
  chatId: string;
  participants: readonly { userId: string; displayName: string }[];
}

function GroupStatus({ chatId, participants }: GroupStatusProps) {
  // The fallback for undefined is applied below and not in the selector: a new array made there
  // would look like a change at each read of the store.
  const typingIds = useStore(usePeople().state, ({ typingUsers }) => typingUsers[chatId]);
  // An id that isn't among the participants yields an empty array, which flatMap drops. With `a`
  // and `b` typing and only `a` known, one name is left.
  const names = (typingIds ?? []).flatMap(
    (id) => participants.find(({ userId }) => userId === id)?.displayName ?? [],
  );
  const typing = typingLabel(names);
  return (
    <>
      {participantCountLabel(participants.length)}
      {typing && <span className={styles.live}> · {typing}</span>}
    </>
  );
}

interface NewConversationProps {
  person: PersonReference;
  onBack: PaneProps['onBack'];
}

function NewConversation({ person, onBack }: NewConversationProps) {
  const { userId, displayName, avatarUrl = null } = person;
  const { openProfile } = usePageActions();
  const target = { person };
  // A plain div takes the place of FileDropArea, which is given a chat id in OpenChat. The gate
  // already knows the partner, so the relationship applies before the first message too.
  return (
    <div className={styles.pane}>
      <ChatHeader
        title={displayName}
        avatar={<UserAvatar userId={userId} avatarUrl={absoluteApiUrl(avatarUrl)} label={displayName} />}
        onBack={onBack}
        detailsLabel={`Открыть профиль ${displayName}`}
        onDetails={() => openProfile(userId)}
        status={<PartnerStatus userId={userId} name={displayName} />}
      />
      <PartnerGate partnerId={userId}>
        <FirstMessages person={person}>
          <EmptyState icon={<MessageSquare />} title={`Начните разговор с ${displayName}`}>
            Чат появится в списке только после первого сообщения.
          </EmptyState>
        </FirstMessages>
        <ComposerArea target={target} partnerName={displayName} />
      </PartnerGate>
    </div>
  );
}

interface ChatHeaderProps {
  title: string;
  avatar: ReactNode;
  status?: ReactNode;
  onBack: PaneProps['onBack'];
  backLabel?: string;
  /**
   * Used only together with onDetails, as the name of the button that the title then becomes.
   */
  detailsLabel?: string;
  onDetails?: (() => void) | undefined;
  tabs?: ReactNode;
  /** Buttons at the right end. */
  children?: ReactNode;
}

export function ChatHeader({
  title,
  avatar,
  status,
  onBack,
  backLabel = 'Вернуться к списку чатов',
  detailsLabel,
  onDetails,
  tabs,
  children,
}: ChatHeaderProps) {
  // Built once and placed in a button or a div below, so both forms show the same. bdi keeps a
  // name written from right to left from reordering the text around it, and output is a live
  // region, so a changed status can be read out.
  const identity = (
    <>
      {avatar}
      <span className={styles.text}>
        <h2>
          <bdi>{title}</bdi>
        </h2>
        <output>{status}</output>
      </span>
    </>
  );
  // data-tabs is present only when there are tabs; undefined leaves the attribute out, so the
  // styles can go by its presence.
  return (
    <header className={styles.header} data-tabs={tabs ? '' : undefined}>
      {onBack && (
        <Button look="icon" aria-label={backLabel} onClick={onBack}>
          <ArrowLeft size={19} aria-hidden="true" />
        </Button>
      )}
      {onDetails ? (
        <button type="button" aria-label={detailsLabel} className={styles.identity} onClick={onDetails}>
          {identity}
        </button>
      ) : (
        <div className={styles.identity}>{identity}</div>
      )}
      {tabs}
      <div className={styles.actions}>{children}</div>
    </header>
  );
}

export function SearchToggle({ isOpen, onToggle }: { isOpen: boolean; onToggle: () => void }) {
  const button = useRef<HTMLButtonElement>(null);
  // The cleanup runs when isOpen turns false, after the search field has left the page. If the
  // field had the focus, it is now on the body and goes to the button; a focus the user has moved
  // elsewhere is left alone. Nothing is registered while the search is closed, so the button
  // doesn't take the focus when the chat opens.
  useEffect(() => {
    if (!isOpen) return;
    return () => {
      // The closed search had the focus.
      if (document.activeElement === document.body) button.current?.focus();
    };
  }, [isOpen]);
  return (
    <Button
      ref={button}
      look="icon"
      aria-label="Поиск по сообщениям чата"
      title="Поиск по сообщениям"
      aria-pressed={isOpen}
      onClick={onToggle}
    >
      <Search size={18} aria-hidden="true" />
    </Button>
  );
}
