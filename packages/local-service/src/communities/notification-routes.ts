/*
 * Reads and changes a member's own notification settings, for a community and for single channels
 * in it. Community settings are columns of the membership row, while channel settings have a table
 * of their own whose rows appear only with the first change. Both patch handlers collect the given
 * fields with readChanges, write them in one database.write and notify the user, with an event
 * that carries only ids.
 */
import type { SqlValue } from '../core/database';
import { Fields } from '../core/fields';
import type { Service } from '../service';
import type { CommunityDirectory } from './community-directory';
import { readDeadline } from './community-input';
import type { ChannelSettingsRow } from './community-tables';
import type { CommunityViews } from './community-views';

const MODES = ['all', 'mentions', 'nothing'] as const;

/** Each member's notification settings. */
export function registerNotificationRoutes(
  { http, database, realtime, clock }: Service,
  directory: CommunityDirectory,
  views: CommunityViews,
): void {
  // The keys of the result come from the code and never from the body. That has to stay so,
  // because the channel route puts them into its SQL as column names. Fields that aren't sent are
  // left out and keep their stored value.
  const readChanges = (body: Fields, modes: readonly string[], flags: readonly string[]) => {
    const changes: Record<string, SqlValue> = {};
    if (body.has('mode')) changes['mode'] = body.choice('mode', modes);
    if (body.has('mutedUntil')) changes['mutedUntil'] = readDeadline(body, 'mutedUntil', clock);
    // SQLite has no boolean type: { muteIndefinitely: true } becomes { muteIndefinitely: 1 }.
    for (const flag of flags) if (body.has(flag)) changes[flag] = body.boolean(flag) ? 1 : 0;
    return changes;
  };

  const ofCommunity = '/communities/:communityId/notification-settings';
  http.get(ofCommunity, async (request) => {
    const { userId, community } = directory.requireMember(request);
    const member = directory.member(community.id, userId);
    return {
      settings: {
        mode: member.mode,
        suppressMassMentions: member.suppressMassMentions === 1,
        suppressRoleMentions: member.suppressRoleMentions === 1,
        ...views.muteFields(member),
      },
    };
  });
  http.patch(ofCommunity, async (request) => {
    const { userId, community } = directory.requireMember(request);
    const flags = ['muteIndefinitely', 'suppressMassMentions', 'suppressRoleMentions'];
    const changes = readChanges(new Fields(request.body), MODES, flags);
    database.write(() => {
      database.update('communityMembers', { communityId: community.id, userId }, changes);
      const event = { communityId: community.id };
      // Goes to the user's own clients only, since nobody else is affected by these settings.
      realtime.toUser(userId, 'community:notification-settings:updated', event);
    });
    return {};
  });

  const ofChannel = '/communities/:communityId/channels/:channelId/notification-settings';
  http.get(ofChannel, async (request) => {
    const { userId, community, channel } = directory.requireChannel(request);
    const row = database.get<ChannelSettingsRow>(
      'SELECT * FROM channelSettings WHERE communityId = ? AND userId = ? AND channelId = ?',
      community.id,
      userId,
      channel.id,
    );
    // Without a row the channel counts as not muted and its mode as 'inherit', the same as the
    // defaults of the table.
    const mute = views.muteFields(row ?? { mutedUntil: null, muteIndefinitely: 0 });
    return { override: { mode: row?.mode ?? 'inherit', ...mute } };
  });
  http.patch(ofChannel, async (request) => {
    const { userId, community, channel } = directory.requireChannel(request);
    // Only a channel can fall back to the community's mode, so 'inherit' is allowed here and not
    // above.
    const changes = readChanges(new Fields(request.body), ['inherit', ...MODES], ['muteIndefinitely']);
    database.write(() => {
      // One upsert for each field, since the row may not exist yet. A first change with only mode
      // 'mentions' inserts the row with muteIndefinitely at its default of 0; a later one that
      // sends mutedUntil updates that column and leaves the mode alone.
      for (const [column, value] of Object.entries(changes)) {
        database.run(
          `INSERT INTO channelSettings (communityId, userId, channelId, ${column}) VALUES (?, ?, ?, ?)
           ON CONFLICT (communityId, userId, channelId) DO UPDATE SET ${column} = excluded.${column}`,
          community.id,
          userId,
          channel.id,
          value,
        );
      }
      const event = { communityId: community.id, channelId: channel.id };
      realtime.toUser(userId, 'community:notification-settings:updated', event);
    });
    return {};
  });
}
