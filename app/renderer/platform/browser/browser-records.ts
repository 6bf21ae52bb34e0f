import type { CryptoRecord } from '@nadri/shared/e2ee/crypto-record';
import { freeze, workingCopy } from '@nadri/shared/e2ee/store/record-copy';
import { blocksOf, HISTORY_FIELDS, type ListBlocks } from '@nadri/shared/e2ee/store/record-text';
import { changeEntries, readEntries, readEntry } from './identity-database';
import { createStorageKey, type Sealed, seal, unseal } from './sealed';

/** The record without its histories: in their place stand the names of their blocks. */
type StoredRecord = Sealed & Pick<CryptoRecord, 'id' | 'publicKey'> & { key: CryptoKey };

interface KeptRecord {
  userId: string;
  version: string;
  key: CryptoKey;
  record: CryptoRecord;
  /** By field and chat: the names of the blocks in which the list is stored. */
  histories: Map<string, ListBlocks<string>>;
}

/** Entries written in one go with the record. */
export interface EntryChanges {
  added?: readonly (readonly [key: string, value: unknown])[];
  removed?: readonly string[];
}

/** Changes with every write, so that a tab notices what another one has written. */
const versionKey = (userId: string) => `version:${userId}`;
const blockPrefix = (userId: string) => `history:${userId}:`;

/**
 * The protected record of each account. Histories lie in blocks of their own, each encrypted once, so that a message
 * costs the same in a long history as in a short one. The last record stays in memory, opened, as long as no other tab
 * writes it. To be used under the account's lock.
 */
export class BrowserRecords {
  private kept: KeptRecord | undefined;

  /** The record for reading only: it is frozen. Null when the account has none. */
  async read(userId: string): Promise<CryptoRecord | null> {
    const version = await readEntry(versionKey(userId));
    if (typeof version !== 'string') return null;
    const known = this.kept;
    if (known?.userId === userId && known.version === version) return known.record;
    try {
      this.kept = await load(userId, version);
      return this.kept.record;
    } catch (error) {
      console.error('[crypto] The protected record is unreadable', error);
      throw new Error('Crypto state unavailable or damaged');
    }
  }

  /** Replaces the record as it was read last, or makes the first one. */
  async write(userId: string, changed: CryptoRecord, changes: EntryChanges = {}): Promise<void> {
    const previous = this.kept?.userId === userId ? this.kept : undefined;
    this.kept = undefined;
    const record = freeze(workingCopy(changed));
    const key = previous?.key ?? (await createStorageKey());

    const fresh = new Map<string, readonly unknown[]>();
    const histories: KeptRecord['histories'] = new Map();
    const addBlock = (items: readonly unknown[]) => {
      const name = crypto.randomUUID();
      fresh.set(name, items);
      return name;
    };
    const index = mapHistories(record, (list, place) => {
      const blocks = [...blocksOf(list, previous?.histories.get(place), addBlock)];
      histories.set(place, { list, blocks });
      return blocks;
    });

    const { id, publicKey } = record;
    const secret = { ...record, ...index, id: undefined, publicKey: undefined };
    const prefix = blockPrefix(userId);
    const [sealed, ...blocks] = await Promise.all([
      seal(key, userId, JSON.stringify(secret)),
      ...Array.from(fresh, async ([name, items]) => {
        const place = prefix + name;
        return [place, await seal(key, place, JSON.stringify(items))] as const;
      }),
    ]);
    const stored: StoredRecord = { id, publicKey, key, ...sealed };
    const version = crypto.randomUUID();
    const names = blockNames(histories);
    const unused = [...blockNames(previous?.histories)].filter((name) => !names.has(name));
    await changeEntries(
      [[userId, stored], [versionKey(userId), version], ...blocks, ...(changes.added ?? [])],
      [...unused.map((name) => prefix + name), ...(changes.removed ?? [])],
    );
    this.kept = { userId, version, key, record, histories };
  }
}

async function load(userId: string, version: string): Promise<KeptRecord> {
  const prefix = blockPrefix(userId);
  const [stored, entries] = await Promise.all([readEntry(userId), readEntries(prefix)]);
  const { id, publicKey, key, ...sealed } = stored as StoredRecord;
  const secret = JSON.parse(await unseal(key, userId, sealed)) as CryptoRecord;
  const blocks = new Map(
    await Promise.all(
      Array.from(entries, async ([place, block]): Promise<[string, unknown[]]> => {
        return [place.slice(prefix.length), JSON.parse(await unseal(key, place, block as Sealed))];
      }),
    ),
  );
  const histories: KeptRecord['histories'] = new Map();
  const lists = mapHistories(secret, (names, place) => {
    const list = names.flatMap((name) => {
      const items = blocks.get(name as string);
      if (!items) throw new Error('A part of the history is missing');
      return items;
    });
    histories.set(place, { list, blocks: names as string[] });
    return list;
  });
  return { userId, version, key, record: freeze({ ...secret, ...lists, id, publicKey }), histories };
}

/** The record's histories with something else in place of each list. */
function mapHistories<T>(
  record: CryptoRecord,
  change: (list: readonly unknown[], place: string) => T,
): Record<string, Record<string, T>> {
  return Object.fromEntries(
    HISTORY_FIELDS.filter((field) => record[field]).map((field) => [
      field,
      Object.fromEntries(
        Object.entries(record[field] ?? {}).map(([chatId, list]) => [
          chatId,
          change(list, `${field}:${chatId}`),
        ]),
      ),
    ]),
  );
}

const blockNames = (histories: KeptRecord['histories'] = new Map()): Set<string> =>
  new Set(Array.from(histories.values(), ({ blocks }) => blocks).flat());
