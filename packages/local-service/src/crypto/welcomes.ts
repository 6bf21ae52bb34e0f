/*
 * Stores the welcomes that let admitted devices join a group, and the requests of devices that
 * need a new one. A member posts a welcome after its commit, the recipient lists and acknowledges
 * it, and a refresh or rejoin request is shown to the other members until it is settled or
 * withdrawn. Closing a welcome empties its bytes but keeps the row, which together with the unique
 * key makes repeated posts harmless. A group has at most one request for each device.
 */
import { randomUUID } from 'node:crypto';
import type { Database } from '../core/database';
import { conflict, notFound } from '../core/http-error';
import { type Clock, isoTime } from '../core/time';
import type { EventLog } from './event-log';
import type { Groups } from './groups';
import type { KeyPackages } from './key-packages';
import type { Device } from './rosters';

/**
 * The unique key includes closed rows, which is what stops a repeated post. The primary key of
 * refreshRequests limits a device to one request in a group. Both tables empty themselves when the
 * group is deleted.
 */
export const welcomeSchema = [
  `CREATE TABLE welcomes (
    id TEXT PRIMARY KEY, groupKey TEXT NOT NULL REFERENCES cryptoGroups (id) ON DELETE CASCADE,
    recipientDeviceId TEXT NOT NULL, sequence INTEGER NOT NULL, epoch INTEGER NOT NULL, bytes TEXT NOT NULL,
    refreshRequestedAt INTEGER, closedAt INTEGER, UNIQUE (groupKey, recipientDeviceId, sequence)
  ) WITHOUT ROWID;
  CREATE INDEX openWelcomes ON welcomes (recipientDeviceId) WHERE closedAt IS NULL;
  CREATE TABLE refreshRequests (
    groupKey TEXT NOT NULL REFERENCES cryptoGroups (id) ON DELETE CASCADE, recipientDeviceId TEXT NOT NULL,
    id TEXT NOT NULL, createdAt INTEGER NOT NULL, PRIMARY KEY (groupKey, recipientDeviceId)
  ) WITHOUT ROWID`,
];

interface PostedWelcome {
  recipientDeviceId: string;
  /**
   * Position in the event log of the commit that admitted the recipient.
   */
  sequence: number;
  epoch: number;
  bytes: string;
}

interface WelcomeRow extends PostedWelcome {
  id: string;
  groupKey: string;
  refreshRequestedAt: number | null;
  /**
   * Null while the welcome is open. Once it is set, bytes is an empty string.
   */
  closedAt: number | null;
}

/** Welcomes with which admitted devices join their groups, and requests for a new one when it no longer works. */
export class Welcomes {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
    private readonly groups: Groups,
    private readonly log: EventLog,
    private readonly keyPackages: KeyPackages,
  ) {}

  /**
   * Succeeds for every welcome that belongs to an accepted commit of the sender, since the sender's account waits for
   * that. It is stored only while its recipient still needs it.
   */
  post(groupKey: string, sender: Device, welcome: PostedWelcome): void {
    const { recipientDeviceId, sequence, epoch, bytes } = welcome;
    this.database.write(() => {
      const commit = this.log.at(groupKey, sequence);
      // Without a commit at this sequence the first comparison already fails, so an unknown
      // sequence is a conflict too.
      const fits =
        commit?.senderDeviceId === sender.id &&
        commit.admittedDeviceId === recipientDeviceId &&
        commit.epoch === epoch;
      if (!fits) throw conflict('Welcome does not fit a commit');
      const member = this.groups.member(groupKey, recipientDeviceId);
      // A device admitted at 5 and again at 9 has no use for a late welcome for 5. The same holds
      // for a commit from an earlier generation of the group.
      const isNeeded =
        member?.admissionSequence === sequence &&
        commit.generation === this.groups.find(groupKey)?.generation;
      if (!isNeeded) return;
      // If the welcome was posted before, the first row stays as it is, whether open or closed.
      this.database.run(
        `INSERT OR IGNORE INTO welcomes (id, groupKey, recipientDeviceId, sequence, epoch, bytes)
         VALUES (?, ?, ?, ?, ?, ?)`,
        randomUUID(),
        groupKey,
        recipientDeviceId,
        sequence,
        epoch,
        bytes,
      );
    });
  }

  /** Of the account's own group, or of all chats that the device's user may read. */
  list(device: Device, isWanted: (groupKey: string) => boolean) {
    const rows = this.database.all<WelcomeRow>(
      'SELECT * FROM welcomes WHERE recipientDeviceId = ? AND closedAt IS NULL ORDER BY sequence',
      device.id,
    );
    return rows
      .filter(({ groupKey }) => isWanted(groupKey))
      .map(({ id, groupKey, sequence, epoch, bytes, refreshRequestedAt }) => ({
        id,
        chatId: groupKey,
        sequence,
        epoch,
        bytes,
        ...(refreshRequestedAt === null ? {} : { refreshRequestedAt: isoTime(refreshRequestedAt) }),
      }));
  }

  /** A request that has been replaced or withdrawn needs nothing more. */
  acknowledge(device: Device, id: string): void {
    this.database.write(() => {
      const welcome = this.#find(device, id);
      // Silent for an unknown or closed welcome, so that an acknowledgement can be repeated.
      if (!welcome || welcome.closedAt !== null) return;
      this.keyPackages.settle(welcome.groupKey, device.id, welcome.sequence);
      // Closes all open welcomes of the device in this group, not just the one that was named.
      this.#close(welcome.groupKey, device.id);
      this.database.run(
        'DELETE FROM refreshRequests WHERE groupKey = ? AND recipientDeviceId = ?',
        welcome.groupKey,
        device.id,
      );
    });
  }

  requestRefresh(device: Device, id: string): void {
    this.database.write(() => {
      const welcome = this.#find(device, id);
      if (!welcome || welcome.closedAt !== null) throw notFound('Welcome not found');
      // A repeated request keeps the time of the first.
      this.database.run(
        'UPDATE welcomes SET refreshRequestedAt = coalesce(refreshRequestedAt, ?) WHERE id = ?',
        this.clock(),
        id,
      );
      // The request takes the id of the welcome, unless the device already has a request in this
      // group, which then stays.
      this.#request(welcome.groupKey, device.id, id);
    });
  }

  /** From a member that has lost its state of the group. */
  requestRejoin(groupKey: string, device: Device): void {
    this.database.write(() => {
      if (!this.groups.member(groupKey, device.id)) throw conflict('Device is not a member');
      // There is no welcome to name, so the id is random. On a repeat the new id is dropped and
      // the first request stays.
      this.#request(groupKey, device.id, randomUUID());
    });
  }

  /** Requests that the asking device can help with, oldest first. */
  refreshRequests(groupKey: string, device: Device): { id: string; recipientDeviceId: string }[] {
    // The device's own request is left out, since another member has to answer it. The id settles
    // equal times and keeps the order stable, which matters because UpkeepMarks hashes this list.
    return this.database.all(
      `SELECT id, recipientDeviceId FROM refreshRequests WHERE groupKey = ? AND recipientDeviceId <> ?
       ORDER BY createdAt, id`,
      groupKey,
      device.id,
    );
  }

  /**
   * Compares the id as well, so an answer meant for an earlier request doesn't pass for a later
   * one of the same device.
   */
  isRequested(groupKey: string, deviceId: string, id: string): boolean {
    return (
      this.database.get(
        'SELECT 1 FROM refreshRequests WHERE groupKey = ? AND recipientDeviceId = ? AND id = ?',
        groupKey,
        deviceId,
        id,
      ) !== undefined
    );
  }

  /** The device was removed from the group or added again, so earlier welcomes no longer work. */
  withdraw(groupKey: string, deviceId: string): void {
    // Opens no write of its own, so a caller that needs both changes or neither has to provide
    // one.
    this.#close(groupKey, deviceId);
    this.database.run(
      'DELETE FROM refreshRequests WHERE groupKey = ? AND recipientDeviceId = ?',
      groupKey,
      deviceId,
    );
  }

  /**
   * Does for all devices of the group what withdraw does for one, and keeps the welcome rows in
   * the same way.
   */
  withdrawAll(groupKey: string): void {
    this.database.run(
      `UPDATE welcomes SET closedAt = ?, bytes = '' WHERE groupKey = ? AND closedAt IS NULL`,
      this.clock(),
      groupKey,
    );
    this.database.run('DELETE FROM refreshRequests WHERE groupKey = ?', groupKey);
  }

  /** The row stays, so that a repeated post doesn't bring the welcome back. */
  #close(groupKey: string, deviceId: string): void {
    // Skips closed rows, so the time of the first closing is kept.
    this.database.run(
      `UPDATE welcomes SET closedAt = ?, bytes = ''
       WHERE groupKey = ? AND recipientDeviceId = ? AND closedAt IS NULL`,
      this.clock(),
      groupKey,
      deviceId,
    );
  }

  /**
   * Another device's welcome looks like an unknown one.
   */
  #find(device: Device, id: string): WelcomeRow | undefined {
    return this.database.get('SELECT * FROM welcomes WHERE id = ? AND recipientDeviceId = ?', id, device.id);
  }

  /**
   * The first request wins and keeps its createdAt, so asking again doesn't cost the device its
   * place in the order.
   */
  #request(groupKey: string, deviceId: string, id: string): void {
    this.database.run(
      'INSERT OR IGNORE INTO refreshRequests (groupKey, recipientDeviceId, id, createdAt) VALUES (?, ?, ?, ?)',
      groupKey,
      deviceId,
      id,
      this.clock(),
    );
  }
}
