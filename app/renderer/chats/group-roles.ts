import type { ChatRole } from '@nadri/api-client';

/** Title and picture. */
export const canEditGroupInfo = (own: ChatRole): boolean => own !== 'member';

/** Inviting and adding people. */
export const canManageGroupMembers = (own: ChatRole): boolean => own !== 'member';

/** Messages of others in a plain group; in a protected one every member may. */
export const canDeleteGroupMessages = (own: ChatRole | undefined): boolean =>
  own === 'owner' || own === 'admin';

/** Making and unmaking admins, and handing over the group. */
export const canChangeGroupAdmins = (own: ChatRole, participant: ChatRole): boolean =>
  own === 'owner' && participant !== 'owner';

export const canRemoveGroupParticipant = (own: ChatRole, participant: ChatRole): boolean =>
  participant !== 'owner' && (own === 'owner' || (own === 'admin' && participant === 'member'));
