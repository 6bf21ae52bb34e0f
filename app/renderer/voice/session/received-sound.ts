/*
 * Samples the receiving statistics of one remote audio track at fixed times and records each
 * sample as telemetry. The loop keeps the previous totals to work out what has arrived in between.
 * It ends early when the caller says it is over, the track has ended, or the statistics can't be
 * read.
 */
import type { RemoteTrack, RemoteTrackPublication } from 'livekit-client';
import type { TelemetryFields } from '../../core/connection-telemetry';

/**
 * Counted from the start, not from one another, and in rising order, as the loop takes
 * differences.
 */
const SAMPLE_TIMES_MS = [0, 2_000, 5_000, 10_000, 20_000, 30_000];

interface Observed {
  readonly track: RemoteTrack;
  readonly publication: RemoteTrackPublication;
  readonly identity: string;
  /**
   * Asked anew before each sample, so the caller can end the loop without a handle to it.
   */
  readonly isOver: () => boolean;
  /** How the user hears it. */
  readonly wishes: () => Partial<TelemetryFields>;
  readonly record: (fields: TelemetryFields) => void;
}

interface Received {
  readonly packetsReceived?: number;
  readonly bytesReceived?: number;
  readonly audioLevel?: number;
}

export const publicationFields = (
  { trackSid, isSubscribed, track }: RemoteTrackPublication,
  identity: string,
) => ({
  remote_participant_identity: identity,
  remote_track_sid: trackSid,
  publication_subscribed: isSubscribed,
  ...(track && {
    remote_track_ready_state: track.mediaStreamTrack.readyState,
    remote_track_muted: track.mediaStreamTrack.muted,
    remote_track_enabled: track.mediaStreamTrack.enabled,
  }),
});

/** Records what arrives of a voice in its first half minute, when most faults show. */
export async function followReceivedSound(observed: Observed): Promise<void> {
  const { track, publication, identity, isOver, wishes, record } = observed;
  let packets = 0;
  let bytes = 0;
  for (const [index, time] of SAMPLE_TIMES_MS.entries()) {
    // The third sample waits 5000 - 2000 = 3000 ms. The first has no predecessor, so its pause is
    // 0 and it is taken at once. Time spent reading the statistics comes on top.
    const pause = time - (SAMPLE_TIMES_MS[index - 1] ?? 0);
    if (pause > 0) await new Promise((resolve) => setTimeout(resolve, pause));
    // Checked after the pause, since the room may have closed or the track ended during it.
    if (isOver() || track.mediaStreamTrack.readyState === 'ended') return;
    let received: Received;
    try {
      received = await receivedOf(track);
    } catch (error) {
      record({
        event_name: 'audio_graph_error',
        level: 'error',
        source_error_code: 'remote_track_rtp_stats_failed',
        remote_participant_identity: identity,
        remote_track_sid: publication.trackSid,
        outcome: 'failed',
        error,
      });
      // One failure is enough to report; further samples are given up.
      return;
    }
    // A report without an entry for incoming audio counts as zeros, which tells silence on the
    // wire from a failed query.
    const { packetsReceived = 0, bytesReceived = 0, audioLevel = 0 } = received;
    record({
      event_name: 'audio_playback_diagnostic',
      source_error_code: 'remote_track_rtp_stats',
      ...publicationFields(publication, identity),
      packets_received: packetsReceived,
      bytes_received: bytesReceived,
      packets_received_delta: index === 0 ? 0 : Math.max(0, packetsReceived - packets),
      bytes_received_delta: index === 0 ? 0 : Math.max(0, bytesReceived - bytes),
      audio_level: audioLevel,
      stats_sample_index: index,
      ...wishes(),
      playback_sink_id: 'default',
      outcome: 'success',
    });
    // Totals for the next difference: after 100 packets a total of 260 gives 160. Should a counter
    // start again at 40, the difference is held at 0 and not negative.
    packets = packetsReceived;
    bytes = bytesReceived;
  }
}

async function receivedOf(track: RemoteTrack): Promise<Received> {
  const report = await track.getRTCStatsReport();
  // There may be no report at all, which leaves an empty list and then an empty result.
  const entries: (Received & { type: string; kind?: string })[] = [...(report?.values() ?? [])];
  return entries.findLast(({ type, kind }) => type === 'inbound-rtp' && kind === 'audio') ?? {};
}
