/*
 * Describes one direct call as a snapshot and turns its outcomes into the Russian texts that the
 * user reads. The controller keeps a DirectCallState in its store; small predicates group the
 * statuses, and lookup tables map a status, result, refusal or microphone error to a message.
 * Everything here is constant or computed from the arguments, so calls share nothing through it.
 */
import type { CallResult } from '@nadri/shared/calls/call-record';
import type { SuppressionState } from '../audio/live/live-microphone';
import { classifyMediaError, type MediaErrorKind, MICROPHONE_DENIED } from '../audio/media-errors';

export type DirectCallStatus =
  | 'idle'
  | 'outgoing'
  | 'incoming'
  | 'connecting'
  | 'connected'
  | 'reconnecting'
  | 'ending'
  | 'ended'
  | 'failed';

export interface DirectCallState {
  readonly status: DirectCallStatus;
  readonly direction?: 'outgoing' | 'incoming';
  /** Known once the service has created the call. */
  readonly callId?: string;
  readonly chatId?: string;
  readonly peerUserId?: string;
  readonly peerDisplayName?: string;
  readonly peerAvatarUrl?: string | null;
  /** The two could hear each other at least once. */
  readonly mediaConnected: boolean;
  readonly gameMode: boolean;
  readonly rnnoise?: SuppressionState | undefined;
  /** Shown in place of the status. */
  readonly message?: string | undefined;
  /**
   * Milliseconds since the epoch, set when the two first connect. Reconnecting keeps the value, so
   * the timer doesn't start again.
   */
  readonly startedAt?: number;
  readonly connectedAt?: number;
  readonly endReason?: string | undefined;
  readonly result?: CallResult | undefined;
}

export const idleCallState: DirectCallState = {
  status: 'idle',
  mediaConnected: false,
  gameMode: false,
};

/** Both sides have agreed to talk. */
export const isTalking = ({ status }: Pick<DirectCallState, 'status'>): boolean =>
  status === 'connecting' || status === 'connected' || status === 'reconnecting';

export const isTerminal = ({ status }: Pick<DirectCallState, 'status'>): boolean =>
  status === 'ended' || status === 'failed';

export const callStatusLabels: Record<DirectCallStatus, string> = {
  idle: '',
  outgoing: 'Исходящий вызов',
  incoming: 'Входящий аудиозвонок',
  connecting: 'Соединение…',
  reconnecting: 'Соединение…',
  connected: 'Идёт звонок',
  ending: 'Завершение…',
  ended: 'Звонок завершён',
  failed: 'Ошибка соединения',
};

const MISSED = 'Пропущенный аудиозвонок';
const FAILED = 'Аудиозвонок не состоялся';

const RESULT_TEXTS: Record<CallResult, string | { incoming: string; outgoing: string }> = {
  completed: 'Аудиозвонок завершён',
  interrupted: 'Аудиозвонок прерван',
  declined: 'Аудиозвонок отклонён',
  cancelled: { incoming: MISSED, outgoing: 'Аудиозвонок отменён' },
  missed: MISSED,
  unanswered: { incoming: MISSED, outgoing: 'Нет ответа' },
  busy: 'Пользователь занят',
  connection_failed: FAILED,
  failed: FAILED,
};

/**
 * A plain text serves both sides, a pair depends on who called: for a cancelled call the callee
 * reads that it was missed, the caller that it was cancelled. Without a direction the caller's
 * text is used.
 */
export function resultMessage(result: CallResult, direction: DirectCallState['direction']): string {
  // The service may send a result that the type doesn't know; it gets the general failure text.
  const text = RESULT_TEXTS[result] ?? FAILED;
  return typeof text === 'string' ? text : text[direction ?? 'outgoing'];
}

export const refusalTexts: Record<string, string | undefined> = {
  busy: 'Пользователь занят',
  self_call: 'Нельзя позвонить самому себе',
  privacy: 'Звонок запрещён настройками приватности',
  forbidden: 'Личный чат недоступен',
  invalid_request: 'Не удалось начать звонок',
};

/**
 * Where the text is undefined, finalize() shows the text of the call's result instead.
 */
const MICROPHONE_TEXTS: Record<MediaErrorKind, string | undefined> = {
  'permission-denied': MICROPHONE_DENIED,
  'not-found': 'Микрофон не найден. Подключите устройство и попробуйте снова.',
  unavailable:
    'Микрофон недоступен: он уже используется другим приложением. Закройте его или выберите другое устройство.',
  other: undefined,
};

/** Undefined for errors that have nothing to do with the microphone. */
export const microphoneFailureText = (error: unknown): string | undefined =>
  MICROPHONE_TEXTS[classifyMediaError(error)];

const BROKEN_OFF = ['connection_error', 'disconnected', 'reconnect_exhausted'];

/** For a service that sends only the reason, without a result. */
export function resultOf(reason: string, hadMedia: boolean): CallResult {
  // Once there was media, the call counts as held: the reason disconnected gives interrupted, the
  // reason ended gives completed.
  if (hadMedia) return BROKEN_OFF.includes(reason) ? 'interrupted' : 'completed';
  if (reason === 'rejected') return 'declined';
  // Without media, timeout becomes unanswered, and a reason that is not listed here becomes
  // connection_failed.
  return reason === 'no_answer' || reason === 'timeout' ? 'unanswered' : 'connection_failed';
}
