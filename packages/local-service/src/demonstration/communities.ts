/*
 * Builds the demonstration's two communities and seats a conversation in the club's voice channel.
 * foundCommunities signs up the club's extra people, merges them with the friends, then builds the
 * club and after it the city. Both start in found, which creates the community and lets everyone
 * accept one invitation, while the silent crowd goes straight into the database. All steps share
 * the clock behind moveTo, so the order of moves and requests decides how old things look.
 * seatConversation stands apart and finds its rows by name.
 */
import { readFileSync } from 'node:fs';
import { storedMedia } from '../core/stored-media';
import { DAY, HOUR, MINUTE } from '../core/time';
import type { LocalService } from '../index';
import { CITY, CLUB, CLUB_PEOPLE, type ClubChannel, type ClubPersonName, CONVERSATION } from './club';
import { PEOPLE, type PersonName } from './conversations';
import { addCrowd, giveRole, joinAll } from './crowd';
import { type People, pictureForm, play, signUp } from './players';

const FRIENDS = Object.keys(PEOPLE) as PersonName[];
const PLAIN = { cryptoMode: 'legacy_plain' };

/**
 * Sets the clock that the running service reads, in milliseconds. It may go backwards: foundClub
 * leaves it 5 hours before the end, then foundCity sets it to 27 days before.
 */
type MoveTo = (time: number) => void;

/** A club that Anna owns, and a large community that she has only joined. */
export async function foundCommunities(
  running: LocalService,
  friends: People,
  end: number,
  moveTo: MoveTo,
): Promise<void> {
  moveTo(end - 28 * DAY);
  const others = await signUp(running, CLUB_PEOPLE);
  // The ids are merged by hand because a plain spread would keep only those of the second group,
  // and found takes its list of members from them.
  const people: People<ClubPersonName> = {
    ...friends,
    ...others,
    ids: { ...friends.ids, ...others.ids },
  };
  await foundClub(running, people, end, moveTo);
  await foundCity(running, people, end, moveTo);
}

/** Voice channels are empty after every start, so this runs each time. */
export function seatConversation({ service }: LocalService): void {
  const { database, media, people, voice } = service;
  // The ids are generated when the demonstration is filled, so the channel is found by the names
  // of the club and the channel.
  const channel = database.get<{ id: string; communityId: string }>(
    `SELECT communityChannels.id, communityId FROM communityChannels
     JOIN communities ON communities.id = communityId WHERE communities.name = ? AND communityChannels.name = ?`,
    CLUB.name,
    CONVERSATION.channel,
  );
  for (const [username, state] of Object.entries(CONVERSATION.people)) {
    const member = database.get<{ userId: string }>(
      `SELECT userId FROM communityMembers JOIN users ON users.id = userId
       WHERE communityId = ? AND usernameKey = ?`,
      channel?.communityId ?? '',
      username,
    );
    // A missing channel or a person who is no longer a member is passed over, so the start goes on
    // without them.
    if (!channel || !member) continue;
    const { userId } = member;
    voice.seat(userId, channel.id, state);
    if (username !== CONVERSATION.sharesScreen) continue;
    const name = people.nameFor(userId, people.require(userId));
    const grant = { room: channel.id, identity: userId, name, metadata: JSON.stringify({ userId }) };
    media.shareRecording(grant, readFileSync(storedMedia('route.ivf')));
  }
}

async function found(
  people: People<ClubPersonName>,
  owner: ClubPersonName,
  { name, description, avatar }: typeof CLUB | typeof CITY,
) {
  const { community } = await people[owner]('POST', '/communities', { name, description, ...PLAIN });
  const path = `/communities/${community.id}`;
  await people[owner]('POST', `${path}/avatar`, pictureForm('avatar.png', avatar()));
  const { invite } = await people[owner]('POST', `${path}/invites`, {});
  // One invitation serves everyone. The owner is left out, and the others accept one after
  // another, each with their own session.
  for (const member of Object.keys(people.ids) as ClubPersonName[]) {
    if (member !== owner) await people[member]('POST', `/invites/${invite.token}/accept`);
  }
  return { path, id: community.id as string, first: community.channels[0] };
}

async function foundClub(
  { service }: LocalService,
  people: People<ClubPersonName>,
  end: number,
  moveTo: MoveTo,
): Promise<void> {
  const { anna, boris, ids } = people;
  const { path, id, first } = await found(people, 'anna', CLUB);
  // One account more than the club needs: the first is set aside to be banned at the end. It joins
  // with the rest but is not in crowd, so it never receives a role.
  const [unwanted = '', ...crowd] = addCrowd(service, CLUB.crowd + 1, end);
  joinAll(service, id, [unwanted, ...crowd]);

  const { roles } = await anna('GET', `${path}/roles`);
  const everyone = roles.find(({ isEveryone }: { isEveryone: boolean }) => isEveryone).id;
  const administrator = roles.find(({ managed }: { managed: boolean }) => managed).id;
  for (const name of CLUB.administrators) {
    await anna('PUT', `${path}/members/${ids[name]}/roles/${administrator}`);
  }
  const roleIds = new Map<string, string>();
  // Counts the crowd members who already have a role, so the slices never overlap. With 3 and then
  // 5 silent holders, the roles take members 0 to 2 and 3 to 7.
  let given = 0;
  // Each new role gets the lowest position.
  for (const { holders, crowd: silentHolders, ...fields } of CLUB.roles.toReversed()) {
    const { role } = await anna('POST', `${path}/roles`, fields);
    roleIds.set(fields.name, role.id);
    for (const name of holders) await anna('PUT', `${path}/members/${ids[name]}/roles/${role.id}`);
    giveRole(service, id, role.id, crowd.slice(given, given + silentHolders));
    given += silentHolders;
  }

  // Starts with the channel that came with the new community; the created ones follow in order,
  // and that order sets the times in the last loop.
  const channels: (ClubChannel & { id: string; chatId: string })[] = [
    { name: first.name, lines: CLUB.welcome, id: first.id, chatId: first.chatId },
  ];
  for (const category of CLUB.categories) {
    const created = await anna('POST', `${path}/categories`, { name: category.name });
    for (const channel of category.channels) {
      const { name, type = 'text', onlyFor } = channel;
      const fields = { name, type, categoryId: created.category.id, ...PLAIN };
      const { id: channelId, chatId } = (await anna('POST', `${path}/channels`, fields)).channel;
      channels.push({ ...channel, id: channelId, chatId });
      if (!onlyFor) continue;
      const rules = `${path}/channels/${channelId}/permission-overrides`;
      const { permission, role } = onlyFor;
      // The permission is allowed for the one role and denied to everyone else. The role's name
      // must be among CLUB.roles, or the map has no id for it.
      for (const [targetId, allow, deny] of [
        [roleIds.get(role), [permission], []],
        [everyone, [], [permission]],
      ]) {
        await anna('PUT', rules, { targetType: 'role', targetId, allow, deny });
      }
    }
  }

  // Each channel gets an end time 50 minutes before that of the previous one: the third, with
  // index 2, ends 100 minutes before the first. A channel without lines plays an empty list.
  for (const [index, { id: channelId, chatId, lines = [], ...channel }] of channels.entries()) {
    await play(people, chatId, lines, end - index * 50 * MINUTE, moveTo);
    if (channel.isPinned) await anna('PUT', `${path}/channels/${channelId}/pin`);
    if (channel.isMuted) {
      await anna('PATCH', `${path}/channels/${channelId}/notification-settings`, { muteIndefinitely: true });
    }
    // Pins and mutes are set before this point, so they also apply to channels that stay unread.
    // Channels that only one role may view are skipped too, since the friends' requests could come
    // from people without that role.
    if (channel.isUnread || channel.onlyFor?.permission === 'VIEW_CHANNEL') continue;
    for (const name of FRIENDS) await people[name]('PATCH', `/chats/${chatId}/read`, {});
  }
  moveTo(end - 5 * HOUR);
  await boris('PUT', `${path}/bans/${unwanted}`, { reason: 'Реклама в каждом канале', expiresAt: null });
}

async function foundCity(
  { service }: LocalService,
  people: People<ClubPersonName>,
  end: number,
  moveTo: MoveTo,
): Promise<void> {
  moveTo(end - 27 * DAY);
  const owner = people[CITY.owner];
  const { path, id, first } = await found(people, CITY.owner, CITY);
  for (const [name, channels] of Object.entries(CITY.categories)) {
    const { category } = await owner('POST', `${path}/categories`, { name });
    for (const channel of channels) {
      const fields = { name: channel, type: 'text', categoryId: category.id, ...PLAIN };
      await owner('POST', `${path}/channels`, fields);
    }
  }
  const crowd = addCrowd(service, CITY.crowd, end);
  // Runs while the clock still stands at 27 days before the end, so the crowd's joining dates fall
  // on the day the city was founded.
  joinAll(service, id, crowd);
  let given = 0;
  for (const { crowd: holders, ...fields } of CITY.roles.toReversed()) {
    const { role } = await owner('POST', `${path}/roles`, { ...fields, permissions: [], mentionable: true });
    giveRole(service, id, role.id, crowd.slice(given, given + holders));
    given += holders;
  }
  await play(people, first.chatId, CITY.lines, end - 2 * HOUR, moveTo);
}
