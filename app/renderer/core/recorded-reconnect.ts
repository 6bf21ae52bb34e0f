/*
 * Wraps a single reconnect call in telemetry: it advances the trace, records the start, then
 * records success or failure. Errors from reconnect become false, so a caller that retries on
 * false can go on to its next attempt.
 */
import type { ConnectionTelemetryReasonCode } from '@nadri/shared/telemetry/connection-telemetry';
import type { TelemetryFields } from './connection-telemetry';
import type { ConnectionTrace } from './connection-trace';

interface TracedConnection {
  readonly trace: ConnectionTrace;
  record(fields: TelemetryFields): void;
}

/** Makes one attempt to restore a connection and records it. Returns whether it worked. */
export async function recordedReconnect(
  connection: TracedConnection,
  failureCode: ConnectionTelemetryReasonCode,
  signal: AbortSignal,
  reconnect: () => Promise<boolean>,
): Promise<boolean> {
  connection.trace.nextAttempt();
  connection.record({
    event_name: 'reconnect_attempt_started',
    level: 'warn',
    previous_state: 'reconnecting',
    new_state: 'reconnecting',
  });
  try {
    // A plain false leaves only the start event on record; the failure event needs a thrown error.
    if (!(await reconnect())) return false;
    connection.record({
      event_name: 'reconnect_attempt_succeeded',
      previous_state: 'reconnecting',
      new_state: 'connected',
      outcome: 'success',
    });
    return true;
  } catch (error) {
    // An error after an abort is not counted as a failed attempt.
    if (!signal.aborted) {
      connection.record({
        event_name: 'reconnect_attempt_failed',
        level: 'error',
        reason_code: failureCode,
        outcome: 'failed',
        error,
      });
    }
    return false;
  }
}
