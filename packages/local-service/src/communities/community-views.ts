/*
 * Builds the response objects that show communities, channels, members and voice participants to
 * one viewer, and writes nothing. Rights from the directory decide which channels count and which
 * permissions are listed, while the people service decides which name a viewer sees. Unread counts
 * are loaded for the whole community in one query and then matched to channels by chatId. Methods
 * that take a MemberRequest mostly use the rights it carries, so after a change these have to be
 * looked up again, as channel does.
 */
import { avatarUrlOf, USER_COLUMNS, type UserRow } from '../accounts/people';
import { isoTime } from '../core/time';
import type { Service } from '../service';
import type { CommunityDirectory, LocatedChannel, MemberRequest } from './community-directory';
import type { CommunityRights } from './community-rights';
import { type ChannelRow, type CommunityRow, isMuted, type MuteRow, type RoleRow } from './community-tables';
import { namesOf } from './permissions';

/** Created once: that takes longer than sorting with it. */
const byName = new Intl.Collator('ru', { sensitivity: 'base', numeric: true });

/**
 * The avatarName from UserRow is the global avatar. The one for this community needs its own
 * field, since both columns have the same name.
 */
type ListedMember = UserRow & {
  communityAvatarName: string | null;
  nameMode: 'inherit' | 'custom';
  nickname: string | null;
};

/** Communities as one particular member sees them. */
export class CommunityViews {
  constructor(
    private readonly service: Service,
    private readonly directory: CommunityDirectory,
  ) {}

  list(userId: string) {
    return this.directory.ofMember(userId).map((community) => {
      // Covers hidden channels as well. The sum runs over visible channels only, so 3 unread
      // messages in a visible channel and 4 in a hidden one give 3.
      const unread = this.#unread(userId, community.id);
      return {
        id: community.id,
        name: community.name,
        avatar: communityAvatarUrl(community.avatarName),
        unreadCount: this.#visibleChannels(userId, this.directory.rights(community)).reduce(
          (sum, { chatId }) => sum + (unread.get(chatId) ?? 0),
          0,
        ),
      };
    });
  }

  community(userId: string, community: CommunityRow) {
    const rights = this.directory.rights(community);
    // Both the channel list and the unread total are built from this, so they agree with each
    // other.
    const channels = this.#visibleChannels(userId, rights);
    const unread = this.#unread(userId, community.id);
    const member = this.directory.member(community.id, userId);
    return {
      id: community.id,
      name: community.name,
      description: community.description,
      avatar: communityAvatarUrl(community.avatarName),
      ownerId: community.ownerId,
      updatedAt: isoTime(community.updatedAt),
      unreadCount: channels.reduce((sum, { chatId }) => sum + (unread.get(chatId) ?? 0), 0),
      categories: [...rights.categories.values()],
      channels: channels.map((channel) =>
        presentChannel(userId, rights, channel, unread.get(channel.chatId)),
      ),
      currentMember: {
        isOwner: userId === community.ownerId,
        effectivePermissions: namesOf(rights.inCommunity(userId)),
        displayName: shownName(
          member,
          this.service.people.nameFor(userId, this.service.people.require(userId)),
        ),
        nameMode: member.nameMode,
        nickname: member.nickname,
        bio: member.bio,
        avatar: communityAvatarUrl(member.avatarName),
      },
    };
  }

  /** The channel as it is after a change. */
  channel({ userId, community }: MemberRequest, channelId: string) {
    // The request was resolved before the change, so its rights may be outdated. Only its ids are
    // used, and the community is loaded again.
    const rights = this.directory.rights(this.directory.require(community.id));
    // The cast relies on the caller to pass a channel that exists in this community. For any other
    // id, reading chatId below would throw.
    const channel = rights.channels.get(channelId) as ChannelRow;
    const unread = this.#unread(userId, community.id);
    return presentChannel(userId, rights, channel, unread.get(channel.chatId));
  }

  /** By name, for the whole community or for those who may view the channel. */
  members({ userId: viewerId, community, rights }: MemberRequest, channel?: ChannelRow) {
    // Stays undefined without a channel, and the filter below then lets every member through.
    const readers = channel && new Set(rights.readers(channel));
    // Each role is converted once and shared by all members who hold it.
    const roles = new Map([...rights.roles.values()].map((role) => [role.id, presentRole(role)]));
    const now = this.service.clock();
    // Maps a user to their place in voice, but only for channels that the viewer may see. A member
    // who sits in a hidden channel is listed without the voice field, so the list doesn't reveal
    // that channel.
    const audible = new Map(
      this.#visibleChannels(viewerId, rights)
        .flatMap(({ id }) => this.service.voice.in(id))
        .map(({ userId, channelId, serverMuted, reconnecting }) => [
          userId,
          { channelId, serverMuted, reconnecting },
        ]),
    );
    // Both joined tables have an avatarName, so the plain column would be ambiguous. The
    // replacement ties it to users, and the community's own avatar comes under an alias.
    const members = this.service.database
      .all<ListedMember>(
        `SELECT ${USER_COLUMNS.replace('avatarName', 'users.avatarName')}, nameMode, nickname,
           communityMembers.avatarName AS communityAvatarName
         FROM communityMembers JOIN users ON users.id = userId WHERE communityId = ?`,
        community.id,
      )
      .filter(({ id }) => !readers || readers.has(id))
      .map((user) => {
        const globalDisplayName = this.service.people.nameFor(viewerId, user);
        // The actual connection state. The online field is true only if the user's
        // lastSeenVisibility allows this viewer as well.
        const isOnline = this.service.realtime.isUserConnected(user.id);
        return {
          userId: user.id,
          username: user.username,
          displayName: shownName(user, globalDisplayName),
          globalDisplayName,
          avatarUrl: avatarUrlOf(user),
          communityAvatarUrl: communityAvatarUrl(user.communityAvatarName),
          roles: rights.rolesOf(user.id).map(({ id }) => roles.get(id)),
          online: isOnline && this.service.people.allows(user, 'lastSeenVisibility', viewerId),
          lastSeen: this.service.people.lastSeenFor(viewerId, user, isOnline, now),
          isOwner: user.id === community.ownerId,
          ...(audible.has(user.id) ? { voice: audible.get(user.id) } : {}),
        };
      });
    // Numbers in names compare by value, so 'Guest 2' comes before 'Guest 10'. Names that differ
    // only in case count as equal and keep the order of the query.
    return members.sort((first, second) => byName.compare(first.displayName, second.displayName));
  }

  /** Who is in a voice channel. */
  voiceChannel(viewerId: string, channel: LocatedChannel) {
    return this.voiceChannelFor(channel)(viewerId);
  }

  /** The same for many viewers, who may only see different names. */
  voiceChannelFor({ community, rights, channel }: LocatedChannel) {
    // Everything that is the same for all viewers is computed once here; the returned function
    // only adds the names. The participants are fixed at this moment, so the function mustn't be
    // kept for use after somebody joins or leaves. Seats of users who are no longer members are
    // dropped, and the session is taken out so that it isn't sent to clients.
    const participants = this.service.voice
      .in(channel.id)
      .filter(({ userId }) => rights.isMember(userId))
      .map(({ session: _, channelId: __, ...seat }) => {
        const user = this.service.people.require(seat.userId);
        const member = this.directory.member(community.id, seat.userId);
        // The first role in the order of rolesOf, apart from the one for everyone. If it has no
        // color, none is sent, even if a later role has one.
        const role = rights.rolesOf(seat.userId).find(({ isEveryone }) => !isEveryone);
        const shown = {
          ...seat,
          avatarUrl: communityAvatarUrl(member.avatarName) ?? avatarUrlOf(user),
          ...(role ? { roleName: role.name } : {}),
          ...(role?.color ? { roleColor: role.color } : {}),
        };
        return (viewerId: string) => ({
          ...shown,
          displayName: shownName(member, this.service.people.nameFor(viewerId, user)),
        });
      });
    return (viewerId: string) => ({
      channelId: channel.id,
      communityId: community.id,
      participants: participants.map((participant) => participant(viewerId)),
    });
  }

  /**
   * Since muted is computed at the time of the call, an expired mute gives false although
   * mutedUntil is still filled.
   */
  muteFields(row: MuteRow) {
    return {
      muted: isMuted(row, this.service.clock()),
      mutedUntil: isoTime(row.mutedUntil),
      muteIndefinitely: row.muteIndefinitely === 1,
    };
  }

  #visibleChannels(userId: string, rights: CommunityRights): ChannelRow[] {
    return [...rights.channels.values()].filter((channel) => rights.mayView(userId, channel));
  }

  /**
   * Chats without unread messages are left out, so a missing entry means 0 and callers have to
   * supply that themselves.
   */
  #unread(userId: string, communityId: string): Map<string, number> {
    const rows = this.service.database.all<{ chatId: string; unread: number }>(
      `SELECT chatStates.chatId, unread FROM communityChannels
       JOIN chatStates ON chatStates.chatId = communityChannels.chatId AND userId = ?
       WHERE communityId = ? AND unread > 0`,
      userId,
      communityId,
    );
    return new Map(rows.map(({ chatId, unread }) => [chatId, unread]));
  }
}

export function communityAvatarUrl(name: string | null): string | null {
  // Null stays null, which lets voiceChannelFor fall back to the user's global avatar.
  return name && `/community-avatars/${name}`;
}

export function presentRole(role: RoleRow) {
  return {
    id: role.id,
    name: role.name,
    color: role.color,
    position: role.position,
    permissions: namesOf(role.permissions),
    mentionable: role.mentionable === 1,
    isEveryone: role.isEveryone === 1,
    managed: role.managed === 1,
    createdAt: isoTime(role.createdAt),
  };
}

/**
 * An undefined count from the map becomes 0 through the default. The row is spread, so any further
 * column that it carries reaches the client too.
 */
function presentChannel(userId: string, rights: CommunityRights, channel: ChannelRow, unreadCount = 0) {
  return { ...channel, unreadCount, effectivePermissions: namesOf(rights.inPlace(userId, channel)) };
}

function shownName(
  { nameMode, nickname }: { nameMode: 'inherit' | 'custom'; nickname: string | null },
  globalName: string,
): string {
  // With 'custom' and 'Max' the result is 'Max'. With 'inherit' and 'Max', or 'custom' and no
  // nickname, it is the global name.
  return (nameMode === 'custom' && nickname) || globalName;
}
