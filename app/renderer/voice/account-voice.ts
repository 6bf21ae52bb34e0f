/*
 * Connects the account's one voice session with what happens around it: events from the service,
 * changed settings and the closing of the page end in calls on `session`. The constructor only
 * builds the session; `start` does the wiring and returns the function that leaves the channel and
 * takes the wiring down. Presence events pass through the tracker, which decides whether a join or
 * leave sound is due. A command to move is carried out and its result reported back.
 */
import { subscribeAudioSettings } from '../audio/audio-settings';
import { SystemSoundPlayer } from '../audio/live/system-sounds';
import type { AccountPart } from '../core/account-part';
import type { RealtimeClient } from '../core/realtime-client';
import type { VoiceChannelPresence, VoiceModerationCommand } from '../core/realtime-events';
import { subscribeRealtime } from '../core/realtime-subscription';
import { userErrorMessage } from '../core/user-error-message';
import type { PlatformAdapter } from '../platform/platform';
import { VoicePresenceTracker } from './presence-cues';
import { VoiceChannelSession, type VoiceChannelSessionServices } from './session/voice-channel-session';

interface AccountVoiceServices extends Omit<VoiceChannelSessionServices, 'sounds' | 'openRoom'> {
  readonly userId: string;
  readonly realtime: VoiceChannelSessionServices['realtime'] &
    Pick<RealtimeClient, 'on' | 'off' | 'reportVoiceMoveResult'>;
  readonly platform: VoiceChannelSessionServices['platform'] &
    Pick<PlatformAdapter, 'getInputSettings' | 'onInputSettingsChanged' | 'getSystemSoundData'>;
  /** The user may be in a channel in another tab of the browser. */
  isTalkingElsewhere(): Promise<boolean>;
}

/** The account's voice channels: the user's session, and what the service says about it. */
export class AccountVoice implements AccountPart {
  readonly session: VoiceChannelSession;
  private readonly tracker = new VoicePresenceTracker();

  constructor(private readonly services: AccountVoiceServices) {
    this.session = new VoiceChannelSession({
      ...services,
      sounds: new SystemSoundPlayer((name) => services.platform.getSystemSoundData(name)),
      openRoom: async (surroundings) => {
        // Loaded when a room is opened, so the room's code is no part of what the application
        // needs at its start.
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
    // Takes over the present mode at once; the subscription below is there for later changes.
    session.talk.setMode(platform.getInputSettings().microphoneActivationMode);
    window.addEventListener('pagehide', leave);
    const stops = [
      subscribeRealtime(realtime, {
        'voice:disconnected': ({ reason, voiceSessionId }) => session.dismissed(reason, voiceSessionId),
        'voice:moderation:state': ({ serverMuted }) => session.setServerMuted(serverMuted),
        'voice:moderation:command': (command) => void this.obey(command),
        'voice:participants': (presence) => this.playCue(presence),
        'realtime:ready': () => {
          // Rights may have changed while no events could arrive, so they are asked for anew once
          // the session knows that the connection is back.
          session.connectionRestored();
          session.refreshMediaPermissions();
        },
        'community:updated': ({ communityId }) => {
          const { connection } = session.state.getState();
          // Without a connection the left side is undefined, so nothing is asked for.
          if (connection?.communityId === communityId) session.refreshMediaPermissions();
        },
        disconnect: () => {
          // The first presence after the gap becomes the new starting point. Otherwise all who
          // came or went in the meantime would be announced by a sound.
          this.tracker.reset();
          session.connectionLost();
        },
        closing: leave,
      }),
      platform.onInputSettingsChanged(({ microphoneActivationMode }) =>
        session.talk.setMode(microphoneActivationMode),
      ),
      subscribeAudioSettings(({ allowGameMode }) => session.setGameModeAllowed(allowGameMode)),
      () => window.removeEventListener('pagehide', leave),
    ];
    return () => {
      // Not awaited: the subscriptions below are removed while the disconnecting may still be
      // under way.
      leave();
      for (const stop of stops) stop();
    };
  }

  /**
   * Outside a channel the tracker forgets what it knew, so coming back to the same channel starts
   * afresh. Presence of a channel other than the user's own is passed over and leaves the tracker
   * as it was.
   */
  private playCue(presence: VoiceChannelPresence): void {
    const { channelId } = this.session;
    if (!channelId) this.tracker.reset();
    else if (channelId === presence.channelId) this.compare(presence);
  }

  private compare(presence: VoiceChannelPresence): void {
    const { hasJoined, hasLeft } = this.tracker.update(presence, this.services.userId);
    // One sound replaces the other.
    if (hasLeft) this.session.playSound('voice-leave');
    else if (hasJoined) this.session.playSound('voice-join');
  }

  private async obey({ type, channelId, requestId }: VoiceModerationCommand): Promise<void> {
    const { realtime, isTalkingElsewhere } = this.services;
    // While the user talks in another tab, this one neither moves nor reports: a result from here
    // would speak for a session that it does not hold.
    if (type !== 'move' || (await isTalkingElsewhere())) return;
    try {
      await this.session.move(channelId);
      realtime.reportVoiceMoveResult(requestId, true);
    } catch (error) {
      realtime.reportVoiceMoveResult(requestId, false, userErrorMessage(error));
    }
  }
}
