/*
 * Checks that a request was signed by an active device of the calling account, and that the
 * signature hasn't been used before. `require` goes from cheap to costly: header format, device,
 * timestamp, signature, and last the nonce, which is written to the database. After a key rotation
 * the previous key is still accepted for a while, until the new one is first used. Callers get the
 * device back and can act in its name.
 */
import { deviceRequestText } from '@nadri/shared/e2ee/device-trust-texts';
import type { FastifyRequest } from 'fastify';
import type { Database } from '../core/database';
import { forbidden, HttpError } from '../core/http-error';
import { callerOf } from '../core/http-server';
import { type Clock, MINUTE } from '../core/time';
import type { Device, Rosters } from './rosters';
import { isSignedWith, sha256 } from './signatures';

/** How far a device's clock may be off. */
const CLOCK_TOLERANCE = 5 * MINUTE;
/** Twice the tolerance, since a proof with a future timestamp stays valid that long. */
const NONCE_MEMORY = 10 * MINUTE;
/** A device keeps using its old key until it learns that the new one was accepted. */
const ROTATION_GRACE = 10 * MINUTE;

export const deviceProofSchema = [
  `CREATE TABLE deviceNonces (
    deviceId TEXT NOT NULL, nonce TEXT NOT NULL, usedAt INTEGER NOT NULL, PRIMARY KEY (deviceId, nonce)
  ) WITHOUT ROWID;
  CREATE INDEX deviceNoncesByAge ON deviceNonces (usedAt)`,
];

const refused = (text: string) => new HttpError(401, text);

/** Requests signed by a trusted device of the account. Each signature is valid once. */
export class DeviceProofs {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
    private readonly rosters: Rosters,
  ) {}

  require(request: FastifyRequest): Device {
    const { userId } = callerOf(request);
    const header = (name: string) => String(request.headers[`x-crypto-${name}`] ?? '');
    const deviceId = header('device-id');
    const [timestamp, nonce, signature] = [header('timestamp'), header('nonce'), header('signature')];
    // Missing headers have become empty strings by now, so absent and malformed values end in the
    // same answer.
    if (!deviceId || !/^\d{1,16}$/.test(timestamp) || !/^[0-9a-f]{32}$/.test(nonce) || !signature) {
      throw refused('Device proof required');
    }
    const device = this.rosters.device(deviceId);
    if (device?.userId !== userId || device.status !== 'active') throw forbidden('Device is not trusted');
    // Exactly five minutes of difference still passes. A proof dated five minutes ahead therefore
    // remains valid for ten minutes, which is how long its nonce is remembered.
    if (Math.abs(Number(timestamp) - this.clock()) > CLOCK_TOLERANCE) throw refused('Invalid device proof');

    // The client has to sign precisely this text: the path without its query string, and the hash
    // of `{}` when the request has no body.
    const text = deviceRequestText({
      method: request.method,
      path: request.url.split('?', 1)[0] ?? '',
      bodyHash: sha256(request.rawBody?.length ? request.rawBody : '{}'),
      timestamp,
      nonce,
    });
    const isCurrent = isSignedWith(device.publicKey, signature, text);
    if (!isCurrent && !this.#isSignedWithPrevious(device, signature, text)) {
      throw refused('Invalid device proof');
    }
    // The nonce is spent after the signature has been verified, so a request with a wrong
    // signature doesn't use it up.
    this.#use(device, nonce, isCurrent);
    return device;
  }

  #isSignedWithPrevious(device: Device, signature: string, text: string): boolean {
    const { previousPublicKey, rotatedAt } = device;
    // Without a rotation time the difference is counted from zero, which puts it far outside the
    // grace period.
    const isInGrace = this.clock() - (rotatedAt ?? 0) <= ROTATION_GRACE;
    return previousPublicKey !== null && isInGrace && isSignedWith(previousPublicKey, signature, text);
  }

  #use(device: Device, nonce: string, isCurrent: boolean): void {
    this.database.write(() => {
      const now = this.clock();
      this.database.run('DELETE FROM deviceNonces WHERE usedAt < ?', now - NONCE_MEMORY);
      // The insert is ignored when this device has already used the nonce, and the missing change
      // reveals the repeat.
      const isNew = this.database.run(
        'INSERT OR IGNORE INTO deviceNonces (deviceId, nonce, usedAt) VALUES (?, ?, ?)',
        device.id,
        nonce,
        now,
      );
      if (!isNew) throw refused('Device proof replayed');
      // A request signed with the new key shows that the device knows about the rotation, so the
      // old key ends here, even before its ten minutes are over.
      if (isCurrent && device.previousPublicKey) {
        this.database.run('UPDATE cryptoDevices SET previousPublicKey = NULL WHERE id = ?', device.id);
      }
    });
  }
}
