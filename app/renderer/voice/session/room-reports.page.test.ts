/*
 * Sends one sample of received sound through the real reports and the real telemetry buffer, and
 * checks the event with the shared validator. The output volume is above 1, which the user may
 * choose but the event may not carry.
 */
import { isValidCallTelemetryEvent } from '@nadri/shared/telemetry/connection-event';
import type { RemoteParticipant, RemoteTrack, RemoteTrackPublication } from 'livekit-client';
import { expect, it, vi } from 'vitest';
import { updateAudioSettings } from '../../audio/audio-settings';
import { ConnectionTelemetry, type TelemetryFields } from '../../core/connection-telemetry';
import type { ReportedRoom } from './room-reports';
import { RoomReports } from './room-reports';

it('reports sound in a form that the service accepts, also when others are made louder', async () => {
  updateAudioSettings({ outputVolume: 1.5 });
  const telemetry = new ConnectionTelemetry('https://service.test');
  const trace = telemetry.startTrace('voice_channel');
  const room = {
    state: () => ({ participantAudio: {}, deafened: false }),
    record: (fields: TelemetryFields) => telemetry.record(trace, fields),
  } as unknown as ReportedRoom;
  // The track has to be 'live', as an ended one is not sampled.
  const mediaStreamTrack = { readyState: 'live', muted: false, enabled: true };
  // Empty statistics are enough: the numbers become 0 and the event is still recorded.
  const track = { mediaStreamTrack, getRTCStatsReport: async () => new Map() } as unknown as RemoteTrack;
  const publication = { trackSid: 'TR_1', isSubscribed: true, track } as RemoteTrackPublication;
  const reports = new RoomReports(room);
  reports.soundReceived(track, publication, { identity: 'boris.1' } as RemoteParticipant);
  await vi.waitFor(() => expect(telemetry.getBufferedEvents()).toHaveLength(1));
  // Stops the sampling, which would otherwise go on for half a minute, before the setting is put
  // back.
  reports.close();
  updateAudioSettings({ outputVolume: 1 });
  expect(telemetry.getBufferedEvents().every(isValidCallTelemetryEvent)).toBe(true);
});
