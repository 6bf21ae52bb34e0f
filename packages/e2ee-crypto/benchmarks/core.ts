// Prints how long each operation takes and how long the device's state is, by size of the group:
//   npx tsx packages/e2ee-crypto/benchmarks/core.ts [--portable] [--program]
// --portable measures the browser's code in Node; --program whole runs of the program that
// `node packages/e2ee-crypto/build.mjs` leaves, once as the host meets a process that already waits and once from its
// start.
import { spawn } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { invokeCore as portable } from '../src/index';
import { invokeCore as node } from '../src/node';
import { type Invoke, TestDevice } from '../test/devices';

const SIZES = [2, 50, 200];
const REPEATS = 15;
/** Time for a started process to load and wait for its request. */
const HEAD_START = 400;
const chatId = 'bench';
const flags = process.argv.slice(2);
const program = fileURLToPath(new URL('../target/debug/nadri-mls-native', import.meta.url));

type Timed = (request: Parameters<Invoke>[0]) => Promise<number>;

function inProcess(invoke: Invoke): Timed {
  return async (request) => {
    const start = performance.now();
    const { error } = await invoke(request);
    if (error) throw new Error(`${request.op}: ${error}`);
    return performance.now() - start;
  };
}

function asProgram(headStart: number): Timed {
  return (request) =>
    new Promise((resolve, reject) => {
      let start = performance.now();
      const child = spawn(program, { stdio: ['pipe', 'ignore', 'inherit'] });
      child.on('error', reject);
      child.on('close', () => resolve(performance.now() - start));
      setTimeout(() => {
        if (headStart > 0) start = performance.now();
        child.stdin.end(JSON.stringify(request));
      }, headStart);
    });
}

/** A group in which two devices follow everything; the others exist as members only. */
async function groupOf(size: number) {
  const creator = await TestDevice.create('creator');
  await creator.run('create_group', { chatId, identity: creator.id });
  const add = async (device: TestDevice) => {
    const keyPackage = await device.keyPackage();
    return creator.run('add_member', { chatId, keyPackage, targetDeviceId: device.id });
  };
  for (let index = 2; index < size; index++) {
    await add(await TestDevice.create(`member-${index}`));
    // Keys spread over the tree as in a group that is in use.
    if (index % 8 === 0) await creator.run('self_update', { chatId });
  }
  const last = await TestDevice.create('last');
  const { welcome } = await add(last);
  const joining = { op: 'join', state: last.state, chatId, welcome, sequence: 1 };
  await last.run('join', { chatId, welcome, sequence: 1 });
  return { creator, last, joining };
}

async function requests(size: number) {
  const { creator, last, joining } = await groupOf(size);
  const guest = await TestDevice.create('guest');
  const keyPackage = await guest.keyPackage();
  const sent = { op: 'send', state: creator.state, chatId, payload: { text: 'x'.repeat(200) } };
  const { bytes } = await node(sent);
  const { commit } = await node({ op: 'self_update', state: creator.state, chatId });
  return {
    stateLength: creator.state.length,
    operations: [
      { op: 'sign', state: creator.state, bytes: 'AAAA' },
      { op: 'get_checkpoint', state: creator.state, chatId },
      { op: 'members', state: creator.state, chatId },
      sent,
      { op: 'receive', state: last.state, chatId, bytes, sequence: 2 },
      { op: 'add_member', state: creator.state, chatId, keyPackage, targetDeviceId: guest.id },
      { op: 'remove_member', state: creator.state, chatId, targetDeviceId: last.id },
      { op: 'self_update', state: creator.state, chatId },
      { op: 'apply_commit', state: last.state, chatId, commit, sequence: 2 },
      joining,
    ],
  };
}

async function median(run: () => Promise<number>): Promise<string> {
  const times: number[] = [];
  for (let repeat = 0; repeat < REPEATS; repeat++) times.push(await run());
  return times.sort((a, b) => a - b)[Math.floor(REPEATS / 2)]!.toFixed(1);
}

const ways: [string, Timed][] = flags.includes('--program')
  ? [
      ['waiting process', asProgram(HEAD_START)],
      ['new process', asProgram(0)],
    ]
  : [flags.includes('--portable') ? ['portable', inProcess(portable)] : ['node', inProcess(node)]];

const groups = await Promise.all(SIZES.map(requests));
console.table(
  Object.fromEntries(
    SIZES.map((size, at) => [`${size} members`, { 'state, characters': groups[at]!.stateLength }]),
  ),
);
for (const [name, time] of ways) {
  const table: Record<string, Record<string, string>> = {};
  for (const [at, size] of SIZES.entries()) {
    for (const request of groups[at]!.operations) {
      const column = { [`${size} members`]: await median(() => time(request)) };
      table[request.op] = { ...table[request.op], ...column };
    }
  }
  console.log(`Median milliseconds, ${name}`);
  console.table(table);
}
