import { ApiError, type AuthTokens, type RefreshOptions, RequestTimeoutError } from '@nadri/api-client';
import type { StoredSession } from '../../src/bridge/types';
import { readLocalText, writeLocalText } from '../platform/browser/local-text';
import { accessTokenClaims } from './access-token';
import { beforeClosing } from './closing';
import { logConnectivity } from './connectivity-log';
import type { RealtimeClient } from './realtime-client';
import type { RealtimeListener } from './realtime-events';

/**
 * The id of the next renewal. It stays until there is an answer: when only that was lost, the service repeats it under the
 * same id. A browser's tabs share it, as they share the cookie.
 */
const REQUEST_ID_KEY = 'nadri:session-renewal:v1';
/** For so long the service repeats an answer that was lost. */
export const REPEATED_ANSWER_MS = 120_000;

/** For a token that does not say when it expires. */
const UNREADABLE_TOKEN_DELAY_MS = 60_000;

/** How long to wait before the token should be replaced, somewhat ahead of its end. */
export function refreshDelayMs(accessToken: string, now = Date.now()): number {
  const expiry = accessTokenClaims(accessToken)?.['exp'];
  if (typeof expiry !== 'number') return UNREADABLE_TOKEN_DELAY_MS;
  const remaining = expiry * 1000 - now;
  if (remaining <= 0) return 0;
  const margin = Math.min(60_000, Math.max(5_000, remaining * 0.2));
  return Math.max(1_000, remaining - margin);
}

export function classifyRefreshError(error: unknown): { status?: number; timeout: boolean } {
  if (error instanceof ApiError) return { status: error.status, timeout: false };
  return { timeout: error instanceof RequestTimeoutError };
}

export type RefreshOutcome = 'success' | 'expired' | 'no-session' | 'cancelled' | 'transient-failure';

export interface SessionRefresherDependencies {
  getSession(): StoredSession | null;
  saveSession(accessToken: string, refreshToken: string): void;
  clearSession(): void;
  refresh(refreshToken: string, options: RefreshOptions): Promise<AuthTokens>;
  authorize(accessToken: string): void;
  connectRealtime(accessToken: string): void;
  disconnectRealtime(): void;
  onRecovered(): void;
  /** The first of several attempts has failed. */
  onFirstFailure?(): void;
  onTransientFailure(): void;
  onSessionExpired(): void;
  sleep?: (milliseconds: number) => Promise<void>;
  timeoutMs?: number;
  retryDelaysMs?: readonly number[];
}

/**
 * Replaces the session's tokens, one run at a time for all who ask. A refusal by the service ends the session;
 * anything else is tried again and leaves it alone.
 */
export class SessionRefresher {
  private inFlight: Promise<RefreshOutcome> | null = null;
  /** Without storage, each tab has its own. */
  private requestId = crypto.randomUUID();
  private request = new AbortController();
  private readonly sleep: (milliseconds: number) => Promise<void>;
  private readonly timeoutMs: number;
  private readonly retryDelaysMs: readonly number[];

  constructor(private readonly dependencies: SessionRefresherDependencies) {
    this.sleep =
      dependencies.sleep ?? ((milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds)));
    this.timeoutMs = dependencies.timeoutMs ?? 8_000;
    this.retryDelaysMs = dependencies.retryDelaysMs ?? [750, 1_500, 3_000];
  }

  refresh(reason: string): Promise<RefreshOutcome> {
    if (this.inFlight) {
      logConnectivity('refresh:deduplicated', { reason });
      return this.inFlight;
    }
    const session = this.dependencies.getSession();
    if (!session) return Promise.resolve('no-session');
    // Another session may take the place of this one. In a browser only the access token tells them apart.
    const isCurrent = () =>
      this.inFlight === run && this.dependencies.getSession()?.accessToken === session.accessToken;
    const run = this.run(reason, session, isCurrent).finally(() => {
      takeBack();
      if (this.inFlight === run) this.inFlight = null;
    });
    // Once the service has replaced a token, the next start can't use the old one.
    const takeBack = beforeClosing(() => run);
    this.inFlight = run;
    return run;
  }

  /** Abandons the running refresh. In a browser its response would bring back the cookie of the session before. */
  cancel(): void {
    this.inFlight = null;
    this.request.abort();
  }

  /** Somebody has signed in here: nothing of the session before is sent any more. */
  beginSession(): void {
    this.cancel();
    this.renewRequestId();
  }

  private renewRequestId(): void {
    this.requestId = crypto.randomUUID();
    writeLocalText(REQUEST_ID_KEY, this.requestId);
  }

  private currentRequestId(): string {
    const shared = readLocalText(REQUEST_ID_KEY);
    if (!shared) writeLocalText(REQUEST_ID_KEY, this.requestId);
    return shared ?? this.requestId;
  }

  expireCurrentSession(): void {
    this.cancel();
    if (!this.dependencies.getSession()) return;
    this.dependencies.clearSession();
    this.dependencies.disconnectRealtime();
    this.dependencies.onSessionExpired();
  }

  private async run(
    reason: string,
    { refreshToken }: StoredSession,
    isCurrent: () => boolean,
  ): Promise<RefreshOutcome> {
    const { dependencies } = this;
    for (let attempt = 1; ; attempt += 1) {
      logConnectivity('refresh:start', { reason, attempt });
      const result = await this.requestTokens(refreshToken, reason === 'startup');
      if (!isCurrent()) return 'cancelled';
      if ('tokens' in result) {
        this.accept(result.tokens, reason);
        logConnectivity('refresh:success', { reason, attempt });
        return 'success';
      }

      const { status, timeout } = classifyRefreshError(result.error);
      logConnectivity('refresh:failure', { reason, attempt, status, timeout });
      // Too many requests say nothing about the session.
      if (status !== undefined && status >= 400 && status <= 499 && status !== 429) {
        this.expireCurrentSession();
        return 'expired';
      }
      if (attempt === 1) dependencies.onFirstFailure?.();
      const delay = this.retryDelaysMs[attempt - 1];
      if (delay === undefined) {
        dependencies.onTransientFailure();
        return 'transient-failure';
      }
      await this.sleep(delay);
      if (!isCurrent()) return 'cancelled';
    }
  }

  private async requestTokens(
    refreshToken: string,
    isStart: boolean,
  ): Promise<{ tokens: AuthTokens } | { error: unknown }> {
    const { timeoutMs } = this;
    const requestId = this.currentRequestId();
    this.request = new AbortController();
    const { signal } = this.request;
    try {
      // Tabs are often closed while they start, and the others can't go on for long with the old cookie.
      const options = { timeoutMs, requestId, signal, outlivesPage: isStart };
      const tokens = await this.dependencies.refresh(refreshToken, options);
      // A network's own sign-in page has the status 200 as well.
      if (!tokens?.accessToken || typeof tokens.refreshToken !== 'string') {
        throw new Error('Refresh answered without tokens');
      }
      // Another tab may be using the next one already, if this one was asleep.
      if (requestId === this.currentRequestId()) this.renewRequestId();
      return { tokens };
    } catch (error) {
      return { error };
    }
  }

  private accept({ accessToken, refreshToken }: AuthTokens, reason: string): void {
    this.dependencies.saveSession(accessToken, refreshToken);
    this.dependencies.authorize(accessToken);
    // At start-up the application connects by itself, once it knows the user.
    if (reason !== 'startup') this.dependencies.connectRealtime(accessToken);
    this.dependencies.onRecovered();
  }
}

interface RealtimeSessionBinding {
  realtime: Pick<RealtimeClient, 'on' | 'off'>;
  refresh(reason: string): void;
  onReady(): void;
}

/** Lets the service's refusals of the realtime connection lead to new tokens. Returns a function that undoes this. */
export function bindRealtimeSessionEvents({
  realtime,
  refresh,
  onReady,
}: RealtimeSessionBinding): () => void {
  const refused = () => refresh('auth-error');
  const disconnected: RealtimeListener<'disconnect'> = ({ reason }) => {
    if (reason === 'io server disconnect') refresh('io-server-disconnect');
  };
  const ready = () => onReady();
  realtime.on('auth:error', refused);
  realtime.on('disconnect', disconnected);
  realtime.on('realtime:ready', ready);
  return () => {
    realtime.off('auth:error', refused);
    realtime.off('disconnect', disconnected);
    realtime.off('realtime:ready', ready);
  };
}
