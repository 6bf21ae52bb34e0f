/*
 * Checks that a first visit during which one file could not be fetched still ends with a service
 * worker in control of the page. The test takes a file away from the running service and brings it
 * back, so it serves a temporary copy of the build and leaves the build itself alone.
 */
import { cpSync, mkdtempSync, readdirSync, renameSync, rmSync } from 'node:fs';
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
  const built = process.env['WEB'] ?? join(import.meta.dirname, '../../dist/web');
  cpSync(built, webFolder, { recursive: true });
  service = await startTestService({ webFolder });
  profile = new BrowserProfile();
});
afterEach(async () => {
  await profile.remove();
  await service.close();
  rmSync(webFolder, { recursive: true });
});

it('keeps its pages although a request for one of them has failed at the first visit', async () => {
  const page = (await profile.start()).pages()[0]!;
  const assets = join(webFolder, 'assets');
  // Only the service worker asks for it at the start.
  const lost = readdirSync(assets).find((name) => /^meeting.*\.js$/.test(name))!;
  // Outside the assets folder the file no longer answers at its address, but stays at hand to be
  // moved back.
  renameSync(join(assets, lost), join(webFolder, lost));
  await page.goto(service.origin);
  await page.getByRole('button', { name: 'Войти' }).first().waitFor();
  const isRegistered = () => page.evaluate(async () => !!(await navigator.serviceWorker.getRegistration()));
  // No registration exists at the very beginning either, so the check below would pass at once.
  // The pause gives the attempt time to fail.
  await new Promise((resolve) => setTimeout(resolve, 3_000));
  await expect.poll(isRegistered).toBe(false);
  renameSync(join(webFolder, lost), join(assets, lost));
  const isControlled = () => page.evaluate(() => !!navigator.serviceWorker.controller);
  // Nothing reloads the page, so the application has to try again by itself.
  await expect.poll(isControlled, { timeout: 70_000 }).toBe(true);
});
