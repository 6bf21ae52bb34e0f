import { MOST_DEFERRED_COPIES } from '@nadri/shared/e2ee/deferred-history';
import { DEFERRED_HISTORY_POLICY } from '@nadri/shared/e2ee/group-membership-policy';
import type { ChatDirectory, ChatRow } from '../chats/chat-directory';
import type { Clock } from '../core/time';
import { type Group, type GroupMember, type Groups, policyOf } from './groups';
import type { KeyPackages } from './key-packages';
import type { ResetAdmissions } from './reset-admissions';
import { type Device, historyCertificate, type Rosters } from './rosters';

/** Members by leaf. Clients only read the devices, so any numbering works. */
export const membersByLeaf = (members: readonly GroupMember[]): Record<string, string> =>
  Object.fromEntries(members.map(({ deviceId }, leaf) => [leaf, deviceId]));

export const credentialBindings = (members: readonly GroupMember[]): Record<string, string> =>
  Object.fromEntries(members.map(({ deviceId, publicKey }) => [deviceId, publicKey]));

/** Derived from a chat's group, its readers and their devices. Clients plan their commits with it. */
export class ChatStates {
  constructor(
    private readonly clock: Clock,
    private readonly chats: ChatDirectory,
    private readonly rosters: Rosters,
    private readonly groups: Groups,
    private readonly keyPackages: KeyPackages,
    private readonly admissions: ResetAdmissions,
  ) {}

  describe(chat: ChatRow, group: Group, capabilities: ReadonlySet<string>) {
    const members = this.groups.members(chat.id);
    const { groupId, generation, epoch, sequence, policyProof } = group;
    const deferredHistoryUserIds = this.deferredUsers(chat.id);
    const isNew = epoch === 0 && sequence === 0;
    const byDevice = <T>(value: (member: GroupMember) => T) =>
      Object.fromEntries(members.map((member) => [member.deviceId, value(member)]));
    return {
      groupId,
      generation,
      epoch,
      sequence,
      members: membersByLeaf(members),
      credentialBindings: credentialBindings(members),
      admissionSequences: byDevice(({ admissionSequence }) => admissionSequence),
      leafExpiries: Object.fromEntries(
        members
          .filter(({ leafExpiresAt }) => leafExpiresAt !== null)
          .map((one) => [one.deviceId, one.leafExpiresAt]),
      ),
      rekeyRequired: this.groups.needsRekey(chat.id),
      waitingDeviceIds: this.groups.waitingDevices(chat.id),
      joinableDeviceIds: [...this.joinableDevices(chat.id)],
      ...(policyProof && { membershipPolicy: policyProof.policy, membershipPolicyProof: policyProof }),
      canUseReadyDevices: !policyProof && capabilities.has('ready-devices-v1'),
      canUseDeferredHistory:
        !policyProof && isNew && deferredHistoryUserIds.length > 0 && capabilities.has('deferred-history-v1'),
      deferredHistoryUserIds,
      deferredHistoryDeviceIds: this.deferredDevices(chat, group).map(({ id }) => id),
    };
  }

  joinableDevices(key: string): Set<string> {
    const ids = this.#activeDevices(key).map(({ id }) => id);
    return this.keyPackages.joinable(key, ids);
  }

  /** Readers who can't be added yet, but for whose devices history can be kept. */
  deferredUsers(chatId: string): string[] {
    const present = new Set(this.groups.members(chatId).map(({ userId }) => userId));
    return this.chats.readers(chatId).filter((userId) => {
      if (present.has(userId)) return false;
      const devices = this.rosters.activeDevices(userId);
      const ids = devices.map(({ id }) => id);
      return (
        devices.length > 0 &&
        devices.every(historyCertificate) &&
        this.keyPackages.joinable(chatId, ids).size === 0
      );
    });
  }

  /**
   * The devices outside the group that get a copy of every message, to read after they join. A message can't have more
   * copies; of further devices those come first that have been there longest.
   */
  deferredDevices(chat: ChatRow, group: Group): Device[] {
    if (policyOf(group) !== DEFERRED_HISTORY_POLICY) return [];
    const present = new Set(this.groups.members(chat.id).map(({ deviceId }) => deviceId));
    const absent = this.#activeDevices(chat.id).filter(
      (device) =>
        !present.has(device.id) &&
        historyCertificate(device) &&
        !this.admissions.isPending(chat, device.userId),
    );
    return absent.slice(0, MOST_DEFERRED_COPIES);
  }

  /** Until they have a device, or a member has compared their new code, the others can talk without them. */
  isLeftOut(chat: ChatRow, userId: string): boolean {
    return !this.rosters.activeDevices(userId).length || this.admissions.isPending(chat, userId);
  }

  /** Whether another device of the same account can act for it in the group. */
  hasOtherMemberOfOwner(key: string, target: GroupMember): boolean {
    return this.groups.members(key).some((member) => {
      const device = this.rosters.device(member.deviceId);
      return (
        member.userId === target.userId &&
        member.deviceId !== target.deviceId &&
        device?.status === 'active' &&
        device.publicKey === member.publicKey
      );
    });
  }

  /** Its keys have expired: the device can no longer follow the group. */
  hasExpiredLeaf({ leafExpiresAt }: GroupMember): boolean {
    return leafExpiresAt !== null && leafExpiresAt <= this.clock();
  }

  #activeDevices(key: string): Device[] {
    return this.groups.readers(key).flatMap((userId) => this.rosters.activeDevices(userId));
  }
}
