/*
 * Lets one person play a voice note from another and then accept a call from the same person, and
 * checks that the note stands still from then on. It runs two browsers with separate profiles, so
 * that both are signed in at the same time.
 */
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { startTestService, TestClient } from '@nadri/local-service/testing/client';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { BrowserProfile } from './browser';
import { signIn, writeFirst } from './signed-in';

let service: LocalService;
const profiles = [new BrowserProfile(), new BrowserProfile()] as const;

beforeAll(async () => {
  service = await startTestService({ webFolder: join(import.meta.dirname, '../../dist/web') });
});
afterAll(async () => {
  await Promise.all(profiles.map((profile) => profile.remove()));
  await service.close();
});

it('stops a voice note when the user accepts a call', async () => {
  const lena = await signIn(profiles[1], await TestClient.register(service.origin, 'Лена'));
  const artyom = await signIn(profiles[0], await TestClient.register(service.origin, 'Артём'));
  await writeFirst(artyom, 'Лена', 'Послушай');
  await artyom.getByRole('button', { name: 'Записать голосовое сообщение' }).click();
  // The recording must be long enough not to end by itself before the call is accepted. The
  // pattern below expects a length of 0:10 to 0:19.
  await artyom.waitForTimeout(15_000);
  await artyom.getByRole('button', { name: 'Отправить голосовое сообщение' }).click();
  await lena.getByRole('navigation').getByText('Артём').first().click();
  await lena.getByRole('button', { name: 'Воспроизвести голосовое сообщение' }).click();
  const time = lena.locator('main').getByText(/^0:\d\d \/ 0:1\d$/);
  await expect.poll(() => time.innerText()).toMatch(/^0:01/);

  await artyom.getByRole('button', { name: 'Начать аудиозвонок', exact: true }).click();
  await lena.getByRole('button', { name: 'Принять звонок' }).click();
  await lena.getByRole('button', { name: 'Завершить звонок' }).waitFor();
  // Read only once the call is up. A note still playing would have moved on by about two seconds
  // at the next look.
  const before = await time.innerText();
  await lena.waitForTimeout(2_000);
  expect(await time.innerText()).toBe(before);
});
