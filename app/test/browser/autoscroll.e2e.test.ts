/*
 * Checks that a chat does not jump back to its newest message while the user scrolls up with the
 * middle button. The group is filled through the service, then the page records its distance from
 * the end at each scroll event while the mouse moves. The record is judged afterwards, so a short
 * jump between two steps is caught too.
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
  // As browsers on Windows do it without being asked.
  profile = new BrowserProfile(['--enable-features=MiddleClickAutoscroll'], 'whole');
});
afterEach(async () => {
  await profile.remove();
  await service.close();
});

it('lets the user read back with the middle button', async () => {
  const anna = await TestClient.register(service.origin, 'Анна');
  const boris = await TestClient.register(service.origin, 'Борис');
  await anna.post(`/contacts/${boris.id}`);
  await boris.post(`/contacts/${anna.id}`);
  const group = { title: 'Поход', participantIds: [boris.id], cryptoMode: 'legacy_plain' };
  const { body } = await anna.post('/chats/group', group);
  // Sent one after another, so that number 59 is the newest; together they must fill far more than
  // the 600 pixels needed below.
  for (let number = 0; number < 60; number += 1) {
    const text = `Сообщение ${number}`;
    await boris.post(`/chats/${body.chatId}/messages`, { text, clientMessageId: crypto.randomUUID() });
  }
  const page = await signIn(profile, anna);
  await page.getByRole('navigation', { name: 'Чаты' }).getByText('Поход').click();
  const list = page.locator('[data-slot="message-scroller-viewport"]');
  await list.getByText('Сообщение 59').waitFor();
  // Gives the scrolling that opens the chat time to end, so that it stays out of the record.
  await page.waitForTimeout(1_000);
  // The distance is 0 at the newest message and grows upwards: 3000 high, 800 visible and scrolled
  // to 1600 leaves 600. The array lies on window so that a later evaluate can read it.
  await page.evaluate(`
    window.distances = [];
    const list = document.querySelector('[data-slot="message-scroller-viewport"]');
    list.addEventListener('scroll', () => distances.push(list.scrollHeight - list.clientHeight - list.scrollTop));
  `);

  const { x, y, width, height } = (await list.boundingBox())!;
  const [middle, start] = [x + width - 200, y + height / 2];
  await page.mouse.move(middle, start);
  await page.mouse.click(middle, start, { button: 'middle' });
  // The pointer ends 150 pixels above the click, and the pauses give the scrolling about two
  // seconds.
  for (let step = 1; step <= 10; step += 1) {
    await page.mouse.move(middle, start - 15 * step);
    await page.waitForTimeout(200);
  }
  const distances = await page.evaluate<number[]>('distances');
  // The index is -1 if the list never got beyond 600, which fails the next check. Distances before
  // it may be small, as the scrolling starts at the end.
  const left = distances.findIndex((distance) => distance > 600);
  expect(left).toBeGreaterThan(0);
  // Not thrown back to the newest message.
  expect(Math.min(...distances.slice(left))).toBeGreaterThan(400);
});
