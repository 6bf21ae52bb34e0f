/*
 * Starts the application with its whole engine in a folder of its own, sends one message, types a
 * second one without sending it, and then searches the engine's session files for the unsent text.
 * Each test gets a fresh service and a fresh installation.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { PASSWORD, TestClient } from '@nadri/local-service/testing/client';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { writeFirst } from '../browser/signed-in';
import { World } from '../protected-chats/world';
import { Installation, keepRecoverySet, logIn, waitUntil } from '../support/application';

let world: World;
let installation: Installation;

beforeEach(async () => {
  world = await World.start({ webFolder: join(import.meta.dirname, '../../dist/web') });
  installation = new Installation();
});
afterEach(async () => {
  await installation.remove();
  await world.close();
});

it('keeps no draft in clear on the disk of a computer that a couple shares', async () => {
  await world.register('Борис');
  const anna = await TestClient.register(world.service.origin, 'Анна');
  // The lighter engine keeps no session.
  const { page } = await installation.start({
    wholeEngine: true,
    environment: { NADRI_API_ORIGIN: world.service.origin },
  });
  await logIn(page, anna.email, PASSWORD);
  await keepRecoverySet(page);
  await writeFirst(page, 'Борис', 'Здравствуйте');
  await page.getByPlaceholder('Введите сообщение').pressSequentially('Ключ под ковриком');
  const sessions = join(installation.folder, 'browser/Default/Sessions');
  const files = () => readdirSync(sessions).map((name) => readFileSync(join(sessions, name)));
  // Without this wait the test could pass merely because nothing had been written yet; a file of
  // more than 1,000 bytes shows that the engine does keep a session here.
  await waitUntil('the engine notes its session', () => files().some((file) => file.length > 1_000));
  // It notes what stands in the fields within the next seconds.
  await page.waitForTimeout(5_000);
  // The search compares bytes: the draft is encoded as UTF-16LE, two bytes for each of its
  // characters, and looked for in every session file.
  expect(files().some((file) => file.includes(Buffer.from('Ключ под ковриком', 'utf16le')))).toBe(false);
});
