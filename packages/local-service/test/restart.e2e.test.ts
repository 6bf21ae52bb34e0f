/*
 * Runs the service as a separate process, kills it without warning and starts it again on the same
 * data folder to check what survives. The tests share that folder and the running process, so each
 * start has to follow the end of the process before it. Within a test the service returns on its
 * old port, because the client keeps its origin.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it, vi } from 'vitest';
import { TestClient } from '../src/testing/client';

const MESSAGES = 1000;
const SENDERS = 8;

const dataFolder = mkdtempSync(join(tmpdir(), 'nadri-restart-'));
let running: ChildProcess | undefined;

/**
 * Port "0" lets the system choose one; the address is then read from what the process prints.
 */
async function start(port: string): Promise<string> {
  const script = join(import.meta.dirname, '../src/cli.ts');
  const args = ['--import', 'tsx', script, '--data', dataFolder, '--port', port];
  const child = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] });
  // Stored before the address is known, so that afterAll can also end a process that never printed
  // one.
  running = child;
  let output = '';
  for await (const chunk of child.stdout) {
    output += chunk;
    const origin = /http:\S+/.exec(output)?.[0];
    if (origin) return origin;
  }
  throw new Error(`The service did not start: ${output}`);
}

async function kill(): Promise<void> {
  // A process that has already ended sends no further "exit", and waiting for it would hang. One
  // ended by a signal has no exit code, hence both checks.
  if (!running || running.exitCode !== null || running.signalCode !== null) return;
  running.kill('SIGKILL');
  await once(running, 'exit');
}

afterAll(async () => {
  await kill();
  rmSync(dataFolder, { recursive: true, force: true });
});

it('loses and doubles nothing when it is killed in the middle of a thousand sends', async () => {
  const origin = await start('0');
  const client = await TestClient.register(origin);
  const { chatId } = (await client.post('/chats/group', { title: 'Много', participantIds: [] })).body;

  const answered = new Map<number, string>();
  const repeated = new Set<number>();
  let restarted: Promise<string> | null = null;
  const restart = async () => {
    await kill();
    return start(new URL(origin).port);
  };

  let next = 0;
  const sendAll = async () => {
    // The senders share one counter. Nothing is awaited between reading and raising it, so each
    // number goes to one sender.
    for (let number = next++; number < MESSAGES; number = next++) {
      while (!answered.has(number)) {
        try {
          // A repeated send carries the same clientMessageId, by which the service can recognise a
          // message whose answer was lost.
          const message = { text: `№ ${number}`, clientMessageId: `message-${number}` };
          const { status, body } = await client.post(`/chats/${chatId}/messages`, message);
          expect(status).toBe(200);
          answered.set(number, body.messageId);
          // True once, at the 500th answer. The restart is not awaited here, so the other senders
          // still have requests under way when the process dies.
          if (answered.size === MESSAGES / 2) restarted = restart();
        } catch (error) {
          // Before the kill an error is a real failure; after it, the sender waits for the restart
          // and tries the same number again.
          if (!restarted) throw error;
          repeated.add(number);
          await restarted;
        }
      }
    }
  };
  await Promise.all(Array.from({ length: SENDERS }, sendAll));
  // Shows that the kill did interrupt at least one send.
  expect(repeated.size).toBeGreaterThan(0);

  const stored = new Map<string, string>();
  let path = `/chats/${chatId}/messages?limit=100`;
  for (let hasMore = true; hasMore; ) {
    const { body } = await client.get(path);
    // Messages are kept by id, so a doubled one would raise the size to 1001.
    for (const { id, text } of body.messages) stored.set(id, text);
    hasMore = body.hasMore;
    path = `/chats/${chatId}/messages?limit=100&before=${body.nextCursor}`;
  }
  expect(stored.size).toBe(MESSAGES);
  for (const [number, id] of answered) expect(stored.get(id)).toBe(`№ ${number}`);
});

it('keeps whole files and clears away what was being uploaded when it was killed', async () => {
  await kill();
  const client = await TestClient.register(await start('0'));
  const { chatId } = (await client.post('/chats/group', { title: 'Файлы', participantIds: [] })).body;
  const form = new FormData();
  form.append('file', new Blob(['целый']), 'файл');
  const { attachment } = (await client.post(`/chats/${chatId}/attachments`, form)).body;
  const storedObjects = () => readdirSync(join(dataFolder, 'objects')).length;

  // Unlike fetch with a finished form, this request can stay open: it is never ended, so the
  // upload is still incomplete at the kill.
  const upload = request(`${client.origin}/chats/${chatId}/attachments`, {
    method: 'POST',
    headers: {
      Authorization: `Bearer ${client.accessToken}`,
      'Content-Type': 'multipart/form-data; boundary=part',
    },
  });
  // The kill breaks the connection, and an "error" event without a listener would be thrown.
  upload.on('error', () => {});
  upload.write('--part\r\nContent-Disposition: form-data; name="file"; filename="a"\r\n\r\n');
  upload.write(Buffer.alloc(100_000));
  // One object is the finished file, the other the upload that has begun to reach the disk.
  await vi.waitFor(() => expect(storedObjects()).toBe(2));
  await kill();
  await start(new URL(client.origin).port);
  expect(storedObjects()).toBe(1);
  expect((await client.get(attachment.url)).body.toString()).toBe('целый');
});
