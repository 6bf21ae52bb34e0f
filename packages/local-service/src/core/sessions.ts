import { createHash, createHmac, randomBytes, randomUUID, timingSafeEqual } from 'node:crypto';
import { isPlainRecord } from '@nadri/shared/values';
import type { Database } from './database';
import { unauthorized } from './http-error';
import { type Clock, MINUTE, SECOND } from './time';

/** The user and session behind a request or a socket. */
export interface Caller {
  readonly userId: string;
  readonly sessionId: string;
}

export interface TokenPair {
  accessToken: string;
  refreshToken: string;
}

/**
 * How long a replaced refresh token still works for the client run that replaced it, because the response may have been
 * lost.
 */
const REPEATED_REFRESH = 2 * MINUTE;
/** The same for other requests: tabs of one browser share a cookie and refresh at the same moment. */
const CONCURRENT_REFRESH = 30 * SECOND;

export const sessionsSchema = [
  `CREATE TABLE sessions (
    id TEXT PRIMARY KEY, userId TEXT NOT NULL, createdAt INTEGER NOT NULL, endedAt INTEGER
  ) WITHOUT ROWID;
  CREATE INDEX sessionsOfUser ON sessions (userId);
  CREATE TABLE refreshTokens (
    hash TEXT PRIMARY KEY, sessionId TEXT NOT NULL REFERENCES sessions (id), createdAt INTEGER NOT NULL,
    replacedAt INTEGER, replacedBy TEXT
  ) WITHOUT ROWID;
  CREATE INDEX refreshTokensOfSession ON refreshTokens (sessionId)`,
];

export class Sessions {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
    private readonly signingKey: Buffer,
    private readonly accessTokenSeconds: number,
    /** Called after the end of a session is committed. */
    private readonly onEnded: (sessionId: string) => void,
  ) {}

  open(userId: string): TokenPair {
    return this.database.write(() => {
      const sessionId = randomUUID();
      this.database.run(
        'INSERT INTO sessions (id, userId, createdAt) VALUES (?, ?, ?)',
        sessionId,
        userId,
        this.clock(),
      );
      return this.#issue({ userId, sessionId });
    });
  }

  /** Returns new tokens for an open session, for a client that did not receive the first ones. */
  reissue(caller: Caller): TokenPair {
    if (!this.isOpen(caller.sessionId)) throw unauthorized();
    return this.database.write(() => this.#issue(caller));
  }

  /** Rotates the refresh token. Fails only when the session has really ended, because clients sign out on any 4xx. */
  refresh(refreshToken: string, requestId: string | undefined): TokenPair {
    const pair = this.database.write(() => {
      const hash = hashToken(refreshToken);
      const token = this.database.get<{
        sessionId: string;
        userId: string;
        endedAt: number | null;
        replacedAt: number | null;
        replacedBy: string | null;
      }>(
        `SELECT sessionId, userId, endedAt, replacedAt, replacedBy
         FROM refreshTokens JOIN sessions ON sessions.id = sessionId WHERE hash = ?`,
        hash,
      );
      if (!token || token.endedAt !== null) return null;

      if (token.replacedAt === null) {
        this.database.run(
          'UPDATE refreshTokens SET replacedAt = ?, replacedBy = ? WHERE hash = ?',
          this.clock(),
          requestId ?? null,
          hash,
        );
      } else {
        const age = this.clock() - token.replacedAt;
        const isRepeat = requestId !== undefined && requestId === token.replacedBy && age < REPEATED_REFRESH;
        if (!isRepeat && age >= CONCURRENT_REFRESH) {
          this.end(token.sessionId);
          return null;
        }
      }
      return this.#issue(token);
    });
    if (!pair) throw unauthorized();
    return pair;
  }

  /** Returns the caller of a valid access token whose session is still open. */
  verify(accessToken: string | undefined): Caller {
    const claims = accessToken ? this.#readToken(accessToken) : null;
    if (!claims || claims.exp * SECOND <= this.clock() || !this.isOpen(claims.sessionId))
      throw unauthorized();
    return { userId: claims.sub, sessionId: claims.sessionId };
  }

  isOpen(sessionId: string): boolean {
    return (
      this.database.get('SELECT 1 FROM sessions WHERE id = ? AND endedAt IS NULL', sessionId) !== undefined
    );
  }

  end(sessionId: string): void {
    this.database.write(() => {
      const ended = this.database.run(
        'UPDATE sessions SET endedAt = ? WHERE id = ? AND endedAt IS NULL',
        this.clock(),
        sessionId,
      );
      if (ended > 0) this.database.afterCommit(() => this.onEnded(sessionId));
    });
  }

  endAllOf(userId: string, exceptSessionId = ''): void {
    this.database.write(() => {
      const open = this.database.all<{ id: string }>(
        'SELECT id FROM sessions WHERE userId = ? AND endedAt IS NULL AND id <> ?',
        userId,
        exceptSessionId,
      );
      for (const { id } of open) this.end(id);
    });
  }

  /** Signs a short text, for links that work without a token. */
  sign(text: string): string {
    return createHmac('sha256', this.signingKey).update(text).digest('base64url');
  }

  isSignedBy(text: string, signature: string): boolean {
    const expected = Buffer.from(this.sign(text));
    const given = Buffer.from(signature);
    return expected.length === given.length && timingSafeEqual(expected, given);
  }

  #issue({ userId, sessionId }: Caller): TokenPair {
    const refreshToken = randomBytes(32).toString('base64url');
    this.database.run(
      'INSERT INTO refreshTokens (hash, sessionId, createdAt) VALUES (?, ?, ?)',
      hashToken(refreshToken),
      sessionId,
      this.clock(),
    );
    const iat = Math.floor(this.clock() / SECOND);
    const claims = { sub: userId, sessionId, iat, exp: iat + this.accessTokenSeconds };
    const content = `${TOKEN_HEADER}.${Buffer.from(JSON.stringify(claims)).toString('base64url')}`;
    return { accessToken: `${content}.${this.sign(content)}`, refreshToken };
  }

  #readToken(accessToken: string): { sub: string; sessionId: string; exp: number } | null {
    const end = accessToken.lastIndexOf('.');
    const content = accessToken.slice(0, end);
    if (!content.startsWith(`${TOKEN_HEADER}.`) || !this.isSignedBy(content, accessToken.slice(end + 1))) {
      return null;
    }
    const claims: unknown = JSON.parse(Buffer.from(content.split('.')[1] ?? '', 'base64url').toString());
    return isPlainRecord(claims) ? (claims as { sub: string; sessionId: string; exp: number }) : null;
  }
}

const TOKEN_HEADER = Buffer.from('{"alg":"HS256","typ":"JWT"}').toString('base64url');

/** The tokens are long and random, so a fast hash protects them well enough. */
export function hashToken(token: string): string {
  return createHash('sha256').update(token).digest('hex');
}
