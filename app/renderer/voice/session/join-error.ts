/*
 * Turns the failure of a join into the one sentence that the user reads. The checks go from the
 * specific to the general: a microphone fault, errors that bring a text of their own, a lost
 * connection, an outdated session, and at last a text for the stage. The order matters, because
 * the first match wins and the later checks go only by the wording of a message.
 */
import { ApiError, RequestTimeoutError } from '@nadri/api-client';
import { classifyMediaError, type MediaErrorKind, MICROPHONE_DENIED } from '../../audio/media-errors';
import { MicrophonePostponedError } from '../../audio/microphone';
import { UserError } from '../../core/user-error';
import { userErrorMessage } from '../../core/user-error-message';

/** What a join was doing when it failed. */
export type JoinStage = 'session' | 'server' | 'microphone';

const STAGE_TEXTS: Record<JoinStage, string> = {
  session: 'Не удалось создать голосовую сессию. Попробуйте ещё раз.',
  server: 'Не удалось подключиться к голосовому серверу. Попробуйте ещё раз.',
  microphone: 'Не удалось включить микрофон. Проверьте настройки звука и попробуйте ещё раз.',
};

const MICROPHONE_TEXTS: Partial<Record<MediaErrorKind, string>> = {
  'permission-denied': MICROPHONE_DENIED,
  'not-found': 'Микрофон не найден. Подключите микрофон или выберите другое устройство.',
  unavailable: 'Микрофон недоступен: он занят другим приложением или браузер не смог его открыть.',
};

/** They have texts of their own. */
const KNOWN = [ApiError, RequestTimeoutError, UserError, MicrophonePostponedError];

/**
 * Tested against the message without regard to case, so 'signaling reconnect timeout' counts as a
 * lost connection because of its first word.
 */
const NO_CONNECTION = /not connected|voice:connect timeout|signaling/i;
const STALE_SESSION = /duplicate.?identity|participant.*already/i;

/** The user is in a voice channel on another device, or still from an earlier run. */
export const isTakenOver = (error: unknown): boolean =>
  error instanceof Error && STALE_SESSION.test(error.message);

export function joinErrorText(error: unknown, stage: JoinStage): string {
  // At other stages this is false, so a media error there is left to the checks below. A kind
  // without an entry gives undefined and falls through in the same way.
  const microphoneText = stage === 'microphone' && MICROPHONE_TEXTS[classifyMediaError(error)];
  if (microphoneText) return microphoneText;
  if (KNOWN.some((known) => error instanceof known)) return userErrorMessage(error);
  if (error instanceof Error && NO_CONNECTION.test(error.message)) {
    return 'Нет соединения с сервером. Дождитесь восстановления подключения и попробуйте снова.';
  }
  if (isTakenOver(error)) return 'Голосовая сессия устарела. Попробуйте подключиться ещё раз.';
  return STAGE_TEXTS[stage];
}
