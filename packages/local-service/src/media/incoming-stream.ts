import { keyFrameRequest, type MediaPacket, type ReceptionReport, sequenceDistance } from './packets';

/** When asked more often, encoders produce only key frames. */
const KEY_FRAME_PAUSE = 300;
/** After this time without packets, a stream counts as switched off. */
const LONGEST_SILENCE = 1500;

export interface ClockReport {
  ntpSeconds: number;
  ntpFraction: number;
  timestamp: number;
}

/** One encoding of a published track, with the reception statistics that are reported to its sender. */
export class IncomingStream {
  #lastArrival = 0;
  #lastKeyFrameRequest = Number.NEGATIVE_INFINITY;
  #clock: (ClockReport & { arrival: number }) | null = null;
  #firstSequence = -1;
  /** Keeps counting after 65535. */
  #highestSequence = -1;
  #received = 0;
  #reported = { expected: 0, received: 0 };

  constructor(
    readonly ssrc: number,
    /** 0 to 2, where 2 is the best. A track with a single encoding uses 2. */
    readonly quality: number,
    private readonly sendToPublisher: (control: Buffer) => void,
  ) {}

  get isAlive(): boolean {
    return performance.now() - this.#lastArrival < LONGEST_SILENCE;
  }

  count({ sequence }: MediaPacket): void {
    this.#lastArrival = performance.now();
    this.#received++;
    if (this.#firstSequence < 0) {
      this.#firstSequence = sequence;
      this.#highestSequence = sequence;
    }
    const advance = sequenceDistance(sequence, this.#highestSequence & 0xffff);
    if (advance > 0) this.#highestSequence += advance;
  }

  keepClock(report: ClockReport): void {
    this.#clock = { ...report, arrival: performance.now() };
  }

  requestKeyFrame(): void {
    const now = performance.now();
    if (now - this.#lastKeyFrameRequest < KEY_FRAME_PAUSE) return;
    this.#lastKeyFrameRequest = now;
    this.sendToPublisher(keyFrameRequest(this.ssrc));
  }

  report(): ReceptionReport {
    const expected = this.#highestSequence - this.#firstSequence + 1;
    const expectedNow = expected - this.#reported.expected;
    const lostNow = expectedNow - (this.#received - this.#reported.received);
    this.#reported = { expected, received: this.#received };
    const clock = this.#clock;
    return {
      ssrc: this.ssrc,
      fractionLost: lostNow > 0 ? Math.floor((256 * lostNow) / expectedNow) : 0,
      lost: Math.max(0, expected - this.#received),
      highestSequence: this.#highestSequence,
      lastSenderReport: clock ? ((clock.ntpSeconds & 0xffff) << 16) | (clock.ntpFraction >>> 16) : 0,
      delaySinceThen: clock ? Math.round(((performance.now() - clock.arrival) / 1000) * 65536) : 0,
    };
  }
}
