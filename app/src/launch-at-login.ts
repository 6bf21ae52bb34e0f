/*
 * Registers the application to start at login on Windows and reports whether it will. `get` and
 * `set` first ask `supportError`, then use the login item service, and pass the state they find
 * through `remember` into the settings. A change is never assumed to have worked: `set` reads the
 * state back and compares it with the request.
 */
import { existsSync } from 'node:fs';
import type { LoginItem } from '@nadri/desktop-platform/platform';
import type { LaunchAtLoginResult } from './bridge/types';
import type { DesktopSettingsStore } from './desktop-settings';

export const AUTOSTART_ARGUMENT = '--autostart';
export const LOGIN_ITEM_NAME = 'com.nadri.desktop';
export const REGISTRATION_ERROR = 'Не удалось изменить запуск Nadri при входе в Windows.';
export const UNSUPPORTED_ERROR = 'Автозапуск доступен только в установленной версии Nadri для Windows.';
export const EXECUTABLE_ERROR = 'Не удалось найти установленный файл Nadri.';
export const SHUTTING_DOWN_ERROR = 'Нельзя изменить автозапуск во время завершения работы Nadri.';

/**
 * The registration puts the same argument on the command line, which is how a start at login is
 * told from one by the user.
 */
export function isAutostartLaunch(argv: readonly string[]): boolean {
  return argv.includes(AUTOSTART_ARGUMENT);
}

export interface LaunchAtLoginOptions {
  application: { readonly isPackaged: boolean; readonly loginItem: LoginItem | null };
  executablePath: string;
  isShuttingDown: () => boolean;
  platform: string;
  settings: DesktopSettingsStore;
}

/** Starts the installed application at login. What the operating system says is true; the settings follow it. */
export class LaunchAtLoginController {
  constructor(private readonly options: LaunchAtLoginOptions) {}

  get(): LaunchAtLoginResult {
    const unsupported = this.supportError();
    // An unsupported system is a normal state when reading, so `ok` is true; a missing executable
    // is reported as a failure.
    if (unsupported === UNSUPPORTED_ERROR) return { enabled: this.remember(false), ok: true };
    if (unsupported) return { enabled: this.remember(false), ok: false, error: unsupported };
    try {
      return { enabled: this.remember(this.readActualState()), ok: true };
    } catch {
      return { enabled: this.remember(false), ok: false, error: REGISTRATION_ERROR };
    }
  }

  set(enabled: boolean): LaunchAtLoginResult {
    if (this.options.isShuttingDown()) {
      return { enabled: this.get().enabled, ok: false, error: SHUTTING_DOWN_ERROR };
    }
    const unsupported = this.supportError();
    // Only switching on fails here: with nothing registered, `set(false)` already has what it
    // asked for.
    if (unsupported) return { enabled: this.remember(false), ok: !enabled, error: unsupported };
    try {
      this.loginItem().set({
        openAtLogin: enabled,
        enabled,
        name: LOGIN_ITEM_NAME,
        path: this.options.executablePath,
        args: [AUTOSTART_ARGUMENT],
      });
      // The user can have disabled the entry in the system's own list, so the call above may
      // succeed without the wanted effect.
      const actual = this.remember(this.readActualState());
      return actual === enabled
        ? { enabled: actual, ok: true }
        : { enabled: actual, ok: false, error: REGISTRATION_ERROR };
    } catch {
      // `get` handles its own errors, so this yields a result even when the service is absent or
      // reading fails as well.
      return { enabled: this.get().enabled, ok: false, error: REGISTRATION_ERROR };
    }
  }

  supportError(): string | null {
    const { platform, application, executablePath } = this.options;
    // Checked before the file, so the disk is touched only for an installed application on
    // Windows.
    if (platform !== 'win32' || !application.isPackaged) return UNSUPPORTED_ERROR;
    return existsSync(executablePath) ? null : EXECUTABLE_ERROR;
  }

  private readActualState(): boolean {
    const { executablePath } = this.options;
    // The system keeps the path as it stands on the command line, in quotes.
    const state = this.loginItem().get({ path: `"${executablePath}"`, args: [AUTOSTART_ARGUMENT] });
    // `accent` ignores case but not accents: `C:\Nadri` equals `C:\NADRI`. The arguments must be
    // exactly the one that `set` registers.
    const own = state.launchItems.find(
      ({ path, args }) =>
        path.localeCompare(executablePath, undefined, { sensitivity: 'accent' }) === 0 &&
        args.length === 1 &&
        args[0] === AUTOSTART_ARGUMENT,
    );
    // Without an own entry the system's overall answer decides, and only an explicit false counts
    // as no.
    return state.openAtLogin && (own ? own.enabled : state.executableWillLaunchAtLogin !== false);
  }

  private loginItem(): LoginItem {
    const { loginItem } = this.options.application;
    if (!loginItem) throw new Error('No login item service');
    return loginItem;
  }

  private remember(enabled: boolean): boolean {
    return this.options.settings.setLaunchAtLogin(enabled);
  }
}
