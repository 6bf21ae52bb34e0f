/*
 * Serves the rules that allow or deny permissions in one category or channel, for a role or a
 * single member. ofCategory and ofChannel check the request and return the same shape, so present
 * and save work for either kind of place. One target can have several rules in a place at
 * different depths; clients see them merged into one, and save turns an edit of that merged view
 * back into changes of the stored rows. Channels without rules of their own are reported as
 * synced.
 */
import { randomUUID } from 'node:crypto';
import type { FastifyRequest } from 'fastify';
import { Fields } from '../core/fields';
import { badRequest, forbidden, notFound } from '../core/http-error';
import { pathPart } from '../core/http-server';
import type { Service } from '../service';
import type { CommunityDirectory, MemberRequest } from './community-directory';
import type { RuleRow } from './community-tables';
import { namesOf, readMask } from './permissions';

/** A category, or a channel in one. */
interface Place {
  categoryId: string | null;
  id?: string;
}

/** Rules by which categories and channels change the permissions that roles give. */
export function registerRuleRoutes({ http, database }: Service, directory: CommunityDirectory): void {
  // The right is asked for in the category itself, so rules there count in deciding who may edit
  // them.
  const ofCategory = (request: FastifyRequest) => {
    const member = directory.requireCategory(request);
    const place: Place = { categoryId: member.category.id };
    member.rights.require(member.userId, 'MANAGE_CHANNELS', place);
    return { ...member, place, placeId: member.category.id };
  };
  const ofChannel = (request: FastifyRequest) => {
    const member = directory.requireChannel(request);
    member.rights.require(member.userId, 'MANAGE_CHANNELS', member.channel);
    return { ...member, place: member.channel, placeId: member.channel.id };
  };
  const present = ({ rights, placeId }: { placeId: string } & MemberRequest) =>
    withoutDepth(rights.rulesOf(placeId)).map(({ id, targetType, targetId, allow, deny }) => ({
      id,
      targetType,
      targetId,
      allow: namesOf(allow),
      deny: namesOf(deny),
    }));

  // Works on the difference between what is asked and the merged old rule. Bits that stay the same
  // keep the depth they are stored at; changed ones are cleared at every depth and then written
  // once.
  const save = (
    { userId, community, rights, place, placeId }: MemberRequest & { place: Place; placeId: string },
    body: Fields,
  ) => {
    const targetType = body.choice('targetType', ['role', 'member']);
    const targetId = body.uuid('targetId');
    const allow = readMask(body, 'allow');
    // Allowing wins when a permission is in both lists: allow 0b011 with deny 0b110 leaves deny
    // 0b100.
    const deny = readMask(body, 'deny') & ~allow;
    const rules = rights.rulesOf(placeId);
    const old = withoutDepth(rules).find(
      (rule) => rule.targetType === targetType && rule.targetId === targetId,
    );
    if (targetType === 'role' && !rights.roles.has(targetId)) throw notFound('Community role not found');
    // Someone who is no longer a member can't get a first rule, but one that is already there can
    // still be edited.
    if (targetType === 'member' && !old && !rights.isMember(targetId)) {
      throw notFound('Community member not found');
    }
    if (targetId === rights.ownerId) throw badRequest('The owner holds every permission');
    // Members can't give permissions, to themselves or others, that their roles don't include.
    const held = rights.inCommunity(userId) | rights.inPlace(userId, place);
    // Only newly allowed bits are checked, so what the rule allows already can be sent back by
    // someone who lacks it.
    const [missing] = namesOf(allow & ~(old?.allow ?? 0) & ~held);
    if (missing) throw forbidden(`Missing permission: ${missing}`);

    // From allow 0b001 to 0b011, with deny as before, this is 0b010.
    const changed = (allow ^ (old?.allow ?? 0)) | (deny ^ (old?.deny ?? 0));
    // So that it doesn't win over what is decided for a member by name.
    const depth = targetType === 'role' ? Math.max(0, ...rules.map((rule) => rule.depth)) : 0;
    // Alone, the rule for all would keep out whom the others let in.
    const isForAll = rights.roles.get(targetId)?.isEveryone ? 1 : 0;
    // The order matters: old bits are cleared before new ones are written, and rows left with
    // nothing are deleted last.
    directory.change(community.id, () => {
      // With keptFrom empty, a rule counts as the channel's own, and moving the channel into a
      // category no longer deletes it. For the base role the last condition is 1, so this takes in
      // every rule of the channel.
      database.run(
        'UPDATE permissionRules SET keptFrom = NULL WHERE channelId = ? AND (targetId = ? OR ?)',
        placeId,
        targetId,
        isForAll,
      );
      // Without this, a permission switched from deny to allow would stay denied by a row at
      // another depth. One of channelId and categoryId is empty, so coalesce gives the place.
      database.run(
        `UPDATE permissionRules SET allow = allow & ~?1, deny = deny & ~?1
         WHERE coalesce(channelId, categoryId) = ?2 AND communityId = ?3 AND targetId = ?4`,
        changed,
        placeId,
        community.id,
        targetId,
      );
      // If the target already has a row here that conflicts, the changed bits are added to it and
      // its other bits stay. A channel's rule leaves categoryId empty, which the coalesce above
      // relies on.
      database.run(
        `INSERT INTO permissionRules
           (id, communityId, categoryId, channelId, depth, targetType, targetId, allow, deny)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
         ON CONFLICT DO UPDATE SET allow = allow | excluded.allow, deny = deny | excluded.deny`,
        randomUUID(),
        community.id,
        place.id ? null : place.categoryId,
        place.id ?? null,
        depth,
        targetType,
        targetId,
        allow & changed,
        deny & changed,
      );
      // In SQLite | binds tighter than =, so this reads (allow | deny) = 0. It also removes the
      // row just written when the edit only took bits away.
      database.run('DELETE FROM permissionRules WHERE communityId = ? AND allow | deny = 0', community.id);
    });
    return {};
  };

  const categoryRules = '/communities/:communityId/categories/:categoryId/permission-overrides';
  http.get(categoryRules, async (request) => ({ overrides: present(ofCategory(request)) }));
  http.put(categoryRules, async (request) => save(ofCategory(request), new Fields(request.body)));

  const channelRules = '/communities/:communityId/channels/:channelId/permission-overrides';
  http.get(channelRules, async (request) => {
    const overrides = present(ofChannel(request));
    return { overrides, syncState: overrides.length > 0 ? 'custom' : 'synced' };
  });
  http.put(channelRules, async (request) => save(ofChannel(request), new Fields(request.body)));
  // Deletes the channel's rules at all depths, including those kept from a former category, so
  // that the next read reports it as synced.
  http.post(`${channelRules}/sync`, async (request) => {
    const { community, channel } = ofChannel(request);
    directory.change(community.id, () =>
      database.run('DELETE FROM permissionRules WHERE channelId = ?', channel.id),
    );
    return {};
  });

  http.delete('/communities/:communityId/permission-overrides/:ruleId', async (request) => {
    const { userId, community, rights } = directory.requireMember(request);
    const rule = database.get<RuleRow>(
      'SELECT * FROM permissionRules WHERE id = ? AND communityId = ?',
      pathPart(request, 'ruleId'),
      community.id,
    );
    // A rule that is already gone counts as deleted, so the request can be repeated.
    if (!rule) return {};
    rights.require(
      userId,
      'MANAGE_CHANNELS',
      rule.channelId ? rights.channels.get(rule.channelId) : { categoryId: rule.categoryId },
    );
    // Clients see one merged rule under the id of one row, so all rows of that target in that
    // place go together. Deleting by id alone would leave the other depths in force.
    directory.change(community.id, () =>
      database.run(
        `DELETE FROM permissionRules WHERE communityId = ? AND targetId = ? AND coalesce(channelId, categoryId) = ?`,
        community.id,
        rule.targetId,
        rule.channelId ?? rule.categoryId,
      ),
    );
    return {};
  });

  // Answers for the asking member only, and needs no right to manage channels.
  http.get('/communities/:communityId/channels/:channelId/effective-permissions', async (request) => {
    const { userId, rights, channel } = directory.requireChannel(request);
    return {
      permissions: namesOf(rights.inPlace(userId, channel)),
      details: rights.explain(userId, channel),
    };
  });
}

/** What a place decides for each role and member, as those who manage it see it. */
function withoutDepth(rules: readonly RuleRow[]): RuleRow[] {
  // Merges by target: a row that allows 0b01 and another that denies 0b10 become one with both.
  // The id and other fields come from the last row of the target, while its place in the list
  // comes from the first.
  const byTarget = new Map<string, RuleRow>();
  for (const rule of rules) {
    const { allow, deny } = byTarget.get(rule.targetId) ?? { allow: 0, deny: 0 };
    byTarget.set(rule.targetId, { ...rule, allow: rule.allow | allow, deny: rule.deny | deny });
  }
  return [...byTarget.values()];
}
