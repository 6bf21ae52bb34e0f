/**
 * Prints what a community of 200 channels and 5,000 members costs one of them: the requests that messages cause, and
 * how fast its parts open. Run it after `npm run build` with `npx tsx app/benchmarks/communities.ts`.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { startLocalService } from '@nadri/local-service';
import { PEOPLE } from '@nadri/local-service/demonstration/conversations';
import { addCrowd, giveRole, joinAll } from '@nadri/local-service/demonstration/crowd';
import { DEMONSTRATION_PASSWORD, signUp } from '@nadri/local-service/demonstration/players';
import { Installation, keepRecoverySet, logIn } from '../test/support/application';
import { onPageRequest } from './page-requests';

const MEMBERS = 5000;
const CHANNELS = 200;
const CATEGORIES = 10;
const LARGE = 'Большое сообщество';
const SMALL = 'Маленькое сообщество';
/**
 * Odd, so that the median is a run of its own: index 4 of 9.
 */
const ROUNDS = 9;
const PAUSE_MS = 100;
const SETTLING_MS = 3000;
/** Longer than the pause between two looks at what may have been missed. */
const LISTENING_MS = 20_000;

const dataFolder = mkdtempSync(join(tmpdir(), 'nadri-benchmark-'));
const service = await startLocalService({ dataFolder, port: 0 });
const people = await signUp(service, { anna: PEOPLE.anna, boris: PEOPLE.boris });
const plain = { cryptoMode: 'legacy_plain' };

// Anna owns the small community and is only a member of the large one, which belongs to Борис. The
// page is hers, so she sees the large one as an ordinary member does.
await people.anna('POST', '/communities', { name: SMALL, ...plain });
const { community } = await people.boris('POST', '/communities', { name: LARGE, ...plain });
const path = `/communities/${community.id}`;
/**
 * Holds the channels created below, 20 in each of the 10 categories. The channel that came with
 * the community itself is not among them.
 */
const chatIds: string[] = [];
for (let number = 0; number < CATEGORIES; number++) {
  const { category } = await people.boris('POST', `${path}/categories`, { name: `Раздел ${number}` });
  for (let index = 0; index < CHANNELS / CATEGORIES; index++) {
    const fields = { name: `канал ${number}.${index}`, type: 'text', categoryId: category.id, ...plain };
    chatIds.push((await people.boris('POST', `${path}/channels`, fields)).channel.chatId);
  }
}
/**
 * The crowd is added through the service object within this process, not by requests, and has to
 * exist before it can join or be given a role.
 */
const crowd = addCrowd(service.service, MEMBERS, Date.now());
joinAll(service.service, community.id, [...crowd, people.ids.anna]);
const role = { name: 'Роль', color: '#336699', permissions: [], mentionable: false };
const created = await people.boris('POST', `${path}/roles`, role);
// Half of the crowd, 2,500 members, gets the role.
giveRole(service.service, community.id, created.role.id, crowd.slice(0, MEMBERS / 2));

const installation = new Installation();
const { page } = await installation.start({ environment: { NADRI_API_ORIGIN: service.origin } });
await page.setViewportSize({ width: 1280, height: 800 });
await logIn(page, 'anna@nadri.example', DEMONSTRATION_PASSWORD);
await keepRecoverySet(page);

const devTools = await page.context().newCDPSession(page);
// Counts the time that the page's thread worked, whatever else the machine does.
await devTools.send('Performance.enable', { timeDomain: 'threadTicks' });
/**
 * TaskDuration is a running total in seconds, turned into milliseconds here. Callers subtract an
 * earlier reading.
 */
const workOfPage = async () => {
  const { metrics } = await devTools.send('Performance.getMetrics');
  return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0) * 1000;
};

const measured = new Map<string, { time: number; work: number }[]>();

/** From the click on a button until what it opens is painted. */
const open = async (what: string, button: string, opened: string) => {
  const before = await workOfPage();
  const time = await page.evaluate(
    async ([buttonSelector = '', openedSelector = '']) => {
      const start = performance.now();
      document.querySelector<HTMLElement>(buttonSelector)?.click();
      while (!document.querySelector(openedSelector)) {
        await new Promise((resolve) => requestAnimationFrame(resolve));
      }
      // A frame callback runs before its frame is painted, so one more is awaited after the
      // element has appeared.
      await new Promise((resolve) => requestAnimationFrame(resolve));
      return performance.now() - start;
    },
    [button, opened],
  );
  // Taken from outside the page, so it also holds the little work that evaluating the script
  // causes.
  const work = (await workOfPage()) - before;
  const known = measured.get(what) ?? [];
  measured.set(what, [...known, { time, work }]);
};
/** Others may need the machine as well: the fastest time is what it can do. */
const printTimes = () => {
  for (const [what, runs] of measured) {
    const times = runs.map(({ time }) => time).sort((one, other) => one - other);
    const work = Math.min(...runs.map((run) => run.work));
    const [fastest = 0, median = 0] = [times[0], times[Math.floor(times.length / 2)]];
    console.log(
      what.padEnd(32),
      `median ${median.toFixed(0)} ms, fastest ${fastest.toFixed(0)} ms, work of the page ${work.toFixed(0)} ms`,
    );
  }
};

/** What the page asks of the service while somebody writes without a pause, beyond what it asks all the time. */
const listen = async (chatId?: string) => {
  const requests: { path: string; time: number }[] = [];
  // Lets the requests of the previous step die down before the recording starts.
  await setTimeout(SETTLING_MS);
  const stop = await onPageRequest(page, service.origin, ({ method, path }) => {
    // Preflight requests are sent by the browser and not by the page's code, so they are left out.
    if (method !== 'OPTIONS') requests.push({ path: `${method} ${path}`, time: performance.now() });
  });
  // Bounded by time and not by number. The pauses alone allow at most 200 messages in 20 seconds,
  // fewer with the time each request takes.
  for (const end = performance.now() + LISTENING_MS; performance.now() < end; ) {
    const message = { text: 'Привет всем', clientMessageId: randomUUID() };
    if (chatId) await people.boris('POST', `/chats/${chatId}/messages`, message);
    await setTimeout(PAUSE_MS);
  }
  await stop();
  return requests;
};
/**
 * Reads the set of usual requests that is filled further down, so it may be called only after that
 * line has run.
 */
const printRequests = async (what: string, chatId: string | undefined) => {
  // A picture is loaded once.
  const caused = (await listen(chatId)).filter(({ path }) => !usual.has(path) && !path.includes('avatars'));
  // What is sent a second apart is not noted exactly so.
  const inSecondFrom = ({ time }: { time: number }) =>
    caused.filter((one) => one.time >= time && one.time < time + 800).length;
  // Each request is tried as the start of a window of 800 ms. Requests at 0, 300, 700 and 1,500 ms
  // give 3, 2, 1 and 1, so 3 is printed. The leading 0 covers the case that nothing was caused.
  const most = Math.max(0, ...caused.map(inSecondFrom));
  console.log(what.padEnd(32), `at most ${most} a second: ${[...new Set(caused.map(({ path }) => path))]}`);
};

const communityButton = (name: string) => `[aria-label="Открыть сообщество ${name}"]`;
const toMessenger = '[aria-label^="Открыть чаты"]';
const toCommunities = '[aria-label^="Открыть голосовые"]';

await page.locator(toCommunities).click();
await page.locator(communityButton(LARGE)).waitFor();
console.log(`${CHANNELS} channels, ${MEMBERS} members`);
await setTimeout(SETTLING_MS);
// Done once, as only the first opening has nothing loaded yet; its median and fastest time are the
// same run.
await open('sidebar for the first time', communityButton(LARGE), '[data-category-id]');
await setTimeout(SETTLING_MS);
// The order keeps each target absent until its click: the small community hides the categories,
// the large one brings them back, and the messenger hides them again.
for (let round = 0; round < ROUNDS; round++) {
  await open(
    'a small community',
    communityButton(SMALL),
    '[aria-label="Сообщество"]:not(:has([data-category-id]))',
  );
  await open('sidebar again', communityButton(LARGE), '[data-category-id]');
  await setTimeout(PAUSE_MS);
  await open('messenger', toMessenger, '[aria-label="Чаты"]');
  await open('sidebar from the messenger', toCommunities, '[data-category-id]');
  await setTimeout(PAUSE_MS);
  await open('members panel', '[aria-label="Показать участников"]', '[data-user-id]');
  await setTimeout(PAUSE_MS);
}
printTimes();
/**
 * Recorded while nobody writes and before the first call of printRequests, which leaves these
 * paths out.
 */
const usual = new Set((await listen()).map(({ path }) => path));
await printRequests('messages in the open channel', community.channels[0].chatId);
await printRequests('messages in another channel', chatIds[0]);
// Anna moves to the small community, so the same channel now belongs to one that she is not
// looking at.
await page.locator(communityButton(SMALL)).click();
await printRequests('messages in another community', chatIds[0]);

await installation.remove();
await service.close();
rmSync(dataFolder, { recursive: true, force: true });
process.exit();
