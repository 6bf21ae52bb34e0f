import {
  ConnectionState,
  type LocalTrack,
  type Room,
  RoomEvent,
  TrackEvent,
  type TrackPublishOptions,
} from 'livekit-client';
import type { Publisher } from './published-capture';

const RETRY_MS = 1_000;

/**
 * What the user sends in a media room. After an outage the media client publishes it again by itself, but it forgets the
 * tracks that another outage interrupts in that.
 */
export class RoomTracks implements Publisher {
  private readonly tracks = new Map<LocalTrack, TrackPublishOptions | undefined>();
  private readonly restoring = new Set<LocalTrack>();

  constructor(private readonly room: Room) {
    room.on(RoomEvent.Reconnected, () => {
      for (const track of this.tracks.keys()) void this.restore(track);
    });
    room.on(RoomEvent.LocalTrackPublished, ({ track, trackInfo }) => {
      if (!track || trackInfo?.muted === track.isMuted) return;
      // Muted or unmuted while it was being published: the service has not heard of that.
      track.emit(track.isMuted ? TrackEvent.Muted : TrackEvent.Unmuted, track);
    });
  }

  readonly publishTrack = async (track: LocalTrack, options?: TrackPublishOptions) => {
    const publication = await this.room.localParticipant.publishTrack(track, options);
    this.tracks.set(track, options);
    return publication;
  };

  readonly unpublishTrack = (track: LocalTrack, stopOnUnpublish?: boolean) => {
    this.tracks.delete(track);
    return this.room.localParticipant.unpublishTrack(track, stopOnUnpublish);
  };

  private async restore(track: LocalTrack): Promise<void> {
    const { room, tracks, restoring } = this;
    if (restoring.has(track)) return;
    restoring.add(track);
    while (tracks.has(track) && !this.isSent(track) && room.state === ConnectionState.Connected) {
      try {
        await room.localParticipant.publishTrack(track, tracks.get(track));
      } catch {
        // The client may still be busy with its own attempt.
        await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
      }
    }
    restoring.delete(track);
    // The user may have stopped it meanwhile.
    if (!tracks.has(track)) await room.localParticipant.unpublishTrack(track, false).catch(() => {});
  }

  private isSent(track: LocalTrack): boolean {
    const { trackPublications } = this.room.localParticipant;
    return [...trackPublications.values()].some((one) => one.track === track);
  }
}
