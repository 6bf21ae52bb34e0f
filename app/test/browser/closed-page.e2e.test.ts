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

it('goes on with a deletion that the closed page had begun', async () => {
  await registerReachable(service.origin, 'Борис');
  const page = await signIn(profile, await TestClient.register(service.origin, 'Анна'));
  await writeFirst(page, 'Борис', 'Привет');
  await send(page, 'Ой, это не тебе');
  const last = page.locator('[data-slot="message-scroller-item"]').last();
  await last.getByLabel('Отправлено').waitFor();

  await page.route('**/crypto/**', () => {});
  await last.getByText('Ой, это не тебе').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Удалить' }).click();
  const asked = page.waitForRequest('**/crypto/**');
  await page.getByRole('button', { name: 'Да', exact: true }).click();
  await last.getByText('Сообщение удалено').waitFor();
  await asked;
  await page.goto('about:blank');
  await page.unrouteAll();

  const deleted = page.waitForResponse(
    (response) => response.request().method() === 'POST' && response.url().endsWith('/events'),
  );
  await page.goto(service.origin);
  expect((await deleted).ok()).toBe(true);
  await last.getByText('Сообщение удалено').waitFor();
});
