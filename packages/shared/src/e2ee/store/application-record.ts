import { isPlainRecord } from '../../values';
import { type ContactTrustApplication, recordContactApplication } from '../contact-trust';
import type { CryptoRecord } from '../crypto-record';
import { type ApplicationPayload, recordApplications } from '../message-actions';
import { selfChatId } from './store-operation';

interface AcceptedMessage {
  payload: ApplicationPayload;
  senderDeviceId: string;
  senderUserId?: string;
  sequence: unknown;
  createdAt: unknown;
}

/** Returns the record with an application event that the service has accepted, own or received. */
export const withApplication = (
  userId: string,
  record: CryptoRecord,
  { chatId, ...message }: AcceptedMessage & { chatId: string },
): CryptoRecord => withApplications(userId, record, chatId, [message]);

/** Several at once: what comes in before known events makes the chat's whole history be derived again. */
export function withApplications(
  userId: string,
  record: CryptoRecord,
  chatId: string,
  messages: readonly AcceptedMessage[],
): CryptoRecord {
  const next = { ...record };
  recordApplications(next, chatId, messages.map(eventOf));
  for (const { payload } of messages) {
    if (chatId === selfChatId(userId)) recordDraft(next, payload);
    recordContactApplication(next, userId, chatId, payload as ContactTrustApplication);
  }
  return next;
}

const eventOf = ({ payload, senderDeviceId, senderUserId, sequence, createdAt }: AcceptedMessage) => ({
  payload,
  senderDeviceId,
  senderUserId: senderUserId ?? payload?.senderUserId ?? '',
  sequence: Number(sequence),
  createdAt: typeof createdAt === 'string' ? createdAt : new Date().toISOString(),
});

/** Drafts are only sent between the owner's devices. */
function recordDraft(record: CryptoRecord, payload: ApplicationPayload): void {
  if (!isPlainRecord(payload) || payload.kind !== 'draft') return;
  const { chatId, clientEventId } = payload;
  if (typeof chatId !== 'string' || typeof clientEventId !== 'string') return;
  record.draftPayloads = { ...record.draftPayloads, [chatId]: { clientEventId, payload } };
}
