/*
 * Keeps one row for each browser installation: where its pushes go, which session registered it
 * and which notifications it wants. `put` creates or renews the row, `invalidate` marks it as dead
 * until the next `put`, and `reachable` picks the rows that may be sent to. Sessions are compared
 * when reading, so a row whose session has ended simply stops being found.
 */
import { randomUUID } from 'node:crypto';
import type { PushSubscription } from 'web-push';
import { COOKIE_LIFETIME } from '../accounts/refresh-cookie';
import type { Database } from '../core/database';
import type { Caller } from '../core/sessions';
import { type Clock, isoTime } from '../core/time';

/**
 * These names are also the column names, and `reachable` puts one into its SQL as text. A new
 * entry therefore needs a column too, and request data must never be used in its place.
 */
export const PREFERENCES = [
  'messagesEnabled',
  'callsEnabled',
  'systemEventsEnabled',
  'messagePreviewEnabled',
] as const;
export type PushPreference = (typeof PREFERENCES)[number];

/**
 * The order matters, as the later statements change or index the table that the first one creates.
 * `sessionId` may be NULL in rows that are older than the column; such a row matches neither
 * `#find` nor `reachable` until `put` fills it in.
 */
export const pushSchema = [
  `CREATE TABLE pushSubscriptions (
    installationId TEXT PRIMARY KEY, id TEXT NOT NULL, userId TEXT NOT NULL, endpoint TEXT NOT NULL,
    keys TEXT NOT NULL, invalidatedAt INTEGER, messagesEnabled INTEGER NOT NULL DEFAULT 1,
    callsEnabled INTEGER NOT NULL DEFAULT 1, systemEventsEnabled INTEGER NOT NULL DEFAULT 1,
    messagePreviewEnabled INTEGER NOT NULL DEFAULT 0
  ) WITHOUT ROWID`,
  `ALTER TABLE pushSubscriptions ADD COLUMN sessionId TEXT;
  CREATE TABLE pushTraces (
    number INTEGER PRIMARY KEY, userId TEXT NOT NULL, installationId TEXT NOT NULL, event TEXT NOT NULL
  )`,
  'CREATE INDEX pushSubscriptionsOfUser ON pushSubscriptions (userId)',
];

export interface PushRegistration {
  installationId: string;
  id: string;
  userId: string;
  sessionId: string;
  endpoint: string;
  /**
   * JSON text as written by `put`; it has to be parsed before it can serve as the keys of a
   * subscription.
   */
  keys: string;
  messagePreviewEnabled: number;
}

type Row = PushRegistration & { invalidatedAt: number | null } & Record<PushPreference, number>;

/** Browsers that want notifications. A registration lives as long as the session that made it. */
export class PushRegistrations {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
  ) {}

  /** The caller's own registration as clients see it. */
  present(caller: Caller, installationId: string) {
    // Also null when the row belongs to another user or to another session of the same user.
    const row = this.#find(caller, installationId);
    if (!row) return null;
    const preferences = Object.fromEntries(PREFERENCES.map((name) => [name, row[name] === 1]));
    const { id, invalidatedAt } = row;
    return { id, enabled: invalidatedAt === null, invalidatedAt: isoTime(invalidatedAt), ...preferences };
  }

  put(
    { userId, sessionId }: Caller,
    installationId: string,
    { endpoint, keys }: Pick<PushSubscription, 'endpoint' | 'keys'>,
  ): void {
    this.database.write(() => {
      // The browser's former user may have allowed message texts in notifications.
      this.database.run(
        'DELETE FROM pushSubscriptions WHERE installationId = ? AND userId <> ?',
        installationId,
        userId,
      );
      // After the deletion above a conflict can only be with the user's own row. The update keeps
      // its id and preferences and makes it valid again; the new UUID counts only for a new row.
      // It does not touch `userId`, so without the deletion the row would stay with the former
      // user.
      this.database.run(
        `INSERT INTO pushSubscriptions (installationId, id, userId, sessionId, endpoint, keys)
         VALUES (?, ?, ?, ?, ?, ?)
         ON CONFLICT (installationId) DO UPDATE SET sessionId = excluded.sessionId,
           endpoint = excluded.endpoint, keys = excluded.keys, invalidatedAt = NULL`,
        installationId,
        randomUUID(),
        userId,
        sessionId,
        endpoint,
        JSON.stringify(keys),
      );
    });
  }

  /**
   * Takes no caller and checks no owner: whoever calls this must first have found the registration
   * for the caller.
   */
  setPreference(installationId: string, name: PushPreference, isOn: boolean): void {
    this.database.update('pushSubscriptions', { installationId }, { [name]: isOn ? 1 : 0 });
  }

  remove({ userId }: Caller, installationId: string): void {
    this.database.run(
      'DELETE FROM pushSubscriptions WHERE installationId = ? AND userId = ?',
      installationId,
      userId,
    );
  }

  /** The push service no longer knows the browser. */
  invalidate({ installationId, endpoint }: PushRegistration): void {
    // The endpoint is compared too. If the browser has registered with a new one while a push to
    // the old one was under way, the late refusal matches no row and the new registration stays
    // valid.
    this.database.run(
      'UPDATE pushSubscriptions SET invalidatedAt = ? WHERE installationId = ? AND endpoint = ?',
      this.clock(),
      installationId,
      endpoint,
    );
  }

  /** Those of the users' browsers that can be reached and want this kind of notification. */
  reachable(userIds: readonly string[], preference?: PushPreference): PushRegistration[] {
    // The ids travel as one JSON parameter, so `["a","b"]` becomes two rows; an id given twice
    // would return its browsers twice. CROSS JOIN makes SQLite start from these ids and look up
    // subscriptions by user. The session must not have ended and needs a refresh token younger
    // than the cookie lifetime. Without a preference no kind is filtered out.
    return this.database.all(
      `SELECT pushSubscriptions.* FROM json_each(?) AS wanted
       CROSS JOIN pushSubscriptions ON pushSubscriptions.userId = wanted.value
       JOIN sessions ON sessions.id = sessionId AND sessions.endedAt IS NULL
       WHERE invalidatedAt IS NULL ${preference ? `AND ${preference} = 1` : ''}
       AND EXISTS (SELECT 1 FROM refreshTokens WHERE refreshTokens.sessionId = sessions.id AND createdAt > ?)`,
      JSON.stringify(userIds),
      this.clock() - COOKIE_LIFETIME,
    );
  }

  /** Whether the browser's own keys for protected chats belong to the account and are trusted. */
  canReadProtected({ installationId, userId }: PushRegistration): boolean {
    const device = this.database.get(
      `SELECT 1 FROM cryptoDevices WHERE pushInstallationId = ? AND userId = ? AND status = 'active'`,
      installationId,
      userId,
    );
    return device !== undefined;
  }

  /**
   * The session has to match as well, so after a new login the browser counts as unregistered
   * until it calls `put` again.
   */
  #find({ userId, sessionId }: Caller, installationId: string): Row | undefined {
    return this.database.get(
      'SELECT * FROM pushSubscriptions WHERE installationId = ? AND userId = ? AND sessionId = ?',
      installationId,
      userId,
      sessionId,
    );
  }
}
