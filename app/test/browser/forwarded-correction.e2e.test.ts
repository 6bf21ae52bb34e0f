/*
 * Checks that a forwarded message carries the text on the screen while the service has not yet
 * received its correction. Марина works in the page; the world holds the service and the two
 * people she writes to. The requests of the correction are held by a promise, the message is
 * forwarded past them, and only then are they let go.
 */
import { join } from 'node:path';
import { TestClient } from '@nadri/local-service/testing/client';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { World } from '../protected-chats/world';
import { BrowserProfile } from './browser';
import { send, signIn, writeFirst } from './signed-in';

let world: World;
const profile = new BrowserProfile();

beforeAll(async () => {
  world = await World.start({ webFolder: join(import.meta.dirname, '../../dist/web') });
});
afterAll(async () => {
  await profile.remove();
  await world.close();
});

it('forwards a corrected meeting place as it stands on the screen, though the correction is still on its way', async () => {
  await world.register('Глеб');
  await world.register('Ира');
  const page = await signIn(profile, await TestClient.register(world.service.origin, 'Марина'));
  await writeFirst(page, 'Ира', 'Ты где?');
  await writeFirst(page, 'Глеб', 'Сбор');
  await send(page, 'Сбор у школы');
  const main = page.locator('main');
  await main.getByLabel('Отправлено').last().waitFor();

  await main.getByText('Сбор у школы').first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Изменить' }).click();
  await main.locator('textarea').last().fill('Сбор у моста');
  // Whatever the correction needs of the service takes long.
  let isSlow = true;
  // The promise runs its function at once, so the real resolver has replaced this empty one before
  // the route is set.
  let answer = () => {};
  const answered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  await page.route(/\/crypto\//, async (route) => {
    // The flag is read as a request arrives. Those that came while it was true stay held after it
    // is cleared, until answer is called; later ones pass at once, so forwarding can overtake the
    // correction.
    if (isSlow) await answered;
    await route.continue();
  });
  await page.keyboard.press('Enter');
  await main.getByText('Сбор у моста').first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Переслать' }).click();
  isSlow = false;
  await page.getByRole('menuitem', { name: 'Ира' }).click();
  await page.waitForTimeout(2_000);
  answer();

  await page.getByRole('navigation').getByText('Ира').first().click();
  await main.getByText('Переслано от').waitFor();
  // The text before the correction was 'Сбор у школы', so this tells which of the two was
  // forwarded.
  expect(await main.innerText()).toContain('Сбор у моста');
});
