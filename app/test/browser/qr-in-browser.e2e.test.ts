/*
 * Lets a phone admit a computer by QR code, both played by browsers with profiles of their own.
 * `scan` brings them up to the last confirmation and returns both pages with `approve`, so that a
 * test can set up what it watches before the phone agrees. One test holds up the computer and
 * looks at what it shows meanwhile; the other watches the phone for a second question.
 */
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { startTestService, TestClient } from '@nadri/local-service/testing/client';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { BrowserProfile } from './browser';
import { registerReachable, signIn, writeFirst } from './signed-in';

let service: LocalService;
let phone: BrowserProfile;
let computer: BrowserProfile;

beforeEach(async () => {
  // The variable WEB can name another built application; without it the usual build folder is
  // served.
  const webFolder = process.env['WEB'] ?? join(import.meta.dirname, '../../dist/web');
  service = await startTestService({ webFolder });
  phone = new BrowserProfile();
  computer = new BrowserProfile();
});
afterEach(async () => {
  await Promise.all([phone.remove(), computer.remove()]);
  await service.close();
});

/** Anna's phone has read the code on the computer's screen; she has only to say yes. */
async function scan() {
  await registerReachable(service.origin, 'Борис');
  const page = await signIn(phone, await TestClient.register(service.origin, 'Анна'));
  // Written before the computer is let in, so it is history that the computer has to receive and
  // cannot have seen arrive.
  await writeFirst(page, 'Борис', 'Ключ под ковриком');
  await page.setViewportSize({ width: 390, height: 800 });
  await page.getByRole('button', { name: 'Вернуться к списку чатов' }).click();
  await page.getByRole('button', { name: 'Открыть настройки' }).click();
  await page.getByRole('button', { name: 'Безопасность' }).click();
  await page.getByRole('button', { name: 'Сканировать QR для входа' }).click();
  const own = (await computer.open()).pages()[0]!;
  await own.goto(service.origin);
  await own.getByRole('button', { name: /QR/ }).click();
  // The code travels as a picture: a screenshot of it is given to the phone as a file, so no
  // camera is needed.
  const code = own.getByRole('img', { name: 'QR для входа на этом компьютере' });
  const picture = { name: 'code.png', mimeType: 'image/png', buffer: await code.screenshot() };
  await page.getByLabel('Изображение QR для входа').setInputFiles(picture);
  await page.getByLabel('Это мой компьютер, код совпадает').check();
  return { page, own, approve: () => page.getByRole('button', { name: 'Войти на этом компьютере' }).click() };
}

it('stays at the sign-in until the history is there', async () => {
  const { page, own, approve } = await scan();
  let isAsked = false;
  await own.route(`${service.origin}/crypto/devices`, async (route) => {
    isAsked = true;
    // Holds the request for 5 s, so that the state in between lasts long enough to be looked at.
    await new Promise((resolve) => setTimeout(resolve, 5_000));
    await route.continue();
  });
  await approve();
  await expect.poll(() => isAsked, { interval: 50 }).toBe(true);
  // Attempts to restore a session come every 15 s, and when the tab is shown again.
  await own.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  // 3 s lie within the 5 s of the held request, so the computer must still be waiting for its
  // history.
  await new Promise((resolve) => setTimeout(resolve, 3_000));
  expect(await own.getByText('Получаем вашу зашифрованную переписку').count()).toBe(1);
  await page.getByText('Компьютер подключён').waitFor();
  await own.getByText('Ключ под ковриком').last().waitFor();
});

it('asks nothing more on the phone about a computer that it has let in', async () => {
  const { page, approve } = await scan();
  await page.evaluate(() => {
    // The question could come and go between two looks from outside. This looks after each change
    // of the page and leaves a mark that stays until the end.
    const look = () => {
      const titles = [...document.querySelectorAll('[role=dialog] h2')].map((title) => title.textContent);
      if (titles.includes('Подключить новое устройство?')) document.body.dataset['asked'] = 'twice';
    };
    new MutationObserver(look).observe(document.body, { subtree: true, childList: true });
  });
  await approve();
  await page.getByText('Компьютер подключён').waitFor();
  expect(await page.evaluate(() => document.body.dataset['asked'])).toBeUndefined();
});
