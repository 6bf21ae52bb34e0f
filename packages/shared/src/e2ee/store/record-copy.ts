import { copyJson } from '../../chat/protected-json-state';
import type { CryptoRecord } from '../crypto-record';
import { isHistoryField } from './record-text';

/** What is known of contacts. As long as nobody has learnt anything new, these are the same objects. */
const CONTACT_FIELDS = [
  'trustedRosters',
  'contactIdentityCheckpoints',
  'identityCandidates',
  'refusedIdentities',
  'contactPins',
  'contactSecurityEvents',
] as const;

export const contactFields = (record: CryptoRecord): readonly unknown[] =>
  CONTACT_FIELDS.map((name) => record[name]);

/**
 * A copy that can be changed and stored. Only what is known of contacts and the messages and events of the histories and their
 * lists must not be changed in place: they are frozen and shared with the original.
 */
export function workingCopy(record: CryptoRecord): CryptoRecord {
  return Object.fromEntries(
    Object.entries(record).map(([name, value]) => {
      if ((CONTACT_FIELDS as readonly string[]).includes(name)) return [name, value];
      return [name, isHistoryField(name) ? value && { ...value } : copyJson(value)];
    }),
  ) as unknown as CryptoRecord;
}

/** Frozen values are frozen throughout, so writing a record only costs its new parts. */
export function freeze<T>(value: T): T {
  if (typeof value !== 'object' || value === null || Object.isFrozen(value)) return value;
  for (const member of Object.values(value)) freeze(member);
  return Object.freeze(value);
}

export function without<T>(map: Record<string, T> | undefined, key: string): Record<string, T> | undefined {
  return map && Object.fromEntries(Object.entries(map).filter(([name]) => name !== key));
}
