import { type ContactPin, contactPinSnapshot } from '@nadri/shared/e2ee/contact-trust';
import { startCryptoTimer, withCryptoTiming } from '@nadri/shared/e2ee/crypto-diagnostics';
import {
  ChatWaitingError,
  draftsWaiting,
  ownGroupRekeyWaiting,
  ownGroupWaiting,
} from '@nadri/shared/e2ee/enrollment-error';
import type { ApplicationPayload } from '@nadri/shared/e2ee/history-types';
import type { DeviceRoster } from '@nadri/shared/e2ee/roster-trust';
import { isPlainRecord } from '@nadri/shared/values';
import type { DraftServerState, DraftValue } from '../../content/draft-value';
import {
  activeDevices,
  type ChatCryptoState,
  type CryptoEvent,
  type CryptoWelcome,
  memberDevices,
  ownGroupDevices,
} from '../chat-records';
import type { DeviceLink } from '../device-link';
import { joinFlight } from '../queues';
import { apiFailureStatus } from '../transport-errors';
import type { CommitOffer } from './commits';
import { isConflict } from './conflicts';
import type { GroupLog } from './group-log';
import { type GroupFollower, type KeyPackage, Membership } from './membership';
import { contactSyncConflict } from './self-delivery';
import { reconnectingText } from './welcomes';

/** A chat's draft as the service keeps it: encrypted for the account's own devices. */
export interface DraftRow extends Omit<DraftServerState, 'value'> {
  value: EncryptedDraft | null;
}

export interface EncryptedDraft {
  format: string;
  selfGroupId: string;
  epoch: number;
  senderDeviceId: string;
  clientEventId: string;
  mlsBytes: string;
}

/** Awaited between the steps of a synchronisation, so that it can give way to what the user does. */
export type Pause = () => Promise<void> | void;

const noPause: Pause = () => {};

const MAX_MEMBERSHIP_PASSES = 32;
const UPDATE_TRIES = 8;

/** A device that can't be let in yet gets the drafts once it is. */
const bindingsMatch = (roster: DeviceRoster, state: ChatCryptoState) =>
  activeDevices(roster).every(
    ({ id, credentialPublicKey }) =>
      !memberDevices(state).has(id) || state.credentialBindings[id] === credentialPublicKey,
  );

/** The group of the account's own devices, which carries its drafts and the contacts it has verified. */
export class SelfGroup implements GroupFollower {
  readonly membership: Membership;

  constructor(
    private readonly link: DeviceLink,
    private readonly log: GroupLog,
  ) {
    const { groups, rosters, policy, commits } = log;
    this.membership = new Membership(link, groups, rosters, policy, commits, this);
  }

  get chatId(): string {
    return this.log.groups.selfChatId;
  }

  async catchUp(): Promise<void> {
    await this.deliverPending();
    await this.applyEvents(await this.roster());
  }

  async rosterVersions(): Promise<Record<string, number>> {
    return { [this.link.userId]: (await this.roster()).version };
  }

  roster(): Promise<DeviceRoster> {
    return this.log.rosters.checkedOwnRoster();
  }

  private state(): Promise<ChatCryptoState> {
    return this.log.groups.requireGroupState(this.chatId);
  }

  private serialize<T>(step: () => Promise<T>): Promise<T> {
    return this.membership.serializeMembershipMutation(this.chatId, step);
  }

  /** Brings the group in line with the account's devices and shows them drafts and verified contacts again. */
  syncSelf(pause: Pause = noPause): Promise<void> {
    return joinFlight(
      this.link.coordination.selfSyncFlights,
      `${this.link.baseUrl}:${this.link.userId}`,
      (close) => {
        const ids = { chatId: this.chatId };
        const finishQueueing = startCryptoTimer('self.sync.queue', ids);
        return this.serialize(() => {
          close();
          finishQueueing();
          return withCryptoTiming('self.sync.work', ids, () => this.syncSelfUnlocked(pause));
        });
      },
    );
  }

  private async syncSelfUnlocked(pause: Pause): Promise<void> {
    await this.log.rosters.registerFirstDevice();
    await pause();
    await this.ensureKeyPackage();
    await pause();
    const roster = await this.roster();
    await this.joinSelfWelcomes(roster);
    await pause();
    const state = (await this.log.groups.groupState(this.chatId)) ?? (await this.createGroup());
    const { groupId } = await this.log.groups.localCheckpoint(this.chatId);
    if (groupId !== state.groupId) {
      const { id } = await this.link.identity();
      if (memberDevices(state).has(id))
        await this.log.welcomes.askForLostWelcome(this.chatId, state.sequence);
      throw groupId ? new Error('SECURITY_SELF_GROUP_MISMATCH') : new ChatWaitingError(draftsWaiting);
    }
    await this.deliverPending();
    await this.applyEvents(roster, pause);

    const withoutKeys = new Set<string>();
    for (let pass = 0; pass < MAX_MEMBERSHIP_PASSES; pass++) {
      await pause();
      if (await this.convergeOnce(pause, withoutKeys)) return;
      // Another device may have been first.
      this.link.forgetAnswers();
    }
    throw new Error('Self group membership did not converge');
  }

  private async createGroup(): Promise<ChatCryptoState> {
    const chatId = this.chatId;
    // The store founds no group while anything else of the account is under way.
    await this.deliverPending();
    const { id: identity } = await this.link.identity();
    return this.link.inOneTab('self-group', async () => {
      // Another tab may have founded it meanwhile, and one wrong answer must not end a group that is in use.
      this.link.forgetAnswers();
      const state = await this.log.groups.groupState(chatId);
      if (state) return state;
      // Never one that is known: since then, this computer may have been set back, and its keys have encrypted something else.
      const { groupId: replacedGroupId } = await this.log.groups.localCheckpoint(chatId);
      const { groupId } = await this.link.store.create_group({ chatId, identity, replacedGroupId });
      return this.link.signedRequest('POST', '/crypto/self/state', { groupId });
    });
  }

  /** While anything is on its way, the store makes no keys: what a chat has left there is set aside first. */
  async ensureKeyPackage(): Promise<void> {
    await this.deliverPending().catch(() => {});
    await this.log.keyPackages.ensureKeyPackage();
  }

  private async deliverPending(): Promise<void> {
    await this.log.commits.deliverPendingCommit(this.chatId);
    await this.log.delivery.retryPendingSend(this.chatId);
  }

  /** One change of the group at a time; true once there is nothing left to change. */
  private async convergeOnce(pause: Pause, withoutKeys: Set<string>): Promise<boolean> {
    const roster = await this.roster();
    const state = await this.state();
    const me = await this.link.identity();
    const members = memberDevices(state);
    const active = activeDevices(roster).map(({ id }) => id);
    const extra = [...members].find((id) => !active.includes(id));
    const missing = active.find((id) => !members.has(id) && !withoutKeys.has(id));

    if (!extra && !missing) {
      if (await this.log.policy.hasOutsiders(this.chatId)) {
        // Another device has just taken it out, or the service only says so: then nothing more is written here.
        await this.applyEvents(roster, pause);
        return false;
      }
      if (state.rekeyRequired) throw new ChatWaitingError(ownGroupRekeyWaiting);
      if (!bindingsMatch(roster, state)) throw new ChatWaitingError(ownGroupWaiting);
      const { rotationRequired } = await this.log.groups.localCheckpoint(this.chatId);
      const { leafRefresh } = await this.log.groups.groupStatus(this.chatId);
      if (rotationRequired || leafRefresh.some(({ deviceId }) => deviceId === me.id)) {
        await this.tryCommit(roster, state, { membershipAction: 'update', targetDeviceId: me.id });
        await this.applyEvents(roster, pause);
        return false;
      }
      await this.republish(state);
      await pause();
      await this.republishContacts(state.groupId, state.epoch);
      return true;
    }
    if (!members.has(me.id)) throw new ChatWaitingError(draftsWaiting);
    if (extra) {
      await this.tryCommit(roster, state, { membershipAction: 'remove', targetDeviceId: extra });
    } else {
      const keyPackage = await this.claimKeyPackage(missing!);
      if (!keyPackage) {
        withoutKeys.add(missing!);
        return false;
      }
      const { id, bytes } = keyPackage;
      const offer = { targetDeviceId: missing!, keyPackage: bytes, keyPackageId: id };
      await this.tryCommit(roster, state, { membershipAction: 'add', ...offer });
    }
    await this.applyEvents(roster, pause);
    return false;
  }

  /** Undefined for a device that has not been opened since it was accepted, or not for long. */
  private async claimKeyPackage(deviceId: string): Promise<KeyPackage | undefined> {
    try {
      return await this.membership.consumeKeyPackage(this.chatId, deviceId);
    } catch (error) {
      if (apiFailureStatus(error) !== 404) throw error;
      return undefined;
    }
  }

  /** Returns whether the service has accepted the commit. */
  private async tryCommit(
    roster: DeviceRoster,
    state: ChatCryptoState,
    offer: CommitOffer,
  ): Promise<boolean> {
    try {
      await this.log.commits.commit(this.chatId, offer, { [this.link.userId]: roster.version }, state);
      return true;
    } catch (error) {
      if (isConflict(error)) return false;
      throw error;
    }
  }

  private async joinSelfWelcomes(roster: DeviceRoster): Promise<void> {
    const welcomes = await this.link.signedRequest<CryptoWelcome[]>('GET', '/crypto/self/welcomes');
    if (!welcomes.length) return;
    const allowed = ownGroupDevices(roster);
    for (const welcome of welcomes.sort((first, second) => second.sequence - first.sequence)) {
      if (await this.log.welcomes.isNew(this.chatId, welcome)) {
        if (welcome.refreshRequestedAt) throw new ChatWaitingError(reconnectingText);
        await this.log.welcomes.joinWelcome(this.chatId, welcome, allowed);
      }
      await this.link.signedRequest('POST', `/crypto/self/welcomes/${welcome.id}/ack`, {});
    }
    await this.log.keyPackages.replenishKeyPackages();
  }

  /** For a device that is about to change its credential and must be able to say so in the group. */
  joinForCredentialUpdate(): Promise<void> {
    return this.serialize(async () => this.joinSelfWelcomes(await this.roster()));
  }

  private async applyEvents(roster: DeviceRoster, pause: Pause = noPause): Promise<void> {
    const chatId = this.chatId;
    const me = await this.link.identity();
    let cursor = (await this.log.groups.localCheckpoint(chatId)).sequence;
    for (;;) {
      await pause();
      const page = await this.log.groups.groupEvents(chatId, cursor);
      if (!page.length) return;
      for (const event of page) {
        try {
          if (event.sequence !== cursor + 1) throw new Error('SECURITY_SELF_EVENT_GAP');
          await this.applyEvent(event, roster, me.id);
          cursor = event.sequence;
        } catch (error) {
          // Another tab of the browser may have sent it or read it first.
          await this.deliverPending();
          const { sequence } = await this.log.groups.localCheckpoint(chatId);
          if (sequence <= cursor) await this.log.welcomes.refuseEvent(chatId, error);
          cursor = sequence;
          break;
        }
      }
    }
  }

  private async applyEvent(event: CryptoEvent, roster: DeviceRoster, ownId: string): Promise<void> {
    const chatId = this.chatId;
    const allowedMembers = ownGroupDevices(roster);
    const { sequence, epoch, bytes, senderDeviceId, clientEventId } = event;
    if (!Object.hasOwn(allowedMembers, senderDeviceId)) throw new Error('SECURITY_SELF_EVENT_GAP');
    if (senderDeviceId === ownId) {
      await this.link.store.pass_dropped_send({ chatId, clientEventId, sequence, epoch });
      return;
    }
    const position = { sequence, expectedEpoch: epoch, expectedSenderDeviceId: senderDeviceId };
    if (event.kind === 'commit') {
      await this.link.store.apply_commit({ chatId, commit: bytes, allowedMembers, ...position });
    } else {
      const isSenderRevoked = !activeDevices(roster).some(({ id }) => id === senderDeviceId);
      const content = { bytes, expectedClientEventId: clientEventId, skipInvalid: true, isSenderRevoked };
      await this.link.store.receive({ chatId, ...content, ...position });
    }
  }

  /** Renews the group's keys when they are due, so that the next message is safe to write. */
  private async rotateBeforeSelfApplication(): Promise<void> {
    const ownRoster = await this.roster();
    if (!bindingsMatch(ownRoster, await this.state())) {
      throw new ChatWaitingError(ownGroupWaiting);
    }
    // Since the group was brought in line, a welcome may have replaced it.
    if (await this.log.policy.hasOutsiders(this.chatId)) throw new ChatWaitingError(ownGroupRekeyWaiting);
    if (!(await this.log.groups.localCheckpoint(this.chatId)).rotationRequired) return;
    const { id } = await this.link.identity();
    for (let attempt = 0; attempt < UPDATE_TRIES; attempt++) {
      const roster = await this.roster();
      await this.applyEvents(roster);
      const state = await this.usableState();
      if (await this.tryCommit(roster, state, { membershipAction: 'update', targetDeviceId: id })) return;
    }
    throw new Error('Self Update concurrency retry exhausted');
  }

  private async usableState(): Promise<ChatCryptoState> {
    const state = await this.state();
    if (state.rekeyRequired) throw new ChatWaitingError(ownGroupRekeyWaiting);
    return state;
  }

  /** These payloads carry no message id of their own. */
  private async publish(messageId: string, payload: Record<string, unknown>): Promise<void> {
    await this.log.delivery.prepareAndDeliver(
      this.chatId,
      payload as unknown as ApplicationPayload,
      messageId,
    );
  }

  // Verified contacts

  publishContactPins(pins: Record<string, ContactPin>): Promise<void> {
    return this.serialize(() => this.publishContactsUnlocked(pins));
  }

  private async republishContacts(groupId: string, epoch: number): Promise<void> {
    const { pins, published } = await this.link.store.contact_pins();
    if (!Object.keys(pins).length) return;
    const isCurrent =
      published?.groupId === groupId &&
      published.epoch === epoch &&
      published.pins === contactPinSnapshot(pins);
    if (!isCurrent) await this.publishContactsUnlocked(pins);
  }

  private async publishContactsUnlocked(pins: Record<string, ContactPin>): Promise<void> {
    await this.rotateBeforeSelfApplication();
    const state = await this.usableState();
    if ((await this.log.groups.localCheckpoint(this.chatId)).sequence !== state.sequence) {
      throw new Error(contactSyncConflict);
    }
    const clientEventId = crypto.randomUUID();
    await this.publish(clientEventId, {
      kind: 'contact-trust',
      contentVersion: 1,
      userId: this.link.userId,
      selfGroupId: state.groupId,
      epoch: state.epoch,
      clientEventId,
      pins,
    });
  }

  // Drafts

  /** Drafts written before a device came are encrypted again, so that it can read them. */
  private async republish({ groupId, epoch }: ChatCryptoState): Promise<void> {
    const rows = await this.link.request<DraftRow[]>('GET', '/crypto/self/drafts');
    for (const { chatId, revision, value } of rows) {
      const isReadable = value?.selfGroupId === groupId && value.epoch >= epoch;
      if (!value || isReadable) continue;
      const { saved } = await this.link.store.get_draft_payload({ chatId });
      if (saved?.clientEventId !== value.clientEventId || !isPlainRecord(saved.payload['value'])) continue;
      await this.rotateBeforeSelfApplication();
      try {
        await this.publishDraft(chatId, revision, crypto.randomUUID(), saved.payload.value);
      } catch (error) {
        // With nothing left on its way, only this draft's chat has failed: it is tried again the next time.
        if (await this.log.delivery.pendingSend(this.chatId)) throw error;
      }
    }
  }

  /** The returned row names another mutation when another device has written first. */
  private async writePrepared(
    chatId: string,
    baseRevision: number,
    mutationId: string,
    value: unknown,
  ): Promise<DraftRow> {
    await this.rotateBeforeSelfApplication();
    await this.publishDraft(chatId, baseRevision, mutationId, value);
    return this.draftRow(chatId);
  }

  private async publishDraft(
    chatId: string,
    baseRevision: number,
    mutationId: string,
    value: unknown,
  ): Promise<void> {
    const state = await this.usableState();
    await this.publish(mutationId, {
      kind: 'draft',
      contentVersion: 1,
      userId: this.link.userId,
      chatId,
      baseRevision,
      mutationId,
      clientEventId: crypto.randomUUID(),
      selfGroupId: state.groupId,
      value,
    });
  }

  private draftRow(chatId: string): Promise<DraftRow> {
    return this.link.request('GET', `/chats/${chatId}/draft`);
  }

  /** Without a value the draft is cleared, which needs no encryption; the service's own response is then returned. */
  async write(
    chatId: string,
    baseRevision: number,
    mutationId: string,
    value: DraftValue | null,
    pause: Pause = noPause,
  ): Promise<DraftRow | { accepted: boolean; state: DraftRow }> {
    await this.syncSelf(pause);
    await pause();
    if (value) return this.serialize(() => this.writePrepared(chatId, baseRevision, mutationId, value));
    return this.link.signedRequest('PUT', `/chats/${chatId}/draft`, {
      baseRevision,
      mutationId,
      value: null,
    });
  }

  /** Catches up with the group only for a draft that this device has not received yet. */
  async read(chatId: string, pause: Pause = noPause): Promise<{ state: DraftRow; value: DraftValue | null }> {
    const known = await this.draftRow(chatId);
    if (!known.value) return { state: known, value: null };
    const received = await this.receivedDraft(chatId, known);
    if (received) return { state: known, value: received.value };
    await this.syncSelf(pause);
    await pause();
    const state = await this.draftRow(chatId);
    if (!state.value) return { state, value: null };
    const draft = await this.receivedDraft(chatId, state);
    if (draft) return { state, value: draft.value };
    const { groupId } = await this.log.groups.localCheckpoint(this.chatId);
    // A restore has replaced the group that it was written for: nobody can read it any more.
    if (state.value.selfGroupId !== groupId) return { state, value: null };
    throw new Error('Черновик пока недоступен на этом устройстве.');
  }

  private async receivedDraft(
    chatId: string,
    { value, revision, mutationId }: DraftRow,
  ): Promise<{ value: DraftValue | null } | undefined> {
    const { saved } = await this.link.store.get_draft_payload({ chatId });
    const payload = saved?.payload;
    const clientEventId = value?.clientEventId;
    const isThis =
      saved?.clientEventId === clientEventId &&
      payload?.kind === 'draft' &&
      payload['userId'] === this.link.userId &&
      payload.chatId === chatId &&
      payload['baseRevision'] === revision - 1 &&
      payload['mutationId'] === mutationId &&
      payload.clientEventId === clientEventId;
    return isThis ? { value: payload['value'] as DraftValue | null } : undefined;
  }
}
