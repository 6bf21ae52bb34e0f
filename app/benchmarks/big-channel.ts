// Prints what a protected channel costs with more and more people in it: processor time of one device and of the service,
// requests and bytes, and calls of the core. That runs within this process; in the application each call starts another.
// With another checkout, installed, of an earlier version, it is measured there first, and both are shown.
//   npx tsx app/benchmarks/big-channel.ts [CHECKOUT] [PEOPLE…]
import { type ChildProcess, fork } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { copyFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { invokeCore } from '@nadri/e2ee-crypto/node';
import { startTestService, TestClient } from '@nadri/local-service/testing/client';
import { RecoveryTransport } from '../renderer/e2ee/recovery-transport';
import { coreHere } from '../src/e2ee/core-here';
import { DesktopCryptoStore } from '../src/e2ee/desktop-crypto-store';
import { TestCipher } from '../src/e2ee/testing/test-cipher';
import { Installation } from '../test/protected-chats/installation';

const REPEATS = 3;
/** A device gives up when it has let in more of them at once. */
const MOST_GUESTS = 500;

const UNITS = { device: 'ms', service: 'ms', requests: 'requests', KiB: 'KiB', core: 'core calls' };

type Cost = Record<keyof typeof UNITS, number>;

interface Row {
  people: number;
  name: string;
  cost: Cost;
}

const start = (file: string, ...input: string[]) => fork(file, input, { execArgv: process.execArgv });

/** In a process of its own, so that its time can be told from that of the devices. */
async function serve(): Promise<void> {
  const service = await startTestService({ accessTokenSeconds: 864_000 });
  process.on('message', async (message) => {
    if (message === 'time') process.send!(process.cpuUsage());
    else await service.close().then(() => process.exit());
  });
  process.send!(service.origin);
}

async function measure(sizes: readonly number[], report: (row: Row) => void): Promise<void> {
  const root = mkdtempSync(join(tmpdir(), 'nadri-channel-'));
  const service = start(import.meta.filename, 'serve');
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
  const register = async (name: string) => {
    const folder = join(root, randomUUID());
    const openStore = () => new DesktopCryptoStore(folder, coreHere(countedCore), new TestCipher());
    const device = new Installation(openStore, await TestClient.register(origin, name));
    count(device);
    await device.transport.registerFirstDevice();
    await device.transport.publishKeyPackage();
    return device;
  };
  const count = (device: Installation) => {
    device.services.fetch = async (url, init) => {
      const response = await fetch(url, init);
      const length = Number(response.headers.get('content-length')) + ((init.body as string)?.length ?? 0);
      counts.requests++;
      counts.KiB += length / 1024;
      return response;
    };
  };
  const cost = async (step: () => Promise<unknown>): Promise<Cost> => {
    Object.assign(counts, { requests: 0, KiB: 0, core: 0 });
    const before = await ask('time');
    const start = process.cpuUsage();
    await step();
    const { user, system } = process.cpuUsage(start);
    const after = await ask('time');
    const ofService = after.user + after.system - before.user - before.system;
    return { device: (user + system) / 1000, service: ofService / 1000, ...counts };
  };

  const owner = await register('Анна');
  const other = await register('Борис');
  const { body } = await owner.client.post('/communities', { name: 'Походы' });
  const path = `/communities/${body.community.id}`;
  const { body: opened } = await owner.client.get(path);
  const { chatId } = opened.community.channels.find(({ type }: { type: string }) => type === 'text');
  const { invite } = (await owner.client.post(`${path}/invites`, {})).body;
  const come = async (device: Installation) => {
    const { status } = await device.client.post(`/invites/${invite.token}/accept`);
    if (status !== 200) throw new Error(`Not let into the community: ${status}`);
    device.close();
  };
  await owner.transport.resumeEnrollment(chatId);
  await come(other);
  await owner.transport.resumeEnrollment(chatId);
  await other.read(chatId);

  const note = (name: string, costs: readonly Cost[], share = 1) => {
    const medians = Object.keys(UNITS).map((key) => {
      const values = costs.map((one) => one[key as keyof Cost] / share).sort((one, other) => one - other);
      return [key, values[values.length >> 1]!];
    });
    report({ people, name, cost: Object.fromEntries(medians) });
  };

  let people = 2;
  for (const size of sizes) {
    while (people < size - REPEATS) {
      const guests = Math.min(MOST_GUESTS, size - REPEATS - people);
      for (let at = 0; at < guests; at += 10) {
        const group = Array.from({ length: Math.min(10, guests - at) }, () => register('Гость'));
        for (const device of await Promise.all(group)) await come(device);
      }
      people += guests;
      const all = await cost(() => owner.transport.resumeEnrollment(chatId));
      note('letting in, of many at once', [all], guests);
    }
    await other.transport.sync(chatId);

    const letIn: Cost[] = [];
    const follow: Cost[] = [];
    const upkeep: Cost[] = [];
    for (let repeat = 0; repeat < REPEATS; repeat++) {
      await come(await register('Гость'));
      people++;
      letIn.push(await cost(() => owner.transport.resumeEnrollment(chatId)));
      follow.push(await cost(() => other.transport.sync(chatId)));
      const recovery = other.open(RecoveryTransport);
      upkeep.push(await cost(() => recovery.withAccountSnapshot(() => recovery.maintainGroups())));
    }
    note('letting in one more', letIn);
    note('another member follows that', follow);
    note('and looks the group through', upkeep);
    note('renewing keys', [await cost(() => owner.transport.updateLeaf(chatId))]);
    note('another member follows the new keys', [await cost(() => other.transport.sync(chatId))]);

    const repeated = async (step: () => Promise<unknown>) => {
      const all: Cost[] = [];
      for (let repeat = 0; repeat < REPEATS; repeat++) all.push(await cost(step));
      return all;
    };
    const recovery = other.open(RecoveryTransport);
    const { id } = await other.transport.identity();
    note('an idle look at the account', await repeated(() => recovery.accountSigns(id)));
    note(
      'an idle look at its groups',
      await repeated(() => recovery.withAccountSnapshot(() => recovery.maintainGroups())),
    );
    const sends: Cost[] = [];
    const receipts: Cost[] = [];
    const looks: Cost[] = [];
    for (let repeat = 0; repeat < REPEATS; repeat++) {
      sends.push(await cost(() => owner.transport.send(chatId, `сообщение ${repeat}`)));
      receipts.push(await cost(() => other.transport.incrementalHistory(chatId)));
      looks.push(await cost(() => recovery.withAccountSnapshot(() => recovery.maintainGroups())));
    }
    note('sending a message', sends);
    note('receiving a message', receipts);
    note('and looking through the groups later', looks);
    const opening: Cost[] = [];
    for (let repeat = 0; repeat < REPEATS; repeat++) {
      other.restart();
      count(other);
      opening.push(
        await cost(async () => {
          await other.transport.history(chatId);
          await other.transport.contactStates(chatId);
        }),
      );
    }
    note('opening the channel after a start', opening);
    const again = () => Promise.all([other.transport.history(chatId), other.transport.contactStates(chatId)]);
    note('opening it again', await repeated(again));
  }

  service.send('end');
  await once(service, 'exit');
  rmSync(root, { recursive: true, force: true });
}

/** Measures what another checkout does. */
async function measureIn(checkout: string, sizes: readonly number[]): Promise<Row[]> {
  const copy = join(checkout, `app/benchmarks/${randomUUID()}.ts`);
  copyFileSync(import.meta.filename, copy);
  let child: ChildProcess | undefined;
  try {
    const rows: Row[] = [];
    child = start(copy, 'report', ...sizes.map(String));
    child.on('message', (row: Row) => rows.push(row));
    await once(child, 'exit');
    return rows;
  } finally {
    child?.kill();
    rmSync(copy);
  }
}

function print({ people, name, cost }: Row, earlier: readonly Row[]): void {
  const before = earlier.find((row) => row.people === people && row.name === name)?.cost;
  const cells = Object.entries(UNITS).map(([key, unit]) => {
    const values = [before, cost].flatMap((one) => (one ? one[key as keyof Cost].toFixed(0) : []));
    return `${values.join(' → ').padStart(before ? 13 : 6)} ${unit}`;
  });
  console.log([String(people).padStart(4), name.padEnd(36), ...cells].join('  '));
}

const [first = '', ...others] = process.argv.slice(2);
if (first === 'serve') await serve();
else {
  const isCheckout = first !== '' && Number.isNaN(Number(first));
  const given = (isCheckout ? others : [first, ...others]).filter(Boolean).map(Number);
  const sizes = given.length ? given : [50, 100, 200, 300];
  if (first === 'report') await measure(sizes, (row) => process.send!(row));
  else {
    const earlier = isCheckout ? await measureIn(first, sizes) : [];
    console.log(`people${' '.repeat(42)}device    service`);
    await measure(sizes, (row) => print(row, earlier));
  }
  process.exit();
}
