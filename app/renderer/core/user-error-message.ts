/*
 * Turns whatever a failed action has thrown into one sentence for the screen. `userErrorMessage`
 * puts a fixed chain of questions to the value, and the first that yields a text wins; a generic
 * text ends the chain, so there is an answer for any value. Two wrappers replace that generic text
 * with the caller's own, and the one for forms lets the service's words through first. Many
 * failures are recognised by their exact message, so whoever throws one of these texts has to use
 * the same constant.
 */
import { ApiError, RequestTimeoutError } from '@nadri/api-client';
import {
  DirectEnrollmentPending,
  deviceRevoked,
  deviceUnconfirmed,
  enrollmentClaimWaiting,
  enrollmentKeyWaiting,
  enrollmentOwnKeyWaiting,
  enrollmentParticipantWaiting,
  existingChatKeyWaiting,
  existingChatPeerWaiting,
  groupAdmissionWaiting,
  groupChangeRefused,
  groupRekeyWaiting,
  isDeviceUnconfirmed,
  newCodeWaiting,
  recipientAdmissionWaiting,
} from '@nadri/shared/e2ee/enrollment-error';
import { parseUpdateRequirement, type UpdateReason } from '@nadri/shared/e2ee/update-requirement';
import { isDiskFull } from '@nadri/shared/full-disk';
import { NO_RIGHTS_TEXT, translateServerError } from './server-error-texts';
import { UserError } from './user-error';

/**
 * Also a signal: `actionErrorMessage` compares with it to learn that nothing more is known.
 */
export const genericActionFailureText = 'Не удалось выполнить действие. Попробуйте ещё раз.';

/**
 * Serves twice: shown when it is thrown as a message, and put by `withoutPromise` in place of
 * texts that promise to keep what was written.
 */
export const chatNotReadyText = 'Защищённый чат ещё готовится. Отправка пока недоступна.';
export const changedWhilePreparingText =
  'Текст изменился во время подготовки отправки. Отправьте актуальный текст.';
export const otherAttachmentsUnderWayText = 'Сначала завершите предыдущую отправку вложения.';
export const interruptedText = 'Отправка прервана. Можно отменить её или повторить.';
/**
 * Both limits are spelled out in the sentence, so it has to be changed by hand together with them.
 */
export const tooManyAttachmentsText =
  'За одну отправку в защищённом чате доступно до 10 файлов общим размером до 32 МиБ.';
export const alreadySentText = 'Сообщение уже отправлено.';
export const fileChangedText = 'Файл изменился или удалён после выбора. Уберите его и выберите снова.';
export const diskFullText = 'На диске закончилось место. Освободите его и попробуйте ещё раз.';
export const historyGoneText = 'Старая история удалена.';
export const protectedTargetText = 'Для этой пересылки выберите защищённый чат.';
export const mentionsUnavailableText = 'Упоминания в защищённом чате пока недоступны.';
export const draftConflictText = 'Черновик изменён в другом клиенте. Выберите версию перед отправкой.';

const NEW_MEMBER_KEYS_TEXT =
  'Обновите это приложение Nadri: для этой операции нужна поддержка новых ключей участника.';

/**
 * The Record type makes the compiler ask for a text as soon as a new reason is added.
 */
const UPDATE_TEXTS: Record<UpdateReason, string> = {
  'ready-devices':
    'Обновите это приложение Nadri: для этой операции нужна поддержка подключения готовых устройств к защищённому чату.',
  'recovery-identity-reset':
    'Обновите это приложение Nadri перед восстановлением или передачей резервной копии: в затронутой переписке изменились ключи участника.',
  'account-identity-reset': 'Обновите это приложение Nadri, чтобы войти с новыми ключами.',
  'deferred-history': NEW_MEMBER_KEYS_TEXT,
  'identity-reset': NEW_MEMBER_KEYS_TEXT,
};

/** Texts that are written for the user already and say exactly what a protected chat waits for. */
const SHOWN_AS_THEY_ARE = new Set([
  groupAdmissionWaiting,
  groupChangeRefused,
  enrollmentParticipantWaiting,
  enrollmentKeyWaiting,
  enrollmentOwnKeyWaiting,
  recipientAdmissionWaiting,
  newCodeWaiting,
  existingChatKeyWaiting,
  existingChatPeerWaiting,
  draftConflictText,
  mentionsUnavailableText,
  chatNotReadyText,
  changedWhilePreparingText,
  otherAttachmentsUnderWayText,
  tooManyAttachmentsText,
  alreadySentText,
  historyGoneText,
  protectedTargetText,
]);

/**
 * A prefix, tested with `startsWith`: more may follow it in the message.
 */
const IDENTITY_CHANGED = 'SECURITY_CONTACT_IDENTITY_CHANGED';

/** They promise that what was written is kept. */
const KEEPING_TEXTS = new Set([
  enrollmentKeyWaiting,
  existingChatKeyWaiting,
  existingChatPeerWaiting,
  recipientAdmissionWaiting,
  groupRekeyWaiting,
]);

/** For what has to be done again later, as nothing of it is kept. */
export function withoutPromise(error: unknown): unknown {
  // Thrown values that are no errors have no message to compare and pass through untouched.
  if (!(error instanceof Error)) return error;
  // The usual text for this case ends with advice to press retry at the first unsent message,
  // which makes no sense where nothing was kept.
  if (error.message.startsWith(IDENTITY_CHANGED)) return new UserError(newCodeWaiting);
  // A UserError is shown before the messages are matched, so the replacement can't be reworded
  // further on.
  return KEEPING_TEXTS.has(error.message) ? new UserError(chatNotReadyText) : error;
}

/**
 * Anchored at both ends, so any other 409 or other wording doesn't match. Without the `g` flag,
 * `test` keeps no position between calls and the pattern can be shared.
 */
const CLAIMED_BY_OTHER_DEVICE =
  /^Crypto API POST \/crypto\/chats\/[0-9a-f-]{36}\/enrollment\/claim 409: Another trusted device is preparing this chat$/;

/** The other one in the chat, or another device of the user, is just preparing its protection. */
export const isClaimedElsewhere = (error: unknown): boolean =>
  error instanceof Error && CLAIMED_BY_OTHER_DEVICE.test(error.message);

/** The engine reads a chosen file only as long as nobody has saved it again. */
const isChangedFile = (error: unknown): boolean =>
  error instanceof DOMException &&
  (error.name === 'NotReadableError' || error.name === 'NotFoundError') &&
  /requested file/i.test(error.message);

/**
 * The name alone wouldn't do, as an aborted fetch is an AbortError too; the beginning of the
 * message tells them apart.
 */
function isPostponedMicrophone(error: unknown): error is DOMException {
  return (
    error instanceof DOMException &&
    error.name === 'AbortError' &&
    error.message.startsWith('Доступ к микрофону отложен.')
  );
}

/** The one sentence that a screen shows of a failed action. The order of the questions decides. */
export function userErrorMessage(error: unknown): string {
  // Has to stay ahead of the log, because putting off the permission is not a failure.
  if (isPostponedMicrophone(error)) return error.message;
  // The sentence on the screen drops the details, so the original value is kept here.
  console.error('[user-action]', error);
  if (error instanceof UserError) return error.message;
  if (error instanceof RequestTimeoutError) return 'Сервер не ответил вовремя. Попробуйте ещё раз.';

  // Empty for anything that is no error, so a thrown string can't match a known text. Trimming
  // lets a known text with a stray leading space match still.
  const message = error instanceof Error || error instanceof DOMException ? error.message.trim() : '';
  // An unfinished enrollment wraps the actual failure. The update requirement and the network
  // failure are looked up in that cause, while the texts are matched against the outer message.
  const inner = error instanceof DirectEnrollmentPending ? error.cause : error;
  // The optional chaining covers a thrown null or undefined, and the parser decides whether the
  // unknown value is a valid requirement.
  const requirement = parseUpdateRequirement(
    (inner as { updateRequirement?: unknown } | null | undefined)?.updateRequirement,
  );
  // A question that doesn't apply yields no value, and `??` goes on to the next. Exact answers
  // come before vague ones: an ApiError with status 502 and unknown words falls through to the
  // text for its status, and one with 400 and the message 'no' to the generic text.
  return (
    (requirement && UPDATE_TEXTS[requirement.reason]) ??
    (isChangedFile(error) ? fileChangedText : undefined) ??
    (isDiskFull(error) ? diskFullText : undefined) ??
    protectedChatText(message, error) ??
    (inner instanceof Error && inner.name === 'CryptoNetworkError'
      ? 'Не удалось связаться с сервером. Проверьте подключение к интернету.'
      : undefined) ??
    translateServerError(message) ??
    (error instanceof ApiError ? statusText(error.status) : undefined) ??
    genericActionFailureText
  );
}

/**
 * For forms, where the service says what is wrong with the input: its own words stay. `fallback` stands where
 * nothing more is known.
 */
export function formErrorMessage(error: unknown, fallback: string): string {
  const words = error instanceof ApiError ? error.message.trim() : '';
  // A message such as "Request failed with status 502" only repeats the status and tells nothing
  // about the input, so it takes the common path.
  if (words && !/^Request failed with status \d+$/.test(words)) return words;
  return actionErrorMessage(error, fallback);
}

/** `fallback` says at least what has failed, where nothing more is known. */
export function actionErrorMessage(error: unknown, fallback: string): string {
  const text = userErrorMessage(error);
  return text === genericActionFailureText ? fallback : text;
}

/**
 * Expects the trimmed message. Undefined means that this is not a matter of protected chats, and
 * the caller's chain goes on.
 */
function protectedChatText(message: string, error: unknown): string | undefined {
  // A revoked device gets the same sentence as an unconfirmed one.
  if (isDeviceUnconfirmed(error) || message === deviceRevoked) return deviceUnconfirmed;
  if (message.startsWith(IDENTITY_CHANGED)) {
    return 'Защитный код участника изменился. Откройте «Защита чата» в заголовке чата и сверьте новый код с этим человеком другим способом. После подтверждения нажмите «Повторить» у первого неотправленного сообщения.';
  }
  if (message === 'SECURITY_E2EE_DOWNGRADE') {
    return 'Сервер называет этот защищённый чат незащищённым. Отправка остановлена, текст сохранён.';
  }
  if (message === 'SECURITY_CHAT_PARTNER') {
    return 'Сервер называл здесь другого собеседника. Проверьте в «Защита чата», с кем этот чат, и отправьте заново.';
  }
  // Fits SECURITY_ROSTER and SECURITY_CHAT_ROSTER, with anything after them.
  if (/^SECURITY_(?:CHAT_)?ROSTER/.test(message)) {
    return 'Список устройств участников, полученный от сервера, не прошёл проверку безопасности. Отправка остановлена, прежняя история сохранена.';
  }
  // The status comes in two shapes: as a field of an ApiError, or only within the message, as in
  // "Crypto API POST /crypto/chats/x/events 426: update". A valid requirement has been answered
  // before this point.
  if ((error instanceof ApiError && error.status === 426) || /^Crypto API \S+ \S+ 426:/.test(message)) {
    return 'Обновите Nadri, чтобы продолжить защищённое общение.';
  }
  // Left out of `SHOWN_AS_THEY_ARE` because it gets a second sentence.
  if (message === groupRekeyWaiting) {
    return `${message} Текст сохранён и отправится автоматически после подключения.`;
  }
  if (SHOWN_AS_THEY_ARE.has(message)) return message;
  if (CLAIMED_BY_OTHER_DEVICE.test(message)) return enrollmentClaimWaiting;
  return undefined;
}

/**
 * Asked last, when the words of the service are unknown. Undefined, as for 400, leads to the
 * generic text and so to a caller's fallback.
 */
function statusText(status: number): string | undefined {
  if (status >= 500) return 'Сервис временно недоступен. Попробуйте ещё раз позже.';
  switch (status) {
    case 401:
      return 'Сессия истекла. Войдите снова.';
    case 403:
      return NO_RIGHTS_TEXT;
    case 404:
      return 'Запрошенные данные не найдены или больше недоступны.';
    case 409:
      return 'Данные уже изменились. Обновите страницу и попробуйте ещё раз.';
    case 413:
      return 'Файл слишком большой.';
  }
  return undefined;
}
