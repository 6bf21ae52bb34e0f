/*
 * Turns one WebRTC statistics report of a shared screen into a flat record of metrics, with one
 * sampler for the sending side and one for the receiving side. Each sampler fetches the report,
 * picks the entries that matter, reads the capture settings as a fallback, and spreads in the
 * codec and network figures; the sending side also adds its encoding parameters. Statistics hold
 * running totals, so figures per second go through the caller's `Rates`, which has to live longer
 * than one sample. A count that the report lacks is passed on as undefined and not as 0, since 0
 * would read as a measurement.
 */
import {
  flagOf,
  type Metrics,
  millisecondsOf,
  numberOf,
  rounded,
  type Stats,
  StatsReport,
  textOf,
  withoutMissing,
} from '../../core/rtc-stats';
import type { Rates } from './rates';

/** A shared screen, sent or received. */
export interface MeasuredTrack {
  readonly mediaStreamTrack: MediaStreamTrack;
  /**
   * Read for its live encoding parameters. Without it the metrics fall back to the parameters kept
   * from the publication.
   */
  readonly sender?: RTCRtpSender | undefined;
  getRTCStatsReport(): Promise<RTCStatsReport | undefined>;
}

export interface MeasuredSender {
  readonly track: MeasuredTrack;
  /**
   * Some figures are looked up under two names, such as `requested_width` and then `width`, so
   * either spelling may be supplied.
   */
  readonly requested: Metrics;
  /** Those at the publication, for a sender that can no longer be asked. */
  readonly senderParameters: RTCRtpSendParameters | undefined;
  /**
   * Has to be the same object at each sample of a stream, because a rate needs the count of an
   * earlier sample.
   */
  readonly rates: Rates;
}

export interface MeasuredViewer {
  readonly track: MeasuredTrack;
  readonly requested: Metrics;
  /**
   * While this is null, the playback figures and the rendered size are left undefined and the rest
   * is still measured.
   */
  readonly videoElement: HTMLVideoElement | null;
  readonly rates: Rates;
}

async function reportOf(track: MeasuredTrack): Promise<StatsReport> {
  // A rejected request for statistics becomes an undefined report, so the sampler goes on and can
  // still give the capture settings and the requested values.
  return new StatsReport(await track.getRTCStatsReport().catch(() => undefined));
}

function settingsOf({ mediaStreamTrack }: MeasuredTrack): MediaTrackSettings {
  try {
    // A throw here costs only the figures taken from the settings, because the empty object makes
    // each lookup find nothing.
    return mediaStreamTrack.getSettings();
  } catch {
    return {};
  }
}

/** Undefined while one of them is 0. */
function perFrame(milliseconds: number | undefined, frames: number | undefined): number | undefined {
  // The check also prevents a division by zero. With 1200 ms spent on 300 frames the result is 4
  // ms for a frame.
  return milliseconds && frames ? rounded(milliseconds / frames) : undefined;
}

/**
 * Converts bytes to bits and rounds to a whole number, so 125000 bytes per second become 1000000.
 * A missing rate stays undefined, where multiplying it would give NaN.
 */
const wholeBits = (bytesPerSecond: number | undefined) =>
  bytesPerSecond === undefined ? undefined : rounded(bytesPerSecond * 8, 0);

export async function sampleSenderMetrics(stream: MeasuredSender): Promise<Metrics> {
  const { track, requested, rates } = stream;
  const report = await reportOf(track);
  const capture = settingsOf(track);
  // With simulcast there is one outbound entry for each layer. The frame and encoder figures below
  // describe the largest layer, while the bytes are summed over the layers.
  const layers = report.videos('outbound-rtp');
  const top = largest(layers);
  // The capture track's id tells the screen's source from others that the same report may list.
  const source = sourceOf(report, track.mediaStreamTrack.id);
  // These are the receiver's reports on what arrived, the origin of the loss figures. Before the
  // first one `remote` is undefined, and so are they.
  const [remote] = report.videos('remote-inbound-rtp');
  // Goes into the keys of the frame rates below. When another layer becomes the largest, its
  // totals are read under a key of their own and are not compared with the totals of the former
  // one.
  const topId = textOf(top, 'id');

  const captureFps = numberOf(capture, 'frameRate');
  // The encoded size comes first, as the encoder may scale the picture down. The captured size
  // stands in until the layer reports one.
  const width = numberOf(top, 'frameWidth') ?? numberOf(capture, 'width');
  const height = numberOf(top, 'frameHeight') ?? numberOf(capture, 'height');
  const framesCaptured = numberOf(top, 'framesCaptured') ?? numberOf(source, 'frames');
  const framesSent = numberOf(top, 'framesSent');
  const framesEncoded = numberOf(top, 'framesEncoded');
  const encodeSeconds = numberOf(top, 'totalEncodeTime');
  // The guard keeps undefined from turning into NaN. A total of 0 also passes through, and
  // `perFrame` then gives undefined.
  const encodeMsPerFrame = perFrame(encodeSeconds && encodeSeconds * 1000, framesEncoded);
  // A layer without `bytesSent` adds no element. An empty list therefore means that nothing was
  // reported, and the sum is undefined instead of 0. Layers with 1000 and 4000 bytes give 5000.
  const sizes = layers.flatMap((layer) => numberOf(layer, 'bytesSent') ?? []);
  const bytesSent = sizes.length > 0 ? sizes.reduce((sum, size) => sum + size, 0) : undefined;
  const fractionLost = numberOf(remote, 'fractionLost');
  // The cast adds a field that the `Stats` type does not offer directly. It holds seconds by
  // reason, converted to milliseconds below.
  const limitations = (top as { qualityLimitationDurations?: object } | undefined)
    ?.qualityLimitationDurations;
  // The order of the spreads matters, since a later key replaces an earlier one. `rtt_ms` of the
  // candidate pair takes the place of the receiver's, and `rid` and `scalability_mode` of the
  // chosen encoding take the place of the top layer's, whenever those parts contain them.
  return withoutMissing({
    requested_width: numberOf(requested, 'requested_width') ?? numberOf(requested, 'width'),
    requested_height: numberOf(requested, 'requested_height') ?? numberOf(requested, 'height'),
    requested_fps: numberOf(requested, 'requested_fps') ?? numberOf(requested, 'capture_source_fps'),
    requested_bitrate_bps:
      numberOf(requested, 'requested_bitrate_bps') ?? numberOf(requested, 'target_bitrate_bps'),
    requested_layer: textOf(requested, 'requested_layer'),
    actual_capture_width: numberOf(capture, 'width'),
    actual_capture_height: numberOf(capture, 'height'),
    actual_capture_fps: captureFps,
    capture_content_hint: textOf(track.mediaStreamTrack, 'contentHint'),
    media_source_width: numberOf(source, 'width'),
    media_source_height: numberOf(source, 'height'),
    media_source_fps: numberOf(source, 'framesPerSecond'),
    media_source_frames: numberOf(source, 'frames'),
    capture_frame_interval_ms: captureFps ? rounded(1000 / captureFps) : undefined,
    capture_source_fps: captureFps,
    width,
    height,
    encoded_width: width,
    encoded_height: height,
    frames_captured: framesCaptured,
    captured_fps: rounded(rates.read(`captured:${topId}:${textOf(source, 'id')}`, framesCaptured)),
    frames_per_second: numberOf(top, 'framesPerSecond'),
    frames_sent: framesSent,
    frames_encoded: framesEncoded,
    frames_dropped: numberOf(top, 'framesDropped'),
    frames_discarded: numberOf(top, 'framesDiscarded'),
    sent_fps: rounded(rates.read(`sent:${topId}`, framesSent)),
    mf_encoded_fps: rounded(rates.read(`encoded:${topId}`, framesEncoded)),
    total_encode_time_ms: millisecondsOf(top, 'totalEncodeTime'),
    encode_ms_per_frame: encodeMsPerFrame,
    bytes_sent: bytesSent,
    actual_bitrate_bps: wholeBits(rates.read('bytesSent', bytesSent)),
    packets_sent: numberOf(top, 'packetsSent'),
    retransmitted_packets_sent: numberOf(top, 'retransmittedPacketsSent'),
    retransmitted_bytes_sent: numberOf(top, 'retransmittedBytesSent'),
    nack_count: numberOf(top, 'nackCount'),
    pli_count: numberOf(top, 'pliCount'),
    fir_count: numberOf(top, 'firCount'),
    keyframes_encoded: numberOf(top, 'keyFramesEncoded'),
    encode_latency_ms: encodeMsPerFrame,
    rtt_ms: millisecondsOf(remote, 'roundTripTime'),
    packet_loss_fraction: fractionLost,
    packet_loss_percent: fractionLost === undefined ? undefined : rounded(fractionLost * 100),
    packets_lost: numberOf(remote, 'packetsLost'),
    encoder_implementation: textOf(top, 'encoderImplementation'),
    power_efficient_encoder: flagOf(top, 'powerEfficientEncoder'),
    quality_limitation_reason: textOf(top, 'qualityLimitationReason'),
    quality_limitation_cpu_ms: millisecondsOf(limitations, 'cpu'),
    quality_limitation_bandwidth_ms: millisecondsOf(limitations, 'bandwidth'),
    quality_limitation_other_ms: millisecondsOf(limitations, 'other'),
    rid: textOf(top, 'rid'),
    scalability_mode: textOf(top, 'scalabilityMode'),
    ...codecStats(report, top),
    ...selectedCandidatePairStats(report),
    ...senderParameterStats(track, stream.senderParameters),
  });
}

/**
 * Compares layers by area, with a missing side counted as 0. Of 320x180 (57600) and 1280x720
 * (921600) the second wins. On equal areas the earlier layer stays, so before any sizes are known
 * the first one is taken.
 */
function largest(layers: readonly object[]): Stats {
  const sizeOf = (layer: Stats) =>
    (numberOf(layer, 'frameWidth') ?? 0) * (numberOf(layer, 'frameHeight') ?? 0);
  // The explicit initial value lets an empty list give undefined; without an initial value
  // `reduce` would throw.
  return layers.reduce<Stats>(
    (top, layer) => (top === undefined || sizeOf(layer) > sizeOf(top) ? layer : top),
    undefined,
  );
}

/**
 * Looks for the source of this very track first, then takes the first video source, and last the
 * first source that names a track.
 */
function sourceOf(report: StatsReport, trackId: string): Stats {
  const videos = report.videos('media-source');
  // Sources outside `videos` are let in only if they carry a track identifier, so that they can
  // still be matched by id.
  const sources = report
    .ofType('media-source')
    .filter((source) => videos.includes(source) || textOf(source, 'trackIdentifier'));
  return sources.find((source) => textOf(source, 'trackIdentifier') === trackId) ?? videos[0] ?? sources[0];
}

export async function sampleViewerMetrics(stream: MeasuredViewer): Promise<Metrics> {
  const { track, requested, videoElement, rates } = stream;
  const report = await reportOf(track);
  const capture = settingsOf(track);
  const [inbound] = report.videos('inbound-rtp');
  const quality = videoElement?.getVideoPlaybackQuality();

  const received = numberOf(inbound, 'framesReceived');
  const decoded = numberOf(inbound, 'framesDecoded');
  const presented = numberOf(quality, 'totalVideoFrames');
  const bytesReceived = numberOf(inbound, 'bytesReceived');
  const packetsReceived = numberOf(inbound, 'packetsReceived');
  const packetsLost = numberOf(inbound, 'packetsLost');
  // The share of loss is taken of all packets expected: 990 received and 10 lost give 1000, hence
  // 1 percent. A total of 0 leaves the percentage undefined.
  const packets = (packetsReceived ?? 0) + (packetsLost ?? 0);
  const decodeSeconds = numberOf(inbound, 'totalDecodeTime');
  // Unlike the decode time, a total of 0 seconds is kept here and gives 0 ms, provided that some
  // frames were decoded.
  const processingSeconds = numberOf(inbound, 'totalProcessingDelay');
  // Tells how many frames one stage is ahead of the next, such as 120 received and 117 decoded,
  // which gives 3. The counts may come from different sources, so a negative difference is raised
  // to 0.
  const ahead = (first: number | undefined, second: number | undefined) =>
    first === undefined || second === undefined ? undefined : Math.max(0, first - second);
  return withoutMissing({
    width: numberOf(inbound, 'frameWidth') ?? numberOf(capture, 'width'),
    height: numberOf(inbound, 'frameHeight') ?? numberOf(capture, 'height'),
    render_width: numberOf(videoElement, 'videoWidth') || undefined,
    render_height: numberOf(videoElement, 'videoHeight') || undefined,
    frames_received: received,
    received_fps: rounded(numberOf(inbound, 'framesPerSecond') ?? rates.read('received', received)),
    bytes_received: bytesReceived,
    actual_bitrate_bps: wholeBits(rates.read('bytesReceived', bytesReceived)),
    packets_received: packetsReceived,
    packets_lost: packetsLost,
    packet_loss_percent: packets ? rounded(((packetsLost ?? 0) / packets) * 100) : undefined,
    jitter_ms: millisecondsOf(inbound, 'jitter'),
    nack_count: numberOf(inbound, 'nackCount'),
    pli_count: numberOf(inbound, 'pliCount'),
    fir_count: numberOf(inbound, 'firCount'),
    frames_decoded: decoded,
    decoded_fps: rounded(rates.read('decoded', decoded)),
    frames_rendered: numberOf(inbound, 'framesRendered'),
    rendered_fps: rounded(
      rates.read('rendered', numberOf(inbound, 'framesRendered')) ?? rates.read('presented', presented),
    ),
    frames_dropped: numberOf(inbound, 'framesDropped'),
    presented_frames: presented,
    total_video_frames: presented,
    dropped_video_frames: numberOf(quality, 'droppedVideoFrames'),
    freeze_count: numberOf(inbound, 'freezeCount'),
    pause_count: numberOf(inbound, 'pauseCount'),
    total_decode_time_ms: millisecondsOf(inbound, 'totalDecodeTime'),
    decode_ms_per_frame: perFrame(decodeSeconds && decodeSeconds * 1000, decoded),
    jitter_buffer_delay_ms: millisecondsOf(inbound, 'jitterBufferDelay'),
    jitter_buffer_emitted_count: numberOf(inbound, 'jitterBufferEmittedCount'),
    total_processing_delay_ms: millisecondsOf(inbound, 'totalProcessingDelay'),
    processing_delay_ms:
      processingSeconds !== undefined && decoded ? rounded((processingSeconds * 1000) / decoded) : undefined,
    receive_decode_ahead_frames: ahead(received, decoded),
    decode_render_ahead_frames: ahead(decoded, presented),
    decoder_implementation: textOf(inbound, 'decoderImplementation'),
    power_efficient_decoder: flagOf(inbound, 'powerEfficientDecoder'),
    rid: textOf(inbound, 'rid'),
    scalability_mode: textOf(inbound, 'scalabilityMode'),
    requested_layer: textOf(requested, 'requested_layer'),
    selected_layer: textOf(inbound, 'rid') ?? textOf(requested, 'selected_layer'),
    ...codecStats(report, inbound),
    ...selectedCandidatePairStats(report),
  });
}

/**
 * Follows the stream's `codecId` to the codec entry and takes its format line apart. Without an id
 * it adds no keys at all; with an id but no matching details, the type, payload type and format
 * line are given as null.
 */
export function codecStats(report: StatsReport, stream: Stats): Metrics {
  const id = textOf(stream, 'codecId');
  if (!id) return {};
  const codec = report.entry(id);
  const mimeType = textOf(codec, 'mimeType');
  const format = textOf(codec, 'sdpFmtpLine');
  const parameters = new Map(
    (format ?? '').split(/[;\s]+/).map((part) => {
      // The part `packetization-mode=1` becomes the pair of that name and "1". A name with no
      // value, or with an empty one, maps to undefined.
      const [name, value] = part.split('=', 2);
      return [name, value || undefined];
    }),
  );
  return withoutMissing({
    codec_id: id,
    codec_mime_type: mimeType ?? null,
    codec_payload_type: numberOf(codec, 'payloadType') ?? null,
    sdp_fmtp_line: format ?? null,
    codec: mimeType?.split('/').at(-1)?.toLowerCase(),
    codec_profile_level_id: parameters.get('profile-level-id'),
    codec_packetization_mode: parameters.get('packetization-mode'),
    codec_level_asymmetry_allowed: parameters.get('level-asymmetry-allowed'),
  });
}

/**
 * Describes the network path in use. The report may list many pairs that were tried, so a pair
 * counts only if its check succeeded and it was also nominated or selected. Both flags are
 * accepted because browsers differ in which one they give.
 */
export function selectedCandidatePairStats(report: StatsReport): Metrics {
  const pair = report
    .ofType('candidate-pair')
    .find(
      (one) => textOf(one, 'state') === 'succeeded' && (flagOf(one, 'nominated') || flagOf(one, 'selected')),
    );
  if (!pair) return {};
  const local = report.entry(textOf(pair, 'localCandidateId'));
  const remote = report.entry(textOf(pair, 'remoteCandidateId'));
  const localType = textOf(local, 'candidateType');
  const remoteType = textOf(remote, 'candidateType');
  // The path joins both types, as in "host-srflx", and needs both to be known.
  return withoutMissing({
    rtt_ms: millisecondsOf(pair, 'currentRoundTripTime'),
    available_outgoing_bitrate_bps: rounded(numberOf(pair, 'availableOutgoingBitrate'), 0),
    ice_local_candidate_type: localType,
    ice_remote_candidate_type: remoteType,
    ice_protocol: textOf(local, 'protocol') ?? textOf(pair, 'protocol'),
    ice_network_path: localType && remoteType && `${localType}-${remoteType}`,
  });
}

/**
 * Describes the encodings, preferring what the sender says now over the parameters kept from the
 * publication. `sender_parameters_source` records which of the two was used.
 */
export function senderParameterStats(
  { sender }: Pick<MeasuredTrack, 'sender'>,
  kept: RTCRtpSendParameters | undefined,
): Metrics {
  const live = parametersOf(sender);
  const parameters = live ?? kept;
  const encodings = parameters?.encodings ?? [];
  // Only an explicit false switches an encoding off, so one without the field counts as active.
  const active = encodings.filter((encoding) => encoding.active !== false);
  const scaleOf = (encoding: RTCRtpEncodingParameters) => {
    const scale = encoding.scaleResolutionDownBy ?? 1;
    // A factor of 0 or less is read as 1, the same as a missing one, which means the full size.
    return scale > 0 ? scale : 1;
  };
  // The smallest factor means the largest picture: of 4, 2 and 1 the encoding with 1 is chosen. If
  // none is active, all of them compete. The list is copied because `sort` works in place and
  // would otherwise reorder the encodings of the parameters themselves.
  const [chosen] = [...(active.length > 0 ? active : encodings)].sort(
    (one, other) => scaleOf(one) - scaleOf(other),
  );
  // With none active out of three, `active_encodings` falls back to 3, while
  // `sender_parameters_active_encodings` is left undefined.
  return withoutMissing({
    sender_parameters_source: live ? 'rtp_sender_get_parameters' : kept && 'publication_snapshot',
    sender_parameters_encodings: encodings.length || undefined,
    sender_parameters_active_encodings: active.length || undefined,
    active_encodings: active.length || encodings.length,
    rids: active.flatMap(({ rid }) => rid ?? []).join(',') || undefined,
    rid: textOf(chosen, 'rid'),
    scale_resolution_down_by: chosen && scaleOf(chosen),
    max_framerate: numberOf(chosen, 'maxFramerate'),
    target_bitrate_bps: numberOf(chosen, 'maxBitrate'),
    encoding_priority: textOf(chosen, 'priority'),
    encoding_network_priority: textOf(chosen, 'networkPriority'),
    scalability_mode: textOf(chosen, 'scalabilityMode'),
    degradation_preference: textOf(parameters, 'degradationPreference'),
  });
}

function parametersOf(sender: RTCRtpSender | undefined): RTCRtpSendParameters | undefined {
  try {
    // Gives undefined both without a sender and when the call throws, and either case leads to the
    // kept parameters.
    return sender?.getParameters();
  } catch {
    return undefined;
  }
}
