/**
 * Defines the tables of meetings with their chat and recordings, and the row types that queries on
 * the first two return. Participants, messages and recordings refer to a meeting by its link. The
 * partial index serves the search for expired meetings. In the chat, the primary key gives the
 * reading order, and the unique pair of link and id keeps a repeated message from being stored
 * twice.
 */
export const meetingSchema = [
  `CREATE TABLE meetings (
    link TEXT PRIMARY KEY, organizerId TEXT NOT NULL, createdAt INTEGER NOT NULL, expiresAt INTEGER NOT NULL,
    endedAt INTEGER
  ) WITHOUT ROWID;
  CREATE INDEX openMeetings ON meetings (expiresAt) WHERE endedAt IS NULL;
  CREATE TABLE meetingParticipants (
    id TEXT PRIMARY KEY, link TEXT NOT NULL REFERENCES meetings (link), secretHash TEXT NOT NULL,
    name TEXT NOT NULL, handRaised INTEGER NOT NULL DEFAULT 0, connectedAt INTEGER, leftAt INTEGER
  ) WITHOUT ROWID;
  CREATE INDEX participantsOfMeeting ON meetingParticipants (link);
  CREATE TABLE meetingMessages (
    link TEXT NOT NULL REFERENCES meetings (link), sequence INTEGER NOT NULL, id TEXT NOT NULL,
    senderId TEXT NOT NULL, senderName TEXT NOT NULL, createdAt INTEGER NOT NULL, text TEXT NOT NULL,
    imageName TEXT, imageType TEXT, imageSize INTEGER NOT NULL,
    PRIMARY KEY (link, sequence), UNIQUE (link, id)
  ) WITHOUT ROWID;
  CREATE TABLE meetingRecordings (
    id TEXT PRIMARY KEY, link TEXT NOT NULL REFERENCES meetings (link), organizerId TEXT NOT NULL,
    requestKey TEXT NOT NULL, mode TEXT NOT NULL, state TEXT NOT NULL, stateSince INTEGER NOT NULL, failure TEXT,
    captureMayContinue INTEGER NOT NULL DEFAULT 0, createdAt INTEGER NOT NULL, expiresAt INTEGER NOT NULL,
    UNIQUE (link, requestKey)
  );
  CREATE INDEX recordingsOfOrganizer ON meetingRecordings (organizerId);
  CREATE TABLE recordingConsents (
    recordingId TEXT NOT NULL REFERENCES meetingRecordings (id) ON DELETE CASCADE, participantId TEXT NOT NULL,
    PRIMARY KEY (recordingId, participantId)
  ) WITHOUT ROWID`,
];

export interface MeetingRow {
  link: string;
  organizerId: string;
  createdAt: number;
  expiresAt: number;
  /**
   * Stays null for a short time after expiresAt, until the timer ends the meeting. Use isOpen to
   * decide.
   */
  endedAt: number | null;
}

/**
 * The secretHash column is left out of this type.
 */
export interface ParticipantRow {
  id: string;
  link: string;
  name: string;
  /**
   * 0 or 1, as SQLite has no boolean type.
   */
  handRaised: number;
  /** When the media connection was first established. */
  connectedAt: number | null;
  /**
   * Null while the person counts as present. Ending the meeting fills it in for those who remain.
   */
  leftAt: number | null;
}
