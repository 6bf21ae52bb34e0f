/*
 * Runs `VoiceRoom` around a real livekit `Room` that never reaches a server. Both tests get at the
 * private `room` by a cast, put the wanted situation into it and then look at the outcome through
 * public members or the audio element.
 */
import { type RemoteParticipant, type RemoteTrack, type Room, RoomEvent, Track } from 'livekit-client';
import { afterEach, expect, it, vi } from 'vitest';
import { VoiceRoom, type VoiceRoomSurroundings } from './voice-room';

afterEach(() => vi.unstubAllGlobals());

it('starts the sound without undoing what the user has muted', async () => {
  const mediaDevices = Object.assign(new EventTarget(), { enumerateDevices: async () => [] });
  vi.stubGlobal('navigator', { mediaDevices, userAgent: '' });
  const element = document.createElement('audio');
  const track = {
    kind: Track.Kind.Audio,
    source: Track.Source.ScreenShareAudio,
    attachedElements: [element],
    attach: () => element,
    detach() {},
  } as unknown as RemoteTrack;
  const participant = {
    identity: 'boris',
    audioTrackPublications: new Map([['sound', { track }]]),
    trackPublications: new Map(),
  } as unknown as RemoteParticipant;
  vi.spyOn(element, 'play').mockResolvedValue();
  // `deafened` is what has to keep the element muted in the end.
  const state = { participantAudio: {}, deafened: true, gameMode: false, videoStreams: [] };
  const voiceRoom = new VoiceRoom({
    state: () => state,
    record() {},
  } as unknown as VoiceRoomSurroundings);
  const { room } = voiceRoom as unknown as { room: Room };
  // The track arrives before connecting is through, so its element is already attached when the
  // sound is started.
  room.connect = async () => {
    room.remoteParticipants.set('boris', participant);
    room.emit(RoomEvent.TrackSubscribed, track, {} as never, participant);
  };

  await voiceRoom.connect({ serverUrl: '', participantToken: '' } as never);
  expect(element.play).toHaveBeenCalledTimes(2);
  // `room.startAudio` unmutes the attached elements, so this holds only because the voices are
  // applied again after that call.
  expect(element.muted).toBe(true);
});

// The numbers are track sources as the protocol counts them: 2 is the microphone, 3 the screen. An
// empty list restricts nothing.
it.each([
  ['nothing is known', undefined, false],
  ['only the screen is allowed', { canPublish: true, canPublishSources: [3] }, false],
  ['the microphone is allowed', { canPublish: true, canPublishSources: [2] }, true],
  ['everything is allowed', { canPublish: true, canPublishSources: [] }, true],
])('knows whether the user may speak when %s', (_, permissions, maySpeak) => {
  const mediaDevices = Object.assign(new EventTarget(), { enumerateDevices: async () => [] });
  vi.stubGlobal('navigator', { mediaDevices, userAgent: '' });
  const voiceRoom = new VoiceRoom({ state: () => ({}), record() {} } as unknown as VoiceRoomSurroundings);
  const { room } = voiceRoom as unknown as { room: Room };
  Object.assign(room.localParticipant, { permissions });
  expect(voiceRoom.maySpeak).toBe(maySpeak);
});
