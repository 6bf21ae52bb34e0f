import type { HistoryMessage } from '../history-types';

/** A history as its reader has it. A list that is given out never changes, so comparing its rows tells what is new. */
interface GivenHistory {
  revision: string;
  rows: readonly HistoryMessage[];
}

export interface HistoryChanges {
  revision: string;
  /** How many rows the history has now. */
  length: number;
  /** Rows that are new or have changed, by their places. */
  changed: { index: number; row: HistoryMessage }[];
}

const MAX_GIVEN = 24;

/** By account and chat, the latest last. A reader that another one has displaced gets the whole history once more. */
const given = new Map<string, GivenHistory>();

export function historyChanges(
  userId: string,
  chatId: string,
  rows: readonly HistoryMessage[],
  since: unknown,
): HistoryChanges {
  const key = `${userId}:${chatId}`;
  const known = given.get(key);
  const before = known && known.revision === since ? known.rows : [];
  const isSame = known?.rows === rows;
  const revision = isSame ? known.revision : crypto.randomUUID();
  given.delete(key);
  given.set(key, { revision, rows });
  for (const oldest of given.keys()) {
    if (given.size <= MAX_GIVEN) break;
    given.delete(oldest);
  }
  const changed = rows.flatMap((row, index) => (row === before[index] ? [] : [{ index, row }]));
  return { revision, length: rows.length, changed };
}
