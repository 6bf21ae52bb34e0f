/*
 * Wires the page's session together: a refresher that renews tokens, a controller that holds the
 * session, and the account opened for the signed-in user. The refresher and controller call each
 * other through arrow functions, so each callback looks up its target only when it runs.
 * Components read the result through a hook that follows the controller's snapshots.
 */
import { useSyncExternalStore } from 'react';
import {
  API_BASE_URL,
  authApi,
  connectionTelemetry,
  createAccountServices,
  platformAdapter,
  realtimeClient,
} from '../../core/page-services';
import { SessionRefresher } from '../../core/session-refresh';
import { openSavedAccount } from '../browser/saved-account';
import { openAccount } from '../open-account';
import { SignedInAccount } from '../signed-in-account';
import { SessionController, type SessionView } from './session-controller';

/** The page's one session with its one refresher. */
export const sessionRefresher: SessionRefresher = new SessionRefresher({
  getSession: () => platformAdapter.getSession(),
  saveSession: (accessToken, refreshToken) => platformAdapter.saveSession(accessToken, refreshToken),
  clearSession: () => platformAdapter.removeToken(),
  refresh: (refreshToken, options) => authApi.refresh(refreshToken, options),
  // The callbacks here name session, a const initialised further down, so none may run while the
  // refresher is being constructed; an early call would throw a ReferenceError.
  authorize: (accessToken) => session.handleRefreshedToken(accessToken),
  connectRealtime: (accessToken) => session.renewConnection(accessToken),
  disconnectRealtime: () => realtimeClient.disconnect(),
  onRecovered: () => session.handleRecovered(),
  onFirstFailure: () => session.handleFirstFailure(),
  onTransientFailure: () => session.handleTransientFailure(),
  onSessionExpired: () => session.handleSessionExpired(),
});

const { offline } = platformAdapter;

export const session: SessionController = new SessionController({
  getSession: () => platformAdapter.getSession(),
  removeToken: () => platformAdapter.removeToken(),
  // Reduces the refresh outcome to a boolean: 'success' gives true and any other result gives
  // false.
  createAccountServices: (userId) =>
    createAccountServices(userId, async () => (await sessionRefresher.refresh('auth-error')) === 'success'),
  telemetry: connectionTelemetry,
  realtime: realtimeClient,
  refresher: sessionRefresher,
  // Reads the account at call time, since signedInAccount is created after the controller; with no
  // account open it resolves to undefined.
  sendLastWords: async () => signedInAccount.state.getState().account?.finish(),
  webPush: platformAdapter.webPush,
  offline,
  openSavedAccount: offline && (() => openSavedAccount(platformAdapter, offline)),
});

/** What the workspace shows and does belongs to this account. */
export const signedInAccount = new SignedInAccount(session, (user, services) =>
  openAccount(user, services, {
    platform: platformAdapter,
    realtime: realtimeClient,
    baseUrl: API_BASE_URL,
  }),
);

export function useSession(): SessionView {
  return useSyncExternalStore(session.subscribe, session.getSnapshot);
}
