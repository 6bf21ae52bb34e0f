/*
 * Describes a connection telemetry event twice: as interfaces for code that builds one, and as a
 * table of checks for data that arrives as `unknown`. Small factories make the checks, which are
 * kept apart as required and optional and then merged into one map. The validator first asks for
 * the required keys, then runs the matching check on each key that the event really has. The
 * permitted names and values come from the lists in `connection-telemetry`, so types and checks
 * change together when a list does.
 */
import {
  boundedText,
  CONNECTION_TELEMETRY_DIRECTIONS,
  CONNECTION_TELEMETRY_EVENT_NAMES,
  CONNECTION_TELEMETRY_LEVELS,
  CONNECTION_TELEMETRY_OUTCOMES,
  CONNECTION_TELEMETRY_REASON_CODES,
  CONNECTION_TELEMETRY_SCENARIOS,
  CONNECTION_TELEMETRY_SCHEMA_VERSION,
  CONNECTION_TELEMETRY_SOURCES,
  type ConnectionTelemetryDirection,
  type ConnectionTelemetryEventName,
  type ConnectionTelemetryKey,
  type ConnectionTelemetryLevel,
  type ConnectionTelemetryOutcome,
  type ConnectionTelemetryReasonCode,
  type ConnectionTelemetryScenario,
  type ConnectionTelemetrySource,
  type ConnectionTraceMetadata,
  isPlainRecord,
  TELEMETRY_ID_PATTERN,
} from './connection-telemetry';

/** What a call or voice session can report about a moment of it. */
export interface ConnectionTelemetryDetails {
  call_id?: string;
  voice_session_id?: string;
  direction?: ConnectionTelemetryDirection;
  previous_state?: string;
  new_state?: string;
  reason_code?: ConnectionTelemetryReasonCode;
  source_error_code?: string;
  remote_track_ready_state?: 'live' | 'ended';
  remote_track_muted?: boolean;
  remote_track_enabled?: boolean;
  input_signal_detected?: boolean;
  output_signal_detected?: boolean;
  audio_context_state?: 'closed' | 'running' | 'suspended' | 'interrupted';
  element_has_src_object?: boolean;
  element_paused?: boolean;
  element_muted?: boolean;
  element_autoplay?: boolean;
  element_is_connected?: boolean;
  element_ready_state?: number;
  element_volume?: number;
  playback_sink_id?: string;
  play_result?: 'pending' | 'success' | 'failed';
  remote_participant_identity?: string;
  remote_track_sid?: string;
  publication_subscribed?: boolean;
  packets_received?: number;
  bytes_received?: number;
  packets_received_delta?: number;
  bytes_received_delta?: number;
  audio_level?: number;
  stats_sample_index?: number;
  participant_muted?: boolean;
  deafened?: boolean;
  participant_volume?: number;
  output_volume?: number;
  cleanup_reason?: string;
  stage_duration_ms?: number;
  network_change_detected?: boolean;
  outcome?: ConnectionTelemetryOutcome;
}

/**
 * `network_change_detected` is optional in the details but mandatory here, as it is in `REQUIRED`.
 * The other inherited details may be left out.
 */
export interface ConnectionTelemetryEvent extends ConnectionTelemetryDetails, ConnectionTraceMetadata {
  schema_version: typeof CONNECTION_TELEMETRY_SCHEMA_VERSION;
  timestamp_utc: string;
  event_name: ConnectionTelemetryEventName;
  level: ConnectionTelemetryLevel;
  scenario: ConnectionTelemetryScenario;
  app_version: string;
  release_channel: string;
  platform: string;
  os_version: string;
  build_type: string;
  online: boolean;
  network_change_detected: boolean;
  source: ConnectionTelemetrySource;
  /** Added by the service. */
  server_received_at?: string;
}

type Check = (value: unknown) => boolean;

const oneOf =
  (values: readonly unknown[]): Check =>
  (value) =>
    values.includes(value);
const text =
  (maximum: number): Check =>
  (value) =>
    boundedText(value, maximum);
/**
 * Both ends count as valid, so 0 and `maximum` pass. NaN, the infinities, negative numbers and
 * numeric texts such as "5" don't.
 */
const numberUpTo =
  (maximum: number): Check =>
  (value) =>
    typeof value === 'number' && Number.isFinite(value) && value >= 0 && value <= maximum;

const identifier: Check = (value) => typeof value === 'string' && TELEMETRY_ID_PATTERN.test(value);
const flag: Check = (value) => typeof value === 'boolean';
/**
 * Any finite number from 0 upwards. A counter that fell from 500 to 200 gives a delta of -300,
 * which would invalidate the whole event.
 */
const amount = numberUpTo(Number.MAX_VALUE);
/**
 * From 0 to 1. An `output_volume` of 1.5 is refused, while `participant_volume` is checked as an
 * `amount` and may be 1.5.
 */
const share = numberUpTo(1);
/**
 * What `toISOString` gives for a present-day date has 24 characters and fits. The length check
 * runs first, so `Date.parse` receives only short, non-empty strings.
 */
const time: Check = (value) => boundedText(value, 32) && !Number.isNaN(Date.parse(value));

/**
 * `satisfies` refuses names that are not telemetry keys, yet keeps the exact set of names in the
 * type. `OPTIONAL` needs that set to work out which keys are left for it.
 */
const REQUIRED = {
  schema_version: oneOf([CONNECTION_TELEMETRY_SCHEMA_VERSION]),
  timestamp_utc: time,
  event_name: oneOf(CONNECTION_TELEMETRY_EVENT_NAMES),
  level: oneOf(CONNECTION_TELEMETRY_LEVELS),
  connection_trace_id: identifier,
  connection_attempt_id: identifier,
  attempt_number: (value: unknown) => Number.isInteger(value) && (value as number) >= 1,
  scenario: oneOf(CONNECTION_TELEMETRY_SCENARIOS),
  app_version: text(64),
  release_channel: text(32),
  platform: text(64),
  os_version: text(64),
  build_type: text(32),
  online: flag,
  network_change_detected: flag,
  source: oneOf(CONNECTION_TELEMETRY_SOURCES),
} satisfies Partial<Record<ConnectionTelemetryKey, Check>>;

/**
 * Has to name every telemetry key that `REQUIRED` lacks. A key added only to
 * `CONNECTION_TELEMETRY_KEYS` therefore fails to compile here until it gets a check.
 */
const OPTIONAL: Record<Exclude<ConnectionTelemetryKey, keyof typeof REQUIRED>, Check> = {
  call_id: identifier,
  voice_session_id: identifier,
  direction: oneOf(CONNECTION_TELEMETRY_DIRECTIONS),
  previous_state: text(64),
  new_state: text(64),
  reason_code: oneOf(CONNECTION_TELEMETRY_REASON_CODES),
  source_error_code: identifier,
  remote_track_ready_state: oneOf(['live', 'ended']),
  remote_track_muted: flag,
  remote_track_enabled: flag,
  input_signal_detected: flag,
  output_signal_detected: flag,
  audio_context_state: oneOf(['closed', 'running', 'suspended', 'interrupted']),
  element_has_src_object: flag,
  element_paused: flag,
  element_muted: flag,
  element_autoplay: flag,
  element_is_connected: flag,
  element_ready_state: amount,
  element_volume: share,
  playback_sink_id: identifier,
  play_result: oneOf(['pending', 'success', 'failed']),
  remote_participant_identity: identifier,
  remote_track_sid: identifier,
  publication_subscribed: flag,
  packets_received: amount,
  bytes_received: amount,
  packets_received_delta: amount,
  bytes_received_delta: amount,
  audio_level: share,
  stats_sample_index: amount,
  participant_muted: flag,
  deafened: flag,
  participant_volume: amount,
  output_volume: share,
  cleanup_reason: identifier,
  stage_duration_ms: amount,
  outcome: oneOf(CONNECTION_TELEMETRY_OUTCOMES),
  server_received_at: time,
};

/**
 * A map finds only what was put into it, whereas a plain object would answer a key like
 * "constructor" with an inherited function.
 */
const CHECKS = new Map<string, Check>(Object.entries({ ...REQUIRED, ...OPTIONAL }));

/** Strict: one unknown key or one value out of its bounds makes the event invalid. */
export function isValidCallTelemetryEvent(value: unknown): value is ConnectionTelemetryEvent {
  // The record check has to come first, because `Object.hasOwn` throws on null. An unknown key has
  // no check, so the lookup gives undefined instead of true and the event fails. An optional key
  // that is present with the value undefined fails too: leave it out, as `JSON.stringify` does.
  return (
    isPlainRecord(value) &&
    Object.keys(REQUIRED).every((key) => Object.hasOwn(value, key)) &&
    Object.entries(value).every(([key, field]) => CHECKS.get(key)?.(field) === true)
  );
}
