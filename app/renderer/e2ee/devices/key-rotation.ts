import type { CredentialRotation } from '@nadri/shared/e2ee/credential-rotation';
import type { DeviceRoster } from '@nadri/shared/e2ee/roster-trust';
import { type ChatCryptoState, memberDevices } from '../chat-records';
import type { DeviceIdentity, DeviceLink } from '../device-link';
import { isConflict, isGroupWaiting } from '../groups/conflicts';
import type { GroupLog } from '../groups/group-log';
import type { SelfGroup } from '../groups/self-group';
import { shareRun } from '../queues';
import { errorText } from '../transport-errors';
import type { Backups } from './backups';
import type { Devices } from './devices';
import { activeDevice, nextPlace } from './devices';

const POST_TRIES = 8;

/** Replaces this device's signing key, in the roster and then in every group. */
export class KeyRotation {
  constructor(
    private readonly link: DeviceLink,
    private readonly log: GroupLog,
    private readonly selfGroup: SelfGroup,
    private readonly devices: Devices,
    private readonly backups: Backups,
  ) {}

  rotateSigningCredential(): Promise<{ completed: true }> {
    return shareRun(this.link.coordination.rotations, this.link.userId, () =>
      this.rotateSigningCredentialUnlocked(),
    );
  }

  private async rotateSigningCredentialUnlocked(): Promise<{ completed: true }> {
    const stored = await this.link.store.credential_rotation();
    const rotation = stored.pending ?? (await this.prepareRotation());
    const me = await this.link.identity();
    const { publicKey } = rotation.body;
    // No backup may be made for a roster with the old key and signed with the new one.
    if (rotation.phase === 'prepared') await this.backups.betweenBackups(() => this.activate(me, rotation));

    // Other devices leave this one out of their backups until they find its key signed with the new credential.
    await this.devices.ensureRecoveryKey();
    await this.log.commits.deliverPendingCommit(this.log.groups.selfChatId);
    const chats = await this.log.groups.recoveryChats();
    await this.log.welcomes.joinAvailableWelcomes();
    const { selfGroup } = this;
    await selfGroup.joinForCredentialUpdate();
    const lacksKey = (state: ChatCryptoState | undefined) =>
      state && memberDevices(state).has(me.id) && state.credentialBindings[me.id] !== publicKey;
    const { selfChatId } = this.log.groups;
    if (lacksKey(await this.log.groups.groupState(selfChatId)))
      await selfGroup.membership.updateLeaf(selfChatId);
    for (const { chatId } of chats) {
      try {
        if (lacksKey(await this.log.groups.groupState(chatId))) await this.log.membership.updateLeaf(chatId);
      } catch (error) {
        // A chat that waits, for example for the user to accept a contact's new identity, gets the key by its maintenance.
        console.warn('[crypto] a group does not have the new key yet', chatId, error);
      }
    }

    await this.log.keyPackages.ensureKeyPackage();
    await this.followOthers(() => selfGroup.syncSelf());
    await this.followOthers(() => this.backups.flush());
    await this.link.store.finish_credential_rotation();
    return { completed: true };
  }

  /**
   * What only another of the account's devices can do next, such as the backup when it has left this one out of the last,
   * must not keep this device from its start or a new key: it may have to wait endlessly, and is tried again later anyway.
   */
  private async followOthers(step: () => Promise<unknown>): Promise<void> {
    try {
      await step();
    } catch (error) {
      const isWaiting = isGroupWaiting(error) || errorText(error).includes('RECOVERY_DEVICE_KEY_PENDING');
      if (!isWaiting) throw error;
    }
  }

  private async prepareRotation(): Promise<CredentialRotation> {
    await this.log.commits.deliverPendingCommit(this.log.groups.selfChatId);
    await this.log.delivery.retryPendingSend(this.log.groups.selfChatId);
    await this.log.keyPackages.ensureKeyPackage();
    await this.followOthers(() => this.backups.flush());
    const place = nextPlace(await this.log.rosters.checkedOwnRoster());
    return (await this.link.store.prepare_credential_rotation({ ...place })).pending;
  }

  private async activate(me: DeviceIdentity, prepared: CredentialRotation): Promise<void> {
    const { rotation, roster } = await this.postRotation(me, prepared);
    const { eventHash, body } = rotation;
    const isListed = activeDevice(roster, me.id)?.credentialPublicKey === body.publicKey;
    if (!isRecorded(roster, me.id, rotation) || !isListed) throw new Error('SECURITY_CREDENTIAL_TRANSITION');
    await this.link.store.activate_credential_rotation({ eventHash, publicKey: body.publicKey });
  }

  /** Returns the rotation as the service has accepted it, with the roster that follows. */
  private async postRotation(
    { id }: DeviceIdentity,
    prepared: CredentialRotation,
  ): Promise<{ rotation: CredentialRotation; roster: DeviceRoster }> {
    let rotation = prepared;
    for (let attempt = 0; attempt < POST_TRIES; attempt++) {
      try {
        await this.link.request('POST', `/crypto/devices/${id}/rotate`, rotation.body);
        return { rotation, roster: await this.log.rosters.checkedOwnRoster() };
      } catch (error) {
        if (!isConflict(error)) throw error;
      }
      const roster = await this.log.rosters.checkedOwnRoster();
      // Accepted before, and only the response was lost.
      if (isRecorded(roster, id, rotation)) return { rotation, roster };
      const listedKey = activeDevice(roster, id)?.credentialPublicKey;
      if (listedKey !== rotation.oldPublicKey) throw new Error('SECURITY_CREDENTIAL_TRANSITION');
      const { pending } = await this.link.store.rebase_credential_rotation({
        ...nextPlace(roster),
      });
      if (pending.body.publicKey !== rotation.body.publicKey)
        throw new Error('SECURITY_CREDENTIAL_TRANSITION');
      rotation = pending;
    }
    throw new Error('Credential rotation concurrency retry exhausted');
  }
}

function isRecorded(
  roster: DeviceRoster,
  deviceId: string,
  { body, eventHash }: CredentialRotation,
): boolean {
  const event = roster.events[body.version - 1];
  return event?.eventHash === eventHash && event.targetDeviceId === deviceId;
}
