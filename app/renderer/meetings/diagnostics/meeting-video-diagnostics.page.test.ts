/*
 * Runs the recorder on a fake room and reads the resulting journal back from the store. The first
 * test follows a camera track from connection to removal and checks order, rates, times and
 * pseudonyms; the second fills the journal past its limit. The statistics depend on a shared frame
 * counter that the tests raise by hand.
 */
import { type Room, RoomEvent, Track } from 'livekit-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { recordMeetingServerClock } from '../meeting-server-clock';
import { hasMeetingDiagnostics, meetingDiagnosticsJson } from './meeting-diagnostics-store';
import { startMeetingVideoDiagnostics } from './meeting-video-diagnostics';

interface Entry {
  readonly event: string;
  readonly elapsedMs: number;
  readonly utc: string;
  readonly measurements?: readonly Record<string, unknown>[];
}

/**
 * Each of these is planted somewhere in the fake room or its statistics, and none may turn up in
 * the journal.
 */
const PRIVATE = ['Секретная комната', 'anna-identity', 'TR_secret', '192.0.2.7'];
const [roomName, identity, trackSid, address] = PRIVATE;

let frames: number;
/**
 * The timestamp grows with the counter: 50 frames also mean 5000 ms. There are six streams, more
 * than the journal keeps of one report.
 */
const stats = () =>
  Array.from({ length: 6 }, (_, index) => ({
    id: `out${index}`,
    type: 'outbound-rtp',
    kind: 'video',
    timestamp: 100 * frames,
    framesSent: frames,
    frameWidth: 640,
    address,
  }));

/**
 * The settings carry a private deviceId, which would show up if they were copied whole. With no
 * attached elements, the display part stays empty.
 */
const publication = {
  trackSid,
  source: Track.Source.Camera,
  isLocal: true,
  isMuted: false,
  isSubscribed: true,
  videoTrack: {
    attachedElements: [],
    mediaStreamTrack: { getSettings: () => ({ width: 640, deviceId: trackSid }) },
    getRTCStatsReport: async () => new Map(stats().map((entry) => [entry.id, entry])),
  },
};

/**
 * Keeps one listener for each event, which suffices because the recorder registers each event
 * once. The on method returns the room since the recorder chains its calls.
 */
class FakeRoom {
  private readonly listeners = new Map<string, () => void>();
  name = '';
  localParticipant = { identity, trackPublications: new Map<string, object>() };
  remoteParticipants = new Map();

  on(event: string, listener: () => void): this {
    this.listeners.set(event, listener);
    return this;
  }

  emit(event: string): void {
    this.listeners.get(event)?.();
  }
}

const journal = () => JSON.parse(meetingDiagnosticsJson()!);
const eventsOf = () => journal().entries.map(({ event }: Entry) => event);
/** The pseudonyms are computed outside the timers. */
const settle = () => vi.waitFor(() => expect(eventsOf()).toContain('sample'));

let room: FakeRoom;
let recorder: { finish(): void };
beforeEach(() => {
  // Fakes the sampling interval and both clocks the journal reads, so elapsed times follow the
  // advanced timers.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date', 'performance'] });
  frames = 0;
  room = new FakeRoom();
  recorder = startMeetingVideoDiagnostics(room as unknown as Room);
});
afterEach(() => {
  // Also removes the recorder's window listeners, so events of the next test do not reach an old
  // journal.
  recorder.finish();
  vi.useRealTimers();
});

test('describes the videos without saying whose they are', async () => {
  expect(journal()).not.toHaveProperty('room');
  const now = Date.now();
  // An HTTP date has whole seconds only, hence the rounding. It is recorded before the connection
  // because the journal takes the clock just once, when it is identified.
  recordMeetingServerClock(new Date(Math.floor(now / 1000) * 1000).toUTCString(), now, now);
  room.name = roomName!;
  room.localParticipant.trackPublications.set(trackSid!, publication);
  room.emit(RoomEvent.Connected);
  await settle();
  // The next sample is to see 50 more frames over 5000 ms, which makes the 10 expected below.
  frames = 50;
  await vi.advanceTimersByTimeAsync(5000);
  await vi.waitFor(() => expect(eventsOf().filter((event: string) => event === 'sample')).toHaveLength(2));
  // The next sample no longer finds the publication and journals its removal.
  room.localParticipant.trackPublications.clear();
  await vi.advanceTimersByTimeAsync(5000);
  recorder.finish();
  // The repeated call must not add a second end to the journal.
  recorder.finish();

  expect(hasMeetingDiagnostics()).toBe(true);
  expect(eventsOf()).toEqual([
    'started',
    'connected',
    'track-state',
    'sample',
    'sample',
    'track-removed',
    'finished',
  ]);
  const { entries, startedAtUtc, clock, room: pseudonym, timeBasis } = journal();
  const [first, second] = entries.filter(({ event }: Entry) => event === 'sample');
  expect(first.measurements).toHaveLength(4);
  // A rate needs an earlier report to compare with.
  expect(first.measurements[0]).not.toHaveProperty('sentFps');
  expect(second.measurements[0]).toMatchObject({ layer: 1, sentFps: 10 });
  expect(Date.parse(second.utc)).toBe(Date.parse(startedAtUtc) + second.elapsedMs + clock.offsetMs);
  expect([pseudonym, timeBasis]).toEqual([expect.stringMatching(/^[0-9a-f]{32}$/), 'http-date-estimate']);
  for (const word of PRIVATE) expect(meetingDiagnosticsJson()).not.toContain(word);
});

test('keeps the latest 1440 entries', () => {
  // Together with the opening entry this makes 1441, so "started" is dropped and an "online" entry
  // comes first.
  for (let count = 0; count < 1440; count += 1) window.dispatchEvent(new Event('online'));
  const { entries, droppedEntries } = journal();
  expect([entries.length, entries[0].event, droppedEntries]).toEqual([1440, 'online', 1]);
});
