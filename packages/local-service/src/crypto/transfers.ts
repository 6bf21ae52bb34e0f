/*
 * Keeps the requests by which new devices ask an account for trust and history, and serves the
 * routes that move them along. The new device posts a signed request, a trusted device accepts or
 * declines it, and acceptance may add the new device to the roster in the same write. The
 * authorizer then stores an envelope, the receiver fetches it together with the chunks of the
 * archive, and completion clears both. Transfers holds the SQL and the conditions on a row's
 * state, while the routes check proofs and signatures. Expiry is worked out from the clock on
 * reading and isn't stored as a status.
 */
import {
  transferApprovalText,
  transferChunkDownloadText,
  transferDownloadText,
} from '@nadri/shared/e2ee/device-trust-texts';
import { type TransferRequestFields, transferText } from '@nadri/shared/e2ee/transfer-package';
import type { FastifyRequest } from 'fastify';
import type { Database } from '../core/database';
import { Fields } from '../core/fields';
import { badRequest, conflict, forbidden, notFound } from '../core/http-error';
import { callerOf, pathPart } from '../core/http-server';
import { type Clock, DAY, MINUTE } from '../core/time';
import type { Service } from '../service';
import { type Archives, RECORD_BODY_LIMIT, readManifest } from './archives';
import type { DeviceProofs } from './device-proofs';
import type { QrLogins } from './qr-login';
import type { Device, Rosters } from './rosters';
import { isSignedWith, readBytes, readKey, readSignature, sha256 } from './signatures';

const LONGEST_REQUEST = 10 * MINUTE;
/** How long the authorizer keeps the history ready for a device that it has accepted. */
const ACCEPTED_LIFETIME = DAY;
/** Downloads are signed with the device's own clock, which is never corrected. */
const CLOCK_TOLERANCE = 15 * MINUTE;
/**
 * Lower case only, because the digest is compared as text with the computed one and with the
 * stored one.
 */
const DIGEST = /^[0-9a-f]{64}$/;

/**
 * The request column holds the asker's fields as JSON. The decision columns stay null until a
 * decision and the envelope columns until the upload.
 */
export const transferSchema = [
  `CREATE TABLE transfers (
    id TEXT PRIMARY KEY, userId TEXT NOT NULL REFERENCES users (id), request TEXT NOT NULL, status TEXT NOT NULL,
    version INTEGER NOT NULL, createdAt INTEGER NOT NULL, decidedAt INTEGER, authorizerDeviceId TEXT,
    envelopeDigest TEXT, envelope TEXT
  ) WITHOUT ROWID;
  CREATE INDEX transfersOfUser ON transfers (userId, createdAt)`,
];

interface StoredRequest extends TransferRequestFields {
  /**
   * Checked only when the request is first added; a repeat of a known request doesn't need the
   * login again.
   */
  qrLoginRequestId?: string;
}

interface TransferRow {
  id: string;
  userId: string;
  request: string;
  /**
   * There is no 'expired' here, since present() derives it for the answer.
   */
  status: 'pending' | 'accepted' | 'declined' | 'completed';
  /**
   * Starts at 1 and rises with the decision. Storing the envelope or completing the transfer
   * leaves it as it is.
   */
  version: number;
  decidedAt: number | null;
  authorizerDeviceId: string | null;
  envelopeDigest: string | null;
  envelope: string | null;
}

/** Requests of new devices to be trusted and given the history. */
export class Transfers {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
  ) {}

  /**
   * Another user's transfer gives the same error as an unknown id, so the caller can't tell them
   * apart.
   */
  find(userId: string, id: string): TransferRow {
    const row = this.database.get<TransferRow>(
      'SELECT * FROM transfers WHERE id = ? AND userId = ?',
      id,
      userId,
    );
    if (!row) throw notFound('Transfer not found');
    return row;
  }

  /**
   * The envelope itself is left out and only its digest is shown; the bytes are handed out by the
   * download route, which asks for a signature.
   */
  present(row: TransferRow) {
    const { userId, version, authorizerDeviceId, envelopeDigest } = row;
    return {
      ...requestOf(row),
      userId,
      status: this.#isExpired(row) ? 'expired' : row.status,
      version,
      ...(authorizerDeviceId === null ? {} : { authorizerDeviceId }),
      ...(envelopeDigest === null ? {} : { envelopeDigest }),
    };
  }

  /** Those that may need an action of a trusted device. */
  open(userId: string) {
    // A pending request has its expiry inside the JSON, so the query narrows by status and the
    // expired rows are dropped afterwards.
    return this.database
      .all<TransferRow>(
        `SELECT * FROM transfers WHERE userId = ? AND status IN ('pending', 'accepted') ORDER BY createdAt, id`,
        userId,
      )
      .filter((row) => !this.#isExpired(row))
      .map((row) => this.present(row));
  }

  /** Returns false if the request exists already. */
  add(userId: string, request: StoredRequest): boolean {
    // Lookup and insert share one write, so that two copies of a request can't both find the id
    // free.
    return this.database.write(() => {
      // Looked up without the user, since ids are unique over all accounts. An id that another
      // account has used must end in the conflict below and not in a failed insert.
      const known = this.database.get<TransferRow>('SELECT * FROM transfers WHERE id = ?', request.id);
      if (!known) {
        this.database.run(
          `INSERT INTO transfers (id, userId, request, status, version, createdAt)
           VALUES (?, ?, ?, 'pending', 1, ?)`,
          request.id,
          userId,
          JSON.stringify(request),
          this.clock(),
        );
        return true;
      }
      // Compares the texts that get signed, not the stored JSON, so the order of the JSON's keys
      // doesn't matter.
      const isSame =
        known.userId === userId && transferText(userId, requestOf(known)) === transferText(userId, request);
      if (!isSame) throw conflict('Transfer id reused');
      return false;
    });
  }

  /**
   * The version in the condition lets one decision win. With a row read at version 1, the first
   * call makes it 2, and a second call with the same row matches nothing and throws.
   */
  decide(row: TransferRow, status: 'accepted' | 'declined', authorizer: Device): void {
    const isDecided = this.database.run(
      `UPDATE transfers SET status = ?, version = version + 1, decidedAt = ?, authorizerDeviceId = ?
       WHERE id = ? AND version = ? AND status = 'pending'`,
      status,
      this.clock(),
      authorizer.id,
      row.id,
      row.version,
    );
    // The row passed in was read while pending, so this tests the expiry of the request, not the
    // lifetime after acceptance. The throw comes before the caller appends to the roster.
    if (!isDecided || this.#isExpired(row)) throw conflict('Transfer changed');
  }

  /**
   * Doesn't look at the status itself. The caller has to check it with requireAuthorizer in the
   * same write.
   */
  setEnvelope(row: TransferRow, envelope: string, digest: string): void {
    this.database.run(
      'UPDATE transfers SET envelope = ?, envelopeDigest = ? WHERE id = ?',
      envelope,
      digest,
      row.id,
    );
  }

  /**
   * The digest outlives the envelope, so an authorizer that repeats its upload after completion
   * still gets a success.
   */
  complete(row: TransferRow): void {
    this.database.run(`UPDATE transfers SET status = 'completed', envelope = NULL WHERE id = ?`, row.id);
  }

  /**
   * Rows that have run out still carry one of these two statuses and go as well; declined and
   * completed ones stay.
   */
  removeOpenOf(userId: string): void {
    this.database.run(`DELETE FROM transfers WHERE userId = ? AND status IN ('pending', 'accepted')`, userId);
  }

  /** The accepted transfer, for the device that accepted it. */
  requireAuthorizer(device: Device, id: string): TransferRow {
    const row = this.find(device.userId, id);
    if (row.authorizerDeviceId !== device.id || row.status !== 'accepted') throw conflict('Transfer changed');
    return row;
  }

  /**
   * The moment of expiry itself counts as expired. A pending request ends at its own expiresAt, an
   * accepted one a DAY after decidedAt, and declined or completed ones don't expire.
   */
  #isExpired(row: TransferRow): boolean {
    const now = this.clock();
    if (row.status === 'pending') return Date.parse(requestOf(row).expiresAt) <= now;
    return row.status === 'accepted' && (row.decidedAt ?? 0) + ACCEPTED_LIFETIME <= now;
  }
}

const requestOf = ({ request }: TransferRow): StoredRequest => JSON.parse(request);

/**
 * Three kinds of caller appear here: trusted devices with a device proof, the new device with only
 * its session, and the receiver, which signs with the key from its request.
 */
export function registerTransferRoutes(
  { http, database, clock, realtime, pushes }: Service,
  proofs: DeviceProofs,
  rosters: Rosters,
  archives: Archives,
  transfers: Transfers,
  qrLogins: QrLogins,
): void {
  const path = '/crypto/transfers/:transferId';
  const find = (request: FastifyRequest, userId: string) =>
    transfers.find(userId, pathPart(request, 'transferId'));

  http.post('/crypto/transfers', async (request) => {
    const { userId, sessionId } = callerOf(request);
    const body = new Fields(request.body);
    const wanted: StoredRequest = {
      id: body.uuid('id'),
      nonce: body.text('nonce', { min: 1, max: 128 }),
      ephemeralPublicKey: body.text('ephemeralPublicKey', { min: 1, max: 256 }),
      expiresAt: body.text('expiresAt', { max: 40 }),
      deviceId: body.uuid('deviceId'),
      publicKey: readKey(body, 'publicKey'),
      ...(body.has('qrLoginRequestId') && { qrLoginRequestId: body.uuid('qrLoginRequestId') }),
    };
    // The text goes into the stored request as it was sent; the parsed time serves only the check
    // of the range below.
    const expiry = body.time('expiresAt');
    // Shows that the asker holds the private key for the public key that it wants trusted.
    if (!isSignedWith(wanted.publicKey, readSignature(body, 'selfSignature'), transferText(userId, wanted))) {
      throw badRequest('Invalid transfer signature');
    }
    return database.write(() => {
      // A repeat skips the checks for new requests, so a client that missed the answer can ask
      // again even after the expiry or after its device was added. The add() below still refuses a
      // repeat with other contents.
      const isKnown = database.get('SELECT 1 FROM transfers WHERE id = ?', wanted.id) !== undefined;
      if (!isKnown) {
        // At 12:00, an expiry after 12:00 and up to 12:10 inclusive is accepted.
        if (!(expiry > clock() && expiry <= clock() + LONGEST_REQUEST))
          throw badRequest('Invalid transfer TTL');
        // An unknown device id is free. A known one may ask only as an active device of the same
        // user with the same key, so a revoked id can't come back.
        const device = rosters.device(wanted.deviceId);
        const mayAsk =
          !device ||
          (device.userId === userId && device.status === 'active' && device.publicKey === wanted.publicKey);
        if (!mayAsk) throw conflict('Device id is taken');
        if (wanted.qrLoginRequestId) qrLogins.requireApprovedFor(userId, request, wanted.qrLoginRequestId);
      }
      // A repeated request doesn't notify anyone again.
      if (transfers.add(userId, wanted)) announceRequest(userId, sessionId);
      return transfers.present(transfers.find(userId, wanted.id));
    });
  });

  /** Each of the account's other sessions then shows that a new device asks for access. */
  const announceRequest = (userId: string, askingSessionId: string) =>
    database.afterCommit(() => {
      // Runs after the commit, so that a session that reacts at once already finds the request.
      pushes.deviceRequest(userId, askingSessionId);
      for (const connection of realtime.connections()) {
        if (connection.userId !== userId || connection.sessionId === askingSessionId) continue;
        // Carries no data; the sessions have to fetch the requests themselves.
        connection.emit('crypto:device-transfer', {});
      }
    });

  http.get('/crypto/transfers', async (request) => transfers.open(proofs.require(request).userId));
  // Needs only the session, so a device that can't give proofs yet can follow its own request.
  http.get(path, async (request) => transfers.present(find(request, callerOf(request).userId)));

  http.post(`${path}/decision`, async (request) => {
    const authorizer = proofs.require(request);
    const { userId } = authorizer;
    const body = new Fields(request.body);
    const decision = body.choice('decision', ['accepted', 'declined']);
    // Accepting repeats both 'accepted' and 'completed', since neither is 'declined'. A late retry
    // therefore gets the current state and no conflict.
    const isRepeat = ({ authorizerDeviceId, status }: TransferRow) =>
      authorizerDeviceId === authorizer.id &&
      (decision === 'declined') === (status === 'declined') &&
      status !== 'pending';
    const row = find(request, userId);
    if (isRepeat(row)) return transfers.present(row);
    if (row.version !== body.integer('version') || row.status !== 'pending')
      throw conflict('Transfer changed');

    const wanted = requestOf(row);
    const device = rosters.device(wanted.deviceId);
    // Only a device that the roster doesn't know needs a new entry. One that is already there just
    // gets the history.
    const isAdded = decision === 'accepted' && !device;
    if (decision === 'accepted' && device) {
      if (device.status !== 'active' || device.publicKey !== wanted.publicKey)
        throw conflict('Device is revoked');
      // The signature covers the decision and the version, so it can't be used for another state
      // of the transfer.
      const text = transferApprovalText(userId, authorizer.id, wanted, decision, row.version);
      if (!isSignedWith(authorizer.publicKey, readSignature(body, 'approvalSignature'), text)) {
        throw badRequest('Invalid approval signature');
      }
    }
    // The client names the version that its entry will create: with the roster at 4 it has to send
    // 5. Otherwise the roster has changed since the client looked.
    if (isAdded && body.integer('rosterVersion') !== rosters.version(userId) + 1)
      throw conflict('ROSTER_CHANGED');
    // Prepared before the write because it is awaited. The transfer may change meanwhile, which is
    // why it is read again below.
    const extension = isAdded
      ? await rosters.extend(userId, [
          {
            action: 'add',
            targetDeviceId: wanted.deviceId,
            publicKey: wanted.publicKey,
            signedByDeviceId: authorizer.id,
            signature: readSignature(body, 'signature'),
          },
        ])
      : undefined;
    return database.write(() => {
      // The same request may have arrived twice.
      const current = find(request, userId);
      if (isRepeat(current)) return transfers.present(current);
      // Uses the row from before the await on purpose: its old version makes any change in between
      // a conflict.
      transfers.decide(row, decision, authorizer);
      if (extension) rosters.append(extension);
      return transfers.present(transfers.find(userId, row.id));
    });
  });

  http.put(`${path}/envelope`, { bodyLimit: RECORD_BODY_LIMIT }, async (request) => {
    const device = proofs.require(request);
    const body = new Fields(request.body);
    const envelope = readBytes(body, 'ciphertext', RECORD_BODY_LIMIT);
    const digest = body.text('digest', { pattern: DIGEST });
    const known = find(request, device.userId);
    // A repeated upload succeeds without further checks, even once the transfer is completed.
    if (known.authorizerDeviceId === device.id && known.envelopeDigest === digest) return {};
    // The digest is taken over the decoded bytes, not over the base64 text.
    if (sha256(Buffer.from(envelope, 'base64')) !== digest) throw badRequest('The digest does not fit');
    const manifest = await readManifest(device.userId, 'transfer', envelope);
    database.write(() => {
      // Read again inside the write, since the transfer may have changed while the manifest was
      // being read.
      const row = transfers.requireAuthorizer(device, known.id);
      // Comes before the envelope is stored, because a stored envelope is what opens the download.
      archives.requireComplete(device.userId, 'transfer', row.id, manifest);
      transfers.setEnvelope(row, envelope, digest);
    });
    return {};
  });

  /**
   * The receiving device proves itself with the key of its request, since it may not be able to give other proofs yet.
   */
  const requireReceiver = (
    request: FastifyRequest,
    row: TransferRow,
    text: (nonce: string, timestamp: number) => string,
  ) => {
    const body = new Fields(request.body);
    const timestamp = body.integer('timestamp');
    const signed = text(body.text('nonce', { pattern: /^[0-9a-f]{32}$/ }), timestamp);
    // Allows a difference in both directions: at 12:00, timestamps from 11:45 to 12:15 pass.
    const isFresh = Math.abs(timestamp - clock()) <= CLOCK_TOLERANCE;
    const { deviceId, publicKey } = requestOf(row);
    if (!isFresh || !isSignedWith(publicKey, readSignature(body, 'signature'), signed)) {
      throw badRequest('Invalid download signature');
    }
    // A device that is revoked after its acceptance gets nothing more, though its signature still
    // fits.
    if (rosters.device(deviceId)?.status === 'revoked') throw forbidden('Device is not trusted');
  };

  http.post(`${path}/download`, async (request) => {
    const row = find(request, callerOf(request).userId);
    requireReceiver(request, row, (nonce, time) => transferDownloadText(row.userId, row.id, nonce, time));
    // Null before the upload and again after completion, so the receiver has to download before it
    // completes.
    if (row.envelope === null) throw notFound('The history is not ready');
    return { ciphertext: row.envelope };
  });

  http.post('/crypto/archives/:archiveId/chunks/:index/download', async (request) => {
    const { userId } = callerOf(request);
    const archive = archives.find(userId, pathPart(request, 'archiveId'), 'transfer');
    const index = Number(pathPart(request, 'index'));
    // The archive of a transfer has the transfer's own id, which leads back to the request and its
    // key.
    const row = transfers.find(userId, archive.id);
    requireReceiver(request, row, (nonce, time) =>
      transferChunkDownloadText(userId, archive.id, index, nonce, time),
    );
    return archives.getChunk(archive, index);
  });

  http.post(`${path}/complete`, async (request) => {
    const device = proofs.require(request);
    database.write(() => {
      const row = find(request, device.userId);
      // Only the receiving device may complete. Other devices of the account get the same answer
      // as for an unknown id.
      if (requestOf(row).deviceId !== device.id) throw notFound('Transfer not found');
      // A repeat succeeds without touching the archive again.
      if (row.status === 'completed') return;
      if (row.status !== 'accepted' || row.envelopeDigest === null) throw conflict('Transfer changed');
      transfers.complete(row);
      // Removed in the same write as the envelope, so neither outlasts the other.
      archives.removeTransfer(device.userId, row.id);
    });
    return {};
  });
}
