import { copyJson } from '../../chat/protected-json-state';
import type { CryptoRecord } from '../crypto-record';
import { isHistoryField } from './record-text';

/**
 * A copy that can be changed and stored. Only the messages and events of the histories and their lists must not be
 * changed in place: they are frozen and shared with the original.
 */
export function workingCopy(record: CryptoRecord): CryptoRecord {
  return Object.fromEntries(
    Object.entries(record).map(([name, value]) => [
      name,
      isHistoryField(name) ? value && { ...value } : copyJson(value),
    ]),
  ) as unknown as CryptoRecord;
}

/** Frozen values are frozen throughout, so writing a record only costs its new parts. */
export function freeze<T>(value: T): T {
  if (typeof value !== 'object' || value === null || Object.isFrozen(value)) return value;
  for (const member of Object.values(value)) freeze(member);
  return Object.freeze(value);
}
