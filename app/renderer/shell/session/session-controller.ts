import type { LegalStatus, OwnProfile, User } from '@nadri/api-client';
import { ApiError } from '@nadri/api-client';
import { clearAttachmentRegistry } from '@nadri/shared/e2ee/attachment-registry';
import { readSessionClaims } from '../../core/access-token';
import type { AccountServices } from '../../core/account-services';
import { beforeClosing } from '../../core/closing';
import { isPageOnline } from '../../core/page-environment';
import type { SessionRefresher } from '../../core/session-refresh';
import { within } from '../../core/time-limit';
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
  /** Stays over an expired session; goes with a sign-out, or when another account signs in. */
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

export interface SessionDependencies {
  getSession(): { accessToken: string; refreshToken: string } | null;
  removeToken(): void;
  createAccountServices(userId: string | null): AccountServices;
  telemetry: { authorize(accessToken: string | null): void };
  realtime: { connect(accessToken: string): void; announceClosing(): void; disconnect(): void };
  refresher: Pick<SessionRefresher, 'refresh' | 'cancel' | 'expireCurrentSession'>;
  /** Brings to the service what the user has just written. */
  finishAccount?(): Promise<void>;
  webPush?: Pick<WebPushController, 'unbind' | 'rebind'> | undefined;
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
const MAIL_SENT = 'Письмо отправлено. Проверьте входящие и спам.';
const MAIL_FAILED = 'Не удалось отправить письмо. Попробуйте позже.';

/**
 * The states of a session: restored at start, signed in, held at the legal documents, ended. Every asynchronous step
 * remembers the epoch it started in and drops its result when a sign-in, sign-out or expiry moved it.
 */
export class SessionController {
  private view: SessionView;
  private readonly listeners = new Set<() => void>();
  private epoch = 0;
  /** Token with which the realtime connection was started; null while the workspace does not run. */
  private connectedAccessToken: string | null = null;
  private restored = false;
  /** On the monotonic clock. */
  private userCheckedAt = Number.NEGATIVE_INFINITY;
  /** Nobody is signed in. A session stored from now on is the sign-in screen's, which needs it to get the history. */
  private isClosed = false;
  /** The epoch whose restore is under way. */
  private restoring: number | null = null;
  /** A browser asks for a session at every start, without knowing whether its cookie stands for one. */
  private knowsSession: boolean;

  constructor(private readonly services: SessionDependencies) {
    this.knowsSession = !!services.getSession()?.accessToken;
    this.view = {
      authState: services.getSession() ? 'restoring' : 'unauthenticated',
      currentUser: null,
      signingOut: false,
      account: null,
      savedOnly: false,
      legalStatus: null,
      legalStatusUnavailable: false,
      legalRetryPending: false,
      sessionMessage: null,
      connectionNotice: null,
      verificationEmailNotice: '',
      verificationEmailSending: false,
    };
  }

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  getSnapshot = (): SessionView => this.view;

  private set(change: Partial<SessionView>): void {
    this.view = { ...this.view, ...change };
    for (const listener of this.listeners) listener();
  }

  /** Gives the token to the services of its account: those there are, or new ones in place of another account's. */
  private authorize(accessToken: string): AccountServices {
    this.knowsSession = true;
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
    this.connectedAccessToken = null;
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

  /** Restores a stored session, repeatedly until the service responds. Returns a function that stops it. */
  startRestore(): () => void {
    if (!this.services.getSession()) {
      this.set({ authState: 'unauthenticated' });
      return () => {};
    }
    this.epoch += 1;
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
    if (this.restored || this.isClosed || this.restoring === epoch || this.connectedAccessToken) return;
    if (!this.services.getSession()) return;
    // Tabs that nobody looks at would all ask at once.
    if (this.services.offline && document.hidden) return;
    this.restoring = epoch;
    try {
      await this.runRestore(epoch);
    } catch (error) {
      if (epoch !== this.epoch) return;
      console.warn('[auth] session restore failed', error);
      this.set({ connectionNotice: INTERRUPTED });
    } finally {
      if (this.restoring === epoch) this.restoring = null;
    }
  }

  private async runRestore(epoch: number): Promise<void> {
    const { refresher } = this.services;
    const impatience = setTimeout(() => void this.openSaved(false), SERVICE_PATIENCE_MS);
    const outcome = await refresher.refresh('startup').finally(() => clearTimeout(impatience));
    if (epoch !== this.epoch) return;
    if (outcome === 'transient-failure') await this.openSaved(true);
    if (outcome === 'expired' || outcome === 'no-session') {
      this.set({ authState: 'unauthenticated' });
      return;
    }
    if (outcome !== 'success') return;
    let isOver = false;
    const steps = this.enterRestored(() => !isOver && epoch === this.epoch);
    await within(RESTORE_STEPS_MS, steps).finally(() => {
      isOver = true;
    });
  }

  /** The service hasn't responded at once. */
  handleFirstFailure = (): void => void this.openSaved(!isPageOnline());

  /** Without the service, a browser opens what it has of the account. Attempts to restore the session go on. */
  private async openSaved(isLastResort: boolean): Promise<void> {
    const { openSavedAccount, createAccountServices } = this.services;
    if (!openSavedAccount || this.view.authState !== 'restoring') return;
    const { epoch } = this;
    const saved = await openSavedAccount();
    if (epoch !== this.epoch || this.view.authState !== 'restoring') return;
    if ('user' in saved) {
      const { user } = saved;
      if (this.view.account && this.view.account.userId !== user.id) return;
      const account = this.view.account ?? createAccountServices(user.id);
      account.savedOnly = true;
      this.knowsSession = true;
      this.set({ account, currentUser: user, savedOnly: true, authState: 'authenticated' });
    } else if (isLastResort) {
      this.set({ authState: 'unauthenticated', sessionMessage: saved.message });
    }
  }

  /** The browser's one session now belongs to another tab. */
  private readonly handleOtherTab = (): void => {
    this.epoch += 1;
    this.restored = true;
    this.services.refresher.cancel();
    // Work under way must not renew a token with the other tab's cookie.
    this.services.removeToken();
    this.close(null);
  };

  private async enterRestored(isCurrent: () => boolean): Promise<void> {
    const { refresher } = this.services;
    const accessToken = this.services.getSession()?.accessToken;
    if (!accessToken) return;
    const account = this.authorize(accessToken);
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
    if (await this.passLegalGate(isCurrent)) this.openWorkspace();
    if (isCurrent() && !this.view.legalStatusUnavailable) this.restored = true;
  }

  /** Returns whether the workspace may open; otherwise a legal screen is due, or the response came too late. */
  private async passLegalGate(isCurrent: () => boolean): Promise<boolean> {
    let status: LegalStatus;
    try {
      status = await this.currentAccount().authApi.getLegalStatus();
    } catch (error) {
      // What is saved can still be read until the connection lasts.
      if (this.view.savedOnly) throw error;
      if (isCurrent()) this.holdAtGate({ legalStatus: null, legalStatusUnavailable: true });
      return false;
    }
    if (!isCurrent()) return false;
    if (status.canUseAuthenticatedRuntime) return true;
    this.services.offline?.endOfflineSession();
    this.holdAtGate({ legalStatus: status, legalStatusUnavailable: false });
    return false;
  }

  private holdAtGate(gate: Pick<SessionView, 'legalStatus' | 'legalStatusUnavailable'>): void {
    this.connectedAccessToken = null;
    this.services.realtime.disconnect();
    this.set({ ...gate, savedOnly: false, authState: 'unauthenticated' });
  }

  /** Reads the token again: it may have been replaced meanwhile. */
  private openWorkspace(): void {
    const accessToken = this.services.getSession()?.accessToken;
    if (!accessToken) return;
    this.connectedAccessToken = accessToken;
    // First, since what starts with the workspace asks it for its chats.
    this.services.realtime.connect(accessToken);
    if (this.view.account) this.view.account.savedOnly = false;
    this.set({
      savedOnly: false,
      sessionMessage: null,
      legalStatus: null,
      legalStatusUnavailable: false,
      authState: 'authenticated',
    });
  }

  /** The sign-in screen stored a session. */
  handleAuthSuccess = async (accessToken: string, verificationEmailSent?: boolean): Promise<void> => {
    this.epoch += 1;
    const epoch = this.epoch;
    this.isClosed = false;
    this.services.offline?.setLeaving(false);
    this.services.offline?.startOfflineSession();
    this.services.refresher.cancel();
    this.set({
      sessionMessage: null,
      connectionNotice: null,
      legalRetryPending: false,
      verificationEmailSending: false,
      verificationEmailNotice:
        verificationEmailSent === undefined
          ? ''
          : verificationEmailSent
            ? MAIL_SENT
            : 'Аккаунт создан. Не удалось отправить письмо.',
    });
    try {
      // A token that doesn't name its account may belong to another one.
      if (!readSessionClaims(accessToken)) this.dropAccount();
      const user = await this.authorize(accessToken).authApi.me();
      if (epoch !== this.epoch) return;
      if (!user) {
        console.warn('[auth] invalid /auth/me response on login');
        this.services.removeToken();
        this.close(genericActionFailureText);
        return;
      }
      this.set({ currentUser: user });
      if (await this.passLegalGate(() => epoch === this.epoch)) this.openWorkspace();
    } catch (error) {
      if (epoch !== this.epoch) return;
      console.warn('[auth] session validation failed', error);
      this.services.removeToken();
      // Without a message the screen would look as if nothing had been sent.
      this.close(userErrorMessage(error));
    }
  };

  retryLegalStatus = async (): Promise<void> => {
    if (this.view.legalRetryPending) return;
    if (!this.services.getSession()) {
      await this.logout();
      return;
    }
    const epoch = this.epoch;
    this.set({ legalRetryPending: true });
    const allowed = await this.passLegalGate(() => epoch === this.epoch);
    if (epoch !== this.epoch) return;
    this.set({ legalRetryPending: false });
    if (allowed) this.openWorkspace();
  };

  /** Nothing keeps the access token fresh while the user reads: one that ended meanwhile is replaced here. */
  acceptLegalDocuments = async (documentCodes: string[], requestId: string): Promise<LegalStatus> => {
    const { refresher } = this.services;
    const { authApi } = this.currentAccount();
    try {
      return await authApi.acceptLegalDocuments(documentCodes, requestId);
    } catch (error) {
      const refused = error instanceof ApiError && error.status === 401;
      if (!refused || (await refresher.refresh('startup')) !== 'success') throw error;
      return authApi.acceptLegalDocuments(documentCodes, requestId);
    }
  };

  handleLegalAccepted = (status: LegalStatus): void => {
    if (!status.canUseAuthenticatedRuntime) {
      this.set({ legalStatus: status, legalStatusUnavailable: false });
      return;
    }
    this.set({ legalStatus: null, legalStatusUnavailable: false });
    if (this.view.authState !== 'authenticated') this.openWorkspace();
  };

  handleResendVerificationEmail = async (): Promise<void> => {
    if (this.view.verificationEmailSending) return;
    const epoch = this.epoch;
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
    if (epoch === this.epoch) this.set({ verificationEmailSending: false, verificationEmailNotice: notice });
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

  /** Whoever signs out may never open this device again. False when the user should know that something is not safe yet. */
  private async finishAccount(): Promise<boolean> {
    const { finishAccount } = this.services;
    if (!finishAccount || !isPageOnline()) return true;
    return within(LAST_WORDS_MS, finishAccount()).then(
      () => true,
      () => false,
    );
  }

  /** The account stays signed in here until the service has confirmed the sign-out. Returns whether it is signed out. */
  logout = async (allSessions = false): Promise<boolean> => {
    const { account } = this.view;
    const { epoch } = this;
    // Whoever closes the page before that doesn't expect to be signed in at the next start.
    const leaveAtOnce = async () => {
      if (epoch !== this.epoch) return;
      this.services.offline?.setLeaving(true);
      const request = this.endSession(account, allSessions)?.catch(() => {});
      this.services.removeToken();
      await request;
    };
    const takeBack = beforeClosing(leaveAtOnce);
    window.addEventListener('pagehide', leaveAtOnce);
    try {
      return await this.signOut(allSessions);
    } finally {
      takeBack();
      window.removeEventListener('pagehide', leaveAtOnce);
    }
  };

  private endSession(account: AccountServices | null, allSessions: boolean): Promise<unknown> | undefined {
    return allSessions ? account?.authApi.logoutAll() : account?.authApi.logoutSession();
  }

  private async signOut(allSessions: boolean): Promise<boolean> {
    const { account, connectionNotice } = this.view;
    const { epoch } = this;
    this.set({ signingOut: true, connectionNotice: null });
    // The rest may take a while, and nobody hears on who has left.
    this.services.realtime.announceClosing();
    // Whoever ends all sessions may have somebody else in one of them.
    const isSafe = allSessions || connectionNotice === UNSENT || (await this.finishAccount());
    if (epoch !== this.epoch) {
      // The session has ended meanwhile. A user who has signed in since stays signed in.
      if (!this.services.getSession()) this.leave();
      return true;
    }
    if (!isSafe) {
      this.set({ signingOut: false, connectionNotice: UNSENT });
      return false;
    }
    try {
      if (account) await this.services.webPush?.unbind(account.webPushApi);
    } catch (error) {
      this.set({ signingOut: false, connectionNotice: userErrorMessage(error) });
      return false;
    }
    this.services.offline?.setLeaving(true);
    try {
      await this.endSession(account, allSessions);
    } catch (error) {
      const alreadyGone =
        (error instanceof ApiError && error.status === 401) ||
        (error instanceof Error && error.message.includes('401'));
      if (!alreadyGone) {
        this.services.offline?.setLeaving(false);
        this.set({ signingOut: false });
        if (account !== this.view.account) return false;
        this.set({ connectionNotice: UNCONFIRMED });
        if (account) void this.services.webPush?.rebind(account.webPushApi);
        return false;
      }
    }
    // A user who has signed in meanwhile stays signed in; a session that only expired is left all the same.
    if (epoch !== this.epoch && this.services.getSession()) {
      this.set({ signingOut: false });
      return true;
    }
    this.leave();
    return true;
  }

  private leave(): void {
    this.epoch += 1;
    this.services.refresher.cancel();
    this.services.removeToken();
    this.dropAccount();
    this.close(null);
  }

  /** Another token for the running session; in a browser another tab may have signed in someone else. */
  handleRefreshedToken = (accessToken: string): void => {
    const userId = readSessionClaims(accessToken)?.userId ?? null;
    const { account } = this.view;
    if (account && userId !== account.userId) this.restoreOther();
    else this.authorize(accessToken);
  };

  /** Ends everything of the account here, then opens the one that the browser's session belongs to now. */
  private restoreOther(): void {
    this.epoch += 1;
    this.services.offline?.joinOfflineSession();
    this.close(null);
    this.dropAccount();
    this.restored = false;
    this.isClosed = false;
    this.set({ authState: 'restoring' });
    void this.attemptRestore();
  }

  /** A connection that is not there yet waits until its user is known and may use it. */
  renewConnection = (accessToken: string): void => {
    if (this.connectedAccessToken) this.services.realtime.connect(accessToken);
  };

  /** The refresher found the session refused and has removed it. */
  handleSessionExpired = (): void => {
    this.epoch += 1;
    const isExpected = !this.knowsSession || this.services.offline?.isLeaving();
    this.close(isExpected ? null : 'Сессия истекла. Войдите снова');
  };

  handleRecovered = (): void => {
    this.set({ connectionNotice: null });
    window.dispatchEvent(new Event('nadri:session-refreshed'));
  };

  handleTransientFailure = (): void => this.set({ connectionNotice: INTERRUPTED });

  clearConnectionNotice = (): void => {
    if (this.view.connectionNotice) this.set({ connectionNotice: null });
  };

  private close(sessionMessage: string | null): void {
    this.isClosed = true;
    this.connectedAccessToken = null;
    this.view.account?.authorize(null);
    this.services.telemetry.authorize(null);
    this.services.realtime.disconnect();
    this.set({
      authState: 'unauthenticated',
      savedOnly: false,
      currentUser: null,
      signingOut: false,
      legalStatus: null,
      legalStatusUnavailable: false,
      legalRetryPending: false,
      verificationEmailSending: false,
      verificationEmailNotice: '',
      connectionNotice: null,
      sessionMessage,
    });
  }
}
