/*
 * A browser page plays the phone and an installed application the computer, both against one local
 * service. The phone first reads a screenshot of the computer's code while the inspection answer
 * carries a foreign key, and has to refuse it. Then the same code is drawn into a video file that
 * the phone's browser takes for its camera, and the sign-in goes through. The folder is shared
 * between the browser's start option and the code that writes the file, so the file has to be
 * written before the camera is switched on.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { TestClient } from '@nadri/local-service/testing/client';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { exportLoginPublicKey, generateLoginKeyPair } from '../../renderer/e2ee/devices/qr-login';
import { World } from '../protected-chats/world';
import { Installation } from '../support/application';
import { BrowserProfile } from './browser';
import { signIn, writeFirst } from './signed-in';

/**
 * Both sides are even because the colour planes have half the width and half the height of the
 * picture.
 */
const CAMERA = { width: 640, height: 480 };

let world: World;
let folder: string;
let phone: BrowserProfile;
let computer: Installation;

beforeEach(async () => {
  world = await World.start({ webFolder: join(import.meta.dirname, '../../dist/web') });
  folder = mkdtempSync(join(tmpdir(), 'nadri-camera-'));
  // The browser is only told the path here. The file itself appears when holdCameraTo runs.
  phone = new BrowserProfile([`--use-file-for-fake-video-capture=${join(folder, 'camera.y4m')}`]);
  computer = new Installation();
});
afterEach(async () => {
  // The browser and the application go first, so that neither still uses the service or the folder
  // when those are removed.
  await Promise.all([phone.remove(), computer.remove()]);
  await world.close();
  rmSync(folder, { recursive: true });
});

const codeOf = (page: Page) => page.getByRole('img', { name: 'QR для входа на этом компьютере' });

/** The phone reads a picture of what the computer shows while the service names its own key for the computer's. */
async function expectRefusal(page: Page, computerPage: Page): Promise<void> {
  const inspection = '**/crypto/qr-login/inspect';
  const publicKey = await exportLoginPublicKey(await generateLoginKeyPair());
  // The service really answers, and only the key is exchanged. The new one comes from a freshly
  // generated pair, so it is well formed and the refusal can only be due to its being the wrong
  // one.
  await page.route(inspection, async (route) => {
    const response = await route.fetch();
    await route.fulfill({ response, json: { ...(await response.json()), publicKey } });
  });
  const picture = {
    name: 'code.png',
    mimeType: 'image/png',
    buffer: await codeOf(computerPage).screenshot(),
  };
  await page.getByLabel('Изображение QR для входа').setInputFiles(picture);
  await page.getByRole('alert').getByText('Сервер прислал не тот ключ').waitFor();
  // Without this the later reading by camera would get the foreign key too.
  await page.unroute(inspection);
}

/** Lets the phone's camera see what the computer shows. */
async function holdCameraTo(page: Page): Promise<void> {
  const code = codeOf(page);
  // Only the last number of the viewBox is kept: "0 0 33 33" gives 33, the number of cells along
  // one side.
  const [size] = (await code.getAttribute('viewBox'))!.split(' ').slice(-1).map(Number);
  const path = (await code.locator('path').getAttribute('d'))!;
  // Counts on the path having one "M" for each dark cell: "M4 7" adds the entry "4 7", which the
  // loop below looks up as column and row.
  const dark = new Set(Array.from(path.matchAll(/M(\d+ \d+)/g), ([, cell]) => cell));
  // Whole pixels for each cell keep the edges sharp. With 33 cells the scale is 14, and the code
  // fills 462 by 462 pixels in the upper left corner; the rest stays light.
  const scale = Math.floor(CAMERA.height / size!);
  const pixels = Buffer.alloc(CAMERA.width * CAMERA.height, 235);
  for (let y = 0; y < CAMERA.height; y++) {
    for (let x = 0; x < CAMERA.width; x++) {
      if (dark.has(`${Math.floor(x / scale)} ${Math.floor(y / scale)}`)) pixels[y * CAMERA.width + x] = 16;
    }
  }
  // Two colour planes of a quarter of the pixels each make half the length of the brightness
  // plane: 153600 bytes for 307200. The value 128 means no colour.
  const colours = Buffer.alloc(pixels.length / 2, 128);
  // The sizes in the header must agree with the planes that follow, since the format has no
  // separators within a frame. One still frame is enough, as the browser plays the file in a loop.
  const head = `YUV4MPEG2 W${CAMERA.width} H${CAMERA.height} F10:1 Ip A1:1 C420jpeg\nFRAME\n`;
  writeFileSync(join(folder, 'camera.y4m'), Buffer.concat([Buffer.from(head), pixels, colours]));
}

it('lets the computer in whose code it reads, and nobody in its place, together with the history', async () => {
  await world.register('Борис');
  const page = await signIn(phone, await TestClient.register(world.service.origin, 'Анна'));
  await writeFirst(page, 'Борис', 'Ключ под ковриком');
  await page.setViewportSize({ width: 390, height: 800 });
  await page.getByRole('button', { name: 'Вернуться к списку чатов' }).click();
  await page.getByRole('button', { name: 'Открыть настройки' }).click();
  await page.getByRole('button', { name: 'Безопасность' }).click();
  await page.getByRole('button', { name: 'Сканировать QR для входа' }).click();

  // The code lasts three minutes: it is shown last.
  const application = await computer.start({ environment: { NADRI_API_ORIGIN: world.service.origin } });
  await application.page.getByRole('button', { name: /QR/ }).click();
  await expectRefusal(page, application.page);
  await holdCameraTo(application.page);
  await page.getByRole('button', { name: 'Включить камеру' }).click();
  const code = await page
    .getByText(/Код на компьютере/)
    .locator('strong')
    .innerText();
  // The code is read from the phone and looked for on the computer, so both have to show the same
  // one.
  await application.page.getByText(code).waitFor();
  // The camera has done its work.
  expect(await page.locator('video').count()).toBe(0);
  await page.getByLabel('Это мой компьютер, код совпадает').check();
  // The question might appear only for a moment, so an observer watches for it and leaves a trace
  // in the title, which is still there when the test looks at the end.
  await page.evaluate(() => {
    const observer = new MutationObserver(() => {
      if (document.body.textContent.includes('Подключить новое устройство?')) document.title = 'Asked again';
    });
    observer.observe(document.body, { subtree: true, childList: true });
  });
  await page.getByRole('button', { name: 'Войти на этом компьютере' }).click();
  await page.getByText('Компьютер подключён').waitFor();
  expect(await page.title()).not.toBe('Asked again');
  // The message was written before the computer joined, so seeing it there proves that the history
  // came along.
  await application.page.getByText('Ключ под ковриком').last().waitFor();
});
