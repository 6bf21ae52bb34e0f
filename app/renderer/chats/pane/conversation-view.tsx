/*
 * Draws one chat: its messages with the search bar, selection bar, pinned banner, menu and dialogs
 * around them, fed mostly from the conversation's store. ConversationView gathers what a row needs
 * into one MessageView and hands it down through context; rows call back through its actions, and
 * three of these open dialogs whose state is kept here. MessageArea then chooses between the
 * messages, a failure, a spinner and a text for an empty chat. The crypto mode steers much of
 * this, above all whether search words and reaction requests may go to the service, and it is null
 * until known.
 */
import type { Chat, ChatParticipant, Reaction } from '@nadri/api-client';
import { deviceUnconfirmed, isKeyWaitingText } from '@nadri/shared/e2ee/enrollment-error';
import { HardDrive, MessageSquare } from 'lucide-react';
import { type ReactNode, use, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { useNearScreen } from '../../attachments/blobs/use-near-screen';
import { useUploads } from '../../attachments/uploads/uploads-context';
import { MediaViewerHost } from '../../attachments/viewer/media-viewer-host';
import { defaultQuickReactions, quickReactionList, recentReactions } from '../../content/emoji/recent-emojis';
import { mentionDisplayNames } from '../../content/mention-typing';
import type { Message } from '../../content/message';
import { useSignedIn } from '../../core/account-context';
import { useIsLeft } from '../../core/forms/use-is-left';
import { useOfflineMode } from '../../core/offline-context';
import { usePageActions } from '../../core/page-actions';
import { nameOfUser } from '../../core/user-record';
import { MessageMenu } from '../../messages/message-menu';
import {
  type KnownPeople,
  type MessageView,
  MessageViewContext,
  quotedNameOf,
  senderNameOf,
} from '../../messages/message-view';
import { ReactionAuthorsDialog, ReactionPickerDialog } from '../../messages/reaction-dialogs';
import { useReactionProfiles } from '../../people/use-reaction-profiles';
import { Button } from '../../ui/button';
import { EmptyState } from '../../ui/empty-state';
import { Notice } from '../../ui/notice';
import { Spinner } from '../../ui/spinner';
import { ChatAvatar } from '../chat-avatar';
import { useChats } from '../chats';
import type { Conversation } from '../conversation/conversation';
import { PREPARING_TEXT } from '../conversation/shown-conversation';
import { chatTitle } from '../list/entry-texts';
import { AfterMessagesContext } from './after-messages-context';
import { ConversationMessages } from './conversation-messages';
import styles from './conversation-view.module.css';
import { DeleteMessagesDialog } from './delete-messages-dialog';
import { ForwardMessagesDialog } from './forward-messages-dialog';
import { LoadingMessages } from './loading-messages';
import { MessageSearchBar } from './message-search-bar';
import { NewMessages } from './new-messages';
import { PinnedMessagesBanner } from './pinned-messages-banner';
import { SelectionBar } from './selection-bar';
import { useMessageActions } from './use-message-actions';

interface ConversationViewProps {
  chatId: string;
  /** The other person's name in a direct chat; null elsewhere. */
  partnerName: string | null;
  /** Of a group or channel. */
  participants: readonly ChatParticipant[];
  /**
   * This and canPin count as true when left out, while canModerate has to be stated.
   */
  canSend?: boolean;
  canPin?: boolean;
  /** May also delete what others wrote. */
  canModerate: boolean;
  /**
   * Owned by the parent: the view asks for closing through onCloseSearch and keeps no flag of its
   * own.
   */
  isSearchOpen: boolean;
  onCloseSearch: () => void;
  /** Stands below the messages. */
  composer?: ReactNode;
}

/**
 * Looks through the messages in the store alone. The media viewer takes an attachment for gone as
 * soon as none of them carries its id, which also happens when its message is deleted and loses
 * its attachments.
 */
const hasAttachment = (messages: readonly Message[], id: string) =>
  messages.some(({ attachments }) => attachments?.some((attachment) => attachment.id === id));

const isWritten = ({ isDeleted }: Message) => !isDeleted;

/** The messages of one chat with all that can be done with them. Mounted separately for each chat. */
export function ConversationView({
  chatId,
  partnerName,
  participants,
  canSend = true,
  canPin = true,
  canModerate,
  isSearchOpen,
  onCloseSearch,
  composer,
}: ConversationViewProps) {
  const { list, conversation: conversationOf } = useChats();
  // The effect below and the action hook depend on this object, so it is looked up again only for
  // another chat id or another lookup function.
  const conversation = useMemo(() => conversationOf(chatId), [conversationOf, chatId]);
  const { state } = conversation;
  const { user, services } = useSignedIn();
  const messages = useStore(state, (current) => current.messages);
  const cryptoMode = useStore(state, (current) => current.cryptoMode);
  const selectedIds = useStore(state, (current) => current.selectedMessageIds);
  const pins = useStore(state, (current) => current.pinnedMessages);
  const pinBusyMessageId = useStore(state, (current) => current.pinBusyMessageId);
  const chats = useStore(list.state, (current) => current.chats);
  const isSavedOnly = useOfflineMode() === 'saved';
  // A mode not yet known counts as unprotected here, while the view further down treats the same
  // null as protected. So null and legacy_plain both give false, and e2ee_enrolling and
  // e2ee_required give true.
  const isProtected = cryptoMode !== null && cryptoMode !== 'legacy_plain';

  const isLeft = useIsLeft();
  // Runs on mount and again for another conversation. Whatever show() returns goes to React as the
  // cleanup, so it has to stay a function or undefined.
  useEffect(() => conversation.show(), [conversation]);

  // Id of the message the picker was opened for; null keeps the picker closed.
  const [reactingTo, setReactingTo] = useState<string | null>(null);
  // Holds the reaction object itself and not just its emoji, because its identity later tells
  // whether a late answer still belongs to what the dialog shows.
  const [authors, setAuthors] = useState<{ messageId: string; reaction: Reaction } | null>(null);
  // Empty while the dialog is closed. The ids come from the message actions or from the selection
  // bar, so they need not be selected.
  const [deleting, setDeleting] = useState<readonly string[]>([]);
  const [isForwarding, setForwarding] = useState(false);

  // The display names, the people and the view are all memoised on this object. A new one at each
  // render would change the context value and redraw every row that reads it.
  const currentUser = useMemo(
    () => ({
      id: user.id,
      displayName: nameOfUser(user),
      avatarUrl: user.avatarUrl ?? null,
    }),
    [user],
  );
  // Opens the dialog at once with the reaction the row already had, then replaces it with the
  // service's entry for the same emoji. A protected chat stops after the first step. A failed
  // request turns into null, and an emoji absent from the answer finds nothing; in both cases the
  // dialog keeps what it showed.
  const showReactionAuthors = async (messageId: string, reaction: Reaction) => {
    setAuthors({ messageId, reaction });
    if (isProtected) return;
    const answer = await services.chatsApi.getReactions(chatId, messageId).catch(() => null);
    const current = answer?.reactions.find(({ emoji }) => emoji === reaction.emoji);
    // The answer may come after the dialog was closed or opened for another reaction. Then the
    // shown reaction is missing or a different object, and the state is returned unchanged.
    if (current)
      setAuthors((shown) => (shown?.reaction === reaction ? { messageId, reaction: current } : shown));
  };
  const displayNames = useMemo(
    () => mentionDisplayNames(participants, undefined, currentUser),
    [participants, currentUser],
  );
  // A chat that isn't in the list gives an empty object, so there is no direct user, the picture
  // is null and the profiles below come from the participants. Taking single values out also keeps
  // that memo intact when the list changes elsewhere.
  const { directUserId, avatarUrl: partnerPicture = null } = chats.find(({ id }) => id === chatId) ?? {};
  // One entry, the partner, in a direct chat whose name is known; otherwise the participants,
  // brought to the same shape of id, name and picture.
  const knownProfiles = useMemo(
    () =>
      directUserId && partnerName !== null
        ? [{ id: directUserId, displayName: partnerName, avatarUrl: partnerPicture }]
        : participants.map(({ userId, displayName, avatarUrl }) => ({ id: userId, displayName, avatarUrl })),
    [participants, directUserId, partnerName, partnerPicture],
  );
  const currentProfile = useReactionProfiles(
    user.id,
    isProtected ? chatId : null,
    messages,
    currentUser,
    services.usersApi,
    knownProfiles,
  );
  // Built before the actions because they need it, while the full view in turn contains the
  // actions.
  const people = useMemo<KnownPeople>(
    () => ({ currentUser, partnerName, displayNames, currentProfile }),
    [currentUser, partnerName, displayNames, currentProfile],
  );
  const actions = useMessageActions(conversation, people, {
    chooseReaction: setReactingTo,
    // Nobody waits for the result: a failed request has already become null inside.
    showReactionAuthors: (id, reaction) => void showReactionAuthors(id, reaction),
    askToDelete: setDeleting,
  });
  // Each consumer of the context is drawn again when this object changes, so the selection, the
  // pins and the dialog states are passed elsewhere and kept out of it.
  const view = useMemo<MessageView>(
    () => ({
      ...people,
      // Also while nobody knows yet.
      isProtected: cryptoMode !== 'legacy_plain',
      canSend,
      canPin,
      canModerate,
      profiles: services.usersApi,
      actions,
    }),
    [people, cryptoMode, canSend, canPin, canModerate, services, actions],
  );

  // The chat itself is no target. If it is the only one in the list, the selection bar offers no
  // forwarding and the menu gets an empty list.
  const otherChats = useMemo(() => chats.filter(({ id }) => id !== chatId), [chats, chatId]);
  // Joins the selected ids with the messages now in the store, in the order of the messages and
  // not of the clicks. Ids of deleted or absent messages drop out, so this can be shorter than
  // selectedIds: with three ids, one of them deleted since, two messages are forwarded.
  const selected = useMemo(() => {
    const ids = new Set(selectedIds);
    return ids.size === 0 ? [] : messages.filter((message) => ids.has(message.id)).filter(isWritten);
  }, [selectedIds, messages]);
  // Deleted by somebody else: the dialog must not come back with the next selection.
  if (isForwarding && selected.length === 0) setForwarding(false);
  // A moderator may delete all that is selected, anybody else only their own. Of five selected
  // messages with two by the user, an ordinary member gets two ids.
  const deletableIds = selected
    .filter(({ senderId }) => canModerate || senderId === user.id)
    .map(({ id }) => id);

  const deleteMessages = async (ids: readonly string[]) => {
    // Resolves with the ids that could not be deleted. These stay selected for another try, and
    // the others leave the selection.
    const failed = await conversation.deleteMessages(ids);
    // Read from the store after the wait and not from the render, since the selection may have
    // changed meanwhile. Toggling an id that is no longer selected would select it again.
    const { selectedMessageIds } = state.getState();
    for (const id of ids) {
      if (selectedMessageIds.includes(id) && !failed.includes(id)) conversation.toggleSelection(id);
    }
  };
  const forwardSelected = async (targetChatId: string) => {
    const ids = selected.map(({ id }) => id);
    try {
      // The conversation gets a function for the names, so a forwarded message carries the
      // sender's name as this view shows it.
      await conversation.forward(ids, targetChatId, (message) => senderNameOf(message, view));
    } catch (error) {
      // The dialog that would tell it has gone with the chat.
      if (isLeft()) conversation.showActionError('Не удалось переслать сообщение', error);
      // Thrown on so that the dialog, if it is still there, stays open and tells the reason: it
      // closes only when the promise resolves.
      throw error;
    }
  };
  // Waits for the mode from the list instead of using the rendered one, which may still be null.
  // Any mode but legacy_plain gets an empty last page without a request, and a missing cursor is
  // left out of the options.
  const search = useCallback(
    async (query: string, cursor?: string) => {
      // Asked for before the chat has loaded: the words must not reach the service unless it can read them anyway.
      if ((await list.cryptoMode(chatId)) !== 'legacy_plain') return { results: [], hasMore: false };
      return services.messagesApi.searchMessages(chatId, query, cursor ? { cursor } : {});
    },
    [services, list, chatId],
  );
  // Copies every loaded message, hence only while the search is open in a protected chat. A null
  // text becomes an empty string so that the text can be searched like any other, and the sender's
  // name is the one shown in the rows.
  const localMessages = useMemo(
    () =>
      isProtected && isSearchOpen
        ? messages.map((message) => ({
            ...message,
            text: message.text ?? '',
            senderDisplayName: senderNameOf(message, people),
          }))
        : null,
    [isProtected, isSearchOpen, messages, people],
  );

  return (
    <MessageViewContext value={view}>
      {isSearchOpen && (
        <MessageSearchBar
          search={search}
          localMessages={localMessages}
          onSelect={(id) => conversation.jumpTo(id)}
          onClose={onCloseSearch}
        />
      )}
      {selectedIds.length > 0 && (
        <SelectionBar
          count={selectedIds.length}
          deletableIds={deletableIds}
          canForward={selected.length > 0 && otherChats.length > 0}
          onDelete={setDeleting}
          onForward={() => setForwarding(true)}
          onClear={() => conversation.clearSelection()}
        />
      )}
      {pins.length > 0 && (
        <PinnedMessagesBanner
          pins={pins}
          currentUserId={user.id}
          nameOf={(pin) => quotedNameOf(pin, view)}
          canUnpin={canPin}
          onJump={(id) => void conversation.jumpTo(id)}
          onUnpin={(id) => void conversation.togglePin(id)}
        />
      )}
      <MessageMenu
        findMessage={(id) => messages.find((message) => message.id === id)}
        isSelected={(id) => selectedIds.includes(id)}
        isPinned={(id) => pins.some(({ messageId }) => messageId === id)}
        pinBusyMessageId={pinBusyMessageId}
        quickReactions={() => quickReactionList(recentReactions.read(user.id), defaultQuickReactions)}
        forwardTargets={() =>
          otherChats.map((chat) => ({
            id: chat.id,
            title: chatTitle(chat),
            picture: <MenuPicture chat={chat} />,
          }))
        }
      >
        {isSavedOnly && <SavedOnlyNote />}
        <MediaViewerHost isGone={(id) => !hasAttachment(messages, id)}>
          <MessageArea conversation={conversation} />
        </MediaViewerHost>
      </MessageMenu>
      <NewMessages conversation={conversation} />
      <ActionError conversation={conversation} />
      {composer}

      <DeleteMessagesDialog messageIds={deleting} onDelete={deleteMessages} onClose={() => setDeleting([])} />
      <ForwardMessagesDialog
        open={isForwarding}
        chats={otherChats}
        messageCount={selected.length}
        onForward={forwardSelected}
        onClose={() => setForwarding(false)}
      />
      <ReactionPickerDialog
        open={reactingTo !== null}
        recent={recentReactions.read(user.id)}
        onSelect={(emoji) => {
          // The picker closes whether or not the toggle succeeds, since nothing here waits for it.
          if (reactingTo) actions.toggleReaction(reactingTo, emoji);
          setReactingTo(null);
        }}
        onClose={() => setReactingTo(null)}
      />
      <ReactionAuthorsDialog
        reaction={authors?.reaction ?? null}
        onToggle={(emoji) => {
          // Toggles on the message the dialog was opened for, which needn't be the one last
          // reacted to through the picker.
          if (authors) actions.toggleReaction(authors.messageId, emoji);
          setAuthors(null);
        }}
        onClose={() => setAuthors(null)}
      />
    </MessageViewContext>
  );
}

/** Trying again can't help a new computer. */
function UnconfirmedDevice() {
  const { confirmDevice } = usePageActions();
  const action = (
    <Button look="primary" small onClick={confirmDevice}>
      Подтвердить
    </Button>
  );
  // The title is the very text MessageArea compared the error with, so the notice needs no body.
  return <Notice title={deviceUnconfirmed} action={action} />;
}

/**
 * An output element is a live status region, so screen readers can announce the note when it
 * appears.
 */
function SavedOnlyNote() {
  return (
    <output className={styles.saved}>
      <HardDrive size={18} aria-hidden="true" />
      <span>
        <b>Сохранённые чаты на этом устройстве</b>
        Доступны ранее полученные защищённые сообщения. Неполученная история и файлы требуют сети. Отправка
        станет доступна после проверки входа при восстановлении связи.
      </span>
    </output>
  );
}

/** The messages, or why there are none. */
function MessageArea({ conversation }: { conversation: Conversation }) {
  const { state } = conversation;
  const isUploading = useStore(useUploads().state, ({ jobs }) =>
    jobs.some(({ chatId }) => chatId === conversation.chatId),
  );
  // Any upload job of this chat counts as content: the list is drawn for it even when the store
  // has no message yet.
  const isEmpty = useStore(state, ({ messages }) => messages.length === 0) && !isUploading;
  // Not loaded yet counts as loading too. Otherwise the text for an empty chat would flash up
  // before the first load begins.
  const isLoading = useStore(state, ({ messagesLoading, loaded }) => messagesLoading || !loaded);
  const error = useStore(state, ({ messagesError }) => messagesError);
  const isEnrolling = useStore(state, ({ cryptoMode }) => cryptoMode === 'e2ee_enrolling');
  const afterMessages = use(AfterMessagesContext);
  const offline = useOfflineMode();
  const isLocked = useStore(state, ({ localHistoryState }) => localHistoryState === 'locked');
  // Narrower than the flag of the same name in ConversationView: neither null nor e2ee_enrolling
  // counts, so hasEarlier stays false for both.
  const isProtected = useStore(state, ({ cryptoMode }) => cryptoMode === 'e2ee_required');
  // Written before the user came: others see it, and wonder why they are asked for it.
  const hasEarlier = useStore(useChats().list.state, ({ chats }) => {
    const chat = chats.find(({ id }) => id === conversation.chatId);
    // The list knows of a call before it is among the messages.
    return isProtected && !!chat?.lastMessageAt && !chat.lastMessagePreview;
  });

  // Nothing has failed, and the composer says what the chat is waiting for.
  const isWaiting = isEnrolling && (error === PREPARING_TEXT || isKeyWaitingText(error));
  // Falsy without an error and while the chat is merely waiting, which lets the branches below go
  // on. The unconfirmed device comes first because it offers confirming in place of a retry.
  const notice =
    error === deviceUnconfirmed ? (
      <UnconfirmedDevice />
    ) : (
      error &&
      !isWaiting && (
        <Notice
          tone="error"
          title={isEnrolling ? 'Подготовка защищённого чата' : 'Не удалось загрузить сообщения'}
          onRetry={() => void conversation.load()}
        >
          {error}
        </Notice>
      )
    );
  const failure = notice && <div className={styles.notice}>{notice}</div>;
  // The order of the branches matters. Messages at hand are shown even beside a failure, a failure
  // goes before the preparing spinner, and enrolling goes before plain loading. The empty text
  // comes last, when nothing else explains the missing messages.
  if (!isEmpty) {
    return (
      <>
        {failure}
        <ConversationMessages conversation={conversation} />
      </>
    );
  }
  if (failure) return <div className={styles.area}>{failure}</div>;
  if (isEnrolling) {
    return (
      <div className={styles.area}>
        <output className={styles.preparing}>
          <Spinner />
          Подготавливаем защищённый чат
        </output>
      </div>
    );
  }
  if (isLoading) return <LoadingMessages>Загрузка сообщений</LoadingMessages>;
  // The first reason that holds wins: any offline mode hides a locked history, and a locked
  // history hides earlier messages. The invitation to start talking is left for a chat with none
  // of these.
  return (
    <div className={styles.area}>
      <EmptyState icon={<MessageSquare />}>
        {offline
          ? 'На этом устройстве нет доступных сообщений этого чата. Подключитесь к сети для загрузки.'
          : isLocked
            ? 'Защищённая история ещё синхронизируется.'
            : hasEarlier
              ? 'Написанное здесь раньше вам не видно. Попросите переслать важное.'
              : 'Сообщений пока нет. Начните разговор.'}
      </EmptyState>
      {afterMessages}
    </div>
  );
}

/** What the user did to a message and did not work. */
function ActionError({ conversation }: { conversation: Conversation }) {
  // Kept apart from messagesError, which MessageArea shows with a retry. This one stands below the
  // list, whatever the list shows, and goes when the store's actionError is cleared.
  const error = useStore(conversation.state, ({ actionError }) => actionError);
  if (!error) return null;
  return (
    <div className={styles.notice}>
      <Notice tone="error" title={error.title} onClose={() => conversation.clearActionError()}>
        {error.reason}
      </Notice>
    </div>
  );
}

/** Drawn in sight alone: a user may have hundreds of chats, and the menu opens under a passing pointer. */
function MenuPicture({ chat }: { chat: Chat }) {
  // The span is drawn from the start so that there is an element whose position can be watched;
  // the avatar follows inside it. It is hidden from screen readers because the chat's title stands
  // beside it.
  const place = useRef<HTMLSpanElement>(null);
  const isNear = useNearScreen(place);
  return (
    <span ref={place} className={styles.menuPicture} aria-hidden="true">
      {isNear && <ChatAvatar chat={chat} />}
    </span>
  );
}
