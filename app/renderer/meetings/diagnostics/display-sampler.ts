/*
 * Derives frame rates of video elements by comparing each sample with the previous one of the same
 * element. Playback counters give the total and dropped rates; frame callbacks, requested at one
 * sample and read at a later one, give the compositor rate. The owner calls sample regularly,
 * forgetRemoved in between and close at the end.
 */
import { rounded } from '../../core/rtc-stats';

const MOST_PENDING = 32;
const LONGEST_INTERVAL_MS = 60_000;

interface Frame {
  readonly atMs: number;
  readonly count: number;
}

interface Quality {
  readonly atMs: number;
  readonly total: number;
  readonly dropped: number;
}

interface Readings {
  newestFrame?: Frame;
  lastFrame?: Frame | undefined;
  quality?: Quality;
}

/**
 * A growth of 150 in 5000 ms gives 30. A counter that went back, no elapsed time or a gap of over
 * a minute gives undefined instead of a misleading rate.
 */
function perSecond(growth: number, milliseconds: number): number | undefined {
  const isComparable = growth >= 0 && milliseconds > 0 && milliseconds <= LONGEST_INTERVAL_MS;
  return isComparable ? (growth * 1000) / milliseconds : undefined;
}

/** Measures how many frames of a video the page displays. */
export class DisplaySampler {
  /**
   * Weak, so that readings do not keep a removed element in memory. The pending map does hold its
   * elements, until a frame comes or they are forgotten.
   */
  private readonly readings = new WeakMap<HTMLVideoElement, Readings>();
  private readonly pending = new Map<HTMLVideoElement, number>();

  sample(element: HTMLVideoElement) {
    const readings = this.readings.get(element) ?? {};
    this.readings.set(element, readings);
    // The first sample only requests a frame, the second finds one, and the third can compare two.
    // If no new frame came in between, both are the same object, the interval is 0 and the rate
    // stays undefined.
    const { newestFrame, lastFrame } = readings;
    const compositorFps =
      newestFrame && lastFrame
        ? perSecond(newestFrame.count - lastFrame.count, newestFrame.atMs - lastFrame.atMs)
        : undefined;
    readings.lastFrame = newestFrame;
    this.awaitFrame(element, readings);

    const { totalVideoFrames: total, droppedVideoFrames: dropped } = element.getVideoPlaybackQuality();
    const quality = { atMs: performance.now(), total, dropped };
    // At the first sample the reading is compared with itself, which gives an interval of 0 and no
    // rates.
    const { quality: before = quality } = readings;
    readings.quality = quality;
    const interval = quality.atMs - before.atMs;
    const totalFps = perSecond(total - before.total, interval);
    const droppedFps = perSecond(dropped - before.dropped, interval);
    // With 30 total and 2 dropped frames a second, 28 were presented.
    const isKnown = totalFps !== undefined && droppedFps !== undefined;
    return {
      width: element.videoWidth,
      height: element.videoHeight,
      totalFps: rounded(totalFps),
      droppedFps: rounded(droppedFps),
      presentedFps: isKnown ? rounded(Math.max(0, totalFps - droppedFps)) : undefined,
      compositorFps: rounded(compositorFps),
      paused: element.paused,
      readyState: element.readyState,
      visible: element.getClientRects().length > 0,
      attached: element.isConnected,
    };
  }

  private awaitFrame(element: HTMLVideoElement, readings: Readings): void {
    if (!element.isConnected || !('requestVideoFrameCallback' in element)) return;
    // One request for each element is enough. Beyond the limit an element goes without a
    // compositor rate until others are done.
    if (this.pending.has(element) || this.pending.size >= MOST_PENDING) return;
    const handle = element.requestVideoFrameCallback((_now, { presentationTime, presentedFrames }) => {
      this.pending.delete(element);
      readings.newestFrame = { atMs: presentationTime, count: presentedFrames };
    });
    this.pending.set(element, handle);
  }

  /** Elements that were removed from the page never show another frame. */
  forgetRemoved(): void {
    // A Map allows entries to be deleted while its keys are being iterated.
    for (const element of this.pending.keys()) if (!element.isConnected) this.forget(element);
  }

  close(): void {
    for (const element of this.pending.keys()) this.forget(element);
  }

  private forget(element: HTMLVideoElement): void {
    element.cancelVideoFrameCallback(this.pending.get(element)!);
    this.pending.delete(element);
  }
}
