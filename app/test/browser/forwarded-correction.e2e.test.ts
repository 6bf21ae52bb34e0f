import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { startTestService, TestClient } from '@nadri/local-service/testing/client';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { BrowserProfile } from './browser';
import { registerReachable, send, signIn, writeFirst } from './signed-in';

let service: LocalService;
const profile = new BrowserProfile();

beforeAll(async () => {
  service = await startTestService({ webFolder: join(import.meta.dirname, '../../dist/web') });
});
afterAll(async () => {
  await profile.remove();
  await service.close();
});

it('forwards a corrected meeting place as it stands on the screen, though the correction is still on its way', async () => {
  await registerReachable(service.origin, 'Глеб');
  await registerReachable(service.origin, 'Ира');
  const page = await signIn(profile, await TestClient.register(service.origin, 'Марина'));
  await writeFirst(page, 'Ира', 'Ты где?');
  await writeFirst(page, 'Глеб', 'Сбор');
  await send(page, 'Сбор у школы');
  const main = page.locator('main');
  await main.getByLabel('Отправлено').last().waitFor();

  // Whatever the correction needs of the service takes long.
  let isSlow = true;
  await page.route(/\/crypto\//, async (route) => {
    if (isSlow) await new Promise((resolve) => setTimeout(resolve, 6_000));
    await route.continue();
  });
  await main.getByText('Сбор у школы').first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Изменить' }).click();
  await main.locator('textarea').last().fill('Сбор у моста');
  await page.keyboard.press('Enter');
  await main.getByText('Сбор у моста').first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Переслать' }).click();
  isSlow = false;
  await page.getByRole('menuitem', { name: 'Ира' }).click();

  await page.getByRole('navigation').getByText('Ира').first().click();
  await main.getByText('Переслано от').waitFor();
  expect(await main.innerText()).toContain('Сбор у моста');
});
