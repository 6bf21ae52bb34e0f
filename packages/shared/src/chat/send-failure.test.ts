/*
 * Fixes which failure code each error gets and how stored codes turn into texts. The errors are
 * built in a few shapes: a name with a status, a message that holds request, status and answer, a
 * fixed message, or a waiting error, bare or wrapped in DirectEnrollmentPending. The later tests
 * cover the pending admission, unknown stored values, and telling a waiting chat from a failed
 * one.
 */
import { expect, test } from 'vitest';
import {
  ChatWaitingError,
  DirectEnrollmentPending,
  existingChatKeyWaiting,
  existingChatPeerWaiting,
  groupAdmissionWaiting,
  groupRekeyWaiting,
  isGroupMaterialPending,
  isKeyWaitingText,
  recipientAdmissionWaiting,
} from '../e2ee/enrollment-error';
import { PROTECTED_STORAGE_FULL } from './protected-json-state';
import { isSendFailureCode, sendFailureCode, sendFailureDetails, sendHttpFailure } from './send-failure';

/**
 * The letters matter: with the id in upper case, a row below expects the general request code
 * instead of the one for events.
 */
const id = 'abcdef01-0000-4000-8000-000000000001';
/**
 * The message says nothing, so the code can come only from the name and the status.
 */
const apiError = (status: number) => Object.assign(new Error('x'), { name: 'ApiError', status });
const answered = (request: string, status: number, text = 'x') =>
  Object.assign(new Error(`Crypto API ${request} ${status}: ${text}`), { name: 'CryptoNetworkError' });
const pendingText = 'DirectEnrollmentPending: Recipient group admission pending';

// Specific meanings win over general ones: 401, 403 and 426 have codes of their own, while 404,
// 409 and 503 appear in the code itself. A 403 that says the device is not trusted differs from a
// plain 403. Wrapped errors are judged by their cause, and a thrown string stays unknown whatever
// it says.
test.each([
  [apiError(404), 'SEND_HTTP_REQUEST_404'],
  [apiError(401), 'SEND_AUTH_REQUIRED'],
  [apiError(302), 'SEND_UNKNOWN'],
  [answered(`POST /crypto/chats/${id}/events`, 503), 'SEND_HTTP_EVENTS_503'],
  [answered(`POST /crypto/chats/${id.toUpperCase()}/events`, 503), 'SEND_HTTP_REQUEST_503'],
  [answered(`POST /crypto/chats/${id}/events`, 403), 'SEND_FORBIDDEN'],
  [answered(`GET /crypto/chats/${id}/events?after=1`, 500), 'SEND_HTTP_SYNC_500'],
  [answered(`POST /crypto/chats/${id}/rejoin`, 409), 'SEND_HTTP_ADMISSION_409'],
  [answered(`POST /crypto/chats/${id}/rejoin`, 426), 'SEND_UPDATE_REQUIRED'],
  [new Error('SECURITY_CONTACT_IDENTITY_CHANGED and more'), 'SEND_CONTACT_CHANGED'],
  [new Error('CHAT_RESET_ADMISSION_REQUIRED'), 'SEND_CONTACT_CHANGED'],
  [new Error('SECURITY_MLS_GROUP_MISMATCH'), 'SEND_GROUP_MISMATCH'],
  [new DirectEnrollmentPending(id, new Error('SECURITY_E2EE_DOWNGRADE')), 'SEND_PROTECTION_DENIED'],
  [new Error('SECURITY_MLS_GROUP_MISMATCH more'), 'SEND_SECURITY_BLOCKED'],
  [new Error('SECURITY_CHAT_PARTNER'), 'SEND_OTHER_PARTNER'],
  [new Error('Crypto identity missing'), 'SEND_LOCAL_IDENTITY'],
  [new Error('SECURITY_TRANSFER_CONFIRMATION_REQUIRED'), 'SEND_DEVICE_UNCONFIRMED'],
  [new Error('SECURITY_BOOTSTRAP_PENDING'), 'SEND_DEVICE_UNCONFIRMED'],
  [new Error('Crypto API GET /crypto/welcomes 403: Device is not trusted'), 'SEND_DEVICE_UNCONFIRMED'],
  [new ChatWaitingError(existingChatPeerWaiting), 'SEND_PEER_REQUIRED'],
  [new ChatWaitingError(existingChatKeyWaiting), 'SEND_GROUP_KEYS_REQUIRED'],
  [new DirectEnrollmentPending(id, new ChatWaitingError(groupAdmissionWaiting)), 'SEND_ADMISSION_REQUIRED'],
  [new ChatWaitingError(groupRekeyWaiting), 'SEND_MATERIAL_PENDING'],
  [Object.assign(new Error('x'), { name: 'CryptoNetworkError' }), 'SEND_NETWORK'],
  [new Error('Load Failed'), 'SEND_NETWORK'],
  [new Error('ENOSPC: no space left on device, write'), 'SEND_DISK_FULL'],
  [new Error(PROTECTED_STORAGE_FULL), 'SEND_DISK_FULL'],
  ['network', 'SEND_UNKNOWN'],
])('%s becomes %s', (error, code) => {
  expect(sendFailureCode(error)).toBe(code);
  // An outbox patch refuses a failure code that does not pass this check, so a code produced here
  // must pass it.
  expect(isSendFailureCode(code)).toBe(true);
});

test('only the exact answer means that the admission is pending', () => {
  const complete = `POST /crypto/chats/${id}/enrollment/complete`;
  // An unrecognised error would give undefined, so the two expectations of false also require that
  // the answer was read as an HTTP failure.
  const isPending = (error: Error) => sendHttpFailure(error)?.admissionPending;
  expect(isPending(answered(complete, 409, pendingText))).toBe(true);
  expect(isPending(answered(complete, 409, `${pendingText}.`))).toBe(false);
  expect(isPending(answered(`POST /crypto/chats/${id}/rejoin`, 409, pendingText))).toBe(false);
});

test('every stored value has a text', () => {
  // A status out of range, a code in the wrong letter case and a property name that objects
  // inherit must all count as unknown.
  for (const value of [undefined, 'SEND_HTTP_SYNC_600', 'send_network', 'constructor']) {
    expect(sendFailureDetails(value).code).toBe('SEND_LEGACY_UNKNOWN');
  }
  expect(sendFailureDetails('SEND_HTTP_SYNC_429').message).toMatch(
    /^Синхронизация чата: сервер вернул HTTP 429\. /,
  );
});

test('a chat that waits is told from one that fails, also with its first message', () => {
  const first = (cause: unknown) => new DirectEnrollmentPending(id, cause);
  const waiting = new ChatWaitingError(recipientAdmissionWaiting);
  const errors = [waiting, first(waiting), first(new Error('x')), first('x')];
  // The wrapper alone does not mean waiting; its cause decides.
  expect(errors.map(isGroupMaterialPending)).toEqual([true, true, false, false]);
  // The message text alone must lead to the same answer as the error object.
  expect(errors.map(({ message }) => isKeyWaitingText(message))).toEqual([true, true, false, false]);
  expect(errors[3]?.message).toBe('Защищённый чат ещё готовится.');
});
