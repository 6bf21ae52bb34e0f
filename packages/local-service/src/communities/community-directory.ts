/*
 * Reads communities, checks who asks about them, and writes their changes. Requests enter through
 * the require methods, which turn a path into a community row with its rights. Writes run inside
 * `change`, which compares the rights before and after the work, tells the affected users and
 * calls the listeners once the write is committed. Deleting a community has its own path, because
 * no row remains to compare with. The row's stamp ties this together: it decides whether cached
 * rights may still be used, so a write that leaves the stamp alone stays unseen by them.
 */
import { randomUUID } from 'node:crypto';
import type { FastifyRequest } from 'fastify';
import type { CryptoMode } from '../chats/chat-directory';
import { notFound } from '../core/http-error';
import { callerOf, pathPart } from '../core/http-server';
import type { Realtime } from '../core/realtime';
import type { Service } from '../service';
import { CommunityRights } from './community-rights';
import type { CategoryRow, ChannelRow, CommunityRow, MemberRow } from './community-tables';
import { ALL_PERMISSIONS, DEFAULT_PERMISSIONS, type PermissionMask } from './permissions';
import type { RemovedChannels } from './removed-channels';

export interface LocatedChannel {
  community: CommunityRow;
  rights: CommunityRights;
  channel: ChannelRow;
}

/** A member's request about a community. */
export interface MemberRequest {
  userId: string;
  community: CommunityRow;
  rights: CommunityRights;
}

/**
 * Without a kind it is an ordinary role: both the base and the managed flag are stored as 0.
 */
export interface NewRole {
  name: string;
  color: string | null;
  position: number;
  permissions: PermissionMask;
  mentionable: boolean;
  kind?: 'everyone' | 'managed';
}

/** The communities and their members. All changes go through this class. */
export class CommunityDirectory {
  /**
   * At most one entry for each community, usable only while its stamp equals that of the row. A
   * newer stamp replaces the entry, and deleting the community drops it.
   */
  readonly #rights = new Map<string, { stamp: string; rights: CommunityRights }>();
  readonly #changed: ((communityId: string) => void)[] = [];

  constructor(
    private readonly service: Service,
    private readonly removed: RemovedChannels,
  ) {}

  find(communityId: string): CommunityRow | undefined {
    return this.service.database.get('SELECT * FROM communities WHERE id = ?', communityId);
  }

  require(communityId: string): CommunityRow {
    const community = this.find(communityId);
    if (!community) throw notFound('Community not found');
    return community;
  }

  /** Read again after each change. A stamp from a rolled-back change is never looked up. */
  rights(community: CommunityRow): CommunityRights {
    // The stamp compared is the one in the row passed in, so pass a freshly read row. A row kept
    // from before a change would file newly read rights under the old stamp.
    const known = this.#rights.get(community.id);
    if (known?.stamp === community.stamp) return known.rights;
    const rights = new CommunityRights(this.service.database, community);
    this.#rights.set(community.id, { stamp: community.stamp, rights });
    return rights;
  }

  /** The channel of this id, or the one that the chat belongs to. */
  locate(by: 'id' | 'chatId', id: string): LocatedChannel | null {
    // Both tables have an id, so the channel's gets an alias and `id` remains the community's, as
    // `rights` needs. The column name goes into the SQL as text, which the type limits to two
    // literals; the value is bound.
    const found = this.service.database.get<CommunityRow & { channelId: string }>(
      `SELECT communities.*, communityChannels.id AS channelId
       FROM communityChannels JOIN communities ON communities.id = communityId WHERE communityChannels.${by} = ?`,
      id,
    );
    if (!found) return null;
    const rights = this.rights(found);
    const channel = rights.channels.get(found.channelId);
    return channel ? { community: found, rights, channel } : null;
  }

  /** Called after each change of a community, including its deletion. */
  onChanged(listener: (communityId: string) => void): void {
    // There is no way to unsubscribe. Listeners run one after another in the order they were
    // added, so one that throws keeps the later ones from being called.
    this.#changed.push(listener);
  }

  /** For anyone else the community looks as if it did not exist. */
  requireMember(request: FastifyRequest): MemberRequest {
    const { userId } = callerOf(request);
    const community = this.require(pathPart(request, 'communityId'));
    const rights = this.rights(community);
    if (!rights.isMember(userId)) throw notFound('Community not found');
    return { userId, community, rights };
  }

  requireChannel(request: FastifyRequest): MemberRequest & { channel: ChannelRow } {
    const member = this.requireMember(request);
    return { ...member, channel: visibleChannel(member, pathPart(request, 'channelId')) };
  }

  requireCategory(request: FastifyRequest): MemberRequest & { category: CategoryRow } {
    const member = this.requireMember(request);
    const category = member.rights.categories.get(pathPart(request, 'categoryId'));
    if (!category) throw notFound('Community category not found');
    return { ...member, category };
  }

  /**
   * Reads the whole row, because the cached rights keep only the member's id and roles.
   */
  member(communityId: string, userId: string): MemberRow {
    const member = this.service.database.get<MemberRow>(
      'SELECT * FROM communityMembers WHERE communityId = ? AND userId = ?',
      communityId,
      userId,
    );
    if (!member) throw notFound('Community member not found');
    return member;
  }

  ofMember(userId: string): CommunityRow[] {
    return this.service.database.all(
      `SELECT communities.* FROM communityMembers JOIN communities ON id = communityId
       WHERE userId = ? ORDER BY joinedAt, id`,
      userId,
    );
  }

  /**
   * Does the work and notifies all members, including the acting one. Members who gain or lose channels learn that from
   * the channels' chats.
   */
  change<T>(communityId: string, work: () => T): T {
    const { database, realtime, clock } = this.service;
    return database.write(() => {
      // Must come before the work. The rights are read into memory when built, so this stays a
      // picture of the old state while the tables change.
      const before = this.rights(this.require(communityId));
      const result = work();
      // The new stamp makes the next lookup read the rights again; without it `after` would be the
      // same object as `before` and no difference would show. The time rises even if the clock
      // stands still or runs back: with updatedAt 1000, a clock of 990 gives 1001 and a clock of
      // 1500 gives 1500.
      database.run(
        'UPDATE communities SET updatedAt = max(updatedAt + 1, ?), stamp = ? WHERE id = ?',
        clock(),
        randomUUID(),
        communityId,
      );
      const after = this.rights(this.require(communityId));
      this.#announceReaders(before, after);
      // Goes to the members who remain. Someone removed by the work is no longer in this list and
      // hears of it from `removeMember`.
      realtime.toUsers(after.memberIds, 'community:updated', { communityId });
      database.afterCommit(() => this.#notifyListeners(communityId));
      return result;
    });
  }

  create(ownerId: string, name: string, description: string | null, cryptoMode: CryptoMode): string {
    const { database, clock } = this.service;
    return database.write(() => {
      const id = randomUUID();
      // The first stamp is the id itself and both times are the same value, hence the repeated
      // parameters.
      database.run(
        `INSERT INTO communities (id, name, description, ownerId, createdAt, updatedAt, stamp)
         VALUES (?1, ?2, ?3, ?4, ?5, ?5, ?1)`,
        id,
        name,
        description,
        ownerId,
        clock(),
      );
      const plain = { color: null, mentionable: false };
      // The roles come before `change`, which reads the rights first, and these can't be built for
      // a community without a base role.
      this.addRole(id, {
        ...plain,
        name: '@everyone',
        position: 0,
        permissions: DEFAULT_PERMISSIONS,
        kind: 'everyone',
      });
      this.addRole(id, {
        ...plain,
        name: 'Администратор',
        position: 1,
        permissions: ALL_PERMISSIONS,
        kind: 'managed',
      });
      // Before this there are no members and no channels, so the comparison finds the owner as a
      // new reader of both channels.
      this.change(id, () => {
        this.addMember(id, ownerId);
        this.addChannel(id, { name: 'общий', type: 'text', categoryId: null, cryptoMode });
        this.addChannel(id, { name: 'Голосовой', type: 'voice', categoryId: null, cryptoMode });
      });
      return id;
    });
  }

  delete(community: CommunityRow): void {
    const { database, realtime, avatars } = this.service;
    database.write(() => {
      // Taken before anything is deleted. Members and readers are worked out from this copy in
      // memory, so the loop can still name the readers of later channels after earlier ones are
      // gone.
      const rights = this.rights(community);
      realtime.toUsers(rights.memberIds, 'community:deleted', { communityId: community.id });
      for (const channel of rights.channels.values()) {
        realtime.toUsers(rights.readers(channel), 'chat:removed', { chatId: channel.chatId });
        this.deleteChannel(channel);
      }
      avatars.discard(community.avatarName);
      // The file names stand in the member rows, so they are collected before the community is
      // deleted.
      for (const { avatarName } of database.all<{ avatarName: string }>(
        'SELECT avatarName FROM communityMembers WHERE communityId = ? AND avatarName IS NOT NULL',
        community.id,
      )) {
        avatars.discard(avatarName);
      }
      database.run('DELETE FROM communities WHERE id = ?', community.id);
      // Waits for the commit, since after a rollback the community still exists and its cached
      // rights still fit.
      database.afterCommit(() => {
        this.#rights.delete(community.id);
        this.#notifyListeners(community.id);
      });
    });
  }

  /**
   * Writes rows only. Call it inside `change`, or the cached rights won't know the new member and
   * nobody is notified.
   */
  addMember(communityId: string, userId: string): void {
    this.endAllowances(communityId, userId);
    this.service.database.run(
      'INSERT INTO communityMembers (communityId, userId, joinedAt) VALUES (?, ?, ?)',
      communityId,
      userId,
      this.service.clock(),
    );
  }

  removeMember(communityId: string, userId: string): void {
    const { database, avatars, realtime } = this.service;
    // Comes first because the row holds the avatar's name. It also throws for someone who is not a
    // member, before anything is deleted or sent.
    avatars.discard(this.member(communityId, userId).avatarName);
    database.run('DELETE FROM communityMembers WHERE communityId = ? AND userId = ?', communityId, userId);
    realtime.toUser(userId, 'community:removed', { communityId });
  }

  /**
   * What was allowed to this member alone must not come back with them, nor wait until somebody owns the community no more:
   * meanwhile no screen shows it. What was forbidden stays, so that nobody lifts it by leaving and joining again.
   */
  endAllowances(communityId: string, userId: string): void {
    const { database } = this.service;
    const own = "communityId = ? AND targetType = 'member' AND targetId = ?";
    // A rule that only allows has nothing left to keep and goes. One that also forbids stays
    // without its allowances: allow 4 and deny 8 become allow 0 and deny 8.
    database.run(`DELETE FROM permissionRules WHERE ${own} AND deny = 0`, communityId, userId);
    database.run(`UPDATE permissionRules SET allow = 0 WHERE ${own}`, communityId, userId);
  }

  addRole(communityId: string, { name, color, position, permissions, mentionable, kind }: NewRole): string {
    const id = randomUUID();
    this.service.database.run(
      `INSERT INTO communityRoles
         (id, communityId, name, color, position, permissions, mentionable, isEveryone, managed, createdAt)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      id,
      communityId,
      name,
      color,
      position,
      permissions,
      mentionable ? 1 : 0,
      kind === 'everyone' ? 1 : 0,
      kind === 'managed' ? 1 : 0,
      this.service.clock(),
    );
    return id;
  }

  /** At the end of its category. */
  addChannel(
    communityId: string,
    channel: Pick<ChannelRow, 'name' | 'type' | 'categoryId'> & {
      cryptoMode: CryptoMode;
      creationRequest?: string;
    },
  ): string {
    const { database, chats } = this.service;
    const id = randomUUID();
    const chat = chats.create('channel', channel.cryptoMode, [], channel.name);
    // The position is the number of channels already in the category: 0 for the first, 2 when
    // there are two. A count yields one row even when nothing matches, so the insert works for an
    // empty category too. `IS` also matches channels without a category, where `=` would find none
    // for null.
    database.run(
      `INSERT INTO communityChannels
         (id, communityId, categoryId, name, type, position, chatId, creationRequest)
       SELECT ?1, ?2, ?3, ?4, ?5, count(*), ?6, ?7 FROM communityChannels
       WHERE communityId = ?2 AND categoryId IS ?3`,
      id,
      communityId,
      channel.categoryId,
      channel.name,
      channel.type,
      chat.id,
      channel.creationRequest ?? null,
    );
    return id;
  }

  deleteChannel({ id }: ChannelRow): void {
    const { database } = this.service;
    database.run('DELETE FROM communityChannels WHERE id = ?', id);
    // Started only once the deletion is committed, and not awaited.
    database.afterCommit(() => void this.removed.clear());
  }

  #notifyListeners(communityId: string): void {
    for (const listener of this.#changed) listener(communityId);
  }

  #announceReaders(before: CommunityRights, after: CommunityRights): void {
    const { realtime, timeline } = this.service;
    // Most channels share their readers, so each pair of lists is compared once.
    const differences = new Map<string[], Map<string[], ReturnType<typeof compareReaders>>>();
    // Lists are compared by identity, not content. This works because `readers` returns the same
    // array for channels with the same rules: 50 channels without rules of their own need one
    // comparison.
    const compare = (old: string[], now: string[]) => {
      const known = differences.get(old) ?? new Map();
      differences.set(old, known);
      const difference = known.get(now) ?? compareReaders(old, now, realtime);
      known.set(now, difference);
      return difference;
    };

    // Joins old and new channels by id, the newer row winning. A deleted channel stays in through
    // its old row, so its former readers count as lost and its chat id is still at hand.
    for (const channel of new Map([...before.channels, ...after.channels]).values()) {
      const { id, chatId } = channel;
      const [previous, current] = [before.channels.get(id), after.channels.get(id)];
      const readers = current ? after.readers(current) : NOBODY;
      const { gained, lost, connected } = compare(previous ? before.readers(previous) : NOBODY, readers);
      if (gained.length + lost.length === 0) continue;
      // A new channel has no messages yet.
      if (previous) for (const userId of gained) timeline.startReading(chatId, userId);
      realtime.toUsers(lost, 'chat:removed', { chatId });
      // Reaches the connected readers, not just the new ones. If the readers were a and b and are
      // now b and c, then a gets the removal, while b and c get the update.
      realtime.toUsers(connected, 'chat:updated', { chatId });
    }
  }
}

/**
 * One shared array, since `compare` looks lists up by identity. It must stay empty.
 */
const NOBODY: string[] = [];

function compareReaders(old: readonly string[], now: readonly string[], realtime: Realtime) {
  const [oldIds, ids] = [new Set(old), new Set(now)];
  return {
    gained: now.filter((userId) => !oldIds.has(userId)),
    lost: old.filter((userId) => !ids.has(userId)),
    connected: now.filter((userId) => realtime.isUserConnected(userId)),
  };
}

/** Returns the channel if the member may see it. */
export function visibleChannel({ userId, rights }: MemberRequest, channelId: string): ChannelRow {
  const channel = rights.channels.get(channelId);
  // A hidden channel gives the same error as a missing one, so a member can't find out that it
  // exists.
  if (!channel || !rights.mayView(userId, channel)) throw notFound('Community channel not found');
  return channel;
}
