import type { FastifyInstance } from 'fastify';
import type { ChatDirectory } from '../chats/chat-directory';
import type { Database } from '../core/database';
import type { Clock } from '../core/time';
import type { ChatAccess } from './chat-access';

/** Clients write the notifications of protected chats themselves; this route returns whether the user wants one. */
export function registerNotificationPolicy(
  http: FastifyInstance,
  database: Database,
  clock: Clock,
  chats: ChatDirectory,
  access: ChatAccess,
): void {
  http.get('/crypto/chats/:chatId/notification-policy', async (request) => {
    const { userId, chat } = access.reader(request);
    const muted = database.get(
      `SELECT 1 FROM chatStates WHERE chatId = ? AND userId = ?
       AND (muteIndefinitely = 1 OR coalesce(mutedUntil, 0) > ?)`,
      chat.id,
      userId,
      clock(),
    );
    const channel = chats.channels.describe(chat.id);
    return {
      enabled: muted === undefined,
      mentionsOnly: false,
      suppressMassMentions: false,
      suppressRoleMentions: false,
      roleIds: [],
      ...(channel && { communityId: channel.communityId, channelId: channel.channelId }),
      ...chats.channels.notificationPolicy(userId, chat.id),
    };
  });
}
