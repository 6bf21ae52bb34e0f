import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, type CDPSession, chromium, type Page } from 'playwright-core';
import type { DesktopApi } from '../../src/bridge/desktop-api';
import type { DeveloperCommand, HeadlessReport } from '../../src/developer-commands';
import { connectToEngine } from './connect-to-engine';

/** The built application. */
export const hostFolder = realpathSync(join(import.meta.dirname, '../../dist'));

/**
 * Answers core requests inside the host. Users have a process for each request, which takes longer: what is about that
 * process sets `NADRI_TEST_CORE_MODULE` to an empty text.
 */
const coreModule = join(hostFolder, 'core/debug/core.cjs');

/** Starts with a third less work than the whole engine, but has no windows, and no questions about devices. */
export const HEADLESS_ENGINE = '/usr/lib/chromium/chromium-headless-shell';

/** Several applications may start at once on a busy machine: only what hangs takes this long. */
export const PATIENCE_MS = 300_000;
const END_MS = 10_000;

export interface StartOptions {
  args?: string[];
  environment?: Record<string, string>;
  /** For what the lighter page engine lacks. */
  wholeEngine?: boolean;
}

/** One installation of the application: its user data, and the processes that run on it. */
export class Installation {
  readonly folder = mkdtempSync(join(tmpdir(), 'nadri-installation-'));
  readonly #running = new Set<RunningApplication>();

  /** Starts the application and waits for its main page. */
  async start(options: StartOptions = {}): Promise<RunningApplication> {
    rmSync(debuggingPortFile(this.folder), { force: true });
    const child = this.launch(options);
    const application = new RunningApplication(child);
    this.#running.add(application);
    const address = await waitUntil('the page engine runs', () => {
      if (child.exitCode !== null) throw new Error(`The application ended:\n${application.log}`);
      return debuggingAddress(this.folder);
    });
    await application.connect(address);
    return application;
  }

  /** Starts a process that hands its command line to the running application and ends. */
  async startAgain(args: string[] = []): Promise<number | null> {
    const [code] = await once(this.launch({ args }), 'exit');
    return code;
  }

  async remove(): Promise<void> {
    await Promise.all([...this.#running].map((application) => application.end()));
    // The page engine of a killed application still writes until it has ended as well.
    await waitUntil('the folder can be removed', () => {
      try {
        rmSync(this.folder, { recursive: true, force: true });
        return true;
      } catch {
        return false;
      }
    });
  }

  private launch({ args = [], environment = {}, wholeEngine }: StartOptions): ChildProcess {
    const isLighter = !wholeEngine && !process.env['NADRI_BROWSER'] && existsSync(HEADLESS_ENGINE);
    return spawn(process.execPath, ['--enable-source-maps', join(hostFolder, 'main.js'), ...args], {
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
      env: {
        ...process.env,
        NADRI_HEADLESS: '1',
        // Nothing answers there: a service that runs beside the tests would end their sessions.
        NADRI_API_ORIGIN: 'http://127.0.0.1:9',
        ...(isLighter && { NADRI_BROWSER: HEADLESS_ENGINE }),
        NADRI_TEST_DEBUGGING_PORT: '0',
        NADRI_TEST_FAKE_MEDIA: '1',
        NADRI_TEST_CORE_MODULE: coreModule,
        NADRI_DESKTOP_USER_DATA_DIR: this.folder,
        NADRI_DEV_SECRET_KEY_FILE: join(this.folder, 'secret.key'),
        ...environment,
      },
    });
  }
}

export class RunningApplication {
  log = '';
  #browser: Browser | undefined;
  #page: Page | undefined;
  /** Its emulation lasts as long as it does. */
  #focus: CDPSession | undefined;
  #address = '';
  readonly #ended: Promise<number | null>;

  constructor(private readonly child: ChildProcess) {
    for (const stream of [child.stdout, child.stderr]) {
      stream?.setEncoding('utf8').on('data', (text: string) => {
        this.log += text;
      });
    }
    this.#ended = once(child, 'exit').then(([code]) => code);
  }

  async connect(address: string, patienceMs = PATIENCE_MS): Promise<void> {
    this.#address = address;
    const { browser, page } = await connectToMainPage(address, patienceMs);
    this.#focus = undefined;
    this.#browser = browser;
    this.#page = page;
    await this.setFocus(true);
  }

  /** A page without a screen has no focus by itself, and what comes into its chats stays unread. */
  async setFocus(enabled: boolean): Promise<void> {
    this.#focus ??= await this.page.context().newCDPSession(this.page);
    await this.#focus.send('Emulation.setFocusEmulationEnabled', { enabled });
  }

  get page(): Page {
    if (!this.#page) throw new Error('The application has no page yet');
    return this.#page;
  }

  /** Loads the main page again. */
  async reload(): Promise<void> {
    const loaded = this.page.waitForEvent('load');
    this.play('reload-pages');
    await loaded;
  }

  /** Ends the page's process and waits for the new page. */
  async crash(): Promise<void> {
    const crashed = this.page.waitForEvent('crash');
    const session = await this.page.context().newCDPSession(this.page);
    session.send('Page.crash').catch(() => {});
    await crashed;
    // A crashed page stays dead for a connection that saw it die, or saw it dead.
    await waitUntil('the crashed page is back', async () => {
      await this.#browser?.close();
      return this.connect(this.#address, 2000).then(
        () => true,
        () => false,
      );
    });
  }

  /** Calls a member of the page's `desktopApi`. */
  async api<Name extends keyof DesktopApi>(
    name: Name,
    ...args: DesktopApi[Name] extends (...args: infer Args) => unknown ? Args : never
  ): Promise<DesktopApi[Name] extends (...args: never[]) => infer Answer ? Awaited<Answer> : never> {
    return (await this.page.evaluate(
      ([member, given]) => {
        const api = (globalThis as unknown as { desktopApi: Record<string, (...args: unknown[]) => unknown> })
          .desktopApi;
        return api[member as string]?.(...(given as unknown[]));
      },
      [name, args],
    )) as never;
  }

  /** Plays the user or the system outside the page. */
  play(command: DeveloperCommand): void {
    this.child.send(command);
  }

  /** The user presses a key, or lets it go, whatever window has the focus. */
  pressKey(keycode: number, type: 'keydown' | 'keyup'): void {
    const modifiers = { ctrlKey: false, altKey: false, shiftKey: false, metaKey: false };
    this.play({ input: { type, keycode, button: 0, ...modifiers } });
  }

  /** As if the process that started it had been killed. */
  loseStart(): void {
    this.child.disconnect();
  }

  async report(): Promise<HeadlessReport> {
    const answer = once(this.child, 'message');
    this.play('report');
    return (await answer)[0];
  }

  /** The user clicks the close button in the window's title bar. */
  async clickClose(): Promise<void> {
    const width = await this.page.evaluate(
      () => (globalThis as unknown as { innerWidth: number }).innerWidth,
    );
    await this.page.mouse.click(width - 20, 22);
  }

  /** Whether the main window is on the screen. */
  async isVisible(): Promise<boolean> {
    return (await this.report()).windows[0] === true;
  }

  /** Resolves with the exit code when the process ends. */
  get ended(): Promise<number | null> {
    return this.#ended;
  }

  /** As the system ends a program. */
  async quit(): Promise<number | null> {
    this.child.kill('SIGTERM');
    return this.#ended;
  }

  /** As a power cut ends it. */
  kill(): void {
    this.child.kill('SIGKILL');
  }

  /** Ends the process whatever state it is in; gently first, so that its page engine ends with it. */
  async end(): Promise<void> {
    await this.#browser?.close().catch(() => {});
    this.child.kill('SIGTERM');
    const impatience = setTimeout(() => this.child.kill('SIGKILL'), END_MS);
    await this.#ended;
    clearTimeout(impatience);
  }
}

const debuggingPortFile = (userDataFolder: string) => join(userDataFolder, 'browser/DevToolsActivePort');

/** Where the page engine of that folder's application answers, once it does. */
export function debuggingAddress(userDataFolder: string): string | undefined {
  const file = debuggingPortFile(userDataFolder);
  const [port, path] = existsSync(file) ? readFileSync(file, 'utf8').split('\n') : [];
  return path && `http://127.0.0.1:${port}`;
}

export async function connectToMainPage(
  address: string,
  patienceMs = PATIENCE_MS,
): Promise<{ browser: Browser; page: Page }> {
  const browser = await chromium.connectOverCDP(await connectToEngine(address), { timeout: PATIENCE_MS });
  for (const context of browser.contexts()) context.setDefaultTimeout(PATIENCE_MS);
  const page = await waitUntil(
    'the main page has loaded',
    async () => {
      for (const each of browser.contexts().flatMap((context) => context.pages())) {
        const hasApi = each.evaluate(() => 'desktopApi' in globalThis).catch(() => false);
        const timeIsUp = new Promise<false>((resolve) => setTimeout(resolve, patienceMs, false));
        if (await Promise.race([hasApi, timeIsUp])) return each;
      }
      return undefined;
    },
    patienceMs,
  );
  await page.waitForLoadState();
  return { browser, page };
}

/** Runs the action and waits until each page has shown its text in such an element, however short. */
export async function expectShown(
  texts: [Page, string][],
  action: () => Promise<unknown>,
  selector = 'body',
): Promise<void> {
  const watches = await Promise.all(
    texts.map(([page, text]) =>
      page.evaluateHandle(`({
        shown: new Promise((resolve) => {
          const look = () => {
            const places = [...document.querySelectorAll(${JSON.stringify(selector)})];
            if (places.some(({ textContent }) => textContent.includes(${JSON.stringify(text)}))) resolve();
          };
          const changes = { childList: true, characterData: true, subtree: true };
          new MutationObserver(look).observe(document.body, changes);
        }),
      })`),
    ),
  );
  await action();
  await Promise.all(watches.map((watch) => watch.evaluate(({ shown }) => shown)));
}

/** Waits for the first true answer and gives it. */
export async function waitUntil<T>(
  what: string,
  check: () => Promise<T | undefined | false> | T | undefined | false,
  patienceMs = PATIENCE_MS,
): Promise<T> {
  const deadline = Date.now() + patienceMs;
  while (Date.now() < deadline) {
    const answer = await check();
    if (answer) return answer;
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  throw new Error(`Waited in vain: ${what}`);
}

/** The button that every signed-in window shows; an open dialog hides it from roles, but not from the eye. */
export const workspaceMenu = (page: Page) =>
  page.getByRole('button', { name: 'Открыть меню Nadri', includeHidden: true });

/** Clicks once more where the pointer is, when the first click has taken effect already. */
export async function finishDoubleClick({ mouse }: Page): Promise<void> {
  await mouse.down({ clickCount: 2 });
  await mouse.up({ clickCount: 2 });
}

export async function logIn(page: Page, email: string, password: string): Promise<void> {
  await page.getByLabel('Электронная почта').fill(email);
  await page.getByLabel('Пароль', { exact: true }).fill(password);
  await page.getByRole('button', { name: 'Войти в Nadri' }).click();
}

export async function signOut(page: Page): Promise<void> {
  await workspaceMenu(page).click();
  await page.getByRole('menuitem', { name: 'Выйти' }).click();
}

/** The first sign-in of an account shows its recovery set, over everything else. Returns it once it is confirmed. */
export async function keepRecoverySet(page: Page): Promise<string> {
  const recoverySet = await page.getByRole('region', { name: 'Набор восстановления' }).innerText();
  await page.getByRole('button', { name: 'Продолжить', exact: true }).click();
  await page.getByRole('button', { name: 'Да, я сохранил' }).click();
  await page.getByRole('dialog').first().waitFor({ state: 'detached' });
  return recoverySet;
}
