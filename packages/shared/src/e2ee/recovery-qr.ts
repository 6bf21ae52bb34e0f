/*
 * Reads QR invitations, ties a new device's request to one of them, and checks that an offer comes
 * from the device named in it. The tie is an HMAC, keyed with the invitation's secret, over a text
 * that names both sides; maker and verifier must build identical text, so times are brought to one
 * form first. `verifyQrRequest` parses the invitation again itself, while the nonce and authorizer
 * functions take it as given and expect a parsed one. Nothing is stored between calls.
 */
import { type Bytes, b64, unb64, utf8 } from './encoding';
import { isDigest, isUuid, isVersion } from './identifiers';
import { type DeviceRoster, type KnownRoster, verifyRoster } from './roster-trust';

/** Content of the QR code with which a trusted device admits a new one. Its secret is never sent to the service. */
export interface QrInvitation {
  format: 'nadri-device-qr-v1';
  id: string;
  userId: string;
  secret: string;
  authorizerDeviceId: string;
  authorizerPublicKey: string;
  /**
   * The roster state named by the code. `verifyQrAuthorizer` holds the current roster against it.
   */
  checkpoint: KnownRoster;
  expiresAt: string;
}

export interface QrRequest {
  id: string;
  /** The new device. */
  deviceId: string;
  publicKey: string;
  ephemeralPublicKey: string;
  expiresAt: string;
  /** Proves that the new device has seen the code. */
  nonce?: string | null;
}

const FORMAT = 'nadri-device-qr-v1';
/**
 * Applied before the text is parsed: 2048 characters are read, 2049 are refused.
 */
const MAX_TEXT_CHARS = 2048;
const LIFETIME_MS = 600_000;
/** The computers' clocks differ. */
const CLOCK_TOLERANCE_MS = 300_000;
const KEY_BYTES = 32;
const HMAC = { name: 'HMAC', hash: 'SHA-256' };

/**
 * Invalid base64 makes `unb64` throw, so callers need a `catch`. The type test keeps out values
 * such as an array holding a valid string.
 */
const decodesToKey = (text: unknown): text is string =>
  typeof text === 'string' && unb64(text).length === KEY_BYTES;

/** NaN if it isn't a time. */
const timeOf = (text: unknown) => (typeof text === 'string' ? Date.parse(text) : Number.NaN);

/** Accepts the scanned text or a parsed invitation, and keeps only the known fields. */
export function parseRecoveryInvitation(value: unknown, userId: string, now = Date.now()): QrInvitation {
  // Stays undefined for text that is too long, for a failed check and after an exception, so every
  // refusal ends in the same error.
  let invitation: QrInvitation | undefined;
  try {
    if (typeof value !== 'string') invitation = readInvitation(value as QrInvitation, userId, now);
    else if (value.length <= MAX_TEXT_CHARS) invitation = readInvitation(JSON.parse(value), userId, now);
  } catch {
    // Neither JSON nor base64, which is refused like any other invalid code.
  }
  if (!invitation) throw new Error('SECURITY_QR_INVITATION');
  return invitation;
}

function readInvitation(value: QrInvitation, userId: string, now: number): QrInvitation | undefined {
  const { format, id, secret, authorizerDeviceId, authorizerPublicKey } = value;
  // A null value or a missing checkpoint throws while being destructured; the caller's `catch`
  // turns that into a refusal.
  const { version, eventHash, identityFingerprint } = value.checkpoint;
  const expiry = timeOf(value.expiresAt);
  // Encoding the secret again admits only its canonical base64 spelling. An unreadable time is NaN
  // and fails both comparisons. An expiry up to 900,000 ms ahead passes, because a slow clock sees
  // a fresh code as lasting longer than ten minutes; a fast clock gets no allowance.
  const valid =
    format === FORMAT &&
    isUuid(id) &&
    value.userId === userId &&
    decodesToKey(secret) &&
    b64(unb64(secret)) === secret &&
    isUuid(authorizerDeviceId) &&
    decodesToKey(authorizerPublicKey) &&
    isVersion(version) &&
    isDigest(eventHash) &&
    isDigest(identityFingerprint) &&
    expiry > now &&
    expiry <= now + LIFETIME_MS + CLOCK_TOLERANCE_MS;
  if (!valid) return undefined;
  // Copied member by member, so that unknown ones are dropped, with the expiry rewritten as UTC
  // with milliseconds for `qrRequestText`.
  return {
    format,
    id,
    userId,
    secret,
    authorizerDeviceId,
    authorizerPublicKey,
    checkpoint: { version, eventHash, identityFingerprint },
    expiresAt: new Date(expiry).toISOString(),
  };
}

/**
 * The invitation's expiry is used as it stands, so pass a parsed invitation. The request's expiry
 * is normalised here, and an unreadable one throws a RangeError.
 */
export function qrRequestText(invitation: QrInvitation, request: QrRequest): string {
  const { checkpoint } = invitation;
  return [
    'nadri-device-qr-request-v1',
    invitation.id,
    invitation.userId,
    invitation.authorizerDeviceId,
    invitation.authorizerPublicKey,
    checkpoint.identityFingerprint,
    checkpoint.version,
    checkpoint.eventHash,
    invitation.expiresAt,
    request.id,
    request.deviceId,
    request.publicKey,
    request.ephemeralPublicKey,
    new Date(request.expiresAt).toISOString(),
  ].join('\n');
}

const secretKey = (invitation: QrInvitation, use: 'sign' | 'verify') =>
  crypto.subtle.importKey('raw', unb64(invitation.secret), HMAC, false, [use]);

export async function qrRequestNonce(invitation: QrInvitation, request: QrRequest): Promise<string> {
  const text = utf8(qrRequestText(invitation, request));
  return b64(new Uint8Array(await crypto.subtle.sign(HMAC, await secretKey(invitation, 'sign'), text)));
}

export async function verifyQrRequest(
  invitation: QrInvitation,
  request: QrRequest,
  userId: string,
  now = Date.now(),
): Promise<void> {
  const read = parseRecoveryInvitation(invitation, userId, now);
  const expiry = timeOf(request?.expiresAt);
  // A request may not outlive its invitation, though it may end at the same instant. With a
  // missing request the expiry is NaN and this is false.
  const inTime = expiry > now && expiry <= Date.parse(read.expiresAt);
  const nonce = nonceBytes(request?.nonce);
  // The order matters: a false `inTime` stops evaluation before `request` is read and before
  // `qrRequestText` could throw on a bad time.
  const valid =
    inTime &&
    isUuid(request.id) &&
    isUuid(request.deviceId) &&
    nonce &&
    (await crypto.subtle.verify(
      HMAC,
      await secretKey(read, 'verify'),
      nonce,
      utf8(qrRequestText(read, request)),
    ));
  if (!valid) throw new Error('SECURITY_QR_REQUEST');
}

/**
 * Missing and undecodable nonces both give undefined, so that the caller reports them as an
 * invalid request, not as a decoding error.
 */
function nonceBytes(nonce: unknown): Bytes | undefined {
  if (typeof nonce !== 'string') return undefined;
  try {
    return unb64(nonce);
  } catch {
    return undefined;
  }
}

/** The offering device must be the one that showed the code, and must still be trusted. */
export async function verifyQrAuthorizer(
  invitation: QrInvitation,
  roster: DeviceRoster,
  authorizerId: string,
): Promise<void> {
  const { userId, authorizerDeviceId, authorizerPublicKey, checkpoint } = invitation;
  if (roster.userId !== userId || authorizerId !== authorizerDeviceId) {
    throw new Error('SECURITY_QR_AUTHORIZER');
  }
  // Throws its own roster errors, such as SECURITY_ROSTER_FORK. The device list is read only after
  // this has passed.
  await verifyRoster(roster, checkpoint);
  const authorizer = roster.devices.find((device) => device.id === authorizerId);
  // A device that has changed its key since it showed the code is refused even while active, as is
  // one that isn't listed.
  if (authorizer?.status !== 'active' || authorizer.credentialPublicKey !== authorizerPublicKey) {
    throw new Error('SECURITY_QR_AUTHORIZER');
  }
}
