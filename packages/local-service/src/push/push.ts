import { randomUUID } from 'node:crypto';
import { isIP } from 'node:net';
import type { FastifyRequest } from 'fastify';
import { Fields } from '../core/fields';
import { badRequest, conflict, notFound } from '../core/http-error';
import { callerOf, pathPart } from '../core/http-server';
import { isoTime } from '../core/time';
import type { Family } from '../service';

const INSTALLATION_ID = /^[A-Za-z0-9][A-Za-z0-9._:-]{7,127}$/;
const PREFERENCES = [
  'messagesEnabled',
  'callsEnabled',
  'systemEventsEnabled',
  'messagePreviewEnabled',
] as const;

type PushRow = { id: string; invalidatedAt: number | null } & Record<(typeof PREFERENCES)[number], number>;

/** Push registrations of browsers. This service sends none: its configuration says so. */
export const push: Family = {
  name: 'push',
  schema: [
    `CREATE TABLE pushSubscriptions (
      installationId TEXT PRIMARY KEY, id TEXT NOT NULL, userId TEXT NOT NULL, endpoint TEXT NOT NULL,
      keys TEXT NOT NULL, invalidatedAt INTEGER, messagesEnabled INTEGER NOT NULL DEFAULT 1,
      callsEnabled INTEGER NOT NULL DEFAULT 1, systemEventsEnabled INTEGER NOT NULL DEFAULT 1,
      messagePreviewEnabled INTEGER NOT NULL DEFAULT 0
    ) WITHOUT ROWID`,
  ],
  start({ http, database, chats, clock }) {
    const path = '/web-push/subscriptions/:installationId';
    const installation = (request: FastifyRequest) => {
      const installationId = pathPart(request, 'installationId');
      if (!INSTALLATION_ID.test(installationId)) throw badRequest('The installation id has a wrong form');
      return { userId: callerOf(request).userId, installationId };
    };
    const find = ({ userId, installationId }: ReturnType<typeof installation>) => {
      const row = database.get<PushRow>(
        'SELECT * FROM pushSubscriptions WHERE installationId = ? AND userId = ?',
        installationId,
        userId,
      );
      if (!row) return null;
      const preferences = Object.fromEntries(PREFERENCES.map((name) => [name, row[name] === 1]));
      const isValid = row.invalidatedAt === null;
      return { id: row.id, enabled: isValid, invalidatedAt: isoTime(row.invalidatedAt), ...preferences };
    };

    http.get('/web-push/config', async () => ({ enabled: false, publicKey: '' }));
    http.get('/web-push/unread-count', async (request) => {
      const { userId } = callerOf(request);
      const unread = database.all<{ chatId: string; unread: number }>(
        `SELECT chatId, unread FROM chatStates
         WHERE userId = ? AND unread > 0 AND muteIndefinitely = 0 AND coalesce(mutedUntil, 0) <= ?`,
        userId,
        clock(),
      );
      const readable = unread.filter(
        ({ chatId }) =>
          chats.mayRead(userId, chatId) &&
          chats.channels.notificationPolicy(userId, chatId)?.enabled !== false,
      );
      return { unreadCount: readable.reduce((sum, chat) => sum + chat.unread, 0) };
    });

    http.get(path, async (request) => ({ subscription: find(installation(request)) }));
    http.put(path, async (request) => {
      const owner = installation(request);
      const body = new Fields(request.body);
      const keys = new Fields(body.value('keys'));
      const endpoint = body.text('endpoint');
      if (!isPublicEndpoint(endpoint)) throw badRequest('endpoint must be a public https address');
      database.run(
        `INSERT INTO pushSubscriptions (installationId, id, userId, endpoint, keys) VALUES (?, ?, ?, ?, ?)
         ON CONFLICT (installationId) DO UPDATE SET
           userId = excluded.userId, endpoint = excluded.endpoint, keys = excluded.keys, invalidatedAt = NULL`,
        owner.installationId,
        randomUUID(),
        owner.userId,
        endpoint,
        JSON.stringify({ p256dh: keys.text('p256dh'), auth: keys.text('auth') }),
      );
      return { subscription: find(owner) };
    });
    http.patch(`${path}/preferences`, async (request) => {
      const owner = installation(request);
      const body = new Fields(request.body);
      if (!find(owner)) throw notFound('Subscription not found');
      for (const name of PREFERENCES) {
        const value = body.optionalBoolean(name);
        if (value === undefined) continue;
        database.run(
          `UPDATE pushSubscriptions SET ${name} = ? WHERE installationId = ?`,
          value ? 1 : 0,
          owner.installationId,
        );
      }
      return { subscription: find(owner) };
    });
    http.delete(path, async (request) => {
      const { userId, installationId } = installation(request);
      database.run(
        'DELETE FROM pushSubscriptions WHERE installationId = ? AND userId = ?',
        installationId,
        userId,
      );
      return {};
    });
    http.post(`${path}/test`, async () => {
      throw conflict('Push messages are switched off');
    });
    http.post(`${path}/trace`, async () => ({}));
    return undefined;
  },
};

function isPublicEndpoint(endpoint: string): boolean {
  if (!URL.canParse(endpoint)) return false;
  const { protocol, hostname } = new URL(endpoint);
  return (
    protocol === 'https:' &&
    hostname.includes('.') &&
    !isIP(hostname) &&
    !/\.(?:localhost|local)$/.test(hostname)
  );
}
