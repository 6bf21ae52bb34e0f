import { ownEntry } from '../../values';
import type { CryptoRecord, WithheldMessage } from '../crypto-record';
import { withApplication } from './application-record';

/**
 * The record with a message that may not be shown yet: its sender's account was reset, and nobody whom this device
 * believes has accepted the new keys.
 */
export function withhold(record: CryptoRecord, chatId: string, message: WithheldMessage): CryptoRecord {
  const messages = [...(ownEntry(record.withheldMessages, chatId) ?? []), message];
  return { ...record, withheldMessages: { ...record.withheldMessages, [chatId]: messages } };
}

/** The same record, unless messages can be shown by now: those whose devices are not `undecided` any more. */
export function releaseWithheld(
  userId: string,
  record: CryptoRecord,
  chatId: string,
  undecided: readonly string[],
): CryptoRecord {
  const withheld = ownEntry(record.withheldMessages, chatId) ?? [];
  const released = withheld.filter(({ senderDeviceId }) => !undecided.includes(senderDeviceId));
  if (!released.length) return record;
  const { [chatId]: _, ...others } = record.withheldMessages!;
  const rest = withheld.filter((message) => !released.includes(message));
  const withheldMessages = rest.length ? { ...others, [chatId]: rest } : others;
  return released.reduce<CryptoRecord>(
    (next, message) => {
      try {
        return withApplication(userId, next, { chatId, ...message });
      } catch {
        // As with messages that are shown at once: what no history takes has no effect.
        return next;
      }
    },
    { ...record, withheldMessages },
  );
}
