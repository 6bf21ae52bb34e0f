/*
 * Drives the real application against a local chat service and checks how the message list
 * scrolls, moves its focus and announces messages. Before each test a fresh service gets two users
 * who are each other's contacts and share a group that boris creates. The application is logged in
 * as anna, while boris writes through the service's own interface, so new messages reach her
 * window from outside. The one long test builds on itself: each step starts from the scroll
 * position, focus and messages that the steps before it left behind.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type LocalService, startLocalService } from '@nadri/local-service';
import { PEOPLE } from '@nadri/local-service/demonstration/conversations';
import {
  DEMONSTRATION_PASSWORD,
  emailOf,
  type People,
  signUp,
} from '@nadri/local-service/demonstration/players';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { Installation, keepRecoverySet, logIn, waitUntil } from './support/application';

let installation: Installation;
let dataFolder: string;
let service: LocalService;
let people: People<'anna' | 'boris'>;
let chatId: string;

beforeEach(async () => {
  installation = new Installation();
  dataFolder = mkdtempSync(join(tmpdir(), 'nadri-service-'));
  // Port 0 lets the system pick a free port; the application learns it later through
  // `service.origin`.
  service = await startLocalService({ dataFolder, port: 0 });
  people = await signUp(service, { anna: PEOPLE.anna, boris: PEOPLE.boris });
  await people.anna('POST', `/contacts/${people.ids.boris}`);
  await people.boris('POST', `/contacts/${people.ids.anna}`);
  const group = { title: 'Поход', participantIds: [people.ids.anna], cryptoMode: 'legacy_plain' };
  chatId = (await people.boris('POST', '/chats/group', group)).chatId;
});
afterEach(async () => {
  // The application goes first, so that it never runs against a closed service; the data folder
  // goes last, when the service no longer uses it.
  await installation.remove();
  await service.close();
  rmSync(dataFolder, { recursive: true, force: true });
});

/**
 * A new random id for each call keeps equal texts apart as separate messages.
 */
const write = (text: string) =>
  people.boris('POST', `/chats/${chatId}/messages`, { text, clientMessageId: randomUUID() });

function deferred() {
  let resolve = () => {};
  // The executor runs at once, inside the constructor, so `resolve` is already the real function
  // when the pair is returned.
  const promise = new Promise<void>((done) => {
    resolve = done;
  });
  return { promise, resolve };
}

const viewport = (page: Page) => page.locator('[data-slot="message-scroller-viewport"]');

/**
 * The largest possible `scrollTop` is `scrollHeight - clientHeight`. It may be fractional while
 * the other two are whole numbers, hence the tolerance: with 5000, 600 and 4399.5 the rest is 0.5,
 * which counts as the end.
 */
const isAtEnd = (page: Page) =>
  viewport(page).evaluate((list) => list.scrollHeight - list.clientHeight - list.scrollTop < 2);

it('stays at the newest message, or where the user reads while older and newer ones come in', async () => {
  // Heights differ because each text is repeated one to nine times: message 120 has 120 % 9 = 3,
  // so four copies. Awaiting every write keeps the messages in the order of their numbers.
  for (let number = 1; number <= 120; number++) await write(`Строка ${number}. `.repeat(1 + (number % 9)));
  const { page } = await installation.start({ environment: { NADRI_API_ORIGIN: service.origin } });
  await page.setViewportSize({ width: 1000, height: 700 });
  await logIn(page, emailOf('anna'), DEMONSTRATION_PASSWORD);
  await keepRecoverySet(page);
  await page.getByRole('button', { name: /^Поход/ }).click();
  await page.getByText('Строка 120.').last().waitFor();
  const fonts = await page.evaluate('document.fonts.size');
  expect(fonts, 'font files: with a second one long Russian texts take seconds to lay out').toBe(1);
  await waitUntil('the list is at its end', () => isAtEnd(page));

  await write('Выходим. '.repeat(200));
  await viewport(page).getByText('Выходим.').waitFor();
  await waitUntil('the list is at its end again', () => isAtEnd(page));

  // The first page holds 50 messages; the next one is held back until the user reads in peace.
  const older = deferred();
  // Tells the scrolling loop below that the list has requested older messages, although the answer
  // is still being held back.
  let isAskedFor = false;
  await page.route(/messages\?.*before=/, async (route) => {
    isAskedFor = true;
    await older.promise;
    await route.continue();
  });
  // Wheel events go to whatever is under the mouse, so the pointer has to be over the list first.
  await viewport(page).hover();
  // There are 121 messages by now, so the newest 50 are the long one and numbers 72 to 120. Number
  // 75 is thus the fourth from the top of the first page, close to where the older ones will be
  // inserted.
  const row = page.locator('[data-slot="message-scroller-item"]', { hasText: 'Строка 75.' });
  // Every attempt scrolls 300 pixels further up, until the request for older messages has gone
  // out.
  await waitUntil('the first page is being read', async () => {
    await page.mouse.wheel(0, -300);
    return isAskedFor && row.isVisible();
  });
  const placeOfRow = async () => Math.round((await row.boundingBox())?.y ?? 0);
  // Two equal measurements 300 ms apart count as standing still, and the result is then the
  // position itself. A row without a box measures 0, which is as falsy as `false`.
  const settledPlaceOfRow = () =>
    waitUntil('the list stands still', async () => {
      const before = await placeOfRow();
      await page.waitForTimeout(300);
      return before === (await placeOfRow()) && before;
    });
  const place = await settledPlaceOfRow();
  // Must be measured before the older page is released, because the growth of the list is the sign
  // that it has arrived.
  const height = await viewport(page).evaluate((list) => list.scrollHeight);
  // The list now grows at both ends at once, above the row by the older page and below it by a new
  // message. The row may move by neither.
  older.resolve();
  await write('Ау');
  await waitUntil('older messages are there', () =>
    viewport(page).evaluate((list, known) => list.scrollHeight > known + 2000, height),
  );
  // Half a pixel may be rounded either way.
  expect(Math.abs((await settledPlaceOfRow()) - place)).toBeLessThanOrEqual(1);

  // The arrow keys go on from a message that is out of sight by now.
  await page.getByRole('button', { name: 'К последнему сообщению' }).click();
  await waitUntil('the list is at its end once more', () => isAtEnd(page));
  await viewport(page).focus();
  await page.keyboard.press('ArrowUp');
  // A locator is looked up anew at each use, so `chosen` follows the focus from message to
  // message.
  const chosen = page.locator('[data-slot="message-scroller-item"]:focus');
  expect(await chosen.innerText()).toContain('Ау');
  // These eight long messages push the focused one out of sight without touching the focus.
  for (let number = 1; number <= 8; number++) await write(`Ещё ${number}. `.repeat(200));
  await page.getByRole('log').getByText('Ещё 8.').waitFor({ state: 'attached' });
  await viewport(page).hover();
  await waitUntil('the list is at its end for the last time', async () => {
    await page.mouse.wheel(0, 5000);
    return isAtEnd(page);
  });
  // The step must start from the focused message, not from what is on the screen: the one after
  // «Ау» is the first of the eight, although the list stands at the last.
  await page.keyboard.press('ArrowDown');
  expect(await chosen.innerText()).toContain('Ещё 1.');
  await waitUntil('the chosen message is in view', async () => ((await chosen.boundingBox())?.y ?? -1) > 0);

  // Screen readers have read each new message once, and none of the older ones.
  const heard = await page.getByRole('log').locator('p').allInnerTexts();
  const news = ['Выходим.', 'Ау', ...Array.from({ length: 8 }, (_, index) => `Ещё ${index + 1}.`)];
  // Each announced line is replaced by the news text it contains. A line of an older message
  // becomes `undefined`, and a repeated one appears twice, so either breaks the equality.
  expect(heard.map((line) => news.find((text) => line.includes(text)))).toEqual(news);

  // With a zoom of 200 % there is as little room.
  await page.setViewportSize({ width: 500, height: 350 });
  await page.getByRole('button', { name: 'Открыть выбор эмодзи' }).click();
  const search = page.getByLabel('Поиск эмодзи');
  // A missing box counts as -1, so the wait goes on until the field exists and its top edge is
  // inside the window.
  await waitUntil('the search is in view', async () => ((await search.boundingBox())?.y ?? -1) > 0);
  // The engine's own grey is too pale.
  const colors = await page.evaluate<string[]>(
    `[...document.querySelectorAll('[placeholder]')].map((field) => getComputedStyle(field, '::placeholder').color)`,
  );
  // The set folds equal colours together, so this demands one and the same colour for every
  // placeholder on the page.
  expect(new Set(colors)).toEqual(new Set(['rgb(151, 150, 198)']));
});
