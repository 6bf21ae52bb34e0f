/*
 * Turns hints that a notification may have been clicked into one navigation target for the
 * application. Worker messages about chats, page lifecycle events, an id in the address and the
 * application's readiness go through a one-place queue, and a single loop looks up the intent
 * under a lock shared by the tabs. Older messages and addresses that carry a complete target are
 * published directly. Publishing drops expired and repeated targets, then awaits the listeners one
 * by one. Whoever opens the target reports back through `completeTarget` or `releaseTarget`; until
 * then its key blocks the same intent from being published again.
 */
import {
  isChatMessageNotificationType,
  isPushInteractionId,
  readPushTarget,
} from '@nadri/shared/push/push-message';
import { isPlainRecord } from '@nadri/shared/values';
import { within } from '../../../core/time-limit';
import { acknowledgePushIntent, findPendingPushIntent, forgetPushIntents } from './intent-records';
import type { PushTrace } from './push-trace';
import { isStillGood, type PushNavigationTarget } from './resolve-intent';

type IntentSignalSource =
  | 'STARTUP'
  | 'PAGE_SHOW'
  | 'WINDOW_FOCUSED'
  | 'VISIBILITY_CHANGED'
  | 'SERVICE_WORKER_MESSAGE'
  | 'LEGACY_SERVICE_WORKER_SIGNAL'
  | 'DECLARATIVE_MARKER'
  | 'BOOTSTRAP_READY';

/**
 * With an id, the signal asks for that one notification; without one, the lookup decides from what
 * is stored.
 */
interface IntentSignal {
  readonly source: IntentSignalSource;
  readonly pushInteractionId?: string | undefined;
  /**
   * Goes into the trace only and has no influence on which target is chosen.
   */
  readonly selectedChatId?: string | null | undefined;
}

type TargetListener = (target: PushNavigationTarget) => Promise<void>;

/**
 * These sources get a trace stage of their own, but only once a target has been found.
 */
const TRACED_SOURCES: readonly IntentSignalSource[] = [
  'PAGE_SHOW',
  'WINDOW_FOCUSED',
  'VISIBILITY_CHANGED',
  'BOOTSTRAP_READY',
];
/**
 * Typed as `unknown[]` so that `includes` accepts whatever the worker sent; other values are
 * recorded as `UNKNOWN`.
 */
const PHASES: readonly unknown[] = ['BEFORE_FOCUS', 'AFTER_FOCUS', 'AFTER_OPEN'];
const CONTEXT = [
  'eventId',
  'notificationId',
  'intentId',
  'notificationType',
  'notificationTag',
  'messageCreatedAt',
  'expiresAt',
] as const;
/** The same target from two signals of one click. */
const REPEAT_MS = 1_500;
/** How long a sign-out waits for a chat that is being opened. */
const FAREWELL_LIMIT_MS = 5_000;

/**
 * A target with neither id gives null, and null never counts as active, so only the time-limited
 * signature check holds back its repeats.
 */
const intentKey = ({ pushInteractionId, intentId }: PushNavigationTarget) =>
  pushInteractionId ?? intentId ?? null;

/** Leads the user where a clicked notification points to: once, in one tab, also after a reload. */
export class PushIntents {
  /**
   * Compared by object identity in `process` and `completeTarget`, so listeners must hand back the
   * very object they were given, not a copy.
   */
  private pendingTarget: PushNavigationTarget | null = null;
  /**
   * Key of the target that was handed out and is neither completed nor released yet.
   */
  private activeIntentId: string | null = null;
  /**
   * `at` comes from `performance.now()`, so a change of the system clock does not distort the
   * interval.
   */
  private lastTarget: { signature: string; at: number } | null = null;
  private readonly targetListeners = new Set<TargetListener>();
  private intentConsume: Promise<void> | null = null;
  /**
   * Holds one signal only: a newer one replaces it unless that would lose an id.
   */
  private queuedIntentSignal: IntentSignal | null = null;

  constructor(
    private readonly installationId: () => string,
    private readonly trace: PushTrace,
  ) {}

  start(): void {
    const { trace } = this;
    navigator.serviceWorker.addEventListener('message', ({ data }) => this.hearWorker(data));
    this.readAddress();
    // Must follow `readAddress`. The loop has by then already taken a signal with an id from the
    // address, so this one queues behind it and the exact lookup runs first.
    void this.consumePendingPushIntent('STARTUP');

    window.addEventListener('pageshow', ({ persisted }) => {
      trace.recordLifecycle('PAGE_SHOW', { reason: persisted ? 'PERSISTED' : 'NEW_DOCUMENT' });
      void this.consumePendingPushIntent('PAGE_SHOW');
    });
    window.addEventListener('focus', () => {
      trace.recordLifecycle('WINDOW_FOCUSED');
      void this.consumePendingPushIntent('WINDOW_FOCUSED');
    });
    window.addEventListener('blur', () => trace.recordLifecycle('WINDOW_BLURRED'));
    window.addEventListener('pagehide', ({ persisted }) =>
      trace.recordLifecycle('PAGE_HIDE', { reason: persisted ? 'PERSISTED' : 'DOCUMENT_LEFT' }),
    );
    window.addEventListener('popstate', () => trace.recordLifecycle('HISTORY_POPSTATE'));
    document.addEventListener('visibilitychange', () => {
      trace.recordLifecycle('VISIBILITY_CHANGED');
      if (!document.hidden) void this.consumePendingPushIntent('VISIBILITY_CHANGED');
    });
  }

  /**
   * An available intent only triggers a lookup, with `diagnostic` serving the trace. A navigate
   * message about a chat message is looked up as well, while any other readable target in it is
   * published as it came.
   */
  private hearWorker(message: unknown): void {
    if (!isPlainRecord(message)) return;
    const { type, diagnostic, phase, pushInteractionId, target, intentId, notificationType } = message;
    if (type === 'NADRI_PUSH_INTENT_AVAILABLE') {
      const clicked = readPushTarget(diagnostic);
      if (clicked?.kind === 'chat') {
        this.trace.retainDiagnosticTarget({ ...clicked, ...textsOf(diagnostic) });
        const reason = PHASES.includes(phase) ? String(phase) : 'UNKNOWN';
        this.trace.recordLifecycle('SERVICE_WORKER_MESSAGE_RECEIVED', { reason });
      }
      // A malformed id is dropped rather than the whole signal, which then becomes a general
      // search.
      const id = isPushInteractionId(pushInteractionId) ? pushInteractionId : undefined;
      void this.consumePendingPushIntent('SERVICE_WORKER_MESSAGE', id);
    } else if (type === 'NADRI_NOTIFICATION_NAVIGATE') {
      const clicked = readPushTarget(target);
      // A message id in a chat target is enough; `notificationType` may be missing.
      const isMessage = clicked?.kind === 'chat' && !!clicked.messageId;
      if (isMessage || isChatMessageNotificationType(notificationType)) {
        const id = isPushInteractionId(intentId) ? intentId : undefined;
        void this.consumePendingPushIntent('LEGACY_SERVICE_WORKER_SIGNAL', id);
      } else if (clicked) {
        const legacy = { ...clicked, ...textsOf(message), intentSource: 'LEGACY' } as const;
        void this.publishTarget(legacy, 'LEGACY_SERVICE_WORKER_MESSAGE');
      }
    }
  }

  /** A page that was opened by a click finds it in its address. */
  private readAddress(): void {
    const query = new URLSearchParams(location.search);
    const id = query.get('pushInteractionId');
    const target = query.get('pushTarget');
    // Replaces the history entry instead of adding one, and keeps its state. Without this a reload
    // would find the marker and follow it again.
    const leaveMarker = () => history.replaceState(history.state, '', '/');
    if (isPushInteractionId(id)) {
      leaveMarker();
      void this.consumePendingPushIntent('DECLARATIVE_MARKER', id);
    } else if (target !== null) {
      // Comes before parsing, so that an unreadable target does not stay in the address either.
      leaveMarker();
      const clicked = parseTarget(target);
      if (clicked)
        void this.publishTarget({ ...clicked, intentSource: 'LEGACY' }, 'LEGACY_DECLARATIVE_NAVIGATE');
    }
  }

  // What the application does with targets

  /** Returns a function that removes the listener. */
  onTarget(listener: TargetListener): () => void {
    this.targetListeners.add(listener);
    return () => this.targetListeners.delete(listener);
  }

  /** What came before anybody listened. Messages stay: they are looked up again. */
  consumeTarget(): PushNavigationTarget | null {
    const { pendingTarget } = this;
    if (isChatMessageNotificationType(pendingTarget?.notificationType)) return null;
    this.pendingTarget = null;
    return pendingTarget;
  }

  notifyBootstrapReady(selectedChatId: string | null): Promise<void> {
    // The promise settles when the loop has run dry, which includes the work of listeners for
    // signals that were queued before or meanwhile.
    return this.consumePendingPushIntent('BOOTSTRAP_READY', undefined, selectedChatId);
  }

  /** The application shows what the target names. */
  async completeTarget(target: PushNavigationTarget): Promise<void> {
    const { intentId, pushInteractionId } = target;
    if (!intentId) return;
    const actionResult = await acknowledgePushIntent(intentId, pushInteractionId);
    this.trace.recordTrace(target, 'TARGET_ACK_RESULT', { actionResult });
    // After a failed write the record may still look unhandled. Keeping `activeIntentId` stops
    // this page from opening the same intent a second time.
    if (actionResult === 'IDB_ERROR') return;
    // Another target may have taken over during the await, so each field is cleared only if it
    // still belongs to this one.
    if (this.pendingTarget === target) this.pendingTarget = null;
    if (this.activeIntentId === intentKey(target)) this.activeIntentId = null;
  }

  /** The target could not be opened. The next signal may try again, however soon it comes. */
  releaseTarget(target: PushNavigationTarget): void {
    this.lastTarget = null;
    if (this.activeIntentId === intentKey(target)) this.activeIntentId = null;
  }

  /** At the end of a session, so that the next user gets none of it. */
  async forget(): Promise<void> {
    // The order matters: emptying the queue lets the loop end after its current signal, and the
    // fields are cleared only after the wait because that signal may still set them. Waiting is
    // limited and errors are swallowed, so a stuck listener cannot hold up the sign-out.
    this.queuedIntentSignal = null;
    await within(FAREWELL_LIMIT_MS, this.intentConsume ?? Promise.resolve()).catch(() => {});
    this.pendingTarget = null;
    this.activeIntentId = null;
    this.trace.retainDiagnosticTarget(null);
    await forgetPushIntents().catch(() => {});
  }

  // Looking for the click

  consumePendingPushIntent(
    source: IntentSignalSource,
    pushInteractionId?: string,
    selectedChatId?: string | null,
  ): Promise<void> {
    // A click is never displaced by a page that only came to the front.
    if (!this.queuedIntentSignal?.pushInteractionId || pushInteractionId)
      this.queuedIntentSignal = { source, pushInteractionId, selectedChatId };
    // The first caller starts the loop and later callers share its promise. If focus and then a
    // visibility change arrive during one lookup, only the visibility change is left in the queue
    // and gets a pass of its own.
    this.intentConsume ??= this.consumeSignals().finally(() => {
      this.intentConsume = null;
    });
    return this.intentConsume;
  }

  private async consumeSignals(): Promise<void> {
    for (let signal = this.queuedIntentSignal; signal; signal = this.queuedIntentSignal) {
      // Emptied before the await, so that a signal arriving during processing is seen by the next
      // pass.
      this.queuedIntentSignal = null;
      const current = signal;
      // The lock spans lookup and listeners, so another tab of this installation searches only
      // after this one is through. An error is caught here for each signal, which lets the loop go
      // on with the next.
      await navigator.locks
        .request(`nadri-push-intent:${this.installationId()}`, () => this.process(current))
        .catch((error) => console.warn('[push] a notification could not be followed', error));
    }
  }

  private async process({ source, pushInteractionId, selectedChatId }: IntentSignal): Promise<void> {
    const { trace } = this;
    // Remembered before the lookup, to notice below whether another target was published in the
    // meantime.
    const before = this.pendingTarget;
    const occurredAt = new Date().toISOString();
    const traceInvocation = (target: PushNavigationTarget) =>
      trace.recordTrace(target, 'INTENT_CONSUMER_INVOKED', {
        occurredAt,
        reason: source,
        actionResult: pushInteractionId ? 'EXACT_SIGNAL' : 'LIFECYCLE_SIGNAL',
      });
    // Read before the lookup, since a found target replaces it. Its invocation is recorded at
    // once, and the loop below skips the entry with the same event and notification ids so that it
    // is not recorded twice.
    const retained = trace.retainedTarget;
    if (retained) traceInvocation(retained);

    const { target, ambiguous, diagnostics, failure } = await findPendingPushIntent(pushInteractionId);
    if (target) trace.retainDiagnosticTarget(target);
    const rest = target ?? trace.retainedTarget;
    const outcome = target ? 'SELECTED' : (failure ?? 'EMPTY');
    const entries = diagnostics.length
      ? diagnostics
      : rest
        ? [{ target: rest, outcome, activated: false }]
        : [];
    for (const entry of entries) {
      const { eventId, notificationId } = entry.target;
      const isTraced = eventId === retained?.eventId && notificationId === retained?.notificationId;
      if (!isTraced) traceInvocation(entry.target);
      const isFound = !!target && intentKey(entry.target) === intentKey(target);
      const isAmbiguous = ambiguous.length > 1 && entry.outcome === 'PENDING';
      trace.recordTrace(entry.target, 'INTENT_RESOLVED', {
        reason: source,
        actionResult: isFound ? 'SELECTED' : isAmbiguous ? 'AMBIGUOUS' : entry.outcome,
        activationObserved: entry.activated,
      });
    }

    if (!target) {
      // An empty result withdraws the kept target only if the lookup did not fail and nobody
      // replaced the target meanwhile. `LEGACY` targets are spared: they may have come straight
      // from a message or the address, so finding no record says nothing about them.
      if (!failure && before && before === this.pendingTarget && before.intentSource !== 'LEGACY') {
        this.pendingTarget = null;
        this.releaseTarget(before);
      }
      if (ambiguous.length > 1)
        for (const one of ambiguous) trace.recordTrace(one, 'PENDING_INTENT_AMBIGUOUS', { reason: source });
      return;
    }
    if (TRACED_SOURCES.includes(source)) {
      trace.recordTrace(target, source, {
        reason: source === 'BOOTSTRAP_READY' ? 'AUTH_AND_APP_READY' : source,
        ...(selectedChatId && { selectedChatId }),
      });
    }
    trace.recordTrace(target, 'PENDING_INTENT_FOUND', { reason: target.intentSource });
    if (target.intentSource === 'UNIQUE_PENDING_WITHOUT_CLICK')
      trace.recordTrace(target, 'NOTIFICATION_CLICK_NOT_OBSERVED', { reason: source });
    await this.publishTarget(target, source);
  }

  private async publishTarget(target: PushNavigationTarget, reason: string): Promise<void> {
    const { intentId, expiresAt, notificationType } = target;
    // A target without an expiry passes, whereas an unreadable date counts as expired. An expired
    // intent is acknowledged instead of being shown.
    if (expiresAt !== undefined && !isStillGood(expiresAt, Date.now())) {
      if (intentId) void acknowledgePushIntent(intentId);
      return;
    }
    // Returns before `activeIntentId` and `lastTarget` are set, so a later signal, such as the one
    // for readiness, can publish the message again. Other kinds carry on without a listener and
    // wait in `pendingTarget` for `consumeTarget`.
    if (this.targetListeners.size === 0 && isChatMessageNotificationType(notificationType)) {
      this.pendingTarget = target;
      return;
    }
    const signature = JSON.stringify(target);
    const at = performance.now();
    // For example, the same target at 1000 ms and again at 2400 ms is dropped, being 1400 ms
    // apart; at 2500 ms it passes this check.
    if (this.lastTarget?.signature === signature && at - this.lastTarget.at < REPEAT_MS) return;
    const key = intentKey(target);
    if (key && key === this.activeIntentId) return;
    // These fields are set before the listeners run, so that a second signal for the same intent
    // is turned away while the first is still being opened.
    this.activeIntentId = key;
    this.lastTarget = { signature, at };
    this.pendingTarget = target;
    this.trace.recordTrace(target, 'TARGET_RECEIVED', { reason });
    // A listener must not await `consumePendingPushIntent` or `notifyBootstrapReady`: for a target
    // from the queue, their promise waits for this very listener.
    for (const listener of this.targetListeners) await listener(target);
  }
}

/**
 * Copies only the names in `CONTEXT`, and only strings, so nothing else from a message or address
 * slips into a target.
 */
function textsOf(source: unknown): Partial<Record<(typeof CONTEXT)[number], string>> {
  if (!isPlainRecord(source)) return {};
  const texts = CONTEXT.map((name) => [name, source[name]] as const);
  return Object.fromEntries(texts.filter(([, value]) => typeof value === 'string'));
}

/**
 * Broken JSON and JSON without a readable target both give null.
 */
function parseTarget(text: string): PushNavigationTarget | null {
  try {
    const value: unknown = JSON.parse(text);
    const target = readPushTarget(value);
    return target && { ...target, ...textsOf(value) };
  } catch {
    return null;
  }
}
