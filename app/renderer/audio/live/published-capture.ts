import type { LocalTrack, LocalTrackPublication, TrackPublishOptions } from 'livekit-client';
import { stopTracks } from '../../core/stop-tracks';

export interface Publisher {
  publishTrack(track: LocalTrack, options?: TrackPublishOptions): Promise<LocalTrackPublication>;
  unpublishTrack(track: LocalTrack, stopOnUnpublish?: boolean): Promise<unknown>;
}

/** A camera or screen with the tracks that the room gets of it. */
export class PublishedCapture {
  private readonly tracks = new Set<LocalTrack>();
  private readonly ending = new AbortController();

  constructor(
    public stream: MediaStream,
    private readonly publisher: Publisher,
  ) {}

  /** Rejects at the end, for which a lost room would let its callers wait. */
  async publish(track: LocalTrack, options: TrackPublishOptions): Promise<LocalTrackPublication> {
    const { signal } = this.ending;
    signal.throwIfAborted();
    this.tracks.add(track);
    const end = new Promise<never>((_resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason));
    });
    const publication = this.publisher.publishTrack(track, options);
    // While a room reconnects, nothing of it can be withdrawn yet.
    publication.then(() => this.tracks.has(track) || this.withdraw(track)).catch(() => {});
    return Promise.race([publication, end]);
  }

  /** At once, also while something is being published. */
  end(): void {
    this.ending.abort();
    stopTracks(this.stream);
    for (const track of this.tracks) this.withdraw(track);
  }

  withdraw(track: LocalTrack): void {
    this.tracks.delete(track);
    track.stop();
    // A lost connection has ended the publication as well.
    this.publisher.unpublishTrack(track, false).catch(() => {});
  }
}
