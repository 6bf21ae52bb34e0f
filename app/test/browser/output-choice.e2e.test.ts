/*
 * Checks that the chosen output device survives a visit that begins without permission for the
 * microphone. Boris waits in a voice channel in a browser profile; Anna uses a browser launched
 * here with fake media devices, whose permissions the test gives and takes back. Her choice is
 * stored while devices are visible, the page is loaded again without permission, and after joining
 * both the saved choice and the device in use must be the same.
 */
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { PASSWORD, startTestService, TestClient } from '@nadri/local-service/testing/client';
import { type BrowserContext, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { findBrowser } from '../../../packages/desktop-platform/src/engine/find-browser';
import { keepRecoverySet, logIn } from '../support/application';
import { BrowserProfile } from './browser';
import { signIn } from './signed-in';

const profile = new BrowserProfile();
let service: LocalService;
let context: BrowserContext;

beforeAll(async () => {
  service = await startTestService({ webFolder: join(import.meta.dirname, '../../dist/web') });
  const { NADRI_BROWSER: setting, PATH: path } = process.env;
  const browser = await chromium.launch({
    executablePath: findBrowser({ setting, path }),
    headless: true,
    args: ['--no-sandbox', '--in-process-gpu', '--use-fake-device-for-media-stream'],
  });
  context = await browser.newContext({ viewport: { width: 1280, height: 800 } });
});
afterAll(async () => {
  await context?.browser()?.close();
  await profile.remove();
  await service.close();
});

const openVoice = (page: Page) => page.getByRole('button', { name: /^Открыть голосовые/ }).click();
const enter = (page: Page, channel: string) =>
  page.getByRole('button', { name: `Подключиться к каналу ${channel}` }).click();
/**
 * Waits until the region of the current connection names the channel and holds a text that ends in
 * Подключено, so being connected elsewhere does not count.
 */
const isIn = (page: Page, channel: string) =>
  page
    .getByRole('region', { name: 'Текущее голосовое подключение' })
    .filter({ hasText: channel })
    .getByText(/Подключено$/)
    .waitFor();
/**
 * Reads the choice from storage, not from the screen. It throws if no settings are stored.
 */
const chosen = (page: Page) =>
  page.evaluate(`JSON.parse(localStorage.getItem('nadri.audio-settings.v1')).outputDeviceId`);

it('keeps the chosen headphones where the browser allows the microphone anew at each visit', async () => {
  const [anna, boris] = await Promise.all([
    TestClient.register(service.origin, 'Анна'),
    TestClient.register(service.origin, 'Борис'),
  ]);
  // Spread into both the community and its channel, so that the two are created in the same mode.
  const plain = { cryptoMode: 'legacy_plain' };
  const { community } = (await anna.post('/communities', { name: 'Мастерская', ...plain })).body;
  const path = `/communities/${community.id}`;
  await anna.post(`${path}/channels`, { name: 'станки', type: 'voice', categoryId: null, ...plain });
  // Boris is not a member yet: he has to accept an invite before he can find the channel.
  const { invite } = (await anna.post(`${path}/invites`, {})).body;
  await boris.post(`/invites/${invite.token}/accept`);
  // He joins first, so that there is somebody to hear when Anna comes in.
  const first = await signIn(profile, boris);
  await openVoice(first);
  await enter(first, 'станки');
  await isIn(first, 'станки');

  const page = await context.newPage();
  await page.goto(service.origin);
  await logIn(page, anna.email, PASSWORD);
  await keepRecoverySet(page);
  // Browsers withhold the ids of devices from a page without permission, so it is granted for as
  // long as the choice is made. The last output in the list is taken as the headphones.
  await context.grantPermissions(['microphone'], { origin: service.origin });
  const headphones = await page.evaluate(`(async () => {
    const devices = await navigator.mediaDevices.enumerateDevices();
    const { deviceId } = devices.filter(({ kind }) => kind === 'audiooutput').at(-1);
    const settings = { outputDeviceId: deviceId, noiseSuppression: 'off' };
    localStorage.setItem('nadri.audio-settings.v1', JSON.stringify(settings));
    localStorage.setItem('nadri.microphone-onboarding.v1', JSON.stringify({ completed: true }));
    return deviceId;
  })()`);
  expect(headphones).toBeTruthy();
  // From here on the stored id matches no device the page can see until permission is given again.
  // That is the time in which the choice could be lost.
  await context.clearPermissions();
  // The user answers the browser's question after a moment.
  await page.exposeFunction('allow', () =>
    context.grantPermissions(['microphone'], { origin: service.origin }),
  );
  await page.addInitScript(`
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    navigator.mediaDevices.getUserMedia = async (constraints) => {
      await new Promise((resolve) => setTimeout(resolve, 1500));
      await allow();
      return open(constraints);
    };
  `);
  // The wrapped getUserMedia takes effect with this load. It waits 1.5 seconds, has the test grant
  // the permission through allow, and only then opens the microphone.
  await page.reload();
  await openVoice(page);
  await enter(page, 'станки');
  await isIn(page, 'станки');
  expect(await chosen(page)).toBe(headphones);
  // Boris is heard there.
  const sink = () =>
    page.evaluate(`[...document.querySelectorAll('audio')].find((one) => one.srcObject)?.sinkId`);
  // The first audio element with a stream tells the device in use. While there is none the result
  // is undefined, so the poll goes on until sound is attached.
  await expect.poll(sink).toBe(headphones);
});
