/*
 * Checks that an invitation's age is measured on the device's own clock: creating, asking,
 * checking and approving all run with a service time that never moves.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { TestAccount } from '../roster-fixture';
import { transferText } from '../transfer-package';
import { TestRecord } from './record-fixture';

const account = new TestAccount();
const deviceId = account.add();
const identity = { deviceId, publicKey: account.keyOf(deviceId).publicKey };
const newDevice = { deviceId: crypto.randomUUID(), publicKey: account.keyOf(deviceId).publicKey };

// Only Date is faked, so real timers still run.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }));
afterEach(() => void vi.useRealTimers());

test('a code that ran out a month ago lets nobody in, whatever time the service tells', async () => {
  const store = new TestRecord(account.userId);
  await store.run('recovery_init');
  await store.run('recovery_confirm');
  const now = Date.now();
  const { invitation } = await store.run('qr_invitation_create', {
    roster: account.roster,
    ...identity,
    now,
  });

  // 30 days pass on the device while now stays as it was, so by the service's time alone the code
  // would still be valid.
  vi.advanceTimersByTime(30 * 86_400_000);
  const asking = new TestRecord(account.userId);
  const { pending } = await asking.run('transfer_create', { qrInvitation: invitation, ...newDevice, now });
  const request = { ...pending, ...newDevice };
  const binding = transferText(account.userId, request);
  await expect(store.run('qr_request_check', { request, now })).rejects.toThrow('SECURITY_QR_');
  await expect(store.run('qr_request_approve', { request, binding, now })).rejects.toThrow('SECURITY_QR_');
  // The old invitation isn't offered any more, and the next one is made anew instead of being
  // returned again.
  expect(await store.run('qr_invitation_read', { now })).toEqual({ invitation: null });
  const next = await store.run('qr_invitation_create', { roster: account.roster, ...identity, now });
  expect(next.invitation.secret).not.toBe(invitation.secret);
});
