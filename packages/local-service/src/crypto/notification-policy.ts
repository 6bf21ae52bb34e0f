/*
 * Answers one signed-in reader's question about one chat by layering the channel's own settings
 * over defaults built from the chat's mute state.
 */
import type { FastifyInstance } from 'fastify';
import type { ChatDirectory } from '../chats/chat-directory';
import type { Timeline } from '../chats/timeline';
import type { ChatAccess } from './chat-access';

/** Clients write the notifications of protected chats themselves; this route returns whether the user wants one. */
export function registerNotificationPolicy(
  http: FastifyInstance,
  timeline: Timeline,
  chats: ChatDirectory,
  access: ChatAccess,
): void {
  http.get('/crypto/chats/:chatId/notification-policy', async (request) => {
    const { userId, chat } = access.reader(request);
    const channel = chats.channels.describe(chat.id);
    // Later spreads win: any key that the channel's notificationPolicy returns replaces the
    // default above it, including enabled, so the defaults must stay first.
    return {
      enabled: !timeline.isMuted(chat.id, userId),
      mentionsOnly: false,
      suppressMassMentions: false,
      suppressRoleMentions: false,
      roleIds: [],
      ...(channel && { communityId: channel.communityId, channelId: channel.channelId }),
      ...chats.channels.notificationPolicy(userId, chat.id),
    };
  });
}
