/*
 * Serves the holder of the recovery code: it keeps the account's emergency code set and lets a new
 * device take the account over. A takeover needs two calls. The first stores a challenge for the
 * new device; the second checks that the recovery key and the device's key have signed it,
 * rebuilds the roster events from the sent signatures, and replaces the active devices with the
 * new one. A completed challenge stays in the table, so the second call can be repeated.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { type RecoveryChallenge, recoveryProofText } from '@nadri/shared/e2ee/device-trust-texts';
import type { EmergencyCodeSet } from '@nadri/shared/e2ee/emergency-codes';
import type { FastifyInstance } from 'fastify';
import type { Database } from '../core/database';
import { Fields } from '../core/fields';
import { badRequest, conflict, notFound } from '../core/http-error';
import { callerOf } from '../core/http-server';
import { type Clock, DAY } from '../core/time';
import type { Backups } from './backups';
import type { DeviceProofs } from './device-proofs';
import type { IdentityRenewal } from './identity-renewal';
import { type RosterChange, type Rosters, rosterChanged } from './rosters';
import { isSignedWith, readBytes, readKey, readSignature } from './signatures';

/** The client stores its signed response and sends it again after a restart. */
const CHALLENGE_LIFETIME = 7 * DAY;
/**
 * An exact count, not just a limit: readEmergencySet refuses fewer slots, too.
 */
const EMERGENCY_SLOTS = 10;
/**
 * Limits the list of signatures in a restore, which holds one for each active device and one for
 * the new device.
 */
const MOST_ROSTER_EVENTS = 1000;

/**
 * An account has at most one emergency set but may have several challenges. completedAt stays NULL
 * until a challenge has been used.
 */
export const restoreSchema = [
  `CREATE TABLE emergencySets (
    userId TEXT PRIMARY KEY REFERENCES users (id), id TEXT NOT NULL, codes TEXT NOT NULL
  ) WITHOUT ROWID;
  CREATE TABLE recoveryChallenges (
    id TEXT PRIMARY KEY, userId TEXT NOT NULL REFERENCES users (id), challenge TEXT NOT NULL, completedAt INTEGER
  ) WITHOUT ROWID`,
];

/** Access with the recovery code: emergency codes, and taking over the account with a new device. */
export function registerRestoreRoutes(
  http: FastifyInstance,
  database: Database,
  clock: Clock,
  proofs: DeviceProofs,
  rosters: Rosters,
  backups: Backups,
  renewal: IdentityRenewal,
): void {
  const findSet = (userId: string) =>
    database.get<{ id: string; codes: string }>(
      'SELECT id, codes FROM emergencySets WHERE userId = ?',
      userId,
    );

  http.get('/crypto/recovery/emergency-set', async (request) => {
    const set = findSet(callerOf(request).userId);
    return { set: set ? (JSON.parse(set.codes) as EmergencyCodeSet) : null };
  });

  http.put('/crypto/recovery/emergency-set', async (request) => {
    const { userId } = proofs.require(request);
    const body = new Fields(request.body);
    const set = readEmergencySet(new Fields(body.value('set')));
    if (set.userId !== userId) throw badRequest('The emergency codes belong to another account');
    const previousId = body.optionalUuid('previousId');
    database.write(() => {
      const current = findSet(userId);
      // Must come before the comparison with previousId: a repeated request still names the set
      // that it has already replaced and would otherwise be a conflict. The contents are not
      // compared, just the id.
      if (current?.id === set.id) return;
      // The client must name the set it believes to be current, so two clients can't silently
      // overwrite each other's codes. For the first set there is nothing stored and nothing to
      // name, and the two sides are equal.
      if (current?.id !== previousId) throw conflict('Emergency set changed');
      database.run(
        'INSERT OR REPLACE INTO emergencySets (userId, id, codes) VALUES (?, ?, ?)',
        userId,
        set.id,
        JSON.stringify(set),
      );
    });
    return { id: set.id };
  });

  http.post('/crypto/recovery/challenge', async (request) => {
    const { userId } = callerOf(request);
    const body = new Fields(request.body);
    const deviceId = body.uuid('deviceId');
    const publicKey = readKey(body, 'publicKey');
    const backup = backups.find(userId);
    if (!backup || !rosters.recoveryBinding(userId)) throw notFound('Recovery backup not found');
    // A device that was listed before can't be added again: every client would refuse the resulting roster.
    if (rosters.device(deviceId)) throw conflict('Device is already registered');
    // The challenge is stored exactly as it is answered, because the restore builds the signed
    // text again from the stored copy. Taking the device's id and key from there also keeps the
    // restore from adding another device.
    const challenge: RecoveryChallenge = {
      id: randomUUID(),
      userId,
      nonce: randomBytes(32).toString('base64'),
      deviceId,
      publicKey,
      envelopeVersion: backup.version,
      expiresAt: new Date(clock() + CHALLENGE_LIFETIME).toISOString(),
    };
    database.run(
      'INSERT INTO recoveryChallenges (id, userId, challenge) VALUES (?, ?, ?)',
      challenge.id,
      userId,
      JSON.stringify(challenge),
    );
    return challenge;
  });

  http.post('/crypto/recovery/restore', async (request) => {
    const { userId, sessionId } = callerOf(request);
    const body = new Fields(request.body);
    // Used twice, before the checks and again inside the write. The user id in the condition makes
    // another account's challenge look unknown.
    const findChallenge = () =>
      database.get<{ challenge: string; completedAt: number | null }>(
        'SELECT challenge, completedAt FROM recoveryChallenges WHERE id = ? AND userId = ?',
        body.uuid('challengeId'),
        userId,
      );
    const known = findChallenge();
    if (!known) throw notFound('Recovery challenge not found');
    // Comes before the expiry and signature checks: after a successful restore the roster has
    // moved on, and a repeated request would fail them.
    if (known.completedAt !== null) return {};
    const challenge = JSON.parse(known.challenge) as RecoveryChallenge;
    const verifier = rosters.recoveryBinding(userId)?.recoveryVerifier;
    // An expired challenge gets the same answer as a changed roster, since the client has to do
    // the same: request a new challenge and sign again.
    if (!verifier || Date.parse(challenge.expiresAt) <= clock()) throw rosterChanged();

    const text = recoveryProofText(challenge);
    const isProven =
      isSignedWith(verifier, readSignature(body, 'proof'), text) &&
      isSignedWith(challenge.publicKey, readSignature(body, 'deviceProof'), text);
    if (!isProven) throw badRequest('Invalid recovery proof');

    const signatures = body
      .list('rosterEvents', MOST_ROSTER_EVENTS)
      .map((event) => readSignature(new Fields(event), 'signature'));
    const signedByDeviceId = `recovery:${verifier}`;
    // The client sends signatures without ids, so both sides must sort alike. The default sort
    // compares code units, as "<" does on strings.
    const replaced = rosters
      .activeDevices(userId)
      .map(({ id }) => id)
      .sort();
    // With two active devices there must be three signatures. Another number means that the client
    // signed for a different set of devices.
    if (signatures.length !== replaced.length + 1) throw rosterChanged();
    // Position decides the meaning: as long as there is a device at the index, the signature
    // revokes it. The length check above leaves exactly one index beyond the end, which becomes
    // the addition.
    const changes = signatures.map((signature, index): RosterChange => {
      const revoked = replaced[index];
      return revoked
        ? { action: 'revoke', targetDeviceId: revoked, signedByDeviceId, signature }
        : {
            action: 'add',
            targetDeviceId: challenge.deviceId,
            publicKey: challenge.publicKey,
            signedByDeviceId,
            signature,
          };
    });
    // The events are built and checked before the write, because this step is asynchronous.
    // Nothing is stored until the write appends the result.
    const extension = await rosters.extend(userId, changes).catch(() => {
      // The recovery key signed the challenge for an earlier roster, so its events no longer fit.
      throw rosterChanged();
    });
    database.write(() => {
      // Two copies of the request can both pass the first look at the challenge and wait for the
      // roster check. The second one to get here finds it completed and leaves, so the events are
      // appended once.
      if (findChallenge()?.completedAt) return;
      rosters.append(extension);
      // Roster, renewal and completion belong to one write; a challenge marked as completed
      // without the others would make each repeat report a success that never happened.
      renewal.afterRestore(userId, sessionId);
      database.run('UPDATE recoveryChallenges SET completedAt = ? WHERE id = ?', clock(), challenge.id);
    });
    return {};
  });
}

/**
 * Builds the set from the fields it names, so that additional fields sent by a client are not
 * stored. The caller still has to compare userId with the account.
 */
function readEmergencySet(fields: Fields): EmergencyCodeSet {
  const slots = fields.list('slots', EMERGENCY_SLOTS);
  if (fields.value('formatVersion') !== 1 || slots.length !== EMERGENCY_SLOTS) {
    throw badRequest('The emergency codes have a wrong form');
  }
  return {
    formatVersion: 1,
    id: fields.uuid('id'),
    userId: fields.uuid('userId'),
    slots: slots.map((source) => {
      const slot = new Fields(source);
      return {
        id: slot.uuid('id'),
        iv: readBytes(slot, 'iv', 12, 12),
        ciphertext: readBytes(slot, 'ciphertext', 1024),
      };
    }),
  };
}
