/*
 * Exercises communities through the requests and realtime events of one running service: who may
 * do what, how people come and go, how channels are ordered and whom their messages reach. Four
 * clients are registered once and shared, so each test creates a community of its own, and a hook
 * resets the clock offset and the received events. Requests are awaited one after another where a
 * check depends on the state that the previous one left. Two tests write to the database directly,
 * to produce states that the requests would not give them.
 */
import { randomUUID } from 'node:crypto';
import { COMMUNITY_PERMISSIONS, type CommunityPermission } from '@nadri/shared/communities/permissions';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { LocalService } from '../index';
import { startTestService, TestClient } from '../testing/client';
import { CryptoDevice, GroupDevice } from '../testing/crypto-device';
import { maskOf } from './permissions';

let service: LocalService;
/**
 * Milliseconds that the service's clock adds to the real time. A test assigns it to let bans and
 * invitations run out without waiting, and the next reading of the clock already includes it.
 */
let clock = 0;
/** Owns every community here. */
let anna: TestClient;
/** Holds the role in question. */
let boris: TestClient;
/** An ordinary member. */
let vera: TestClient;
/** Belongs to none of them. */
let gleb: TestClient;

beforeAll(async () => {
  // The tokens last thirty days, longer than the eight days by which a test moves the clock, so
  // nobody is signed out by the jump.
  service = await startTestService({ clock: () => Date.now() + clock, accessTokenSeconds: 30 * 24 * 3600 });
  // The registrations run at the same time, yet Promise.all keeps the order of the names, so each
  // variable gets its own person. The cast states the number of clients, which the type of a
  // mapped array does not carry.
  [anna, boris, vera, gleb] = (await Promise.all(
    ['Анна', 'Борис', 'Вера', 'Глеб'].map((name) => TestClient.register(service.origin, name)),
  )) as [TestClient, TestClient, TestClient, TestClient];
  // Tests wait for realtime events and one expects a member to be shown as online, so all four
  // need an open connection before the first test.
  await Promise.all([anna, boris, vera, gleb].map((client) => client.connect()));
});
afterAll(async () => {
  for (const client of [anna, boris, vera, gleb]) client.disconnect();
  await service.close();
});
// An event left from an earlier test could satisfy a wait or raise a count in the next one.
// Setting the length to zero empties the existing array instead of replacing it.
beforeEach(() => {
  clock = 0;
  for (const client of [anna, boris, vera, gleb]) client.received.length = 0;
});

/**
 * The id names the channel in the routes of its community, while the chatId names its chat in the
 * routes under /chats. Positions start from zero in each category, and the channels without a
 * category form a group with its own positions.
 */
interface Channel {
  id: string;
  chatId: string;
  name: string;
  categoryId: string | null;
  position: number;
}

/**
 * A list that is left out is sent as an empty one, so an empty object stands for a rule that
 * neither allows nor denies anything. Tests use it to withdraw what an earlier rule said.
 */
interface Rights {
  allow?: CommunityPermission[];
  deny?: CommunityPermission[];
}

/** A community of Anna's as a test sees it. */
class Community {
  constructor(
    readonly id: string,
    readonly text: Channel,
    readonly voice: Channel,
    readonly everyone: string,
    readonly admin: string,
  ) {}

  /**
   * Relies on the order of the answers: a new community has its text channel before its voice
   * channel, and its role list begins with the role of everybody, followed by the administrators'
   * role. Members join one after another in the given order, so a member list can be checked by
   * index.
   */
  static async create(...members: TestClient[]): Promise<Community> {
    // Plain chats let the tests send readable text without preparing any encryption devices; a
    // channel created without this field gets a protected chat.
    const fields = { name: 'Клуб', description: null, cryptoMode: 'legacy_plain' };
    const { community } = (await anna.post('/communities', fields)).body;
    const { roles } = (await anna.get(`/communities/${community.id}/roles`)).body;
    const [text, voice] = community.channels;
    const made = new Community(community.id, text, voice, roles[0].id, roles[1].id);
    // A failed join stops the test here, where the cause is visible, and not in some later check
    // of rights.
    for (const member of members) expect((await made.join(member)).status).toBe(200);
    return made;
  }

  get path(): string {
    return `/communities/${this.id}`;
  }

  /**
   * Creates a new invitation for each call, so a test can bring somebody back whatever happened to
   * earlier invitations. The status is left to the caller, as some calls only prepare the scene.
   */
  async join(client: TestClient) {
    const { invite } = (await anna.post(`${this.path}/invites`, {})).body;
    return client.post(`/invites/${invite.token}/accept`);
  }

  /**
   * Anna sees the hidden channels as well, so the default gives the full list. Pass another client
   * to check what that member is shown.
   */
  async read(client = anna) {
    return (await client.get(this.path)).body.community;
  }

  /**
   * The options are spread last and can replace any default, for example the category or the mode
   * of encryption.
   */
  async channel(name: string, options: object = {}): Promise<Channel> {
    const fields = { name, type: 'text', categoryId: null, cryptoMode: 'legacy_plain', ...options };
    return (await anna.post(`${this.path}/channels`, fields)).body.channel;
  }

  async category(name: string): Promise<string> {
    return (await anna.post(`${this.path}/categories`, { name })).body.category.id;
  }

  /**
   * A role without permissions is useful too: it serves as the target of rules that are set for a
   * channel or a category. The holder gets the role through Anna, so the ranks of the other
   * members do not matter.
   */
  async role(permissions: readonly string[], holder?: TestClient, options: object = {}): Promise<string> {
    const fields = { name: 'Роль', color: '#336699', permissions, mentionable: false, ...options };
    const { role } = (await anna.post(`${this.path}/roles`, fields)).body;
    if (holder) await anna.put(`${this.path}/members/${holder.id}/roles/${role.id}`);
    return role.id;
  }

  /**
   * The place is a part of a path, such as channels or categories followed by an id, so both kinds
   * of rules go through here. A request replaces the whole rule of that target in that place; to
   * keep an earlier allowance while adding a denial, a caller has to pass both. Another client
   * than Anna is given only to check whether that client may set rules.
   */
  rule(
    place: string,
    targetType: 'role' | 'member',
    targetId: string,
    { allow = [], deny = [] }: Rights,
    client = anna,
  ) {
    const rule = { targetType, targetId, allow, deny };
    return client.put(`${this.path}/${place}/permission-overrides`, rule);
  }
}

/**
 * Each call gets a new client message id, so two messages with the same text are not taken for a
 * repetition of one request.
 */
const send = (client: TestClient, { chatId }: Channel, text = 'Привет', options: object = {}) =>
  client.post(`/chats/${chatId}/messages`, { text, clientMessageId: randomUUID(), ...options });
const names = (channels: Channel[]) => channels.map(({ name }) => name);
/**
 * Answers in the order of the clients, whichever request ends first: 200 for those who can see the
 * chat and 404 for those from whom it is hidden.
 */
const seen = (channel: Channel, ...clients: TestClient[]) =>
  Promise.all(clients.map(async (client) => (await client.get(`/chats/${channel.chatId}`)).status));

describe('rights', () => {
  type Attempt = (client: TestClient, community: Community) => Promise<{ status: number }>;
  // Anna writes a new message for each attempt. Boris therefore acts on somebody else's message,
  // and a deletion that succeeded leaves the next attempt its own target.
  const message = async (community: Community) => (await send(anna, community.text)).body.messageId;
  const chatOf = ({ text }: Community) => `/chats/${text.chatId}`;

  // Each row is tried three times in the same community, twice by Boris and once by Gleb, so an
  // attempt has to be repeatable. Rows that delete something let Anna create a new target first,
  // which also keeps the preparation independent of Boris's rights. The order of the rows matters
  // as well: the row that bans leaves Vera banned, and the next one has to undo this.
  const RIGHTS: [request: string, needs: CommunityPermission, attempt: Attempt][] = [
    ['rename the community', 'MANAGE_COMMUNITY', (client, { path }) => client.patch(path, { name: 'Клуб' })],
    [
      'create a category',
      'MANAGE_CHANNELS',
      (client, { path }) => client.post(`${path}/categories`, { name: 'Ещё' }),
    ],
    [
      'rename a category',
      'MANAGE_CHANNELS',
      async (client, community) =>
        client.patch(`${community.path}/categories/${await community.category('А')}`, { name: 'Б' }),
    ],
    [
      'delete a category',
      'MANAGE_CHANNELS',
      async (client, community) =>
        client.delete(`${community.path}/categories/${await community.category('А')}`),
    ],
    [
      'create a channel',
      'MANAGE_CHANNELS',
      (client, { path }) =>
        client.post(`${path}/channels`, { name: 'новый', type: 'text', categoryId: null }),
    ],
    [
      'change a channel',
      'MANAGE_CHANNELS',
      (client, { path, text }) => client.patch(`${path}/channels/${text.id}`, { name: 'общий' }),
    ],
    [
      'delete a channel',
      'MANAGE_CHANNELS',
      async (client, community) =>
        client.delete(`${community.path}/channels/${(await community.channel('лишний')).id}`, {}),
    ],
    [
      'order the channels',
      'MANAGE_CHANNELS',
      async (client, community) => {
        // Earlier rows have added channels and categories, so the current layout is read each
        // time; a request has to name each visible channel exactly once. All channels fit into the
        // group without a category because no row puts one into a category.
        const { categories, channels } = await community.read();
        return client.patch(`${community.path}/channels/reorder`, {
          categoryIds: categories.map(({ id }: { id: string }) => id),
          channelGroups: [{ categoryId: null, channelIds: channels.map(({ id }: Channel) => id) }],
        });
      },
    ],
    [
      'read the rules of a channel',
      'MANAGE_CHANNELS',
      (client, { path, text }) => client.get(`${path}/channels/${text.id}/permission-overrides`),
    ],
    [
      'set a rule of a channel',
      'MANAGE_CHANNELS',
      (client, community) => community.rule(`channels/${community.voice.id}`, 'member', vera.id, {}, client),
    ],
    [
      'create a role',
      'MANAGE_ROLES',
      (client, { path }) => client.post(`${path}/roles`, { name: 'Новая', permissions: [] }),
    ],
    [
      'change a role',
      'MANAGE_ROLES',
      (client, { path, everyone }) => client.patch(`${path}/roles/${everyone}`, { color: null }),
    ],
    [
      'give a role',
      'MANAGE_ROLES',
      async (client, community) =>
        client.put(`${community.path}/members/${vera.id}/roles/${await community.role([])}`),
    ],
    [
      'take a role away',
      'MANAGE_ROLES',
      async (client, community) =>
        client.delete(`${community.path}/members/${vera.id}/roles/${await community.role([], vera)}`),
    ],
    [
      'delete a role',
      'MANAGE_ROLES',
      async (client, community) => client.delete(`${community.path}/roles/${await community.role([])}`),
    ],
    [
      'order the roles',
      'MANAGE_ROLES',
      async (client, community) =>
        client.patch(`${community.path}/roles/reorder`, { roleIds: [await community.role([])] }),
    ],
    [
      'read the rules of a category',
      'MANAGE_CHANNELS',
      async (client, community) =>
        client.get(`${community.path}/categories/${await community.category('А')}/permission-overrides`),
    ],
    [
      'set a rule of a category',
      'MANAGE_CHANNELS',
      async (client, community) =>
        community.rule(`categories/${await community.category('А')}`, 'member', vera.id, {}, client),
    ],
    [
      'give a channel the rules of its category',
      'MANAGE_CHANNELS',
      (client, { path, voice }) => client.post(`${path}/channels/${voice.id}/permission-overrides/sync`),
    ],
    ['read the bans', 'MANAGE_MEMBERS', (client, { path }) => client.get(`${path}/bans`)],
    ['ban', 'MANAGE_MEMBERS', (client, { path }) => client.put(`${path}/bans/${vera.id}`, {})],
    [
      'remove a member',
      'MANAGE_MEMBERS',
      async (client, community) => {
        // The previous row has banned Vera, and a successful attempt of this row removes her.
        // Lifting the ban and letting her join again makes sure that the answer depends on the
        // right to remove and not on her absence.
        await anna.delete(`${community.path}/bans/${vera.id}`);
        await community.join(vera);
        return client.post(`${community.path}/members/${vera.id}/kick`, { reason: null });
      },
    ],
    [
      'let somebody back',
      'MANAGE_MEMBERS',
      async (client, { path }) => {
        // There must be a ban to lift in each attempt. Gleb's attempt fails and leaves Vera
        // banned, which does no harm, as the rows after this one do without her.
        await anna.put(`${path}/bans/${vera.id}`, {});
        return client.delete(`${path}/bans/${vera.id}`);
      },
    ],
    ['invite', 'CREATE_INVITES', (client, { path }) => client.post(`${path}/invites`, {})],
    ['write', 'SEND_MESSAGES', (client, { text }) => send(client, text)],
    [
      'delete what others wrote',
      'MANAGE_MESSAGES',
      async (client, community) => client.delete(`${chatOf(community)}/messages/${await message(community)}`),
    ],
    [
      'pin a message',
      'MANAGE_MESSAGES',
      async (client, community) =>
        client.post(`${chatOf(community)}/messages/${await message(community)}/pin`),
    ],
  ];

  // The role of everybody is reduced to viewing, so whatever else Boris may do comes from the one
  // role that is rewritten for each row. He first holds all permissions but the needed one and
  // gets 403, which shows that no other can replace it. Then he holds the needed one alone and
  // gets 200. Gleb is no member and gets 404, which does not even confirm that the community
  // exists.
  it('takes exactly the permission that each request needs', async () => {
    const community = await Community.create(boris, vera);
    await anna.patch(`${community.path}/roles/${community.everyone}`, { permissions: ['VIEW_CHANNEL'] });
    const role = await community.role([], boris);
    const answers: Record<string, number[]> = {};
    // The rows run in sequence, since they share the role, the community and the state in which
    // the row before has left Vera.
    for (const [request, needed, attempt] of RIGHTS) {
      const setPermissions = (permissions: readonly string[]) =>
        anna.patch(`${community.path}/roles/${role}`, { permissions });
      await setPermissions(COMMUNITY_PERMISSIONS.filter((name) => name !== needed));
      const without = await attempt(boris, community);
      await setPermissions([needed]);
      const withIt = await attempt(boris, community);
      answers[request] = [without.status, withIt.status, (await attempt(gleb, community)).status];
    }
    // All answers are collected before they are compared, so one failure lists each request that
    // deviates, not just the first.
    expect(answers).toEqual(Object.fromEntries(RIGHTS.map(([request]) => [request, [403, 200, 404]])));
  });

  it('hides a closed channel from everybody whom no rule lets in', async () => {
    const community = await Community.create(boris, vera);
    const secret = await community.channel('тайный');
    const { messageId } = (await send(anna, secret, 'Секрет')).body;
    const role = await community.role([], boris);
    for (const client of [boris, vera]) await client.count('chat:updated');
    // The first secret message was sent while Vera could still see the channel. Its event has to
    // go, or the count of new messages further down would not be zero.
    vera.received.length = 0;

    const place = `channels/${secret.id}`;
    // Boris's role is admitted before everybody is shut out. In the reverse order he would lose
    // the channel for a moment and could be told that the chat was removed, which the check below
    // excludes.
    await community.rule(place, 'role', role, { allow: ['VIEW_CHANNEL'] });
    await community.rule(place, 'role', community.everyone, { deny: ['VIEW_CHANNEL'] });
    expect(await vera.next('chat:removed')).toEqual({ chatId: secret.chatId });
    expect(await boris.count('chat:removed')).toBe(0);

    const chat = `/chats/${secret.chatId}`;
    const channel = `${community.path}/channels/${secret.id}`;
    const reads = [
      chat,
      `${chat}/messages`,
      `${chat}/messages/search?q=секрет`,
      `${chat}/pinned-messages`,
      `${chat}/messages/${messageId}/reactions`,
      `/crypto${chat}/rosters`,
      `${channel}/members`,
      `${channel}/effective-permissions`,
      `${channel}/notification-settings`,
      `${channel}/permission-overrides`,
    ];
    // The answer is 404 and not 403 everywhere, including the member list, the rules and the
    // device rosters, so no route tells Vera that the channel exists.
    const statuses = await Promise.all(reads.map(async (path) => (await vera.get(path)).status));
    expect(statuses).toEqual(reads.map(() => 404));
    expect((await send(vera, secret)).status).toBe(404);
    expect(names((await community.read(vera)).channels)).toEqual(['общий', 'Голосовой']);
    // An invitation can name a target channel, which would be another way to learn of a hidden
    // one.
    expect((await vera.post(`${community.path}/invites`, { targetChannelId: secret.id })).status).toBe(404);

    expect((await boris.get(`${chat}/messages`)).body.messages).toHaveLength(1);
    const { members } = (await boris.get(`${channel}/members`)).body;
    expect(members.map(({ userId }: { userId: string }) => userId)).toEqual([anna.id, boris.id]);

    await send(anna, secret, 'Ещё секрет');
    // Boris's event is awaited before Vera's are counted. Without this the count could be taken
    // before the message was passed on, and zero would prove nothing.
    await boris.next('message:new', ({ text }) => text === 'Ещё секрет');
    expect(await vera.count('message:new')).toBe(0);

    // A member admitted by a rule of their own has no unread messages from before.
    await community.rule(place, 'member', vera.id, { allow: ['VIEW_CHANNEL'] });
    expect(await vera.next('chat:updated')).toEqual({ chatId: secret.chatId });
    // The new community comes last in her list. Anna has written two messages in the channel by
    // now, and neither may appear as unread to a member who has just been let in.
    expect((await vera.get('/communities')).body.communities.at(-1).unreadCount).toBe(0);
  });

  type Leaving = (community: Community, categoryId: string, channels: Channel[]) => Promise<unknown>;
  // Describes a complete layout with a single category. The two channels that a community starts
  // with stay outside of it, followed by those in the outside list. A test with further channels
  // must put each of them into one of the two lists, because an incomplete layout is refused.
  const layout = ({ text, voice }: Community, categoryId: string, inside: Channel[], outside: Channel[]) => ({
    categoryIds: [categoryId],
    channelGroups: [
      { categoryId: null, channelIds: [text, voice, ...outside].map(({ id }) => id) },
      { categoryId, channelIds: inside.map(({ id }) => id) },
    ],
  });
  const reorder = (community: Community, ...places: [string, Channel[], Channel[]]) =>
    anna.patch(`${community.path}/channels/reorder`, layout(community, ...places));

  // A channel must not open because the category that closed it no longer applies. One of the two
  // channels has no rule of its own, the other has a rule about writing, which says nothing about
  // who may see it. Both have to stay hidden from Vera, whichever of the three ways they leave by.
  it.each<[string, Leaving]>([
    ['is deleted', ({ path }, categoryId) => anna.delete(`${path}/categories/${categoryId}`)],
    [
      'is left by dragging',
      (community, categoryId, channels) => reorder(community, categoryId, [], channels),
    ],
    [
      'is left in their settings',
      async ({ path }, _, channels) => {
        // Changes the channels one by one, whereas deleting the category or dragging moves both in
        // a single request.
        for (const { id } of channels) await anna.patch(`${path}/channels/${id}`, { categoryId: null });
      },
    ],
  ])('keeps channels closed when the category that closed them %s', async (_, leave) => {
    const community = await Community.create(vera);
    const categoryId = await community.category('Закрытое');
    await community.rule(`categories/${categoryId}`, 'role', community.everyone, { deny: ['VIEW_CHANNEL'] });
    const plain = await community.channel('тайный', { categoryId });
    const ruled = await community.channel('архив', { categoryId });
    await community.rule(`channels/${ruled.id}`, 'role', community.everyone, { deny: ['SEND_MESSAGES'] });
    await leave(community, categoryId, [plain, ruled]);
    const { channels } = await community.read();
    // The channels that left are placed behind those that had no category before, and keep their
    // order among themselves.
    expect(names(channels)).toEqual(['общий', 'Голосовой', 'тайный', 'архив']);
    expect(channels.map((channel: Channel) => channel.categoryId)).toEqual([null, null, null, null]);
    for (const channel of [plain, ruled]) {
      await send(anna, channel, 'Секрет');
      expect((await vera.get(`/chats/${channel.chatId}/messages`)).status).toBe(404);
    }
    // Two messages were sent since. Vera must not receive them as events either, which is a
    // separate path from reading the history.
    expect(await vera.count('message:new')).toBe(0);
  });

  // Here the category admits a team and the channel itself keeps a second role out. Vera holds
  // both roles, so the category alone would let her in and only the channel's own denial stops
  // her. This result must be the same inside and outside the category.
  it('leaves everybody in a channel whom its category let in, but those whom the channel keeps out', async () => {
    const community = await Community.create(boris, vera);
    const [team, newcomers] = [await community.role([], boris), await community.role([], vera)];
    // She helps the team, too.
    await anna.put(`${community.path}/members/${vera.id}/roles/${team}`);
    const categoryId = await community.category('Закрытое');
    const channel = await community.channel('планы', { categoryId });
    const category = `categories/${categoryId}`;
    await community.rule(category, 'role', community.everyone, { deny: ['VIEW_CHANNEL'] });
    await community.rule(category, 'role', team, { allow: ['VIEW_CHANNEL'] });
    await community.rule(`channels/${channel.id}`, 'role', newcomers, { deny: ['VIEW_CHANNEL'] });
    // Moves the channel out, back in and out again; an empty list stands for the way back. The
    // second exit shows that what the first one left behind does not distort the result.
    for (const outside of [[channel], [], [channel]]) {
      await reorder(community, categoryId, outside.length ? [] : [channel], outside);
      expect(await seen(channel, boris, vera)).toEqual([200, 404]);
    }
    // The same holds for whoever comes later.
    await community.join(gleb);
    // Gleb gets the roles after the channel has moved. He can be judged correctly only if the
    // channel has kept rules for roles, not a list of the people who could see it at the time.
    for (const role of [team, newcomers])
      await anna.put(`${community.path}/members/${gleb.id}/roles/${role}`);
    expect(await seen(channel, gleb)).toEqual([404]);

    const place = `channels/${channel.id}`;
    const { overrides } = (await anna.get(`${community.path}/${place}/permission-overrides`)).body;
    const shown = overrides.map(({ targetId, allow, deny }: Record<string, unknown>) => [
      targetId,
      allow,
      deny,
    ]);
    // Outside, the channel shows the two rules that came from the category beside the one that it
    // already had. Both lists are sorted, so the order in which the rules are returned does not
    // matter.
    expect(shown.toSorted()).toEqual(
      [
        [community.everyone, [], ['VIEW_CHANNEL']],
        [team, ['VIEW_CHANNEL'], []],
        [newcomers, [], ['VIEW_CHANNEL']],
      ].toSorted(),
    );
    // Each step builds on the one before and gives the statuses of Boris and Vera. One more denial
    // for everybody changes nothing. Without the denial for the second role, Vera comes in through
    // the team. Without the allowance for the team, both are out. Without the denial for
    // everybody, the channel is open to both.
    const changes: [string, Rights, number[]][] = [
      [community.everyone, { deny: ['VIEW_CHANNEL', 'SEND_MESSAGES'] }, [200, 404]],
      [newcomers, {}, [200, 200]],
      [team, {}, [404, 404]],
      [community.everyone, {}, [200, 200]],
    ];
    for (const [role, rights, seenAfter] of changes) {
      await community.rule(place, 'role', role, rights);
      expect(await seen(channel, boris, vera)).toEqual(seenAfter);
    }
  });

  // The news channel has a rule about writing only, which must not cut off the team that the
  // category admits. The other channel allows everybody to view it and so lifts its category's
  // denial for Vera's role; that denial must not return with a move.
  it('keeps nobody out of a channel that moves, because of a rule about something else or one that it had lifted', async () => {
    const community = await Community.create(boris, vera);
    const [team, newcomers] = [await community.role([], boris), await community.role([], vera)];
    const [closed, forOld] = [await community.category('Команда'), await community.category('Для своих')];
    await community.rule(`categories/${closed}`, 'role', community.everyone, { deny: ['VIEW_CHANNEL'] });
    await community.rule(`categories/${closed}`, 'role', team, { allow: ['VIEW_CHANNEL'] });
    await community.rule(`categories/${forOld}`, 'role', newcomers, { deny: ['VIEW_CHANNEL'] });
    const news = await community.channel('новости', { categoryId: closed });
    await community.rule(`channels/${news.id}`, 'role', community.everyone, { deny: ['SEND_MESSAGES'] });
    const rules = await community.channel('правила', { categoryId: forOld });
    await community.rule(`channels/${rules.id}`, 'role', community.everyone, { allow: ['VIEW_CHANNEL'] });
    // The first round takes both channels out and the second one puts each back into its own
    // category. The expected statuses are the same for both rounds.
    for (const isOutside of [true, false]) {
      for (const { id, categoryId } of [news, rules]) {
        await anna.patch(`${community.path}/channels/${id}`, { categoryId: isOutside ? null : categoryId });
      }
      expect([await seen(news, boris, vera), await seen(rules, boris, vera)]).toEqual([
        [200, 404],
        [200, 200],
      ]);
    }
  });

  // A channel has to stay closed on its own while it is outside, but must not keep those rules
  // once it is back. The last two steps show this: withdrawing Boris's allowance in the category
  // takes the channel from him, while Vera keeps it, as her rule belongs to the channel itself.
  it('lets a channel follow its category again that was dragged out of it and back', async () => {
    const community = await Community.create(boris, vera);
    const categoryId = await community.category('Правление');
    const category = `categories/${categoryId}`;
    await community.rule(category, 'role', community.everyone, { deny: ['VIEW_CHANNEL'] });
    await community.rule(category, 'member', boris.id, { allow: ['VIEW_CHANNEL'] });
    const channel = await community.channel('зарплаты', { categoryId });
    await community.rule(`channels/${channel.id}`, 'member', vera.id, { allow: ['VIEW_CHANNEL'] });
    await reorder(community, categoryId, [], [channel]);
    await reorder(community, categoryId, [channel], []);
    expect(await seen(channel, boris, vera)).toEqual([200, 200]);
    await community.rule(category, 'member', boris.id, {});
    expect(await seen(channel, boris, vera)).toEqual([404, 200]);
  });

  // One category admits Boris and the other admits Vera. Outside, the channel still behaves as in
  // the category that it left. When it enters the second one, what it took along from the first
  // must give way, or Boris would go on seeing it.
  it('lets a channel follow the next category that it is dragged to, also on a way outside', async () => {
    const community = await Community.create(boris, vera);
    const [seagull, inspector] = [await community.category('Чайка'), await community.category('Ревизор')];
    // The constant assertion keeps each pair a tuple, so the id and the client have their own
    // types when they are taken apart.
    for (const [categoryId, actor] of [
      [seagull, boris],
      [inspector, vera],
    ] as const) {
      const category = `categories/${categoryId}`;
      await community.rule(category, 'role', community.everyone, { deny: ['VIEW_CHANNEL'] });
      await community.rule(category, 'member', actor.id, { allow: ['VIEW_CHANNEL'] });
    }
    const channel = await community.channel('костюмы', { categoryId: seagull });
    const places: [string | null, number[]][] = [
      [null, [200, 404]],
      [inspector, [404, 200]],
    ];
    for (const [categoryId, seenAfter] of places) {
      await anna.patch(`${community.path}/channels/${channel.id}`, { categoryId });
      expect(await seen(channel, boris, vera)).toEqual(seenAfter);
    }
  });

  it('opens no channel that an earlier version has left closed in its category because another one is renamed', async () => {
    const community = await Community.create(boris);
    const [closed, open] = [await community.category('Правление'), await community.category('Клуб')];
    await community.rule(`categories/${closed}`, 'role', community.everyone, { deny: ['VIEW_CHANNEL'] });
    const channel = await community.channel('зарплаты', { categoryId: closed });
    // Leaving the closed category makes the channel hold its own protection, which the next step
    // relies on.
    await anna.patch(`${community.path}/channels/${channel.id}`, { categoryId: null });
    // Writes the category alone, past the route that moves channels. The channel then stands in
    // the open category while it still carries the rules that kept it closed outside, and a
    // request for a move would not leave it like that.
    service.service.database.run(
      'UPDATE communityChannels SET categoryId = ? WHERE id = ?',
      open,
      channel.id,
    );
    const other = await community.channel('встречи', { categoryId: open });
    // Only the neighbour is changed. Renaming it must not bring the rules of the other channels of
    // the category up to date, since that would open this one to Boris.
    await anna.patch(`${community.path}/channels/${other.id}`, { name: 'прогулки' });
    expect(await seen(channel, boris)).toEqual([404]);
  });

  // Boris and Vera are both admitted by the category, but only Vera's rule is changed while the
  // channel is outside. Her changed rule then belongs to the channel and outlives its return.
  // Boris's was merely taken along, so he has to lose the channel as soon as the category no
  // longer admits him.
  it('lets nobody stay in a channel that came back whom its category keeps out since, whatever was changed for others outside', async () => {
    const community = await Community.create(boris, vera);
    const categoryId = await community.category('Правление');
    const category = `categories/${categoryId}`;
    await community.rule(category, 'role', community.everyone, { deny: ['VIEW_CHANNEL'] });
    for (const { id } of [boris, vera])
      await community.rule(category, 'member', id, { allow: ['VIEW_CHANNEL'] });
    const channel = await community.channel('зарплаты', { categoryId });
    await reorder(community, categoryId, [], [channel]);
    // Viewing is allowed again beside the new denial, because a rule is replaced as a whole. A
    // denial of writing alone would drop the allowance that lets Vera in.
    const onlyReads: Rights = { allow: ['VIEW_CHANNEL'], deny: ['SEND_MESSAGES'] };
    await community.rule(`channels/${channel.id}`, 'member', vera.id, onlyReads);
    await reorder(community, categoryId, [channel], []);
    await community.rule(category, 'member', boris.id, {});
    expect(await seen(channel, boris, vera)).toEqual([404, 200]);
  });

  // In the first case everybody was already kept out by the category and the change outside only
  // adds the denial of writing; in the second the category was open and the denial is new. Both
  // times the denial now belongs to the channel, where it outranks what the category allows. The
  // team's allowance therefore has to survive at the channel as well, or Boris would be shut out
  // on the return.
  it.each([
    ['a right of everybody was changed', true],
    ['everybody was kept out for the first time', false],
  ])('keeps a team in its channel that comes back after %s outside', async (_, isClosed) => {
    const community = await Community.create(boris, vera);
    const team = await community.role([], boris);
    const categoryId = await community.category('Команда');
    const category = `categories/${categoryId}`;
    if (isClosed) await community.rule(category, 'role', community.everyone, { deny: ['VIEW_CHANNEL'] });
    await community.rule(category, 'role', team, { allow: ['VIEW_CHANNEL'] });
    const channel = await community.channel('планы', { categoryId });
    await reorder(community, categoryId, [], [channel]);
    const deny: CommunityPermission[] = ['VIEW_CHANNEL', 'SEND_MESSAGES'];
    await community.rule(`channels/${channel.id}`, 'role', community.everyone, { deny });
    await reorder(community, categoryId, [channel], []);
    expect(await seen(channel, boris, vera)).toEqual([200, 404]);
  });

  // Boris's role may manage channels in the community, but the category denies this to the same
  // role. Taking a channel out of it is refused for him, while the identical request succeeds for
  // Anna, as the owner is not bound by rules.
  it('leaves channels in a category that denies their managing', async () => {
    const community = await Community.create(boris);
    const role = await community.role(['MANAGE_CHANNELS'], boris);
    const categoryId = await community.category('Правление');
    const channel = await community.channel('планы', { categoryId });
    await community.rule(`categories/${categoryId}`, 'role', role, { deny: ['MANAGE_CHANNELS'] });
    const outside = layout(community, categoryId, [], [channel]);
    const move = (client: TestClient) => client.patch(`${community.path}/channels/reorder`, outside);
    expect((await move(boris)).status).toBe(403);
    expect((await move(anna)).status).toBe(200);
  });

  it('puts channel rules over category rules over roles, and the own rule last', async () => {
    const community = await Community.create(boris);
    const categoryId = await community.category('Новости');
    const channel = await community.channel('объявления', { categoryId });
    const role = await community.role([], boris);
    // Compares three views of the same right: the detailed entry, the list of permissions and a
    // real attempt to write. They have to agree at each step, so the explanation shown to a member
    // cannot drift away from what the service enforces.
    const detail = async () => {
      const path = `${community.path}/channels/${channel.id}/effective-permissions`;
      const { details, permissions } = (await boris.get(path)).body;
      const { allowed, overriddenBy } = details.find(
        ({ permission }: { permission: string }) => permission === 'SEND_MESSAGES',
      );
      expect(permissions.includes('SEND_MESSAGES')).toBe(allowed);
      expect((await send(boris, channel)).status).toBe(allowed ? 200 : 403);
      return [allowed, overriddenBy];
    };
    const write: CommunityPermission[] = ['SEND_MESSAGES'];
    expect(await detail()).toEqual([true, '']);
    await community.rule(`categories/${categoryId}`, 'role', community.everyone, { deny: write });
    expect(await detail()).toEqual([false, 'category:roles:deny']);
    // Within one level, a rule for the member outranks the rules for roles.
    await community.rule(`categories/${categoryId}`, 'member', boris.id, { allow: write });
    expect(await detail()).toEqual([true, 'category:member:allow']);
    // The level counts before the target: a channel's denial for a role beats even the category's
    // allowance for the member himself.
    await community.rule(`channels/${channel.id}`, 'role', role, { deny: write });
    expect(await detail()).toEqual([false, 'channel:roles:deny']);
    // Boris now holds two roles with opposite rules in the same channel. The allowance wins, so a
    // denial for one role does not bind somebody whom another role admits.
    const other = await community.role([], boris);
    await community.rule(`channels/${channel.id}`, 'role', other, { allow: write });
    expect(await detail()).toEqual([true, 'channel:roles:allow']);

    const rules = `${community.path}/channels/${channel.id}/permission-overrides`;
    expect((await anna.get(rules)).body).toMatchObject({ syncState: 'custom' });
    // Synchronizing removes the channel's own rules. The category decides again, and with it the
    // member rule that the channel had outranked.
    await anna.post(`${rules}/sync`);
    expect((await anna.get(rules)).body).toEqual({ syncState: 'synced', overrides: [] });
    expect(await detail()).toEqual([true, 'category:member:allow']);
  });

  // Boris and Vera hold the same permissions through roles of different rank, and Gleb holds the
  // administrators' role above both. The refusals therefore come from rank, from permissions that
  // the actor lacks or from ownership, not from a missing right to manage.
  it('lets nobody act upwards or give away what they do not have', async () => {
    const community = await Community.create(boris, vera, gleb);
    const { path } = community;
    const low = await community.role(['MANAGE_ROLES', 'MANAGE_MEMBERS', 'MANAGE_CHANNELS'], vera);
    const high = await community.role(['MANAGE_ROLES', 'MANAGE_MEMBERS', 'MANAGE_CHANNELS']);
    // A new role starts at the bottom.
    await anna.patch(`${path}/roles/reorder`, { roleIds: [low, high, community.admin] });
    await anna.put(`${path}/members/${boris.id}/roles/${high}`);
    await anna.put(`${path}/members/${gleb.id}/roles/${community.admin}`);
    const { roles, maxRolePosition } = (await boris.get(`${path}/roles`)).body;
    expect(roles.map(({ id }: { id: string }) => id)).toEqual([
      community.everyone,
      low,
      high,
      community.admin,
    ]);
    // Boris's highest role is at index 2 of the list above, which starts with the role of
    // everybody. His limit is his own rank and not the number of roles.
    expect(maxRolePosition).toBe(2);

    const status = async (answer: Promise<{ status: number }>) => (await answer).status;
    // Boris may not change his own roles or remove himself, hand out his own rank, edit roles at
    // or above it, or grant permissions that he lacks, be it by a role or by a rule. Gleb's last
    // two attempts show that even the administrators' role does not include deleting the community
    // or giving it away. The requests run at once, which is possible because none of them may
    // change anything.
    const refused = [
      boris.put(`${path}/members/${boris.id}/roles/${low}`),
      boris.put(`${path}/members/${vera.id}/roles/${high}`),
      boris.patch(`${path}/roles/${high}`, { permissions: [] }),
      boris.patch(`${path}/roles/${community.admin}`, { permissions: [] }),
      boris.patch(`${path}/roles/${low}`, { permissions: ['MANAGE_COMMUNITY'] }),
      boris.post(`${path}/roles`, { name: 'Всё', permissions: ['MANAGE_MESSAGES'] }),
      boris.patch(`${path}/roles/reorder`, { roleIds: [high, low] }),
      community.rule(
        `channels/${community.text.id}`,
        'member',
        boris.id,
        { allow: ['MANAGE_MESSAGES'] },
        boris,
      ),
      vera.post(`${path}/members/${boris.id}/kick`, {}),
      vera.put(`${path}/bans/${anna.id}`, {}),
      boris.put(`${path}/bans/${gleb.id}`, {}),
      boris.post(`${path}/members/${boris.id}/kick`, {}),
      gleb.delete(path, { communityName: 'Клуб' }),
      gleb.post(`${path}/transfer-ownership`, { newOwnerUserId: gleb.id, communityName: 'Клуб' }),
    ];
    expect(await Promise.all(refused.map(status))).toEqual(refused.map(() => 403));
    // Anna has the rights, so the answer is 400 and not 403: these two roles cannot be deleted by
    // anybody, and the owner cannot be the target of a rule.
    expect(await status(anna.delete(`${path}/roles/${community.admin}`))).toBe(400);
    expect(await status(anna.delete(`${path}/roles/${community.everyone}`))).toBe(400);
    const forOwner = community.rule(`channels/${community.text.id}`, 'member', anna.id, {});
    expect(await status(forOwner)).toBe(400);
    // The counterpart of the refusals: towards a lower rank the same kinds of request succeed.
    expect(await status(boris.delete(`${path}/members/${vera.id}/roles/${low}`))).toBe(200);
    expect(await status(boris.post(`${path}/members/${vera.id}/kick`, {}))).toBe(200);
  });
});

describe('members', () => {
  it('come by invitation, and not while they are banned', async () => {
    const community = await Community.create(vera);
    const hidden = await community.channel('закрытый');
    await community.rule(`channels/${hidden.id}`, 'role', community.everyone, { deny: ['VIEW_CHANNEL'] });
    const invite = async (targetChannelId: string) =>
      (await anna.post(`${community.path}/invites`, { targetChannelId })).body.invite;
    const { token, url, id } = await invite(community.text.id);
    expect(url).toMatch(/^https:\/\/[^/]+\/invite\/[\w-]{43}$/);
    // The preview for a member of the service and the public one share these fields. The two
    // members are Anna and Vera.
    const details = { kind: 'community', name: 'Клуб', memberCount: 2 };
    expect((await boris.get(`/invites/${token}`)).body.invite).toMatchObject({
      ...details,
      targetChannel: { name: 'общий' },
      joined: false,
    });
    // An invitation may lead to a channel that ordinary members cannot see. Its preview leaves the
    // channel out, so the link does not reveal the name.
    const closed = await invite(hidden.id);
    expect((await boris.get(`/invites/${closed.token}`)).body.invite.targetChannel).toBeUndefined();
    // This client never registers and can use only what is open without an account.
    const visitor = new TestClient(service.origin);
    expect((await visitor.get(`/public/invites/${token}`)).body).toMatchObject({ invite: details });

    const answer = { kind: 'community', communityId: community.id, targetChannelId: community.text.id };
    // Accepting twice gives the same answer, so a client that lost the first one can simply ask
    // again.
    for (const _ of [1, 2]) expect((await boris.post(`/invites/${token}/accept`)).body).toEqual(answer);
    await vera.next('community:updated');

    const expiresAt = new Date(Date.now() + 3_600_000).toISOString();
    const ban = `${community.path}/bans/${boris.id}`;
    // An end in the past is refused, since such a ban would be over before it began.
    expect((await anna.put(ban, { expiresAt: '2020-01-01T00:00:00.000Z' })).status).toBe(400);
    await anna.put(ban, { reason: 'Шум', expiresAt });
    expect(await boris.next('community:removed')).toEqual({ communityId: community.id });
    await boris.next('chat:removed', ({ chatId }) => chatId === community.text.chatId);
    expect((await boris.get(community.path)).status).toBe(404);
    expect((await boris.get(`/chats/${community.text.chatId}/messages`)).status).toBe(404);
    // The refusal stays general and does not tell Boris that he is banned.
    expect((await boris.post(`/invites/${token}/accept`)).body.message).toBe('Unable to join this community');
    const { bans } = (await anna.get(`${community.path}/bans`)).body;
    expect(bans).toMatchObject([
      { userId: boris.id, reason: 'Шум', expiresAt, createdBy: { displayName: 'Анна' } },
    ]);

    // One millisecond more than the hour for which the ban was set, so it has just run out. The
    // same invitation admits him again, because the ban had not used it up.
    clock = 3_600_001;
    expect((await anna.get(`${community.path}/bans`)).body.bans).toEqual([]);
    expect((await boris.post(`/invites/${token}/accept`)).status).toBe(200);
    await anna.delete(`${community.path}/invites/${id}`);
    expect((await gleb.post(`/invites/${token}/accept`)).body.message).toContain('revoked');
    // The second invitation was never revoked, so after eight days it can fail only by age. This
    // shows both reasons apart from each other.
    clock = 8 * 24 * 3_600_000;
    expect((await visitor.get(`/public/invites/${closed.token}`)).body.message).toContain('expired');
  });

  // An invitation made by somebody who was sent away ends with their membership, or they could
  // still bring others in. Anna's invitation is the control: it still works, so the 410 concerns
  // the maker and not the community. Gleb tries the dead one first, while he is not yet a member.
  it.each<[string, (community: Community) => Promise<unknown>]>([
    ['removed', ({ path }) => anna.post(`${path}/members/${boris.id}/kick`, {})],
    ['banned', ({ path }) => anna.put(`${path}/bans/${boris.id}`, {})],
  ])('invite nobody any more once they are %s', async (_, sendAway) => {
    const community = await Community.create(boris);
    const create = async (client: TestClient) =>
      (await client.post(`${community.path}/invites`, {})).body.invite.token;
    const [own, other] = [await create(boris), await create(anna)];
    await sendAway(community);
    expect((await gleb.post(`/invites/${own}/accept`)).status).toBe(410);
    expect((await gleb.post(`/invites/${other}/accept`)).status).toBe(200);
  });

  // Leaving does not delete a denial that was set for the member, otherwise a short absence would
  // lift it.
  it('keep a rule against them when they leave and come back', async () => {
    const community = await Community.create(boris);
    const place = `channels/${community.text.id}`;
    await community.rule(place, 'member', boris.id, { deny: ['SEND_MESSAGES'] });
    await boris.post(`${community.path}/leave`);
    await boris.next('community:removed');
    // Leaving a second time succeeds, as the wanted state is already reached. The owner gets 409
    // instead, since the community would be left without one.
    expect((await boris.post(`${community.path}/leave`)).status).toBe(200);
    expect((await anna.post(`${community.path}/leave`)).status).toBe(409);
    await community.join(boris);
    expect((await send(boris, community.text)).status).toBe(403);
  });

  // What was allowed to one member personally ends with their removal or with their time as owner,
  // while what was denied to them stays. Vera therefore loses the text channel, which only her own
  // allowance had opened.
  it.each<[string, (community: Community) => Promise<unknown>]>([
    [
      'were removed and come back',
      async (community) => {
        await anna.post(`${community.path}/members/${vera.id}/kick`, { reason: null });
        await community.join(vera);
      },
    ],
    [
      'have owned the community for a while',
      async ({ path }) => {
        // Used twice, to Vera and back to Anna, so that Vera ends as an ordinary member and her
        // rights again come from roles and rules.
        const handOver = (from: TestClient, to: TestClient) =>
          from.post(`${path}/transfer-ownership`, { newOwnerUserId: to.id, communityName: 'Клуб' });
        await handOver(anna, vera);
        await handOver(vera, anna);
      },
    ],
  ])('see no closed channel that was open to them alone once they %s', async (_, change) => {
    const community = await Community.create(vera);
    const [text, voice] = [community.text, community.voice].map(({ id }) => `channels/${id}`) as [
      string,
      string,
    ];
    await community.rule(text, 'role', community.everyone, { deny: ['VIEW_CHANNEL'] });
    await community.rule(text, 'member', vera.id, { allow: ['VIEW_CHANNEL'] });
    await community.rule(voice, 'member', vera.id, { allow: ['MOVE_MEMBERS'], deny: ['SPEAK'] });
    expect(names((await community.read(vera)).channels)).toEqual(['общий', 'Голосовой']);
    await change(community);
    const { channels } = await community.read(vera);
    expect(names(channels)).toEqual(['Голосовой']);
    expect(channels[0].effectivePermissions).toContain('CONNECT_VOICE');
    // The two are missing for opposite reasons: the denial of speaking was kept, and the allowance
    // to move members was dropped.
    for (const lost of ['SPEAK', 'MOVE_MEMBERS'])
      expect(channels[0].effectivePermissions).not.toContain(lost);
  });

  it('see no closed channel that an earlier version still opens to them, once they hand the community over', async () => {
    const community = await Community.create(vera);
    const { id } = community.text;
    await community.rule(`channels/${id}`, 'role', community.everyone, { deny: ['VIEW_CHANNEL'] });
    // The request for a rule refuses the owner as its target, so this state has to be written to
    // the table. The columns hold bit masks, hence the conversion of the permission. As long as
    // Anna owns the community the row has no effect; it would begin to open the channel when she
    // becomes an ordinary member.
    service.service.database.run(
      `INSERT INTO permissionRules (id, communityId, channelId, targetType, targetId, allow, deny)
       VALUES (?, ?, ?, 'member', ?, ?, 0)`,
      randomUUID(),
      community.id,
      id,
      anna.id,
      maskOf('VIEW_CHANNEL'),
    );
    const transfer = { newOwnerUserId: vera.id, communityName: 'Клуб' };
    await anna.post(`${community.path}/transfer-ownership`, transfer);
    expect(names((await community.read(anna)).channels)).toEqual(['Голосовой']);
  });

  it('appear under the name that they chose for the community', async () => {
    const community = await Community.create(boris);
    const profile = `${community.path}/members/me/profile`;
    // A name made only of spaces counts as missing.
    expect((await boris.patch(profile, { nameMode: 'custom', nickname: ' ' })).body.message).toBe(
      'A custom community name is required',
    );
    expect((await boris.patch(profile, { bio: 'я'.repeat(501) })).body.message).toContain('500 characters');
    await boris.patch(profile, { nameMode: 'custom', nickname: 'Боря', bio: 'Рисую' });
    // Anna founded the community and comes first, so Boris is at index 1. His general name stays
    // available beside the one that he chose here.
    const member = (await anna.get(`${community.path}/members`)).body.members[1];
    expect(member).toMatchObject({ displayName: 'Боря', globalDisplayName: 'Борис', online: true });
    expect((await community.read(boris)).currentMember).toMatchObject({ displayName: 'Боря', bio: 'Рисую' });
  });

  it('hand the community over and see it end', async () => {
    const community = await Community.create(boris);
    // The confirmation has to match the name exactly, so a difference in case alone is refused
    // with 400.
    const transfer = { newOwnerUserId: boris.id, communityName: 'клуб' };
    const path = `${community.path}/transfer-ownership`;
    expect((await anna.post(path, transfer)).status).toBe(400);
    // The second request comes from Anna when she no longer owns the community. It succeeds
    // because Boris already is the owner, which makes a repetition after a lost answer harmless.
    for (const _ of [1, 2]) {
      expect((await anna.post(path, { ...transfer, communityName: 'Клуб' })).status).toBe(200);
    }
    expect((await community.read(anna)).currentMember.isOwner).toBe(false);
    await send(anna, community.text);
    expect((await anna.delete(community.path, { communityName: 'Клуб' })).status).toBe(403);
    // Deleting can be repeated in the same way, although the community is already gone the second
    // time.
    for (const _ of [1, 2]) {
      expect((await boris.delete(community.path, { communityName: 'Клуб' })).status).toBe(200);
    }
    expect(await anna.next('community:deleted')).toEqual({ communityId: community.id });
    expect((await anna.get(`/chats/${community.text.chatId}`)).status).toBe(404);
  });
});

describe('channels', () => {
  it('are created once, however often the answer is lost', async () => {
    const community = await Community.create();
    const fields = { name: 'один', type: 'text', categoryId: null, creationRequestId: randomUUID() };
    const ids = [];
    // Both requests carry the same creation id, so the second has to return the channel of the
    // first and not make another.
    for (const _ of [1, 2]) ids.push((await anna.post(`${community.path}/channels`, fields)).body.channel.id);
    expect(ids[0]).toBe(ids[1]);
    await anna.delete(`${community.path}/channels/${ids[0]}`, {});
    // The id protects only a channel that still exists. After the deletion the same request
    // creates a new one, and the list shows that name just once.
    const { channel } = (await anna.post(`${community.path}/channels`, fields)).body;
    expect(names((await community.read()).channels)).toEqual(['общий', 'Голосовой', 'один']);
    // A protected chat that those who manage the channels can prepare.
    const { chat } = (await anna.get(`/chats/${channel.chatId}`)).body;
    expect(chat).toMatchObject({
      cryptoMode: 'e2ee_enrolling',
      canInitiateEnrollment: true,
      communityChannel: { communityId: community.id, id: channel.id },
    });
  });

  it('are ordered by somebody who does not see them all', async () => {
    const community = await Community.create(boris);
    await community.role(['MANAGE_CHANNELS'], boris);
    const categoryId = await community.category('Работа');
    const made: Record<string, Channel> = {};
    for (const name of ['а', 'тайный', 'б', 'в']) made[name] = await community.channel(name, { categoryId });
    const secret = `channels/${made['тайный']?.id}`;
    await community.rule(secret, 'role', community.everyone, { deny: ['VIEW_CHANNEL'] });

    // Preparing and sending are separate steps. The time of the last change is read when the order
    // is prepared, so a function that is called later, or twice, sends an outdated one. Names that
    // the test did not create stand for the two initial channels, and a group that is left out is
    // sent empty.
    const order = async (groups: Record<string, string[]>, client = boris) => {
      const { updatedAt } = await community.read(client);
      const ids = (channels: string[]) =>
        channels.map((name) => made[name]?.id ?? (name === 'общий' ? community.text.id : community.voice.id));
      return (expected = updatedAt) =>
        client.patch(`${community.path}/channels/reorder?expectedCommunityUpdatedAt=${expected}`, {
          categoryIds: [categoryId],
          channelGroups: [
            { categoryId: null, channelIds: ids(groups['без'] ?? []) },
            { categoryId, channelIds: ids(groups['работа'] ?? []) },
          ],
        });
    };
    // The category held а, тайный, б, в, and Boris names only the three that he sees. The hidden
    // channel stood behind а and is put behind it again, which turns his в, а, б into в, а,
    // тайный, б.
    const move = await order({ без: ['Голосовой', 'общий'], работа: ['в', 'а', 'б'] });
    const { status, body } = await move();
    expect([status, body.communityUpdatedAt]).toEqual([200, (await community.read()).updatedAt]);
    expect(names((await community.read()).channels)).toEqual(['Голосовой', 'общий', 'в', 'а', 'тайный', 'б']);
    // Another member's older picture changes nothing.
    expect((await move()).status).toBe(409);
    // The time is current here, but the voice channel is missing from the groups. Boris can see
    // it, so his order is incomplete and is refused as well.
    expect((await (await order({ без: ['общий'], работа: ['в', 'а', 'б'] }))()).status).toBe(409);

    // A hidden channel never changes its category, since that could make it visible.
    await (await order({ без: ['общий', 'а', 'Голосовой'], работа: ['б', 'в'] }))();
    const { channels } = await community.read();
    // Before this request the category held в, а, тайный, б. Its neighbour а has moved out, so the
    // hidden channel follows the one before that, в, and ends up last behind б, в.
    expect(names(channels)).toEqual(['общий', 'а', 'Голосовой', 'б', 'в', 'тайный']);
    expect(channels.map(({ position }: Channel) => position)).toEqual([0, 1, 2, 0, 1, 2]);

    await anna.delete(`${community.path}/categories/${categoryId}`);
    const after = (await community.read()).channels;
    expect(names(after)).toEqual(['общий', 'а', 'Голосовой', 'б', 'в', 'тайный']);
    // The channels of the deleted category are appended to those without one, and their positions
    // continue from there instead of starting again at zero.
    expect(after.map(({ position }: Channel) => position)).toEqual([0, 1, 2, 3, 4, 5]);
  });

  it('move alone, and the last one goes only on purpose', async () => {
    const community = await Community.create();
    const categoryId = await community.category('Разное');
    const path = `${community.path}/channels/${community.text.id}`;
    // The position lies far beyond the end of an empty category, so it is reduced to 0. The name
    // loses the spaces around it.
    const { channel } = (await anna.patch(path, { name: ' болталка ', categoryId, position: 5 })).body;
    expect(channel).toMatchObject({ name: 'болталка', categoryId, position: 0 });
    // The text channel is now alone in its category and the voice channel alone outside, so each
    // is the first of its group.
    expect((await community.read()).channels.map(({ position }: Channel) => position)).toEqual([0, 0]);
    // It is the only text channel left, so deleting it needs an explicit confirmation; without
    // that the answer is 409 and the channel stays.
    expect((await anna.delete(path, { confirmLastTextChannel: false })).status).toBe(409);
    expect((await anna.delete(path, { confirmLastTextChannel: true })).status).toBe(200);
  });

  it('are pinned by each member for themselves', async () => {
    const community = await Community.create(boris);
    const { text, voice } = community;
    await boris.put(`${community.path}/channels/${text.id}/pin`);
    const { channelIds } = (await boris.put(`${community.path}/channels/${voice.id}/pin`)).body;
    // A newly pinned channel goes to the end of the list, and the full list comes back with each
    // change.
    expect(channelIds).toEqual([text.id, voice.id]);
    const order = `${community.path}/pinned-channels/reorder`;
    await boris.patch(order, { channelIds: [voice.id, text.id] });
    expect((await boris.get(`${community.path}/pinned-channels`)).body).toEqual({
      channelIds: [voice.id, text.id],
    });
    expect((await anna.get(`${community.path}/pinned-channels`)).body).toEqual({ channelIds: [] });
  });
});

describe('messages of a channel', () => {
  it('call only whom their sender may call and who wants to hear it', async () => {
    const community = await Community.create(boris, vera);
    const open = await community.role([], vera, { mentionable: true });
    const closed = await community.role([], vera);
    const text = 'раз два три четыре';
    // Each mention covers one word of the text. For example, the second starts at 4, behind the
    // first word and a space, and is 3 characters long.
    const mentions = [
      { type: 'role', roleId: open, start: 0, length: 3 },
      { type: 'role', roleId: closed, start: 4, length: 3 },
      { type: 'everyone', start: 8, length: 3 },
      { type: 'channel', channelId: community.voice.id, start: 12, length: 6 },
    ];
    // A mention that the sender may not use does not make the message fail. It is dropped from the
    // answer, so the types that are left show what was accepted.
    const kept = async (client: TestClient) =>
      (await send(client, community.text, text, { mentions })).body.mentions.map(
        ({ type }: { type: string }) => type,
      );
    // Boris keeps the role that anybody may mention and the channel that he can see. The other
    // role and the call to everybody need rights that he lacks, and Anna has both.
    expect(await kept(boris)).toEqual(['role', 'channel']);
    expect(await vera.next('mention:new')).toMatchObject({ communityName: 'Клуб', channelName: 'общий' });
    expect(await anna.count('mention:new')).toBe(0);
    expect(await kept(anna)).toEqual(['role', 'role', 'everyone', 'channel']);
    // These two events belong to Anna's first message. They are awaited here so that they are not
    // counted in the check after the settings have changed.
    await vera.next('mention:new');
    await boris.next('mention:new');

    const settings = `${community.path}/notification-settings`;
    await boris.patch(settings, { suppressMassMentions: true });
    expect(await boris.next('community:notification-settings:updated')).toEqual({
      communityId: community.id,
    });
    const channel = `${community.path}/channels/${community.text.id}/notification-settings`;
    // Muting leaves the mode on inherit: the two are separate settings, and the mute alone is
    // enough to silence the channel.
    await vera.patch(channel, { muteIndefinitely: true });
    expect((await vera.get(channel)).body.override).toMatchObject({ mode: 'inherit', muted: true });
    await kept(anna);
    // Boris holds neither role, so only the call to everybody could reach him, and he has
    // suppressed it. Vera is called by both roles as well, but has muted the channel.
    for (const client of [boris, vera]) expect(await client.count('mention:new')).toBe(0);
    const policy = `/crypto/chats/${community.text.chatId}/notification-policy`;
    expect((await vera.get(policy)).body).toMatchObject({ enabled: false, communityId: community.id });
  });

  it('are counted for each reader and told with their community', async () => {
    const community = await Community.create(boris);
    await send(anna, community.text);
    expect(await boris.next('message:new')).toMatchObject({ communityId: community.id });
    const unread = async () => {
      const { communities } = (await boris.get('/communities')).body;
      // Boris still belongs to communities of earlier tests, so this one is looked up by its id.
      return communities.find(({ id }: { id: string }) => id === community.id).unreadCount;
    };
    expect(await unread()).toBe(1);
    // No entry is named, so everything up to the newest message counts as read.
    await boris.patch(`/chats/${community.text.chatId}/read`, {});
    expect(await unread()).toBe(0);
    // Chats of channels are reached through their community and do not appear in the list of
    // personal chats.
    expect((await boris.get('/chats')).body.chats).toEqual([]);
  });

  it('are protected from those who lose the channel', async () => {
    const community = await Community.create(boris);
    const { chatId, id } = await community.channel('защищённый', { cryptoMode: 'e2ee_enrolling' });
    const [annas, boriss] = await Promise.all([CryptoDevice.first(anna), CryptoDevice.first(boris)]);
    const [own, other] = [annas, boriss].map((one) => new GroupDevice(one, `/crypto/chats/${chatId}`)) as [
      GroupDevice,
      GroupDevice,
    ];
    // Preparing a protected chat is reserved for those who manage the channels, and Boris is an
    // ordinary member.
    expect((await boriss.post(`${other.path}/enrollment/claim`)).status).toBe(403);
    // The order is needed: the group is begun, Boris's device is admitted, and only then is the
    // preparation completed, so that both can write afterwards.
    await own.begin();
    await own.admit(boriss);
    expect((await own.complete()).status).toBe(200);
    expect((await other.post(await other.message())).status).toBe(200);

    // Boris's device still belongs to the group and can encrypt a message, but the service checks
    // the right to write separately and refuses it.
    await community.rule(`channels/${id}`, 'member', boris.id, { deny: ['SEND_MESSAGES'] });
    expect((await other.post(await other.message())).status).toBe(403);
    await community.rule(`channels/${id}`, 'member', boris.id, { deny: ['VIEW_CHANNEL'] });
    // Losing the view of the channel is more than losing the right to write: his device could
    // still decrypt what the group sends, so the keys must change first.
    expect((await own.state()).rekeyRequired).toBe(true);
    // No message may be sent until the removed member's device is out of the group.
    expect((await own.post(await own.message())).status).toBe(409);
    expect((await own.remove(boriss)).status).toBe(200);
    expect((await own.post(await own.message())).status).toBe(200);
    // After the removal Anna can write again, and Boris's account can no longer read even the
    // state of the group.
    expect((await boriss.client.get(`${own.path}/state`)).status).toBe(403);
  });
});
