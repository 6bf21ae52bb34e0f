import { unb64 } from '@nadri/shared/e2ee/encoding';
import { isPlainRecord } from '@nadri/shared/values';

/** What an access token says of itself, unverified: enough to plan by it, never to trust it. */
export function accessTokenClaims(token: string | null | undefined): Record<string, unknown> | null {
  const payload = token?.split('.')[1];
  if (!payload) return null;
  try {
    const bytes = unb64(payload.replaceAll('-', '+').replaceAll('_', '/'));
    const claims: unknown = JSON.parse(new TextDecoder().decode(bytes));
    return isPlainRecord(claims) ? claims : null;
  } catch {
    return null;
  }
}

export interface SessionClaims {
  userId: string;
  sessionId: string;
}

export function readSessionClaims(token: string | null | undefined): SessionClaims | null {
  const { sub, sessionId } = accessTokenClaims(token) ?? {};
  if (typeof sub !== 'string' || typeof sessionId !== 'string' || !sub || !sessionId) return null;
  return { userId: sub, sessionId };
}

/** Returns the token when it still belongs to the session that the claims were read from. */
export function assertSameSession(claims: SessionClaims, token: string | null | undefined): string {
  const current = readSessionClaims(token);
  if (!token || current?.userId !== claims.userId || current.sessionId !== claims.sessionId) {
    throw new Error('QR_SESSION_CHANGED');
  }
  return token;
}
