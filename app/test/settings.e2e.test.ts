/*
 * Works through the settings of an installed application by mouse and keyboard and checks the
 * results in the page, the service and the application itself. All tests share one installation,
 * one account and one page, and run in order: a name or a choice saved by one is still there for
 * the next. Each leaves the settings closed, and those that narrow the window widen it again.
 * Failures come from faults added to the service just before the request they should hit.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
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
import { afterAll, beforeAll, expect, it } from 'vitest';
import {
  Installation,
  keepRecoverySet,
  logIn,
  type RunningApplication,
  waitUntil,
} from './support/application';

const installation = new Installation();
let dataFolder: string;
let service: LocalService;
let people: People<'anna'>;
let application: RunningApplication;
let page: Page;

/**
 * Replaces both `application` and `page`. The helpers below read `page` when called, so they work
 * on the new window after a restart.
 */
async function start(): Promise<void> {
  const environment = { NADRI_API_ORIGIN: service.origin };
  application = await installation.start({ environment, wholeEngine: true });
  page = application.page;
}

beforeAll(async () => {
  dataFolder = mkdtempSync(join(tmpdir(), 'nadri-service-'));
  service = await startLocalService({ dataFolder, port: 0, faults: true });
  people = await signUp(service, { anna: PEOPLE.anna });
  await start();
  await logIn(page, emailOf('anna'), DEMONSTRATION_PASSWORD);
  await keepRecoverySet(page);
});
afterAll(async () => {
  await installation.remove();
  await service.close();
  rmSync(dataFolder, { recursive: true, force: true });
});

/**
 * A string must match the whole name, so `Профиль` does not also find `Открыть профиль`. A regular
 * expression decides for itself.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: typeof name === 'string' });
const check = (name: string) => page.getByRole('checkbox', { name });
const toggle = (name: string) => page.getByRole('switch', { name });
/**
 * Exact, because `Режим` is also the beginning of `Режим обработки`.
 */
const choice = (label: string) => page.getByRole('combobox', { name: label, exact: true });
const section = (name: string) =>
  page.getByRole('navigation', { name: 'Разделы настроек' }).getByRole('button', { name });

const openSettings = () => button(/^Открыть профиль/).click();

/** What the page engine has written of the pages' own storage. */
function stored(): string {
  // LevelDB appends new writes to its `.log` files first. Reading them as latin1 turns each byte
  // into one character, so a plain ASCII key can be found among binary data.
  const folder = join(installation.folder, 'browser/Default/Local Storage/leveldb');
  const logs = readdirSync(folder).filter((name) => name.endsWith('.log'));
  return logs.map((name) => readFileSync(join(folder, name), 'latin1')).join();
}

async function choose(label: string, option: string): Promise<void> {
  await choice(label).click();
  // The option is looked up in the whole page, not inside the combobox, and only after the click
  // has opened the list.
  await page.getByRole('option', { name: option }).click();
}

it('loads again after a failure, and saves profile and privacy together', async () => {
  service.faults?.add({ path: '^/users/me/privacy$', method: 'GET', status: 400 });
  await openSettings();
  const retry = button('Повторить');
  await retry.waitFor();
  // While the privacy settings have failed to load there must be no way to save.
  expect(await button('Сохранить').count()).toBe(0);
  await retry.click();

  const firstName = page.getByLabel('Имя', { exact: true });
  await firstName.fill('Анюта');
  // The narrow window changes the layout while the name is typed but not saved; the field must
  // keep `Анюта` through it.
  await page.setViewportSize({ width: 390, height: 844 });
  await button('Профиль').waitFor();
  expect(await firstName.inputValue()).toBe('Анюта');
  await page.setViewportSize({ width: 1200, height: 800 });
  await section('Приватность').click();
  await choose('Кто может звонить', 'Никто');
  // The anchored path hits the profile only and leaves `/users/me/privacy` alone. After the failed
  // save the second click must send both changes without anything being entered again.
  service.faults?.add({ path: '^/users/me$', method: 'PATCH', status: 400 });
  await button('Сохранить').click();
  await page.getByRole('alert').getByText('Не удалось сохранить изменения').waitFor();
  await button('Сохранить').click();
  await page.getByText('Профиль обновлён').waitFor();
  expect(await people.anna('GET', '/users/me')).toMatchObject({ firstName: 'Анюта', username: 'anna' });
  // Only the call permission was changed; `nameVisibility` shows that saving left the other
  // choices as they were.
  expect(await people.anna('GET', '/users/me/privacy')).toMatchObject({
    callPermission: 'nobody',
    nameVisibility: 'everyone',
  });
  await page.keyboard.press('Escape');
  // The button outside the settings carries the new name, so the rest of the page has taken up the
  // change too.
  await button(/^Открыть профиль Анюта/).waitFor();
});

it('keeps what was set by mouse and keyboard over a restart', async () => {
  await openSettings();
  await section('Звук').press('Enter');
  await button('Продолжить').click();
  // `fake_device_0` is part of the name Chromium gives its fake camera, so no real one is needed.
  await choose('Камера', 'fake_device_0');
  await choose('Режим обработки', 'Выключено');
  // Home moves the slider to its lowest value, which is read back after the restart as `-90 dBFS`.
  await page.getByRole('slider', { name: 'Чувствительность микрофона' }).press('Home');
  await choose('Режим', 'Нажать, чтобы говорить');
  await button('Настроить клавиши').click();
  await page.getByRole('heading', { name: 'Глобальные действия' }).waitFor();
  await section('Уведомления').click();
  // Space switches this off. After the restart it must be off, while the untouched `Звуки
  // сообщений` must still be on.
  await toggle('Показывать текст сообщения').press('Space');
  // The power may fail at any time.
  await expect.poll(() => stored().includes('nadri:notification-previews'), { timeout: 20_000 }).toBe(true);
  await section('Настройки приложения').click();
  await check('Автоматически распознавать код').press('Space');
  await choose('Действие при закрытии окна', 'Сворачивать в трей');
  // Waits until the application itself reports the choice, because quitting straight after the
  // click could come before it is stored.
  await waitUntil(
    'the choice is stored',
    async () => (await application.api('getCloseBehavior')) === 'minimize_to_tray',
  );
  await application.quit();

  await start();
  await openSettings();
  await section('Звук').click();
  // The device name may arrive later than the section, so it is polled and not read once.
  await waitUntil('the camera has its name', async () =>
    (await choice('Камера').textContent())?.includes('fake_device_0'),
  );
  expect(await choice('Режим обработки').textContent()).toBe('Выключено');
  expect(await choice('Режим').textContent()).toBe('Автоматически');
  await page.getByText('-90 dBFS').waitFor();
  await section('Уведомления').click();
  expect(await toggle('Показывать текст сообщения').isChecked()).toBe(false);
  expect(await toggle('Звуки сообщений').isChecked()).toBe(true);
  await section('Настройки приложения').click();
  expect(await check('Автоматически распознавать код').isChecked()).toBe(true);
  await choice('Действие при закрытии окна').getByText('Сворачивать в трей').waitFor();
  // Puts the question back for the last test, which needs the dialog to appear when the window is
  // closed.
  await choose('Действие при закрытии окна', 'Спрашивать каждый раз');
  await page.keyboard.press('Escape');
});

it('records a test, shows the camera and lets both go with the section', async () => {
  await openSettings();
  await section('Звук').click();
  await button('Начать тест микрофона').click();
  await button('Остановить тест').click();
  await page.getByLabel('Тестовая запись').waitFor();
  await button('Проверить динамики').click();
  await button('Развернуть проверку камеры').click();
  await button('Проверить камеру').click();
  const camera = page.getByLabel('Локальный предпросмотр камеры');
  await camera.waitFor();
  // Keeps a handle on the stream itself, since the video element disappears with the section and
  // could not be asked afterwards.
  const track = await camera.evaluateHandle(
    (video) => (video as unknown as { srcObject: { getTracks(): { readyState: string }[] } }).srcObject,
  );
  await section('О приложении').click();
  // A track is `ended` once it has been stopped, so leaving the section must release the camera
  // and not just hide the picture.
  expect(await track.evaluate((stream) => stream.getTracks()[0]?.readyState)).toBe('ended');
  await button('Проверить обновления').click();
  // Any non-empty status will do, as the outcome of the update check does not matter here.
  await page.getByRole('status').filter({ hasText: /./ }).first().waitFor();
  await page.keyboard.press('Escape');
});

it('shows the documents, and loads them again after a failure', async () => {
  await openSettings();
  // Added before the section is opened, so that its first load is the one that fails.
  service.faults?.add({ path: '^/legal/status$', status: 400 });
  await section('Согласия и документы').click();
  await button('Повторить').click();
  await button('Открыть документ «Пользовательское соглашение»').click();
  // The document opens outside the page, so the application's own report of opened addresses is
  // checked.
  await waitUntil('the document is opened', async () =>
    (await application.report()).openedUrls.some((url) => url.includes('/legal/')),
  );
  await page.keyboard.press('Escape');
});

it('is a page with a way back on a phone-size window', async () => {
  await page.setViewportSize({ width: 390, height: 844 });
  await button('Открыть настройки').click();
  await section('Уведомления').waitFor();
  const covered = page.getByRole('navigation', { name: 'Чаты' }).getByRole('button').first();
  await covered.evaluate((element) => element.focus());
  // The chats still exist behind the settings, but a button there must refuse focus even when
  // asked for it directly, or the keyboard could reach what is covered.
  expect(await covered.evaluate((element) => element.matches(':focus'))).toBe(false);
  await section('Уведомления').press('Enter');
  await toggle('Звуки сообщений').waitFor();
  // On a narrow window Escape goes back one level at a time: first from the section to the list,
  // with the focus on the button that opened it, then out of the settings.
  await page.keyboard.press('Escape');
  await waitUntil('the focus is back on the section', () =>
    section('Уведомления').evaluate((element) => element.matches(':focus')),
  );
  await page.keyboard.press('Escape');
  await section('Уведомления').waitFor({ state: 'detached' });
  await page.setViewportSize({ width: 1200, height: 800 });
});

it('asks what the close button does, and remembers the answer', async () => {
  await application.clickClose();
  await page.getByRole('dialog', { name: 'Закрыть приложение?' }).waitFor();
  // Dismissing the dialog must neither close the application nor count as an answer, so the next
  // click on the close button asks again.
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await application.clickClose();
  await check('Запомнить мой выбор').check();
  await button('Закрыть').click();
  // `ended` gives the exit code, and 0 means an orderly end. Only then is the same installation
  // started again to see whether the answer was kept.
  expect(await application.ended).toBe(0);
  await start();
  expect(await application.api('getCloseBehavior')).toBe('quit');
});
