/*
 * Drives the application through random but repeatable actions and checks what must hold once all
 * is quiet. Computer plays everything around it: it starts the application on a MemoryPlatform,
 * acts as the main window's page and as the update client, and collects opened links and losses.
 * Each seed picks 20 steps with chance delays, then clicks a last link, quits and starts again.
 * Time is faked and chance comes from the seed's dice, so a failing seed can be replayed.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startApplication } from './application';
import type { CloseActionResponse, CloseBehavior, DesktopUpdateState } from './bridge/types';
import { MemoryPlatform, type MemoryWindow } from './testing/memory-platform';
import { createTestServices } from './testing/test-services';
import type { UpdateClient } from './updates/update-client';
import { Updates } from './updates/update-service';
import { ImageViewer } from './viewers/image-viewer';

const API_ORIGIN = 'http://127.0.0.1:3000';
const IMAGE = { id: '1', alt: '', url: `${API_ORIGIN}/attachments/1` };
let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'nadri-dice-'));
  mkdirSync(join(folder, 'bridge'));
  for (const file of ['bridge/main-window.bridge.js', 'bridge/image-viewer.bridge.js', 'tray-icon.png'])
    writeFileSync(join(folder, file), ' ');
  // From here on timers fire only when the test advances the clock.
  vi.useFakeTimers();
  for (const level of ['info', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * The test's body uses pause, which moves the clock, while the simulated parts use sleep, which
 * waits for it. Awaiting sleep in the body would hang, as nothing would move the clock.
 */
const pause = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const sleep = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

/** The same numbers for the same seed. */
const playDice = (state: number) => (sides: number) => {
  // Each roll replaces the state. Seed 1 first gives 48271, so a roll with 20 sides gives 11. Seed
  // 0 would give 0 forever; the test begins at 1.
  state = (state * 48_271) % 2_147_483_647;
  return state % sides;
};

/** Anna's computer, on which the application starts, ends and updates itself. */
class Computer {
  platform: MemoryPlatform | null = null;
  main: MemoryWindow | null = null;
  /** The main window's page, while it answers. */
  page: { isUnsaved?: boolean; isInCall?: boolean } | null = null;
  chosen: CloseBehavior = 'ask';
  /** Anna has done the last thing she wanted. */
  isContent = false;
  link = '';
  /**
   * An update is offered while this is greater than the installed version below.
   */
  newest = 1;
  version = 1;
  readonly opened: unknown[] = [];
  /**
   * Whatever went wrong on the way; it must be empty at the end.
   */
  readonly lost: string[] = [];
  /**
   * Shared by all starts of the application on this computer, so that what one run saves is there
   * for the next.
   */
  private readonly data = mkdtempSync(join(folder, 'data-'));

  constructor(private readonly roll: (sides: number) => number) {}

  readonly any = <Item>(items: readonly Item[]): Item => items[this.roll(items.length)]!;
  /**
   * Gives null when no page can make the call, so steps may be taken at any moment.
   */
  readonly call = (channel: string, ...args: unknown[]) =>
    this.page && !this.main?.isDestroyed ? this.platform?.call(this.main!, channel, ...args) : null;
  get isRunning(): boolean {
    return this.platform?.hasEnded === false;
  }
  /** A dialog covers the page meanwhile. */
  get isUpdating(): boolean {
    return !!(this.call('updater:get-state') as DesktopUpdateState | null)?.stage.startsWith('download');
  }

  async start(...argv: string[]): Promise<void> {
    // A second start hands its arguments to the running instance and is done. If a listener
    // answers false, it tries again every 50 ms until it is accepted or that instance has ended,
    // and then starts a new one.
    for (; this.isRunning; await sleep(50))
      if (!this.platform?.emit('second-instance', argv).includes(false)) return;
    const platform = new MemoryPlatform(this.data, argv);
    this.platform = platform;
    platform.app.isPackaged = true;
    const { create } = platform.windows;
    // Wrapped before the application starts, so that the windows it creates get a simulated page.
    platform.windows.create = (options) => this.withPage(create(options));
    await startApplication({
      platform,
      environment: {},
      hostFolder: folder,
      resourcesFolder: folder,
      apiOrigin: API_ORIGIN,
      createServices: (context) => ({
        ...createTestServices({ image: null, stream: null }).services,
        updates: new Updates(context, { client: this.updateClient() }),
        imageViewer: new ImageViewer(context),
      }),
    });
  }

  openLink = () => this.start(`nadri://invite/${this.link}`);

  private withPage(window: MemoryWindow): MemoryWindow {
    window.reload = async () => {
      if (window === this.main) this.page = null;
      window.emit('load-start');
      await sleep(this.any([200, 4_000]));
      if (window.isDestroyed) return;
      window.emit('load-finish');
      if (window !== this.main) return;
      // A new object for each load: code that kept the old one sees by comparison that its page is
      // gone. Setting it also lets the calls below through.
      this.page = {};
      this.call('save-session', { accessToken: 'access', refreshToken: 'refresh' });
      this.call('app-close:renderer-ready');
      // Fetches a link that came in before the page could hear of it.
      this.takeLink();
    };
    window.loadPage = async (file) => {
      if (file === 'index.html') this.main = window;
      void window.reload();
    };
    window.send = (event, payload) => void (window === this.main && this.hear(event, payload));
    window.on('closed', () => window === this.main && this.page?.isUnsaved && this.lost.push('words'));
    return window;
  }

  private async hear(event: string, payload: unknown): Promise<void> {
    const { page } = this;
    if (!page) return;
    if (event === 'invite:open') this.takeLink();
    if (event === 'app:before-quit') {
      await sleep(this.any([20, 300, 1_200]));
      // The words count as saved even if the page has since been replaced; only the page that is
      // still there reports that it is ready.
      page.isUnsaved = false;
      if (page === this.page) this.call('app:shutdown-ready', payload);
    }
    if (event === 'app-close:requested') {
      await sleep(this.any([300, 3_000]));
      if (page !== this.page) return;
      // Once Anna is content, a dialog that is still open must not hide the window or end the
      // application.
      const action = this.isContent ? 'cancel' : this.any(['quit', 'minimize_to_tray'] as const);
      const remember = this.roll(2) === 1;
      const answer = this.call('app-close:respond', { action, remember }) as CloseActionResponse | null;
      // Only a remembered answer that the application accepted changes what the test expects.
      if (answer?.ok && remember && action !== 'cancel') this.chosen = action;
    }
  }

  private takeLink(): void {
    const link = this.call('invite:consume');
    if (link) this.opened.push(link);
  }

  private updateClient(): UpdateClient {
    let downloaded = 0;
    const offer = () => ({ version: `2.0.${this.newest}` });
    return {
      cleanUp() {},
      checkForUpdates: async () => (this.newest > this.version ? offer() : null),
      downloadUpdate: async () => {
        await sleep(this.any([3_000, 60_000]));
        // Read after the wait, so a version that came out during the download is the one
        // downloaded.
        downloaded = this.newest;
        return offer();
      },
      prepareInstall: () => sleep(this.any([100, 8_000])),
      finish: async ({ restart }: { restart: boolean }) => {
        // Zero means that nothing was downloaded, and the version stays.
        this.version = downloaded || this.version;
        if (!restart) return;
        if (this.page?.isInCall) this.lost.push('call');
        // A link on which she clicked just then needs another click.
        setTimeout(() => (this.opened.includes(this.link) ? this.start() : this.openLink()), 100);
      },
    } as unknown as UpdateClient;
  }
}

/**
 * Once all is quiet: A click on the icon or on a link has brought the window, and the link was opened once. What was
 * told to quit has ended. No written word was lost, and no call cut off by an update. No picture stays on the screen
 * without the window. What was chosen last still counts after a restart.
 */
test('whatever happens, the application comes when called, goes when told, and loses nothing', async () => {
  for (let seed = 1; seed <= 100; seed++) {
    const roll = playDice(seed);
    const anna = new Computer(roll);
    const { any, call } = anna;
    const steps: Record<string, () => unknown> = {
      start: () => anna.start(),
      startAtLogin: () => anna.isRunning || anna.start('--autostart'),
      clickLink() {
        anna.link = `invitation-to-group-${roll(1_000_000)}`;
        void anna.openLink();
      },
      close: () => anna.main?.isVisible && anna.main.clickClose(),
      clickTray: () => anna.platform?.trayMenu?.onClick(),
      quitInTray: () => anna.platform?.trayMenu?.onMenu('quit'),
      endSession: () => anna.platform?.app.quit(),
      choose() {
        const behavior = any(['ask', 'quit', 'minimize_to_tray'] as const);
        if (call('app-settings:set-close-behavior', behavior)) anna.chosen = behavior;
      },
      write() {
        const { page } = anna;
        if (!page || anna.isUpdating) return;
        page.isUnsaved = true;
        // Leaves 300 ms in which a quit has to wait for the page, or the words are lost.
        void sleep(300).then(() => (page.isUnsaved = false));
      },
      lookAtImage: () => anna.main?.isVisible && call('image-viewer:open', { images: [IMAGE] }),
      acceptCall() {
        if (!anna.page) return;
        anna.page.isInCall = true;
        call('updater:postpone');
      },
      update() {
        anna.newest++;
        call('updater:check');
        // A call accepted within this second keeps the download from starting.
        void sleep(1_000).then(() => anna.page?.isInCall || call('updater:download'));
      },
      /** The system ends its process after a while. */
      hang() {
        const { main, page } = anna;
        // The page stops answering at once, but its window stays until the crash is reported 15
        // seconds later.
        anna.page = null;
        if (page) void sleep(15_000).then(() => main?.isDestroyed || main?.emit('crashed'));
      },
      // Moves the date by eight hours without firing the timers in between, as when a computer
      // wakes up.
      sleep: () => vi.setSystemTime(Date.now() + 8 * 3_600_000),
    };
    const done: string[] = [];
    for (let count = 0; count < 20; count++) {
      // 'close' is in the list twice and so comes up twice as often as any other step.
      const [name, times, ms] = [any([...Object.keys(steps), 'close']), any([1, 2]), any([0, 700, 20_000])];
      done.push(`${name} ${times} ${ms}`);
      // Half of the steps begin with unsaved words, so that they meet every kind of action.
      if (roll(2) === 0) steps['write']?.();
      for (let time = 0; time < times; time++) {
        // Not awaited, because a step may wait for the clock that only the pause below moves.
        void steps[name]?.();
        await pause(100);
      }
      await pause(ms);
      const shown = anna.platform?.windows.all().filter(({ isVisible }) => isVisible) ?? [];
      // Checked only after the long pause, when windows have had time to settle. A visible window
      // without the main one is a picture left behind.
      if (ms === 20_000 && shown.length > 0 && !anna.main?.isVisible) anna.lost.push('main window');
    }
    anna.isContent = true;
    steps['clickLink']?.();
    // Longer than the slowest download of 60 seconds and the slowest preparation of 8 together.
    await pause(120_000);
    // Read before quitting, which would change them. The list of losses is the same array, though,
    // so losses during the quit and restart still count.
    const { opened, isUpdating, lost } = anna;
    const isVisible = anna.main?.isVisible;
    const timesOpened = opened.filter((link) => link === anna.link).length;
    steps['quitInTray']?.();
    await pause(5_000);
    const { isRunning } = anna;
    void anna.start();
    await pause(5_000);
    // Asked of the restarted application, so the answer has to come from what was saved. The
    // slowest page load takes 4 of the 5 seconds.
    const chosen = call('app-settings:get-close-behavior');
    const found = { isVisible, timesOpened, isUpdating, lost, isRunning, chosen };
    // The message names the seed and the steps, which is enough to replay a failure.
    expect(found, `seed ${seed}: ${done.join(', ')}`).toEqual({
      ...{ isVisible: true, timesOpened: 1, isUpdating: false, lost: [], isRunning: false },
      chosen: anna.chosen,
    });
  }
});
