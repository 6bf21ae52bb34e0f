/*
 * Drives the web app from dist/web in one browser profile, where the tabs share one signed-in
 * session, and checks that a voice channel, a call and a meeting displace one another between
 * those tabs. Other people act through TestClient without a page, so what they do reaches the tabs
 * from outside. The three tests depend on their order: the first builds the community, ends inside
 * a channel in the second tab and stores that tab in page, from where the other two go on.
 * Elements are found by role and Russian wording, so a changed label breaks these tests.
 */
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { startTestService, TestClient } from '@nadri/local-service/testing/client';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { BrowserProfile } from './browser';
import { signIn } from './signed-in';

const profile = new BrowserProfile();
let service: LocalService;
/** Signed in, and in a channel of "Мастерская". */
let page: Page;

beforeAll(async () => {
  service = await startTestService({ webFolder: join(import.meta.dirname, '../../dist/web') });
});
afterAll(async () => {
  await profile.remove();
  await service.close();
});

const openVoice = (page: Page) => page.getByRole('button', { name: /^Открыть голосовые/ }).click();
const enter = (page: Page, channel: string) =>
  page.getByRole('button', { name: `Подключиться к каналу ${channel}` }).click();
/**
 * The channel name and the state are looked for in the same region, so a channel button elsewhere
 * on the page cannot satisfy the check. The pattern is anchored at the end, so text that goes on
 * after the word does not match.
 */
const isIn = (page: Page, channel: string) =>
  page
    .getByRole('region', { name: 'Текущее голосовое подключение' })
    .filter({ hasText: channel })
    .getByText(/Подключено$/)
    .waitFor();

it('keeps the user in one conversation: in that of the tab where they went on, also when a moderator moves them', async () => {
  const [anna, boris] = await Promise.all([
    TestClient.register(service.origin, 'Анна'),
    TestClient.register(service.origin, 'Борис'),
  ]);
  const plain = { cryptoMode: 'legacy_plain' };
  const { community } = (await anna.post('/communities', { name: 'Мастерская', ...plain })).body;
  const path = `/communities/${community.id}`;
  const add = async (name: string, type = 'voice', categoryId: string | null = null) =>
    (await anna.post(`${path}/channels`, { name, type, categoryId, ...plain })).body.channel.id as string;
  // This channel has no category, while the voice channel "склад" below lies in "Двор" and shares
  // its name with a text channel. The move must therefore go by id, and its result is recognised
  // by "склад · Двор".
  await add('станки');
  const { category } = (await anna.post(`${path}/categories`, { name: 'Двор' })).body;
  const channelId = await add('склад', 'voice', category.id);
  await add('склад', 'text');
  const { invite } = (await anna.post(`${path}/invites`, {})).body;
  await boris.post(`/invites/${invite.token}/accept`);

  const first = await signIn(profile, boris);
  await openVoice(first);
  await enter(first, 'станки');
  await isIn(first, 'станки');
  // A page of the same context shares cookies and storage with the first, so it needs no sign-in
  // of its own.
  const second = await first.context().newPage();
  await second.goto(service.origin);
  await openVoice(second);
  await enter(second, 'станки');
  await first.getByText('Голосовое подключение перенесено').first().waitFor();
  await isIn(second, 'станки');

  await anna.connect();
  await anna.post(`/community-voice/channels/participants/${boris.id}/move`, { channelId });
  await isIn(second, 'склад · Двор');
  // What the tab shows is compared with the service's own record, which must name the channel of
  // the move.
  expect(service.service.voice.of(boris.id)?.channelId).toBe(channelId);
  expect(await anna.count('voice:moderation:error')).toBe(0);
  anna.disconnect();
  // The move must follow the second tab, so the first one may not show a connection again.
  await first.getByRole('region', { name: 'Текущее голосовое подключение' }).waitFor({ state: 'detached' });

  // A call in one tab must not be heard in the channel of the other.
  await boris.post('/chats/direct/enroll', { participantUserId: anna.id });
  await first.getByRole('button', { name: /^Открыть чаты/ }).click();
  await first.getByRole('navigation', { name: 'Чаты' }).getByText('Анна', { exact: true }).click();
  await first.getByRole('button', { name: 'Начать аудиозвонок' }).click();
  await second.getByText('Голосовое подключение перенесено').first().waitFor();

  // Nor the other way round.
  await first.getByText('Исходящий вызов').waitFor();
  // The outgoing call is already shown by now, so entering the channel has something to cancel.
  await enter(second, 'станки');
  await first.getByText('Аудиозвонок отменён').first().waitFor();
  await isIn(second, 'станки');

  // A meeting is a conversation like the others.
  await first.getByRole('button', { name: 'Создать чат или встречу' }).click();
  await first.getByRole('menuitem', { name: 'Создать встречу' }).click();
  await first.getByRole('button', { name: 'Создать встречу', exact: true }).click();
  await first.getByRole('button', { name: 'Войти во встречу' }).click();
  await second.getByText('Голосовое подключение перенесено').first().waitFor();
  await first.getByRole('toolbar', { name: 'Управление встречей' }).waitFor();
  await enter(second, 'станки');
  await first.getByRole('heading', { name: 'Вы вышли из встречи' }).waitFor();
  await isIn(second, 'станки');
  // Handed on while still connected to "станки", which is why the next test begins by leaving.
  page = second;
});

it('keeps nothing of a conversation in memory', async () => {
  const debugging = await page.context().newCDPSession(page);
  /** Of one kind that every part of a conversation uses, those that something still refers to. */
  const countMaps = async () => {
    const { result: kind } = await debugging.send('Runtime.evaluate', { expression: 'Map.prototype' });
    const { objects } = await debugging.send('Runtime.queryObjects', { prototypeObjectId: kind.objectId! });
    const { result } = await debugging.send('Runtime.callFunctionOn', {
      objectId: objects.objectId!,
      functionDeclaration: 'function () { return this.length; }',
    });
    // The handle keeps the array alive, and the array its Maps. Without this release, the next
    // count would include Maps held merely by the measurement.
    await debugging.send('Runtime.releaseObject', { objectId: objects.objectId! });
    return result.value as number;
  };
  const leave = async () => {
    await page.getByRole('button', { name: 'Отключиться от канала', exact: true }).click();
    await page.getByRole('region', { name: 'Текущее голосовое подключение' }).waitFor({ state: 'detached' });
  };
  // The first conversation ends before the base count, so what is set up once and then stays is
  // already included in it.
  await leave();
  const before = await countMaps();
  for (let visit = 0; visit < 2; visit++) {
    await enter(page, 'склад');
    await isIn(page, 'склад');
    await leave();
  }
  // Polled because clearing up may go on after the region is gone. With 200 Maps before, 214 pass
  // and 215 do not; a leak of 8 for each of the two visits would give 216 and fail.
  await expect.poll(countMaps).toBeLessThan(before + 15);
});

it('lets nobody into a meeting by its link whom a voice channel in another tab would hear there', async () => {
  const host = await TestClient.register(service.origin, 'Вера');
  const { url } = (await host.post('/meetings', {})).body;
  await enter(page, 'склад');
  await isIn(page, 'склад');
  const guest = await page.context().newPage();
  await guest.goto(url);
  await guest.getByLabel('Как вас представить').fill('Борис');
  const join = guest.getByRole('button', { name: 'Войти во встречу' });
  await join.click();
  const inside = guest.getByRole('toolbar', { name: 'Управление встречей' });
  const refusal = guest.getByText('Сначала завершите текущий звонок или выйдите из голосового канала');
  // Waiting for either outcome makes a wrong admission end here at once, and the count below then
  // tells which of the two it was.
  await refusal.or(inside).first().waitFor();
  expect(await inside.count()).toBe(0);

  await page.getByRole('button', { name: 'Отключиться от канала', exact: true }).click();
  // The same button is pressed again without a reload, so the refusal must leave the form usable.
  await join.click();
  await inside.waitFor();
});
