/*
 * Two signed-in browsers share a protected chat. Лена deletes a message while the service hardly
 * answers, and her page is thrown out before the deletion gets through. After she opens the page
 * again, without repeating anything, the message has to vanish for Артём too, so the deletion must
 * have been kept in her browser.
 */
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { startTestService, TestClient } from '@nadri/local-service/testing/client';
import { afterAll, beforeAll, it } from 'vitest';
import { BrowserProfile } from './browser';
import { send, signIn, writeFirst } from './signed-in';

let service: LocalService;
const profiles = [new BrowserProfile(), new BrowserProfile()] as const;

beforeAll(async () => {
  service = await startTestService({ webFolder: join(import.meta.dirname, '../../dist/web') });
});
afterAll(async () => {
  await Promise.all(profiles.map((profile) => profile.remove()));
  await service.close();
});

it('deletes for both what the user has deleted in a tunnel before the phone threw the page out', async () => {
  const artyom = await signIn(profiles[0], await TestClient.register(service.origin, 'Артём'));
  const lena = await signIn(profiles[1], await TestClient.register(service.origin, 'Лена'));
  await writeFirst(lena, 'Артём', 'Добрый вечер');
  await send(lena, 'Не звони мне больше');
  await artyom.getByRole('navigation').getByText('Лена').first().click();
  const message = artyom.locator('main').getByText('Не звони мне больше');
  // He has to have the message first, or there would be nothing to delete on his side.
  await message.first().waitFor();

  // Set only after the message has arrived. A delay of a minute outlasts the page, which is left
  // about a second after the deletion.
  service.faults!.add({ path: '^/crypto/', delayMs: 60_000, times: 1_000 });
  await lena.locator('main').getByText('Не звони мне больше').last().click({ button: 'right' });
  await lena.getByRole('menuitem', { name: 'Удалить' }).click();
  await lena.getByRole('button', { name: 'Да', exact: true }).click();
  await lena.waitForTimeout(1_000);
  // Leaving for an empty page ends the old one with its requests still open.
  await lena.goto('about:blank');
  // The service has to answer promptly again before the page returns, as the wait below is shorter
  // than the delay.
  service.faults!.clear();

  await lena.goto(service.origin);
  await artyom.locator('main').getByText('Сообщение удалено').waitFor({ timeout: 30_000 });
});
