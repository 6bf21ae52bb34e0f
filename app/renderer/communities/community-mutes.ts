import type { CommunitiesClient, MuteFields } from '@nadri/api-client';
import { createStore } from 'zustand/vanilla';
import { LimitedRequests } from '../content/limited-requests';
import type { AccountPart } from '../core/account-part';
import type { RealtimeClient } from '../core/realtime-client';
import { subscribeRealtime } from '../core/realtime-subscription';
import { SingleRuns } from '../core/single-run';

const REQUESTS_AT_ONCE = 4;
const MINUTE_MS = 60_000;
const PATIENCE_MS = 2_000;

/** `Infinity` for a mute without an end, 0 for none. */
function endOf({ muted, mutedUntil, muteIndefinitely }: MuteFields): number {
  if (!muted) return 0;
  return muteIndefinitely || !mutedUntil ? Number.POSITIVE_INFINITY : Date.parse(mutedUntil);
}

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
  /** When the mutes of channels end, by community and channel, as far as this is known since the connection came. */
  private readonly known = new Map<string, Map<string, number>>();
  /** When what is shown as muted ends. It stays without a connection. */
  private readonly shown = new Map<string, { community: number; channels: ReadonlyMap<string, number> }>();
  /** The communities whose mutes could not be read the last time. */
  private readonly failed = new Set<string>();
  private readonly loads = new SingleRuns();
  private readonly requests = new LimitedRequests(REQUESTS_AT_ONCE);

  constructor(
    private readonly services: CommunityMutesServices,
    /** Undefined for a community that hasn't been opened. */
    private readonly channelIdsOf: (communityId: string) => readonly string[] | undefined,
  ) {}

  start(): () => void {
    const unsubscribe = subscribeRealtime(this.services.realtime, {
      'community:notification-settings:updated': ({ communityId, channelId }) => {
        if (this.channelIdsOf(communityId)) void this.changed(communityId, channelId);
      },
      // Another device may change them before this one is back.
      disconnect: () => this.known.clear(),
    });
    // The service doesn't report the end of a mute.
    let lastCheckAt = Date.now();
    const timer = setInterval(() => {
      const now = Date.now();
      for (const [communityId, { community, channels }] of this.shown) {
        const isOver = (end: number) => end > lastCheckAt && end <= now;
        if ([community, ...channels.values()].some(isOver)) this.show(communityId, community, channels);
      }
      lastCheckAt = now;
    }, MINUTE_MS);
    return () => {
      unsubscribe();
      clearInterval(timer);
    };
  }

  isLoaded(communityId: string): boolean {
    return (
      this.known.has(communityId) && !this.failed.has(communityId) && communityId in this.state.getState()
    );
  }

  drop(communityId: string): void {
    this.known.delete(communityId);
    this.failed.delete(communityId);
    this.shown.delete(communityId);
  }

  /** After a change of the community's own setting, or of a channel's. */
  changed(communityId: string, channelId?: string): Promise<void> {
    if (channelId) {
      // A copy, since a reading under way may still put the old setting into its own.
      const others = new Map(this.known.get(communityId));
      others.delete(channelId);
      this.known.set(communityId, others);
    }
    return this.load(communityId);
  }

  load(communityId: string): Promise<void> {
    return this.loads.of(communityId, () => this.read(communityId)).run();
  }

  /** The community's own setting, and those of channels that are not known yet: there may be hundreds. */
  private async read(communityId: string): Promise<void> {
    const { communitiesApi } = this.services;
    const known = this.known.get(communityId) ?? new Map<string, number>();
    this.known.set(communityId, known);
    const ids = this.channelIdsOf(communityId) ?? [];
    const readChannel = async (id: string) => {
      const { override } = await communitiesApi.getChannelNotificationSettings(communityId, id);
      known.set(id, endOf(override));
    };
    // What could not be read stays as it is until the community is read again.
    const before = this.shown.get(communityId);
    let own = before?.community ?? 0;
    const show = () =>
      this.show(
        communityId,
        own,
        new Map(ids.map((id) => [id, known.get(id) ?? before?.channels.get(id) ?? 0])),
      );
    // On a bad network one answer may not come for a minute.
    const impatience = setTimeout(show, PATIENCE_MS);
    const results = await Promise.allSettled([
      communitiesApi.getNotificationSettings(communityId).then(({ settings }) => {
        own = endOf(settings);
      }),
      ...ids.filter((id) => !known.has(id)).map((id) => this.requests.run(() => readChannel(id))),
    ]);
    clearTimeout(impatience);
    if (results.some(({ status }) => status === 'rejected')) this.failed.add(communityId);
    else this.failed.delete(communityId);
    show();
  }

  /** Always with a new object: open dialogs take it as the sign to read all settings again. */
  private show(communityId: string, community: number, channels: ReadonlyMap<string, number>): void {
    const now = Date.now();
    this.shown.set(communityId, { community, channels });
    const channelIds = new Set([...channels].flatMap(([id, end]) => (end > now ? id : [])));
    this.state.setState({ [communityId]: { community: community > now, channelIds } });
  }

  /** Mutes the whole community for this user only. */
  async toggle(communityId: string): Promise<void> {
    const isMuted = this.state.getState()[communityId]?.community;
    await this.services.communitiesApi.updateNotificationSettings(communityId, {
      mutedUntil: null,
      muteIndefinitely: !isMuted,
    });
    const channels = this.shown.get(communityId)?.channels ?? new Map();
    this.show(communityId, isMuted ? 0 : Number.POSITIVE_INFINITY, channels);
    await this.load(communityId);
  }
}
