/*
 * Carries out two decisions on another person's keys: accepting a compared code, and admitting
 * someone again after an account reset. The first turns the code into pins and publishes them
 * through the user's own group; the second goes ahead only if the contact already counts as
 * verified. Failures of either reach the caller.
 */
import { lastReset } from './chat-records';
import type { DeviceLink } from './device-link';
import type { GroupLog } from './groups/group-log';
import { contactSyncConflict } from './groups/self-delivery';
import type { SelfGroup } from './groups/self-group';
import { errorText } from './transport-errors';

/** Decisions of the user on the identities of others. */
export class Contacts {
  constructor(
    private readonly link: DeviceLink,
    private readonly log: GroupLog,
    private readonly selfGroup: SelfGroup,
  ) {}

  /** The user has compared the safety number with the participant. */
  async verifyContact(
    chatId: string,
    targetUserId: string,
    payload: string,
    revision: number,
  ): Promise<void> {
    const own = this.selfGroup;
    await own.syncSelf();
    const roster = await this.log.rosters.participantRoster(chatId, targetUserId);
    const { pins } = await this.link.store.contact_payload({ roster, targetUserId, payload, revision });
    try {
      await own.publishContactPins(pins);
    } catch (error) {
      // A conflict makes this device sync its own group again, but the error still goes on:
      // nothing is published a second time here, and repeating is left to the caller.
      if (errorText(error) === contactSyncConflict) await own.syncSelf();
      throw error;
    }
  }

  /** Lets a participant in again who has reset the account and whose new code the user has verified. */
  async approveGroupReset(chatId: string, targetUserId: string): Promise<void> {
    const rosters = await this.log.rosters.checkedRosters(chatId);
    if ((await this.log.rosters.contactView(targetUserId)).status !== 'verified') {
      throw new Error('SECURITY_CONTACT_VERIFICATION_REQUIRED');
    }
    // A participant who can't read, or whose roster shows no reset, ends in the error below.
    const roster = rosters.find(({ userId, canRead }) => canRead && userId === targetUserId);
    const event = roster && lastReset(roster);
    if (!event) throw new Error('SECURITY_RESET_ADMISSION_TARGET');
    const { groupId } = await this.log.groups.requireGroupState(chatId);
    await this.log.admissions.postResetAdmission(
      chatId,
      groupId,
      { roster, event },
      await this.link.identity(),
    );
    await this.log.membership.reconcileMembership(chatId);
    await this.log.receiving.sync(chatId);
  }
}
