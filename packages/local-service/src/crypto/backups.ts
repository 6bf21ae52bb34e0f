/*
 * Serves the account's recovery backup, the chunked archives behind backups and transfers, and a
 * summary of the chats a recovering device can read. Replacing a backup runs in two phases: slow
 * verification of snapshot and manifest first, then one write that checks again and stores
 * everything. A history in chunks has to be uploaded through the archive routes before the backup
 * that names it, or the final write refuses it.
 */
import { type RecoverySnapshot, verifyRecoverySnapshot } from '@nadri/shared/e2ee/recovery-crypto';
import type { FastifyInstance } from 'fastify';
import type { Database } from '../core/database';
import { Fields } from '../core/fields';
import { badRequest, conflict, notFound } from '../core/http-error';
import { callerOf, pathPart } from '../core/http-server';
import { type Archives, LARGEST_CHUNK, RECORD_BODY_LIMIT, readManifest } from './archives';
import { membersByLeaf } from './chat-state';
import type { DeviceProofs } from './device-proofs';
import type { Groups } from './groups';
import { type Rosters, rosterChanged } from './rosters';
import { readBytes, readKey, readSignature } from './signatures';
import type { Transfers } from './transfers';
import type { UpkeepMarks } from './upkeep-mark';
import type { Welcomes } from './welcomes';

/**
 * 64 lowercase hex digits, the length of 32 bytes; uppercase is refused.
 */
const DIGEST = /^[0-9a-f]{64}$/;

/**
 * The version is also inside `record`, but its own column lets `version` answer without parsing a
 * record that may be megabytes long.
 */
export const backupSchema = [
  `CREATE TABLE backups (
    userId TEXT PRIMARY KEY REFERENCES users (id), version INTEGER NOT NULL, mutationId TEXT NOT NULL,
    record TEXT NOT NULL
  ) WITHOUT ROWID`,
];

/**
 * `baseVersion` is the version that the client meant to replace; `mutationId` identifies the
 * attempt, so that a retry can be recognised.
 */
type Backup = RecoverySnapshot & { mutationId: string; baseVersion: number };

/** One encrypted backup per account. Only a device that knows the newest one may replace it. */
export class Backups {
  constructor(private readonly database: Database) {}

  find(userId: string): Backup | undefined {
    const row = this.database.get<{ record: string }>('SELECT record FROM backups WHERE userId = ?', userId);
    return row && JSON.parse(row.record);
  }

  /**
   * Zero stands for no backup, which matches the `baseVersion` of a first one.
   */
  version(userId: string): number {
    const row = this.database.get<{ version: number }>(
      'SELECT version FROM backups WHERE userId = ?',
      userId,
    );
    return row?.version ?? 0;
  }

  /**
   * Overwrites whatever the account has, without comparing versions. The caller must do that
   * within the same write.
   */
  store(userId: string, backup: Backup): void {
    this.database.run(
      'INSERT OR REPLACE INTO backups (userId, version, mutationId, record) VALUES (?, ?, ?, ?)',
      userId,
      backup.version,
      backup.mutationId,
      JSON.stringify(backup),
    );
  }

  remove(userId: string): void {
    this.database.run('DELETE FROM backups WHERE userId = ?', userId);
  }
}

export function registerBackupRoutes(
  http: FastifyInstance,
  database: Database,
  proofs: DeviceProofs,
  rosters: Rosters,
  groups: Groups,
  backups: Backups,
  archives: Archives,
  transfers: Transfers,
  upkeepMarks: UpkeepMarks,
  welcomes: Welcomes,
): void {
  http.get('/crypto/recovery', async (request) => {
    const backup = backups.find(callerOf(request).userId);
    if (!backup) throw notFound('Recovery backup not found');
    return backup;
  });

  http.put('/crypto/recovery', { bodyLimit: RECORD_BODY_LIMIT }, async (request) => {
    const { userId } = proofs.require(request);
    const body = new Fields(request.body);
    const backup = readBackup(body);
    const answer = ({ mutationId, digest, version }: Backup) => ({ mutationId, digest, version });
    // Returns the stored backup when this request is a repeat, undefined when it may proceed, and
    // throws otherwise. With version 4 stored, a new backup needs base 4 and becomes 5. Its retry
    // still says base 4 while 5 is stored, so the mutation id has to be compared before the
    // version.
    const requireNewest = () => {
      const current = backups.find(userId);
      if (current?.mutationId === backup.mutationId) return current;
      if ((current?.version ?? 0) !== backup.baseVersion) throw conflict('Backup version changed');
      // Only the first backup binds verifier, encryption key and salt into the roster, so later
      // ones must carry the same values.
      const keepsKeys =
        !current ||
        (current.verifier === backup.verifier &&
          current.encryptionPublicKey === backup.encryptionPublicKey &&
          current.salt === backup.salt);
      if (!keepsKeys) throw badRequest('Recovery keys must not change');
      return undefined;
    };
    const stored = requireNewest();
    if (stored) return answer(stored);

    const isFirst = backup.baseVersion === 0;
    // The binding adds an entry to the roster, and the snapshot must already name the version
    // after it: with the roster at 3, the backup has to say 4.
    if (isFirst && backup.recipientRosterVersion !== rosters.version(userId) + 1) throw rosterChanged();
    // Prepared but not yet appended, so that a snapshot that fails verification leaves the roster
    // as it was.
    const extension = isFirst
      ? await rosters.extend(userId, [
          {
            action: 'recovery_bind',
            targetDeviceId: backup.authorizerDeviceId,
            signedByDeviceId: backup.authorizerDeviceId,
            signature: readSignature(body, 'bindSignature'),
            recoveryVerifier: backup.verifier,
            recoveryEncryptionPublicKey: backup.encryptionPublicKey,
            recoverySalt: backup.salt,
          },
        ])
      : undefined;
    try {
      // A first backup is verified against the roster including its binding, later ones against
      // the stored roster.
      await verifyRecoverySnapshot(userId, backup, extension?.roster ?? rosters.read(userId));
    } catch {
      throw badRequest('Invalid recovery snapshot');
    }
    const manifest = await readManifest(userId, 'recovery', backup.ciphertext);
    return database.write(() => {
      // Another request may have stored a backup during the awaits above. From here to the end
      // nothing is awaited, so the answer stays true until the new backup is stored.
      const repeated = requireNewest();
      if (repeated) return answer(repeated);
      // Stands before the first change, so an incomplete archive leaves roster and backup
      // untouched. The archive must have the mutation id as its id.
      archives.requireComplete(userId, 'recovery', backup.mutationId, manifest);
      if (extension) rosters.append(extension);
      backups.store(userId, backup);
      // A backup without a manifest has no archive under this id; then all the account's recovery
      // archives count as replaced.
      archives.replaceBackup(userId, backup.mutationId);
      return answer(backup);
    });
  });

  http.post('/crypto/archives', { bodyLimit: RECORD_BODY_LIMIT }, async (request) => {
    const device = proofs.require(request);
    const body = new Fields(request.body);
    const purpose = body.choice('purpose', ['recovery', 'transfer']);
    const digest = body.text('digest', { pattern: DIGEST });
    const manifest = await readManifest(
      device.userId,
      purpose,
      readBytes(body, 'ciphertext', RECORD_BODY_LIMIT),
    );
    // A record that contains its whole history has no chunks to upload.
    if (!manifest) throw badRequest('The record has no archive');
    if (purpose === 'transfer') transfers.requireAuthorizer(device, manifest.archiveId);
    return archives.open(device.userId, purpose, digest, manifest);
  });

  const chunkPath = '/crypto/archives/:archiveId/chunks/:index';
  http.put(chunkPath, async (request) => {
    const { userId } = proofs.require(request);
    const ciphertext = readBytes(new Fields(request.body), 'ciphertext', LARGEST_CHUNK);
    return archives.putChunk(
      userId,
      pathPart(request, 'archiveId'),
      Number(pathPart(request, 'index')),
      ciphertext,
    );
  });
  http.get(chunkPath, async (request) => {
    // The fixed purpose means that the id of a transfer archive ends as not found here.
    const archive = archives.find(callerOf(request).userId, pathPart(request, 'archiveId'), 'recovery');
    return archives.getChunk(archive, Number(pathPart(request, 'index')));
  });

  http.get('/crypto/recovery/chats', async (request) => {
    const device = proofs.require(request);
    // With `?members=none` the member lists are left out and not even read; any other value
    // includes them.
    const isBrief = (request.query as { members?: string }).members === 'none';
    return groups.ofReader(device.userId).map(({ key, groupId, generation, sequence }) => ({
      chatId: key,
      groupId,
      generation,
      sequence,
      ...(!isBrief && { members: membersByLeaf(groups.members(key)) }),
      upkeepMark: upkeepMarks.of(key, device),
      hasWaitingDevices: welcomes.refreshRequests(key, device).length > 0,
    }));
  });
}

/**
 * The client sends no version of its own: it is always the base plus one, so base 0 gives version
 * 1.
 */
function readBackup(body: Fields): Backup {
  const formatVersion = body.integer('formatVersion', { min: 2, max: 3 }) as 2 | 3;
  const baseVersion = body.integer('baseVersion');
  return {
    formatVersion,
    baseVersion,
    version: baseVersion + 1,
    recipientRosterVersion: body.integer('recipientRosterVersion', { min: 1 }),
    mutationId: body.uuid('mutationId'),
    verifier: readKey(body, 'verifier'),
    encryptionPublicKey: readKey(body, 'encryptionPublicKey'),
    salt: readKey(body, 'salt'),
    rootCertificate: readSignature(body, 'rootCertificate'),
    identityFingerprint: body.text('identityFingerprint', { pattern: DIGEST }),
    digest: body.text('digest', { pattern: DIGEST }),
    ciphertext: readBytes(body, 'ciphertext', RECORD_BODY_LIMIT),
    authorizerDeviceId: body.uuid('authorizerDeviceId'),
    snapshotSignature: readSignature(body, 'snapshotSignature'),
  };
}
