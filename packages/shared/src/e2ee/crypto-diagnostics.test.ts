/*
 * Checks how errors become failure codes, which stages enter the bounded list of failures, and
 * what a timing hook is given. The tests set and read two properties of `globalThis`, just as the
 * measured code does. Both are deleted after each test, so the next one starts with neither a list
 * nor a hook.
 */
import { afterEach, expect, test } from 'vitest';
import {
  type CryptoFailure,
  type CryptoTimingReport,
  cryptoFailureCode,
  recordCryptoFailure,
  withCryptoTiming,
} from './crypto-diagnostics';

const scope = globalThis as { __nadriCryptoFailures?: CryptoFailure[]; __nadriCryptoTiming?: unknown };
afterEach(() => {
  delete scope.__nadriCryptoFailures;
  delete scope.__nadriCryptoTiming;
});

const named = (name: string) => Object.assign(new Error('x'), { name });

// In the second case the order of the known codes decides, not the position in the text. The last
// two differ from a valid API failure by a 3xx status and by the missing colon.
test.each([
  [new Error('SECURITY_UNTRUSTED_SENDER: a sentence'), 'SECURITY_UNTRUSTED_SENDER'],
  [new Error('message_rejected after join_failed'), 'join_failed'],
  [{ code: 'commit_rejected' }, 'commit_rejected'],
  [named('CryptoNetworkError'), 'NETWORK'],
  [new Error('Crypto API POST /crypto/chats/a/events 409: no'), 'HTTP_409'],
  [new Error('Crypto API POST /crypto/chats/a/events 302: no'), 'UNKNOWN'],
  [new Error('Crypto API POST /crypto/chats/a/events 409'), 'UNKNOWN'],
  [null, 'UNKNOWN'],
])('%s is classified', (error, code) => {
  expect(cryptoFailureCode(error)).toBe(code);
});

test('the trail holds the last 64 failures of traced stages', () => {
  for (const stage of ['store.initialize', 'app.idle-refresh.queue', 'http.GET /crypto/devices']) {
    recordCryptoFailure(stage, new Error());
  }
  expect(scope.__nadriCryptoFailures).toBeUndefined();
  recordCryptoFailure('http.GET /crypto/chats/:id/state', new Error());
  // With the one before, 65 failures are recorded. The oldest has another stage, so 64 times
  // `send.sync` proves that it was dropped.
  for (let count = 0; count < 64; count++) recordCryptoFailure('send.sync', new Error());
  expect(scope.__nadriCryptoFailures?.map((failure) => failure.stage)).toEqual(Array(64).fill('send.sync'));
});

test('the hook learns safe ids and the failure, and can not disturb the step', async () => {
  const reports: CryptoTimingReport[] = [];
  // The hook throws on both reports, yet the step's own error and its result must come through
  // unchanged.
  scope.__nadriCryptoTiming = (report: CryptoTimingReport) => {
    reports.push(report);
    throw new Error('broken hook');
  };
  const chatId = 'self:00000000-0000-4000-8000-000000000001';
  const failure = new Error('join_failed');
  const failing = withCryptoTiming('core.join', { chatId, messageId: 'secret text' }, async () => {
    throw failure;
  });
  await expect(failing).rejects.toBe(failure);
  expect(await withCryptoTiming('core.join', undefined, async () => 5)).toBe(5);
  expect(reports).toMatchObject([{ ok: false, errorCode: 'join_failed', chatId }, { ok: true }]);
  expect(Object.keys(reports[0]!)).not.toContain('messageId');
});
