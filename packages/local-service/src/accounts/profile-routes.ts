/*
 * Lets callers read and change their own account, picture and privacy settings, and serves
 * pictures by name. Profile and picture changes run inside database.write, announce 'chat:updated'
 * in the user's direct chats and answer with the row read again. Privacy changes reach the chats
 * by another path: people calls the listener registered here, which also hears of contact changes.
 */
import { isPlainRecord } from '@nadri/shared/values';
import type { FastifyRequest } from 'fastify';
import type { SqlValue } from '../core/database';
import { Fields } from '../core/fields';
import { badRequest, conflict, notFound } from '../core/http-error';
import { callerOf, pathPart } from '../core/http-server';
import { sendObject } from '../core/send-object';
import type { Service } from '../service';
import {
  audiencesOf,
  DEFAULT_PRIVACY,
  DISPLAY_NAME_MODES,
  LONGEST_NAME,
  ownRecord,
  type PrivacySetting,
  privacyOf,
} from './people';

const USERNAME = /^[A-Za-z0-9._]{3,32}$/;
const LONGEST_PHONE = 32;
/** Invitations show a small picture; larger ones are left out. */
const INVITE_AVATAR_LIMIT = 131_072;

/** The user's own profile, picture and privacy settings. */
export function registerProfileRoutes(service: Service): void {
  const { http, database, people, chats, avatars } = service;
  const ownAccount = (request: FastifyRequest) => people.require(callerOf(request).userId);

  /** The partners of the user's direct chats see the name and picture. */
  const announceProfile = (userId: string) => {
    const direct = database.all<{ chatId: string }>(
      `SELECT chatId FROM chatMembers JOIN chats ON chats.id = chatId WHERE userId = ? AND type = 'direct'`,
      userId,
    );
    for (const { chatId } of direct) chats.announce(chatId, 'chat:updated', { chatId }, userId);
  };
  // Without a viewer the change concerns everybody, so all direct chats are told. With one, only
  // the chat between the two is, if it exists.
  people.onPrivacyChanged(({ id }, viewerId) => {
    if (!viewerId) return announceProfile(id);
    const chatId = chats.findDirect(id, viewerId)?.id;
    if (chatId) chats.announce(chatId, 'chat:updated', { chatId }, id);
  });
  const setAvatar = (userId: string, name: string | null) =>
    database.write(() => {
      // The old name must be read before the update overwrites it, or the old picture could not be
      // discarded.
      const previous = people.require(userId).avatarName;
      // Only removing a picture requires that there is one; setting the first is fine.
      if (!name && !previous) throw notFound('Avatar not found');
      database.run('UPDATE users SET avatarName = ? WHERE id = ?', name, userId);
      avatars.discard(previous);
      announceProfile(userId);
      return ownRecord(people.require(userId));
    });

  http.get('/users/me', async (request) => ownRecord(ownAccount(request)));

  http.patch('/users/me', async (request) => {
    const { userId } = callerOf(request);
    const changes = readProfileChanges(new Fields(request.body));
    return database.write(() => {
      const { usernameKey } = changes;
      // A cleared or unchanged username needs no check, as any number of users may have none.
      if (usernameKey) {
        const holder = database.get<{ id: string }>(
          'SELECT id FROM users WHERE usernameKey = ?',
          usernameKey,
        );
        // The user's own row doesn't count, so 'anna' can become 'Anna' although the key stays the
        // same. Checking first gives a clear answer in place of a failed UNIQUE constraint.
        if (holder && holder.id !== userId) throw conflict('This username is taken');
      }
      database.update('users', { id: userId }, changes);
      announceProfile(userId);
      return ownRecord(people.require(userId));
    });
  });

  http.post('/users/me/avatar', async (request) => {
    const { userId } = callerOf(request);
    return avatars.receive(request, (name) => setAvatar(userId, name));
  });
  http.delete('/users/me/avatar', async (request) => setAvatar(callerOf(request).userId, null));

  for (const path of ['/user-avatars/:name', '/group-avatars/:name', '/community-avatars/:name']) {
    // These paths need no sign-in; knowing the name is enough.
    http.get(path, { config: { public: true } }, async (request, reply) => {
      const { name, contentType, size } = avatars.find(pathPart(request, 'name'));
      const isForInvite = new Fields(request.query).value('preview') === 'invite';
      // A picture of exactly the limit is still sent.
      if (isForInvite && size > INVITE_AVATAR_LIMIT) throw notFound('Avatar not found');
      return sendObject(request, reply, avatars.objects, name, { contentType });
    });
  }

  http.get('/users/me/privacy', async (request) => privacyOf(ownAccount(request)));
  http.patch('/users/me/privacy', async (request) => {
    const user = ownAccount(request);
    if (!isPlainRecord(request.body)) throw badRequest('The request body must be an object');
    const body = new Fields(request.body);
    // privacyOf may return the shared defaults. Without this copy, the loop below would change
    // them for every user.
    const privacy = { ...privacyOf(user) };
    // Going through the known settings ignores any other field in the body, and a setting that
    // isn't sent keeps its value.
    for (const setting of Object.keys(DEFAULT_PRIVACY) as PrivacySetting[]) {
      if (body.has(setting)) privacy[setting] = body.choice(setting, audiencesOf(setting));
    }
    people.setPrivacy(user, privacy);
    return privacy;
  });
}

/** The changed columns; null and blank texts clear them. */
function readProfileChanges(body: Fields): Record<string, SqlValue> {
  // Only fields present in the body become columns here, so a missing field leaves its column
  // alone while null clears it.
  const changes: Record<string, SqlValue> = {};
  const read = (name: string, max: number) => body.optionalText(name, { max })?.trim() || null;
  if (body.has('username')) {
    const username = read('username', 100);
    // The limit above is wider than the pattern, so a name of 33 to 100 characters is refused
    // here.
    if (username && !USERNAME.test(username)) throw badRequest('username has a wrong form');
    changes['username'] = username;
    // The key must change together with the username. It makes 'Anna' and 'anna' the same name for
    // the uniqueness check.
    changes['usernameKey'] = username?.toLowerCase() ?? null;
  }
  for (const name of ['firstName', 'lastName']) {
    if (body.has(name)) changes[name] = read(name, LONGEST_NAME);
  }
  if (body.has('phone')) {
    const phone = read('phone', LONGEST_PHONE);
    changes['phone'] = phone;
    // Only the digits remain: '+1 (23) 45-67' becomes '1234567'.
    changes['phoneNormalized'] = phone?.replace(/\D/g, '') ?? null;
  }
  if (body.has('displayNameMode')) {
    // The column can't be null, so clearing the mode puts back its default.
    changes['displayNameMode'] = body.optionalChoice('displayNameMode', DISPLAY_NAME_MODES) ?? 'fullName';
  }
  return changes;
}
