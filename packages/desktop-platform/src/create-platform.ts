/*
 * Builds the desktop platform from its setup and ties system services, messages, windows, capture
 * and lifecycle together; page server and browser engine join them only when start is called. The
 * returned object is a set of thin closures over the variables of createDesktopPlatform. Session
 * headers and telemetry go through running(), which throws while there is no engine. The user data
 * folder can change only until the single instance is asked for, and start puts the browser
 * profile inside it.
 */
import { randomBytes } from 'node:crypto';
import { join, resolve } from 'node:path';
import { MessageRouter } from './bridge/message-router';
import { PageServer } from './bridge/page-server';
import { CaptureRequests } from './capture-requests';
import { BrowserProcess } from './engine/browser-process';
import { lacksRoom } from './engine/disk-room';
import { handOverDownloads } from './engine/downloads';
import { findBrowser } from './engine/find-browser';
import { allowPages } from './engine/permissions';
import { RequestRules } from './engine/request-rules';
import { readGpuInfo, readProcesses } from './engine/telemetry';
import { AppLifecycle } from './lifecycle';
import type { DesktopPlatform, EngineOptions, PlatformApp } from './platform';
import { createSystemServices } from './system';
import type { HeadlessControl } from './system/system-services';
import { MessageBoxes } from './windows/message-box';
import { WindowManager } from './windows/window-manager';

/** Well within the time for which the engine bears a full disk. */
const ROOM_CHECK_MS = 60_000;

/**
 * Ends in the equals sign, so cutting its length off leaves the bare path:
 * "--user-data-dir=/tmp/a" gives "/tmp/a".
 */
const USER_DATA_SWITCH = '--user-data-dir=';

export interface PlatformSetup {
  appName: string;
  /** Unless the command line names another. */
  userDataPath: string;
  resourcesPath: string;
  isPackaged: boolean;
  /** What starts the application; this process's program when absent. */
  executablePath?: string;
  argv?: readonly string[];
  /** No window on the screen, and a system half in memory that `control` plays. */
  headless?: boolean;
  /** The user's choice of Chromium, Chrome or Edge; otherwise one is searched for. */
  browserPath?: string | undefined;
  /** See `SystemOptions`. */
  devSecretKeyFile?: string | undefined;
  /** For tests only: opens the engine to other programs of this computer. 0 chooses a free port. */
  remoteDebuggingPort?: number | undefined;
  /** For tests only: a camera, microphone and screen made by the engine. */
  fakeMedia?: boolean | undefined;
  /** For tests only: what ends the process. */
  exit?: (code: number) => void;
}

export interface CreatedPlatform extends DesktopPlatform {
  /** Plays the user and the system; null unless headless. */
  readonly control: HeadlessControl | null;
}

export function createDesktopPlatform(setup: PlatformSetup): CreatedPlatform {
  const headless = setup.headless ?? false;
  const argv = setup.argv ?? process.argv;
  // The first such switch wins over the setup, and a relative path counts from the working
  // directory. An empty value falls back to the setup.
  const chosenFolder = argv.find((item) => item.startsWith(USER_DATA_SWITCH))?.slice(USER_DATA_SWITCH.length);
  let userDataPath = chosenFolder ? resolve(chosenFolder) : setup.userDataPath;
  let lockRequested = false;
  let isReady = false;
  let name = setup.appName;
  let engine: { browser: BrowserProcess; server: PageServer; rules: RequestRules } | null = null;

  const system = createSystemServices({
    headless,
    appName: setup.appName,
    // A function, since app.userDataPath may still change after this.
    userDataPath: () => userDataPath,
    ...(setup.devSecretKeyFile ? { devSecretKeyFile: setup.devSecretKeyFile } : {}),
  });
  const messages = new MessageRouter();
  // The callback names lifecycle, which is declared further down, so it must not run before this
  // function has got that far.
  const windows: WindowManager = new WindowManager(messages, headless, () => lifecycle.allWindowsClosed());
  const messageBoxes = new MessageBoxes(windows, messages);
  // These 32 hex digits go to the capture requests and, at start, to the engine's flag. Both must
  // get the same text, since the engine picks the window to capture by this title.
  const captureTitle = randomBytes(16).toString('hex');
  const captures = new CaptureRequests(
    system.capture,
    messages,
    captureTitle,
    !headless || setup.fakeMedia === true,
  );
  const lifecycle = new AppLifecycle({
    closeWindows: () => windows.closeAll(),
    // Must work without a started engine too, hence the optional calls. The server closes only
    // after the browser has ended, so pages keep their host until then.
    closeEngine: async () => {
      windows.detach();
      await engine?.browser.close();
      engine?.server.close();
      await system.close();
    },
    exit: setup.exit ?? ((code) => process.exit(code)),
  });

  const running = () => {
    if (!engine) throw new Error('The platform has not started yet.');
    return engine;
  };

  async function start(options: EngineOptions): Promise<void> {
    const server = new PageServer(options, (window) => windows.backgroundOf(window));
    // Listens first, because the port goes into the engine's command line.
    const pagePort = await server.listen();
    const profileFolder = join(userDataPath, 'browser');
    try {
      const browser = await BrowserProcess.start({
        program: findBrowser({ setting: setup.browserPath, path: process.env.PATH }),
        profileFolder,
        headless,
        pagePort,
        captureTitle,
        remoteDebuggingPort: setup.remoteDebuggingPort,
        fakeMedia: setup.fakeMedia,
        windowClass: name,
      });
      const rules = new RequestRules(browser.devTools, (frameId, url) =>
        windows.onPageRequested(frameId, url),
      );
      // Set before the remaining steps, so that a failure in one of them finds the browser to
      // close. From here on running() works, though isReady is still false.
      engine = { browser, server, rules };
      const roomCheck = setInterval(() => {
        // A failed clearing is dropped; the next check a minute later can try again.
        if (lacksRoom(profileFolder)) windows.clearHttpCache().catch(() => {});
      }, ROOM_CHECK_MS);
      // Covers an end that closeEngine asked for as well as a crash. The timer has to go, or it
      // could keep this process alive. While start is still under way, the lifecycle hears nothing
      // of the end.
      void browser.exited.then(() => {
        clearInterval(roomCheck);
        if (isReady) lifecycle.engineEnded();
      });
      await rules.apply();
      await windows.attach(browser, server);
      await allowPages(browser.devTools);
      await handOverDownloads(browser.devTools, join(userDataPath, 'downloads'), options.saveDownload);
      isReady = true;
    } catch (error) {
      // Closing the browser also sets off the handler above, which stops the timer. If the browser
      // itself failed to start, engine is still null and only the server needs closing.
      await engine?.browser.close();
      engine = null;
      server.close();
      throw error;
    }
  }

  const app: PlatformApp = {
    os: process.platform,
    isPackaged: setup.isPackaged,
    resourcesPath: setup.resourcesPath,
    executablePath: setup.executablePath ?? process.execPath,
    argv,
    loginItem: null,
    get name() {
      return name;
    },
    // Reaches the engine as window class only if set before start; the system services keep the
    // name from the setup.
    set name(value) {
      name = value;
    },
    get userDataPath() {
      return userDataPath;
    },
    set userDataPath(value) {
      if (lockRequested) throw new Error('The user data folder is in use already.');
      userDataPath = value;
    },
    get isReady() {
      return isReady;
    },
    // Takes the name without dashes and matches it whole: "dev" finds "--dev" and "--dev=1", but
    // not "--devtools".
    hasSwitch: (wanted) => argv.some((item) => item === `--${wanted}` || item.startsWith(`--${wanted}=`)),
    requestSingleInstance() {
      // Set before the answer is known and not taken back, so the folder stays fixed even if the
      // request is refused.
      lockRequested = true;
      return system.singleInstance.request(argv, process.cwd());
    },
    onSecondInstance: (listener) => system.singleInstance.onSecondInstance(listener),
    start,
    quit: () => lifecycle.quit(),
    onBeforeQuit: (listener) => lifecycle.events.on('before-quit', listener),
    onWillQuit: (listener) => lifecycle.events.on('will-quit', listener),
    onAllWindowsClosed: (listener) => lifecycle.events.on('all-windows-closed', listener),
    onSuspend: (listener) => system.onSuspend(listener),
    registerUrlScheme: (scheme, command) => system.registerUrlScheme(scheme, command),
    // Only macOS sends these two.
    onOpenUrl: () => () => {},
    onActivate: () => () => {},
  };

  return {
    app,
    windows,
    messages,
    session: {
      // Asks running() at each call, as no engine exists yet when this object is built.
      setRequestHeaders: (urlPrefix, headers) => running().rules.setHeaders(urlPrefix, headers),
      clearHttpCache: async () => {
        await windows.clearHttpCache();
      },
    },
    capture: {
      listSources: (options) => system.capture.listSources(options),
      setRequestHandler: (handler) => captures.setHandler(handler),
    },
    secretStore: system.secretStore,
    tray: system.tray,
    notifications: system.notifications,
    dialogs: {
      save: ({ parent: _, ...options }) => system.showSaveDialog(options),
      message: (options) => messageBoxes.show(options),
    },
    clipboard: {
      // A page with the keyboard does it without another program's help.
      writeText: async (text) => {
        // With a screen, the system is the second choice, used when windows answers false.
        // Headless goes straight to the system half in memory.
        if (headless || !(await windows.writeClipboard(text))) await system.writeClipboard(text);
      },
    },
    input: system.input,
    telemetry: {
      processes: () => readProcesses(running().browser.devTools),
      gpuInfo: () => readGpuInfo(running().browser.devTools),
    },
    openExternal: (url) => system.openExternal(url),
    control: system.control,
  };
}
