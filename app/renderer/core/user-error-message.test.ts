/*
 * Checks which sentence `userErrorMessage` gives for one thrown value after another, and what
 * reaches the console meanwhile. A table pairs a thrown value with the expected text, and one
 * shared body checks the pair; a separate test covers the value that is answered without a log.
 * Several rows also pin the order of the questions, since their value would fit more than one of
 * them: a 404 with known words gets the translation of those words, not the text for the status.
 */
import { ApiError, RequestTimeoutError } from '@nadri/api-client';
import { DirectEnrollmentPending, groupRekeyWaiting } from '@nadri/shared/e2ee/enrollment-error';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { UserError } from './user-error';
import { genericActionFailureText, userErrorMessage } from './user-error-message';

// The `void` matters: Vitest calls a function returned by this hook as a cleanup, and a mock is
// itself a function.
beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}));
// Without this, calls recorded by the table would still count in the last test, which expects
// none.
afterEach(() => void vi.restoreAllMocks());

/**
 * An own `name` on the instance is enough, as network failures are recognised by that name and not
 * by their class.
 */
const named = (name: string, message = '') => Object.assign(new Error(message), { name });

/**
 * Carries both signs of a needed update: the 426 in its message and the structured requirement. A
 * later row reuses the message alone and so gets the vaguer text.
 */
const updateNeeded = Object.assign(new Error('Crypto API POST /crypto/chats/x/events 426: update'), {
  updateRequirement: {
    schemaVersion: 1,
    updateTarget: 'requesting-client',
    reason: 'ready-devices',
    requiredCapability: 'ready-devices-v1',
    operation: 'POST /crypto/chats/:id/events',
  },
});

// The value is `unknown` because anything can be thrown. 'Chat not found' is translated inside an
// ApiError, but as a bare string it ends in the generic text.
test.each<[string, unknown, string]>([
  ['a text written for the user', new UserError('Выберите экран или окно'), 'Выберите экран или окно'],
  ['a time limit', new RequestTimeoutError(), 'Сервер не ответил вовремя. Попробуйте ещё раз.'],
  [
    'a chosen file that was saved again',
    new DOMException('The requested file could not be read, typically due to …', 'NotReadableError'),
    'Файл изменился или удалён после выбора. Уберите его и выберите снова.',
  ],
  [
    'a full disk',
    new Error('ENOSPC: no space left on device, write'),
    'На диске закончилось место. Освободите его и попробуйте ещё раз.',
  ],
  [
    'the full storage of a browser',
    new DOMException('', 'QuotaExceededError'),
    'На диске закончилось место. Освободите его и попробуйте ещё раз.',
  ],
  [
    'a needed update',
    updateNeeded,
    'Обновите это приложение Nadri: для этой операции нужна поддержка подключения готовых устройств к защищённому чату.',
  ],
  [
    'a needed update without a valid reason',
    new Error(updateNeeded.message),
    'Обновите Nadri, чтобы продолжить защищённое общение.',
  ],
  [
    'the cause of an unfinished chat',
    new DirectEnrollmentPending('chat', named('CryptoNetworkError', 'socket')),
    'Не удалось связаться с сервером. Проверьте подключение к интернету.',
  ],
  [
    'a wait for new keys',
    new Error(` ${groupRekeyWaiting}`),
    `${groupRekeyWaiting} Текст сохранён и отправится автоматически после подключения.`,
  ],
  [
    'a protected chat that the service calls plain',
    new DirectEnrollmentPending('chat', new Error('SECURITY_E2EE_DOWNGRADE')),
    'Сервер называет этот защищённый чат незащищённым. Отправка остановлена, текст сохранён.',
  ],
  [
    'a stranger in a chat of two',
    new Error('SECURITY_CHAT_ROSTER'),
    'Список устройств участников, полученный от сервера, не прошёл проверку безопасности. Отправка остановлена, прежняя история сохранена.',
  ],
  ['a known message', new ApiError('Chat not found', 404), 'Чат не найден или больше недоступен.'],
  [
    'a missing permission',
    new ApiError('Missing permission: SEND_MESSAGES', 403),
    'У вас нет разрешения на отправку сообщений.',
  ],
  [
    'a permission without a phrase',
    new ApiError('Missing permission: MANAGE_MESSAGES', 403),
    'У вас недостаточно прав для этого действия.',
  ],
  [
    'a long name',
    new ApiError('Name must not exceed 32 characters', 400),
    'Название слишком длинное. Максимум — 32 символов.',
  ],
  [
    'a lost connection',
    new TypeError('Failed to fetch'),
    'Нет соединения с сервером. Проверьте интернет и попробуйте ещё раз.',
  ],
  [
    'trouble of the service',
    new ApiError('Request failed with status 502', 502),
    'Сервис временно недоступен. Попробуйте ещё раз позже.',
  ],
  ['an unknown refusal', new ApiError('no', 400), genericActionFailureText],
  ['a thrown text', 'Chat not found', genericActionFailureText],
  ['nothing', undefined, genericActionFailureText],
])('the text for %s', (_name, error, text) => {
  expect(userErrorMessage(error)).toBe(text);
  // The thrown value itself is logged, even when it is undefined, and not the sentence made from
  // it.
  expect(console.error).toHaveBeenCalledWith('[user-action]', error);
});

test('a postponed microphone is no error', () => {
  // Only the first sentence is used to recognise the case; the whole message has to come back
  // unchanged.
  const text = 'Доступ к микрофону отложен. Повторите действие, когда будете готовы.';
  expect(userErrorMessage(new DOMException(text, 'AbortError'))).toBe(text);
  expect(console.error).not.toHaveBeenCalled();
});
