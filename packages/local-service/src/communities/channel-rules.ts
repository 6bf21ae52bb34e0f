/*
 * Answers questions about rights, readers and notifications for chats that belong to a community's
 * channel. Each answer begins by locating the channel of the chat; when there is none, the result
 * is empty, false or null. Nothing is cached here, so a changed rule or setting is looked up again
 * with the next question.
 */
import type { CommunityPermission } from '@nadri/shared/communities/permissions';
import type { ChannelNotificationPolicy, ChannelRules } from '../chats/chat-directory';
import type { Database } from '../core/database';
import type { Clock } from '../core/time';
import type { CommunityDirectory } from './community-directory';
import { type ChannelSettingsRow, isMuted } from './community-tables';
import { maskOf } from './permissions';

/** Answers the questions of the chats family about chats that belong to a community's channel. */
export function channelRules(database: Database, clock: Clock, directory: CommunityDirectory): ChannelRules {
  const find = (chatId: string) => directory.locate('chatId', chatId);
  const may = (userId: string, chatId: string, permission: CommunityPermission) => {
    const found = find(chatId);
    // Rights in a channel are a bit mask, and a shared bit means that the permission is held.
    return found !== null && (found.rights.inPlace(userId, found.channel) & maskOf(permission)) !== 0;
  };

  const notificationPolicy = (userId: string, chatId: string): ChannelNotificationPolicy | null => {
    const found = find(chatId);
    if (!found?.rights.isMember(userId)) return null;
    const { community, rights, channel } = found;
    const member = directory.member(community.id, userId);
    const own = database.get<ChannelSettingsRow>(
      'SELECT * FROM channelSettings WHERE communityId = ? AND userId = ? AND channelId = ?',
      community.id,
      userId,
      channel.id,
    );
    // The channel's own mode wins unless it is inherit. Muting is different: either the member's
    // or the channel's mute silences the channel. So a channel set to mentions stays audible under
    // a member mode of nothing, but not under a muted community.
    const mode = own && own.mode !== 'inherit' ? own.mode : member.mode;
    return {
      enabled: mode !== 'nothing' && !isMuted(member, clock()) && !(own && isMuted(own, clock())),
      mentionsOnly: mode === 'mentions',
      suppressMassMentions: member.suppressMassMentions === 1,
      suppressRoleMentions: member.suppressRoleMentions === 1,
      roleIds: rights.rolesOf(userId).map(({ id }) => id),
    };
  };

  return {
    readers(chatId) {
      const found = find(chatId);
      return found ? found.rights.readers(found.channel) : [];
    },
    can: (userId, chatId, permission) => may(userId, chatId, permission as CommunityPermission),
    describe(chatId) {
      const found = find(chatId);
      return (
        found && {
          communityId: found.community.id,
          channelId: found.channel.id,
          communityName: found.community.name,
          channelName: found.channel.name,
        }
      );
    },
    roleHolders(chatId, roleId) {
      const found = find(chatId);
      if (!found) return [];
      const { rights, channel } = found;
      // Only holders who can read the channel count.
      return rights.readers(channel).filter((id) => rights.rolesOf(id).some((role) => role.id === roleId));
    },
    mayMention(userId, chatId, { type, roleId = '', channelId = '' }) {
      const found = find(chatId);
      if (!found) return false;
      const { rights } = found;
      if (type === 'channel') {
        const channel = rights.channels.get(channelId);
        return channel !== undefined && rights.mayView(userId, channel);
      }
      // Whatever is neither a channel nor a role, such as everyone, needs the right to manage
      // messages.
      if (type !== 'role') return may(userId, chatId, 'MANAGE_MESSAGES');
      const role = rights.roles.get(roleId);
      return (
        role !== undefined &&
        role.isEveryone === 0 &&
        (role.mentionable === 1 || may(userId, chatId, 'MANAGE_ROLES'))
      );
    },
    // Somebody who shares two communities with the user is listed twice.
    coMembers: (userId) =>
      directory.ofMember(userId).flatMap((community) => directory.rights(community).memberIds),
    announcesMention(userId, chatId, type) {
      const settings = notificationPolicy(userId, chatId);
      // A disabled policy silences direct mentions too; otherwise these are announced whatever the
      // suppress settings say.
      if (!settings?.enabled) return false;
      if (type === 'role') return !settings.suppressRoleMentions;
      return type === 'user' || !settings.suppressMassMentions;
    },
    notificationPolicy,
  };
}
