// Sends and receives messages until it is killed, and prints the number of each completed step. With "batches" it
// only receives, several messages in a step.
import { writeSync } from 'node:fs';
import { join } from 'node:path';
import { CoreProcesses } from '../core-processes';
import { DesktopCryptoStore } from '../desktop-crypto-store';
import { MessageCycle } from './message-cycle';
import { TestCipher } from './test-cipher';

const [root = '', mode] = process.argv.slice(2);
const core = join(import.meta.dirname, 'echo-core.cjs');
const cycle = new MessageCycle(new DesktopCryptoStore(root, new CoreProcesses(core), new TestCipher()));

const run = (step: number) => (mode === 'batches' ? cycle.receiveBatch(step) : cycle.run(step));

for (let step = mode === 'batches' ? await cycle.countBatches() : await cycle.countSteps(); ; step++) {
  await run(step);
  writeSync(1, `${step + 1}\n`);
}
