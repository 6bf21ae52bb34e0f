/*
 * Serves the layout of a community: its categories, its channels, their order, and each member's
 * pinned channels. Routes check rights and input first, then write inside directory.change,
 * working out new orders from the rights read before it. Two helpers carry most moves:
 * keepCategoryRules copies a category's rules to channels that leave for no category, and place
 * stores category and position, dropping such copies once a channel enters a category. Positions
 * are written as list indexes, so a list must hold all channels of its category. Pins belong to
 * one member, so they need no MANAGE_CHANNELS and don't go through directory.change.
 */
import { randomUUID } from 'node:crypto';
import { isPlainRecord } from '@nadri/shared/values';
import { Fields } from '../core/fields';
import { badRequest, conflict, notFound } from '../core/http-error';

import { isoTime } from '../core/time';
import type { Service } from '../service';
import { type ChannelGroup, completeOrder } from './channel-order';
import type { CommunityDirectory, MemberRequest } from './community-directory';
import { readName } from './community-input';
import type { CommunityRights } from './community-rights';
import { readCryptoMode } from './community-routes';
import type { CategoryRow, ChannelRow } from './community-tables';
import type { CommunityViews } from './community-views';
import { NO_PERMISSIONS } from './permissions';

/**
 * Bounds the lists of categories, groups and pins in a request too, not just channels.
 */
const MOST_CHANNELS = 2000;

/** Categories and channels, their order, and which channels each member has pinned. */
export function registerStructureRoutes(
  service: Service,
  directory: CommunityDirectory,
  views: CommunityViews,
): void {
  const { http, database } = service;

  // Null stands for no category and passes.
  const requireCategory = (rights: CommunityRights, categoryId: string | null): void => {
    if (categoryId !== null && !rights.categories.has(categoryId)) {
      throw notFound('Community category not found');
    }
  };
  // Keeps the order in which rights lists the channels, and the callers number them by it.
  const channelsIn = (rights: CommunityRights, categoryId: string | null) =>
    [...rights.channels.values()].filter((channel) => channel.categoryId === categoryId).map(({ id }) => id);
  // Puts the channels into the category, numbered from 0 in the order given. Channels left out
  // keep their old numbers, so callers pass the full list.
  const place = (categoryId: string | null, channelIds: readonly string[]) => {
    for (const [position, id] of channelIds.entries()) {
      // Whatever category it comes into, it follows that. Earlier versions left it closed, and so it stays until it moves.
      if (categoryId) {
        // Has to run before the update below, as it compares with the category still stored. A
        // channel that is only renumbered within its category keeps its rules; one that comes from
        // elsewhere loses those with keptFrom set, but not its own.
        database.run(
          `DELETE FROM permissionRules WHERE channelId = ? AND keptFrom IS NOT NULL
             AND NOT EXISTS (SELECT 1 FROM communityChannels WHERE id = channelId AND categoryId = ?)`,
          id,
          categoryId,
        );
      }
      database.run(
        'UPDATE communityChannels SET categoryId = ?, position = ? WHERE id = ?',
        categoryId,
        position,
        id,
      );
    }
  };
  const placeCategories = (ids: readonly string[]) => {
    for (const [position, id] of ids.entries()) {
      database.run('UPDATE communityCategories SET position = ? WHERE id = ?', position, id);
    }
  };

  /**
   * Channels that are private because of their category stay private without one, whether it is deleted or they are
   * dragged past its end. They take its rules along, but for what their own ones decide in any case.
   */
  const keepCategoryRules = (rights: CommunityRights, channelIds: readonly string[]) => {
    // Callers run this in the same change as the move, so a channel is never stored outside its
    // category without the rules that closed it.
    for (const channelId of channelIds) {
      const { communityId, categoryId } = rights.channels.get(channelId) as ChannelRow;
      // Reordering passes every channel that ends up without a category, including those that had
      // none before. These have nothing to take along.
      if (!categoryId) continue;
      const own = rights.rulesOf(channelId);
      // One deeper than the channel's deepest own rule, so the copies stay apart from its own:
      // depths 0 and 1 give 2, and a channel without rules gives 1.
      const depth = 1 + Math.max(0, ...own.map((rule) => rule.depth));
      for (const { targetType, targetId, allow, deny } of rights.rulesOf(categoryId)) {
        // Gathers what the channel's own rules settle, for this target or for everyone. If the
        // category allows 0b011 and the channel denies everyone 0b001, only 0b010 is copied.
        // Copying the rest too would bring back what the channel had overruled.
        const decided = own
          .filter((rule) => rule.targetId === targetId || rights.roles.get(rule.targetId)?.isEveryone)
          .reduce((mask, rule) => mask | rule.allow | rule.deny, NO_PERMISSIONS);
        if (!((allow | deny) & ~decided)) continue;
        // keptFrom marks the row as a copy and names its category. By that mark, place can later
        // delete it without touching the channel's own rules.
        database.run(
          `INSERT INTO permissionRules
             (id, communityId, channelId, depth, targetType, targetId, allow, deny, keptFrom)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
          randomUUID(),
          communityId,
          channelId,
          depth,
          targetType,
          targetId,
          allow & ~decided,
          deny & ~decided,
          categoryId,
        );
      }
    }
  };

  const categories = '/communities/:communityId/categories';
  http.post(categories, async (request) => {
    const { userId, community, rights } = directory.requireMember(request);
    rights.require(userId, 'MANAGE_CHANNELS');
    const name = readName(new Fields(request.body), 'Category name is required');
    // Goes last: with two categories at 0 and 1, the new one gets 2.
    const category: CategoryRow = { id: randomUUID(), name, position: rights.categories.size };
    directory.change(community.id, () => {
      database.run(
        'INSERT INTO communityCategories (id, communityId, name, position) VALUES (?, ?, ?, ?)',
        category.id,
        community.id,
        name,
        category.position,
      );
    });
    return { category };
  });

  http.patch(`${categories}/:categoryId`, async (request) => {
    const { userId, community, rights, category } = directory.requireCategory(request);
    rights.require(userId, 'MANAGE_CHANNELS');
    const name = readName(new Fields(request.body), 'Category name is required');
    directory.change(community.id, () =>
      database.run('UPDATE communityCategories SET name = ? WHERE id = ?', name, category.id),
    );
    return { category: { ...category, name } };
  });

  http.delete(`${categories}/:categoryId`, async (request) => {
    const { userId, community, rights, category } = directory.requireCategory(request);
    rights.require(userId, 'MANAGE_CHANNELS');
    // Rules are copied and channels moved out while the category still exists, then it is deleted
    // and the others close the gap. Its channels follow those that had no category: a and b there
    // and c here become 0, 1 and 2.
    directory.change(community.id, () => {
      keepCategoryRules(rights, channelsIn(rights, category.id));
      place(null, [...channelsIn(rights, null), ...channelsIn(rights, category.id)]);
      database.run('DELETE FROM communityCategories WHERE id = ?', category.id);
      placeCategories([...rights.categories.keys()].filter((id) => id !== category.id));
    });
    return {};
  });

  const channels = '/communities/:communityId/channels';
  http.post(channels, async (request) => {
    const member = directory.requireMember(request);
    const { userId, community, rights } = member;
    const body = new Fields(request.body);
    const requestId = body.optionalText('creationRequestId', { max: 128 });
    // Holds the user and community too, so the same request id from another member or for another
    // community is a different request.
    const creationRequest = requestId && `${userId}:${community.id}:${requestId}`;
    const created =
      creationRequest &&
      database.get<{ id: string }>(
        'SELECT id FROM communityChannels WHERE creationRequest = ?',
        creationRequest,
      );
    // A repeated request gets the channel made the first time instead of a second one. This comes
    // before the rights check, so a retry is answered even if the member has lost MANAGE_CHANNELS
    // since.
    if (created) return { channel: views.channel(member, created.id) };

    rights.require(userId, 'MANAGE_CHANNELS');
    const categoryId = body.optionalUuid('categoryId') ?? null;
    requireCategory(rights, categoryId);
    const channel = {
      name: readName(body, 'Channel name is required'),
      type: body.choice('type', ['text', 'voice']),
      categoryId,
      cryptoMode: readCryptoMode(service, body),
      creationRequest,
    };
    const id = directory.change(community.id, () => directory.addChannel(community.id, channel));
    return { channel: views.channel(member, id) };
  });

  http.patch(`${channels}/reorder`, async (request) => {
    const { userId, community, rights } = directory.requireMember(request);
    rights.require(userId, 'MANAGE_CHANNELS');
    const expected = new Fields(request.query).optionalTime('expectedCommunityUpdatedAt');
    const body = new Fields(request.body);
    const categoryIds = body.textList('categoryIds', MOST_CHANNELS);
    const groups = readGroups(body);
    // Lets completeOrder tell which channels the member could have named, as a client can't list
    // those it doesn't see.
    const isVisible = (id: string) => rights.mayView(userId, rights.channels.get(id) as ChannelRow);
    const order = completeOrder(groups, [...rights.channels.values()], isVisible);
    // Equal count, no repeats and only known ids together mean that each category is named exactly
    // once. Of A and B, the list [A, A] has the right length but fails on the repeat.
    const namesAllCategories =
      categoryIds.length === rights.categories.size &&
      new Set(categoryIds).size === categoryIds.length &&
      categoryIds.every((id) => rights.categories.has(id)) &&
      groups.every(({ categoryId }) => categoryId === null || rights.categories.has(categoryId));
    // Clients may leave the time out, and are then held only to the checks of the lists.
    const isOutdated = expected !== undefined && expected !== community.updatedAt;
    if (!order || !namesAllCategories || isOutdated) throw conflict('The community has changed meanwhile');
    // Outside its category a channel loses the category's rules.
    for (const [categoryId, channelIds] of order) {
      for (const id of channelIds) {
        const channel = rights.channels.get(id) as ChannelRow;
        // Asked in the place the channel leaves, and only for those that change category. Mere
        // reordering needs just the right in the community, checked above.
        if (channel.categoryId !== categoryId) rights.require(userId, 'MANAGE_CHANNELS', channel);
      }
    }
    directory.change(community.id, () => {
      // Comes before the moves and uses the old rights, where each channel still has the category
      // it is leaving.
      keepCategoryRules(rights, order.get(null) ?? []);
      placeCategories(categoryIds);
      for (const [categoryId, channelIds] of order) place(categoryId, channelIds);
    });
    // Read again after the change, so the client gets the time to send as
    // expectedCommunityUpdatedAt with its next order.
    return { communityUpdatedAt: isoTime(directory.require(community.id).updatedAt) };
  });

  http.patch(`${channels}/:channelId`, async (request) => {
    const member = directory.requireChannel(request);
    const { userId, community, rights, channel } = member;
    rights.require(userId, 'MANAGE_CHANNELS', channel);
    const body = new Fields(request.body);
    const name = body.has('name') ? readName(body, 'Channel name is required') : channel.name;
    // Null or no value takes the channel out of its category, while leaving the field out keeps it
    // there.
    const categoryId = body.has('categoryId')
      ? (body.optionalUuid('categoryId') ?? null)
      : channel.categoryId;
    requireCategory(rights, categoryId);
    // Without the channel itself, so that position counts places among the others: 1 in [a, b]
    // gives [a, channel, b]. A position past the end puts it last.
    const others = channelsIn(rights, categoryId).filter((id) => id !== channel.id);
    const isMoved = categoryId !== channel.categoryId;
    // Without a position, a moved channel goes to the end of its new category, and one that stays
    // keeps its place.
    const position = body.has('position')
      ? body.integer('position')
      : isMoved
        ? others.length
        : channel.position;
    directory.change(community.id, () => {
      // The category it leaves is numbered anew to close the gap. Rules are copied only on the way
      // to no category, as in another one the channel follows the rules there.
      if (isMoved) {
        if (!categoryId) keepCategoryRules(rights, [channel.id]);
        place(
          channel.categoryId,
          channelsIn(rights, channel.categoryId).filter((id) => id !== channel.id),
        );
      }
      place(categoryId, others.toSpliced(position, 0, channel.id));
      database.run('UPDATE communityChannels SET name = ? WHERE id = ?', name, channel.id);
      // The name is stored with the chat as well, so both are changed together.
      database.run('UPDATE chats SET title = ? WHERE id = ?', name, channel.chatId);
    });
    return { channel: views.channel(member, channel.id) };
  });

  http.delete(`${channels}/:channelId`, async (request) => {
    const { userId, community, rights, channel } = directory.requireChannel(request);
    rights.require(userId, 'MANAGE_CHANNELS', channel);
    // Voice channels don't count: a community with one text and three voice channels still asks
    // for confirmation before the text one goes.
    const isLast =
      channel.type === 'text' &&
      [...rights.channels.values()].filter(({ type }) => type === 'text').length === 1;
    if (isLast && new Fields(request.body).value('confirmLastTextChannel') !== true) {
      throw conflict('This is the last text channel');
    }
    directory.change(community.id, () => {
      directory.deleteChannel(channel);
      // The rights date from before the deletion and still list the channel, so it is filtered out
      // before the rest are numbered anew.
      place(
        channel.categoryId,
        channelsIn(rights, channel.categoryId).filter((id) => id !== channel.id),
      );
    });
    return {};
  });

  /** Only those that the member still sees. */
  const pinnedChannels = ({ userId, community, rights }: MemberRequest) =>
    database
      .all<{ channelId: string }>(
        `SELECT channelId FROM channelSettings WHERE communityId = ? AND userId = ? AND pinPosition IS NOT NULL
         ORDER BY pinPosition`,
        community.id,
        userId,
      )
      .map(({ channelId }) => channelId)
      .filter((id) => rights.mayView(userId, rights.channels.get(id) as ChannelRow));
  // A null position unpins but keeps the row, and on conflict only pinPosition changes, so other
  // settings in it stay.
  const pin = ({ userId, community }: MemberRequest, channelId: string, position: number | null) =>
    database.run(
      `INSERT INTO channelSettings (communityId, userId, channelId, pinPosition) VALUES (?, ?, ?, ?)
       ON CONFLICT (communityId, userId, channelId) DO UPDATE SET pinPosition = excluded.pinPosition`,
      community.id,
      userId,
      channelId,
      position,
    );

  http.get('/communities/:communityId/pinned-channels', async (request) => ({
    channelIds: pinnedChannels(directory.requireMember(request)),
  }));
  http.put(`${channels}/:channelId/pin`, async (request) => {
    const member = directory.requireChannel(request);
    // Reading and writing in one transaction keeps another pin from coming between them. A new pin
    // goes last, and one that is already there keeps its place. All are numbered from 0 again,
    // which closes gaps.
    return database.write(() => {
      const pinned = pinnedChannels(member);
      if (!pinned.includes(member.channel.id)) pinned.push(member.channel.id);
      for (const [position, id] of pinned.entries()) pin(member, id, position);
      return { channelIds: pinned };
    });
  });
  http.delete(`${channels}/:channelId/pin`, async (request) => {
    const member = directory.requireChannel(request);
    // Leaves a gap: of pins at 0, 1 and 2, removing the middle one leaves 0 and 2. The order still
    // holds, as pins are only sorted by position.
    pin(member, member.channel.id, null);
    return { channelIds: pinnedChannels(member) };
  });
  http.patch('/communities/:communityId/pinned-channels/reorder', async (request) => {
    const member = directory.requireMember(request);
    const channelIds = new Fields(request.body).textList('channelIds', MOST_CHANNELS);
    return database.write(() => {
      const pinned = pinnedChannels(member);
      // The list must be the visible pins in another order. For pins a and b, [a, a, b] passes
      // this test, with two distinct known ids, and is caught by the length below.
      const isSame =
        new Set(channelIds).size === pinned.length && channelIds.every((id) => pinned.includes(id));
      if (!isSame || channelIds.length !== pinned.length) throw conflict('The pinned channels have changed');
      for (const [position, id] of channelIds.entries()) pin(member, id, position);
      return { channelIds };
    });
  });
}

/**
 * Only the form is checked here: each group must be an object, and one without a category id holds
 * the channels outside categories. Whether the ids exist is for the reorder route to find out.
 */
function readGroups(body: Fields): ChannelGroup[] {
  return body.list('channelGroups', MOST_CHANNELS).map((group) => {
    if (!isPlainRecord(group)) throw badRequest('channelGroups must hold objects');
    const fields = new Fields(group);
    return {
      categoryId: fields.optionalUuid('categoryId') ?? null,
      channelIds: fields.textList('channelIds', MOST_CHANNELS),
    };
  });
}
