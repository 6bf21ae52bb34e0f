import type { LegalDocument } from '@nadri/shared/legal/legal-documents';
import { ApiClient } from './api-client';
import { or, readAnswer } from './reading';
import {
  type Connection,
  type HeaderMap,
  JSON_CONTENT_TYPE,
  type SingleRequest,
  sendRequest,
} from './request';
import { parseResponse } from './response';
import { type LegalStatus, legalCatalog, legalStatus, type User, user } from './user-records';

const REFRESH_TIMEOUT_MS = 10_000;

/**
 * Goes out even if the page closes. The response may come when somebody else has signed in, and would then clear their
 * cookie.
 */
const LAST_REQUEST = { keepalive: true, credentials: 'omit' } as const;

export interface AuthTokens {
  accessToken: string;
  /** Empty in the browser edition, where a cookie holds it. */
  refreshToken: string;
}

export interface RegistrationAnswer extends AuthTokens {
  verificationEmailSent?: boolean;
}

export interface RefreshOptions {
  timeoutMs?: number;
  /** The same for every attempt of one refresh, so that the service recognises a repeat. */
  requestId?: string;
  signal?: AbortSignal;
  /** A browser takes the new cookie also if the page closes, but then also if the request is broken off. */
  outlivesPage?: boolean;
}

export class AuthClient extends ApiClient {
  /** `requestId` stays the same when the user submits the same form again. */
  async register(
    email: string,
    password: string,
    name: string,
    legalDocumentCodes: string[],
    requestId: string,
  ): Promise<RegistrationAnswer> {
    const body = { email, password, name, legalDocumentCodes };
    return parseResponse(await this.postOnce('/auth/register', body, { 'X-Request-Id': requestId }));
  }

  verifyEmail(token: string): Promise<unknown> {
    return this.post('/auth/verify-email', { token });
  }

  resendVerificationEmail(): Promise<{ sent: boolean }> {
    return this.post('/auth/verify-email/resend');
  }

  login(email: string, password: string): Promise<AuthTokens> {
    return this.post('/auth/login', { email, password });
  }

  logout(userId?: string): Promise<unknown> {
    return this.post('/auth/logout', userId ? { userId } : undefined);
  }

  logoutSession(): Promise<unknown> {
    return this.post('/auth/logout-session', undefined, LAST_REQUEST);
  }

  logoutAll(): Promise<unknown> {
    return this.post('/auth/logout-all', undefined, LAST_REQUEST);
  }

  /** Without a token the service uses the refresh cookie. */
  async refresh(refreshToken?: string, options: RefreshOptions = {}): Promise<AuthTokens> {
    const headers: HeaderMap = options.requestId ? { 'X-Refresh-Request-Id': options.requestId } : {};
    const body = refreshToken ? { refreshToken } : {};
    const { timeoutMs: limitMs = REFRESH_TIMEOUT_MS, signal } = options;
    // Without a cookie, nobody would keep what comes after the page.
    const request = { limitMs, signal, keepalive: !refreshToken && options.outlivesPage };
    return parseResponse(await this.postOnce('/auth/refresh', body, headers, request));
  }

  /** Null when the response names no account. */
  me(): Promise<User | null> {
    return readAnswer(or(user, null), this.get('/auth/me'));
  }

  requestPasswordReset(email: string): Promise<unknown> {
    return this.post('/auth/request-password-reset', { email });
  }

  resetPassword(token: string, newPassword: string): Promise<unknown> {
    return this.post('/auth/reset-password', { token, newPassword });
  }

  getLegalCatalog(): Promise<{ documents: LegalDocument[] }> {
    return readAnswer(legalCatalog, this.get('/legal/catalog'));
  }

  getLegalStatus(): Promise<LegalStatus> {
    return readAnswer(legalStatus, this.get('/legal/status'));
  }

  acceptLegalDocuments(documentCodes: string[], requestId: string): Promise<LegalStatus> {
    const request = this.postOnce('/legal/accept', { documentCodes }, { 'X-Request-Id': requestId });
    return readAnswer(legalStatus, request.then(parseResponse));
  }

  private postOnce(
    path: string,
    body: unknown,
    headers: HeaderMap,
    options: Pick<SingleRequest, 'limitMs' | 'signal' | 'keepalive'> = {},
  ): Promise<Response> {
    return sendRequest(this, {
      method: 'POST',
      path,
      headers: { ...JSON_CONTENT_TYPE, ...headers },
      body: JSON.stringify(body),
      credentials: 'include',
      ...options,
    });
  }
}

export function createAuthClient(
  baseUrl: string,
  defaultHeaders?: HeaderMap,
  connection?: Connection,
): AuthClient {
  return new AuthClient(baseUrl, defaultHeaders, connection);
}
