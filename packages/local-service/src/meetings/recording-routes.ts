/*
 * Translates HTTP requests about recordings into calls on Recordings, which holds the states and
 * rules. Participants are identified by their leave token and may see the current recording and
 * answer the consent question. Organizers are identified by their account and may request, list,
 * stop, delete and download.
 */
import { createReadStream } from 'node:fs';
import { Fields } from '../core/fields';
import { callerOf, pathPart } from '../core/http-server';
import { storedMedia } from '../core/stored-media';
import type { Service } from '../service';
import type { MeetingDirectory } from './meeting-directory';
import { GUESTS } from './meeting-routes';
import type { Participants } from './participants';
import { presentRecording, type Recordings } from './recordings';

const SAMPLES = {
  audio: { file: 'meeting.ogg', type: 'audio/ogg' },
  video: { file: 'meeting.mp4', type: 'video/mp4' },
};

export function registerRecordingRoutes(
  { http, settings }: Service,
  directory: MeetingDirectory,
  participants: Participants,
  recordings: Recordings,
): void {
  const isEnabled = settings.recordings !== 'off';
  http.get('/meetings/recordings/capabilities', GUESTS, async () => ({ enabled: isEnabled }));
  // When recording is off, the other routes don't exist, and clients get the 404 that they expect.
  if (!isEnabled) return;

  http.get('/meetings/:link/recording-notice', GUESTS, async (request, reply) => {
    const { link } = directory.requireOpen(pathPart(request, 'link'));
    // Without a recording that needs consent the notice is null. Fastify sends an empty body for a
    // null payload, so it is serialized here to give clients valid JSON.
    return reply.type('application/json').send(JSON.stringify(recordings.notice(link)));
  });
  http.get('/meetings/:link/recording', GUESTS, async (request) => {
    // This also marks the participant as seen, so polling this route keeps them present. It has to
    // come before the state is worked out, which depends on who is present.
    const { id, link } = participants.require(request);
    const recording = recordings.current(link);
    return {
      recording: recording && presentRecording(recording),
      accepted: recording !== null && recordings.hasConsented(recording.id, id),
    };
  });
  http.post('/meetings/:link/recording', async (request) => {
    const { userId } = callerOf(request);
    const { link } = directory.requireOrganized(pathPart(request, 'link'), userId);
    const body = new Fields(request.body);
    // The client chooses the request key. Repeating a request with the same key returns the
    // existing recording instead of a conflict.
    return recordings.request(link, userId, body.choice('mode', ['audio', 'video']), body.uuid('requestKey'));
  });
  http.post('/meetings/:link/recording/:recordingId/consent', GUESTS, async (request) => {
    // The answer is stored for the participant of the token, so nobody can answer for someone
    // else. One refusal ends the recording for everyone.
    const { id, link } = participants.require(request);
    const accepted = new Fields(request.body).boolean('accepted');
    recordings.decide(link, pathPart(request, 'recordingId'), id, accepted);
    return {};
  });

  http.get('/meetings/recordings', async (request) => recordings.ofOrganizer(callerOf(request).userId));
  http.post('/meetings/recordings/:recordingId/stop', async (request) => {
    recordings.stop(pathPart(request, 'recordingId'), callerOf(request).userId);
    return {};
  });
  http.delete('/meetings/recordings/:recordingId', async (request) => {
    recordings.delete(pathPart(request, 'recordingId'), callerOf(request).userId);
    return {};
  });
  http.get('/meetings/recordings/:recordingId/file', async (request, reply) => {
    // Throws unless the caller is the organizer and the recording is ready or partial, so a sample
    // is sent only for a finished recording.
    const { mode } = recordings.requireFile(pathPart(request, 'recordingId'), callerOf(request).userId);
    const { file, type } = SAMPLES[mode];
    return reply.type(type).send(createReadStream(storedMedia(file)));
  });
}
