/*
 * Takes one meeting from its creation to its end, with Anna in the desktop application and a guest
 * in a browser who has only the link. The tests are one continuous story: each starts from the
 * windows, the meeting and the devices that the one before has left, so none can run alone or in
 * another order. Faults posted to the service cut connections or media in between. Sound and open
 * captures are then measured in the pages, because the interface alone would not prove that media
 * flows or has stopped.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type LocalService, startLocalService } from '@nadri/local-service';
import { storedMedia } from '@nadri/local-service/core/stored-media';
import { PEOPLE } from '@nadri/local-service/demonstration/conversations';
import { DEMONSTRATION_PASSWORD, emailOf, signUp } from '@nadri/local-service/demonstration/players';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { BrowserProfile } from './browser/browser';
import {
  expectShown,
  finishDoubleClick,
  hostFolder,
  Installation,
  keepRecoverySet,
  logIn,
} from './support/application';
import {
  expectSilence,
  expectSound,
  loseMediaAndPress,
  loseMediaTwice,
  loseMediaWhilePublishing,
  openCaptures,
  WATCH_MEDIA,
} from './support/heard';

const installation = new Installation();
const profile = new BrowserProfile();
const dataFolder = mkdtempSync(join(tmpdir(), 'nadri-service-'));
let service: LocalService;
let anna: Page;
let guest: Page;
let link: string;

beforeAll(async () => {
  // Port 0 lets the system pick a free one, so the address is taken from `service.origin`
  // afterwards.
  service = await startLocalService({
    dataFolder,
    port: 0,
    faults: true,
    recordings: 'sample',
    webFolder: join(hostFolder, 'web'),
  });
  await signUp(service, { anna: PEOPLE.anna });
  const application = await installation.start({ environment: { NADRI_API_ORIGIN: service.origin } });
  anna = application.page;
  // An init script runs only in documents loaded after it was added. The application has already
  // loaded its page and needs the reload below, while the guest has yet to go anywhere.
  await anna.addInitScript(WATCH_MEDIA);
  await application.reload();
  await logIn(anna, emailOf('anna'), DEMONSTRATION_PASSWORD);
  await keepRecoverySet(anna);
  guest = (await profile.start()).pages()[0]!;
  await guest.addInitScript(WATCH_MEDIA);
});
// The two browsers go first, then the service they talk to, and the folder last, when nothing
// writes to it any more.
afterAll(async () => {
  await Promise.all([installation.remove(), profile.remove()]);
  await service.close();
  rmSync(dataFolder, { recursive: true, force: true });
});

const NARROW = { width: 360, height: 740 };

const loseMedia = () => fetch(`${service.origin}/faults/cut-media`, { method: 'POST' });

/**
 * Without `exact`, a name matches as a part of others: "Чат" would also find "Закрыть чат". It has
 * no effect on a regular expression.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });

async function enter(page: Page): Promise<void> {
  await button(page, 'Войти во встречу').click();
  // With the keyboard, the user continues there, and comes back with Tab.
  const tool = page.getByRole('toolbar', { name: 'Управление встречей' }).locator(':focus');
  // `and` asks for one element that is both focused and the toolbar's stop for Tab; either alone
  // would not do.
  await tool.and(page.locator('[tabindex="0"]')).waitFor();
}

it('brings together an account and a guest who only has the link', async () => {
  await button(anna, 'Создать чат или встречу').click();
  await anna.getByRole('menuitem', { name: 'Создать встречу' }).click();
  await button(anna, 'Создать встречу').click();
  await button(anna, 'Пригласить').click();
  link = await anna.getByLabel('Ссылка на встречу').inputValue();
  await anna.keyboard.press('Escape');
  await enter(anna);

  await guest.goto(link);
  await guest.getByLabel('Как вас представить').fill('Тимур');
  await enter(guest);
  await Promise.all([anna, guest].map(expectSound));
  await button(guest, 'Камера').click();
  await anna.getByLabel('Камера участника').waitFor();
  await button(guest, 'Поднять руку').click();
  await anna.getByLabel('Поднятая рука: Тимур').waitFor();
});

it('is not left by a stray key, and comes back after the connection was lost', async () => {
  // The steps that follow need both people in the meeting, so they would fail if Escape had left
  // it.
  await anna.keyboard.press('Escape');
  for (const what of ['cut-connections', 'cut-media']) {
    const texts = [anna, guest].map((page): [Page, string] => [page, 'Восстанавливаем соединение…']);
    // The request is handed over as a function, so that the watch for the notice can begin before
    // the cut. The notice may be gone again soon after it.
    await expectShown(texts, () => fetch(`${service.origin}/faults/${what}`, { method: 'POST' }));
    await Promise.all([anna, guest].map((page) => page.getByText('2 в разговоре').waitFor()));
  }
  // "2 в разговоре" only counts people. After two losses in a row, sound in both directions and
  // the camera have to arrive as well.
  await loseMediaTwice(guest, service);
  await Promise.all([anna, guest].map(expectSound));
  await anna.getByLabel('Камера участника').waitFor();
});

it('shows nobody a camera any more that was switched off between two outages', async () => {
  await loseMediaAndPress(guest, service, 'Камера');
  await loseMedia();
  // The press was made during an outage, so the button has to stay off after the reconnection and
  // not return to its earlier state.
  await button(guest, 'Камера').and(guest.locator('[aria-pressed=false]')).waitFor();
  await guest.getByText('2 в разговоре').waitFor();
  // What is left of the first publication would go on beside the next one.
  await button(guest, 'Камера').click();
  // `waitFor` accepts a single match, so a leftover camera beside the new one fails here already,
  // and the wait for `detached` below would not end with one either.
  await anna.getByLabel('Камера участника').waitFor();
  await button(guest, 'Камера').click();
  await anna.getByLabel('Камера участника').waitFor({ state: 'detached' });
});

it('lets nobody be heard who opens a computer that has slept since yesterday', async () => {
  // Moves the clock of the page 8 hours ahead, as waking from sleep does. `sleep` reckons from the
  // saved `now`, so calling it twice still gives 8 hours and not 16. Both are globals because
  // later scripts in this page use them.
  await guest.evaluate(`
    globalThis.now = Date.now;
    globalThis.sleep = () => void (Date.now = () => now() + 8 * 3_600_000);
    sleep();
  `);
  await loseMedia();
  await guest.getByRole('heading', { name: 'Вы вышли из встречи' }).waitFor();
  // Leaving has to release the microphone and the camera, not just show the heading.
  expect(await openCaptures(guest)).toBe(0);
  // Those who closed it while they were joining had no connection to lose.
  await guest.evaluate(`{
    Date.now = now;
    const { prototype } = RTCPeerConnection;
    const { setRemoteDescription } = prototype;
    prototype.setRemoteDescription = function (description) {
      prototype.setRemoteDescription = setRemoteDescription;
      sleep();
      return this.setRemoteDescription(description);
    };
  }`);
  // The clock is right at this click. It jumps during the first `setRemoteDescription`, in the
  // middle of joining; the wrapper puts the original method back before it goes on, so this
  // happens once.
  await button(guest, 'Войти во встречу').click();
  await guest.getByText('Не удалось подключиться').waitFor();
  expect(await openCaptures(guest)).toBe(0);
  // The comma makes null the result of the script, in place of the function that was assigned.
  await guest.evaluate('Date.now = now, null');
});

it('lets somebody in although the connection is lost while their microphone is being published', async () => {
  await loseMediaWhilePublishing(guest, service, () => button(guest, 'Войти во встречу').click());
  // The button tells what the guest's own page believes; only the sound at Anna's end shows that
  // the microphone was published.
  await button(guest, 'Микрофон').and(guest.locator('[aria-pressed=true]')).waitFor();
  await expectSound(anna);
});

it('has a chat with pictures', async () => {
  await button(guest, 'Чат').click();
  await guest.getByLabel('Изображение для встречи').setInputFiles(storedMedia('lake.jpg'));
  await guest.getByLabel('Сообщение', { exact: true }).fill('Вот макет');
  await guest.keyboard.press('Enter');
  // Picture and text went out as one message, so the count is 1. It is shown because Anna's chat
  // is still closed.
  await button(anna, 'Чат: 1 новых').click();
  await anna.getByText('Вот макет', { exact: true }).waitFor();
  await button(anna, 'Открыть изображение крупнее').click();
  // On a narrow screen, the meeting's own close button lies beneath.
  await anna.setViewportSize(NARROW);
  await button(anna, 'Закрыть просмотр изображения').click();
  await button(anna, 'Закрыть просмотр изображения').waitFor({ state: 'detached' });
  // The second click of a double-click falls on whatever the viewer has uncovered. It must do
  // nothing there, for the next line needs the meeting and its chat still open.
  await finishDoubleClick(anna);
  await button(anna, 'Закрыть чат').click();
});

it('shows the whole of a shared screen above the people in a small window', async () => {
  // Stands in for the browser's choice of a screen, which a test cannot answer, with a canvas of
  // 1920 by 1080 that is captured at up to 10 frames a second.
  await guest.evaluate(`navigator.mediaDevices.getDisplayMedia = async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 1920, height: 1080 });
    canvas.getContext('2d');
    return canvas.captureStream(10);
  }`);
  await button(guest, 'Показ экрана').click();
  await anna.setViewportSize({ width: 700, height: 600 });
  await anna.getByLabel('Демонстрация экрана').waitFor();
  // `evaluateAll` does not wait, so the shared screen has to be there already. The tiles come in
  // document order, the screen first.
  const [screen, person] = await anna
    .getByRole('article')
    .evaluateAll((tiles) => tiles.map((tile) => tile.getBoundingClientRect()));
  // If the person's tile were missing, the limit would be 0, and the bottom edge of a visible
  // screen lies below that, so the check would fail.
  expect(screen?.bottom).toBeLessThanOrEqual(person?.top ?? 0);
  await button(guest, 'Показ экрана').click();
  // The last test relies on this narrow size, where the confirming button lies under the pointer.
  await anna.setViewportSize(NARROW);
});

it('is recorded only when everybody agrees', async () => {
  const answer = (page: Page, name: string) =>
    page.getByRole('alertdialog').getByRole('button', { name }).click();
  await button(anna, 'Запросить запись').click();
  // Anna agrees and the guest does not: one refusal is enough to prevent the recording. In the
  // second round both agree.
  await answer(anna, 'Разрешить запись');
  await answer(guest, 'Не разрешать');
  await anna.getByText('Участник отказался от записи').first().waitFor();

  await button(anna, 'Запросить запись').click();
  await Promise.all([anna, guest].map((page) => answer(page, 'Разрешить запись')));
  await guest.getByText('Идёт запись: только звук').waitFor();
  await button(anna, 'Остановить запись').click();
  await anna.getByText(/^Мои записи встреч/).click();
  // The wait for the download has to begin before the click, or a quick one would be missed.
  const [download] = await Promise.all([anna.waitForEvent('download'), button(anna, 'Скачать').click()]);
  expect(download.suggestedFilename()).toMatch(/^meeting-.+\.ogg$/);
  await anna.getByText(/^Мои записи встреч/).click();
});

it('obeys the organizer, who mutes and removes people and ends the meeting', async () => {
  await button(anna, 'Участники: 2').click();
  await button(anna, 'Выключить микрофон: Тимур').click();
  await guest.getByText('Микрофон выключен.').waitFor();
  await expectSilence(anna);
  // Left unsent on purpose, so that the guest is in the middle of typing when the removal comes.
  await guest.getByLabel('Сообщение', { exact: true }).fill('Я ещё');
  await button(anna, 'Удалить: Тимур').click();
  await button(anna, 'Удалить участника').click();
  await anna.getByText('Участник удалён. Его текущий доступ отозван.').waitFor();
  await guest.getByRole('heading', { name: 'Вы вышли из встречи' }).waitFor();
  // It was meant for the chat.
  await guest.keyboard.press('Enter');
  // Polled, since the devices may be released a moment after the heading appears. The stray Enter
  // must not have brought the guest back in.
  await expect.poll(() => openCaptures(guest)).toBe(0);
  // Until the question about it has closed, the key would not reach the list.
  await anna.getByRole('heading', { name: 'Люди во встрече: 1' }).waitFor();
  await anna.keyboard.press('Escape');

  // Removal ends the present access only: the guest can enter again from the same page.
  await enter(guest);
  await button(anna, 'Сведения о встрече').click();
  await button(anna, 'Завершить встречу для всех').click();
  // On a narrow screen, this lies where the pointer is.
  await button(anna, 'Завершить для всех').waitFor();
  // Had the second click confirmed the end of the meeting, the button clicked next would be gone.
  await finishDoubleClick(anna);
  await button(anna, 'Завершить для всех').click();
  await Promise.all(
    [anna, guest].map((page) => page.getByRole('heading', { name: 'Встреча завершена' }).waitFor()),
  );
  // The end of the meeting has to release the devices of both people, the organizer's too.
  await expect.poll(() => Promise.all([anna, guest].map(openCaptures))).toEqual([0, 0]);
});
