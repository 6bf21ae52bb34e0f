import { statSync } from 'node:fs';
import type { PlatformTray } from '@nadri/desktop-platform/platform';

export interface TrayControllerOptions {
  tray: PlatformTray;
  iconPath: string;
  openMainWindow: () => void;
  quitApplication: () => void;
  logCreationError: (error: unknown) => void;
  /** The system's tray went away, and the icon with it. */
  onLost: () => void;
}

export class TrayController {
  private icon: { destroy(): void } | null = null;

  constructor(private readonly options: TrayControllerOptions) {}

  async create(): Promise<boolean> {
    if (this.icon) return true;
    const { tray, iconPath, openMainWindow, quitApplication } = this.options;
    let lost = false;
    try {
      if (!statSync(iconPath, { throwIfNoEntry: false })?.size)
        throw new Error(`Tray icon is empty: ${iconPath}`);
      const icon = await tray.create({
        iconPath,
        tooltip: 'Nadri',
        menu: [
          { id: 'open', label: 'Открыть Nadri' },
          { id: 'quit', label: 'Выйти' },
        ],
        onClick: openMainWindow,
        onMenu: (id) => (id === 'quit' ? quitApplication() : openMainWindow()),
        onLost: () => {
          lost = true;
          this.icon = null;
          this.options.onLost();
        },
      });
      if (!lost) this.icon = icon;
    } catch (error) {
      this.options.logCreationError(error);
    }
    return this.isAvailable();
  }

  isAvailable(): boolean {
    return this.icon !== null;
  }

  destroy(): void {
    this.icon?.destroy();
    this.icon = null;
  }
}
