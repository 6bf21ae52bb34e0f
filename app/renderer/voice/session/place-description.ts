/*
 * Builds a plain snapshot for the log from the channel's state and the current stay, stamped with
 * the time in UTC. Either the stay or the connection may be absent: their ids then become null,
 * the flags false and the counter of attempts 0.
 */
import type { VoiceChannelState } from '../voice-channel';
import type { VoiceStay } from './voice-stay';

/** For the log: what a decision about the voice channel was based on. */
export function describePlace(
  { status, desired, serverParticipation, mediaSession, connection, ...state }: VoiceChannelState,
  stay: VoiceStay | null,
) {
  // The user's own mute and the moderator's are logged side by side, because either can explain a
  // silent microphone.
  const { muted, serverMuted, transmitting } = state;
  return {
    timestampUtc: new Date().toISOString(),
    status,
    desired,
    serverParticipation,
    mediaSession,
    voiceSessionId: stay?.voiceSessionId ?? null,
    communityId: connection?.communityId ?? null,
    currentChannelId: connection?.channelId ?? null,
    targetChannelId: stay?.channelId ?? null,
    room: !!stay?.room,
    reconnectActive: stay?.recovery.active ?? false,
    reconnectAttemptCounter: stay?.trace.snapshot().attempt_number ?? 0,
    pendingJoin: !!stay?.joining,
    microphone: { userMuted: muted, serverMuted, transmitting },
  };
}
