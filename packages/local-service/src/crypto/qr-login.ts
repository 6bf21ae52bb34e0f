/*
 * Lets a phone admit a computer, either to sign it in or to hand history to one that is signed in
 * already. The computer creates a row and polls it; the phone inspects it and decides, leaving a
 * ciphertext that the next poll hands over. A computer without an account then exchanges the
 * approval for a session, and either kind reports ready once its device can prove itself. The
 * qrLogins row carries the state between these calls: the class reads and changes it, while the
 * routes check who asks and whether the row's status allows the step.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify';
import { keepInCookie } from '../accounts/refresh-cookie';
import type { Database } from '../core/database';
import { Fields } from '../core/fields';
import { badRequest, conflict, HttpError, notFound } from '../core/http-error';
import { callerOf } from '../core/http-server';
import type { Caller, Sessions, TokenPair } from '../core/sessions';
import { type Clock, MINUTE, SECOND } from '../core/time';
import type { DeviceProofs } from './device-proofs';
import { sha256 } from './signatures';

const LIFETIME = 180 * SECOND;
/** The phone follows the history transfer after the code itself has expired. */
const STATUS_LIFETIME = 30 * MINUTE;
const MOST_OPEN_PER_ADDRESS = 60;
const LONGEST_ENVELOPE = 8192;
/**
 * Exactly the shape of 32 bytes in unpadded base64url: 256 bits at 6 per character need 43
 * characters. It must change together with issueBinding.
 */
const BINDING = /^[A-Za-z0-9_-]{43}$/;
const BINDING_COOKIE = 'nadri-qr-binding';

export const qrLoginSchema = [
  `CREATE TABLE qrLogins (
    id TEXT PRIMARY KEY, status TEXT NOT NULL, expiresAt INTEGER NOT NULL, publicKey TEXT NOT NULL,
    deviceLabel TEXT NOT NULL, address TEXT NOT NULL, bindingHash TEXT NOT NULL, targetUserId TEXT,
    decidedByUserId TEXT, decidedBySessionId TEXT, ciphertext TEXT, sessionId TEXT
  ) WITHOUT ROWID;
  CREATE INDEX qrLoginsByExpiry ON qrLogins (expiresAt)`,
];

interface QrLogin {
  id: string;
  /**
   * A decision turns pending into approved or declined. Signing in makes approved consumed, and
   * ready makes either of these completed; a history request skips consumed. Cancelling is
   * possible from every status but completed.
   */
  status: 'pending' | 'approved' | 'consumed' | 'completed' | 'declined' | 'cancelled';
  expiresAt: number;
  publicKey: string;
  deviceLabel: string;
  bindingHash: string;
  /** For a computer that is signed in and only lacks the history. */
  targetUserId: string | null;
  decidedByUserId: string | null;
  decidedBySessionId: string | null;
  ciphertext: string | null;
  sessionId: string | null;
}

/**
 * Requests of computers that a phone admits. The QR code only contains the id, so the id alone must never give access
 * to a session: everything the computer asks for also requires the secret of the page that created the request.
 */
export class QrLogins {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
    private readonly sessions: Sessions,
  ) {}

  create(request: FastifyRequest, binding: string, publicKey: string, targetUserId: string | null): QrLogin {
    return this.database.write(() => {
      const now = this.clock();
      // Rows are swept only here, 30 minutes after they expire. A code that lives 3 minutes
      // therefore leaves its status readable for at least 33 minutes after creation.
      this.database.run('DELETE FROM qrLogins WHERE expiresAt < ?', now - STATUS_LIFETIME);
      // Counts every unexpired row of the address, whatever its status, so declining or cancelling
      // frees no place. With 60 such rows the next request gets 429 until one expires.
      const open = this.database.get<{ count: number }>(
        'SELECT count(*) AS count FROM qrLogins WHERE expiresAt > ? AND address = ?',
        now,
        request.ip,
      );
      if ((open?.count ?? 0) >= MOST_OPEN_PER_ADDRESS) throw new HttpError(429, 'Too many requests');
      const id = randomUUID();
      this.database.run(
        `INSERT INTO qrLogins (id, status, expiresAt, publicKey, deviceLabel, address, bindingHash, targetUserId)
         VALUES (?, 'pending', ?, ?, ?, ?, ?, ?)`,
        id,
        now + LIFETIME,
        publicKey,
        describeComputer(request),
        request.ip,
        sha256(binding),
        targetUserId,
      );
      return this.find(id);
    });
  }

  find(id: string): QrLogin {
    const login = this.database.get<QrLogin>('SELECT * FROM qrLogins WHERE id = ?', id);
    if (!login) throw notFound('QR login not found');
    return login;
  }

  /** The request, for the page that created it. */
  forComputer(request: FastifyRequest, id: string): QrLogin {
    const login = this.find(id);
    // A wrong secret gets the same answer as an unknown id, so the reply doesn't tell whether the
    // id exists.
    if (login.bindingHash !== sha256(bindingOf(request) ?? '')) throw notFound('QR login not found');
    return login;
  }

  /** For the phone. A history request of another account is treated as missing. */
  forPhone({ userId }: Caller, id: string): QrLogin {
    const login = this.find(id);
    // A sign-in request that nobody has decided belongs to no account yet, so the last fallback
    // lets any caller see it. After the decision only the account that decided it passes; a
    // history request is bound to its account from the start.
    const accountId = login.targetUserId ?? login.decidedByUserId ?? userId;
    if (accountId !== userId) throw notFound('QR login not found');
    return login;
  }

  requireUnexpired(login: QrLogin): void {
    if (login.expiresAt <= this.clock()) throw notFound('QR login has expired');
  }

  requireApprovedFor(userId: string, request: FastifyRequest, id: string): QrLogin {
    const login = this.forComputer(request, id);
    // The later statuses count as approved too, so a computer that repeats its ready call after a
    // lost response succeeds again.
    const isApproved = ['approved', 'consumed', 'completed'].includes(login.status);
    if (!isApproved || login.decidedByUserId !== userId) throw conflict('QR login is not approved');
    return login;
  }

  decide(login: QrLogin, caller: Caller, accept: boolean, ciphertext: string): void {
    this.database.run(
      `UPDATE qrLogins SET status = ?, decidedByUserId = ?, decidedBySessionId = ?, ciphertext = ? WHERE id = ?`,
      accept ? 'approved' : 'declined',
      caller.userId,
      caller.sessionId,
      accept ? ciphertext : null,
      login.id,
    );
  }

  setStatus(login: QrLogin, status: QrLogin['status']): void {
    this.database.run('UPDATE qrLogins SET status = ? WHERE id = ?', status, login.id);
  }

  /** One session per request, even if its response is lost repeatedly. */
  openSession(login: QrLogin): TokenPair & { userId: string } {
    return this.database.write(() => {
      const userId = login.decidedByUserId ?? '';
      // A repeated call finds the stored session and gets new tokens for it instead of opening a
      // second one.
      if (login.sessionId) {
        return { ...this.sessions.reissue({ userId, sessionId: login.sessionId }), userId };
      }
      // Otherwise signing out everywhere would leave a way back in.
      if (!this.sessions.isOpen(login.decidedBySessionId ?? '')) throw conflict('QR login is not approved');
      const pair = this.sessions.open(userId);
      // The session's id is read back from the new access token. Storing it in the same
      // transaction is what lets a repeat, and a later cancel, find this session.
      const { sessionId } = this.sessions.verify(pair.accessToken);
      this.database.run(
        `UPDATE qrLogins SET status = 'consumed', sessionId = ? WHERE id = ?`,
        sessionId,
        login.id,
      );
      return { ...pair, userId };
    });
  }
}

export function registerQrLoginRoutes(
  http: FastifyInstance,
  database: Database,
  sessions: Sessions,
  proofs: DeviceProofs,
  logins: QrLogins,
): void {
  const path = '/crypto/qr-login';
  const open = { config: { public: true } };
  // Ids come from randomUUID in lower case and SQLite compares text case-sensitively, so an id
  // typed or scanned in capitals must be lowered first.
  const idOf = (request: FastifyRequest) => new Fields(request.body).text('id').toLowerCase();

  const create = (request: FastifyRequest, reply: FastifyReply, targetUserId: string | null) => {
    const publicKey = new Fields(request.body).text('publicKey', { min: 1, max: 256 });
    // A page that already has a secret keeps it, so its earlier requests stay reachable. A newly
    // issued one travels only in the cookie, not in the body.
    const binding = bindingOf(request) ?? issueBinding(reply);
    return present(logins.create(request, binding, publicKey, targetUserId));
  };
  http.post(`${path}/create`, open, async (request, reply) => create(request, reply, null));
  http.post(`${path}/create-history`, async (request, reply) =>
    create(request, reply, callerOf(request).userId),
  );

  // Past the expiry this answers 404 even for an approved request, so the computer must fetch the
  // ciphertext in time. While there is none, the key is left out.
  const poll = (login: QrLogin) => {
    logins.requireUnexpired(login);
    return { status: login.status, ...(login.ciphertext !== null && { ciphertext: login.ciphertext }) };
  };
  http.post(`${path}/poll`, open, async (request) => {
    const login = logins.forComputer(request, idOf(request));
    // The two kinds stay apart: this route needs no account, so a history request is reported as
    // missing here and can be polled only by its own account.
    if (login.targetUserId !== null) throw notFound('QR login not found');
    return poll(login);
  });
  http.post(`${path}/poll-history`, async (request) => {
    const login = logins.forComputer(request, idOf(request));
    if (login.targetUserId !== callerOf(request).userId) throw notFound('QR login not found');
    return poll(login);
  });

  http.post(`${path}/consume`, open, async (request, reply) => {
    const login = logins.forComputer(request, idOf(request));
    logins.requireUnexpired(login);
    // Consumed is accepted so that a retry within the lifetime gets its session again. A completed
    // request is refused.
    if (login.targetUserId !== null || !['approved', 'consumed'].includes(login.status)) {
      throw conflict('QR login is not approved');
    }
    const session = logins.openSession(login);
    // The desktop gets the token pair as it is. For other clients, whatever keepInCookie returns
    // overrides the same keys of the session.
    return isDesktop(request) ? session : { ...session, ...keepInCookie(reply, session) };
  });

  http.post(`${path}/cancel`, open, async (request) => {
    const login = logins.forComputer(request, idOf(request));
    if (login.status === 'completed') throw conflict('QR login is completed');
    // Both changes belong together: a computer that has already signed in through this request
    // loses that session when it cancels. Expiry is not checked, so cancelling works for as long
    // as the row exists.
    database.write(() => {
      logins.setStatus(login, 'cancelled');
      if (login.sessionId) sessions.end(login.sessionId);
    });
    return {};
  });

  http.post(`${path}/inspect`, async (request) => {
    const caller = callerOf(request);
    const login = logins.forPhone(caller, idOf(request));
    // Declining also records the session but stores no ciphertext, so only an acceptance from this
    // very session yields true.
    const isConfirmed = login.decidedBySessionId === caller.sessionId && login.ciphertext !== null;
    return { ...present(login), confirmedByThisSession: isConfirmed };
  });

  http.post(`${path}/decision`, async (request) => {
    const caller = callerOf(request);
    const body = new Fields(request.body);
    const accept = body.boolean('accept');
    const ciphertext = body.text('ciphertext', { max: LONGEST_ENVELOPE });
    // Only a trusted device can admit a computer; any device can refuse it.
    if (accept) proofs.require(request);
    if (accept && !ciphertext) throw badRequest('ciphertext is required');
    database.write(() => {
      // Read inside the transaction, so the checks below and the write see the same status and two
      // phones can't both decide.
      const login = logins.forPhone(caller, idOf(request));
      // A phone whose response was lost may send the same decision again, even after expiry or
      // after the computer has signed in. Accepting with a different ciphertext is not a repeat
      // and ends in an error.
      const isRepeat =
        login.decidedBySessionId === caller.sessionId &&
        (accept ? login.ciphertext === ciphertext : login.status === 'declined');
      if (isRepeat) return;
      logins.requireUnexpired(login);
      if (login.status !== 'pending') throw conflict('QR login is decided already');
      logins.decide(login, caller, accept, ciphertext);
    });
    return {};
  });

  http.post(`${path}/status`, async (request) => {
    const caller = callerOf(request);
    const login = logins.find(idOf(request));
    // An undecided request has no deciding account and so counts as missing. Expiry is
    // deliberately not required, since the phone asks here after the code has run out.
    if (login.decidedByUserId !== caller.userId) throw notFound('QR login not found');
    return { status: login.status };
  });

  http.post(`${path}/ready`, async (request) => {
    const { userId } = proofs.require(request);
    // Needs three things to agree: the device proof, the page's secret and an approval by the same
    // account. Afterwards the request can be neither consumed nor cancelled.
    logins.setStatus(logins.requireApprovedFor(userId, request, idOf(request)), 'completed');
    return {};
  });
}

/**
 * Picks the fields that may leave the server; the secret's hash and the ids of the deciding
 * session stay behind.
 */
function present({ id, status, expiresAt, publicKey, deviceLabel, targetUserId }: QrLogin) {
  return {
    id,
    status,
    // Both screens compute their code from exactly this text.
    expiresAt: new Date(expiresAt).toISOString(),
    publicKey,
    deviceLabel,
    ...(targetUserId !== null && { targetUserId }),
  };
}

/** The secret of the page: the desktop sends a header, a browser the cookie that it got with its request. */
function bindingOf(request: FastifyRequest): string | undefined {
  const header = request.headers['x-nadri-qr-binding'];
  const cookie = new RegExp(`(?:^|; *)${BINDING_COOKIE}=([^;]+)`).exec(request.headers.cookie ?? '')?.[1];
  // The header wins whenever it is present: if it is malformed the result is undefined, even
  // beside a valid cookie.
  const binding = typeof header === 'string' ? header : cookie;
  return binding && BINDING.test(binding) ? binding : undefined;
}

function issueBinding(reply: FastifyReply): string {
  const binding = randomBytes(32).toString('base64url');
  reply.header('Set-Cookie', `${BINDING_COOKIE}=${binding}; Path=/crypto; HttpOnly; SameSite=Strict`);
  return binding;
}

/**
 * The first match wins, so order matters: Android browsers also mention Linux, and iPhones say
 * "like Mac OS X".
 */
const SYSTEMS: [pattern: RegExp, name: string][] = [
  [/Windows/, 'Windows'],
  [/iPhone|iPad/, 'iPhone / iPad'],
  [/Android/, 'Android'],
  [/Mac OS/, 'Mac'],
  [/Linux/, 'Linux'],
];

const isDesktop = ({ headers }: FastifyRequest) => headers['x-nadri-platform'] === 'desktop';

function describeComputer(request: FastifyRequest): string {
  const { headers } = request;
  const kind = isDesktop(request) ? 'Nadri Desktop' : 'Nadri Web';
  const system = SYSTEMS.find(([pattern]) => pattern.test(headers['user-agent'] ?? ''))?.[1];
  return system ? `${kind} · ${system}` : kind;
}
