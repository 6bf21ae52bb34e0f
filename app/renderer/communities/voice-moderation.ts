import type { CommunitiesClient } from '@nadri/api-client';
import { createStore } from 'zustand/vanilla';
import type { RealtimeClient } from '../core/realtime-client';
import { userErrorMessage } from '../core/user-error-message';

export interface VoiceModerationState {
  /** The channels that each person may be moved to, as far as they were asked for. */
  readonly destinations: Readonly<Record<string, readonly { readonly id: string; readonly name: string }[]>>;
  /** Why the last thing done in a voice channel failed. */
  readonly error: string | null;
}

type Services = Pick<
  RealtimeClient,
  'moveVoiceParticipant' | 'disconnectVoiceParticipant' | 'setVoiceServerMute'
>;

/** What moderators do to others in voice channels. Who is where then comes from the service. */
export class VoiceModeration {
  readonly state = createStore<VoiceModerationState>(() => ({ destinations: {}, error: null }));

  constructor(
    private readonly api: Pick<CommunitiesClient, 'getVoiceMoveDestinations'>,
    private readonly realtime: Services,
  ) {}

  /** Asked anew each time, since rights and channels change. */
  async loadDestinations(userId: string): Promise<void> {
    try {
      const { channels } = await this.api.getVoiceMoveDestinations(userId);
      this.state.setState(({ destinations }) => ({ destinations: { ...destinations, [userId]: channels } }));
    } catch (error) {
      this.tell(userErrorMessage(error));
    }
  }

  move(userId: string, channelId: string): Promise<void> {
    return this.run(() => this.realtime.moveVoiceParticipant(userId, channelId));
  }

  disconnect(userId: string): Promise<void> {
    return this.run(() => this.realtime.disconnectVoiceParticipant(userId));
  }

  setMuted(userId: string, muted: boolean): Promise<void> {
    return this.run(() => this.realtime.setVoiceServerMute(userId, muted));
  }

  readonly tell = (error: string | null): void => this.state.setState({ error });

  private async run(request: () => Promise<unknown>): Promise<void> {
    this.tell(null);
    try {
      await request();
    } catch (error) {
      this.tell(userErrorMessage(error));
    }
  }
}
