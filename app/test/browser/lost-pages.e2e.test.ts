/*
 * Checks that the application, once its caches are deleted, fills them again during a visit with
 * the service and can then start without it. The order matters: the service worker takes control,
 * the caches go, a reload brings them back, and only then is the service closed.
 */
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { startTestService } from '@nadri/local-service/testing/client';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { BrowserProfile } from './browser';

let webFolder: string;
let service: LocalService;
let profile: BrowserProfile;

beforeEach(async () => {
  webFolder = mkdtempSync(join(tmpdir(), 'nadri-web-'));
  cpSync(process.env['WEB'] ?? join(import.meta.dirname, '../../dist/web'), webFolder, { recursive: true });
  service = await startTestService({ webFolder });
  profile = new BrowserProfile();
});
afterEach(async () => {
  await profile.remove();
  await service.close();
  rmSync(webFolder, { recursive: true });
});

it('starts without the service again after its kept pages were thrown away', async () => {
  const page = (await profile.start()).pages()[0]!;
  await page.goto(service.origin);
  // Until the worker is in control, its installation could still be filling the caches that are
  // deleted next.
  await expect.poll(() => page.evaluate(() => !!navigator.serviceWorker.controller)).toBe(true);
  await page.evaluate(async () => {
    for (const name of await caches.keys()) await caches.delete(name);
  });
  await page.reload();
  // Deleting caches leaves the worker registered, so no first installation refills them. The match
  // gives undefined until the start page is kept again.
  await expect
    .poll(() => page.evaluate(async () => !!(await caches.match('/'))), { timeout: 20_000 })
    .toBe(true);
  await service.close();
  await page.reload();
  await page.getByRole('button', { name: 'Войти' }).first().waitFor();
});
