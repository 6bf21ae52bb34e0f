/*
 * Checks against a real local service that what somebody chose or sent survives when the
 * application and its page engine are killed at once. The setup signs up two people, puts them in
 * a group and logs one of them in. Each test then acts in the page, waits some seconds, cuts the
 * power and starts the same installation again to see what was kept. The running application is
 * shared and replaced after each cut, so pages and fields must be fetched anew.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type LocalService, startLocalService } from '@nadri/local-service';
import { PEOPLE } from '@nadri/local-service/demonstration/conversations';
import { DEMONSTRATION_PASSWORD, emailOf, signUp } from '@nadri/local-service/demonstration/players';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { Installation, keepRecoverySet, logIn, type RunningApplication } from './support/application';

/** Seconds from a choice to the end of the computer. */
const DELAYS = (process.env['DELAYS'] ?? '10').split(',').map(Number);
/**
 * Seconds of quiet before each choice, so that it does not fall into the busy time after a start.
 */
const BEFORE = Number(process.env['BEFORE'] ?? 15);

const installation = new Installation();
let dataFolder: string;
let service: LocalService;
let application: RunningApplication;

/**
 * Reads the address of the service when called, so the service must be up first. Each start uses
 * the same installation and therefore finds what the last one left on the disk.
 */
const start = () =>
  installation.start({ environment: { NADRI_API_ORIGIN: service.origin }, wholeEngine: true });

beforeAll(async () => {
  dataFolder = mkdtempSync(join(tmpdir(), 'nadri-service-'));
  service = await startLocalService({ dataFolder, port: 0 });
  const people = await signUp(service, { anna: PEOPLE.anna, boris: PEOPLE.boris });
  const group = { title: 'Поход', participantIds: [people.ids.anna], cryptoMode: 'legacy_plain' };
  await people.boris('POST', '/chats/group', group);
  application = await start();
  await logIn(application.page, emailOf('anna'), DEMONSTRATION_PASSWORD);
  await keepRecoverySet(application.page);
});
afterAll(async () => {
  // The application goes first, then the service it talks to, and last the folder in which that
  // service keeps its data.
  await installation.remove();
  await service.close();
  rmSync(dataFolder, { recursive: true, force: true });
});

const pause = (seconds: number) => new Promise((resolve) => setTimeout(resolve, seconds * 1000));

/** As a power cut ends the application and its page engine. */
async function cutPower(): Promise<void> {
  const session = await application.page.context().browser()!.newBrowserCDPSession();
  const { processInfo } = await session.send('SystemInfo.getProcessInfo');
  // Found before anything is killed, because the answer comes from the engine itself.
  const engine = processInfo.find(({ type }) => type === 'browser')!;
  application.kill();
  process.kill(engine.id, 'SIGKILL');
  await application.ended;
}

it('keeps a choice when the power fails soon after', async () => {
  const lost: string[] = [];
  // One round for each delay: DELAYS=2,10 gives two rounds, with cuts after 2 and 10 seconds. A
  // loss does not stop the test, so the output shows every delay.
  for (const [index, delay] of DELAYS.entries()) {
    const { page } = application;
    await pause(BEFORE);
    await page.getByRole('button', { name: /^Открыть профиль/ }).click();
    await page
      .getByRole('navigation', { name: 'Разделы настроек' })
      .getByRole('button', { name: 'Уведомления' })
      .click();
    const previews = page.getByRole('switch', { name: 'Показывать текст сообщения' });
    const before = await previews.isChecked();
    await previews.press('Space');
    expect(await previews.isChecked()).toBe(!before);
    await pause(delay);
    await cutPower();
    application = await start();
    const stored = await application.page.evaluate(`localStorage.getItem('nadri:notification-previews')`);
    // The switch is turned from whatever state the last round left. If it was on, it is now off
    // and 'hidden' must be stored; the old value or null counts as lost.
    const isKept = stored === (before ? 'hidden' : 'shown');
    console.log(`choice ${index}, ${delay} s: ${isKept ? 'kept' : 'LOST'} (${stored})`);
    if (!isKept) lost.push(`${delay} s`);
  }
  expect(lost).toEqual([]);
});

it('brings no sent text back as a draft when the power fails soon after', async () => {
  const begin = performance.now();
  const open = async () => {
    await application.page.getByRole('button', { name: /^Поход/ }).click();
    return application.page.getByRole('combobox', { name: 'Новое сообщение' });
  };
  let field = await open();
  // The engine stores what pages keep once a minute: here while somebody writes.
  while (performance.now() - begin < 72_000) await field.pressSequentially('слово ', { delay: 50 });
  await field.press('Enter');
  await application.page.locator('p', { hasText: 'слово' }).waitFor();
  await pause(4);
  expect(await field.inputValue()).toBe('');
  await cutPower();

  application = await start();
  field = await open();
  await application.page.locator('p', { hasText: 'слово' }).waitFor();
  await pause(5);
  const conflict = application.page.getByText('Черновик изменён в другом клиенте');
  // Compared together, so that a failure shows both the length of the text that came back and
  // whether the conflict notice appeared.
  expect([(await field.inputValue()).length, await conflict.count()]).toEqual([0, 0]);
});
