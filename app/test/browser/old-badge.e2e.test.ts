/*
 * Checks that opening the application without a session clears the count on its icon. The page
 * gets a number in place of the real badge, and clearing the badge sets that number to 0.
 */
import { join } from 'node:path';
import { startTestService } from '@nadri/local-service/testing/client';
import { expect, it } from 'vitest';
import { BrowserProfile } from './browser';

it('the icon loses the count of a session that ended while no page was open', async () => {
  const service = await startTestService({ webFolder: join(import.meta.dirname, '../../dist/web') });
  const profile = new BrowserProfile();
  try {
    const page = (await profile.open()).pages()[0]!;
    // The browser keeps it with the installed application.
    await page.addInitScript(
      `navigator.clearAppBadge = async () => { globalThis.badge = 0; }; globalThis.badge = 5;`,
    );
    // The script above runs before the page's own ones, so the application already meets the
    // replaced function. As the number starts at 5, a 0 shows that it was called.
    await page.goto(service.origin);
    await page.getByRole('button', { name: 'Войти в Nadri' }).waitFor();
    await expect.poll(() => page.evaluate('badge'), { timeout: 5000 }).toBe(0);
  } finally {
    await profile.remove();
    await service.close();
  }
});
