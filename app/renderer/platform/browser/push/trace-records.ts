/*
 * Keeps a short log of push events in the browser's database. Appending and trimming share one
 * write transaction. For delivery, a batch is read with its keys, and those keys are handed back
 * to the delete function to remove just these events.
 */
import { openPushMetaDatabase, type PushTraceEvent } from './push-database';

const MOST_EVENTS = 256;
const BATCH = 32;
const LONGEST_AGE_MS = 24 * 60 * 60 * 1000;

/** Adds the event and drops what is too old or too much. Never fails. */
export async function appendPushTrace(event: PushTraceEvent): Promise<void> {
  try {
    const transaction = (await openPushMetaDatabase()).transaction('trace', 'readwrite');
    const { store } = transaction;
    await store.add(event);
    // Below the limit this is negative, so age alone decides. With 258 events it is 2: indexes 0
    // and 1 go whatever their age, and the loop ends at the first later one that is young enough.
    const surplus = (await store.count()) - MOST_EVENTS;
    const oldestTime = Date.now() - LONGEST_AGE_MS;
    // The oldest stand first.
    let cursor = await store.openCursor();
    for (let index = 0; cursor; index++) {
      const isKept = index >= surplus && Date.parse(String(cursor.value['occurredAt'])) >= oldestTime;
      if (isKept) break;
      await cursor.delete();
      cursor = await cursor.continue();
    }
    await transaction.done;
  } catch {
    // The trace is only for diagnosis.
  }
}

/** The oldest events with their keys. */
export async function readTraceBatch(): Promise<{ keys: number[]; events: PushTraceEvent[] }> {
  try {
    const { store } = (await openPushMetaDatabase()).transaction('trace');
    const [keys, stored] = await Promise.all([store.getAllKeys(null, BATCH), store.getAll(null, BATCH)]);
    return { keys, events: stored.map(({ id: _, ...event }) => event) };
  } catch {
    return { keys: [], events: [] };
  }
}

export async function deleteTraceEvents(keys: readonly number[]): Promise<boolean> {
  try {
    const transaction = (await openPushMetaDatabase()).transaction('trace', 'readwrite');
    // Waiting for the transaction too means that true stands for a committed deletion.
    await Promise.all([...keys.map((key) => transaction.store.delete(key)), transaction.done]);
    return true;
  } catch {
    return false;
  }
}
