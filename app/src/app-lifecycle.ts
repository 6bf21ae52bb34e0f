import type { CancellableEvent, PlatformWindow } from '@nadri/desktop-platform/platform';
import type { CloseActionResponse, CloseBehavior, CloseDialogResult } from './app-close-types';

export const TRAY_UNAVAILABLE_MESSAGE = 'Не удалось свернуть Nadri в трей. Окно останется открытым.';

/** Why the application quits. */
export type ApplicationQuitReason =
  | 'tray'
  | 'close_behavior'
  | 'close_dialog'
  | 'update'
  | 'system_shutdown'
  | 'application_menu'
  | 'development';

/** Brings a window forward; false when there is none. */
export function showMainWindow(window: PlatformWindow | null): boolean {
  if (!window || window.isDestroyed) return false;
  if (window.isMinimized) window.restore();
  window.show();
  window.raise();
  window.focus();
  return true;
}

export interface CloseRequestOptions {
  getBehavior: () => CloseBehavior;
  setBehavior: (behavior: CloseBehavior) => void;
  getQuitReason: () => ApplicationQuitReason | null;
  hasTray: () => boolean;
  /** Asks the page to show its dialog; false when it can't. */
  showCloseDialog: () => boolean;
  showFallbackCloseDialog: () => Promise<CloseDialogResult>;
  showTrayUnavailableError: () => void;
  hideMainWindow: () => void;
  /** Tells the page that its window is in the tray, although nobody was asked. */
  announceHidden: () => void;
  closeAuxiliaryViewer: () => void;
  requestQuit: (reason: ApplicationQuitReason) => void;
}

const CANCEL: CloseDialogResult = { action: 'cancel', remember: false };

/** Decides what the main window's close button does. At most one close dialog is open at a time. */
export class CloseRequestController {
  private dialogPending: 'page' | 'native' | null = null;

  constructor(private readonly options: CloseRequestOptions) {}

  handleCloseRequest(event: CancellableEvent): void {
    const { getBehavior, getQuitReason, requestQuit, showCloseDialog, announceHidden } = this.options;
    if (getQuitReason()) return;
    event.preventDefault();
    const behavior = getBehavior();
    if (behavior === 'quit') {
      requestQuit('close_behavior');
      return;
    }
    if (behavior === 'minimize_to_tray') {
      if (this.minimizeToTray(false).ok) announceHidden();
      return;
    }
    if (this.dialogPending) return;
    if (showCloseDialog()) {
      this.dialogPending = 'page';
      return;
    }
    this.dialogPending = 'native';
    void this.askNatively();
  }

  respond(result: CloseDialogResult): CloseActionResponse {
    if (!this.dialogPending) return { ok: true };
    if (result.action === 'minimize_to_tray') return this.minimizeToTray(result.remember);
    if (result.action === 'quit') {
      if (result.remember) this.options.setBehavior('quit');
      this.dialogPending = null;
      this.options.requestQuit('close_dialog');
      return { ok: true };
    }
    this.dialogPending = null;
    return { ok: true };
  }

  /** The page that showed the dialog is gone, and nobody will answer. */
  dropPageDialog(): void {
    if (this.dialogPending === 'page') this.dialogPending = null;
  }

  minimizeToTray(remember: boolean): CloseActionResponse {
    const { hasTray, showTrayUnavailableError, setBehavior, closeAuxiliaryViewer, hideMainWindow } =
      this.options;
    if (!hasTray()) {
      showTrayUnavailableError();
      return { ok: false, error: TRAY_UNAVAILABLE_MESSAGE };
    }
    if (remember) setBehavior('minimize_to_tray');
    this.dialogPending = null;
    closeAuxiliaryViewer();
    hideMainWindow();
    return { ok: true };
  }

  private async askNatively(): Promise<void> {
    const result = await this.options.showFallbackCloseDialog().catch(() => CANCEL);
    if (!this.respond(result).ok) this.respond(CANCEL);
  }
}
