/*
 * Checks what members of a community see when rights, channels, membership or encryption keys
 * change, with a separate installation for each signed-in device. Every test starts from a new
 * service that holds the community "Мастерская", a text channel, a role that may manage channels,
 * and Boris as a member. This is prepared through the service's HTTP interface, so no application
 * has opened the community yet. Tests start the installations they need through start, which
 * records them for removal afterwards.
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
import { Installation, keepRecoverySet, logIn, waitUntil } from './support/application';

const installations: Installation[] = [];
let dataFolder: string;
let service: LocalService;
let people: People<'anna' | 'boris'>;

beforeEach(async () => {
  dataFolder = mkdtempSync(join(tmpdir(), 'nadri-service-'));
  service = await startLocalService({ dataFolder, port: 0 });
  people = await signUp(service, { anna: PEOPLE.anna, boris: PEOPLE.boris });
  const plain = { cryptoMode: 'legacy_plain' };
  const { community } = await people.anna('POST', '/communities', { name: 'Мастерская', ...plain });
  const path = `/communities/${community.id}`;
  await people.anna('POST', `${path}/channels`, { name: 'станки', type: 'text', categoryId: null, ...plain });
  await people.anna('POST', `${path}/roles`, {
    name: 'Помощник',
    color: null,
    permissions: ['MANAGE_CHANNELS'],
    mentionable: false,
  });
  // Boris joins with Anna's token before any application runs, so both see the community from
  // their first sign-in.
  const { invite } = await people.anna('POST', `${path}/invites`, {});
  await people.boris('POST', `/invites/${invite.token}/accept`);
});
afterEach(async () => {
  // splice(0) hands over all entries and empties the list in one step. The test with new keys
  // starts three installations: all three are removed, and the next test begins with none.
  await Promise.all(installations.splice(0).map((installation) => installation.remove()));
  await service.close();
  rmSync(dataFolder, { recursive: true, force: true });
});

async function start(who: 'anna' | 'boris'): Promise<Page> {
  const installation = new Installation();
  // Recorded before it starts, so an installation whose start or sign-in fails is removed as well.
  installations.push(installation);
  const { page } = await installation.start({ environment: { NADRI_API_ORIGIN: service.origin } });
  await logIn(page, emailOf(who), DEMONSTRATION_PASSWORD);
  return page;
}

async function showCommunity(page: Page): Promise<void> {
  await page.getByRole('button', { name: /^Открыть голосовые пространства/ }).click();
  await page.getByRole('heading', { name: 'Мастерская' }).waitFor();
}

/**
 * For a device that signs in without questions about earlier keys. The test with new keys calls
 * start instead, because other steps come before its recovery set.
 */
async function openCommunities(who: 'anna' | 'boris'): Promise<Page> {
  const page = await start(who);
  await keepRecoverySet(page);
  await showCommunity(page);
  return page;
}

const channel = (page: Page, name: string) =>
  page.getByRole('region', { name: 'Сообщество' }).getByRole('button', { name, exact: true });

it('gives rights with a role at once, and leads out of what is deleted or closed to somebody', async () => {
  const [anna, boris] = await Promise.all([openCommunities('anna'), openCommunities('boris')]);
  await channel(boris, 'станки').click();
  await boris.getByRole('heading', { name: 'станки' }).waitFor();
  const field = boris.getByLabel('Новое сообщение');
  // Opening a channel with the mouse moves the focus to the message field. This has to be over
  // before the keyboard is tried, or a late change of focus would disturb the next check.
  await waitUntil('he can write', () => field.evaluate((element) => element.matches(':focus')));
  // With the keyboard he may go on in the list.
  await channel(boris, 'станки').press('Enter');
  // That something does not happen cannot be waited for, so a late jump of the focus gets 200 ms
  // to show itself.
  await boris.waitForTimeout(200);
  expect(await channel(boris, 'станки').evaluate((element) => element.matches(':focus'))).toBe(true);
  // Shows that Boris lacks the right at first. Otherwise the button found after Anna gives him the
  // role would prove nothing.
  expect(await boris.getByRole('button', { name: 'Создать канал' }).count()).toBe(0);

  await anna.getByRole('button', { name: 'Участники сообщества' }).click();
  await anna.getByRole('button', { name: 'Действия участника Борис Громов' }).click();
  await anna.getByRole('menuitem', { name: 'Роли' }).click();
  await anna.getByRole('menuitemcheckbox', { name: 'Помощник' }).click();
  // The click waits for the button to appear, and nothing reloads Boris's page, so the new right
  // has to arrive by itself.
  await boris.getByRole('button', { name: 'Создать канал' }).click();
  // The form stays open, half filled, while Anna deletes the channel behind it.
  await boris.getByLabel('Название').fill('покраска');
  await anna.keyboard.press('Escape');
  await anna.keyboard.press('Escape');
  await anna.keyboard.press('Escape');

  await channel(anna, 'станки').press('Shift+F10');
  await anna.getByRole('menuitem', { name: 'Удалить канал' }).click();
  await anna.getByRole('button', { name: 'Удалить', exact: true }).click();
  // The open dialog hides the rest of the page from the accessibility tree, so the heading is
  // looked up among hidden elements and need only be attached. Nothing in this test creates
  // "общий"; it comes with the community.
  await boris.getByRole('heading', { name: 'общий', includeHidden: true }).waitFor({ state: 'attached' });

  // What was being typed meanwhile is still there.
  await boris.getByRole('button', { name: 'Создать', exact: true }).click();
  await boris.getByRole('heading', { name: 'покраска' }).waitFor();
  await channel(anna, 'покраска').waitFor();
  expect(await channel(boris, 'станки').count()).toBe(0);

  await anna.getByRole('button', { name: 'Показать участников' }).click();
  await anna.getByRole('button', { name: /^Борис Громов/ }).press('Shift+F10');
  await anna.getByRole('menuitem', { name: 'Заблокировать в сообществе' }).click();
  await anna.getByLabel('Причина').fill('Шум');
  await anna.getByRole('button', { name: 'Заблокировать', exact: true }).click();
  // Losing the community has to lead Boris back to his chats without any action of his.
  await boris.getByRole('navigation', { name: 'Чаты' }).waitFor();
});

/**
 * Does not wait for delivery. The last test needs this, as its messages cannot go out at once;
 * write adds the wait at the receiving side.
 */
async function say(page: Page, text: string): Promise<void> {
  await page.getByPlaceholder('Введите сообщение').fill(text);
  await page.getByRole('button', { name: 'Отправить сообщение' }).click();
}

async function write(from: Page, text: string, to: Page): Promise<void> {
  await say(from, text);
  // Limited to the main area, because a list beside it may show the same text.
  await to.locator('main').getByText(text).waitFor();
}

it('takes a member with new keys back into a protected channel once another one has compared the code', async () => {
  // The first entry is "Мастерская", since this test creates no other community.
  const { communities } = await people.anna('GET', '/communities');
  const fields = { name: 'штаб', type: 'text', categoryId: null, cryptoMode: 'e2ee_enrolling' };
  await people.anna('POST', `/communities/${communities[0].id}/channels`, fields);
  const [anna, lost] = await Promise.all([openCommunities('anna'), openCommunities('boris')]);
  await Promise.all([anna, lost].map((page) => channel(page, 'штаб').click()));
  // Proves that the channel works with Boris's old keys, so a later failure comes from the change
  // of keys.
  await write(anna, 'Слышно?', lost);

  // A second device of the same account. The steps below give up the earlier history and confirm
  // the password, after which it goes on with new keys while the first device stays open.
  const boris = await start('boris');
  await boris.getByText('Другой способ').click();
  await boris.getByRole('button', { name: 'Продолжить без прежней истории' }).click();
  await boris.getByLabel('Подтвердите пароль аккаунта').fill(DEMONSTRATION_PASSWORD);
  await boris.getByRole('button', { name: 'Подтвердить владение аккаунтом' }).click();
  await boris.getByLabel('Я понимаю, что прежняя история для меня потеряна').click();
  await boris.getByRole('button', { name: 'Продолжить с новыми ключами' }).click();
  await keepRecoverySet(boris);
  await showCommunity(boris);
  await channel(boris, 'штаб').click();

  await anna.getByRole('button', { name: 'Защита чата: код участника изменился' }).click();
  await anna.getByRole('button', { name: /^Борис Громов/ }).click();
  await anna.getByLabel(/^Я сравнил новый код/).click();
  await anna.getByRole('button', { name: 'Сохранить сверку кода' }).click();
  await anna.getByText('Сверка кода сохранена для ваших устройств.').waitFor();
  await anna.keyboard.press('Escape');
  // Sent after the comparison is stored. One message in each direction shows that Boris can read
  // with his new keys and that Anna accepts what he writes with them.
  await write(anna, 'С возвращением', boris);
  await write(boris, 'Спасибо', anna);
});

it('lets members write in channels that their owner has never opened, as soon as the owner is there', async () => {
  const letBorisIn = async (communityId: string) => {
    const { invite } = await people.anna('POST', `/communities/${communityId}/invites`, {});
    await people.boris('POST', `/invites/${invite.token}/accept`);
  };
  // Created by a request, without the plain mode of the set-up, and none of Anna's applications is
  // running yet.
  const { community } = await people.anna('POST', '/communities', { name: 'Двор' });
  await letBorisIn(community.id);
  const boris = await openCommunities('boris');
  const sayIn = async (communityName: string, place: string) => {
    await boris.getByRole('button', { name: `Открыть сообщество ${communityName}` }).click();
    await boris.getByRole('heading', { name: communityName }).waitFor();
    await channel(boris, place).click();
    await boris.getByRole('heading', { name: place }).waitFor();
    await say(boris, `Привет в «${place}»`);
  };
  // A locator is looked up anew at each use, so this one serves every channel that is opened
  // later. The first mark is enough, as Boris writes one message in each.
  const sent = boris.getByLabel(/^(Отправлено|Прочитано)/).first();

  await sayIn('Двор', 'Голосовой');
  await boris.getByText(/^Можно написать сейчас/).waitFor();
  // This opens "Мастерская" and not "Двор": Anna's presence alone must let the waiting message go
  // out.
  const anna = await openCommunities('anna');
  // Up to 90 s here and 60 s for each of the two channels below make 210 s, which leaves 150 s of
  // the test's limit for everything else.
  await sent.waitFor({ timeout: 90_000 });

  // On a phone no channel opens by itself; on a wide screen the first one does.
  await anna.setViewportSize({ width: 390, height: 800 });
  await anna.getByRole('button', { name: 'Создать сообщество или встречу' }).click();
  await anna.getByRole('menuitem', { name: 'Создать своё сообщество' }).click();
  await anna.getByLabel('Название').fill('Сад');
  await anna.getByRole('button', { name: 'Создать', exact: true }).click();
  await anna.getByRole('heading', { name: 'Сад' }).waitFor();
  const { communities } = await people.anna('GET', '/communities');
  // By now Anna has three communities, so the new one is found by its name and not by its
  // position.
  await letBorisIn(communities.find(({ name }: { name: string }) => name === 'Сад').id);
  for (const place of ['общий', 'Голосовой']) {
    await sayIn('Сад', place);
    await sent.waitFor({ timeout: 60_000 });
  }
  // A message might be sent at last after a failed attempt, so the failure mark is looked for as
  // well, in the channel that is open at the end.
  expect(await boris.getByText('Не отправлено').count()).toBe(0);
}, 360_000);
