/*
 * Runs the installed application against a local world and checks how a computer gains, loses and
 * regains trust. Every test gets a new world with Anna's account and its own list of
 * installations, which are removed before the world closes. Computers are operated through their
 * windows, while the phone of the last test is driven directly in code. Codes and recovery sets
 * are read from one window and typed into another, as a person would do it.
 */
import { PEOPLE } from '@nadri/local-service/demonstration/conversations';
import { DEMONSTRATION_PASSWORD, emailOf, signUp } from '@nadri/local-service/demonstration/players';
import type { Page, Request } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { loginEnvelopeCode, loginQrText } from '../../renderer/e2ee/devices/qr-login';
import { begin, maintain, qrLoginOf } from '../protected-chats/trusted-devices';
import { World } from '../protected-chats/world';
import {
  Installation,
  keepRecoverySet,
  logIn,
  type RunningApplication,
  waitUntil,
  workspaceMenu,
} from '../support/application';

let installations: Installation[];
let world: World;

beforeEach(async () => {
  installations = [];
  world = await World.start();
  await signUp(world.service, { anna: PEOPLE.anna });
});
afterEach(async () => {
  await Promise.all(installations.map((installation) => installation.remove()));
  await world.close();
});

/**
 * Points the application at this test's service. Starting the same installation again brings back
 * what it had kept, which the first test relies on.
 */
const start = (installation: Installation) =>
  installation.start({ environment: { NADRI_API_ORIGIN: world.service.origin } });

function install(): Promise<RunningApplication> {
  const installation = new Installation();
  // Listed before it starts, so that an installation whose start fails is removed as well.
  installations.push(installation);
  return start(installation);
}

async function signIn(): Promise<RunningApplication> {
  const application = await install();
  const { page } = application;
  await logIn(page, emailOf('anna'), DEMONSTRATION_PASSWORD);
  // Being in the document is enough here; the menu need not be visible yet.
  await workspaceMenu(page).waitFor({ state: 'attached' });
  return application;
}

/**
 * The name must match exactly: 'Подключить' would otherwise also find 'Подключить по проверочным
 * кодам'.
 */
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();
const shows = (page: Page, title: string) => page.getByRole('dialog', { name: title }).waitFor();
/**
 * Resolves when no dialog is left, since the locator then finds nothing. If another one follows
 * the first, it keeps waiting.
 */
const isGone = (page: Page) => page.getByRole('dialog').first().waitFor({ state: 'detached' });

it('shows the recovery set until it is confirmed, which works without the backup, too', async () => {
  const first = await signIn();
  const region = (page: Page) => page.getByRole('region', { name: 'Набор восстановления' });
  const recoverySet = await region(first.page).innerText();
  // NADRI1 and nine groups of eight hexadecimal digits, 72 digits in all.
  expect(recoverySet).toMatch(/^NADRI1(-[0-9A-F]{8}){9}$/);
  // Neither Escape nor closing the window may drop an unconfirmed set; both lead to the same
  // question.
  await first.page.keyboard.press('Escape');
  await shows(first.page, 'Вы сохранили набор?');
  await press(first.page, 'Отмена');
  await first.page.getByRole('dialog', { name: 'Вы сохранили набор?' }).waitFor({ state: 'detached' });
  await first.clickClose();
  await shows(first.page, 'Вы сохранили набор?');
  await first.quit();

  // The same installation is started again after quitting without confirmation, so it must show
  // the very same set and not a new one.
  const { page } = await start(installations[0]!);
  expect(await region(page).innerText()).toBe(recoverySet);
  // From here on requests under /crypto/recovery are answered with 503, far more often than the
  // test could ask. Confirming must work all the same.
  world.service.faults!.add({ path: '^/crypto/recovery', status: 503, times: 1000 });
  await keepRecoverySet(page);
  // The click gets through only when no dialog covers the menu any more.
  await workspaceMenu(page).click();
});

it('brings a second computer in by codes that are carried between the windows', async () => {
  const { page: old } = await signIn();
  // The first computer has to be done with its own recovery set before it can be asked about
  // another one.
  await keepRecoverySet(old);
  const { page } = await signIn();
  await shows(page, 'Подключите это устройство по QR');
  await page.getByRole('img', { name: 'QR для входа на этом компьютере' }).waitFor();
  await press(page, 'Подключить по проверочным кодам');
  await press(page, 'Отправить запрос');
  const connectionCode = await page.getByRole('status', { name: 'Код подключения' }).innerText();

  await shows(old, 'Шаг 1. Введите код из нового приложения');
  const field = old.getByLabel('Код подключения с нового устройства');
  // A wrong code in the right form must be refused and leave the field open for a second try.
  await field.fill('0000 0000 0000 0000 0000 0000');
  await press(old, 'Подключить');
  await old.getByText('Код не совпал.').waitFor();
  // The code is accepted in another spelling, too: 'ab12 cd34' would be typed as 'AB12-CD34'.
  await field.fill(connectionCode.toUpperCase().replaceAll(' ', '-'));
  await press(old, 'Подключить');
  // The second code travels the opposite way, from the old computer to the new one, which cannot
  // take the history without it.
  const transferCode = await old.getByRole('status', { name: 'Код передачи' }).innerText();

  await page.getByLabel('Код передачи с другого устройства').fill(transferCode);
  await press(page, 'Получить историю');
  await isGone(page);
  await isGone(old);
});

it('takes a revoked computer back with the recovery set', async () => {
  const { page } = await signIn();
  const recoverySet = await keepRecoverySet(page);
  await workspaceMenu(page).click();
  await page.getByRole('menuitem', { name: 'Настройки' }).click();
  await press(page, 'Безопасность');
  await press(page, 'Отозвать доверие');
  const question = page.getByRole('dialog', { name: 'Отозвать доверие устройству?' });
  // Looked up inside the question, because the button that opened it bears the same words.
  await question.getByText('Отозвать доверие', { exact: true }).click();
  await question.waitFor({ state: 'detached' });
  await press(page, 'Подключение устройства и восстановление');
  await page.getByText('Другой способ').click();
  await press(page, 'Использовать набор восстановления');
  // The set was noted before trust was revoked; no second device helps here.
  await page.getByLabel('Набор NADRI1 или один аварийный код NADRI2').fill(recoverySet);
  await press(page, 'Восстановить по набору');
  await press(page, 'Восстановить доступ');
  await isGone(page);
});

it('signs in by the code on the screen that a phone scans, and shows the history', async () => {
  const { device: phone } = await begin(world, 'Вера');
  const boris = await world.register('Борис');
  // Sent before the computer is installed, so seeing it there proves that the history was handed
  // over.
  await phone.transport.beginDirect(boris.userId, 'привет с телефона');
  await maintain(phone);

  const { page } = await install();
  let poll: Request | undefined;
  // Installed before the code is shown, so the first poll cannot be missed. The request goes on
  // unchanged; its body supplies the id from which the scanned text is built.
  await page.route(/qr-login\/poll$/, (route) => {
    poll = route.request();
    return route.continue();
  });
  await press(page, 'Войти по QR-коду');
  const { id } = (await waitUntil('the computer asks whether it was let in', () => poll)).postDataJSON();
  const scanned = await qrLoginOf(phone).inspectLogin(loginQrText(id));
  // The computer must show the same code that the phone derives from what it scanned.
  await page.getByText(await loginEnvelopeCode(scanned)).waitFor();
  const { faults } = world.service;
  // Set before the approval, because the computer goes on by itself afterwards. Taking the session
  // and asking for the history both meet a 503, so it has to repeat them to get in.
  for (const path of ['/qr-login/consume$', '^/crypto/transfers$'])
    faults!.add({ path, method: 'POST', status: 503 });
  await qrLoginOf(phone).approveLogin(scanned);
  await waitUntil('the computer has the history', () => qrLoginOf(phone).advanceLogin());
  await page.getByText('привет с телефона').first().waitFor();
  await isGone(page);
});
