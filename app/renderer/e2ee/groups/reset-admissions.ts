import type { ContactView } from '@nadri/shared/e2ee/contact-trust';
import { verify25519 } from '@nadri/shared/e2ee/curve25519-compat';
import { chatResetAdmissionText, type ResetAdmission } from '@nadri/shared/e2ee/device-trust-texts';
import { unb64, utf8 } from '@nadri/shared/e2ee/encoding';
import { type MemberCheckpoint, mergeMemberCheckpoint } from '@nadri/shared/e2ee/group-member-checkpoint';
import {
  type RosterCheckpoint,
  type RosterEvent,
  rosterLeafCredentials,
} from '@nadri/shared/e2ee/roster-trust';
import type { GroupMemberKey, LocalCheckpoint } from '@nadri/shared/e2ee/store/store-operations';
import type { DeviceIdentity, DeviceLink } from '../device-link';
import {
  activeDevices,
  type ChatCryptoState,
  type ChatRoster,
  chatPath,
  devicesSince,
  lastReset,
  memberDevices,
} from './chat-records';
import type { Groups } from './groups';

interface AdmissionAnswer {
  /** Members decide on participants who have reset their accounts. */
  scoped: boolean;
  canSponsor: boolean;
  admissions: ResetAdmission[];
}

export interface GroupResetContext extends AdmissionAnswer {
  groupState?: ChatCryptoState;
  /** Participants whose last reset is not admitted, also when they are said to read no more. */
  pending: Set<string>;
  admitted: Set<string>;
  /** Who founded the present group after the reset. */
  initialCreators: Set<string>;
  /** Whose last reset has no admission on the service. */
  needsEndorsement: Set<string>;
}

interface ContactObservation extends ContactView {
  checkpoint: RosterCheckpoint;
}

interface Reset {
  roster: ChatRoster;
  event: RosterEvent;
}

interface Computation {
  chatId: string;
  rosters: readonly ChatRoster[];
  views: ReadonlyMap<string, ContactObservation>;
  state: ChatCryptoState;
  local: LocalCheckpoint;
  committed: readonly GroupMemberKey[];
  pinnedMembers?: MemberCheckpoint;
  context: GroupResetContext;
}

const withoutResets = (answer: AdmissionAnswer): GroupResetContext => ({
  ...answer,
  pending: new Set(),
  admitted: new Set(),
  initialCreators: new Set(),
  needsEndorsement: new Set(),
});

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

/** With a historical key the sponsor's device may have left its roster since it signed. */
export async function verifyResetAdmission(
  admission: ResetAdmission | undefined,
  chatId: string,
  groupId: string,
  rosters: readonly ChatRoster[],
  allowedSponsors: readonly GroupMemberKey[],
  allowHistoricalKey = false,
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
  const isSponsorsKey =
    sponsor &&
    (allowHistoricalKey
      ? rosterLeafCredentials(sponsor).get(sponsorDeviceId)?.includes(sponsorPublicKey)
      : listsActive(sponsor, sponsorDeviceId, sponsorPublicKey));
  if (
    !target ||
    lastReset(target)?.eventHash !== resetEventHash ||
    !isSponsorsKey ||
    !hasCredential(allowedSponsors, { id: sponsorDeviceId, publicKey: sponsorPublicKey })
  ) {
    throw new Error('SECURITY_RESET_ADMISSION_SPONSOR');
  }
  const text = utf8(chatResetAdmissionText(admission));
  if (!(await verify25519(unb64(sponsorPublicKey), unb64(admission.signature), text))) {
    throw new Error('SECURITY_RESET_ADMISSION_SIGNATURE');
  }
  return admission;
}

/** Who of those that reset their accounts is taken back by a chat's group. */
export class ResetAdmissions {
  constructor(
    private readonly link: DeviceLink,
    private readonly groups: Groups,
  ) {}

  async groupResetContext(chatId: string, rosters: readonly ChatRoster[]): Promise<GroupResetContext> {
    const noAnswer = { scoped: false, canSponsor: false, admissions: [] };
    if (!rosters.some(lastReset)) return withoutResets(noAnswer);

    const views = new Map<string, ContactObservation>();
    for (const roster of rosters) {
      const view = await this.link.store.contact_observe({ roster });
      if (!view.checkpoint?.identityFingerprint) throw new Error('SECURITY_ROSTER_CHECKPOINT');
      if (view.currentFingerprint !== view.checkpoint.identityFingerprint) {
        throw new Error('SECURITY_ROSTER_ROLLBACK');
      }
      views.set(roster.userId, view);
    }
    // In a chat of two nobody but the user can decide, whatever the service says.
    if (this.link.partnerOf(chatId)) return withoutResets(noAnswer);
    const answer = await this.link.request<AdmissionAnswer>('GET', `${chatPath(chatId)}/reset-admissions`);
    if (!answer.scoped) return withoutResets(answer);
    const state = await this.link.request<ChatCryptoState | undefined>('GET', `${chatPath(chatId)}/state`);
    if (!state?.groupId) {
      // Nobody can have been admitted yet.
      const reset = rosters.filter(lastReset).map(({ userId }) => userId);
      return { ...withoutResets(answer), pending: new Set(reset) };
    }

    const local = await this.link.store.get_checkpoint({ chatId });
    const me = await this.link.identity();
    const committed = local.groupId ? await this.groups.committedMembers(chatId) : [];
    const policy = (await this.link.store.get_trust({ peerUserId: `group-policy:${chatId}` })).checkpoint;
    const pinnedMembers =
      policy?.groupId === state.groupId ? mergeMemberCheckpoint(undefined, policy.membership) : undefined;
    const context = withoutResets(answer);
    const computation = { chatId, rosters, views, state, local, committed, pinnedMembers, context };

    const resets = rosters.flatMap((roster) => {
      const event = lastReset(roster);
      return event ? [{ roster, event }] : [];
    });
    for (const reset of resets) this.admitByGroup(computation, reset);
    for (let pass = 0; pass < resets.length; pass++) {
      const before = context.admitted.size;
      for (const reset of resets) {
        if (!context.admitted.has(reset.roster.userId)) await this.admitBySponsor(computation, reset);
      }
      if (context.admitted.size === before) break;
    }
    if (hasCredential(committed, me)) await this.renewSponsorship(computation, resets, me);
    for (const { roster } of resets) {
      if (!context.admitted.has(roster.userId)) context.pending.add(roster.userId);
    }
    const canSponsor = answer.canSponsor && committed.some(({ deviceId }) => deviceId === me.id);
    return { ...context, groupState: state, canSponsor };
  }

  private admissionOf({ context }: Computation, { roster, event }: Reset): ResetAdmission | undefined {
    return context.admissions.find(
      ({ targetUserId, resetEventHash }) =>
        targetUserId === roster.userId && resetEventHash === event.eventHash,
    );
  }

  /** The group itself may show that it has taken the new identity. */
  private admitByGroup(computation: Computation, reset: Reset): void {
    const { context, state, local, views, committed, pinnedMembers } = computation;
    const { roster, event } = reset;
    const { userId } = roster;
    const view = views.get(userId)!;
    if (!this.admissionOf(computation, reset)) context.needsEndorsement.add(userId);

    const proof = state.membershipPolicyProof;
    const isCreator =
      proof?.sequence === 0 &&
      proof.epoch === 0 &&
      proof.userId === userId &&
      devicesSince(roster, event).has(proof.deviceId) &&
      (proof.rosterVersions[userId] ?? 0) >= event.version;
    if (isCreator) context.initialCreators.add(userId);
    const isPinned = Object.values(pinnedMembers?.members ?? {}).some(
      (member) =>
        member.userId === userId && member.identityFingerprint === view.checkpoint.identityFingerprint,
    );
    // Those who vouched may be gone: who is about to join can still compare the codes.
    const isCompared = !local.groupId && view.status === 'verified';
    // Whoever let this account in again may have come later than all that it can check.
    const members = memberDevices(state);
    const isOwn =
      userId === this.link.userId && [...devicesSince(roster, event)].some((id) => members.has(id));
    if (
      isCompared ||
      isOwn ||
      (isCreator && (userId === this.link.userId || view.status !== 'changed')) ||
      committed.some(({ deviceId, publicKey }) => listsActive(roster, deviceId, publicKey)) ||
      isPinned
    ) {
      context.admitted.add(userId);
    }
  }

  private async admitBySponsor(computation: Computation, reset: Reset): Promise<void> {
    const { chatId, rosters, state, local, context } = computation;
    const admission = this.admissionOf(computation, reset);
    if (!admission) return;
    const { userId } = reset.roster;
    const groupId = local.groupId || state.groupId;
    const peerUserId = pinKey(chatId, reset);
    const { checkpoint: pinned } = await this.link.store.get_trust({ peerUserId });
    if (pinned?.groupId === groupId && pinned.signature === admission.signature) {
      context.admitted.add(userId);
      return;
    }
    // Who lags behind still has somebody in the group who has left since.
    const sponsor = rosters.find(
      ({ canRead, userId: id }) => id === admission.sponsorUserId && (canRead || local.groupId),
    );
    if (!sponsor) return;
    const { allowed, historical } = local.groupId
      ? { allowed: this.sponsorsInside(computation, admission, sponsor), historical: false }
      : this.sponsorsForJoining(computation, reset, admission, sponsor);
    const { sponsorDeviceId: id, sponsorPublicKey: publicKey } = admission;
    if (!hasCredential(allowed, { id, publicKey })) return;
    // Another member will sign in place of a device that is gone.
    if (!historical && !listsActive(sponsor, id, publicKey)) return;
    await verifyResetAdmission(admission, chatId, groupId, rosters, allowed, historical);
    await this.link.store.set_trust({ peerUserId, checkpoint: admission });
    context.admitted.add(userId);
  }

  /** Who lags behind sees the sponsor's newest key or device come into the group only later: its account vouches for it. */
  private sponsorsInside(
    { views, committed, context }: Computation,
    { sponsorUserId, sponsorDeviceId, sponsorPublicKey }: ResetAdmission,
    sponsor: ChatRoster,
  ): readonly GroupMemberKey[] {
    const keys = rosterLeafCredentials(sponsor);
    const isSameAccount = lastReset(sponsor)
      ? context.admitted.has(sponsorUserId)
      : views.get(sponsorUserId)!.status !== 'changed';
    const isInside = committed.some(({ deviceId, publicKey }) => keys.get(deviceId)?.includes(publicKey));
    if (!isSameAccount || !isInside || !listsActive(sponsor, sponsorDeviceId, sponsorPublicKey))
      return committed;
    return [...committed, { deviceId: sponsorDeviceId, publicKey: sponsorPublicKey }];
  }

  /** A device without the group has only rosters and the group's policy to judge the sponsor by. */
  private sponsorsForJoining(
    { state, views, pinnedMembers, context }: Computation,
    reset: Reset,
    admission: ResetAdmission,
    sponsor: ChatRoster,
  ): { allowed: GroupMemberKey[]; historical: boolean } {
    const { sponsorUserId, sponsorDeviceId, sponsorPublicKey } = admission;
    const sponsorView = views.get(sponsorUserId)!;
    const targetIsChanged = views.get(reset.roster.userId)!.status === 'changed';
    const isActive = listsActive(sponsor, sponsorDeviceId, sponsorPublicKey);
    const keyVersion = sponsor.events.findLast(
      ({ action, targetDeviceId, credentialPublicKey }) =>
        targetDeviceId === sponsorDeviceId &&
        credentialPublicKey === sponsorPublicKey &&
        (action === 'add' || action === 'rotate' || action === 'account_reset'),
    )?.version;
    const resets = sponsor.events.filter(({ action }) => action === 'account_reset');
    const lastSponsorReset = resets.at(-1);
    const keyAfterReset =
      !lastSponsorReset || (keyVersion !== undefined && keyVersion >= lastSponsorReset.version);
    const isPinnedSponsor = Object.values(pinnedMembers?.members ?? {}).some(
      (member) =>
        member.userId === sponsorUserId &&
        member.identityFingerprint === sponsorView.checkpoint.identityFingerprint,
    );

    const policyVersion = state.membershipPolicyProof?.rosterVersions[sponsorUserId];
    const keyWithinPolicy =
      policyVersion !== undefined &&
      keyVersion !== undefined &&
      !resets.some(({ version }) => version > policyVersion && version <= keyVersion);
    const isStable =
      policyVersion !== undefined &&
      !resets.some(({ version }) => version > policyVersion) &&
      sponsorView.status !== 'changed';

    const isCandidate =
      ((isPinnedSponsor || context.admitted.has(sponsorUserId)) && keyAfterReset) ||
      (keyWithinPolicy && (!targetIsChanged || isStable));
    const historical = !isActive && !targetIsChanged && isCandidate;
    const isAllowed = isCandidate && (isActive || historical);
    return {
      allowed: isAllowed ? [{ deviceId: sponsorDeviceId, publicKey: sponsorPublicKey }] : [],
      historical,
    };
  }

  /** An admission outlives the device that signed it, because members sign it again. */
  private async renewSponsorship(
    computation: Computation,
    resets: readonly Reset[],
    me: DeviceIdentity,
  ): Promise<void> {
    const { chatId, rosters, state, context } = computation;
    for (const reset of resets) {
      const { userId } = reset.roster;
      // Also of those who have left: who was away meets them on the way.
      const admission = this.admissionOf(computation, reset);
      if (userId === this.link.userId || !context.admitted.has(userId) || !admission) continue;
      const { sponsorUserId, sponsorDeviceId, sponsorPublicKey } = admission;
      const isSponsored = rosters.some(
        (roster) => roster.canRead && listsActive(roster, sponsorDeviceId, sponsorPublicKey),
      );
      if (isSponsored && !this.leansOn(computation, sponsorUserId, userId)) continue;
      if (this.leansOn(computation, this.link.userId, userId)) {
        const others = rosters.filter((one) => one.canRead && one.userId !== this.link.userId);
        if (isSponsored || others.some((one) => !this.leansOn(computation, one.userId, userId))) continue;
      }
      try {
        await this.postResetAdmission(chatId, state.groupId, reset, me);
      } catch {
        // Tried again at the next computation.
      }
    }
  }

  /** Whether the sponsor was itself let in by the participant, maybe through others: who was away could believe neither. */
  private leansOn(computation: Computation, sponsorUserId: string, userId: string): boolean {
    const seen = new Set<string>();
    let at: string | undefined = sponsorUserId;
    while (at && at !== userId && !seen.has(at)) {
      seen.add(at);
      const roster = computation.rosters.find((one) => one.userId === at);
      const event = roster && lastReset(roster);
      at = event && this.admissionOf(computation, { roster, event })?.sponsorUserId;
    }
    return at === userId;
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
    await this.link.request(
      'POST',
      `${chatPath(chatId)}/reset-admissions`,
      { ...admission, signature },
      true,
    );
  }
}
