/*
 * Checks how RoomTracks reacts to events of the room, using a fake one whose events the tests fire
 * by hand. The fake stays connected throughout, so a failed publication counts as interrupted only
 * if an outage event came before the error. Both tests share a camera track that is built anew
 * each time, as one of them ends it.
 */
import { ConnectionState, type LocalTrack, type Room, RoomEvent } from 'livekit-client';
import { beforeEach, expect, test, vi } from 'vitest';
import { RoomTracks } from './room-tracks';

class FakeRoom {
  state = ConnectionState.Connected;
  readonly localParticipant = {
    trackPublications: new Map(),
    publishTrack: vi.fn(async () => {}),
    unpublishTrack: vi.fn(async () => {}),
  };
  private readonly listeners: [string, (event?: object) => void][] = [];

  on(name: string, listener: (event?: object) => void): void {
    this.listeners.push([name, listener]);
  }

  emit(name: string, event?: object): void {
    // Listeners run synchronously, so a test can check their effect right after emitting.
    for (const [each, listener] of this.listeners) if (each === name) listener(event);
  }
}

let camera: { isMuted: boolean; mediaStreamTrack: { readyState: MediaStreamTrackState } } & LocalTrack;
let room: FakeRoom;
let tracks: RoomTracks;
beforeEach(() => {
  camera = { isMuted: false, mediaStreamTrack: { readyState: 'live' } } as typeof camera;
  room = new FakeRoom();
  tracks = new RoomTracks(room as unknown as Room);
});

test('withdraws a camera that the client publishes again after the user has switched it off', async () => {
  const { localParticipant } = room;
  await tracks.publishTrack(camera);
  // While the client restores a room, it knows no publication that could be withdrawn.
  await tracks.unpublishTrack(camera, false);
  // Forgets the withdrawal just made, so that the count below covers only the one that the event
  // causes.
  localParticipant.unpublishTrack.mockClear();
  room.emit(RoomEvent.LocalTrackPublished, { track: camera, trackInfo: { muted: false } });
  expect(localParticipant.unpublishTrack).toHaveBeenCalledExactlyOnceWith(camera, false);
});

test('publishes once more what an outage has interrupted, but nothing that was refused or has ended', async () => {
  const { publishTrack } = room.localParticipant;
  // The event must come before the error: publishTrack compares the outage count from before the
  // attempt with the one after it.
  const interrupt = async () => {
    room.emit(RoomEvent.Reconnecting);
    throw new Error('interrupted');
  };
  publishTrack.mockImplementationOnce(interrupt);
  await tracks.publishTrack(camera);
  expect(publishTrack).toHaveBeenCalledTimes(2);

  // No outage event here, so the error reaches the caller without another attempt.
  publishTrack.mockRejectedValueOnce(new Error('no permission'));
  await expect(tracks.publishTrack(camera)).rejects.toThrow('no permission');
  // The client stops a track that it can't publish for long.
  publishTrack.mockImplementationOnce(() => {
    camera.mediaStreamTrack.readyState = 'ended';
    return interrupt();
  });
  await expect(tracks.publishTrack(camera)).rejects.toThrow('interrupted');
});
