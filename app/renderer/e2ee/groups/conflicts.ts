import {
  ChatWaitingError,
  groupRekeyWaiting,
  isGroupChangeRefused,
  isGroupMaterialPending,
} from '@nadri/shared/e2ee/enrollment-error';
import { apiFailureStatus, errorText } from '../transport-errors';

/** In a busy chat somebody else is often first. */
export const MAX_CONFLICTS = 8;

/** The group has changed while a commit was being prepared. Where nobody tries again at once, the outbox will. */
export class GroupMovedError extends ChatWaitingError {
  constructor() {
    super(groupRekeyWaiting);
  }
}

export const isConflict = (error: unknown): boolean =>
  error instanceof GroupMovedError || apiFailureStatus(error) === 409;

const LONGEST_CONFLICT_PAUSE_MS = 100;

/** Members who try again at the same moment would only meet again. */
export const pauseAfterConflict = (conflicts: number): Promise<void> =>
  new Promise((resolve) => setTimeout(resolve, Math.random() * LONGEST_CONFLICT_PAUSE_MS * conflicts));

export const cancelledText = 'Отправка отменена.';

/** The service's own words on why an event can never be taken. */
export function assertEventNotRefused(error: unknown): void {
  const text = errorText(error);
  if (text.includes('SEND_CANCELLED')) throw new Error(cancelledText);
  if (text.includes('Event ID reused with different bytes')) throw new Error('SECURITY_MLS_EVENT_ID_REUSED');
}

export const identityChanged = 'SECURITY_CONTACT_IDENTITY_CHANGED';

/** A participant has reset the account, and neither another member nor the user has accepted the new keys in the group. */
export const resetAdmissionRequired = 'CHAT_RESET_ADMISSION_REQUIRED';

export const isIdentityChanged = (error: unknown): boolean =>
  errorText(error).startsWith(identityChanged) || errorText(error) === resetAdmissionRequired;

/** A group that can't go on now though nothing is wrong with it: others must not wait for it. */
export const isGroupWaiting = (error: unknown): boolean =>
  isGroupMaterialPending(error) || isIdentityChanged(error);

/** Only its user or another member can help such a chat. No other chat may wait for that. */
export const isStuck = (error: unknown): boolean => isGroupChangeRefused(error) || isIdentityChanged(error);

/** Somebody whom this device doesn't know would come into a group. */
export const untrustedLeaf = 'SECURITY_UNTRUSTED_MLS_LEAF';
