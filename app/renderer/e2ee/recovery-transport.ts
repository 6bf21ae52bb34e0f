/*
 * Builds the parts that handle devices, backups, restoring, resets and transfers on top of one set
 * of chat parts, and offers their methods on a single object. A call goes straight to the part
 * that owns the work; the class itself adds only two computed readings. The parts hold references
 * to each other, so state kept in one, such as the backups, is the same for all that use it.
 */
import { type ChatParts, createChatParts } from './crypto-transport';
import { AccountReset } from './devices/account-reset';
import { Backups } from './devices/backups';
import { DeviceStart } from './devices/device-start';
import { Devices } from './devices/devices';
import { KeyRotation } from './devices/key-rotation';
import { Restore } from './devices/restore';
import { Transfers } from './devices/transfers';
import { Facade, method } from './facade';
import { GroupUpkeep } from './group-upkeep';

/**
 * The order follows the dependencies: each part takes those made before it. All are given the same
 * link and log, and a second instance of either would split their state.
 */
function createParts(chats: ChatParts) {
  const { link, log, selfGroup, enrollment, attachments, histories } = chats;
  const devices = new Devices(link, log);
  const backups = new Backups(link, log, selfGroup, devices);
  const rotation = new KeyRotation(link, log, selfGroup, devices, backups);
  const restore = new Restore(link, log, selfGroup, devices, backups);
  // Needs neither devices nor backups, unlike the parts around it.
  const reset = new AccountReset(link, log);
  const transfers = new Transfers(link, log, devices, backups);
  // Comes after the other device parts because it takes all six of them.
  const start = new DeviceStart(
    link,
    log,
    attachments,
    devices,
    backups,
    rotation,
    restore,
    reset,
    transfers,
  );
  const upkeep = new GroupUpkeep(link, log, selfGroup, enrollment, attachments, histories);
  // Enrollment, attachments and histories are left out, so the facade reaches them only through
  // the parts that hold them. This object's type is also the type of the facade's parts.
  return { link, log, selfGroup, devices, backups, rotation, restore, reset, transfers, start, upkeep };
}

/** Everything that changes which devices an account trusts, and what keeps its history from being lost. */
export class RecoveryTransport extends Facade<ReturnType<typeof createParts>> {
  /**
   * Takes whatever createChatParts takes, so a change to that signature carries over to callers of
   * this class.
   */
  constructor(...place: Parameters<typeof createChatParts>) {
    super(createParts(createChatParts(...place)));
  }

  /**
   * Field initializers run once super() has returned, which is why the parts can be used here and
   * below.
   */
  readonly identity = method(this.parts.link, 'identity');
  readonly initialize = method(this.parts.start, 'initialize');
  readonly unsavedCode = method(this.parts.start, 'unsavedCode');
  readonly startAnew = method(this.parts.start, 'startAnew');
  readonly withAccountSnapshot = method(this.parts.link, 'withAccountSnapshot');
  readonly accountSigns = method(this.parts.upkeep, 'accountSigns');
  readonly maintainGroups = method(this.parts.upkeep, 'maintainGroups');
  readonly ensureKeyPackage = method(this.parts.selfGroup, 'ensureKeyPackage');
  readonly joinAvailableWelcomes = method(this.parts.log.welcomes, 'joinAvailableWelcomes');

  // Devices
  readonly devices = method(this.parts.devices, 'devices');
  readonly ownPlace = method(this.parts.devices, 'ownPlace');
  readonly nameCurrentDevice = method(this.parts.devices, 'nameCurrentDevice');
  /**
   * A roster with a line break in its version or last event hash makes this fail with
   * SECURITY_ROSTER_CHAIN before anything is signed.
   */
  readonly revokeDevice = method(this.parts.devices, 'revokeDevice');
  readonly ensureRecoveryKey = method(this.parts.devices, 'ensureRecoveryKey');
  readonly rotateSigningCredential = method(this.parts.rotation, 'rotateSigningCredential');

  // Backups and codes
  readonly flush = method(this.parts.backups, 'flush');
  readonly confirmSaved = method(this.parts.devices, 'confirmSaved');
  readonly restore = method(this.parts.restore, 'restore');
  readonly resumeLostGroups = method(this.parts.restore, 'resumeLostGroups');
  /**
   * Gives null for the codes when the service names another set as the current one; when the
   * request fails for want of a connection, the local copy is given.
   */
  readonly emergencyCodes = method(this.parts.restore, 'emergencyCodes');
  readonly generateEmergencyCodes = method(this.parts.restore, 'generateEmergencyCodes');

  /** Rises with each message that was read here, and whenever a backup of another device has changed the local history. */
  get historyRevision(): number {
    // A sum of two counters, so a rise in either shows: 2 from backups and 5 received give 7, and
    // one more message gives 8. Compare it for change; it doesn't tell which side rose.
    return this.parts.backups.historyRevision + this.parts.log.receiving.received;
  }

  /** When the next routine backup is due, on the monotonic clock. */
  get nextBackupAt(): number {
    // Read through a getter because the value changes; a field would keep the one from
    // construction. Compare it with performance.now(), since Date.now() counts from another
    // origin.
    return this.parts.backups.nextBackupAt;
  }

  // A new identity for the account
  readonly accountResetAvailability = method(this.parts.reset, 'accountResetAvailability');
  readonly prepareAccountReset = method(this.parts.reset, 'prepareAccountReset');
  readonly completeAccountReset = method(this.parts.reset, 'completeAccountReset');
  readonly restartAccountReset = method(this.parts.reset, 'restartAccountReset');

  // The history's way to a new device
  readonly createTransfer = method(this.parts.transfers, 'createTransfer');
  /**
   * Once the local store names a restored transfer, this completes even if the service answers
   * that it has expired or is unknown.
   */
  readonly consumeTransfer = method(this.parts.transfers, 'consumeTransfer');
  readonly pending = method(this.parts.transfers, 'pending');
  readonly fingerprint = method(this.parts.transfers, 'fingerprint');
  readonly decide = method(this.parts.transfers, 'decide');
  readonly finishAccepted = method(this.parts.transfers, 'finishAccepted');
  readonly createQrInvitation = method(this.parts.transfers, 'createQrInvitation');
  readonly qrInvitation = method(this.parts.transfers, 'qrInvitation');
  readonly cancelQrInvitation = method(this.parts.transfers, 'cancelQrInvitation');
  readonly qrCompletion = method(this.parts.transfers, 'qrCompletion');
  readonly matchesQr = method(this.parts.transfers, 'matchesQr');
}
