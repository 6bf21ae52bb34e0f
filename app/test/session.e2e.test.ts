/*
 * Goes through registration, sign-in and sign-out in the visible interface of an installed
 * application, including a restart and an outage of the service. Each test gets its own
 * installation, data folder and service. The installation's files carry the session over a
 * restart, and the data folder carries the accounts over to a second service.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type LocalService, startLocalService } from '@nadri/local-service';
import { keepPort } from '@nadri/local-service/testing/client';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, it } from 'vitest';
import { Installation, keepRecoverySet, signOut } from './support/application';

let installation: Installation;
let dataFolder: string;
let service: LocalService;

beforeEach(async () => {
  installation = new Installation();
  dataFolder = mkdtempSync(join(tmpdir(), 'nadri-service-'));
  // Port 0 lets the system pick a free port, so the address is known only from `service.origin`
  // afterwards.
  service = await startLocalService({ dataFolder, port: 0 });
});
// The application goes first, then the service it talks to, then the folder the service writes to.
// `service` may be the replacement started by the second test.
afterEach(async () => {
  await installation.remove();
  await service.close();
  rmSync(dataFolder, { recursive: true, force: true });
});

function start() {
  return installation.start({ environment: { NADRI_API_ORIGIN: service.origin } });
}

async function register(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Создать аккаунт' }).click();
  await page.getByLabel('Имя').fill('Анна');
  await page.getByLabel('Электронная почта').fill('anna@nadri.example');
  // Without `exact` the label would also match `Повторите пароль`, since Playwright otherwise
  // looks for a substring regardless of case.
  await page.getByLabel('Пароль', { exact: true }).fill('long enough password');
  await page.getByLabel('Повторите пароль').fill('long enough password');
  await page.getByRole('checkbox', { name: /Я принимаю/ }).check();
  await page.getByRole('checkbox', { name: /Я даю согласие/ }).check();
  await page.getByRole('button', { name: 'Зарегистрироваться' }).click();
}

/**
 * The account's address on the page is the tests' sign that somebody is signed in.
 */
const accountLine = (page: Page) => page.getByText('anna@nadri.example', { exact: true });

it('registers, is still signed in after a restart, signs out and in again', async () => {
  let application = await start();
  await register(application.page);
  await accountLine(application.page).waitFor();
  await keepRecoverySet(application.page);
  await application.quit();

  // The same installation starts again, so the account line must appear without the sign-in form
  // being filled in.
  application = await start();
  await accountLine(application.page).waitFor();
  await signOut(application.page);
  await application.page.getByLabel('Электронная почта').fill('anna@nadri.example');
  await application.page.getByLabel('Пароль', { exact: true }).fill('not the password');
  await application.page.getByRole('button', { name: 'Войти в Nadri' }).click();
  await application.page.getByText('Не удалось продолжить').waitFor();
  // Only the password is typed again: the form must have kept the address after the refusal.
  await application.page.getByLabel('Пароль', { exact: true }).fill('long enough password');
  await application.page.getByRole('button', { name: 'Войти в Nadri' }).click();
  await accountLine(application.page).waitFor();
});

it('keeps the session while the service is away, and comes back by itself', async () => {
  const application = await start();
  await register(application.page);
  await accountLine(application.page).waitFor();
  await keepRecoverySet(application.page);

  await service.close();
  // The application was given the service's address at launch, so the next service has to come
  // back on the same port. It is kept from the moment the first service has closed.
  const freePort = await keepPort(service.origin);
  await application.page.getByText('Подключение…').waitFor();
  // A reload during the outage must lead to the starting screen and the notice of a lost
  // connection.
  await application.reload();
  await application.page.getByRole('img', { name: 'Nadri запускается' }).waitFor();
  await application.page.getByText('Связь с сервером временно прервана').waitFor();

  service = await startLocalService({ dataFolder, port: await freePort() });
  // Nothing is clicked after the service returns; the page has to reconnect on its own.
  await accountLine(application.page).waitFor();
});
