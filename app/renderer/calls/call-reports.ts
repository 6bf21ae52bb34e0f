/*
 * Turns the state of a call into plain records for the log and the telemetry, without changing the
 * call. One record describes the moment of a decision, the other how a call ended. The second
 * needs the state from before the end, since the previous status and whether media was connected
 * are taken from it.
 */
import type { CallResult } from '@nadri/shared/calls/call-record';
import type { TelemetryFields } from '../core/connection-telemetry';
import type { SessionActivity } from '../core/session-activity';
import type { DirectCallState } from './call-state';
import type { RunningCall } from './running-call';

/** For the log: what a decision about the call was based on. */
export function describeCall(
  { status, callId }: DirectCallState,
  call: RunningCall | null,
  activity: SessionActivity,
  isServiceConnected: boolean,
) {
  const created = callId ? 'connected' : 'connecting';
  // Without a call this is `absent`. With the service offline it is `reconnecting`, even if there
  // is a call id; otherwise the id decides.
  const signaling = !call ? 'absent' : isServiceConnected ? created : 'reconnecting';
  const media = call?.mediaState ?? 'absent';
  return {
    status,
    callId: callId ?? null,
    desired: call ? 'active' : 'idle',
    signaling,
    media,
    peerConnection: call?.hasConnection ?? false,
    reconnectActive: call?.isRecovering ?? false,
    conflictReason: activity === 'conflict' ? `active_${status}:${signaling}:${media}` : null,
    activity,
  };
}

export interface CallEnd {
  readonly status: 'ended' | 'failed';
  readonly result: CallResult | undefined;
  readonly reason: string | undefined;
}

/** How the call ended, for the telemetry. */
export function reportOfEnd(end: CallEnd, before: DirectCallState): TelemetryFields {
  const { status, result } = end;
  // Weighs more than the status: a call that `ended` with the result `interrupted` is still
  // reported as an error.
  const isInterrupted = result === 'interrupted';
  const isCancelled = result === 'declined' || result === 'cancelled';
  return {
    event_name: 'call_result_classified',
    level: status === 'failed' || isInterrupted ? 'error' : 'info',
    previous_state: before.status,
    new_state: result ?? status,
    reason_code: reasonCode(end, before.mediaConnected),
    outcome: isInterrupted
      ? 'interrupted'
      : status === 'failed'
        ? 'failed'
        : isCancelled
          ? 'cancelled'
          : 'success',
  };
}

/**
 * The reason is looked at first, then the result, then the status. Without a known reason, `ended`
 * with `cancelled` gives `call_cancelled`, `ended` without a result gives `user_hangup`, and
 * `failed` without one gives `unknown_error`.
 */
function reasonCode({ status, result, reason }: CallEnd, hadMedia: boolean): TelemetryFields['reason_code'] {
  if (reason === 'rejected') return 'call_rejected';
  if (reason === 'no_answer' || reason === 'timeout') return 'call_timeout';
  if (reason === 'disconnected') return 'remote_left';
  if (reason === 'connection_error') {
    // Tells a connection that was lost from one that wasn't there when the call ended.
    return hadMedia ? 'media_connection_disconnected' : 'media_connection_failed';
  }
  if (reason === 'reconnect_exhausted') return 'reconnect_exhausted';
  if (result === 'cancelled') return 'call_cancelled';
  return status === 'ended' ? 'user_hangup' : 'unknown_error';
}
