/*
 * Checks, at the size of a phone, that leaving a chat puts the focus on that chat's entry in the
 * list, even when the chat was opened by its address and the entry lies far down. Each run gets
 * its own service and browser profile.
 */
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { startTestService, TestClient } from '@nadri/local-service/testing/client';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { BrowserProfile } from './browser';
import { signIn } from './signed-in';

let service: LocalService;
let profile: BrowserProfile;

beforeEach(async () => {
  service = await startTestService({ webFolder: join(import.meta.dirname, '../../dist/web') });
  profile = new BrowserProfile();
});
afterEach(async () => {
  await profile.remove();
  await service.close();
});

it('gives the focus back to the entry of a chat far down that was not opened from the list', async () => {
  const anna = await TestClient.register(service.origin, 'Анна');
  const chats: string[] = [];
  // Fifty chats with two-digit numbers: index 5 is therefore "Чат 15", and no other title begins
  // like that, so the pattern below fits one entry.
  for (let number = 10; number < 60; number++) {
    const group = { title: `Чат ${number}`, participantIds: [], cryptoMode: 'legacy_plain' };
    chats.push((await anna.post('/chats/group', group)).body.chatId);
  }
  const page = await signIn(profile, anna);
  await page.setViewportSize({ width: 400, height: 700 });
  // As a notification does.
  await page.goto(`${service.origin}/?chat=${chats[5]}`);
  await page.getByRole('button', { name: 'Вернуться к списку чатов' }).click();
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.getAttribute('aria-label')))
    .toMatch(/^Чат 15/);
});
