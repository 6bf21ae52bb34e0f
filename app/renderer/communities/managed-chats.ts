import type { CommunitiesClient, CommunitySummary } from '@nadri/api-client';
import type { AccountPart } from '../core/account-part';
import type { RealtimeClient } from '../core/realtime-client';
import { subscribeRealtime } from '../core/realtime-subscription';
import { SingleRuns } from '../core/single-run';
import { within } from '../core/time-limit';
import type { ChatsToSetUp, ListedChat } from '../e2ee/new-chats';

/** Everything else that runs by itself waits for this. */
const LONGEST_LOOK_MS = 5_000;
/** What fails more often waits until something else is to be done. */
const MOST_REPEATED_LOOKS = 3;

interface ManagedChatsServices {
  readonly communitiesApi: Pick<CommunitiesClient, 'getCommunity'>;
  readonly realtime: Pick<RealtimeClient, 'on' | 'off'>;
  communities(): readonly Pick<CommunitySummary, 'id'>[];
  /** Ordinary groups that nobody has set up yet. */
  newGroupIds(): readonly string[];
  /** The messenger's chats belong to no community, whatever the service says. */
  isMessengerChat(chatId: string): boolean;
}

/** The chats of all channels, which whoever manages them sets up, and new groups. */
export class ManagedChats implements AccountPart, ChatsToSetUp {
  /** By community, as long as nothing has changed there; null while they are being read. */
  private readonly channels = new Map<string, readonly ListedChat[] | null>();
  private readonly loads = new SingleRuns();
  private changes = 0;
  /** Looks in a row that left a community unread. */
  private partialLooks = 0;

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
    return [this.changes, this.partialLooks, ...communityIds, ...this.services.newGroupIds()].join();
  }

  async read(): Promise<ListedChat[]> {
    const { communities, newGroupIds, isMessengerChat } = this.services;
    const unread = () => communities().filter(({ id }) => !this.channels.get(id));
    const loads = unread().map(({ id }) => this.loads.of(id, () => this.load(id)).join());
    // What fails or comes later is there for the next look.
    await within(LONGEST_LOOK_MS, Promise.allSettled(loads)).catch(() => {});
    this.partialLooks = unread().length > 0 ? Math.min(this.partialLooks + 1, MOST_REPEATED_LOOKS) : 0;
    const channels = communities().flatMap(({ id }) => this.channels.get(id) ?? []);
    const groups = newGroupIds().map((chatId) => ({ chatId, turn: 'later' }) as const);
    return [...channels.filter(({ chatId }) => !isMessengerChat(chatId)), ...groups];
  }

  private async load(communityId: string): Promise<void> {
    this.channels.set(communityId, null);
    const { community } = await this.services.communitiesApi.getCommunity(communityId);
    if (!this.channels.has(communityId)) return;
    const { isOwner } = community.currentMember;
    const channels = community.channels.map(({ chatId, effectivePermissions }) => {
      const isManager = effectivePermissions.includes('MANAGE_CHANNELS');
      return { chatId, communityId, turn: isOwner ? 'first' : isManager ? 'later' : 'never' } as const;
    });
    this.channels.set(communityId, channels);
  }
}
