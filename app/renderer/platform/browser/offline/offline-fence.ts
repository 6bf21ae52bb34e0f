import { isLooseId } from '@nadri/shared/e2ee/identifiers';
import { readSessionClaims } from '../../../core/access-token';
import { readLocalText, writeLocalText } from '../local-text';

/**
 * Two marks that all tabs share: of the browser's session, and of what is saved for use without a connection. An
 * operation on saved data keeps the text made of both, the fence: once that has changed, it may read and write nothing
 * any more.
 */
const SESSION_KEY = 'nadri:offline-session-fence:v1';
const CACHE_KEY = 'nadri:offline-cache-fence:v1';
/** The account that may be opened without a connection, with the fence under which it was verified. */
const ACCOUNT_KEY = 'nadri:offline-account:v1';

/**
 * Set while nobody should be signed in: from a sign-out, or a sign-in that has failed, until the next sign-in, or until the
 * user goes on after a sign-out in vain. The service may end the session for other tabs before the one that signs out
 * hears of it, and may not have heard of the end at all.
 * Earlier versions left "v1" behind while somebody was signed in.
 */
const LEAVING_KEY = 'nadri:signing-out:v2';

/** The mark of the session that this tab belongs to. */
let ownSession: string | null = null;

const sessionOf = (fence: string | null): string | null => fence && JSON.parse(fence)[0];

/**
 * A mark names who has signed in last, and the service's session. Once that has ended here, more follows. Earlier versions
 * named neither.
 */
const signInOf = (session: string | null) => session?.split('#')[0];

/** Null without a session, or where the browser has no storage. */
function readOfflineFence(): string | null {
  try {
    const session = localStorage.getItem(SESSION_KEY);
    return session && JSON.stringify([session, localStorage.getItem(CACHE_KEY) ?? '']);
  } catch {
    return null;
  }
}

/** The fence of this tab's session, which begins when there is none. Null once another tab has begun the next one. */
export function currentOfflineFence(): string | null {
  const fence = readOfflineFence() ?? begin(crypto.randomUUID());
  const session = sessionOf(fence);
  ownSession ??= session;
  return session === ownSession ? fence : null;
}

export const isCurrentOfflineFence = (fence: string | null): boolean =>
  !!fence && fence === readOfflineFence();

/** Forgets the account of the session before, and signs other tabs out. */
function begin(session: string): string | null {
  ownSession = session;
  try {
    // Works with a full storage, too.
    localStorage.removeItem(ACCOUNT_KEY);
    localStorage.setItem(SESSION_KEY, session);
  } catch {
    // Better none than that of the user before.
    writeLocalText(SESSION_KEY, null);
    return null;
  }
  return readOfflineFence();
}

/**
 * Somebody has signed in. Whoever was let in by a QR code does so again once the history is there, which leaves tabs that
 * were opened meanwhile alone: the mark is the same.
 */
export function startOfflineSession(accessToken?: string): string | null {
  setLeaving(false);
  const claims = readSessionClaims(accessToken);
  return begin(claims ? `${claims.userId}/${claims.sessionId}` : crypto.randomUUID());
}

/** Whether somebody else has signed in last: a late answer to another tab may bring back the cookie from before. */
export function isOfFormerUser(accessToken: string): boolean {
  const claims = readSessionClaims(accessToken);
  const session = sessionOf(readOfflineFence());
  return !!claims && !!session?.includes('/') && !session.startsWith(`${claims.userId}/`);
}

/** This tab goes over to the session that another one has begun, and doesn't hear of it any more. */
export function joinOfflineSession(): void {
  ownSession = sessionOf(readOfflineFence());
}

/** Ends the session of this tab, unless another one has begun. */
export function endOfflineSession(): void {
  if (ownSession && ownSession === sessionOf(readOfflineFence())) {
    begin(`${signInOf(ownSession)}#${crypto.randomUUID()}`);
  }
}

/** Without storage, other tabs call the session expired. */
export const setLeaving = (isLeaving: boolean): void => writeLocalText(LEAVING_KEY, isLeaving ? '1' : null);

export const isLeaving = (): boolean => readLocalText(LEAVING_KEY) !== null;

export function offlineAccountUserId(): string | null {
  try {
    const { userId, fence } = JSON.parse(localStorage.getItem(ACCOUNT_KEY) ?? '{}');
    return isLooseId(userId) && isCurrentOfflineFence(fence) ? userId : null;
  } catch {
    return null;
  }
}

export function setOfflineAccount(userId: string, fence: string): void {
  localStorage.setItem(ACCOUNT_KEY, JSON.stringify({ userId, fence }));
}

/** What was saved is about to be cleared: stops everybody who works with it. Returns the new fence. */
export function renewCacheFence(): string | null {
  localStorage.removeItem(ACCOUNT_KEY);
  localStorage.setItem(CACHE_KEY, crypto.randomUUID());
  return readOfflineFence();
}

/**
 * Calls the listener when another tab has begun or ended a session, with whether somebody has signed in there. Returns a
 * function that unsubscribes it.
 */
export function onOtherOfflineSession(listener: (isSignIn: boolean) => void): () => void {
  currentOfflineFence();
  const handle = ({ key }: StorageEvent) => {
    const session = sessionOf(readOfflineFence());
    if (key !== SESSION_KEY || !ownSession || session === ownSession) return;
    listener(signInOf(session) !== signInOf(ownSession));
  };
  window.addEventListener('storage', handle);
  return () => window.removeEventListener('storage', handle);
}
