import { SystemSoundPlayer } from '../audio/live/system-sounds';
import type { AccountPart } from '../core/account-part';
import type { RealtimeClient } from '../core/realtime-client';
import type { VoiceModerationCommand } from '../core/realtime-events';
import { subscribeRealtime } from '../core/realtime-subscription';
import { userErrorMessage } from '../core/user-error-message';
import type { PlatformAdapter } from '../platform/platform';
import { VoiceChannelSession, type VoiceChannelSessionServices } from './session/voice-channel-session';

interface AccountVoiceServices extends Omit<VoiceChannelSessionServices, 'sounds' | 'sources' | 'openRoom'> {
  readonly realtime: VoiceChannelSessionServices['realtime'] &
    Pick<RealtimeClient, 'on' | 'off' | 'reportVoiceMoveResult'>;
  readonly platform: VoiceChannelSessionServices['sources'] &
    Pick<PlatformAdapter, 'getInputSettings' | 'onInputSettingsChanged' | 'getSystemSoundData'>;
}

/** The account's voice channels: the user's session, and what the service says about it. */
export class AccountVoice implements AccountPart {
  readonly session: VoiceChannelSession;

  constructor(private readonly services: AccountVoiceServices) {
    this.session = new VoiceChannelSession({
      ...services,
      sounds: new SystemSoundPlayer((name) => services.platform.getSystemSoundData(name)),
      sources: services.platform,
      openRoom: async (surroundings) => {
        const { VoiceRoom } = await import('./session/voice-room');
        return new VoiceRoom(surroundings);
      },
    });
  }

  start(): () => void {
    const { session } = this;
    const { realtime, platform } = this.services;
    // The session shows by itself why it has failed.
    const leave = () => void session.disconnect().catch(() => {});
    session.talk.setMode(platform.getInputSettings().microphoneActivationMode);
    window.addEventListener('pagehide', leave);
    const stops = [
      subscribeRealtime(realtime, {
        'voice:disconnected': ({ reason, voiceSessionId }) => session.dismissed(reason, voiceSessionId),
        'voice:moderation:state': ({ serverMuted }) => session.setServerMuted(serverMuted),
        'voice:moderation:command': (command) => void this.obey(command),
        'realtime:ready': () => session.refreshMediaPermissions(),
        'community:updated': ({ communityId }) => {
          const { connection } = session.state.getState();
          if (connection?.communityId === communityId) session.refreshMediaPermissions();
        },
        disconnect: () => session.connectionLost(),
        closing: leave,
      }),
      platform.onInputSettingsChanged(({ microphoneActivationMode }) =>
        session.talk.setMode(microphoneActivationMode),
      ),
      () => window.removeEventListener('pagehide', leave),
    ];
    return () => {
      leave();
      for (const stop of stops) stop();
    };
  }

  private async obey({ type, channelId, requestId }: VoiceModerationCommand): Promise<void> {
    if (type !== 'move') return;
    const { realtime } = this.services;
    try {
      await this.session.move(channelId);
      realtime.reportVoiceMoveResult(requestId, true);
    } catch (error) {
      realtime.reportVoiceMoveResult(requestId, false, userErrorMessage(error));
    }
  }
}
