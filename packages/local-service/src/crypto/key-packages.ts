import type { Database } from '../core/database';
import { badRequest, notFound } from '../core/http-error';
import { type Clock, DAY, SECOND } from '../core/time';
import type { Device } from './rosters';
import { sha256 } from './signatures';

const LONGEST_LIFETIME = 30 * DAY;

export const keyPackageSchema = [
  `CREATE TABLE keyPackages (
    id TEXT PRIMARY KEY, deviceId TEXT NOT NULL REFERENCES cryptoDevices (id), bytes TEXT NOT NULL,
    ref TEXT NOT NULL, publicKey TEXT NOT NULL, createdAt INTEGER NOT NULL, expiresAt INTEGER NOT NULL,
    claimedBy TEXT, claimedFor TEXT, usedAtSequence INTEGER, settledAt INTEGER
  ) WITHOUT ROWID;
  CREATE INDEX keyPackagesOfDevice ON keyPackages (deviceId, expiresAt)`,
];

/** Of a key package, for a time and a group: another group that has claimed it may never use it. */
export const USABLE = 'expiresAt > ? AND usedAtSequence IS NULL AND (claimedFor IS NULL OR claimedFor = ?)';

export interface KeyPackage {
  id: string;
  deviceId: string;
  bytes: string;
  /** The credential that its leaf carries. */
  publicKey: string;
  expiresAt: number;
}

/**
 * With a key package others can add a device to a group while it is offline. Each is used for one group: available,
 * then claimed by a member, used by its commit, and settled when the device has joined.
 */
export class KeyPackages {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
  ) {}

  publish(device: Device, id: string, bytes: string, ttlSeconds: number): void {
    this.database.write(() => {
      const known = this.database.get<{ deviceId: string; bytes: string }>(
        'SELECT deviceId, bytes FROM keyPackages WHERE id = ?',
        id,
      );
      if (known) {
        if (known.deviceId === device.id && known.bytes === bytes) return;
        throw badRequest('Key package id reused');
      }
      const now = this.clock();
      this.database.run('DELETE FROM keyPackages WHERE deviceId = ? AND expiresAt < ?', device.id, now - DAY);
      this.database.run(
        `INSERT INTO keyPackages (id, deviceId, bytes, ref, publicKey, createdAt, expiresAt)
         VALUES (?, ?, ?, ?, ?, ?, ?)`,
        id,
        device.id,
        bytes,
        sha256(Buffer.from(bytes, 'base64')),
        device.publicKey,
        now,
        now + Math.min(ttlSeconds * SECOND, LONGEST_LIFETIME),
      );
    });
  }

  /** Packages whose private keys the device must keep: a welcome made with one may still be on its way. */
  retained(deviceId: string, refs: readonly string[]): string[] {
    const rows = this.database.all<{ ref: string }>(
      'SELECT ref FROM keyPackages WHERE deviceId = ? AND expiresAt > ? AND settledAt IS NULL',
      deviceId,
      this.clock(),
    );
    const held = new Set(rows.map(({ ref }) => ref));
    return refs.filter((ref) => held.has(ref));
  }

  stock(deviceId: string): { count: number; freshCount: number } {
    const now = this.clock();
    const available = this.database.all<{ createdAt: number; expiresAt: number }>(
      'SELECT createdAt, expiresAt FROM keyPackages WHERE deviceId = ? AND expiresAt > ? AND claimedBy IS NULL',
      deviceId,
      now,
    );
    const fresh = available.filter(
      ({ createdAt, expiresAt }) => expiresAt - now > (expiresAt - createdAt) / 2,
    );
    return { count: available.length, freshCount: fresh.length };
  }

  /** Returns the same package to the same claimer for the same group until it is used. */
  claim(groupKey: string, claimerId: string, target: Device): { id: string; bytes: string } {
    return this.database.write(() => {
      const now = this.clock();
      const claimed = this.database.get<{ id: string; bytes: string }>(
        `SELECT id, bytes FROM keyPackages WHERE deviceId = ? AND claimedBy = ? AND claimedFor = ?
         AND usedAtSequence IS NULL AND expiresAt > ? AND publicKey = ?`,
        target.id,
        claimerId,
        groupKey,
        now,
        target.publicKey,
      );
      if (claimed) return claimed;
      // The newest one, so that the resulting leaf is valid for the longest time.
      const available = this.database.get<{ id: string; bytes: string }>(
        `UPDATE keyPackages SET claimedBy = ?, claimedFor = ? WHERE id = (
           SELECT id FROM keyPackages WHERE deviceId = ? AND claimedBy IS NULL AND expiresAt > ?
           ORDER BY expiresAt DESC LIMIT 1
         ) RETURNING id, bytes`,
        claimerId,
        groupKey,
        target.id,
        now,
      );
      if (!available) throw notFound('No key package available');
      return available;
    });
  }

  /** Returns the package if this claimer may use it for the target now. */
  findClaimed(id: string, groupKey: string, claimerId: string, targetId: string): KeyPackage | undefined {
    return this.database.get(
      `SELECT id, deviceId, bytes, publicKey, expiresAt FROM keyPackages
       WHERE id = ? AND claimedFor = ? AND claimedBy = ? AND deviceId = ? AND usedAtSequence IS NULL
       AND expiresAt > ?`,
      id,
      groupKey,
      claimerId,
      targetId,
      this.clock(),
    );
  }

  markUsed(id: string, sequence: number): void {
    this.database.run('UPDATE keyPackages SET usedAtSequence = ? WHERE id = ?', sequence, id);
  }

  /** The device has joined with the package used by that commit. */
  settle(groupKey: string, deviceId: string, sequence: number): void {
    this.database.run(
      'UPDATE keyPackages SET settledAt = ? WHERE deviceId = ? AND claimedFor = ? AND usedAtSequence = ?',
      this.clock(),
      deviceId,
      groupKey,
      sequence,
    );
  }

  /** Which of the devices can be added to the group now. */
  joinable(groupKey: string, deviceIds: readonly string[]): Set<string> {
    const now = this.clock();
    return new Set(
      deviceIds.filter((deviceId) =>
        this.database.get(
          `SELECT 1 FROM keyPackages WHERE deviceId = ? AND ${USABLE} LIMIT 1`,
          deviceId,
          now,
          groupKey,
        ),
      ),
    );
  }
}
