/*
 * Keeps a supply of key packages on the service, and moves a chat's group to a membership policy
 * that can't be rolled back unnoticed. Work on key packages runs in order per user, so that
 * counting, preparing and publishing don't overlap. For the policy, enableReadyMembership posts a
 * proof signed by this device, while verifyGroupPolicy checks the proof in a group's state against
 * the verified rosters and pins its signature in the trust store. Later states are compared with
 * that pin.
 */
import { verifyDeferredRecipientCertificate } from '@nadri/shared/e2ee/deferred-history';
import { enrollmentParticipantWaiting } from '@nadri/shared/e2ee/enrollment-error';
import {
  DEFERRED_HISTORY_POLICY,
  type MembershipPolicy,
  type MembershipPolicyProof,
  membershipPolicyText,
  READY_DEVICES_POLICY,
  verifyMembershipPolicy,
} from '@nadri/shared/e2ee/group-membership-policy';
import type { LocalCheckpoint } from '@nadri/shared/e2ee/store/store-operations';
import {
  activeDevices,
  type ChatCryptoState,
  type ChatRoster,
  chatPath,
  memberDevices,
  readableVersions,
} from './chat-records';
import { runInOrder } from './coordination';
import { RosterTransport } from './roster-transport';
import { apiFailureStatus } from './transport-errors';

/**
 * In seconds: 604,800, which is seven days.
 */
export const keyPackageLifetimeSeconds = 7 * 24 * 60 * 60;

/**
 * The number of fresh packages to reach; the next constant limits all packages together, fresh or
 * not.
 */
const FRESH_KEY_PACKAGES = 8;
const MAX_KEY_PACKAGES = 16;
const REFS_PER_REQUEST = 1024;

/**
 * A missing state and an unknown policy both count as having none.
 */
export const hasMembershipPolicy = (state: Pick<ChatCryptoState, 'membershipPolicy'> | null | undefined) =>
  state?.membershipPolicy === READY_DEVICES_POLICY || state?.membershipPolicy === DEFERRED_HISTORY_POLICY;

/** Publishes keys by which others can add this device, and guards whom a chat's group admits. */
export abstract class GroupPolicyTransport extends RosterTransport {
  /**
   * For callers outside the queue. Code that already has its turn must use
   * publishKeyPackageUnlocked, or it would wait for itself.
   */
  publishKeyPackage(ttlSeconds = keyPackageLifetimeSeconds): Promise<unknown> {
    return runInOrder(this.coordination.keyPackages, this.userId, () =>
      this.publishKeyPackageUnlocked(ttlSeconds),
    );
  }

  /** Keeps enough of them on the service for groups that add this device while it is away. */
  ensureKeyPackage(): Promise<void> {
    return runInOrder(this.coordination.keyPackages, this.userId, async () => {
      // A pending package was prepared but never acknowledged. It is published first, so that the
      // count below includes it.
      const { pending } = await this.store.pending_key_package();
      if (pending) await this.publishKeyPackageUnlocked();
      const { count, freshCount = count } = await this.request(
        'GET',
        '/crypto/key-packages/available',
        undefined,
        true,
      );
      // With 14 packages of which 3 are fresh, this is the smaller of 5 and 2, so 2 are published.
      // Zero or less publishes nothing.
      const missing = Math.min(FRESH_KEY_PACKAGES - freshCount, MAX_KEY_PACKAGES - count);
      for (let published = 0; published < missing; published++) await this.publishKeyPackageUnlocked();
    });
  }

  /**
   * Expects to run within the keyPackages queue. The store acknowledges a package only after the
   * service has taken it, so a failed upload leaves it pending for the next attempt.
   */
  async publishKeyPackageUnlocked(ttlSeconds = keyPackageLifetimeSeconds): Promise<unknown> {
    const { refs } = await this.store.key_package_refs();
    const retainedRefs: string[] = [];
    // 2,500 refs take three requests, of 1024, 1024 and 452; no refs take none. A failing request
    // ends the whole run, so the store never gets a partial list of what is retained.
    for (let start = 0; start < refs.length; start += REFS_PER_REQUEST) {
      const slice = refs.slice(start, start + REFS_PER_REQUEST);
      const answer = await this.request('POST', '/crypto/key-packages/status', { refs: slice }, true);
      retainedRefs.push(...answer['retainedRefs']);
    }
    const { pending } = await this.store.prepare_key_package({ ttlSeconds, retainedRefs });
    const answer = await this.request('POST', '/crypto/key-packages', pending, true);
    await this.store.ack_key_package({ id: pending.id });
    return answer;
  }

  /** Undefined as long as the chat has no group. */
  chatState(chatId: string): Promise<ChatCryptoState | undefined> {
    return this.request('GET', `${chatPath(chatId)}/state`);
  }

  localCheckpoint(chatId: string): Promise<LocalCheckpoint> {
    return this.store.get_checkpoint({ chatId });
  }

  /** The chat's verified rosters; waits for participants who have no device yet. */
  async completeRosters(chatId: string): Promise<ChatRoster[]> {
    const rosters = await this.checkedRosters(chatId);
    // Only participants who may read hold things up; others may be without a device.
    if (rosters.some((roster) => roster.canRead && !activeDevices(roster).length)) {
      throw new Error(enrollmentParticipantWaiting);
    }
    return rosters;
  }

  /** Switches the group to admitting devices as they become ready, when the service offers it. */
  async enableReadyMembership(chatId: string): Promise<void> {
    const state = await this.chatState(chatId);
    const isOffered = state?.canUseReadyDevices || state?.canUseDeferredHistory;
    if (!state || !isOffered || hasMembershipPolicy(state)) return;
    const { groupId } = await this.localCheckpoint(chatId);
    const me = await this.identity();
    // This device signs only for a group that it holds locally and is a member of; otherwise it
    // leaves the switch to others.
    if (groupId !== state.groupId || !memberDevices(state).has(me.id)) return;

    const rosters = await this.completeRosters(chatId);
    let policy: MembershipPolicy = READY_DEVICES_POLICY;
    // Deferred history is chosen only for a group that hasn't moved yet. At epoch 0 and sequence
    // 3, the policy stays READY_DEVICES_POLICY.
    if (state.canUseDeferredHistory && state.epoch === 0 && state.sequence === 0) {
      await this.#checkDeferredUsers(state, rosters);
      policy = DEFERRED_HISTORY_POLICY;
    }
    const { generation, epoch, sequence } = state;
    // Names the exact state and roster versions, so that the signature speaks for this moment of
    // this group only.
    const proof: Omit<MembershipPolicyProof, 'signature'> = {
      policy,
      chatId,
      groupId,
      generation,
      epoch,
      sequence,
      userId: this.userId,
      deviceId: me.id,
      credentialPublicKey: me.publicKey,
      rosterVersions: readableVersions(rosters),
    };
    const signature = await this.sign(membershipPolicyText(proof));
    try {
      await this.request('POST', `${chatPath(chatId)}/membership-policy`, { ...proof, signature }, true);
    } catch (error) {
      // Another member may have been first; what counts is the policy that holds now.
      if (apiFailureStatus(error) !== 409) throw error;
    }
    // A valid policy other than the one asked for here fails too.
    if ((await this.chatState(chatId))?.membershipPolicy !== policy) {
      throw new Error('Группа ждёт согласования подключения устройств.');
    }
  }

  async #checkDeferredUsers(state: ChatCryptoState, rosters: readonly ChatRoster[]): Promise<void> {
    const readable = rosters.filter(({ canRead }) => canRead);
    const given = state.deferredHistoryUserIds;
    // The service's list goes first, even if it is empty. Without one, it is the readers whose
    // active devices all have a deferred history key.
    const eligible =
      given ??
      readable
        .filter((roster) => {
          const devices = activeDevices(roster);
          // The length is tested because every() is true for an empty list.
          return devices.length > 0 && devices.every(({ deferredHistoryKey }) => deferredHistoryKey);
        })
        .map(({ userId }) => userId);
    if (!eligible.length) throw new Error('SECURITY_DEFERRED_ELIGIBILITY');
    // Stays empty unless the service gave the list. With a list, a user who has a joinable device
    // fails the check.
    const joinable = new Set(given && state.joinableDeviceIds);
    for (const userId of eligible) {
      const roster = readable.find((candidate) => candidate.userId === userId);
      const devices = roster ? activeDevices(roster) : [];
      // A listed user who isn't among the readers has no devices here and so fails as well.
      if (!devices.length || devices.some(({ id }) => joinable.has(id))) {
        throw new Error('SECURITY_DEFERRED_ELIGIBILITY');
      }
      for (const { id } of devices)
        await verifyDeferredRecipientCertificate({ userId, deviceId: id }, rosters);
    }
  }

  /** What a device has seen of a group's policy can't be taken back by the service. */
  async verifyGroupPolicy(chatId: string, state: ChatCryptoState): Promise<void> {
    // The prefix keeps these pins apart from those of users in the same trust store.
    const peerUserId = `group-policy:${chatId}` as const;
    const { checkpoint: pinned } = await this.store.get_trust({ peerUserId });
    const { groupId, generation } = state;
    // With generation 3 pinned, 2 is refused, and so is 3 with another group, no policy or another
    // signature. Generation 4 passes on to the full check, as does a chat without a pin.
    const isRolledBack =
      pinned &&
      (generation < pinned.generation ||
        (generation === pinned.generation &&
          (groupId !== pinned.groupId ||
            !hasMembershipPolicy(state) ||
            state.membershipPolicyProof?.signature !== pinned.signature)));
    if (isRolledBack) throw new Error('SECURITY_GROUP_POLICY_ROLLBACK');
    if (!hasMembershipPolicy(state)) {
      // Nobody has checked it, and resets are judged by it.
      delete state.membershipPolicyProof;
      // Reached only without a pin or with a newer generation; an older pin stays as it is.
      return;
    }

    // Runs even if the signature is already pinned, because the rest of the state may differ. A
    // new pin is written only after this succeeds.
    const proof = await verifyMembershipPolicy(chatId, state, await this.checkedRosters(chatId));
    const { signature } = proof;
    if (pinned?.signature === signature) return;
    await this.store.set_trust({ peerUserId, checkpoint: { groupId, generation, signature } });
  }
}
