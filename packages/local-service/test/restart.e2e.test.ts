import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { TestClient } from './client';

const MESSAGES = 1000;
const SENDERS = 8;

const dataFolder = mkdtempSync(join(tmpdir(), 'nadri-restart-'));
let running: ChildProcess | undefined;

async function start(port: string): Promise<string> {
  const script = join(import.meta.dirname, '../src/cli.ts');
  const args = ['--import', 'tsx', script, '--data', dataFolder, '--port', port];
  const child = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] });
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
    for (let number = next++; number < MESSAGES; number = next++) {
      while (!answered.has(number)) {
        try {
          const message = { text: `№ ${number}`, clientMessageId: `message-${number}` };
          const { status, body } = await client.post(`/chats/${chatId}/messages`, message);
          expect(status).toBe(200);
          answered.set(number, body.messageId);
          if (answered.size === MESSAGES / 2) restarted = restart();
        } catch (error) {
          if (!restarted) throw error;
          repeated.add(number);
          await restarted;
        }
      }
    }
  };
  await Promise.all(Array.from({ length: SENDERS }, sendAll));
  expect(repeated.size).toBeGreaterThan(0);

  const stored = new Map<string, string>();
  let path = `/chats/${chatId}/messages?limit=100`;
  for (let hasMore = true; hasMore; ) {
    const { body } = await client.get(path);
    for (const { id, text } of body.messages) stored.set(id, text);
    hasMore = body.hasMore;
    path = `/chats/${chatId}/messages?limit=100&before=${body.nextCursor}`;
  }
  expect(stored.size).toBe(MESSAGES);
  for (const [number, id] of answered) expect(stored.get(id)).toBe(`№ ${number}`);
});
