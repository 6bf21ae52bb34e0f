/*
 * Runs the built web application in a browser against a service of its own and cuts off only the
 * requests whose address contains emoji-picker. The picker must report the failure and recover
 * when asked to try again, while the text typed in the chat stays as it was.
 */
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { PASSWORD, startTestService, TestClient } from '@nadri/local-service/testing/client';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { keepRecoverySet, logIn } from '../support/application';
import { BrowserProfile } from './browser';

let service: LocalService;
let profile: BrowserProfile;

beforeEach(async () => {
  service = await startTestService({ webFolder: join(import.meta.dirname, '../../dist/web') });
  profile = new BrowserProfile();
});
afterEach(async () => {
  await profile.remove();
  await service.close();
});

it('shows the emojis once the connection is back, and the chat all the time', async () => {
  const anna = await TestClient.register(service.origin, 'Анна');
  await anna.post('/chats/group', { title: 'Поход', participantIds: [], cryptoMode: 'legacy_plain' });
  const page = (await profile.open()).pages()[0]!;
  // A private window may have no service worker, which would keep the page's files.
  await page.addInitScript('delete Navigator.prototype.serviceWorker');
  let isCut = true;
  // The handler reads isCut at each request, so the assignment further down opens the way without
  // a second route. It is in place before the first load, which is cut too if it asks for the
  // emojis early.
  await page.route(/emoji-picker/, (route) => (isCut ? route.abort() : route.continue()));
  await page.goto(service.origin);
  await logIn(page, anna.email, PASSWORD);
  await keepRecoverySet(page);
  await page.getByRole('button', { name: /^Поход/ }).click();
  const field = page.getByPlaceholder('Введите сообщение');
  await field.fill('Привет');
  await page.getByRole('button', { name: 'Открыть выбор эмодзи' }).click();
  const picker = page.getByRole('dialog', { name: 'Выбор эмодзи' });
  await picker.getByRole('alert').waitFor();
  expect(await field.inputValue()).toBe('Привет');
  isCut = false;
  await page.waitForTimeout(1_100);
  await picker.getByRole('button', { name: 'Повторить' }).click();
  await picker.getByText('😀').first().click();
  // The emoji must follow the draft directly, but something may come after it.
  expect(await field.inputValue()).toContain('Привет😀');
});
