import { startCryptoTimer, withCryptoTiming } from '@nadri/shared/e2ee/crypto-diagnostics';
import type { CryptoRecord } from '@nadri/shared/e2ee/crypto-record';
import { freeze, workingCopy } from '@nadri/shared/e2ee/store/record-copy';
import {
  blocksOf,
  HISTORY_FIELDS,
  itemsOfBlocks,
  type ListBlocks,
} from '@nadri/shared/e2ee/store/record-text';
import { changeEntries, readEntries, readEntry } from './identity-database';
import { createStorageKey, type Sealed, seal, unseal } from './sealed';

/** The record without its histories: in their place stand the names of their blocks. */
type StoredRecord = Sealed & Pick<CryptoRecord, 'id' | 'publicKey'> & { key: CryptoKey };

/**
 * The names of the blocks with withheld messages have a field of their own: earlier versions, also in a tab that is still
 * open, keep such messages in the record itself.
 */
type SealedRecord = CryptoRecord & { withheldBlocks?: CryptoRecord['withheldMessages'] };

interface OpenedRecord {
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
 * costs the same in a long history as in a short one. The last record stays in memory, opened: when another tab has
 * changed it, only what is new is read. To be used under the account's lock; several accounts may be in use at once.
 */
export class BrowserRecords {
  private latest: OpenedRecord | undefined;
  /** How the records in use are stored. */
  private readonly opened = new WeakMap<CryptoRecord, OpenedRecord>();

  /** The record for reading only: it is frozen. Null when the account has none. */
  async read(userId: string): Promise<CryptoRecord | null> {
    const version = await readEntry(versionKey(userId));
    if (typeof version !== 'string') return null;
    const known = this.latest;
    if (known?.userId === userId && known.version === version) return known.record;
    try {
      return this.remember(await load(userId, version, known?.userId === userId ? known : undefined));
    } catch (error) {
      console.error('[crypto] The protected record is unreadable', error);
      throw new Error('Crypto state unavailable or damaged');
    }
  }

  /**
   * Replaces a record as it was read, or null by the account's first one. Fails if something else is stored by now:
   * the browser may delete its data at any moment, and a write only contains the history's new parts. Returns the record
   * as stored.
   */
  write(
    userId: string,
    replaced: CryptoRecord | null,
    changed: CryptoRecord,
    changes: EntryChanges = {},
  ): Promise<CryptoRecord> {
    return withCryptoTiming('store.persist', {}, () => this.persist(userId, replaced, changed, changes));
  }

  private async persist(
    userId: string,
    replaced: CryptoRecord | null,
    changed: CryptoRecord,
    changes: EntryChanges,
  ): Promise<CryptoRecord> {
    const previous = replaced ? this.opened.get(replaced) : undefined;
    if (replaced && !previous) throw new Error('The record to replace was not read here');
    const record = freeze(workingCopy(changed));
    const key = previous?.key ?? (await createStorageKey());

    const fresh = new Map<string, readonly unknown[]>();
    const histories: OpenedRecord['histories'] = new Map();
    const addBlock = (items: readonly unknown[]) => {
      const name = crypto.randomUUID();
      fresh.set(name, items);
      return name;
    };
    const { withheldMessages: withheldBlocks, ...index } = mapHistories(record, (list, place) => {
      const blocks = [...blocksOf(list, previous?.histories.get(place), addBlock)];
      histories.set(place, { list, blocks });
      return blocks;
    });

    const { id, publicKey } = record;
    const elsewhere = { id: undefined, publicKey: undefined, withheldMessages: undefined };
    const secret = { ...record, ...index, withheldBlocks, ...elsewhere };
    const prefix = blockPrefix(userId);
    const finishSerializing = startCryptoTimer('store.serialize');
    const text = JSON.stringify(secret);
    const texts = Array.from(fresh, ([name, items]) => [prefix + name, JSON.stringify(items)] as const);
    finishSerializing();
    const [sealed, ...blocks] = await withCryptoTiming('store.encrypt', {}, () =>
      Promise.all([
        seal(key, userId, text),
        ...texts.map(async ([place, block]) => [place, await seal(key, place, block)] as const),
      ]),
    );
    const stored: StoredRecord = { id, publicKey, key, ...sealed };
    const version = crypto.randomUUID();
    const names = blockNames(histories);
    const unused = [...blockNames(previous?.histories)].filter((name) => !names.has(name));
    await changeEntries(
      [[userId, stored], [versionKey(userId), version], ...blocks, ...(changes.added ?? [])],
      [...unused.map((name) => prefix + name), ...(changes.removed ?? [])],
      [versionKey(userId), previous?.version],
    );
    return this.remember({ userId, version, key, record, histories });
  }

  private remember(opened: OpenedRecord): CryptoRecord {
    this.latest = opened;
    this.opened.set(opened.record, opened);
    return opened.record;
  }
}

/** Of the histories, only those blocks are read that the record before did not have: most of them never change. */
async function load(userId: string, version: string, before?: OpenedRecord): Promise<OpenedRecord> {
  const stored = await withCryptoTiming('store.read', {}, () => readEntry(userId));
  const { id, publicKey, key, ...sealed } = stored as StoredRecord;
  const opened = await withCryptoTiming('store.decrypt', {}, async () => {
    return JSON.parse(await unseal(key, userId, sealed)) as SealedRecord;
  });
  const { withheldBlocks, withheldMessages: inRecord = {}, ...rest } = opened;
  const secret = { ...rest, withheldMessages: withheldBlocks };
  const blocks = new Map(Array.from(before?.histories.values() ?? [], itemsOfBlocks).flat());
  const missing: string[] = [];
  mapHistories(secret, (names) => {
    for (const name of names as string[]) if (!blocks.has(name)) missing.push(name);
  });
  for (const [name, items] of await readBlocks(userId, key, missing)) blocks.set(name, items);

  const histories: OpenedRecord['histories'] = new Map();
  const lists = mapHistories(secret, (list, place) => {
    const names = list as string[];
    const known = before?.histories.get(place);
    const isSame = known?.blocks.join() === names.join();
    const items = isSame ? known!.list : names.flatMap((name) => blocks.get(name)!);
    histories.set(place, { list: items, blocks: names });
    return items;
  });
  for (const [chatId, messages] of Object.entries(inRecord)) {
    const { withheldMessages = {} } = lists;
    lists['withheldMessages'] = {
      ...withheldMessages,
      [chatId]: [...(withheldMessages[chatId] ?? []), ...messages],
    };
  }
  return { userId, version, key, record: freeze({ ...secret, ...lists, id, publicKey }), histories };
}

/** More than that are read in one go. */
const FEW_BLOCKS = 32;

async function readBlocks(userId: string, key: CryptoKey, names: readonly string[]) {
  const prefix = blockPrefix(userId);
  const readOne = async (name: string) => [prefix + name, await readEntry(prefix + name)] as const;
  const entries = await withCryptoTiming('store.read', {}, async () =>
    names.length > FEW_BLOCKS ? readEntries(prefix) : new Map(await Promise.all(names.map(readOne))),
  );
  return withCryptoTiming('store.decrypt', {}, () =>
    Promise.all(
      names.map(async (name): Promise<[string, unknown[]]> => {
        const block = entries.get(prefix + name);
        if (!block) throw new Error('A part of the history is missing');
        return [name, JSON.parse(await unseal(key, prefix + name, block as Sealed))];
      }),
    ),
  );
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

const blockNames = (histories: OpenedRecord['histories'] = new Map()): Set<string> =>
  new Set(Array.from(histories.values(), ({ blocks }) => blocks).flat());
