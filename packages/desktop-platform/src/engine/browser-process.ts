import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readFileSync, readlinkSync, rmSync, symlinkSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { hostname } from 'node:os';
import { dirname, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { PAGE_HOST } from '../bridge/page-server';
import { DevTools } from './devtools';
import { deleteCaches, lacksRoom } from './disk-room';
import { setApplicationPreferences } from './profile-preferences';

/** Hosts that the engine would call on its own account. */
const SILENCED_HOSTS = ['accounts.google.com', 'update.googleapis.com', 'clients2.google.com'];

/** Without it every window has a bar about our flags, a wish that each opening call has to repeat. */
const QUIET_WINDOWS = '--test-type';

/** How long an engine may take to end: killed sooner, it loses what pages have stored in the last seconds. */
const END_MS = 20_000;

/** How long a call of the program may wait for the running engine: after 20 seconds it would kill it as hung. */
const CALL_MS = 18_000;

export interface BrowserOptions {
  program: string;
  profileFolder: string;
  headless: boolean;
  /** Loopback port of the page server. */
  pagePort: number;
  /** A window whose title is this text is the one a page may capture. */
  captureTitle: string;
  /** Tests only: a second way in, for Playwright. 0 chooses a free port, told in DevToolsActivePort. */
  remoteDebuggingPort?: number | undefined;
  /** Tests only: a camera, microphone and screen made by the engine. */
  fakeMedia?: boolean | undefined;
  /** Class of the windows, by which the desktop groups them. */
  windowClass: string;
}

function isRoot(): boolean {
  return process.getuid?.() === 0;
}

function commandLine(options: BrowserOptions): string[] {
  const silenced = SILENCED_HOSTS.map((host) => `MAP ${host} ~NOTFOUND`);
  const enabled = ['PlatformH264CbpEncoding'];
  // The suggestions of an address bar, which our windows don't have, would take a page process of their own.
  const disabled = [
    'Translate',
    'MediaRouter',
    'GlobalMediaControls',
    'WebUIOmniboxPopup',
    'WebUIOmniboxAimPopup',
  ];
  const flags = [
    '--remote-debugging-pipe',
    `--user-data-dir=${options.profileFolder}`,
    '--no-startup-window',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--disable-extensions',
    '--disable-default-apps',
    '--disable-domain-reliability',
    '--disable-client-side-phishing-detection',
    '--disable-breakpad',
    '--disable-crash-reporter',
    '--no-pings',
    '--metrics-recording-only',
    '--password-store=basic',
    '--hide-crash-restore-bubble',
    '--disable-search-engine-choice-screen',
    '--disable-background-timer-throttling',
    '--disable-renderer-backgrounding',
    '--disable-backgrounding-occluded-windows',
    '--autoplay-policy=no-user-gesture-required',
    '--disable-http2',
    `--host-resolver-rules=${[`MAP ${PAGE_HOST}:80 127.0.0.1:${options.pagePort}`, ...silenced].join(',')}`,
    `--class=${options.windowClass}`,
    QUIET_WINDOWS,
    // Writes what pages store to the disk after a second; otherwise that may take a minute.
    '--enable-aggressive-domstorage-flushing',
    '--auto-select-screen-capture-source',
    `--auto-select-window-capture-source-by-title=${options.captureTitle}`,
  ];
  if (options.headless) {
    // Without a screen nobody sees motion, and drawing it takes a core.
    flags.push('--headless=new', '--force-prefers-reduced-motion');
    // Three processes less to start, and tests start hundreds of engines.
    flags.push('--in-process-gpu');
    enabled.push('NetworkServiceInProcess2');
    disabled.push('AudioServiceOutOfProcess');
  } else if (process.platform === 'linux') {
    flags.push('--ozone-platform=x11');
  }
  // Each of these two once: the engine reads only the last one of a name.
  flags.push(`--enable-features=${enabled.join(',')}`, `--disable-features=${disabled.join(',')}`);
  if (isRoot()) flags.push('--no-sandbox');
  if (options.remoteDebuggingPort !== undefined) {
    flags.push(`--remote-debugging-port=${options.remoteDebuggingPort}`);
  }
  if (options.fakeMedia) flags.push('--use-fake-device-for-media-stream');
  if (options.fakeMedia && options.headless) flags.push('--use-fake-ui-for-media-stream');
  return flags;
}

/** Whether the process is an engine on this profile; its number may have gone to another program since. */
function runsOn(folder: string, pid: number): boolean {
  try {
    if (process.platform !== 'linux') return process.kill(pid, 0);
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(folder);
  } catch {
    return false;
  }
}

/**
 * Our own lock guards the user data folder, so the profile's lock can only belong to an engine that is still ending
 * after its host was killed, or to one that no longer exists. The engine itself refuses locks of another host name.
 */
async function releaseProfile(folder: string): Promise<void> {
  const lock = join(folder, 'SingletonLock');
  const deadline = Date.now() + END_MS;
  while (Date.now() < deadline) {
    let owner: string;
    try {
      owner = readlinkSync(lock);
    } catch {
      return;
    }
    const split = owner.lastIndexOf('-');
    if (owner.slice(0, split) !== hostname() || !runsOn(folder, Number(owner.slice(split + 1)))) break;
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie']) {
    rmSync(join(folder, name), { force: true });
  }
}

/**
 * Calls of the program find the running engine by a socket in the system's folder for temporary files, and trust it
 * only with a cookie beside it. Many systems delete the cookie after ten days; a call would then start a second engine
 * on the same profile.
 */
function restoreCookie(profileFolder: string): void {
  if (process.platform === 'win32') return;
  const socket = readlinkSync(join(profileFolder, 'SingletonSocket'));
  const cookie = readlinkSync(join(profileFolder, 'SingletonCookie'));
  try {
    symlinkSync(cookie, join(dirname(socket), 'SingletonCookie'));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  }
}

/** The running page engine. It ends by itself when this process does, since its control pipe breaks. */
export class BrowserProcess {
  readonly exited: Promise<void>;

  private constructor(
    private readonly options: BrowserOptions,
    private readonly child: ChildProcess,
    readonly devTools: DevTools,
  ) {
    this.exited = new Promise((resolve) => {
      child.once('exit', () => resolve());
      child.once('error', () => resolve());
    });
  }

  static async start(options: BrowserOptions): Promise<BrowserProcess> {
    mkdirSync(options.profileFolder, { recursive: true, mode: 0o700 });
    await releaseProfile(options.profileFolder);
    if (lacksRoom(options.profileFolder)) deleteCaches(options.profileFolder);
    setApplicationPreferences(options.profileFolder);
    const child = spawn(options.program, commandLine(options), {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    });
    let complaint = '';
    child.stderr?.on('data', (text: Buffer) => {
      complaint = (complaint + text).slice(-2000);
    });
    const devTools = new DevTools(child.stdio[3] as Writable, child.stdio[4] as Readable);
    const browser = new BrowserProcess(options, child, devTools);
    try {
      await Promise.race([
        devTools.send('Browser.getVersion'),
        browser.exited.then(() => Promise.reject(new Error('ended at once'))),
      ]);
    } catch {
      throw new Error(`The page engine did not start (${options.program}): ${complaint.trim()}`);
    }
    return browser;
  }

  /** Opens an application window on the screen: a second call of the program hands over to the running one. */
  async openWindow(url: string): Promise<void> {
    const { program, profileFolder } = this.options;
    const flags = [`--user-data-dir=${profileFolder}`, `--app=${url}`, QUIET_WINDOWS];
    if (isRoot()) flags.push('--no-sandbox');
    restoreCookie(profileFolder);
    const call = spawn(program, flags, { stdio: 'ignore', timeout: CALL_MS, killSignal: 'SIGKILL' });
    const [code] = await once(call, 'exit');
    // Each call leaves 4 MB of measurements, which only the next start of the engine would delete.
    rm(join(profileFolder, 'DeferredBrowserMetrics'), { recursive: true, force: true }).catch(() => {});
    if (code !== 0) throw new Error(`The page engine opened no window (code ${code}).`);
  }

  async close(): Promise<void> {
    this.devTools.send('Browser.close').catch(() => {});
    const force = setTimeout(() => this.child.kill('SIGKILL'), END_MS);
    await this.exited;
    clearTimeout(force);
  }
}
