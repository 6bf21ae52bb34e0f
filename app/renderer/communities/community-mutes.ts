import type { CommunitiesClient } from '@nadri/api-client';
import { createStore } from 'zustand/vanilla';
import { LimitedRequests } from '../content/limited-requests';
import type { AccountPart } from '../core/account-part';
import type { RealtimeClient } from '../core/realtime-client';
import { subscribeRealtime } from '../core/realtime-subscription';
import { SingleRuns } from '../core/single-run';

const REQUESTS_AT_ONCE = 4;

export interface Mutes {
  readonly community: boolean;
  readonly channelIds: ReadonlySet<string>;
}

export interface CommunityMutesServices {
  readonly communitiesApi: Pick<
    CommunitiesClient,
    'getNotificationSettings' | 'getChannelNotificationSettings' | 'updateNotificationSettings'
  >;
  readonly realtime: Pick<RealtimeClient, 'on' | 'off'>;
}

/** Which communities and channels the user has muted. */
export class CommunityMutes implements AccountPart {
  /** By community. */
  readonly state = createStore<Readonly<Record<string, Mutes>>>(() => ({}));
  private readonly channels = new Map<string, Map<string, boolean>>();
  private readonly loads = new SingleRuns();
  private readonly requests = new LimitedRequests(REQUESTS_AT_ONCE);

  constructor(
    private readonly services: CommunityMutesServices,
    /** Undefined for a community that hasn't been opened. */
    private readonly channelIdsOf: (communityId: string) => readonly string[] | undefined,
  ) {}

  start(): () => void {
    return subscribeRealtime(this.services.realtime, {
      'community:notification-settings:updated': ({ communityId, channelId }) => {
        if (!this.channelIdsOf(communityId)) return;
        if (channelId) {
          // A copy, since a reading under way may still put the old setting into its own.
          const others = new Map(this.channels.get(communityId));
          others.delete(channelId);
          this.channels.set(communityId, others);
        }
        void this.load(communityId);
      },
      // Another device may change them before this one is back.
      disconnect: () => this.channels.clear(),
    });
  }

  isLoaded(communityId: string): boolean {
    return this.channels.has(communityId) && communityId in this.state.getState();
  }

  drop(communityId: string): void {
    this.channels.delete(communityId);
  }

  load(communityId: string): Promise<void> {
    return this.loads.of(communityId, () => this.read(communityId)).run();
  }

  /** The community's own setting, and those of channels that are not known yet: there may be hundreds. */
  private async read(communityId: string): Promise<void> {
    const { communitiesApi } = this.services;
    const known = this.channels.get(communityId) ?? new Map<string, boolean>();
    this.channels.set(communityId, known);
    const ids = this.channelIdsOf(communityId) ?? [];
    const readChannel = async (id: string) => {
      const { override } = await communitiesApi.getChannelNotificationSettings(communityId, id);
      known.set(id, override.muted);
    };
    try {
      const [{ settings }] = await Promise.all([
        communitiesApi.getNotificationSettings(communityId),
        ...ids.filter((id) => !known.has(id)).map((id) => this.requests.run(() => readChannel(id))),
      ]);
      const channelIds = new Set(ids.filter((id) => known.get(id)));
      this.state.setState({ [communityId]: { community: settings.muted, channelIds } });
    } catch {
      // The marks stay as they are.
    }
  }

  /** Mutes the whole community for this user only. */
  async toggle(communityId: string): Promise<void> {
    const isMuted = this.state.getState()[communityId]?.community;
    await this.services.communitiesApi.updateNotificationSettings(communityId, {
      mutedUntil: null,
      muteIndefinitely: !isMuted,
    });
    await this.load(communityId);
  }
}
