/*
 * Turns chat messages, calls and device requests into push messages for browsers. The notifying
 * methods pick registrations through `#inBackground`, which leaves out browsers that have the
 * matter in the foreground, then build a notice and pass it to `#push`. That waits for the
 * transaction and starts `#send`, which adds ids and times, serializes the message and calls the
 * sender. A failed delivery ends in `#send`: it invalidates the registration or logs a warning,
 * and the code that caused the event doesn't learn of it. `test` calls `#send` directly, because
 * its caller wants the outcome.
 */
import { randomUUID } from 'node:crypto';
import { notificationBodyText } from '@nadri/shared/chat/message-content';
import type { PushMessage } from '@nadri/shared/push/push-message';
import type { ChatDirectory, ChatRow } from '../chats/chat-directory';
import type { Audience } from '../chats/mentions';
import type { MessageRow } from '../chats/message-store';
import type { MessageViews } from '../chats/message-views';
import type { Timeline } from '../chats/timeline';
import type { Database } from '../core/database';
import { type Clock, DAY, isoTime, MINUTE, SECOND } from '../core/time';
import type { InstallationActivities } from './installation-activities';
import type { PushPreference, PushRegistration, PushRegistrations } from './push-registrations';
import type { PushSender } from './push-sender';

const MESSAGE_LIFETIME = 7 * DAY;
/**
 * Short, since a ringing notification is of no use after the call. The missed call that follows
 * lives as long as a message.
 */
const CALL_LIFETIME = 45 * SECOND;
const REQUEST_LIFETIME = 10 * MINUTE;
/** Push services accept about 4 KB. */
const LONGEST_BODY = 300;
/**
 * With these statuses a push service says that the subscription no longer exists. After other
 * failures the registration is kept.
 */
const GONE = [404, 410];

/**
 * What a notifying method has to describe; `#send` fills in the omitted fields. `lifetime` is a
 * duration counted from the sending, not from `createdAt`.
 */
type Notice = Omit<PushMessage, 'pushInteractionId' | 'expiresAt' | 'messageCreatedAt'> & {
  createdAt: number;
  lifetime: number;
};

/**
 * Used for readers without previews and for protected messages, so that neither the sender's name
 * nor the text goes into the push message.
 */
const HIDDEN = { title: 'Nadri', body: 'Новое сообщение' } as const;

interface PushServices {
  readonly database: Database;
  readonly clock: Clock;
  readonly chats: ChatDirectory;
  readonly timeline: Timeline;
  readonly registrations: PushRegistrations;
  readonly activities: InstallationActivities;
  readonly send: PushSender;
}

/** Sends notifications to browsers, except where the user already sees what they are about. */
export class Pushes {
  constructor(
    readonly publicKey: string,
    private readonly services: PushServices,
  ) {}

  /**
   * A reader here is a registration, not a person: two browsers of one user may differ in their
   * preview setting. The name and text come from `views.present` for that user, so they must not
   * be reused for the next one.
   */
  message(chat: ChatRow, message: MessageRow, audience: Audience, views: MessageViews): void {
    const { id, senderId, createdAt } = message;
    for (const reader of this.#others(audience.readers, senderId, chat.id)) {
      const { userId, messagePreviewEnabled } = reader;
      if (!this.#wantsMessage(userId, chat.id, audience.isMentioned(userId))) continue;
      const { senderDisplayName, text, attachments } = views.present(userId, message);
      // The body is cut to 300 UTF-16 units, about 600 bytes for Cyrillic text. The tag is the
      // same for the whole chat, while the event id is that of the message.
      this.#push(reader, {
        ...(messagePreviewEnabled
          ? { title: senderDisplayName, body: notificationBodyText(text, attachments).slice(0, LONGEST_BODY) }
          : HIDDEN),
        notificationType: chat.type === 'direct' ? 'chat-message' : 'message',
        notificationTag: chat.id,
        target: { kind: 'chat', chatId: chat.id, messageId: id },
        eventId: id,
        createdAt,
        lifetime: MESSAGE_LIFETIME,
      });
    }
  }

  /** The service can't read mentions in it, so users who want only those are not notified. */
  protectedMessage(chat: ChatRow, { senderId, eventId, sequence, createdAt }: ProtectedMessage): void {
    const readers = this.services.chats.readers(chat.id);
    for (const reader of this.#others(readers, senderId, chat.id)) {
      // Passing `false` for the mention means that a policy with `mentionsOnly` rejects the
      // message. Whether protected messages can be read is asked for each registration, so one
      // user's browsers may be treated differently.
      const isWanted =
        this.#wantsMessage(reader.userId, chat.id, false) &&
        this.services.registrations.canReadProtected(reader);
      if (!isWanted) continue;
      this.#push(reader, {
        ...HIDDEN,
        notificationType: 'encrypted_message',
        notificationTag: chat.id,
        target: { kind: 'chat', chatId: chat.id },
        eventId,
        sequence,
        createdAt,
        lifetime: MESSAGE_LIFETIME,
      });
    }
  }

  incomingCall({ id, chatId, calleeId }: Call, callerName: string): void {
    // No chat is passed, so having the application in the foreground is enough to leave a browser
    // out, whichever chat it shows.
    for (const registration of this.#inBackground([calleeId], 'callsEnabled')) {
      this.#push(registration, {
        title: callerName,
        body: 'Входящий аудиозвонок',
        notificationType: 'call',
        notificationTag: `call:${id}`,
        target: { kind: 'call', callId: id, chatId },
        eventId: `call:${id}`,
        createdAt: this.services.clock(),
        lifetime: CALL_LIFETIME,
      });
    }
  }

  /** Replaces the notification of the incoming call. */
  missedCall({ id, chatId, calleeId, startedAt }: Call & { startedAt: number }, callerName: string): void {
    // Here the chat is passed, so a browser that shows a different chat is still notified. For a
    // call `c1` the tag is `call:c1`, as for the incoming call, but the event id is
    // `call:c1:missed`, which makes it an event of its own.
    for (const registration of this.#inBackground([calleeId], 'callsEnabled', chatId)) {
      this.#push(registration, {
        title: callerName,
        body: 'Пропущенный аудиозвонок',
        notificationType: 'missed-call',
        notificationTag: `call:${id}`,
        target: { kind: 'chat', chatId },
        eventId: `call:${id}:missed`,
        createdAt: startedAt,
        lifetime: MESSAGE_LIFETIME,
      });
    }
  }

  deviceRequest(userId: string, askingSessionId: string): void {
    for (const registration of this.#inBackground([userId], 'systemEventsEnabled')) {
      // The asking session may be among the user's own registrations and would otherwise be told
      // of its own request.
      if (registration.sessionId === askingSessionId) continue;
      this.#push(registration, {
        title: 'Nadri',
        body: 'Новое устройство просит доступ к зашифрованной переписке. Откройте Nadri для проверки запроса.',
        notificationType: 'device',
        notificationTag: 'device-request',
        eventId: randomUUID(),
        createdAt: this.services.clock(),
        lifetime: REQUEST_LIFETIME,
      });
    }
  }

  /** Returns whether the push service has accepted it; null when this installation has no working registration. */
  async test(userId: string, installationId: string): Promise<boolean | null> {
    // Neither a preference nor the foreground is considered, so a test is sent even while the user
    // looks at the settings. Searching only this user's registrations makes another user's
    // installation id give null.
    const reachable = this.services.registrations.reachable([userId]);
    const registration = reachable.find((one) => one.installationId === installationId);
    if (!registration) return null;
    return this.#send(registration, {
      title: 'Nadri',
      body: 'Уведомления работают.',
      notificationType: 'test',
      notificationTag: 'test',
      target: { kind: 'settings' },
      eventId: randomUUID(),
      createdAt: this.services.clock(),
      lifetime: MINUTE,
    });
  }

  /** Whether a browser with notifications shows the user the chat right now. */
  isShown(userId: string, chatId: string): boolean {
    const { registrations, activities } = this.services;
    // One browser is enough. An open chat in a browser without a reachable registration doesn't
    // count.
    return registrations.reachable([userId]).some((one) => activities.isInForeground(one, chatId));
  }

  /** Browsers of the chat's other readers, except those that show the chat right now. */
  #others(readers: readonly string[], senderId: string, chatId: string): PushRegistration[] {
    // The sender is left out in all browsers, not just in the one that wrote the message.
    const others = readers.filter((userId) => userId !== senderId);
    return this.#inBackground(others, 'messagesEnabled', chatId);
  }

  /** Browsers that want such notifications and don't have the application, or the given chat, in the foreground. */
  #inBackground(userIds: readonly string[], preference: PushPreference, chatId?: string): PushRegistration[] {
    const { registrations, activities } = this.services;
    // The foreground is asked for each registration on its own, so a chat open in one browser
    // doesn't by itself silence the user's others.
    return registrations
      .reachable(userIds, preference)
      .filter((registration) => !activities.isInForeground(registration, chatId));
  }

  /**
   * A policy decides alone when there is one; muting counts only without it. With `enabled` and
   * `mentionsOnly` both true, an ordinary message gives `true && (false || false)`, so no
   * notification, and a mention gives true.
   */
  #wantsMessage(userId: string, chatId: string, isMentioned: boolean): boolean {
    const { chats, timeline } = this.services;
    const policy = chats.channels.notificationPolicy(userId, chatId);
    return policy
      ? policy.enabled && (isMentioned || !policy.mentionsOnly)
      : !timeline.isMuted(chatId, userId);
  }

  /** Waits for the transaction that the event belongs to, but never for the network. */
  #push(registration: PushRegistration, notice: Notice): void {
    // `void` leaves the promise unawaited. A rejection by the sender is caught in `#send`, so it
    // doesn't become an unhandled one.
    this.services.database.afterCommit(() => void this.#send(registration, notice));
  }

  async #send(registration: PushRegistration, notice: Notice): Promise<boolean> {
    const { createdAt, lifetime, ...content } = notice;
    // The creation time is that of the event, but expiry starts now: a missed call from 09:00 that
    // is sent at 09:01 expires seven days after 09:01.
    const message: PushMessage = {
      ...content,
      pushInteractionId: randomUUID(),
      messageCreatedAt: isoTime(createdAt),
      expiresAt: isoTime(this.services.clock() + lifetime),
    };
    const { endpoint, keys } = registration;
    try {
      // The keys are stored as JSON text. Parsing them inside the `try` makes unreadable keys a
      // failed delivery instead of an exception for the caller.
      await this.services.send({ endpoint, keys: JSON.parse(keys) }, JSON.stringify(message), {
        lifetimeSeconds: lifetime / SECOND,
        urgency: content.notificationType === 'call' ? 'high' : 'normal',
      });
      return true;
    } catch (error) {
      // An error without a status, such as a broken connection, becomes 0. That isn't in `GONE`,
      // so the registration stays, and as 0 is falsy the warning shows the error's message
      // instead.
      const status = (error as { statusCode?: number }).statusCode ?? 0;
      if (GONE.includes(status)) this.services.registrations.invalidate(registration);
      else console.warn('A push message was not accepted:', status || (error as Error).message);
      return false;
    }
  }
}

interface Call {
  id: string;
  chatId: string;
  calleeId: string;
}

/**
 * What can be told of a message without reading it; there is no text and no name to show.
 */
interface ProtectedMessage {
  senderId: string;
  eventId: string;
  sequence: number;
  createdAt: number;
}
