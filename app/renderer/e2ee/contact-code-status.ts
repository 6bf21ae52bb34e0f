import type { ContactState } from './groups/rosters';

export const contactCodeStatusLabels = {
  unverified: 'Код не сверен',
  verified: 'Код сверен',
  changed: 'Код изменился — сверьте снова',
} as const satisfies Record<ContactState['status'], string>;

export function contactCodeStatusLabel({ status, groupScoped, groupAdmitted }: ContactState): string {
  if (status === 'changed' && groupScoped && groupAdmitted) return 'Новые ключи подключены, код не сверен';
  if (status === 'unverified' && groupScoped && !groupAdmitted) return 'Ждёт подключения — сверьте код';
  return contactCodeStatusLabels[status];
}

/** What a confirmation or a code on the screen holds for; empty when there is nothing to compare. */
export const verificationBinding = ({ targetUserId, payload, revision }: ContactState): string =>
  payload ? JSON.stringify([targetUserId, payload, revision]) : '';
