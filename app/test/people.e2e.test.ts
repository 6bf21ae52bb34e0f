/*
 * Follows people as they find each other: a group with an invitation link, requests to somebody
 * who hears from contacts only, and a first message that turns into a chat. Each test gets a new
 * service with three accounts. `open` starts an installation for one of them and logs in, while
 * `people` acts for the others by direct requests, so their answers need no window. The tests then
 * watch how the open page follows what has changed at the service.
 */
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
import { Installation, keepRecoverySet, logIn, type RunningApplication } from './support/application';

type Name = 'anna' | 'boris' | 'vera';

let installations: Installation[];
let dataFolder: string;
let service: LocalService;
let people: People<Name>;

beforeEach(async () => {
  installations = [];
  dataFolder = mkdtempSync(join(tmpdir(), 'nadri-service-'));
  service = await startLocalService({ dataFolder, port: 0 });
  people = await signUp(service, { anna: PEOPLE.anna, boris: PEOPLE.boris, vera: PEOPLE.vera });
});
afterEach(async () => {
  // The installations go before the service they are connected to, and its folder is deleted last.
  await Promise.all(installations.map((one) => one.remove()));
  await service.close();
  rmSync(dataFolder, { recursive: true, force: true });
});

/**
 * `args` go to the application's command line, which is how a link reaches it. The installation is
 * returned as well, so that a test can start it again with another one.
 */
async function open(
  name: Name,
  args: string[] = [],
): Promise<{ application: RunningApplication; page: Page; installation: Installation }> {
  const installation = new Installation();
  installations.push(installation);
  const application = await installation.start({ args, environment: { NADRI_API_ORIGIN: service.origin } });
  const { page } = application;
  await logIn(page, emailOf(name), DEMONSTRATION_PASSWORD);
  await keepRecoverySet(page);
  return { application, page, installation };
}

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name });

/** Resolves when the user may write without a click. */
const isReadyToWrite = (page: Page) => page.locator('textarea:focus').waitFor();

async function startCreating(page: Page, kind: string): Promise<void> {
  await button(page, 'Создать чат или встречу').click();
  await page.getByRole('menuitem', { name: kind }).click();
}

/**
 * Does not wait for the results; the callers' click on a person's button does that.
 */
async function find(page: Page, name: string): Promise<void> {
  await page.getByLabel('Поиск пользователей').fill(name);
  await button(page, 'Найти').click();
}

it('makes one group although the answer was lost, and lets others in until its link is revoked', async () => {
  const { page: anna } = await open('anna');
  await startCreating(anna, 'Новый групповой чат');
  await anna.getByLabel('Название').fill('Клуб');
  await find(anna, 'boris');
  await button(anna, 'Добавить Борис Громов').click();
  await anna.route(
    '**/chats/group',
    async (route) => {
      // The request is carried out at the service and only its answer is dropped, so the group
      // exists while the page reports a failure. With `times: 1` the second click goes through
      // untouched.
      await route.fetch();
      await route.abort();
    },
    { times: 1 },
  );
  await button(anna, 'Создать группу').click();
  await anna.getByText('Не удалось создать группу').waitFor();
  await button(anna, 'Создать группу').click();
  await isReadyToWrite(anna);
  // The second click meets the dialog that the first one has opened.
  await button(anna, 'Открыть информацию о группе').dblclick();
  // Both clicks reached the service, so a single chat shows that the repeated request was
  // recognised and made no second group.
  expect((await people.anna('GET', '/chats')).chats).toHaveLength(1);

  await button(anna, 'Создать ссылку-приглашение').click();
  // The token is the last part of the link: from one that ends in "/invite/abc" it takes "abc".
  const token = (await anna.getByLabel('Ссылка-приглашение').inputValue()).split('/').at(-1);
  // Typed but not saved. Vera's joining updates this dialog, and the check after it makes sure
  // that the unfinished name is not overwritten.
  await anna.getByLabel('Название').fill('Клуб пирог');
  const link = `nadri://invite/${token}`;
  // The link comes with the start, before Vera has logged in, so the application has to keep it
  // until she has.
  const { page: vera, installation } = await open('vera', [link]);
  await button(vera, 'Присоединиться к чату').click();
  await isReadyToWrite(vera);
  await anna.getByText('Участники (3)').waitFor();
  expect(await anna.getByLabel('Название').inputValue()).toBe('Клуб пирог');

  await button(anna, 'Отозвать ссылку').click();
  await button(anna, 'Создать ссылку-приглашение').waitFor();
  // The test keeps looking at the same page, so the revoked link has to show up in the window Vera
  // already has.
  await installation.startAgain([link]);
  await vera.getByRole('heading', { name: 'Приглашение отозвано' }).waitFor();
});

it('asks somebody who hears from contacts only, and opens the conversation when they agree', async () => {
  for (const shy of [people.boris, people.vera]) {
    // The current settings are read first and sent back whole, with only the one permission
    // changed.
    const privacy = await shy('GET', '/users/me/privacy');
    await shy('PATCH', '/users/me/privacy', { ...privacy, messagePermission: 'contacts' });
  }
  const { page } = await open('anna');
  for (const [name, username, answer] of [
    ['Борис Громов', 'boris', 'accept'],
    ['Вера Лебедева', 'vera', 'reject'],
  ] as const) {
    await startCreating(page, 'Новый личный чат');
    await find(page, username);
    await button(page, `Написать пользователю ${name}`).click();
    await button(page, 'Отправить запрос').click();
    // The spaces around the words are deliberate: the service is expected to hold "Привет!"
    // without them.
    await page.getByLabel('Причина запроса').fill('  Привет!  ');
    await button(page, 'Отправить').click();
    await page.getByText('Запрос на переписку отправлен').waitFor();
    const [request] = (await people[username]('GET', '/conversation-requests')).requests;
    expect(request.reason).toBe('Привет!');
    await people[username]('POST', `/conversation-requests/${request.id}/${answer}`);
    // The notice has to go before the next round, or the one for Boris could be taken for the one
    // for Vera.
    await page.getByText('Запрос на переписку отправлен').waitFor({ state: 'detached' });
  }
  await page.getByText('Пользователь отклонил ваш запрос на переписку').waitFor();
  await button(page, /^Борис Громов/)
    .first()
    .click();
  await button(page, 'Открыть профиль Борис Громов').click();
  // Accepting a request does more than open the conversation: it has made Boris a contact.
  await page.getByRole('dialog').getByText('В контактах').waitFor();
});

it('takes the words typed after a first message into the new chat, and follows what the other person allows', async () => {
  await open('boris');
  const { page } = await open('anna');
  await startCreating(page, 'Новый личный чат');
  await find(page, 'boris');
  // The second click of the double-click must neither start another chat nor take the focus from
  // the field.
  await button(page, 'Написать пользователю Борис Громов').dblclick();
  const field = page.getByLabel('Новое сообщение');
  await page.locator('textarea:focus').waitFor({ timeout: 20_000 });
  // `keyboard.type` writes to whatever has the focus, unlike `fill`. If the focus were lost while
  // the chat is being created, the words would be missing from the field at the end.
  await page.keyboard.type('Привет');
  await page.keyboard.press('Enter');
  // The missing letter is deliberate. Three steps left from the end of "как дла?" pass "?", "а"
  // and "л", so the caret stands right after "д".
  await page.keyboard.type('как дла?');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('ArrowLeft');
  await button(page, 'Открыть профиль Борис Громов').waitFor();
  await page.getByLabel('Сообщения', { exact: true }).getByText('Привет').waitFor();
  // Typed only once the new chat is there. "как дела?" therefore needs the draft, the focus and
  // the caret to have come along; with the caret at the end it would be "как дла?е".
  await page.keyboard.type('е');
  expect(await field.inputValue()).toBe('как дела?');

  // The first message has to be out before Boris changes his settings, or it could be refused as
  // well.
  await page.getByLabel(/^(?:Отправлено|Доставлено|Прочитано)$/).waitFor();
  const privacy = await people.boris('GET', '/users/me/privacy');
  await people.boris('PATCH', '/users/me/privacy', { ...privacy, messagePermission: 'contacts' });
  // Anna's page still has its field. When she sends, the offer to ask for permission has to take
  // its place.
  await field.press('Enter');
  await button(page, 'Отправить запрос').waitFor();
  await people.boris('POST', `/contacts/${people.ids.anna}`);
  // Being added to his contacts allows her to write again, and the field has to come back without
  // a reload.
  await field.waitFor();
  await people.boris('DELETE', `/contacts/${people.ids.anna}`);
  // The permission is withdrawn once more, and this time a file meets the refusal. It has to end
  // in the same offer as a text.
  const file = { name: 'План.txt', mimeType: 'text/plain', buffer: Buffer.from('В субботу') };
  await page.locator('input[type=file]').first().setInputFiles(file);
  await page.getByRole('dialog').getByRole('button', { name: 'Отправить', exact: true }).click();
  await button(page, 'Отправить запрос').waitFor();
});
