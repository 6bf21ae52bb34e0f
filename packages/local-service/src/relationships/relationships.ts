/*
 * Serves the search for users, their profiles and the caller's contacts, and starts the routes for
 * conversation requests. Users are returned as `people.publicProfile` makes them for the caller,
 * so raw rows with email and phone don't go out from here. A contact entry belongs to one owner
 * and says nothing about the other direction. Adding and declining share `decide`; removing goes
 * to `people` directly.
 */
import { type ContactStatus, USER_COLUMNS, type UserRow } from '../accounts/people';
import { foldCase } from '../core/database';
import { Fields } from '../core/fields';
import { badRequest, notFound } from '../core/http-error';
import { callerOf, pathPart } from '../core/http-server';
import type { Family } from '../service';
import { registerConversationRequests } from './conversation-requests';

const SHORTEST_SEARCH = 2;
const MOST_RESULTS = 20;

/** Other people: their profiles, finding them, contacts, and asking for a conversation. */
export const relationships: Family = {
  name: 'relationships',
  start(service) {
    const { http, database, people, clock } = service;

    http.get('/users/search', async (request) => {
      const { userId } = callerOf(request);
      const query = foldCase(new Fields(request.query).text('q', { max: 100 }).trim().replace(/^@/, ''));
      if (query.length < SHORTEST_SEARCH) return { users: [] };
      const digits = query.replace(/\D/g, '');
      // Names match in part, but email and phone only as a whole and only if the user lets the
      // caller see contact data. A phone needs at least six digits: `12-34-56` is compared as
      // `123456`, while `12-345` is not compared.
      const matches = (user: UserRow) => {
        if (foldCase(user.username ?? '').includes(query)) return true;
        if (foldCase(people.nameFor(userId, user)).includes(query)) return true;
        const isContactData =
          foldCase(user.email) === query || (digits.length > 5 && user.phoneNormalized === digits);
        return isContactData && people.allows(user, 'contactVisibility', userId);
      };
      const others = database.all<UserRow>(
        `SELECT ${USER_COLUMNS} FROM users WHERE id <> ? ORDER BY createdAt`,
        userId,
      );
      /** Behind many longer names, the very person who was asked for would be cut off. */
      const distance = (user: UserRow) => {
        // For `ann`, the name `Ann` gives 0, `Ann Lee` gives 1 and `Joanna` gives 2. A user found
        // by email or phone alone gets 2 as well.
        const names = [user.username ?? '', people.nameFor(userId, user)].map(foldCase);
        if (names.includes(query)) return 0;
        return names.some((name) => name.split(/\s+/).includes(query)) ? 1 : 2;
      };
      // Sorting comes before the cut, so the closest matches survive it. The sort is stable: equal
      // distances keep the order of `createdAt`.
      const shown = others
        .filter(matches)
        .toSorted((one, other) => distance(one) - distance(other))
        .slice(0, MOST_RESULTS);
      return { users: shown.map((user) => people.publicProfile(userId, user)) };
    });

    http.get('/users/:userId/profile', async (request) => {
      const { userId } = callerOf(request);
      const user = people.require(pathPart(request, 'userId'));
      const isFromVoice = new Fields(request.query).value('source') === 'voice';
      // A refusal looks like a missing user, so it doesn't reveal that the profile exists.
      if (isFromVoice && !people.allows(user, 'voiceProfileVisibility', userId)) {
        throw notFound('User not found');
      }
      return people.publicProfile(userId, user);
    });

    http.get('/users/by-username/:username', async (request) => {
      const user = database.get<UserRow>(
        `SELECT ${USER_COLUMNS} FROM users WHERE usernameKey = ?`,
        pathPart(request, 'username').toLowerCase(),
      );
      if (!user) throw notFound('User not found');
      return people.publicProfile(callerOf(request).userId, user);
    });

    const decide = (ownerId: string, userId: string, status: ContactStatus) => {
      if (ownerId === userId) throw badRequest('You cannot be your own contact');
      // The result isn't used; the call is there to stop an unknown id before an entry is written.
      people.require(userId);
      people.setContact(ownerId, userId, status, clock());
      return { status: people.contactStatus(ownerId, userId) };
    };
    http.get('/contacts', async (request) => {
      const { userId } = callerOf(request);
      // Lists the caller's own entries, oldest change first. Somebody who added the caller is
      // missing until the caller adds them too.
      const contacts = database.all<UserRow>(
        `SELECT ${USER_COLUMNS} FROM contacts JOIN users ON users.id = userId
         WHERE ownerId = ? AND status = 'active' ORDER BY changedAt`,
        userId,
      );
      return { contacts: contacts.map((user) => people.publicProfile(userId, user)) };
    });
    http.get('/contacts/:userId', async (request) => ({
      status: people.contactStatus(callerOf(request).userId, pathPart(request, 'userId')),
    }));
    http.post('/contacts/:userId', async (request) =>
      decide(callerOf(request).userId, pathPart(request, 'userId'), 'active'),
    );
    http.post('/contacts/:userId/decline', async (request) =>
      decide(callerOf(request).userId, pathPart(request, 'userId'), 'declined'),
    );
    http.delete('/contacts/:userId', async (request) => {
      people.removeContact(callerOf(request).userId, pathPart(request, 'userId'));
      return {};
    });

    // These routes have no family of their own, so they start with this one.
    registerConversationRequests(service);
    return undefined;
  },
};
