/*
 * Runs the launch-at-login controller against an imitation of the Windows login item list and a
 * real settings store in a temporary folder. The tests change the list behind the controller's
 * back or make it refuse changes, then check that results and settings follow the list and not the
 * request.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { LoginItem } from '@nadri/desktop-platform/platform';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { DesktopSettingsStore } from './desktop-settings';
import {
  EXECUTABLE_ERROR,
  LaunchAtLoginController,
  type LaunchAtLoginOptions,
  REGISTRATION_ERROR,
  SHUTTING_DOWN_ERROR,
  UNSUPPORTED_ERROR,
} from './launch-at-login';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'nadri-login-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** Keeps what was set, as Windows lists it. */
class RegisteredItem implements LoginItem {
  items: ReturnType<LoginItem['get']>['launchItems'] = [];
  refusesChanges = false;

  get() {
    return {
      openAtLogin: this.items.length > 0,
      executableWillLaunchAtLogin: this.items.some(({ enabled }) => enabled),
      launchItems: this.items,
    };
  }
  set({ openAtLogin, enabled, name, path, args }: Parameters<LoginItem['set']>[0]) {
    if (this.refusesChanges) throw new Error('Access denied');
    // The path comes back in capitals, so the controller finds its entry only if it compares paths
    // without regard to case.
    this.items = openAtLogin ? [{ name, path: path.toUpperCase(), args, scope: 'user', enabled }] : [];
  }
}

function create(
  options: Partial<LaunchAtLoginOptions> = {},
  loginItem: LoginItem | null = new RegisteredItem(),
) {
  const settings = new DesktopSettingsStore(join(folder, 'settings.json'));
  // Defaults describe a supported installation: `process.execPath` is a file that surely exists.
  // The given options come last and replace them.
  const controller = new LaunchAtLoginController({
    application: { isPackaged: true, loginItem },
    executablePath: process.execPath,
    isShuttingDown: () => false,
    platform: 'win32',
    settings,
    ...options,
  });
  return { controller, settings };
}

it('registers the installed application and follows what the system says', () => {
  const item = new RegisteredItem();
  const { controller, settings } = create({}, item);
  expect(controller.set(true)).toEqual({ enabled: true, ok: true });
  expect(settings.get().launchAtLogin).toBe(true);

  // The user switches the entry off in the system's own list.
  item.items = item.items.map((entry) => ({ ...entry, enabled: false }));
  expect(controller.get()).toEqual({ enabled: false, ok: true });
  expect(settings.get().launchAtLogin).toBe(false);
  // Switching off empties the list, so the state read back matches the request.
  expect(controller.set(false)).toEqual({ enabled: false, ok: true });
});

// The foreign entry has the same path but one argument more, and is disabled. Were it taken for
// the controller's own, the result would be false; the system's overall answer, true, has to count
// instead.
it('does not count an entry with other arguments as its own', () => {
  const item = new RegisteredItem();
  item.items = [
    { name: 'other', path: process.execPath, args: ['--autostart', '--x'], scope: 'user', enabled: false },
  ];
  item.get = () => ({ openAtLogin: true, executableWillLaunchAtLogin: true, launchItems: item.items });
  expect(create({}, item).controller.get()).toEqual({ enabled: true, ok: true });
});

it('returns the true state when a change fails', () => {
  const item = new RegisteredItem();
  const { controller } = create({}, item);
  controller.set(true);
  item.refusesChanges = true;
  expect(controller.set(false)).toEqual({ enabled: true, ok: false, error: REGISTRATION_ERROR });
  // The same item is still registered, so a refusal during shutdown must report it as enabled.
  const { controller: quitting } = create({ isShuttingDown: () => true }, item);
  expect(quitting.set(false)).toEqual({ enabled: true, ok: false, error: SHUTTING_DOWN_ERROR });
});

it('exists only in the installed application on Windows', () => {
  const { controller } = create({ platform: 'linux' });
  expect(controller.get()).toEqual({ enabled: false, ok: true });
  expect(controller.set(true)).toEqual({ enabled: false, ok: false, error: UNSUPPORTED_ERROR });
  // Switching off what can't exist succeeds, yet the result still carries the reason.
  expect(controller.set(false)).toEqual({ enabled: false, ok: true, error: UNSUPPORTED_ERROR });
  // Supported platform, but no file at the path: this is an error even when only reading.
  const { controller: missing } = create({ executablePath: join(folder, 'gone') });
  expect(missing.get()).toEqual({ enabled: false, ok: false, error: EXECUTABLE_ERROR });
});
