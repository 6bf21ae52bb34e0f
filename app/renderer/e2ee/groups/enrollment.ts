import {
  ChatWaitingError,
  DirectEnrollmentPending,
  newCodeWaiting,
  recipientAdmissionWaiting,
  thisDeviceWaiting,
} from '@nadri/shared/e2ee/enrollment-error';
import type { StoreResult } from '@nadri/shared/e2ee/store/store-operations';
import { chatPath, insideDevices, memberDevices, otherReaders, readingDevices } from '../chat-records';
import type { DeviceLink } from '../device-link';
import { runInOrder } from '../queues';
import { errorText } from '../transport-errors';
import { cancelledText } from './conflicts';
import type { GroupLog } from './group-log';
import { hasMembershipPolicy } from './group-policy';
import type { MessageData, MessageDetails } from './sending';

interface EnrollingChat {
  cryptoMode: 'legacy_plain' | 'e2ee_enrolling' | 'e2ee_required';
  canInitiateEnrollment?: boolean;
  ownerId?: string | null;
  type: string;
}

export interface DirectEnrollment {
  chatId: string;
  cryptoMode: EnrollingChat['cryptoMode'];
  /** The chat is not protected: its messages go the plain way. */
  legacy: boolean;
}

/**
 * To keep the chat in order, also while nobody has it open, to send the first message if it still waits, or because another
 * send follows.
 */
type EnrollmentPurpose = 'upkeep' | 'routine' | 'first message' | 'send';

/** Setting up a chat of so many takes a while. */
const MANY_PARTICIPANTS = 16;

type InitialSend = NonNullable<StoreResult<'get_initial_send'>['initial']>;

/** Sets up the protection of chats. */
export class Enrollment {
  constructor(
    private readonly link: DeviceLink,
    private readonly log: GroupLog,
  ) {}

  /** Starts or goes on with the protected chat with a user; its first message is safe even when this fails. */
  beginDirect(
    participantUserId: string,
    textSource: string,
    details: Omit<MessageDetails, 'draftVersion'> = {},
  ): Promise<DirectEnrollment> {
    return this.link.withAccountSnapshot(() =>
      this.link.withMetadataSnapshot(() => this.begin(participantUserId, textSource, details)),
    );
  }

  private async begin(
    participantUserId: string,
    textSource: string,
    { contentFormat = 'plain', messageData, messageId, isWanted }: Omit<MessageDetails, 'draftVersion'>,
  ): Promise<DirectEnrollment> {
    const { id } = await this.link.identity();
    const registration = this.log.rosters.registerFirstDevice();
    registration.catch(() => {});
    // Otherwise the other person might see a chat in which this device can never write.
    if (!this.link.coordination.confirmedDevices.has(id)) await registration;
    const body = { participantUserId };
    const [enrollment] = await Promise.all([
      this.link.request<DirectEnrollment>('POST', '/chats/direct/enroll', body),
      this.log.keyPackages.ensureKeyPackage(),
      registration,
    ]);
    const { chatId, cryptoMode } = enrollment;
    if (cryptoMode === 'legacy_plain') {
      const partnerId = (await this.link.partnerOf(chatId)) ?? participantUserId;
      if (partnerId !== participantUserId) throw new Error('SECURITY_CHAT_ROSTER');
      // The user has compared codes, or has a protected chat with them: nobody else is to read what they write there.
      const { revision } = await this.log.rosters.contactView(participantUserId);
      const { doubles } = await this.link.store.chat_partners({ told: { [chatId]: participantUserId } });
      if (revision || doubles.length) throw new Error('SECURITY_E2EE_DOWNGRADE');
      return { ...enrollment, legacy: true };
    }
    this.askAhead(chatId);
    // Before the message is stored as one for that chat: from then on it is with this partner alone.
    await this.log.rosters.assertNobodyElse(chatId, participantUserId);
    const data = await this.log.sending.previewData(textSource, contentFormat, messageData);
    if ((await isWanted?.()) === false) throw new Error(cancelledText);
    const message = { textSource, contentFormat, messageData: data, messageId };
    await this.link.store.save_initial_send({ chatId, partnerId: participantUserId, ...message });
    try {
      await this.inOrder(chatId, async () => {
        // Another enrolment of the chat may have had its turn since.
        if ((await this.log.groups.localCheckpoint(chatId)).groupId) this.link.forgetAnswers();
        await this.resumeEnrollmentUnlocked(chatId, 'upkeep', isWanted);
      });
    } catch (error) {
      throw new DirectEnrollmentPending(chatId, error);
    }
    return { ...enrollment, legacy: false };
  }

  /** All that setting up the chat begins with is asked for side by side. */
  private askAhead(chatId: string): void {
    this.log.groups.askAhead(chatId);
    for (const answer of [this.chat(chatId), this.log.welcomes.welcomes(), this.log.rosters.ownRoster()])
      answer.catch(() => {});
  }

  /** Returns whether this device has just set up the chat's protection. */
  async resumeEnrollment(chatId: string, purpose: EnrollmentPurpose = 'upkeep'): Promise<boolean> {
    // Whoever opens the chat would wait for its upkeep, in a browser also for that of a hidden tab.
    if (purpose === 'first message' && !(await this.firstMessage(chatId))) return false;
    return this.inOrder(chatId, () => this.resumeEnrollmentUnlocked(chatId, purpose));
  }

  /** Sets up a chat that nobody has opened yet. Returns where that was done, or nothing as long as it is not for this user to do. */
  async setUp(chatId: string): Promise<'here' | 'elsewhere' | undefined> {
    const chat = await this.chat(chatId);
    if (chat.cryptoMode !== 'e2ee_enrolling') return 'elsewhere';
    if (!this.mayInitiate(chat)) return undefined;
    // Another device may be at it, and have let this one in.
    return (await this.resumeEnrollment(chatId, 'routine')) ? 'here' : 'elsewhere';
  }

  private async firstMessage(chatId: string) {
    // On a fresh installation this makes the store of the account.
    await this.link.identity();
    return (await this.link.store.get_initial_send({ chatId })).initial;
  }

  /**
   * Only members can let others in, and this user may be the last one. Resolves with whether the group goes on for those who
   * stay; with an heir, whether they are in it.
   */
  async admitBeforeLeaving(chatId: string, heirId?: string): Promise<boolean> {
    await this.log.commits.deliverPendingCommit(chatId);
    if (await this.goesOnWithoutUser(chatId, insideDevices, heirId)) return true;
    await this.resumeEnrollment(chatId).catch((error) => {
      console.warn('[crypto] nobody could be let into a group before its last member leaves', chatId, error);
    });
    // Whoever still waits to be let in again can found the group anew.
    return this.goesOnWithoutUser(chatId, memberDevices, heirId);
  }

  /** The user has left these chats, and may come back. */
  async noteLeft(chatIds: readonly string[]): Promise<void> {
    // The service names the chats of a community, and nobody leaves a chat of two.
    const partners = await Promise.all(chatIds.map((chatId) => this.link.partnerOf(chatId)));
    const left = chatIds.filter((_, index) => !partners[index]);
    await this.link.store.chats_left({ chatIds: left, now: this.link.now() });
  }

  private async goesOnWithoutUser(
    chatId: string,
    devicesIn: typeof insideDevices,
    heirId?: string,
  ): Promise<boolean> {
    const rosters = await this.log.rosters.chatRosters(chatId);
    const state = await this.log.groups.groupState(chatId);
    if (!state) return true;
    const concerned = otherReaders(rosters, this.link.userId).filter(
      ({ userId }) => !heirId || userId === heirId,
    );
    const members = devicesIn(state);
    if (readingDevices(concerned).some(({ id }) => members.has(id))) return true;
    return !heirId && !(await this.log.rosters.hasOtherParticipants(chatId, concerned));
  }

  private inOrder<T>(chatId: string, step: () => Promise<T>): Promise<T> {
    return runInOrder(this.link.coordination.enrollment, `${this.link.userId}:${chatId}`, () =>
      this.link.inOneTab(`enrollment-${chatId}`, step),
    );
  }

  /** Takes back the first message that still waits for the chat's protection. Resolves with whether there was one. */
  async forgetFirstMessage(chatId: string, onlyId?: string): Promise<boolean> {
    const waiting = async () => {
      const { initial } = await this.link.store.get_initial_send({ chatId });
      return initial && (!onlyId || initial.messageId === onlyId) ? initial : null;
    };
    if (!(await waiting())) return false;
    return this.inOrder(chatId, async () => {
      const initial = await waiting();
      if (initial) await this.link.store.clear_initial_send({ chatId, messageId: initial.messageId });
      return initial !== null;
    });
  }

  private resumeEnrollmentUnlocked(
    chatId: string,
    purpose: EnrollmentPurpose,
    isWanted?: () => Promise<boolean>,
  ): Promise<boolean> {
    return this.link.withinSnapshot(async () => {
      const initial = await this.firstMessage(chatId);
      if (purpose === 'first message' && !initial) return false;
      const chat = await this.chat(chatId);
      if (chat.cryptoMode === 'legacy_plain') throw new Error('SECURITY_E2EE_DOWNGRADE');
      const isProtected = chat.cryptoMode === 'e2ee_required';
      if (purpose === 'send' && isProtected && !initial) return false;

      if (isProtected) {
        if (purpose !== 'first message') await this.maintain(chatId);
        // Who may read the chat is asked anew for each message.
        this.link.forgetAnswers();
      } else if (!(await this.protect(chatId, chat, purpose))) {
        if (purpose === 'send') throw new ChatWaitingError(recipientAdmissionWaiting);
        return false;
      }
      if (initial) await this.sendFirst(chatId, initial, isWanted);
      return !isProtected;
    });
  }

  /** Returns whether the chat is protected now. */
  private async protect(chatId: string, chat: EnrollingChat, purpose: EnrollmentPurpose): Promise<boolean> {
    // The account's first device may have signed in this moment.
    await this.log.rosters.registerFirstDevice();
    const joined = await this.log.welcomes.joinWelcomes(chatId);
    // Whoever has just let this device in goes on with the others.
    if (purpose === 'routine' && joined.length) return false;
    return (await this.finishJoined(chatId)) || (await this.initiate(chatId, chat));
  }

  private async sendFirst(
    chatId: string,
    initial: InitialSend,
    isWanted?: () => Promise<boolean>,
  ): Promise<void> {
    const { messageId, textSource, contentFormat, partnerId } = initial;
    const messageData = initial.messageData as MessageData | undefined;
    const details = { contentFormat, messageId, messageData, isWanted, partnerId };
    await this.log.sending.sendWithMetadata(chatId, textSource, details);
    await this.link.store.clear_initial_send({ chatId, messageId });
  }

  private async chat(chatId: string): Promise<EnrollingChat> {
    return (await this.link.request('GET', `/chats/${chatId}`))['chat'];
  }

  async isProtected(chatId: string): Promise<boolean> {
    return (await this.chat(chatId)).cryptoMode === 'e2ee_required';
  }

  private async maintain(chatId: string): Promise<void> {
    const { groupId } = await this.log.groups.localCheckpoint(chatId);
    if (!groupId) return;
    const state = await this.log.groups.groupState(chatId);
    const me = await this.link.identity();
    if (state?.groupId !== groupId || !memberDevices(state).has(me.id)) return;
    await this.log.receiving.sync(chatId);
    await this.log.membership.reconcileMembership(chatId);
  }

  private mayInitiate({ canInitiateEnrollment, ownerId }: EnrollingChat): boolean {
    return canInitiateEnrollment ?? ownerId === this.link.userId;
  }

  /** False when that is for somebody else to do. */
  private async initiate(chatId: string, chat: EnrollingChat): Promise<boolean> {
    if (!this.mayInitiate(chat)) return false;
    if (chat.type !== 'group') await this.log.keyPackages.ensureKeyPackage();
    // A claim keeps all others out for minutes: none is made for a chat whose members can't be let in yet.
    const participants = await this.log.policy.completeRosters(chatId);
    const found = async () => {
      await this.link.signedRequest('POST', `${chatPath(chatId)}/enrollment/claim`, {});
      this.log.groups.askAhead(chatId);
      await this.completeClaimedEnrollment(chatId);
    };
    // Who has keys left is decisive as a group begins. Side by side, several would count on the same ones.
    const { enrollment } = this.link.coordination;
    if (participants.length < MANY_PARTICIPANTS) await found();
    else await runInOrder(enrollment, `${this.link.userId}:large`, found);
    return true;
  }

  private async completeClaimedEnrollment(chatId: string): Promise<void> {
    const [{ allowed }, answer, me, local] = await Promise.all([
      this.log.rosters.groupDevices(chatId),
      this.log.groups.groupState(chatId),
      this.link.identity(),
      this.log.groups.localCheckpoint(chatId),
    ]);
    if (!Object.hasOwn(allowed, me.id)) throw new Error('SECURITY_UNTRUSTED_DEVICE');
    let state = answer;
    if (!state && local.groupId) {
      // One wrong answer must not end a group that is in use.
      this.link.forgetAnswers();
      state = await this.log.groups.groupState(chatId);
    }
    if (state && state.groupId !== local.groupId) {
      // Another device was first, and has let this one in since the welcomes were read.
      if (await this.finishReadyEnrollment(chatId)) return;
      if (local.sequence) throw new Error('SECURITY_MLS_GROUP_MISMATCH');
      // It counts as a member, but whoever let it in may be gone before the welcome.
      await this.log.welcomes.ensureCurrentAdmission(chatId);
      throw new ChatWaitingError(thisDeviceWaiting);
    }
    if (!state) {
      // The store founds no group while anything else of the account is under way, be it for a chat that is lost.
      await this.log.commits.deliverPendingCommit(chatId);
      await this.log.delivery.retryPendingSend(chatId);
      // Never one that is known: an interrupted attempt has left it, or it was in use and has ended, and so have its keys.
      await this.createGroup(chatId, local.groupId);
    }
    await this.log.commits.retryPendingCommit(chatId);
    await this.log.policy.completeRosters(chatId);
    await this.log.membership.reconcileMembership(chatId, true);
    await this.complete(chatId);
  }

  async createGroup(chatId: string, replacedGroupId?: string): Promise<string> {
    const { id } = await this.link.identity();
    const { groupId } = await this.link.store.create_group({ chatId, identity: id, replacedGroupId });
    await this.bindGroup(chatId, groupId);
    return groupId;
  }

  private async bindGroup(chatId: string, groupId: string): Promise<void> {
    await this.link.signedRequest('POST', `${chatPath(chatId)}/state`, { groupId });
    this.log.groups.askAhead(chatId);
  }

  private async complete(chatId: string): Promise<void> {
    const completion = this.link.signedRequest('POST', `${chatPath(chatId)}/enrollment/complete`, {});
    // It changes neither the members nor who may read the chat, which the first message needs to know next.
    this.log.groups.askAhead(chatId);
    try {
      await completion;
    } catch (error) {
      if (errorText(error) !== recipientAdmissionWaiting) throw error;
      throw (await this.waitsForNewCode(chatId).catch(() => false))
        ? new ChatWaitingError(newCodeWaiting)
        : error;
    }
  }

  /** Whether somebody is let in only once a member has compared codes with them. */
  private async waitsForNewCode(chatId: string): Promise<boolean> {
    const { rosters, outside } = await this.log.rosters.groupDevices(chatId);
    return otherReaders(rosters, this.link.userId).some(({ userId }) => outside.has(userId));
  }

  /** A device that is in the group already can complete what another one began. */
  private async finishReadyEnrollment(chatId: string): Promise<boolean> {
    await this.log.welcomes.joinWelcomes(chatId);
    return this.finishJoined(chatId);
  }

  private async finishJoined(chatId: string): Promise<boolean> {
    if (!(await this.log.groups.localCheckpoint(chatId)).groupId) return false;
    await this.log.policy.enableReadyMembership(chatId);
    const state = await this.log.groups.groupState(chatId);
    const me = await this.link.identity();
    if (!hasMembershipPolicy(state) || !memberDevices(state).has(me.id)) return false;
    this.link.forgetAnswers();
    await this.log.receiving.sync(chatId);
    await this.log.membership.reconcileMembership(chatId, true);
    await this.complete(chatId);
    return true;
  }
}
