/*
 * Tries a headed window under a real X11 window manager, with xdotool as the user's hands and
 * wmctrl as a second witness of what the desktop shows. One desktop, one platform and one main
 * window serve the whole run, and the window goes back to START before each test, so the mouse's
 * screen coordinates can be reckoned from there. Tests that count the lines of the window list
 * need the main window to be the only one left. The last test closes it for good, so it has to
 * stay last.
 */
import { execFileSync } from 'node:child_process';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { PlatformWindow, Rectangle } from '../src/index';
import { TestDesktop } from '../src/system/test-desktop';
import { inPage, OPEN_BRIDGE, startPlatform, type TestPlatform } from './start';

const TITLE = 'Проба окна';
const START: Rectangle = { x: 100, y: 100, width: 800, height: 600 };

let desktop: TestDesktop;
let platform: TestPlatform;
let window: PlatformWindow;

/** Patient: the window manager, the engine and the page each take their time. */
const eventually = (check: () => unknown) => vi.waitFor(check, { interval: 50 });

/**
 * Blocks until the program has ended and throws if it fails, which eventually() simply takes for
 * "not yet".
 */
const program = (name: string, ...args: string[]) => execFileSync(name, args, { encoding: 'utf8' });
const mouse = (...args: (string | number)[]) => program('xdotool', ...args.map(String));
const windowList = () => program('wmctrl', '-l');

/** Drags like a hand: the page has to see the way, not only its end. */
async function drag(fromX: number, fromY: number, dx: number, dy: number): Promise<void> {
  mouse('mousemove', fromX, fromY, 'mousedown', 1);
  // For a dx of 60 the stops lie at 12, 36 and 60. The last part has to be 1, or the drag would
  // end short of its goal.
  for (const part of [0.2, 0.6, 1]) {
    mouse('mousemove', fromX + Math.round(dx * part), fromY + Math.round(dy * part));
    await sleep(50);
  }
  mouse('mouseup', 1);
}

beforeAll(async () => {
  desktop = await TestDesktop.start();
  desktop.run('openbox', []);
  // The window is created only once Openbox answers, since its place, its size and its entry in
  // the list depend on a running window manager.
  await eventually(() => expect(program('wmctrl', '-m')).toContain('Openbox'));
  platform = await startPlatform({ headless: false });
  window = platform.windows.create({
    ...START,
    minWidth: 360,
    minHeight: 480,
    title: TITLE,
    backgroundColor: '#17163f',
    show: true,
    titleBar: 'overlay',
    bridgeScript: OPEN_BRIDGE,
  });
  await window.loadPage('index.html');
});
afterAll(async () => {
  // The platform goes before the desktop that its windows are on. The question marks cover a
  // beforeAll that failed halfway.
  await platform?.stop();
  await desktop?.stop();
});
beforeEach(async () => {
  window.setBounds(START);
  await eventually(() => expect(window.bounds).toEqual(START));
});

test('the page fills the whole window, and the window manager draws no frame', async () => {
  // The inner size and the position on the screen both equal START, which leaves no room for a
  // frame around the page.
  await eventually(async () =>
    expect(await inPage(window, '[innerWidth, innerHeight, screenX, screenY]')).toEqual([800, 600, 100, 100]),
  );
  await eventually(() => expect(windowList()).toContain(TITLE));
});

test('a window that is larger than the screen opens as large as the screen', async () => {
  const large = platform.windows.create({
    width: 1200,
    height: 1000,
    backgroundColor: '#17163f',
    show: true,
    titleBar: 'overlay',
    bridgeScript: '',
  });
  await large.loadPage('index.html');
  // The screen is 1280 by 800: the width of 1200 fits and stays, while the height is cut from 1000
  // to 800. The second check keeps the right edge on the screen, wherever the window is placed.
  await eventually(() => {
    expect(large.bounds).toMatchObject({ y: 0, width: 1200, height: 800 });
    expect(large.bounds.x + large.bounds.width).toBeLessThanOrEqual(1280);
  });
  large.close();
  // Waits until only the main window is listed, as later tests count the lines.
  await eventually(() => expect(windowList().trim().split('\n')).toHaveLength(1));
});

test('hides from the task list and comes back with the keyboard', async () => {
  window.hide();
  await eventually(() => expect(windowList()).not.toContain(TITLE));
  await eventually(async () => expect(await inPage(window, 'document.visibilityState')).toBe('hidden'));
  expect(window.isVisible).toBe(false);

  window.show();
  await eventually(() => expect(windowList()).toContain(TITLE));
  await eventually(async () =>
    expect(await inPage(window, '[document.visibilityState, document.hasFocus()]')).toEqual([
      'visible',
      true,
    ]),
  );
  expect(window.isFocused).toBe(true);
});

test('fills the screen, also after it was hidden or minimised', async () => {
  const size = () => inPage(window, '[innerWidth, innerHeight]');
  window.setFullScreen(true);
  await eventually(async () => expect(await size()).toEqual([1280, 800]));
  // Hidden and shown without a wait between, so the window must come back to full screen by
  // itself.
  window.hide();
  window.show();
  await eventually(async () => expect(await size()).toEqual([1280, 800]));
  window.minimize();
  await eventually(() => expect(window.isMinimized).toBe(true));
  window.restore();
  await eventually(async () => expect(await inPage(window, 'document.visibilityState')).toBe('visible'));
  await eventually(async () => expect(await size()).toEqual([1280, 800]));
  // The size from before the full screen must have outlasted both hiding and minimising.
  window.setFullScreen(false);
  await eventually(async () => expect(await size()).toEqual([800, 600]));
  await eventually(() => expect(window.isFullScreen).toBe(false));
});

test('a full screen is drawn again however briefly it was in the task list', async () => {
  window.setFullScreen(true);
  await eventually(async () => expect(await inPage(window, 'innerWidth')).toBe(1280));
  // The search may print several ids, one to a line; the last one is used.
  const id = program('xdotool', 'search', '--name', TITLE).trim().split('\n').at(-1)!;
  // Both steps go into one xdotool call, which keeps the time between them as short as possible.
  program('xdotool', 'windowminimize', id, 'windowactivate', id);
  // The engine takes the page for hidden only now.
  await sleep(500);
  // Without the pause above, this could pass on the state from before the page was taken for
  // hidden.
  await eventually(async () => expect(await inPage(window, 'document.visibilityState')).toBe('visible'));
  window.setFullScreen(false);
  await eventually(() => expect(window.isFullScreen).toBe(false));
});

test('a window made hidden for a full screen stays hidden until it is shown', async () => {
  const viewer = platform.windows.create({
    width: 640,
    height: 480,
    title: 'Просмотр',
    backgroundColor: '#000000',
    show: false,
    fullScreen: true,
    titleBar: 'none',
    bridgeScript: '',
  });
  await viewer.loadPage('index.html');
  await eventually(async () => expect(await inPage(viewer, 'document.visibilityState')).toBe('hidden'));
  // The one line is the main window, so the viewer is not in the task list although its page has
  // loaded.
  expect(windowList().trim().split('\n')).toHaveLength(1);
  viewer.show();
  await eventually(async () =>
    expect(await inPage(viewer, '[innerWidth, innerHeight]')).toEqual([1280, 800]),
  );
  viewer.close();
  await eventually(() => expect(windowList().trim().split('\n')).toHaveLength(1));
});

test('minimises and comes back', async () => {
  window.minimize();
  await eventually(() => expect(window.isMinimized).toBe(true));
  window.restore();
  await eventually(() => expect(window.isMinimized).toBe(false));
});

test('follows the mouse by its title bar and its edges, but not below its smallest size', async () => {
  // The grip is 20 pixels below the top edge, in the title bar. Moving by 60 and 80 takes the
  // corner from 100, 100 to 160, 180.
  await drag(500, 120, 60, 80);
  await eventually(() => expect(window.bounds).toEqual({ ...START, x: 160, y: 180 }));
  // The right edge is now at 160 + 800 = 960, so 959 is the last pixel within it, and 100 to the
  // right makes the width 900.
  await drag(959, 400, 100, 0);
  await eventually(() => expect(window.bounds).toEqual({ ...START, x: 160, y: 180, width: 900 }));
  // Pulling the left edge by 800 would leave a width of 100, but it stops at minWidth, 360. The
  // right edge stays at 160 + 900 = 1060, so x ends at 1060 - 360 = 700.
  await drag(161, 400, 800, 0);
  await eventually(() => expect(window.bounds).toEqual({ ...START, x: 700, y: 180, width: 360 }));
});

test('fills the screen after a double click, and comes off when dragged', async () => {
  mouse('mousemove', 500, 120, 'click', '--repeat', 2, '--delay', 50, 1);
  await eventually(() => expect(window.bounds).toEqual({ x: 0, y: 0, width: 1280, height: 800 }));
  // Dragging the filled window by its title bar must give it back the 800 by 600 it had before the
  // double click.
  await drag(600, 20, 20, 20);
  await eventually(() => expect(window.bounds).toEqual({ x: 200, y: 0, width: 800, height: 600 }));
});

test('a button in the title bar is a button, not a handle', async () => {
  const clicked = new Promise((resolve) => platform.messages.on('clicked', (_sender, what) => resolve(what)));
  // The point is given from the window's corner: 80 across and 22 down lies on #inside, whose
  // click the page reports as 'clicked'. The unchanged bounds then show that the press did not
  // start a drag.
  mouse('mousemove', 100 + 80, 100 + 22, 'click', 1);
  expect(await clicked).toBe('inside');
  expect(window.bounds).toEqual(START);
});

test('an impatient double click on the close button asks twice and leaves the window as large as it was', async () => {
  const asked = vi.fn((event) => event.preventDefault());
  const undo = window.on('close', asked);
  // The button is 20 pixels from the right edge. Both clicks must reach it as clicks, since a
  // double click on the title bar itself would fill the screen.
  mouse('mousemove', 100 + 780, 100 + 22, 'click', '--repeat', 2, '--delay', 50, 1);
  await eventually(() => expect(asked).toHaveBeenCalledTimes(2));
  undo();
  // Bounds that should stay as they are give nothing to poll for, so a late change gets a fixed
  // time to appear.
  await sleep(500);
  expect(window.bounds).toEqual(START);
});

test('browser shortcuts open nothing and close nothing', async () => {
  const asked = vi.fn((event) => event.preventDefault());
  const undo = window.on('close', asked);
  // A click into the page first, so that the keys that follow go to it.
  mouse('mousemove', 500, 400, 'click', 1);
  program(
    'xdotool',
    'key',
    'ctrl+n',
    'ctrl+t',
    'ctrl+shift+n',
    'ctrl+w',
    'ctrl+u',
    'ctrl+j',
    'ctrl+p',
    'F11',
  );
  // A dialog of the page may keep its keys to itself.
  await inPage(window, `document.body.addEventListener('keydown', (event) => event.stopPropagation())`);
  // This second batch is pressed while the page stops its key events from bubbling, so blocking
  // shortcuts must not depend on a listener further up in the document.
  program('xdotool', 'key', 'F5', 'ctrl+r', 'XF86Reload', 'XF86HomePage', 'XF86Search', 'shift+Escape');
  await sleep(700);
  expect(asked).not.toHaveBeenCalled();
  undo();
  expect(windowList().trim().split('\n')).toHaveLength(1);
  expect(window.bounds).toEqual(START);
});

test('captures the window that the host names, and leaves its title as it was', async () => {
  const sources = await platform.capture.listSources({ thumbnail: null });
  // The window is found among the sources by its title, and the handler passes its id on without
  // asking anybody.
  const own = sources.find(({ name }) => name === TITLE);
  platform.capture.setRequestHandler(async () => ({ sourceId: own!.id, systemAudio: false }));
  const picture = await inPage(
    window,
    `navigator.mediaDevices.getDisplayMedia({ video: true }).then(async (stream) => {
      const video = Object.assign(document.createElement('video'), { srcObject: stream });
      await video.play();
      const size = [video.videoWidth, video.videoHeight];
      stream.getTracks().forEach((track) => track.stop());
      return size;
    })`,
  );
  // The picture has exactly the window's size, so neither a frame nor a part of the desktop came
  // with it.
  expect(picture).toEqual([800, 600]);
  await eventually(() => expect(windowList()).toContain(TITLE));
});

test('asks before it closes, and closes when nobody objects', async () => {
  const asked = vi.fn((event) => event.preventDefault());
  const undo = window.on('close', asked);
  // wmctrl -c only requests the closing, as a window manager does, so the listener can refuse it.
  program('wmctrl', '-c', TITLE);
  await eventually(() => expect(asked).toHaveBeenCalledOnce());
  const reloaded = new Promise<void>((resolve) => window.on('load-finish', resolve));
  // The timeout lets the evaluation answer before the reload takes its document away.
  await inPage(window, 'setTimeout(() => location.reload())');
  await reloaded;
  // Still one call: a page that reloads after a refused closing must not bring up the question
  // again.
  expect(asked).toHaveBeenCalledOnce();
  undo();
  await eventually(() => expect(windowList()).toContain(TITLE));

  // With the objecting listener removed, the same request must now go through to the end.
  const closed = new Promise<void>((resolve) => window.on('closed', resolve));
  program('wmctrl', '-c', TITLE);
  await closed;
  expect(window.isDestroyed).toBe(true);
});
