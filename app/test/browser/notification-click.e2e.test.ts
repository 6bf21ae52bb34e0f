/*
 * Checks that clicking a system notification leads to its chat, both when the page is behind
 * another tab and when no page of the application is open. Anna's browser runs on a test desktop
 * where dunst shows the notifications, and dunstctl counts and clicks them. Boris writes from a
 * profile of his own, and the second half goes on from the state the first one leaves.
 */
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { TestDesktop } from '@nadri/desktop-platform/system/test-desktop';
import type { LocalService } from '@nadri/local-service';
import { startTestService, TestClient } from '@nadri/local-service/testing/client';
import type { BrowserContext, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { BrowserProfile } from './browser';
import { enableNotifications, PushService } from './push-service';
import { signIn, writeFirst } from './signed-in';

/**
 * Throws when dunstctl fails, which is what makes the setup wait until dunst answers. The output
 * is trimmed so that a count can be compared with '1'.
 */
const dunst = (...args: string[]) =>
  execFileSync('dunstctl', args, { encoding: 'utf8', stdio: 'pipe' }).trim();

const pushes = new PushService();
const borisProfile = new BrowserProfile();
let desktop: TestDesktop;
let service: LocalService;
let profile: BrowserProfile;
let context: BrowserContext;

beforeAll(async () => {
  desktop = await TestDesktop.start();
  desktop.run('openbox', []);
  desktop.run('dunst', []);
  // A browser that starts earlier shows its notifications in windows of its own.
  await vi.waitFor(() => dunst('count'));
  const webFolder = join(import.meta.dirname, '../../dist/web');
  service = await startTestService({ webFolder, pushSender: pushes.send });
  profile = new BrowserProfile([], 'on screen');
  context = await profile.open();
  await pushes.join(context, service.origin);
});
afterAll(async () => {
  // The setup may have failed before some of these were set; the profile of Boris exists from the
  // start.
  await Promise.all([profile?.remove(), borisProfile.remove()]);
  await service?.close();
  await desktop?.stop();
});

async function clickNotification(): Promise<void> {
  // Exactly one must be displayed, so that position 0 can only be the expected one.
  await expect.poll(() => dunst('count', 'displayed')).toBe('1');
  dunst('action', '0');
}

it('opens the protected chat of a clicked notification, behind another tab and with no page open', async () => {
  const [anna, boris] = await Promise.all(
    ['Анна', 'Борис'].map((name) => TestClient.register(service.origin, name)),
  );
  await anna!.post('/chats/group', { title: 'Заметки', participantIds: [] });
  let page = await enableNotifications(context, service, anna!);
  await page.keyboard.press('Escape');
  // A new tab comes to the front, which leaves the application's page hidden.
  const other = await context.newPage();

  const borisPage = await signIn(borisProfile, boris!);
  await writeFirst(borisPage, 'Анна', 'выходим в шесть');
  await clickNotification();
  const isShown = (shown: Page) => shown.evaluate(() => document.visibilityState === 'visible');
  await page.getByRole('heading', { name: 'Борис' }).waitFor();
  // The heading alone would also change in a hidden tab; this shows that the click has brought the
  // page forward.
  await expect.poll(() => isShown(page)).toBe(true);

  await page.getByRole('navigation', { name: 'Чаты' }).getByText('Заметки').click();
  // The other tab stays open and keeps the browser running without a page of the application.
  await page.close();
  // A message sent earlier could still find Anna connected through the page that has just closed.
  await expect.poll(() => service.service.realtime.isUserConnected(anna!.id)).toBe(false);
  await borisPage.getByPlaceholder('Введите сообщение').fill('нет, в семь');
  await borisPage.getByRole('button', { name: 'Отправить сообщение' }).click();
  // Listening starts before the click, because the page may open before clickNotification returns.
  // The promise is awaited only afterwards, since nothing opens without the click.
  const opened = context.waitForEvent('page');
  await clickNotification();
  page = await opened;
  await page.getByRole('heading', { name: 'Борис' }).waitFor();
  await page.locator('main').getByText('нет, в семь').waitFor();
  await other.close();
});
