/*
 * Registers the HTTP routes for opening, renewing and ending sessions, and for verifying an
 * address or resetting a password. Handlers check their input first, then do the slow password
 * work, and only then change the database, because other requests can run during each await.
 * Whatever was read before an await is therefore read again after it. Routes that issue tokens
 * answer through signIn, which decides whether the refresh token goes into the body or a cookie.
 */
import type { FastifyReply, FastifyRequest } from 'fastify';
import { isAllowedOrigin } from '../core/cors';
import { Fields } from '../core/fields';
import { badRequest, forbidden, HttpError, unauthorized } from '../core/http-error';
import { callerOf } from '../core/http-server';
import type { TokenPair } from '../core/sessions';
import type { Service } from '../service';
import type { AccountStore } from './account-store';
import { Attempts } from './attempts';
import { REQUIRED_CODES } from './legal';
import { hashPassword, verifyPassword } from './passwords';
import { LONGEST_NAME, ownRecord } from './people';
import { forgetCookie, keepInCookie, REFRESH_COOKIE } from './refresh-cookie';

const SHORTEST_PASSWORD = 8;
const LONGEST_PASSWORD = 1000;
const LONGEST_EMAIL = 254;
/**
 * One text for an unknown address and a wrong password, so the answer doesn't tell which addresses
 * have accounts.
 */
const WRONG_CREDENTIALS = 'Неверная почта или пароль.';

export function registerAuthRoutes(service: Service, accounts: AccountStore): void {
  const { http, sessions, people, database, settings } = service;
  // The counts live in memory, so they start at zero with each start of the service.
  const attempts = new Attempts(service.clock);

  const requireAccount = async (email: string, password: string): Promise<string> => {
    const account = accounts.findCredentials(email);
    // Runs for an unknown address too, with no hash, so that both cases take the same path.
    const isRight = await verifyPassword(password, account?.passwordHash, settings.passwordCost);
    // The check takes a while. A password that was reset meanwhile must not open a session any more.
    const isCurrent = accounts.findCredentials(email)?.passwordHash === account?.passwordHash;
    if (!account || !isRight || !isCurrent) throw badRequest(WRONG_CREDENTIALS);
    return account.id;
  };

  http.post('/auth/register', { config: { public: true } }, async (request, reply) => {
    const body = new Fields(request.body);
    const email = body.text('email');
    const password = readPassword(body, 'password');
    const name = body.text('name').trim();
    const legalCodes = body.textList('legalDocumentCodes', 20);
    const requestId = headerOf(request, 'x-request-id');
    // Asks for exactly one @ with something on both sides and no spaces: "a@b" passes, "a@b@c" and
    // "a b@c" don't.
    if (!/^[^\s@]+@[^\s@]+$/.test(email.trim())) throw badRequest('Укажите почту полностью.');
    if (email.length > LONGEST_EMAIL) throw badRequest('Укажите почту не длиннее 254 символов.');
    if (!name) throw badRequest('Укажите имя.');
    if (name.length > LONGEST_NAME) throw badRequest('Укажите имя не длиннее 100 символов.');
    // Further codes may be present. The whole list goes to the store.
    if (!REQUIRED_CODES.every((code) => legalCodes.includes(code))) {
      throw badRequest('Чтобы создать аккаунт, примите обязательные документы.');
    }

    // Hashing takes a while, and the same request may be repeated meanwhile.
    const passwordHash = await hashPassword(password, settings.passwordCost);
    // The first response may have been lost: the same request then opens the same account.
    const known = accounts.findCredentials(email);
    // A request without an id never matches. It goes on to create, which answers an existing
    // address with a conflict.
    if (known && requestId && known.registrationRequestId === requestId) {
      // The request id only shows that this is a repeat. The password still has to be right.
      const pair = sessions.open(await requireAccount(email, password));
      return { ...signIn(request, reply, pair), verificationEmailSent: true };
    }
    // Account, mailed token and session belong to one write. The hash had to be ready before, as
    // this callback is synchronous. An undeliverable mail doesn't throw, it only sets
    // verificationEmailSent to false.
    const answer = database.write(() => {
      const userId = accounts.create({ email, passwordHash, name, legalCodes, requestId });
      const verificationEmailSent = accounts.mailToken(userId, email, 'verify-email');
      return { pair: sessions.open(userId), verificationEmailSent };
    });
    return {
      ...signIn(request, reply, answer.pair),
      verificationEmailSent: answer.verificationEmailSent,
    };
  });

  http.post('/auth/login', { config: { public: true } }, async (request, reply) => {
    const body = new Fields(request.body);
    const email = body.text('email');
    const password = body.text('password');
    // The prefixes keep accounts and addresses apart in the one map of attempts. The address is
    // normalised as in the store, so other capitals don't give fresh attempts.
    const keys = [`account:${email.trim().toLowerCase()}`, `address:${request.ip}`] as const;
    // Has to come before the await: parallel logins are then counted before any password has been
    // checked. If the check below throws, the attempt stays counted as a failure.
    attempts.begin(...keys);
    const userId = await requireAccount(email, password);
    // Clears the account's failures but takes only one entry off the address, which others may
    // share.
    attempts.succeed(...keys);
    return signIn(request, reply, sessions.open(userId));
  });

  http.post('/auth/refresh', { config: { public: true } }, async (request, reply) => {
    const given = new Fields(request.body).optionalText('refreshToken');
    // A token in the body goes before the cookie, and the origin matters only for the cookie.
    const refreshToken = given || cookieToken(request, settings.allowedOrigins);
    if (!refreshToken) throw unauthorized();
    // The request id lets a client repeat a refresh whose answer was lost. With another id, a
    // token replaced a while ago ends the session.
    const pair = sessions.refresh(refreshToken, headerOf(request, 'x-refresh-request-id'));
    return signIn(request, reply, pair);
  });

  http.get('/auth/me', async (request) => ownRecord(people.require(callerOf(request).userId)));

  const endSession = async (request: FastifyRequest, reply: FastifyReply) => {
    const { userId, sessionId } = callerOf(request);
    const named = new Fields(request.body).optionalText('userId');
    // The user id in the body is only compared. The session to end comes from the caller's own
    // access token.
    if (named && named !== userId) throw forbidden('Only your own session can be ended');
    sessions.end(sessionId);
    forgetCookie(reply);
    return {};
  };
  http.post('/auth/logout-session', endSession);
  http.post('/auth/logout', endSession);
  http.post('/auth/logout-all', async (request, reply) => {
    sessions.endAllOf(callerOf(request).userId);
    forgetCookie(reply);
    return {};
  });

  http.post('/auth/verify-email/resend', async (request) => {
    const user = people.require(callerOf(request).userId);
    // Checked before the time limit, so a verified user gets a plain answer instead of 429.
    if (user.emailVerifiedAt !== null) return { sent: false };
    if (accounts.wasMailedRecently(user.id, 'verify-email')) throw new HttpError(429, 'Too many requests');
    return { sent: accounts.mailToken(user.id, user.email, 'verify-email') };
  });

  http.post('/auth/verify-email', { config: { public: true } }, async (request) => {
    const token = new Fields(request.body).text('token');
    // Using the token and marking the address share one write, so that one doesn't happen without
    // the other.
    database.write(() => accounts.markEmailVerified(accounts.useToken(token, 'verify-email')));
    return {};
  });

  http.post('/auth/request-password-reset', { config: { public: true } }, async (request) => {
    const email = new Fields(request.body).text('email');
    const account = accounts.findCredentials(email);
    // The answer is the same for an unknown address, a recent mail and a new one, so it doesn't
    // reveal who has an account.
    if (account && !accounts.wasMailedRecently(account.id, 'reset-password')) {
      // Goes to the stored address, not to the spelling in the request.
      accounts.mailToken(account.id, people.require(account.id).email, 'reset-password');
    }
    return {};
  });

  http.post('/auth/reset-password', { config: { public: true } }, async (request) => {
    const body = new Fields(request.body);
    const token = body.text('token');
    // A password of the wrong length is refused here, before the token is used, so the user can
    // try again with the same mail.
    const passwordHash = await hashPassword(readPassword(body, 'newPassword'), settings.passwordCost);
    // useToken comes first: if it throws, neither password nor sessions are touched. Sessions
    // opened with the old password end together with it.
    database.write(() => {
      const userId = accounts.useToken(token, 'reset-password');
      accounts.setPassword(userId, passwordHash);
      sessions.endAllOf(userId);
    });
    return {};
  });
}

/**
 * Both limits are inclusive: 8 and 1000 characters pass, 7 and 1001 don't.
 */
function readPassword(body: Fields, name: string): string {
  const password = body.text(name);
  if (password.length < SHORTEST_PASSWORD) throw badRequest('Пароль должен быть не короче 8 символов.');
  if (password.length > LONGEST_PASSWORD) throw badRequest('Пароль должен быть не длиннее 1000 символов.');
  return password;
}

/** Browsers keep the refresh token in a cookie that scripts can't read; other clients get it in the response. */
function signIn(request: FastifyRequest, reply: FastifyReply, pair: TokenPair): TokenPair {
  if (headerOf(request, 'x-nadri-platform') !== 'web') return pair;
  return keepInCookie(reply, pair);
}

/** Browsers send the cookie with requests from any page, so the page's origin must be allowed. */
function cookieToken(request: FastifyRequest, allowedOrigins: readonly string[]): string | undefined {
  const { origin, cookie = '' } = request.headers;
  // Pages without an origin of their own send the text "null", which is refused before the list is
  // consulted.
  if (!origin || origin === 'null' || !isAllowedOrigin(origin, allowedOrigins)) return undefined;
  const prefix = `${REFRESH_COOKIE}=`;
  // Cutting off the prefix, rather than splitting at "=", keeps any "=" inside the value.
  return cookie
    .split(/; */)
    .find((part) => part.startsWith(prefix))
    ?.slice(prefix.length);
}

/**
 * A value of 129 characters counts as missing, so an overlong request id simply loses its effect.
 */
function headerOf(request: FastifyRequest, name: string): string | undefined {
  const value = request.headers[name];
  return typeof value === 'string' && value.length <= 128 ? value : undefined;
}
