/*
 * Takes notification targets from the intents one at a time and leads the user to the settings, a
 * call or a chat. follow queues each target behind the last, open picks the way by kind, and the
 * outcome decides whether the target is completed or released for another attempt. A call clicked
 * without a connection waits until the realtime client is ready. The jump to the message runs on
 * after the chat is open and does not hold up the queue. The function that start returns ends it
 * all and releases a waiting call.
 */
import type { ChatsClient } from '@nadri/api-client';
import type { Conversation } from '../../chats/conversation/conversation';
import type { AccountChats } from '../../chats/open-chats';
import type { AccountPart } from '../../core/account-part';
import { isTypingText } from '../../core/page-environment';
import type { RealtimeClient } from '../../core/realtime-client';
import { subscribeRealtime } from '../../core/realtime-subscription';
import { within } from '../../core/time-limit';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import type { Relationships } from '../../people/relationships';
import type { PushNavigationTarget } from '../../platform/browser/push/resolve-intent';
import type { WebPushController } from '../../platform/browser/push/web-push-controller';
import type { Links } from '../links';
import type { Navigation } from '../window/navigation';

/** Where a notified message can be: it was new a while ago. */
const RECENT_MESSAGES = 200;
/**
 * For the look at an unclicked chat; past it the chat is treated as unread.
 */
const LOOK_LIMIT_MS = 3_000;
/** Without an answer the next click is followed all the same, here or in another tab. */
const OPENING_LIMIT_MS = 5_000;

interface PushNavigationServices {
  readonly userId: string;
  readonly webPush: Pick<WebPushController, 'intents' | 'trace' | 'enterAccount'>;
  readonly realtime: Pick<RealtimeClient, 'on' | 'off' | 'connected' | 'resumeCall'>;
  readonly protectedChats: Pick<ProtectedChats, 'recentHistory'>;
  readonly chats: Pick<AccountChats, 'conversation' | 'list'>;
  readonly chatsApi: Pick<ChatsClient, 'getChat'>;
  readonly relationships: Pick<Relationships, 'refresh'>;
  readonly links: Pick<Links, 'openNotifiedChat'>;
  readonly navigation: Pick<Navigation, 'state' | 'openSettings' | 'awaitPush' | 'beginLookup'>;
}

/** Opens what a clicked notification is about. */
export class PushNavigation implements AccountPart {
  constructor(private readonly services: PushNavigationServices) {}

  start(): () => void {
    const { userId, webPush, realtime, navigation } = this.services;
    const { intents } = webPush;
    let isOver = false;
    let waitingCall: PushNavigationTarget | null = null;
    // Tail of the queue; it never rejects, or later targets would be skipped.
    let last = Promise.resolve();
    // One after another: the user ends up at the newest.
    const follow = (target: PushNavigationTarget): Promise<void> => {
      const followed = last.then(async () => {
        if (target.kind === 'call' && !isOver && !realtime.connected) {
          // Neither completed nor released yet: realtime:ready sends it through follow again.
          waitingCall = target;
          return;
        }
        const isDone = !isOver && (await this.open(target).catch(() => false));
        // Checked again, since the stop may have come during the opening; an error in it counts as
        // not done.
        if (!isDone || isOver) {
          intents.releaseTarget(target);
          return;
        }
        webPush.trace.recordTrace(target, 'TARGET_CONSUMED');
        await intents.completeTarget(target);
      });
      // The queue goes on after 5 s or an error, so a target that hangs cannot block the next.
      last = within(OPENING_LIMIT_MS, followed).catch(() => {});
      return last;
    };
    const stops = [
      subscribeRealtime(realtime, {
        'realtime:ready': () => {
          const call = waitingCall;
          // Cleared first, so that a stop does not release a target that follow already handles.
          waitingCall = null;
          if (call) void follow(call);
        },
      }),
    ];
    const begin = async () => {
      await webPush.enterAccount(userId);
      // The stops may have run during the wait, and a listener added now would never be removed.
      if (isOver) return;
      // Listening begins before the earlier target is taken, with no await between, so no click
      // falls through the gap.
      stops.push(intents.onTarget(follow));
      const earlier = intents.consumeTarget();
      if (earlier) await follow(earlier);
      await intents.notifyBootstrapReady(navigation.state.getState().selectedChatId);
    };
    navigation.awaitPush(true);
    // In finally, so that a failed start does not leave navigation waiting for a push.
    void begin().finally(() => {
      if (!isOver) navigation.awaitPush(false);
    });
    return () => {
      isOver = true;
      if (waitingCall) intents.releaseTarget(waitingCall);
      for (const stop of stops) stop();
    };
  }

  /** Returns false when another attempt may have more success. */
  private async open(target: PushNavigationTarget): Promise<boolean> {
    const { realtime, navigation } = this.services;
    const { kind, chatId, callId, intentSource } = target;
    if (intentSource === 'UNIQUE_PENDING_WITHOUT_CLICK') return this.openUnclicked(target);
    if (kind === 'settings') {
      navigation.openSettings('notifications');
      return true;
    }
    if (kind === 'call' && callId) {
      // Begun before the request, so that a move by the user during it is noticed.
      const isWanted = navigation.beginLookup();
      const call = await realtime.resumeCall(callId).catch(() => null);
      // A failed request gives null, and the target's own chat stands in.
      const callChatId = call?.chatId ?? chatId;
      // An active call needs no chat opened here. For an ended one the new target carries no
      // message, so no jump follows.
      if (!call?.active && callChatId && isWanted())
        await this.openChat({ kind: 'chat', chatId: callChatId });
      // Counts as done even when the user has moved on, so the target is completed, not released.
      return true;
    }
    return this.openChat(target);
  }

  /** The user may have come back for something else: the rest of a text would go on in the other chat. */
  private async openUnclicked(target: PushNavigationTarget): Promise<boolean> {
    const { navigation, chatsApi } = this.services;
    const selected = () => navigation.state.getState().selectedChatId;
    const before = selected();
    // Asked before the request and handed on to the opening, since typing may begin or the
    // selection change meanwhile.
    const isIdle = () => !isTypingText() && selected() === before;
    if (!target.chatId || !isIdle()) return false;
    const found = await within(LOOK_LIMIT_MS, chatsApi.getChat(target.chatId)).catch(() => null);
    // Elsewhere, while this page heard of nothing.
    const isRead = found?.chat.unreadCount === 0;
    // Read means done without opening. Without an answer the count is unknown, and it goes on to
    // open the chat.
    return isRead || this.openChat(target, isIdle);
  }

  private async openChat(target: PushNavigationTarget, mayOpen?: () => boolean): Promise<boolean> {
    const { webPush, chats, relationships, links } = this.services;
    const { chatId } = target;
    if (!chatId) return true;
    webPush.trace.recordTrace(target, 'HISTORY_SNAPSHOT', { reason: 'BEFORE_PUSH_NAVIGATION' });
    webPush.trace.recordTrace(target, 'NAVIGATION_STARTED');
    if (!(await links.openNotifiedChat(chatId, mayOpen))) return false;
    webPush.trace.recordTrace(target, 'HISTORY_SNAPSHOT', { reason: 'AFTER_PUSH_NAVIGATION' });
    const partnerId = target.notificationType === 'chat-message' && chats.list.find(chatId)?.directUserId;
    if (partnerId) {
      void relationships.refresh(partnerId).then(() => webPush.trace.recordTrace(target, 'CONTACT_READY'));
    }
    // The click has been followed, however long the messages take.
    void this.jumpToMessage(chatId, target);
    return true;
  }

  private async jumpToMessage(chatId: string, target: PushNavigationTarget): Promise<void> {
    const { webPush, chats } = this.services;
    const messageId = target.messageId ?? (await this.findProtected(chatId, target.sequence));
    if (!messageId) return;
    const conversation = chats.conversation(chatId);
    const isFound = await conversation.jumpTo(messageId);
    if (isFound) this.traceJump(target, conversation);
    const reason = isFound ? undefined : 'TARGET_UNAVAILABLE_CHAT_OPEN';
    webPush.trace.recordTrace(target, 'MESSAGE_NAVIGATION_APPLIED', { reason });
  }

  /** The list scrolls once the message is drawn. */
  private traceJump(target: PushNavigationTarget, { state }: Conversation): void {
    const unsubscribe = state.subscribe(({ jumpTargetMessageId, highlightedMessageId }) => {
      // A jump is still under way while a target id is set. Once it is empty, the highlight tells
      // whether the message was there.
      if (jumpTargetMessageId) return;
      unsubscribe();
      const actionResult = highlightedMessageId ? 'ELEMENT_PRESENT' : 'ELEMENT_MISSING';
      this.services.webPush.trace.recordTrace(target, 'MESSAGE_JUMP_COMPLETED', { actionResult });
    });
  }

  /** The service knows a protected message by its place only. */
  private async findProtected(chatId: string, sequence: number | undefined): Promise<string | undefined> {
    if (!sequence) return undefined;
    // A failed read gives an empty list: the chat stays open without a jump.
    const messages = await this.services.protectedChats
      .recentHistory(chatId, RECENT_MESSAGES)
      .catch(() => []);
    // A deleted message is no place to jump to, even if its sequence fits.
    return messages.find((message) => message.sequence === sequence && !message.deletedAt)?.messageId;
  }
}
