import type { ChatCryptoMode, ChatsClient } from '@nadri/api-client';
import { type CallRecord, callHistoryLabel, isMissedIncomingCall } from '@nadri/shared/calls/call-record';
import { messagePreviewText } from '@nadri/shared/chat/message-content';
import type { HistoryMessage } from '@nadri/shared/e2ee/history-types';
import type { Message } from '../content/message';
import { readMentions } from '../content/peer-records';
import { callMessage, readPlainMessage } from '../content/plain-messages';
import type { AccountPart } from '../core/account-part';
import type { RealtimeClient } from '../core/realtime-client';
import type {
  MentionEvent,
  MessageUpdatedEvent,
  NewMessageEvent,
  RealtimeEvents,
} from '../core/realtime-events';
import { subscribeRealtime } from '../core/realtime-subscription';
import { SingleRun, SingleRuns } from '../core/single-run';
import type { ProtectedChats } from '../e2ee/protected-chats';
import { isCryptoNetworkError } from '../e2ee/transport-errors';
import type { AccountConversation } from './conversation/account-conversation';
import type { AccountChatList } from './list/account-chat-list';
import { isChatMuted } from './list/muting';
import type { MessageNotifier } from './message-notifier';
import type { ReadByOthers } from './read-by-others';

const MAX_REMEMBERED = 2_000;
/** After a weekend there may be news in all chats, each with a notification and a sound. */
const MOST_MISSED = 5;
/** Each costs a request, and what is new stands on top. */
const MOST_ASKED = 20;
/** By the user in one chat during an outage. */
const MOST_WRITTEN = 50;
const TRY_AGAIN_MS = 30_000;
/** A chat that can't be read by then may fail for ever. */
const GIVE_UP_MS = 10 * 60_000;

/** Remembers ids that were dealt with; the oldest are forgotten. */
class SeenIds {
  private readonly ids = new Set<string>();

  /** False when the id was there already. */
  add(id: string): boolean {
    if (this.ids.has(id)) return false;
    this.ids.add(id);
    for (const oldest of this.ids) {
      if (this.ids.size <= MAX_REMEMBERED) break;
      this.ids.delete(oldest);
    }
    return true;
  }
}

export interface ChatEventsServices {
  readonly userId: string;
  readonly realtime: Pick<RealtimeClient, 'on' | 'off' | 'connected' | 'joinChat'>;
  readonly chatsApi: Pick<ChatsClient, 'getReactions'>;
  readonly protectedChats: Pick<ProtectedChats, 'latestMessage' | 'recentHistory'>;
  readonly list: AccountChatList;
  /** The chats of communities, which are in no list. */
  readonly channels: { refresh(chatId: string): Promise<unknown> };
  readonly conversations: {
    peek(chatId: string): AccountConversation | undefined;
    values(): AccountConversation[];
  };
  readonly notifier: MessageNotifier;
  readonly legacyHistory: { readonly purged: boolean };
  readonly readByOthers: Pick<ReadByOthers, 'raise'>;
  isVisible(chatId: string): boolean;
  /** A reply to the message may be in preparation. */
  messageDeleted(chatId: string, messageId: string): void;
  /** By the service's clock. */
  now(): number;
}

/** The one listener of the account's chats: applies the service's events to the list and the conversations. */
export class ChatEvents implements AccountPart {
  private readonly seenMessages = new SeenIds();
  private readonly seenCalls = new SeenIds();
  private readonly seenMentions = new SeenIds();
  /** By chat, so that a busy one displaces nothing of the others. */
  private readonly seenProtected = new Map<string, SeenIds>();
  private readonly reactionRequests = new Map<string, number>();
  private readonly previews = new SingleRuns();
  private readonly joined = new Set<string>();
  /** When the connection began: of what came later, events have told, or it was missed. */
  private heardSince = '';
  /** Until what came without a connection has been announced. */
  private missed: { readonly since: string; announced: number } | null = null;
  private readonly announcing = new SingleRun(() => this.announceMissed());
  /** On the monotonic clock. */
  private connectedAt = 0;
  private tryingAgain: ReturnType<typeof setInterval> | undefined;

  constructor(private readonly services: ChatEventsServices) {}

  start(): () => void {
    const { realtime, list, conversations, notifier } = this.services;
    const plain =
      <Event extends { chatId: string }>(apply: (event: Event) => void) =>
      (event: Event) => {
        const mode = list.state.getState().chatCryptoModes[event.chatId];
        if (mode) this.applyPlain(mode, event, apply);
        else void this.applyOnceKnown(event, apply);
      };
    const refreshReactions = plain((event: RealtimeEvents['reaction:added']) => {
      void this.refreshReactions(event.chatId, event.messageId);
    });
    const unsubscribe = subscribeRealtime(realtime, {
      'message:new': plain((event) => this.newMessage(event)),
      'message:updated': plain((event) => this.updated(event)),
      'message:deleted': plain(({ chatId, messageId }) => {
        conversations.peek(chatId)?.plain?.deleted(messageId);
        this.services.messageDeleted(chatId, messageId);
        void list.refresh();
      }),
      'reaction:added': refreshReactions,
      'reaction:removed': refreshReactions,
      'message:pinned': plain(({ chatId }) => void conversations.peek(chatId)?.readPins()),
      'message:unpinned': plain(({ chatId, messageId }) =>
        conversations.peek(chatId)?.plain?.unpinned(messageId),
      ),
      'message:delivered': ({ chatId, messageIds }) =>
        conversations.peek(chatId)?.plain?.delivered(messageIds),
      'chat:read': ({ chatId, userId, lastReadAt }) => {
        if (userId === this.services.userId) {
          list.setRead(chatId);
          notifier.chatRead(chatId);
          return;
        }
        if (list.state.getState().chatCryptoModes[chatId] !== 'legacy_plain')
          this.services.readByOthers.raise(chatId, lastReadAt);
        conversations.peek(chatId)?.history.readByOther(lastReadAt);
      },
      'call:history_updated': (call) => this.call(call),
      'mention:new': plain((event) => this.mention(event)),
      'mls:event': ({ chatId, sequence }) => this.protectedEvent(chatId, sequence),
      'chat:updated': ({ chatId }) => {
        list.noteChange(chatId);
        // A protected message causes this event as well as its own.
        void list.refresh().then(conversations.peek(chatId)?.refreshLater());
      },
      'chat:removed': ({ chatId }) => {
        list.remove(chatId);
        void list.refresh();
      },
      'presence:user_offline': ({ userId }) => {
        // The list has the time when they were last online.
        if (list.state.getState().chats.some(({ directUserId }) => directUserId === userId)) {
          void list.refresh();
        }
      },
      disconnect: () => {
        // The clock may have been set right since.
        const [since = ''] = [this.heardSince, this.now()].sort();
        this.missed ??= { since, announced: 0 };
        clearInterval(this.tryingAgain);
        for (const conversation of conversations.values()) conversation.history.connectionLost();
      },
      'realtime:ready': () => this.connected(),
    });
    this.heardSince = this.now();
    this.joined.clear();
    this.joinListedChats();
    const stopJoining = list.state.subscribe((state, before) => {
      if (state.chats !== before.chats) this.joinListedChats();
    });
    if (realtime.connected) this.connected();
    return () => {
      unsubscribe();
      stopJoining();
      clearInterval(this.tryingAgain);
      notifier.clear();
      for (const conversation of conversations.values()) conversation.history.connectionLost();
    };
  }

  /** Events that were missed without a connection are not repeated. */
  private connected(): void {
    const { list, conversations } = this.services;
    this.connectedAt = performance.now();
    this.heardSince = this.now();
    this.joinListedChats();
    clearInterval(this.tryingAgain);
    // A hidden window would not try again before the next event.
    this.tryingAgain = setInterval(() => void this.catchUp(), TRY_AGAIN_MS);
    void this.catchUp();
    for (const conversation of conversations.values()) {
      if (!conversation.isShown) continue;
      list.noteChange(conversation.chatId);
      void conversation.join();
      void conversation.refresh();
      void conversation.readPins();
    }
  }

  private async catchUp(): Promise<void> {
    const { list } = this.services;
    const isRead = list.noteMissedEvents();
    void list.refresh();
    await isRead;
    await this.announcing.run();
    if (!this.missed) clearInterval(this.tryingAgain);
  }

  private now(): string {
    return new Date(this.services.now()).toISOString();
  }

  /** The newest message of the first chats in which something has been written since the connection was lost. */
  private async announceMissed(): Promise<void> {
    const { realtime, list, notifier, isVisible } = this.services;
    const { missed } = this;
    // If the connection is lost again, the next one announces all of it.
    if (!missed || !realtime.connected) return;
    this.missed = null;
    const { chats, chatCryptoModes } = list.state.getState();
    let isCutOff = false;
    const unread = chats.filter((chat) => chat.unreadCount > 0 && !isChatMuted(chat));
    for (const { id } of unread.slice(0, MOST_ASKED)) {
      if (missed.announced === MOST_MISSED) return;
      // Others take a while to be read, and the user may read this one meanwhile, here or elsewhere.
      const isUnread = () => !!list.find(id)?.unreadCount && !isVisible(id);
      if (chatCryptoModes[id] === 'legacy_plain' || !isUnread()) continue;
      const newest = await this.newestOfOthers(id).catch((error) => {
        isCutOff ||= isCryptoNetworkError(error);
        return null;
      });
      // A missed call counts as unread, too.
      if (!newest?.sequence || newest.createdAt <= missed.since || !isUnread()) continue;
      if (!this.hear(id, newest.sequence)) continue;
      notifier.protectedEvent({ chatId: id, sequence: newest.sequence });
      missed.announced += 1;
    }
    // The connection was lost again, or is still bad, and with it perhaps some of the messages.
    if (this.missed || (isCutOff && performance.now() - this.connectedAt < GIVE_UP_MS)) this.missed = missed;
  }

  /** What the user wrote without a connection may have gone out since, and then stands below it. */
  private async newestOfOthers(chatId: string): Promise<HistoryMessage | null | undefined> {
    const { userId, protectedChats } = this.services;
    const newest = await protectedChats.latestMessage(chatId);
    if (newest?.senderUserId !== userId) return newest;
    const recent = await protectedChats.recentHistory(chatId, MOST_WRITTEN);
    return recent.findLast(({ senderUserId, deletedAt }) => senderUserId !== userId && !deletedAt);
  }

  /** A protected chat ignores events that are not encrypted. */
  private applyPlain<Event>(mode: ChatCryptoMode, event: Event, apply: (event: Event) => void): void {
    if (mode === 'legacy_plain' && !this.services.legacyHistory.purged) apply(event);
  }

  /** For chats that are not in the list: one that has just begun, or a channel of a community. */
  private async applyOnceKnown<Event extends { chatId: string }>(
    event: Event,
    apply: (event: Event) => void,
  ): Promise<void> {
    const { list } = this.services;
    try {
      // Asking the service for each message of a busy channel would keep others waiting, and fail when it is busy.
      if (await list.isPlainHere(event.chatId)) this.applyPlain('legacy_plain', event, apply);
    } catch {
      void list.refresh();
    }
  }

  /** Those that could not be joined before are tried again. */
  private joinListedChats(): void {
    const { joined } = this;
    const { realtime, list } = this.services;
    const ids = new Set(list.state.getState().chats.map(({ id }) => id));
    for (const id of joined) if (!ids.has(id)) joined.delete(id);
    for (const id of ids) {
      if (joined.has(id)) continue;
      joined.add(id);
      realtime.joinChat(id).catch((error) => {
        joined.delete(id);
        console.warn(`[realtime] failed to join chat ${id}`, error);
      });
    }
  }

  // Plain chats

  private newMessage(event: NewMessageEvent): void {
    const { userId, list, conversations, notifier, isVisible } = this.services;
    const { chatId, messageId, communityId } = event;
    const message = readPlainMessage(
      { ...event, createdAt: event.createdAt ?? new Date().toISOString(), isDeleted: false },
      messageId,
    );
    const conversation = conversations.peek(chatId);
    if (!message || !this.seenMessages.add(messageId)) return;
    const wasShown = !!conversation?.find(messageId);
    conversation?.plain?.receive(message);
    // It came with a page of the history before, so the list may have counted it already.
    if (wasShown && message.senderId !== userId) {
      void list.refresh();
      return;
    }

    const isUnread = message.senderId !== userId && !isVisible(chatId);
    const preview = messagePreviewText(message.text, message.attachments);
    // Chats of communities are in no list.
    const isListed = list.noteLatest(chatId, { preview, at: message.createdAt, isUnread });
    if (!isListed && !communityId) void list.refresh();
    const chat = list.find(chatId);
    const isMentioned = message.mentions?.some((one) => one.type === 'all' || one.userId === userId);
    if (isUnread && !communityId && !isMentioned && !(chat && isChatMuted(chat))) {
      notifier.message(chatId, chat?.title, message);
    }
  }

  private updated({ chatId, messageId, ...event }: MessageUpdatedEvent): void {
    const { conversations, list } = this.services;
    const fields: Partial<Message> = {
      text: typeof event.text === 'string' ? event.text : null,
      contentFormat: event.contentFormat === 'markdown' ? 'markdown' : 'plain',
      linkPreviewDisabled: event.linkPreviewDisabled === true,
      editedAt: typeof event.editedAt === 'string' ? event.editedAt : null,
      mentions: readMentions(event.mentions),
      isEdited: true,
    };
    conversations.peek(chatId)?.plain?.edited(messageId, fields);
    void list.refresh();
  }

  /** Only the result of the newest request counts. */
  private async refreshReactions(chatId: string, messageId: string): Promise<void> {
    const { conversations, chatsApi } = this.services;
    if (!conversations.peek(chatId)?.find(messageId)) return;
    const request = (this.reactionRequests.get(messageId) ?? 0) + 1;
    this.reactionRequests.set(messageId, request);
    const answer = await chatsApi.getReactions(chatId, messageId).catch(() => null);
    if (this.reactionRequests.get(messageId) !== request) return;
    this.reactionRequests.delete(messageId);
    if (answer) conversations.peek(chatId)?.plain?.edited(messageId, { reactions: answer.reactions });
  }

  private mention(event: MentionEvent): void {
    const { userId, list, notifier, isVisible } = this.services;
    const { messageId, chatId, senderId, communityName } = event;
    if (senderId === userId || !this.seenMentions.add(messageId) || isVisible(chatId)) return;
    const chat = list.find(chatId);
    // A mention in a community causes a notification even when its chat is muted.
    if (!communityName && chat && isChatMuted(chat)) return;
    notifier.mention(event);
  }

  // Calls

  private call(call: CallRecord): void {
    const { userId, list, conversations, notifier, isVisible } = this.services;
    const { id, chatId, startedAt, endedAt } = call;
    const isUnread = isMissedIncomingCall(call, userId) && !isVisible(chatId);
    const preview = callHistoryLabel(call, userId);
    if (endedAt) conversations.peek(chatId)?.history.receiveCall(callMessage(call));
    if (!this.seenCalls.add(id)) return;
    const isListed = list.noteLatest(chatId, { preview, at: startedAt, isUnread });
    // Its caller may have written meanwhile: only the service knows how much is unread.
    if (!isListed || isUnread) void list.refresh();
    list.noteCall(chatId, { lastMessagePreview: preview, lastMessageAt: startedAt });
    if (isUnread) notifier.missedCall(call, list.find(chatId)?.title);
  }

  // Protected chats

  private protectedEvent(chatId: string, sequence: number): void {
    if (!Number.isSafeInteger(sequence) || sequence < 1) return;
    const { list, channels, conversations, notifier, isVisible } = this.services;
    const conversation = conversations.peek(chatId);
    const reading = conversation?.isShown
      ? conversation.refresh()
      : this.previews.of(chatId, () => this.readPreview(chatId)).run();
    const isNew = this.hear(chatId, sequence);
    if (isVisible(chatId)) {
      // Its user may leave before the message is on screen.
      void reading.then(() => {
        if (!isVisible(chatId)) void (list.find(chatId) ? list.refresh() : channels.refresh(chatId));
      });
      return;
    }
    // How many are unread is known to the service alone.
    void list.refresh();
    if (isNew) notifier.protectedEvent({ chatId, sequence });
  }

  /** False when it was told of already. */
  private hear(chatId: string, sequence: number): boolean {
    const seen = this.seenProtected.get(chatId) ?? new SeenIds();
    this.seenProtected.set(chatId, seen);
    return seen.add(String(sequence));
  }

  private async readPreview(chatId: string): Promise<void> {
    const { list, protectedChats } = this.services;
    const message = await protectedChats.latestMessage(chatId).catch(() => undefined);
    if (message === undefined) return;
    list.noteNewest(chatId, message);
    // The chat's materials may be open although its messages are not.
    list.noteChange(chatId);
  }
}
