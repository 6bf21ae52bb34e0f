/*
 * Lets a browser register for pushes, change its preferences, read its unread count, ask for a
 * test push and leave trace events. Routes with an installation id check its form and then act for
 * the calling account. Reading, registering and changing preferences answer with the row as it is
 * stored afterwards. Registrations go through `registrations` and sending through `pushes`, while
 * traces and the unread count use the database directly.
 */
import { isIP } from 'node:net';
import type { FastifyRequest } from 'fastify';
import { Fields } from '../core/fields';
import { badRequest, conflict, HttpError, notFound } from '../core/http-error';
import { callerOf, pathPart } from '../core/http-server';
import type { Family } from '../service';
import { PREFERENCES } from './push-registrations';

/**
 * One letter or digit and 7 to 127 further characters, so 8 to 128 in all: `tab-1` is too short,
 * `installation-1` fits.
 */
const INSTALLATION_ID = /^[A-Za-z0-9][A-Za-z0-9._:-]{7,127}$/;
const MOST_EVENTS = 32;
/**
 * Compared with the length of the JSON text in UTF-16 units, not in bytes.
 */
const LONGEST_EVENT = 4 * 1024;
/** Older events are deleted. */
const KEPT_EVENTS = 20_000;

/** What browsers ask about their notifications. */
export const push: Family = {
  name: 'push',
  start({ http, database, chats, clock, pushes, pushRegistrations: registrations }) {
    const path = '/web-push/subscriptions/:installationId';
    const installationOf = (request: FastifyRequest) => {
      const installationId = pathPart(request, 'installationId');
      if (!INSTALLATION_ID.test(installationId)) throw badRequest('The installation id has a wrong form');
      return installationId;
    };
    const find = (request: FastifyRequest) =>
      registrations.present(callerOf(request), installationOf(request));

    http.get('/web-push/config', async () => ({ enabled: true, publicKey: pushes.publicKey }));
    http.get('/web-push/unread-count', async (request) => {
      const { userId } = callerOf(request);
      // A chat that was never muted has no `mutedUntil` and counts as 0. One whose time has
      // passed, or ends at this very moment, is counted again.
      const unread = database.all<{ chatId: string; unread: number }>(
        `SELECT chatId, unread FROM chatStates
         WHERE userId = ? AND unread > 0 AND muteIndefinitely = 0 AND coalesce(mutedUntil, 0) <= ?`,
        userId,
        clock(),
      );
      // Only an explicit `false` leaves a chat out; where there is no policy the comparison sees
      // undefined and the chat counts.
      const readable = unread.filter(
        ({ chatId }) =>
          chats.mayRead(userId, chatId) &&
          chats.channels.notificationPolicy(userId, chatId)?.enabled !== false,
      );
      return { unreadCount: readable.reduce((sum, chat) => sum + chat.unread, 0) };
    });

    http.get(path, async (request) => ({ subscription: find(request) }));
    http.put(path, async (request) => {
      const installationId = installationOf(request);
      const body = new Fields(request.body);
      const keys = new Fields(body.value('keys'));
      const endpoint = body.text('endpoint');
      // Checked before anything is stored, since the service itself will later connect to this
      // address.
      if (!isPublicEndpoint(endpoint)) throw badRequest('endpoint must be a public https address');
      registrations.put(callerOf(request), installationId, {
        endpoint,
        keys: { p256dh: keys.text('p256dh'), auth: keys.text('auth') },
      });
      return { subscription: find(request) };
    });
    http.patch(`${path}/preferences`, async (request) => {
      const installationId = installationOf(request);
      const body = new Fields(request.body);
      // `setPreference` does not look at the owner, so this check is what keeps callers to the
      // registration of their own session.
      if (!find(request)) throw notFound('Subscription not found');
      for (const name of PREFERENCES) {
        const isOn = body.optionalBoolean(name);
        // A preference missing from the request stays as it is; `false` is a value and must be
        // stored.
        if (isOn !== undefined) registrations.setPreference(installationId, name, isOn);
      }
      return { subscription: find(request) };
    });
    http.delete(path, async (request) => {
      // Matches the user but not the session, so a registration from an earlier login can be
      // removed too. It also succeeds when there is none.
      registrations.remove(callerOf(request), installationOf(request));
      return {};
    });
    http.post(`${path}/test`, async (request) => {
      // Null means that there was nothing to send to, false that the sending failed; the two get
      // different status codes.
      const isAccepted = await pushes.test(callerOf(request).userId, installationOf(request));
      if (isAccepted === null) throw conflict('This installation has no working push registration');
      if (!isAccepted) throw new HttpError(502, 'The push service did not accept the message');
      return {};
    });
    http.post(`${path}/trace`, async (request) => {
      const { userId } = callerOf(request);
      const installationId = installationOf(request);
      database.write(() => {
        for (const event of new Fields(request.body).list('events', MOST_EVENTS)) {
          const text = JSON.stringify(event);
          // A refused batch would be sent again and again.
          if (text.length > LONGEST_EVENT) continue;
          database.run(
            'INSERT INTO pushTraces (userId, installationId, event) VALUES (?, ?, ?)',
            userId,
            installationId,
            text,
          );
        }
        // Counts by number over all users together: with 20,005 as the highest, rows up to 5 are
        // deleted. In an empty table the maximum is NULL and nothing matches.
        database.run(
          'DELETE FROM pushTraces WHERE number <= (SELECT max(number) FROM pushTraces) - ?',
          KEPT_EVENTS,
        );
      });
      return {};
    });
    return undefined;
  },
};

/**
 * Judges only how the address is written. Numeric IPv4 forms are already dotted after parsing and
 * fail `isIP`; an IPv6 address such as `[::1]` has no dot. What a name resolves to is checked by
 * `publicLookup` when a push is sent.
 */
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
