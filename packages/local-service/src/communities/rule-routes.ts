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
    rights.rulesOf(placeId).map(({ id, targetType, targetId, allow, deny }) => ({
      id,
      targetType,
      targetId,
      allow: namesOf(allow),
      deny: namesOf(deny),
    }));

  const save = (
    { userId, community, rights, place, placeId }: MemberRequest & { place: Place; placeId: string },
    body: Fields,
  ) => {
    const targetType = body.choice('targetType', ['role', 'member']);
    const targetId = body.uuid('targetId');
    const allow = readMask(body, 'allow');
    const deny = readMask(body, 'deny') & ~allow;
    const old = rights
      .rulesOf(placeId)
      .find((rule) => rule.targetType === targetType && rule.targetId === targetId);
    if (targetType === 'role' && !rights.roles.has(targetId)) throw notFound('Community role not found');
    if (targetType === 'member' && !old && !rights.isMember(targetId)) {
      throw notFound('Community member not found');
    }
    if (targetId === rights.ownerId) throw badRequest('The owner holds every permission');
    // Members can't give permissions, to themselves or others, that their roles don't include.
    const held = rights.inCommunity(userId) | rights.inPlace(userId, place);
    const [missing] = namesOf(allow & ~(old?.allow ?? 0) & ~held);
    if (missing) throw forbidden(`Missing permission: ${missing}`);

    directory.change(community.id, () => {
      if (old && allow + deny === 0) database.run('DELETE FROM permissionRules WHERE id = ?', old.id);
      else if (old) {
        database.run(
          'UPDATE permissionRules SET allow = ?, deny = ?, keptFrom = NULL WHERE id = ?',
          allow,
          deny,
          old.id,
        );
      } else if (allow + deny > 0) {
        database.run(
          `INSERT INTO permissionRules
             (id, communityId, categoryId, channelId, targetType, targetId, allow, deny)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
          randomUUID(),
          community.id,
          place.id ? null : place.categoryId,
          place.id ?? null,
          targetType,
          targetId,
          allow,
          deny,
        );
      }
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
    if (!rule) return {};
    rights.require(
      userId,
      'MANAGE_CHANNELS',
      rule.channelId ? rights.channels.get(rule.channelId) : { categoryId: rule.categoryId },
    );
    directory.change(community.id, () => database.run('DELETE FROM permissionRules WHERE id = ?', rule.id));
    return {};
  });

  http.get('/communities/:communityId/channels/:channelId/effective-permissions', async (request) => {
    const { userId, rights, channel } = directory.requireChannel(request);
    return {
      permissions: namesOf(rights.inPlace(userId, channel)),
      details: rights.explain(userId, channel),
    };
  });
}
