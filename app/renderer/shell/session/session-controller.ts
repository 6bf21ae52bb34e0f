import type { LegalStatus, OwnProfile, User } from '@nadri/api-client';
import { ApiError } from '@nadri/api-client';
import { clearAttachmentRegistry } from '@nadri/shared/e2ee/attachment-registry';
import { readSessionClaims } from '../../core/access-token';
import type { AccountServices } from '../../core/account-services';
import { beforeClosing } from '../../core/closing';
import { isPageOnline } from '../../core/page-environment';
import { REPEATED_ANSWER_MS, type SessionRefresher } from '../../core/session-refresh';
import { within } from '../../core/time-limit';
import { UserError } from '../../core/user-error';
import { genericActionFailureText, userErrorMessage } from '../../core/user-error-message';
import type { OfflineChats } from '../../platform/browser/offline/offline-chats';
import type { WebPushController } from '../../platform/browser/push/web-push-controller';
import type { SavedAccount } from '../browser/saved-account';

export type AuthState = 'restoring' | 'unauthenticated' | 'authenticated';

/** What the window shows of the signed-in session. */
export interface SessionView {
  authState: AuthState;
  currentUser: User | null;
  /** The service has not confirmed the sign-out yet. */
  signingOut: boolean;
  /** Its services. They outlive an expired session, but neither a sign-out nor another account's sign-in. */
  account: AccountServices | null;
  /** A browser shows what it has of the account, since the service is out of reach. */
  savedOnly: boolean;
  /** A status that forbids the workspace until documents are accepted. */
  legalStatus: LegalStatus | null;
  legalStatusUnavailable: boolean;
  legalRetryPending: boolean;
  /** Why the user has to sign in again. */
  sessionMessage: string | null;
  connectionNotice: string | null;
  verificationEmailNotice: string;
  verificationEmailSending: boolean;
}

/** From "Выйти" on, also after that has failed, until nobody is signed in or the user goes on here. */
interface Leaving {
  readonly allSessions: boolean;
  /** What the user has just written is to go out first. Once `signingOut` is over, they are asked whether to wait for it. */
  awaitsLastWords: boolean;
}

export interface SessionDependencies {
  getSession(): { accessToken: string; refreshToken: string } | null;
  removeToken(): void;
  createAccountServices(userId: string | null): AccountServices;
  telemetry: { authorize(accessToken: string | null): void };
  realtime: { connect(accessToken: string): void; announceClosing(): void; disconnect(): void };
  refresher: Pick<SessionRefresher, 'refresh' | 'cancel' | 'beginSession' | 'expireCurrentSession'>;
  /** Brings to the service what the user has just written. */
  sendLastWords?(): Promise<void>;
  webPush?: Pick<WebPushController, 'unbind' | 'endAtOnce' | 'rebind'> | undefined;
  // In a browser only
  offline?:
    | Pick<
        OfflineChats,
        | 'startOfflineSession'
        | 'joinOfflineSession'
        | 'endOfflineSession'
        | 'onOtherOfflineSession'
        | 'setLeaving'
        | 'isLeaving'
        | 'isOfFormerUser'
      >
    | undefined;
  openSavedAccount?: (() => Promise<SavedAccount>) | undefined;
}

const LAST_WORDS_MS = 15_000;
const UNSENT =
  'Последние сообщения, изменения и черновики ещё не отправлены. Подождите немного. Чтобы всё равно выйти, нажмите «Выйти» ещё раз.';

export const RESTORE_RETRY_MS = 15_000;
/** For what follows the refresh of a restore: a lost response must not keep the next attempt waiting. */
const RESTORE_STEPS_MS = 15_000;

/** Whoever comes back to the window sooner has hardly changed the own profile on another device. */
const PROFILE_AGE_MS = 60_000;

/** Then a browser shows what it has. */
const SERVICE_PATIENCE_MS = 3_000;

export const INTERRUPTED = 'Связь с сервером временно прервана. Nadri повторит подключение автоматически.';
const UNCONFIRMED = 'Не удалось подтвердить выход. Проверьте подключение и повторите.';
const EXPIRED = 'Сессия истекла. Войдите снова';
const MAIL_SENT = 'Письмо отправлено. Проверьте входящие и спам.';
const MAIL_FAILED = 'Не удалось отправить письмо. Попробуйте позже.';

/** Nothing stands between the user and the workspace. */
const UNHINDERED = {
  savedOnly: false,
  legalStatus: null,
  legalStatusUnavailable: false,
  sessionMessage: null,
};
const SIGNED_OUT = {
  ...UNHINDERED,
  authState: 'unauthenticated',
  currentUser: null,
  signingOut: false,
  legalRetryPending: false,
  connectionNotice: null,
  verificationEmailNotice: '',
  verificationEmailSending: false,
} as const;

/**
 * The states of a session: restored at start, signed in, held at the legal documents, ended. Every asynchronous step
 * remembers the epoch it started in and drops its result when a sign-in, sign-out or expiry moved it.
 */
export class SessionController {
  private view: SessionView;
  private readonly listeners = new Set<() => void>();
  private epoch = 0;
  /**
   * The access token of the stored session while the service has yet to let it in. A session that the sign-in screen
   * stores is left to that screen, which needs it to get the history.
   */
  private waiting: string | null = null;
  /** The epoch whose restore is under way. */
  private restoring: number | null = null;
  private leaving: Leaving | null = null;
  // Both on the monotonic clock
  /** When the last attempt to restore the session in a visible page began. */
  private askedInSightAt = Number.NEGATIVE_INFINITY;
  private userCheckedAt = Number.NEGATIVE_INFINITY;

  constructor(private readonly services: SessionDependencies) {
    this.waitForService();
    const authState = services.getSession() ? 'restoring' : 'unauthenticated';
    this.view = { ...SIGNED_OUT, account: null, authState };
    window.addEventListener('pagehide', this.handleClosing);
    beforeClosing(this.handleClosing);
  }

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  getSnapshot = (): SessionView => this.view;

  private set(change: Partial<SessionView>): void {
    this.view = { ...this.view, ...change };
    const { account, savedOnly } = this.view;
    if (account) account.savedOnly = savedOnly;
    for (const listener of this.listeners) listener();
  }

  /** Returns a function that says whether no sign-in, sign-out or expiry has come since. */
  private remember(): () => boolean {
    const { epoch } = this;
    return () => epoch === this.epoch;
  }

  /** Gives the token to the services of its account: those there are, or new ones in place of another account's. */
  private authorize(accessToken: string): AccountServices {
    const userId = readSessionClaims(accessToken)?.userId ?? null;
    if (userId !== (this.view.account?.userId ?? null)) this.dropAccount();
    const account = this.view.account ?? this.services.createAccountServices(userId);
    if (account !== this.view.account) this.set({ account });
    account.authorize(accessToken);
    this.services.telemetry.authorize(accessToken);
    return account;
  }

  private dropAccount(): void {
    const { account } = this.view;
    if (!account) return;
    account.close();
    this.services.realtime.disconnect();
    clearAttachmentRegistry();
    this.set({ account: null });
  }

  private currentAccount(): AccountServices {
    const accessToken = this.services.getSession()?.accessToken;
    const account = this.view.account ?? (accessToken && this.authorize(accessToken));
    if (!account) throw new Error('No account is signed in');
    return account;
  }

  private waitForService(): void {
    this.waiting = this.services.getSession()?.accessToken ?? null;
  }

  private isWaiting(): boolean {
    return this.waiting !== null && this.waiting === this.services.getSession()?.accessToken;
  }

  /** Restores a stored session, repeatedly until the service responds. Returns a function that stops it. */
  startRestore(): () => void {
    const attempt = () => void this.attemptRestore();
    attempt();
    const timer = setInterval(attempt, RESTORE_RETRY_MS);
    window.addEventListener('online', attempt);
    document.addEventListener('visibilitychange', attempt);
    const unsubscribe = this.services.offline?.onOtherOfflineSession(this.handleOtherTab);
    return () => {
      unsubscribe?.();
      clearInterval(timer);
      window.removeEventListener('online', attempt);
      document.removeEventListener('visibilitychange', attempt);
    };
  }

  private async attemptRestore(): Promise<void> {
    const { epoch } = this;
    if (this.restoring === epoch || !this.isWaiting()) return;
    const now = performance.now();
    // Tabs that nobody looks at would all ask at once. But an answer that was lost is repeated for a short time only.
    if (!document.hidden) this.askedInSightAt = now;
    else if (this.services.offline && now - this.askedInSightAt > REPEATED_ANSWER_MS) return;
    this.restoring = epoch;
    try {
      await this.runRestore(this.remember());
    } catch (error) {
      if (epoch !== this.epoch) return;
      console.warn('[auth] session restore failed', error);
      this.handleTransientFailure();
    } finally {
      if (this.restoring === epoch) this.restoring = null;
    }
  }

  private async runRestore(isCurrent: () => boolean): Promise<void> {
    const { refresher } = this.services;
    const impatience = setTimeout(() => void this.openSaved(false), SERVICE_PATIENCE_MS);
    const outcome = await refresher.refresh('startup').finally(() => clearTimeout(impatience));
    if (!isCurrent()) return;
    if (outcome === 'transient-failure') await this.openSaved(true);
    if (outcome !== 'success') return;
    let isOver = false;
    const steps = this.enterRestored(() => !isOver && isCurrent() && this.isWaiting());
    await within(RESTORE_STEPS_MS, steps).finally(() => {
      isOver = true;
    });
  }

  /** The service hasn't responded at once. */
  handleFirstFailure = (): void => void this.openSaved(!isPageOnline());

  /** Without the service, a browser opens what it has of the account. Attempts to restore the session go on. */
  private async openSaved(isLastResort: boolean): Promise<void> {
    const { openSavedAccount, createAccountServices, offline } = this.services;
    if (!openSavedAccount || this.view.authState !== 'restoring') return;
    // What is saved is not shown to whoever comes next.
    if (offline?.isLeaving()) {
      if (isLastResort) this.removeSession(null);
      return;
    }
    const isCurrent = this.remember();
    const saved = await openSavedAccount();
    if (!isCurrent() || this.view.authState !== 'restoring') return;
    if ('user' in saved) {
      const { user } = saved;
      if (this.view.account && this.view.account.userId !== user.id) return;
      const account = this.view.account ?? createAccountServices(user.id);
      this.set({ account, currentUser: user, savedOnly: true, authState: 'authenticated' });
    } else if (isLastResort) {
      this.set({ authState: 'unauthenticated', sessionMessage: saved.message });
    }
  }

  /** The browser's one session now belongs to another tab. */
  private readonly handleOtherTab = (isSignIn: boolean): void => {
    // Otherwise that tab may go on, and needs the cookie which a refresh under way brings.
    if (isSignIn) this.services.refresher.cancel();
    this.services.removeToken();
    this.endSession(null);
  };

  private async enterRestored(isCurrent: () => boolean): Promise<void> {
    const { refresher, offline } = this.services;
    const accessToken = this.services.getSession()?.accessToken;
    if (!accessToken) return;
    const account = this.authorize(accessToken);
    if (offline?.isLeaving() && !this.leaving) {
      await this.signOutAtOnce();
      return;
    }
    let user: User | null;
    try {
      user = await account.authApi.me();
    } catch (error) {
      if (!(error instanceof ApiError) || error.status !== 401) throw error;
      if (isCurrent()) refresher.expireCurrentSession();
      return;
    }
    if (!isCurrent()) return;
    if (!user) {
      console.warn('[auth] invalid /auth/me response on restore');
      refresher.expireCurrentSession();
      return;
    }
    this.set({ currentUser: user });
    await this.enterWorkspace(isCurrent);
    // The service has yet to say whether documents are due.
    if (this.waiting !== null) return;
    const { leaving, view } = this;
    // Tries the sign-out that has failed here again, now that the last words can go out first.
    if (offline?.isLeaving() && leaving && !leaving.awaitsLastWords && !view.signingOut) {
      void this.logout(leaving.allSessions);
    }
  }

  /** Opens the workspace, unless a legal screen is due or the response comes too late. */
  private async enterWorkspace(isCurrent: () => boolean): Promise<void> {
    let status: LegalStatus;
    try {
      status = await this.currentAccount().authApi.getLegalStatus();
    } catch (error) {
      // What is saved can still be read until the connection lasts.
      if (this.view.savedOnly) throw error;
      if (isCurrent()) this.holdAtGate(null);
      return;
    }
    if (!isCurrent()) return;
    if (!status.canUseAuthenticatedRuntime) this.services.offline?.endOfflineSession();
    this.handleLegalAccepted(status);
  }

  handleLegalAccepted = (status: LegalStatus): void => {
    if (status.canUseAuthenticatedRuntime) this.openWorkspace();
    else this.holdAtGate(status);
  };

  /** Null: the service doesn't say which documents are missing, and is asked again. */
  private holdAtGate(legalStatus: LegalStatus | null): void {
    if (legalStatus) this.waiting = null;
    else this.waitForService();
    this.services.realtime.disconnect();
    const legalStatusUnavailable = !legalStatus;
    this.set({ ...UNHINDERED, legalStatus, legalStatusUnavailable, authState: 'unauthenticated' });
  }

  /** Reads the token again: it may have been replaced meanwhile. */
  private openWorkspace(): void {
    const accessToken = this.services.getSession()?.accessToken;
    if (!accessToken) return;
    this.waiting = null;
    this.handleConnected();
    // First, since what starts with the workspace asks it for its chats.
    this.services.realtime.connect(accessToken);
    this.set({ ...UNHINDERED, authState: 'authenticated' });
  }

  /** The sign-in screen stored a session. */
  handleAuthSuccess = async (accessToken: string, verificationEmailSent?: boolean): Promise<void> => {
    this.endSession(null);
    this.services.offline?.startOfflineSession(accessToken);
    this.services.refresher.beginSession();
    if (verificationEmailSent !== undefined) {
      const notice = verificationEmailSent ? MAIL_SENT : 'Аккаунт создан. Не удалось отправить письмо.';
      this.set({ verificationEmailNotice: notice });
    }
    const isCurrent = this.remember();
    try {
      // A token that doesn't name its account may belong to another one.
      if (!readSessionClaims(accessToken)) this.dropAccount();
      const user = await this.authorize(accessToken).authApi.me();
      if (!isCurrent()) return;
      if (!user) {
        console.warn('[auth] invalid /auth/me response on login');
        this.refuseSession(genericActionFailureText);
        return;
      }
      this.set({ currentUser: user });
      await this.enterWorkspace(isCurrent);
    } catch (error) {
      if (!isCurrent()) return;
      console.warn('[auth] session validation failed', error);
      // Without a message the screen would look as if nothing had been sent.
      this.refuseSession(userErrorMessage(error));
    }
  };

  /** Nobody is to be signed in, though a browser has a cookie. */
  private refuseSession(sessionMessage: string): void {
    this.services.offline?.setLeaving(true);
    this.removeSession(sessionMessage);
  }

  retryLegalStatus = async (): Promise<void> => {
    if (this.view.legalRetryPending) return;
    if (!this.services.getSession()) {
      await this.logout();
      return;
    }
    this.staySignedIn();
    const isCurrent = this.remember();
    this.set({ legalRetryPending: true });
    // A restore may be faster.
    await this.enterWorkspace(() => isCurrent() && this.isWaiting());
    if (isCurrent()) this.set({ legalRetryPending: false });
  };

  /** Nothing keeps the access token fresh while the user reads: one that ended meanwhile is replaced here. */
  acceptLegalDocuments = async (documentCodes: string[], requestId: string): Promise<LegalStatus> => {
    const { refresher } = this.services;
    const { authApi } = this.currentAccount();
    this.staySignedIn();
    try {
      return await authApi.acceptLegalDocuments(documentCodes, requestId);
    } catch (error) {
      const refused = error instanceof ApiError && error.status === 401;
      if (!refused || (await refresher.refresh('startup')) !== 'success') throw error;
      return authApi.acceptLegalDocuments(documentCodes, requestId);
    }
  };

  handleResendVerificationEmail = async (): Promise<void> => {
    if (this.view.verificationEmailSending) return;
    const isCurrent = this.remember();
    this.set({ verificationEmailSending: true });
    let notice: string;
    try {
      const { sent } = await this.currentAccount().authApi.resendVerificationEmail();
      notice = sent ? MAIL_SENT : MAIL_FAILED;
      // Nothing is sent to an address that was confirmed meanwhile, perhaps on a phone.
      if (!sent) await this.readUser();
    } catch (error) {
      const tooMany = error instanceof ApiError && error.status === 429;
      notice = tooMany ? 'Слишком много попыток. Попробуйте позже.' : MAIL_FAILED;
    }
    if (isCurrent()) this.set({ verificationEmailSending: false, verificationEmailNotice: notice });
  };

  /** The user may have confirmed the address in a browser, or changed the name on another device. */
  checkUser = async (): Promise<void> => {
    const { authState, currentUser } = this.view;
    const isRecent = performance.now() - this.userCheckedAt < PROFILE_AGE_MS;
    if (authState !== 'authenticated' || (isRecent && currentUser?.emailVerifiedAt !== null)) return;
    this.userCheckedAt = performance.now();
    if (!(await this.readUser())) this.userCheckedAt = Number.NEGATIVE_INFINITY;
  };

  /** What the service has stored of the signed-in user. It needn't say how others see them now: the account does. */
  updateUser = (user: OwnProfile): void => {
    this.mergeUser(user);
    if (user.displayName === undefined) void this.readUser();
  };

  /** Returns whether the service has answered. */
  private async readUser(): Promise<boolean> {
    const { account, currentUser } = this.view;
    const user = await account?.authApi.me().catch(() => null);
    // What has been saved meanwhile is newer.
    if (user && this.view.currentUser === currentUser) this.mergeUser(user);
    return !!user;
  }

  /** A record of somebody who has left meanwhile is dropped. */
  private mergeUser(user: OwnProfile): void {
    const { currentUser } = this.view;
    if (currentUser?.id !== user.id) return;
    const merged = { ...currentUser, ...user };
    if (JSON.stringify(merged) !== JSON.stringify(currentUser)) this.set({ currentUser: merged });
  }

  /** Whoever signs out may never open this device again. */
  private async waitForLastWords(): Promise<void> {
    const { sendLastWords } = this.services;
    if (!sendLastWords || !isPageOnline()) return;
    await within(LAST_WORDS_MS, sendLastWords()).catch((cause) => {
      throw new UserError(UNSENT, { cause });
    });
  }

  /** Whoever closes the page after "Выйти" doesn't expect to be signed in at the next start, or to leave drafts behind. */
  private readonly handleClosing = async (): Promise<void> => {
    const { leaving, view } = this;
    if (!leaving) return;
    const { offline } = this.services;
    // On the desktop, whoever closes the application when asked whether to wait for the last words has chosen to stay.
    // In a browser somebody else may come next, unless its user has gone on in another tab.
    const stays = offline ? !offline.isLeaving() : leaving.awaitsLastWords;
    if (stays && !view.signingOut) return;
    offline?.setLeaving(true);
    await this.signOutAtOnce();
  };

  /** Doesn't wait for the service. If it can't be told now, the next start of a browser tries again. */
  private async signOutAtOnce(): Promise<void> {
    const { account } = this.view;
    const request = this.askToSignOut(account).catch(() => {});
    this.services.webPush?.endAtOnce();
    // Its services are closed last, or the request would be taken back.
    account?.authorize(null);
    this.set({ account: null });
    this.removeSession(null);
    clearAttachmentRegistry();
    await request;
    account?.close();
  }

  private async askToSignOut(account: AccountServices | null): Promise<void> {
    try {
      await (this.leaving?.allSessions ? account?.authApi.logoutAll() : account?.authApi.logoutSession());
    } catch (cause) {
      // The service has forgotten the session already.
      if (cause instanceof ApiError && cause.status === 401) return;
      throw new UserError(UNCONFIRMED, { cause });
    }
  }

  /** The account stays signed in here until the service has confirmed the sign-out. Returns whether it is signed out. */
  logout = async (allSessions = false): Promise<boolean> => {
    const { webPush, realtime, offline, getSession } = this.services;
    const { account, signingOut } = this.view;
    const wasAsked = !signingOut && this.leaving?.awaitsLastWords;
    // Whoever ends all sessions may have somebody else in one of them.
    const leaving: Leaving = { allSessions, awaitsLastWords: !allSessions && !wasAsked };
    // Until another "Выйти" takes its place, or the session ends.
    const isCurrent = () => this.leaving === leaving;
    const isSameSession = this.remember();
    this.leaving = leaving;
    // First: a browser may break down, or be closed while it is too busy to say so.
    offline?.setLeaving(true);
    this.set({ signingOut: true, connectionNotice: null });
    // The rest may take a while, and nobody hears on who has left.
    realtime.announceClosing();
    try {
      if (leaving.awaitsLastWords) await this.waitForLastWords();
      leaving.awaitsLastWords = false;
      if (isCurrent() && account) await webPush?.unbind(account.webPushApi);
      if (!isCurrent()) return !this.leaving;
      await this.askToSignOut(account).catch((error) => {
        if (isCurrent() && account && getSession()) void webPush?.rebind(account.webPushApi);
        throw error;
      });
    } catch (error) {
      if (isCurrent()) {
        // What was written in another tab meanwhile was a last word, too.
        offline?.setLeaving(true);
        this.set({ signingOut: false, connectionNotice: userErrorMessage(error) });
      }
      if (getSession()) return false;
    }
    // A user who has signed in meanwhile stays signed in.
    if (isSameSession()) this.removeSession(null);
    return true;
  };

  /** Another token for the running session; in a browser another tab may have signed in someone else. */
  handleRefreshedToken = (accessToken: string): void => {
    const { offline } = this.services;
    // Whoever wants to leave does so with it.
    if (offline?.isOfFormerUser(accessToken) && !offline.isLeaving()) {
      this.refuseSession(EXPIRED);
      return;
    }
    if (this.waiting !== null) this.waitForService();
    const userId = readSessionClaims(accessToken)?.userId ?? null;
    const { account } = this.view;
    if (account && userId !== account.userId) this.restoreOther();
    else this.authorize(accessToken);
  };

  /** Ends everything of the account here, then opens the one that the browser's session belongs to now. */
  private restoreOther(): void {
    this.services.offline?.joinOfflineSession();
    this.endSession(null);
    this.dropAccount();
    this.waitForService();
    this.set({ authState: 'restoring' });
    void this.attemptRestore();
  }

  /** A connection that is not there yet waits until its user is known and may use it. */
  renewConnection = (accessToken: string): void => {
    const { authState, savedOnly } = this.view;
    if (authState === 'authenticated' && !savedOnly) this.services.realtime.connect(accessToken);
  };

  /** The refresher found the session refused and has removed it. */
  handleSessionExpired = (): void => {
    const { offline } = this.services;
    // A browser asks for a session at every start, without knowing whether its cookie stands for one.
    const isExpected = offline && (!this.view.account || offline.isLeaving());
    this.endSession(isExpected ? null : EXPIRED);
  };

  handleRecovered = (): void => {
    this.handleConnected();
    window.dispatchEvent(new Event('nadri:session-refreshed'));
  };

  /** Whether the user still wants to leave is not for the connection to say. */
  handleConnected = (): void => {
    if (!this.leaving && this.view.connectionNotice) this.set({ connectionNotice: null });
  };

  handleTransientFailure = (): void => {
    if (!this.leaving) this.set({ connectionNotice: INTERRUPTED });
    window.dispatchEvent(new Event('nadri:session-refresh-failed'));
  };

  /** The user has read it and goes on here. */
  clearConnectionNotice = (): void => {
    this.staySignedIn();
    this.handleConnected();
  };

  /** The user goes on here, whatever they wanted before, be it in another tab. A sign-out under way isn't broken off. */
  staySignedIn = (): void => {
    const { signingOut, currentUser } = this.view;
    // Not whoever types at the sign-in screen.
    if (signingOut || !currentUser) return;
    if (this.services.offline?.isLeaving()) this.services.offline.setLeaving(false);
    if (!this.leaving) return;
    this.leaving = null;
    this.set({ connectionNotice: null });
  };

  /** Ends the session and forgets its tokens. */
  private removeSession(sessionMessage: string | null): void {
    this.services.refresher.cancel();
    // Work under way must not renew a token with the cookie of another tab.
    this.services.removeToken();
    this.endSession(sessionMessage);
  }

  /** Ends whatever there was, but keeps the services of the account for its next sign-in, unless its user wants to leave. */
  private endSession(sessionMessage: string | null): void {
    const { leaving } = this;
    this.leaving = null;
    this.epoch += 1;
    this.waiting = null;
    this.view.account?.authorize(null);
    this.services.telemetry.authorize(null);
    this.services.realtime.disconnect();
    this.set({ ...SIGNED_OUT, sessionMessage: leaving ? null : sessionMessage });
    // A sign-out that is refused now would be repeated with the token of the next session.
    if (leaving) this.dropAccount();
  }
}
