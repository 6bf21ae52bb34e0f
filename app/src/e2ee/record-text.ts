import type { CryptoRecord } from '@nadri/shared/e2ee/crypto-record';

/** Fields that grow with the whole history: lists by chat. */
const HISTORY_FIELDS = ['applicationEventsByChat', 'historyBaseByChat', 'historyByChat'] as const;
const ITEMS_PER_BLOCK = 128;

interface ListText {
  list: readonly unknown[];
  /** The items' texts joined by commas, a block of items each. */
  blocks: string[];
}

export const isHistoryField = (name: string): name is (typeof HISTORY_FIELDS)[number] =>
  (HISTORY_FIELDS as readonly string[]).includes(name);

/** Texts of a record's histories, by field and chat. */
export type HistoryTexts = ReadonlyMap<string, ListText>;

/**
 * The record's JSON text, made with the texts of the histories as they were, so that it costs only what has changed
 * since. An item that is still the same object must still be the same value.
 */
export function serializeRecord(
  record: CryptoRecord,
  previous: HistoryTexts = new Map(),
): { text: string; histories: HistoryTexts } {
  const histories = new Map<string, ListText>();
  // One flat list of pieces, joined once: each further copy of a long history is felt.
  const pieces: string[] = [];
  for (const [name, value] of Object.entries(record)) {
    if (value === undefined) continue;
    pieces.push(pieces.length ? ',' : '{', JSON.stringify(name), ':');
    if (!isHistoryField(name)) {
      pieces.push(JSON.stringify(value));
      continue;
    }
    pieces.push('{');
    Object.entries(value as Record<string, readonly unknown[]>).forEach(([chatId, list], index) => {
      const key = `${name}:${chatId}`;
      const blocks = blockTexts(list, previous.get(key));
      histories.set(key, { list, blocks });
      pieces.push(index ? ',' : '', JSON.stringify(chatId), ':[');
      for (const block of blocks) pieces.push(block, ',');
      // In place of the last block's comma.
      if (blocks.length) pieces.pop();
      pieces.push(']');
    });
    pieces.push('}');
  }
  pieces.push('}');
  return { text: pieces.join(''), histories };
}

function blockTexts(list: readonly unknown[], previous: ListText | undefined): string[] {
  if (previous?.list === list) return previous.blocks;
  const blocks: string[] = [];
  for (let start = 0; start < list.length; start += ITEMS_PER_BLOCK) {
    const items = list.slice(start, start + ITEMS_PER_BLOCK);
    const known = previous?.list.slice(start, start + ITEMS_PER_BLOCK);
    const isSame = known?.length === items.length && items.every((item, index) => item === known[index]);
    const text = isSame ? previous?.blocks[start / ITEMS_PER_BLOCK] : undefined;
    blocks.push(text ?? JSON.stringify(items).slice(1, -1));
  }
  return blocks;
}
