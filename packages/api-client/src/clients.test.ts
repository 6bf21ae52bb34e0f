/*
 * Checks the API clients from both ends: what they send, and what they make of the answers. The
 * tests in the first half talk to a RecordingService through its `origin`: a test sets
 * `service.respond` before the call that is to be answered that way, then looks at the recorded
 * requests or at the result. The table at the end goes without the service, as each client there
 * gets a `fetch` that returns a fixed answer. Records add up within a test, so the indexes and
 * lengths used below count from its start.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  createAuthClient,
  createChatsClient,
  createCommunitiesClient,
  createEmojisClient,
  createMessagesClient,
  createUsersClient,
} from './index';
import type { Connection } from './request';
import { RecordingService } from './testing/recording-service';

/**
 * Replaced before each test, so its `origin` is only good inside a test body; that is why these
 * tests create their clients themselves instead of sharing them.
 */
let service: RecordingService;

beforeEach(async () => {
  service = await RecordingService.start();
});
// The arrow function returns what `close` returns, so that vitest can wait for a promise before it
// goes on to the next test.
afterEach(() => service.close());

test('refresh sends its request id, ends by its own time and never asks for a refresh', async () => {
  const auth = createAuthClient(service.origin);
  // A handler with an error of its own: if the 401 below led here, the test could tell that from
  // the plain status it expects.
  auth.setUnauthorizedHandler(async () => {
    throw new Error('asked for a refresh');
  });
  service.respond = () => ({ status: 401 });
  await expect(auth.refresh('', { requestId: 'r1' })).rejects.toMatchObject({ status: 401 });
  // A single entry also shows that the 401 was not followed by a second attempt.
  expect(service.summary).toEqual([['POST', '/auth/refresh', {}]]);
  expect(service.requests[0]?.headers['x-refresh-request-id']).toBe('r1');

  // This promise never settles, so nothing but the client's own limit of 20 ms can end the call.
  service.respond = () => new Promise(() => {});
  await expect(auth.refresh('token', { timeoutMs: 20 })).rejects.toMatchObject({
    name: 'RequestTimeoutError',
    message: 'Request timed out',
  });
});

test('refresh reports a body that stops coming as its time limit, too', async () => {
  const auth = createAuthClient(service.origin);
  // The headers arrive and promise 100 bytes, but only one follows. The wait is therefore in
  // reading the body, and the limit has to cover that as well as the wait for the headers.
  service.respond = () => ({ headers: { 'Content-Length': '100' }, body: '{' });
  await expect(auth.refresh('token', { timeoutMs: 50 })).rejects.toMatchObject({
    name: 'RequestTimeoutError',
  });
});

test('a list must be there, and goes without entries that no screen could show', async () => {
  // Keeps the test output quiet, as the answers below are malformed on purpose.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const chats = createChatsClient(service.origin);
  // Something that isn't an object, an object without the list, and null in the list's place. Each
  // must fail the call: read as an empty list, it would look as if the user had no chats.
  for (const body of ['<html>', {}, { chats: null }]) {
    service.respond = () => ({ body });
    await expect(chats.getChats()).rejects.toThrow();
    await expect(chats.listConversationRequests()).rejects.toThrow();
    await expect(createCommunitiesClient(service.origin).getCommunities()).rejects.toThrow();
  }
  const good = { id: 'a', title: 'Анна', lastMessagePreview: null };
  // Only details are wrong here, while the id is usable. Such an entry stays, and its unreadable
  // preview and picture become null.
  const odd = { ...good, id: 'b', lastMessagePreview: {}, searchAliases: false, avatarUrl: 1 };
  // Of five entries, null, the bare string and the one with a numeric id are dropped.
  // `toMatchObject` overlooks additional fields but not additional array entries, so the
  // expectation below also proves that exactly two remain, in their order.
  service.respond = () => ({ body: { chats: [null, 'b', { ...good, id: 7 }, odd, good] } });
  expect(await chats.getChats()).toMatchObject({
    chats: [{ id: 'b', title: 'Анна', lastMessagePreview: null, avatarUrl: null }, good],
  });
  const people = { senderUserId: 'anna', recipientUserId: 'boris' };
  const request = { id: 'r', direction: 'incoming', status: 'pending', ...people };
  service.respond = () => ({ body: { requests: [null, { ...request, id: {} }, request] } });
  expect(await chats.listConversationRequests()).toMatchObject({ requests: [request] });
});

test('outside input cannot leave its place in a path', async () => {
  const chats = createChatsClient(service.origin);
  const users = createUsersClient(service.origin);
  // With its slashes and question mark escaped, the whole id stays one part of the path;
  // unescaped, it would climb out of `/chats` and reach another endpoint.
  await chats.deleteChat('../auth/logout-all?');
  // Only the path matters here, so a refusal to read the answer is swallowed.
  await users.getByUsername('a/b?c').catch(() => {});
  expect(service.requests.map(({ path }) => path)).toEqual([
    '/chats/..%2Fauth%2Flogout-all%3F',
    '/users/by-username/a%2Fb%3Fc',
  ]);
  // Escaping can't help with these two: `encodeURIComponent` leaves dots alone, and URL resolution
  // removes such parts, so that `/chats/../x` becomes `/x`. They have to be refused before
  // anything is sent, which the unchanged count of 2 confirms.
  for (const id of ['.', '..']) await expect(chats.pinChat(id)).rejects.toThrow('Invalid request path');
  expect(service.requests).toHaveLength(2);
});

test('what a message request says, and what it leaves out', async () => {
  const chats = createChatsClient(service.origin);
  const mention = { type: 'user' as const, userId: 'u', start: 0, length: 2 };
  // A null text and an empty list of mentions are left out of the body, but `false` is sent: it is
  // a choice, not a missing value.
  await chats.sendMessage('c', null, { attachmentIds: ['a'], mentions: [], linkPreviewDisabled: false });
  await chats.sendMessage('c', '', { clientMessageId: '', mentions: [mention] });
  // An edit, too, leaves out an empty list of mentions.
  await chats.editMessage('c', 'm', 'text', []);
  await chats.markChatAsRead('c');
  expect(service.summary).toEqual([
    ['POST', '/chats/c/messages', { linkPreviewDisabled: false, attachmentIds: ['a'] }],
    ['POST', '/chats/c/messages', { text: '', mentions: [mention] }],
    ['PATCH', '/chats/c/messages/m', { text: 'text' }],
    ['PATCH', '/chats/c/read', {}],
  ]);
});

test('queries of history pages', async () => {
  const messages = createMessagesClient(service.origin);
  const chats = createChatsClient(service.origin);
  // One answer does for all five calls, since only the paths are compared.
  service.respond = () => ({ body: { results: [] } });
  await messages.getMessages('c');
  await messages.getMessages('c', { limit: 50, before: '2026-01-01T00:00:00.000Z' });
  await messages.getCalls('c', { limit: 100 });
  await messages.searchMessages('c', 'два слова');
  await chats.getSharedContent('c', 'links', { cursor: 'x' });
  // Paths are compared as strings, so the order of parameters counts: `before` precedes `limit`
  // although the caller gave them the other way round. A space in a query becomes `+`, not `%20`,
  // hence the two words are encoded separately. Without options there is no question mark either.
  expect(service.requests.map(({ path }) => path)).toEqual([
    '/chats/c/messages',
    '/chats/c/messages?before=2026-01-01T00%3A00%3A00.000Z&limit=50',
    '/chats/c/calls?limit=100',
    `/chats/c/messages/search?q=${encodeURIComponent('два')}+${encodeURIComponent('слова')}`,
    '/chats/c/shared-content?category=links&cursor=x',
  ]);
});

test('communities: protected text channels, the last channel, kicks and the expected layout', async () => {
  const communities = createCommunitiesClient(service.origin);
  const access = { serverUrl: 'wss://a', participantToken: 'b' };
  // Holds both a channel and the voice access, so that the same answer satisfies `createChannel`
  // and `getVoiceAccess`.
  service.respond = () => ({ body: { channel: { id: 'ch', chatId: 'c', type: 'text' }, ...access } });
  await communities.createChannel('c', { name: 'a', type: 'text', categoryId: null });
  await communities.createChannel('c', { name: 'b', type: 'voice', categoryId: null });
  await communities.deleteChannel('c', 'ch');
  await communities.kickMember('c', 'u', '');
  // The plus sign is there for the query: left unescaped, it would be read as a space, and the
  // condition would name another value.
  await communities.reorderStructure('c', {
    expectedCommunityUpdatedAt: 'a+b',
    categoryIds: [],
    channelGroups: [],
  });
  await communities.getVoiceAccess('ch');
  // Whole bodies are compared, so these rows also prove absence: the voice channel has no
  // `cryptoMode`, and the condition of the new order is not repeated in its body. Voice access
  // without a session id sends no body at all.
  expect(service.summary).toEqual([
    [
      'POST',
      '/communities/c/channels',
      { name: 'a', type: 'text', categoryId: null, cryptoMode: 'e2ee_enrolling' },
    ],
    ['POST', '/communities/c/channels', { name: 'b', type: 'voice', categoryId: null }],
    ['DELETE', '/communities/c/channels/ch', { confirmLastTextChannel: false }],
    ['POST', '/communities/c/members/u/kick', { reason: null }],
    [
      'PATCH',
      '/communities/c/channels/reorder?expectedCommunityUpdatedAt=a%2Bb',
      { categoryIds: [], channelGroups: [] },
    ],
    ['POST', '/community-voice/channels/ch/voice/access', ''],
  ]);
});

test('the emoji catalogue is fetched only when it changed', async () => {
  const emojis = createEmojisClient(service.origin);
  // A 304 carries no catalogue. The client gives back the caller's own tag with `notModified`, and
  // the empty list then means "keep what you have", not "there are no emojis".
  service.respond = () => ({ status: 304 });
  expect(await emojis.getEmojis('"1"')).toEqual({ emojis: [], etag: '"1"', notModified: true });
  expect(service.requests[0]?.headers['if-none-match']).toBe('"1"');

  service.respond = () => ({ headers: { ETag: '"2"' }, body: { emojis: [{ emoji: '🙂' }] } });
  expect(await emojis.getEmojis()).toEqual({ emojis: [{ emoji: '🙂' }], etag: '"2"' });
  expect(service.requests[1]?.headers['if-none-match']).toBeUndefined();
});

/**
 * These four take a stub connection and need no address. The constants of the same names inside
 * the tests above hide them there.
 */
const auth = (connection: Connection) => createAuthClient('', {}, connection);
const users = (connection: Connection) => createUsersClient('', {}, connection);
const chats = (connection: Connection) => createChatsClient('', {}, connection);
const communities = (connection: Connection) => createCommunitiesClient('', {}, connection);

/**
 * Serves both as the changes sent by `updateProfile` and as part of the profile that comes back.
 */
const names = { username: 'anna', firstName: 'Анна', lastName: null, phone: null };
const profile = { id: 'anna', ...names, displayNameMode: 'username', avatarUrl: '/a' };
const request = {
  ...{ id: 'r', direction: 'incoming', status: 'approved', createdAt: '2026-01-01T00:00:00.000Z' },
  ...{ senderUserId: 'anna', recipientUserId: 'boris', chatId: 'c' },
};
const pair = { counterpartUserId: 'anna', canMessage: true, canSendRequest: false };
const channel = { id: 'h', name: 'общий', type: 'text', chatId: 'c' };
const role = { name: 'Гид', color: null, permissions: [], mentionable: false };
const access = { serverUrl: 'wss://rooms', participantToken: 't' };
/**
 * For answers to which a reader adds fields: only the given members are compared, where `toEqual`
 * alone would object to the additions.
 */
const having = (members: object) => expect.objectContaining(members);

/** Other services may leave out what ours always sends, and know more choices. */
test.each<[string, (one: Connection) => Promise<unknown>, answer: unknown, read?: unknown]>([
  ['the account', (one) => auth(one).me(), { id: 'a', email: 'a@b' }, having({ id: 'a', email: 'a@b' })],
  ['the profile', (one) => users(one).getProfile(), profile],
  ['a saved profile', (one) => users(one).updateProfile(names), profile],
  ['a new picture', (one) => users(one).uploadAvatar(new Blob([])), profile],
  ['no picture', (one) => users(one).removeAvatar(), profile],
  ['another form of names', (one) => users(one).getProfile(), { ...profile, displayNameMode: 'initials' }],
  ['another privacy setting', (one) => users(one).getPrivacySettings(), { callPermission: 'friends' }],
  ['a search that finds nobody', (one) => users(one).searchUsers('anna'), {}, { users: [] }],
  ['somebody new', (one) => users(one).checkContact('a'), { status: null }],
  ['another decision about somebody', (one) => users(one).checkContact('a'), { status: 'muted' }, {}],
  [
    'an accepted request',
    (one) => chats(one).acceptConversationRequest('r'),
    { ...request, canMessage: true },
    having({ ...request, canMessage: true }),
  ],
  [
    'what is between two people',
    (one) => chats(one).getConversationRelationshipState('anna'),
    { ...pair, requests: [request] },
    { ...pair, requests: [having(request)] },
  ],
  [
    'the requests',
    (one) => chats(one).listConversationRequests(),
    { requests: [{ id: 'r', status: 'pending', resolvedAt: null }] },
  ],
  ['a pinned chat', (one) => chats(one).pinChat('c'), { pinnedAt: null }],
  ['an edited message', (one) => chats(one).editMessage('c', 'm', 'да'), null, {}],
  [
    'a new community',
    (one) => communities(one).createCommunity({ name: 'Клуб', description: null }),
    { community: { id: 'k' } },
    { community: having({ id: 'k' }) },
  ],
  [
    'a new category',
    (one) => communities(one).createCategory('k', { name: 'Всё' }),
    { category: { id: 'g' } },
    { category: having({ id: 'g' }) },
  ],
  [
    'a new channel',
    (one) => communities(one).createChannel('k', { name: 'зал', type: 'voice', categoryId: null }),
    { channel: { id: 'h' } },
    { channel: having({ id: 'h' }) },
  ],
  [
    'a new role',
    (one) => communities(one).createRole('k', role),
    { role: { id: 'r' } },
    { role: having({ id: 'r' }) },
  ],
  [
    'a new invitation',
    (one) => communities(one).createInvite('k'),
    { invite: { url: 'https://a/invite/t' } },
  ],
  [
    'another kind of invitation',
    (one) => communities(one).getInvitePreview('t'),
    { invite: { kind: 'club', name: 'Клуб', memberCount: 2 } },
    { invite: having({ kind: 'community', name: 'Клуб' }) },
  ],
  [
    'a channel in which nothing is allowed',
    (one) => communities(one).getCommunity('k'),
    { community: { id: 'k', channels: [channel], currentMember: {} } },
    { community: having({ channels: [having({ ...channel, effectivePermissions: [] })] }) },
  ],
  [
    'a channel that follows its category',
    (one) => communities(one).getChannelPermissionOverrides('k', 'h'),
    { overrides: [] },
    { overrides: [], syncState: 'synced' },
  ],
  [
    'a voice channel in which everybody may speak, and no more',
    (one) => communities(one).getVoiceAccess('h'),
    access,
    { ...access, canPublish: true, canPublishCamera: false, canPublishScreenShare: false },
  ],
])('the least that a service may say: %s', async (_, ask, answer, read = answer) => {
  // A row without a fourth column must come back just as it was sent, because `read` then defaults
  // to `answer`. With one, the difference is the point: the status `muted` is sent and `{}`
  // expected, as `toEqual` treats an undefined field like a missing one. The stub ignores what it
  // is asked, so these rows say nothing about paths or bodies.
  expect(await ask({ fetch: async () => Response.json(answer) })).toEqual(read);
});
