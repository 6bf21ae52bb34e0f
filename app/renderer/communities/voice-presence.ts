import type { CommunitiesClient } from '@nadri/api-client';
import { createStore } from 'zustand/vanilla';
import type { AccountPart } from '../core/account-part';
import type { RealtimeClient } from '../core/realtime-client';
import type { VoiceChannelPresence, VoiceParticipant } from '../core/realtime-events';
import { subscribeRealtime } from '../core/realtime-subscription';
import { SingleRun } from '../core/single-run';
import { actionErrorMessage, userErrorMessage } from '../core/user-error-message';

export interface VoicePresenceState {
  /** Who is in a voice channel, by channel. */
  readonly people: Readonly<Record<string, readonly VoiceParticipant[]>>;
  /** The channels that each person may be moved to, as far as they were loaded. */
  readonly destinations: Readonly<Record<string, readonly { readonly id: string; readonly name: string }[]>>;
  /** Why the last action in a voice channel failed, or what the user should know about it. */
  readonly notice: string | null;
}

export interface VoicePresenceServices {
  readonly communitiesApi: Pick<CommunitiesClient, 'getVoiceMoveDestinations'>;
  readonly realtime: Pick<
    RealtimeClient,
    | 'on'
    | 'off'
    | 'connected'
    | 'voiceSnapshot'
    | 'moveVoiceParticipant'
    | 'disconnectVoiceParticipant'
    | 'setVoiceServerMute'
  >;
}

const RETRY_MS = 10_000;

/** The client of the person reports the reason in its own words, which anybody could have written. */
const MOVE_FAILED = 'Не удалось переместить участника: он вышел из голосового канала или потерял связь.';

/** Who is in the voice channels, and what moderators do there. */
export class VoicePresence implements AccountPart {
  readonly state = createStore<VoicePresenceState>(() => ({ people: {}, destinations: {}, notice: null }));
  private readonly loading = new SingleRun(() => this.load());
  private loadFailure: string | null = null;
  private retry: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly services: VoicePresenceServices) {}

  start(): () => void {
    const { realtime } = this.services;
    const unsubscribe = subscribeRealtime(realtime, {
      'voice:snapshot': ({ channels }) => this.showPeople(channels),
      'voice:participants': ({ channelId, participants }) =>
        this.state.setState(({ people }) => ({ people: { ...people, [channelId]: participants } })),
      'voice:moderation:error': ({ error }) =>
        this.showNotice(actionErrorMessage(new Error(error), MOVE_FAILED)),
      disconnect: () => this.state.setState({ people: {} }),
      'realtime:ready': () => void this.loading.run(),
      // The service reports nobody's coming and going while the user can't see their channel.
      'community:updated': () => void this.loading.run(),
    });
    if (realtime.connected) void this.loading.run();
    return () => {
      unsubscribe();
      clearTimeout(this.retry);
    };
  }

  private async load(): Promise<void> {
    const { realtime } = this.services;
    clearTimeout(this.retry);
    try {
      const { channels } = await realtime.voiceSnapshot();
      this.showPeople(channels);
      if (this.loadFailure && this.state.getState().notice === this.loadFailure) this.showNotice(null);
      this.loadFailure = null;
    } catch (error) {
      // The next connection loads it again.
      if (!realtime.connected) return;
      // Said once: the user may have closed it.
      if (!this.loadFailure) {
        this.loadFailure = userErrorMessage(error);
        this.showNotice(this.loadFailure);
      }
      // Until then the channels look empty.
      this.retry = setTimeout(() => void this.loading.run(), RETRY_MS);
    }
  }

  private showPeople(channels: readonly VoiceChannelPresence[]): void {
    this.state.setState({
      people: Object.fromEntries(channels.map(({ channelId, participants }) => [channelId, participants])),
    });
  }

  /** Null removes the notice. */
  readonly showNotice = (notice: string | null): void => this.state.setState({ notice });

  /** Loaded each time, since rights and channels change. */
  async loadDestinations(userId: string): Promise<void> {
    try {
      const { channels } = await this.services.communitiesApi.getVoiceMoveDestinations(userId);
      this.state.setState(({ destinations }) => ({ destinations: { ...destinations, [userId]: channels } }));
    } catch (error) {
      this.showNotice(userErrorMessage(error));
    }
  }

  /** Where somebody may be moved from their voice channel, as far as it was loaded. */
  destinationsOf(userId: string): readonly { readonly id: string; readonly name: string }[] {
    const { people, destinations } = this.state.getState();
    return (destinations[userId] ?? []).filter(({ id }) => !people[id]?.some((one) => one.userId === userId));
  }

  move(userId: string, channelId: string): Promise<void> {
    return this.moderate(() => this.services.realtime.moveVoiceParticipant(userId, channelId));
  }

  disconnect(userId: string): Promise<void> {
    return this.moderate(() => this.services.realtime.disconnectVoiceParticipant(userId));
  }

  setMuted(userId: string, muted: boolean): Promise<void> {
    return this.moderate(() => this.services.realtime.setVoiceServerMute(userId, muted));
  }

  private async moderate(request: () => Promise<unknown>): Promise<void> {
    this.showNotice(null);
    try {
      await request();
    } catch (error) {
      this.showNotice(userErrorMessage(error));
    }
  }
}
