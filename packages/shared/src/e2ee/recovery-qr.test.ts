/*
 * Covers admission by QR code from end to end: reading the invitation, proving knowledge of its
 * secret, and checking who offers the keys. The tests share one valid invitation and a fixed
 * clock, and vary them by spreading into new objects, so no test affects another. The expected
 * nonce is computed with Node's own HMAC over a text written out line by line, which catches any
 * change to the authenticated layout.
 */
import { createHmac, randomBytes, randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import {
  parseRecoveryInvitation,
  type QrInvitation,
  type QrRequest,
  qrRequestNonce,
  verifyQrAuthorizer,
  verifyQrRequest,
} from './recovery-qr';
import { TestAccount } from './roster-fixture';
import { verifyRoster } from './roster-trust';

/**
 * The invitation below expires exactly ten minutes after this moment.
 */
const now = Date.parse('2026-03-04T05:06:07Z');
const userId = randomUUID();
const digest = 'a'.repeat(64);
const invitation: QrInvitation = {
  format: 'nadri-device-qr-v1',
  id: randomUUID(),
  userId,
  secret: randomBytes(32).toString('base64'),
  authorizerDeviceId: randomUUID(),
  authorizerPublicKey: randomBytes(32).toString('base64'),
  checkpoint: { version: 3, eventHash: digest, identityFingerprint: digest },
  expiresAt: '2026-03-04T05:16:07.000Z',
};

test('a scanned invitation keeps only its own members', () => {
  const scanned = {
    ...invitation,
    expiresAt: '2026-03-04T08:16:07+03:00',
    checkpoint: { ...invitation.checkpoint, genesisHash: digest },
    link: 'https://example.org',
  };
  expect(parseRecoveryInvitation(JSON.stringify(scanned), userId, now)).toEqual(invitation);
});

test('a clock may be five minutes slow, and not more', () => {
  // Setting the clock back by 300,000 ms puts the expiry 900,000 ms ahead, which is the ten
  // minutes of lifetime plus five of tolerance. One millisecond more is refused.
  const read = (late: number) => parseRecoveryInvitation(invitation, userId, now - late);
  expect(read(300_000)).toEqual(invitation);
  expect(() => read(300_001)).toThrow('SECURITY_QR_INVITATION');
});

test('faulty invitations', () => {
  // The first entry is still valid JSON, because the padding is spaces, so only its length can
  // refuse it. The shortened secret lacks just its "=", and the last entry expires at the very
  // moment of reading.
  const refused: unknown[] = [
    JSON.stringify(invitation).padEnd(2049),
    '{',
    'null',
    null,
    [],
    { ...invitation, format: 'nadri-device-qr-v2' },
    { ...invitation, userId: randomUUID() },
    { ...invitation, secret: invitation.secret.slice(0, -1) },
    { ...invitation, secret: [invitation.secret] },
    { ...invitation, authorizerPublicKey: 'AAAA' },
    { ...invitation, authorizerPublicKey: '***' },
    { ...invitation, checkpoint: undefined },
    { ...invitation, checkpoint: { ...invitation.checkpoint, version: 0 } },
    { ...invitation, expiresAt: 'soon' },
    { ...invitation, expiresAt: new Date(now).toISOString() },
  ];
  for (const value of refused) {
    expect(() => parseRecoveryInvitation(value, userId, now)).toThrow('SECURITY_QR_INVITATION');
  }
});

test('a request proves that its device has seen the code', async () => {
  // The expiry has no milliseconds here but has them in the text below, because the text uses the
  // normalised form.
  const request: QrRequest = {
    id: randomUUID(),
    deviceId: randomUUID(),
    publicKey: randomBytes(32).toString('base64'),
    ephemeralPublicKey: randomBytes(65).toString('base64'),
    expiresAt: '2026-03-04T05:16:07Z',
  };
  const text = [
    'nadri-device-qr-request-v1',
    invitation.id,
    userId,
    invitation.authorizerDeviceId,
    invitation.authorizerPublicKey,
    digest,
    '3',
    digest,
    '2026-03-04T05:16:07.000Z',
    request.id,
    request.deviceId,
    request.publicKey,
    request.ephemeralPublicKey,
    '2026-03-04T05:16:07.000Z',
  ].join('\n');
  const nonce = createHmac('sha256', Buffer.from(invitation.secret, 'base64')).update(text).digest('base64');
  expect(await qrRequestNonce(invitation, request)).toBe(nonce);

  const verify = (change: Partial<QrRequest>) =>
    verifyQrRequest(invitation, { ...request, nonce, ...change }, userId, now);
  await verify({});
  const late = '2026-03-04T05:16:07.001Z';
  // The nonce is correct for the later time, so the refusal must come from the expiry, one
  // millisecond after the invitation's own.
  const lateNonce = await qrRequestNonce(invitation, { ...request, expiresAt: late });
  // The time 05:10:00 is within the limits but isn't the one the nonce was made for, so there it
  // is the HMAC that fails.
  for (const change of [
    { expiresAt: late, nonce: lateNonce },
    { expiresAt: 'soon' },
    { expiresAt: '2026-03-04T05:10:00Z' },
    { deviceId: randomUUID() },
    { id: 'x' },
    { nonce: undefined },
    { nonce: '***' },
    { nonce: randomBytes(32).toString('base64') },
  ]) {
    await expect(verify(change)).rejects.toThrow('SECURITY_QR_REQUEST');
  }
  // Ten minutes later the invitation has just expired, and that is reported before anything about
  // the request.
  await expect(verifyQrRequest(invitation, { ...request, nonce }, userId, now + 600_000)).rejects.toThrow(
    'SECURITY_QR_INVITATION',
  );
});

test('an offer comes from the device that showed the code, while it is trusted', async () => {
  const account = new TestAccount(userId);
  const first = account.add();
  const authorizerDeviceId = account.add(first);
  const shown: QrInvitation = {
    ...invitation,
    authorizerDeviceId,
    authorizerPublicKey: account.keyOf(authorizerDeviceId).publicKey,
    checkpoint: await verifyRoster(account.roster),
  };
  await verifyQrAuthorizer(shown, account.roster, authorizerDeviceId);
  await expect(verifyQrAuthorizer(shown, account.roster, first)).rejects.toThrow('SECURITY_QR_AUTHORIZER');
  // The roster has only grown since the checkpoint, so the refusal comes from the device's status.
  account.revoke(authorizerDeviceId, first);
  await expect(verifyQrAuthorizer(shown, account.roster, authorizerDeviceId)).rejects.toThrow(
    'SECURITY_QR_AUTHORIZER',
  );
  // The device is revoked by now, yet the fork is what gets reported: the roster is held against
  // the checkpoint before the device is looked up.
  const fork = { ...shown, checkpoint: { ...shown.checkpoint, eventHash: digest } };
  await expect(verifyQrAuthorizer(fork, account.roster, authorizerDeviceId)).rejects.toThrow(
    'SECURITY_ROSTER_FORK',
  );
});
