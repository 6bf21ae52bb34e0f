/*
 * Turns what a failed attempt to open a microphone or camera has thrown into a kind and a text for
 * the user. cameraError searches the error and its causes through classifyMediaError and picks the
 * text by kind, while microphoneErrorText goes by the name of the outermost error. Both word a
 * refusal by where the page runs and by whether the system refused. The constant texts are chosen
 * once, when the module loads.
 */
import { isDesktopPage } from '../core/page-environment';

export type MediaErrorKind = 'permission-denied' | 'not-found' | 'unavailable' | 'other';

/** Error names of browsers and of the media library, old ones included. */
const KINDS_BY_NAME: [MediaErrorKind, string[]][] = [
  ['permission-denied', ['NotAllowedError', 'PermissionDeniedError', 'PermissionDenied', 'SecurityError']],
  [
    'not-found',
    [
      'NotFoundError',
      'DevicesNotFoundError',
      'OverconstrainedError',
      'ConstraintNotSatisfiedError',
      'NotFound',
    ],
  ],
  ['unavailable', ['NotReadableError', 'TrackStartError', 'DeviceInUse']],
];

/** Looks through the error and what caused it; the outermost known name decides. */
export function classifyMediaError(error: unknown): MediaErrorKind {
  // Causes can lead back to an error that was already looked at; without this set such a circle
  // would never end.
  const seen = new Set<unknown>();
  let current = error;
  while (typeof current === 'object' && current !== null && !seen.has(current)) {
    seen.add(current);
    const { name, failure, reasonName, cause } = current as Record<string, unknown>;
    const names = [name, failure, reasonName];
    // When one object carries several known names, the order of the table decides: with
    // DeviceInUse as failure and NotFound as reasonName, the not-found row comes first and wins.
    const known = KINDS_BY_NAME.find(([, known]) => known.some((text) => names.includes(text)));
    if (known) return known[0];
    current = cause;
  }
  return 'other';
}

export const MICROPHONE_DENIED = isDesktopPage()
  ? 'Нет доступа к микрофону. Разрешите Nadri использовать микрофон в настройках Windows и повторите действие.'
  : 'Нет доступа к микрофону. Разрешите его для этого сайта: нажмите значок слева от адреса. Затем повторите действие.';

/** By the computer's privacy settings: the browser's own may allow it. */
const isDeniedBySystem = (error: unknown): boolean =>
  error instanceof DOMException && /denied by system/i.test(error.message);

const CAMERA_TEXTS: Record<MediaErrorKind, string> = {
  'not-found': 'Камера не найдена. Подключите камеру или выберите другое устройство.',
  unavailable:
    'Камера недоступна: она уже используется другим приложением. Закройте его или выберите другое устройство.',
  'permission-denied': isDesktopPage()
    ? 'Нет доступа к камере. Разрешите Nadri использовать камеру в настройках системы.'
    : 'Нет доступа к камере. Разрешите её для этого сайта: нажмите значок слева от адреса.',
  other: 'Не удалось запустить камеру. Попробуйте ещё раз.',
};

export function cameraError(error: unknown): { kind: MediaErrorKind; message: string } {
  const kind = classifyMediaError(error);
  // The desktop text for a refusal already points to the system's settings, so this case is for
  // browser pages.
  if (!isDesktopPage() && isDeniedBySystem(error)) {
    return {
      kind,
      message: 'Нет доступа к камере. Разрешите браузеру использовать её в настройках системы.',
    };
  }
  return { kind, message: CAMERA_TEXTS[kind] };
}

export function microphoneErrorText(error: unknown): string {
  // What is not a DOMException leaves the name empty and ends at the general text, even if its
  // cause has a known name.
  const name = error instanceof DOMException ? error.name : '';
  if (name === 'NotAllowedError' || name === 'SecurityError') {
    return isDesktopPage() || isDeniedBySystem(error)
      ? 'Доступ к микрофону запрещён. Разрешите его в настройках системы и попробуйте снова.'
      : MICROPHONE_DENIED;
  }
  if (name === 'NotFoundError') return 'Микрофон не найден. Подключите устройство и попробуйте снова.';
  return 'Не удалось начать запись. Проверьте микрофон и попробуйте снова.';
}
