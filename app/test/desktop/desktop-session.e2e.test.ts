/*
 * Runs the application in a real desktop session and checks what it exchanges with the system
 * around it: global key presses and clicks on notifications. The session has its own window
 * manager and notification program, and command line tools act as the user. In the page, callbacks
 * put every event into one list, from which `nextHeard` takes the oldest. Each test must therefore
 * consume all the events it causes, or the next one would read them.
 */
import { execFileSync } from 'node:child_process';
import { TestDesktop } from '@nadri/desktop-platform/system/test-desktop';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { DesktopApi } from '../../src/bridge/desktop-api';
import { Installation, type RunningApplication, waitUntil } from '../support/application';

/** What the tests use of the page's global scope. */
interface PageScope {
  desktopApi: DesktopApi;
  heard: unknown[];
}

const F5 = 63;

let desktop: TestDesktop;
let installation: Installation;
let application: RunningApplication;

/**
 * Waits for the program to end and throws if it reports failure, which the polling callers rely
 * on.
 */
const program = (name: string, ...args: string[]) => execFileSync(name, args, { encoding: 'utf8' }).trim();

beforeAll(async () => {
  desktop = await TestDesktop.start();
  desktop.run('openbox', []);
  desktop.run('dunst', []);
  // The window manager needs a moment to start. Until it answers, either the program or the
  // expectation throws, and `waitFor` tries again.
  await vi.waitFor(() => expect(program('wmctrl', '-m')).toContain('Openbox'));
  installation = new Installation();
  application = await installation.start({ environment: { NADRI_HEADLESS: '0' }, wholeEngine: true });
  await application.page.evaluate(() => {
    const page = globalThis as unknown as PageScope;
    const { desktopApi } = page;
    page.heard = [];
    // An event without a payload is noted under its name, one with a payload by the payload: the
    // start of talking gives 'talk', an opened chat gives its id.
    const note = (name: string) => (payload?: unknown) => page.heard.push(payload ?? name);
    desktopApi.onKeybindingCaptureResult(note('capture'));
    desktopApi.onPushToTalkStart(note('talk'));
    desktopApi.onPushToTalkEnd(note('silence'));
    desktopApi.onNotificationOpenChat(note('chat'));
  });
});
afterAll(async () => {
  // The application leaves before the desktop that shows it. Either may be missing if the setup
  // failed.
  await installation?.remove();
  await desktop?.stop();
});

/** What the page hears next. */
async function nextHeard(): Promise<unknown> {
  const heard = await waitUntil('the page hears something', async () => {
    // `splice` removes the entry it returns, so no event is heard twice and later ones keep their
    // order.
    const all = await application.page.evaluate(() =>
      (globalThis as unknown as PageScope).heard.splice(0, 1),
    );
    return all.length > 0 && all;
  });
  return heard[0];
}

it('hears a key that is pressed in another window', async () => {
  desktop.run('zenity', ['--entry', '--title=Other', '--text=Other']);
  const other = await waitUntil('the other window is open', () => {
    try {
      return program('xdotool', 'search', '--onlyvisible', '--name', '^Other$');
    } catch {
      // The search fails while no window matches, which here only means not yet.
      return undefined;
    }
  });
  program('xdotool', 'windowactivate', '--sync', other);

  // The request is repeated until the application confirms that it is listening; a key pressed
  // earlier would be lost.
  await waitUntil('the hook runs', () => application.api('startKeybindingCapture', 'push-to-talk'));
  program('xdotool', 'key', 'ctrl+F5');
  const binding = { kind: 'keyboard', keycode: F5, modifiers: ['ctrl'] };
  expect(await nextHeard()).toEqual({ action: 'push-to-talk', status: 'captured', binding });
  expect(await application.api('getInputSettings')).toMatchObject({ bindings: { 'push-to-talk': binding } });

  // The focus never left the other window, so the keys below do not reach the page in the ordinary
  // way.
  expect(program('xdotool', 'getactivewindow')).toBe(other);
  // Pressing and releasing are separate commands, so that the start is heard while the keys are
  // still down.
  program('xdotool', 'keydown', 'ctrl', 'keydown', 'F5');
  expect(await nextHeard()).toBe('talk');
  program('xdotool', 'keyup', 'F5', 'keyup', 'ctrl');
  expect(await nextHeard()).toBe('silence');
});

it('opens the chat whose notification is clicked', async () => {
  const notification = { kind: 'message', title: 'Анна', body: 'Привет', chatId: 'chat-7' } as const;
  await waitUntil('the notification is shown', () => application.api('showNotification', notification));
  // Triggers the action of the notification at position 0, in place of a click with the mouse.
  program('dunstctl', 'action', '0');
  expect(await nextHeard()).toBe('chat-7');
  // For a moment between two windows none is active, which the program takes for a failure.
  await vi.waitFor(() => expect(program('xdotool', 'getactivewindow', 'getwindowname')).toContain('Nadri'));
});
