/*
 * Translates a code from remote playback into the fields of a telemetry event. Codes listed as
 * progress become successful diagnostics, and every other code becomes an audio graph error, so a
 * new harmless code has to be added to the list.
 */
import type { RemoteAudioDiagnostics, RemoteAudioIssueCode } from '../../audio/live/remote-audio-playback';
import type { TelemetryFields } from '../../core/connection-telemetry';

const PROGRESS: readonly RemoteAudioIssueCode[] = [
  'remote_track_subscribed',
  'remote_track_native_started',
  'remote_track_enhanced_started',
  'remote_track_fallback_started',
  'remote_track_cleanup',
];

/** A step or failure of playback as telemetry records it. */
export function playbackReport(
  code: RemoteAudioIssueCode,
  error?: unknown,
  diagnostics?: RemoteAudioDiagnostics,
): TelemetryFields {
  // Without diagnostics this is undefined, and spreading it below adds no fields.
  const details = diagnostics && {
    remote_track_ready_state: diagnostics.trackReadyState,
    remote_track_muted: diagnostics.trackMuted,
    remote_track_enabled: diagnostics.trackEnabled,
    element_has_src_object: diagnostics.elementHasSrcObject,
    element_paused: diagnostics.elementPaused,
    element_muted: diagnostics.elementMuted,
    element_autoplay: diagnostics.elementAutoplay,
    element_is_connected: diagnostics.elementIsConnected,
    element_ready_state: diagnostics.elementReadyState,
    element_volume: diagnostics.elementVolume,
    playback_sink_id: diagnostics.sinkId,
    play_result: diagnostics.playResult,
    cleanup_reason: diagnostics.cleanupReason,
  };
  const fields = { source_error_code: code, error, ...details };
  if (PROGRESS.includes(code)) {
    return { ...fields, event_name: 'audio_playback_diagnostic', outcome: 'success' };
  }
  // Both codes are only warnings, but their outcomes differ: a refused native play is
  // 'interrupted', a duplicate connection 'failed'. Any other code here is an error that has
  // 'failed'.
  const isMild = code === 'remote_track_native_play_failed' || code === 'duplicate_track_connection';
  return {
    ...fields,
    event_name: 'audio_graph_error',
    reason_code: 'unknown_error',
    level: isMild ? 'warn' : 'error',
    outcome: code === 'remote_track_native_play_failed' ? 'interrupted' : 'failed',
  };
}
