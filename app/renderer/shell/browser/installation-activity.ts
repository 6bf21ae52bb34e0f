/*
 * Runs three independent followers from start until stop: one reports the foreground state and the
 * shown chat, one keeps the badge at the unread count, one records diagnostics. Each sets up its
 * listeners and hands back a function that removes them; start joins these into the single stop
 * that its caller must run. Store changes, page events and the realtime connection drive them,
 * with one timer repeating the report and another delaying the request for the count.
 */
import type { WebPushClient } from '@nadri/api-client';
import type { AccountChatList } from '../../chats/list/account-chat-list';
import { totalUnreadCount } from '../../chats/list/unread-count';
import type { Communities } from '../../communities/communities';
import type { AccountPart } from '../../core/account-part';
import type { RealtimeClient } from '../../core/realtime-client';
import { subscribeRealtime } from '../../core/realtime-subscription';
import { SingleRun } from '../../core/single-run';
import type { WebPushController } from '../../platform/browser/push/web-push-controller';
import { type Navigation, shownChatOf } from '../window/navigation';

const REPORT_INTERVAL_MS = 30_000;
/**
 * A burst of changes within this time ends in one request, since each change starts the delay
 * anew.
 */
const BADGE_DELAY_MS = 150;

interface InstallationActivityServices {
  readonly webPush: WebPushController;
  readonly webPushApi: Pick<WebPushClient, 'getUnreadCount'>;
  readonly realtime: Pick<RealtimeClient, 'on' | 'off' | 'reportInstallationActivity'>;
  readonly list: Pick<AccountChatList, 'state'>;
  readonly communities: Communities['state'];
  readonly navigation: Pick<Navigation, 'state'>;
}

/** Tells the service what the user sees, so that it doesn't notify of it, and shows the unread count at the icon. */
export class InstallationActivity implements AccountPart {
  constructor(private readonly services: InstallationActivityServices) {}

  start(): () => void {
    const stops = [this.reportActivity(), this.followUnread(), this.traceChats()];
    return () => {
      for (const stop of stops) stop();
    };
  }

  private reportActivity(): () => void {
    const { webPush, realtime, navigation } = this.services;
    // Foreground needs both visibility and focus: a visible window behind another one reports
    // false. The default is worked out at each call.
    const report = (isForeground = document.visibilityState === 'visible' && document.hasFocus()) => {
      const chatId = shownChatOf(navigation.state.getState());
      realtime.reportInstallationActivity(webPush.reportActivity(isForeground, chatId));
      if (isForeground && chatId) void webPush.closeShownChat(chatId);
    };
    // Drops the event argument, which would otherwise arrive as isForeground and, being an object,
    // count as true even on blur.
    const reportNow = () => report();
    const end = new AbortController();
    const { signal } = end;
    for (const event of ['focus', 'blur', 'pageshow']) window.addEventListener(event, reportNow, { signal });
    // Passed outright, because the page may still look visible and focused while it is being left.
    window.addEventListener('pagehide', () => report(false), { signal });
    document.addEventListener('visibilitychange', reportNow, { signal });
    const timer = setInterval(report, REPORT_INTERVAL_MS);
    const stops = [
      subscribeRealtime(realtime, { 'realtime:ready': reportNow }),
      navigation.state.subscribe((state, before) => {
        // Other navigation changes leave the shown chat as it was and need no report.
        if (shownChatOf(state) !== shownChatOf(before)) report();
      }),
    ];
    report();
    return () => {
      // One abort removes the window and document listeners alike.
      end.abort();
      clearInterval(timer);
      for (const stop of stops) stop();
    };
  }

  /** The service's count leaves out what is muted; the lists only show that something has changed. */
  private followUnread(): () => void {
    const { webPush, webPushApi, list, communities } = this.services;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isOver = false;
    // One after another, or a slow response could bring back an old count.
    const reading = new SingleRun(async () => {
      // A failed request gives null and leaves the badge as it is until the next change.
      const answer = await webPushApi.getUnreadCount().catch(() => null);
      // An answer that comes after the stop must not undo the 0 set there.
      if (answer && !isOver) webPush.syncBadge(answer.unreadCount);
    });
    const update = () => {
      clearTimeout(timer);
      timer = setTimeout(() => void reading.run(), BADGE_DELAY_MS);
    };
    const changed = (now: Parameters<typeof totalUnreadCount>[0], before: typeof now) => {
      // A new array with the same total, say 3 before and after, causes no request.
      if (now !== before && totalUnreadCount(now) !== totalUnreadCount(before)) update();
    };
    const stops = [
      list.state.subscribe(({ chats }, before) => changed(chats, before.chats)),
      communities.subscribe((state, before) => changed(state.communities, before.communities)),
    ];
    // Asks once at the start, without waiting for a change.
    update();
    return () => {
      isOver = true;
      clearTimeout(timer);
      for (const stop of stops) stop();
      webPush.syncBadge(0);
    };
  }

  private traceChats(): () => void {
    const { navigation, webPush } = this.services;
    const { trace } = webPush;
    trace.setAppDiagnosticContext(crypto.randomUUID());
    trace.recordLifecycle('APP_MOUNTED');
    const unsubscribe = navigation.state.subscribe(({ selectedChatId }, before) => {
      // The store also reports changes that have nothing to do with the selection.
      if (selectedChatId === before.selectedChatId) return;
      trace.setSelectedChatDiagnostic(selectedChatId);
      trace.recordConversationReset();
      trace.recordLifecycle('SELECTED_CHAT_CHANGED', { selectedChatId: selectedChatId ?? undefined });
    });
    return () => {
      unsubscribe();
      trace.recordLifecycle('APP_UNMOUNTED');
      trace.setSelectedChatDiagnostic(null);
    };
  }
}
