import { verify25519 } from './curve25519-compat';
import { unb64, utf8 } from './encoding';
import type { MemberCheckpoint } from './group-member-checkpoint';
import { isVersion } from './identifiers';
import { type DeviceRoster, eventCredential, listedDevices } from './roster-trust';

/** Only devices that are ready to join are members. */
export const READY_DEVICES_POLICY = 'ready_devices_v1';
/**
 * Devices may join later and get the earlier history as deferred envelopes. Only for groups created with this policy.
 */
export const DEFERRED_HISTORY_POLICY = 'deferred_history_v1';

export type MembershipPolicy = typeof READY_DEVICES_POLICY | typeof DEFERRED_HISTORY_POLICY;

/** A member device's signed statement about which devices the group admits. */
export interface MembershipPolicyProof {
  policy: MembershipPolicy;
  chatId: string;
  groupId: string;
  generation: number;
  epoch: number;
  sequence: number;
  userId: string;
  deviceId: string;
  credentialPublicKey: string;
  /** Roster versions by account, as the signer knew them. */
  rosterVersions: Record<string, number>;
  signature: string;
}

/** The fields of the service's group state on which the policy depends. */
export interface GroupPolicyState {
  groupId?: string | null;
  generation: number;
  epoch: number;
  sequence: number;
  membershipPolicy?: string | null;
  membershipPolicyProof?: MembershipPolicyProof | null;
}

/** The last known membership policy of a group; stored among the trusted rosters. */
export interface PinnedGroupPolicy {
  groupId: string;
  generation: number;
  signature: string;
  membership?: MemberCheckpoint;
}

export function membershipPolicyText(proof: Omit<MembershipPolicyProof, 'signature'>): string {
  const versions = Object.entries(proof.rosterVersions).sort(([first], [second]) =>
    first < second ? -1 : 1,
  );
  return [
    'nadri-group-membership-policy-v1',
    proof.policy,
    proof.chatId,
    proof.groupId,
    proof.generation,
    proof.epoch,
    proof.sequence,
    proof.userId,
    proof.deviceId,
    proof.credentialPublicKey,
    JSON.stringify(versions),
  ].join('\n');
}

/** The rosters must have been verified. Later changes of the signing device don't invalidate the proof. */
export async function verifyMembershipPolicy(
  chatId: string,
  state: GroupPolicyState,
  rosters: readonly DeviceRoster[],
): Promise<MembershipPolicyProof> {
  const proof = state.membershipPolicyProof;
  if (!proof || !isBound(proof, chatId, state)) throw new Error('SECURITY_GROUP_POLICY_BINDING');

  const { userId, deviceId, rosterVersions, credentialPublicKey, signature } = proof;
  const roster = rosters.find((candidate) => candidate.userId === userId);
  const version = rosterVersions?.[userId];
  if (!roster || !isVersion(version) || version > roster.version) {
    throw new Error('SECURITY_GROUP_POLICY_ROSTER');
  }

  const key = credentialAt(roster, version, deviceId);
  const signed =
    key &&
    key === credentialPublicKey &&
    (await verify25519(unb64(key), unb64(signature), utf8(membershipPolicyText(proof))));
  if (!signed) throw new Error('SECURITY_GROUP_POLICY_SIGNATURE');
  return proof;
}

function isBound(proof: MembershipPolicyProof, chatId: string, state: GroupPolicyState): boolean {
  const { policy, epoch, sequence } = proof;
  const deferred = policy === DEFERRED_HISTORY_POLICY;
  return (
    (deferred || policy === READY_DEVICES_POLICY) &&
    (state.membershipPolicy === undefined || state.membershipPolicy === policy) &&
    (!deferred || (epoch === 0 && sequence === 0)) &&
    proof.chatId === chatId &&
    proof.groupId === state.groupId &&
    proof.generation === state.generation &&
    isPosition(epoch, state.epoch) &&
    isPosition(sequence, state.sequence)
  );
}

const isPosition = (value: number, limit: number) =>
  Number.isSafeInteger(value) && value >= 0 && value <= limit;

/** The device's key at that version of the roster; none if it wasn't a trusted device. */
function credentialAt(roster: DeviceRoster, version: number, deviceId: string): string | undefined {
  const listed = listedDevices(roster);
  let key: string | undefined;
  for (const event of roster.events) {
    if (event.version > version) break;
    if (event.action === 'account_reset') key = undefined;
    if (event.targetDeviceId !== deviceId || event.action === 'recovery_bind') continue;
    key = event.action === 'revoke' ? undefined : eventCredential(event, listed);
  }
  return key;
}
