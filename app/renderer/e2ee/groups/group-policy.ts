import { verifyDeferredRecipientCertificate } from '@nadri/shared/e2ee/deferred-history';
import {
  ChatWaitingError,
  enrollmentParticipantWaiting,
  newCodeWaiting,
} from '@nadri/shared/e2ee/enrollment-error';
import { planGroupMembership } from '@nadri/shared/e2ee/group-membership-plan';
import {
  DEFERRED_HISTORY_POLICY,
  type MembershipPolicy,
  type MembershipPolicyProof,
  membershipPolicyText,
  READY_DEVICES_POLICY,
  verifyMembershipPolicy,
} from '@nadri/shared/e2ee/group-membership-policy';
import {
  activeDevices,
  type ChatCryptoState,
  type ChatRoster,
  chatPath,
  insideDevices,
  memberDevices,
  otherReaders,
  readableVersions,
  readingDevices,
} from '../chat-records';
import type { DeviceLink } from '../device-link';
import { apiFailureStatus } from '../transport-errors';
import { GroupMovedError, resetAdmissionRequired } from './conflicts';
import type { Groups } from './groups';
import type { Rosters } from './rosters';

export const hasMembershipPolicy = (state: Pick<ChatCryptoState, 'membershipPolicy'> | null | undefined) =>
  state?.membershipPolicy === READY_DEVICES_POLICY || state?.membershipPolicy === DEFERRED_HISTORY_POLICY;

const NEW_KEY_MS = 60_000;
/** Somebody is to read on from the beginning who takes no part in the chat. */
const UNKNOWN_READERS = 'SECURITY_DEFERRED_ELIGIBILITY';

/** How a chat's group differs from the devices that should be in it. */
export interface MembershipDifference {
  add: string[];
  remove: string[];
  /** Nothing is left to do. */
  ready: boolean;
  /** The members are the right ones, though keys may have to be renewed. */
  exact: boolean;
  present: Set<string>;
  /** Only another participant can let this account's devices in. */
  needsPeerAdmission: boolean;
}

/** Whom a chat's group is to admit, and what of that the service can't take back. */
export class GroupPolicy {
  constructor(
    private readonly link: DeviceLink,
    private readonly groups: Groups,
    private readonly rosters: Rosters,
  ) {}

  async membershipDifference(chatId: string): Promise<MembershipDifference> {
    const [{ rosters, undecided, outside }, state] = await Promise.all([
      this.rosters.groupDevices(chatId),
      this.groups.groupState(chatId),
    ]);
    const present = memberDevices(state);
    const readable = this.readersOf(chatId, rosters, state);
    const own = rosters.find(({ userId }) => userId === this.link.userId);
    // Only those who believe new devices let more of them in.
    const devicesOf = (roster: ChatRoster) =>
      activeDevices(roster).filter(({ id }) => present.has(id) || !undecided.has(id));
    const bindings = this.credentialBindings(chatId, readable, state);

    if (state && hasMembershipPolicy(state)) {
      const users = readable.filter(({ userId }) => !outside.has(userId));
      const joinable = new Set(state.joinableDeviceIds);
      const devices = users.flatMap((roster) =>
        devicesOf(roster).map(({ id, credentialPublicKey }) => ({
          id,
          userId: roster.userId,
          credentialPublicKey,
          canJoin: joinable.has(id),
        })),
      );
      const plan = planGroupMembership(
        users.map(({ userId }) => userId),
        devices,
        state.members,
        bindings,
        state.membershipPolicy === DEFERRED_HISTORY_POLICY ? state.deferredHistoryUserIds : [],
      );
      const needsPeerAdmission = !own?.devices.some(({ id }) => present.has(id));
      return { ...plan, exact: plan.ready, present, needsPeerAdmission };
    }

    const targets = readable.flatMap(devicesOf);
    const targetIds = new Set(targets.map(({ id }) => id));
    const add = [...targetIds].filter((id) => !present.has(id)).sort();
    const remove = [...present].filter((id) => !targetIds.has(id)).sort();
    const exact =
      !add.length &&
      !remove.length &&
      targets.every(({ id, credentialPublicKey }) => bindings[id] === credentialPublicKey);
    const isInside = (roster: ChatRoster) => activeDevices(roster).some(({ id }) => present.has(id));
    const needsPeerAdmission =
      rosters.length === 2 &&
      !readable.some((roster) => roster.userId === own?.userId && isInside(roster)) &&
      readable.some((roster) => roster.userId !== own?.userId && isInside(roster));
    return { add, remove, ready: exact && !state?.rekeyRequired, exact, present, needsPeerAdmission };
  }

  /**
   * Only a device itself brings its new key into the group, and it may be gone, or never mean to. So the others wait for that once,
   * and then count its former key as the new one.
   */
  private credentialBindings(
    chatId: string,
    rosters: readonly ChatRoster[],
    state: ChatCryptoState | null | undefined,
  ): Record<string, string> {
    const { deviceIds, newKeysDue } = this.link.coordination;
    const ownId = deviceIds.get(this.link.userId);
    const present = memberDevices(state);
    const bindings = { ...state?.credentialBindings };
    for (const { id, credentialPublicKey } of rosters.flatMap(activeDevices)) {
      if (id === ownId || !present.has(id) || bindings[id] === credentialPublicKey) continue;
      const place = `${chatId}:${id}`;
      const due = newKeysDue.get(place) ?? performance.now() + NEW_KEY_MS;
      newKeysDue.set(place, due);
      if (performance.now() >= due) bindings[id] = credentialPublicKey;
    }
    return bindings;
  }

  /**
   * Whether messages would reach a device that may not read them, such as a revoked one. The service may say that it has
   * left; only the group itself shows who can read.
   */
  async hasOutsiders(chatId: string): Promise<boolean> {
    return (await this.strangers(chatId)) === 'outsiders';
  }

  /** Who in the group may not read what this device writes: nobody may, or they are still to be decided on. */
  async strangers(chatId: string): Promise<'outsiders' | 'undecided' | undefined> {
    const { rosters, allowed, undecided } = await this.rosters.groupDevices(chatId);
    const readers = new Set(readingDevices(rosters).map(({ id }) => id));
    const members = await this.groups.committedMembers(chatId);
    const isOutside = members.some(
      ({ deviceId, publicKey }) => !readers.has(deviceId) || !allowed[deviceId]?.includes(publicKey),
    );
    if (isOutside) return 'outsiders';
    return members.some(({ deviceId }) => undecided.has(deviceId)) ? 'undecided' : undefined;
  }

  /** The only way out for what this device has encrypted: a welcome may have replaced the group since. */
  async post<Answer>(chatId: string, method: 'POST' | 'PUT', path: string, body: object): Promise<Answer> {
    // While an event is on its way, the store lets no welcome change the group that can read it.
    const strangers = await this.strangers(chatId);
    if (strangers === 'undecided') throw new Error(resetAdmissionRequired);
    if (strangers) {
      this.link.forgetAnswers();
      throw new GroupMovedError();
    }
    return this.link.signedRequest<Answer>(method, path, body);
  }

  /** Fails while a message would reach nobody else. */
  async assertReaders(chatId: string): Promise<void> {
    const waitingText = await this.missingReaders(chatId);
    if (waitingText) throw new ChatWaitingError(waitingText);
  }

  /** What a message waits for that would reach nobody else: they have no device here yet, or their new codes are to be compared. */
  async missingReaders(chatId: string): Promise<string | null> {
    const [{ rosters, outside }, state] = await Promise.all([
      this.rosters.groupDevices(chatId),
      this.groups.groupState(chatId),
    ]);
    const reached = new Set([...insideDevices(state), ...(state?.deferredHistoryDeviceIds ?? [])]);
    const others = otherReaders(rosters, this.link.userId);
    const admitted = others.filter(({ userId }) => !outside.has(userId));
    if (readingDevices(admitted).some(({ id }) => reached.has(id))) return null;
    if (admitted.length < others.length) return newCodeWaiting;
    return (await this.rosters.hasOtherParticipants(chatId, others)) ? enrollmentParticipantWaiting : null;
  }

  /** Who may read the chat, without the devices that can't be let in, unless nobody else would be left to write to. */
  private readersOf(
    chatId: string,
    rosters: readonly ChatRoster[],
    state: ChatCryptoState | null | undefined,
  ): ChatRoster[] {
    const present = memberDevices(state);
    const isReady = ({ id }: { id: string }) => present.has(id) || !this.isLeftOut(chatId, id, state);
    const readers = rosters.filter(({ canRead }) => canRead);
    const ready = readers
      .map((roster) => ({ ...roster, devices: roster.devices.filter(isReady) }))
      .filter((roster) => activeDevices(roster).length > 0);
    return ready.some(({ userId }) => userId !== this.link.userId) ? ready : readers;
  }

  isLeftOut(chatId: string, deviceId: string, state: ChatCryptoState | null | undefined): boolean {
    const { coordination } = this.link;
    const hasKeys = !!state?.joinableDeviceIds?.includes(deviceId);
    return coordination.isLeftOut(`${chatId}:${deviceId}`) || (!hasKeys && coordination.isLeftOut(deviceId));
  }

  /** The chat's verified rosters; waits as long as none of the other participants has a device. */
  async completeRosters(chatId: string): Promise<ChatRoster[]> {
    const rosters = await this.rosters.checkedRosters(chatId);
    const others = otherReaders(rosters, this.link.userId);
    if (!readingDevices(others).length && (await this.rosters.hasOtherParticipants(chatId, others))) {
      throw new ChatWaitingError(enrollmentParticipantWaiting);
    }
    return rosters;
  }

  /** Switches the group to admitting devices as they become ready, when the service offers it. */
  enableReadyMembership(chatId: string): Promise<void> {
    return this.link.withFittingAnswers(UNKNOWN_READERS, () => this.enableUnlessDone(chatId));
  }

  private async enableUnlessDone(chatId: string): Promise<void> {
    const state = await this.groups.groupState(chatId);
    const isOffered = state?.canUseReadyDevices || state?.canUseDeferredHistory;
    if (!state || !isOffered || hasMembershipPolicy(state)) return;
    const { groupId, epoch } = await this.groups.localCheckpoint(chatId);
    const me = await this.link.identity();
    // Whoever signs for the beginning of a group counts as its founder, and lets in by itself whom it lists.
    if (groupId !== state.groupId || epoch > state.epoch || !memberDevices(state).has(me.id)) return;

    const rosters = await this.completeRosters(chatId);
    for (const policy of await this.policiesFor(state, rosters)) {
      await this.propose(chatId, state, policy, rosters);
      this.groups.askAhead(chatId);
      if ((await this.groups.groupState(chatId))?.membershipPolicy === policy) return;
    }
    throw new Error('Группа ждёт согласования подключения устройств.');
  }

  /** The second one is for a service that refuses the first. */
  private async policiesFor(
    state: ChatCryptoState,
    rosters: readonly ChatRoster[],
  ): Promise<readonly MembershipPolicy[]> {
    if (state.epoch !== 0 || state.sequence !== 0) return [READY_DEVICES_POLICY];
    if (state.canUseDeferredHistory) {
      await this.checkDeferredUsers(state, rosters);
      return [DEFERRED_HISTORY_POLICY];
    }
    // Another group may take the last key of somebody who is away before this one does: nobody could write until they return.
    const hasOthers = rosters.filter(({ canRead }) => canRead).length > 2;
    return hasOthers && state.deferredHistoryUserIds
      ? [DEFERRED_HISTORY_POLICY, READY_DEVICES_POLICY]
      : [READY_DEVICES_POLICY];
  }

  private async propose(
    chatId: string,
    { groupId, generation, epoch, sequence }: ChatCryptoState,
    policy: MembershipPolicy,
    rosters: readonly ChatRoster[],
  ): Promise<void> {
    const me = await this.link.identity();
    const proof: Omit<MembershipPolicyProof, 'signature'> = {
      policy,
      chatId,
      groupId,
      generation,
      epoch,
      sequence,
      userId: this.link.userId,
      deviceId: me.id,
      credentialPublicKey: me.publicKey,
      rosterVersions: readableVersions(rosters),
    };
    const signature = await this.link.sign(membershipPolicyText(proof));
    try {
      await this.link.signedRequest('POST', `${chatPath(chatId)}/membership-policy`, { ...proof, signature });
    } catch (error) {
      // Another member may have been first; what counts is the policy that holds now.
      if (apiFailureStatus(error) !== 409) throw error;
    }
  }

  private async checkDeferredUsers(state: ChatCryptoState, rosters: readonly ChatRoster[]): Promise<void> {
    const readable = rosters.filter(({ canRead }) => canRead);
    const given = state.deferredHistoryUserIds;
    const eligible =
      given ??
      readable
        .filter((roster) => {
          const devices = activeDevices(roster);
          return devices.length > 0 && devices.every(({ deferredHistoryKey }) => deferredHistoryKey);
        })
        .map(({ userId }) => userId);
    if (!eligible.length) throw new Error(UNKNOWN_READERS);
    const joinable = new Set(given && state.joinableDeviceIds);
    for (const userId of eligible) {
      const roster = readable.find((candidate) => candidate.userId === userId);
      const devices = roster ? activeDevices(roster) : [];
      if (!devices.length || devices.some(({ id }) => joinable.has(id))) {
        throw new Error(UNKNOWN_READERS);
      }
      for (const { id } of devices)
        await verifyDeferredRecipientCertificate({ userId, deviceId: id }, rosters);
    }
  }

  /** What a device has seen of a group's policy can't be taken back by the service. Returns what is to be believed. */
  async verifyGroupPolicy(chatId: string, state: ChatCryptoState): Promise<ChatCryptoState> {
    const peerUserId = `group-policy:${chatId}` as const;
    const { checkpoint: pinned } = await this.link.store.get_trust({ peerUserId });
    const { groupId, generation } = state;
    const isRolledBack =
      pinned &&
      (generation < pinned.generation ||
        (generation === pinned.generation &&
          (groupId !== pinned.groupId ||
            !hasMembershipPolicy(state) ||
            state.membershipPolicyProof?.signature !== pinned.signature)));
    if (isRolledBack) throw new Error('SECURITY_GROUP_POLICY_ROLLBACK');
    if (!hasMembershipPolicy(state)) {
      // It was not verified, and must not be used to judge resets.
      const { membershipPolicyProof: _, ...believed } = state;
      return believed;
    }

    const proof = await verifyMembershipPolicy(chatId, state, await this.rosters.checkedRosters(chatId));
    const { signature } = proof;
    if (pinned?.signature !== signature) {
      await this.link.store.set_trust({ peerUserId, checkpoint: { groupId, generation, signature } });
    }
    return state;
  }
}
