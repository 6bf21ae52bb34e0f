import { copyJson } from '../../chat/protected-json-state';
import type { CryptoRecord } from '../crypto-record';
import { isHistoryField } from './record-text';

/**
 * A copy for changing and writing back. Everything in it may be changed but the messages and events of the histories and
 * their lists: they are shared with the original, frozen, and can only be replaced.
 */
export function workingCopy(record: CryptoRecord): CryptoRecord {
  return Object.fromEntries(
    Object.entries(record).map(([name, value]) => [
      name,
      isHistoryField(name) ? value && { ...value } : copyJson(value),
    ]),
  ) as unknown as CryptoRecord;
}

/** What is frozen already is frozen throughout, so a written record costs only its new parts. */
export function freeze<T>(value: T): T {
  if (typeof value !== 'object' || value === null || Object.isFrozen(value)) return value;
  for (const member of Object.values(value)) freeze(member);
  return Object.freeze(value);
}
