import { ChatWaitingError, recipientAdmissionWaiting } from '@nadri/shared/e2ee/enrollment-error';
import { parseUpdateRequirement } from '@nadri/shared/e2ee/update-requirement';

/** Callers try again after errors of this name. */
export const CRYPTO_NETWORK_ERROR = 'CryptoNetworkError';

const RETRYABLE_STATUSES = new Set([408, 425, 429]);

export function cryptoNetworkError(): Error {
  const error = new Error('Не удалось связаться с сервером. Повторите отправку.');
  error.name = CRYPTO_NETWORK_ERROR;
  return error;
}

export const isCryptoNetworkError = (error: unknown): boolean =>
  error instanceof Error && error.name === CRYPTO_NETWORK_ERROR;

const ON_ITS_WAY = 'ON_ITS_WAY';

/** Marks the failure of something that is stored and that this device will deliver by itself. */
export const onItsWay = (failure: unknown): unknown => Object.assign(failure as Error, { code: ON_ITS_WAY });

export const isOnItsWay = (error: unknown): boolean =>
  error instanceof Error && 'code' in error && error.code === ON_ITS_WAY;

export const errorText = (error: unknown): string => (error instanceof Error ? error.message : String(error));

/** The status that the service refused a request with; undefined for every other failure. */
export function apiFailureStatus(error: unknown): number | undefined {
  const status = /^Crypto API \S+ \S+ (\d{3}):/.exec(errorText(error))?.[1];
  return status ? Number(status) : undefined;
}

/** The service has given up the place for a file that reached no message for a day. */
export const isAttachmentExpired = (error: unknown): boolean =>
  error instanceof Error && 'code' in error && error.code === 'ATTACHMENT_EXPIRED';

interface FailureBody {
  message?: unknown;
  code?: unknown;
  updateRequirement?: unknown;
}

/** Its text is read by others: see `send-failure`, `user-error-message` and `crypto-diagnostics`. */
export function apiFailure(method: string, path: string, status: number, text: string): Error {
  const { message, code, updateRequirement } = parseFailure(text);
  if (status === 409 && code === 'RECIPIENT_ADMISSION_PENDING') {
    return Object.assign(new ChatWaitingError(recipientAdmissionWaiting), { code });
  }
  if (message === 'ATTACHMENT_EXPIRED') {
    const text = 'Срок отправки вложений истёк. Отмените её и выберите файлы заново.';
    return Object.assign(new Error(text), { code: message });
  }
  // Every proof is new: the browser repeated the request by itself, as it does when a connection ends without a response.
  if (status === 401 && message === 'Device proof replayed') return cryptoNetworkError();
  const error = new Error(
    `Crypto API ${method} ${withoutQuery(path)} ${status}: ${message || 'request failed'}`,
  );
  if (status >= 500 || RETRYABLE_STATUSES.has(status)) error.name = CRYPTO_NETWORK_ERROR;
  if (status === 426 && code === 'CLIENT_UPDATE_REQUIRED') {
    Object.assign(error, { updateRequirement: parseUpdateRequirement(updateRequirement) });
  }
  return error;
}

/** A proxy's page of HTML says no more than an empty response. */
function parseFailure(text: string): FailureBody {
  try {
    return (JSON.parse(text) as FailureBody | null) ?? {};
  } catch {
    return {};
  }
}

export const withoutQuery = (path: string): string => path.split('?', 1)[0]!;
