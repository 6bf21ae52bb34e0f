import { recoveryKeys, verifyRecoverySnapshot } from '@nadri/shared/e2ee/recovery-crypto';
import type { Attachments } from '../attachments';
import { lastReset } from '../chat-records';
import type { DeviceLink } from '../device-link';
import type { GroupLog } from '../groups/group-log';
import type { AccountReset } from './account-reset';
import type { Backups } from './backups';
import type { Devices } from './devices';
import type { KeyRotation } from './key-rotation';
import type { Restore } from './restore';
import type { Transfers } from './transfers';

/** What a start leaves the screens to show. */
export interface StartResult {
  /** The account's recovery code is new, or not yet known to be written down. */
  created: boolean;
  code?: string;
  verifier?: string;
  salt?: string;
  /** This device waits for a trusted one. */
  transferPending?: true;
}

/** Brings this device into a trusted and recoverable state. */
export class DeviceStart {
  constructor(
    private readonly link: DeviceLink,
    private readonly log: GroupLog,
    private readonly attachments: Attachments,
    private readonly devices: Devices,
    private readonly backups: Backups,
    private readonly rotation: KeyRotation,
    private readonly restore: Restore,
    private readonly reset: AccountReset,
    private readonly transfers: Transfers,
  ) {}

  /** Brings this device into a trusted and recoverable state; may be run again at any time. */
  async initialize(): Promise<StartResult> {
    // On a fresh installation this makes the store of the account.
    await this.link.identity();
    await this.reset.resumeOrDropAccountReset();
    const confirmed = await this.reset.pendingReset();
    if (confirmed?.receipt) await this.reset.endOvertakenReset(confirmed.operationId);
    const result = await this.initializeNormal();
    this.attachments.finishInterruptedUpload();
    const reset = await this.reset.pendingReset();
    if (reset?.receipt) {
      const { operationId } = reset;
      await this.log.keyPackages.ensureKeyPackage();
      const hasLostGroups = !(await this.restore.bringBackGroups(operationId));
      await this.link.store.account_reset_finish({ operationId, hasLostGroups });
    }
    return result;
  }

  /**
   * The user gives up what this device has stored, to bring it into the identity that the account has got on another one.
   */
  async startAnew(): Promise<void> {
    if (!(await this.devices.ownPlace()).isResetElsewhere) return;
    await this.reset.stopOldMessages();
    await this.devices.enrollmentIdentity(true);
    this.link.services.endOfflineSession?.(this.link.userId);
  }

  private async initializeNormal(): Promise<StartResult> {
    if (await this.awaitsTransfer()) return { created: false, transferPending: true };
    if (await this.isRotating()) await this.rotation.rotateSigningCredential();
    await this.log.rosters.registerFirstDevice();
    await this.log.delivery.makeRoom();
    await this.devices.ensureRecoveryKey();
    const { pending: restore } = await this.link.store.restore_pending();
    if (restore?.operationId) return { created: false };

    const { configured, confirmed } = await this.backups.recoveryStatus();
    if (configured && confirmed) return { created: false };
    if (!configured && (await this.adoptRecoveryKeys())) return { created: false };
    const result = await this.link.store.recovery_init();
    if (result.created) await this.backups.flush();
    return result;
  }

  private async isRotating(): Promise<boolean> {
    // A device that is not registered yet has no key to replace, and its store would refuse.
    if ((await this.link.store.bootstrap_status()).pending) return false;
    if (!(await this.link.store.credential_rotation()).pending) return false;
    // Nor has a revoked one: it is to hear that it needs a new approval, not that its key could not be replaced.
    const { id } = await this.link.identity();
    const { devices } = await this.log.rosters.ownRoster();
    return !devices.some((device) => device.id === id && device.status === 'revoked');
  }

  /** Helps a trusted device to hand the history over, as long as it has not come. */
  private async awaitsTransfer(): Promise<boolean> {
    const me = await this.link.identity();
    const { pending, restored } = await this.devices.transferState();
    if (!pending || restored) return false;
    const request = await this.transfers.findTransfer(pending.id);
    // It was never sent or has ended: the screens offer to ask again.
    if (!request) return true;
    this.transfers.assertOwnTransfer(request, pending, me);
    if (request.status === 'accepted') {
      await this.devices.ensureRecoveryKey();
      await this.log.keyPackages.ensureKeyPackage();
    }
    return true;
  }

  /**
   * The account's recovery code on a device that has given its trust up before anybody said that the code is written
   * down: nobody else has it. One that was revoked by another device may be in wrong hands and shows nothing.
   */
  async unsavedCode(): Promise<string | undefined> {
    const { configured, confirmed } = await this.backups.recoveryStatus();
    if (!configured || confirmed) return undefined;
    const { id } = await this.link.identity();
    const { events } = await this.log.rosters.ownRoster();
    const end = events.findLast(({ action, targetDeviceId }) => action === 'revoke' && targetDeviceId === id);
    const backup = await this.backups.latestBackup();
    if (end?.signedByDeviceId !== id || !backup) return undefined;
    const code = String((await this.link.store.recovery_init()).code);
    const { verifier } = await recoveryKeys(code, backup.salt, this.link.userId);
    return verifier === backup.verifier ? code : undefined;
  }

  /** Takes over the public keys of the account's recovery code; false when it has none yet. */
  private async adoptRecoveryKeys(): Promise<boolean> {
    const record = await this.backups.latestBackup();
    if (!record) return false;
    const roster = await this.log.rosters.checkedOwnRoster();
    const resetVersion = lastReset(roster)?.version ?? 0;
    // A reset has cancelled the code from before, whatever the service still offers.
    const bound = roster.events.findLast(
      ({ action, version }) => action === 'recovery_bind' && version > resetVersion,
    );
    const isBound =
      bound?.recoveryVerifier === record.verifier &&
      bound.recoveryEncryptionPublicKey === record.encryptionPublicKey &&
      bound.recoverySalt === record.salt;
    if (!isBound) throw new Error('SECURITY_RECOVERY_BIND');
    await verifyRecoverySnapshot(this.link.userId, record, roster);
    await this.link.store.recovery_public_setup({ ...record });
    return true;
  }
}
