import { ChatWaitingError, thisDeviceWaiting } from '@nadri/shared/e2ee/enrollment-error';
import type {
  GroupMemberKey,
  LeafRefresh,
  LocalCheckpoint,
  OfferedCommit,
} from '@nadri/shared/e2ee/store/store-operations';
import {
  type ChatCryptoState,
  type ChatRoster,
  type CryptoEvent,
  chatPath,
  type RecoveryChat,
  type RecoveryChatWithMembers,
} from '../chat-records';
import type { DeviceLink } from '../device-link';
import { apiFailureStatus } from '../transport-errors';

export interface AcceptedEvent {
  sequence: number;
  epoch: number;
  createdAt?: string;
}

const LOST_CHAT_STATUSES = new Set([403, 404, 410]);

/** What the service and this device know of a group, be it of a chat or of the account's own devices. */
export class Groups {
  constructor(private readonly link: DeviceLink) {}

  get selfChatId(): string {
    return `self:${this.link.userId}`;
  }

  /** Where the service keeps the group of a chat or of the account's own devices. */
  groupPath(chatId: string): string {
    return chatId === this.selfChatId ? '/crypto/self' : chatPath(chatId);
  }

  /** Undefined as long as there is no group. */
  groupState(chatId: string): Promise<ChatCryptoState | undefined> {
    return this.link.request('GET', `${this.groupPath(chatId)}/state`);
  }

  /** The state if the present step has asked for it already. */
  async knownState(chatId: string): Promise<ChatCryptoState | undefined> {
    return this.link.isAsked(`${chatPath(chatId)}/state`) ? this.groupState(chatId) : undefined;
  }

  /** The step needs the rosters and the state of the chat: they are asked for side by side. */
  askAhead(chatId: string): void {
    if (!this.link.remembersChats) return;
    for (const subject of ['rosters', 'state'])
      this.link.request('GET', `${chatPath(chatId)}/${subject}`).catch(() => {});
  }

  async requireGroupState(chatId: string): Promise<ChatCryptoState> {
    const state = await this.groupState(chatId);
    if (!state) throw new ChatWaitingError(thisDeviceWaiting);
    return state;
  }

  groupEvents(chatId: string, afterSequence: number): Promise<CryptoEvent[]> {
    return this.link.request('GET', `${this.groupPath(chatId)}/events?afterSequence=${afterSequence}`);
  }

  /** All the account's chats, without the members, of whom a large channel has hundreds. */
  recoveryChats(): Promise<RecoveryChat[]> {
    return this.link.signedRequest('GET', '/crypto/recovery/chats?members=none');
  }

  recoveryChatsWithMembers(): Promise<RecoveryChatWithMembers[]> {
    return this.link.signedRequest('GET', '/crypto/recovery/chats');
  }

  localCheckpoint(chatId: string): Promise<LocalCheckpoint> {
    return this.link.store.get_checkpoint({ chatId });
  }

  /** The members of the chat's group as the service has accepted them. */
  async committedMembers(chatId: string): Promise<GroupMemberKey[]> {
    return (await this.link.store.get_committed_members({ chatId })).members ?? [];
  }

  async groupStatus(chatId: string): Promise<{ epoch: number; leafRefresh: LeafRefresh[] }> {
    return this.link.store.group_status({ chatId });
  }

  /** Members who wait for a fresh welcome. */
  welcomeRefreshes(chatId: string): Promise<{ id: string; recipientDeviceId: string }[]> {
    return this.link.signedRequest('GET', `${this.groupPath(chatId)}/welcome-refreshes`);
  }

  /** The event as the service has taken it from this device. */
  async findOwnEvent(
    pending: Pick<OfferedCommit, 'chatId' | 'clientEventId' | 'bytes' | 'expectedSequence' | 'expectedEpoch'>,
    kind: CryptoEvent['kind'],
    reusedCode = 'SECURITY_MLS_EVENT_ID_REUSED',
    events?: readonly CryptoEvent[],
  ): Promise<CryptoEvent | undefined> {
    const { chatId, clientEventId, bytes, expectedSequence, expectedEpoch } = pending;
    const me = await this.link.identity();
    const own = (events ?? (await this.groupEvents(chatId, expectedSequence))).find(
      (event) => event.clientEventId === clientEventId && event.senderDeviceId === me.id,
    );
    const epoch = kind === 'commit' ? expectedEpoch + 1 : expectedEpoch;
    if (
      own &&
      (own.kind !== kind ||
        own.bytes !== bytes ||
        own.sequence !== expectedSequence + 1 ||
        own.epoch !== epoch)
    ) {
      throw new Error(reusedCode);
    }
    return own;
  }

  /** Whether the account was refused because it has lost the chat permanently. */
  async isChatLost(chatId: string, error: unknown): Promise<boolean> {
    if (chatId === this.selfChatId || !LOST_CHAT_STATUSES.has(apiFailureStatus(error) ?? 0)) return false;
    try {
      // Without a proof: a device that is refused must not be taken for a lost chat.
      const rosters = await this.link.requestUncached<ChatRoster[]>('GET', `${chatPath(chatId)}/rosters`);
      return !rosters.some(({ userId, canRead }) => userId === this.link.userId && canRead);
    } catch (refusal) {
      // Now and then a service denies for a moment what it has.
      const status = apiFailureStatus(refusal) ?? 0;
      return status !== 404 && LOST_CHAT_STATUSES.has(status);
    }
  }
}
