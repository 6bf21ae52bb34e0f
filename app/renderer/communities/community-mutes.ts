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

interface Mute {
  /** By the service's clock. `Infinity` for a mute without an end, 0 for none. */
  readonly end: number;
  /** Read since the connection came, and not changed since. What is outdated is shown until it has been read again. */
  readonly isCurrent: boolean;
}

/** Always with a new object: a reading under way takes it as the sign that its answer may be older. */
function outdate(mutes: Map<string, Mute>, id: string, end = mutes.get(id)?.end ?? 0): Mute {
  const mute = { end, isCurrent: false };
  mutes.set(id, mute);
  return mute;
}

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
  /** By community, then by its own id and those of its channels. */
  private readonly known = new Map<string, Map<string, Mute>>();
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
      disconnect: () => {
        for (const mutes of this.known.values()) for (const id of mutes.keys()) outdate(mutes, id);
      },
    });
    // The service doesn't report the end of a mute, and its time may become known late.
    let lastCheckAt = serverNow();
    const timer = setInterval(() => {
      const now = serverNow();
      for (const [communityId, mutes] of this.known) {
        if ([...mutes.values()].some(({ end }) => end > lastCheckAt !== end > now)) this.show(communityId);
      }
      lastCheckAt = now;
    }, MINUTE_MS);
    return () => {
      unsubscribe();
      clearInterval(timer);
    };
  }

  drop(communityId: string): void {
    this.known.delete(communityId);
  }

  /** After a change of the community's own setting, or of a channel's. */
  changed(communityId: string, channelId = communityId): Promise<void> {
    outdate(this.mutesOf(communityId), channelId);
    return this.load(communityId);
  }

  load(communityId: string): Promise<void> {
    return this.loads.of(communityId, () => this.read(communityId)).run();
  }

  private mutesOf(communityId: string): Map<string, Mute> {
    const mutes = this.known.get(communityId) ?? new Map<string, Mute>();
    this.known.set(communityId, mutes);
    return mutes;
  }

  /** Only what is outdated: there may be hundreds of channels. */
  private async read(communityId: string): Promise<void> {
    const mutes = this.mutesOf(communityId);
    const ids = [communityId, ...(this.channelIdsOf(communityId) ?? [])];
    const outdated = ids.filter((id) => !mutes.get(id)?.isCurrent);
    if (outdated.length === 0) return;
    const readOne = async (id: string) => {
      const before = outdate(mutes, id);
      const end = endOf(await this.fieldsOf(communityId, id));
      if (mutes.get(id) === before) mutes.set(id, { end, isCurrent: true });
    };
    const impatience = setTimeout(() => this.show(communityId), PATIENCE_MS);
    // What could not be read stays as it is until the community is read again.
    await Promise.allSettled(outdated.map(readOne));
    clearTimeout(impatience);
    this.show(communityId);
  }

  private async fieldsOf(communityId: string, id: string): Promise<MuteFields> {
    const api = this.services.communitiesApi;
    if (id === communityId) return (await api.getNotificationSettings(id)).settings;
    return (await this.requests.run(() => api.getChannelNotificationSettings(communityId, id))).override;
  }

  /** Always with a new object: open dialogs take it as the sign to read all settings again. */
  private show(communityId: string): void {
    const now = serverNow();
    const muted = new Set([...this.mutesOf(communityId)].flatMap(([id, { end }]) => (end > now ? id : [])));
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
    // Another device may have changed it again before this answer came.
    outdate(this.mutesOf(communityId), communityId, isMuted ? 0 : Number.POSITIVE_INFINITY);
    this.show(communityId);
    await this.load(communityId);
  }
}
