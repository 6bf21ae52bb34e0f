import { ownEntry } from '../../values';
import type { ByChat, CryptoRecord, WithheldMessage } from '../crypto-record';
import { withApplication, withApplications } from './application-record';

/**
 * The record with a message that may not be shown yet: its sender's account was reset, and nobody whom this device
 * believes has accepted the new keys. Throws if no history would take it.
 */
export function withhold(
  userId: string,
  record: CryptoRecord,
  chatId: string,
  message: WithheldMessage,
): CryptoRecord {
  const { id, publicKey, state } = record;
  withApplication(userId, { id, publicKey, state }, { chatId, ...message });
  const messages = [...(ownEntry(record.withheldMessages, chatId) ?? []), message];
  return { ...record, withheldMessages: { ...record.withheldMessages, [chatId]: messages } };
}

/** Takes over what another device of the account withholds: once read, a message can't be decrypted again. */
export function mergeWithheld(
  userId: string,
  record: CryptoRecord,
  incoming: ByChat<WithheldMessage[]>,
): void {
  for (const [chatId, messages] of Object.entries(incoming)) {
    const known = [record.withheldMessages, record.applicationEventsByChat].flatMap(
      (lists) => ownEntry<readonly Pick<WithheldMessage, 'payload'>[]>(lists, chatId) ?? [],
    );
    const ids = new Set(known.map(({ payload }) => payload.clientEventId));
    for (const message of messages) {
      if (!ids.has(message.payload.clientEventId)) {
        record.withheldMessages = withhold(userId, record, chatId, message).withheldMessages;
      }
    }
  }
}

/**
 * The same record, unless messages can be shown by now: those whose devices still belong to their senders, by `owners`,
 * and are not `undecided` any more.
 */
export function releaseWithheld(
  userId: string,
  record: CryptoRecord,
  chatId: string,
  owners: Record<string, string>,
  undecided: readonly string[],
): CryptoRecord {
  const withheld = ownEntry(record.withheldMessages, chatId) ?? [];
  const released = withheld.filter(
    ({ senderDeviceId, senderUserId }) =>
      ownEntry(owners, senderDeviceId) === senderUserId && !undecided.includes(senderDeviceId),
  );
  if (!released.length) return record;
  const { [chatId]: _, ...others } = record.withheldMessages!;
  const rest = withheld.filter((message) => !released.includes(message));
  const withheldMessages = rest.length ? { ...others, [chatId]: rest } : others;
  return withReleased(userId, { ...record, withheldMessages }, chatId, released);
}

/**
 * Together, since each message that comes in between others makes the whole history be derived again. As with messages that
 * are shown at once, what no history takes has no effect; it is looked for by halves.
 */
function withReleased(
  userId: string,
  record: CryptoRecord,
  chatId: string,
  messages: readonly WithheldMessage[],
): CryptoRecord {
  try {
    return withApplications(userId, record, chatId, messages);
  } catch {
    if (messages.length === 1) return record;
    const middle = messages.length >> 1;
    const first = withReleased(userId, record, chatId, messages.slice(0, middle));
    return withReleased(userId, first, chatId, messages.slice(middle));
  }
}
