/*
 * Stores the events of each group as numbered rows and remembers which event ids a device has
 * cancelled. The log doesn't choose the numbers: GroupEvents adds an event at the group's sequence
 * plus one and advances the group in the same database.write. Readers page through the rows behind
 * the last sequence they have, and presentEvent gives a row its outward form. A repeated post
 * finds its first row by client event id, and acceptance builds the same answer from it.
 */
import type { Database } from '../core/database';
import { isoTime } from '../core/time';
import type { Routing } from './event-input';
import type { Device } from './rosters';

/**
 * WITHOUT ROWID stores the events in the order of groupKey and sequence, which is the order in
 * which page reads them. The keys refuse a second event with the same sequence or the same client
 * event id in a group. Rows of both tables go away together with their row in cryptoGroups.
 */
export const eventLogSchema = [
  `CREATE TABLE groupEvents (
    groupKey TEXT NOT NULL REFERENCES cryptoGroups (id) ON DELETE CASCADE, sequence INTEGER NOT NULL,
    generation INTEGER NOT NULL, epoch INTEGER NOT NULL, kind TEXT NOT NULL, bytes TEXT NOT NULL,
    senderDeviceId TEXT NOT NULL, senderUserId TEXT NOT NULL, clientEventId TEXT NOT NULL,
    createdAt INTEGER NOT NULL, applicationKind TEXT, messageId TEXT, targetMessageId TEXT,
    targetSequence INTEGER, moderation INTEGER NOT NULL DEFAULT 0,
    attachmentObjectIds TEXT NOT NULL DEFAULT '[]',
    /* Of commits that admit a device. */
    admittedDeviceId TEXT,
    PRIMARY KEY (groupKey, sequence), UNIQUE (groupKey, clientEventId)
  ) WITHOUT ROWID;
  CREATE INDEX groupEventsByMessage ON groupEvents (groupKey, messageId) WHERE messageId IS NOT NULL;
  CREATE TABLE cancelledEvents (
    groupKey TEXT NOT NULL REFERENCES cryptoGroups (id) ON DELETE CASCADE, deviceId TEXT NOT NULL,
    clientEventId TEXT NOT NULL, PRIMARY KEY (groupKey, deviceId, clientEventId)
  ) WITHOUT ROWID`,
];

/** A page stays within both limits, but always contains at least one event. */
const PAGE_EVENTS = 200;
/**
 * Compared with the length of the bytes column alone; the other columns don't count.
 */
const PAGE_CHARACTERS = 4 * 1024 * 1024;

/**
 * A row as the database returns it: moderation is 0 or 1, attachmentObjectIds is JSON text and
 * missing values are null.
 */
export interface StoredEvent {
  sequence: number;
  generation: number;
  epoch: number;
  kind: 'commit' | 'application';
  bytes: string;
  senderDeviceId: string;
  senderUserId: string;
  clientEventId: string;
  createdAt: number;
  applicationKind: string | null;
  messageId: string | null;
  targetMessageId: string | null;
  targetSequence: number | null;
  moderation: number;
  attachmentObjectIds: string;
  admittedDeviceId: string | null;
}

type NewEvent = Pick<
  StoredEvent,
  'sequence' | 'generation' | 'epoch' | 'kind' | 'bytes' | 'clientEventId' | 'createdAt'
> & { routing?: Routing; admittedDeviceId?: string };

/** The numbered events of every group, exactly as they were posted. */
export class EventLog {
  constructor(private readonly database: Database) {}

  /**
   * Returns the events after the given sequence in ascending order, or an empty list if there are
   * none. A page with fewer than 200 events may still be followed by more, so its length doesn't
   * tell a reader that it has reached the end.
   */
  page(groupKey: string, afterSequence: number): StoredEvent[] {
    const rows = this.database.all<StoredEvent>(
      'SELECT * FROM groupEvents WHERE groupKey = ? AND sequence > ? ORDER BY sequence LIMIT ?',
      groupKey,
      afterSequence,
      PAGE_EVENTS,
    );
    let size = 0;
    // Looks for the first event that no longer fits. With 3, 1 and 1 million characters the sum
    // passes 4,194,304 at index 2, and two events are returned. An oversized first event is
    // returned alone, since a reader could otherwise never get past it.
    const end = rows.findIndex(({ bytes }, index) => {
      size += bytes.length;
      return index > 0 && size > PAGE_CHARACTERS;
    });
    return end < 0 ? rows : rows.slice(0, end);
  }

  at(groupKey: string, sequence: number): StoredEvent | undefined {
    return this.database.get(
      'SELECT * FROM groupEvents WHERE groupKey = ? AND sequence = ?',
      groupKey,
      sequence,
    );
  }

  byClientEventId(groupKey: string, clientEventId: string): StoredEvent | undefined {
    return this.database.get(
      'SELECT * FROM groupEvents WHERE groupKey = ? AND clientEventId = ?',
      groupKey,
      clientEventId,
    );
  }

  /** The event that contains the message itself, not an action on it. */
  message(groupKey: string, messageId: string): StoredEvent | undefined {
    // A missing applicationKind means a message, hence the coalesce. Edits, reactions and other
    // actions are not found, even if they carry this messageId.
    return this.database.get(
      `SELECT * FROM groupEvents WHERE groupKey = ? AND messageId = ? AND kind = 'application'
       AND coalesce(applicationKind, 'message') = 'message'`,
      groupKey,
      messageId,
    );
  }

  /**
   * The sender's user id is stored with the event, so its ownership can be checked later without
   * looking up the device.
   */
  add(groupKey: string, sender: Device, { routing, admittedDeviceId, ...event }: NewEvent): void {
    this.database.run(
      `INSERT INTO groupEvents (groupKey, sequence, generation, epoch, kind, bytes, senderDeviceId, senderUserId,
         clientEventId, createdAt, applicationKind, messageId, targetMessageId, targetSequence, moderation,
         attachmentObjectIds, admittedDeviceId)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      groupKey,
      event.sequence,
      event.generation,
      event.epoch,
      event.kind,
      event.bytes,
      sender.id,
      sender.userId,
      event.clientEventId,
      event.createdAt,
      routing?.applicationKind ?? null,
      routing?.messageId ?? null,
      routing?.targetMessageId ?? null,
      routing?.targetSequence ?? null,
      routing?.moderation ? 1 : 0,
      JSON.stringify(routing?.attachmentObjectIds ?? []),
      admittedDeviceId ?? null,
    );
  }

  /**
   * A cancellation holds for one device; the same clientEventId from another device is not
   * affected.
   */
  isCancelled(groupKey: string, deviceId: string, clientEventId: string): boolean {
    return (
      this.database.get(
        'SELECT 1 FROM cancelledEvents WHERE groupKey = ? AND deviceId = ? AND clientEventId = ?',
        groupKey,
        deviceId,
        clientEventId,
      ) !== undefined
    );
  }

  /** Stored permanently, because the event may still be on its way. */
  cancel(groupKey: string, deviceId: string, clientEventId: string): void {
    // Cancelling the same event again changes nothing and raises no error.
    this.database.run(
      'INSERT OR IGNORE INTO cancelledEvents (groupKey, deviceId, clientEventId) VALUES (?, ?, ?)',
      groupKey,
      deviceId,
      clientEventId,
    );
  }
}

/**
 * Without a value, applicationKind and messageId are left out, whereas the two target fields are
 * sent as null. The generation, the sender's user id and the admitted device are not passed on.
 */
export function presentEvent(event: StoredEvent) {
  const { sequence, epoch, kind, bytes, senderDeviceId, clientEventId, applicationKind, messageId } = event;
  return {
    sequence,
    epoch,
    kind,
    bytes,
    senderDeviceId,
    clientEventId,
    createdAt: isoTime(event.createdAt),
    attachmentObjectIds: JSON.parse(event.attachmentObjectIds) as string[],
    ...(applicationKind === null ? {} : { applicationKind }),
    ...(messageId === null ? {} : { messageId }),
    targetMessageId: event.targetMessageId,
    targetSequence: event.targetSequence,
    moderation: event.moderation === 1,
  };
}

/** The sender gets the same response each time it asks. */
export const acceptance = ({ sequence, epoch, createdAt }: StoredEvent) => ({
  sequence,
  epoch,
  createdAt: isoTime(createdAt),
});
