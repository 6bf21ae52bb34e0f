/**
 * Sets an account with 600 chats, 20,000 protected messages and 15 large communities beside one with 12 chats, and prints
 * what the page and the processor have to do for each: the lowest of several starts, since others may need the machine.
 * Run it after `npm run build` with `npx tsx app/benchmarks/heavy-account.ts [STARTS]`. The accounts are made by the first
 * run, which takes half an hour, and stay in .cache/heavy-account.
 */
import { cpSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { startLocalService } from '@nadri/local-service';
import type { Page } from 'playwright-core';
import { BrowserProfile } from '../test/browser/browser';
import { buildPages } from '../test/browser/test-pages';
import { hostFolder, Installation, waitUntil } from '../test/support/application';
import { dataOf, PORT, prepareAccounts, type Size } from './heavy-account-data';
import { processorTimes } from './processor-times';

const folder = join(import.meta.dirname, '../../.cache/heavy-account');
const starts = Number(process.argv[2] ?? 3);
const SETTLING_MS = 10_000;
const BEFORE_BACKUP_MS = 3000;
const PAUSE_MS = 700;
const ROUNDS = 4;
const CHATS = 3;

const lowest = new Map<string, Partial<Record<Size, number>>>();
function note(size: Size, what: string, value: number): void {
  const row = lowest.get(what) ?? {};
  lowest.set(what, { ...row, [size]: Math.min(row[size] ?? Number.POSITIVE_INFINITY, value) });
}

/** Runs in the page before everything else. */
const NOTE_LIST = `
  const begun = Date.now();
  const look = () => {
    if (document.querySelector('[data-chat-id]')) globalThis.listAfter = Date.now() - begun;
    else requestAnimationFrame(look);
  };
  requestAnimationFrame(look);
`;
const awaitList = (page: Page) =>
  waitUntil('the list is there', () => page.evaluate<number>('globalThis.listAfter'));

/** Each start finds everything as it was prepared. */
async function withService(work: () => Promise<void>): Promise<void> {
  const dataFolder = mkdtempSync(join(tmpdir(), 'nadri-benchmark-'));
  cpSync(join(folder, 'service'), dataFolder, { recursive: true });
  const service = await startLocalService({ dataFolder, port: PORT, webFolder, accessTokenSeconds: 864_000 });
  await work();
  await service.close();
  rmSync(dataFolder, { recursive: true });
}

async function measureBrowser(size: Size): Promise<void> {
  const profile = new BrowserProfile();
  cpSync(dataOf(folder, size, 'browser'), profile.folder, { recursive: true });
  // It would go on showing the pages that the account was made with.
  rmSync(join(profile.folder, 'Default/Service Worker'), { recursive: true });
  const start = async () => {
    const page = await (await profile.open()).newPage();
    await page.addInitScript(NOTE_LIST);
    await page.goto(`http://127.0.0.1:${PORT}`);
    return { page, listAfter: await awaitList(page) };
  };
  const { page } = await start();
  await page.evaluate('navigator.serviceWorker.ready.then(() => {})');
  await setTimeout(SETTLING_MS);
  await profile.close();
  note(size, 'Browser: until the list is there, ms', (await start()).listAfter);
  await profile.remove();
}

async function measureDesktop(size: Size): Promise<void> {
  const installation = new Installation();
  cpSync(dataOf(folder, size, 'desktop'), installation.folder, { recursive: true });
  const origin = `http://127.0.0.1:${PORT}`;
  const { page } = await installation.start({
    environment: { NADRI_API_ORIGIN: origin, NADRI_TEST_PAGE_SCRIPT: NOTE_LIST },
  });
  await page.setViewportSize({ width: 1280, height: 800 });
  await awaitList(page);
  // The backup begins some seconds later, and belongs to the first minute.
  await setTimeout(BEFORE_BACKUP_MS);
  const spent = () => [...processorTimes().values()].reduce((sum, seconds) => sum + seconds, 0);
  for (const minute of ['The first minute', 'The second']) {
    const before = spent();
    await setTimeout(60_000);
    note(size, `${minute} with nobody there, processor s`, spent() - before);
  }
  await measurePage(size, page);
  await installation.remove();
}

async function measurePage(size: Size, page: Page): Promise<void> {
  const devTools = await page.context().newCDPSession(page);
  // Counts the time that the page's thread worked, whatever else the machine does.
  await devTools.send('Performance.enable', { timeDomain: 'threadTicks' });
  const work = async () => {
    const { metrics } = await devTools.send('Performance.getMetrics');
    return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0) * 1000;
  };
  /** From the click until what it opens is painted. */
  const click = async (button: string, opened: string) => {
    const before = await work();
    const longestFrame = await page.evaluate(
      async ([buttonSelector = '', openedSelector = '']) => {
        for (const old of document.querySelectorAll(openedSelector)) old.setAttribute('data-old', '');
        await new Promise(requestAnimationFrame);
        let [last, longest] = [performance.now(), 0];
        document.querySelector<HTMLElement>(buttonSelector)?.click();
        const end = last + 10_000;
        for (let left = 2; left > 0; ) {
          if (last > end) throw new Error(`Not opened by ${buttonSelector}`);
          await new Promise(requestAnimationFrame);
          longest = Math.max(longest, performance.now() - last);
          last = performance.now();
          if (document.querySelector(`${openedSelector}:not([data-old])`)) left--;
        }
        return longest;
      },
      [button, opened],
    );
    const spent = (await work()) - before;
    await setTimeout(PAUSE_MS);
    return { longestFrame, work: spent };
  };

  for (const [kind, title] of Object.entries({
    'a plain chat': 'Группа',
    'a protected chat': 'Защищённая',
  })) {
    const entries = page.locator('[data-chat-id]:not([aria-current])', { hasText: title });
    await page.mouse.move(160, 400);
    for (; (await entries.count()) < CHATS; await setTimeout(PAUSE_MS)) await page.mouse.wheel(0, 300);
    const ids = await entries.evaluateAll((all) => all.map((entry) => entry.getAttribute('data-chat-id')));
    for (let round = 0; round < ROUNDS; round++) {
      for (const id of ids.slice(0, CHATS)) {
        const opened = await click(`[data-chat-id="${id}"]`, '[data-slot="message-scroller-item"]');
        note(size, `Opening ${kind} ${round === 0 ? 'first' : 'again'}, page work ms`, opened.work);
      }
    }
    await page.mouse.wheel(0, -100_000);
  }
  const toVoice = '[aria-label^="Открыть голосовые"]';
  const toChats = '[aria-label^="Открыть чаты"]';
  const community = (number: number) => `[aria-label="Открыть сообщество Сообщество ${number}"]`;
  await page.locator(toVoice).click();
  await page.locator(community(1)).click();
  await setTimeout(PAUSE_MS);
  for (let round = 0; round < ROUNDS; round++) {
    // The light account has one, which is open.
    for (const number of size === 'heavy' ? [2, 1] : []) {
      const opened = await click(community(number), '[data-category-id]');
      if (number === 2) note(size, 'Opening a community, page work ms', opened.work);
    }
    const back = await click(toChats, '[data-chat-id]');
    note(size, 'Back from «Голос», longest frame ms', back.longestFrame);
    note(size, 'Back from «Голос», page work ms', back.work);
    await click(toVoice, '[data-category-id]');
  }
}

// The browsers end at these signals, and what uses them would only say that they have been closed.
for (const signal of ['SIGHUP', 'SIGTERM'] as const) {
  process.on(signal, () => {
    console.error(`Ended from outside by ${signal}`);
    process.exit(1);
  });
}
// Another build would take this one away.
writeFileSync(join(hostFolder, 'users', String(process.pid)), '');
await prepareAccounts(folder);
const webFolder = await buildPages();
for (let start = 0; start < starts; start++) {
  for (const size of ['light', 'heavy'] as const) {
    await withService(() => measureDesktop(size));
    await withService(() => measureBrowser(size));
  }
}
for (const [what, { light, heavy = Number.NaN }] of lowest) {
  const cells = [light, heavy].map((value) => (value?.toFixed(value < 100 ? 1 : 0) ?? '–').padStart(8));
  console.log(what.padEnd(52), ...cells, light ? `${(heavy / light).toFixed(1)} times`.padStart(12) : '');
}
rmSync(webFolder, { recursive: true });
process.exit();
