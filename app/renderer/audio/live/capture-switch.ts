import { stopTracks } from '../../core/stop-tracks';
import { PublishedCapture, type Publisher } from './published-capture';

interface Run {
  capture: PublishedCapture | null;
}

/** The user's camera or shared screen in a media room, on or off. */
export class CaptureSwitch<Shown> {
  /** Changes with each start and stop, so that a slow start notices that it is no longer wanted. */
  private run: Run | null = null;

  constructor(
    private readonly publisher: Publisher,
    /** Gets what has been published, or null at its end. */
    private readonly changed: (shown: Shown | null) => void,
  ) {}

  get capture(): PublishedCapture | null {
    return this.run?.capture ?? null;
  }

  /** Does nothing while it is on or starting. */
  async start(
    open: () => Promise<MediaStream>,
    publish: (capture: PublishedCapture) => Promise<Shown>,
  ): Promise<void> {
    if (this.run) return;
    const run: Run = { capture: null };
    this.run = run;
    try {
      const stream = await open();
      if (this.run !== run) return stopTracks(stream);
      run.capture = new PublishedCapture(stream, this.publisher);
      this.endWith(stream);
      const shown = await publish(run.capture);
      if (this.run === run) this.changed(shown);
    } catch (error) {
      if (this.run !== run) return;
      this.stop();
      throw error;
    }
  }

  stop(): void {
    const { run } = this;
    if (!run) return;
    this.run = null;
    run.capture?.end();
    this.changed(null);
  }

  /** Publishes another picture on the same track. */
  async replace(stream: MediaStream, publish: () => Promise<unknown>): Promise<void> {
    const { capture } = this;
    if (!capture) return stopTracks(stream);
    const former = capture.stream;
    capture.stream = stream;
    this.endWith(stream);
    try {
      await publish();
    } finally {
      stopTracks(former);
    }
  }

  /** The device may be unplugged, and the system has buttons of its own that end a capture. */
  private endWith(stream: MediaStream): void {
    stream.getVideoTracks()[0]?.addEventListener('ended', () => {
      if (this.capture?.stream === stream) this.stop();
    });
  }
}
