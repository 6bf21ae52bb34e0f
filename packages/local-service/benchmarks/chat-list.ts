// Measures how fast the chat list is read with many long chats:  npx tsx packages/local-service/benchmarks/chat-list.ts
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startLocalService } from '../src/index';

const CHATS = 1000;
const MESSAGES = 1000;
const READS = 50;

async function measure(): Promise<void> {
  const dataFolder = mkdtempSync(join(tmpdir(), 'nadri-benchmark-'));
  const { service, origin, close } = await startLocalService({ dataFolder, port: 0 });
  try {
    const { database, chats, sessions } = service;
    // The id also serves as the email and its key, which gives each user distinct values without
    // inventing addresses.
    const addUser = (name: string) => {
      const id = randomUUID();
      database.run(
        `INSERT INTO users (id, email, emailKey, passwordHash, name, createdAt) VALUES (?1, ?1, ?1, '', ?2, 0)`,
        id,
        name,
      );
      return id;
    };
    const reader = database.write(() => {
      const readerId = addUser('Читатель');
      for (let number = 0; number < CHATS; number++) {
        const partner = addUser(`Собеседник ${number}`);
        const members = [readerId, partner].map((userId) => ({ userId, role: 'member' as const }));
        const chat = chats.create('direct', 'legacy_plain', members);
        // Written directly: a million ordinary sends would take too long.
        const first = chat.createdAt + 1;
        // The recursive query counts n from 0 to MESSAGES - 1 inside SQLite, so one statement
        // writes a whole chat. The chat's id in front of n keeps message ids distinct between
        // chats.
        database.run(
          `WITH RECURSIVE numbers (n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM numbers WHERE n < ?4 - 1)
           INSERT INTO messages (id, chatId, senderId, text, contentFormat, linkPreviewDisabled, mentions, createdAt,
             deliveredAt)
           SELECT ?1 || ':' || n, ?1, ?2, 'Сообщение номер ' || n, 'plain', 0, '[]', ?3 + n, 1 FROM numbers`,
          chat.id,
          partner,
          first,
          MESSAGES,
        );
        database.run(
          `INSERT INTO timeline (chatId, createdAt, entryId, kind, authorId, counts)
           SELECT chatId, createdAt, id, 'message', senderId, 1 FROM messages WHERE chatId = ?`,
          chat.id,
        );
        // The last entry is looked up in the timeline, so this has to run after the insertion
        // above.
        database.run(
          `UPDATE chats SET (lastEntryAt, lastEntryId, lastEntryKind) = (
             SELECT createdAt, entryId, kind FROM timeline WHERE chatId = chats.id ORDER BY createdAt DESC LIMIT 1
           ) WHERE id = ?`,
          chat.id,
        );
        // The partner wrote every message, so all of them are unread for the reader.
        database.run(
          'INSERT INTO chatStates (chatId, userId, unread) VALUES (?, ?, ?)',
          chat.id,
          readerId,
          MESSAGES,
        );
      }
      return readerId;
    });

    const { accessToken } = sessions.open(reader);
    const times: number[] = [];
    let size = 0;
    const before = process.cpuUsage();
    for (let read = 0; read < READS; read++) {
      const start = performance.now();
      const response = await fetch(`${origin}/chats`, {
        headers: { Authorization: `Bearer ${accessToken}` },
      });
      // Reading the whole body before the clock stops includes the transfer in the time, not just
      // the wait for the headers.
      size = (await response.arrayBuffer()).byteLength;
      times.push(performance.now() - start);
    }
    const { user, system } = process.cpuUsage(before);
    times.sort((first, second) => first - second);
    // Picks from the sorted times by rounding down: of 50 reads, 0.5 gives index 25, 0.95 gives 47
    // and 0.999 gives 49, the slowest.
    const at = (part: number) => `${(times[Math.floor(times.length * part)] ?? 0).toFixed(1)} ms`;
    console.log(`GET /chats with ${CHATS} chats of ${MESSAGES} messages, ${Math.round(size / 1024)} KiB`);
    console.log(`median ${at(0.5)}, 95 % ${at(0.95)}, slowest ${at(0.999)}`);
    // On a busy machine the times above depend mostly on its other work.
    const processorTime = (user + system) / 1000 / READS;
    console.log(`processor time for each, asking and answering: ${processorTime.toFixed(1)} ms`);
  } finally {
    // The service is stopped before its data folder is removed, also when a measurement has
    // failed.
    await close();
    rmSync(dataFolder, { recursive: true, force: true });
  }
}

void measure();
