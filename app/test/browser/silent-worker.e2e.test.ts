/*
 * Leaves the page's first request for the store's worker script without an answer and expects the
 * offer of a recovery set to appear all the same after signing in. Later requests go through, so
 * the page has to ask again by itself.
 */
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { PASSWORD, startTestService, TestClient } from '@nadri/local-service/testing/client';
import { afterEach, beforeEach, it } from 'vitest';
import { logIn } from '../support/application';
import { BrowserProfile } from './browser';

let service: LocalService;
let profile: BrowserProfile;

beforeEach(async () => {
  // The variable WEB lets the test run against another build.
  const webFolder = process.env['WEB'] ?? join(import.meta.dirname, '../../dist/web');
  service = await startTestService({ webFolder });
  profile = new BrowserProfile();
});
afterEach(async () => {
  await profile.remove();
  await service.close();
});

it('opens the protected store although the first request for its script is never answered', async () => {
  const anna = await TestClient.register(service.origin, 'Анна');
  const context = await profile.start();
  const page = context.pages()[0]!;
  // Counts only the page's own requests. The first finds 0 and is neither continued nor aborted,
  // so it hangs; from the second on they continue.
  let held = 0;
  await context.route(/assets\/store-worker/, async (route) => {
    const isPages = !route.request().serviceWorker();
    // A private window may have no service worker, and the first visit has none either.
    if (!isPages) await route.abort();
    else if (held++ > 0) await route.continue();
  });
  await page.goto(service.origin);
  await logIn(page, anna.email, PASSWORD);
  // The long limit leaves room for the page to give up on the first request. On failure the page's
  // text is printed in one line, to show where it stopped.
  await page
    .getByText('Сохраните набор восстановления')
    .waitFor({ timeout: 100_000 })
    .catch(async () => {
      console.log((await page.locator('body').innerText()).replace(/\n+/g, ' | '));
      throw new Error('never');
    });
});
