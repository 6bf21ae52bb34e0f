import { COMMUNITY_PERMISSIONS, type CommunityPermission } from '@nadri/shared/communities/permissions';
import type { Database } from '../core/database';
import { forbidden } from '../core/http-error';
import type { CategoryRow, ChannelRow, CommunityRow, RoleRow, RuleRow } from './community-tables';
import { ALL_PERMISSIONS, maskOf, NO_PERMISSIONS, type PermissionMask } from './permissions';

/** Where a channel's or category's own rules apply. */
type Place = Pick<ChannelRow, 'categoryId'> & { id?: string };

/** One layer of rules as it applies to one member. */
interface Layer {
  allow: PermissionMask;
  deny: PermissionMask;
  source: string;
}

const VIEW = maskOf('VIEW_CHANNEL');

/**
 * The rights of all members in a community, as of when this was read. All families check rights here, and a channel
 * with thousands of readers is checked with every message.
 */
export class CommunityRights {
  readonly ownerId: string;
  /** Lowest first. */
  readonly roles = new Map<string, RoleRow>();
  readonly categories = new Map<string, CategoryRow>();
  /** As the sidebar shows them: those without a category first. */
  readonly channels = new Map<string, ChannelRow>();
  readonly #everyone: RoleRow;
  /** The base role included. */
  readonly #rolesByMember = new Map<string, readonly RoleRow[]>();
  /** In the order in which they apply. Of those beside each other, the member's own one comes last. */
  readonly #rulesByPlace = new Map<string, RuleRow[][]>();
  readonly #readersByRules = new Map<string, string[]>();

  constructor(database: Database, { id, ownerId }: CommunityRow) {
    this.ownerId = ownerId;
    for (const role of database.all<RoleRow>(
      'SELECT * FROM communityRoles WHERE communityId = ? ORDER BY position, createdAt, id',
      id,
    )) {
      this.roles.set(role.id, role);
    }
    const everyone = [...this.roles.values()].find(({ isEveryone }) => isEveryone);
    if (!everyone) throw new Error('The community has no base role');
    this.#everyone = everyone;

    const onlyEveryone = [everyone];
    for (const { userId } of database.all<{ userId: string }>(
      'SELECT userId FROM communityMembers WHERE communityId = ? ORDER BY joinedAt, userId',
      id,
    )) {
      this.#rolesByMember.set(userId, onlyEveryone);
    }
    for (const { userId, roleId } of database.all<{ userId: string; roleId: string }>(
      `SELECT userId, roleId FROM communityRoleHolders JOIN communityRoles ON communityRoles.id = roleId
       WHERE communityRoleHolders.communityId = ? ORDER BY userId, position DESC`,
      id,
    )) {
      const role = this.roles.get(roleId);
      const held = this.#rolesByMember.get(userId) ?? onlyEveryone;
      if (role) this.#rolesByMember.set(userId, [...held.slice(0, -1), role, everyone]);
    }

    for (const category of database.all<CategoryRow>(
      'SELECT id, name, position FROM communityCategories WHERE communityId = ? ORDER BY position, id',
      id,
    )) {
      this.categories.set(category.id, category);
    }
    for (const channel of database.all<ChannelRow>(
      `SELECT channels.id, channels.communityId, categoryId, channels.name, type, channels.position, chatId
       FROM communityChannels AS channels LEFT JOIN communityCategories AS categories ON categories.id = categoryId
       WHERE channels.communityId = ?
       ORDER BY coalesce(categories.position, -1), categoryId, channels.position, channels.id`,
      id,
    )) {
      this.channels.set(channel.id, channel);
    }
    const isOfAll = ({ targetId }: RuleRow) => targetId === everyone.id;
    for (const rule of database.all<RuleRow>(
      'SELECT * FROM permissionRules WHERE communityId = ? ORDER BY targetId = ? DESC, depth DESC',
      id,
      everyone.id,
    )) {
      const place = (rule.channelId ?? rule.categoryId) as string;
      const layers = this.#rulesByPlace.get(place) ?? [];
      this.#rulesByPlace.set(place, layers);
      const last = layers.at(-1);
      const isBeside = last?.[0] && last[0].depth === rule.depth && isOfAll(last[0]) === isOfAll(rule);
      if (isBeside) last.push(rule);
      else layers.push([rule]);
    }
  }

  get memberIds(): string[] {
    return [...this.#rolesByMember.keys()];
  }

  isMember(userId: string): boolean {
    return this.#rolesByMember.has(userId);
  }

  /** Highest first, the base role last. */
  rolesOf(userId: string): readonly RoleRow[] {
    return this.#rolesByMember.get(userId) ?? [];
  }

  highestPosition(userId: string): number {
    return this.rolesOf(userId)[0]?.position ?? 0;
  }

  rulesOf(placeId: string): readonly RuleRow[] {
    return this.#rulesByPlace.get(placeId)?.flat() ?? [];
  }

  /** What the member may do in the community as a whole. */
  inCommunity(userId: string): PermissionMask {
    if (!this.isMember(userId)) return NO_PERMISSIONS;
    if (userId === this.ownerId) return ALL_PERMISSIONS;
    return this.rolesOf(userId).reduce((mask, { permissions }) => mask | permissions, NO_PERMISSIONS);
  }

  /** What the member may do in a channel, or in a category when the place has no id. */
  inPlace(userId: string, place: Place): PermissionMask {
    let mask = this.inCommunity(userId);
    if (!this.isMember(userId) || userId === this.ownerId) return mask;
    for (const { allow, deny } of this.#layers(userId, place)) mask = (mask & ~deny) | allow;
    return mask & VIEW ? mask : NO_PERMISSIONS;
  }

  mayView(userId: string, channel: ChannelRow): boolean {
    return (this.inPlace(userId, channel) & VIEW) !== 0;
  }

  /** Whether a member who has just joined sees the channel. */
  isOpen(channel: ChannelRow): boolean {
    const { id, permissions } = this.#everyone;
    const rules = [channel.categoryId, channel.id].flatMap((placeId) => this.rulesOf(placeId ?? ''));
    const mask = rules
      .filter(({ targetId }) => targetId === id)
      .reduce((before, { allow, deny }) => (before & ~deny) | allow, permissions);
    return (mask & VIEW) !== 0;
  }

  /** Everyone who may view the channel. Channels with the same rules share one list. */
  readers(channel: ChannelRow): string[] {
    const key = [channel.categoryId, channel.id].filter((id) => id && this.#rulesByPlace.has(id)).join();
    let readers = this.#readersByRules.get(key);
    if (!readers) {
      readers = this.memberIds.filter((userId) => this.mayView(userId, channel));
      this.#readersByRules.set(key, readers);
    }
    return readers;
  }

  /** Explains for each permission why the member has it in the channel or not. */
  explain(userId: string, channel: ChannelRow) {
    const effective = this.inPlace(userId, channel);
    const isOwner = userId === this.ownerId;
    const layers = isOwner ? [] : this.#layers(userId, channel);
    const sourceOf = (permission: CommunityPermission) => {
      const bit = maskOf(permission);
      const layer = layers.findLast(({ allow, deny }) => (allow | deny) & bit);
      return layer ? `${layer.source}:${layer.allow & bit ? 'allow' : 'deny'}` : '';
    };
    return COMMUNITY_PERMISSIONS.map((permission) => {
      const bit = maskOf(permission);
      const granting = this.rolesOf(userId).filter(({ permissions }) => permissions & bit);
      const inheritedFrom = isOwner
        ? ['community-owner']
        : granting.some(({ managed }) => managed)
          ? ['system-administrator']
          : granting.map(({ id }) => id);
      // Nothing else counts in a channel that the member can't see.
      const deciding = isOwner || effective & VIEW ? permission : 'VIEW_CHANNEL';
      return {
        permission,
        allowed: (effective & bit) !== 0,
        overriddenBy: sourceOf(deciding),
        inheritedFrom,
      };
    });
  }

  require(userId: string, permission: CommunityPermission, place?: Place): void {
    const mask = place ? this.inPlace(userId, place) : this.inCommunity(userId);
    if (!(mask & maskOf(permission))) throw forbidden(`Missing permission: ${permission}`);
  }

  /** Whether the actor may moderate the other, who need not be a member any more. */
  outranks(actorId: string, targetId: string): boolean {
    if (actorId === targetId || targetId === this.ownerId) return false;
    if (actorId === this.ownerId) return true;
    if (this.rolesOf(targetId).some(({ managed }) => managed)) return false;
    return this.highestPosition(actorId) > this.highestPosition(targetId);
  }

  isBelow(role: RoleRow, userId: string): boolean {
    return userId === this.ownerId || role.position < this.highestPosition(userId);
  }

  /** The rules that concern the member, in the order in which they apply. */
  #layers(userId: string, { categoryId, id }: Place): Layer[] {
    const layers: Layer[] = [];
    for (const [level, placeId] of [
      ['category', categoryId],
      ['channel', id],
    ] as const) {
      const held = this.rolesOf(userId);
      for (const rules of this.#rulesByPlace.get(placeId ?? '') ?? []) {
        const ofRoles = rules.filter(
          ({ targetType, targetId }) => targetType === 'role' && held.some(({ id }) => id === targetId),
        );
        const ofMember = rules.filter(
          ({ targetType, targetId }) => targetType === 'member' && targetId === userId,
        );
        for (const [kind, concerned] of [
          ['roles', ofRoles],
          ['member', ofMember],
        ] as const) {
          if (concerned.length === 0) continue;
          layers.push({
            allow: concerned.reduce((mask, { allow }) => mask | allow, NO_PERMISSIONS),
            deny: concerned.reduce((mask, { deny }) => mask | deny, NO_PERMISSIONS),
            source: `${level}:${kind}`,
          });
        }
      }
    }
    return layers;
  }
}
