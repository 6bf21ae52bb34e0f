/**
 * Prints what the window draws while people speak in a voice channel: only how loudly they do should change. Run it after
 * `npm run build` with `npx tsx app/benchmarks/voice.ts`.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startLocalService } from '@nadri/local-service';
import { PEOPLE } from '@nadri/local-service/demonstration/conversations';
import { DEMONSTRATION_PASSWORD, emailOf, signUp } from '@nadri/local-service/demonstration/players';
import type { Page } from 'playwright-core';
import { Installation, keepRecoverySet, logIn } from '../test/support/application';
import { COUNT_REDRAWS } from './redraws';

/**
 * How long each measurement lasts, after the pause that comes before it.
 */
const SECONDS = 10;

/** Counts the changes to the page, apart from those that show how loudly somebody speaks. */
const COUNT_CHANGES = `
  globalThis.levels = 0;
  globalThis.others = 0;
  new MutationObserver((changes) => {
    for (const { attributeName } of changes) {
      if (attributeName === 'style' || attributeName === 'data-speaking') levels += 1;
      else others += 1;
    }
  }).observe(document, { subtree: true, childList: true, characterData: true, attributes: true });
`;

/** Noise suppression would remove what the simulated microphone plays. */
const SOUND_AS_IT_IS = `localStorage.setItem('nadri.audio-settings.v1', '{"noiseSuppression":"off"}')`;

const dataFolder = mkdtempSync(join(tmpdir(), 'nadri-voice-'));
/**
 * Port 0 lets the system choose a free one; the installations learn the result from
 * service.origin.
 */
const service = await startLocalService({ dataFolder, port: 0 });
const people = await signUp(service, { anna: PEOPLE.anna, boris: PEOPLE.boris });
/**
 * Spread into both the community and the channel, so that the two have the same mode.
 */
const plain = { cryptoMode: 'legacy_plain' };
const { community } = await people.anna('POST', '/communities', { name: 'Мастерская', ...plain });
const voice = { name: 'станки', type: 'voice', categoryId: null, ...plain };
await people.anna('POST', `/communities/${community.id}/channels`, voice);
const { invite } = await people.anna('POST', `/communities/${community.id}/invites`, {});
await people.boris('POST', `/invites/${invite.token}/accept`);

/**
 * Stands outside the start below, so that the cleanup at the end can reach both installations.
 * Their order is that of the names: index 0 is Anna's, index 1 Boris's.
 */
const installations = [new Installation(), new Installation()];
const [anna, boris] = (await Promise.all(
  (['anna', 'boris'] as const).map(async (name, index) => {
    const environment = { NADRI_API_ORIGIN: service.origin };
    const application = await installations[index]!.start({ environment });
    const { page } = application;
    // Scripts added this way run only when a page loads the next time, hence the reload after
    // them. React looks for its hook while it loads, so the counter could not be put in later.
    await page.addInitScript(COUNT_REDRAWS);
    await page.addInitScript(SOUND_AS_IT_IS);
    await application.reload();
    await logIn(page, emailOf(name), DEMONSTRATION_PASSWORD);
    await keepRecoverySet(page);
    await page.getByRole('button', { name: /^Открыть голосовые пространства/ }).click();
    await page.getByRole('button', { name: 'станки', exact: true }).click();
    await page.getByRole('button', { name: 'Подключиться к каналу станки' }).first().click();
    // Both pages are returned only once they show that they are connected to the channel.
    await page.getByText(/Подключено$/).waitFor();
    return page;
  }),
)) as [Page, Page];

/**
 * Measures in Anna's page, while act may do something in Boris's. The first reading comes before
 * act, so the changes that act causes are part of the result.
 */
async function measure(name: string, act = async () => {}): Promise<void> {
  // What has just been opened is still being drawn.
  await anna.waitForTimeout(3000);
  // The four counters only grow, so a measurement is the difference of two readings. The first two
  // exist once COUNT_CHANGES has run, the others since the page was loaded.
  const read = () => anna.evaluate('[levels, others, commits, redrawn]') as Promise<number[]>;
  const before = await read();
  await act();
  await anna.waitForTimeout(SECONDS * 1000);
  const [levels, others, commits, redrawn] = (await read()).map((count, index) => count - before[index]!);
  // Without a change of level, few redraws would prove nothing, as nobody may have spoken.
  if (!levels) throw new Error('Nobody was heard, so nothing was measured.');
  console.log(
    name.padEnd(12),
    `in ${SECONDS} s: ${levels} changes of levels, ${others} other changes,`,
    `${commits} redraws with ${redrawn} components`,
  );
}

try {
  // Started only now, so that logging in and joining the channel are not counted as changes.
  await anna.evaluate(COUNT_CHANGES);
  // Waits until a person in the list carries the mark for speaking, which shows that sound gets
  // through.
  await anna.locator('li[data-speaking]').first().waitFor({ timeout: 30_000 });
  await measure('messages');
  // For comparison, something that has to be drawn.
  await measure('muting', () => boris.getByRole('button', { name: 'Выключить микрофон' }).click());
  // Boris has to be heard again, or the next measurement could end with an error for want of
  // levels.
  await boris.getByRole('button', { name: 'Включить микрофон' }).click();
  await boris.getByRole('button', { name: 'Включить камеру' }).first().click();
  await anna.getByRole('tab', { name: 'Эфир' }).click();
  // The stage is measured once Anna's page shows the camera's video, not while it is still being
  // set up.
  await anna.getByLabel('Видео камеры').waitFor();
  await measure('stage');
} finally {
  // The applications go first, then the service that they talk to, and last the folder in which it
  // keeps its data.
  await Promise.all(installations.map((installation) => installation.remove()));
  await service.close();
  rmSync(dataFolder, { recursive: true, force: true });
}
process.exit();
