/**
 * Prints what a running call costs: the part of a core that the microphone's processing takes, and what the window draws
 * again. Run it after `npm run build` with `npx tsx app/benchmarks/call.ts`.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startLocalService } from '@nadri/local-service';
import { PEOPLE } from '@nadri/local-service/demonstration/conversations';
import { DEMONSTRATION_PASSWORD, emailOf, signUp } from '@nadri/local-service/demonstration/players';
import type { Page } from 'playwright-core';
import { Installation, keepRecoverySet, logIn } from '../test/support/application';
import { COUNT_REDRAWS } from './redraws';

const SECONDS = 10;
/** Of the kernel's clock for processor time. */
const TICKS_PER_SECOND = 100;

const dataFolder = mkdtempSync(join(tmpdir(), 'nadri-call-'));
const service = await startLocalService({ dataFolder, port: 0 });
const people = await signUp(service, { anna: PEOPLE.anna, boris: PEOPLE.boris });
// Opens the direct chat in advance, so that Anna has a Борис entry to click and call from.
await people.anna('POST', '/chats/direct/enroll', { participantUserId: people.ids.boris });
const installations = [new Installation(), new Installation()];

const [anna, boris] = (await Promise.all(
  (['anna', 'boris'] as const).map(async (name, index) => {
    const application = await installations[index]!.start({
      environment: { NADRI_API_ORIGIN: service.origin },
    });
    const { page } = application;
    // Such a script runs only in documents loaded after it is added, hence the reload before the
    // login.
    await page.addInitScript(COUNT_REDRAWS);
    await application.reload();
    await logIn(page, emailOf(name), DEMONSTRATION_PASSWORD);
    await keepRecoverySet(page);
    return page;
  }),
)) as [Page, Page];

/**
 * Process information comes from the browser as a whole, so a session of a single page would not
 * do.
 */
const devTools = await anna.context().browser()!.newBrowserCDPSession();

/** For each thread of audio processors the time that it has worked. */
async function audioSeconds(): Promise<Map<string, number>> {
  const { processInfo } = await devTools.send('SystemInfo.getProcessInfo');
  const seconds = new Map<string, number>();
  for (const { id } of processInfo) {
    for (const thread of readdirSync(`/proc/${id}/task`)) {
      const stat = readFileSync(`/proc/${id}/task/${thread}/stat`, 'utf8');
      // Linux keeps 15 characters of a thread's name, which is why the name is cut off here.
      if (!stat.includes('(Realtime AudioW')) continue;
      // The name contains a space, so the split starts at its closing bracket. Index 0 is then the
      // bracket, and 12 and 13 are user and system time in ticks: 150 and 50 make 2 seconds.
      const fields = stat.slice(stat.lastIndexOf(')')).split(' ');
      seconds.set(thread, (Number(fields[12]) + Number(fields[13])) / TICKS_PER_SECOND);
    }
  }
  return seconds;
}

/**
 * Compares two readings taken ten seconds apart, so whatever is to be measured must already be
 * going on when this is called.
 */
async function measure(name: string): Promise<void> {
  const read = () => anna.evaluate('[commits, redrawn]') as Promise<[number, number]>;
  const [commits, redrawn] = await read();
  const before = await audioSeconds();
  await new Promise((resolve) => setTimeout(resolve, SECONDS * 1000));
  let core = 0;
  for (const [thread, seconds] of await audioSeconds()) {
    // A thread that was not there before is compared with itself and adds nothing. One that goes
    // from 2.0 to 2.5 seconds adds 0.05, printed as 5.0 %.
    core += (seconds - (before.get(thread) ?? seconds)) / SECONDS;
  }
  const [commitsAfter, redrawnAfter] = await read();
  // The divisor is at least 1, so a window that draws nothing prints 0.0 components and not NaN.
  console.log(
    name.padEnd(26),
    `audio ${(core * 100).toFixed(1)} % of a core`.padEnd(28),
    `${((commitsAfter - commits) / SECONDS).toFixed(1)} redraws a second with`,
    `${((redrawnAfter - redrawn) / Math.max(1, commitsAfter - commits)).toFixed(1)} components each`,
  );
}

await anna
  .getByRole('button', { name: /^Борис/ })
  .first()
  .click();
// The baseline, taken with the chat already open, so that the later rows differ by the call.
await measure('no call');
await anna.getByRole('button', { name: 'Начать аудиозвонок' }).click();
await boris.getByRole('button', { name: 'Принять звонок' }).click();
// Measuring starts only once Anna's window shows the timer of the call.
await anna.getByRole('timer').waitFor();
await measure('with noise suppression');
await anna.getByRole('button', { name: 'Свернуть окно звонка' }).click();
await measure('in the small panel');
// The call goes on while the settings are open, so the last row includes whatever that view draws.
await anna.getByRole('button', { name: 'Открыть меню Nadri' }).click();
await anna.getByRole('menuitem', { name: 'Настройки' }).click();
await anna.getByRole('button', { name: 'Звук' }).click();
await anna.getByRole('combobox', { name: 'Режим обработки' }).click();
await anna.getByRole('option', { name: 'Выключено' }).click();
// The microphone is opened again.
await new Promise((resolve) => setTimeout(resolve, 3000));
await measure('without noise suppression');

await Promise.all(installations.map((installation) => installation.remove()));
await service.close();
rmSync(dataFolder, { recursive: true, force: true });
process.exit();
