/*
 * Tells related users when someone comes online or goes offline, as far as that person's privacy
 * setting allows. Connection events drive it: the first connection announces the user, and losing
 * the last one starts a timer that announces the departure unless the user returns in time.
 * Changes of privacy send the same events, so clients need no special case for them.
 */
import { SECOND } from '../core/time';
import type { Family } from '../service';

/** Most dropped connections come back within this time. Announcing each would make every chat list reload. */
const RECONNECTION_TIME = 5 * SECOND;

/** Who is online, and what a page reports about itself when it connects. */
export const presence: Family = {
  name: 'presence',
  start({ realtime, database, people, chats, clock }) {
    // Timers of users who have lost their last connection but still count as online. An entry
    // exists only during the grace period.
    const leaving = new Map<string, NodeJS.Timeout>();

    const isOnline = (userId: string) => realtime.isUserConnected(userId) || leaving.has(userId);

    /** Users related to the given one: through a chat, as a contact, or through a community. */
    const circleOf = (userId: string): Set<string> => {
      // Contacts count in both directions, so people who have added the user are included as well
      // as those the user has added.
      const related = database.all<{ id: string }>(
        `SELECT others.userId AS id FROM chatMembers AS own
         JOIN chatMembers AS others ON others.chatId = own.chatId WHERE own.userId = ?1
         UNION SELECT userId FROM contacts WHERE ownerId = ?1 AND status = 'active'
         UNION SELECT ownerId FROM contacts WHERE userId = ?1 AND status = 'active'`,
        userId,
      );
      const circle = new Set([...related.map(({ id }) => id), ...chats.channels.coMembers(userId)]);
      // The chat query also finds the user's own membership.
      circle.delete(userId);
      return circle;
    };
    const announce = (userId: string, event: string) => {
      const user = people.find(userId);
      if (!user) return;
      const watchers = [...circleOf(userId)].filter(
        (id) => realtime.isUserConnected(id) && people.allows(user, 'lastSeenVisibility', id),
      );
      realtime.toUsers(watchers, event, { userId });
    };

    // Who may no longer know would otherwise see the user online for ever.
    people.onPrivacyChanged((before, viewerId) => {
      const userId = before.id;
      if (!isOnline(userId)) return;
      const now = people.require(userId);
      for (const id of viewerId ? [viewerId] : circleOf(userId)) {
        const knows = people.allows(now, 'lastSeenVisibility', id);
        // A general change only notifies those for whom the answer differs. Going from everyone to
        // nobody sends offline to the whole circle, while saving the same value sends nothing. A
        // change for a single viewer is sent without this comparison.
        if (!viewerId && knows === people.allows(before, 'lastSeenVisibility', id)) continue;
        realtime.toUsers([id], knows ? 'presence:user_online' : 'presence:user_offline', { userId });
      }
    });

    realtime.onConnected(({ userId, id }) => {
      const wasLeaving = leaving.get(userId);
      clearTimeout(wasLeaving);
      leaving.delete(userId);
      // The new connection is excluded by its id, since it may already be in the list. A second
      // tab is therefore not the first connection and announces nothing.
      const isFirst = ![...realtime.connections()].some((one) => one.userId === userId && one.id !== id);
      if (isFirst && !wasLeaving) announce(userId, 'presence:user_online');
    });
    realtime.onDisconnected(({ userId }) => {
      // Closing one of several tabs changes nothing.
      if (realtime.isUserConnected(userId)) return;
      // Stored at once, so the time is that of the disconnection and not of the announcement 5
      // seconds later.
      database.run('UPDATE users SET lastSeenAt = ? WHERE id = ?', clock(), userId);
      clearTimeout(leaving.get(userId));
      const leave = () => {
        leaving.delete(userId);
        announce(userId, 'presence:user_offline');
      };
      leaving.set(userId, setTimeout(leave, RECONNECTION_TIME));
    });

    realtime.on('presence:me', ({ userId }, _payload, acknowledge) => acknowledge({ userId, online: true }));
    realtime.on('presence:list', ({ userId }, _payload, acknowledge) => {
      // Here the caller is the viewer, so each related user's own setting decides. Users in their
      // grace period are still listed.
      const onlineUserIds = [...circleOf(userId)].filter((id) => {
        const user = isOnline(id) && people.find(id);
        return user && people.allows(user, 'lastSeenVisibility', userId);
      });
      acknowledge({ onlineUserIds });
    });

    realtime.on('ping', (connection) => connection.emit('pong', {}));
    realtime.on('chat:join', (connection, { chatId }) => {
      // The client gets the same error whether the chat doesn't exist or is closed to the user.
      const ok = typeof chatId === 'string' && chats.mayRead(connection.userId, chatId);
      connection.emit('chat:join:result', { chatId, ok, ...(ok ? {} : { error: 'Chat not found' }) });
    });
    // Events reach every member in any case, so there is nothing to unsubscribe from.
    realtime.on('chat:leave', (connection, { chatId }) => {
      connection.emit('chat:leave:result', { chatId, ok: true });
    });

    return () => {
      // A remaining timer would otherwise announce a departure after the service has stopped.
      for (const timer of leaving.values()) clearTimeout(timer);
    };
  },
};
