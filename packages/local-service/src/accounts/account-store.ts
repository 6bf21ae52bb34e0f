/*
 * Keeps accounts in the users table and the tokens sent by mail in mailedTokens. An address is
 * looked up by its trimmed, lower-case key, while the typed form is stored beside it. A mailed
 * token passes through two calls: mailToken stores its hash and sends the token itself, and
 * useToken later trades it for the user id. What then happens to the account, such as a new
 * password or a verified address, is a separate call, so callers put both into one database write.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import type { Database } from '../core/database';
import { badRequest, conflict } from '../core/http-error';
import type { Mailbox } from '../core/mailbox';
import { hashToken } from '../core/sessions';
import { type Clock, DAY, HOUR, MINUTE } from '../core/time';
import type { LegalAcceptances } from './legal';

/**
 * Holds the hash of a token, so the table alone doesn't give a usable one. The index matches the
 * lookup in wasMailedRecently: user and purpose first, then time.
 */
export const accountSchema = [
  `CREATE TABLE mailedTokens (
    hash TEXT PRIMARY KEY, userId TEXT NOT NULL REFERENCES users (id), purpose TEXT NOT NULL,
    createdAt INTEGER NOT NULL, expiresAt INTEGER NOT NULL
  ) WITHOUT ROWID;
  CREATE INDEX mailedTokensOfUser ON mailedTokens (userId, purpose, createdAt)`,
];

type Purpose = 'verify-email' | 'reset-password';

const TOKEN_LIFETIME: Record<Purpose, number> = { 'verify-email': 7 * DAY, 'reset-password': HOUR };

interface Registration {
  email: string;
  passwordHash: string;
  name: string;
  legalCodes: readonly string[];
  requestId?: string;
}

/**
 * The request id is null for an account registered without one. Registration compares it to
 * recognise a repeated request.
 */
export interface Credentials {
  id: string;
  passwordHash: string;
  registrationRequestId: string | null;
}

/** Addresses differing only in letter case are the same. */
const emailKey = (email: string) => email.trim().toLowerCase();

export class AccountStore {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
    private readonly mailbox: Mailbox,
    private readonly legal: LegalAcceptances,
    /** Where the service answers. */
    private readonly origin: () => string,
  ) {}

  findCredentials(email: string): Credentials | undefined {
    return this.database.get(
      'SELECT id, passwordHash, registrationRequestId FROM users WHERE emailKey = ?',
      emailKey(email),
    );
  }

  create({ email, passwordHash, name, legalCodes, requestId }: Registration): string {
    return this.database.write(() => {
      if (this.findCredentials(email))
        throw conflict('Аккаунт с такой почтой уже есть. Войдите или укажите другую.');
      const id = randomUUID();
      // The one given name fills both name and firstName.
      this.database.run(
        `INSERT INTO users
           (id, email, emailKey, passwordHash, name, firstName, createdAt, registrationRequestId)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
        id,
        email.trim(),
        emailKey(email),
        passwordHash,
        name,
        name,
        this.clock(),
        requestId ?? null,
      );
      this.legal.accept(id, legalCodes);
      return id;
    });
  }

  /**
   * Leaves sessions alone. Whoever calls it has to end them, as the password reset does.
   */
  setPassword(userId: string, passwordHash: string): void {
    this.database.run('UPDATE users SET passwordHash = ? WHERE id = ?', passwordHash, userId);
  }

  /** Whether the user requested such a mail too recently. */
  wasMailedRecently(userId: string, purpose: Purpose): boolean {
    // The comparison is strict: a token created exactly one MINUTE ago no longer counts. Used
    // tokens are deleted, so they don't count either.
    return (
      this.database.get(
        'SELECT 1 FROM mailedTokens WHERE userId = ? AND purpose = ? AND createdAt > ?',
        userId,
        purpose,
        this.clock() - MINUTE,
      ) !== undefined
    );
  }

  /** Returns false if the mail could not be delivered. */
  mailToken(userId: string, email: string, purpose: Purpose): boolean {
    // 32 bytes give 43 base64url characters, which need no escaping.
    const token = randomBytes(32).toString('base64url');
    this.database.run(
      'INSERT INTO mailedTokens (hash, userId, purpose, createdAt, expiresAt) VALUES (?, ?, ?, ?, ?)',
      hashToken(token),
      userId,
      purpose,
      this.clock(),
      this.clock() + TOKEN_LIFETIME[purpose],
    );
    const { subject, text, path } = MAILS[purpose];
    try {
      // The token stands alone on the last line, and the tests read it from there.
      this.mailbox.send(email, subject, `${text}\n${this.origin()}${path}\n\n${token}`);
      return true;
    } catch (error) {
      // Caught here so that an undeliverable mail doesn't make a registration fail.
      console.error('Mail could not be written:', error);
      return false;
    }
  }

  /** Each token works once. */
  useToken(token: string, purpose: Purpose): string {
    // Finding and deleting are one statement, so two requests with the same token can't both get a
    // row. A token for another purpose doesn't match and stays.
    const row = this.database.get<{ userId: string }>(
      'DELETE FROM mailedTokens WHERE hash = ? AND purpose = ? AND expiresAt > ? RETURNING userId',
      hashToken(token),
      purpose,
      this.clock(),
    );
    if (!row) throw badRequest('Код не подошёл или уже использован.');
    return row.userId;
  }

  markEmailVerified(userId: string): void {
    // Keeps the time of the first verification: a later call matches no row.
    this.database.run(
      'UPDATE users SET emailVerifiedAt = ? WHERE id = ? AND emailVerifiedAt IS NULL',
      this.clock(),
      userId,
    );
  }
}

/**
 * Read only when mailToken runs, so it may stand below the class.
 */
const MAILS: Record<Purpose, { subject: string; text: string; path: string }> = {
  'verify-email': {
    subject: 'Подтвердите почту',
    text: 'Чтобы подтвердить почту в Nadri, введите код из этого письма на странице',
    path: '/verify-email',
  },
  'reset-password': {
    subject: 'Новый пароль',
    text: 'Чтобы сменить пароль в Nadri, введите код из этого письма на странице ниже. Если вы его не запрашивали, ничего не делайте.',
    path: '/new-password',
  },
};
