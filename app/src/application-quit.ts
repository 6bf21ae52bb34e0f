import type { CancellableEvent } from '@nadri/desktop-platform/platform';
import type { ApplicationQuitReason } from './app-lifecycle';

/** How long a quit waits for the page's last work. */
const PAGE_SHUTDOWN_TIMEOUT_MS = 1500;
/** Windows asks first and may then call the shutdown off without a word. */
const UNCONFIRMED_SHUTDOWN_MS = 30_000;

export interface ApplicationQuitOptions {
  isPackaged: boolean;
  /** Raises the platform's before-quit event. */
  quit: () => void;
  /** Sends the handshake's id to the page; false when no loaded page could answer. */
  askPageToShutDown: (requestId: number) => boolean;
  /** Brings the main window forward and lets its page guard the recovery kit. */
  showRecoveryGuard: () => void;
  /** An update that the recovery kit has held up may go on. */
  onRecoveryScreenClosed: () => void;
  /** The quit goes ahead: windows other than the main one close first. */
  closeViewers: () => void;
  /** A shutdown of the computer that had been announced did not come. */
  onShutdownCalledOff: () => void;
}

/** Knows why the application quits and lets the page finish first. */
export class ApplicationQuit {
  private isRecoveryScreenShown = false;
  private currentReason: ApplicationQuitReason | null = null;
  private unconfirmedShutdown: NodeJS.Timeout | null = null;
  private lastRequestId = 0;
  private readonly waiting = new Map<number, () => void>();

  constructor(private readonly options: ApplicationQuitOptions) {}

  get reason(): ApplicationQuitReason | null {
    return this.currentReason;
  }

  /** The page shows the recovery kit: only the end of the system's session may quit now. */
  get recoveryScreenActive(): boolean {
    return this.isRecoveryScreenShown;
  }

  /** The page does its last work, which neither a second click nor the system cuts short. The quit goes on by itself. */
  get isPageFinishing(): boolean {
    return this.waiting.size > 0;
  }

  setRecoveryScreen(isShown: boolean): void {
    if (isShown === this.isRecoveryScreenShown) return;
    this.isRecoveryScreenShown = isShown;
    if (!isShown) this.options.onRecoveryScreenClosed();
  }

  request(reason: ApplicationQuitReason): void {
    if (this.recoveryScreenActive && reason !== 'system_shutdown') {
      this.options.showRecoveryGuard();
      return;
    }
    if (this.currentReason && !this.unconfirmedShutdown) return;
    this.setReason(reason);
    void this.waitForPage().then(() => this.options.quit());
  }

  /** An update installs itself: the quit follows without the page's handshake. */
  beginUpdate(): void {
    this.setReason('update');
  }

  /** The system asks whether its session may end. */
  announceSystemShutdown(): void {
    if (this.currentReason) return;
    this.currentReason = 'system_shutdown';
    this.unconfirmedShutdown = setTimeout(() => {
      this.setReason(null);
      this.options.onShutdownCalledOff();
    }, UNCONFIRMED_SHUTDOWN_MS);
  }

  /** The system's session ends. */
  confirmSystemShutdown(): void {
    if (!this.currentReason || this.unconfirmedShutdown) this.setReason('system_shutdown');
  }

  /**
   * The system asks the process to end, as at the end of a session on Linux. The page still gets its last moment, but
   * the recovery kit can't hold the system up.
   */
  handleTermination(): void {
    if (this.recoveryScreenActive) this.confirmSystemShutdown();
  }

  handleBeforeQuit(event: CancellableEvent): void {
    if (this.recoveryScreenActive && this.currentReason !== 'system_shutdown') {
      event.preventDefault();
      this.setReason(null);
      this.options.showRecoveryGuard();
      return;
    }
    if (!this.currentReason || this.isPageFinishing) {
      event.preventDefault();
      this.request(this.options.isPackaged ? 'application_menu' : 'development');
      return;
    }
    this.options.closeViewers();
  }

  /** The page has finished its last work. */
  releasePage(requestId: number): void {
    this.waiting.get(requestId)?.();
  }

  /** Nothing is waited for any longer. */
  close(): void {
    if (this.unconfirmedShutdown) clearTimeout(this.unconfirmedShutdown);
    for (const release of this.waiting.values()) release();
  }

  private setReason(reason: ApplicationQuitReason | null): void {
    if (this.unconfirmedShutdown) clearTimeout(this.unconfirmedShutdown);
    this.unconfirmedShutdown = null;
    this.currentReason = reason;
  }

  private waitForPage(): Promise<void> {
    const requestId = ++this.lastRequestId;
    return new Promise((resolve) => {
      const release = () => {
        clearTimeout(timeout);
        this.waiting.delete(requestId);
        resolve();
      };
      const timeout = setTimeout(release, PAGE_SHUTDOWN_TIMEOUT_MS);
      this.waiting.set(requestId, release);
      if (!this.options.askPageToShutDown(requestId)) release();
    });
  }
}
