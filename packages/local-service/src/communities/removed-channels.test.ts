/*
 * Runs a real service on a temporary folder and checks that the chats of removed channels are
 * deleted in the background. The tests act over HTTP as one registered member, and look into the
 * service's database for what no route shows. Since the deletion goes on after the answer, its end
 * is polled for, not expected at once. The last test reads query plans instead of data, to keep
 * each small deletion quick.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { LocalService } from '../index';
import { startTestService, TestClient } from '../testing/client';

/** Far more than is deleted at once. */
const MESSAGES = 20_000;

let dataFolder: string;
let service: LocalService;
let anna: TestClient;

beforeEach(async () => {
  dataFolder = mkdtempSync(join(tmpdir(), 'nadri-service-'));
  service = await startTestService({ dataFolder });
  anna = await TestClient.register(service.origin, 'Анна');
});
// The service is closed before its folder goes. After the restart test, this closes the second
// service, as the variable was assigned anew.
afterEach(async () => {
  await service.close();
  rmSync(dataFolder, { recursive: true });
});

/**
 * Founds a community with one message in its first channel, so a count of 1 later shows that its
 * history was left alone.
 */
async function found(name: string): Promise<{ id: string; chatId: string }> {
  const { community } = (await anna.post('/communities', { name, cryptoMode: 'legacy_plain' })).body;
  const [{ chatId }] = community.channels;
  await anna.post(`/chats/${chatId}/messages`, { text: name, clientMessageId: randomUUID() });
  return { id: community.id, chatId };
}
const countMessages = (chatId: string) =>
  service.service.database.get<{ count: number }>(
    'SELECT count(*) AS count FROM messages WHERE chatId = ?',
    chatId,
  )?.count;
const isGone = (chatId: string) => service.service.chats.find(chatId) === undefined;

it('answers others while the long history of a removed community is being deleted', async () => {
  const [old, other] = [await found('Старый клуб'), await found('Клуб')];
  // Writes the history straight into the table, as 20,000 requests would take too long. The
  // recursive query counts from 1 to MESSAGES, and each number gives an id and a time.
  service.service.database.run(
    `WITH RECURSIVE numbers (number) AS (SELECT 1 UNION ALL SELECT number + 1 FROM numbers WHERE number < ?)
     INSERT INTO messages (id, chatId, senderId, text, contentFormat, linkPreviewDisabled, mentions, createdAt)
     SELECT 'old-' || number, ?, ?, 'Привет', 'plain', 0, '[]', number FROM numbers`,
    MESSAGES,
    old.chatId,
    anna.id,
  );
  expect((await anna.delete(`/communities/${old.id}`, { communityName: 'Старый клуб' })).status).toBe(200);
  expect((await anna.get(`/chats/${old.chatId}/messages`)).status).toBe(404);
  // Some must be left right after the answer: at 500 rows a round, the 20,001 messages need 41
  // rounds.
  expect(countMessages(old.chatId)).toBeGreaterThan(0);
  await expect.poll(() => isGone(old.chatId)).toBe(true);
  expect([countMessages(old.chatId), countMessages(other.chatId)]).toEqual([0, 1]);
});

it('deletes the rest of it after a restart', async () => {
  const { chatId } = await found('Клуб');
  // As far as a service comes that ends at once.
  service.service.database.run('DELETE FROM communityChannels WHERE chatId = ?', chatId);
  // The same folder is opened again, so only the database can tell the new service what is left to
  // delete.
  await service.close();
  service = await startTestService({ dataFolder });
  await expect.poll(() => isGone(chatId)).toBe(true);
  expect(countMessages(chatId)).toBe(0);
});

it('finds by an index whatever belongs to a chat, so that deleting one does not read all others', () => {
  const { database } = service.service;
  const references = database.all<{ place: string; column: string }>(
    `SELECT tables.name AS place, keys."from" AS column FROM sqlite_schema AS tables
     JOIN pragma_foreign_key_list(tables.name) AS keys
     WHERE tables.type = 'table' AND keys."table" IN ('chats', 'messages', 'cryptoGroups')`,
  );
  // SQLite begins a plan step with SCAN when it goes through a whole table, and with SEARCH when
  // it can look rows up. The attachments column is added by hand because the query above lists
  // declared foreign keys only.
  const readsAll = [...references, { place: 'attachments', column: 'chatId' }].filter(({ place, column }) =>
    database
      .all<{ detail: string }>(`EXPLAIN QUERY PLAN SELECT 1 FROM ${place} WHERE ${column} = ''`)
      .some(({ detail }) => detail.startsWith('SCAN')),
  );
  // Without this, a query that found no references would let the next check pass on an empty list.
  expect(references.length).toBeGreaterThan(10);
  expect(readsAll).toEqual([]);
});
