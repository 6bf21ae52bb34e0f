// Prints what the browser edition costs as an account's history grows: opening it, and receiving messages. Run with:
//   npx tsx app/benchmarks/browser.ts [MESSAGES…]
import { join } from 'node:path';
import { buildTestPages } from '../test/browser/test-pages';
import { RunningWorld } from '../test/running-devices/running-world';

/**
 * Exists only inside the page, once the history module is imported there. The declaration gives a
 * type to the call within the callback that evaluate runs in the page.
 */
declare function addHistory(userId: string, chatIds: readonly string[], messages: number): Promise<void>;

const MESSAGE_COUNTS = process.argv.length > 2 ? process.argv.slice(2).map(Number) : [1_000, 50_000];
const CHATS = 20;
const RECEIVED = 40;

const pages = await buildTestPages([join(import.meta.dirname, 'browser-history.ts')]);
const world = await RunningWorld.start({ pages });
// Each count gets two new accounts in the same world, so histories do not add up.
for (const messages of MESSAGE_COUNTS) {
  const [anna, boris] = await Promise.all([
    world.register('Анна', world.openBrowser),
    world.register('Борис', world.openBrowser),
  ]);
  const { chatId } = await anna.transport.beginDirect(boris.userId, 'привет');
  await boris.read(chatId);
  // Ids made up here. The added history fills these chats, while the real one with Борис stays
  // short.
  const chatIds = Array.from({ length: CHATS }, () => crypto.randomUUID());
  await anna.host.page.evaluate("import('/assets/browser-history.js')");
  await anna.host.page.evaluate(([userId, ids, count]) => addHistory(userId, ids, count), [
    anna.userId,
    chatIds,
    messages,
  ] as const);

  // As users have it: without the test's module, with the page's own work.
  anna.isPageQuiet = false;
  await anna.restart();
  const { page } = anna.host;
  let loaded = 0;
  // Belongs to the page that the restart gave. With the cache off, the reload fetches everything
  // again, so the sum covers a full load.
  const network = await page.context().newCDPSession(page);
  await network.send('Network.enable');
  await network.send('Network.setCacheDisabled', { cacheDisabled: true });
  network.on('Network.loadingFinished', ({ encodedDataLength }) => {
    loaded += encodedDataLength;
  });
  const start = performance.now();
  // Returns as soon as the navigation is committed; the waits below then tell when something is
  // visible.
  await page.reload({ waitUntil: 'commit' });
  await page.getByRole('button', { name: /Борис/ }).first().waitFor();
  const opened = performance.now() - start;
  await page.getByText('привет').first().waitFor();
  console.log(
    `${messages} messages: chat list after ${opened.toFixed(0)} ms, its previews after ${(performance.now() - start).toFixed(0)} ms, ${(loaded / 1e6).toFixed(2)} MB loaded`,
  );

  anna.isPageQuiet = true;
  await anna.restart();
  for (let index = 0; index < RECEIVED; index++) await boris.transport.send(chatId, `сообщение ${index}`);
  await anna.transport.localHistory(chatId);
  // Not awaited yet: the timer has to run in the page during the sync. Its longest gap shows how
  // long the thread was busy, so ticks at 100, 104 and 354 ms give 250.
  const blocked = anna.host.page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        let longest = 0;
        let last = performance.now();
        const timer = setInterval(() => {
          longest = Math.max(longest, performance.now() - last);
          last = performance.now();
          if (!('isReceived' in globalThis)) return;
          clearInterval(timer);
          resolve(longest);
        }, 1);
      }),
  );
  const receiving = performance.now();
  await anna.transport.sync(chatId);
  // One sync takes in all 40 messages, so this is an average.
  const each = (performance.now() - receiving) / RECEIVED;
  // Ends the timer at its next tick. The gap before that tick is still counted, and only then does
  // the promise resolve.
  await anna.host.page.evaluate(() => Object.assign(globalThis, { isReceived: true }));
  console.log(
    `  a received message ${each.toFixed(1)} ms, longest block of the page meanwhile ${(await blocked).toFixed(0)} ms`,
  );
}
await world.close();
