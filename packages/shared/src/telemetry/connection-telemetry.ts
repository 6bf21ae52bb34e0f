/*
 * Holds the vocabulary of connection telemetry and the helpers that keep data within it. Each list
 * of permitted values exists at runtime and also yields a union type, so validators and callers
 * share one source. Trace metadata is created for a first attempt, carried on to further attempts,
 * and parsed again when it comes from outside. Free-form details take another path: the sanitizer
 * silently drops what doesn't fit, by key and by value, instead of refusing the whole record.
 */
import { isPlainRecord } from '../values';

export { isPlainRecord };

/** The allowed content of a connection telemetry event, used by recorder, validator and service. */
export const CONNECTION_TELEMETRY_SCHEMA_VERSION = 1;

/**
 * `as const` keeps the literal names; without it the derived type would be plain `string` and
 * would accept any name.
 */
export const CONNECTION_TELEMETRY_EVENT_NAMES = [
  'user_connection_initiated',
  'signaling_session_started',
  'signaling_connected',
  'signaling_disconnected',
  'voice_channel_join_started',
  'voice_channel_join_confirmed',
  'media_connection_started',
  'media_connection_established',
  'media_connection_unstable',
  'media_connection_disconnected',
  'incoming_call_received',
  'call_accepted',
  'call_rejected',
  'call_cancelled',
  'media_connection_confirmed',
  'call_result_classified',
  'terminal_result_ignored',
  'network_offline',
  'network_online',
  'network_changed',
  'reconnect_attempt_started',
  'reconnect_attempt_succeeded',
  'reconnect_attempt_failed',
  'voice_channel_left',
  'call_ended',
  'session_failed',
  'audio_graph_error',
  'audio_playback_diagnostic',
  'client_state_cleared',
  'server_session_removed',
] as const;
export type ConnectionTelemetryEventName = (typeof CONNECTION_TELEMETRY_EVENT_NAMES)[number];

export const CONNECTION_TELEMETRY_REASON_CODES = [
  'user_hangup',
  'remote_hangup',
  'user_left_channel',
  'remote_left',
  'call_rejected',
  'call_cancelled',
  'call_timeout',
  'signaling_disconnected',
  'network_offline',
  'network_changed',
  'media_connection_failed',
  'media_connection_disconnected',
  'ice_failed',
  'server_session_missing',
  'authorization_failed',
  'reconnect_exhausted',
  'application_shutdown',
  'unknown_error',
] as const;
export type ConnectionTelemetryReasonCode = (typeof CONNECTION_TELEMETRY_REASON_CODES)[number];

export const CONNECTION_TELEMETRY_LEVELS = ['debug', 'info', 'warn', 'error'] as const;
export type ConnectionTelemetryLevel = (typeof CONNECTION_TELEMETRY_LEVELS)[number];

export const CONNECTION_TELEMETRY_SCENARIOS = ['direct_call', 'voice_channel'] as const;
export type ConnectionTelemetryScenario = (typeof CONNECTION_TELEMETRY_SCENARIOS)[number];

export const CONNECTION_TELEMETRY_OUTCOMES = ['success', 'interrupted', 'failed', 'cancelled'] as const;
export type ConnectionTelemetryOutcome = (typeof CONNECTION_TELEMETRY_OUTCOMES)[number];

export const CONNECTION_TELEMETRY_DIRECTIONS = ['incoming', 'outgoing'] as const;
export type ConnectionTelemetryDirection = (typeof CONNECTION_TELEMETRY_DIRECTIONS)[number];

export const CONNECTION_TELEMETRY_SOURCES = ['client', 'server'] as const;
export type ConnectionTelemetrySource = (typeof CONNECTION_TELEMETRY_SOURCES)[number];

/**
 * From 1 to 128 characters, the first a letter or digit. "ice:failed" and a UUID fit; texts with
 * spaces, slashes or "@" don't, which keeps out sentences, paths and mail addresses.
 */
export const TELEMETRY_ID_PATTERN = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/;

/**
 * Each key here needs a check in `connection-event`, whose tables are typed by this list. The
 * interfaces there are not derived from it and have to be extended by hand.
 */
export const CONNECTION_TELEMETRY_KEYS = [
  'schema_version',
  'timestamp_utc',
  'event_name',
  'level',
  'connection_trace_id',
  'connection_attempt_id',
  'call_id',
  'voice_session_id',
  'scenario',
  'direction',
  'previous_state',
  'new_state',
  'reason_code',
  'source_error_code',
  'remote_track_ready_state',
  'remote_track_muted',
  'remote_track_enabled',
  'input_signal_detected',
  'output_signal_detected',
  'audio_context_state',
  'element_has_src_object',
  'element_paused',
  'element_muted',
  'element_autoplay',
  'element_is_connected',
  'element_ready_state',
  'element_volume',
  'playback_sink_id',
  'play_result',
  'remote_participant_identity',
  'remote_track_sid',
  'publication_subscribed',
  'packets_received',
  'bytes_received',
  'packets_received_delta',
  'bytes_received_delta',
  'audio_level',
  'stats_sample_index',
  'participant_muted',
  'deafened',
  'participant_volume',
  'output_volume',
  'cleanup_reason',
  'attempt_number',
  'stage_duration_ms',
  'app_version',
  'release_channel',
  'platform',
  'os_version',
  'build_type',
  'online',
  'network_change_detected',
  'outcome',
  'source',
  'server_received_at',
] as const;
export type ConnectionTelemetryKey = (typeof CONNECTION_TELEMETRY_KEYS)[number];

/**
 * Most words match anywhere in a key and in any case, so "sdpOffer" is caught. "ip" has to stand
 * between underscores or at an end: "client_ip" matches, "tip_count" doesn't. It is meant for
 * free-form keys, as it also matches schema keys such as `audio_level`. Don't add the `g` flag:
 * `test` would then remember its position between calls.
 */
export const SENSITIVE_TELEMETRY_KEY =
  /token|cookie|password|secret|credential|authorization|sdp|message|caption|attachment|audio|video|profile|header|(?:^|_)ip(?:_|$)/i;

/**
 * The trace id stays the same over all attempts of one connection, while each attempt has an id of
 * its own and a number that counts from 1.
 */
export interface ConnectionTraceMetadata {
  connection_trace_id: string;
  connection_attempt_id: string;
  attempt_number: number;
}

export function newConnectionTraceMetadata(): ConnectionTraceMetadata {
  return {
    connection_trace_id: crypto.randomUUID(),
    connection_attempt_id: crypto.randomUUID(),
    attempt_number: 1,
  };
}

/** The trace metadata sent by another client; undefined if malformed. */
export function parseConnectionTraceMetadata(value: unknown): ConnectionTraceMetadata | undefined {
  // Taking members out of null or undefined would throw, so the record check has to precede the
  // destructuring.
  if (!isPlainRecord(value)) return undefined;
  const { connection_trace_id, connection_attempt_id, attempt_number } = value;
  const isId = (id: unknown): id is string => typeof id === 'string' && TELEMETRY_ID_PATTERN.test(id);
  if (!isId(connection_trace_id) || !isId(connection_attempt_id)) return undefined;
  // Refuses 0, fractions, numeric texts and integers too large to be exact. `Number.isSafeInteger`
  // doesn't narrow the type, hence the casts.
  if (!Number.isSafeInteger(attempt_number) || (attempt_number as number) < 1) return undefined;
  // Builds a new object from the three checked members, so whatever else the sender put in goes no
  // further.
  return { connection_trace_id, connection_attempt_id, attempt_number: attempt_number as number };
}

/**
 * Leaves the given metadata unchanged. Attempt 1 of a trace leads to attempt 2 with the same trace
 * id and a fresh attempt id.
 */
export function nextConnectionAttemptMetadata(metadata: ConnectionTraceMetadata): ConnectionTraceMetadata {
  return {
    connection_trace_id: metadata.connection_trace_id,
    connection_attempt_id: crypto.randomUUID(),
    attempt_number: metadata.attempt_number + 1,
  };
}

/**
 * The empty string is refused and a text of exactly `maximum` length accepted. Length counts
 * UTF-16 units, so many emoji count as two.
 */
export function boundedText(value: unknown, maximum = 128): value is string {
  return typeof value === 'string' && value.length > 0 && value.length <= maximum;
}

export type TelemetryFieldValue = boolean | number | string;

/** Keeps only those free-form details that can't contain personal data: flags, numbers and identifier-like texts. */
export function sanitizeTelemetryFields(
  fields: Record<string, unknown>,
): Record<string, TelemetryFieldValue> {
  return Object.fromEntries(
    Object.entries(fields).filter(
      (entry): entry is [string, TelemetryFieldValue] =>
        !SENSITIVE_TELEMETRY_KEY.test(entry[0]) && isSafeTelemetryValue(entry[1]),
    ),
  );
}

/**
 * NaN and the infinities are left out because JSON would turn them into null. Objects, null and
 * the empty string fail as well.
 */
function isSafeTelemetryValue(value: unknown): value is TelemetryFieldValue {
  return (
    typeof value === 'boolean' ||
    (typeof value === 'number' && Number.isFinite(value)) ||
    (typeof value === 'string' && TELEMETRY_ID_PATTERN.test(value))
  );
}
