/*
 * Drives the application against a local service that can be told to fail, and checks what passes
 * from one session to the next: a late answer, an expired login, an unconfirmed sign-out, a start
 * that stalls. Every test has its own installation and service, shared with the helpers through
 * the variables below. A fault or a route has to be set before the step that is to meet it.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type LocalService, startLocalService } from '@nadri/local-service';
import { PASSWORD as CLIENT_PASSWORD, TestClient } from '@nadri/local-service/testing/client';
import type { Page, Request, Route } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { Installation, keepRecoverySet, logIn, signOut, waitUntil } from './support/application';

let installation: Installation;
let dataFolder: string;
let service: LocalService;

beforeEach(async () => {
  installation = new Installation();
  dataFolder = mkdtempSync(join(tmpdir(), 'nadri-service-'));
  // Port 0 lets the system pick a free port, so the address must be read from service.origin.
  service = await startLocalService({ dataFolder, port: 0, faults: true });
});
afterEach(async () => {
  await installation.remove();
  await service.close();
  // The folder goes last, when the service that was started on it is closed.
  rmSync(dataFolder, { recursive: true, force: true });
});

/**
 * For accounts registered through the page. Those that TestClient registers use CLIENT_PASSWORD.
 */
const PASSWORD = 'long enough password';

async function register(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'Создать аккаунт' }).click();
  await page.getByLabel('Имя').fill(name);
  await page.getByLabel('Электронная почта').fill(`${name}@nadri.example`);
  // Without exact the label would also match 'Повторите пароль', since Playwright looks for a part
  // of the text and ignores case.
  await page.getByLabel('Пароль', { exact: true }).fill(PASSWORD);
  await page.getByLabel('Повторите пароль').fill(PASSWORD);
  await page.getByRole('checkbox', { name: /Я принимаю/ }).check();
  await page.getByRole('checkbox', { name: /Я даю согласие/ }).check();
  await page.getByRole('button', { name: 'Зарегистрироваться' }).click();
}

async function signIn(page: Page, name: string): Promise<void> {
  await logIn(page, `${name}@nadri.example`, PASSWORD);
}

/** The service refuses the next refresh, for which the returning network is the occasion. */
async function expire(page: Page): Promise<void> {
  // Added before the event, so that the refresh it sets off cannot get through first.
  service.faults?.add({ path: '^/auth/refresh$', status: 401 });
  await page.evaluate("dispatchEvent(new Event('online'))");
}

const accountLine = (page: Page, name: string) => page.getByText(`${name}@nadri.example`, { exact: true });

/** Keeps the page's requests for the chat list unanswered until the test refuses them. */
class HeldChatLists {
  private holding = true;
  private readonly held: Route[] = [];

  private constructor() {}

  /**
   * Call it before the account signs in, or the first request for the list may already have been
   * answered.
   */
  static async on(page: Page): Promise<HeldChatLists> {
    const lists = new HeldChatLists();
    await page.route(`${service.origin}/chats`, (route) => {
      // A route that is stored and neither fulfilled nor continued leaves its request pending.
      // Other methods on the same path go through.
      if (lists.holding && route.request().method() === 'GET') lists.held.push(route);
      else return route.continue();
    });
    return lists;
  }

  /** Lets later requests through. */
  async stop(): Promise<void> {
    // With no request held, refuse() would have nothing to answer and the test would prove
    // nothing.
    await waitUntil('the chat list is asked for', () => this.held.length > 0);
    this.holding = false;
  }

  /** Answers as the service does once the request's session has ended. */
  async refuse(origin: string): Promise<void> {
    // This answer does not come from the service, so it has to bring the CORS headers itself;
    // without them the page would see a network error instead of the 401. With credentials the
    // origin must be named, as a wildcard is not accepted.
    const headers = { 'Access-Control-Allow-Origin': origin, 'Access-Control-Allow-Credentials': 'true' };
    for (const route of this.held) await route.fulfill({ status: 401, headers, json: {} });
  }
}

/** What the page asks the service from now on. */
async function requestsFrom(page: Page): Promise<Request[]> {
  const requests: Request[] = [];
  // Playwright runs the route added last first. fallback() hands the request on to the handlers
  // added earlier, which continue() would pass over.
  await page.route(`${service.origin}/**`, (route) => {
    requests.push(route.request());
    return route.fallback();
  });
  // The array is returned while it still grows, so read it after the steps to be observed.
  return requests;
}

const pathOf = (request: Request) => new URL(request.url()).pathname;

it.each([
  { name: 'signs out', end: signOut },
  {
    name: 'is signed out by the service',
    end: expire,
  },
])('a slow request of Anna, who $name, is not repeated for Boris', async ({ end }) => {
  const { page } = await installation.start({ environment: { NADRI_API_ORIGIN: service.origin } });
  const lists = await HeldChatLists.on(page);
  await register(page, 'anna');
  await accountLine(page, 'anna').waitFor();
  await keepRecoverySet(page);
  // Anna's request stays held, while Boris's own request for the list will be let through.
  await lists.stop();
  await end(page);

  await page.getByRole('button', { name: 'Войти в Nadri' }).waitFor();
  await register(page, 'boris');
  await accountLine(page, 'boris').waitFor();
  await page.getByText('Здесь появятся чаты').waitFor();

  // Recording begins when Boris's workspace is complete, so that what his sign-in asked for is not
  // counted.
  const requests = await requestsFrom(page);
  await lists.refuse(new URL(page.url()).origin);
  // That something does not happen cannot be waited for, so a wrong refresh gets one second to
  // show itself.
  await page.waitForTimeout(1000);
  // Boris's own application goes on; a refused request would first ask for a new token.
  expect(requests.map(pathOf)).not.toContain('/auth/refresh');
});

it('the same account goes on after its session has expired', async () => {
  const { page } = await installation.start({ environment: { NADRI_API_ORIGIN: service.origin } });
  await register(page, 'anna');
  await accountLine(page, 'anna').waitFor();
  await keepRecoverySet(page);
  await expire(page);
  await page.getByText('Сессия истекла. Войдите снова').waitFor();
  await signIn(page, 'anna');
  await accountLine(page, 'anna').waitFor();
  await page.getByText('Здесь появятся чаты').waitFor();
});

it('a sign-out that the service does not confirm is told on the legal screen', async () => {
  const { page } = await installation.start({ environment: { NADRI_API_ORIGIN: service.origin } });
  // With the consents unchecked the page stays on the legal screen, which has a sign-out button of
  // its own.
  service.faults?.add({ path: '^/legal/status$', status: 503 });
  await register(page, 'anna');
  await page.getByText('Не удалось проверить согласия').waitFor();
  // The first click meets this fault and leads to the message; the second one ends at the login
  // screen.
  service.faults?.add({ path: '^/auth/logout-session$', status: 503 });
  await page.getByRole('button', { name: 'Выйти' }).click();
  await page.getByText('Не удалось подтвердить выход').waitFor();
  await page.getByRole('button', { name: 'Выйти' }).click();
  await page.getByRole('button', { name: 'Войти в Nadri' }).waitFor();
});

it('a workspace that opens its first chat by itself does not take back a sign-out that has failed', async () => {
  const anna = await TestClient.register(service.origin, 'Анна');
  const { id } = await TestClient.register(service.origin, 'Борис');
  // The group exists before the login, so the workspace has a chat to open by itself.
  await anna.post('/chats/group', { title: 'Озеро', participantIds: [id], cryptoMode: 'legacy_plain' });
  const { page } = await installation.start({ environment: { NADRI_API_ORIGIN: service.origin } });
  service.faults?.add({ path: '^/legal/status$', status: 503 });
  service.faults?.add({ path: '^/auth/logout-session$', status: 503 });
  await logIn(page, anna.email, CLIENT_PASSWORD);
  await page.getByRole('button', { name: 'Выйти' }).click();
  await page.getByText('Не удалось подтвердить выход').waitFor();
  // The returning network gets the page past the failed consent check, and the chat appears.
  await page.evaluate("dispatchEvent(new Event('online'))");
  await page.getByText('Озеро').first().waitFor();
  // count() does not wait, so the message must still stand at the moment the workspace is there.
  expect(await page.getByText('Не удалось подтвердить выход').count()).toBe(1);
});

it('a start whose question for the user gets no answer goes on by itself', async () => {
  const first = await installation.start({ environment: { NADRI_API_ORIGIN: service.origin } });
  await register(first.page, 'anna');
  await accountLine(first.page, 'anna').waitFor();
  await keepRecoverySet(first.page);
  // The empty handler leaves the request without an answer. Because of times: 1 it catches one
  // request, and a later attempt reaches the service.
  await first.page.route('**/auth/me', () => {}, { times: 1 });
  await first.reload();
  await accountLine(first.page, 'anna').waitFor();
});
