/*
 * Builds the parts that make up an account's chats and connects them to each other. The list, the
 * cache of conversations and the writing part are the centre: conversations merge the outbox into
 * their messages, and changes of the outbox or the list are passed on to the conversations.
 * Realtime events and the idle refresh work on the same list and cache. Building only wires things
 * up; the returned start() sets the parts going and gives back the function that stops them.
 * Several callbacks name parts that are built further down, so none of them may run before
 * openChats has returned.
 */
import type { PartUploader, User } from '@nadri/api-client';
import { callHistoryLabel } from '@nadri/shared/calls/call-record';
import type { AttachmentUploadQueue } from '../attachments/uploads/attachment-upload-queue';
import { readMessagePage } from '../content/plain-messages';
import type { AccountPart } from '../core/account-part';
import type { AccountServices } from '../core/account-services';
import { beforeClosing } from '../core/closing';
import { guardedLocalStorage } from '../core/guarded-storage';
import { isTypingText } from '../core/page-environment';
import type { PageSignals } from '../core/page-signals';
import type { RealtimeClient } from '../core/realtime-client';
import { serverNow } from '../core/server-clock';
import { nameOfUser } from '../core/user-record';
import { waitForCryptoQuiet } from '../e2ee/crypto-activity';
import type { ProtectedChats } from '../e2ee/protected-chats';
import type { SelfGroupTransport } from '../e2ee/self-group-transport';
import type { CryptoRuntime } from '../e2ee/transport-services';
import type { PlatformAdapter } from '../platform/platform';
import { ChatEvents } from './chat-events';
import { ChatHistoryCache } from './chat-history-cache';
import type { Chats } from './chats';
import type { Composers } from './composer/composers';
import { mergeOutboxIntoMessages } from './composer/outbox/merge-outbox';
import { Writing } from './composer/writing';
import { AccountConversation } from './conversation/account-conversation';
import { BegunChanges } from './conversation/begun-changes';
import type { ConversationServices } from './conversation/conversation-services';
import { createLeaveGroup } from './group/leave-group';
import { IdleRefresh } from './idle-refresh';
import { LegacyHistory } from './legacy-history';
import { AccountChatList } from './list/account-chat-list';
import { SeenChats } from './list/seen-chats';
import { ChatMaterials } from './materials/chat-materials';
import { MessageNotifier } from './message-notifier';
import { MessageSound } from './message-sound';
import { ReadByOthers } from './read-by-others';
import { ReadReceipts } from './read-receipts';
import { ReadingPositions } from './reading-positions';
import type { SavedChats } from './saved-chats';
import { VisibleChat } from './visible-chat';

export interface ChatsSurroundings {
  readonly user: User;
  readonly services: AccountServices;
  readonly protectedChats: ProtectedChats;
  readonly platform: PlatformAdapter;
  readonly realtime: RealtimeClient;
  readonly baseUrl: string;
  readonly signals: PageSignals;
  /** For opening chats without a connection, in a browser only. */
  readonly savedChats?: SavedChats | undefined;
  readonly runtime: CryptoRuntime;
  selfGroup(): SelfGroupTransport;
  /** Brings the files of plain chats to the service. */
  readonly uploads: Pick<AttachmentUploadQueue, 'enqueue' | 'acknowledge'> & {
    cancelAll(chatId: string): void;
  };
  readonly uploadPart: PartUploader;
  /** With its community's, if the chat is a channel. */
  channelName(chatId: string): string | undefined;
  readonly channels: ConversationServices['channels'];
  readonly assertMayWrite?: ConversationServices['assertMayWrite'];
  /** Called when the plain history has been removed, so that other copies of it go, too. */
  plainHistoryPurged(): void;
}

/** Everything that belongs to the account's chats. */
export interface AccountChats extends Chats, AccountPart {
  readonly list: AccountChatList;
  readonly composers: Composers;
  conversation(chatId: string): AccountConversation;
  /** The chat whose messages the user sees at this moment; null for none. */
  setVisibleChat(chatId: string | null): void;
  isVisible(chatId: string): boolean;
  /** This device has become able to read protected chats, or to read more of them. */
  cryptoReady(): void;
  /** Resolves once nothing that the user has written in these chats waits to be sent. */
  readonly allSent: (chatIds: readonly string[]) => Promise<void>;
  /**
   * Wider than allSent: it covers all chats and also waits for the changes begun in cached
   * conversations.
   */
  readonly everythingSent: () => Promise<void>;
  readonly writeDrafts: () => Promise<void>;
  /** Reads the chats on the screen again. */
  readonly refreshShown: () => void;
}

/**
 * Order matters here. A callback may mention a later constant, as the report of legacyHistory does
 * with the list, but a part that called it while being constructed would meet a ReferenceError.
 */
export function openChats(surroundings: ChatsSurroundings): AccountChats {
  const { user, services, protectedChats, platform, realtime, baseUrl } = surroundings;
  const { runtime, selfGroup, uploads, uploadPart, signals, savedChats, channelName } = surroundings;
  const { chatsApi, messagesApi } = services;
  const userId = user.id;

  const legacyHistory = new LegacyHistory({
    userId,
    clients: [chatsApi, messagesApi],
    storage: guardedLocalStorage,
    events: window,
    purgeLegacyResources: () => platform.purgeLegacyResources(),
    report: (chatListMutationError) => list.state.setState({ chatListMutationError }),
  });
  // Without offline storage on the platform this is falsy. Later uses therefore go through an
  // optional call or leave it out of the parts.
  const readingPositions = platform.offline && new ReadingPositions(userId, platform.offline);
  const seenChats = new SeenChats(guardedLocalStorage, userId);
  const list = new AccountChatList({
    chatsApi,
    // The saved list is read only when the services work from saved data alone; otherwise the list
    // gets undefined here.
    readSaved: () => (services.savedOnly ? savedChats?.read() : undefined),
    protectedChats,
    legacyHistory,
    seenChats,
    // Asks for a single call, so a newest call that has not ended yet gives null and no older one
    // is looked for. An ended call supplies both the preview text, worded for this user, and the
    // time.
    newestCall: async (chatId) => {
      const { messages } = await messagesApi.getCalls(chatId, { limit: 1 });
      const newest = readMessagePage(messages).find(({ call }) => call?.endedAt);
      return newest?.call
        ? { lastMessagePreview: callHistoryLabel(newest.call, userId), lastMessageAt: newest.createdAt }
        : null;
    },
    now: serverNow,
  });
  const readByOthers = new ReadByOthers(guardedLocalStorage, userId);
  const receipts = new ReadReceipts({ chatsApi, list });
  const begunChanges = new BegunChanges({
    userId,
    runtime,
    realtime,
    protectedChats,
    locks: navigator.locks,
    // Uses get, not peek, because a change left from before may belong to a chat that has not been
    // opened yet.
    goOn: (change, rest) => conversations.get(change.chatId).goOn(change, rest),
  });
  const conversationServices: ConversationServices = {
    user: { id: userId, displayName: nameOfUser(user), avatarUrl: user.avatarUrl },
    baseUrl,
    chatsApi,
    messagesApi,
    protectedChats,
    list,
    channels: surroundings.channels,
    assertMayWrite: surroundings.assertMayWrite,
    legacyHistory,
    readByOthers,
    unsent: {
      // Puts the user's unsent messages among the loaded ones. Only the mode legacy_plain leaves
      // out the partner; while the mode of a chat is still unknown, the partner is passed along,
      // so that items are looked up by both.
      merge: (chatId, messages, hasMoreHistory) => {
        const isPlain = list.state.getState().chatCryptoModes[chatId] === 'legacy_plain';
        const partnerId = isPlain ? undefined : list.partnerOf(chatId);
        const items = writing.outbox.itemsOf(chatId, partnerId);
        return mergeOutboxIntoMessages(messages, items, userId, hasMoreHistory);
      },
      beginHistoryLoad: (chatId) => writing.outbox.beginHistoryLoad(chatId),
      observeAccepted: (chatId, messages) => writing.observeAccepted(chatId, messages),
      retry: (id) => writing.outbox.retry(id),
      discard: (chatId, id) => writing.outbox.discard(chatId, id),
    },
    begunChanges,
    markRead: (...receipt) => receipts.mark(...receipt),
    isConnected: () => realtime.connected,
    joinChat: (chatId) => realtime.joinChat(chatId),
    isOnline: signals.isOnline,
    noteRead: savedChats && ((chat) => void savedChats.note(chat).then(readingPositions?.save)),
    // With peek, a chat that is not in the cache is left alone instead of being opened just to be
    // refreshed.
    refreshChat: (chatId) => void conversations.peek(chatId)?.refresh(),
  };
  // The one place where conversations are made. Everything else here asks this cache, so that the
  // screen, the events and the outbox work on the same object for a chat.
  const conversations = new ChatHistoryCache(
    (chatId) => new AccountConversation(chatId, conversationServices),
    Date.now,
  );
  const writing: Writing = new Writing({
    userId,
    chatsApi,
    protectedChats,
    realtime,
    runtime,
    selfGroup,
    uploads,
    uploadPart,
    modes: list,
    storage: guardedLocalStorage,
    signals,
    locks: navigator.locks,
    // The field of a tab in the background keeps the focus within its page.
    isTyping: () => document.hasFocus() && isTypingText(),
    // Writing gets the conversation itself, while newestMessages below goes straight to the
    // service and past whatever the conversation has loaded.
    messages: (chatId) => conversations.get(chatId),
    newestMessages: async (chatId) => readMessagePage((await messagesApi.getMessages(chatId)).messages),
    channelName,
    refreshChat: conversationServices.refreshChat,
    partnerOf: (chatId) => list.partnerOf(chatId),
    assertMayWrite: surroundings.assertMayWrite,
    notePartner: (...noted) => list.notePartner(...noted),
  });
  // What a conversation shows includes outbox items through unsent.merge, so a change there has to
  // be published by all cached conversations. The check for a pending send is made for the visible
  // chat alone.
  writing.outbox.state.subscribe(() => {
    for (const conversation of conversations.values()) conversation.publish();
    if (visibleChat.id) void conversations.get(visibleChat.id).checkPendingSend();
  });
  // The outbox listener above reads this constant, which works because it runs on a later change
  // and not while subscribing.
  const visibleChat = new VisibleChat((chatId) => conversations.get(chatId));

  const sound = new MessageSound(() => platform.getNotificationSoundUrl());
  // Shared by the notifier, the events and the returned object, so that they agree on whether the
  // user sees a chat.
  const isVisible = (chatId: string) => visibleChat.isSeen(chatId);
  const notifier = new MessageNotifier({
    storage: guardedLocalStorage,
    protectedChats,
    show: (notification) => platform.showNotification(notification),
    playSound: () => sound.play(),
    isVisible,
  });
  const events = new ChatEvents({
    userId,
    realtime,
    chatsApi,
    protectedChats,
    list,
    channels: surroundings.channels,
    conversations,
    notifier,
    legacyHistory,
    readByOthers,
    isVisible,
    messageDeleted: (chatId, messageId) => writing.composers.messageDeleted(chatId, messageId),
    now: serverNow,
  });

  // Resolves when the refresh is over, so the idle refresh can wait for it as one of its steps.
  // With no visible chat it does nothing.
  const refreshVisible = async () => {
    if (visibleChat.id) await conversations.get(visibleChat.id).refresh();
  };
  const idleRefresh = new IdleRefresh({
    signals,
    quiet: (isOver) => waitForCryptoQuiet(userId, isOver),
    // Calm means connected, no error in the list, and a visible chat that neither waits for its
    // encryption nor has an error or a pending send. With no chat visible, only the connection and
    // the list count.
    isCalm: () => {
      const visible = visibleChat.id && conversations.get(visibleChat.id).state.getState();
      const isWaiting =
        visible &&
        (visible.cryptoMode === 'e2ee_enrolling' ||
          visible.messagesError ||
          visible.backgroundHistoryError ||
          visible.pendingSendActive);
      return realtime.connected && !isWaiting && !list.state.getState().chatListError;
    },
    steps: [
      async () => legacyHistory.resume(),
      () => receipts.resend(),
      () => list.refresh(),
      refreshVisible,
      async () => conversations.tidy(),
    ],
  });

  // The list drops its own traces of the plain history before the surroundings are told to remove
  // their copies.
  legacyHistory.onPurged(() => {
    list.forgetPlainHistory();
    surroundings.plainHistoryPurged();
  });
  // Compares references, so each reaction runs only when its part of the state was replaced.
  // Conversations follow only a change of modes; the early return spares them the far more general
  // updates of the list.
  list.state.subscribe(({ chatCryptoModes, chats, changes }, before) => {
    if (chats !== before.chats || changes !== before.changes) writing.unconfirmed.chatsChanged();
    if (chats !== before.chats) writing.composers.chatsListed();
    if (chatCryptoModes === before.chatCryptoModes) return;
    for (const conversation of conversations.values()) conversation.followMode();
  });
  // Runs for every removal, announced or not: the cached conversation and the saved copy go at
  // once. Uploads and the outbox are touched only after the check below.
  list.onRemoved((chatId, isAnnounced) => {
    conversations.delete(chatId);
    savedChats?.forgetChat(chatId);
    // A service may deny for a while what it has, and what is unsent is nowhere else.
    if (!isAnnounced) return;
    uploads.cancelAll(chatId);
    // Nobody waits for this removal, so a failure is caught and logged here; it would otherwise
    // end as an unhandled rejection.
    writing.outbox
      .removeChat(chatId)
      .catch((error) => console.warn('[chats] unsent messages of a removed chat stay stored', error));
  });

  // The order in which the parts start; they stop in the opposite one. A part that is built above
  // but missing here would never be started.
  const parts: AccountPart[] = [
    ...(savedChats ? [savedChats] : []),
    ...(readingPositions ? [readingPositions] : []),
    legacyHistory,
    events,
    receipts,
    writing,
    begunChanges,
    sound,
    visibleChat,
    idleRefresh,
  ];
  // Waits for the outbox of the given chats and for changes under way in their conversations. A
  // chat that is not cached yields undefined, which Promise.all takes as done.
  const allSent = async (chatIds: readonly string[]) => {
    const changes = chatIds.map((chatId) => conversations.peek(chatId)?.allDone);
    await Promise.all([writing.allSent(chatIds), ...changes]);
  };
  // Reads the cache at the moment of the call, so conversations opened afterwards are not waited
  // for.
  const allDone = () => Promise.all([...conversations.values()].map((each) => each.allDone));
  const refreshShown = () => {
    // A dialog may lie over the open chat, which then doesn't count as visible.
    for (const conversation of conversations.values()) if (conversation.isShown) void conversation.refresh();
  };
  return {
    list,
    readingPositions,
    conversation: (chatId) => conversations.get(chatId),
    composer: (target) => writing.composers.composer(target),
    composers: writing.composers,
    unconfirmed: writing.unconfirmed,
    outbox: writing.outbox,
    drafts: writing.drafts,
    // Makes a new object at each call; it is the caller's to keep.
    materials: (chatId) =>
      new ChatMaterials(chatId, {
        chatsApi,
        protectedChats,
        cryptoMode: (id) => list.cryptoMode(id),
        // Listens in two places: the loaded messages of the conversation, and the list's note of a
        // change in this chat. The listener may thus be called twice for one event. The returned
        // function ends both subscriptions.
        onChange(id, listener) {
          const unsubscribes = [
            conversations.get(id).state.subscribe(({ messages }, before) => {
              if (messages !== before.messages) listener();
            }),
            // Also noted when the connection is back.
            list.state.subscribe(({ changes }, before) => {
              if (changes[id] !== before.changes[id]) listener();
            }),
          ];
          return () => {
            for (const unsubscribe of unsubscribes) unsubscribe();
          };
        },
      }),
    leaveGroup: createLeaveGroup({ chatsApi, list, protectedChats, allSent }),
    allSent,
    async everythingSent() {
      await Promise.all([writing.everythingSent(), allDone()]);
    },
    writeDrafts: () => writing.drafts.write(),
    setVisibleChat: (chatId) => visibleChat.set(chatId),
    isVisible,
    // The list is told to check plain chats again before its refresh begins. The refresh is not
    // awaited, so the shown conversations are read again at the same time.
    cryptoReady() {
      list.checkPlainAgain();
      void list.refresh();
      refreshShown();
    },
    refreshShown,
    // The hook for closing comes first in the array and is therefore removed last, after all parts
    // have stopped. Until then, closing still waits for changes under way.
    start() {
      // Whoever closes the application right after a click believes that it is done.
      const stops = [beforeClosing(allDone), ...parts.map((part) => part.start())];
      // Otherwise the connection to the service begins with it.
      if (services.savedOnly) void list.refresh();
      return () => {
        for (const stop of stops.reverse()) stop();
      };
    },
    // The first two calls are made before anything is awaited, so begun changes already know of
    // the sign-out while writing is still clearing its data.
    async forget() {
      readByOthers.forget();
      begunChanges.signedOut();
      await writing.forget();
    },
  };
}
