import type { CommunitiesClient, CommunitySummary } from '@nadri/api-client';
import type { AccountPart } from '../core/account-part';
import type { RealtimeClient } from '../core/realtime-client';
import { subscribeRealtime } from '../core/realtime-subscription';
import type { ChatsToSetUp, ChatToSetUp } from '../e2ee/new-chats';

interface ManagedChatsServices {
  readonly communitiesApi: Pick<CommunitiesClient, 'getCommunity'>;
  readonly realtime: Pick<RealtimeClient, 'on' | 'off'>;
  communities(): readonly Pick<CommunitySummary, 'id'>[];
  /** Ordinary groups that nobody has set up yet. */
  newGroupIds(): readonly string[];
  /** The messenger's chats belong to no community, whatever the service says. */
  isMessengerChat(chatId: string): boolean;
}

/** The chats that the user may have to set up: those of all channels that they manage, and new groups. */
export class ManagedChats implements AccountPart, ChatsToSetUp {
  /** By community, as long as nothing has changed there. */
  private readonly channels = new Map<string, readonly ChatToSetUp[]>();
  private changes = 0;

  constructor(private readonly services: ManagedChatsServices) {}

  start(): () => void {
    return subscribeRealtime(this.services.realtime, {
      'community:updated': ({ communityId }) => {
        this.changes++;
        this.channels.delete(communityId);
      },
      // Changes may have been missed.
      'realtime:ready': () => {
        this.changes++;
        this.channels.clear();
      },
    });
  }

  get mark(): string {
    const communityIds = this.services.communities().map(({ id }) => id);
    return [this.changes, ...communityIds, ...this.services.newGroupIds()].join();
  }

  async read(): Promise<ChatToSetUp[]> {
    const { communities, newGroupIds, isMessengerChat } = this.services;
    const found = await Promise.all(communities().map(({ id }) => this.channelsOf(id)));
    const channels = found.flat().filter(({ chatId }) => !isMessengerChat(chatId));
    return [...channels, ...newGroupIds().map((chatId) => ({ chatId, isOwners: false }))];
  }

  private async channelsOf(communityId: string): Promise<readonly ChatToSetUp[]> {
    const known = this.channels.get(communityId);
    if (known) return known;
    const { changes } = this;
    try {
      const { community } = await this.services.communitiesApi.getCommunity(communityId);
      const isOwners = community.currentMember.isOwner;
      const managed = community.channels
        .filter(({ effectivePermissions }) => isOwners || effectivePermissions.includes('MANAGE_CHANNELS'))
        .map(({ chatId }) => ({ chatId, isOwners }));
      if (changes === this.changes) this.channels.set(communityId, managed);
      return managed;
    } catch {
      // It is read again with the next look.
      return [];
    }
  }
}
