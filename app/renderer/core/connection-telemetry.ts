/*
 * Records what happens to calls and voice sessions as a buffer of events, kept in storage and
 * uploaded in batches. `record` builds an event for a trace, trims the buffer, stores it and sets
 * a timer; the timer leads through `flush` to `upload`, which retries and removes what the service
 * has taken. Signaling and network events go to every trace that was started and not yet finished.
 * `initialize` loads the events of earlier pages, and uploads wait until `authorize` has given a
 * token.
 */
import { APP_VERSION } from '@nadri/shared/configuration';
import {
  type ConnectionTelemetryDetails,
  type ConnectionTelemetryEvent,
  isValidCallTelemetryEvent,
} from '@nadri/shared/telemetry/connection-event';
import {
  CONNECTION_TELEMETRY_LEVELS,
  CONNECTION_TELEMETRY_SCHEMA_VERSION,
  type ConnectionTelemetryDirection,
  type ConnectionTelemetryEventName,
  type ConnectionTelemetryLevel,
  type ConnectionTelemetryReasonCode,
  type ConnectionTelemetryScenario,
  parseConnectionTraceMetadata,
  sanitizeTelemetryFields,
} from '@nadri/shared/telemetry/connection-telemetry';
import { ConnectionTrace } from './connection-trace';
import { isPageOnline, osVersionString, telemetryBuildType, telemetryPlatform } from './page-environment';
import { releaseChannelOf } from './release-channel';

export interface ConnectionTelemetryConfig {
  clientEnabled: boolean;
  /** The lowest level that is recorded. */
  detailLevel: ConnectionTelemetryLevel;
  /**
   * The buffer keeps at least one event, even when this is 0 or less.
   */
  maxBufferEvents: number;
  /** In characters of the stored JSON text. */
  maxBufferBytes: number;
  batchSize: number;
  flushIntervalMs: number;
  requestTimeoutMs: number;
  /**
   * One pause for each retry, so three entries mean at most four requests for a batch.
   */
  retryDelaysMs: readonly number[];
  logSuccesses: boolean;
  /** Records errors whatever the other settings say. */
  alwaysLogErrors: boolean;
}

export const defaultConnectionTelemetryConfig: ConnectionTelemetryConfig = {
  clientEnabled: true,
  detailLevel: 'info',
  maxBufferEvents: 500,
  maxBufferBytes: 512 * 1024,
  batchSize: 40,
  flushIntervalMs: 3_000,
  requestTimeoutMs: 5_000,
  retryDelaysMs: [1_000, 3_000, 10_000],
  logSuccesses: true,
  alwaysLogErrors: true,
};

export interface TelemetryFields extends ConnectionTelemetryDetails {
  event_name: ConnectionTelemetryEventName;
  level?: ConnectionTelemetryLevel;
  /** Only its code is recorded, as `source_error_code`. */
  error?: unknown;
}

interface TelemetryEnvironment {
  storage?: Pick<Storage, 'getItem' | 'setItem'>;
  fetch?: typeof fetch;
  now?: () => number;
  sleep?: (milliseconds: number) => Promise<void>;
}

const STORAGE_KEY = 'nadri.connection-telemetry.v1';

export function sourceErrorCodeOf(error: unknown): string | undefined {
  // Takes the name and never the message, which may hold private words: a DOMException named
  // NotAllowedError gives 'NotAllowedError'. A string counts as the code itself, and other values
  // give none.
  const code = error instanceof Error || error instanceof DOMException ? error.name : error;
  if (typeof code !== 'string') return undefined;
  return sanitizeTelemetryFields({ code })['code'] as string | undefined;
}

/**
 * Follows calls and voice sessions by small events that outlive a reload and go to the service in batches.
 * Never fails its callers.
 */
export class ConnectionTelemetry {
  /**
   * Oldest first: trimming and uploading both take from the front.
   */
  private events: ConnectionTelemetryEvent[] = [];
  /** Each event's JSON text, made once: the whole buffer is written with every event. */
  private readonly texts = new WeakMap<ConnectionTelemetryEvent, string>();
  private token: string | null = null;
  /**
   * Set only while an upload is planned, so that there is one timer at most.
   */
  private flushTimer: ReturnType<typeof setTimeout> | undefined;
  private flushing: Promise<void> | null = null;
  private initialized = false;
  /**
   * Stays true after the first network change, and `buildEvent` marks later events with it.
   */
  private networkChanged = false;
  /**
   * The traces that signaling and network events are recorded on.
   */
  private readonly activeTraces = new Set<ConnectionTrace>();
  private readonly subscriptions = new AbortController();
  private readonly fetchFn: typeof fetch;
  private readonly now: () => number;
  private readonly sleep: (milliseconds: number) => Promise<void>;

  constructor(
    private readonly apiBaseUrl: string,
    private readonly config: ConnectionTelemetryConfig = defaultConnectionTelemetryConfig,
    private readonly environment: TelemetryEnvironment = {},
  ) {
    // The arrow calls `fetch` as a plain function. Stored directly, it would be called as a method
    // of this object, which browsers reject.
    this.fetchFn = environment.fetch ?? ((...args) => fetch(...args));
    this.now = environment.now ?? Date.now;
    this.sleep =
      environment.sleep ?? ((milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds)));
  }

  initialize(): void {
    // A second run would load the stored events again and double the listeners.
    if (this.initialized) return;
    this.initialized = true;
    this.load();
    const { signal } = this.subscriptions;
    window.addEventListener('offline', () => this.recordOffline(), { signal });
    window.addEventListener('online', () => this.recordOnline(), { signal });
    // Not every browser has `navigator.connection`, hence the optional calls.
    const { connection } = navigator as Navigator & { connection?: EventTarget };
    connection?.addEventListener?.('change', () => this.recordNetworkChange(), { signal });
    this.schedule(0);
  }

  /** Events go up under this token; without one they wait. */
  authorize(token: string | null | undefined): void {
    this.token = token || null;
    // Does nothing without a token, and a timer already set keeps its time.
    this.schedule(0);
  }

  /** Joins the trace that the other side has sent, when it is well formed; begins a new one otherwise. */
  startTrace(
    scenario: ConnectionTelemetryScenario,
    direction?: ConnectionTelemetryDirection,
    foreignTrace?: unknown,
  ): ConnectionTrace {
    const metadata = parseConnectionTraceMetadata(foreignTrace);
    const trace = new ConnectionTrace(scenario, direction, metadata, this.now());
    // The caller has to end the trace with `finishTrace`, or it goes on receiving signaling and
    // network events.
    this.activeTraces.add(trace);
    return trace;
  }

  finishTrace(trace: ConnectionTrace): void {
    // Only the shared events stop; `record` still accepts the trace.
    this.activeTraces.delete(trace);
  }

  /** Records an event of the realtime connection on every open trace. */
  recordSignaling(
    eventName: ConnectionTelemetryEventName,
    options: { attempt?: boolean; reason_code?: ConnectionTelemetryReasonCode } = {},
  ): void {
    const interrupted = eventName === 'signaling_disconnected';
    for (const trace of this.activeTraces) {
      // Comes before recording, so the event carries the new number: the first reconnection of a
      // new trace is recorded as attempt 2.
      if (options.attempt) trace.nextAttempt(this.now());
      this.record(trace, {
        event_name: eventName,
        level: interrupted ? 'warn' : 'info',
        outcome: interrupted ? 'interrupted' : undefined,
        reason_code: options.reason_code,
      });
    }
  }

  /** Returns the recorded event, or undefined when there is none. */
  record(trace: ConnectionTrace, fields: TelemetryFields): ConnectionTelemetryEvent | undefined {
    if (!this.shouldRecord(fields)) return undefined;
    let event: ConnectionTelemetryEvent;
    try {
      event = this.buildEvent(trace, fields);
      // Makes the text while errors are still caught. A value that JSON cannot hold, such as a
      // BigInt, fails here before the event enters the buffer, and trimming and storing can use
      // the kept text.
      this.textOf(event);
    } catch (error) {
      console.warn('[connection-telemetry] an event could not be recorded', error);
      return undefined;
    }
    this.events.push(event);
    // Trimmed before it is stored, so the stored text keeps to the limits, too.
    this.trim();
    this.persist();
    this.schedule();
    return event;
  }

  getBufferedEvents(): readonly ConnectionTelemetryEvent[] {
    // This is the live buffer, not a copy: it changes as events are recorded and trimmed.
    return this.events;
  }

  flush(): Promise<void> {
    // A call during an upload gets the promise of that upload, so two never send the same batch
    // side by side.
    this.flushing ??= this.upload().finally(() => {
      this.flushing = null;
    });
    return this.flushing;
  }

  dispose(): void {
    clearTimeout(this.flushTimer);
    this.flushTimer = undefined;
    // Removes all the listeners from `initialize` at once. The stored events stay for the next
    // page.
    this.subscriptions.abort();
  }

  private shouldRecord({ level = 'info', outcome }: TelemetryFields): boolean {
    // Has to come first: errors pass even when the client is switched off.
    if (level === 'error' && this.config.alwaysLogErrors) return true;
    if (!this.config.clientEnabled) return false;
    if (outcome === 'success' && !this.config.logSuccesses) return false;
    const rank = CONNECTION_TELEMETRY_LEVELS.indexOf(level);
    // An unknown level has rank -1 and is refused. With the detail level 'info', 'debug' ranks
    // lower and is dropped.
    return rank >= 0 && rank >= CONNECTION_TELEMETRY_LEVELS.indexOf(this.config.detailLevel);
  }

  private buildEvent(trace: ConnectionTrace, fields: TelemetryFields): ConnectionTelemetryEvent {
    const { connection_trace_id, connection_attempt_id, attempt_number } = trace.snapshot();
    // The fields are copied by name, so the raw `error` and unexpected keys of a caller never
    // reach storage or the service.
    const event: ConnectionTelemetryEvent = {
      schema_version: CONNECTION_TELEMETRY_SCHEMA_VERSION,
      timestamp_utc: new Date(this.now()).toISOString(),
      event_name: fields.event_name,
      level: fields.level ?? 'info',
      connection_trace_id,
      connection_attempt_id,
      attempt_number,
      call_id: fields.call_id,
      voice_session_id: fields.voice_session_id,
      scenario: trace.scenario,
      direction: fields.direction ?? trace.direction,
      previous_state: fields.previous_state,
      new_state: fields.new_state,
      reason_code: fields.reason_code,
      source_error_code: fields.source_error_code ?? sourceErrorCodeOf(fields.error),
      remote_track_ready_state: fields.remote_track_ready_state,
      remote_track_muted: fields.remote_track_muted,
      remote_track_enabled: fields.remote_track_enabled,
      input_signal_detected: fields.input_signal_detected,
      output_signal_detected: fields.output_signal_detected,
      audio_context_state: fields.audio_context_state,
      element_has_src_object: fields.element_has_src_object,
      element_paused: fields.element_paused,
      element_muted: fields.element_muted,
      element_autoplay: fields.element_autoplay,
      element_is_connected: fields.element_is_connected,
      element_ready_state: fields.element_ready_state,
      element_volume: fields.element_volume,
      playback_sink_id: fields.playback_sink_id,
      play_result: fields.play_result,
      remote_participant_identity: fields.remote_participant_identity,
      remote_track_sid: fields.remote_track_sid,
      publication_subscribed: fields.publication_subscribed,
      packets_received: fields.packets_received,
      bytes_received: fields.bytes_received,
      packets_received_delta: fields.packets_received_delta,
      bytes_received_delta: fields.bytes_received_delta,
      audio_level: fields.audio_level,
      stats_sample_index: fields.stats_sample_index,
      participant_muted: fields.participant_muted,
      deafened: fields.deafened,
      participant_volume: fields.participant_volume,
      output_volume: fields.output_volume,
      cleanup_reason: fields.cleanup_reason,
      stage_duration_ms: fields.stage_duration_ms,
      app_version: APP_VERSION,
      release_channel: releaseChannelOf(APP_VERSION).id,
      platform: telemetryPlatform,
      os_version: osVersionString,
      build_type: telemetryBuildType,
      online: isPageOnline(),
      network_change_detected: fields.network_change_detected ?? this.networkChanged,
      outcome: fields.outcome,
      source: 'client',
    };
    // Leaves out what has no value, but keeps 0 and false: `remote_track_muted: false` is a
    // finding of its own.
    return Object.fromEntries(
      Object.entries(event).filter(([, value]) => value !== undefined && value !== null && value !== ''),
    ) as unknown as ConnectionTelemetryEvent;
  }

  private textOf(event: ConnectionTelemetryEvent): string {
    let text = this.texts.get(event);
    if (text === undefined) {
      text = JSON.stringify(event);
      this.texts.set(event, text);
    }
    return text;
  }

  private trim(): void {
    // Two events of 10 and 20 characters count as 1 + 11 + 21 = 33, which is their 30 characters,
    // two brackets and one comma.
    const { maxBufferEvents, maxBufferBytes } = this.config;
    // Every event with its comma; the brackets and the comma missing at the end make one character.
    let length = this.events.reduce((sum, event) => sum + this.textOf(event).length + 1, 1);
    let dropped = 0;
    // Drops from the oldest until both limits hold, with floors of 1 event and 1024 characters.
    // With a limit of 3, a fourth event costs the first.
    while (
      dropped < this.events.length &&
      (this.events.length - dropped > Math.max(1, maxBufferEvents) || length > Math.max(1024, maxBufferBytes))
    ) {
      length -= this.textOf(this.events[dropped]!).length + 1;
      dropped += 1;
    }
    if (dropped > 0) this.events.splice(0, dropped);
  }

  private persist(): void {
    // A failed write is mostly a full storage, so the buffer is cut and written once more. If that
    // fails as well, the events remain in memory only.
    if (this.write()) return;
    // Half of the limit, not of the present number: with 500, the newest 250 stay, and a shorter
    // buffer loses nothing.
    const kept = Math.max(1, Math.floor(this.config.maxBufferEvents / 2));
    this.events.splice(0, Math.max(0, this.events.length - kept));
    this.write();
  }

  private write(): boolean {
    try {
      // Joins the kept texts instead of turning the whole buffer into JSON again for each event.
      const text = `[${this.events.map((event) => this.textOf(event)).join(',')}]`;
      this.storage().setItem(STORAGE_KEY, text);
      return true;
    } catch {
      return false;
    }
  }

  private load(): void {
    try {
      const stored: unknown = JSON.parse(this.storage().getItem(STORAGE_KEY) ?? '[]');
      // Stored events are older than those recorded before loading, so they go to the front.
      // Entries that fail validation are dropped.
      if (Array.isArray(stored)) this.events.unshift(...stored.filter(isValidCallTelemetryEvent));
    } catch {
      // What cannot be read is lost; recording goes on.
    }
  }

  /** Read each time: where storage is forbidden, the property itself throws. */
  private storage(): Pick<Storage, 'getItem' | 'setItem'> {
    return this.environment.storage ?? localStorage;
  }

  private schedule(delay = this.config.flushIntervalMs): void {
    // A pending timer wins, even over a delay of 0. Offline or without a token no timer is set;
    // `recordOnline` and `authorize` call this again.
    if (!this.token || !isPageOnline() || this.events.length === 0 || this.flushTimer !== undefined) return;
    this.flushTimer = setTimeout(() => {
      // Cleared before the upload starts, so events recorded during it can plan the next one.
      this.flushTimer = undefined;
      void this.flush();
    }, delay);
  }

  private async upload(): Promise<void> {
    // A copy: the events stay in the buffer and in storage until the service has answered, so a
    // reload in between does not lose them.
    const batch = this.events.slice(0, Math.max(1, this.config.batchSize));
    if (batch.length === 0) return;
    // The loop ends only by a return, at the latest when there is no pause left for the attempt.
    for (let attempt = 0; ; attempt += 1) {
      // Read again for every attempt: after a sign-out nothing may go up under the old token.
      if (!this.token || !isPageOnline()) return;
      const status = await this.send(batch, this.token);
      const accepted = status >= 200 && status <= 299;
      // A batch answered with 400 or 413 is dropped like an accepted one. It would be refused
      // again each time and hold up the events behind it.
      if (accepted || status === 400 || status === 413) {
        this.forget(batch);
        // Goes on with the next batch, if any. The timer fires after `flush` has let go of this
        // upload, so a new one can begin.
        if (accepted) this.schedule(0);
        return;
      }
      // Other refusals, such as 404, end the upload and keep the events. 429, server errors and 0
      // go on to the retry.
      if (status >= 400 && status <= 499 && status !== 429) return;
      const delay = this.config.retryDelaysMs[attempt];
      // With three pauses, the fourth failure finds none and gives up. The events wait for a later
      // call of `schedule`.
      if (delay === undefined || !isPageOnline()) return;
      await this.sleep(delay);
    }
  }

  /** The response's status; 0 when there was none. */
  private async send(batch: ConnectionTelemetryEvent[], token: string): Promise<number> {
    const limit = new AbortController();
    // Aborting makes the request reject, so a timeout ends as status 0 and is retried like a lost
    // connection.
    const timer = setTimeout(() => limit.abort(), this.config.requestTimeoutMs);
    try {
      const response = await this.fetchFn(`${this.apiBaseUrl}/connection-telemetry/events`, {
        method: 'POST',
        headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
        body: JSON.stringify({ events: batch }),
        signal: limit.signal,
      });
      return response.status;
    } catch {
      return 0;
    } finally {
      clearTimeout(timer);
    }
  }

  /** By identity, not by count: the buffer may have been trimmed while the batch was under way. */
  private forget(batch: ConnectionTelemetryEvent[]): void {
    const sent = new Set(batch);
    this.events = this.events.filter((event) => !sent.has(event));
    // Without this, a reload would bring the accepted events back from storage and send them
    // again.
    this.persist();
  }

  private recordOnAll(fields: TelemetryFields): void {
    for (const trace of this.activeTraces) this.record(trace, fields);
  }

  /**
   * These events are only stored for now, because `schedule` sets no timer while the page is
   * offline.
   */
  private recordOffline(): void {
    this.recordOnAll({
      event_name: 'network_offline',
      level: 'warn',
      reason_code: 'network_offline',
      outcome: 'interrupted',
    });
  }

  /**
   * Without an open trace nothing is recorded here, and events left waiting get their timer from
   * the last call alone.
   */
  private recordOnline(): void {
    this.recordOnAll({ event_name: 'network_online' });
    this.schedule(0);
  }

  private recordNetworkChange(): void {
    // Later events of other kinds get the mark from this field; the ones recorded here name it
    // themselves.
    this.networkChanged = true;
    this.recordOnAll({
      event_name: 'network_changed',
      level: 'warn',
      reason_code: 'network_changed',
      network_change_detected: true,
      outcome: 'interrupted',
    });
  }
}
