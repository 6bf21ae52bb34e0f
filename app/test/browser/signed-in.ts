import { PASSWORD, type TestClient } from '@nadri/local-service/testing/client';
import type { Page } from 'playwright-core';
import { keepRecoverySet, logIn, waitUntil } from '../support/application';
import type { BrowserProfile } from './browser';

/** Signs in where nobody was. */
export async function signIn(profile: BrowserProfile, { origin, email }: TestClient): Promise<Page> {
  const page = (await profile.open()).pages()[0]!;
  await page.goto(origin);
  await logIn(page, email, PASSWORD);
  await keepRecoverySet(page);
  return page;
}

export async function send(page: Page, text: string): Promise<void> {
  await page.getByPlaceholder('Введите сообщение').fill(text);
  await page.getByRole('button', { name: 'Отправить сообщение' }).click();
  await page.locator('main').getByText(text.split('\n')[0]!).last().waitFor();
}

/** Loads the page again. No menu or dialog may be open: once it closes, the browser goes back, which would stop the loading. */
export async function reload(page: Page): Promise<void> {
  const isBack = () => page.evaluate<boolean>('history.state.nadriNavigation.layers === 0');
  await waitUntil('the browser has gone back', isBack);
  await page.reload();
}

/** Begins a protected chat from a wide window. */
export async function writeFirst(page: Page, name: string, text: string): Promise<void> {
  await page.getByRole('button', { name: 'Создать чат или встречу' }).click();
  await page.getByRole('menuitem', { name: 'Новый личный чат' }).click();
  await page.getByRole('dialog').locator('input').fill(name);
  await page.getByRole('button', { name: 'Найти' }).click();
  await page.getByRole('button', { name: `Написать пользователю ${name}` }).click();
  await send(page, text);
}
