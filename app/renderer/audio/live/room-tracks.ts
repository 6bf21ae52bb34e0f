import {
  ConnectionState,
  type LocalTrack,
  type LocalTrackPublication,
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
  /** Everything that others are to hear or see, also while it is still being published. */
  private readonly tracks = new Map<LocalTrack, TrackPublishOptions | undefined>();
  private readonly restoring = new Set<LocalTrack>();
  private outages = 0;

  constructor(private readonly room: Room) {
    for (const event of [RoomEvent.SignalReconnecting, RoomEvent.Reconnecting] as const) {
      room.on(event, () => void this.outages++);
    }
    room.on(RoomEvent.Reconnected, () => {
      for (const track of this.tracks.keys()) void this.restore(track);
    });
    room.on(RoomEvent.LocalTrackPublished, ({ track, trackInfo }) => {
      if (!track) return;
      if (!this.tracks.has(track)) {
        // Stopped while the client was publishing it again. Others would go on seeing the last picture.
        this.unpublishTrack(track, false).catch(() => {});
      } else if (trackInfo?.muted !== track.isMuted) {
        // Muted or unmuted while it was being published: the service has not heard of that.
        track.emit(track.isMuted ? TrackEvent.Muted : TrackEvent.Unmuted, track);
      }
    });
  }

  /** Tries again whenever an outage has interrupted it. */
  readonly publishTrack = async (
    track: LocalTrack,
    options?: TrackPublishOptions,
  ): Promise<LocalTrackPublication> => {
    const { room, tracks } = this;
    tracks.set(track, options);
    while (true) {
      const { outages } = this;
      try {
        return await room.localParticipant.publishTrack(track, options);
      } catch (error) {
        const isInterrupted = outages !== this.outages && room.state !== ConnectionState.Disconnected;
        // After a long outage the client has stopped the track, and others would hear silence.
        const isLive = track.mediaStreamTrack.readyState === 'live';
        if (isInterrupted && isLive && tracks.has(track)) continue;
        tracks.delete(track);
        throw error;
      }
    }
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
  }

  private isSent(track: LocalTrack): boolean {
    const { trackPublications } = this.room.localParticipant;
    return [...trackPublications.values()].some((one) => one.track === track);
  }
}
