import type { CommunitiesClient, MuteFields } from '@nadri/api-client';
import { createStore } from 'zustand/vanilla';
import { LimitedRequests } from '../content/limited-requests';
import type { AccountPart } from '../core/account-part';
import type { RealtimeClient } from '../core/realtime-client';
import { subscribeRealtime } from '../core/realtime-subscription';
import { serverNow } from '../core/server-clock';
import { SingleRuns } from '../core/single-run';

const REQUESTS_AT_ONCE = 4;
const MINUTE_MS = 60_000;
/** After this long, what has been read is shown without the rest. */
const PATIENCE_MS = 2_000;

/** When mutes end, by the id of the community or channel. */
type Ends = ReadonlyMap<string, number>;

/** By the service's clock. `Infinity` for a mute without an end, 0 for none. */
function endOf({ muted, mutedUntil, muteIndefinitely }: MuteFields): number {
  if (!muted) return 0;
  if (muteIndefinitely || !mutedUntil) return Number.POSITIVE_INFINITY;
  return Date.parse(mutedUntil);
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
  /** By community, as far as this is known since the connection came. */
  private readonly known = new Map<string, Map<string, number>>();
  /** By community. It stays without a connection. */
  private readonly shown = new Map<string, Ends>();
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
    // The service doesn't report the end of a mute, and its time may become known late.
    let lastCheckAt = serverNow();
    const timer = setInterval(() => {
      const now = serverNow();
      for (const [communityId, ends] of this.shown) {
        if ([...ends.values()].some((end) => end > lastCheckAt !== end > now)) this.show(communityId, ends);
      }
      lastCheckAt = now;
    }, MINUTE_MS);
    return () => {
      unsubscribe();
      clearInterval(timer);
    };
  }

  isLoaded(communityId: string): boolean {
    const [known, shown] = [this.known.get(communityId), this.shown.get(communityId)];
    // A channel that the user may see again is known already.
    return [communityId, ...(this.channelIdsOf(communityId) ?? [])].every(
      (id) => known?.has(id) && shown?.has(id),
    );
  }

  drop(communityId: string): void {
    this.known.delete(communityId);
    this.shown.delete(communityId);
  }

  /** After a change of the community's own setting, or of a channel's. */
  changed(communityId: string, channelId = communityId): Promise<void> {
    this.outdate(communityId, channelId);
    return this.load(communityId);
  }

  load(communityId: string): Promise<void> {
    return this.loads.of(communityId, () => this.read(communityId)).run();
  }

  /** In a copy, since a reading under way may still put the old setting into its own. */
  private outdate(communityId: string, id: string): void {
    const ends = new Map(this.known.get(communityId));
    ends.delete(id);
    this.known.set(communityId, ends);
  }

  /** What is not known yet: there may be hundreds of channels. */
  private async read(communityId: string): Promise<void> {
    const { communitiesApi } = this.services;
    const known = this.known.get(communityId) ?? new Map<string, number>();
    this.known.set(communityId, known);
    const channelIds = this.channelIdsOf(communityId) ?? [];
    const readOwn = async () =>
      known.set(communityId, endOf((await communitiesApi.getNotificationSettings(communityId)).settings));
    const readChannel = async (id: string) =>
      known.set(id, endOf((await communitiesApi.getChannelNotificationSettings(communityId, id)).override));
    // What could not be read stays as it is until the community is read again.
    const show = () => {
      const [now, before] = [this.known.get(communityId), this.shown.get(communityId)];
      const endFor = (id: string) => now?.get(id) ?? before?.get(id) ?? 0;
      this.show(communityId, new Map([communityId, ...channelIds].map((id) => [id, endFor(id)])));
    };
    const impatience = setTimeout(show, PATIENCE_MS);
    await Promise.allSettled([
      known.has(communityId) || readOwn(),
      ...channelIds.filter((id) => !known.has(id)).map((id) => this.requests.run(() => readChannel(id))),
    ]);
    clearTimeout(impatience);
    show();
  }

  /** Always with a new object: open dialogs take it as the sign to read all settings again. */
  private show(communityId: string, ends: Ends): void {
    this.shown.set(communityId, ends);
    const muted = new Set([...ends].flatMap(([id, end]) => (end > serverNow() ? id : [])));
    const community = muted.delete(communityId);
    this.state.setState({ [communityId]: { community, channelIds: muted } });
  }

  /** Mutes the whole community for this user only. */
  async toggle(communityId: string): Promise<void> {
    const isMuted = this.state.getState()[communityId]?.community;
    await this.services.communitiesApi.updateNotificationSettings(communityId, {
      mutedUntil: null,
      muteIndefinitely: !isMuted,
    });
    const end = isMuted ? 0 : Number.POSITIVE_INFINITY;
    this.show(communityId, new Map(this.shown.get(communityId)).set(communityId, end));
    // Another device may have changed it again before this answer came.
    await this.changed(communityId);
  }
}
