import { statSync } from 'node:fs';
import type { PlatformTray } from '@nadri/desktop-platform/platform';

export interface TrayControllerOptions {
  tray: PlatformTray;
  iconPath: string;
  openMainWindow: () => void;
  quitApplication: () => void;
  logCreationError: (error: unknown) => void;
}

export class TrayController {
  private icon: { destroy(): void } | null = null;
  private isShown = true;

  constructor(private readonly options: TrayControllerOptions) {}

  async create(): Promise<boolean> {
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
          { id: 'quit', label: 'Выйти' },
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
      this.options.logCreationError(error);
    }
    return this.isAvailable();
  }

  isAvailable(): boolean {
    return this.icon !== null && this.isShown;
  }

  destroy(): void {
    this.icon?.destroy();
    this.icon = null;
  }
}
