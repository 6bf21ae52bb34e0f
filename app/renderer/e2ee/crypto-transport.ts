import type { HistoryMessage } from '@nadri/shared/e2ee/history-types';
import type { DeviceRoster } from '@nadri/shared/e2ee/roster-trust';
import { ActionTransport } from './action-transport';
import { type CryptoEvent, chatPath, lastReset } from './chat-records';
import { SelfGroupTransport } from './self-group-transport';
import { contactSyncConflict } from './self-send-transport';
import { errorText } from './transport-errors';

export interface CryptoNotificationPolicy {
  enabled: boolean;
  mentionsOnly: boolean;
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

const NOT_ADMITTED = new Set(['SECURITY_BOOTSTRAP_PENDING', 'SECURITY_TRANSFER_CONFIRMATION_REQUIRED']);

/**
 * The client of the protected-chat protocol. Each class that it is built on adds one concern: requests, rosters, group
 * policy, membership, receiving, sending, enrolment, attachments, history, actions.
 */
export class CryptoTransport extends ActionTransport {
  get selfGroup(): SelfGroupTransport {
    return new SelfGroupTransport(this.runtime, this.userId, this.baseUrl, this.services);
  }

  /** Whether this device knows the chat as protected. The service has no say in it. */
  async isProtectedHere(chatId: string): Promise<boolean> {
    await this.identity();
    try {
      return !!(await this.localCheckpoint(chatId)).groupId;
    } catch (error) {
      // A device that is not admitted yet has no groups.
      if (NOT_ADMITTED.has(errorText(error))) return false;
      throw error;
    }
  }

  // Decisions on participants

  /** The user has compared the safety number with the participant. */
  async verifyContact(
    chatId: string,
    targetUserId: string,
    payload: string,
    revision: number,
  ): Promise<void> {
    const own = this.selfGroup;
    await own.syncSelf();
    const roster = await this.participantRoster(chatId, targetUserId);
    const { pins } = await this.store.contact_payload({ roster, targetUserId, payload, revision });
    try {
      await own.publishContactPins(pins);
    } catch (error) {
      if (errorText(error) === contactSyncConflict) await own.syncSelf();
      throw error;
    }
  }

  /** Lets a participant back in who has reset the account and whose new code the user has verified. */
  async approveGroupReset(chatId: string, targetUserId: string): Promise<void> {
    const rosters = await this.checkedRosters(chatId);
    if ((await this.contactView(targetUserId)).status !== 'verified') {
      throw new Error('SECURITY_CONTACT_VERIFICATION_REQUIRED');
    }
    const roster = rosters.find(({ userId, canRead }) => canRead && userId === targetUserId);
    const event = roster && lastReset(roster);
    if (!event) throw new Error('SECURITY_RESET_ADMISSION_TARGET');
    const { groupId } = await this.requireGroupState(chatId);
    await this.postResetAdmission(chatId, groupId, { roster, event }, await this.identity());
    await this.reconcileMembership(chatId);
    await this.sync(chatId);
  }

  // Notifications

  notificationContext(chatId: string): Promise<CryptoNotificationPolicy> {
    return this.request('GET', `${chatPath(chatId)}/notification-policy`);
  }

  bindPushInstallation(installationId: string): Promise<unknown> {
    const body = { transport: 'WEB_PUSH', installationId };
    return this.request('POST', '/crypto/push-installation', body, true);
  }

  /** What to show of a new event; only this device can tell, since the service reads no messages. */
  async notification(
    chatId: string,
    sequence: number,
    showText: boolean,
  ): Promise<MessageNotification | undefined> {
    const policy = await this.notificationContext(chatId);
    if (!policy.enabled) return undefined;
    const events = await this.request<CryptoEvent[]>(
      'GET',
      `${chatPath(chatId)}/events?afterSequence=${sequence - 1}`,
    );
    const event = events.find((one) => one.sequence === sequence);
    const isMessage = event?.kind === 'application' && (event.applicationKind ?? 'message') === 'message';
    if (!isMessage) return undefined;
    const { devices } = await this.request<DeviceRoster>('GET', '/crypto/devices');
    if (devices.some(({ id }) => id === event.senderDeviceId)) return undefined;

    const notify = (text = ''): MessageNotification => ({
      eventId: event.clientEventId,
      chatId,
      title: 'Nadri',
      body: (showText && text) || 'Новое сообщение',
      kind: 'message',
    });
    try {
      const message = await this.#messageOf(chatId, event);
      if (!message || message.deletedAt || message.senderUserId === this.userId) return undefined;
      if (policy.mentionsOnly && !this.#isMentioned(message, policy)) return undefined;
      return notify(message.textSource);
    } catch {
      return policy.mentionsOnly ? undefined : notify();
    }
  }

  /** Asks for the one message where the event names it: a whole history may be long. */
  async #messageOf(
    chatId: string,
    { sequence, messageId }: CryptoEvent,
  ): Promise<HistoryMessage | undefined> {
    const stored = async () => {
      const message = messageId ? await this.storedMessage(chatId, messageId) : undefined;
      return message?.sequence === sequence ? message : undefined;
    };
    const known = await stored().catch(() => undefined);
    if (known) return known;
    await this.latestMessage(chatId);
    return (await stored()) ?? (await this.history(chatId)).find((message) => message.sequence === sequence);
  }

  #isMentioned({ mentions = [] }: HistoryMessage, policy: CryptoNotificationPolicy): boolean {
    return (mentions as { type: string; userId?: string; roleId?: string }[]).some(
      ({ type, userId, roleId }) => {
        if (type === 'user') return userId === this.userId;
        if (type === 'role')
          return !policy.suppressRoleMentions && !!roleId && policy.roleIds.includes(roleId);
        return !policy.suppressMassMentions && ['all', 'everyone', 'here'].includes(type);
      },
    );
  }
}
