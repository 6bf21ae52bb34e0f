/*
 * Applies one accepted event to a copy of the record and returns the copy. Messages, drafts and
 * contact trust are handled in turn on that same copy, and drafts only if the event came in the
 * user's own chat.
 */
import { isPlainRecord } from '../../values';
import { type ContactTrustApplication, recordContactApplication } from '../contact-trust';
import type { CryptoRecord } from '../crypto-record';
import { type ApplicationPayload, recordApplication } from '../message-actions';
import { selfChatId } from './store-operation';

export interface AcceptedApplication {
  chatId: string;
  payload: ApplicationPayload;
  senderDeviceId: string;
  senderUserId?: string;
  sequence: unknown;
  createdAt: unknown;
}

/** Returns the record with an application event that the service has accepted, own or received. */
export function withApplication(
  userId: string,
  record: CryptoRecord,
  { chatId, payload, senderDeviceId, senderUserId, sequence, createdAt }: AcceptedApplication,
): CryptoRecord {
  // A shallow copy: nested objects are still shared with `record`, so `recordDraft` replaces
  // `draftPayloads` instead of changing it.
  const next = { ...record };
  const time = typeof createdAt === 'string' ? createdAt : new Date().toISOString();
  recordApplication(next, chatId, payload, senderDeviceId, Number(sequence), time, senderUserId);
  if (chatId === selfChatId(userId)) recordDraft(next, payload);
  recordContactApplication(next, userId, chatId, payload as ContactTrustApplication);
  return next;
}

/** Drafts are only sent between the owner's devices. */
function recordDraft(record: CryptoRecord, payload: ApplicationPayload): void {
  if (!isPlainRecord(payload) || payload.kind !== 'draft') return;
  // The chat the draft is meant for, not the one that carried the event. A later draft for it
  // replaces the earlier one.
  const { chatId, clientEventId } = payload;
  if (typeof chatId !== 'string' || typeof clientEventId !== 'string') return;
  record.draftPayloads = { ...record.draftPayloads, [chatId]: { clientEventId, payload } };
}
