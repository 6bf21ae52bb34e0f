/*
 * Collects diagnostic events about notifications in a local store and uploads them in batches
 * while a client is set. `recordTrace` adds the state of the page to an event, and
 * `recordLifecycle` does so for the retained target, if there is still one. Both end in `enqueue`,
 * which stores the event first and then starts or joins the one running upload. Events are deleted
 * only after they were sent, so what could not be sent stays for a later flush.
 */
import type { WebPushClient } from '@nadri/api-client';
import { isPlainRecord } from '@nadri/shared/values';
import { isStandaloneDisplay } from '../install-help';
import type { PushTraceEvent } from './push-database';
import type { PushNavigationTarget } from './resolve-intent';
import { appendPushTrace, deleteTraceEvents, readTraceBatch } from './trace-records';

/** How long what happens in the page is put down to a notification. */
const RETAINED_MS = 120_000;
const OWN_ENTRIES: readonly unknown[] = ['root', 'chat', 'community-channel'];

type TraceClient = Pick<WebPushClient, 'trace'>;

/**
 * Records the way from a push message to the place that it leads to, for finding out why one got lost. Recording never
 * fails and keeps nobody waiting.
 */
export class PushTrace {
  /**
   * Created with the object, which lets events of one page load be told from those of another.
   */
  private readonly pageInstanceId = crypto.randomUUID();
  private appInstanceId: string | undefined;
  private selectedChatId: string | undefined;
  private conversationResetCount = 0;
  private diagnosticTarget: { target: PushNavigationTarget; until: number } | null = null;
  private traceClient: TraceClient | null = null;
  private traceFlush: Promise<void> | null = null;

  constructor(private readonly installationId: () => string) {}

  recordTrace(target: PushNavigationTarget, stage: string, extra: PushTraceEvent = {}): void {
    const { eventId, notificationId, chatId, messageId, pushInteractionId, notificationTag } = target;
    // Events are filed under the push event, so a target without `eventId` leaves no trace.
    if (!eventId) return;
    // `extra` is spread last and wins: the intent consumer passes an `occurredAt` that it took
    // before its lookup.
    this.enqueue({
      eventId,
      notificationId,
      producer: 'WEB_PUSH',
      stage,
      occurredAt: new Date().toISOString(),
      targetChatId: chatId,
      targetMessageId: messageId,
      pushInteractionId,
      notificationTag,
      selectedChatId: this.selectedChatId,
      pageState: pageVisibilityState(),
      ...navigationDiagnostics(target),
      pageInstanceId: this.pageInstanceId,
      appInstanceId: this.appInstanceId,
      conversationResetCount: this.conversationResetCount,
      ...extra,
    });
  }

  /** What happens in the page counts only soon after a notification. */
  recordLifecycle(stage: string, extra?: PushTraceEvent, messageId?: string): void {
    // With a `messageId`, the event is recorded only if the retained target is about that same
    // message.
    const target = this.retainedTarget;
    if (target && (!messageId || messageId === target.messageId)) this.recordTrace(target, stage, extra);
  }

  get retainedTarget(): PushNavigationTarget | null {
    const { diagnosticTarget } = this;
    // A target retained at time 0 is returned up to 119,999 ms and is gone at 120,000 ms.
    return diagnosticTarget && Date.now() < diagnosticTarget.until ? diagnosticTarget.target : null;
  }

  retainDiagnosticTarget(target: PushNavigationTarget | null): void {
    // Retaining again restarts the time, and null ends it at once.
    this.diagnosticTarget = target && { target, until: Date.now() + RETAINED_MS };
  }

  /** Whether the page itself has shown a notification, and why not. */
  recordRealtimeProducer(
    eventId: string | undefined,
    targetChatId: string | undefined,
    shown: boolean,
    reason = 'WEB_PUSH_CAPABLE',
  ): void {
    if (!eventId) return;
    const event = {
      eventId,
      occurredAt: new Date().toISOString(),
      targetChatId,
      pageState: pageVisibilityState(),
    };
    // Each call leaves two events with the same time: the request, then either that it was shown
    // or that it was suppressed, the latter with the reason.
    this.enqueue({ ...event, producer: 'REALTIME_LOCAL', stage: 'NOTIFICATION_REQUESTED' });
    this.enqueue(
      shown
        ? { ...event, producer: 'LEGACY_NOTIFICATION_API', stage: 'NOTIFICATION_SHOWN' }
        : { ...event, producer: 'REALTIME_LOCAL', stage: 'NOTIFICATION_SUPPRESSED', reason },
    );
  }

  recordConversationReset(): void {
    // Raised first, so that the event for this reset already carries the new count.
    this.conversationResetCount += 1;
    this.recordLifecycle('CONVERSATION_RESET');
  }

  setAppDiagnosticContext(appInstanceId: string): void {
    this.appInstanceId = appInstanceId;
  }

  setSelectedChatDiagnostic(chatId: string | null): void {
    // Null becomes undefined, which `enqueue` leaves out of the stored event.
    this.selectedChatId = chatId ?? undefined;
  }

  /** Events are uploaded while somebody is signed in. */
  setTraceClient(client: TraceClient | null): void {
    // Setting another client or null also ends a running upload before its next batch, because
    // `upload` compares the client on each pass.
    this.traceClient = client;
    if (client) void this.flushTrace();
  }

  flushTrace(): Promise<void> {
    // Callers share one upload; two at once could read the same batch and send it twice.
    this.traceFlush ??= this.upload().finally(() => {
      this.traceFlush = null;
    });
    return this.traceFlush;
  }

  private async upload(): Promise<void> {
    const client = this.traceClient;
    while (client && client === this.traceClient) {
      const { keys, events } = await readTraceBatch();
      if (events.length === 0) return;
      try {
        await client.trace(this.installationId(), events);
      } catch {
        // The batch was not deleted, so the next flush reads it again.
        return;
      }
      // Stops if the deletion failed; otherwise the loop would read and send the same batch over
      // and over.
      if (!(await deleteTraceEvents(keys))) return;
    }
  }

  private enqueue(event: PushTraceEvent): void {
    // Drops only undefined fields; false, 0 and null are kept.
    const present = Object.fromEntries(Object.entries(event).filter(([, value]) => value !== undefined));
    void appendPushTrace(present).then(async () => {
      if (this.traceClient) await this.flushTrace();
      // An upload under way may have read its last batch before the event was there.
      if (this.traceClient) await this.flushTrace();
    });
  }
}

function pageVisibilityState(): string {
  if (document.visibilityState !== 'visible') return 'hidden';
  return document.hasFocus() ? 'visible-focused' : 'visible-blurred';
}

function navigationDiagnostics({ chatId }: PushNavigationTarget): PushTraceEvent {
  const state: unknown = history.state;
  // The history state can hold anything, so each level is checked before it is read.
  const own = isPlainRecord(state) ? state['nadriNavigation'] : undefined;
  const place = isPlainRecord(own) ? own['place'] : undefined;
  const entry = isPlainRecord(place) && OWN_ENTRIES.includes(place['kind']) ? place : undefined;
  const query = new URLSearchParams(location.search);
  const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  // Of the address only the path is recorded; the query is reduced to whether certain names occur
  // in it.
  return {
    historyLength: history.length,
    pageUrl: location.pathname,
    historyEntryOwned: !!entry,
    historyNavigationKind: entry ? String(entry['kind']) : 'none',
    historyChatMatchesTarget: !!entry && entry['chatId'] === chatId,
    pageHasChatQuery: query.has('chat'),
    pageHasPushMarker: query.has('pushTarget') || query.has('pushInteractionId'),
    navigationType: navigation?.type ?? 'unknown',
    standalone: isStandaloneDisplay(),
  };
}
