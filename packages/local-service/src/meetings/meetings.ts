/*
 * Wires the meeting features into one service family. One directory, one participant registry and
 * one recording store are shared by all the route groups, so they agree on who is in a meeting;
 * stopping the family closes the directory.
 */
import type { Family } from '../service';
import { registerMeetingChat } from './meeting-chat';
import { MeetingDirectory } from './meeting-directory';
import { registerMeetingRoutes } from './meeting-routes';
import { meetingSchema } from './meeting-tables';
import { Participants } from './participants';
import { registerRecordingRoutes } from './recording-routes';
import { Recordings } from './recordings';

/** Meetings by link, open to guests without an account. Clients poll: there are no socket events. */
export const meetings: Family = {
  name: 'meetings',
  schema: meetingSchema,
  start(service) {
    const directory = new MeetingDirectory(service);
    const participants = new Participants(service, directory);
    // Constructing this also updates recordings left unfinished by the previous run, before the
    // routes below can read them.
    const recordings = new Recordings(service, directory, participants);
    registerMeetingRoutes(service, directory, participants, recordings);
    registerMeetingChat(service, participants);
    registerRecordingRoutes(service, directory, participants, recordings);
    return () => directory.close();
  },
};
