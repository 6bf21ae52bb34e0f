/*
 * Serves the account's own devices. Registering, rotating and revoking append signed events to the
 * account's roster; names, recovery keys and push installations are plain columns of the device
 * row. The three roster routes follow one order: recognize a repeated request, check that version
 * and previous hash continue the roster, let `extend` prepare the event, then append it. Repeats
 * are answered with success before the version check, because the roster has already moved on by
 * then.
 */
import { recoveryDeviceCertificateText } from '@nadri/shared/e2ee/deferred-history';
import type { FastifyInstance } from 'fastify';
import type { Database } from '../core/database';
import { Fields } from '../core/fields';
import { badRequest, notFound } from '../core/http-error';
import { callerOf, pathPart } from '../core/http-server';
import type { DeviceProofs } from './device-proofs';
import { type Groups, selfGroupKey } from './groups';
import { historyCertificate, type Rosters, rosterChanged } from './rosters';
import { isSignedWith, readKey, readSignature } from './signatures';

const LONGEST_DEVICE_NAME = 100;

/** The account's own devices: registering the first, rotating keys, revoking, naming. */
export function registerDeviceRoutes(
  http: FastifyInstance,
  database: Database,
  rosters: Rosters,
  proofs: DeviceProofs,
  groups: Groups,
): void {
  // The session is enough here, without a device proof, so a client can read the roster before it
  // has a registered device.
  http.get('/crypto/devices', async (request) => rosters.readOwn(callerOf(request).userId));

  http.post('/crypto/devices', async (request) => {
    const { userId } = callerOf(request);
    const body = new Fields(request.body);
    const deviceId = body.uuid('id');
    const publicKey = readKey(body, 'publicKey');
    const signature = readSignature(body, 'selfSignature');
    // Compared with the first event alone, since registration through this route can only ever be
    // the first event.
    const [first] = rosters.events(userId);
    const isRepeat =
      first?.targetDeviceId === deviceId &&
      first.credentialPublicKey === publicKey &&
      first.signature === signature;
    if (isRepeat) return {};
    rosters.requireNext(userId, body.integer('version'), body.text('previousHash'));
    // Even with a matching version and hash, an account that has a roster gets a conflict. Further
    // devices can't be added through this route.
    if (first) throw rosterChanged();
    // The first device vouches for itself: it is both the target and the signer.
    const change = { targetDeviceId: deviceId, signedByDeviceId: deviceId, publicKey, signature };
    rosters.append(await rosters.extend(userId, [{ action: 'add', ...change }]));
    return {};
  });

  http.post('/crypto/devices/:deviceId/rotate', async (request) => {
    const { userId } = callerOf(request);
    const deviceId = pathPart(request, 'deviceId');
    const body = new Fields(request.body);
    // Version 1 is the registration of the first device, so a rotation can be version 2 at the
    // earliest.
    const version = body.integer('version', { min: 2 });
    const publicKey = readKey(body, 'publicKey');
    const signature = readSignature(body, 'signature');
    const newKeySignature = readSignature(body, 'newKeySignature');
    // If a repeat looked like a conflict, the client would give up the device permanently.
    const known = rosters.events(userId)[version - 1];
    // Events are indexed from zero, so version 2 is found at index 1. A version beyond the end
    // finds nothing and counts as a new request. The same version with another key isn't a repeat
    // and goes on to `requireNext`.
    const isRepeat =
      known?.action === 'rotate' &&
      known.targetDeviceId === deviceId &&
      known.credentialPublicKey === publicKey &&
      known.signature === signature;
    if (isRepeat) return {};
    rosters.requireNext(userId, version, body.text('previousHash'));
    const change = { targetDeviceId: deviceId, signedByDeviceId: deviceId, publicKey, signature };
    rosters.append(await rosters.extend(userId, [{ action: 'rotate', ...change, newKeySignature }]));
    return {};
  });

  http.post('/crypto/devices/:deviceId/revoke', async (request) => {
    const { userId } = callerOf(request);
    const targetDeviceId = pathPart(request, 'deviceId');
    const body = new Fields(request.body);
    const version = body.integer('version', { min: 2 });
    const signature = readSignature(body, 'signature');
    const known = rosters.events(userId)[version - 1];
    // Checked before the proof: a device that has revoked itself can no longer give one.
    const isRepeat =
      known?.action === 'revoke' && known.targetDeviceId === targetDeviceId && known.signature === signature;
    if (isRepeat) return {};
    // The signer may be any active device of the account, including the one being revoked.
    const signer = proofs.require(request);
    rosters.requireNext(userId, version, body.text('previousHash'));
    const change = { targetDeviceId, signedByDeviceId: signer.id, signature };
    const extension = await rosters.extend(userId, [{ action: 'revoke', ...change }]);
    // Both steps share one write, so the roster can't lose a device while the check of the
    // account's own group is skipped.
    database.write(() => {
      rosters.append(extension);
      groups.endIfLost(selfGroupKey(userId));
    });
    return {};
  });

  http.post('/crypto/devices/name', async (request) => {
    const device = proofs.require(request);
    const name = new Fields(request.body).text('displayName', { min: 1, max: LONGEST_DEVICE_NAME });
    database.run('UPDATE cryptoDevices SET displayName = ? WHERE id = ?', name, device.id);
    return {};
  });

  http.put('/crypto/recovery/device-key', async (request) => {
    const device = proofs.require(request);
    const body = new Fields(request.body);
    const publicKey = readKey(body, 'publicKey');
    const signature = readSignature(body, 'signature');
    const text = recoveryDeviceCertificateText(device.userId, device.id, publicKey);
    // Checked against the device's current key, even if the proof itself was accepted with the
    // previous one during the grace period. The signed text names account and device, so the
    // signature doesn't fit another device.
    if (!isSignedWith(device.publicKey, signature, text)) throw badRequest('Invalid device key signature');
    database.run(
      'UPDATE cryptoDevices SET historyKey = ?, historyKeySignature = ? WHERE id = ?',
      publicKey,
      signature,
      device.id,
    );
    return {};
  });

  http.get('/crypto/recovery/device-keys', async (request) => {
    const { userId } = proofs.require(request);
    // Active devices without a certificate are left out instead of being listed with empty fields.
    return rosters.activeDevices(userId).flatMap((device) => {
      const certificate = historyCertificate(device);
      return certificate ? [{ userId, deviceId: device.id, ...certificate }] : [];
    });
  });

  http.post('/crypto/push-installation', async (request) => {
    const device = proofs.require(request);
    const body = new Fields(request.body);
    // Called for its check alone; another transport is refused and the value isn't stored.
    body.choice('transport', ['WEB_PUSH']);
    const installationId = body.text('installationId', { max: 128 });
    database.write(() => {
      const isOwn = database.get(
        'SELECT 1 FROM pushSubscriptions WHERE installationId = ? AND userId = ?',
        installationId,
        device.userId,
      );
      if (!isOwn) throw notFound('Subscription not found');
      // An installation belongs to one device at a time. If it moves from device A to device B, A
      // is cleared first and B is set afterwards; in reverse order, B would be cleared as well.
      database.run(
        'UPDATE cryptoDevices SET pushInstallationId = NULL WHERE pushInstallationId = ?',
        installationId,
      );
      database.run('UPDATE cryptoDevices SET pushInstallationId = ? WHERE id = ?', installationId, device.id);
    });
    return {};
  });
}
