/*
 * Builds the signed-in window from an opened account. `Workspace` turns the account's parts into
 * React contexts, and `Frame` lays out header, sidebar, main pane and dialogs from the navigation
 * state. On a wide window the sidebar and the pane stand side by side; elsewhere `compactPane`
 * tells which one is shown, and the focus helpers move the keyboard focus along. Controls call
 * navigation, sessions or the stage, and the views redraw when the stores behind those change.
 */
import type { User } from '@nadri/api-client';
import { Search } from 'lucide-react';
import { useEffect, useMemo, useRef, useSyncExternalStore } from 'react';
import { useStore } from 'zustand';
import { platformAdapter } from '#platform';
import { ChatsContext } from '../../chats/chats';
import { LostFiles } from '../../chats/composer/attachments/lost-files';
import { ChatEntries } from '../../chats/list/chat-entries';
import { chatEntryId } from '../../chats/list/chat-entry';
import { ChatPane } from '../../chats/pane/chat-pane';
import { fullChannelName } from '../../communities/channel-order';
import { CommunitiesContext, useCommunitiesState } from '../../communities/communities-context';
import { channelRowId } from '../../communities/sidebar/channel-row';
import { CommunitySidebar } from '../../communities/sidebar/community-sidebar';
import {
  useVoiceControls,
  useVoicePlace,
  type VoiceControls,
  VoiceControlsContext,
} from '../../communities/voice-controls';
import { SignedInContext } from '../../core/account-context';
import { useOfflineMode } from '../../core/offline-context';
import { type PageActions, PageActionsContext } from '../../core/page-actions';
import { PeopleContext } from '../../people/people-context';
import { RelationshipsContext } from '../../people/relationships-context';
import { DeviceTrustBar, DeviceTrustGate } from '../../security/device-trust-gate';
import { SecurityContext, useSecurity } from '../../security/security';
import { AreaBoundary } from '../../ui/area-boundary';
import { Button } from '../../ui/button';
import { isUnderModalLayer, subscribeToLayers, useLayer } from '../../ui/layers';
import { Notice } from '../../ui/notice';
import { LoadingText } from '../../ui/skeleton';
import { useEdgeBackGesture } from '../../ui/use-edge-back-gesture';
import { StageContext, useVoiceState } from '../../voice/stage/stage-context';
import { VoicePanel } from '../../voice/voice-panel';
import type { Invitation } from '../invitation';
import { GroupInvitePreview, InviteDialog } from '../invitation-views';
import { CallAvailability, LiveSessionSurfaces } from '../live-sessions/live-session-surfaces';
import type { Account } from '../open-account';
import { INTERRUPTED, type SessionView } from '../session/session-controller';
import { ChatHeaderActions } from './chat-header-actions';
import { CommunityPane } from './community-pane';
import { MeetingWindow } from './meeting-window';
import type { Navigation, NavigationState } from './navigation';
import { NavigationBar } from './navigation-bar';
import { isUnderSettings, NavigationContext, useNavigation, useNavigationState } from './navigation-context';
import { SearchPanel } from './search-panel';
import { sidebarWidth } from './sidebar-layout';
import { SidebarResizer, useSidebarLayout } from './sidebar-resizer';
import { UserFooter } from './user-footer';
import { WindowDialogs } from './window-dialogs';
import styles from './workspace.module.css';
import { WorkspaceHeader } from './workspace-header';

export interface WorkspaceProps {
  view: SessionView;
  user: User;
  /**
   * Names just the parts passed on below, so a caller can supply these without a whole account.
   */
  account: Pick<
    Account,
    | 'navigation'
    | 'invitation'
    | 'chats'
    | 'communities'
    | 'security'
    | 'people'
    | 'relationships'
    | 'services'
    | 'calls'
    | 'sessions'
    | 'stage'
  >;
  onLogout: () => void;
  onDismissNotice: () => void;
  onResendVerificationEmail: () => void;
}

export function Workspace({ account, ...props }: WorkspaceProps) {
  const { navigation, invitation, calls, sessions, security, stage } = account;
  // A context redraws its readers when its value is a new object, so this one is rebuilt only when
  // one of its four sources changes. The navigation methods are handed over detached from their
  // object and therefore have to work without `this`.
  const actions = useMemo<PageActions>(
    () => ({
      openChat: navigation.openChat,
      openPerson: navigation.openPerson,
      focusTextField: navigation.focusTextField,
      openProfile: navigation.openProfile,
      openInvite: invitation.open,
      openChannel: navigation.openChannel,
      showChannel: navigation.showChannel,
      openSettings: navigation.openSettings,
      confirmDevice: security.trust.open,
      openMeeting: (link) => navigation.openDialog({ kind: 'meeting', link }),
      // The first argument is ignored; joining needs only the channel's id. `void` marks that
      // nobody waits for the result.
      joinVoice: (_, channelId) => void sessions.joinVoiceChannel(channelId),
      startCall: (chatId, person) => void sessions.startDirectCall({ chatId, ...person }),
    }),
    [navigation, invitation, sessions, security],
  );
  // `state`, `levels` and `transition` are picked up only when the stage or the sessions are
  // replaced. What changes in between has to be read by subscribing to them, not from this object.
  const voiceControls = useMemo<VoiceControls>(
    () => ({
      state: stage.voice.state,
      levels: stage.voice.levels,
      transition: sessions.coordinator.state,
      // The state shows how it ends.
      leave: () => void stage.voice.disconnect().catch(() => {}),
      // Called through `stage.voice` instead of being handed over bare, which keeps the method's
      // `this`.
      setParticipantVolume: (userId, volume) => stage.voice.setParticipantVolume(userId, volume),
      setParticipantMuted: (userId, muted) => stage.voice.setParticipantMuted(userId, muted),
      watch: (channel, userId) => void stage.watch(channel, userId),
    }),
    [stage, sessions],
  );
  const { user } = props;
  const { services } = account;
  // Memoised for the same reason as the actions: a fresh object on each render would redraw all
  // readers.
  const signedIn = useMemo(() => ({ user, services, platform: platformAdapter }), [user, services]);
  // The order of nesting matters. `MeetingWindow` and `LiveSessionSurfaces` stand beside the
  // frame, outside the contexts for communities, voice controls and the stage, so they can't read
  // those three; what they need of the calls and sessions comes as props.
  return (
    <NavigationContext value={navigation}>
      <PageActionsContext value={actions}>
        <ChatsContext value={account.chats}>
          <PeopleContext value={account.people}>
            <RelationshipsContext value={account.relationships}>
              <SignedInContext value={signedIn}>
                <SecurityContext value={account.security}>
                  <CommunitiesContext value={account.communities}>
                    <VoiceControlsContext value={voiceControls}>
                      <StageContext value={stage}>
                        <CallAvailability call={calls.direct} sessions={sessions}>
                          <Frame {...props} invitation={invitation} />
                        </CallAvailability>
                      </StageContext>
                    </VoiceControlsContext>
                  </CommunitiesContext>
                  <MeetingWindow sessions={sessions} />
                  <LiveSessionSurfaces call={calls.direct} sessions={sessions} />
                </SecurityContext>
              </SignedInContext>
            </RelationshipsContext>
          </PeopleContext>
        </ChatsContext>
      </PageActionsContext>
    </NavigationContext>
  );
}

interface FrameProps extends Omit<WorkspaceProps, 'account'> {
  invitation: Invitation;
}

/**
 * Decides what is visible from three things: the layout, the active workspace and, on narrower
 * windows, the pane.
 */
function Frame({ view, user, invitation, onLogout, onDismissNotice, onResendVerificationEmail }: FrameProps) {
  const navigation = useNavigation();
  const offline = useOfflineMode();
  const layout = useNavigationState((state) => state.layout);
  const workspace = useNavigationState(({ activeWorkspace }) => activeWorkspace);
  const hasInvitation = useNavigationState(({ groupInvitationShown }) => groupInvitationShown);
  // The pane actually shown can differ from the stored one, so the code below uses this value for
  // `data-pane`, the notices and the back gesture.
  const compactPane = useNavigationState((state) => {
    // A narrow window shows the settings as a page, with the navigation bar under it.
    if (isUnderSettings(state)) return 'list';
    // An invitation takes the chat's place, so it is shown even if the stored pane is the list.
    // Settings are tested first and win over it.
    return state.groupInvitationShown ? 'chat' : state.compactPane;
  });
  const navigationError = useNavigationState((state) => state.navigationError);
  const [sidebarLayout, setSidebarLayout] = useSidebarLayout();
  const pane = useRef<HTMLElement>(null);
  useFocusBetweenPanes(navigation, pane);
  // Registers the invitation as a layer where it hides the list, which gives "back" something to
  // close. It isn't modal, so the rest of the window stays usable.
  useLayer(layout !== 'wide' && hasInvitation, { modal: false, close: invitation.close });
  // Swiping back makes sense only on a phone with the chat in front. The surface is passed as a
  // function because the ref is still empty during the first render.
  const edgeBack = useEdgeBackGesture({
    enabled: layout === 'phone' && compactPane === 'chat',
    onBack: navigation.back,
    surface: () => pane.current,
  });
  const isWide = layout === 'wide';
  // Only the messenger's sidebar collapses, and only on a wide window; a stored
  // `messengerCollapsed` has no effect elsewhere.
  const isCollapsed = isWide && workspace === 'messenger' && sidebarLayout.messengerCollapsed;
  const isCovered = useNavigationState(isUnderSettings);
  // While at least one blocking security dialog is counted, the invitation dialog is held back.
  const isBlocked = useStore(useSecurity().blockingDialogs, (count) => count > 0);

  // Header, lists and `main` are made inert one by one when the settings cover them, not the frame
  // as a whole. The navigation bar, the notices and the dialogs lie outside those parts and stay
  // usable. The voice error appears here in the messenger, and in the community workspace only
  // when a narrower window shows the chat pane; in the other cases the channel list is on the
  // screen.
  return (
    <div
      className={styles.frame}
      data-layout={layout}
      data-workspace={workspace}
      data-pane={compactPane}
      data-collapsed={isCollapsed || undefined}
      style={{ '--requested-width': `${sidebarWidth(sidebarLayout, workspace)}px` } as React.CSSProperties}
      {...edgeBack}
    >
      <div className={styles.notices}>
        {view.signingOut && <LoadingText>Выходим из аккаунта…</LoadingText>}
        {view.connectionNotice && !(offline && view.connectionNotice === INTERRUPTED) && (
          <Notice title="Соединение нестабильно" onClose={onDismissNotice}>
            {view.connectionNotice}
          </Notice>
        )}
        {navigationError && (
          <Notice tone="error" title={navigationError} onClose={() => navigation.showError(null)} />
        )}
        <LostFiles />
        {!(workspace === 'community' && (isWide || compactPane === 'list')) && <VoiceErrorNotice />}
        {!isWide && compactPane === 'list' && <DeviceTrustBar />}
      </div>
      <WorkspaceHeader onLogout={onLogout} />
      <aside className={styles.side}>
        <AreaBoundary place={workspace}>
          {workspace === 'messenger' && <ChatSidebar />}
          {workspace === 'community' && <ChannelSidebar />}
        </AreaBoundary>
        {isWide && (
          <UserFooter user={user} verification={view} onResendVerificationEmail={onResendVerificationEmail} />
        )}
        {!isWide && <NavigationBar />}
      </aside>
      {isWide && <SidebarResizer layout={sidebarLayout} workspace={workspace} onChange={setSidebarLayout} />}
      <main ref={pane} className={styles.pane} tabIndex={-1} inert={isCovered}>
        <DeviceTrustGate />
        {workspace === 'messenger' && !hasInvitation && <MessengerPane />}
        {workspace === 'messenger' && hasInvitation && (
          <AreaBoundary onClose={invitation.close}>
            <GroupInvitePreview invitation={invitation} />
          </AreaBoundary>
        )}
        {workspace === 'community' && <CommunityPane />}
      </main>
      <FocusForWriting pane={pane} />
      <InviteDialog invitation={invitation} isHeldBack={isBlocked} />
      <WindowDialogs />
    </div>
  );
}

/** Where the list of channels isn't on the screen, which shows it itself. */
function VoiceErrorNotice() {
  // Closing the notice calls `leave`, so it ends the voice connection and doesn't merely hide the
  // text.
  const { leave } = useVoiceControls();
  const error = useVoicePlace((state) => state.error);
  return error && <Notice tone="error" title={error} onClose={leave} />;
}

/**
 * After this long the attempts end, so a late element can't pull the focus away from something
 * else.
 */
const FOCUS_PATIENCE_MS = 3_000;

/** Tries until the element has been drawn and takes the focus. Returns a function that gives up. */
function focusOnceShown(find: () => HTMLElement | null | undefined, onEnd?: () => void): () => void {
  const deadline = performance.now() + FOCUS_PATIENCE_MS;
  // Ends the attempts silently, for a caller that gives up. `onEnd` isn't called here, which
  // `FocusForWriting` depends on to keep its request pending.
  const stop = () => {
    cancelAnimationFrame(frame);
    window.removeEventListener('mousedown', yieldTo);
  };
  // Runs after success, after a click elsewhere and after the time limit alike, so `onEnd` means
  // "settled", not "focused".
  const finish = () => {
    stop();
    onEnd?.();
  };
  /** A user who clicks meanwhile has chosen another place, but not with the rest of a double click. */
  const yieldTo = ({ detail }: MouseEvent) => {
    // `detail` counts the presses in a row: the first has 1 and ends the attempts, the second
    // press of a double click has 2 and is ignored.
    if (detail < 2) finish();
  };
  const tryToFocus = () => {
    const element = find();
    element?.focus();
    // `focus()` does nothing on a hidden element and reports no failure, so the active element is
    // compared afterwards.
    const hasFocus = !!element && document.activeElement === element;
    // The limit is checked after the attempt, so even a first frame that comes later than three
    // seconds gets one try.
    if (hasFocus || performance.now() > deadline) finish();
    else frame = requestAnimationFrame(tryToFocus);
  };
  // The first attempt waits for the next frame, too. The functions above may use `frame` before
  // its declaration because none of them runs until it has been set.
  let frame = requestAnimationFrame(tryToFocus);
  window.addEventListener('mousedown', yieldTo);
  return stop;
}

/** Where there is room for one pane, the focus goes along instead of getting lost with the hidden one. */
function useFocusBetweenPanes(navigation: Navigation, pane: React.RefObject<HTMLElement | null>): void {
  // Listens to the store directly instead of reading it during rendering, because the move needs
  // the previous state as well as the new one.
  useEffect(() => {
    // Starts as an empty function so that the first change has something to call.
    let stopFocusing = () => {};
    const unsubscribe = navigation.state.subscribe((state, before) => {
      // With both panes visible, or the same one as before, the focus has no reason to move.
      if (state.layout === 'wide' || state.compactPane === before.compactPane) return;
      // An attempt left from the previous change would otherwise take the focus back to a list
      // that has just been hidden.
      stopFocusing();
      if (state.compactPane === 'chat') {
        // The store tells its listeners before the pane is sure to have been redrawn, so the focus
        // waits one frame. `main` can take it because of its `tabIndex` of -1.
        requestAnimationFrame(() => pane.current?.focus());
        return;
      }
      // Uses the state from before the change, as the new one may no longer have a selection.
      // Going back from chat `7` looks for the entry of chat `7`, so the user lands where they
      // left the list.
      const entryId =
        state.activeWorkspace === 'messenger'
          ? chatEntryId(before.selectedChatId ?? '')
          : channelRowId(before.requestedChannel?.channelId ?? '');
      // A list that was hidden draws an entry only after it has been measured.
      stopFocusing = focusOnceShown(() => document.getElementById(entryId));
    });
    // Stops a running attempt as well as the subscription; otherwise it could still move the focus
    // after unmounting.
    return () => {
      stopFocusing();
      unsubscribe();
    };
  }, [navigation, pane]);
}

/** A text field can't take the focus before its chat has been drawn, nor under a dialog. */
function FocusForWriting({ pane }: { pane: React.RefObject<HTMLElement | null> }) {
  // A value different from the last handled one is a request to focus the field; what the value
  // holds doesn't matter here.
  const writing = useNavigationState((state) => state.writing);
  const isCovered = useSyncExternalStore(subscribeToLayers, isUnderModalLayer);
  // Starting with the current value means that a request made before mounting isn't answered.
  const handled = useRef(writing);
  useEffect(() => {
    // Under a modal layer the request stays unhandled, and the effect runs again when `isCovered`
    // changes.
    if (writing === handled.current || isCovered) return;
    // The returned function is the effect's cleanup. If a dialog opens during the attempts, they
    // stop without marking the request, and it is taken up again once the dialog has closed.
    return focusOnceShown(
      () => pane.current?.querySelector('textarea'),
      () => {
        // Marks the value this effect ran for, so that later renders or closed dialogs don't
        // answer the same request twice.
        handled.current = writing;
      },
    );
  }, [writing, isCovered, pane]);
  return null;
}

function MessengerPane() {
  const chatId = useNavigationState(({ selectedChatId }) => selectedChatId);
  const person = useNavigationState(({ directDraftUser }) => directDraftUser);
  const { back, openDetails } = useNavigation();
  const isWide = useNavigationState(({ layout }) => layout === 'wide');
  // A selected chat wins over a draft to a person; with neither, the pane gets null as its target.
  const target = chatId ? { chatId } : person ? { person } : null;
  // On a wide window the list stays beside the chat, so there is nothing to go back to.
  const onBack = isWide ? undefined : back;
  return (
    <AreaBoundary place={chatId ?? person} onClose={onBack}>
      <ChatPane target={target} onBack={onBack} HeaderActions={ChatHeaderActions} openDetails={openDetails} />
    </AreaBoundary>
  );
}

/** A window made narrow hides the field, and with it must go the filter. */
const shownSearchQuery = ({ layout, sidebarSearchOpen, chatSearchQuery }: NavigationState) =>
  layout === 'wide' || sidebarSearchOpen ? chatSearchQuery : '';

/**
 * Shows the chat list, with a search panel above it where the header has no field of its own.
 */
function ChatSidebar() {
  const { showChat, openDialog } = useNavigation();
  // An invitation covers the chat without deselecting it, so no entry is marked as open meanwhile.
  const selectedChatId = useNavigationState((state) =>
    state.groupInvitationShown ? null : state.selectedChatId,
  );
  const isWide = useNavigationState(({ layout }) => layout === 'wide');
  // With "клуб" stored and the field closed on a tablet, this is an empty string, and the list
  // isn't filtered by text the user can't see.
  const query = useNavigationState(shownSearchQuery);
  const isCovered = useNavigationState(isUnderSettings);
  return (
    <nav className={styles.chats} aria-label="Чаты" inert={isCovered}>
      {!isWide && <SearchPanel />}
      <ChatEntries
        selectedChatId={selectedChatId}
        query={query}
        onOpen={(chatId) => showChat(chatId)}
        emptyAction={
          <Button onClick={() => openDialog({ kind: 'new-chat', mode: 'direct' })}>
            <Search size={17} aria-hidden="true" />
            Найти собеседника
          </Button>
        }
      />
    </nav>
  );
}

/**
 * A row that isn't in the document is passed over silently.
 */
const focusChannelRow = (channelId: string) => document.getElementById(channelRowId(channelId))?.focus();

/**
 * Kept apart from the sidebar, so changes in the connection redraw this panel and not the whole
 * channel list.
 */
function RunningVoicePanel() {
  const connection = useVoiceState((state) => state.connection);
  // The connection holds ids only, so the name is looked up in the loaded communities. Without a
  // connection, or when the community or channel isn't among them, the panel gets no name.
  const channelName = useCommunitiesState(({ records }) => {
    const community = connection ? records[connection.communityId] : undefined;
    const channel = community?.channels.find(({ id }) => id === connection?.channelId);
    return community && channel && fullChannelName(community, channel);
  });
  return <VoicePanel channelName={channelName} onFocusLost={focusChannelRow} />;
}

/**
 * The community counterpart of `ChatSidebar`, with the same rules for the search text and for
 * being covered by the settings.
 */
function ChannelSidebar() {
  const query = useNavigationState(shownSearchQuery);
  const isWide = useNavigationState(({ layout }) => layout === 'wide');
  const isCovered = useNavigationState(isUnderSettings);
  return (
    <div className={styles.chats} inert={isCovered}>
      {!isWide && <SearchPanel />}
      <CommunitySidebar query={query} voicePanel={<RunningVoicePanel />} />
    </div>
  );
}
