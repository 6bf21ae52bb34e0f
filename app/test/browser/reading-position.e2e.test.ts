/*
 * Scrolls up in a long chat, notes how high one message stands in the window, and expects it at
 * the same height after a visit to another chat and after a reload. The height is measured from
 * the message's box, so the comparison holds for what the user sees and not for a stored number.
 */
import { join } from 'node:path';
import { TestClient } from '@nadri/local-service/testing/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { World } from '../protected-chats/world';
import { PATIENCE_MS } from '../support/application';
import { BrowserProfile } from './browser';
import { send, signIn, writeFirst } from './signed-in';

let world: World;
let profile: BrowserProfile;

beforeEach(async () => {
  world = await World.start({ webFolder: join(import.meta.dirname, '../../dist/web') });
  profile = new BrowserProfile();
});
afterEach(async () => {
  await profile.remove();
  await world.close();
});

it('opens a protected chat where the user stopped reading, also after a reload', async () => {
  await world.register('Борис');
  const anna = await TestClient.register(world.service.origin, 'Анна');
  // Somewhere to go when leaving the chat with Борис.
  await anna.post('/chats/group', { title: 'Другое', participantIds: [] });
  const page = await signIn(profile, anna);
  await writeFirst(page, 'Борис', 'Лови рецепты');
  // Nine messages of ten lines each make the chat much longer than the window.
  for (let number = 0; number < 9; number++) await send(page, `Рецепт ${number}${'\nещё строка'.repeat(9)}`);

  const open = (title: string) => page.getByRole('navigation', { name: 'Чаты' }).getByText(title).click();
  const list = page.locator('[data-slot="message-scroller-viewport"]');
  // A chat that isn't protected yet is not among those kept in the browser, and its reading position neither.
  await list.locator('[data-slot="message-scroller-item"]').last().getByLabel('Отправлено').waitFor();
  // Only the messages scroll, not the page around them.
  expect(await page.evaluate(() => document.documentElement.scrollHeight - innerHeight)).toBe(0);
  const read = list.getByText('Рецепт 4');
  // While the message is not in the page this gives NaN, which is neither greater than 200 nor
  // equal to a measured height, so the waiting goes on.
  const place = async () => Math.round((await read.boundingBox())?.y ?? Number.NaN);
  await list.hover();
  // Turns the wheel in small steps until the message is more than 200 pixels below the window's
  // top.
  await vi.waitFor(async () => {
    await page.mouse.wheel(0, -150);
    await page.waitForTimeout(50);
    expect(await place()).toBeGreaterThan(200);
  }, PATIENCE_MS);
  await page.waitForTimeout(600);
  const before = await place();
  await open('Другое');
  // Makes sure that the chat has really been left; otherwise the next comparison could pass on the
  // old view.
  await read.waitFor({ state: 'detached' });
  await open('Борис');
  await expect.poll(place).toBe(before);
  await page.reload();
  await expect.poll(place).toBe(before);
});
