/*
 * Keeps two views of an account's devices: a numbered chain of signed events, and a table row per
 * device that follows from them. A change passes through two steps. `extend` builds the next
 * events on a roster held in memory and waits for the shared verification; `append` then writes
 * the events and brings the device rows in line within one synchronous transaction. Since other
 * requests can run between the two, `append` compares the stored version again before it writes.
 * The read methods depend on events coming back in version order without gaps.
 */
import {
  type DeferredHistoryCertificate,
  type DeviceRoster,
  type RecoveryBinding,
  type RosterAction,
  type RosterDevice,
  type RosterEvent,
  recoveryBindingText,
  rosterEventHash,
  rosterEventText,
  verifyRoster,
} from '@nadri/shared/e2ee/roster-trust';
import type { Database } from '../core/database';
import { badRequest, conflict } from '../core/http-error';
import { type Clock, isoTime } from '../core/time';

/**
 * The key of `rosterEvents` lets a user have one event per version. Device ids are unique over all
 * accounts, not per user, which is why an id can turn out to be taken by somebody else. SQLite's
 * UNIQUE allows many NULLs, so devices without a push installation don't collide.
 */
export const rosterSchema = [
  `CREATE TABLE rosterEvents (
    userId TEXT NOT NULL REFERENCES users (id), version INTEGER NOT NULL, event TEXT NOT NULL,
    PRIMARY KEY (userId, version)
  ) WITHOUT ROWID;
  CREATE TABLE cryptoDevices (
    id TEXT PRIMARY KEY, userId TEXT NOT NULL REFERENCES users (id), status TEXT NOT NULL,
    publicKey TEXT NOT NULL, previousPublicKey TEXT, rotatedAt INTEGER, createdAt INTEGER NOT NULL,
    displayName TEXT, historyKey TEXT, historyKeySignature TEXT, pushInstallationId TEXT UNIQUE
  ) WITHOUT ROWID;
  CREATE INDEX cryptoDevicesOfUser ON cryptoDevices (userId, createdAt)`,
];

export interface Device {
  id: string;
  userId: string;
  status: 'active' | 'revoked';
  publicKey: string;
  /** Still accepted for a while after a rotation; null once the new key has been used. */
  previousPublicKey: string | null;
  /**
   * Stays null until the first key rotation, since inserting a device doesn't set it.
   */
  rotatedAt: number | null;
  createdAt: number;
  displayName: string | null;
  /**
   * Set to null together with its signature when the device's key changes or the device is
   * revoked.
   */
  historyKey: string | null;
  historyKeySignature: string | null;
}

/** An event without the fields that follow from its position in the roster. */
export interface RosterChange extends RecoveryBinding {
  action: RosterAction;
  targetDeviceId: string;
  /** The target's new key; its present one when absent. */
  publicKey?: string;
  signedByDeviceId: string;
  signature: string;
  /**
   * Enters the event's hash along with `signature` when present.
   */
  newKeySignature?: string;
}

/** Verified events that may follow the given roster. They take effect only through `Rosters.append`. */
export interface RosterExtension {
  /**
   * Already contains `added` at its end, so the version it was built on is `roster.version -
   * added.length`.
   */
  readonly roster: DeviceRoster;
  readonly added: readonly RosterEvent[];
}

export const rosterChanged = () => conflict('ROSTER_CHANGED');

/**
 * Has to match the fields of `Device`. The push installation id is left out, so it doesn't reach
 * callers through these queries.
 */
const DEVICE_COLUMNS = `id, userId, status, publicKey, previousPublicKey, rotatedAt, createdAt, displayName,
  historyKey, historyKeySignature`;

/** The accounts' devices, and the signed events that prove them. */
export class Rosters {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
  ) {}

  device(deviceId: string): Device | undefined {
    return this.database.get(`SELECT ${DEVICE_COLUMNS} FROM cryptoDevices WHERE id = ?`, deviceId);
  }

  devices(userId: string): Device[] {
    // The id decides between devices with the same creation time, so the order stays the same from
    // one read to the next.
    return this.database.all(
      `SELECT ${DEVICE_COLUMNS} FROM cryptoDevices WHERE userId = ? ORDER BY createdAt, id`,
      userId,
    );
  }

  activeDevices(userId: string): Device[] {
    return this.devices(userId).filter(({ status }) => status === 'active');
  }

  version(userId: string): number {
    // An aggregate without GROUP BY gives a row even when nothing matches, with NULL as its value;
    // a user without events therefore has version 0.
    const row = this.database.get<{ version: number | null }>(
      'SELECT max(version) AS version FROM rosterEvents WHERE userId = ?',
      userId,
    );
    return row?.version ?? 0;
  }

  events(userId: string): RosterEvent[] {
    // Callers take the last element as the newest event and find version n at index n - 1, so the
    // ORDER BY is needed for correctness.
    return this.database
      .all<{ event: string }>('SELECT event FROM rosterEvents WHERE userId = ? ORDER BY version', userId)
      .map(({ event }) => JSON.parse(event));
  }

  /** The roster for other users. */
  read(userId: string): DeviceRoster {
    const events = this.events(userId);
    // The count serves as the version because versions start at 1 and rise by 1: three events mean
    // version 3.
    return { userId, version: events.length, events, devices: this.devices(userId).map(publicDevice) };
  }

  /** The roster for the account's own devices. */
  readOwn(userId: string): Omit<DeviceRoster, 'userId'> {
    const events = this.events(userId);
    const devices = this.devices(userId).map((device) => ({
      ...publicDevice(device),
      ...(device.displayName === null ? {} : { displayName: device.displayName }),
      createdAt: isoTime(device.createdAt),
    }));
    return { version: events.length, events, devices };
  }

  lastReset(userId: string): RosterEvent | undefined {
    return this.events(userId).findLast(({ action }) => action === 'account_reset');
  }

  /** The recovery key that may currently sign for the account. */
  recoveryBinding(userId: string): RosterEvent | undefined {
    // A reset cancels earlier bindings. With a binding at version 2 and a reset at version 5 the
    // reset is found, and the account has no recovery key until another binding follows, say at
    // version 6.
    const last = this.events(userId).findLast(
      ({ action }) => action === 'account_reset' || action === 'recovery_bind',
    );
    return last?.action === 'recovery_bind' ? last : undefined;
  }

  /** Refuses an event that was signed for another position in the roster. */
  requireNext(userId: string, version: number, previousHash: string): void {
    const last = this.events(userId).at(-1);
    // If the last event has version 4, the next one must have version 5 and carry the hash of
    // event 4. Without events, version 1 and 'genesis' are expected.
    if (version !== (last?.version ?? 0) + 1 || previousHash !== (last?.eventHash ?? 'genesis')) {
      throw rosterChanged();
    }
  }

  /**
   * Adds the changes to the present events and verifies the result like every client does: a roster that clients refuse
   * would lock the user out permanently.
   */
  async extend(userId: string, changes: readonly RosterChange[]): Promise<RosterExtension> {
    // A copy freshly built from the database, so the changes made to it below store nothing.
    const roster = this.read(userId);
    const added: RosterEvent[] = [];
    for (const change of changes) {
      // Must run one after the other: each event takes its version and previous hash from the one
      // before. On a roster at version 3, two changes become versions 4 and 5, and event 5
      // contains the hash of event 4.
      const event = await nextEvent(userId, roster, change);
      roster.events.push(event);
      roster.version = event.version;
      roster.devices = devicesAfter(roster.devices, event);
      added.push(event);
      // An early refusal only. `append` repeats the check, because the id can be registered while
      // this method waits.
      const holder = this.device(event.targetDeviceId)?.userId;
      if (holder && holder !== userId) throw conflict('Device id is taken');
    }
    try {
      // Checks the whole chain, not just the new events. Whatever it throws is answered as a bad
      // request.
      await verifyRoster(roster);
    } catch {
      throw badRequest('Invalid roster signature');
    }
    return { roster, added };
  }

  /**
   * Refuses when the roster has changed since the events were verified, unless the same request arrived twice and these
   * events have been added already.
   */
  append({ roster, added }: RosterExtension): void {
    const { userId } = roster;
    this.database.write(() => {
      // With two added events and a roster that ends at version 5, the stored version must still
      // be 3.
      if (this.version(userId) !== roster.version - added.length) {
        // Looks up the event stored at the version where this extension ends. The text behind each
        // hash includes the previous hash, so the last one stands for all the added events. A
        // shorter stored chain gives undefined here and is refused.
        const last = this.events(userId)[roster.version - 1];
        if (last?.eventHash === added.at(-1)?.eventHash) return;
        throw rosterChanged();
      }
      for (const event of added) {
        this.database.run(
          'INSERT INTO rosterEvents (userId, version, event) VALUES (?, ?, ?)',
          userId,
          event.version,
          JSON.stringify(event),
        );
      }
      // Goes through all devices, not only the targets, since a reset changes the others too. Rows
      // that already agree with the roster are left alone.
      for (const { id, status, credentialPublicKey } of roster.devices) {
        const before = this.device(id);
        // Another account may have registered the id during the verification.
        if (before && before.userId !== userId) throw conflict('Device id is taken');
        if (!before) this.#insert(userId, id, credentialPublicKey);
        // Compares with the stored status, so a device revoked earlier isn't cleaned up again by
        // each later append.
        const isRevoked = before?.status === 'active' && status === 'revoked';
        if (isRevoked) this.#revoke(id);
        else if (before && before.publicKey !== credentialPublicKey)
          this.#rotate(before, credentialPublicKey);
      }
    });
  }

  #insert(userId: string, deviceId: string, publicKey: string): void {
    this.database.run(
      `INSERT INTO cryptoDevices (id, userId, status, publicKey, createdAt) VALUES (?, ?, 'active', ?, ?)`,
      deviceId,
      userId,
      publicKey,
      this.clock(),
    );
  }

  /**
   * Remembers one earlier key only: after rotations from A to B to C, B is the previous key and A
   * is gone.
   */
  #rotate({ id, publicKey: previous }: Device, publicKey: string): void {
    this.database.run(
      'UPDATE cryptoDevices SET publicKey = ?, previousPublicKey = ?, rotatedAt = ? WHERE id = ?',
      publicKey,
      previous,
      this.clock(),
      id,
    );
    this.#dropSignedByOldKey(id);
  }

  /**
   * Keeps the row, so the id stays taken and the device remains listed as revoked. Clearing the
   * previous key ends its period of grace, and clearing the push installation id frees that unique
   * value for another device. What was waiting for the device is deleted, and its claims on groups
   * are given up.
   */
  #revoke(deviceId: string): void {
    const { database } = this;
    database.run(
      `UPDATE cryptoDevices SET status = 'revoked', previousPublicKey = NULL, pushInstallationId = NULL
       WHERE id = ?`,
      deviceId,
    );
    this.#dropSignedByOldKey(deviceId);
    database.run('DELETE FROM welcomes WHERE recipientDeviceId = ?', deviceId);
    database.run('DELETE FROM refreshRequests WHERE recipientDeviceId = ?', deviceId);
    database.run('DELETE FROM deferredCopies WHERE recipientDeviceId = ?', deviceId);
    database.run(
      'UPDATE cryptoGroups SET claimDeviceId = NULL, claimedUntil = 0 WHERE claimDeviceId = ?',
      deviceId,
    );
  }

  /** An outdated certificate would make every backup of the account fail. */
  #dropSignedByOldKey(deviceId: string): void {
    this.database.run(
      'UPDATE cryptoDevices SET historyKey = NULL, historyKeySignature = NULL WHERE id = ?',
      deviceId,
    );
    // Packages that somebody has claimed already are kept.
    this.database.run('DELETE FROM keyPackages WHERE deviceId = ? AND claimedBy IS NULL', deviceId);
  }
}

/**
 * Half a certificate counts as none: both the key and its signature must be there.
 */
export function historyCertificate(device: Device): DeferredHistoryCertificate | undefined {
  const { historyKey, historyKeySignature } = device;
  return historyKey && historyKeySignature
    ? { publicKey: historyKey, signature: historyKeySignature }
    : undefined;
}

/**
 * Chooses what may leave the service for other users. Display name, previous key and times are
 * left out, and the certificate's field is absent rather than undefined when there is none.
 */
function publicDevice(device: Device): RosterDevice {
  const { id, status, publicKey } = device;
  const deferredHistoryKey = historyCertificate(device);
  return { id, status, credentialPublicKey: publicKey, ...(deferredHistoryKey && { deferredHistoryKey }) };
}

async function nextEvent(userId: string, roster: DeviceRoster, change: RosterChange): Promise<RosterEvent> {
  // The key is taken out here and comes back as `credentialPublicKey`, the name that events use
  // for it.
  const { publicKey, ...signed } = change;
  const { action, targetDeviceId, signature, newKeySignature } = signed;
  const version = roster.version + 1;
  const previousHash = roster.events.at(-1)?.eventHash ?? 'genesis';
  const listed = roster.devices.find(({ id }) => id === targetDeviceId);
  // A revocation, for example, can omit the key and gets the listed one. A device that isn't
  // listed and brings no key ends up with an empty string; nothing is refused at this point.
  const credentialPublicKey = publicKey ?? listed?.credentialPublicKey ?? '';
  const isBinding = action === 'recovery_bind';
  // A binding has no device key to sign, so its own text takes that place in the signed text.
  const key = isBinding ? recoveryBindingText(signed) : credentialPublicKey;
  // Built from the roster's real position, so a signature made for another version or predecessor
  // belongs to a different text.
  const text = rosterEventText(userId, version, action, targetDeviceId, key, previousHash);
  return {
    version,
    previousHash,
    ...signed,
    // The device may get another key later, so the event contains the present one.
    ...(isBinding ? {} : { credentialPublicKey }),
    eventHash: await rosterEventHash(text, signature, newKeySignature),
  };
}

/**
 * Predicts the devices that follow from one event. With A and B active, a reset that targets C
 * gives A and B revoked and C active; a binding changes no device. The target moves to the end and
 * loses its history certificate, if it had one.
 */
function devicesAfter(devices: readonly RosterDevice[], event: RosterEvent): RosterDevice[] {
  const { action, targetDeviceId, credentialPublicKey } = event;
  if (action === 'recovery_bind') return [...devices];
  const status = action === 'revoke' ? 'revoked' : 'active';
  const target = { id: targetDeviceId, status, credentialPublicKey: credentialPublicKey ?? '' } as const;
  const others = devices
    .filter(({ id }) => id !== targetDeviceId)
    .map((device) => (action === 'account_reset' ? { ...device, status: 'revoked' as const } : device));
  return [...others, target];
}
