import type { HistoryMessage } from '../history-types';

/**
 * A history as last sent to its reader. Lists that were sent never change, so comparing their rows shows what is new.
 */
interface GivenHistory {
  revision: string;
  rows: readonly HistoryMessage[];
}

export interface HistoryChanges {
  revision: string;
  /** The present number of rows. */
  length: number;
  /** New or changed rows, by their positions. */
  changed: { index: number; row: HistoryMessage }[];
}

const MAX_GIVEN = 24;

/** By account and chat, the most recent last. A reader whose entry was displaced gets the whole history again. */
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
