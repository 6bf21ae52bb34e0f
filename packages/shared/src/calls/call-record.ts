import { ownEntry } from '../values';

export type CallResult =
  | 'completed'
  | 'interrupted'
  | 'declined'
  | 'cancelled'
  | 'missed'
  | 'unanswered'
  | 'busy'
  | 'connection_failed'
  | 'failed';

/** One call as reported by the service. */
export interface CallRecord {
  id: string;
  chatId: string;
  callerId: string;
  calleeId: string;
  /** A `CallResult`; a newer service may send other values. */
  status: string;
  startedAt: string;
  /** Absent while the call runs. */
  endedAt?: string | null;
  /** Talk time in whole seconds. */
  duration?: number;
  mediaConnected?: boolean;
  connectedAt?: string;
}

export function isInterruptedCall(call: CallRecord): boolean {
  const hadMedia = call.mediaConnected === true || Boolean(call.connectedAt);
  return call.status === 'interrupted' || (hadMedia && ['failed', 'connection_failed'].includes(call.status));
}

/** Whether the user still has to notice this call. */
export function isMissedIncomingCall(call: CallRecord, userId: string): boolean {
  return call.calleeId === userId && ['missed', 'unanswered', 'cancelled'].includes(call.status);
}

const SAME_FOR_BOTH: Record<string, string> = {
  declined: 'Аудиозвонок отклонён',
  busy: 'Абонент занят',
  connection_failed: 'Аудиозвонок не состоялся',
  failed: 'Аудиозвонок не состоялся',
};

/** A short text for the call's row in the history and for the chat list. */
export function callHistoryLabel(call: CallRecord, userId: string): string {
  if (call.status === 'completed') return 'Аудиозвонок завершён';
  if (isInterruptedCall(call)) return 'Аудиозвонок прерван';
  if (isMissedIncomingCall(call, userId)) return 'Пропущенный аудиозвонок';
  if (call.status === 'cancelled') return 'Аудиозвонок отменён';
  if (call.status === 'missed' || call.status === 'unanswered') return 'Нет ответа';
  const direction = call.calleeId === userId ? 'Входящий аудиозвонок' : 'Исходящий аудиозвонок';
  return ownEntry(SAME_FOR_BOTH, call.status) ?? direction;
}

/** Minutes and seconds, without hours. */
export function formatCallDuration(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds));
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`;
}

export function callDurationLabel(call: CallRecord): string | null {
  if (call.duration === undefined) return null;
  const duration = formatCallDuration(call.duration);
  return isInterruptedCall(call) ? `Длительность сеанса: ${duration}` : duration;
}
