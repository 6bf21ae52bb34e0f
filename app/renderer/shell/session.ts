/*
 * Connects the page's session controller and its token refresher to each other and to the clients
 * all accounts share. The refresher reaches the controller through callbacks, while the controller
 * takes the refresher as a value, so the refresher has to be created first. Components follow the
 * outcome through the hook at the end.
 */
import { useSyncExternalStore } from 'react';
import {
  accountClients,
  authApi,
  authorizeClients,
  clearClientAuthorization,
  platformAdapter,
  realtimeClient,
} from '../core/page-services';
import { SessionRefresher } from '../core/session-refresh';
import { SessionController, type SessionView } from './session-controller';

/** The page's one session with its one refresher. */
export const sessionRefresher: SessionRefresher = new SessionRefresher({
  getSession: () => platformAdapter.getSession(),
  saveSession: (accessToken, refreshToken) => platformAdapter.saveSession(accessToken, refreshToken),
  clearSession: () => platformAdapter.removeToken(),
  refresh: (refreshToken, options) => authApi.refresh(refreshToken, options),
  authorize: authorizeClients,
  connectRealtime: (accessToken) => realtimeClient.connect(accessToken),
  disconnectRealtime: () => realtimeClient.disconnect(),
  onRecovered: () => session.handleRecovered(),
  onTransientFailure: () => session.handleTransientFailure(),
  onSessionExpired: () => session.handleSessionExpired(),
});

for (const client of accountClients) {
  // The client gets true only for 'success'; every other outcome of the refresh counts as still
  // unauthorized.
  client.setUnauthorizedHandler(async () => (await sessionRefresher.refresh('auth-error')) === 'success');
}

export const session: SessionController = new SessionController({
  getSession: () => platformAdapter.getSession(),
  removeToken: () => platformAdapter.removeToken(),
  authApi,
  authorizeClients,
  clearClientAuthorization,
  realtime: realtimeClient,
  refresher: sessionRefresher,
});

/**
 * Both methods are handed over detached from session, so they must work without being called on
 * it.
 */
export function useSession(): SessionView {
  return useSyncExternalStore(session.subscribe, session.getSnapshot);
}
