/**
 * Prints what the application does each minute while its user does nothing, with few protected chats and with many.
 * Run it after `npm run build` with `npx tsx app/benchmarks/idle.ts [CHATS…]`.
 */
import { TestClient } from '@nadri/local-service/testing/client';
import { World } from '../test/protected-chats/world';
import { RunningDevice } from '../test/running-devices/running-device';
import { keepRecoverySet } from '../test/support/application';
import { onPageRequest } from './page-requests';
import { processorTimes } from './processor-times';

/** In this time, everything that an idle application does by the clock has its turn. */
const MINUTES = 5;
const SETTLED_MS = 40_000;

const counts = process.argv.slice(2).map(Number);

async function measure(chatCount: number): Promise<void> {
  const world = await World.start();
  const others = await Promise.all(['Борис', 'Вера', 'Глеб', 'Дина'].map((name) => world.register(name)));
  const { email } = await TestClient.register(world.service.origin, 'Анна');
  const environment: Record<string, string> = {};
  const anna = await RunningDevice.start(world.service.origin, environment);
  await anna.signIn(email);
  await anna.transport.registerFirstDevice();
  let missing = chatCount;
  await Promise.all(
    others.map(async (owner) => {
      while (missing-- > 0) {
        await anna.transport.publishKeyPackage();
        // A token lasts for some hundred chats only.
        await owner.client.login();
        const chatId = await world.createGroup([owner, anna]);
        await owner.transport.send(chatId, 'привет');
        await anna.transport.history(chatId);
      }
    }),
  );
  // From now on it works for its account by itself, with a process for each request to the core, as users have it.
  anna.isPageQuiet = false;
  environment['NADRI_TEST_CORE_MODULE'] = '';
  await anna.restart();
  const { page } = anna.application;
  await keepRecoverySet(page);
  const requests = new Map<string, number>();
  let preflights = 0;
  let lastChatRequestAt = Date.now();
  await onPageRequest(page, world.service.origin, ({ method, path }) => {
    if (method === 'OPTIONS') {
      preflights++;
      return;
    }
    if (path === '/chats/*') lastChatRequestAt = Date.now();
    const name = `${method} ${path}`;
    requests.set(name, (requests.get(name) ?? 0) + 1);
  });
  // After a start it looks once through all chats.
  while (Date.now() - lastChatRequestAt < SETTLED_MS) await page.waitForTimeout(1000);
  requests.clear();
  preflights = 0;
  const before = processorTimes();
  await page.waitForTimeout(MINUTES * 60_000);
  const spent = [...processorTimes()].map(
    ([name, time]) => [name, (time - (before.get(name) ?? 0)) / MINUTES] as const,
  );
  const seconds = spent.reduce((sum, [, time]) => sum + time, 0);
  const total = Math.round([...requests.values()].reduce((sum, count) => sum + count, 0) / MINUTES);
  console.log(
    `${chatCount} chats, each minute: ${total} requests, ${Math.round(preflights / MINUTES)} preflights, ${seconds.toFixed(1)} s of processor time`,
  );
  for (const [name, time] of spent) if (time >= 0.1) console.log(`${time.toFixed(1).padStart(6)} s ${name}`);
  for (const [name, count] of [...requests].sort(([, one], [, other]) => other - one)) {
    console.log(`${(count / MINUTES).toFixed(1).padStart(6)} ${name}`);
  }
  await anna.close();
  await world.close();
}

for (const count of counts.length > 0 ? counts : [12, 300]) await measure(count);
process.exit();
