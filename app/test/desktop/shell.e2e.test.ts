/*
 * Drives the whole desktop application from outside, through its page, its tray, its close button
 * and its files, to check how it keeps settings and sessions and how it ends. Most tests start the
 * application themselves in a fresh installation, often several times, because what is kept shows
 * only after a restart. The group at the end shares one running application to save starts, so its
 * tests depend on their order. Page messages that get no answer are followed by a request, whose
 * answer shows that they have arrived.
 */
import { readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { DesktopApi } from '../../src/bridge/desktop-api';
import { Installation, type RunningApplication, waitUntil } from '../support/application';

/** What the tests use of the page's global scope. */
interface PageScope {
  desktopApi: DesktopApi;
  localStorage: { getItem(name: string): string | null; setItem(name: string, value: string): void };
  location: { href: string };
  open(url: string): unknown;
  /**
   * Counts the close questions in the present page. It must be set to zero in each new page,
   * because a reload brings a new global scope.
   */
  asked: number;
  invites: string[];
}

const TOKEN = 'abcdefghijklmnopqrst';
const KEY_E = 18;

let installation: Installation;
beforeEach(() => {
  installation = new Installation();
});
afterEach(() => installation.remove());

/** One-way messages of the page have arrived when a later request is answered. */
const messagesHaveArrived = (application: RunningApplication) => application.api('getCloseBehavior');

it('keeps the session over a restart and forgets it at sign-out', async () => {
  let application = await installation.start();
  expect(await application.api('getSession')).toBeNull();
  await application.api('saveSession', 'access', 'refresh');
  expect(await application.quit()).toBe(0);
  // The file must not hold the token as readable text. That the session can still be read is
  // checked after the restart.
  expect(readFileSync(join(installation.folder, 'session.bin'), 'utf8')).not.toContain('refresh');

  application = await installation.start();
  expect(await application.api('getSession')).toEqual({ accessToken: 'access', refreshToken: 'refresh' });
  await application.api('removeToken');
  await application.quit();

  application = await installation.start();
  // Asked after another restart, so that the removal is proved on the disk and not only in memory.
  expect(await application.api('getToken')).toBeNull();
});

it('hides to the tray, comes back from it and quits from it', async () => {
  const application = await installation.start();
  await application.api('setCloseBehavior', 'minimize_to_tray');
  await application.clickClose();
  await waitUntil('the window is hidden', async () => !(await application.isVisible()));
  expect((await application.report()).tray?.tooltip).toBe('Nadri');
  application.play({ chooseFromTray: 'open' });
  await waitUntil('the window is back', () => application.isVisible());
  application.play({ chooseFromTray: 'quit' });
  // Resolves with the exit code: choosing to quit must be an orderly end with 0, not a crash.
  expect(await application.ended).toBe(0);
});

it('asks through the page what the close button does, also after a reload', async () => {
  const application = await installation.start();
  // The order matters: the handler is registered before the page reports itself ready, and the
  // click on the close button comes only after that report has arrived.
  const listen = async () => {
    await application.page.evaluate(() => {
      const page = globalThis as unknown as PageScope;
      page.asked = 0;
      page.desktopApi.onCloseRequested(() => page.asked++);
      page.desktopApi.notifyCloseDialogReady();
    });
    await messagesHaveArrived(application);
  };
  // Compares with exactly one, so a page that was asked twice for one click does not pass as a
  // page asked once.
  const asked = () => application.page.evaluate(() => (globalThis as unknown as PageScope).asked === 1);
  await listen();
  await application.clickClose();
  await waitUntil('the page was asked', asked);

  await application.reload();
  await listen();
  await application.clickClose();
  await waitUntil('the new page was asked', asked);
  // The page may be gone before it hears the answer.
  application.api('respondToCloseRequest', { action: 'quit', remember: true }).catch(() => {});
  expect(await application.ended).toBe(0);

  // The answer was given with remember, so this start quits at the click although no page has
  // offered to show a dialog.
  const next = await installation.start();
  await next.clickClose();
  expect(await next.ended).toBe(0);
});

it('lets the page finish before it quits, but not for ever', async () => {
  let application = await installation.start();
  await application.page.evaluate(() => {
    const page = globalThis as unknown as PageScope;
    page.desktopApi.onBeforeQuit(async () => page.localStorage.setItem('last-words', 'said'));
  });
  // Only a page that is known to have loaded is asked, and an answer comes after that news.
  await application.api('getCloseBehavior');
  expect(await application.quit()).toBe(0);

  application = await installation.start();
  const silent = await application.page.evaluate(() => {
    const page = globalThis as unknown as PageScope;
    // A promise that never settles stands for a page that hangs. The quit below must still end
    // with 0.
    page.desktopApi.onBeforeQuit(() => new Promise(() => {}));
    return page.localStorage.getItem('last-words');
  });
  // The value was written during the previous quit, so finding it here proves that the application
  // waited for the handler and that the storage reached the disk.
  expect(silent).toBe('said');
  expect(await application.quit()).toBe(0);
});

it('holds a quit up for the recovery kit, but not the end of the system session', async () => {
  const application = await installation.start();
  await application.page.evaluate(() => {
    const page = globalThis as unknown as PageScope;
    page.asked = 0;
    page.desktopApi.onCloseRequested(() => page.asked++);
    page.desktopApi.setRecoveryScreenActive(true);
  });
  await messagesHaveArrived(application);
  // With the recovery screen active, the tray's quit only leads to a question to the page. The
  // application goes on running, which is why it can still be asked for the count below.
  application.play({ chooseFromTray: 'quit' });
  await waitUntil('the page was asked', () =>
    application.page.evaluate(() => (globalThis as unknown as PageScope).asked === 1),
  );
  // This way of ending is not held up, although the recovery screen is still active and the page
  // has given no answer.
  expect(await application.quit()).toBe(0);
});

it('brings a crashed page back, whatever it showed', async () => {
  const application = await installation.start();
  // Set before the crash, so that the later click ends the application by this setting and needs
  // no dialog in the page.
  await application.api('setCloseBehavior', 'quit');
  // Would hold up a quit if it outlived the page that set it. The click after the crash ends the
  // application only if the flag went with the old page.
  await application.api('setRecoveryScreenActive', true);
  await messagesHaveArrived(application);
  await application.crash();
  await application.clickClose();
  expect(await application.ended).toBe(0);
});

it('runs with a damaged settings file and a full disk', async () => {
  const path = join(installation.folder, 'desktop-settings.json');
  // The JSON breaks off in the middle of a value, so it cannot be parsed and the default, 'ask',
  // must apply.
  writeFileSync(path, '{"closeBehavior":"qu');
  const application = await installation.start();
  expect(await application.api('getCloseBehavior')).toBe('ask');

  await application.api('setCloseBehavior', 'quit');
  const stored = readFileSync(path, 'utf8');
  // On Linux every write to /dev/full fails for lack of space. Linking the temporary file there
  // makes the save fail, while the settings file itself stays readable.
  symlinkSync('/dev/full', `${path}.tmp`);
  expect(await application.api('setCloseBehavior', 'minimize_to_tray')).toBe('minimize_to_tray');
  // The new choice holds in memory for this run, while the file keeps its old content whole, as
  // the next check shows.
  expect(await application.api('getCloseBehavior')).toBe('minimize_to_tray');
  expect(readFileSync(path, 'utf8')).toBe(stored);
  expect(application.log).toContain('[Desktop] Failed to persist settings');
});

describe('in one run of the application', () => {
  // The tests in this group run in order on this one installation. The navigation test expects the
  // close behaviour to be 'ask' still, so it must come before the hotkey test, which changes it.
  const shared = new Installation();
  let application: RunningApplication;

  beforeAll(async () => {
    application = await shared.start();
  });
  afterAll(() => shared.remove());

  it('takes a link from a second start', async () => {
    await application.page.evaluate(() => {
      const page = globalThis as unknown as PageScope;
      page.invites = [];
      page.desktopApi.onInviteOpen((token) => page.invites.push(token));
    });
    // The second start hands over its links and ends by itself with 0, while the first one goes on
    // running. It carries two links of different kinds, to show that neither displaces the other.
    expect(await shared.startAgain([`nadri://invite/${TOKEN}`, 'nadri://user/anna'])).toBe(0);
    await waitUntil('the link has arrived', () =>
      application.page.evaluate(() => (globalThis as unknown as PageScope).invites.length > 0),
    );
    expect(await application.api('consumeInviteToken')).toBe(TOKEN);
    // Taking the token also removes it, so a second request finds nothing and an invitation is not
    // opened twice.
    expect(await application.api('consumeInviteToken')).toBeNull();
    expect(await application.api('consumeUserLink')).toBe('anna');
  });

  it('never leaves its own page', async () => {
    const address = application.page.url();
    await application.page.evaluate(() => {
      const page = globalThis as unknown as PageScope;
      // Tries both ways out of the page: a new window and a navigation of the page itself.
      page.open('http://127.0.0.1:9/other');
      page.location.href = 'http://127.0.0.1:9/elsewhere';
    });
    // A call that goes to the host and back gives the navigation its time.
    expect(await application.api('getCloseBehavior')).toBe('ask');
    expect(application.page.url()).toBe(address);
  });

  it('records no key as the hotkey once the page is gone or its window hidden', async () => {
    const hotkeyAfterTyping = async () => {
      application.pressKey(KEY_E, 'keydown');
      application.pressKey(KEY_E, 'keyup');
      // The key presses are not awaited, so this round trip gives them time to be handled before
      // the settings are asked for.
      await application.report();
      return (await application.api('getInputSettings')).bindings['microphone-toggle'];
    };
    const record = () => application.api('startKeybindingCapture', 'microphone-toggle');
    expect(await record()).toBe(true);
    await application.reload();
    expect(await hotkeyAfterTyping()).toBeNull();

    await application.api('setCloseBehavior', 'minimize_to_tray');
    expect(await record()).toBe(true);
    await application.clickClose();
    await waitUntil('the window is hidden', async () => !(await application.isVisible()));
    expect(await hotkeyAfterTyping()).toBeNull();

    // A capture begun after the window was hidden does record the key. This also proves that the
    // two nulls above did not come from key presses that never arrived.
    expect(await record()).toBe(true);
    expect(await hotkeyAfterTyping()).toMatchObject({ keycode: KEY_E });
  });

  it('has on the disk within seconds what the page stores, and finds it after a power cut', async () => {
    const folder = join(shared.folder, 'browser/Default/Local Storage/leveldb');
    // Searches every file, because the engine decides which one holds the text. Reading as latin1
    // turns each byte into one character, so binary content does not disturb the search.
    const isStored = (text: string) =>
      readdirSync(folder).some((name) => readFileSync(join(folder, name), 'latin1').includes(text));
    const store = (text: string) =>
      application.page.evaluate((value) => {
        (globalThis as unknown as PageScope).localStorage.setItem('choice', value);
      }, text);
    await store('first-choice');
    await waitUntil('the first choice is on the disk', () => isStored('first-choice'));
    // From the second change on, the engine would take a minute.
    await store('second-choice');
    // Twenty seconds are well below the minute that the engine would take by itself, so passing
    // shows that the application hastened the write.
    await waitUntil('the second choice is on the disk', () => isStored('second-choice'), 20_000);

    // The engine is a process of its own and must be killed too, or it could still write its data
    // in an orderly end. Its process id is asked for while there is still somebody to answer.
    const session = await application.page.context().browser()!.newBrowserCDPSession();
    const { processInfo } = await session.send('SystemInfo.getProcessInfo');
    application.kill();
    process.kill(processInfo.find(({ type }) => type === 'browser')!.id, 'SIGKILL');
    await application.ended;
    // Replaces the shared application, since the next test needs one that runs.
    application = await shared.start();
    const choice = await application.page.evaluate(() =>
      (globalThis as unknown as PageScope).localStorage.getItem('choice'),
    );
    expect(choice).toBe('second-choice');
  });

  it('ends when the process that started it was killed', async () => {
    // Must stay the last test of the group, because it ends the shared application for good.
    application.loseStart();
    expect(await application.ended).toBe(0);
  });
});
