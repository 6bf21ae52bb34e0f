/*
 * Checks that a chat once read stays readable while the service is down, and that a draft written
 * meanwhile can be sent when it returns. The service runs twice on the same data folder and port,
 * so the browser finds the same accounts at the same origin. The test puts the second run into the
 * shared variable, which is how the cleanup comes to close it.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { keepPort, startTestService, TestClient } from '@nadri/local-service/testing/client';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { retryUntilReady } from '../protected-chats/retry-until-ready';
import { keepRecoverySet, workspaceMenu } from '../support/application';
import { BrowserDevice } from './browser-device';
import { reload } from './signed-in';
import { buildTestPages } from './test-pages';

let pages: string;
let dataFolder: string;
let service: LocalService;
let anna: BrowserDevice;
let boris: BrowserDevice;

async function register(name: string): Promise<BrowserDevice> {
  const { email } = await TestClient.register(service.origin, name);
  const device = await BrowserDevice.start(service.origin);
  await device.signIn(email);
  // The device has to be registered before its key package is made, so the two steps are not run
  // together.
  await retryUntilReady(() => device.transport.registerFirstDevice());
  await retryUntilReady(() => device.transport.ensureKeyPackage());
  return device;
}

beforeAll(async () => {
  pages = await buildTestPages();
  dataFolder = mkdtempSync(join(tmpdir(), 'nadri-service-'));
  service = await startTestService({ dataFolder, webFolder: pages });
  [anna, boris] = await Promise.all([register('Анна'), register('Борис')]);
});
afterAll(async () => {
  // A device is missing here if the setup failed before both were registered. The folders go last,
  // when nothing uses them any more.
  await Promise.all([anna, boris].map((device) => device?.close()));
  await service?.close();
  for (const folder of [pages, dataFolder]) rmSync(folder, { recursive: true });
});

const composerOf = (page: Page) => page.getByRole('textbox', { name: 'Новое сообщение' });
const noConnection = (page: Page) => page.getByText('Нет подключения', { exact: true });

/**
 * Opens the settings, reads the number of saved chats there until it fits, and closes them again
 * so that the chat can be used. Leaving the memory section and coming back is what brings a fresh
 * count.
 */
async function untilChatsAreSaved(page: Page, count: number): Promise<void> {
  await workspaceMenu(page).click();
  await page.getByRole('menuitem', { name: 'Настройки' }).click();
  const settings = page.getByRole('dialog', { name: 'Настройки' });
  // Each visit counts once.
  await expect
    .poll(async () => {
      await settings.getByRole('button', { name: 'О приложении' }).click();
      await settings.getByRole('button', { name: 'Управление памятью' }).click();
      // For a count of 1 the text must contain 'чатов: 1 из'. The word after the number keeps 12
      // from passing as 1.
      return settings.getByText(/чатов: \d/).textContent();
    })
    .toContain(`чатов: ${count} из`);
  await page.keyboard.press('Escape');
}

test('a chat that was read can be read without the service, and goes on when that is back', async () => {
  const { chatId } = await boris.transport.beginDirect(anna.userId, 'Завтра в девять у вокзала?');
  // From here on the page works for her as it does for users.
  anna.isPageQuiet = false;
  await anna.restart();
  const { page } = anna.host;
  await keepRecoverySet(page);
  // The account can be opened offline before she has opened a chat.
  await expect
    .poll(() => page.evaluate(() => localStorage.getItem('nadri:offline-account:v1')))
    .toContain(anna.userId);
  await page.getByRole('button', { name: 'Борис' }).first().click();
  await page.getByText('Завтра в девять').last().waitFor();
  // The service may go only after this, or there might be nothing saved to read without it.
  await untilChatsAreSaved(page, 1);

  await service.close();
  // The second run takes its port from here. Storage and service workers belong to an origin,
  // which includes the port, so on another one the page would find nothing it had saved.
  const freePort = await keepPort(service.origin);
  await reload(page);
  await noConnection(page).waitFor();
  await page.getByText('Сохранённые чаты на этом устройстве').waitFor();
  await page.getByText('Завтра в девять').last().waitFor();
  await composerOf(page).fill('Возьму термос');
  // Without a connection a message can be written but not sent.
  expect(await page.getByRole('button', { name: 'Отправить сообщение' }).isDisabled()).toBe(true);

  service = await startTestService({ dataFolder, webFolder: pages, port: await freePort() });
  // The page is not reloaded, so it has to notice by itself that the service is back, and the
  // draft must still be in its field.
  await noConnection(page).waitFor({ state: 'detached' });
  expect(await composerOf(page).inputValue()).toBe('Возьму термос');
  await page.getByRole('button', { name: 'Отправить сообщение' }).click();
  // Comparing the whole list also rules out a message that arrives twice or in the wrong order.
  await expect.poll(() => boris.read(chatId)).toEqual(['Завтра в девять у вокзала?', 'Возьму термос']);
});
