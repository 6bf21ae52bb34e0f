/*
 * Checks the sender metrics against a hand-made WebRTC statistics report. A fake track returns
 * whatever entries holds at the moment of the call, and fake time sets the gap between samples.
 * The first test takes three samples with one shared Rates object, so their order matters; the
 * second covers a track whose statistics fail.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Rates } from './rates';
import { sampleSenderMetrics } from './stream-metrics';

const layer = (id: string, frameWidth: number, framesSent: number, bytesSent: number) => ({
  id,
  type: 'outbound-rtp',
  kind: 'video',
  frameWidth,
  frameHeight: frameWidth / 2,
  framesSent,
  bytesSent,
  codecId: 'codec',
});
/**
 * The format line has a stray space, a key without a value and an empty value, so reading the
 * profile and packetization mode must cope with all three. Both round-trip times differ, which
 * shows which one is used.
 */
const others = [
  {
    id: 'codec',
    type: 'codec',
    mimeType: 'video/H264',
    sdpFmtpLine: 'level-asymmetry-allowed=1;packetization-mode=1; profile-level-id=42e01f;x;y=',
  },
  { id: 'remote', type: 'remote-inbound-rtp', kind: 'video', roundTripTime: 0.5, fractionLost: 0.25 },
  {
    id: 'pair',
    type: 'candidate-pair',
    state: 'succeeded',
    nominated: true,
    currentRoundTripTime: 0.0123,
    localCandidateId: 'local',
    remoteCandidateId: 'far',
  },
  { id: 'local', type: 'local-candidate', candidateType: 'host', protocol: 'udp' },
  { id: 'far', type: 'remote-candidate', candidateType: 'relay' },
];

/**
 * Read only when a report is requested, so a test can replace the entries between samples.
 */
let entries: { id: string }[];
const stream = {
  track: {
    mediaStreamTrack: { id: 'capture', getSettings: () => ({ frameRate: 30 }) } as MediaStreamTrack,
    getRTCStatsReport: async () => new Map(entries.map((entry) => [entry.id, entry])) as never,
  },
  requested: { requested_fps: 30 },
  senderParameters: {
    encodings: [{ rid: 'q', scaleResolutionDownBy: 4 }, { rid: 'f', maxBitrate: 9000 }, { active: false }],
  } as RTCRtpSendParameters,
  rates: new Rates(),
};

// Rates divides by elapsed time, so the exact figures below depend on a clock that moves only when
// advanced.
beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test('describes the largest layer of a sent screen, and the bytes of all', async () => {
  // Bytes are summed over both layers, 100 + 1000 = 1100, while the size comes from the wider one.
  // The round trip of 0.0123 s from the candidate pair becomes 12.3 ms.
  entries = [layer('small', 320, 10, 100), layer('large', 1280, 30, 1000), ...others];
  const first = await sampleSenderMetrics(stream);
  expect(first).toMatchObject({
    width: 1280,
    bytes_sent: 1100,
    rtt_ms: 12.3,
    packet_loss_percent: 25,
    codec: 'h264',
    codec_profile_level_id: '42e01f',
    codec_packetization_mode: '1',
    codec_payload_type: null,
    ice_network_path: 'host-relay',
    sender_parameters_source: 'publication_snapshot',
    active_encodings: 2,
    rids: 'q,f',
    rid: 'f',
    scale_resolution_down_by: 1,
    target_bitrate_bps: 9000,
  });
  // A rate needs two readings, so the first sample has none.
  expect(first).not.toHaveProperty('sent_fps');

  vi.advanceTimersByTime(2000);
  // The large layer sends 50 more frames in 2 s, which is 25 per second. Both layers together grow
  // from 1100 to 2200 bytes: 1100 × 8 / 2 = 4400 bits per second.
  entries = [layer('small', 320, 20, 200), layer('large', 1280, 80, 2000), ...others];
  expect(await sampleSenderMetrics(stream)).toMatchObject({ sent_fps: 25, actual_bitrate_bps: 4400 });

  vi.advanceTimersByTime(1000);
  // The frame counter falls from 80 to 5, as after a reset, so no rate is given instead of a
  // negative one.
  entries = [layer('large', 1280, 5, 10)];
  expect(await sampleSenderMetrics(stream)).not.toHaveProperty('sent_fps');
});

test('a track without statistics still says how it is captured', async () => {
  const track = { ...stream.track, getRTCStatsReport: () => Promise.reject(new Error('closed')) };
  const metrics = await sampleSenderMetrics({ ...stream, track, senderParameters: undefined });
  // The exact comparison also proves that no other keys appear. The interval is 1000 / 30, rounded
  // to 33.33.
  expect(metrics).toEqual({
    requested_fps: 30,
    actual_capture_fps: 30,
    capture_frame_interval_ms: 33.33,
    capture_source_fps: 30,
    active_encodings: 0,
  });
});
