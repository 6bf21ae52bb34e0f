/*
 * Finds invite tokens and usernames in start arguments and URLs, and holds the latest of each. The
 * constructor only stores what the first start brought. Later links meet in `open`, which stores
 * them, sees to a main window and sends the event.
 */
import { findInviteToken, findUserLinkUsername, parseInviteDeepLink, parseUserDeepLink } from './invite-link';
import type { MainWindow } from './main-window';

export interface DeepLinksOptions {
  mainWindow: MainWindow;
  /** Windows can be opened. */
  isReady: () => boolean;
  closeImageViewer: () => void;
}

/**
 * Links into the application. The last of each kind waits until the page takes it; a running page also gets an
 * event, which leaves it waiting.
 */
export class DeepLinks {
  private inviteToken: string | null;
  private username: string | null;

  constructor(
    private readonly options: DeepLinksOptions,
    argv: readonly string[],
  ) {
    this.inviteToken = findInviteToken(argv);
    this.username = findUserLinkUsername(argv);
  }

  static areIn(argv: readonly string[]): boolean {
    return findInviteToken(argv) !== null || findUserLinkUsername(argv) !== null;
  }

  /** Delivers what a later start brought. */
  openFrom(argv: readonly string[]): void {
    this.open(findInviteToken(argv), findUserLinkUsername(argv));
  }

  openUrl(url: string): void {
    this.open(parseInviteDeepLink(url), parseUserDeepLink(url));
  }

  /**
   * Hands the token over once; a second call gets null until another link arrives.
   */
  consumeInviteToken(): string | null {
    const token = this.inviteToken;
    this.inviteToken = null;
    return token;
  }

  consumeUsername(): string | null {
    const username = this.username;
    this.username = null;
    return username;
  }

  private open(inviteToken: string | null, username: string | null): void {
    const { mainWindow, closeImageViewer } = this.options;
    // Null means that this link brought no invite, so a token still waiting is kept.
    if (inviteToken !== null) {
      // Stored before the window is made, so a new page that asks for it finds it.
      this.inviteToken = inviteToken;
      this.ensureWindow();
      mainWindow.send('invite:open', inviteToken);
    }
    if (username !== null) {
      this.username = username;
      closeImageViewer();
      this.ensureWindow();
      mainWindow.show();
      mainWindow.send('user-link:open', username);
    }
  }

  private ensureWindow(): void {
    // Before windows can be opened, the link just waits.
    if (!this.options.mainWindow.current && this.options.isReady()) this.options.mainWindow.create();
  }
}
