import { ApiError } from '@nadri/api-client';
import { classifyMediaError, type MediaErrorKind } from '../../audio/media-errors';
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
  'permission-denied':
    'Нет доступа к микрофону. Разрешите Nadri использовать микрофон в настройках Windows и повторите действие.',
  'not-found': 'Микрофон не найден. Подключите микрофон или выберите другое устройство.',
  unavailable: 'Микрофон недоступен: он занят другим приложением или браузер не смог его открыть.',
};

const NO_CONNECTION = /not connected|voice:connect timeout|signaling/i;
const STALE_SESSION = /duplicate.?identity|participant.*already/i;

export function joinErrorText(error: unknown, stage: JoinStage): string {
  const microphoneText = stage === 'microphone' && MICROPHONE_TEXTS[classifyMediaError(error)];
  if (microphoneText) return microphoneText;
  if (error instanceof ApiError || error instanceof UserError || error instanceof MicrophonePostponedError)
    return userErrorMessage(error);
  const message = error instanceof Error ? error.message : '';
  if (NO_CONNECTION.test(message)) {
    return 'Нет соединения с сервером. Дождитесь восстановления подключения и попробуйте снова.';
  }
  if (STALE_SESSION.test(message)) return 'Голосовая сессия устарела. Попробуйте подключиться ещё раз.';
  return STAGE_TEXTS[stage];
}
