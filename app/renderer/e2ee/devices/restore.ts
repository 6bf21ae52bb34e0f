import type { RecoveryChatCheckpoint } from '@nadri/shared/e2ee/crypto-record';
import { type RecoveryChallenge, recoveryProofText } from '@nadri/shared/e2ee/device-trust-texts';
import { type EmergencyCodeSet, parseEmergencyCode } from '@nadri/shared/e2ee/emergency-codes';
import { isGroupMaterialPending } from '@nadri/shared/e2ee/enrollment-error';
import type { RecoverySnapshot } from '@nadri/shared/e2ee/recovery-crypto';
import { rosterEventHash, rosterEventText, verifyRoster } from '@nadri/shared/e2ee/roster-trust';
import type { DraftValue } from '../../content/draft-value';
import {
  activeDevices,
  type ChatRoster,
  insideDevices,
  memberDevices,
  type RecoveryChat,
  type RecoveryChatWithMembers,
  readingDevices,
} from '../chat-records';
import type { DeviceIdentity, DeviceLink } from '../device-link';
import { isGroupWaiting } from '../groups/conflicts';
import type { GroupLog } from '../groups/group-log';
import type { SelfGroup } from '../groups/self-group';
import { shareRun } from '../queues';
import { apiFailureStatus, errorText, isCryptoNetworkError } from '../transport-errors';
import type { Backups } from './backups';
import type { Devices } from './devices';
import { activeDevice, nextPlace } from './devices';

export interface EmergencyCodeList {
  codes: string[] | null;
  /** The account has codes that this device doesn't know. A new list would end them. */
  isElsewhere?: true;
}

export interface RestoreResult extends DeviceIdentity {
  /** The account is restored; its closing backup is still to be made. */
  backupPending?: true;
}

/** Sent until the service has accepted or finally refused it, also after a restart. */
interface SignedRestore {
  operationId: string;
  body: object;
  phase?: 'imported';
}

const isSigned = (restore: Partial<SignedRestore> | null): restore is SignedRestore => !!restore?.operationId;

const EMERGENCY_PREFIX = 'NADRI2';
const RETRYABLE_REFUSALS = new Set([408, 425, 429]);

function isFinalRefusal(error: unknown): boolean {
  const status = apiFailureStatus(error);
  return status !== undefined && status < 500 && !RETRYABLE_REFUSALS.has(status);
}

function assertNotRolledBack(chat: RecoveryChat, known: RecoveryChatCheckpoint | undefined): void {
  const isRolledBack =
    known &&
    (chat.generation < known.generation ||
      (chat.generation === known.generation && chat.sequence < known.sequence));
  if (isRolledBack) throw new Error('SECURITY_RECOVERY_CHAT_ROLLBACK');
}

/** The way back into the account for a user who has a code and no trusted device. */
export class Restore {
  /** The account's codes as they were read last: the user has heard of no others. */
  private listed: { id: string | undefined } | undefined;

  constructor(
    private readonly link: DeviceLink,
    private readonly log: GroupLog,
    private readonly selfGroup: SelfGroup,
    private readonly devices: Devices,
    private readonly backups: Backups,
  ) {}

  // Emergency codes

  /** Another device may have made a new list since: then the codes known here open nothing any more. */
  async emergencyCodes(): Promise<EmergencyCodeList> {
    const known = await this.link.store.emergency_codes();
    let setId: string | undefined;
    if (known.codes?.[0]) {
      const code = await parseEmergencyCode(known.codes[0]);
      code.secret.fill(0);
      setId = code.setId;
    }
    try {
      const published = await this.publishedCodes();
      if (!published) return { codes: null };
      const { set: unconfirmed } = await this.link.store.emergency_pending();
      if (unconfirmed?.id === published.id) {
        // Only the response was lost.
        await this.link.store.emergency_ack({ id: published.id });
        return this.link.store.emergency_codes();
      }
      return published.id === setId ? known : { codes: null, isElsewhere: true };
    } catch (error) {
      if (isCryptoNetworkError(error)) return known;
      throw error;
    }
  }

  private async publishedCodes(): Promise<EmergencyCodeSet | null> {
    const { set } = await this.link.request<{ set: EmergencyCodeSet | null }>(
      'GET',
      '/crypto/recovery/emergency-set',
    );
    this.listed = { id: set?.id };
    return set;
  }

  async generateEmergencyCodes(code: string, replace = false): Promise<EmergencyCodeList> {
    let { set, previousId } = await this.link.store.emergency_pending();
    if (!set) {
      const { listed } = this;
      previousId = (await this.publishedCodes())?.id;
      if (listed && listed.id !== previousId) throw new Error('EMERGENCY_SET_CHANGED');
      ({ set, previousId } = await this.link.store.emergency_prepare({ code, replace, previousId }));
    }
    const { id } = set!;
    let published = { id };
    try {
      published = await this.link.signedRequest('PUT', '/crypto/recovery/emergency-set', {
        set,
        ...(previousId && { previousId }),
      });
    } catch (error) {
      if (!errorText(error).includes(' 409: Emergency set changed')) throw error;
      // It may have been this very set that came between.
      if ((await this.publishedCodes())?.id !== id) {
        await this.link.store.emergency_discard({ id });
        throw new Error('EMERGENCY_SET_CHANGED');
      }
    }
    this.listed = { id };
    await this.link.store.emergency_ack(published);
    return this.link.store.emergency_codes();
  }

  // Restore

  restore(code?: string): Promise<RestoreResult> {
    return shareRun(this.link.coordination.restores, this.link.userId, () => this.restoreUnlocked(code));
  }

  private async restoreUnlocked(code?: string): Promise<RestoreResult> {
    const present = code ? await this.devices.enrollmentIdentity() : await this.link.identity();
    await this.link.store.recovery_device_key({ deviceId: present.id });
    const { pending } = await this.link.store.restore_pending();
    const begun = isSigned(pending) ? pending : await this.beginRestore(code);
    const { operationId } = begun.phase === 'imported' ? begun : await this.takeAccount(begun, code);

    await this.devices.ensureRecoveryKey();
    await this.log.keyPackages.ensureKeyPackage();
    await this.selfGroup.syncSelf();
    const hasLostGroups = !(await this.bringBackGroups(operationId));
    await this.restoreDrafts();
    const me = await this.link.identity();
    try {
      await this.backups.flush();
    } catch (error) {
      if (isCryptoNetworkError(error)) return { ...me, backupPending: true };
      throw error;
    }
    await this.link.store.restore_finish({ operationId, hasLostGroups });
    return me;
  }

  /** Opens the backup and signs this device into the roster, up to what is to be posted. */
  private async beginRestore(code: string | undefined): Promise<SignedRestore> {
    if (!code) throw new Error('Recovery material required');
    let version = await this.openBackup(code);
    let me = await this.link.identity();
    const roster = await this.log.rosters.ownRoster();
    const listed = activeDevice(roster, me.id);
    if (listed) {
      // No roster takes a device twice: the code is good, so this one leaves and comes back under a new identity.
      await verifyRoster(roster);
      await this.devices.postRevocation(roster, listed);
      me = await this.devices.enrollmentIdentity();
      await this.link.store.recovery_device_key({ deviceId: me.id });
      version = await this.openBackup(code);
    }

    const { id: deviceId, publicKey } = me;
    const challenge = await this.link.request<RecoveryChallenge>('POST', '/crypto/recovery/challenge', {
      deviceId,
      publicKey,
    });
    if (challenge.envelopeVersion !== version) throw new Error('SECURITY_RECOVERY_VERSION');
    const isOwn =
      challenge.userId === this.link.userId &&
      challenge.deviceId === deviceId &&
      challenge.publicKey === publicKey;
    if (!isOwn) throw new Error('SECURITY_RECOVERY_OPERATION');
    const text = recoveryProofText(challenge);
    const { id: operationId } = challenge;
    const body = {
      challengeId: operationId,
      proof: await this.signWithCode(text),
      deviceProof: await this.link.sign(text),
      rosterEvents: await this.signTakeover(me),
    };
    await this.link.store.restore_set_pending({ operationId, body });
    return { operationId, body };
  }

  /** Keeps the account's backup for the restore; returns its version. */
  private async openBackup(code: string): Promise<number> {
    const snapshot = await this.link.request<RecoverySnapshot>('GET', '/crypto/recovery');
    const isEmergency = code.trim().toUpperCase().startsWith(EMERGENCY_PREFIX);
    if (!isEmergency) {
      await this.link.store.recovery_decrypt({ ...(await this.backups.metadata(snapshot)), code });
      return snapshot.version;
    }
    const { setId, secret } = await parseEmergencyCode(code);
    secret.fill(0);
    const set = await this.publishedCodes();
    if (set?.id !== setId) throw new Error('SECURITY_EMERGENCY_SET');
    await this.link.store.emergency_open({ envelope: await this.backups.metadata(snapshot), code, set });
    return snapshot.version;
  }

  private async signWithCode(message: string): Promise<string> {
    return (await this.link.store.recovery_sign({ message })).signature;
  }

  /** Every trusted device leaves, then this one comes in. */
  private async signTakeover(me: DeviceIdentity): Promise<{ signature: string }[]> {
    const roster = await this.log.rosters.ownRoster();
    await verifyRoster(roster);
    // It may have been let in this very moment. An event that adds it again would make everybody refuse the roster.
    if (roster.devices.some(({ id }) => id === me.id)) throw new Error('SECURITY_RECOVERY_OPERATION');
    const leaving = activeDevices(roster)
      .map(({ id, credentialPublicKey }) => ({ action: 'revoke' as const, id, key: credentialPublicKey }))
      .sort((one, other) => (one.id < other.id ? -1 : 1));
    let { version, previousHash } = nextPlace(roster);
    const signed: { signature: string }[] = [];
    for (const { action, id, key } of [
      ...leaving,
      { action: 'add' as const, id: me.id, key: me.publicKey },
    ]) {
      const text = rosterEventText(this.link.userId, version, action, id, key, previousHash);
      const signature = await this.signWithCode(text);
      signed.push({ signature });
      version++;
      previousHash = await rosterEventHash(text, signature);
    }
    return signed;
  }

  /** Has the service accept the restore, then takes the history over. */
  private async takeAccount(begun: SignedRestore, code: string | undefined): Promise<SignedRestore> {
    let restore = begun;
    const post = () => this.link.request('POST', '/crypto/recovery/restore', restore.body);
    try {
      await post();
    } catch (error) {
      if (!isFinalRefusal(error)) throw error;
      const { id, publicKey } = await this.link.identity();
      const roster = await this.log.rosters.ownRoster();
      await verifyRoster(roster);
      if (activeDevice(roster, id)?.credentialPublicKey !== publicKey) {
        // Its challenge has expired or the roster has moved on: these signatures will never do.
        restore = await this.beginRestore(code);
        await post();
      }
    }
    await this.link.store.restore_complete({ operationId: restore.operationId });
    return restore;
  }

  /** Tries those groups again that could not be brought back when this device came in, or that nobody is left inside. */
  async resumeLostGroups(): Promise<void> {
    const { lostGroupsOperation: operationId } = await this.link.store.restore_pending();
    if (operationId && (await this.bringBackGroups(operationId))) {
      await this.link.store.lost_groups_restored({ operationId });
    }
    const { lostPlaces } = this.link.coordination;
    const isLost = ({ chatId, upkeepMark }: RecoveryChat) => {
      const key = `${this.link.userId}:${chatId}`;
      return lostPlaces.has(key) && !(upkeepMark && lostPlaces.get(key) === upkeepMark);
    };
    if (!lostPlaces.size) return;
    for (const chat of (await this.log.groups.recoveryChats()).filter(isLost)) {
      await this.replaceAbandoned(chat).catch((error) => {
        console.warn('[crypto] a group that nobody is inside could not be replaced yet', chat.chatId, error);
      });
    }
  }

  /** When the computers of all members were set back to an earlier state, each waits for another one to let it in again. */
  private async replaceAbandoned(chat: RecoveryChat): Promise<void> {
    const { chatId } = chat;
    const { lostPlaces } = this.link.coordination;
    const key = `${this.link.userId}:${chatId}`;
    lostPlaces.delete(key);
    // Somebody may have let it in since. Otherwise it asks again.
    await this.log.receiving.sync(chatId).catch(() => {});
    if (!lostPlaces.has(key)) return;
    const { groupId: lostGroupId } = await this.log.groups.localCheckpoint(chatId);
    const { groupId, sequence, members } = await this.log.groups.requireGroupState(chatId);
    if (await this.hasLiveMember({ ...chat, members })) {
      lostPlaces.set(key, chat.upkeepMark);
      return;
    }
    await this.resetGroup(crypto.randomUUID(), { ...chat, groupId, sequence }, lostGroupId);
  }

  /**
   * Starts new groups where nobody can let this device in. Returns whether it is in all of them: those who could let it in may
   * leave before they do, and a chat that fails must not keep the user from all others.
   */
  async bringBackGroups(operationId: string): Promise<boolean> {
    const chats = await this.log.groups.recoveryChatsWithMembers();
    const { checkpoints } = await this.backups.recoveryStatus();
    const { id } = await this.link.identity();
    let isComplete = true;
    for (const chat of chats) {
      // A member may still wait for the welcome.
      const { groupId: localGroupId } = await this.log.groups.localCheckpoint(chat.chatId);
      if (memberDevices(chat).has(id) && localGroupId === chat.groupId) continue;
      try {
        assertNotRolledBack(chat, checkpoints[chat.chatId]);
        if (await this.hasLiveMember(chat)) isComplete = false;
        else await this.resetGroup(operationId, chat, localGroupId);
      } catch (error) {
        console.warn('[crypto] a group could not be brought back yet', chat.chatId, error);
        isComplete = false;
      }
    }
    return isComplete;
  }

  private async hasLiveMember(chat: RecoveryChatWithMembers): Promise<boolean> {
    const rosters = await this.log.rosters.chatRosters(chat.chatId);
    for (const roster of rosters) await this.checkParticipant(roster);
    // Asked anew: a state that was read before may lack those who wait since.
    const waiting =
      chat.hasWaitingDevices === false ? [] : await this.log.groups.welcomeRefreshes(chat.chatId);
    const waitingDeviceIds = waiting.map(({ recipientDeviceId }) => recipientDeviceId);
    const inside = insideDevices({ ...chat, waitingDeviceIds });
    inside.delete((await this.link.identity()).id);
    return readingDevices(rosters).some(({ id }) => inside.has(id));
  }

  private async checkParticipant(roster: ChatRoster): Promise<void> {
    try {
      await this.log.rosters.checkRoster(roster);
    } catch (error) {
      // Somebody who has no device yet is no reason to leave the account half restored.
      if (!isGroupMaterialPending(error)) throw error;
    }
  }

  /** The store refuses it when another group has taken the place of the one that was looked at: somebody has let this device in. */
  private async resetGroup(
    operationId: string,
    { chatId, groupId: previousGroupId, sequence }: RecoveryChat,
    replacedGroupId: string | undefined,
  ): Promise<void> {
    const { id: identity } = await this.link.identity();
    const { groupId } = await this.link.store.create_group({ chatId, identity, replacedGroupId });
    await this.link.store.checkpoint({ chatId, sequence, recoveryBootstrap: true });
    const reset = { operationId, groupId, previousGroupId, sequence };
    await this.link.signedRequest('POST', `/crypto/chats/${chatId}/recovery-reset`, reset);
    try {
      await this.log.membership.reconcileMembership(chatId);
    } catch (error) {
      // The others are let in as soon as they can be, like after any other change.
      if (!isGroupWaiting(error)) throw error;
    }
  }

  /** Writes the drafts of the backup for the new group of the account's devices. */
  private async restoreDrafts(): Promise<void> {
    const rows = await this.backups.draftRows();
    const { plan } = await this.link.store.restore_draft_plan({ rows });
    for (const { chatId, revision, mutationId } of plan) {
      const { saved } = await this.link.store.get_draft_payload({ chatId });
      const value = saved?.payload['value'] as DraftValue | null | undefined;
      if (!value) continue;
      try {
        await this.selfGroup.write(chatId, revision, mutationId, value);
      } catch (error) {
        // With nothing left on its way, only this draft's chat has failed.
        if (await this.log.delivery.pendingSend(this.selfGroup.chatId)) throw error;
      }
    }
  }
}
