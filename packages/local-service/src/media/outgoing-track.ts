import { randomInt } from 'node:crypto';
import type { ClockReport, IncomingStream } from './incoming-stream';
import { type MediaPacket, missingPackets, senderReport, sequenceDistance, writePacket } from './packets';
import type { PublishedTrack } from './published-track';
import { PAYLOAD_TYPES } from './sdp';
import { Vp8Numbers } from './video-payload';

/** How many video packets are kept for retransmission. */
const REMEMBERED_PACKETS = 600;

/** What the viewer's page shows. */
export interface ViewerWish {
  isDisabled: boolean;
  quality: number;
  width: number;
  height: number;
}

/**
 * Forwards a published track to one viewer, who receives a single continuous stream even when the encoding changes.
 */
export class OutgoingTrack {
  readonly ssrc = randomInt(2, 2 ** 32 - 1);
  readonly #clockRate: number;
  readonly #vp8Numbers: Vp8Numbers | null;
  readonly #sent: (Buffer | undefined)[] = [];
  #wish: ViewerWish = { isDisabled: false, quality: 2, width: 0, height: 0 };
  #isOpen = false;
  #source: IncomingStream | null = null;
  /** What is added to the source's numbers. */
  #sequenceShift = 0;
  #timestampShift = 0;
  /** Earlier packets of the source are from before the switch. */
  #firstSequence = 0;
  #last = { sequence: randomInt(0x10000), timestamp: randomInt(2 ** 32 - 1), time: performance.now() };
  #packets = 0;
  #bytes = 0;

  constructor(
    readonly track: PublishedTrack,
    private readonly send: (packet: Buffer) => void,
  ) {
    this.#clockRate = track.codec === 'opus' ? 48 : 90;
    this.#vp8Numbers = track.codec === 'VP8' ? new Vp8Numbers() : null;
  }

  /** Starts sending, once the viewer has accepted the track. */
  open(): void {
    if (this.#isOpen) return;
    this.#isOpen = true;
    this.track.addViewer(this);
    this.requestKeyFrame();
  }

  close(): void {
    this.#isOpen = false;
    this.track.removeViewer(this);
    this.#sent.length = 0;
  }

  /** -1 while the track is not shown. */
  get wantedQuality(): number {
    const { isDisabled, quality, width, height } = this.#wish;
    if (isDisabled) return -1;
    return width > 0 && height > 0 ? this.track.qualityFor(width, height) : quality;
  }

  set wish(wish: ViewerWish) {
    this.#wish = wish;
    if (wish.isDisabled) this.pause();
    if (this.#isOpen) this.track.reviewQuality();
  }

  /** The stream resumes with a key frame and without a gap in its numbers. */
  pause(): void {
    this.#source = null;
  }

  forward(stream: IncomingStream, packet: MediaPacket, isEntry: boolean): void {
    if (this.#wish.isDisabled) return;
    if (stream !== this.#source) {
      if (stream !== this.track.streamFor(this.wantedQuality)) return;
      if (!isEntry) {
        stream.requestKeyFrame();
        return;
      }
      this.#switchTo(stream, packet);
    }
    const age = sequenceDistance(packet.sequence, this.#firstSequence);
    if (age < 0) return;
    if (age > REMEMBERED_PACKETS) this.#firstSequence = (packet.sequence - REMEMBERED_PACKETS) & 0xffff;

    const sequence = (packet.sequence + this.#sequenceShift) & 0xffff;
    const timestamp = (packet.timestamp + this.#timestampShift) >>> 0;
    const { codec } = this.track;
    const { marker, payload } = packet;
    // Built in one piece: spreading another object takes several times as long, for each packet and viewer.
    const header = { sequence, timestamp, marker, ssrc: this.ssrc, payloadType: PAYLOAD_TYPES[codec] };
    const written = writePacket(header, payload);
    this.#vp8Numbers?.rewrite(written.subarray(written.length - payload.length));
    if (codec !== 'opus') this.#sent[sequence % REMEMBERED_PACKETS] = written;
    if (sequenceDistance(sequence, this.#last.sequence) > 0) {
      this.#last = { sequence, timestamp, time: performance.now() };
    }
    this.#packets++;
    this.#bytes += payload.length;
    this.send(written);
  }

  forwardClock(stream: IncomingStream, { ntpSeconds, ntpFraction, timestamp }: ClockReport): void {
    if (stream !== this.#source) return;
    const report = { ssrc: this.ssrc, ntpSeconds, ntpFraction, packets: this.#packets, bytes: this.#bytes };
    this.send(senderReport({ ...report, timestamp: timestamp + this.#timestampShift }));
  }

  requestKeyFrame(): void {
    if (this.track.codec === 'opus' || this.#wish.isDisabled) return;
    (this.#source ?? this.track.streamFor(this.wantedQuality))?.requestKeyFrame();
  }

  /** Retransmits packets, and requests those that never arrived from the publisher. */
  resend(sequences: readonly number[]): void {
    const unknown: number[] = [];
    for (const sequence of sequences) {
      const packet = this.#sent[sequence % REMEMBERED_PACKETS];
      if (packet?.readUInt16BE(2) === sequence) this.send(packet);
      else unknown.push((sequence - this.#sequenceShift) & 0xffff);
    }
    const missing = unknown.filter((sequence) => sequenceDistance(sequence, this.#firstSequence) > 0);
    if (this.#source && missing.length > 0) {
      this.track.owner.sendControl(missingPackets(this.#source.ssrc, missing));
    }
  }

  #switchTo(stream: IncomingStream, packet: MediaPacket): void {
    const elapsed = Math.max(1, Math.round((performance.now() - this.#last.time) * this.#clockRate));
    this.#source = stream;
    this.#firstSequence = packet.sequence;
    this.#sequenceShift = this.#last.sequence + 1 - packet.sequence;
    this.#timestampShift = this.#last.timestamp + elapsed - packet.timestamp;
    this.#vp8Numbers?.switchTo(packet.payload);
  }
}
