/*
 * Turns successive samples of one stream into events. Each sample is compared with the last value
 * remembered under the event's name, and a difference is passed to the report callback. First
 * frames are reported once, and a low frame rate once per drop. A layer the user picks goes
 * through the same memory, so the next sample that shows it stays quiet.
 */
import type { StreamTelemetryEventName, StreamTelemetryRole } from '@nadri/shared/telemetry/stream-telemetry';
import { type Metrics, numberOf, textOf } from '../../core/rtc-stats';
import type { StreamLayer } from '../streaming-telemetry';

const EXPECTED_FPS = 60;
/** Of the expected frames. */
const SEVERE_SHARE = 0.75;

type Report = (name: StreamTelemetryEventName, details: Metrics) => void;

/** Reports what has changed between two samples of a stream. */
export class StreamChanges {
  /**
   * Keyed by event name, so each kind of change needs its own name to have its own memory.
   */
  private readonly seen = new Map<StreamTelemetryEventName, string>();
  private isDegraded = false;

  constructor(
    private readonly role: StreamTelemetryRole,
    private readonly trackSid: string | null,
    private readonly report: Report,
  ) {}

  /** The first value is only remembered. */
  private notice(name: StreamTelemetryEventName, value: string | undefined, details: Metrics): void {
    // A value missing from one sample doesn't erase the remembered one: h264, nothing, h264
    // reports no change.
    if (value === undefined) return;
    const previous = this.seen.get(name);
    this.seen.set(name, value);
    if (previous !== undefined && previous !== value) this.report(name, details);
  }

  read(sample: Metrics, requested: Metrics): void {
    const track_sid = this.trackSid;
    if (this.role === 'viewer') {
      this.noticeFirst('FIRST_FRAME_RECEIVED', sample['frames_received']);
      this.noticeFirst('FIRST_FRAME_DECODED', sample['frames_decoded']);
      // The second counter is used only when the first is absent; a first counter of 0 still means
      // that nothing was rendered.
      this.noticeFirst('FIRST_FRAME_RENDERED', sample['frames_rendered'] ?? sample['presented_frames']);
    }
    const codec_mime_type = textOf(sample, 'codec_mime_type');
    const codec = codec_mime_type ?? textOf(sample, 'codec');
    this.notice('CODEC_CHANGED', codec, { codec, codec_mime_type: codec_mime_type ?? null, track_sid });
    const { width, height, quality_limitation_reason: reason, rid = null } = sample;
    // A zero or missing side gives no resolution, so a stream without a picture yet is not
    // reported as a change.
    const resolution = width && height ? `${width}x${height}` : undefined;
    this.notice('RESOLUTION_CHANGED', resolution, { width, height, track_sid });
    this.notice('QUALITY_LIMITATION_CHANGED', textOf(sample, 'quality_limitation_reason'), {
      reason,
      track_sid,
    });
    this.noticePath(sample);
    const layer = textOf(sample, 'selected_layer') ?? textOf(sample, 'rid');
    this.notice('LAYER_CHANGED', layer, { selected_layer: layer, rid, track_sid });
    this.noticeFrameRate(sample, requested);
    const decoder_implementation = textOf(sample, 'decoder_implementation');
    this.notice('DECODER_BACKEND_CHANGED', decoder_implementation, { decoder_implementation });
  }

  /** The user has asked for another layer. */
  requestLayer({ requestedLayer, selectedLayer, reason }: StreamLayer): void {
    const layer = selectedLayer || requestedLayer;
    // Unlike in notice, a first value is reported here, since it comes from the user's choice.
    // Repeating the current layer does nothing.
    if (this.seen.get('LAYER_CHANGED') === layer) return;
    this.seen.set('LAYER_CHANGED', layer);
    this.report('LAYER_CHANGED', {
      track_sid: this.trackSid,
      requested_layer: requestedLayer,
      selected_layer: layer,
      reason,
    });
  }

  private noticeFirst(name: StreamTelemetryEventName, frames: unknown): void {
    if (!frames || this.seen.has(name)) return;
    // Only the presence of the key matters; the stored text is never compared.
    this.seen.set(name, '');
    this.report(name, { track_sid: this.trackSid });
  }

  private noticePath(sample: Metrics): void {
    const {
      ice_network_path = null,
      ice_protocol = null,
      ice_local_candidate_type = null,
      ice_remote_candidate_type = null,
    } = sample;
    // The protocol is part of the compared value, so host-relay:udp to host-relay:tcp counts as a
    // change although the path is the same.
    this.notice('ICE_PAIR_CHANGED', ice_network_path ? `${ice_network_path}:${ice_protocol}` : undefined, {
      ice_local_candidate_type,
      ice_remote_candidate_type,
      ice_protocol,
      ice_network_path,
    });
  }

  private noticeFrameRate(sample: Metrics, requested: Metrics): void {
    const expected =
      numberOf(sample, 'requested_fps') ??
      numberOf(requested, 'requested_fps') ??
      numberOf(requested, 'capture_source_fps') ??
      EXPECTED_FPS;
    // A sender is judged by what it encodes or sends, a viewer by what it renders or decodes, with
    // the first figure available winning.
    const observed =
      this.role === 'sender'
        ? (numberOf(sample, 'mf_encoded_fps') ?? numberOf(sample, 'sent_fps'))
        : (numberOf(sample, 'rendered_fps') ?? numberOf(sample, 'decoded_fps'));
    // With 60 expected frames the limit is 45: 44 counts as degraded, 45 doesn't. With 30 expected
    // it is 22.5. A missing rate counts as not degraded.
    const isDegraded = observed !== undefined && observed < SEVERE_SHARE * expected;
    if (isDegraded && !this.isDegraded) {
      this.report('SEVERE_FPS_DEGRADATION', {
        reason: `${this.role}_fps_below_target`,
        track_sid: this.trackSid,
      });
    }
    // Stored on every sample, so a long drop is reported once and a new report needs a recovery,
    // or a sample without a rate, in between.
    this.isDegraded = isDegraded;
  }
}
