import { type ArchiveManifest, verifyArchiveManifest } from '@nadri/shared/e2ee/chunked-archive';
import type { RecoveryChatCheckpoint, RecoverySnapshotUpload } from '@nadri/shared/e2ee/crypto-record';
import { verify25519 } from '@nadri/shared/e2ee/curve25519-compat';
import { recoveryDeviceCertificateText } from '@nadri/shared/e2ee/deferred-history';
import { transferChunkDownloadText } from '@nadri/shared/e2ee/device-trust-texts';
import { decodeJson, unb64, utf8 } from '@nadri/shared/e2ee/encoding';
import { isGroupMaterialPending } from '@nadri/shared/e2ee/enrollment-error';
import {
  type RecoverySnapshot,
  recoverySnapshotText,
  verifyRecoverySnapshot,
} from '@nadri/shared/e2ee/recovery-crypto';
import { type DeviceRoster, recoveryBindingText, verifyRoster } from '@nadri/shared/e2ee/roster-trust';
import type { RecoveryStatus } from '@nadri/shared/e2ee/store/store-operations';
import type { DeviceLink } from '../device-link';
import { pauseAfterConflict } from '../groups/conflicts';
import type { GroupLog } from '../groups/group-log';
import type { DraftRow, SelfGroup } from '../groups/self-group';
import { type GroupWaitingNotice, waitingNotice } from '../groups/welcomes';
import { runInOrder } from '../queues';
import { apiFailureStatus } from '../transport-errors';
import type { Devices } from './devices';
import { activeDevice } from './devices';

export type ArchivePurpose = 'recovery' | 'transfer';

/** A sealed record whose content may lie beside it in chunks. */
export interface ArchivedPackage {
  formatVersion: number;
  /** The transfer's. */
  id?: string;
  version?: number;
  manifest?: ArchiveManifest;
}

export interface BackupRecipients {
  /** Public keys by device. */
  keys: Record<string, string>;
  roster: DeviceRoster;
}

export interface BackupReceipt {
  mutationId: string;
  digest: string;
  version: number;
}

export type BackupOutcome = BackupReceipt | { unchanged: true } | undefined;

interface ChunkReceipt {
  index: number;
  digest: string;
  ciphertextSize: number;
}

/** What the groups add to a backup. */
interface GroupProgress {
  checkpoints: Record<string, RecoveryChatCheckpoint>;
  /** Absent while the drafts can't be read. */
  draftRows?: DraftRow[];
}

const BACKUP_TRIES = 4;
const CHUNKED_FORMAT = 3;
/**
 * Each backup has keys of its own, so a long history is sealed and sent whole each time, and for seconds nothing else can
 * use the store. So there is a pause before the next one, longer with each chunk after the first.
 */
const REST_FOR_CHUNK_MS = 2_000;
/** With the time that the next backup takes, each message is in one after ten minutes at most. */
const LONGEST_REST_MS = 8 * 60_000;

const isSameChunk = (one: ChunkReceipt | undefined, other: ChunkReceipt): boolean =>
  one?.index === other.index && one.digest === other.digest && one.ciphertextSize === other.ciphertextSize;

export const newDownloadNonce = (): string => crypto.randomUUID().replaceAll('-', '');

/** Keeps the account's encrypted backup current. */
export class Backups {
  constructor(
    private readonly link: DeviceLink,
    private readonly log: GroupLog,
    private readonly selfGroup: SelfGroup,
    private readonly devices: Devices,
  ) {}

  /** Rises whenever a backup of another device has changed the local history. */
  historyRevision = 0;
  /** Groups whose newest state was missing from the last backup. */
  availableHistoryWaiting: GroupWaitingNotice[] = [];

  recoveryStatus(): Promise<RecoveryStatus> {
    return this.link.store.recovery_status();
  }

  /** Undefined before the account's first backup. */
  async latestBackup(): Promise<RecoverySnapshot | undefined> {
    try {
      return await this.link.request<RecoverySnapshot>('GET', '/crypto/recovery');
    } catch (error) {
      if (apiFailureStatus(error) !== 404) throw error;
      return undefined;
    }
  }

  async backupRecipients(): Promise<BackupRecipients> {
    const roster = await this.log.rosters.checkedOwnRoster();
    const entries = await this.link.signedRequest<
      { userId: string; deviceId: string; publicKey: string; signature: string }[]
    >('GET', '/crypto/recovery/device-keys');
    const keys: Record<string, string> = {};
    for (const { userId, deviceId, publicKey, signature } of entries) {
      const device = activeDevice(roster, deviceId);
      const isCertified =
        device &&
        userId === this.link.userId &&
        (await verify25519(
          unb64(device.credentialPublicKey),
          unb64(signature),
          utf8(recoveryDeviceCertificateText(userId, deviceId, publicKey)),
        ));
      if (!isCertified) throw new Error('SECURITY_RECOVERY_DEVICE_KEY');
      keys[deviceId] = publicKey;
    }
    return { keys, roster };
  }

  // Archives

  private async requireManifest(
    purpose: ArchivePurpose,
    { manifest, version = 1 }: ArchivedPackage,
    archiveId: string | undefined,
  ): Promise<ArchiveManifest> {
    const expected = { formatVersion: 3 as const, purpose, userId: this.link.userId, version };
    await verifyArchiveManifest(manifest!, { ...expected, archiveId: String(archiveId) });
    return manifest!;
  }

  /** Sends the chunks that the service lacks. The record itself is the caller's to send. */
  async uploadArchive(ciphertext: string, digest: string, purpose: ArchivePurpose): Promise<void> {
    const record = decodeJson(ciphertext) as ArchivedPackage & { payload?: string };
    const sealed = purpose === 'transfer' ? (decodeJson(record.payload) as ArchivedPackage) : record;
    if (sealed.formatVersion !== CHUNKED_FORMAT) return;
    const { archiveId, chunks } = await this.requireManifest(purpose, sealed, sealed.manifest?.archiveId);

    // A device that gets another identity meanwhile must not go on under that.
    const me = await this.link.identity();
    const offer = { purpose, ciphertext, digest };
    const held = await this.link.signedRequest('POST', '/crypto/archives', offer, me);
    const isReceipt = held['archiveId'] === archiveId && held['digest'] === digest;
    if (!isReceipt) throw new Error('SECURITY_ARCHIVE_RECEIPT');
    const stored = new Map<number, ChunkReceipt>(
      held['chunks'].map((chunk: ChunkReceipt) => [chunk.index, chunk]),
    );
    for (const chunk of chunks) {
      let receipt = stored.get(chunk.index);
      if (!receipt) {
        const content = await this.link.store.archive_chunk_get({ archiveId, chunk });
        const path = `/crypto/archives/${archiveId}/chunks/${chunk.index}`;
        const body = { ciphertext: content['ciphertext'] };
        receipt = await this.link.signedRequest<ChunkReceipt>('PUT', path, body, me);
      }
      if (!isSameChunk(receipt, chunk)) throw new Error('SECURITY_ARCHIVE_RECEIPT');
    }
  }

  /** Brings the chunks that this device lacks. */
  async downloadArchive(sealed: ArchivedPackage, purpose: ArchivePurpose): Promise<void> {
    if (sealed.formatVersion !== CHUNKED_FORMAT) return;
    const expectedId = purpose === 'transfer' ? sealed.id : sealed.manifest?.archiveId;
    const { archiveId, chunks } = await this.requireManifest(purpose, sealed, expectedId);
    for (const chunk of chunks) {
      const isHeld = await this.link.store.archive_chunk_get({ archiveId, chunk }).then(
        ({ ciphertext }) => ciphertext !== '',
        () => false,
      );
      if (isHeld) continue;
      const received = await this.downloadChunk(archiveId, chunk.index, purpose);
      if (!isSameChunk(received, chunk)) throw new Error('SECURITY_ARCHIVE_CHUNK');
      await this.link.store.archive_chunk_put({ archiveId, chunk, ciphertext: received.ciphertext });
    }
  }

  private async downloadChunk(
    archiveId: string,
    index: number,
    purpose: ArchivePurpose,
  ): Promise<ChunkReceipt & { ciphertext: string }> {
    const path = `/crypto/archives/${archiveId}/chunks/${index}`;
    if (purpose === 'recovery') return this.link.request('GET', path);
    const nonce = newDownloadNonce();
    const timestamp = this.link.now();
    const text = transferChunkDownloadText(this.link.userId, archiveId, index, nonce, timestamp);
    return this.link.request('POST', `${path}/download`, {
      nonce,
      timestamp,
      signature: await this.link.sign(text),
    });
  }

  // Merging

  /** Makes a backup ready for the store: verified, with its roster, its chunks at hand. */
  async metadata<T extends RecoverySnapshot>(snapshot: T): Promise<T & { roster: DeviceRoster }> {
    const roster = await this.log.rosters.ownRoster();
    await verifyRecoverySnapshot(this.link.userId, snapshot, roster);
    await this.downloadArchive(decodeJson(snapshot.ciphertext) as ArchivedPackage, 'recovery');
    return { ...snapshot, roster };
  }

  private async mergeHistory(
    input: RecoverySnapshot & { roster: DeviceRoster },
  ): Promise<{ merged: true; historyChanged: boolean }> {
    // An older list would still have the devices that were revoked since.
    const roster = await this.log.rosters.checkedOwnRoster();
    const answer = await this.link.store.recovery_merge({ ...input, roster });
    if (answer.historyChanged) this.historyRevision++;
    return answer;
  }

  private async mergeNewerBackup(knownVersion: number): Promise<void> {
    const snapshot = await this.latestBackup();
    if (!snapshot) return;
    if (snapshot.version < knownVersion) throw new Error('SECURITY_RECOVERY_ROLLBACK');
    if (snapshot.version > knownVersion) await this.mergeHistory(await this.metadata(snapshot));
  }

  // Backups

  /** After the account's earlier backups; undefined while there is nothing to make one with. */
  flush(): Promise<BackupOutcome> {
    return this.betweenBackups(() => this.flushUnlocked());
  }

  /** When the next routine backup is due, on the monotonic clock. Whoever waits for a backup gets it at once. */
  get nextBackupAt(): number {
    return this.link.coordination.nextBackups.get(this.link.userId) ?? 0;
  }

  betweenBackups<T>(step: () => Promise<T>): Promise<T> {
    return runInOrder(this.link.coordination.backups, this.link.userId, () =>
      this.link.inOneTab('backup', step),
    );
  }

  private async flushUnlocked(): Promise<BackupOutcome> {
    if (!(await this.recoveryStatus()).configured) return undefined;
    await this.log.keyPackages.ensureKeyPackage();
    await this.devices.ensureRecoveryKey();
    for (let attempt = 0; attempt < BACKUP_TRIES; attempt++) {
      if (attempt > 0) await pauseAfterConflict(attempt);
      const { pending, version } = await this.recoveryStatus();
      if (!pending) await this.mergeNewerBackup(version);
      const prepared = await this.prepareBackup(await this.followGroups());
      if (!prepared) return { unchanged: true };
      const upload = await this.signBackup(prepared);
      const receipt = await this.uploadBackup(upload);
      if (!receipt) continue;
      await this.link.store.recovery_ack({ ...receipt });
      await this.link.store.archive_chunk_clear({ archiveId: upload.mutationId });
      const { manifest } = decodeJson(upload.ciphertext) as ArchivedPackage;
      const rest = Math.min(((manifest?.chunks.length ?? 1) - 1) * REST_FOR_CHUNK_MS, LONGEST_REST_MS);
      this.link.coordination.nextBackups.set(this.link.userId, performance.now() + rest);
      return receipt;
    }
    throw new Error('Recovery backup sync conflict');
  }

  private async followGroups(): Promise<GroupProgress> {
    const chats = await this.log.groups.recoveryChats();
    const { waiting } = await this.log.welcomes.joinAvailableWelcomes();
    this.availableHistoryWaiting = waiting;
    const draftRows = await this.readDraftRows();
    const checkpoints: GroupProgress['checkpoints'] = {};
    for (const { chatId, groupId, generation, sequence } of chats) {
      let local = await this.log.groups.localCheckpoint(chatId);
      if (local.groupId !== groupId) continue;
      try {
        if (local.sequence < sequence) await this.log.receiving.sync(chatId);
      } catch (error) {
        // Left on another device since the list was made.
        if (await this.log.groups.isChatLost(chatId, error)) continue;
        // What keeps one group back must not cost the others their backup: the devices that can open it are checked apart
        // from all chats. Without a connection, none is made anyway.
        waiting.push({
          chatId,
          kind: waitingNotice(error).kind,
          message: 'Новые события группы ещё не применены; передаётся её проверенная сохранённая история.',
        });
      }
      if (local.sequence < sequence) local = await this.log.groups.localCheckpoint(chatId);
      if (local.groupId === groupId) checkpoints[chatId] = { groupId, generation, sequence: local.sequence };
    }
    return { checkpoints, draftRows };
  }

  private async readDraftRows(): Promise<DraftRow[] | undefined> {
    try {
      await this.selfGroup.syncSelf();
    } catch (error) {
      if (!isGroupMaterialPending(error)) throw error;
      this.availableHistoryWaiting.push({
        chatId: this.log.groups.selfChatId,
        kind: 'material',
        message: 'Черновики на других устройствах ещё подключаются; сохранённые черновики остаются в архиве.',
      });
      return undefined;
    }
    return this.draftRows();
  }

  draftRows(): Promise<DraftRow[]> {
    return this.link.request('GET', '/crypto/self/drafts');
  }

  private async prepareBackup({
    checkpoints,
    draftRows,
  }: GroupProgress): Promise<RecoverySnapshotUpload | null> {
    const { keys, roster } = await this.backupRecipients();
    const { identityFingerprint } = await verifyRoster(roster);
    await this.link.store.recovery_certify({ identityFingerprint });
    // The account's first backup brings an event of its own to the roster. A merge may just have found an earlier one.
    const { version } = await this.recoveryStatus();
    const { pending } = await this.link.store.recovery_prepare({
      checkpoints,
      draftRows,
      deviceKeys: keys,
      recipientRosterVersion: roster.version + (version === 0 ? 1 : 0),
    });
    return pending;
  }

  private async signBackup(prepared: RecoverySnapshotUpload): Promise<RecoverySnapshotUpload> {
    let upload = prepared;
    const { mutationId } = upload;
    const attest = async (signatures: Partial<RecoverySnapshotUpload>) => {
      const { pending } = await this.link.store.recovery_attest({ mutationId, ...signatures });
      upload = pending;
    };
    if (!upload.snapshotSignature) {
      const { baseVersion, recipientRosterVersion, digest, formatVersion } = upload;
      const authorizerDeviceId = (await this.link.identity()).id;
      const text = recoverySnapshotText(
        this.link.userId,
        baseVersion + 1,
        recipientRosterVersion,
        authorizerDeviceId,
        digest,
        formatVersion,
      );
      await attest({ authorizerDeviceId, snapshotSignature: await this.link.sign(text) });
    }
    if (upload.baseVersion === 0 && !upload.bindSignature) {
      const { id } = await this.link.identity();
      const key = recoveryBindingText({
        recoveryVerifier: upload.verifier,
        recoveryEncryptionPublicKey: upload.encryptionPublicKey,
        recoverySalt: upload.salt,
      });
      const roster = await this.log.rosters.ownRoster();
      await attest({
        bindSignature: (await this.devices.signRosterEvent(roster, 'recovery_bind', id, key)).signature,
      });
    }
    return upload;
  }

  /** Undefined when the service refuses this backup permanently: what it has instead is merged, and a new one is due. */
  private async uploadBackup(upload: RecoverySnapshotUpload): Promise<BackupReceipt | undefined> {
    try {
      await this.uploadArchive(upload.ciphertext, upload.digest, 'recovery');
      return await this.link.signedRequest<BackupReceipt>('PUT', '/crypto/recovery', upload);
    } catch (error) {
      const status = apiFailureStatus(error);
      if (status !== 409 && status !== 400) throw error;
      const newer = await this.latestBackup();
      if (newer) await this.mergeHistory(await this.metadata(newer));
      return undefined;
    }
  }
}
