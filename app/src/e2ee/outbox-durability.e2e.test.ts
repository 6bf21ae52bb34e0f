/*
 * Kills a writing process again and again and checks what its outbox holds afterwards. Every round
 * uses the same folder, so the confirmed ids add up and a later round also shows whether earlier
 * items survived. An id counts as confirmed once the child has printed it.
 */
import { spawn } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { OutboxItem } from '@nadri/shared/chat/outbox-state';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { DesktopOutboxStore } from './desktop-outbox-store';
import { TestCipher } from './testing/test-cipher';

const userId = '00000000-0000-4000-8000-000000000001';
const ROUNDS = 8;
let root: string;

beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'nadri-outbox-'));
});
afterAll(() => rm(root, { recursive: true, force: true }));

/** Starts a writer, kills it at some point of a later write and returns what it had confirmed. */
async function writeUntilKilled(answers: number, delay: number): Promise<string[]> {
  const script = join(import.meta.dirname, 'testing/outbox-writer.ts');
  const child = spawn(process.execPath, ['--import', 'tsx', script, root, userId], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const answered: string[] = [];
  // Ends when the child's output closes, so ids printed between the timer's start and the kill are
  // counted too.
  for await (const id of createInterface(child.stdout)) {
    // push returns the new length, which equals the wanted number once, so one kill is scheduled.
    if (answered.push(id) === answers) setTimeout(() => child.kill('SIGKILL'), delay);
  }
  return answered;
}

test('a killed process loses nothing that it had confirmed and leaves nothing half written', async () => {
  const answered: string[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const latest = await writeUntilKilled(1 + Math.floor(Math.random() * 10), Math.random() * 8);
    expect(latest.length).toBeGreaterThan(0);
    answered.push(...latest);
    const store = new DesktopOutboxStore(root, new TestCipher());
    const { items } = (await store.invoke(userId, 'outbox_list')) as { items: OutboxItem[] };
    const ids = items.map((item) => item.id);
    // Comparing the filtered list with the whole one checks order and duplicates as well as
    // presence.
    expect(ids.filter((id) => answered.includes(id))).toEqual(answered);
    // At most the write that was under way when each process died.
    expect(ids.length - answered.length).toBeLessThanOrEqual(round + 1);
    expect(items.map((item) => item.order)).toEqual(ids.map((_, index) => index + 1));
  }
});
