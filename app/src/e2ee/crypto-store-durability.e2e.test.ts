/*
 * Tests that the crypto store survives a sudden kill. A writer runs as a process of its own and
 * prints a number for each confirmed step, until SIGKILL ends it at a random moment. A new store
 * is then opened on the same folder, and what it has kept is counted and compared with the last
 * number printed.
 */
import { spawn } from 'node:child_process';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { CoreProcesses } from './core-processes';
import { DesktopCryptoStore } from './desktop-crypto-store';
import { MessageCycle } from './testing/message-cycle';
import { TestCipher } from './testing/test-cipher';

const ROUNDS = 12;
const MAX_DELAY_MS = 60;
const testing = join(import.meta.dirname, 'testing');
let root: string;

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'nadri-store-'));
});
afterEach(() => rm(root, { recursive: true, force: true }));

/** Kills the writer at some point after that many confirmed steps and returns the last one. */
async function writeUntilKilled(answers: number, delay: number, ...mode: string[]): Promise<number> {
  const script = join(testing, 'crypto-store-writer.ts');
  const child = spawn(process.execPath, ['--import', 'tsx', script, root, ...mode], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const answered: number[] = [];
  for await (const step of createInterface(child.stdout)) {
    // The count equals the wanted number just once, so only one timer is set. Steps confirmed
    // during the delay are still collected, and the loop ends when the kill closes the output.
    if (answered.push(Number(step)) === answers) setTimeout(() => child.kill('SIGKILL'), delay);
  }
  // Fewer would mean that the writer ended by itself before its kill was even scheduled.
  expect(answered.length).toBeGreaterThanOrEqual(answers);
  return answered.at(-1)!;
}

const openStore = () =>
  new DesktopCryptoStore(root, new CoreProcesses(join(testing, 'echo-core.cjs')), new TestCipher());

test('a killed process has kept every step that it confirmed, and no step is half done', async () => {
  // The folder lasts for the whole test, so each round goes on from what the killed writers before
  // it have left.
  for (let round = 0; round < ROUNDS; round++) {
    const answered = await writeUntilKilled(1 + Math.floor(Math.random() * 8), Math.random() * MAX_DELAY_MS);
    const store = openStore();
    const kept = await new MessageCycle(store).countSteps();
    store.close();
    // The writer may die after keeping a step and before printing it, so one more than confirmed
    // is allowed. One fewer would be a lost step.
    expect([answered, answered + 1]).toContain(kept);
    const files = await readdir(root);
    expect(files.filter((name) => name.startsWith('upload-')).length).toBeLessThanOrEqual(1);
  }
});

test('of messages that were received together, a killed process has kept all or none', async () => {
  for (let round = 0; round < ROUNDS / 2; round++) {
    const delay = Math.random() * MAX_DELAY_MS;
    const answered = await writeUntilKilled(1 + Math.floor(Math.random() * 3), delay, 'batches');
    const store = openStore();
    const kept = await new MessageCycle(store).countBatches();
    store.close();
    expect([answered, answered + 1]).toContain(kept);
  }
});
