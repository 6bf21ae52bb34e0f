/*
 * Turns whatever a failed send throws into a fixed code, and a stored code back into Russian text
 * for the user. `sendFailureCode` goes from exact messages to ever looser tests and stops at the
 * first match; for service responses it relies on `sendHttpFailure`, which reads status and
 * operation from the error. `sendFailureDetails` goes the other way and accepts any stored value.
 * Both directions share the `HTTP_CODE` form, so a change to how a code is built must also be made
 * in that pattern and in the texts.
 */
import {
  deviceRevoked,
  existingChatKeyWaiting,
  existingChatPeerWaiting,
  freshGroupKeysNeeded,
  groupAdmissionWaiting,
  isDeviceUnconfirmed,
  isGroupMaterialPending,
} from '../e2ee/enrollment-error';
import { isDiskFull } from '../full-disk';

/**
 * Why a message could not be sent, as a fixed code that is safe to store and show: it contains no path, no id and no
 * text of the service.
 */
export const SEND_FAILURE_CODES = [
  'SEND_UNKNOWN',
  'SEND_LEGACY_UNKNOWN',
  'SEND_AUTH_REQUIRED',
  'SEND_UPDATE_REQUIRED',
  'SEND_FORBIDDEN',
  'SEND_NETWORK',
  'SEND_DISK_FULL',
  'SEND_LOCAL_IDENTITY',
  'SEND_DEVICE_UNCONFIRMED',
  'SEND_DEVICE_REVOKED',
  'SEND_GROUP_MISMATCH',
  'SEND_CONTACT_CHANGED',
  'SEND_PROTECTION_DENIED',
  'SEND_SECURITY_BLOCKED',
  'SEND_OTHER_PARTNER',
  'SEND_PEER_REQUIRED',
  'SEND_GROUP_KEYS_REQUIRED',
  'SEND_ADMISSION_REQUIRED',
  'SEND_MATERIAL_PENDING',
  'SEND_STOPPED',
  'SEND_ACCOUNT_RESET',
] as const;

/**
 * `REASONS` is a record over this type, so a code added to the list doesn't compile until it has a
 * text. `SEND_LEGACY_UNKNOWN`, `SEND_STOPPED` and `SEND_ACCOUNT_RESET` are never results of
 * `sendFailureCode`.
 */
type FixedCode = (typeof SEND_FAILURE_CODES)[number];
export type SendOperation = 'EVENTS' | 'ADMISSION' | 'SYNC' | 'REQUEST';
/**
 * Wider than what is accepted at run time: `SEND_HTTP_SYNC_200` fits the type, but
 * `isSendFailureCode` refuses it because `HTTP_CODE` takes only 400 to 599.
 */
export type SendFailureCode = FixedCode | `SEND_HTTP_${SendOperation}_${number}`;

export interface SendHttpFailure {
  operation: SendOperation;
  status: number;
  /** The only response which means that the recipient's admission to the group is still in progress. */
  admissionPending: boolean;
}

/**
 * The operations are spelled out again here, so a new `SendOperation` must be added to this
 * pattern too, or its codes would be read back as `SEND_LEGACY_UNKNOWN`.
 */
const HTTP_CODE = /^SEND_HTTP_(EVENTS|ADMISSION|SYNC|REQUEST)_([45]\d\d)$/;
/**
 * Captures method, path and status from the start of the message. The path ends at the first
 * space, and the colon must follow the status directly.
 */
const API_FAILURE = /^Crypto API ([A-Z]+) (\S+) ([45]\d\d):/;
const EVENTS_PATH = /^\/crypto\/chats\/[0-9a-f-]{36}\/events$/;
const ADMISSION_PATH = /^\/crypto\/chats\/[0-9a-f-]{36}\/(?:enrollment\/(?:claim|complete)|rejoin)$/;
/**
 * Overlaps with `EVENTS_PATH` on `/events`; `operationOf` tells them apart by method. Only this
 * pattern allows a query, as in `/events?after=5`.
 */
const SYNC_PATH = /^\/crypto\/chats\/[0-9a-f-]{36}\/(?:events|state|rosters)(?:\?\S*)?$/;

export function isSendFailureCode(value: unknown): value is SendFailureCode {
  return (
    typeof value === 'string' &&
    ((SEND_FAILURE_CODES as readonly string[]).includes(value) || HTTP_CODE.test(value))
  );
}

/**
 * Returns undefined for an error that isn't an HTTP response with a status from 400 to 599, which
 * lets `sendFailureCode` go on to its later tests.
 */
export function sendHttpFailure(error: unknown): SendHttpFailure | undefined {
  const message = error instanceof Error ? error.message : '';
  // Without a match the method and path become empty, so an `ApiError` with some other message
  // still counts, as a `REQUEST`.
  const [, method = '', path = '', answered] = API_FAILURE.exec(message) ?? [];
  // The client's own status wins over the one in the message. With neither, `Number(undefined)` is
  // NaN and the next check rejects it.
  const status = apiErrorStatus(error) ?? Number(answered);
  // The same range as in `HTTP_CODE`, so every code built from this status passes
  // `isSendFailureCode` when it is read back.
  if (!Number.isInteger(status) || status < 400 || status > 599) return undefined;
  // The whole message is compared, with the path put back in. Another 409, another method or any
  // further text therefore doesn't count as pending.
  const pending = `Crypto API POST ${path} 409: DirectEnrollmentPending: Recipient group admission pending`;
  const operation = operationOf(method, path);
  return {
    operation,
    status,
    admissionPending:
      operation === 'ADMISSION' && path.endsWith('/enrollment/complete') && message === pending,
  };
}

/** The HTTP client's error is recognised by its name, because this package can't import the client. */
function apiErrorStatus(error: unknown): number | undefined {
  return error instanceof Error && error.name === 'ApiError' && 'status' in error
    ? Number(error.status)
    : undefined;
}

function operationOf(method: string, path: string): SendOperation {
  // Must come before the last line's fallback: a POST to `/events` publishes, while a GET of the
  // same path is a `SYNC`. A POST to `/state` matches neither and ends as `REQUEST`.
  if (method === 'POST' && EVENTS_PATH.test(path)) return 'EVENTS';
  if (ADMISSION_PATH.test(path)) return 'ADMISSION';
  return method === 'GET' && SYNC_PATH.test(path) ? 'SYNC' : 'REQUEST';
}

/**
 * These statuses get the same code whatever the operation was; the others keep operation and
 * status in the code.
 */
const HTTP_STATUS_CODES = new Map<number, FixedCode>([
  [401, 'SEND_AUTH_REQUIRED'],
  [426, 'SEND_UPDATE_REQUIRED'],
  [403, 'SEND_FORBIDDEN'],
]);

/**
 * Compared with the complete message. An entry such as `SECURITY_CHAT_PARTNER` is found here
 * before the general `SECURITY_` test could give it the less exact `SEND_SECURITY_BLOCKED`.
 */
const MESSAGE_CODES = new Map<string, FixedCode>([
  ['Crypto identity missing', 'SEND_LOCAL_IDENTITY'],
  [existingChatPeerWaiting, 'SEND_PEER_REQUIRED'],
  [existingChatKeyWaiting, 'SEND_GROUP_KEYS_REQUIRED'],
  [freshGroupKeysNeeded, 'SEND_GROUP_KEYS_REQUIRED'],
  [groupAdmissionWaiting, 'SEND_ADMISSION_REQUIRED'],
  ['CHAT_RESET_ADMISSION_REQUIRED', 'SEND_CONTACT_CHANGED'],
  ['SECURITY_CHAT_PARTNER', 'SEND_OTHER_PARTNER'],
  [deviceRevoked, 'SEND_DEVICE_REVOKED'],
]);

/**
 * The order of the tests decides the result where several would match, so put a narrow test before
 * a broad one. A thrown value that isn't an `Error` has an empty message here.
 */
export function sendFailureCode(error: unknown): SendFailureCode {
  const message = error instanceof Error ? error.message : '';
  const known = MESSAGE_CODES.get(message);
  if (known) return known;
  if (isDiskFull(error)) return 'SEND_DISK_FULL';
  if (isDeviceUnconfirmed(error)) return 'SEND_DEVICE_UNCONFIRMED';
  const http = sendHttpFailure(error);
  // A 403 for any operation gives `SEND_FORBIDDEN`; a 409 answer to a POST of events gives
  // `SEND_HTTP_EVENTS_409`. Because this precedes the `SECURITY_` tests, a service response that
  // quotes such a name is still reported by its status.
  if (http) return HTTP_STATUS_CODES.get(http.status) ?? `SEND_HTTP_${http.operation}_${http.status}`;
  // A prefix test, so that details after the name don't matter, unlike the exact comparisons below
  // it.
  if (message.startsWith('SECURITY_CONTACT_IDENTITY_CHANGED')) return 'SEND_CONTACT_CHANGED';
  if (message === 'SECURITY_MLS_GROUP_MISMATCH') return 'SEND_GROUP_MISMATCH';
  if (message === 'SECURITY_E2EE_DOWNGRADE') return 'SEND_PROTECTION_DENIED';
  // Catches the remaining security errors wherever the name stands in the message. Moved up, it
  // would swallow the specific codes above.
  if (message.includes('SECURITY_')) return 'SEND_SECURITY_BLOCKED';
  if (isGroupMaterialPending(error)) return 'SEND_MATERIAL_PENDING';
  return isNetworkFailure(error) ? 'SEND_NETWORK' : 'SEND_UNKNOWN';
}

/**
 * Asked last because the words are so general: `Failed to fetch` matches, but so would a more
 * specific error that merely mentions a timeout.
 */
function isNetworkFailure(error: unknown): boolean {
  return (
    error instanceof Error &&
    (error.name === 'CryptoNetworkError' || /network|fetch|load failed|timeout/i.test(error.message))
  );
}

const OPERATION_LABELS: Record<SendOperation, string> = {
  EVENTS: 'Публикация сообщения',
  ADMISSION: 'Подключение к чату',
  SYNC: 'Синхронизация чата',
  REQUEST: 'Запрос при отправке',
};

const REASONS: Record<FixedCode, string> = {
  SEND_UNKNOWN: 'Причина отправки не определена. Нажмите «Повторить», чтобы заново проверить доступ к чату.',
  SEND_LEGACY_UNKNOWN:
    'Сохранена ошибка прежней отправки без технической причины. Нажмите «Повторить», чтобы заново проверить доступ к чату. Автоматический повтор остановлен.',
  SEND_AUTH_REQUIRED:
    'Сервер не подтвердил авторизацию запроса. Проверьте вход в Nadri, затем нажмите «Повторить» у этого сообщения.',
  SEND_UPDATE_REQUIRED:
    'Сервер требует новую версию. Обновите Nadri через меню приложения, затем нажмите «Повторить».',
  SEND_FORBIDDEN: 'Сервер запретил отправку. Проверьте право писать в этот чат; повтор не обходит запрет.',
  SEND_NETWORK:
    'Не удалось связаться с сервером. Проверьте интернет; Nadri повторит отправку после восстановления связи.',
  SEND_DISK_FULL:
    'На диске закончилось место. Освободите его, не закрывая Nadri: тогда сообщение отправится автоматически.',
  SEND_LOCAL_IDENTITY:
    'На этом устройстве нет ключей защищённого общения. Восстановите доступ через существующее доверенное устройство или сохранённый код восстановления, затем повторите отправку.',
  SEND_DEVICE_UNCONFIRMED:
    'Это устройство ещё не подтверждено. Сообщение отправится автоматически, когда вы его подтвердите.',
  SEND_DEVICE_REVOKED:
    'Доверие к этому устройству было отозвано, и сообщение не отправится само. Когда вы снова подтвердите устройство, нажмите «Повторить».',
  SEND_GROUP_MISMATCH:
    'Ключи этого чата на устройстве не совпадают с текущей группой. Проверьте доступ в «Защита чата». Повтор не заменяет и не сбрасывает ключи; автоматический повтор остановлен.',
  SEND_CONTACT_CHANGED:
    'Защитный код участника изменился. Откройте «Защита чата» и сверьте код с участником другим способом; после подтверждения нажмите «Повторить».',
  SEND_PROTECTION_DENIED:
    'Сервер называет этот защищённый чат незащищённым. Nadri не отправит сообщение так, чтобы его мог прочитать сервер. Нажмите «Повторить» позже.',
  SEND_SECURITY_BLOCKED:
    'Проверка защиты остановила отправку. Откройте «Защита чата» и проверьте доступ устройства и коды участников. Автоматический повтор остановлен.',
  SEND_OTHER_PARTNER:
    'Когда вы это писали, сервер называл здесь другого собеседника. Откройте «Защита чата» и проверьте, с кем этот чат. Затем удалите сообщение: текст вернётся в поле ввода, и его можно отправить заново.',
  SEND_PEER_REQUIRED:
    'На этом устройстве нет доступа к текущим ключам чата. Собеседнику нужно открыть этот чат на своём доверенном устройстве, где он ещё работает. Если «Защита чата» там красная, ему нужно нажать её и сверить ваш новый код. Затем нажмите «Повторить».',
  SEND_GROUP_KEYS_REQUIRED:
    'На этом устройстве нет текущих ключей группы. Вам или другому участнику нужно открыть этот чат на другом доверенном устройстве, где он ещё работает. Если такого устройства с ключами нет, автоматически восстановить отправку нельзя.',
  SEND_ADMISSION_REQUIRED:
    'Действующему участнику нужно открыть «Защита чата» на доверенном устройстве с доступом к чату и подтвердить подключение после сверки кода. Затем повторите отправку.',
  SEND_MATERIAL_PENDING:
    'Чат ожидает подключения устройств или обновления ключей. Откройте Nadri на доверенном устройстве участника с доступом к этому чату; Nadri повторит проверку автоматически.',
  SEND_STOPPED: 'Отправка остановлена. Нажмите «Повторить», чтобы отправить сообщение.',
  SEND_ACCOUNT_RESET: 'После аварийного восстановления отправьте сообщение заново.',
};

export interface SendFailureDetails {
  code: SendFailureCode;
  message: string;
}

/** The text to show for a stored code; items stored before there were codes have none. */
export function sendFailureDetails(value: unknown): SendFailureDetails {
  // The normalised code is returned along with the text, so an unknown or absent value comes back
  // as `SEND_LEGACY_UNKNOWN`, not as it was stored.
  const code = isSendFailureCode(value) ? value : 'SEND_LEGACY_UNKNOWN';
  // `SEND_HTTP_SYNC_503` yields `SYNC` and `503`, which fill the general sentence. A fixed code
  // doesn't match, leaves `operation` undefined and takes its text from `REASONS`.
  const [, operation, status] = HTTP_CODE.exec(code) ?? [];
  const message = operation
    ? `${OPERATION_LABELS[operation as SendOperation]}: сервер вернул HTTP ${status}. Причина не подтверждена. Проверьте доступ и состояние чата; для новой проверки нажмите «Повторить».`
    : REASONS[code as FixedCode];
  return { code, message };
}
