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
  private readonly retries = RETRIES_MS.values();
  private retry: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly options: TrayControllerOptions) {}

  async create(isRetry = false): Promise<boolean> {
    if (this.icon) return true;
    const { tray, iconPath, openMainWindow, quitApplication } = this.options;
    try {
      if (!statSync(iconPath, { throwIfNoEntry: false })?.size)
        throw new Error(`Tray icon is empty: ${iconPath}`);
      this.icon = await tray.create({
        iconPath,
        tooltip: 'Nadri',
        menu: [
          { id: 'open', label: 'Открыть Nadri' },
          { id: 'quit', label: 'Выйти', isApart: true },
        ],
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
    } catch (error) {
      if (!isRetry) this.options.logCreationError(error);
      const { value: pause } = this.retries.next();
      if (pause) this.retry = setTimeout(() => void this.create(true), pause);
    }
    return this.isAvailable();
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
