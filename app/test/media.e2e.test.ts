/*
 * Drives the desktop application through pictures, a video, files and link previews in one group
 * chat. `beforeAll` fills the chat as Anna over the API and signs Boris in, and the tests then
 * share that page and chat, so they run in order. The third one ends with Anna signed in, which is
 * why the last one posts its links as Boris through his client and writes in the window as Anna.
 * Faults added to the service make chosen requests fail or wait.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { paintLandscape } from '@nadri/local-service/demonstration/pictures';
import { PASSWORD, startTestService, TestClient } from '@nadri/local-service/testing/client';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import {
  Installation,
  keepRecoverySet,
  logIn,
  type RunningApplication,
  signOut,
  waitUntil,
} from './support/application';

const VIDEO = readFileSync(join(import.meta.dirname, '../../packages/local-service/media/lake.webm'));
const VIEW = {
  sky: [80, 120, 180],
  horizon: [250, 200, 160],
  hills: [50, 70, 90],
  sun: [0.5, 0.3],
} as const;

let service: LocalService;
const installation = new Installation();
let application: RunningApplication;
let page: Page;
let annaEmail: string;
let boris: TestClient;
let chatId: string;

/**
 * Works for either account, since it uses the one shared page, and ends with the group chat open,
 * where the tests begin.
 */
async function signIn(email: string): Promise<void> {
  await logIn(page, email, PASSWORD);
  await keepRecoverySet(page);
  await page.getByText('Озеро').first().click();
}

beforeAll(async () => {
  service = await startTestService();
  const anna = await TestClient.register(service.origin, 'Анна');
  boris = await TestClient.register(service.origin, 'Борис');
  const group = { title: 'Озеро', participantIds: [boris.id], cryptoMode: 'legacy_plain' };
  chatId = (await anna.post('/chats/group', group)).body.chatId;
  // Returns the id of the stored attachment, which belongs to no message until `send` names it.
  const upload = async (name: string, type: string, bytes: Uint8Array) => {
    const form = new FormData();
    form.append('displayMode', 'media');
    form.append('file', new Blob([new Uint8Array(bytes)], { type }), name);
    return (await anna.post(`/chats/${chatId}/attachments`, form)).body.attachment.id as string;
  };
  const send = (...attachmentIds: string[]) =>
    anna.post(`/chats/${chatId}/messages`, { attachmentIds, clientMessageId: crypto.randomUUID() });
  // So flat that both are seen without scrolling.
  const picture = (width: number) => paintLandscape(VIEW, { width, height: 30 });
  // The video goes first and alone, so it lies above the album. The two pictures share one
  // message, which makes them the "1 из 2" and "2 из 2" of the viewer, and their widths of 90 and
  // 120 tell them apart there.
  await send(await upload('видео.webm', 'video/webm', VIDEO));
  await send(
    await upload('первая.png', 'image/png', picture(90)),
    await upload('вторая.png', 'image/png', picture(120)),
  );

  application = await installation.start({ environment: { NADRI_API_ORIGIN: service.origin } });
  page = application.page;
  annaEmail = anna.email;
  await signIn(boris.email);
});
// `installation` exists from the start, but `service` is still undefined if starting it failed,
// hence the `?.`.
afterAll(async () => {
  await installation.remove();
  await service?.close();
});

/**
 * The viewer is a second page in the context of the main one. `find` gives undefined until that
 * page has its address, so the search is repeated.
 */
const viewerWindow = () =>
  waitUntil('the viewer is open', () =>
    page
      .context()
      .pages()
      .find((one) => one.url().includes('image-viewer.html')),
  );

it('shows an album in a window of its own, picture by picture', async () => {
  await page.getByRole('button', { name: 'Открыть первая.png' }).click();
  const viewer = await viewerWindow();
  // `naturalWidth` is that of the picture itself, whatever the zoom, and 0 until it has loaded.
  // That is why it is polled.
  const widthOf = (name: string) =>
    viewer
      .getByAltText(name)
      .evaluate((image) => (image as unknown as { naturalWidth: number }).naturalWidth);
  await viewer.getByText('1 из 2').waitFor();
  await expect.poll(() => widthOf('первая.png')).toBe(90);
  await viewer.keyboard.press('ArrowRight');
  await viewer.getByText('2 из 2').waitFor();
  await expect.poll(() => widthOf('вторая.png')).toBe(120);
  await viewer.getByRole('button', { name: 'Увеличить масштаб' }).click();
  await viewer.getByText('125%').waitFor();

  // The answer to the save dialog has to be in place before the menu item is clicked, because the
  // dialog asks for it at once.
  const saveTo = async (path: string) => {
    application.play({ answerSaveDialog: path });
    await viewer.getByAltText('вторая.png').click({ button: 'right' });
    await viewer.getByRole('menuitem', { name: 'Сохранить в галерею' }).click();
  };
  const saved = join(installation.folder, 'вторая.png');
  await saveTo(saved);
  await viewer.getByText('Изображение сохранено').waitFor();
  // A PNG file starts with the byte 0x89 and then the letters "PNG", so bytes 1 to 3 are compared.
  expect(readFileSync(saved).subarray(1, 4).toString()).toBe('PNG');
  // `saved` is a file by now, so nothing can be written to a path beneath it, and the application
  // has to report the failure.
  await saveTo(join(saved, 'no folder'));
  await viewer.getByText('Не удалось сохранить изображение').waitFor();
  await viewer.keyboard.press('Escape');
  await waitUntil('the viewer is hidden', async () => !(await application.report()).windows[1]);
});

it('plays a video at the second try when the service did not answer the first', async () => {
  // Whatever comes into view is loaded from there at once.
  service.faults?.add({ method: 'GET', path: '^/attachments/[^/]+$', status: 503, times: 1000 });
  // Only a user's own scrolling takes the list away from its end.
  await messages().hover();
  // The wheel turns whatever lies under the pointer, so the hover above has to come first.
  await page.mouse.wheel(0, -2000);
  await page.getByRole('button', { name: 'Открыть видео' }).click();
  const viewer = await viewerWindow();
  await viewer.getByText('Не удалось воспроизвести видео.').waitFor();
  // The fault would last for 1000 requests, so it is taken away before the second try.
  service.faults?.clear();
  await viewer.keyboard.press('Escape');
  await waitUntil('the viewer is hidden', async () => !(await application.report()).windows[1]);

  await page.getByRole('button', { name: 'Открыть видео' }).click();
  // `viewer` still holds the page of the first try, because Escape hides that window without
  // closing it. A position above 0 shows that the video is really playing and has not merely been
  // loaded.
  const playedTo = () =>
    viewer.locator('video').evaluate((video) => (video as unknown as { currentTime: number }).currentTime);
  await expect.poll(playedTo).toBeGreaterThan(0);
});

/**
 * Confines a search to the message list, so that the same words elsewhere in the window do not
 * count.
 */
const messages = () => page.getByLabel('Сообщения', { exact: true });

/**
 * Chooses files, writes a caption and sends with Enter. The wait for the chooser starts together
 * with the click, since an event that came before the wait would be missed. `arrange` runs while
 * the files are chosen but not yet sent, the only time at which their order can be changed here.
 */
const send = async (names: string[], caption: string, arrange = async () => {}) => {
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    page.getByRole('button', { name: 'Прикрепить файлы' }).click(),
  ]);
  const buffer = Buffer.from('записка');
  await chooser.setFiles(names.map((name) => ({ name, mimeType: 'text/plain', buffer })));
  await arrange();
  await page.getByLabel('Подпись').fill(caption);
  await page.getByLabel('Подпись').press('Enter');
};

it('sends a file at the second try, and one that is under way at a sign-out before that, in the name of its sender', async () => {
  service.faults?.add({ method: 'POST', path: '/attachments$', status: 503 });
  await send(['список.txt', 'план.txt'], 'План на завтра', async () => {
    // Sorting by keyboard: Space lifts the file, ArrowUp moves it and Space puts it down. The
    // order goes from список, план to план, список, which the labels of the download buttons
    // confirm below. The announcements only need to be attached, as they may be there for screen
    // readers alone.
    await page.getByRole('button', { name: 'Изменить порядок: план.txt' }).focus();
    const told = (news: string) => page.getByText(news);
    await page.keyboard.press('Space');
    await told('На месте файла план.txt').waitFor({ state: 'attached' });
    // The places of the others are measured a moment after a file has been lifted.
    await waitUntil('the file is in the first place', async () => {
      // A press that comes before the places are measured moves nothing, so it is repeated until
      // the announcement names the other file.
      await page.keyboard.press('ArrowUp');
      await page.waitForTimeout(300);
      return told('На месте файла список.txt').count();
    });
    await page.keyboard.press('Space');
    await told('Файл план.txt оставлен').waitFor({ state: 'attached' });
  });
  // Both are sent at once, and either may have been refused.
  await page.getByRole('button', { name: /^Повторить .*txt$/ }).click();
  await page.getByRole('button', { name: 'Скачать план.txt' }).waitFor();
  // A second caption would mean that the retry had made another message instead of completing the
  // first.
  await expect.poll(() => messages().getByText('План на завтра').count()).toBe(1);
  const names = await messages()
    .getByRole('button', { name: /^Скачать .*txt$/ })
    .evaluateAll((buttons) => buttons.map((button) => button.getAttribute('aria-label')));
  expect(names).toEqual(['Скачать план.txt', 'Скачать список.txt']);

  // Five seconds keep the upload open while Boris signs out. The button for cancelling proves that
  // it is under way by then.
  service.faults?.add({ method: 'POST', path: '/attachments$', delayMs: 5000 });
  await send(['тайна.txt'], 'Только от Бориса');
  await page.getByRole('button', { name: 'Отменить отправку' }).waitFor();
  await signOut(page);
  await signIn(annaEmail);
  await messages().getByText('Только от Бориса').waitFor();
  expect(await page.getByRole('button', { name: 'Отменить отправку' }).count()).toBe(0);
  // The service lists the newest message first. The sender is checked there because the text alone
  // would not show whether the message went out under Anna's name.
  const [last] = (await boris.get(`/chats/${chatId}/messages`)).body.messages;
  expect(last).toMatchObject({ text: 'Только от Бориса', senderId: boris.id });
});

it('sends a text while the previews of many links are never answered', async () => {
  // The delay of 3,600,000 ms is an hour, far longer than the test, so no preview is answered. Ten
  // links are posted, and 100 leaves room for repeated requests.
  service.faults?.add({ method: 'GET', path: '/link-preview', delayMs: 3_600_000, times: 100 });
  // Each link has a host of its own, so no preview can stand in for another.
  for (let number = 1; number <= 10; number += 1) {
    await boris.post(`/chats/${chatId}/messages`, { text: `https://slow${number}.example/` });
  }
  await messages().getByText('https://slow10.example/').waitFor();
  await page.getByPlaceholder('Введите сообщение').fill('Красиво!');
  await page.getByRole('button', { name: 'Отправить сообщение' }).click();
  // Asks the service through Boris, because the window may show a text before it has been sent.
  const sent = async () => JSON.stringify((await boris.get(`/chats/${chatId}/messages`)).body);
  await expect.poll(sent).toContain('Красиво!');
});
