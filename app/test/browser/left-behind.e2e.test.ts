/*
 * Checks what a browser still holds of a user who has left. One test searches the session files on
 * the disk for an unsent draft after a sign-out; the other starts the browser again after a
 * sign-out that could not be confirmed and expects no workspace. Both close the browser in
 * between, so the profile folder is what links the two halves.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { TestClient } from '@nadri/local-service/testing/client';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { World } from '../protected-chats/world';
import { signOut, waitUntil, workspaceMenu } from '../support/application';
import { BrowserProfile } from './browser';
import { signIn, writeFirst } from './signed-in';

let world: World;
let profile: BrowserProfile;

beforeEach(async () => {
  world = await World.start({ webFolder: join(import.meta.dirname, '../../dist/web') });
  // The lighter engine keeps no session.
  profile = new BrowserProfile([], 'whole');
});
afterEach(async () => {
  await profile.remove();
  await world.close();
});

it('leaves nothing that was written in the files of a browser in clear', async () => {
  await world.register('Борис');
  const page = await signIn(profile, await TestClient.register(world.service.origin, 'Анна'));
  await writeFirst(page, 'Борис', 'Здравствуйте');
  await page.getByPlaceholder('Введите сообщение').pressSequentially('Ключ под ковриком');
  const sessions = join(profile.folder, 'Default/Sessions');
  const noted = (text: Buffer) =>
    readdirSync(sessions).some((name) => readFileSync(join(sessions, name)).includes(text));
  // Shows that the browser does write to these files. Otherwise the search for the draft would
  // find nothing even if nothing had been protected.
  await waitUntil('the browser has noted which chat is open', () => noted(Buffer.from('?chat=')));
  // It notes what stands in the fields within the next seconds.
  await page.waitForTimeout(5_000);
  await signOut(page);
  await page.getByLabel('Электронная почта').waitFor();
  await profile.close();
  // Text from fields is looked for with two bytes for each letter, the low one first: К, U+041A,
  // is 1A 04. A search for its UTF-8 bytes would miss it.
  expect(noted(Buffer.from('Ключ под ковриком', 'utf16le'))).toBe(false);
});

it('lets the next user of a browser see nothing of whoever could not sign out and has closed it', async () => {
  let page = await signIn(profile, await TestClient.register(world.service.origin, 'Анна'));
  await page.context().setOffline(true);
  await signOut(page);
  await page.getByText('Не удалось подтвердить выход').waitFor();
  // Too busy to hear that the window is closed.
  await page.evaluate('setTimeout(() => { for (const end = Date.now() + 20_000; Date.now() < end; ); })');
  // The loop runs from a timer, so evaluate returns before it blocks the page for 20 seconds, and
  // the closing falls into that time.
  await profile.close();

  page = (await profile.start()).pages()[0]!;
  await page.goto(world.service.origin);
  // Waits for either outcome, because the count below does not wait: a page that is still loading
  // has no menu either.
  await page.getByLabel('Электронная почта').or(workspaceMenu(page)).first().waitFor();
  expect(await workspaceMenu(page).count()).toBe(0);
});
