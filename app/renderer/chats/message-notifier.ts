import type { CallRecord } from '@nadri/api-client';
import { notificationBodyText } from '@nadri/shared/chat/message-content';
import type { DesktopNotificationPayload } from '../../src/bridge/types';
import type { Message } from '../content/message';
import { areMessagePreviewsShown } from '../core/notification-settings';
import type { MentionEvent } from '../core/realtime-events';
import type { ProtectedChats } from '../e2ee/protected-chats';

const HIDDEN_BODY = 'Новое сообщение';
const PICTURE_TYPES = new Set(['image/jpeg', 'image/png', 'image/webp', 'image/gif']);
/** Of those that came while earlier ones were being read, only the newest are announced. */
const MAX_WAITING = 10;
const MOST_TRIES = 3;
const TRY_AGAIN_MS = 10_000;

export interface MessageNotifierServices {
  readonly storage: Pick<Storage, 'getItem'>;
  readonly protectedChats: Pick<ProtectedChats, 'notification'>;
  show(notification: DesktopNotificationPayload): Promise<unknown>;
  playSound(): void;
  isVisible(chatId: string): boolean;
}

interface WaitingEvent {
  readonly chatId: string;
  readonly sequence: number;
  /** How often it could not be read. */
  failures?: number;
}

/** Notifies the user of what came while its chat was not on screen. The caller decides what is worth a notification. */
export class MessageNotifier {
  private waiting: readonly WaitingEvent[] = [];
  private isReading = false;
  /** Events that could not be read, each with the timer of its next try. */
  private readonly failed = new Map<WaitingEvent, ReturnType<typeof setTimeout>>();

  constructor(private readonly services: MessageNotifierServices) {}

  private get isTextShown(): boolean {
    try {
      return areMessagePreviewsShown(this.services.storage);
    } catch {
      return false;
    }
  }

  private show(notification: DesktopNotificationPayload): void {
    try {
      this.services.playSound();
    } catch (error) {
      console.warn('[notifications] the sound could not be played', error);
    }
    this.services.show(notification).catch((error) => {
      console.warn('[notifications] a notification could not be shown', error);
    });
  }

  message(chatId: string, chatTitle: string | undefined, message: Message): void {
    const { id, senderDisplayName, text, attachments = [] } = message;
    const isPicture = attachments.some(
      ({ displayMode, mimeType }) => displayMode === 'media' && PICTURE_TYPES.has(mimeType.toLowerCase()),
    );
    const kind = isPicture ? 'image' : attachments.length > 0 ? 'file' : 'message';
    this.show({
      eventId: id,
      chatId,
      title: senderDisplayName || chatTitle || 'Nadri',
      body: this.isTextShown ? notificationBodyText(text, attachments) : HIDDEN_BODY,
      kind,
    });
  }

  missedCall({ id, chatId }: CallRecord, chatTitle: string | undefined): void {
    this.show({
      eventId: `call:${id}:missed`,
      chatId,
      title: chatTitle || 'Nadri',
      body: 'Пропущенный аудиозвонок',
      kind: 'call',
    });
  }

  mention({ messageId, chatId, senderDisplayName, communityName, channelName, text }: MentionEvent): void {
    const sender = senderDisplayName || 'Пользователь Nadri';
    this.show({
      eventId: messageId,
      chatId,
      title: communityName
        ? `${communityName} · #${channelName || 'канал'} · ${sender}`
        : `${sender} упоминает вас`,
      body: this.isTextShown ? notificationBodyText(text) : HIDDEN_BODY,
      kind: 'message',
    });
  }

  /** A protected chat's new event: whether it is worth a notification is known only once it has been read. */
  protectedEvent(event: WaitingEvent): void {
    this.waiting = [...this.waiting, event];
    if (this.waiting.length > MAX_WAITING) this.remove(this.mostDispensable());
    if (!this.isReading) void this.readWaiting();
  }

  private remove(event: WaitingEvent): void {
    this.waiting = this.waiting.filter((one) => one !== event);
  }

  /** The oldest event of the busiest chat, which may be muted: friends who write less are announced all the same. */
  private mostDispensable(): WaitingEvent {
    // The first one is being read.
    const events = this.waiting.slice(1);
    const countOf = (chatId: string) => events.filter((event) => event.chatId === chatId).length;
    return events.toSorted((one, other) => countOf(other.chatId) - countOf(one.chatId))[0]!;
  }

  /** The user has read the chat, here or elsewhere: what could not be announced in time is no longer new. */
  chatRead(chatId: string): void {
    this.drop((event) => event.chatId === chatId && event.failures !== undefined);
  }

  /** Drops the notifications that have not been shown yet. */
  clear(): void {
    this.drop(() => true);
  }

  private drop(isMeant: (event: WaitingEvent) => boolean): void {
    this.waiting = this.waiting.filter((event) => !isMeant(event));
    for (const [event, timer] of this.failed) {
      if (!isMeant(event)) continue;
      clearTimeout(timer);
      this.failed.delete(event);
    }
  }

  private async readWaiting(): Promise<void> {
    this.isReading = true;
    for (let event = this.waiting[0]; event; event = this.waiting[0]) {
      try {
        await this.readEvent(event);
      } catch {
        // An answer may have been lost; meanwhile the others are announced.
        if (this.waiting.includes(event)) this.tryLater(event);
      }
      this.remove(event);
    }
    this.isReading = false;
  }

  private tryLater(event: WaitingEvent): void {
    event.failures = (event.failures ?? 0) + 1;
    if (event.failures === MOST_TRIES) return;
    const timer = setTimeout(() => {
      this.failed.delete(event);
      this.protectedEvent(event);
    }, TRY_AGAIN_MS);
    this.failed.set(event, timer);
  }

  private async readEvent(event: WaitingEvent): Promise<void> {
    const { protectedChats, isVisible } = this.services;
    const { chatId, sequence } = event;
    if (isVisible(chatId)) return;
    const notification = await protectedChats.notification(chatId, sequence, this.isTextShown);
    // Taken away meanwhile: the account is no longer signed in, or newer ones have displaced it.
    if (notification && this.waiting.includes(event) && !isVisible(chatId)) this.show(notification);
  }
}
