/*
 * Decides whether a new chat event becomes a notification, and with what text. The chat's policy
 * is asked first, then the event is fetched and must be a message, and only then is its content
 * looked up, from the cheapest source to the whole history. Content that can't be read still leads
 * to a notice without text, unless the policy wants mentions only or one of the user's own devices
 * sent it.
 */
import type { HistoryMessage } from '@nadri/shared/e2ee/history-types';
import { type CryptoEvent, chatPath } from './chat-records';
import type { DeviceLink } from './device-link';
import type { GroupLog } from './groups/group-log';
import type { History } from './history';

export interface CryptoNotificationPolicy {
  enabled: boolean;
  mentionsOnly: boolean;
  /**
   * Both suppress flags narrow what counts as a mention, so this class heeds them only when
   * `mentionsOnly` is set.
   */
  suppressMassMentions: boolean;
  suppressRoleMentions: boolean;
  /** The user's roles in the chat's community. */
  roleIds: string[];
  communityId?: string;
  channelId?: string;
}

export interface MessageNotification {
  eventId: string;
  chatId: string;
  title: string;
  body: string;
  kind: 'message';
}

/** What to show of new events. Only this device knows it, since the service reads no messages. */
export class Notifications {
  constructor(
    private readonly link: DeviceLink,
    private readonly log: GroupLog,
    private readonly histories: History,
  ) {}

  notificationContext(chatId: string): Promise<CryptoNotificationPolicy> {
    return this.link.request('GET', `${chatPath(chatId)}/notification-policy`);
  }

  bindPushInstallation(installationId: string): Promise<unknown> {
    const body = { transport: 'WEB_PUSH', installationId };
    return this.link.signedRequest('POST', '/crypto/push-installation', body);
  }

  /** What to show of a new event; only this device knows it, since the service reads no messages. */
  async notification(
    chatId: string,
    sequence: number,
    showText: boolean,
  ): Promise<MessageNotification | undefined> {
    const policy = await this.notificationContext(chatId);
    if (!policy.enabled) return undefined;
    // `afterSequence` is exclusive: for event 5 it asks after 4, which brings 5 itself and
    // whatever followed. The whole list is handed on to `messageOf`, which can take it in as news.
    const events = await this.link.request<CryptoEvent[]>(
      'GET',
      `${chatPath(chatId)}/events?afterSequence=${sequence - 1}`,
    );
    const event = events.find((one) => one.sequence === sequence);
    // An application event without a kind counts as a message. An event that isn't in the answer
    // fails the test too, and nothing is shown.
    const isMessage = event?.kind === 'application' && (event.applicationKind ?? 'message') === 'message';
    if (!isMessage) return undefined;

    // The general wording stands in both when the user hides texts and when there is no text to
    // show.
    const notify = (text = ''): MessageNotification => ({
      eventId: event.clientEventId,
      chatId,
      title: 'Nadri',
      body: (showText && text) || 'Новое сообщение',
      kind: 'message',
    });
    try {
      // A lookup that finds nothing ends in silence, whereas one that throws goes to the catch
      // below and may still notify.
      const message = await this.messageOf(chatId, event, events);
      // Rows without a sender are old.
      if (!message?.senderUserId || message.deletedAt || message.senderUserId === this.link.userId)
        return undefined;
      if (policy.mentionsOnly && !this.isMentioned(message, policy)) return undefined;
      return notify(message.textSource);
    } catch {
      // Who has written it can't be read, either.
      const { devices } = await this.log.rosters.ownRoster();
      const isOwn = devices.some(({ id }) => id === event.senderDeviceId);
      // Mentions are part of the unread content, so with `mentionsOnly` nothing can show that this
      // user is meant, and it stays silent.
      return isOwn || policy.mentionsOnly ? undefined : notify();
    }
  }

  /** Asks for the one message where the event names it: a whole history may be long. */
  private async messageOf(
    chatId: string,
    { sequence, messageId }: CryptoEvent,
    news: readonly CryptoEvent[],
  ): Promise<HistoryMessage | undefined> {
    // A stored row counts only if it has the event's own sequence; one found under the same
    // message id with another sequence would give the wrong text.
    const stored = async () => {
      const message = messageId ? await this.log.delivery.storedMessage(chatId, messageId) : undefined;
      return message?.sequence === sequence ? message : undefined;
    };
    // A failure here only means that the message has to be fetched. The second call, further down,
    // isn't caught, so its failure reaches `notification`.
    const known = await stored().catch(() => undefined);
    if (known) return known;
    const isTaken = this.link.services.isOnline() && (await this.log.receiving.takeNews(chatId, news));
    // Called for what it leaves in the store, which is read again next; its result isn't used.
    // Offline, this is the way taken, as `takeNews` is skipped.
    if (!isTaken) await this.histories.latestMessage(chatId);
    return (
      (await stored()) ??
      (await this.histories.history(chatId)).find((message) => message.sequence === sequence)
    );
  }

  private isMentioned({ mentions = [] }: HistoryMessage, policy: CryptoNotificationPolicy): boolean {
    return (mentions as { type: string; userId?: string; roleId?: string }[]).some(
      ({ type, userId, roleId }) => {
        // Naming the user directly counts whatever the suppress flags say.
        if (type === 'user') return userId === this.link.userId;
        if (type === 'role')
          return !policy.suppressRoleMentions && !!roleId && policy.roleIds.includes(roleId);
        return !policy.suppressMassMentions && ['all', 'everyone', 'here'].includes(type);
      },
    );
  }
}
