import { PROTECTED_STORAGE_FULL } from '@nadri/shared/chat/protected-json-state';
import { sharedConnection } from './shared-connection';

/** Everything protected lies in one store, under texts as keys. */
const STORE = 'identities';

const openIdentityDatabase = sharedConnection<unknown>('nadri-e2ee-v1', 1, (database) => {
  database.createObjectStore(STORE);
});

export async function readEntry(key: string): Promise<unknown> {
  return (await openIdentityDatabase()).get(STORE, key);
}

/** All entries whose keys begin with the text. */
export async function readEntries(prefix: string): Promise<Map<string, unknown>> {
  const { store } = (await openIdentityDatabase()).transaction(STORE);
  const range = startingWith(prefix);
  const [keys, values] = await Promise.all([store.getAllKeys(range), store.getAll(range)]);
  return new Map(keys.map((key, index) => [String(key), values[index]]));
}

/** Writes all or nothing, and nothing unless the expected entry is there; when it completes, it is on the disk. */
export async function changeEntries(
  added: Iterable<readonly [key: string, value: unknown]>,
  removed: Iterable<string | IDBKeyRange> = [],
  expected?: readonly [key: string, value: string | undefined],
): Promise<void> {
  const database = await openIdentityDatabase();
  const transaction = database.transaction(STORE, 'readwrite', { durability: 'strict' });
  if (expected && (await transaction.store.get(expected[0])) !== expected[1]) {
    throw new Error('Secure storage has changed meanwhile');
  }
  const steps = [
    ...[...removed].map((key) => transaction.store.delete(key)),
    ...[...added].map(([key, value]) => transaction.store.put(value, key)),
  ];
  try {
    await Promise.all([...steps, transaction.done]);
  } catch (error) {
    if ((error as DOMException).name !== 'QuotaExceededError') throw error;
    throw new Error(PROTECTED_STORAGE_FULL);
  }
}

export const startingWith = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`);
