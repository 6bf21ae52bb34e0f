// Prints what a protected channel costs with more and more people in it: processor time of one device and of the service,
// requests and bytes, and calls of the core. That runs within this process; in the application each call starts another.
// With another checkout, installed, of an earlier version, both are measured in copies of the same channel, side by side.
//   npx tsx app/benchmarks/big-channel.ts [CHECKOUT] [PEOPLE…]
import { type ChildProcess, fork } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { copyFileSync, cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { invokeCore } from '@nadri/e2ee-crypto/node';
import { startTestService, TestClient } from '@nadri/local-service/testing/client';
import { RecoveryTransport } from '../renderer/e2ee/recovery-transport';
import { coreHere } from '../src/e2ee/core-here';
import { DesktopCryptoStore } from '../src/e2ee/desktop-crypto-store';
import { ProtectedRecordStore } from '../src/e2ee/protected-record-store';
import { TestCipher } from '../src/e2ee/testing/test-cipher';
import { Installation } from '../test/protected-chats/installation';

/**
 * compare fills the master channel to the asked size less this number, and measure brings the rest
 * in one by one. For a size of 50 the copies start with 47 people and reach 50 after the last
 * round.
 */
const NEWCOMERS = 3;
const REPEATS = 7;
/** A device gives up when it has let in more of them at once. */
const MOST_GUESTS = 500;
/**
 * multiply counts the channel itself as one of these, so it adds 199 copies.
 */
const MANY_CHANNELS = 200;

/**
 * The keys are the fields of Cost and the units are what print shows, in this order. median and
 * print go through these keys, so the cost function in openWorld has to fill each of them.
 */
const UNITS = { device: 'ms', service: 'ms', requests: 'requests', KiB: 'KiB', core: 'core calls' };

type Cost = Record<keyof typeof UNITS, number>;
/**
 * A share divides the costs among the people that one step served.
 */
type Report = (name: string, costs: readonly Cost[], share?: number) => void;
type Rows = Map<string, Cost>;

interface Account {
  folder: string;
  id: string;
  accessToken: string;
}

/** What is known of a channel between two runs of its service. */
interface Channel {
  people: number;
  chatId: string;
  invite: string;
  owner: Account;
  other: Account;
}

/**
 * The child gets the Node flags of this process, including any loader that lets it run TypeScript.
 */
const start = (file: string, ...input: string[]) => fork(file, input, { execArgv: process.execArgv });

/** In a process of its own, so that its time can be told from that of the devices. */
async function serve(dataFolder: string): Promise<void> {
  // Ten days. The tokens saved in the channel file are used again by each later run of the
  // service, so they must not run out between runs.
  const service = await startTestService({ accessTokenSeconds: 864_000, dataFolder });
  // The message 'time' is answered with the processor time used since the process began; the asker
  // takes the difference of two answers. Whatever else arrives closes the service and ends the
  // process.
  process.on('message', async (message) => {
    if (message === 'time') process.send!(process.cpuUsage());
    else await service.close().then(() => process.exit());
  });
  // The listener is already in place when the origin goes out, so a question sent right after it
  // is not lost.
  process.send!(service.origin);
}

/**
 * Starts a service on the root's folder and opens devices against it. All devices of one world
 * share the same counters, so a cost covers whatever any of them does meanwhile.
 */
async function openWorld(root: string) {
  const service = start(import.meta.filename, 'serve', join(root, 'service'));
  // Answers carry no mark of their question, so only one may be pending at a time.
  const ask = async (question: string) => {
    service.send(question);
    return (await once(service, 'message'))[0];
  };
  const [origin] = (await once(service, 'message')) as [string];

  const counts = { requests: 0, KiB: 0, core: 0 };
  const countedCore = (request: never) => {
    counts.core++;
    return invokeCore(request);
  };
  // Replaces the fetch of this device's services by one that counts. A restarted device is passed
  // here again, as measure does.
  const count = (device: Installation) => {
    device.services.fetch = async (url, init) => {
      const response = await fetch(url, init);
      // A missing header reads as null and adds 0, as does a request without a body. The length of
      // headers is not counted.
      const length = Number(response.headers.get('content-length')) + ((init.body as string)?.length ?? 0);
      counts.requests++;
      counts.KiB += length / 1024;
      return response;
    };
  };
  const openDevice = (folder: string, client: TestClient) => {
    const openStore = () =>
      new DesktopCryptoStore(join(root, folder), coreHere(countedCore), new TestCipher());
    const device = new Installation(openStore, client);
    count(device);
    return device;
  };
  return {
    count,
    // Continues an account from an earlier run: its folder holds the device's state, and the saved
    // token stands in for registering.
    open: ({ folder, id, accessToken }: Account) =>
      openDevice(folder, Object.assign(new TestClient(origin), { id, accessToken })),
    // Without a given folder the device gets a random one that is not recorded, so only the two
    // accounts in the channel file can be opened again.
    async register(name: string, folder: string = randomUUID()) {
      const device = openDevice(folder, await TestClient.register(origin, name));
      await device.transport.registerFirstDevice();
      await device.transport.publishKeyPackage();
      return device;
    },
    // Steps must not overlap, since the counters are shared and are set to zero here.
    async cost(step: () => Promise<unknown>): Promise<Cost> {
      Object.assign(counts, { requests: 0, KiB: 0, core: 0 });
      // The service is asked before the device's clock starts and again after it is read, so the
      // questions themselves do not count as the device's work.
      const before = await ask('time');
      const start = process.cpuUsage();
      await step();
      const { user, system } = process.cpuUsage(start);
      const after = await ask('time');
      // Both readings are running totals in microseconds: from 900,000 to 912,000 in user time and
      // from 50,000 to 53,000 in system time makes 15,000, or 15 ms.
      const ofService = after.user + after.system - before.user - before.system;
      return { device: (user + system) / 1000, service: ofService / 1000, ...counts };
    },
    async close() {
      service.send('end');
      await once(service, 'exit');
    },
  };
}

type World = Awaited<ReturnType<typeof openWorld>>;

const channelFile = (root: string) => join(root, 'channel.json');
const readChannel = (root: string): Channel => JSON.parse(readFileSync(channelFile(root), 'utf8'));
const accountOf = ({ client: { id, accessToken } }: Installation, folder: string): Account => ({
  folder,
  id,
  accessToken,
});

/**
 * Only makes a new person a member of the community. Both callers then have the owner call
 * resumeEnrollment, which is the part whose cost is reported.
 */
async function come(world: World, invite: string): Promise<void> {
  const device = await world.register('Гость');
  const { status } = await device.client.post(`/invites/${invite}/accept`);
  if (status !== 200) throw new Error(`Not let into the community: ${status}`);
  device.close();
}

/**
 * Makes the channel that all sizes grow from, with two members, and saves what later runs need to
 * open it again. The identities and tokens go into the channel file, while the state of the
 * devices stays in their folders.
 */
async function found(root: string): Promise<void> {
  const world = await openWorld(root);
  const owner = await world.register('Анна', 'owner');
  const other = await world.register('Борис', 'other');
  const { body } = await owner.client.post('/communities', { name: 'Походы' });
  const path = `/communities/${body.community.id}`;
  const { body: opened } = await owner.client.get(path);
  const { chatId } = opened.community.channels.find(({ type }: { type: string }) => type === 'text');
  const invite = (await owner.client.post(`${path}/invites`, {})).body.invite.token;
  await owner.transport.resumeEnrollment(chatId);
  await other.client.post(`/invites/${invite}/accept`);
  // Has to follow the acceptance of the invite, and the other member's read has to follow it.
  await owner.transport.resumeEnrollment(chatId);
  await other.read(chatId);
  const accounts = { owner: accountOf(owner, 'owner'), other: accountOf(other, 'other') };
  writeFileSync(channelFile(root), JSON.stringify({ people: 2, chatId, invite, ...accounts }));
  await world.close();
}

/**
 * Grows the channel up to the size and never shrinks it: if it already has that many people, the
 * loop is skipped. Sizes should therefore be given in rising order.
 */
async function fill(root: string, size: number, report: Report): Promise<void> {
  const channel = readChannel(root);
  const world = await openWorld(root);
  const [owner, other] = [world.open(channel.owner), world.open(channel.other)];
  while (channel.people < size) {
    // Going from 2 to 1,197 people takes batches of 500, 500 and 195, each let in by one call of
    // the owner.
    const guests = Math.min(MOST_GUESTS, size - channel.people);
    // Ten guests at a time: 45 of them come in four groups of ten and one of five.
    for (let at = 0; at < guests; at += 10)
      await Promise.all(Array.from({ length: Math.min(10, guests - at) }, () => come(world, channel.invite)));
    channel.people += guests;
    const all = await world.cost(() => owner.transport.resumeEnrollment(channel.chatId));
    report('letting in, of many at once', [all], guests);
  }
  // The other member catches up before the folder is copied, so that the first sync in measure has
  // one newcomer to follow and not the whole batch.
  await other.transport.sync(channel.chatId);
  writeFileSync(channelFile(root), JSON.stringify(channel));
  // Waits until the service has exited, because compare copies its folder next.
  await world.close();
}

/** The same channel many times over, as far as the device's state is concerned. */
async function multiply(root: string, { folder, id }: Account, chatId: string): Promise<void> {
  const records = new ProtectedRecordStore(join(root, folder), new TestCipher());
  const record = (await records.open(id))!;
  const state = JSON.parse(record.state);
  for (let number = 1; number < MANY_CHANNELS; number++) state.groups[randomUUID()] = state.groups[chatId];
  await records.write(id, { ...record, state: JSON.stringify(state) });
}

/**
 * Works on a copy of the channel, which it is free to change. The order of the rows matters, as
 * each step leaves the state that the next one starts from.
 */
async function measure(root: string, report: Report): Promise<void> {
  const channel = readChannel(root);
  const { chatId } = channel;
  const world = await openWorld(root);
  const { cost } = world;
  const [owner, other] = [world.open(channel.owner), world.open(channel.other)];
  // What before does stays outside the measured step, so a row for receiving does not contain the
  // sending.
  const repeated = async (step: () => Promise<unknown>, before: () => unknown = () => {}) => {
    const all: Cost[] = [];
    for (let repeat = 0; repeat < REPEATS; repeat++) {
      await before();
      all.push(await cost(step));
    }
    return all;
  };
  // Both devices load the chat once ahead of the first measured step, so that this work is not
  // charged to it.
  await owner.transport.history(chatId);
  await other.transport.history(chatId);

  const letIn: Cost[] = [];
  const follow: Cost[] = [];
  const upkeep: Cost[] = [];
  const renew: Cost[] = [];
  const followKeys: Cost[] = [];
  // Opened on the running device. The steps that use it all come before the first restart.
  const recovery = other.open(RecoveryTransport);
  const lookThrough = () => recovery.withAccountSnapshot(() => recovery.maintainGroups());
  // Each sync comes right after the one change it is meant to price. Without the first of them,
  // the second would pay for the newcomer and the new keys together.
  for (let newcomer = 0; newcomer < NEWCOMERS; newcomer++) {
    await come(world, channel.invite);
    letIn.push(await cost(() => owner.transport.resumeEnrollment(chatId)));
    follow.push(await cost(() => other.transport.sync(chatId)));
    upkeep.push(await cost(lookThrough));
    renew.push(await cost(() => owner.transport.updateLeaf(chatId)));
    followKeys.push(await cost(() => other.transport.sync(chatId)));
  }
  report('letting in one more', letIn);
  report('another member follows that', follow);
  report('and looks the group through', upkeep);
  report('renewing keys', renew);
  report('another member follows the new keys', followKeys);

  const { id } = await other.transport.identity();
  report('an idle look at the account', await repeated(() => recovery.accountSigns(id)));
  report('an idle look at its groups', await repeated(lookThrough));
  const send = () => owner.transport.send(chatId, 'Пора в путь');
  const receive = () => other.transport.incrementalHistory(chatId);
  report('sending a message', await repeated(send, receive));
  // In the row above, receive runs ahead of each send, so the last message is still waiting. Left
  // there, it would make the first run of the next row take in two messages.
  await receive();
  report('receiving a message', await repeated(receive, send));
  const exchange = async () => {
    await send();
    await receive();
  };
  report('and looking through the groups later', await repeated(lookThrough, exchange));

  const restart = async () => {
    other.restart();
    world.count(other);
    // The application has asked for it before it shows any chat.
    await other.transport.identity();
  };
  const opening = async () => {
    await other.transport.history(chatId);
    await other.transport.contactStates(chatId);
  };
  report('opening the channel after a start', await repeated(opening, restart));
  report('opening it again', await repeated(opening));

  await multiply(root, channel.other, chatId);
  // multiply has written to the folder of a device that was open, so the device starts again to
  // work from the larger state.
  await restart();
  await receive();
  report(`receiving, in ${MANY_CHANNELS} such channels`, await repeated(receive, send));
  await world.close();
}

/**
 * Takes the middle value of each unit by itself, so a row need not match any single run. Of 7
 * values it is the one at index 3, of 3 the one at index 1. A single batch costing 900 ms with a
 * share of 45 gives 20 ms.
 */
const median = (costs: readonly Cost[], share = 1): Cost => {
  const medians = Object.keys(UNITS).map((key) => {
    const values = costs.map((one) => one[key as keyof Cost] / share).sort((one, other) => one - other);
    return [key, values[values.length >> 1]!];
  });
  return Object.fromEntries(medians);
};

/** In a copy of the channel, by the code of a checkout. */
async function measureIn(checkout: string, original: string): Promise<Rows> {
  const root = mkdtempSync(join(tmpdir(), 'nadri-channel-'));
  const file = join(checkout, `app/benchmarks/${randomUUID()}.ts`);
  let child: ChildProcess | undefined;
  try {
    // This copy is made before the first await of the function. Both calls in compare have thus
    // taken theirs before the next fill changes the original.
    cpSync(original, root, { recursive: true });
    copyFileSync(import.meta.filename, file);
    const rows: Rows = new Map();
    child = start(file, 'measure', root);
    child.on('message', ([name, cost]: [string, Cost]) => rows.set(name, cost));
    await once(child, 'exit');
    return rows;
  } finally {
    child?.kill();
    rmSync(file);
    rmSync(root, { recursive: true, force: true });
  }
}

function print(people: number, name: string, cost: Cost, before?: Cost): void {
  const cells = Object.entries(UNITS).map(([key, unit]) => {
    // With an earlier cost of 120.4 and a new one of 98.7 the cell reads 120 → 99; without an
    // earlier one it holds a single number.
    const values = [before, cost].flatMap((one) => (one ? one[key as keyof Cost].toFixed(0) : []));
    return `${values.join(' → ').padStart(before ? 13 : 6)} ${unit}`;
  });
  console.log([String(people).padStart(4), name.padEnd(36), ...cells].join('  '));
}

async function compare(earlier: string | undefined, sizes: readonly number[]): Promise<void> {
  const root = mkdtempSync(join(tmpdir(), 'nadri-channel-'));
  const today = join(import.meta.dirname, '../..');
  await found(root);
  console.log(`people${' '.repeat(42)}device    service`);
  const measured: Promise<void>[] = [];
  for (const size of sizes) {
    await fill(root, size - NEWCOMERS, (name, costs, share) => print(size, name, median(costs, share)));
    // The channel goes on growing meanwhile.
    const both = Promise.all([measureIn(today, root), earlier ? measureIn(earlier, root) : undefined]);
    const printed = both.then(([rows, before]) => {
      for (const [name, cost] of rows) print(size, name, cost, before?.get(name));
    });
    // Not awaited here, so rows of different sizes may come out mixed; each begins with its number
    // of people.
    measured.push(printed);
  }
  await Promise.all(measured);
  rmSync(root, { recursive: true, force: true });
}

/**
 * The same script plays three parts: the service, the measuring of one copy, and the comparison
 * that starts the others.
 */
const [first = '', ...others] = process.argv.slice(2);
if (first === 'serve') await serve(others[0]!);
else {
  if (first === 'measure') await measure(others[0]!, (name, costs) => process.send!([name, median(costs)]));
  else {
    // A first argument that is no number is the checkout: "../old 100 200" compares with ../old at
    // two sizes, while "100 200" measures this code alone. With no arguments the filter drops the
    // empty string and the default sizes apply.
    const isCheckout = first !== '' && Number.isNaN(Number(first));
    const given = (isCheckout ? others : [first, ...others]).filter(Boolean).map(Number);
    await compare(isCheckout ? first : undefined, given.length ? given : [50, 100, 200, 300]);
  }
  // Not reached when serving, as that process must stay up until it is told to end.
  process.exit();
}
