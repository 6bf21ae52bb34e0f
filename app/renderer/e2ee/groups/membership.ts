import {
  ChatWaitingError,
  enrollmentKeyWaiting,
  enrollmentOwnKeyWaiting,
  groupAccessWaiting,
  groupChangeRefused,
  isKeyWaitingText,
  thisDeviceWaiting,
} from '@nadri/shared/e2ee/enrollment-error';
import {
  activeDevices,
  type ChatCryptoState,
  type ChatRoster,
  insideDevices,
  memberDevices,
  otherReaders,
  readableVersions,
  readingDevices,
} from '../chat-records';
import type { Denial } from '../coordination';
import { type DeviceIdentity, type DeviceLink, pause } from '../device-link';
import { runInOrder } from '../queues';
import { apiFailureStatus, errorText, isCryptoNetworkError } from '../transport-errors';
import type { Commits } from './commits';
import { GroupMovedError, isConflict, MAX_CONFLICTS, pauseAfterConflict, untrustedLeaf } from './conflicts';
import type { GroupPolicy } from './group-policy';
import type { Groups } from './groups';
import type { Rosters } from './rosters';

export interface KeyPackage {
  id: string;
  bytes: string;
}

const MAX_MEMBERSHIP_PASSES = 512;
const KEY_PACKAGE_WAIT_MS = 3_000;
const KEY_PACKAGE_POLL_MS = 100;

/** The change is no longer due: the device to remove was invited again, or the one to add was revoked. */
const OVERTAKEN_CODES = ['SECURITY_REMOVAL_NOT_REQUIRED', 'SECURITY_REVOKED_DEVICE'];

const WITHOUT_KEYS_MS = 10 * 60_000;
/** When the service lists keys of a device but gives out none: another member may have claimed them and not used them. */
const DENIED_KEYS_MS = 60_000;
const NEXT_TRY_MS = 60_000;
/** Whoever is outside may never read what is written meanwhile, so a service that fails gets some time to recover. */
const RECOVERY_MS = 60_000;
/** Whoever comes sooner after that has no time of their own: they could silence a chat one after another. */
const SAME_FAILURE_MS = 10 * 60_000;
const COMMIT_FAILED = 'Crypto Commit preparation failed';

const asOffer = ({ id, bytes }: KeyPackage) => ({ keyPackage: bytes, keyPackageId: id });

/** A device that is to be let into a chat's group. */
interface Guest {
  chatId: string;
  deviceId: string;
  state: ChatCryptoState;
  rosters: readonly ChatRoster[];
}

/** Why a device can't be let in again. */
interface Failure {
  deviceId: string;
  error: unknown;
}

/** How this device gets up to date with a group, and the versions of the rosters that a change is bound to. */
export interface GroupFollower {
  catchUp(chatId: string): Promise<unknown>;
  rosterVersions(chatId: string): Promise<Record<string, number>>;
}

/** Keeps the members of a group equal to the devices of its participants, one commit at a time. */
export class Membership {
  constructor(
    private readonly link: DeviceLink,
    private readonly groups: Groups,
    private readonly rosters: Rosters,
    private readonly policy: GroupPolicy,
    private readonly commits: Commits,
    private readonly follower: GroupFollower,
  ) {}

  /** Returns whether it changed the group. With `exact`, the right members suffice though keys are to be renewed. */
  async reconcileMembership(chatId: string, exact = false): Promise<boolean> {
    await this.policy.enableReadyMembership(chatId);
    const me = await this.link.identity();
    let isChanged = false;
    let conflicts = 0;
    // For all who have none together.
    const keysDue = performance.now() + KEY_PACKAGE_WAIT_MS;
    for (let pass = 0; pass < MAX_MEMBERSHIP_PASSES; pass++) {
      const difference = await this.policy.membershipDifference(chatId);
      const waiting = await this.waitingMembers(chatId, me);
      if (!waiting.length && (difference.ready || (exact && difference.exact))) {
        await this.assertNoOutsiders(chatId);
        return isChanged;
      }
      if (!difference.present.has(me.id)) throw new ChatWaitingError(thisDeviceWaiting);
      const [removed] = difference.remove;
      const [added] = difference.add;
      const isOthersTurn = removed || added || waiting.length > 0;
      if (!isOthersTurn && !(await this.hasOldCredential(chatId, me))) {
        // Nobody else may have a trusted device at all.
        await this.policy.completeRosters(chatId);
        throw new ChatWaitingError(groupAccessWaiting);
      }
      const outsideIds = [...waiting, ...difference.add];
      try {
        if (removed) await this.removeMember(chatId, removed);
        else if (waiting.length) await this.letBackIn(chatId, waiting, outsideIds);
        else if (added) await this.addMember(chatId, added, outsideIds, keysDue);
        else await this.updateLeaf(chatId);
      } catch (error) {
        // Others write at the same time: what is left to do is seen in the next pass.
        const isOvertaken = isConflict(error) || OVERTAKEN_CODES.includes(errorText(error));
        if (!isOvertaken) throw error;
        if (++conflicts === MAX_CONFLICTS) throw isConflict(error) ? new GroupMovedError() : error;
        await pauseAfterConflict(conflicts);
        this.link.forgetAnswers();
      }
      isChanged = true;
    }
    throw new Error('Слишком много изменений состава чата. Откройте его снова.');
  }

  private async assertNoOutsiders(chatId: string): Promise<void> {
    if (!(await this.policy.hasOutsiders(chatId))) return;
    // Somebody else may just have taken them out.
    this.link.forgetAnswers();
    await this.follower.catchUp(chatId);
    if (await this.policy.hasOutsiders(chatId)) throw new ChatWaitingError(groupChangeRefused);
  }

  serializeMembershipMutation<T>(chatId: string, step: () => Promise<T>): Promise<T> {
    return runInOrder(this.link.coordination.membership, this.chatKey(chatId), step);
  }

  private chatKey(chatId: string): string {
    return `${this.link.userId}:${chatId}`;
  }

  private addMember(
    chatId: string,
    deviceId: string,
    outsideIds: readonly string[],
    keysDue: number,
  ): Promise<void> {
    return this.serializeMembershipMutation(chatId, () =>
      this.addMemberUnlocked(chatId, deviceId, outsideIds, keysDue),
    );
  }

  private removeMember(chatId: string, deviceId: string): Promise<void> {
    return this.serializeMembershipMutation(chatId, () => this.removeMemberUnlocked(chatId, deviceId));
  }

  updateLeaf(chatId: string): Promise<void> {
    return this.serializeMembershipMutation(chatId, () => this.updateLeafUnlocked(chatId));
  }

  private async addMemberUnlocked(
    chatId: string,
    deviceId: string,
    outsideIds: readonly string[],
    keysDue: number,
  ): Promise<void> {
    let claimed: KeyPackage | undefined;
    for (const isLastAttempt of [false, true]) {
      await this.follower.catchUp(chatId);
      const me = await this.link.identity();
      const { epoch, leafRefresh } = await this.groups.groupStatus(chatId);
      const ownLeaf = leafRefresh.find((leaf) => leaf.deviceId === me.id);
      if (ownLeaf && (epoch !== 0 || ownLeaf.expired)) await this.updateLeafUnlocked(chatId);
      const rosters = await this.rosters.checkedRosters(chatId);
      if (!readingDevices(rosters).some(({ id }) => id === deviceId))
        throw new Error('SECURITY_REVOKED_DEVICE');
      const state = await this.groups.requireGroupState(chatId);
      const guest = { chatId, deviceId, state, rosters };
      if (memberDevices(state).has(deviceId) || this.goesOnWithout(guest)) return;

      try {
        claimed ??= await this.claimKeyPackage(chatId, deviceId, rosters, keysDue);
      } catch (error) {
        // A device without keys keeps nobody from writing to the others.
        const isWithoutKeys =
          isKeyWaitingText(errorText(error)) || this.isDenied(chatId, { deviceId, error }, outsideIds);
        if (!isWithoutKeys || !this.isDispensable(guest)) throw error;
        return this.leaveOut(guest, error);
      }
      if (!claimed) return;
      const offer = { membershipAction: 'add', targetDeviceId: deviceId, ...asOffer(claimed) } as const;
      try {
        await this.commits.commit(chatId, offer, readableVersions(rosters), state);
        return;
      } catch (error) {
        const text = errorText(error);
        if (text === untrustedLeaf) return this.leaveOut(guest, error);
        // Anybody can publish keys that make no sense.
        if (text === COMMIT_FAILED) return this.leaveOut(guest, new ChatWaitingError(enrollmentKeyWaiting));
        if (!isConflict(error) || isLastAttempt) throw error;
        this.link.forgetAnswers();
      }
    }
  }

  /** Whether the service keeps the device outside, perhaps for ever. Without a response nothing else would go out either. */
  private isDenied(chatId: string, { deviceId, error }: Failure, outsideIds: readonly string[]): boolean {
    if (isConflict(error) || apiFailureStatus(error) === undefined) return false;
    if (!isCryptoNetworkError(error)) return true;
    const denials = this.denialsIn(chatId);
    const now = performance.now();
    // For all together, but only if the chat has waited for them or does now.
    const hasWaited = ([id, { isOver }]: [string, Denial]) => isOver || outsideIds.includes(id);
    const last = Math.max(...[...denials].filter(hasWaited).map(([, { until }]) => until));
    const until = now < last + SAME_FAILURE_MS ? last : now + RECOVERY_MS;
    for (const id of outsideIds) {
      const known = denials.get(id);
      if (!known || (!known.isOver && now >= known.until + SAME_FAILURE_MS))
        denials.set(id, { until, isOver: false });
    }
    const denial = denials.get(deviceId);
    if (denial && now >= denial.until) denial.isOver = true;
    return !!denial?.isOver;
  }

  private denialsIn(chatId: string): Map<string, Denial> {
    const { denials } = this.link.coordination;
    const key = this.chatKey(chatId);
    const known = denials.get(key) ?? new Map();
    denials.set(key, known);
    return known;
  }

  /** Nobody could write any more if they had to wait for a device that can't be let in. */
  private leaveOut(guest: Guest, reason: unknown): void {
    const { chatId, deviceId, state } = guest;
    if (this.goesOnWithout(guest)) return;
    if (this.policy.isLeftOut(chatId, deviceId, state)) throw reason;
    console.warn('[crypto] a device can not be let into its groups', deviceId, reason);
    const { leftOutUntil } = this.link.coordination;
    leftOutUntil.set(deviceId, performance.now() + WITHOUT_KEYS_MS);
    if (state.joinableDeviceIds?.includes(deviceId))
      leftOutUntil.set(`${chatId}:${deviceId}`, performance.now() + DENIED_KEYS_MS);
  }

  /** Another operation may have left it out while this one waited. */
  private goesOnWithout(guest: Guest): boolean {
    const { chatId, deviceId, state } = guest;
    return this.policy.isLeftOut(chatId, deviceId, state) && this.isDispensable(guest);
  }

  /** Whether there is somebody else to write to, or its user can come in with another device. */
  private isDispensable({ chatId, deviceId, state, rosters }: Guest): boolean {
    const members = memberDevices(state);
    const others = otherReaders(rosters, this.link.userId);
    if (readingDevices(others).some(({ id }) => members.has(id))) return true;
    const canCome = ({ id }: { id: string }) =>
      id !== deviceId && state.joinableDeviceIds?.includes(id) && !this.policy.isLeftOut(chatId, id, state);
    const guests = rosters.find(({ devices }) => devices.some(({ id }) => id === deviceId));
    return !!guests && guests.userId !== this.link.userId && activeDevices(guests).some(canCome);
  }

  async consumeKeyPackage(chatId: string, targetDeviceId: string): Promise<KeyPackage> {
    const path = `${this.groups.groupPath(chatId)}/key-packages/consume`;
    try {
      return await this.link.signedRequest<KeyPackage>('POST', path, { targetDeviceId });
    } catch (error) {
      // The service works again, and the device has no keys.
      if (apiFailureStatus(error) === 404) this.denialsIn(chatId).delete(targetDeviceId);
      throw error;
    }
  }

  /** Waits a moment for a device without keys; nothing is claimed when another member has added it meanwhile. */
  private async claimKeyPackage(
    chatId: string,
    deviceId: string,
    rosters: readonly ChatRoster[],
    keysDue: number,
  ): Promise<KeyPackage | undefined> {
    try {
      return await this.consumeKeyPackage(chatId, deviceId);
    } catch (error) {
      if (apiFailureStatus(error) !== 404) throw error;
    }
    const mayWait = !this.link.coordination.isLeftOut(deviceId);
    let { sequence } = await this.groups.localCheckpoint(chatId);
    // By the clock: in a hidden tab each pause takes a second or even a minute, and the other tabs wait for this one.
    while (mayWait && performance.now() < keysDue) {
      await pause(KEY_PACKAGE_POLL_MS);
      // The state of a large group is long, and it has the same members until somebody changes them.
      const news = await this.groups.groupEvents(chatId, sequence);
      sequence = news.at(-1)?.sequence ?? sequence;
      if (!news.some(({ kind }) => kind === 'commit')) continue;
      this.link.forgetAnswers();
      if (memberDevices(await this.groups.groupState(chatId)).has(deviceId)) {
        await this.follower.catchUp(chatId);
        return undefined;
      }
    }
    const own = rosters.find(({ userId }) => userId === this.link.userId);
    const isOwn = own?.devices.some(({ id }) => id === deviceId);
    throw new ChatWaitingError(isOwn ? enrollmentOwnKeyWaiting : enrollmentKeyWaiting);
  }

  private async removeMemberUnlocked(chatId: string, deviceId: string): Promise<void> {
    for (const isLastAttempt of [false, true]) {
      await this.follower.catchUp(chatId);
      const rosters = await this.rosters.checkedRosters(chatId);
      const isExplained = rosters.some(({ canRead, devices }) =>
        devices.some(({ id, status }) => id === deviceId && (status === 'revoked' || !canRead)),
      );
      if (!isExplained) throw new Error('SECURITY_REMOVAL_NOT_REQUIRED');
      const state = await this.groups.requireGroupState(chatId);
      if (!memberDevices(state).has(deviceId)) return;
      const offer = { membershipAction: 'remove', targetDeviceId: deviceId } as const;
      try {
        await this.commits.commit(chatId, offer, readableVersions(rosters), state);
        return;
      } catch (error) {
        if (!isConflict(error) || isLastAttempt) throw error;
        this.link.forgetAnswers();
      }
    }
  }

  private async updateLeafUnlocked(chatId: string): Promise<void> {
    const { pending } = await this.link.store.pending_commit();
    if (pending?.chatId === chatId && pending.membershipAction === 'update') {
      try {
        await this.commits.retryPendingCommit(chatId);
        return;
      } catch (error) {
        if (!isConflict(error)) throw error;
      }
    }
    for (let attempt = 1; attempt <= MAX_CONFLICTS; attempt++) {
      await this.follower.catchUp(chatId);
      const { id } = await this.link.identity();
      const versions = await this.follower.rosterVersions(chatId);
      try {
        await this.commits.commit(chatId, { membershipAction: 'update', targetDeviceId: id }, versions);
        return;
      } catch (error) {
        if (!isConflict(error)) throw error;
        await pauseAfterConflict(attempt);
        this.link.forgetAnswers();
      }
    }
    throw new GroupMovedError();
  }

  /** Renews this device's keys in the group when they are due. */
  async routineUpdate(chatId: string): Promise<void> {
    const { groupId, rotationRequired } = await this.groups.localCheckpoint(chatId);
    if (!groupId) return;
    const [{ leafRefresh }, me] = await Promise.all([this.groups.groupStatus(chatId), this.link.identity()]);
    const isDue = rotationRequired || leafRefresh.some(({ deviceId }) => deviceId === me.id);
    if (isDue || (await this.hasOldCredential(chatId, me))) await this.updateLeaf(chatId);
  }

  /** Whether the group still knows this device by an earlier key, because the account was out of the chat when it changed. */
  private async hasOldCredential(chatId: string, { id, publicKey }: DeviceIdentity): Promise<boolean> {
    const state = await this.groups.groupState(chatId);
    if (!memberDevices(state).has(id) || state?.credentialBindings[id] === publicKey) return false;
    // A service that never names the new key would have the device change it for ever.
    const members = await this.groups.committedMembers(chatId);
    return members.some((member) => member.deviceId === id && member.publicKey !== publicKey);
  }

  /** Lets devices back in that have lost their place in the group, unless it is known that none waits. */
  async maintainGroupMaterial(chatId: string, mayWait = true): Promise<void> {
    if (!(await this.groups.localCheckpoint(chatId)).groupId) return;
    await this.routineUpdate(chatId);
    await this.serializeMembershipMutation(chatId, async () => {
      await this.follower.catchUp(chatId);
      const failures = mayWait ? await this.refreshMembers(chatId) : [];
      if (failures[0]) throw failures[0].error;
    });
  }

  /** Those that ask to be let in again. Each is tried once a minute: one without keys must not delay every message. */
  private async waitingMembers(chatId: string, me: DeviceIdentity): Promise<string[]> {
    const state = await this.groups.groupState(chatId);
    const { backInTries } = this.link.coordination;
    const denials = this.denialsIn(chatId);
    for (const id of insideDevices(state)) denials.delete(id);
    const waiting = new Set(state?.waitingDeviceIds);
    waiting.delete(me.id);
    if (!waiting.size) return [];
    const isDue = (id: string) => performance.now() >= (backInTries.get(this.backInKey(chatId, id)) ?? 0);
    // The service can make up any number of others.
    const { rosters } = await this.rosters.groupDevices(chatId);
    return readingDevices(rosters).flatMap(({ id }) => (waiting.has(id) && isDue(id) ? id : []));
  }

  private backInKey(chatId: string, deviceId: string): string {
    return `${this.chatKey(chatId)}:${deviceId}`;
  }

  /** They could never read what is written before. */
  private async letBackIn(
    chatId: string,
    deviceIds: readonly string[],
    outsideIds: readonly string[],
  ): Promise<void> {
    await this.serializeMembershipMutation(chatId, async () => {
      await this.follower.catchUp(chatId);
      const failures = await this.refreshMembers(chatId, deviceIds).catch((error) =>
        deviceIds.map((deviceId) => ({ deviceId, error })),
      );
      // The next try may succeed at once.
      const passing = failures.find(
        (failure) =>
          isConflict(failure.error) ||
          (isCryptoNetworkError(failure.error) && !this.isDenied(chatId, failure, outsideIds)),
      );
      if (passing) throw passing.error;
      if (failures[0])
        console.warn('[crypto] a device can not be let in again yet', chatId, failures[0].error);
    });
    const until = performance.now() + NEXT_TRY_MS;
    for (const id of deviceIds) this.link.coordination.backInTries.set(this.backInKey(chatId, id), until);
    this.link.forgetAnswers();
  }

  /** One that can't be let in again must not keep the others outside: returns what has failed. */
  private async refreshMembers(chatId: string, onlyIds?: readonly string[]): Promise<Failure[]> {
    const failures: Failure[] = [];
    for (const { id, recipientDeviceId: deviceId } of await this.groups.welcomeRefreshes(chatId)) {
      if (onlyIds && !onlyIds.includes(deviceId)) continue;
      await this.refreshMember(chatId, id, deviceId).catch((error) => failures.push({ deviceId, error }));
    }
    return failures;
  }

  private async refreshMember(chatId: string, refreshWelcomeId: string, deviceId: string): Promise<void> {
    const { rosters, undecided } = await this.rosters.groupDevices(chatId);
    if (undecided.has(deviceId)) return;
    if (!readingDevices(rosters).some(({ id }) => id === deviceId)) return;
    const state = await this.groups.groupState(chatId);
    if (state?.members && !memberDevices(state).has(deviceId)) return;
    const versions = readableVersions(rosters);

    let keyPackage: KeyPackage;
    try {
      keyPackage = await this.consumeKeyPackage(chatId, deviceId);
    } catch (error) {
      if (apiFailureStatus(error) !== 404) throw error;
      throw new Error(
        'Группа ждёт свежий ключ возвращающегося устройства. Откройте Nadri на нём: подключение продолжится автоматически.',
      );
    }
    const offer = { targetDeviceId: deviceId, refreshWelcomeId, ...asOffer(keyPackage) };
    await this.commits.commit(chatId, { membershipAction: 'refresh', ...offer }, versions);
  }
}
