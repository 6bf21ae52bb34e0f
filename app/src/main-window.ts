import type { CancellableEvent, DesktopPlatform, PlatformWindow } from '@nadri/desktop-platform/platform';
import { showMainWindow } from './app-lifecycle';
import type { EventPayload, EventTo } from './bridge/contract';

/** Keeps a page that crashes at once from taking the whole processor. */
const CRASH_RELOAD_MS = 1000;

export interface MainWindowOptions {
  platform: DesktopPlatform;
  bridgeScript: string;
  /** Windows shows it; other systems take the installed application's. */
  iconPath: string;
  /** For those who work on the pages. */
  developerTools: boolean;
  onCloseRequested: (event: CancellableEvent) => void;
  /** The page with everything it showed is gone: it reloads, crashed, or its window closed. */
  onPageGone: () => void;
  onClosed: () => void;
  onQuerySessionEnd: () => void;
  onSessionEnd: () => void;
  /** Whether a closed window comes back. */
  mayReopen: () => boolean;
}

/** The one window with the messenger itself. It stays closed only while the application quits. */
export class MainWindow {
  private window: PlatformWindow | null = null;
  private loaded = false;
  private dialogReady = false;

  constructor(private readonly options: MainWindowOptions) {}

  /** The live window. */
  get current(): PlatformWindow | null {
    return this.window && !this.window.isDestroyed ? this.window : null;
  }

  /** The page has loaded and can answer. */
  get isPageLoaded(): boolean {
    return this.loaded && this.current !== null;
  }

  /** The page can show its own close dialog. */
  get isCloseDialogReady(): boolean {
    return this.dialogReady && this.current !== null;
  }

  announceCloseDialog(): void {
    this.dialogReady = true;
  }

  create(show = true): PlatformWindow {
    const { platform, bridgeScript, iconPath } = this.options;
    const window = platform.windows.create({
      width: 1200,
      height: 800,
      minWidth: 360,
      minHeight: 480,
      backgroundColor: '#17163f',
      show,
      titleBar: 'overlay',
      ...(platform.app.os === 'win32' ? { iconPath } : {}),
      bridgeScript,
    });
    this.window = window;

    window.on('close', this.options.onCloseRequested);
    window.on('query-session-end', this.options.onQuerySessionEnd);
    window.on('session-end', this.options.onSessionEnd);
    window.on('load-start', () => this.forgetPage());
    window.on('load-finish', () => {
      this.loaded = true;
    });
    window.on('load-fail', (code, description) => console.error('[Main] Failed to load:', code, description));
    window.on('crashed', () => {
      console.error('[Main] The page crashed');
      this.forgetPage();
      // The title bar is the page's: without it the window could not even be closed.
      setTimeout(() => window.reload().catch(() => {}), CRASH_RELOAD_MS);
    });
    window.on('closed', () => this.handleClosed(window));

    // A failed load is reported by its event.
    window.loadPage('index.html').catch(() => {});
    if (this.options.developerTools) window.openDeveloperTools();
    return window;
  }

  show(): boolean {
    return showMainWindow(this.current);
  }

  /** Dropped when there is no page. */
  send<Name extends EventTo<'main'>>(event: Name, ...payload: EventPayload<Name>): void {
    this.current?.send(event, ...payload);
  }

  private forgetPage(): void {
    this.loaded = false;
    this.dialogReady = false;
    this.options.onPageGone();
  }

  private handleClosed(window: PlatformWindow): void {
    if (this.window !== window) return;
    this.forgetPage();
    this.options.onClosed();
    this.window = null;
    setImmediate(() => {
      if (!this.window && this.options.mayReopen()) this.create();
    });
  }
}
