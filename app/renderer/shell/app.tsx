/*
 * Root of the window: reads the session view and the signed-in account from their stores and picks
 * one screen from them. App's effects tie the session, the realtime client and the telemetry to
 * the life of the page. MainArea and Titlebar test the view in the same order, legal hold first,
 * then restoring, then sign-in, then the workspace, so a change to the order in one belongs in the
 * other. Offline state is worked out once in App and reaches the main area through OfflineContext.
 */
import { useEffect } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { MicrophoneAccessPrompt } from '../audio/microphone-access-prompt';
import { openCommunityOf } from '../communities/communities';
import { finishBeforeClosing } from '../core/closing';
import { OfflineContext } from '../core/offline-context';
import { connectionTelemetry, platformAdapter, realtimeClient } from '../core/page-services';
import { pageSignals } from '../core/page-signals';
import { AccountMedia } from '../messages/account-media';
import { CloseAppDialog } from '../settings/application/close-app-dialog';
import { UpdateDialog } from '../settings/updates/update-dialog';
import { AreaBoundary } from '../ui/area-boundary';
import { BootstrapLoader } from '../ui/bootstrap-loader';
import styles from './app.module.css';
import { InstallPromotion } from './browser/install-promotion';
import { PushNotificationOffer } from './browser/push-notification-offer';
import { WebAppStatusBanner } from './browser/web-app-status-banner';
import type { Account } from './open-account';
import { LegalReconsentScreen, LegalStatusUnavailableScreen } from './session/legal-screens';
import { session, sessionRefresher, signedInAccount, useSession } from './session/session';
import type { SessionView } from './session/session-controller';
import { AuthScreen } from './session/sign-in';
import { startTokenRefreshSchedule } from './session/token-refresh-schedule';
import { AppTitlebar } from './window/app-titlebar';
import { Workspace } from './window/workspace';

/** The host waits 1.5 s for the page; what the page still has to say must be out before. */
const FAREWELL_LIMIT_MS = 1200;

/** The desktop application needs no word on it: it works on as it is. */
const ALWAYS_ONLINE = createStore(() => ({ offline: false }));

export function App() {
  const view = useSession();
  const account = useStore(signedInAccount.state, (state) => state.account);
  // A boolean rather than the whole view, so the token schedule below restarts only when this
  // answer flips, not with each new view.
  const signedIn = view.authState === 'authenticated';

  // The arrow hands on what the call returns, and React takes a returned function as the cleanup
  // on unmount. Braces around the body would lose it. The same holds for the two effects below.
  useEffect(() => session.startRestore(), []);
  useEffect(() => signedInAccount.follow(), []);
  useEffect(() => pageSignals.onReturn(() => void session.checkUser()), []);
  useEffect(
    () =>
      platformAdapter.onBeforeQuit(async () => {
        // Never rejects, it only ends the wait. With 1200 ms here and 1500 ms at the host, about
        // 300 ms remain for the two calls after the race.
        const limit = new Promise((resolve) => setTimeout(resolve, FAREWELL_LIMIT_MS));
        // Both jobs run at once and share the one limit. Losing the race doesn't cancel them, they
        // are merely no longer waited for.
        await Promise.race([Promise.all([connectionTelemetry.flush(), finishBeforeClosing()]), limit]);
        // Comes after the wait, so that the work being finished isn't cut off from the connection
        // while there is still time for it.
        realtimeClient.disconnect();
        // Telemetry goes last, because the flush above still needs it.
        connectionTelemetry.dispose();
      }),
    [],
  );
  // While the state is still 'restoring' the badge is left alone, since the session may yet turn
  // out to be valid.
  useEffect(() => {
    // A session that ended while no page was open has left its count at the icon.
    if (view.authState === 'unauthenticated') platformAdapter.webPush?.syncBadge(0);
  }, [view.authState]);
  useEffect(() => {
    if (!signedIn) return;
    return startTokenRefreshSchedule({
      // Read anew at each call, so the schedule sees the token of the latest refresh and not the
      // one from the time of signing in.
      accessToken: () => platformAdapter.getSession()?.accessToken ?? null,
      refresh: (reason) => sessionRefresher.refresh(reason),
      realtime: realtimeClient,
      onRealtimeReady: session.handleConnected,
    });
  }, [signedIn]);
  // The notice belongs to an attempt before the user went elsewhere.
  useEffect(
    () =>
      account?.navigation.state.subscribe((now, before) => {
        // The store reports every change of the navigation state. Comparing lastMove lets the
        // others pass without taking the notice away.
        if (now.lastMove !== before.lastMove) session.clearConnectionNotice();
      }),
    [account],
  );
  // Input events bubble, so one listener on the window hears typing in any field. Adding and
  // removing must name the same function reference, or the listener would stay.
  useEffect(() => {
    window.addEventListener('input', session.staySignedIn);
    return () => window.removeEventListener('input', session.staySignedIn);
  }, []);

  const { webApp } = platformAdapter;
  // True while a screen other than sign-in or the workspace has to come first. The install offer
  // waits until then.
  const isHeldUp = view.authState === 'restoring' || view.legalStatusUnavailable || !!view.legalStatus;
  // A hook can't be skipped from one render to the next, so without a web app it reads a constant
  // store instead.
  const isOffline = useStore(webApp?.state ?? ALWAYS_ONLINE, (state) => state.offline);
  // 'saved' wins: with savedOnly set, the value stays 'saved' whether or not the browser is
  // offline too.
  const offline = view.savedOnly ? 'saved' : isOffline ? 'offline' : null;
  const desktop = platformAdapter.capabilities.kind !== 'web';
  return (
    <div
      className={`app-shell ${styles.shell}`}
      data-runtime={platformAdapter.capabilities.kind}
      tabIndex={-1}
    >
      {webApp && <WebAppStatusBanner webApp={webApp} offline={offline !== null} />}
      {webApp && !isHeldUp && !offline && <InstallPromotion webApp={webApp} />}
      <AreaBoundary place={account}>{desktop && <Titlebar view={view} account={account} />}</AreaBoundary>
      <OfflineContext value={offline}>
        <AreaBoundary place={account}>
          <MainArea view={view} account={account} />
        </AreaBoundary>
      </OfflineContext>
      {desktop && <MicrophoneAccessPrompt />}
      {platformAdapter.capabilities.updater && <UpdateDialog platform={platformAdapter} />}
      {platformAdapter.capabilities.windowLifecycle && (
        <CloseAppDialog platform={platformAdapter} isHeard={() => account?.sessions.isHeard() ?? false} />
      )}
    </div>
  );
}

/**
 * Checks for the account before it renders WorkspaceTitlebar, whose hooks read the account's
 * stores and can't run without one.
 */
function Titlebar({ view, account }: { view: SessionView; account: Account | null }) {
  if (view.legalStatusUnavailable || view.legalStatus) return <AppTitlebar section="Правовые документы" />;
  if (view.authState === 'restoring') return <AppTitlebar section="Подключение" />;
  if (view.authState !== 'authenticated' || !account) return <AppTitlebar section="Вход" />;
  return <WorkspaceTitlebar account={account} />;
}

function WorkspaceTitlebar({ account: { navigation, chats, communities } }: { account: Account }) {
  const { activeWorkspace, groupInvitationShown, ...state } = useStore(navigation.state);
  // An invitation on display covers the chat, so the selection counts as empty, no chat is found
  // below and the title falls back to the general one.
  const selectedChatId = groupInvitationShown ? null : state.selectedChatId;
  const chat = useStore(chats.list.state, (list) => list.chats.find(({ id }) => id === selectedChatId));
  const community = useStore(communities.state, openCommunityOf);
  // Uses || and not ??, so an empty name or title also gets the general word.
  const section = activeWorkspace === 'community' ? community?.name || 'Сообщества' : chat?.title || 'Чаты';
  return <AppTitlebar section={section} />;
}

function MainArea({ view, account }: { view: SessionView; account: Account | null }) {
  if (view.legalStatusUnavailable) {
    return (
      <LegalStatusUnavailableScreen
        pending={view.legalRetryPending}
        connectionNotice={view.connectionNotice}
        onRetry={session.retryLegalStatus}
        onLogout={() => session.logout()}
      />
    );
  }
  if (view.legalStatus) {
    return (
      <LegalReconsentScreen
        // Other documents are another acceptance, with a request id of its own.
        key={view.legalStatus.missingRequiredCodes.join()}
        client={session}
        status={view.legalStatus}
        connectionNotice={view.connectionNotice}
        onAccepted={session.handleLegalAccepted}
        onLogout={() => session.logout()}
      />
    );
  }
  if (view.authState === 'restoring') return <BootstrapLoader notice={view.connectionNotice} />;
  // An account or user that isn't there yet leads to the sign-in screen as well. Below this line
  // both are known to be set.
  if (view.authState === 'unauthenticated' || !view.currentUser || !account) {
    return <AuthScreen onAuthSuccess={session.handleAuthSuccess} sessionMessage={view.sessionMessage} />;
  }
  // The push offer is keyed by the user id: another account mounts it afresh, without the state
  // left from the one before.
  return (
    <AccountMedia services={account.attachments}>
      {platformAdapter.webPush && (
        <PushNotificationOffer
          key={account.userId}
          webPush={platformAdapter.webPush}
          client={account.services.webPushApi}
          accountId={account.userId}
        />
      )}
      <Workspace
        view={view}
        user={view.currentUser}
        account={account}
        onLogout={() => session.logout()}
        onDismissNotice={session.clearConnectionNotice}
        onResendVerificationEmail={session.handleResendVerificationEmail}
      />
    </AccountMedia>
  );
}
