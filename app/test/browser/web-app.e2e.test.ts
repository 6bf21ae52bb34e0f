/*
 * Checks how the web app keeps its pages in the browser through a service worker: that it starts
 * without the service, and that it changes to a new build when the user agrees. Each test gets its
 * own copy of the served folder, its own service and a fresh browser profile, so it may move or
 * replace files freely. The second build is made once for the whole run, and release() copies it
 * over the served folder while the service keeps running.
 */
import { cpSync, mkdtempSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { PASSWORD, startTestService, TestClient } from '@nadri/local-service/testing/client';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from 'vitest';
import { keepRecoverySet, logIn } from '../support/application';
import { BrowserProfile } from './browser';
import { buildPages } from './test-pages';

let newBuild: string;
let webFolder: string;
let service: LocalService;
let profile: BrowserProfile;

beforeAll(async () => {
  newBuild = await buildPages();
});
afterAll(() => rmSync(newBuild, { recursive: true }));
beforeEach(async () => {
  webFolder = mkdtempSync(join(tmpdir(), 'nadri-web-'));
  cpSync(join(import.meta.dirname, '../../dist/web'), webFolder, { recursive: true });
  service = await startTestService({ webFolder });
  profile = new BrowserProfile();
});
afterEach(async () => {
  await profile.remove();
  await service.close();
  rmSync(webFolder, { recursive: true });
});

/** Puts the new build in place of the served one. */
function release(): void {
  // The old files go first. Copying over them would leave assets of the previous build reachable
  // beside the new ones.
  rmSync(webFolder, { recursive: true });
  cpSync(newBuild, webFolder, { recursive: true });
}

it('starts without the service, whatever went wrong with the pages that it keeps', async () => {
  const context = await profile.start();
  const page = context.pages()[0]!;
  // Left at the icon by a session that ended while no page was open.
  await page.addInitScript(
    'globalThis.badge = 5; navigator.clearAppBadge = async () => { globalThis.badge = 0; };',
  );
  const assets = join(webFolder, 'assets');
  // Only the service worker asks for it at the first visit.
  const lost = readdirSync(assets).find((name) => /^meeting.*\.js$/.test(name))!;
  // Outside assets the file no longer answers at its usual path, so the worker's request for it
  // gets 404.
  renameSync(join(assets, lost), join(webFolder, lost));
  // Listening starts before the visit, or the response could be missed. It is done on the context
  // because a service worker's requests do not belong to a page.
  const refusal = context.waitForEvent('response', (response) => response.url().endsWith(lost));
  await page.goto(service.origin);
  expect((await refusal).status()).toBe(404);
  renameSync(join(webFolder, lost), join(assets, lost));
  // The worker must take control of the page although one file could not be fetched.
  await expect.poll(() => page.evaluate(() => !!navigator.serviceWorker.controller)).toBe(true);
  expect(await page.evaluate('badge')).toBe(0);

  await page.evaluate(async () => {
    // This empties the caches but leaves the worker registered, so the reload has to fill them
    // again through a worker that is already installed.
    for (const name of await caches.keys()) await caches.delete(name);
  });
  await page.reload();
  await expect.poll(() => page.evaluate(async () => !!(await caches.match('/')))).toBe(true);
  // From here on the reload can be answered only from the cache. The clean-up after the test calls
  // close() once more, so it has to bear a second call.
  await service.close();
  await page.reload();
  await page.getByRole('button', { name: 'Войти в Nadri' }).waitFor();
});

/** The builds whose pages the browser keeps. */
const keptBuilds = (page: Page) => page.evaluate(() => caches.keys());

it('changes to a newer version when the user says so, but never while something would be lost', async () => {
  const anna = await TestClient.register(service.origin, 'Анна');
  await anna.post('/chats/group', { title: 'Заметки', participantIds: [] });
  const context = await profile.start();
  const page = context.pages()[0]!;
  await page.goto(service.origin);
  await logIn(page, anna.email, PASSWORD);
  await keepRecoverySet(page);
  await expect.poll(() => page.evaluate(() => !!navigator.serviceWorker.controller)).toBe(true);
  const [firstBuild] = await keptBuilds(page);

  release();
  // Asks the browser to look for a new worker now, instead of at some later navigation.
  await page.evaluate(async () => (await navigator.serviceWorker.getRegistration())?.update());
  const restart = page.getByRole('button', { name: 'Перезапустить' });
  await restart.waitFor();
  await page.getByRole('button', { name: 'Записать голосовое сообщение' }).click();
  await page.getByRole('button', { name: 'Остановить запись' }).waitFor();
  const question = page.waitForEvent('dialog');
  // Not awaited, because the reload stays pending until the dialog is answered. Dismissing it
  // cancels the navigation and may reject the promise, hence the empty catch.
  page.reload().catch(() => {});
  await (await question).dismiss();
  await restart.click();
  await page.getByText('Завершите звонок, голосовую сессию, запись').waitFor();
  await page.getByRole('button', { name: 'Отменить запись' }).click();
  await page.getByText('Завершите звонок, голосовую сессию, запись').waitFor({ state: 'detached' });

  await restart.click();
  await restart.waitFor({ state: 'detached' });
  // With the test's own connection to it, the engine may keep the replaced worker for minutes, but not after a restart.
  await profile.close();
  const newPage = (await profile.start()).pages()[0]!;
  await newPage.goto(service.origin);
  await newPage.getByText('Заметки').first().waitFor();
  // One kept build could still be the old one, so the next line also compares names. Polling
  // leaves time for the old cache to be deleted.
  await expect.poll(() => keptBuilds(newPage)).toHaveLength(1);
  expect(await keptBuilds(newPage)).not.toContain(firstBuild);
});
