/*
 * Plays the service, the browser's cookie and the tabs for tests of the session. PlayedTab wires
 * the session controller, refresher, account services and QR login to a web platform loaded for
 * that tab, while its requests go through the global fetch, which a test replaces with
 * PlayedService.fetch. The service answers from sessions keyed by cookie and changes its state
 * when a request arrives, not when the answer does. Tabs meet in the one cookie, in localStorage
 * and on the window, where playStorage announces each setItem. Timers have to be faked before tabs
 * open, since logins, renewals and latency count in that time.
 */
import { createAuthClient } from '@nadri/api-client';
import { vi } from 'vitest';
import { readSessionClaims } from '../../../core/access-token';
import { AccountServices } from '../../../core/account-services';
import { SessionRefresher } from '../../../core/session-refresh';
import { QrLogin } from '../../../security/qr-login';
import { SessionController } from '../session-controller';
import { startTokenRefreshSchedule } from '../token-refresh-schedule';

const baseUrl = 'https://service.example';

/** A tab has modules of its own. */
export function loadTab() {
  // Without the reset the import would return the module already loaded, and two tabs would share
  // whatever it keeps.
  vi.resetModules();
  return import('../../../platform/browser/web-platform');
}
export type TabModule = Awaited<ReturnType<typeof loadTab>>;

/** A service that lets everybody in, and the browser's one cookie. */
export class PlayedService {
  /** Each way. */
  latency = (): number => 50;
  /** Who has to accept new documents. */
  readonly due = new Set<string>();
  /** Sessions that have ended because an old cookie came. */
  readonly thrownOut: string[] = [];
  private cookie = '';
  /** By cookie. */
  private readonly sessions = new Map<string, { id: string; replacedAt: number }>();
  private readonly ended = new Set<string>();

  /**
   * A session id is the person and a number, as in 'anna 3', so its first word is the owner.
   */
  get cookieOwner(): string | undefined {
    return this.sessions.get(this.cookie)?.id.split(' ')[0];
  }

  /**
   * A login and a renewal both end here: the session id stays the same through renewals, while the
   * cookie is new each time. Only the middle part of the token means anything; it expires after
   * 900 s.
   */
  private letIn(sessionId: string) {
    const cookie = crypto.randomUUID();
    this.sessions.set(cookie, { id: sessionId, replacedAt: Number.POSITIVE_INFINITY });
    const claims = { sub: sessionId.split(' ')[0], sessionId, exp: Date.now() / 1000 + 900 };
    return { cookie, body: { accessToken: `x.${btoa(JSON.stringify(claims))}.x`, refreshToken: '' } };
  }

  /** Null for whoever isn't signed in. */
  private answer(path: string, cookie: string, init: RequestInit): { cookie?: string; body: object } | null {
    // The map grows with every cookie given out, so the number in the id differs from login to
    // login.
    if (path === '/auth/login')
      return this.letIn(`${JSON.parse(`${init.body}`).email} ${this.sessions.size}`);
    const used = path === '/auth/refresh' ? this.sessions.get(cookie) : undefined;
    const id = used?.id ?? readSessionClaims(new Headers(init.headers).get('Authorization'))?.sessionId;
    if (!id || this.ended.has(id)) return null;
    if (used) {
      // The first renewal with a cookie starts its 30 s, and repeats don't extend them. First used
      // at 10 s, it still brings a new cookie at 39 s; at 40 s the session is thrown out and ended
      // instead.
      used.replacedAt = Math.min(used.replacedAt, Date.now());
      if (Date.now() < used.replacedAt + 30_000) return this.letIn(id);
      this.thrownOut.push(id);
    }
    if (used || path === '/auth/logout-session') this.ended.add(id);
    const person = id.split(' ')[0]!;
    // Comes before the status is made, so the answer to the acceptance already allows the person
    // in.
    if (path === '/legal/accept') this.due.delete(person);
    const legalStatus = { canUseAuthenticatedRuntime: !this.due.has(person), missingRequiredCodes: [] };
    return { body: { id: person, email: person, documents: [], ...legalStatus } };
  }

  /** What was sent arrives, though nobody may take the answer with its cookie any more. */
  readonly fetch = async (url: string, init: RequestInit): Promise<Response> => {
    // Taken when the request leaves: a cookie that arrives meanwhile doesn't change what was sent.
    const { cookie } = this;
    const pass = () => new Promise((resolve) => setTimeout(resolve, this.latency()));
    await pass();
    const answer = this.answer(new URL(url).pathname, cookie, init);
    await pass();
    // Browsers don't break off a request that may outlive its page.
    if (!init.keepalive) init.signal?.throwIfAborted();
    // The answer that lands last decides the cookie, whoever it was sent for; a 401 changes
    // nothing.
    if (init.credentials !== 'omit') this.cookie = answer?.cookie ?? this.cookie;
    init.signal?.throwIfAborted();
    return Response.json(answer?.body ?? {}, { status: answer ? 200 : 401 });
  };

  /** Only a request that outlives its tab brings the browser the new cookie. */
  async renewForClosedTab(): Promise<void> {
    // `fetch` above stores no cookie for 'omit', so the renewal leaves a trace in the browser only
    // if the client asked for keepalive.
    const fetch = (url: string, init: RequestInit) =>
      this.fetch(url, { ...init, credentials: init.keepalive ? 'include' : 'omit' });
    await createAuthClient(baseUrl, {}, { fetch }).refresh('', { outlivesPage: true });
  }
}

/** What `session.ts` makes in a page, and what its user does there. */
export class PlayedTab {
  private isSubmitting = false;
  private login: QrLogin | null = null;
  private leaveLogin = () => {};
  private readonly authApi = createAuthClient(baseUrl);
  private readonly platform;
  private readonly session: SessionController;
  private readonly stops: (() => void)[] = [];

  constructor({ WebPlatformAdapter }: TabModule) {
    const platform = new WebPlatformAdapter();
    platform.offline.joinOfflineSession();
    this.platform = platform;
    // Never emits anything and always counts as connected, so renewals here come from timers, page
    // events and refused requests, not from a socket.
    const realtime = {
      connected: true,
      on() {},
      off() {},
      connect() {},
      announceClosing() {},
      disconnect() {},
    };
    // The refresher and the session need each other. The callbacks look up `this.session` only
    // when called, so it may be assigned afterwards.
    const refresher: SessionRefresher = new SessionRefresher({
      getSession: () => platform.getSession(),
      saveSession: (accessToken) => platform.saveSession(accessToken),
      clearSession: () => platform.removeToken(),
      refresh: (refreshToken, options) => this.authApi.refresh(refreshToken, options),
      authorize: (accessToken) => this.session.handleRefreshedToken(accessToken),
      connectRealtime() {},
      disconnectRealtime() {},
      onRecovered: () => this.session.handleRecovered(),
      onTransientFailure: () => this.session.handleTransientFailure(),
      onSessionExpired: () => this.session.handleSessionExpired(),
    });
    const refresh = async () => (await refresher.refresh('auth-error')) === 'success';
    this.session = new SessionController({
      getSession: () => platform.getSession(),
      removeToken: () => platform.removeToken(),
      createAccountServices: (userId) => new AccountServices(userId, { baseUrl, refresh }),
      telemetry: { authorize() {} },
      realtime,
      refresher,
      offline: platform.offline,
    });
    let stopRenewals: (() => void) | null = null;
    const follow = () => {
      // Both sides are equal when there is a user and a schedule, or neither. A user who appears
      // starts a schedule and one who goes stops it; anna replaced directly by boris keeps it
      // running.
      if (!this.user === !stopRenewals) return;
      stopRenewals?.();
      const services = { accessToken: () => platform.getToken(), realtime, onRealtimeReady() {} };
      const renew = (reason: string) => refresher.refresh(reason);
      stopRenewals = this.user ? startTokenRefreshSchedule({ ...services, refresh: renew }) : null;
    };
    // Subscribed before the restore starts, so that `follow` misses nothing of it. The last stop
    // reads `stopRenewals` when called, as schedules come and go.
    this.stops.push(this.session.subscribe(follow), this.session.startRestore(), () => stopRenewals?.());
  }

  get user(): string | null {
    const { authState, currentUser } = this.session.getSnapshot();
    return authState === 'authenticated' ? (currentUser?.id ?? null) : null;
  }

  get message(): string | null {
    return this.session.getSnapshot().sessionMessage;
  }

  /** Whether the sign-in form can be used. Whoever the phone has let in needn't wait for the history. */
  private showForm(): boolean {
    if (this.login?.state.getState().panelError) this.leaveLogin();
    const { authState, legalStatus } = this.session.getSnapshot();
    // Settled before `enter`, which may end the login: an attempt that finds a QR login under way
    // only moves that one on.
    const isFree = !this.login && !this.isSubmitting && authState === 'unauthenticated' && !legalStatus;
    this.login?.enter();
    return isFree;
  }

  private readonly enter = async (accessToken: string) => {
    this.leaveLogin();
    this.isSubmitting = true;
    await this.session.handleAuthSuccess(accessToken);
    this.isSubmitting = false;
  };

  async signIn(person: string): Promise<void> {
    if (!this.showForm()) return;
    this.isSubmitting = true;
    const { accessToken } = await this.authApi.login(person, 'password');
    this.platform.saveSession(accessToken);
    await this.enter(accessToken);
  }

  /** The phone lets this computer in after some seconds, and has the history ready a minute later. */
  scan(person: string): void {
    if (!this.showForm()) return;
    const start = Date.now();
    const expiresAt = new Date(start + 180_000).toISOString();
    // The login happens when 'consume' is posted, not at the scan, so the cookie changes only
    // then.
    const post = async (action: string) => {
      if (action === 'consume') return { ...(await this.authApi.login(person, 'by phone')), userId: person };
      const status = Date.now() > start + 9_000 ? 'approved' : 'pending';
      return { id: 'login', publicKey: 'key', deviceLabel: '', expiresAt, status, ciphertext: person };
    };
    const createTransport = () => ({
      hasTrustedLocalHistory: async () => false,
      createTransfer: async () => ({ id: 'transfer' }),
      loginHistoryReady: async () => Date.now() > start + 70_000,
      acknowledgeLogin: async () => {},
    });
    const services = { post, platform: this.platform, createTransport };
    this.login = new QrLogin(services as never, undefined, this.enter);
    const stop = this.login.start();
    this.leaveLogin = () => {
      this.login = null;
      stop();
    };
  }

  async accept(): Promise<void> {
    const { legalStatus } = this.session.getSnapshot();
    if (!legalStatus) return;
    const status = await this.session.acceptLegalDocuments([], 'request');
    // The answer counts only if the same status object is still there; after a sign-out or another
    // change meanwhile it is dropped.
    if (this.session.getSnapshot().legalStatus === legalStatus) this.session.handleLegalAccepted(status);
  }

  async signOut(): Promise<void> {
    if (this.user) await this.session.logout();
  }

  // As `app.tsx` tells the session
  write(): void {
    this.session.staySignedIn();
  }

  comeBack(): void {
    void this.session.checkUser();
  }

  close(): void {
    for (const stop of [this.leaveLogin, ...this.stops]) stop();
  }
}

/** In played time, tabs hear of what others store. */
export function playStorage(): void {
  vi.useFakeTimers();
  for (const level of ['error', 'warn', 'info'] as const) vi.spyOn(console, level).mockReturnValue();
  const { setItem } = Storage.prototype;
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(function (this: Storage, key, value) {
    setItem.call(this, key, value);
    // The event comes in a later timer, and the writing tab hears it as well, because all share
    // one window.
    setTimeout(() => window.dispatchEvent(new StorageEvent('storage', { key })));
  });
}
