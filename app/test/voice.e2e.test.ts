/*
 * Checks voice channels with two real applications, one for Anna and one for Boris, that talk
 * through a local service. The engine's artificial microphone beeps, and the script from `heard`
 * measures in each page what arrives from the other. Pages, service and channel membership are
 * shared, and the tests run in order: those before the last leave both people in «станки» with
 * open microphones, which the next one relies on.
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
import { afterAll, beforeAll, expect, it } from 'vitest';
import { expectShown, finishDoubleClick, Installation, keepRecoverySet, logIn } from './support/application';
import {
  expectSilence,
  expectSound,
  loseMediaAndPress,
  loseMediaTwice,
  loudestDuring,
  openCaptures,
  WATCH_MEDIA,
} from './support/heard';

const installations = [new Installation(), new Installation()];
const dataFolder = mkdtempSync(join(tmpdir(), 'nadri-service-'));
let service: LocalService;
let people: People<'anna' | 'boris'>;
const channelIds: Record<string, string> = {};
let community: string;
let anna: Page;
let boris: Page;

beforeAll(async () => {
  // `faults` goes with the requests to `/faults/…` by which the tests cut connections and media.
  service = await startLocalService({ dataFolder, port: 0, faults: true });
  people = await signUp(service, { anna: PEOPLE.anna, boris: PEOPLE.boris });
  const plain = { cryptoMode: 'legacy_plain' };
  const created = await people.anna('POST', '/communities', { name: 'Мастерская', ...plain });
  community = `/communities/${created.community.id}`;
  for (const name of ['станки', 'склад']) {
    const voice = { name, type: 'voice', categoryId: null, ...plain };
    channelIds[name] = (await people.anna('POST', `${community}/channels`, voice)).channel.id;
  }
  const { invite } = await people.anna('POST', `${community}/invites`, {});
  await people.boris('POST', `/invites/${invite.token}/accept`);
  // Both must be members before their applications open the voice view. The applications start
  // side by side, and the results keep the order of the list.
  [anna, boris] = await Promise.all([open(0, 'anna'), open(1, 'boris')]);
});
afterAll(async () => {
  await Promise.all(installations.map((installation) => installation.remove()));
  await service.close();
  rmSync(dataFolder, { recursive: true, force: true });
});

async function open(index: 0 | 1, name: 'anna' | 'boris'): Promise<Page> {
  const environment = { NADRI_API_ORIGIN: service.origin };
  const application = await installations[index]!.start({ environment });
  const { page } = application;
  await page.addInitScript(WATCH_MEDIA);
  // The watching script has to be there before the page plays or captures anything, and it takes
  // effect only with a new load.
  await application.reload();
  await logIn(page, emailOf(name), DEMONSTRATION_PASSWORD);
  await keepRecoverySet(page);
  await page.getByRole('button', { name: /^Открыть голосовые пространства/ }).click();
  return page;
}

const joinButton = (page: Page, channel: string) =>
  page.getByRole('button', { name: `Подключиться к каналу ${channel}` });
const leaveButton = (page: Page, channel: string) =>
  page.getByRole('button', { name: `Отключиться от канала ${channel}` });

/**
 * Also changes channels: whoever sits in another one need not leave it first. The button for
 * leaving shows that the join has succeeded.
 */
async function enter(page: Page, channel: string): Promise<void> {
  await joinButton(page, channel).click();
  await leaveButton(page, channel).waitFor();
}

/**
 * Anna acts as the moderator, having created the community. The action is the rest of the path, so
 * an empty one addresses Boris's participation itself.
 */
const moderate = (method: string, action: string, body?: object) =>
  people.anna(method, `/community-voice/channels/participants/${people.ids.boris}${action}`, body);

it('lets people in a channel hear each other, but never anybody who is muted', async () => {
  await enter(anna, 'станки');
  await enter(boris, 'станки');
  await Promise.all([anna, boris].map(expectSound));

  await moderate('POST', '/server-mute', { muted: true });
  await expectSilence(anna);
  await moderate('POST', '/server-mute', { muted: false });
  await expectSound(anna);

  await boris.getByRole('button', { name: 'Выключить микрофон' }).click();
  // Boris leaves and comes back muted, since joining anew is when his microphone could be heard
  // for a moment.
  await enter(boris, 'склад');
  const loudest = await loudestDuring(anna, async () => {
    await enter(boris, 'станки');
    // Longer than the pause between two beeps, so at least one falls into the time measured.
    await boris.waitForTimeout(1500);
  });
  // Ten times stricter than the 0.01 that counts as audible elsewhere: even a faint beginning of a
  // beep fails here.
  expect(loudest).toBeLessThan(0.001);
  await boris.getByRole('button', { name: 'Включить микрофон' }).click();
  await expectSound(anna);
});

it('forgets who was speaking when they left', async () => {
  const row = anna.getByRole('listitem').filter({ hasText: /^Борис/ });
  // Boris has to leave while he is marked as speaking, or there would be nothing to forget.
  await row.and(anna.locator('[data-speaking]')).waitFor();
  await leaveButton(boris, 'станки').click();
  await row.waitFor({ state: 'detached' });
  await enter(boris, 'станки');
  await boris.getByRole('button', { name: 'Выключить микрофон' }).click();
  await expectSilence(anna);
  // He is silent by now, so a mark on the new row could only be left over from before he went.
  await row.and(anna.locator(':not([data-speaking])')).waitFor();
  await boris.getByRole('button', { name: 'Включить микрофон' }).click();
  await expectSound(anna);
});

it('brings the voices back after the sockets, the media or the whole service were lost', async () => {
  for (const what of ['cut-connections', 'cut-media']) {
    const texts = [anna, boris].map((page): [Page, string] => [page, 'Переподключение']);
    // The notice may be gone quickly, so `expectShown` begins to watch both pages before it cuts
    // anything.
    await expectShown(texts, () => fetch(`${service.origin}/faults/${what}`, { method: 'POST' }));
    await Promise.all([anna, boris].map((page) => page.getByText(/Подключено$/).waitFor()));
    await Promise.all([anna, boris].map(expectSound));
  }
  // Boris's first attempt to publish again is lost with its socket, so Anna hears him only if he
  // tries once more.
  await loseMediaTwice(boris, service);
  await expectSound(anna);
  const port = Number(new URL(service.origin).port);
  await service.close();
  // The applications got their origin when they started, so the new service must take the same
  // port, and the same folder to know the accounts and channels. `service` is replaced as well,
  // for the later tests and the cleanup.
  service = await startLocalService({ dataFolder, port, faults: true });
  await Promise.all([anna, boris].map((page) => page.getByText(/Подключено$/).waitFor()));
  await Promise.all([anna, boris].map(expectSound));
});

it('shows that somebody speaks who has unmuted while their voice was coming back', async () => {
  // Muted first, so that the press during the publishing is the one that unmutes him.
  await boris.getByRole('button', { name: 'Выключить микрофон' }).click();
  await loseMediaAndPress(boris, service, 'Включить микрофон');
  await boris.getByRole('button', { name: 'Выключить микрофон' }).waitFor();
  await anna.locator('li[data-speaking]', { hasText: /^Борис/ }).waitFor();
  await expectSound(anna);
});

it('lets a listener be heard as soon as they may speak', async () => {
  const { roles } = await people.anna('GET', `${community}/roles`);
  // Each call sends the whole list of denied permissions: `forbid('SPEAK')` denies speaking, and
  // `forbid()` sends an empty list, which lifts that again.
  const forbid = (...deny: string[]) =>
    people.anna('PUT', `${community}/channels/${channelIds['склад']}/permission-overrides`, {
      ...{ targetType: 'role', targetId: roles[0].id, allow: [], deny },
    });
  await forbid('SPEAK');
  await moderate('POST', '/move', { channelId: channelIds['склад'] });
  await leaveButton(boris, 'склад').waitFor();
  await enter(anna, 'склад');
  await expectSound(boris);
  // Somebody who may only listen still hears the others, but their microphone is not even opened.
  expect(await openCaptures(boris)).toBe(0);
  await forbid();
  await expectSound(anna);
  await forbid('SPEAK');
  await expectSilence(anna);
  await forbid();
  await expectSound(anna);
  // The next test moves Boris out of «станки» again.
  await Promise.all([anna, boris].map((page) => enter(page, 'станки')));
});

it('follows a moderator who moves somebody or sends them away', async () => {
  await moderate('POST', '/move', { channelId: channelIds['склад'] });
  await leaveButton(boris, 'склад').waitFor();
  // Anna has stayed behind alone, so his voice must have left the channel with him.
  await expectSilence(anna);
  await leaveButton(anna, 'станки').click();
  await enter(anna, 'склад');
  await Promise.all([anna, boris].map(expectSound));

  await moderate('DELETE', '');
  await boris.getByText('Вы были отключены от голосового канала модератором').waitFor();
  await leaveButton(anna, 'склад').click();
  await joinButton(anna, 'склад').and(anna.locator(':not([aria-disabled])')).waitFor();
  // The pointer still rests where Anna clicked to leave. The second half of a double click there
  // must not make her join again.
  await finishDoubleClick(anna);
  expect(await joinButton(anna, 'склад').getAttribute('aria-disabled')).toBeNull();
  // Both are out of the channels now, and no device may stay open. Tracks can end a moment later,
  // hence the poll.
  await expect.poll(() => Promise.all([anna, boris].map(openCaptures))).toEqual([0, 0]);
});
