import type { ContactView, SafetyNumber } from '@nadri/shared/e2ee/contact-trust';
import { verify25519 } from '@nadri/shared/e2ee/curve25519-compat';
import { recoveryDeviceCertificateText } from '@nadri/shared/e2ee/deferred-history';
import { unb64, utf8 } from '@nadri/shared/e2ee/encoding';
import { ChatWaitingError, enrollmentParticipantWaiting } from '@nadri/shared/e2ee/enrollment-error';
import {
  type DeviceRoster,
  type RosterDevice,
  type RosterEvent,
  rosterEventHash,
  rosterEventText,
  rosterLeafCredentials,
} from '@nadri/shared/e2ee/roster-trust';
import type { AllowedDevices, ContactObservation } from '@nadri/shared/e2ee/store/store-operations';
import {
  activeDevices,
  type ChatRoster,
  chatPath,
  devicesSince,
  lastReset,
  otherReaders,
  ownGroupDevices,
} from '../chat-records';
import type { DeviceIdentity, DeviceLink } from '../device-link';
import { shareRun } from '../queues';
import { apiFailureStatus, errorText, isCryptoNetworkError } from '../transport-errors';
import { identityChanged, resetAdmissionRequired } from './conflicts';
import type { Groups } from './groups';
import type { GroupResetContext, ResetAdmissions } from './reset-admissions';

/** How far a participant's identity is to be trusted. */
export interface ContactState extends ContactView, Partial<SafetyNumber> {
  /** Members of the chat decide on resets. */
  groupScoped: boolean;
  groupAdmitted: boolean;
  canSponsor: boolean;
  /** The participant's last reset has no admission yet, or none that this device can believe. */
  resetPending: boolean;
}

/** Who may be in a group. */
export interface GroupDevices extends Pick<GroupResetContext, 'outside' | 'unsponsored'> {
  rosters: ChatRoster[];
  /**
   * The credential keys that each device may carry there, also those that are still to be taken out, and those of accounts
   * that were reset: its members have let them in.
   */
  allowed: AllowedDevices;
  /** Of participants whose reset this device can't believe yet: nothing goes out to them, nothing of theirs is shown. */
  undecided: ReadonlySet<string>;
}

/** Screens recognise this text. */
const approvalRequired = 'Trusted device approval required';

const ROSTER_READS = 3;
const CONTRADICTION = /SECURITY_ROSTER_(?:ROLLBACK|FORK)/;
const OTHER_IDENTITY = 'SECURITY_IDENTITY_CHANGED_OR_ROLLBACK';

/** The service has said something else of the account before. */
class RosterContradiction extends Error {
  constructor(
    message: string,
    readonly roster: DeviceRoster,
  ) {
    super(message);
  }
}

/** Registers this device and judges the devices and identities of a chat's participants. */
export class Rosters {
  constructor(
    private readonly link: DeviceLink,
    private readonly groups: Groups,
    private readonly admissions: ResetAdmissions,
  ) {}

  /** Makes sure that this device is trusted by its account; registers it when it is the account's first. */
  registerFirstDevice(): Promise<DeviceIdentity> {
    return shareRun(this.link.coordination.registration, `${this.link.baseUrl}:${this.link.userId}`, () =>
      this.withCurrentRosters(() => this.registerFirstDeviceUnlocked()),
    );
  }

  private async registerFirstDeviceUnlocked(): Promise<DeviceIdentity> {
    const identity = await this.link.identity();
    const { pending: transfer, restored } = await this.link.store.transfer_pending();
    if (transfer && !restored) throw new Error('Trusted device transfer confirmation required');

    let roster = await this.ownRoster();
    if (roster.version === 0) {
      await this.postGenesis(identity);
      roster = await this.ownRoster();
    }
    const own = activeDevices(roster).find(({ id }) => id === identity.id);
    if (!own) throw new Error(approvalRequired);

    const { pending: bootstrap } = await this.link.store.bootstrap_status();
    if (bootstrap) {
      const [genesis] = roster.events;
      const listed = roster.devices.find(({ id }) => id === bootstrap.deviceId);
      const isOwn =
        genesis?.targetDeviceId === bootstrap.deviceId &&
        genesis.eventHash === bootstrap.eventHash &&
        listed?.credentialPublicKey === bootstrap.publicKey;
      // The store accepts only the beginning that it knew before.
      if (!isOwn) await this.link.store.bootstrap_confirm({ eventHash: String(genesis?.eventHash) });
    }
    await this.checkRoster(roster);
    if (bootstrap) await this.link.store.bootstrap_confirm({ eventHash: bootstrap.eventHash });
    await this.publishHistoryKey(identity, own);
    this.link.coordination.confirmedDevices.add(identity.id);
    return identity;
  }

  /** Lets others seal backups and earlier history for this device, unless its entry in the roster does so already. */
  async publishHistoryKey(
    { id, publicKey: credential }: DeviceIdentity,
    listed: RosterDevice | undefined,
  ): Promise<void> {
    const { publicKey } = await this.link.store.recovery_device_key({ deviceId: id });
    const text = recoveryDeviceCertificateText(this.link.userId, id, publicKey);
    const published = listed?.deferredHistoryKey;
    const isCurrent =
      published?.publicKey === publicKey &&
      (await verify25519(unb64(credential), unb64(published.signature), utf8(text)));
    if (isCurrent) return;
    const signature = await this.link.sign(text);
    await this.link.signedRequest('PUT', '/crypto/recovery/device-key', { publicKey, signature });
  }

  private async postGenesis({ id, publicKey }: DeviceIdentity): Promise<void> {
    const text = rosterEventText(this.link.userId, 1, 'add', id, publicKey, 'genesis');
    const selfSignature = await this.link.sign(text);
    const eventHash = await rosterEventHash(text, selfSignature);
    await this.link.store.bootstrap_bind({ deviceId: id, publicKey, eventHash });
    const body = { id, publicKey, version: 1, previousHash: 'genesis', selfSignature };
    try {
      await this.link.request('POST', '/crypto/devices', body);
    } catch (error) {
      if (!isCryptoNetworkError(error) && apiFailureStatus(error) !== 409) throw error;
      // The response may have been lost after the service had accepted this very event.
      const roster = await this.ownRoster();
      const { pending } = await this.link.store.bootstrap_status();
      const isOwn =
        pending?.eventHash !== undefined &&
        pending.eventHash === roster.events[0]?.eventHash &&
        activeDevices(roster).some((device) => device.id === id && device.credentialPublicKey === publicKey);
      if (!isOwn) throw error;
    }
  }

  /** Returns the ids of the active devices. */
  async checkRoster(roster: DeviceRoster): Promise<string[]> {
    await this.observe(roster);
    return activeDevices(roster).map(({ id }) => id);
  }

  private async observe(roster: DeviceRoster): Promise<ContactObservation> {
    try {
      return await this.link.store.contact_observe({ roster });
    } catch (error) {
      const isEmpty = roster.version === 0 && !roster.events.length && !roster.devices.length;
      if (isEmpty && errorText(error).includes('SECURITY_ROSTER_GAP')) {
        const view = await this.contactView(roster.userId);
        if (!view.currentFingerprint && !view.previousFingerprint)
          throw new ChatWaitingError(enrollmentParticipantWaiting);
      }
      const text = errorText(error);
      const isOther = roster.userId !== this.link.userId && text.includes(OTHER_IDENTITY);
      throw isOther || CONTRADICTION.test(text) ? new RosterContradiction(text, roster) : error;
    }
  }

  /**
   * In one step of the store: a channel may have hundreds of participants, who are all looked at before each message. As long as
   * the service says that they are unchanged, the store need not get them again.
   */
  private async observeAll(rosters: readonly ChatRoster[]): Promise<ContactObservation[]> {
    const { store, coordination } = this.link;
    const earlier = coordination.observations.get(rosters);
    if (earlier && (await store.contact_observe_mark()).mark === earlier.mark) {
      for (const one of earlier.all) this.link.markContact(one);
      return earlier.all;
    }
    const { observed, mark } = await store.contact_observe_all({ rosters });
    const all: ContactObservation[] = [];
    for (const [index, roster] of rosters.entries())
      all.push(observed[index] ?? (await this.observe(roster)));
    if (!observed.includes(null)) coordination.observations.set(rosters, { mark, all });
    this.link.keepChecked(rosters);
    return all;
  }

  /** As the service sends it; not yet verified. */
  async ownRoster(): Promise<DeviceRoster> {
    const { coordination, userId } = this.link;
    const roster = await this.link.request<Omit<DeviceRoster, 'userId'>>('GET', '/crypto/devices');
    const deviceIds = activeDevices(roster).map(({ id }) => id);
    coordination.ownDeviceIds.set(userId, deviceIds);
    return { ...roster, userId };
  }

  /** Only the account's own devices can do something for one that is not confirmed. */
  async assertTrusted({ id }: DeviceIdentity): Promise<void> {
    const isTrusted = activeDevices(await this.ownRoster()).some((device) => device.id === id);
    if (!isTrusted) throw new Error(approvalRequired);
  }

  /** Whether this device was in the account before, and is to be let in anew. */
  async isRevoked(): Promise<boolean> {
    const { id } = await this.link.identity();
    const roster = await this.ownRoster().catch(() => undefined);
    const listed = roster?.devices.find((device) => device.id === id);
    // It has another id once it has asked for that, and the service may not answer: what only came with the history tells, too.
    return listed ? listed.status === 'revoked' : (await this.link.store.recovery_status()).configured;
  }

  checkedOwnRoster(): Promise<DeviceRoster> {
    return this.withCurrentRosters(async () => {
      const roster = await this.ownRoster();
      await this.checkRoster(roster);
      return roster;
    });
  }

  contactView(targetUserId: string): Promise<ContactView & Partial<SafetyNumber>> {
    return this.link.store.contact_view({ targetUserId });
  }

  /** Refuses a message for this person in any other chat. From then on the chat is with them alone, whatever the service says. */
  async keepForPartner(chatId: string, partnerId: string): Promise<void> {
    const { partners } = await this.link.store.chat_partners({ told: { [chatId]: null } });
    try {
      if (!partners[chatId]) await this.assertNobodyElse(chatId, partnerId);
      await this.link.store.note_partner({ chatId, partnerId, isChosen: true });
    } catch (error) {
      throw errorText(error).includes('SECURITY_CHAT_ROSTER') ? new Error('SECURITY_CHAT_PARTNER') : error;
    }
  }

  /** Refuses a group, a channel and the chat of anybody else. */
  async assertNobodyElse(chatId: string, partnerId: string): Promise<void> {
    const known = [this.link.userId, partnerId];
    const { type, participants: listed = [] } = await this.chat(chatId);
    // Whoever has no device yet is in no roster.
    const isOther = type !== 'direct' || listed.some(({ userId }) => !known.includes(userId));
    if (isOther) throw new Error('SECURITY_CHAT_ROSTER');
    const hasGroup = !!(await this.groups.localCheckpoint(chatId)).groupId;
    const participants = await this.withCurrentRosters(async () => {
      const rosters = await this.chatRosters(chatId, partnerId);
      if (hasGroup) for (const roster of rosters) await this.checkRoster(roster);
      return rosters;
    });
    if (!hasGroup) return;
    // The service can hide the members of a group.
    const devices = new Set(participants.flatMap((roster) => roster.devices.map(({ id }) => id)));
    const members = await this.groups.committedMembers(chatId);
    if (members.some(({ deviceId }) => !devices.has(deviceId))) throw new Error('SECURITY_CHAT_ROSTER');
  }

  /** Besides the other readers with rosters, there may be some who have never had a device. */
  async hasOtherParticipants(chatId: string, others: readonly ChatRoster[]): Promise<boolean> {
    if (others.length) return true;
    const { participants = [] } = await this.chat(chatId);
    return participants.some(({ userId }) => userId !== this.link.userId);
  }

  private async chat(
    chatId: string,
  ): Promise<{ type: string; participants?: readonly { userId: string }[] }> {
    return (await this.link.request('GET', `/chats/${chatId}`))['chat'];
  }

  /** `chosenId` is for whom the user is writing: that counts more than whom the service has named. */
  async chatRosters(chatId: string, chosenId?: string): Promise<ChatRoster[]> {
    // The service names the chats of welcomes and backups: others must not get into the group of the own devices that way.
    if (chatId === this.groups.selfChatId) throw new Error('SECURITY_CHAT_ROSTER');
    const rosters = await this.link.request<ChatRoster[]>('GET', `${chatPath(chatId)}/rosters`);
    const others = rosters.map(({ userId }) => userId).filter((userId) => userId !== this.link.userId);
    const partnerId = chosenId ?? (await this.link.partnerOf(chatId, others));
    if (!partnerId) return rosters;
    const known = [this.link.userId, partnerId];
    // Its devices would be let in, and nothing on the screen would show that somebody else reads or writes there.
    if (rosters.some(({ userId }) => !known.includes(userId))) throw new Error('SECURITY_CHAT_ROSTER');
    // Nobody leaves a chat of two: a changed identity can't be made harmless by saying that it reads no more.
    return rosters.every(({ canRead }) => canRead)
      ? rosters
      : rosters.map((roster) => ({ ...roster, canRead: true }));
  }

  /**
   * For a step that reads rosters and verifies them. While it does, another operation may see newer ones, and what was
   * read looks like an old record played back. If the service stays with it, the store refuses it or leaves it to the user.
   */
  async withCurrentRosters<T>(step: () => Promise<T>): Promise<T> {
    const settled = new Set<string>();
    for (let reads = 1; ; ) {
      try {
        return await step();
      } catch (error) {
        const { roster } = error instanceof RosterContradiction ? error : {};
        if (!roster && !CONTRADICTION.test(errorText(error))) throw error;
        if (reads < ROSTER_READS) {
          reads++;
          this.link.forgetAnswers();
        } else {
          if (!roster || settled.has(roster.userId)) throw error;
          settled.add(roster.userId);
          await this.link.store.contact_observe({ roster, isCurrent: true });
        }
      }
    }
  }

  /** The rosters of a chat, each of them verified. */
  checkedRosters(chatId: string): Promise<ChatRoster[]> {
    return this.withCurrentRosters(async () => {
      const rosters = await this.chatRosters(chatId);
      await this.observeAll(rosters);
      return rosters;
    });
  }

  /**
   * The only judgement on who may be in a group. It follows from what the accounts have signed and what this device
   * remembers: the service decides no more than who takes part in a chat of several.
   */
  groupDevices(chatId: string): Promise<GroupDevices> {
    return this.withCurrentRosters(async () => {
      if (chatId !== this.groups.selfChatId) return this.chatDevices(chatId, await this.chatRosters(chatId));
      const own = { ...(await this.checkedOwnRoster()), canRead: true };
      const nobody = new Set<string>();
      const allowed = ownGroupDevices(own);
      return { rosters: [own], allowed, undecided: nobody, outside: nobody, unsponsored: nobody };
    });
  }

  private async chatDevices(chatId: string, rosters: ChatRoster[]): Promise<GroupDevices> {
    const { views, context } = await this.resetContext(chatId, rosters);
    const allowed = new Map<string, string[]>();
    const undecided = new Set<string>();
    for (const roster of rosters) {
      const { userId } = roster;
      if (views.get(userId)!.status === 'changed') {
        const reset = await this.resetForMembers(roster, context);
        if (!reset) throw new Error(identityChanged);
        if (!context.believed.has(userId)) for (const id of devicesSince(roster, reset)) undecided.add(id);
      }
      for (const [deviceId, keys] of rosterLeafCredentials(roster)) {
        // A device of two accounts could write in the name of either.
        if (allowed.has(deviceId)) throw new Error('SECURITY_CHAT_ROSTER');
        allowed.set(deviceId, keys);
      }
    }
    await this.notePartner(chatId, rosters, allowed);
    const { outside, unsponsored } = context;
    return { rosters, allowed: Object.fromEntries(allowed), undecided, outside, unsponsored };
  }

  /** For good: so it must not be a group that the service calls a chat of two for once. */
  private async notePartner(
    chatId: string,
    rosters: readonly ChatRoster[],
    allowed: ReadonlyMap<string, unknown>,
  ): Promise<void> {
    const [partnerId, ...others] = rosters.flatMap(({ userId }) =>
      userId === this.link.userId ? [] : userId,
    );
    if (!partnerId || others.length) return;
    const { partners } = await this.link.store.chat_partners({ told: { [chatId]: null } });
    if (partners[chatId] || (await this.link.partnerOf(chatId, [partnerId])) !== partnerId) return;
    const members = await this.groups.committedMembers(chatId).catch(() => []);
    if (!members.length || members.some(({ deviceId }) => !allowed.has(deviceId))) return;
    // The list may have said it only once.
    const chat = await this.chat(chatId).catch(() => null);
    if (chat?.type === 'direct') await this.link.store.note_partner({ chatId, partnerId });
  }

  private async resetContext(chatId: string, rosters: readonly ChatRoster[], alive = () => true) {
    const observed = alive() ? await this.observeAll(rosters) : [];
    const views = new Map(observed.map((view) => [view.targetUserId, view]));
    return { views, context: await this.admissions.groupResetContext(chatId, rosters, views) };
  }

  /**
   * The first reset after the identity of the participant that this device knows, if members decide on it. Any other change is
   * for the user alone, whatever the service says.
   */
  private async resetForMembers(
    roster: ChatRoster,
    context: Pick<GroupResetContext, 'scoped'>,
  ): Promise<RosterEvent | undefined> {
    const known = await this.knownByMembers(roster, context);
    return (
      known &&
      roster.events.find(({ action, version }) => action === 'account_reset' && version > known.version)
    );
  }

  private async knownByMembers(
    roster: ChatRoster,
    { scoped }: Pick<GroupResetContext, 'scoped'>,
  ): Promise<RosterEvent | undefined> {
    if (!scoped || !lastReset(roster)) return undefined;
    const { checkpoint } = await this.link.store.get_trust({ peerUserId: roster.userId });
    return roster.events.find(({ eventHash }) => eventHash === checkpoint?.eventHash);
  }

  /** Of the other participants; empty once `alive` says that nobody waits for it any more. */
  contactStates(chatId: string, alive: () => boolean = () => true): Promise<ContactState[]> {
    return this.withCurrentRosters(() => this.readContactStates(chatId, alive));
  }

  /** Whether the identity of another participant has changed in a way on which only the user can decide. */
  hasChangedContact(chatId: string, alive: () => boolean): Promise<boolean> {
    return this.withCurrentRosters(async () => {
      const participants = await this.otherParticipants(chatId, alive);
      if (!participants) return false;
      const { others, views, context } = participants;
      const changed = others.filter(({ userId }) => views.get(userId)!.status === 'changed');
      const resets = await Promise.all(changed.map((roster) => this.resetForMembers(roster, context)));
      return resets.includes(undefined);
    });
  }

  private async otherParticipants(chatId: string, alive: () => boolean) {
    const rosters = await this.chatRosters(chatId);
    if (!alive()) return undefined;
    const userIds = new Set(rosters.map(({ userId }) => userId));
    if (!rosters.length || userIds.size !== rosters.length) throw new Error('SECURITY_CHAT_ROSTER');
    const { views, context } = await this.resetContext(chatId, rosters, alive);
    const others = otherReaders(rosters, this.link.userId);
    return alive() ? { others, views, context } : undefined;
  }

  private async readContactStates(chatId: string, alive: () => boolean): Promise<ContactState[]> {
    const participants = await this.otherParticipants(chatId, alive);
    if (!participants) return [];
    const { others, context } = participants;
    const { canSponsor, believed, outside, unsponsored } = context;
    const targetUserIds = others.map(({ userId }) => userId);
    const { views } = await this.link.store.contact_views({ targetUserIds });
    return Promise.all(
      others.map(async (roster, index) => {
        const { userId } = roster;
        const view = views[index]!;
        const isChanged = view.status === 'changed';
        const decided = await (isChanged
          ? this.resetForMembers(roster, context)
          : this.knownByMembers(roster, context));
        return {
          ...view,
          groupScoped: !!decided,
          groupAdmitted: !!lastReset(roster) && believed.has(userId) && !outside.has(userId),
          canSponsor,
          resetPending: unsponsored.has(userId) || outside.has(userId),
        };
      }),
    );
  }

  /**
   * Fails while the group has members with new keys that nobody has decided on. Every send passes here at its start and again
   * right before it leaves: the members may have changed meanwhile.
   */
  async assertContactSend(chatId: string): Promise<void> {
    try {
      const { undecided } = await this.groupDevices(chatId);
      const members = undecided.size ? await this.groups.committedMembers(chatId) : [];
      if (members.some(({ deviceId }) => undecided.has(deviceId))) throw new Error(resetAdmissionRequired);
    } catch (error) {
      if (errorText(error) !== identityChanged) throw error;
      throw new Error(
        `${identityChanged}: Код ранее проверенного участника изменился. Сравните новый код другим способом перед отправкой.`,
      );
    }
  }

  async participantRoster(chatId: string, targetUserId: string): Promise<ChatRoster> {
    const rosters = await this.chatRosters(chatId);
    const roster = rosters.find(({ userId, canRead }) => canRead && userId === targetUserId);
    if (!roster) throw new Error('SECURITY_CONTACT_ACCOUNT');
    return roster;
  }

  /** Accepts the changed identity of a participant who was never verified. */
  async continueUnverified(chatId: string, targetUserId: string, payload: string): Promise<void> {
    const roster = await this.participantRoster(chatId, targetUserId);
    await this.link.store.contact_accept_unverified({ roster, targetUserId, payload });
  }
}
