import { verify25519 } from '@nadri/shared/e2ee/curve25519-compat';
import { chatResetAdmissionText, type ResetAdmission } from '@nadri/shared/e2ee/device-trust-texts';
import { unb64, utf8 } from '@nadri/shared/e2ee/encoding';
import type { MembershipPolicyProof } from '@nadri/shared/e2ee/group-membership-policy';
import { type RosterEvent, rosterLeafCredentials } from '@nadri/shared/e2ee/roster-trust';
import type { ContactObservation, GroupMemberKey } from '@nadri/shared/e2ee/store/store-operations';
import {
  activeDevices,
  type ChatCryptoState,
  type ChatRoster,
  chatPath,
  devicesSince,
  lastReset,
  memberDevices,
} from '../chat-records';
import type { DeviceIdentity, DeviceLink } from '../device-link';
import { isCryptoNetworkError } from '../transport-errors';
import type { Groups } from './groups';

interface AdmissionAnswer {
  /** Members decide on participants who have reset their accounts. */
  scoped: boolean;
  canSponsor: boolean;
  admissions: ResetAdmission[];
}

export interface GroupResetContext extends AdmissionAnswer {
  /**
   * Participants whose identity this device believes. It does so without a question as long as it knows no other; after a
   * reset it takes the word of a member, or of its user.
   */
  believed: Set<string>;
  /** Participants whose last reset nobody has let into the group yet, also when they are said to read no more. */
  outside: Set<string>;
  /** Whose last reset has no admission on the service. */
  unsponsored: Set<string>;
}

interface Reset {
  roster: ChatRoster;
  event: RosterEvent;
}

interface Computation {
  chatId: string;
  groupId: string;
  rosters: readonly ChatRoster[];
  committed: readonly GroupMemberKey[];
  admissions: readonly ResetAdmission[];
  believed: Set<string>;
  /** With whom the user has ever compared codes, and the user. */
  compared: ReadonlySet<string>;
  /** Signed as the group began, if nobody lies about it. */
  policy: ChatCryptoState['membershipPolicyProof'];
}

/** A service that refuses a word is not asked with each message. */
const REFUSED_MS = 10 * 60_000;

const NO_ANSWER: AdmissionAnswer = { scoped: false, canSponsor: false, admissions: [] };

const pinKey = (chatId: string, { roster, event }: Reset) =>
  `reset-admission:${chatId}:${roster.userId}:${event.eventHash}` as const;

const hasCredential = (
  members: readonly GroupMemberKey[],
  { id, publicKey }: Pick<DeviceIdentity, 'id' | 'publicKey'>,
) => members.some((member) => member.deviceId === id && member.publicKey === publicKey);

const listsActive = (roster: ChatRoster, deviceId: string, publicKey: string) =>
  activeDevices(roster).some(
    ({ id, credentialPublicKey }) => id === deviceId && credentialPublicKey === publicKey,
  );

const admissionOf = (admissions: readonly ResetAdmission[], { roster, event }: Reset) =>
  admissions.find(
    ({ targetUserId, resetEventHash }) =>
      targetUserId === roster.userId && resetEventHash === event.eventHash,
  );

/** The sponsor is one of the group's members; which of its devices has signed doesn't matter, as long as it is trusted. */
export async function verifyResetAdmission(
  admission: ResetAdmission | undefined,
  chatId: string,
  groupId: string,
  rosters: readonly ChatRoster[],
  members: readonly GroupMemberKey[],
): Promise<ResetAdmission> {
  if (
    admission?.formatVersion !== 1 ||
    admission.chatId !== chatId ||
    admission.groupId !== groupId ||
    admission.sponsorUserId === admission.targetUserId
  ) {
    throw new Error('SECURITY_RESET_ADMISSION_SCOPE');
  }
  const { targetUserId, resetEventHash, sponsorUserId, sponsorDeviceId, sponsorPublicKey } = admission;
  const target = rosters.find(({ userId }) => userId === targetUserId);
  const sponsor = rosters.find(({ userId }) => userId === sponsorUserId);
  const sponsorKeys = sponsor && rosterLeafCredentials(sponsor);
  if (
    !target ||
    lastReset(target)?.eventHash !== resetEventHash ||
    !sponsor ||
    !listsActive(sponsor, sponsorDeviceId, sponsorPublicKey) ||
    !members.some(({ deviceId, publicKey }) => sponsorKeys!.get(deviceId)?.includes(publicKey))
  ) {
    throw new Error('SECURITY_RESET_ADMISSION_SPONSOR');
  }
  const text = utf8(chatResetAdmissionText(admission));
  if (!(await verify25519(unb64(sponsorPublicKey), unb64(admission.signature), text))) {
    throw new Error('SECURITY_RESET_ADMISSION_SIGNATURE');
  }
  return admission;
}

/**
 * What a chat makes of participants who have reset their accounts. The group itself takes whatever its members have
 * committed; here this device decides whose new keys may read what it writes, and whose messages it shows.
 */
export class ResetAdmissions {
  constructor(
    private readonly link: DeviceLink,
    private readonly groups: Groups,
  ) {}

  /** `views` has an observation for each roster. */
  async groupResetContext(
    chatId: string,
    rosters: readonly ChatRoster[],
    views: ReadonlyMap<string, ContactObservation>,
  ): Promise<GroupResetContext> {
    const context: GroupResetContext = {
      ...NO_ANSWER,
      believed: new Set(),
      outside: new Set(),
      unsponsored: new Set(),
    };
    const resets = rosters.flatMap((roster) => {
      const event = lastReset(roster);
      return event ? [{ roster, event }] : [];
    });
    const compared = new Set([this.link.userId]);
    for (const [userId, { checkpoint, currentFingerprint, status, revision }] of views) {
      if (!checkpoint?.identityFingerprint) throw new Error('SECURITY_ROSTER_CHECKPOINT');
      if (resets.length && currentFingerprint !== checkpoint.identityFingerprint)
        throw new Error('SECURITY_ROSTER_ROLLBACK');
      if (revision) compared.add(userId);
      if (status !== 'changed' || userId === this.link.userId) context.believed.add(userId);
    }
    // In a chat of two nobody but the user can decide, whatever the service says.
    if (!resets.length || (await this.link.partnerOf(chatId))) return context;
    const answer = await this.link.request<AdmissionAnswer>('GET', `${chatPath(chatId)}/reset-admissions`);
    Object.assign(context, answer);
    if (!answer.scoped) return context;

    const state = await this.groups.groupState(chatId);
    const local = await this.groups.localCheckpoint(chatId);
    const committed = local.groupId ? await this.groups.committedMembers(chatId) : [];
    const groupId = local.groupId || state?.groupId || '';
    const { admissions } = answer;
    const { believed } = context;
    const policy = state?.membershipPolicyProof;
    const computation = { chatId, groupId, rosters, committed, admissions, believed, compared, policy };
    const sponsored = await this.believeSponsored(computation, resets);

    const me = await this.link.identity();
    const isMember = !!state?.groupId && hasCredential(committed, me);
    // Who is inside lets in more devices of theirs: a member doesn't take the service's word for it.
    const members = isMember ? new Set(committed.map(({ deviceId }) => deviceId)) : memberDevices(state);
    let isWordOpen = false;
    for (const reset of resets) {
      const { userId, canRead } = reset.roster;
      const { status } = views.get(userId)!;
      const isListed = !!admissionOf(admissions, reset);
      // As long as the user has compared the code that counts now, this device gives its word in every group.
      const isCompared = status === 'verified' && answer.canSponsor && canRead;
      const isToSign =
        isMember &&
        userId !== this.link.userId &&
        (isCompared || (status !== 'changed' && this.hasFoundedWith(reset, state))) &&
        this.needsWord(computation, reset);
      const isSignedHere = isToSign && (await this.giveWord(chatId, state.groupId, reset, me));
      if (isToSign && !isSignedHere) isWordOpen = true;
      if (!isListed && !isSignedHere) context.unsponsored.add(userId);
      const isInside = [...devicesSince(reset.roster, reset.event)].some((id) => members.has(id));
      // Nobody had to let in whoever began the group with these keys, and they may come back with another computer.
      const hasBegun = policy?.epoch === 0 && devicesSince(reset.roster, reset.event).has(policy.deviceId);
      // The service may list what nobody has signed: that is enough only for whom the user has compared.
      const isLetIn =
        isSignedHere ||
        sponsored.has(reset) ||
        (isListed && status === 'verified') ||
        (hasBegun && status !== 'changed');
      if (!isInside && !isLetIn) context.outside.add(userId);
    }
    const { openWords } = this.link.coordination;
    if (isWordOpen) openWords.add(`${this.link.userId}:${chatId}`);
    else openWords.delete(`${this.link.userId}:${chatId}`);
    const canSponsor = answer.canSponsor && committed.some(({ deviceId }) => deviceId === me.id);
    return { ...context, canSponsor };
  }

  /**
   * Believes those whom a member has sponsored whom this device believes, maybe because of a sponsor, too. That one may
   * leave later. A revoked device's word counts no more: it may have been stolen. Returns the resets that were sponsored so.
   */
  private async believeSponsored(
    computation: Computation,
    resets: readonly Reset[],
  ): Promise<ReadonlySet<Reset>> {
    const { chatId, groupId, rosters, committed, admissions, believed, compared, policy } = computation;
    // The service can bring anybody into a group, who would then sponsor anybody, or sign that it had begun otherwise.
    const isBeginKnown =
      policy?.epoch === 0 &&
      compared.has(policy.userId) &&
      (await this.isSignedWithKnownKeys(policy, rosters));
    // For those who had the new keys at the beginning, the founder's devices give their word without their user.
    const hasCompared = ({ sponsorUserId }: ResetAdmission, { roster, event }: Reset) =>
      compared.has(sponsorUserId) &&
      isBeginKnown &&
      (policy.rosterVersions[roster.userId] ?? 0) < event.version;
    const maySponsor = (admission: ResetAdmission, reset: Reset) =>
      (!compared.has(admission.targetUserId) || hasCompared(admission, reset)) &&
      rosters.some(
        (roster) =>
          roster.userId === admission.sponsorUserId &&
          activeDevices(roster).some(({ id }) => id === admission.sponsorDeviceId),
      );
    const sponsored = new Set<Reset>();
    const open = new Map<Reset, ResetAdmission>();
    for (const reset of resets) {
      const { checkpoint } = await this.link.store.get_trust({ peerUserId: pinKey(chatId, reset) });
      const admission = admissionOf(admissions, reset);
      if (checkpoint?.groupId === groupId && maySponsor(checkpoint, reset)) sponsored.add(reset);
      else if (admission && maySponsor(admission, reset)) open.set(reset, admission);
    }
    for (const { roster } of sponsored) believed.add(roster.userId);
    for (let isNew = true; isNew; ) {
      isNew = false;
      for (const [reset, admission] of open) {
        if (!believed.has(admission.sponsorUserId)) continue;
        open.delete(reset);
        try {
          await verifyResetAdmission(admission, chatId, groupId, rosters, committed);
        } catch {
          // Another member may sign it, or the user compares the codes.
          continue;
        }
        await this.link.store.set_trust({ peerUserId: pinKey(chatId, reset), checkpoint: admission });
        sponsored.add(reset);
        believed.add(reset.roster.userId);
        isNew = true;
      }
    }
    return sponsored;
  }

  /** The service can make up a reset, and then sign with the new keys. */
  private async isSignedWithKnownKeys(
    { userId, rosterVersions }: MembershipPolicyProof,
    rosters: readonly ChatRoster[],
  ): Promise<boolean> {
    const { checkpoint } = await this.link.store.get_trust({ peerUserId: userId });
    const { events } = rosters.find((roster) => roster.userId === userId)!;
    const known = events.find(({ eventHash }) => eventHash === checkpoint?.eventHash);
    const isUnknown = ({ action, version }: RosterEvent) =>
      action === 'account_reset' && version > known!.version && version <= rosterVersions[userId]!;
    return !!known && !events.some(isUnknown);
  }

  /**
   * Whether the user's account has founded the group with somebody who had the new keys then. Whoever came later may have been a
   * member with other keys while it was away.
   */
  private hasFoundedWith(
    { roster, event }: Reset,
    { membershipPolicyProof: proof }: ChatCryptoState,
  ): boolean {
    const isFounder = proof?.epoch === 0 && proof.sequence === 0 && proof.userId === this.link.userId;
    return isFounder && (proof.rosterVersions[roster.userId] ?? 0) >= event.version;
  }

  /**
   * Who was away can check only the word of a trusted device whose account it knows. So others sign again in place of a device
   * that is gone, or of somebody who has reset the account. The founder's word counts with all who believe any other. What they
   * only take somebody's word for, they don't sign: it may come from a stolen computer.
   */
  private needsWord({ rosters, admissions, policy }: Computation, reset: Reset): boolean {
    const admission = admissionOf(admissions, reset);
    if (!admission) return true;
    const { sponsorUserId, sponsorDeviceId, sponsorPublicKey } = admission;
    const isSponsorHere = rosters.some(
      (roster) => roster.canRead && listsActive(roster, sponsorDeviceId, sponsorPublicKey),
    );
    const hasReset = (userId: string) =>
      rosters.some((roster) => roster.userId === userId && !!lastReset(roster));
    const weightOf = (userId: string) => (hasReset(userId) ? 0 : 2) + (userId === policy?.userId ? 1 : 0);
    return !isSponsorHere || weightOf(this.link.userId) > weightOf(sponsorUserId);
  }

  /** Without being asked. Returns whether the service has taken it. */
  private async giveWord(
    chatId: string,
    groupId: string,
    reset: Reset,
    me: DeviceIdentity,
  ): Promise<boolean> {
    const { wordsRefusedUntil } = this.link.coordination;
    const key = `${me.id}:${groupId}:${reset.event.eventHash}`;
    if (performance.now() < (wordsRefusedUntil.get(key) ?? 0)) return false;
    try {
      await this.postResetAdmission(chatId, groupId, reset, me);
      return true;
    } catch (error) {
      // Otherwise tried again at the next computation, of which each message has several.
      if (!isCryptoNetworkError(error)) wordsRefusedUntil.set(key, performance.now() + REFUSED_MS);
      return false;
    }
  }

  async postResetAdmission(
    chatId: string,
    groupId: string,
    { roster, event }: Reset,
    me: DeviceIdentity,
  ): Promise<void> {
    const admission = {
      formatVersion: 1,
      chatId,
      groupId,
      targetUserId: roster.userId,
      resetEventHash: event.eventHash,
      sponsorUserId: this.link.userId,
      sponsorDeviceId: me.id,
      sponsorPublicKey: me.publicKey,
    } as const;
    const signature = await this.link.sign(chatResetAdmissionText(admission));
    await this.link.signedRequest('POST', `${chatPath(chatId)}/reset-admissions`, {
      ...admission,
      signature,
    });
  }
}
