/*
 * Runs the real startApplication on an in-memory platform with faked services, and checks what the
 * page, the user and the system would notice. The start helper builds one application per call and
 * returns its platform, its main window and the recorded service calls. Tests then play the page
 * by calling channels, the user by clicking, and the system by emitting window or platform events.
 * Two starts within a test share one temporary folder, so the second behaves as a restart that
 * finds the first one's settings and session on disk. Fake timers are switched on just before the
 * part whose waiting matters.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { TRAY_UNAVAILABLE_MESSAGE } from './app-lifecycle';
import { startApplication } from './application';
import type { HostContext } from './host-services';
import { MemoryPlatform, type MemoryWindow } from './testing/memory-platform';
import { createTestServices } from './testing/test-services';

/**
 * The stored-session test looks the attachment headers up under this origin, so it has to be the
 * one that start passes in.
 */
const API_ORIGIN = 'http://127.0.0.1:3000';
const SESSION = { accessToken: 'access', refreshToken: 'refresh' };
const TOKEN = 'abcdefghijklmnopqrst';

/**
 * New for each test but shared by the starts inside it, which is how a restart is played.
 */
let folder: string;

// The bridge script has to exist, though it may be empty, because startApplication reads it while
// it builds the main window. The data folder is left out on purpose: the first test proves that a
// second instance does not create it.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'nadri-application-'));
  mkdirSync(join(folder, 'host/bridge'), { recursive: true });
  mkdirSync(join(folder, 'resources'));
  writeFileSync(join(folder, 'host/bridge/main-window.bridge.js'), '');
  writeFileSync(join(folder, 'resources/tray-icon.png'), 'picture');
  vi.spyOn(console, 'info').mockImplementation(() => {});
});

// Fake timers and console spies are global, so without this they would leak into the next test.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Starts an application and resolves once startApplication has returned. The context is caught
 * when the services are created, so it is undefined at run time for a start that ends early as a
 * second instance, whatever its type says.
 */
async function start(
  setup: {
    argv?: string[];
    environment?: Record<string, string>;
    prepare?: (platform: MemoryPlatform) => void;
  } = {},
) {
  const platform = new MemoryPlatform(join(folder, 'data'), setup.argv);
  // Has to run before the start, which reads the instance lock, the keyring and the tray on its
  // way.
  setup.prepare?.(platform);
  const viewer = { image: null, stream: null };
  const { services, calls, called } = createTestServices(viewer);
  let context: HostContext | undefined;
  await startApplication({
    platform,
    environment: setup.environment ?? {},
    hostFolder: join(folder, 'host'),
    resourcesFolder: join(folder, 'resources'),
    apiOrigin: API_ORIGIN,
    createServices: (given) => {
      context = given;
      return services;
    },
  });
  // Looks the window up on each call, as a closed window may have been replaced by a new one.
  const main = () => platform.windows.all()[0] as MemoryWindow;
  return { platform, main, calls, called, viewer, context: context as HostContext };
}

/** The page announces its close dialog and the user clicks the close button. */
async function startWithPageDialog() {
  // The order counts: until the page has loaded and announced its dialog, a click on the close
  // button would bring up the native box instead.
  const application = await start();
  const window = application.main();
  window.finishLoading();
  application.platform.call(window, 'app-close:renderer-ready');
  window.clickClose();
  return { ...application, window };
}

/**
 * The recovery kit guard sends this same event, so the count covers both the ordinary question and
 * the guard.
 */
const closeRequests = (window: MemoryWindow) =>
  window.sent.filter(([name]) => name === 'app-close:requested');
/**
 * Keeps the whole message, so a test can compare the request id as well as count the quits.
 */
const handshakes = (window: MemoryWindow) => window.sent.filter(([name]) => name === 'app:before-quit');

describe('starting', () => {
  it('opens nothing and touches no file when the application runs already', async () => {
    const { platform } = await start({
      prepare: (platform) => {
        platform.isPrimaryInstance = false;
      },
    });
    expect(platform.opened).toEqual([]);
    expect(platform.hasEnded).toBe(true);
    expect(existsSync(join(folder, 'data'))).toBe(false);
  });

  // Checks three cases: the variable alone wins, the command line beats it, and a relative path
  // stops the start.
  it('takes its user data folder from the environment unless the command line names one', async () => {
    const environment = { NADRI_DESKTOP_USER_DATA_DIR: join(folder, 'other') };
    expect((await start({ environment })).platform.app.userDataPath).toBe(join(folder, 'other'));
    const { platform } = await start({
      environment,
      prepare: (platform) => {
        // Says yes to every switch, which stands for a folder named on the command line. The
        // variable is then ignored and the platform's own folder stays.
        platform.app.hasSwitch = () => true;
      },
    });
    expect(platform.app.userDataPath).toBe(join(folder, 'data'));
    await expect(start({ environment: { NADRI_DESKTOP_USER_DATA_DIR: 'here' } })).rejects.toThrow(
      'NADRI_DESKTOP_USER_DATA_DIR must be absolute.',
    );
  });

  it('opens its window although the system does not answer about links', async () => {
    const { main } = await start({
      prepare: ({ app }) => {
        app.isPackaged = true;
        // This promise never settles, so a start that awaited the registration would hang here
        // until the test timed out. Being packaged matters too: an unpackaged application without
        // a script argument skips the registration.
        app.registerUrlScheme = () => new Promise(() => {});
      },
    });
    expect(main().isVisible).toBe(true);
  });

  it('stays hidden after a launch at login, unless a link came with it', async () => {
    expect((await start({ argv: ['--autostart'] })).main().isVisible).toBe(false);
    expect((await start({ argv: ['--autostart', `nadri://invite/${TOKEN}`] })).main().isVisible).toBe(true);
  });

  it('shows its window when the user starts it while its launch at login is still under way', async () => {
    const { main } = await start({
      argv: ['--autostart'],
      prepare: (platform) => {
        // Plays a second launch from within the first one's start. Its arguments lack --autostart,
        // so startsHidden turns false and the window that was going to stay hidden is shown.
        platform.onKeyRequest = () => void platform.emit('second-instance', ['nadri']);
      },
    });
    expect(main().isVisible).toBe(true);
  });
});

describe('links', () => {
  it('keeps a link of the command line until the main page takes it, once', async () => {
    // The second link holds an encoded dot, so "a%2Eb" has to come out as "a.b" below.
    const { platform, main } = await start({ argv: [`nadri://invite/${TOKEN}`, 'nadri://user/a%2Eb'] });
    // Has the same options as the main window but is another object. Channels go by identity, so
    // it gets null and the link stays there for the real page.
    const stranger = platform.windows.create(main().options);
    expect(platform.call(stranger, 'invite:consume')).toBeNull();
    expect(platform.call(main(), 'invite:consume')).toBe(TOKEN);
    expect(platform.call(main(), 'invite:consume')).toBeNull();
    expect(platform.call(main(), 'user-link:consume')).toBe('a.b');
  });

  it('delivers the links of a second launch, then looks for updates, then shows the window', async () => {
    const { platform, main, called } = await start({ argv: ['--autostart'] });
    platform.emit('second-instance', [`nadri://invite/${TOKEN}`, 'nadri://user/anna']);
    // The exact list proves that the links arrive in the order of the arguments and that nothing
    // else is sent.
    expect(main().sent).toEqual([
      ['invite:open', TOKEN],
      ['user-link:open', 'anna'],
    ]);
    expect(called('updates.check')).toContainEqual(['updates.check', 'foreground']);
    expect(main().isVisible).toBe(true);
    // Sending the event does not use the link up: a page that was not listening yet can still
    // fetch it.
    expect(platform.call(main(), 'invite:consume')).toBe(TOKEN);
  });

  it('does nothing visible for a second launch at login', async () => {
    const { platform, main, called } = await start({ argv: ['--autostart'] });
    platform.emit('second-instance', ['--autostart']);
    expect(main().isVisible).toBe(false);
    // The exact list shows that the second launch adds no "foreground" check to the one made at
    // startup.
    expect(called('updates.check')).toEqual([['updates.check', 'startup']]);
  });
});

describe('closing the main window', () => {
  it('hides to the tray, tells the page, and comes back from it', async () => {
    const { platform, main } = await start();
    platform.call(main(), 'app-settings:set-close-behavior', 'minimize_to_tray');
    // False means that the window did not close: the click was turned into hiding.
    expect(main().clickClose()).toBe(false);
    expect(main().isVisible).toBe(false);
    expect(main().sent).toContainEqual(['app-close:hidden']);
    platform.trayMenu?.onMenu('open');
    expect(main().isVisible).toBe(true);
  });

  // Losing the tray must not make a hidden window pop up. While the icon is gone a click on close
  // leaves the window visible, since nothing could bring it back, and once the icon returns the
  // same click hides it again.
  it('stays hidden while a locked screen takes the tray away, and hides only where its icon is', async () => {
    const { platform, main } = await start();
    platform.call(main(), 'app-settings:set-close-behavior', 'minimize_to_tray');
    main().clickClose();
    platform.trayMenu?.onLost();
    expect(main().isVisible).toBe(false);
    main().show();
    main().clickClose();
    expect(main().isVisible).toBe(true);
    platform.trayMenu?.onBack();
    main().clickClose();
    expect(main().isVisible).toBe(false);
  });

  it('gets its icon in a tray that the desktop starts after its applications', async () => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    // Comes before the start, so that the timer for the next attempt at the tray is a fake one and
    // ten seconds pass at once.
    vi.useFakeTimers();
    const { platform, main } = await start({
      argv: ['nadri', '--autostart'],
      prepare: (platform) => {
        platform.hasTray = false;
      },
    });
    platform.hasTray = true;
    await vi.advanceTimersByTimeAsync(10_000);
    platform.trayMenu?.onMenu('open');
    expect(main().isVisible).toBe(true);
    // The failed first attempt is logged, and the later success adds no further line.
    expect(console.error).toHaveBeenCalledOnce();
  });

  it('keeps the window and stores nothing when there is no tray', async () => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    const { platform, main } = await start({
      prepare: (platform) => {
        platform.hasTray = false;
      },
    });
    main().finishLoading();
    platform.call(main(), 'app-close:renderer-ready');
    main().clickClose();
    // Asks for two things that must fail together. Were the choice stored although the tray is
    // missing, each later click on close would run into the same error, so the behavior has to
    // read "ask" afterwards.
    const answer = platform.call(main(), 'app-close:respond', { action: 'minimize_to_tray', remember: true });
    expect(answer).toEqual({ ok: false, error: TRAY_UNAVAILABLE_MESSAGE });
    expect(main().isVisible).toBe(true);
    expect(platform.boxes).toEqual(['Системный трей недоступен']);
    expect(platform.call(main(), 'app-settings:get-close-behavior')).toBe('ask');
    // The page's dialog is still open, so the user can choose again.
    platform.call(main(), 'app-close:respond', { action: 'quit', remember: false });
    expect(handshakes(main())).toHaveLength(1);
  });

  // The second click comes while the page's dialog is still open and must not send another
  // question.
  it('asks through the page once, and remembers "quit" for the next start', async () => {
    const { platform, window } = await startWithPageDialog();
    window.clickClose();
    expect(closeRequests(window)).toHaveLength(1);
    platform.call(window, 'app-close:respond', { action: 'quit', remember: true });
    expect(window.sent).toContainEqual(['app-settings:close-behavior-changed', 'quit']);

    // Reads the settings that the first application stored in the same folder, so the click goes
    // straight to the quit handshake without a question.
    const next = await start();
    next.main().finishLoading();
    next.main().clickClose();
    expect(handshakes(next.main())).toHaveLength(1);
  });

  it('asks natively until the page can, and takes a failing box for "cancel"', async () => {
    const { platform, main } = await start();
    // The answers are used in order: the first box fails, which leaves the window open, and the
    // second picks button 1, which hides it to the tray.
    platform.boxAnswers.push(new Error('No display'), { button: 1, checkboxChecked: false });
    main().clickClose();
    // Lets the failed box settle first; otherwise the next click would come while a question is
    // still pending.
    await new Promise(setImmediate);
    main().clickClose();
    await vi.waitFor(() => expect(main().isVisible).toBe(false));
  });

  // A reload or a crash takes the dialog with it. If the old question still counted as open, the
  // next click would do nothing, so it has to bring up the native box until a new page announces
  // itself.
  it.each(['load-start', 'crashed'] as const)(
    'asks again after the asking page is gone (%s)',
    async (event) => {
      const { platform, window } = await startWithPageDialog();
      window.emit(event);
      window.clickClose();
      expect(platform.boxes).toEqual(['Закрыть приложение?']);
    },
  );

  it('leaves it to the recovery kit screen, but not after the page has crashed', async () => {
    const { platform, main } = await start();
    const window = main();
    window.finishLoading();
    platform.call(window, 'app-settings:set-close-behavior', 'quit');
    platform.call(window, 'crypto:recovery-screen', true);
    window.clickClose();
    platform.trayMenu?.onMenu('quit');
    platform.app.quit();
    // One each from the close button, the tray menu and the platform's quit. All three end at the
    // guard although the close behavior is "quit", and no handshake starts.
    expect(closeRequests(window)).toHaveLength(3);
    expect(handshakes(window)).toHaveLength(0);

    // The crash clears the recovery screen. With no page left to answer, the quit does not wait
    // for a handshake either.
    window.emit('crashed');
    window.clickClose();
    await vi.waitFor(() => expect(platform.hasEnded).toBe(true));
  });

  it.each(['load-start', 'crashed'] as const)(
    'ends what only the page could end when it is gone (%s)',
    async (event) => {
      const { main, called, calls } = await start();
      // Drops the calls made during the start, so the counts below belong to the event alone.
      calls.length = 0;
      main().emit(event);
      expect(called('streamViewers.endAll')).toHaveLength(1);
      expect(called('globalInput.cancelCapture')).toHaveLength(1);
    },
  );

  it('reopens a window that vanishes while nobody quits', async () => {
    const { platform, main } = await start();
    // Closes the window without a click, so no close request is decided. As no quit has a reason
    // yet, a new window has to take its place.
    main().close();
    await vi.waitFor(() => expect(platform.windows.all()).toHaveLength(1));
    expect(platform.hasEnded).toBe(false);
  });
});

describe('quitting', () => {
  it('waits for the page, and only for the response to its own question', async () => {
    const { platform, main, called } = await start();
    const window = main();
    window.finishLoading();
    platform.trayMenu?.onMenu('quit');
    platform.trayMenu?.onMenu('quit');
    // Ids count up from 1, and the second click on "quit" starts no second handshake.
    expect(handshakes(window)).toEqual([['app:before-quit', 1]]);
    // A string, a fraction and an id that was never given out: none of them may release the page.
    for (const wrong of ['1', 1.5, 7]) platform.call(window, 'app:shutdown-ready', wrong);
    // Gives a quit that was wrongly released the time to go through before the check.
    await new Promise(setImmediate);
    expect(platform.hasEnded).toBe(false);
    platform.call(window, 'app:shutdown-ready', 1);
    await vi.waitFor(() => expect(platform.hasEnded).toBe(true));
    expect(called('streamViewers.closeAll')).toHaveLength(1);
    expect(platform.trayMenu).toBeNull();
  });

  it('does not wait longer than 1.5 s for a silent page', async () => {
    const { platform, main } = await start();
    main().finishLoading();
    // Switched on after the start, which runs in real time, but before the quit sets its 1500 ms
    // timer. At 1499 ms the application still lives, and one more millisecond ends it.
    vi.useFakeTimers();
    platform.app.quit();
    await vi.advanceTimersByTimeAsync(1499);
    expect(platform.hasEnded).toBe(false);
    await vi.advanceTimersByTimeAsync(1);
    expect(platform.hasEnded).toBe(true);
  });

  it('forgets a shutdown of the computer that was called off', async () => {
    const { platform, main } = await start();
    main().finishLoading();
    platform.call(main(), 'app-settings:set-close-behavior', 'minimize_to_tray');
    vi.useFakeTimers();
    main().emit('query-session-end');
    // Longer than the 30 s after which an unconfirmed shutdown is dropped, so the click below
    // hides the window again instead of passing as part of a quit.
    await vi.advanceTimersByTimeAsync(60_000);
    expect(main().clickClose()).toBe(false);

    // Announced again and not yet confirmed: such a reason must give way to the user's own quit,
    // which therefore starts a handshake.
    main().emit('query-session-end');
    platform.trayMenu?.onMenu('quit');
    expect(handshakes(main())).toHaveLength(1);
  });

  it('lets the end of the system session pass even over the recovery kit', async () => {
    const { platform, main } = await start();
    main().finishLoading();
    platform.call(main(), 'crypto:recovery-screen', true);
    main().emit('query-session-end');
    // Confirms the shutdown, which is the one reason that passes the recovery kit. The quit then
    // ends at once, without asking the page.
    main().emit('session-end');
    platform.app.quit();
    expect(platform.hasEnded).toBe(true);
  });
});

describe('the stored session', () => {
  it('survives a restart, authorises attachments and is gone after sign-out', async () => {
    const first = await start();
    // Calls the registered function anew each time, as a request would, so it shows the token of
    // that moment and not that of the start.
    const authorization = (platform: MemoryPlatform) =>
      platform.requestHeaders.get(`${API_ORIGIN}/attachments/`)?.();
    expect(authorization(first.platform)).toEqual({});
    expect(first.platform.call(first.main(), 'save-session', SESSION)).toBe(true);
    expect(authorization(first.platform)).toEqual({ Authorization: 'Bearer access' });
    // The token must not lie in the file as readable text.
    expect(readFileSync(join(folder, 'data/session.bin'), 'utf8')).not.toContain('access');

    const second = await start();
    expect(second.platform.call(second.main(), 'get-session')).toEqual(SESSION);
    expect(second.platform.call(second.main(), 'remove-token')).toBe(true);
    expect(second.calls).toContainEqual(['imageViewer.close', { restoreFocus: true }]);
    expect(authorization(second.platform)).toEqual({});

    const third = await start();
    expect(third.platform.call(third.main(), 'get-token')).toBeNull();
  });

  describe('behind a locked keyring', () => {
    const BOX = 'Хранилище ключей не отвечает';
    const locked = (platform: MemoryPlatform) => {
      platform.hasKeyring = false;
    };
    // Runs after the outer setup, with the keyring still open, so each test below begins with a
    // session on disk that a locked keyring hides.
    beforeEach(async () => {
      const { platform, main } = await start();
      platform.call(main(), 'save-session', SESSION);
    });

    it('is there once the user has unlocked it and asks again', async () => {
      let requests = 0;
      const { platform, main } = await start({
        prepare: (platform) => {
          locked(platform);
          platform.onKeyRequest = () => {
            // The first request leaves the keyring locked and brings up the box. Button 0 asks
            // again, and the second request opens it.
            platform.hasKeyring = ++requests === 2;
          };
          platform.boxAnswers.push({ button: 0, checkboxChecked: false });
        },
      });
      expect(platform.boxes).toEqual([BOX]);
      expect(platform.call(main(), 'get-session')).toEqual(SESSION);
    });

    it('is there when the keyring responds while the user still reads the message', async () => {
      vi.useFakeTimers();
      let unlock = () => {};
      let given: MemoryPlatform | undefined;
      // Not awaited yet, because the start cannot finish before unlock is called. This is also why
      // the platform is caught in "given".
      const starting = start({
        prepare: (platform) => {
          given = platform;
          locked(platform);
          platform.onKeyRequest = () =>
            new Promise((resolve) => {
              unlock = () => {
                platform.hasKeyring = true;
                resolve();
              };
            });
        },
      });
      // Long enough for the message to appear while the key request is still pending.
      await vi.advanceTimersByTimeAsync(60_000);
      expect(given?.boxes).toEqual([BOX]);
      unlock();
      const { platform, main } = await starting;
      expect(platform.call(main(), 'get-session')).toEqual(SESSION);
    });

    it('gives way to a new sign-in, which is kept once the keyring opens', async () => {
      const { platform, main } = await start({
        prepare: (platform) => {
          locked(platform);
          // Button 1 goes on without the stored session, so the page finds nobody signed in.
          platform.boxAnswers.push({ button: 1, checkboxChecked: false });
        },
      });
      expect(platform.call(main(), 'get-session')).toBeNull();
      platform.onKeyRequest = () => {
        platform.hasKeyring = true;
      };
      const session = { accessToken: 'new access', refreshToken: 'new refresh' };
      platform.call(main(), 'save-session', session);
      // Lets the write that had to wait for the keyring finish before the next start reads the
      // file.
      await new Promise(setImmediate);
      const next = await start();
      // The new session has replaced the old one that lay behind the locked keyring.
      expect(next.platform.call(next.main(), 'get-session')).toEqual(session);
    });
  });
});
