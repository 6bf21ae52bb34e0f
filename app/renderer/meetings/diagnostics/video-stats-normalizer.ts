/*
 * Turns the WebRTC statistics of one video track into flat samples, one for each layer, whose
 * rates can be compared between readings. The normalizer remembers the last entry of each layer by
 * its id, so one instance has to serve all readings of a track: a first reading yields sizes and
 * current values, but no deltas, rates or averages. For each entry, sample follows the ids to the
 * linked remote, source and transport entries, and takes from growth the functions for whatever
 * needs two readings.
 */
import { flagOf, numberOf, rounded, type Stats, StatsReport, textOf } from '../../core/rtc-stats';

const MOST_LAYERS = 4;
const MOST_REMEMBERED = 16;
const LONGEST_INTERVAL_S = 60;
const LIMITATIONS = ['none', 'cpu', 'bandwidth', 'other'];

/** One layer of a sent or received video. Undefined values are left out of the journal. */
export interface VideoStatsSample {
  readonly direction: 'send' | 'receive';
  readonly layer: number;
  readonly width: number | undefined;
  readonly height: number | undefined;
  readonly active: boolean | undefined;
  readonly [measurement: string]: number | string | boolean | undefined;
}

interface KnownLayer {
  readonly layer: number;
  entry: object;
}

const times = (value: number | undefined, factor: number) =>
  value === undefined ? undefined : value * factor;

/** Turns the statistics of one track into comparable figures. */
export class VideoStatsNormalizer {
  private readonly known = new Map<string, KnownLayer>();

  normalize(report: RTCStatsReport | undefined, direction: 'send' | 'receive'): VideoStatsSample[] {
    const stats = new StatsReport(report);
    // Layers beyond the first four are neither sampled nor remembered.
    return stats
      .videos(direction === 'send' ? 'outbound-rtp' : 'inbound-rtp')
      .slice(0, MOST_LAYERS)
      .map((entry) => this.sample(stats, entry, direction));
  }

  private sample(stats: StatsReport, entry: object, direction: 'send' | 'receive'): VideoStatsSample {
    const id = textOf(entry, 'id') ?? '';
    const before = this.known.get(id);
    // A new id that finds 16 others remembered drops them all, so numbering starts again at 1 and
    // the dropped layers have nothing to compare with. An id that is still known keeps its number.
    if (!before && this.known.size >= MOST_REMEMBERED) this.known.clear();
    const layer = before?.layer ?? this.known.size + 1;
    this.known.set(id, { layer, entry });

    const { delta, rate, ratio } = growth(entry, before?.entry);
    const isSent = direction === 'send';
    // The far end measures loss, jitter and round trip of what is sent, so these come from the
    // linked remote entry, or from the entry itself if there is none. Only the local entry is
    // remembered, which is why a sent layer has no lossDelta.
    const counterpart = (isSent && stats.entry(textOf(entry, 'remoteId'))) || entry;
    const source = stats.entry(textOf(entry, 'mediaSourceId'));
    const transport = stats.entry(textOf(entry, 'transportId'));
    const pair = stats.entry(textOf(transport, 'selectedCandidatePairId'));
    const limitation = textOf(entry, 'qualityLimitationReason') ?? '';
    const roundTrip = numberOf(counterpart, 'roundTripTime') ?? numberOf(pair, 'currentRoundTripTime');
    return {
      direction,
      layer,
      width: rounded(numberOf(entry, 'frameWidth')),
      height: rounded(numberOf(entry, 'frameHeight')),
      fps: rounded(numberOf(entry, 'framesPerSecond')),
      bitrateBps: rounded(times(rate(isSent ? 'bytesSent' : 'bytesReceived'), 8)),
      targetBitrateBps: rounded(numberOf(entry, 'targetBitrate')),
      active: flagOf(entry, 'active'),
      qualityLimitation: LIMITATIONS.includes(limitation) ? limitation : undefined,
      packetsLost: rounded(numberOf(counterpart, 'packetsLost')),
      lossDelta: isSent ? undefined : delta('packetsLost'),
      packetsDelta: delta(isSent ? 'packetsSent' : 'packetsReceived'),
      jitterMs: rounded(times(numberOf(counterpart, 'jitter'), 1000)),
      rttMs: rounded(times(roundTrip, 1000)),
      encodeMsPerFrame: ratio('totalEncodeTime', 'framesEncoded'),
      decodeMsPerFrame: ratio('totalDecodeTime', 'framesDecoded'),
      captureFps: rounded(numberOf(source, 'framesPerSecond')),
      captureWidth: rounded(numberOf(source, 'width')),
      captureHeight: rounded(numberOf(source, 'height')),
      encodedFps: rounded(rate('framesEncoded')),
      decodedFps: rounded(rate('framesDecoded')),
      receivedFps: rounded(rate('framesReceived')),
      sentFps: rounded(rate('framesSent')),
      droppedFps: rounded(rate('framesDropped')),
      freezeDelta: delta('freezeCount'),
      freezeDurationMs: rounded(times(delta('totalFreezesDuration'), 1000)),
      jitterBufferMs: ratio('jitterBufferDelay', 'jitterBufferEmittedCount'),
      availableOutgoingBitrateBps: rounded(numberOf(pair, 'availableOutgoingBitrate')),
      availableIncomingBitrateBps: rounded(numberOf(pair, 'availableIncomingBitrate')),
    };
  }
}

/** How counters have grown since the last reading. */
function growth(entry: Stats, before: Stats) {
  // Without an earlier timestamp this is NaN, which fails both comparisons below, so a first
  // reading is never comparable.
  const seconds =
    ((numberOf(entry, 'timestamp') ?? 0) - (numberOf(before, 'timestamp') ?? Number.NaN)) / 1000;
  const isComparable = seconds > 0 && seconds <= LONGEST_INTERVAL_S;
  const delta = (name: string): number | undefined => {
    const [value, previous] = [numberOf(entry, name), numberOf(before, name)];
    // A counter that has fallen would give negative growth, so its delta is unknown.
    if (!isComparable || value === undefined || previous === undefined || value < previous) return undefined;
    return value - previous;
  };
  // If bytesSent goes from 100000 to 350000 in 2 s, this gives 125000 bytes per second, which
  // sample multiplies by 8 to get 1000000 bits per second.
  const rate = (name: string) => times(delta(name), 1 / seconds);
  /** In milliseconds for each of the counted. */
  const ratio = (duration: string, count: string) => {
    const counted = delta(count);
    // No new frames give undefined instead of a division by zero. If totalEncodeTime grows by 0.3
    // s over 60 frames, the result is 0.3 × 1000 / 60 = 5 ms.
    return counted ? rounded(times(delta(duration), 1000 / counted)) : undefined;
  };
  return { delta: (name: string) => rounded(delta(name)), rate, ratio };
}
