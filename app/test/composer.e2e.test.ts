/*
 * Checks what happens to a message before it leaves the field: undoing changes, formatting, voice
 * notes, and files that are still being sent when the application closes. Anna writes in a plain
 * group and in a direct chat with Boris, whose own installation serves to hear her voice notes.
 * Both applications and the service are shared, so the tests that edit text leave the field empty
 * for the next one. The last test quits Anna's application and starts it again from the same
 * installation.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type LocalService, startLocalService } from '@nadri/local-service';
import { PEOPLE } from '@nadri/local-service/demonstration/conversations';
import { DEMONSTRATION_PASSWORD, emailOf, signUp } from '@nadri/local-service/demonstration/players';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import {
  Installation,
  keepRecoverySet,
  logIn,
  type RunningApplication,
  workspaceMenu,
} from './support/application';

/**
 * As a tuple, the two entries are known to exist, so they can be used by index without a check.
 */
const installations = [new Installation(), new Installation()] as const;
const dataFolder = mkdtempSync(join(tmpdir(), 'nadri-service-'));
let service: LocalService;
let application: RunningApplication;
let anna: Page;
let boris: Page;

const start = (installation: Installation, args: string[] = []) =>
  installation.start({ args, environment: { NADRI_API_ORIGIN: service.origin } });

async function signIn(
  installation: Installation,
  name: string,
  args: string[] = [],
): Promise<RunningApplication> {
  const started = await start(installation, args);
  const { page } = started;
  await logIn(page, emailOf(name), DEMONSTRATION_PASSWORD);
  // The workspace menu shows that the sign-in is complete; the recovery set is dealt with after
  // that.
  await workspaceMenu(page).waitFor();
  await keepRecoverySet(page);
  return started;
}

beforeAll(async () => {
  service = await startLocalService({ dataFolder, port: 0, faults: true });
  const people = await signUp(service, { anna: PEOPLE.anna, boris: PEOPLE.boris });
  await people.anna('POST', `/contacts/${people.ids.boris}`);
  await people.boris('POST', `/contacts/${people.ids.anna}`);
  const group = { title: 'Поход', participantIds: [people.ids.anna], cryptoMode: 'legacy_plain' };
  await people.boris('POST', '/chats/group', group);
  // The other one's keys are there when Anna writes to him.
  boris = (await signIn(installations[1], 'boris')).page;
  application = await signIn(installations[0], 'anna', ['nadri://user/boris']);
  anna = application.page;
  // Asked before the first recording.
  await anna.addLocatorHandler(anna.getByRole('heading', { name: 'Доступ к микрофону' }), () =>
    anna.getByRole('button', { name: 'Продолжить' }).click(),
  );
});
afterAll(async () => {
  await Promise.all(installations.map((installation) => installation.remove()));
  // The service is missing if the set-up failed before it was assigned, and the folder must still
  // be deleted then.
  await service?.close();
  rmSync(dataFolder, { recursive: true, force: true });
});

/**
 * Matches the beginning of the name, because a chat's button may carry more text after the title.
 * The title becomes part of a pattern, so special characters in it would need escaping.
 */
const openChat = (page: Page, title: string) =>
  page.getByRole('button', { name: new RegExp(`^${title}`) }).click();

interface Player {
  currentTime: number;
  playbackRate: number;
}

/**
 * Elements cannot be returned from the page, so the two values are copied into plain objects
 * there.
 */
const playersOf = (page: Page): Promise<Player[]> =>
  page.locator('audio').evaluateAll((players) =>
    (players as unknown as Player[]).map(({ currentTime, playbackRate }) => ({
      currentTime,
      playbackRate,
    })),
  );

it('takes back what the page itself has put into a text', async () => {
  await openChat(anna, 'Поход');
  const field = anna.getByRole('combobox', { name: 'Новое сообщение' });
  await field.fill('идём');
  // Formatting applies to the selection: with "идём" selected, the menu gives "**идём**".
  await field.press('Control+a');
  await field.click({ button: 'right' });
  await anna.getByRole('menuitem', { name: 'Форматирование' }).hover();
  await anna.getByRole('menuitem', { name: 'Жирный' }).click();
  await expect.poll(() => field.inputValue()).toBe('**идём**');
  // Moves the caret behind the closing asterisks, so the mention does not land inside the bold
  // text.
  await field.press('End');
  await field.pressSequentially(' @bo');
  await field.press('Tab');
  await expect.poll(() => field.inputValue()).toBe('**идём** @boris ');

  await field.press('Control+z');
  expect(await field.inputValue()).toBe('**идём** @bo');
  for (let step = 0; step < 4; step += 1) await field.press('Control+z');
  expect(await field.inputValue()).toMatch(/^\*\*идём\*\*$|^идём$/);
  await field.fill('');
});

it('takes back at once what was typed in one go, and returns a mention with its text', async () => {
  await openChat(anna, 'Поход');
  const field = anna.getByRole('combobox', { name: 'Новое сообщение' });
  await field.pressSequentially('hello world');
  // One undo must remove all eleven characters, not just the last one or the last word.
  await field.press('Control+z');
  expect(await field.inputValue()).toBe('');

  await field.pressSequentially('hi @bo');
  await field.press('Tab');
  await field.press('Control+a');
  await field.press('Backspace');
  await field.press('Control+z');
  expect(await field.inputValue()).toBe('hi @boris ');
  // The text in the field would look the same if the link to the person were lost. The sent
  // message shows Boris's full name, which proves that undo has brought back the mention too.
  await field.press('Enter');
  await anna.locator('p', { hasText: 'hi @Борис Громов' }).waitFor();
});

it('makes a block of code of a long log', async () => {
  await openChat(anna, 'Поход');
  const field = anna.getByRole('combobox', { name: 'Новое сообщение' });
  // About 75,000 characters, so an edit that is slow on long text becomes noticeable here.
  const log = Array.from({ length: 4_000 }, (_, line) => `11:30:${line} INFO ok`).join('\n');
  // The log reaches the clipboard through a temporary text area, so that it can be pasted as a
  // user would. JSON.stringify turns it into a valid literal with its line breaks escaped. The
  // area is removed again to leave a single field to work in.
  await anna.evaluate(`
    const other = document.body.appendChild(document.createElement('textarea'));
    other.value = ${JSON.stringify(log)};
    other.select();
    document.execCommand('cut');
    other.remove();
  `);
  await field.press('Control+v');
  await field.press('Control+a');
  await field.click({ button: 'right' });
  await anna.getByRole('menuitem', { name: 'Форматирование' }).hover();
  await anna.getByRole('menuitem', { name: 'Блок кода' }).click();
  expect(await field.inputValue()).toBe(`\`\`\`\n${log}\n\`\`\``);
  // A single undo must bring back the log exactly, without the fences and the line breaks added
  // beside them.
  await field.press('Control+z');
  expect(await field.inputValue()).toBe(log);
  await field.press('Control+a');
  await field.press('Backspace');
});

it.each([
  ['plain', 'Поход', 'Поход'],
  ['protected', 'Борис Громов', 'Анна Соколова'],
])(
  'a voice note in a %s chat is heard before it is sent, and by the other side at 1.5×',
  async (_, there, here) => {
    // A direct chat is titled with the other person's name, so the same chat has one title on
    // Anna's side and another on Boris's. The group has one title for both.
    await openChat(anna, there);
    await anna.getByRole('button', { name: 'Записать голосовое сообщение' }).click();
    // At least two seconds are recorded. The range up to 0:09 allows for a check that comes too
    // late to see 0:02.
    await anna.getByText(/^0:0[2-9]$/).waitFor();
    await anna.getByRole('button', { name: 'Остановить запись' }).click();
    await anna.getByRole('button', { name: 'Воспроизвести голосовое сообщение' }).last().click();
    const hasBegun = async () => (await playersOf(anna)).some(({ currentTime }) => currentTime > 0);
    // A position above 0 shows that playback has really begun, before the note is sent.
    await expect.poll(hasBegun).toBe(true);
    await anna.getByRole('button', { name: 'Отправить голосовое сообщение' }).click();

    await openChat(boris, here);
    await boris.getByRole('button', { name: 'Скорость воспроизведения' }).last().click();
    await boris.getByRole('button', { name: 'Воспроизвести голосовое сообщение' }).last().click();
    const heard = async () => {
      // Until a player exists, the empty object gives an undefined rate and no progress, so
      // polling goes on instead of throwing.
      const { playbackRate, currentTime = 0 } = (await playersOf(boris)).at(-1) ?? {};
      return { playbackRate, hasBegun: currentTime > 0 };
    };
    await expect.poll(heard).toEqual({ playbackRate: 1.5, hasBegun: true });
  },
);

it('sends files although Nadri is closed at once, or says after the next start that they are lost', async () => {
  const send = async (name: string, caption: string) => {
    // Waiting begins before the click, or the file chooser could open unnoticed.
    const chooser = anna.waitForEvent('filechooser');
    await anna.getByRole('button', { name: 'Прикрепить файлы' }).click();
    await (await chooser).setFiles([{ name, mimeType: 'text/plain', buffer: Buffer.from('Итого: 100') }]);
    const dialog = anna.getByRole('dialog');
    await dialog.getByRole('textbox').fill(caption);
    await dialog.getByRole('button', { name: 'Отправить' }).click();
  };
  // Holding back attachment requests for 60 s keeps both files on their way when the application
  // quits.
  service.faults!.add({ path: '/attachments', delayMs: 60_000 });
  await openChat(anna, 'Поход');
  await send('Маршрут.txt', 'Идём так');
  await openChat(anna, 'Борис Громов');
  await send('Смета.txt', 'Вот смета');
  await application.quit();
  // Lifted before the next start, so files that are sent again are not held back too.
  service.faults!.clear();

  // No sign-in follows, since the installation has kept the session. The old page went with the
  // application, so the shared variable gets the new one.
  anna = (await start(installations[0])).page;
  await openChat(anna, 'Борис Громов');
  // The notice names the file and its chat, because it is shown while another chat is open.
  await anna.getByText('Маршрут.txt (чат «Поход»)').waitFor();
  const written = () => anna.getByPlaceholder('Введите сообщение').inputValue();
  const isShown = (text: string) => anna.getByText(text).first().isVisible();
  // Gives a text for either permitted outcome and false while neither is visible, which keeps the
  // poll going. A lost file must return its caption to the field, "Вот смета"; a sent one must
  // leave the field empty, as the pattern below ends right after "written: ".
  const end = async () => {
    if (await isShown('Смета.txt (чат «Борис Громов»)')) return `lost, written: ${await written()}`;
    return (
      (await isShown('Вот смета')) && (await isShown('Смета.txt')) && `sent, written: ${await written()}`
    );
  };
  // A busy machine may be too slow to store them in the last second.
  await expect.poll(end).toMatch(/^(?:sent, written: |lost, written: Вот смета)$/);
});
