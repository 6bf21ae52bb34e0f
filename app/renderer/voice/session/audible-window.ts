/*
 * Has the platform unmute the window's sound and records the result with the stay. A failed
 * platform call is recorded and not thrown, so the caller can go on.
 */
import type { PlatformAdapter } from '../../platform/platform';
import type { VoiceStay } from './voice-stay';

/** The host may have muted the whole window. */
export async function ensureAudible(
  platform: Pick<PlatformAdapter, 'ensureAudioOutputUnmuted'>,
  stay: VoiceStay,
): Promise<void> {
  try {
    const { wasMuted, isMuted } = await platform.ensureAudioOutputUnmuted();
    // The code tells how it was before, the outcome how it is now.
    stay.record({
      event_name: 'audio_playback_diagnostic',
      source_error_code: wasMuted ? 'web_contents_audio_unmuted' : 'web_contents_audio_not_muted',
      playback_sink_id: 'default',
      outcome: isMuted ? 'failed' : 'success',
    });
  } catch (error) {
    stay.record({
      event_name: 'audio_graph_error',
      level: 'error',
      source_error_code: 'web_contents_audio_mute_check_failed',
      outcome: 'failed',
      error,
    });
  }
}
