/*
 * Replaces an account's identity in two steps that share one row of accountResets. The challenge
 * checks the password and notes the new device, its key and the next place in the roster;
 * completion takes these from the row, adds a signature from the request and extends the roster.
 * The row has no receipt until completion, and afterwards the stored receipt answers every repeat.
 * A status route lets the device find out where its operation stands.
 */
import { Attempts } from '../accounts/attempts';
import { verifyPassword } from '../accounts/passwords';
import { Fields } from '../core/fields';
import { badRequest, conflict, forbidden, notFound } from '../core/http-error';
import { callerOf, pathPart } from '../core/http-server';
import { MINUTE } from '../core/time';
import type { Service } from '../service';
import type { IdentityRenewal } from './identity-renewal';
import { requireCapability } from './requests';
import { type Rosters, rosterChanged } from './rosters';
import { readKey, readSignature } from './signatures';

const PROOF_LIFETIME = 15 * MINUTE;

export const accountResetSchema = [
  `CREATE TABLE accountResets (
    operationId TEXT PRIMARY KEY, userId TEXT NOT NULL REFERENCES users (id), deviceId TEXT NOT NULL,
    publicKey TEXT NOT NULL, rosterVersion INTEGER NOT NULL, previousHash TEXT NOT NULL,
    expiresAt INTEGER NOT NULL, receipt TEXT
  ) WITHOUT ROWID`,
];

interface Reset {
  operationId: string;
  userId: string;
  deviceId: string;
  publicKey: string;
  /** The roster version that the reset will get. */
  rosterVersion: number;
  previousHash: string;
  expiresAt: number;
  receipt: string | null;
}

/** A new identity for an account that has lost all devices and codes. The password proves who the owner is. */
export function registerAccountResetRoutes(
  { http, database, clock, settings }: Service,
  rosters: Rosters,
  renewal: IdentityRenewal,
): void {
  const attempts = new Attempts(clock);
  // Searches by user as well, so another user's operation looks as if it did not exist.
  const find = (userId: string, operationId: string) =>
    database.get<Reset>(
      'SELECT * FROM accountResets WHERE operationId = ? AND userId = ?',
      operationId,
      userId,
    );

  http.get('/crypto/account-reset/availability', async () => ({ enabled: true }));

  http.post('/crypto/account-reset/challenge', async (request) => {
    const { userId } = callerOf(request);
    requireCapability(request, 'account-identity-reset');
    const body = new Fields(request.body);
    const operationId = body.uuid('operationId');
    const deviceId = body.uuid('deviceId');
    const publicKey = readKey(body, 'publicKey');
    const password = body.text('password');
    const address = `address:${request.ip}`;
    // The attempt is counted before the slow password check, and a wrong password leaves by the
    // exception without reaching succeed().
    attempts.begin(userId, address);
    const account = database.get<{ passwordHash: string }>(
      'SELECT passwordHash FROM users WHERE id = ?',
      userId,
    );
    if (!(await verifyPassword(password, account?.passwordHash, settings.passwordCost))) {
      throw forbidden('Неверный пароль.');
    }
    attempts.succeed(userId, address);
    return database.write(() => {
      // Unlike find(), this looks at the id alone, because it is the primary key: the REPLACE
      // below would otherwise overwrite another user's row or a finished one. The same user may
      // repeat an unfinished id and gets a fresh place and expiry.
      const known = database.get<Reset>('SELECT * FROM accountResets WHERE operationId = ?', operationId);
      if (known && (known.userId !== userId || known.receipt !== null)) throw conflict('Operation id reused');
      if (rosters.device(deviceId)) throw conflict('Device is already registered');
      const last = rosters.events(userId).at(-1);
      if (!last) throw conflict('The account has no devices');
      // With a last event of version 4, the reset is to become version 5 and to follow that
      // event's hash.
      const place = { rosterVersion: last.version + 1, previousHash: last.eventHash };
      // An earlier attempt is kept as expired: its device may start a new one only when it sees that.
      database.run('UPDATE accountResets SET expiresAt = 0 WHERE userId = ? AND receipt IS NULL', userId);
      database.run(
        `INSERT OR REPLACE INTO accountResets
           (operationId, userId, deviceId, publicKey, rosterVersion, previousHash, expiresAt)
         VALUES (?, ?, ?, ?, ?, ?, ?)`,
        operationId,
        userId,
        deviceId,
        publicKey,
        place.rosterVersion,
        place.previousHash,
        clock() + PROOF_LIFETIME,
      );
      return { operationId, ...place };
    });
  });

  http.post('/crypto/account-reset/complete', async (request) => {
    const { userId, sessionId } = callerOf(request);
    const body = new Fields(request.body);
    const operationId = body.uuid('operationId');
    const reset = find(userId, operationId);
    // Comes before the other checks, so a client that lost the response gets the same receipt even
    // after the proof has expired.
    if (reset?.receipt) return JSON.parse(reset.receipt);
    if (body.value('confirmHistoryLoss') !== true) throw badRequest('confirmHistoryLoss must be true');
    if (!reset || reset.expiresAt <= clock()) throw conflict('ACCOUNT_PROOF_EXPIRED');
    rosters.requireNext(userId, reset.rosterVersion, reset.previousHash);
    // Device and key come from the row, not from this request, so the password given for the
    // challenge covers exactly this key. The new device signs its own entry.
    const { deviceId, publicKey } = reset;
    const extension = await rosters.extend(userId, [
      {
        action: 'account_reset',
        targetDeviceId: deviceId,
        publicKey,
        signedByDeviceId: deviceId,
        signature: readSignature(body, 'signature'),
      },
    ]);
    return database.write(() => {
      // Another request may have finished or replaced the operation while extend() was awaited, so
      // the row is read again inside the transaction. A repeat then returns the first receipt and
      // appends nothing.
      const repeated = find(userId, operationId);
      if (repeated?.receipt) return JSON.parse(repeated.receipt);
      if (!repeated) throw rosterChanged();
      rosters.append(extension);
      renewal.afterReset(userId, sessionId);
      const receipt = {
        operationId,
        historyRecovered: false,
        rosterVersion: reset.rosterVersion,
        deviceId,
        eventHash: extension.added[0]?.eventHash,
      };
      // Stored in the same transaction as the roster change, so neither exists without the other.
      // From here on the challenge refuses this id.
      database.run(
        'UPDATE accountResets SET receipt = ? WHERE operationId = ?',
        JSON.stringify(receipt),
        operationId,
      );
      return receipt;
    });
  });

  http.get('/crypto/account-reset/:operationId', async (request) => {
    const { userId } = callerOf(request);
    const reset = find(userId, pathPart(request, 'operationId'));
    if (!reset) throw notFound('Operation not found');
    const { operationId, deviceId } = reset;
    // The order matters: a finished reset has used up its version and would otherwise count as
    // stale. A pending one for version 5 becomes stale once the roster itself reaches 5. An
    // attempt replaced by a newer challenge has expiresAt 0 and shows as expired while the roster
    // is unchanged.
    const status = reset.receipt
      ? 'completed'
      : reset.rosterVersion !== rosters.version(userId) + 1
        ? 'stale'
        : reset.expiresAt <= clock()
          ? 'expired'
          : 'pending';
    return { operationId, deviceId, status };
  });
}
