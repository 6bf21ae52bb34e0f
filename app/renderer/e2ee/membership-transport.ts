/*
 * Compares the devices that should be in a chat's group with those that are, and turns each
 * difference into a commit. A commit is prepared in the local store, posted to the service with
 * its welcome, if there is one, and then acknowledged in the store. Membership steps run in order
 * per account and chat, and the delivery of commits in order per account. Methods ending in
 * Unlocked expect their caller to hold the membership turn already. Losing a race is normal here:
 * conflicts lead back to catching up and deciding anew, a limited number of times.
 */
import {
  enrollmentKeyWaiting,
  enrollmentOwnKeyWaiting,
  groupAccessWaiting,
  groupRekeyWaiting,
} from '@nadri/shared/e2ee/enrollment-error';
import { planGroupMembership } from '@nadri/shared/e2ee/group-membership-plan';
import { DEFERRED_HISTORY_POLICY } from '@nadri/shared/e2ee/group-membership-policy';
import type { LeafRefresh, OfferedCommit } from '@nadri/shared/e2ee/store/store-operations';
import {
  activeDevices,
  type ChatCryptoState,
  type ChatRoster,
  type CryptoEvent,
  chatPath,
  memberDevices,
  readableVersions,
} from './chat-records';
import { runInOrder } from './coordination';
import { GroupPolicyTransport, hasMembershipPolicy } from './group-policy-transport';
import { apiFailureStatus, errorText } from './transport-errors';
import { type DeviceIdentity, pause } from './transport-requests';

/** How a chat's group differs from the devices that should be in it. */
export interface MembershipDifference {
  /**
   * Device ids that the group lacks. Each pass of reconcileMembership takes only the first, and
   * only when nothing is left in the list of removals.
   */
  add: string[];
  remove: string[];
  /** Nothing is left to do. */
  ready: boolean;
  /** The members are the right ones, though keys may have to be renewed. */
  exact: boolean;
  /**
   * Device ids of all current members, including those that are about to be removed.
   */
  present: Set<string>;
  /** Only another participant can let this account's devices in. */
  needsPeerAdmission: boolean;
}

/**
 * Key material claimed at the service for one device. The bytes go into the commit, and the id
 * goes back to the service with it.
 */
interface KeyPackage {
  id: string;
  bytes: string;
}

/**
 * What acknowledging a commit needs. It comes from the answer to the post, or from the event found
 * by findOwnEvent when that answer was lost.
 */
export interface AcceptedEvent {
  sequence: number;
  epoch: number;
  createdAt?: string;
}

/**
 * The optional parts depend on the action: add and refresh carry a key package with its id, a
 * refresh may also name the welcome it answers, and remove, suspend and update carry none of
 * these.
 */
type CommitOffer = Pick<OfferedCommit, 'membershipAction' | 'targetDeviceId'> &
  Partial<Pick<OfferedCommit, 'refreshWelcomeId' | 'keyPackageId'>> & { keyPackage?: string };

/**
 * Each pass makes one change at most, and the pass that finds nothing left counts too, so one call
 * can complete up to 511 changes.
 */
const MAX_MEMBERSHIP_PASSES = 512;
/** In a busy chat somebody else is often first. */
export const MAX_CONFLICTS = 8;
/**
 * Thirty polls with 100 ms before each make about three seconds, plus the time of the requests.
 */
const KEY_PACKAGE_POLLS = 30;
const KEY_PACKAGE_POLL_MS = 100;

/**
 * Thrown both when the chat has no group state and when this device is not among the members,
 * since in either case it can't commit anything.
 */
export const thisDeviceWaiting = 'Защищённый чат ожидает подключения этого устройства.';

/** The group has changed while a commit was being prepared. Where nobody tries again at once, the outbox will. */
class GroupMovedError extends Error {
  constructor() {
    super(groupRekeyWaiting);
  }
}

/**
 * A race can be lost in two places: here, when the local epoch moved before anything was posted,
 * or at the service, which answers 409. Callers handle both alike.
 */
export const isConflict = (error: unknown): boolean =>
  error instanceof GroupMovedError || apiFailureStatus(error) === 409;

/**
 * The limit for one conflict; it grows with their number. After the third conflict the pause lies
 * anywhere between 0 and 300 ms.
 */
const LONGEST_CONFLICT_PAUSE_MS = 100;

/** Who lost a race would lose the next one too if all tried again at the same moment. */
export const pauseAfterConflict = (conflicts: number): Promise<void> =>
  pause(Math.random() * LONGEST_CONFLICT_PAUSE_MS * conflicts);

export const cancelledText = 'Отправка отменена.';

/** The service's own words on why an event can never be taken. */
export function assertEventNotRefused(error: unknown): void {
  // Returning without an error means only that neither refusal was found; the caller still has to
  // deal with the error it passed in.
  const text = errorText(error);
  if (text.includes('SEND_CANCELLED')) throw new Error(cancelledText);
  if (text.includes('Event ID reused with different bytes')) throw new Error('SECURITY_MLS_EVENT_ID_REUSED');
}

/** Who was to be removed has been invited again, and who was to be added has been revoked. */
const OVERTAKEN_CODES = ['SECURITY_REMOVAL_NOT_REQUIRED', 'SECURITY_REVOKED_DEVICE'];

/**
 * One such status is not yet proof, as a single request can be refused for other reasons.
 * isChatLost therefore asks for the rosters before anything is given up.
 */
const LOST_CHAT_STATUSES = new Set([403, 404, 410]);

/** Keeps the members of a group equal to the devices of its participants, one commit at a time. */
export abstract class MembershipTransport extends GroupPolicyTransport {
  /** Catches up with the chat. */
  abstract sync(chatId: string): Promise<unknown>;

  /**
   * An id for the group of the account's own devices, so that it can use the same commit code as
   * chats. It must go through groupPath, and it is left out wherever chat rosters are checked.
   */
  get selfChatId(): string {
    return `self:${this.userId}`;
  }

  /** Where the service keeps the group of a chat or of the account's own devices. */
  groupPath(chatId: string): string {
    return chatId === this.selfChatId ? '/crypto/self' : chatPath(chatId);
  }

  groupState(chatId: string): Promise<ChatCryptoState | undefined> {
    return this.request('GET', `${this.groupPath(chatId)}/state`);
  }

  /**
   * The given sequence itself is not included: findOwnEvent passes the sequence before its event
   * and expects the event at the next one.
   */
  groupEvents(chatId: string, afterSequence: number): Promise<CryptoEvent[]> {
    return this.request('GET', `${this.groupPath(chatId)}/events?afterSequence=${afterSequence}`);
  }

  async requireGroupState(chatId: string): Promise<ChatCryptoState> {
    const state = await this.groupState(chatId);
    if (!state) throw new Error(thisDeviceWaiting);
    return state;
  }

  /**
   * Groups with a membership policy are planned by planGroupMembership; for others the device ids
   * are compared directly. Both ways give the same kind of answer, so reconcileMembership needs no
   * cases.
   */
  async membershipDifference(chatId: string): Promise<MembershipDifference> {
    const [rosters, state] = await Promise.all([this.checkedRosters(chatId), this.chatState(chatId)]);
    const present = memberDevices(state);
    const readable = rosters.filter(({ canRead }) => canRead);
    const own = rosters.find(({ userId }) => userId === this.userId);

    if (state && hasMembershipPolicy(state)) {
      const { pending, initialCreators } = await this.groupResetContext(chatId, rosters);
      // A user whose entry is pending is left out of the plan, unless they are among the initial
      // creators.
      const users = readable.filter(({ userId }) => !pending.has(userId) || initialCreators.has(userId));
      // A device that is not joinable is still handed to the planner, marked with canJoin false,
      // rather than dropped from the list.
      const joinable = new Set(state.joinableDeviceIds);
      const devices = users.flatMap((roster) =>
        activeDevices(roster).map(({ id, credentialPublicKey }) => ({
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
        state.credentialBindings,
        state.membershipPolicy === DEFERRED_HISTORY_POLICY ? state.deferredHistoryUserIds : [],
      );
      // Also true when the account has no roster in this chat at all.
      const needsPeerAdmission = !own?.devices.some(({ id }) => present.has(id));
      // With a policy, exact and ready are the same, so the exact option of reconcileMembership
      // makes no difference here.
      return { ...plan, exact: plan.ready, present, needsPeerAdmission };
    }

    // With A and B as targets and B and C present, A is to be added and C removed. Participants
    // who can't read are no targets, so their devices end up among the removals.
    const targets = readable.flatMap(activeDevices);
    const targetIds = new Set(targets.map(({ id }) => id));
    // Sorting makes devices that see the same state begin with the same id.
    const add = [...targetIds].filter((id) => !present.has(id)).sort();
    const remove = [...present].filter((id) => !targetIds.has(id)).sort();
    // The right ids are not enough: a member bound to an old public key leaves both lists empty
    // and still makes this false.
    const exact =
      !add.length &&
      !remove.length &&
      targets.every(({ id, credentialPublicKey }) => state?.credentialBindings[id] === credentialPublicKey);
    const isInside = (roster: ChatRoster) => activeDevices(roster).some(({ id }) => present.has(id));
    // Only for a chat of two: none of this account's active devices is inside while one of the
    // other participant's is. The comparison with own is by object, which works because own was
    // taken from the same array.
    const needsPeerAdmission =
      rosters.length === 2 &&
      !readable.some((roster) => roster === own && isInside(roster)) &&
      readable.some((roster) => roster !== own && isInside(roster));
    return { add, remove, ready: exact && !state?.rekeyRequired, exact, present, needsPeerAdmission };
  }

  /** Answers whether it changed the group. With `exact`, the right members suffice though keys are to be renewed. */
  async reconcileMembership(chatId: string, exact = false): Promise<boolean> {
    await this.enableReadyMembership(chatId);
    const me = await this.identity();
    let isChanged = false;
    let conflicts = 0;
    for (let pass = 0; pass < MAX_MEMBERSHIP_PASSES; pass++) {
      // Compared anew in each pass, since the previous commit or somebody else's may have changed
      // what is left.
      const difference = await this.membershipDifference(chatId);
      if (difference.ready || (exact && difference.exact)) return isChanged;
      if (!difference.present.has(me.id)) throw new Error(thisDeviceWaiting);
      // Removals go first, so devices that have to leave are out before new ones come in.
      const [removed] = difference.remove;
      const [added] = difference.add;
      // An old key of this device is looked for only when the lists are empty, which spares a
      // request in passes that add or remove.
      const isOwnTurn = !removed && !added && (await this.#hasOldCredential(chatId, me));
      // The group is not ready, but nothing left is for this device to do, for example when
      // another member still has an old credential.
      if (!removed && !added && !isOwnTurn) throw new Error(groupAccessWaiting);
      try {
        if (isOwnTurn) await this.updateLeaf(chatId);
        else if (removed) await this.removeMember(chatId, removed);
        else await this.addMember(chatId, added!);
      } catch (error) {
        // Others write at the same time: what is left to do is seen in the next pass.
        const isOvertaken = isConflict(error) || OVERTAKEN_CODES.includes(errorText(error));
        if (!isOvertaken) throw error;
        // Conflicts are counted over the whole call and not reset by a pass that succeeds. The
        // first seven lead to a pause and another pass, the eighth ends the call.
        if (++conflicts === MAX_CONFLICTS) throw isConflict(error) ? new GroupMovedError() : error;
        await pauseAfterConflict(conflicts);
      }
      isChanged = true;
    }
    throw new Error('Слишком много изменений состава чата. Откройте его снова.');
  }

  serializeMembershipMutation<T>(chatId: string, step: () => Promise<T>): Promise<T> {
    // The key has both account and chat, so steps in different chats don't wait for each other
    // until they deliver their commits.
    return runInOrder(this.coordination.membership, `${this.userId}:${chatId}`, step);
  }

  addMember(chatId: string, deviceId: string): Promise<void> {
    return this.serializeMembershipMutation(chatId, () => this.addMemberUnlocked(chatId, deviceId));
  }

  removeMember(chatId: string, deviceId: string): Promise<void> {
    return this.serializeMembershipMutation(chatId, () => this.removeMemberUnlocked(chatId, deviceId));
  }

  updateLeaf(chatId: string): Promise<void> {
    return this.serializeMembershipMutation(chatId, () => this.updateLeafUnlocked(chatId));
  }

  async addMemberUnlocked(chatId: string, deviceId: string): Promise<void> {
    // Kept over both attempts, so that a lost race does not use up a second key package of the
    // device.
    let claimed: KeyPackage | undefined;
    for (const isLastAttempt of [false, true]) {
      await this.sync(chatId);
      const me = await this.identity();
      const { epoch, leafRefresh } = await this.groupStatus(chatId);
      const ownLeaf = leafRefresh.find((leaf) => leaf.deviceId === me.id);
      // This device's own due keys are renewed first, though at epoch 0 only if they have already
      // expired. The unlocked method is called because this step already holds the membership
      // turn.
      if (ownLeaf && (epoch !== 0 || ownLeaf.expired)) await this.updateLeafUnlocked(chatId);
      // An expired leaf of a third device holds up the addition. The device being added and this
      // one don't count.
      const sibling = leafRefresh.find(
        (leaf) => leaf.expired && leaf.deviceId !== deviceId && leaf.deviceId !== me.id,
      );
      if (sibling) {
        // Suspending makes a commit of its own, so the loop starts over from the new state. It
        // uses up one of the two attempts.
        if (await this.suspendExpiredSibling(chatId, sibling.deviceId)) continue;
        throw new Error(
          'Группа ждёт обновления ключей на другом доверенном устройстве. Откройте Nadri на нём: подготовка продолжится автоматически.',
        );
      }

      const rosters = await this.checkedRosters(chatId);
      const isTrusted = rosters.some(
        (roster) => roster.canRead && activeDevices(roster).some(({ id }) => id === deviceId),
      );
      // One of the overtaken codes: in reconcileMembership it leads to a fresh comparison, not to
      // an immediate failure.
      if (!isTrusted) throw new Error('SECURITY_REVOKED_DEVICE');
      const state = await this.requireGroupState(chatId);
      // Somebody else has added the device already, which is just as good. Checking before the
      // claim saves a key package.
      if (memberDevices(state).has(deviceId)) return;

      claimed ??= await this.#claimKeyPackage(chatId, deviceId, rosters);
      // No package means that another member added the device during the wait.
      if (!claimed) return;
      const offer = { membershipAction: 'add', targetDeviceId: deviceId, ...asOffer(claimed) } as const;
      try {
        await this.commit(chatId, offer, readableVersions(rosters), state);
        return;
      } catch (error) {
        // The first conflict leads to one more round with newly read rosters and state; the second
        // goes to the caller, as does any other error at once.
        if (!isConflict(error) || isLastAttempt) throw error;
      }
    }
  }

  async groupStatus(chatId: string): Promise<{ epoch: number; leafRefresh: LeafRefresh[] }> {
    return this.store.group_status({ chatId });
  }

  consumeKeyPackage(chatId: string, targetDeviceId: string): Promise<KeyPackage> {
    return this.request('POST', `${this.groupPath(chatId)}/key-packages/consume`, { targetDeviceId }, true);
  }

  /** Waits a moment for a device without keys; nothing is claimed when another member has added it meanwhile. */
  async #claimKeyPackage(
    chatId: string,
    deviceId: string,
    rosters: readonly ChatRoster[],
  ): Promise<KeyPackage | undefined> {
    try {
      return await this.consumeKeyPackage(chatId, deviceId);
    } catch (error) {
      // 404 is taken to mean that the device has no key package left; other failures are not
      // waited out.
      if (apiFailureStatus(error) !== 404) throw error;
    }
    // The polls watch for another member adding the device. They don't ask for a key package
    // again; that is left to a later call.
    for (let poll = 0; poll < KEY_PACKAGE_POLLS; poll++) {
      await pause(KEY_PACKAGE_POLL_MS);
      this.operationMetadata?.clear();
      if (memberDevices(await this.chatState(chatId)).has(deviceId)) {
        // Brings the local group up to the commit by which the other member added the device.
        await this.sync(chatId);
        return undefined;
      }
    }
    const own = rosters.find(({ userId }) => userId === this.userId);
    const isOwn = own?.devices.some(({ id }) => id === deviceId);
    // The message depends on whose device has to supply keys: one of this account's own or another
    // participant's.
    throw new Error(isOwn ? enrollmentOwnKeyWaiting : enrollmentKeyWaiting);
  }

  async removeMemberUnlocked(chatId: string, deviceId: string): Promise<void> {
    for (const isLastAttempt of [false, true]) {
      await this.sync(chatId);
      const rosters = await this.checkedRosters(chatId);
      // A removal needs a reason in the rosters: the device is revoked there, or its owner may no
      // longer read. A device that is in no roster at all has no such reason and is not removed.
      const isExplained = rosters.some(({ canRead, devices }) =>
        devices.some(({ id, status }) => id === deviceId && (status === 'revoked' || !canRead)),
      );
      if (!isExplained) throw new Error('SECURITY_REMOVAL_NOT_REQUIRED');
      const state = await this.requireGroupState(chatId);
      if (!memberDevices(state).has(deviceId)) return;
      const offer = { membershipAction: 'remove', targetDeviceId: deviceId } as const;
      try {
        await this.commit(chatId, offer, readableVersions(rosters), state);
        return;
      } catch (error) {
        if (!isConflict(error) || isLastAttempt) throw error;
      }
    }
  }

  /** Takes a device out whose keys have run out, as long as its owner keeps another one inside. */
  async suspendExpiredSibling(chatId: string, deviceId: string): Promise<boolean> {
    const state = await this.chatState(chatId);
    const expiry = state?.leafExpiries?.[deviceId];
    // Suspends only in groups with a policy, and only when the expiry is known and has passed. A
    // device that can join again is left alone, as its keys can be renewed by a refresh.
    if (
      !state ||
      !hasMembershipPolicy(state) ||
      state.joinableDeviceIds?.includes(deviceId) ||
      !Number.isFinite(expiry) ||
      expiry! > Date.now()
    ) {
      return false;
    }
    const rosters = await this.checkedRosters(chatId);
    const owner = rosters.find(
      (roster) => roster.canRead && activeDevices(roster).some(({ id }) => id === deviceId),
    );
    const members = memberDevices(state);
    // The owner's other device must be a member under its current key; one bound to an old key
    // does not count. Otherwise suspending could leave the owner without a usable place in the
    // group.
    const hasOther =
      owner &&
      activeDevices(owner).some(
        ({ id, credentialPublicKey }) =>
          id !== deviceId && members.has(id) && state.credentialBindings[id] === credentialPublicKey,
      );
    if (!hasOther) return false;
    const offer = { membershipAction: 'suspend', targetDeviceId: deviceId } as const;
    // Conflicts are not caught here: they reach the step that asked for the suspension.
    await this.commit(chatId, offer, readableVersions(rosters), state);
    return true;
  }

  /**
   * Changes the group and tells the service. `basis` is the state that the change was decided on; conflicts mean that
   * somebody else has changed the group first.
   */
  async commit(
    chatId: string,
    offer: CommitOffer,
    expectedRosterVersions: Record<string, number>,
    basis?: Pick<ChatCryptoState, 'epoch'>,
  ): Promise<void> {
    const local = await this.localCheckpoint(chatId);
    // The epoch of the decision, not simply the latest local one. If the change was decided at
    // epoch 7 and the group is now at 8, it must not be applied as though nothing had happened.
    const expectedEpoch = (basis ?? local).epoch;
    try {
      await this.store.prepare_commit({
        chatId,
        ...offer,
        expectedSequence: local.sequence,
        expectedEpoch,
        expectedRosterVersions,
        clientEventId: crypto.randomUUID(),
      });
    } catch (error) {
      // A failure at another epoch than expected counts as a lost race, which callers may try
      // again. At the same epoch the error is a real one and passes unchanged.
      if ((await this.localCheckpoint(chatId)).epoch !== expectedEpoch) throw new GroupMovedError();
      throw error;
    }
    await this.retryPendingCommit();
  }

  /** Delivers the account's pending commit, whatever its chat; fails when the service refuses it. */
  retryPendingCommit(): Promise<void> {
    // Ordered by account alone, because the store is asked for one pending commit whatever the
    // chat. A commit left over from another chat is delivered here as well.
    return runInOrder(this.coordination.commit, this.userId, () => this.retryPendingCommitUnlocked());
  }

  /** Whoever was first: what the commit was for is decided anew after catching up. */
  async deliverPendingCommit(): Promise<void> {
    try {
      await this.retryPendingCommit();
    } catch (error) {
      if (!isConflict(error)) throw error;
    }
  }

  async retryPendingCommitUnlocked(): Promise<void> {
    // Read again inside the turn: the call before may have delivered it already.
    const { pending } = await this.store.pending_commit();
    if (!pending) return;
    const { chatId, clientEventId } = pending;
    try {
      if (chatId !== this.selfChatId) await this.checkChatRosters(chatId);
      const accepted = await this.#postCommit(pending);
      // The welcome goes out before the acknowledgement. If posting it fails, the commit stays
      // pending, and the next retry comes through here again instead of leaving the new member
      // without a welcome.
      if (pending.welcome) {
        const { sequence, epoch } = accepted;
        const welcome = {
          recipientDeviceId: pending.targetDeviceId,
          epoch,
          sequence,
          bytes: pending.welcome,
        };
        await this.request('POST', `${this.groupPath(chatId)}/welcomes`, welcome, true);
      }
      await this.#acknowledgeCommit(pending, accepted);
    } catch (error) {
      if (!(await this.isChatLost(chatId, error))) throw error;
      // Only for a chat that is lost; after any other error the commit stays pending for a later
      // retry.
      await this.store.abort_commit({ chatId, clientEventId });
    }
  }

  async #postCommit(pending: OfferedCommit): Promise<AcceptedEvent> {
    const { chatId, clientEventId, bytes, expectedSequence, expectedEpoch, expectedRosterVersions } = pending;
    // The group of the account's own devices depends on one roster, so a single version is sent
    // instead of a map by user.
    const versions =
      chatId === this.selfChatId
        ? { expectedRosterVersion: expectedRosterVersions?.[this.userId] }
        : { expectedRosterVersions };
    const event = {
      kind: 'commit',
      membershipAction: pending.membershipAction,
      bytes,
      clientEventId,
      expectedSequence,
      expectedEpoch,
      targetDeviceId: pending.targetDeviceId,
      keyPackageId: pending.keyPackageId,
      refreshWelcomeId: pending.refreshWelcomeId,
      ...versions,
    };
    try {
      return await this.request('POST', `${this.groupPath(chatId)}/events`, event, true);
    } catch (error) {
      if (!isConflict(error)) throw error;
      assertEventNotRefused(error);
      // An earlier post may have been taken though its answer was lost.
      const own = await this.findOwnEvent(pending, 'commit');
      if (own) return own;
      // Another commit took the place. This one was made for an epoch that has passed, so it is
      // dropped before the conflict is reported, and the caller prepares a new one.
      await this.store.abort_commit({ chatId, clientEventId });
      throw error;
    }
  }

  /** The event as the service has taken it from this device. */
  async findOwnEvent(
    pending: Pick<OfferedCommit, 'chatId' | 'clientEventId' | 'bytes' | 'expectedSequence' | 'expectedEpoch'>,
    kind: CryptoEvent['kind'],
    reusedCode = 'SECURITY_MLS_EVENT_ID_REUSED',
  ): Promise<CryptoEvent | undefined> {
    const { chatId, clientEventId, bytes, expectedSequence, expectedEpoch } = pending;
    const me = await this.identity();
    const events = await this.groupEvents(chatId, expectedSequence);
    // The sender is compared too, as the event id alone does not show that this device posted it.
    const own = events.find(
      (event) => event.clientEventId === clientEventId && event.senderDeviceId === me.id,
    );
    // A commit is listed under the epoch it starts. Expected at sequence 10 and epoch 4, it must
    // be found at sequence 11 with epoch 5, while other kinds stay at epoch 4.
    const epoch = kind === 'commit' ? expectedEpoch + 1 : expectedEpoch;
    // The id matches but the content or place does not. Accepting this event would acknowledge
    // something this device did not prepare.
    if (
      own &&
      (own.kind !== kind ||
        own.bytes !== bytes ||
        own.sequence !== expectedSequence + 1 ||
        own.epoch !== epoch)
    ) {
      throw new Error(reusedCode);
    }
    return own;
  }

  async #acknowledgeCommit({ chatId, clientEventId }: OfferedCommit, accepted: AcceptedEvent): Promise<void> {
    const { sequence, epoch, createdAt } = accepted;
    try {
      await this.store.ack_commit({ chatId, clientEventId, sequence, epoch, createdAt });
    } catch (error) {
      if (!errorText(error).includes('Pending Commit mismatch')) throw error;
      const { pending } = await this.store.pending_commit();
      // A mismatch is harmless if the commit has been settled in the meantime: nothing is pending
      // any more, and the local sequence has reached the event.
      const isDone = !pending && (await this.localCheckpoint(chatId)).sequence >= sequence;
      if (!isDone) throw error;
    }
  }

  /**
   * Whether the account was refused because it has lost the chat for good. What is pending there must then be given up:
   * it would hold up every other chat of the account.
   */
  async isChatLost(chatId: string, error: unknown): Promise<boolean> {
    // Errors without a status become 0, which is not in the set, so a network failure never gives
    // up a commit. The account's own group can't be lost this way.
    if (chatId === this.selfChatId || !LOST_CHAT_STATUSES.has(apiFailureStatus(error) ?? 0)) return false;
    return this.hasLostChat(chatId);
  }

  async hasLostChat(chatId: string): Promise<boolean> {
    try {
      // Without a proof: a device that is refused must not be taken for a lost chat.
      const rosters = await this.requestUncached<ChatRoster[]>('GET', `${chatPath(chatId)}/rosters`);
      // Lost if the account is missing from the rosters or is listed without the right to read.
      return !rosters.some(({ userId, canRead }) => userId === this.userId && canRead);
    } catch (refusal) {
      // Any other failure proves nothing, and the chat counts as kept.
      return LOST_CHAT_STATUSES.has(apiFailureStatus(refusal) ?? 0);
    }
  }

  /**
   * Used by updateLeafUnlocked and maintainGroupMaterial. Overriding it changes how they catch up,
   * but not adding and removing, which call sync directly.
   */
  syncForUpdate(chatId: string): Promise<unknown> {
    return this.sync(chatId);
  }

  async rosterVersionsForUpdate(chatId: string): Promise<Record<string, number>> {
    return readableVersions(await this.chatRosters(chatId));
  }

  async updateLeafUnlocked(chatId: string): Promise<void> {
    const { pending } = await this.store.pending_commit();
    // An update of this chat that is still pending serves the purpose, so it is delivered instead
    // of making a second one. If it loses a race, the loop below prepares a new one.
    if (pending?.chatId === chatId && pending.membershipAction === 'update') {
      try {
        await this.retryPendingCommit();
        return;
      } catch (error) {
        if (!isConflict(error)) throw error;
      }
    }
    for (let attempt = 1; attempt <= MAX_CONFLICTS; attempt++) {
      await this.syncForUpdate(chatId);
      const { id } = await this.identity();
      const versions = await this.rosterVersionsForUpdate(chatId);
      try {
        // No basis is given, so the commit builds on the local epoch that the sync just before has
        // reached.
        await this.commit(chatId, { membershipAction: 'update', targetDeviceId: id }, versions);
        return;
      } catch (error) {
        if (!isConflict(error)) throw error;
        await pauseAfterConflict(attempt);
      }
    }
    throw new GroupMovedError();
  }

  /** Renews this device's keys in the group when they are due. */
  async routineUpdate(chatId: string): Promise<void> {
    const { groupId, rotationRequired } = await this.localCheckpoint(chatId);
    if (!groupId) return;
    const [{ leafRefresh }, me] = await Promise.all([this.groupStatus(chatId), this.identity()]);
    // Due when the local checkpoint asks for a rotation or the store lists this device's leaf for
    // refresh.
    const isDue = rotationRequired || leafRefresh.some(({ deviceId }) => deviceId === me.id);
    if (isDue || (await this.#hasOldCredential(chatId, me))) await this.updateLeaf(chatId);
  }

  /** So when the account was out of the chat while this device changed its key, and came back before anybody took it out. */
  async #hasOldCredential(chatId: string, { id, publicKey }: DeviceIdentity): Promise<boolean> {
    const state = await this.groupState(chatId);
    // A device that is not a member has no old credential to renew: it has to be added instead.
    return memberDevices(state).has(id) && state?.credentialBindings[id] !== publicKey;
  }

  /** Lets devices back in that have lost their place in the group. */
  async maintainGroupMaterial(chatId: string): Promise<void> {
    if (!(await this.localCheckpoint(chatId)).groupId) return;
    // Stays outside the turn taken below, because updateLeaf takes a turn in the same order
    // itself.
    await this.routineUpdate(chatId);
    await this.serializeMembershipMutation(chatId, async () => {
      await this.syncForUpdate(chatId);
      for (const { id, recipientDeviceId } of await this.welcomeRefreshes(chatId))
        await this.#refreshMember(chatId, id, recipientDeviceId);
    });
  }

  /** Members who wait for a fresh welcome. */
  welcomeRefreshes(chatId: string): Promise<{ id: string; recipientDeviceId: string }[]> {
    return this.request('GET', `${this.groupPath(chatId)}/welcome-refreshes`, undefined, true);
  }

  async #refreshMember(chatId: string, refreshWelcomeId: string, deviceId: string): Promise<void> {
    const rosters = await this.#groupRosters(chatId);
    const isActive = rosters.some(
      (roster) => roster.canRead && activeDevices(roster).some(({ id }) => id === deviceId),
    );
    // Passed over without an error, so that one revoked device does not keep the others from
    // getting their welcome.
    if (!isActive) return;
    const state = await this.groupState(chatId);
    // A device that is no longer a member can't be refreshed; letting it in again is the work of
    // addMember.
    if (state?.members && !memberDevices(state).has(deviceId)) return;
    const isChat = chatId !== this.selfChatId;
    const versions = readableVersions(rosters);
    // Other members' expired leaves are dealt with before the waiting device gets its refresh. The
    // recipient is named so that it is not suspended in this step.
    if (isChat) await this.#renewExpiredLeaves(chatId, deviceId, versions);

    let keyPackage: KeyPackage;
    try {
      keyPackage = await this.consumeKeyPackage(chatId, deviceId);
    } catch (error) {
      if (apiFailureStatus(error) !== 404) throw error;
      // No fresh keys and the old ones have run out: the device is suspended if its owner has
      // another one inside. Otherwise the error tells the user to open the app on it.
      if (isChat && (await this.suspendExpiredSibling(chatId, deviceId))) return;
      throw new Error(
        'Группа ждёт свежий ключ возвращающегося устройства. Откройте Nadri на нём: подключение продолжится автоматически.',
      );
    }
    const offer = { targetDeviceId: deviceId, refreshWelcomeId, ...asOffer(keyPackage) };
    await this.#commitRefresh(chatId, offer, versions);
  }

  async #groupRosters(chatId: string): Promise<ChatRoster[]> {
    if (chatId !== this.selfChatId) return this.checkedRosters(chatId);
    // The account's own roster has no canRead flag of its own here; setting it lets the same
    // checks work for both kinds of group.
    return [{ ...(await this.checkedOwnRoster()), canRead: true }];
  }

  async #renewExpiredLeaves(
    chatId: string,
    recipient: string,
    versions: Record<string, number>,
  ): Promise<void> {
    const me = await this.identity();
    const { leafRefresh } = await this.groupStatus(chatId);
    for (const { deviceId, expired } of leafRefresh) {
      if (!expired || deviceId === me.id || deviceId === recipient) continue;
      // Read again for each leaf, since the refresh or suspension before it has changed the group.
      const state = await this.requireGroupState(chatId);
      // A joinable device gets a refresh with a new key package, without naming a welcome request.
      // One that is not joinable can only be suspended, and if that is refused too, the whole
      // refresh waits.
      if (state.joinableDeviceIds?.includes(deviceId)) {
        const keyPackage = await this.consumeKeyPackage(chatId, deviceId);
        await this.#commitRefresh(chatId, { targetDeviceId: deviceId, ...asOffer(keyPackage) }, versions);
      } else if (!(await this.suspendExpiredSibling(chatId, deviceId))) {
        throw new Error(
          'Группа ждёт обновления ключей на другом доверенном устройстве. Подключение продолжится автоматически; история сохранена.',
        );
      }
    }
  }

  async #commitRefresh(
    chatId: string,
    offer: Omit<CommitOffer, 'membershipAction'>,
    versions: Record<string, number>,
  ): Promise<void> {
    // Without a basis the local epoch is used, so several refreshes in a row each build on the one
    // before.
    await this.commit(chatId, { membershipAction: 'refresh', ...offer }, versions);
  }
}

/**
 * Renames the parts to what the store expects: the bytes become keyPackage and the id becomes
 * keyPackageId.
 */
const asOffer = ({ id, bytes }: KeyPackage) => ({ keyPackage: bytes, keyPackageId: id });
