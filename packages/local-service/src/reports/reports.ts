/*
 * Stores what clients report about connections and streams, and keeps the tables from growing
 * without end. Connection events are limited by number after each insertion, streams by age
 * whenever a session is opened. A stream client first opens a session or joins as a viewer and
 * receives two ids; batches and leaving need both of them, together with the same user. Unusable
 * entries in a list are skipped without failing the request.
 */
import { randomUUID } from 'node:crypto';
import { isValidCallTelemetryEvent } from '@nadri/shared/telemetry/connection-event';
import { isPlainRecord } from '@nadri/shared/values';
import type { FastifyRequest } from 'fastify';
import type { SqlValue } from '../core/database';
import { Fields } from '../core/fields';
import { notFound } from '../core/http-error';
import { callerOf, pathPart } from '../core/http-server';
import { DAY, isoTime } from '../core/time';
import type { Family } from '../service';

const MOST_EVENTS = 40;
/** Older events are deleted. */
const KEPT_CONNECTION_EVENTS = 50_000;
/** Each stream adds two records a second. */
const KEPT_STREAM_TIME = 7 * DAY;
/**
 * Compared with the length of the JSON text, so it counts UTF-16 units, not bytes.
 */
const LONGEST_RECORD = 64 * 1024;
const MOST_RECORDS = 5000;

/** What clients report about the quality of their connections and streams. */
export const reports: Family = {
  name: 'reports',
  schema: [
    `CREATE TABLE connectionEvents (
      number INTEGER PRIMARY KEY, userId TEXT NOT NULL, event TEXT NOT NULL
    );
    CREATE TABLE streamSessions (
      id TEXT PRIMARY KEY, channelId TEXT NOT NULL, senderId TEXT NOT NULL, createdAt INTEGER NOT NULL,
      endedAt INTEGER
    ) WITHOUT ROWID;
    CREATE INDEX streamSessionsOfSender ON streamSessions (senderId, channelId, createdAt);
    CREATE TABLE streamParticipants (
      id TEXT PRIMARY KEY, sessionId TEXT NOT NULL REFERENCES streamSessions (id), userId TEXT NOT NULL,
      role TEXT NOT NULL, leftAt INTEGER
    ) WITHOUT ROWID;
    CREATE TABLE streamRecords (
      participantId TEXT NOT NULL REFERENCES streamParticipants (id), sequence INTEGER NOT NULL,
      record TEXT NOT NULL, PRIMARY KEY (participantId, sequence)
    ) WITHOUT ROWID`,
  ],
  start({ http, database, clock }) {
    http.post('/connection-telemetry/events', async (request, reply) => {
      const { userId } = callerOf(request);
      const events = new Fields(request.body).list('events', MOST_EVENTS);
      database.write(() => {
        for (const event of events) {
          // An invalid event, or one that names a source other than the client, is dropped while
          // the others are stored. The reply is 202 either way.
          if (!isValidCallTelemetryEvent(event) || event.source !== 'client') continue;
          // The server's time comes last in the object, so it replaces a field of that name sent
          // by the client.
          const received = { ...event, server_received_at: isoTime(clock()) };
          database.run(
            'INSERT INTO connectionEvents (userId, event) VALUES (?, ?)',
            userId,
            JSON.stringify(received),
          );
        }
        // Counts back from the highest number: at 50,010, the events up to 10 are deleted. In an
        // empty table the maximum is null, the comparison is never true and nothing happens.
        database.run(
          'DELETE FROM connectionEvents WHERE number <= (SELECT max(number) FROM connectionEvents) - ?',
          KEPT_CONNECTION_EVENTS,
        );
      });
      return reply.code(202).send({});
    });

    // The order matters: records are found through their participants and participants through
    // their sessions, so deleting a session first would leave its rows behind with nothing to find
    // them by. Age counts from the creation of the session, whether it has ended or not.
    const deleteOldStreams = () => {
      // Each statement below contains this query once, so each takes exactly one parameter.
      const old = 'SELECT id FROM streamSessions WHERE createdAt < ?';
      for (const statement of [
        `DELETE FROM streamRecords
         WHERE participantId IN (SELECT id FROM streamParticipants WHERE sessionId IN (${old}))`,
        `DELETE FROM streamParticipants WHERE sessionId IN (${old})`,
        `DELETE FROM streamSessions WHERE id IN (${old})`,
      ]) {
        database.run(statement, clock() - KEPT_STREAM_TIME);
      }
    };
    // The only place where old streams are deleted, so without new sessions they stay. Both
    // callers run it inside `database.write`, which keeps the deletions and the new session
    // together.
    const openSession = (channelId: string, senderId: string) => {
      deleteOldStreams();
      const id = randomUUID();
      database.run(
        'INSERT INTO streamSessions (id, channelId, senderId, createdAt) VALUES (?, ?, ?, ?)',
        id,
        channelId,
        senderId,
        clock(),
      );
      return id;
    };
    // Every call creates a new participant, even for a user who has joined this session before.
    // The numbering of records therefore starts afresh after rejoining.
    const join = (streamSessionId: string, userId: string, role: string) => {
      const participantId = randomUUID();
      database.run(
        'INSERT INTO streamParticipants (id, sessionId, userId, role) VALUES (?, ?, ?, ?)',
        participantId,
        streamSessionId,
        userId,
        role,
      );
      return { streamSessionId, participantId };
    };
    http.post('/streaming-telemetry/sessions', async (request) => {
      const { userId } = callerOf(request);
      const channelId = new Fields(request.body).text('channelId', { max: 128 });
      // The inner call runs first, so the session exists before the participant that refers to it.
      return database.write(() => join(openSession(channelId, userId), userId, 'sender'));
    });
    http.post('/streaming-telemetry/viewers', async (request) => {
      const { userId } = callerOf(request);
      const body = new Fields(request.body);
      const channelId = body.text('channelId', { max: 128 });
      const senderId = body.text('senderUserId', { max: 128 });
      return database.write(() => {
        // A viewer joins the sender's newest session that hasn't ended. If there is none, because
        // the viewer reports first or the stream is over, one is opened under the sender's id.
        const open = database.get<{ id: string }>(
          `SELECT id FROM streamSessions WHERE senderId = ? AND channelId = ? AND endedAt IS NULL
           ORDER BY createdAt DESC LIMIT 1`,
          senderId,
          channelId,
        );
        return join(open?.id ?? openSession(channelId, senderId), userId, 'viewer');
      });
    });

    const participantOf = (request: FastifyRequest) => {
      // Participant, session and user must all match, so nobody can report for another user's
      // participant. Any mismatch gives the same answer as an unknown id.
      const participant = database.get<{ id: string; sessionId: string; role: string }>(
        'SELECT id, sessionId, role FROM streamParticipants WHERE id = ? AND sessionId = ? AND userId = ?',
        pathPart(request, 'participantId'),
        pathPart(request, 'sessionId'),
        callerOf(request).userId,
      );
      if (!participant) throw notFound('Participant not found');
      return participant;
    };
    const path = '/streaming-telemetry/sessions/:sessionId/participants/:participantId';
    http.post(`${path}/batches`, async (request) => {
      const { id } = participantOf(request);
      const body = new Fields(request.body);
      // Each of the three lists may be absent and has its own limit. Their records go into one
      // table, where `sequence` must be unique for the participant across all three.
      const records = ['timeline', 'events', 'resources'].flatMap((name) =>
        body.has(name) ? body.list(name, MOST_RECORDS) : [],
      );
      database.write(() => {
        for (const record of records) {
          // A batch that is repeated after a lost response may contain additional records.
          if (!isPlainRecord(record) || !Number.isSafeInteger(record['sequence'])) continue;
          const text = JSON.stringify(record);
          if (text.length > LONGEST_RECORD) continue;
          // What is stored first stays. If 0 to 2 are stored and the batch comes again with 0 to
          // 3, only 3 is added.
          database.run(
            'INSERT OR IGNORE INTO streamRecords (participantId, sequence, record) VALUES (?, ?, ?)',
            id,
            record['sequence'] as SqlValue,
            text,
          );
        }
      });
      return {};
    });
    http.post(`${path}/leave`, async (request) => {
      const { id, sessionId, role } = participantOf(request);
      database.write(() => {
        // `coalesce` keeps the first time, so leaving again changes nothing.
        database.run('UPDATE streamParticipants SET leftAt = coalesce(leftAt, ?) WHERE id = ?', clock(), id);
        // Only the sender's leaving ends the session. From then on the search for an open session
        // passes over it, while viewers who joined earlier can still send batches.
        if (role === 'sender') {
          database.run(
            'UPDATE streamSessions SET endedAt = coalesce(endedAt, ?) WHERE id = ?',
            clock(),
            sessionId,
          );
        }
      });
      return {};
    });
    return undefined;
  },
};
