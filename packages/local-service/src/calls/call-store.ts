/*
 * Defines how calls are stored and turns a row into the record that clients see. Times are kept as
 * numbers in milliseconds and become ISO texts only in presentCall.
 */
import type { CallRecord } from '@nadri/shared/calls/call-record';
import type { Database } from '../core/database';
import { isoTime } from '../core/time';

export interface CallRow {
  id: string;
  chatId: string;
  callerId: string;
  calleeId: string;
  /** Null while the call runs. */
  status: CallRecord['status'] | null;
  /** The end reason that the participants were given. */
  reason: string | null;
  startedAt: number;
  connectedAt: number | null;
  endedAt: number | null;
}

/**
 * Calls vanish with their chat. The second index holds only rows without an end time, so finding
 * running calls doesn't slow down as the history grows.
 */
export const callSchema = [
  `CREATE TABLE calls (
    id TEXT PRIMARY KEY, chatId TEXT NOT NULL REFERENCES chats (id) ON DELETE CASCADE, callerId TEXT NOT NULL,
    calleeId TEXT NOT NULL, status TEXT, reason TEXT, startedAt INTEGER NOT NULL, connectedAt INTEGER, endedAt INTEGER
  ) WITHOUT ROWID;
  CREATE INDEX callsOfChat ON calls (chatId, startedAt);
  CREATE INDEX runningCalls ON calls (id) WHERE endedAt IS NULL`,
];

export function findCall(database: Database, id: string): CallRow | undefined {
  return database.get('SELECT * FROM calls WHERE id = ?', id);
}

export function presentCall(call: CallRow): CallRecord {
  // Times that are null are left out of the record, and a duration needs both. Connected at 10000
  // and ended at 12900 gives 2 seconds, rounded down.
  const { id, chatId, callerId, calleeId, connectedAt, endedAt } = call;
  return {
    id,
    chatId,
    callerId,
    calleeId,
    status: call.status ?? 'failed',
    startedAt: isoTime(call.startedAt),
    ...(endedAt === null ? {} : { endedAt: isoTime(endedAt) }),
    mediaConnected: connectedAt !== null,
    ...(connectedAt === null ? {} : { connectedAt: isoTime(connectedAt) }),
    ...(connectedAt === null || endedAt === null
      ? {}
      : { duration: Math.floor((endedAt - connectedAt) / 1000) }),
  };
}
