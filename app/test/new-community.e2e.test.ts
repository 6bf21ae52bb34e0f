/*
 * Checks that messages reach the channels of a new community that its owner has not opened. Each
 * test has a service, a data folder and accounts of its own, and `start` gives a person a separate
 * installation. `people` sends requests straight to the service for the steps that need no window.
 * In the first test Anna's application is running while Boris writes; in the second it starts only
 * after his message has begun to wait.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type LocalService, startLocalService } from '@nadri/local-service';
import { PEOPLE } from '@nadri/local-service/demonstration/conversations';
import {
  DEMONSTRATION_PASSWORD,
  emailOf,
  type People,
  signUp,
} from '@nadri/local-service/demonstration/players';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { Installation, keepRecoverySet, logIn } from './support/application';

const installations: Installation[] = [];
let dataFolder: string;
let service: LocalService;
let people: People<'anna' | 'boris'>;

beforeEach(async () => {
  dataFolder = mkdtempSync(join(tmpdir(), 'nadri-service-'));
  service = await startLocalService({ dataFolder, port: 0 });
  people = await signUp(service, { anna: PEOPLE.anna, boris: PEOPLE.boris });
});
afterEach(async () => {
  // `splice(0)` empties the list as it hands over the contents, so the next test begins without
  // the old installations.
  await Promise.all(installations.splice(0).map((installation) => installation.remove()));
  await service.close();
  rmSync(dataFolder, { recursive: true, force: true });
});

async function start(who: 'anna' | 'boris'): Promise<Page> {
  const installation = new Installation();
  // Listed before it is started, so that it is removed even when the start or the login fails.
  installations.push(installation);
  const { page } = await installation.start({ environment: { NADRI_API_ORIGIN: service.origin } });
  await logIn(page, emailOf(who), DEMONSTRATION_PASSWORD);
  await keepRecoverySet(page);
  return page;
}

const openVoice = (page: Page) =>
  page.getByRole('button', { name: /^Открыть голосовые пространства/ }).click();

async function write(page: Page, channel: string, text: string): Promise<void> {
  const region = page.getByRole('region', { name: 'Сообщество' });
  await region.getByRole('button', { name: channel, exact: true }).click();
  // Without this wait, the text could go into the field of the channel that was open before.
  await page.getByRole('heading', { name: channel }).waitFor();
  await page.getByPlaceholder('Введите сообщение').fill(text);
  await page.getByRole('button', { name: 'Отправить сообщение' }).click();
}

it('lets members write in a new community whose owner has opened none of its channels', async () => {
  const anna = await start('anna');
  await openVoice(anna);
  // On a phone no channel opens by itself; on a wide screen the first one does.
  await anna.setViewportSize({ width: 390, height: 800 });
  await anna.getByRole('button', { name: 'Создать', exact: true }).click();
  await anna.getByLabel('Название').fill('Двор');
  // The dialog has a button with the same name as the one that opened it; the later one in the
  // page is meant.
  await anna.getByRole('button', { name: 'Создать', exact: true }).last().click();
  await anna.getByRole('heading', { name: 'Двор' }).waitFor();
  // The service is new, so the first community is the one just created.
  const { communities } = await people.anna('GET', '/communities');
  const { invite } = await people.anna('POST', `/communities/${communities[0].id}/invites`, {});
  await people.boris('POST', `/invites/${invite.token}/accept`);

  const boris = await start('boris');
  await openVoice(boris);
  // The voice channel takes messages too, and neither of the two has been opened by Anna.
  for (const channel of ['общий', 'Голосовой']) {
    await write(boris, channel, `Привет в «${channel}»`);
    // Accepts "read" as well, because the message may already be past "sent" when it is looked at.
    const sent = boris.getByLabel(/^(Отправлено|Прочитано)/).first();
    await sent.waitFor({ timeout: 60_000 });
    expect(await boris.getByText('Не отправлено').count()).toBe(0);
  }
}, 240_000);

it('sends what waits in a channel that nobody has opened as soon as its owner starts the application', async () => {
  const { community } = await people.anna('POST', '/communities', { name: 'Двор' });
  const { invite } = await people.anna('POST', `/communities/${community.id}/invites`, {});
  await people.boris('POST', `/invites/${invite.token}/accept`);
  const boris = await start('boris');
  await openVoice(boris);
  await write(boris, 'Голосовой', 'Кто в голосе?');
  await boris.getByText(/^Можно написать сейчас/).waitFor({ timeout: 30_000 });
  // A message that waits must not be shown as one that failed.
  expect(await boris.getByText('Не отправлено').count()).toBe(0);

  // Anna only logs in and opens no channel. That alone has to release the message, so the returned
  // page is not needed.
  await start('anna');
  const sent = boris.getByLabel(/^(Отправлено|Прочитано)/).first();
  await sent.waitFor({ timeout: 90_000 });
}, 240_000);
