/*
 * Drives one signed-in application through watching a screen that somebody else shares, against a
 * local service. Only Anna has an application: what Boris does is put straight into the service or
 * sent with his requests. The tests share one page and run in order, as the second needs the voice
 * channel that the first has joined. Each starts the share itself, because the first one ends its
 * own.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type LocalService, startLocalService } from '@nadri/local-service';
import { storedMedia } from '@nadri/local-service/core/stored-media';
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
const dataFolder = mkdtempSync(join(tmpdir(), 'nadri-service-'));
let service: LocalService;
let people: People<'anna' | 'boris'>;
let channel: { id: string; chatId: string };
let application: RunningApplication;
let page: Page;

beforeAll(async () => {
  // Port 0 lets the system choose a free port, so the origin is known only from here on and the
  // application has to start later.
  service = await startLocalService({ dataFolder, port: 0 });
  people = await signUp(service, { anna: PEOPLE.anna, boris: PEOPLE.boris });
  const { community } = await people.anna('POST', '/communities', {
    name: 'Мастерская',
    cryptoMode: 'legacy_plain',
  });
  const voice = { name: 'станки', type: 'voice', categoryId: null, cryptoMode: 'legacy_plain' };
  ({ channel } = await people.anna('POST', `/communities/${community.id}/channels`, voice));
  const { invite } = await people.anna('POST', `/communities/${community.id}/invites`, {});
  await people.boris('POST', `/invites/${invite.token}/accept`);
  // Replaces the address where nothing answers, which the installation sets by default.
  application = await installation.start({ environment: { NADRI_API_ORIGIN: service.origin } });
  page = application.page;
  await page.addInitScript(
    `localStorage.setItem('nadri.microphone-onboarding.v1', JSON.stringify({ completed: true }))`,
  );
  // An init script runs only in pages loaded after it was added, so the page that is already open
  // has to load again.
  await application.reload();
  await logIn(page, emailOf('anna'), DEMONSTRATION_PASSWORD);
  await keepRecoverySet(page);
});
afterAll(async () => {
  // The application ends before the service it talks to, and the service before the folder it was
  // given for its data.
  await installation.remove();
  await service.close();
  rmSync(dataFolder, { recursive: true, force: true });
});

function shareScreenOfBoris(): void {
  const userId = people.ids.boris;
  const metadata = JSON.stringify({ userId });
  // The identity in the room is the user's id, the same one by which the first test later removes
  // the share.
  const grant = { room: channel.id, identity: userId, name: 'Борис', metadata };
  service.service.media.shareRecording(grant, readFileSync(storedMedia('route.ivf')));
}

it('leads from the notice of a shared screen to the stage, and into a window of its own', async () => {
  await page.getByRole('button', { name: /^Открыть голосовые пространства/ }).click();
  await page.getByRole('button', { name: 'Подключиться к каналу станки' }).click();
  await page.getByText(/Подключено$/).waitFor();
  // A screen is announced only for somebody whom the window knows to be in the channel.
  service.service.voice.seat(people.ids.boris, channel.id);
  await page
    .getByRole('listitem')
    .filter({ hasText: /^Борис/ })
    .waitFor();
  // Leaves the voice view, so that only the click on the notice can lead back to the stage.
  await page.getByRole('button', { name: /^Открыть чаты/ }).click();

  shareScreenOfBoris();
  const notices = async () => (await application.report()).notifications;
  const index = await waitUntil('the share is announced', async () => {
    const at = (await notices()).findIndex(({ body }) =>
      /^Пользователь Борис.* начал трансляцию$/.test(body),
    );
    // `waitUntil` goes on until an answer counts as true, and the first notice has index 0, which
    // does not. Wrapped, a find at 0 becomes `{ at: 0 }` and ends the wait, while -1 gives `false`
    // and the wait goes on.
    return at >= 0 && { at };
  });
  application.play({ clickNotification: index.at });

  const card = page.getByRole('article').filter({ hasText: 'Борис' });
  const video = card.getByLabel('Демонстрация экрана');
  // The width stays 0 until the video knows its picture, so an element that is merely present does
  // not pass.
  await waitUntil('the screen is shown', () =>
    video.evaluate((element) => (element as unknown as { videoWidth: number }).videoWidth > 0),
  );

  // On the stage nobody reads the channel's messages.
  const text = 'Видно?';
  await people.boris('POST', `/chats/${channel.chatId}/messages`, { text, clientMessageId: randomUUID() });
  // The 1 in the button's name is the message just sent, still counted as unread although the
  // channel is open.
  await page.getByRole('button', { name: /^станки.*1/ }).waitFor();

  await card.hover();
  await card.getByRole('button', { name: 'Открыть трансляцию в отдельном окне' }).click();
  // The new window is one more page of the same browser context, so it is found by its address
  // among them.
  const viewer = await waitUntil('the window is open', () =>
    page
      .context()
      .pages()
      .find((one) => one.url().includes('stream-viewer')),
  );
  const picture = viewer.getByRole('img', { name: 'Трансляция экрана' });
  await picture.waitFor();
  await page.getByRole('tab', { name: 'Чат' }).click();
  await page.getByText(text).waitFor();
  // Each new picture changes `src`. A frozen one would keep the address remembered here, and the
  // wait below would fail.
  const address = await picture.getAttribute('src');
  await waitUntil('the pictures go on', async () => (await picture.getAttribute('src')) !== address);

  service.service.media.remove(channel.id, people.ids.boris);
  await viewer.getByText('Трансляция завершена').waitFor();
  // `count` does not wait, so it is asked only after the notice of the end has appeared.
  expect(await picture.count()).toBe(0);
});

it('leaves the whole screen for a dialog, which nobody would see under the picture', async () => {
  shareScreenOfBoris();
  // The first test left the chat tab open.
  await page.getByRole('tab', { name: 'Эфир' }).click();
  const card = page.getByRole('article').filter({ hasText: 'Борис' });
  await card.hover();
  await card.getByRole('button', { name: 'Открыть трансляцию на весь экран' }).click();
  const isFilled = () => page.evaluate<boolean>('document.fullscreenElement !== null');
  await waitUntil('the picture fills the screen', isFilled);
  await card.getByRole('button', { name: /^Борис/ }).click();
  await page.getByRole('dialog').waitFor();
  // The page may leave the whole screen a little after the dialog appears, hence a poll and not a
  // single look.
  await expect.poll(isFilled, { timeout: 10_000 }).toBe(false);
});
