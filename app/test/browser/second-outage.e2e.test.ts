/*
 * Checks that a speaker is heard again when the connection breaks a second time during recovery
 * from the first break, once in a meeting and once in a voice channel. In both, a listener hears
 * sound, the speaker's page goes through loseTwice, and the listener has to hear sound again. The
 * script for loseTwice replaces the sending method of WebSocket until it has swallowed one
 * request, puts the old method back and closes that socket later.
 */
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { startTestService, TestClient } from '@nadri/local-service/testing/client';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { expectSound, WATCH_MEDIA } from '../support/heard';
import { BrowserProfile } from './browser';
import { signIn } from './signed-in';

/**
 * Both tests share these and the service. The meeting needs only the first, with two pages in it,
 * while the voice channel needs two accounts and therefore both.
 */
const profiles = [new BrowserProfile(), new BrowserProfile()] as const;
let service: LocalService;
let organizer: TestClient;

beforeAll(async () => {
  service = await startTestService({ webFolder: join(import.meta.dirname, '../../dist/web') });
  organizer = await TestClient.register(service.origin, 'Анна');
});
afterAll(async () => {
  await Promise.all(profiles.map((profile) => profile.remove()));
  await service.close();
});

/** The request for a new track gets lost, and half a second later the connection as well. */
const LOSE_NEXT_TRACK = `(() => {
  const send = WebSocket.prototype.send;
  WebSocket.prototype.send = function (data) {
    const isNewTrack = typeof data !== 'string' && new Uint8Array(data.buffer ?? data)[0] === 34;
    if (!isNewTrack) return send.call(this, data);
    WebSocket.prototype.send = send;
    setTimeout(() => {
      this.close();
      globalThis.isLostAgain = true;
    }, 500);
  };
})()`;

/** Everybody loses the media, and the page its connection again while it publishes its microphone anew. */
async function loseTwice(page: Page): Promise<void> {
  // Has to be in place before the media is cut, because the request to swallow is sent in answer
  // to that cut.
  await page.evaluate(LOSE_NEXT_TRACK);
  await fetch(`${service.origin}/faults/cut-media`, { method: 'POST' });
  // The flag is set only after the second loss, so on return both outages have happened. Until
  // then the expression gives undefined and the poll goes on.
  await expect.poll(() => page.evaluate('globalThis.isLostAgain')).toBe(true);
}

it('lets somebody in a meeting be heard again after a second outage during the first one', async () => {
  const { url } = (await organizer.post('/meetings')).body;
  const context = await profiles[0].open();
  const enter = async (name: string) => {
    const page = await context.newPage();
    // Added before the page is opened, so that the watching starts ahead of the page's own
    // scripts.
    await page.addInitScript(WATCH_MEDIA);
    await page.goto(url);
    await page.getByLabel('Как вас представить').fill(name);
    await page.getByRole('button', { name: 'Войти во встречу' }).click();
    await page.getByRole('toolbar', { name: 'Управление встречей' }).waitFor();
    return page;
  };
  const [gleb, boris] = [await enter('Глеб'), await enter('Борис')];
  // Proves that there was sound before the outage, without which the second check would say
  // little.
  await expectSound(gleb);
  await loseTwice(boris);
  // Глеб has to receive the track that Борис published anew, since the first request for it was
  // lost.
  await expectSound(gleb);
  await Promise.all([gleb, boris].map((page) => page.close()));
});

it('does the same in a voice channel', async () => {
  // Spread into both the community and its channel, so that the two agree in their mode.
  const plain = { cryptoMode: 'legacy_plain' };
  const { community } = (await organizer.post('/communities', { name: 'Мастерская', ...plain })).body;
  const path = `/communities/${community.id}`;
  await organizer.post(`${path}/channels`, { name: 'станки', type: 'voice', categoryId: null, ...plain });
  const { invite } = (await organizer.post(`${path}/invites`, {})).body;
  const member = await TestClient.register(service.origin, 'Борис');
  await member.post(`/invites/${invite.token}/accept`);
  const enter = async (profile: BrowserProfile, client: TestClient) => {
    // The script is added to the whole browser context before signIn loads the first page. signIn
    // opens the profile again and has to get this same context for the script to count.
    await (await profile.open()).addInitScript(WATCH_MEDIA);
    const page = await signIn(profile, client);
    await page.getByRole('button', { name: /^Открыть голосовые/ }).click();
    await page.getByRole('button', { name: 'Подключиться к каналу станки' }).click();
    // The end of the pattern matters: the text has to finish with this word.
    await page.getByText(/Подключено$/).waitFor();
    return page;
  };
  const anna = await enter(profiles[0], organizer);
  const boris = await enter(profiles[1], member);
  await expectSound(anna);
  await loseTwice(boris);
  await expectSound(anna);
});
