/*
 * Wires the desktop application together and brings it up in a fixed order. First come the user
 * data folder and the instance lock, then the objects, which refer to each other through
 * callbacks, then the platform's start, the keyring, the session, the tray and at last the window.
 * Three things steer what may happen meanwhile: the quit's reason, windowsMayOpen and
 * startsHidden. Window and platform events go to the quit, the close requests, the links or the
 * services, while the pages reach the same objects through the registered channels.
 */
import { readFileSync } from 'node:fs';
import { isAbsolute, join, resolve } from 'node:path';
import type { DesktopPlatform } from '@nadri/desktop-platform/platform';
import { PAGE_SECURITY_POLICY } from '@nadri/shared/page-policy';
import { CloseRequestController, TRAY_UNAVAILABLE_MESSAGE } from './app-lifecycle';
import { ApplicationQuit } from './application-quit';
import { askForKeyring, awaitKeyring } from './auth/await-keyring';
import { SessionStorage } from './auth/session-storage';
import { StoredSessionKeeper } from './auth/stored-session';
import { createChannelHandlers, currentStates } from './channel-handlers';
import { registerChannels } from './channel-registration';
import { showFallbackCloseDialog } from './close-dialog';
import { DeepLinks } from './deep-links';
import { DesktopSettingsStore } from './desktop-settings';
import type { HostContext, HostServices } from './host-services';
import { LINK_SCHEME } from './invite-link';
import { isAutostartLaunch, LaunchAtLoginController } from './launch-at-login';
import { MainWindow } from './main-window';
import { detectRnnoisePilotBuild, PILOT_APPLICATION_NAME } from './pilot-build';
import { registerSingleInstance } from './single-instance';
import { TrayController } from './tray-controller';

/**
 * Comes on top of the checks at startup and when the window is shown or focused: 4 × 60 × 60 ×
 * 1000 = 14,400,000 ms.
 */
const PERIODIC_UPDATE_CHECK_MS = 4 * 60 * 60 * 1000;

export interface ApplicationOptions {
  platform: DesktopPlatform;
  environment: Record<string, string | undefined>;
  /** Where the host's entry, the pages and the bridge scripts lie. */
  hostFolder: string;
  /** Sounds and icons. */
  resourcesFolder: string;
  /**
   * Without a slash at the end, since "/attachments/" is appended to it.
   */
  apiOrigin: string;
  /** Opens them with the main window. */
  developerTools?: boolean;
  /** Runs in the main page before everything else; tests prepare the page with it. */
  pageScript?: string;
  /**
   * Called once, before the platform starts. No window exists and no session is loaded at that
   * time, so services should call the context's functions when they need a value and not keep an
   * early result.
   */
  createServices: (context: HostContext) => HostServices;
}

export interface Application {
  /** To be called when the system asks the process to end, before the platform quits. */
  handleTermination(): void;
}

/** Starts the application. Ends early, having touched nothing, when it runs already. */
export async function startApplication(options: ApplicationOptions): Promise<Application | null> {
  const { platform, environment, hostFolder, resourcesFolder, apiOrigin } = options;
  const { app } = platform;

  // Before the lock: each user data folder has an application of its own.
  const userData = environment['NADRI_DESKTOP_USER_DATA_DIR'];
  // The command line wins over the variable. A relative path is refused, as it would depend on the
  // folder the application was started from.
  if (userData && !app.hasSwitch('user-data-dir')) {
    if (!isAbsolute(userData)) throw new Error('NADRI_DESKTOP_USER_DATA_DIR must be absolute.');
    app.userDataPath = userData;
  }
  const isPilotBuild = detectRnnoisePilotBuild(app.isPackaged, environment, join(hostFolder, '..'));
  if (isPilotBuild) app.name = PILOT_APPLICATION_NAME;

  // Stays false until the updates are set up, so a second launch during the start asks for no
  // check.
  let updateChecksEnabled = false;
  /** Everything a window needs is there. */
  let windowsMayOpen = false;
  // Can only turn from true to false, and is read when the first window is created. With
  // "--autostart" here and a plain second launch during the start, the window opens visibly.
  let startsHidden = isBackgroundLaunch(app.argv);
  // The callbacks name constants declared further down and would throw if they ran before those
  // are set. Nothing is awaited between the lock's answer and app.start, so keep it that way when
  // adding steps.
  const isPrimary = await registerSingleInstance(
    app,
    () => mainWindow.current,
    (argv) => {
      // After an update the application starts anyway, and must be the first to do so.
      if (quit.reason && quit.reason !== 'update') return false;
      startsHidden &&= isBackgroundLaunch(argv);
      links.openFrom(argv);
      if (updateChecksEnabled && !isAutostartLaunch(argv)) void services.updates.check('foreground');
      return true;
    },
    isBackgroundLaunch,
  );
  if (!isPrimary) return null;

  const session = new StoredSessionKeeper(
    new SessionStorage(join(app.userDataPath, 'session.bin'), platform.secretStore),
    platform.secretStore,
    () => askForKeyring(platform, mainWindow.current),
  );
  const settings = new DesktopSettingsStore(join(app.userDataPath, 'desktop-settings.json'), (error) =>
    console.error('[Desktop] Failed to persist settings', error),
  );

  const quit = new ApplicationQuit({
    isPackaged: app.isPackaged,
    quit: () => app.quit(),
    // False releases the quit at once, so without a loaded page nobody waits for the 1.5 s to
    // pass.
    askPageToShutDown: (requestId) => {
      if (!mainWindow.isPageLoaded) return false;
      mainWindow.send('app:before-quit', requestId);
      return true;
    },
    showRecoveryGuard: () => {
      mainWindow.show();
      mainWindow.send('app-close:requested');
    },
    onRecoveryScreenClosed: () => services.updates.recoveryScreenClosed(),
    closeViewers: () => {
      services.imageViewer.close({ restoreFocus: false });
      services.streamViewers.closeAll();
    },
    // The window may have closed during the announced shutdown, when mayOpenWindow forbade a new
    // one. The reason is already cleared when this runs.
    onShutdownCalledOff: () => {
      if (!mainWindow.current) mainWindow.create();
    },
  });

  // Serves both the reopening of a vanished window and the delivery of links, so neither happens
  // during the start or a quit.
  const mayOpenWindow = () => windowsMayOpen && !quit.reason;

  // The order matters: the globals have to stand before the bridge code that follows them.
  // JSON.stringify makes each value a valid literal, so the system "linux" gives const
  // hostPlatform = "linux". The file is read at once, and a failed read throws.
  const bridgeScript: HostContext['bridgeScript'] = (window) =>
    [
      options.pageScript ?? '',
      `globalThis.__NADRI_API_ORIGIN__ = ${JSON.stringify(apiOrigin)};`,
      `const hostPlatform = ${JSON.stringify(app.os)};`,
      readFileSync(join(hostFolder, 'bridge', `${window}.bridge.js`), 'utf8'),
    ].join('\n');

  const mainWindow = new MainWindow({
    platform,
    bridgeScript: bridgeScript('main-window'),
    iconPath: join(resourcesFolder, 'app-icon.ico'),
    developerTools: options.developerTools ?? false,
    // The recovery kit comes first and holds the window unless a quit has a reason. While the page
    // does its last work the window has to stay, and the quit follows without another click. In
    // the remaining cases the controller decides.
    onCloseRequested: (event) => {
      if (quit.recoveryScreenActive && !quit.reason) {
        event.preventDefault();
        mainWindow.send('app-close:requested');
        return;
      }
      if (quit.isPageFinishing) event.preventDefault();
      else closeRequests.handleCloseRequest(event);
    },
    // Ends what depended on the page. Were the recovery screen left active, every quit but a
    // system shutdown would be handed to a page that no longer exists.
    onPageGone: () => {
      closeRequests.dropPageDialog();
      services.globalInput.cancelCapture();
      services.streamViewers.endAll();
      quit.setRecoveryScreen(false);
    },
    onClosed: () => services.imageViewer.close({ restoreFocus: false }),
    // Only an announcement: the reason lapses after 30 s unless onSessionEnd confirms it.
    onQuerySessionEnd: () => {
      services.globalInput.reset();
      quit.announceSystemShutdown();
    },
    onSessionEnd: () => {
      services.globalInput.reset();
      quit.confirmSystemShutdown();
    },
    mayReopen: mayOpenWindow,
  });

  const links = new DeepLinks(
    {
      mainWindow,
      isReady: mayOpenWindow,
      closeImageViewer: () => services.imageViewer.close({ restoreFocus: false }),
    },
    app.argv,
  );

  const context: HostContext = {
    platform,
    apiOrigin,
    isPilotBuild,
    // Null until the session is loaded, and again after sign-out.
    accessToken: () => session.current?.accessToken ?? null,
    mainWindow: () => mainWindow.current,
    showMainWindow: () => mainWindow.show(),
    sendToMain: (event, ...payload) => mainWindow.send(event, ...payload),
    beginUpdateQuit: () => quit.beginUpdate(),
    quitReason: () => quit.reason,
    bridgeScript,
  };
  const services = options.createServices(context);

  // Both the settings channel and the close dialog store through here, so the page hears of a
  // change from either side.
  const setCloseBehavior = (value: unknown) => {
    const behavior = settings.setCloseBehavior(value);
    mainWindow.send('app-settings:close-behavior-changed', behavior);
    return behavior;
  };
  const tray = new TrayController({
    tray: platform.tray,
    iconPath: join(resourcesFolder, 'tray-icon.png'),
    openMainWindow: () => mainWindow.show(),
    quitApplication: () => quit.request('tray'),
    // Many desktops have no tray, so its absence takes one line.
    logCreationError: (error) =>
      console.error('[Desktop] Failed to create tray', error instanceof Error ? error.message : error),
  });
  const launchAtLogin = new LaunchAtLoginController({
    application: app,
    executablePath: app.executablePath,
    isShuttingDown: () => quit.reason !== null,
    platform: app.os,
    settings,
  });
  const closeRequests = new CloseRequestController({
    getBehavior: () => settings.get().closeBehavior,
    setBehavior: setCloseBehavior,
    getQuitReason: () => quit.reason,
    hasTray: () => tray.isAvailable(),
    // False makes the controller fall back on the native box, as the page can't show its dialog
    // yet.
    showCloseDialog: () => {
      if (!mainWindow.isCloseDialogReady) return false;
      mainWindow.send('app-close:requested');
      return true;
    },
    showFallbackCloseDialog: () => showFallbackCloseDialog(platform.dialogs, mainWindow.current),
    showTrayUnavailableError: () => {
      const parent = mainWindow.current;
      // Without a window there is nothing to attach the message to, so none is shown.
      if (!parent) return;
      mainWindow.show();
      platform.dialogs
        .message({
          title: 'Системный трей недоступен',
          message: TRAY_UNAVAILABLE_MESSAGE,
          buttons: ['OK'],
          defaultId: 0,
          cancelId: 0,
          parent,
        })
        .catch((error) => console.error('[Desktop] Failed to show a message', error));
    },
    hideMainWindow: () => {
      // Otherwise the next key pressed in another program would become the hotkey.
      services.globalInput.cancelCapture();
      mainWindow.current?.hide();
    },
    announceHidden: () => mainWindow.send('app-close:hidden'),
    closeAuxiliaryViewer: () => services.imageViewer.close({ restoreFocus: false }),
    requestQuit: (reason) => quit.request(reason),
  });

  const shell = {
    context,
    services,
    mainWindow,
    quit,
    session,
    links,
    settings,
    closeRequests,
    launchAtLogin,
    setCloseBehavior,
  };
  registerChannels(
    platform.messages,
    {
      // Goes by identity with the windows of this moment: one that has been replaced or destroyed
      // loses its access, even if it was made with the same options.
      isWindow: (kind, window) => {
        if (window.isDestroyed) return false;
        if (kind === 'main') return window === mainWindow.current;
        if (kind === 'image-viewer') return window === services.imageViewer.window;
        return services.streamViewers.owns(window);
      },
      hasSession: () => session.current !== null,
    },
    createChannelHandlers(shell),
    currentStates(shell),
  );

  let updateTimer: NodeJS.Timeout | undefined;
  // These handlers are set before app.start, so events that come during the start find them.
  app.onOpenUrl((url) => links.openUrl(url));
  app.onActivate(() => {
    // Does nothing during the start, which creates the first window itself.
    if (!mainWindow.show() && windowsMayOpen) mainWindow.create();
  });
  app.onAllWindowsClosed(() => {
    // Without a reason the application lives on without windows, for example while a vanished one
    // is reopened.
    if (quit.reason && app.os !== 'darwin') app.quit();
  });
  app.onBeforeQuit((event) => {
    services.globalInput.reset();
    quit.handleBeforeQuit(event);
  });
  // Runs once the quit can't be held up any more. Before the updates are set up there is no timer
  // yet, and clearInterval accepts undefined. Closing the quit releases handshakes that still wait
  // and stops the shutdown timer.
  app.onWillQuit(() => {
    clearInterval(updateTimer);
    services.globalInput.stop();
    quit.close();
    tray.destroy();
  });

  await app.start({
    pagesFolder: hostFolder,
    folders: { sounds: join(resourcesFolder, 'sounds') },
    contentSecurityPolicy: PAGE_SECURITY_POLICY,
    saveDownload: (download) => services.attachments.saveDownload(download),
  });

  // The programs that this asks may take their time, and the window need not wait for them.
  void registerLinkScheme(platform);
  // Has to come before the session is loaded, and both before the window opens, or the page could
  // ask for a session that is still locked away.
  await awaitKeyring(platform, () => session.isLocked);
  session.load();
  services.updates.setUpPostUpdateSummary();
  platform.capture.setRequestHandler((request) => services.screenSources.answer(request));
  updateChecksEnabled = services.updates.setUp();
  launchAtLogin.get();
  // The function reads the token when it is called, so a sign-in or sign-out counts from the next
  // request on. Without a session it adds no header.
  await platform.session.setRequestHeaders(`${apiOrigin}/attachments/`, () => {
    const token = context.accessToken();
    return token ? { Authorization: `Bearer ${token}` } : ({} as Record<string, string>);
  });
  await tray.create();
  const application = { handleTermination: () => quit.handleTermination() };
  // A quit may have begun while the start was waiting. No window opens then, but the caller still
  // gets its handle for a termination.
  if (quit.reason) return application;
  windowsMayOpen = true;
  const firstWindow = mainWindow.create(!startsHidden);
  app.onSuspend(() => services.globalInput.reset());
  void services.globalInput.start();

  // The startup check runs even for a hidden window; showing or focusing it later brings a
  // "foreground" check.
  if (updateChecksEnabled) {
    const check = () => void services.updates.check('foreground');
    firstWindow.on('show', check);
    firstWindow.on('focus', check);
    void services.updates.check('startup');
    updateTimer = setInterval(() => void services.updates.check('periodic'), PERIODIC_UPDATE_CHECK_MS);
  }
  return application;
}

const isBackgroundLaunch = (argv: readonly string[]) => isAutostartLaunch(argv) && !DeepLinks.areIn(argv);

/** "nadri:" links start this application, or reach it where it runs. */
async function registerLinkScheme({ app }: DesktopPlatform): Promise<void> {
  // An unpackaged application is started as a runtime plus a script, so the system has to be given
  // both. The path is made absolute because a link may start it from another folder.
  const script = app.argv[1];
  if (!app.isPackaged && !script) return;
  const args = app.isPackaged || !script ? [] : [resolve(script)];
  // A rejection counts as "not registered" and ends in the warning below, so the caller can leave
  // this promise unawaited.
  const registered = await app
    .registerUrlScheme(LINK_SCHEME, { executable: app.executablePath, args })
    .catch(() => false);
  if (!registered) console.warn('[Desktop] Links of the application cannot be opened from outside');
}
