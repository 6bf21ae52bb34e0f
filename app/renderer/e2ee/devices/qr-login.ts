import { API_ORIGIN } from '@nadri/shared/configuration';
import {
  b64,
  b64url,
  encodeJson,
  hex,
  randomBytes,
  sha,
  unb64,
  unhex,
  utf8,
} from '@nadri/shared/e2ee/encoding';
import { matches } from '@nadri/shared/e2ee/identifiers';
import { parseRecoveryInvitation, type QrInvitation } from '@nadri/shared/e2ee/recovery-qr';
import { pageServices } from '../transport-services';

/** A computer's request to be let into an account, as the service keeps it. */
export interface QrLoginRequest {
  id: string;
  status: 'pending' | 'approved' | 'consumed' | 'completed' | 'declined' | 'cancelled';
  /** Both screens compute their code from this very text. */
  expiresAt: string;
  /** The computer's, for this request alone. */
  publicKey: string;
  deviceLabel: string;
  /** The account of a computer that is signed in and only lacks the history. */
  targetUserId?: string;
  confirmedByThisSession?: boolean;
  ciphertext?: string;
}

type EnvelopeTerms = Pick<QrLoginRequest, 'id' | 'publicKey' | 'expiresAt'>;

/** The phone's response, readable by the computer alone. */
interface LoginEnvelope {
  publicKey: string;
  iv: string;
  ciphertext: string;
}

export type QrLoginAction = 'create' | 'create-history' | 'poll' | 'poll-history' | 'consume' | 'cancel';

/** The service has put another key in the place of the computer's. */
export const LOGIN_KEY_CHANGED = 'SECURITY_LOGIN_KEY_CHANGED';
export const HISTORY_DECLINED = 'QR_HISTORY_DECLINED';

const FORMAT = 'nadri-login-v1';
const RANDOM_UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;
const MAX_QR_CHARS = 200;
const MAX_ENVELOPE_CHARS = 8192;
const CODE_BYTES = 4;
const IV_BYTES = 12;
const KEY_BITS = 256;
const TAG_BITS = 128;
const CURVE = { name: 'ECDH', namedCurve: 'P-256' };
const BINDING_BYTES = 32;
const REQUEST_TIMEOUT_MS = 15_000;

// The code on the computer's screen

export function loginQrText(id: string, keyDigest?: string): string {
  if (!matches(RANDOM_UUID, id)) throw new Error('INVALID_LOGIN_QR');
  const text = JSON.stringify({ format: FORMAT, id });
  // An older phone refuses a third member, but reads only the last of two that have the same name.
  return keyDigest ? `{"id":"${keyDigest}",${text.slice(1)}` : text;
}

/** Names the computer's key to the phone where the service can't change it. */
export const loginKeyDigest = async (publicKey: string): Promise<string> =>
  b64url(unhex(await sha(publicKey)));

/** The code of an older computer names no key: there the user's comparison has to do. */
export async function assertScannedKey(qrText: string, publicKey: string): Promise<void> {
  const keyDigest = /^\{"id":"([\w-]{43})",/.exec(qrText)?.[1];
  if (keyDigest && keyDigest !== (await loginKeyDigest(publicKey))) throw new Error(LOGIN_KEY_CHANGED);
}

export function parseLoginQr(text: string): string {
  const value = text.length <= MAX_QR_CHARS ? JSON.parse(text) : undefined;
  const isLogin =
    value?.format === FORMAT && matches(RANDOM_UUID, value.id) && Object.keys(value).length === 2;
  if (!isLogin) throw new Error('INVALID_LOGIN_QR');
  return value.id;
}

// The phone's response

export const loginEnvelopeText = ({ id, publicKey, expiresAt }: EnvelopeTerms): string =>
  ['nadri-login-envelope-v1', id, publicKey, expiresAt].join('\n');

/** What the user compares on both screens. */
export async function loginEnvelopeCode(request: EnvelopeTerms): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', utf8(loginEnvelopeText(request)));
  return hex(new Uint8Array(digest, 0, CODE_BYTES)).replace(/^.{4}/, '$& ');
}

export const generateLoginKeyPair = (): Promise<CryptoKeyPair> =>
  crypto.subtle.generateKey(CURVE, false, ['deriveBits']);

export const exportLoginPublicKey = async ({ publicKey }: CryptoKeyPair): Promise<string> =>
  b64(new Uint8Array(await crypto.subtle.exportKey('raw', publicKey)));

export async function deriveLoginEnvelopeKey(
  privateKey: CryptoKey,
  peerPublicKey: string,
  request: EnvelopeTerms,
): Promise<CryptoKey> {
  const peer = await crypto.subtle.importKey('raw', unb64(peerPublicKey), CURVE, false, []);
  const secret = new Uint8Array(
    await crypto.subtle.deriveBits({ name: 'ECDH', public: peer }, privateKey, KEY_BITS),
  );
  try {
    const material = await crypto.subtle.importKey('raw', secret, 'HKDF', false, ['deriveKey']);
    const terms = { salt: utf8(request.id), info: utf8(loginEnvelopeText(request)) };
    return await crypto.subtle.deriveKey(
      { name: 'HKDF', hash: 'SHA-256', ...terms },
      material,
      { name: 'AES-GCM', length: KEY_BITS },
      false,
      ['encrypt', 'decrypt'],
    );
  } finally {
    secret.fill(0);
  }
}

const cipherTerms = (request: EnvelopeTerms, iv: Uint8Array<ArrayBuffer>) => ({
  name: 'AES-GCM',
  iv,
  additionalData: utf8(loginEnvelopeText(request)),
  tagLength: TAG_BITS,
});

/** On the phone. */
export async function sealLoginEnvelope(request: EnvelopeTerms, payload: unknown): Promise<string> {
  const pair = await generateLoginKeyPair();
  const iv = randomBytes(IV_BYTES);
  const key = await deriveLoginEnvelopeKey(pair.privateKey, request.publicKey, request);
  const plaintext = utf8(JSON.stringify(payload));
  const ciphertext = await crypto.subtle.encrypt(cipherTerms(request, iv), key, plaintext);
  const envelope: LoginEnvelope = {
    publicKey: await exportLoginPublicKey(pair),
    iv: b64(iv),
    ciphertext: b64(new Uint8Array(ciphertext)),
  };
  return encodeJson(envelope);
}

/** On the computer. */
export async function openLoginEnvelope(
  request: EnvelopeTerms,
  pair: CryptoKeyPair,
  envelope: string,
  now = Date.now(),
): Promise<QrInvitation> {
  const isForUs =
    (await exportLoginPublicKey(pair)) === request.publicKey &&
    envelope.length <= MAX_ENVELOPE_CHARS &&
    Date.parse(request.expiresAt) > now;
  if (!isForUs) throw new Error('INVALID_LOGIN_ENVELOPE');
  const decoder = new TextDecoder();
  const { publicKey, iv, ciphertext } = JSON.parse(decoder.decode(unb64(envelope))) as LoginEnvelope;
  const key = await deriveLoginEnvelopeKey(pair.privateKey, publicKey, request);
  const plaintext = await crypto.subtle.decrypt(cipherTerms(request, unb64(iv)), key, unb64(ciphertext));
  const invitation = JSON.parse(decoder.decode(plaintext));
  return parseRecoveryInvitation(invitation, invitation?.userId, now);
}

// The computer's requests

const bindings = new WeakMap<object, string>();

/**
 * Ties everything that the computer asks for to the page that began: the code on its screen can be seen by others.
 * Browsers have a cookie for that.
 */
export function qrBindingHeaders(page: object = pageServices.scope): Record<string, string> {
  if (!('desktopApi' in page)) return {};
  let binding = bindings.get(page);
  if (!binding) {
    binding = b64url(randomBytes(BINDING_BYTES));
    bindings.set(page, binding);
  }
  return { 'X-Nadri-Platform': 'desktop', 'X-Nadri-QR-Binding': binding };
}

export async function postQrLogin<Answer>(
  action: QrLoginAction,
  body: object,
  token?: string | null,
  services: Pick<typeof pageServices, 'fetch' | 'scope'> = pageServices,
): Promise<Answer> {
  const response = await services.fetch(`${API_ORIGIN}/crypto/qr-login/${action}`, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      ...qrBindingHeaders(services.scope),
      ...(token && { Authorization: `Bearer ${token}` }),
    },
    credentials: 'include',
    cache: 'no-store',
    // It is sent when the page goes away.
    keepalive: action === 'cancel',
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  });
  if (!response.ok) {
    const { status } = response;
    throw Object.assign(new Error(status === 404 ? 'QR_EXPIRED' : 'QR_LOGIN_UNAVAILABLE'), { status });
  }
  return (await response.json()) as Answer;
}
