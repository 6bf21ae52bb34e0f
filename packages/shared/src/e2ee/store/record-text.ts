import type { CryptoRecord } from '../crypto-record';
import { utf8 } from '../encoding';

/** Fields that grow with the history: lists by chat. */
export const HISTORY_FIELDS = [
  'applicationEventsByChat',
  'historyBaseByChat',
  'historyByChat',
  'withheldMessages',
] as const;
const ITEMS_PER_BLOCK = 128;
/** The keys of hundreds of large groups are one text of many megabytes. Copied whole, it would keep the garbage collector busy. */
const TEXT_PIECE = 32 * 1024;

/** A list of a history, with the result for each block of its items. */
export interface ListBlocks<Block> {
  list: readonly unknown[];
  blocks: Block[];
}

/** Blocks are texts in UTF-8; joined they are the list without its brackets. */
type ListText = ListBlocks<Uint8Array>;

export const isHistoryField = (name: string): name is (typeof HISTORY_FIELDS)[number] =>
  (HISTORY_FIELDS as readonly string[]).includes(name);

/** Texts of a record's histories, by field and chat. */
export type HistoryTexts = ReadonlyMap<string, ListText>;

/**
 * The record's JSON text in pieces of UTF-8, generated on demand. Texts of unchanged histories are reused, so the cost
 * depends only on what has changed. An item that is the same object must therefore have the same value. Returns the
 * histories' texts at the end.
 */
export function* recordText(
  record: CryptoRecord,
  previous: HistoryTexts = new Map(),
): Generator<Uint8Array, HistoryTexts> {
  const histories = new Map<string, ListText>();
  let separator = '{';
  for (const [name, value] of Object.entries(record)) {
    if (value === undefined) continue;
    const start = `${separator}${JSON.stringify(name)}:`;
    separator = ',';
    if (typeof value === 'string') {
      yield utf8(`${start}"`);
      for (let from = 0; from < value.length; from += TEXT_PIECE)
        yield utf8(JSON.stringify(value.slice(from, from + TEXT_PIECE)).slice(1, -1));
      yield utf8('"');
      continue;
    }
    if (!isHistoryField(name)) {
      yield utf8(start + JSON.stringify(value));
      continue;
    }
    yield utf8(`${start}{`);
    let listSeparator = '';
    for (const [chatId, list] of Object.entries(value as Record<string, readonly unknown[]>)) {
      yield utf8(`${listSeparator}${JSON.stringify(chatId)}:[`);
      listSeparator = '],';
      const key = `${name}:${chatId}`;
      const blocks: Uint8Array[] = [];
      for (const block of blocksOf(list, previous.get(key), blockText)) {
        blocks.push(block);
        yield block;
      }
      histories.set(key, { list, blocks });
    }
    yield utf8(listSeparator ? ']}' : '}');
  }
  yield utf8('}');
  return histories;
}

const blockText = (items: readonly unknown[], start: number) =>
  utf8((start ? ',' : '') + JSON.stringify(items).slice(1, -1));

/** Converts each block of items, reusing the result if the items are the same as before. */
export function* blocksOf<Block>(
  list: readonly unknown[],
  previous: ListBlocks<Block> | undefined,
  make: (items: readonly unknown[], start: number) => Block,
): Iterable<Block> {
  if (previous?.list === list) {
    yield* previous.blocks;
    return;
  }
  for (let start = 0; start < list.length; start += ITEMS_PER_BLOCK) {
    const items = list.slice(start, start + ITEMS_PER_BLOCK);
    const known = previous?.list.slice(start, start + ITEMS_PER_BLOCK);
    const isSame = known?.length === items.length && items.every((item, index) => item === known[index]);
    yield (isSame ? previous?.blocks[start / ITEMS_PER_BLOCK] : undefined) ?? make(items, start);
  }
}

/** The items of each block. */
export function itemsOfBlocks<Block>({ list, blocks }: ListBlocks<Block>): [Block, readonly unknown[]][] {
  return blocks.map((block, index) => [
    block,
    list.slice(index * ITEMS_PER_BLOCK, (index + 1) * ITEMS_PER_BLOCK),
  ]);
}
