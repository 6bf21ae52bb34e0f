/*
 * Assembles the chats family: its tables and, at start, the objects and routes that serve chats
 * and messages. One attachment store and one message store are built first and handed to the
 * views, the sender and the routes, so these all work on the same instances. Sending goes through
 * a single sender, which the chat routes, the message routes and the connection handler share.
 */
import { AttachmentStore } from '../attachments/attachment-store';
import type { Family } from '../service';
import { registerChatRoutes } from './chat-routes';
import { ChatViews } from './chat-views';
import { registerGroupRoutes } from './group-routes';
import { registerHistoryRoutes } from './history-routes';
import { inviteSchema, registerInviteRoutes } from './invite-routes';
import { registerMessageRoutes } from './message-routes';
import { MessageSender } from './message-sender';
import { MessageStore, messageSchema } from './message-store';
import { MessageViews } from './message-views';
import { registerTyping } from './typing';

/** Chats and the messages of plain ones. */
export const chats: Family = {
  name: 'chats',
  schema: [
    ...messageSchema,
    ...inviteSchema,
    // Without these the deletion of one chat reads what belongs to all: other indexes leave deleted messages out.
    'CREATE INDEX messagesOfChat ON messages (chatId)',
    'CREATE INDEX groupInvitesOfChat ON groupInvites (chatId)',
    `CREATE TABLE groupRemovals (
      chatId TEXT NOT NULL REFERENCES chats (id) ON DELETE CASCADE, userId TEXT NOT NULL REFERENCES users (id),
      removedAt INTEGER NOT NULL, PRIMARY KEY (chatId, userId)
    ) WITHOUT ROWID`,
  ],
  start(service) {
    const { database, clock, people, realtime, timeline, objects, retirement } = service;
    // The order follows the constructors: the message store takes the attachment store, the
    // message views take both, and the sender takes all three.
    const attachments = new AttachmentStore(database, objects, clock, service.settings.videoPreparationMs);
    const messages = new MessageStore(database, clock, timeline, attachments);
    const messageViews = new MessageViews(database, people, messages, attachments);
    const sender = new MessageSender(service, messages, messageViews, attachments);
    const chatViews = new ChatViews(database, clock, people, realtime, service.chats, messages, attachments);
    // A function rather than a value, so the routes read the current state at each request and not
    // the one at start.
    const isRetired = () => retirement.isRetired;

    registerChatRoutes(service, chatViews, sender, attachments, isRetired);
    registerGroupRoutes(service, isRetired);
    registerHistoryRoutes(service, messages, messageViews);
    registerMessageRoutes(service, messages, messageViews, sender);
    registerInviteRoutes(service);
    // Each new connection is handed to the sender, which delivers what was waiting for it.
    realtime.onConnected((connection) => sender.deliverWaiting(connection));
    return registerTyping(service);
  },
};
