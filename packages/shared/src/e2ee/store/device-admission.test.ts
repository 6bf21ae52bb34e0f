/*
 * Plays both sides of admitting a device: `store` is the device that already holds the account's
 * recovery, while records made by `request` are devices asking to join. A joining device runs
 * `transfer_create`, its pending request is turned into a binding text, and the admitting store
 * approves request and binding together. The tests then follow an invitation, an approval or a
 * sealed envelope until it is used, refused or too old. Time is moved by hand, so expiry depends
 * on the faked date alone.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { TestAccount } from '../roster-fixture';
import { transferText } from '../transfer-package';
import { TestRecord } from './record-fixture';

const account = new TestAccount();
const deviceId = account.add();
const identity = { deviceId, publicKey: account.keyOf(deviceId).publicKey };
const newDevice = { deviceId: crypto.randomUUID(), publicKey: account.keyOf(deviceId).publicKey };

const create = (store: TestRecord, loginRequestId?: string) =>
  store.run('qr_invitation_create', { roster: account.roster, ...identity, loginRequestId });

let store: TestRecord;
beforeEach(async () => {
  // Faking Date alone leaves real timers and promises running, so awaited operations still finish
  // while the clock stands still.
  vi.useFakeTimers({ toFake: ['Date'] });
  store = new TestRecord(account.userId);
  // An invitation is refused until recovery has been both initialised and confirmed, so these
  // steps have to come before any test that creates one.
  await expect(create(store)).rejects.toThrow('SECURITY_QR_TRUST_REQUIRED');
  await store.run('recovery_init');
  await store.run('recovery_confirm');
});
afterEach(() => void vi.useRealTimers());

async function request(invitation: unknown, qrLoginRequestId?: string) {
  // A fresh record for each request, because a device that still has a transfer pending refuses
  // another invitation. With `invitation` undefined the transfer comes about without a QR code.
  const asking = new TestRecord(account.userId);
  const { pending } = await asking.run('transfer_create', { qrInvitation: invitation, ...newDevice });
  const listed = { ...(pending as Parameters<typeof transferText>[1]), ...newDevice, qrLoginRequestId };
  return { request: listed, binding: transferText(account.userId, listed), asking };
}

test('a settings invitation is shown until it is used or has expired', async () => {
  const first = await create(store);
  expect(await create(store)).toEqual(first);
  await expect(create(store, 'login')).rejects.toThrow('SECURITY_QR_INVITATION_ACTIVE');
  const asked = await request(first.invitation);
  // The failed attempt must not use the invitation up: the same request is approved right after it
  // with the right binding.
  await expect(store.run('qr_request_approve', { request: asked.request, binding: 'other' })).rejects.toThrow(
    'SECURITY_TRANSFER_BINDING',
  );
  await store.run('qr_request_approve', { request: asked.request, binding: asked.binding });
  const second = await create(store);
  expect(second).not.toEqual(first);
  // The asking device still holds the transfer made from the first invitation, so it can't start
  // one from the second.
  await expect(
    asked.asking.run('transfer_create', { qrInvitation: second.invitation, ...newDevice }),
  ).rejects.toThrow('SECURITY_QR_TRANSFER_PENDING');

  // 540,000 ms are nine minutes, after which the second invitation is no longer shown. The check
  // below matches just the start of the code, so any QR refusal satisfies it.
  vi.advanceTimersByTime(540_000);
  expect(await store.run('qr_invitation_read')).toEqual({ invitation: null });
  await expect(store.run('qr_request_check', { request: asked.request })).rejects.toThrow('SECURITY_QR_');
  expect(await create(store)).not.toEqual(second);
});

test("a login's invitation serves that login alone", async () => {
  const { invitation } = await create(store, 'login');
  expect(await store.run('qr_invitation_read')).toEqual({ invitation: null });
  // `undefined` is a request from the settings; it may not take over the login's invitation any
  // more than another login may.
  for (const other of [undefined, 'other']) {
    await expect(create(store, other)).rejects.toThrow('SECURITY_QR_INVITATION_ACTIVE');
  }
  const foreign = await request(invitation, 'other');
  await expect(store.run('qr_request_check', { request: foreign.request })).rejects.toThrow(
    'SECURITY_QR_LOGIN_REQUEST_CHANGED',
  );
  // Cancelling on behalf of another login leaves the invitation alone, as the approval below still
  // succeeds.
  await store.run('qr_login_invitation_cancel', { loginRequestId: 'other' });
  const { request: listed, binding } = await request(invitation, 'login');
  await store.run('qr_request_approve', { request: listed, binding });
  await store.run('qr_login_invitation_cancel', { loginRequestId: 'login' });
  // Once approved, the invitation outlives even its own login's cancellation and is handed out
  // again, whereas a used settings invitation is replaced by a new one.
  expect(await create(store, 'login')).toEqual({ invitation });
});

test('an approval holds for its binding, a late one does not come about', async () => {
  const { request: asked, binding } = await request(undefined);
  const approval = { ...asked, binding };
  // The binding has to match to the character and covers the request's id and ephemeral key, so
  // changing one of the three is enough for a refusal.
  for (const change of [
    { binding: `${binding}\n` },
    { id: crypto.randomUUID() },
    { ephemeralPublicKey: 'other' },
  ]) {
    await expect(store.run('transfer_approve', { ...approval, ...change })).rejects.toThrow(
      'SECURITY_TRANSFER_BINDING',
    );
  }
  const late = new TestRecord(account.userId);
  await store.run('transfer_approve', approval);
  // 570,000 ms are nine and a half minutes. The store that approved in time may repeat its
  // approval, but `late`, which sees it for the first time now, is refused.
  vi.advanceTimersByTime(570_000);
  await store.run('transfer_approve', approval);
  await expect(late.run('transfer_approve', approval)).rejects.toThrow('SECURITY_TRANSFER_EXPIRED');
});

test('a transfer without archive storage travels in one envelope', async () => {
  const { request: asked, binding, asking } = await request(undefined);
  const approval = { ...asked, binding };
  await store.run('transfer_approve', approval);
  const { ciphertext } = await store.run('transfer_seal', approval);
  const offer = { id: asked.id, binding, ciphertext };
  await expect(asking.run('transfer_open', { ...offer, ciphertext: 'AAAA' })).rejects.toThrow(
    'SECURITY_TRANSFER_PACKAGE',
  );
  // The envelope is sealed for its binding: one more character and it no longer decrypts. Neither
  // failed attempt ends the pending transfer, so the untouched offer opens afterwards.
  await expect(asking.run('transfer_open', { ...offer, binding: `${binding}0` })).rejects.toThrow(
    'SECURITY_RECOVERY_DECRYPT',
  );
  await asking.run('transfer_open', offer);
  expect(asking.record.recovery).toMatchObject({ confirmed: true, version: 0 });
});
