/*
 * Keeps an icon in the system's status area and tells whether the user can reach the application
 * through it. If the first attempt in `create` fails, timed retries go on in the background and
 * fill the same field, so `isAvailable` can turn true after `create` has answered false. The
 * tray's own events change only `isShown`; availability needs both.
 */
import { statSync } from 'node:fs';
import type { PlatformTray } from '@nadri/desktop-platform/platform';

export interface TrayControllerOptions {
  tray: PlatformTray;
  iconPath: string;
  openMainWindow: () => void;
  quitApplication: () => void;
  logCreationError: (error: unknown) => void;
}

/** When the user signs in, the desktop may start its status area after its applications. */
const RETRIES_MS = [2_000, 5_000, 15_000, 60_000];

export class TrayController {
  private icon: { destroy(): void } | null = null;
  private isShown = true;
  private retry: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly options: TrayControllerOptions) {}

  async create(): Promise<boolean> {
    if (this.icon) return true;
    try {
      this.icon = await this.createIcon();
    } catch (error) {
      this.options.logCreationError(error);
      this.tryAgain(RETRIES_MS);
    }
    return this.isAvailable();
  }

  /**
   * Waits for the first pause and passes on the rest: 2, 5, 15 and 60 seconds, each counted from
   * the failure before it. An empty list ends the series. These later failures are not logged.
   */
  private tryAgain([pause, ...later]: readonly number[]): void {
    if (!pause) return;
    this.retry = setTimeout(async () => {
      this.icon = await this.createIcon().catch(() => null);
      if (!this.icon) this.tryAgain(later);
    }, pause);
  }

  private async createIcon(): Promise<{ destroy(): void }> {
    const { tray, iconPath, openMainWindow, quitApplication } = this.options;
    // A missing file gives undefined and an empty one the size 0; both end in the error.
    if (!statSync(iconPath, { throwIfNoEntry: false })?.size) {
      throw new Error(`Tray icon is empty: ${iconPath}`);
    }
    return tray.create({
      iconPath,
      tooltip: 'Nadri',
      menu: [{ id: 'open', label: 'Открыть Nadri' }, 'separator', { id: 'quit', label: 'Выйти' }],
      onClick: openMainWindow,
      onMenu: (id) => (id === 'quit' ? quitApplication() : openMainWindow()),
      // A hidden window stays so: the icon mostly comes back, and another start shows the window as well.
      onLost: () => {
        this.isShown = false;
      },
      onBack: () => {
        this.isShown = true;
      },
    });
  }

  isAvailable(): boolean {
    return this.icon !== null && this.isShown;
  }

  destroy(): void {
    clearTimeout(this.retry);
    this.icon?.destroy();
    this.icon = null;
  }
}
