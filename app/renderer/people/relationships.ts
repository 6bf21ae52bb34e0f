import type { ChatsClient, ContactStatus, ConversationRequest, UsersClient } from '@nadri/api-client';
import type { AccountPart } from '../core/account-part';
import { UserError } from '../core/user-error';
import { isOverSoon } from '../e2ee/queues';
import { isConversationBlocked } from './conversation-requests';
import { type Relationship, RelationshipCache } from './relationship-cache';

const POLL_MS = 10_000;
const LONGEST_CHECK_MS = 10_000;

export interface RelationshipsServices {
  readonly chatsApi: Pick<
    ChatsClient,
    | 'getConversationRelationshipState'
    | 'listConversationRequests'
    | 'createConversationRequest'
    | 'acceptConversationRequest'
    | 'rejectConversationRequest'
  >;
  readonly usersApi: Pick<UsersClient, 'checkContact' | 'addContact' | 'declineContact'>;
  /** Throws when the chat is not the one with this person, whatever the service says. */
  checkPartner(chatId: string, userId: string): void;
  /** A request brings its chat into the list, or changes what may be done in it. */
  refreshChats(): Promise<void>;
}

/** Whom the user may write to, who requests a conversation, and who is a contact. */
export class Relationships implements AccountPart {
  readonly cache = new RelationshipCache();
  /** People on the screen, with the number of places that show them. */
  private readonly shown = new Map<string, number>();
  private knownRequests = '';
  private isPolling = false;

  constructor(private readonly services: RelationshipsServices) {}

  start(): () => void {
    this.knownRequests = '';
    void this.poll();
    const timer = setInterval(() => void this.poll(), POLL_MS);
    return () => clearInterval(timer);
  }

  /** Keeps what is known about somebody up to date; returns a function for when they are not shown any more. */
  show(userId: string): () => void {
    this.shown.set(userId, (this.shown.get(userId) ?? 0) + 1);
    void this.refresh(userId);
    return () => {
      const count = (this.shown.get(userId) ?? 1) - 1;
      if (count > 0) this.shown.set(userId, count);
      else this.shown.delete(userId);
    };
  }

  refresh(userId: string): Promise<void> {
    const { chatsApi, usersApi } = this.services;
    return this.cache.refresh(userId, async () => {
      const [relationship, contact] = await Promise.all([
        chatsApi.getConversationRelationshipState(userId),
        usersApi.checkContact(userId).catch(() => null),
      ]);
      return { ...relationship, contactStatus: contact?.status };
    });
  }

  /** Something about them has changed, so that what a running refresh brings may be out of date. */
  refreshShown(): void {
    for (const userId of this.shown.keys()) {
      this.cache.outdate(userId);
      void this.refresh(userId);
    }
  }

  /** Fails if the two may not write to each other, which the window then shows. */
  async assertMayWrite(userId: string): Promise<void> {
    this.cache.outdate(userId);
    // The service may never say so, and refuses what it has to.
    await isOverSoon(this.refresh(userId), LONGEST_CHECK_MS);
    const known = this.cache.get(userId);
    if (known && isConversationBlocked(known)) throw new UserError('Переписка закрыта.');
  }

  // These reject when the service does.

  async sendRequest(userId: string, reason?: string): Promise<ConversationRequest> {
    const request = await this.services.chatsApi.createConversationRequest(userId, reason);
    this.services.checkPartner(request.chatId, userId);
    this.apply(request);
    await this.services.refreshChats();
    return request;
  }

  readonly acceptRequest = async (requestId: string): Promise<void> => {
    this.apply(await this.services.chatsApi.acceptConversationRequest(requestId), 'active');
    await this.services.refreshChats();
  };

  readonly rejectRequest = async (requestId: string): Promise<void> => {
    this.apply(await this.services.chatsApi.rejectConversationRequest(requestId));
    await this.services.refreshChats();
  };

  async addContact(userId: string): Promise<ContactStatus | undefined> {
    return this.setContact(userId, (await this.services.usersApi.addContact(userId)).status);
  }

  async declineContact(userId: string): Promise<ContactStatus | undefined> {
    return this.setContact(userId, (await this.services.usersApi.declineContact(userId)).status);
  }

  private apply(request: ConversationRequest, contactStatus?: ContactStatus): void {
    const { direction, recipientUserId, senderUserId, canMessage, canSendRequest } = request;
    const counterpartUserId = direction === 'outgoing' ? recipientUserId : senderUserId;
    const known = this.cache.get(counterpartUserId);
    const others = (known?.requests ?? []).filter(({ id }) => id !== request.id);
    this.cache.set({
      counterpartUserId,
      canMessage,
      canSendRequest,
      requests: [request, ...others],
      contactStatus: contactStatus ?? known?.contactStatus,
    });
  }

  private setContact(userId: string, contactStatus: ContactStatus | undefined): ContactStatus | undefined {
    const known: Relationship | undefined = this.cache.get(userId);
    if (known) this.cache.set({ ...known, contactStatus });
    this.refreshShown();
    return contactStatus;
  }

  private async poll(): Promise<void> {
    // Requests that wait for their response would soon take all connections to the service.
    if (this.isPolling) return;
    this.isPolling = true;
    const answer = await this.services.chatsApi.listConversationRequests().catch(() => null);
    this.isPolling = false;
    if (!answer) return;
    const requests = answer.requests
      .map(({ id, status, resolvedAt }) => `${id}:${status}:${resolvedAt ?? ''}`)
      .sort()
      .join('|');
    const isChanged = requests !== this.knownRequests;
    this.knownRequests = requests;
    if (isChanged) {
      this.refreshShown();
      void this.services.refreshChats();
      return;
    }
    const { entries, errors } = this.cache.state.getState();
    for (const userId of this.shown.keys()) {
      // Neither contacts nor privacy settings have an event.
      if (errors[userId] || entries[userId]?.canMessage === false) void this.refresh(userId);
    }
  }
}
