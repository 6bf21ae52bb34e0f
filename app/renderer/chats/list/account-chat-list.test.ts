/*
 * Drives the chat list against a played service, a played protected store and a storage that can
 * outlive one list. A case usually refreshes once to get a known state, changes what the service
 * says or holds one of its answers open, acts on the list meanwhile, and compares the state that
 * is shown. Two concerns run through the cases: an answer that was asked for earlier must not undo
 * what has happened since, and the service's word alone must not make a protected chat plain or
 * put its text into the list.
 */
import { ApiError, type Chat } from '@nadri/api-client';
import { expect, test, vi } from 'vitest';
import { AccountChatList, type ChatListServices, type LocalPreview } from './account-chat-list';
import { SeenChats } from './seen-chats';

/**
 * A plain direct chat whose newest message is from midnight of 2026-01-01. The cases about order
 * and age are written against that time.
 */
const chat = (id: string, fields: Partial<Chat> = {}): Chat => ({
  id,
  type: 'direct',
  title: id,
  avatarUrl: null,
  cryptoMode: 'legacy_plain',
  lastMessagePreview: 'server',
  lastMessageAt: '2026-01-01T00:00:00.000Z',
  unreadCount: 0,
  pinnedAt: null,
  scrollPinnedAt: null,
  mutedUntil: null,
  muteIndefinitely: false,
  muted: false,
  ...fields,
});

/** What a page keeps over its end, for all accounts. */
class PageStorage extends Map<string, string> {
  /**
   * A Map gives undefined for a missing key, where a page's storage gives null.
   */
  getItem = (key: string) => this.get(key) ?? null;
  setItem = (key: string, value: string) => void this.set(key, value);
}

/**
 * The returned service object is read at each call, so a test changes later answers by assigning
 * to it. Two lists opened on one storage act as a restart or a second tab; another userId on the
 * same storage acts as another account on the device.
 */
function openList(chats: Chat[], storage = new PageStorage(), userId = 'me') {
  const service = { chats, purged: false, groups: new Set<string>(), partners: {} as Record<string, string> };
  const chatsApi = {
    getChats: vi.fn(async () => ({ chats: service.chats, legacyHistoryPurged: service.purged })),
    getChat: vi.fn(async (id: string) => ({ chat: service.chats.find((one) => one.id === id)! })),
    pinChat: vi.fn(async () => ({ pinnedAt: 'service' })),
    unpinChat: vi.fn(async () => ({ pinnedAt: null })),
    deleteChat: vi.fn(async () => ({})),
  };
  // By default the device has no readable message for a chat, and holds as protected exactly the
  // ids put into service.groups, whatever mode the service names.
  const protectedChats = {
    localPreviews: vi.fn(async (ids: readonly string[]) => Object.fromEntries(ids.map((id) => [id, null]))),
    protectedAmong: vi.fn(async (ids: readonly string[]) => ids.filter((id) => service.groups.has(id))),
    checkPartners: async () => ({ partners: service.partners, doubles: [] }),
  };
  const legacyHistory = {
    purged: false,
    // Refers to the list that is created further down, which works because purge is called only
    // after that.
    purge: async () => {
      legacyHistory.purged = true;
      list.forgetPlainHistory();
    },
  };
  const services = {
    ...{ chatsApi, protectedChats, legacyHistory },
    seenChats: new SeenChats(storage, userId),
    now: () => 0,
    readSaved: async (): Promise<Chat[] | undefined> => undefined,
    newestCall: vi.fn(async (_id: string): Promise<LocalPreview | null> => null),
  };
  const list: AccountChatList = new AccountChatList(services as unknown as ChatListServices);
  const shown = () => list.state.getState().chats;
  return { service, services, chatsApi, protectedChats, list, shown };
}

/**
 * Holds back the next call only; later calls get the mock's usual answer. The answer is fixed
 * here, so changing service.chats afterwards makes it an outdated one.
 */
function holdAnswer<Answer>(mock: ReturnType<typeof vi.fn>, answer: Answer) {
  let release = () => {};
  mock.mockReturnValueOnce(
    new Promise<Answer>((resolve) => {
      release = () => resolve(answer);
    }),
  );
  return () => release();
}

test('many refreshes make one more run, and unchanged chats stay the same objects', async () => {
  const { list, chatsApi, shown, service } = openList([chat('a'), chat('b')]);
  await list.refresh();
  const before = shown();
  await Promise.all([list.refresh(), list.refresh(), list.refresh(), list.refresh()]);
  // One call for the first refresh, one for the first of the four, and one more that the other
  // three share.
  expect(chatsApi.getChats).toHaveBeenCalledTimes(3);
  expect(shown()).toBe(before);
  service.chats = [chat('a'), chat('b', { unreadCount: 2 })];
  await list.refresh();
  expect(shown()[0]).toBe(before[0]);
  expect(shown()[1]).not.toBe(before[1]);
});

test('a message that arrives while the list loads keeps its place, its text and its count', async () => {
  const { list, chatsApi, shown, service } = openList([chat('a'), chat('b')]);
  await list.refresh();
  const answer = holdAnswer(chatsApi.getChats, { chats: service.chats, legacyHistoryPurged: false });
  const loading = list.refresh();
  // Comes after the request has gone out, so the held answer knows nothing of it and would put a
  // back on top with the old text.
  list.noteLatest('b', { preview: 'new', at: '2026-02-01T00:00:00.000Z', isUnread: true });
  service.chats = [chat('b', { lastMessagePreview: 'new', unreadCount: 1 }), chat('a')];
  const seen: string[] = [];
  list.state.subscribe(({ chats }) => seen.push(`${chats[0]?.id} ${chats[0]?.lastMessagePreview}`));
  answer();
  await loading;
  // The note counts one unread message and the service now reports the same one, so the two must
  // not add up to 2.
  await vi.waitFor(() => expect(shown()[0]).toMatchObject({ id: 'b', unreadCount: 1 }));
  // Every state since the subscription is collected, so even a short flash of the old order or
  // text would show up as a second entry.
  expect(new Set(seen)).toEqual(new Set(['b new']));
});

test('a chat that is left while the list loads does not come back', async () => {
  const { list, chatsApi, shown, service } = openList([chat('a'), chat('b')]);
  await list.refresh();
  const answer = holdAnswer(chatsApi.getChats, { chats: service.chats, legacyHistoryPurged: false });
  const removed = vi.fn();
  list.onRemoved(removed);
  const loading = list.refresh();
  // The held answer still contains b. The list has to remember the removal until an answer that
  // was asked for later.
  list.remove('b');
  service.chats = [chat('a')];
  answer();
  await loading;
  expect(shown().map(({ id }) => id)).toEqual(['a']);
  expect(removed).toHaveBeenCalledWith('b', true);
});

test('a chat that is not saved for reading offline any more is not lost, and its unsent messages stay', async () => {
  const { list, service, services, shown } = openList([chat('a')]);
  const removed = vi.fn();
  list.onRemoved(removed);
  let saved: Chat[] | undefined = [chat('a')];
  services.readSaved = async () => saved;
  await list.refresh();
  saved = [];
  await list.refresh();
  // An empty saved list takes the chat out of sight, but the listeners hear nothing: to them a
  // removal would mean that the chat is gone, with its unsent messages.
  expect([shown(), removed.mock.calls]).toEqual([[], []]);
  saved = undefined;
  await list.refresh();
  expect(shown()).toHaveLength(1);
  service.chats = [];
  await list.refresh();
  // Here the service itself no longer lists the chat. The second argument is false, while a
  // removal through remove passes true.
  expect(removed).toHaveBeenCalledExactlyOnceWith('a', false);
});

test('the service can not lower the protection of a chat', async () => {
  const { list, service } = openList([
    chat('known', { cryptoMode: 'e2ee_required' }),
    chat('grouped'),
    chat('plain'),
  ]);
  // The service calls this chat plain from the start; only the device's own store knows better.
  // The chat known is the other way round, protected by an earlier word of the service.
  service.groups.add('grouped');
  await list.refresh();
  service.chats = service.chats.map((one) => ({ ...one, cryptoMode: 'legacy_plain' as const }));
  await list.refresh();
  expect(await list.cryptoMode('known')).toBe('e2ee_required');
  expect(await list.cryptoMode('grouped')).toBe('e2ee_required');
  expect(await list.cryptoMode('plain')).toBe('legacy_plain');
});

const channel = { id: 'channel', cryptoMode: 'e2ee_required' };
const askFor = (list: AccountChatList, ...ids: string[]) => Promise.all(ids.map((id) => list.cryptoMode(id)));

test('after a restart the service can neither call a protected chat plain nor put its words into the list', async () => {
  const storage = new PageStorage();
  const before = openList([chat('a', { cryptoMode: 'e2ee_enrolling' }), chat('plain')], storage);
  before.chatsApi.getChat.mockResolvedValue({ chat: channel as Chat });
  await before.list.refresh();
  // The channel is in no list, so its mode has to come from getChat, and this one answer must be
  // remembered in the storage as well.
  await before.list.cryptoMode('channel');

  const called = [chat('a'), chat('plain'), chat('channel')];
  const { list, shown, service } = openList(called, storage);
  // The channel is left out of the list again, as before the restart. It is put back before the
  // modes are asked for, because the played getChat looks chats up in the same array.
  service.chats = called.slice(0, 2);
  await list.refresh();
  expect(shown().map(({ lastMessagePreview }) => lastMessagePreview)).toEqual([null, 'server']);
  service.chats = called;
  // The remembered mode comes back as it was: a stays e2ee_enrolling and is not raised to
  // e2ee_required.
  expect(await askFor(list, 'a', 'plain', 'channel')).toEqual([
    'e2ee_enrolling',
    'legacy_plain',
    'e2ee_required',
  ]);
  // What was seen is kept per account, so for another user of the same storage the service's word
  // stands.
  const other = openList(called, storage, 'somebody else').list;
  expect(await askFor(other, 'a', 'channel')).toEqual(['legacy_plain', 'legacy_plain']);
});

test('a lost chat is asked for all the same', async () => {
  const storage = new PageStorage();
  await openList([chat('a', { cryptoMode: 'e2ee_required' })], storage).list.refresh();
  const { list, chatsApi } = openList([], storage);
  // A remembered mode must not answer for a chat that the service no longer has, or the caller
  // would go on with a chat that does not exist.
  chatsApi.getChat.mockRejectedValue(new ApiError('Chat not found', 404));
  await expect(list.cryptoMode('a')).rejects.toThrow('Chat not found');
});

test('what one tab has seen holds in the others', async () => {
  const storage = new PageStorage();
  const { list } = openList([chat('a')], storage);
  await list.refresh();
  expect(await list.cryptoMode('a')).toBe('legacy_plain');
  await openList([chat('a', { cryptoMode: 'e2ee_required' })], storage).list.refresh();
  // The first list was not refreshed in between and has already answered legacy_plain once, so it
  // must look at what is stored for each question instead of keeping its own answer.
  expect(await list.cryptoMode('a')).toBe('e2ee_required');
});

test('a wrong partner in one list lasts until the next, and nobody replaces one whom the account knows', async () => {
  const lists: Partial<Chat>[] = [{ directUserId: 'eva' }, { type: 'group' }, { directUserId: 'clara' }];
  const { list, service, shown } = openList([]);
  const seen: unknown[] = [];
  // In the first round the account knows no partner, in the second it knows clara. Each round goes
  // through the same three listings.
  for (const partners of [{}, { a: 'clara' }] as Record<string, string>[]) {
    service.partners = partners;
    for (const listed of lists) {
      service.chats = [chat('a', { cryptoMode: 'e2ee_required', ...listed })];
      await list.refresh();
      seen.push([list.partnerOf('a'), shown()[0]?.directUserId]);
    }
  }
  // Without own knowledge the partner follows each listing: eva, none, clara. With it partnerOf
  // stays at clara, and a listing that names eva is shown with clara; one that calls the chat a
  // group is shown without a partner.
  expect(seen).toEqual([
    ['eva', 'eva'],
    [undefined, undefined],
    ['clara', 'clara'],
    ['clara', 'clara'],
    ['clara', undefined],
    ['clara', 'clara'],
  ]);
});

test('with a full storage the page still knows it until it ends', async () => {
  const storage = new PageStorage();
  // Replaced before the list is opened, so no write succeeds and the protection can be known from
  // memory alone.
  storage.setItem = () => {
    throw new DOMException('full', 'QuotaExceededError');
  };
  const { list, service } = openList([chat('a', { cryptoMode: 'e2ee_required' })], storage);
  await list.refresh();
  service.chats = [chat('a')];
  await list.refresh();
  expect(await list.cryptoMode('a')).toBe('e2ee_required');
});

test('the protected store is asked about all plain chats at once, and once', async () => {
  const { list, service, protectedChats } = openList([chat('a'), chat('b'), chat('c')]);
  service.groups.add('b');
  await list.refresh();
  await list.refresh();
  expect(await Promise.all(['a', 'b', 'c'].map((id) => list.cryptoMode(id)))).toEqual([
    ...['legacy_plain', 'e2ee_required', 'legacy_plain'],
  ]);
  // One question with all three ids, although there were two refreshes and three questions about
  // modes. The answer for a and c, that they are plain, is kept too.
  expect(protectedChats.protectedAmong.mock.calls).toEqual([[['a', 'b', 'c']]]);
});

test('a chat whose history comes to this device later is not plain any more', async () => {
  const { list, service, shown, chatsApi } = openList([chat('a')]);
  await list.refresh();
  expect(await list.cryptoMode('a')).toBe('legacy_plain');
  service.groups.add('a');
  // With the list request failing, the change below can come only from asking the protected store
  // again.
  chatsApi.getChats.mockRejectedValue(new TypeError('Failed to fetch'));
  list.checkPlainAgain();
  await vi.waitFor(() => expect(shown()[0]?.lastMessagePreview).toBeNull());
  expect(list.state.getState().chatCryptoModes['a']).toBe('e2ee_required');
});

test('a chat is not taken for plain while the protected store is locked', async () => {
  const { list, protectedChats, shown } = openList([chat('a')]);
  protectedChats.protectedAmong.mockRejectedValue(new Error('locked'));
  await list.refresh();
  // A locked store cannot say that a chat is plain, so the question fails instead of falling back
  // to the service's word. The chat stays listed, but without the service's text.
  await expect(list.cryptoMode('a')).rejects.toThrow('locked');
  expect(shown()).toMatchObject([{ id: 'a', lastMessagePreview: null }]);
  protectedChats.protectedAmong.mockResolvedValue([]);
  await list.refresh();
  expect(await list.cryptoMode('a')).toBe('legacy_plain');
  expect(shown()).toMatchObject([{ lastMessagePreview: 'server' }]);
});

test('after the purge no chat is plain, whatever the service still says', async () => {
  const { list, service, shown } = openList([chat('a', { unreadCount: 3 })]);
  await list.refresh();
  service.purged = true;
  await list.refresh();
  // The answer that reports the purge still calls the chat legacy_plain; the list turns this into
  // e2ee_enrolling and drops the text.
  expect(await list.cryptoMode('a')).toBe('e2ee_enrolling');
  expect(shown()[0]?.lastMessagePreview).toBeNull();
});

test('a failed pin takes back the pin and nothing else', async () => {
  const { list, chatsApi, shown, service } = openList([chat('a')]);
  await list.refresh();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  let fail = (_: Error) => {};
  chatsApi.pinChat.mockReturnValueOnce(new Promise((_, reject) => (fail = reject)));
  const pinning = list.togglePinned('a');
  // The pin shows before the service has answered, with a time of the list's own.
  expect(shown()[0]?.pinnedAt).not.toBeNull();
  // Changes the chat while the pin is under way. Putting back a copy of the chat from before the
  // pin would lose this text and its count.
  list.noteLatest('a', { preview: 'new', at: '2026-02-01T00:00:00.000Z', isUnread: true });
  service.chats = [chat('a', { lastMessagePreview: 'new', unreadCount: 1 })];
  fail(new Error('offline'));
  await pinning;
  expect(shown()[0]).toMatchObject({ pinnedAt: null, lastMessagePreview: 'new', unreadCount: 1 });
  expect(list.state.getState().chatListMutationError).toBeTruthy();
  await list.togglePinned('a');
  // After a success the service's value replaces the provisional one.
  expect(shown()[0]?.pinnedAt).toBe('service');
});

test('a chat that is pinned and at once unpinned stays unpinned, however slow the first request is', async () => {
  const { list, chatsApi, shown } = openList([chat('a')]);
  await list.refresh();
  const answer = holdAnswer(chatsApi.pinChat, { pinnedAt: 'service' });
  const pinning = list.togglePinned('a');
  // Acts on what is shown, which is already pinned, so the second toggle means unpin.
  const unpinning = list.togglePinned('a');
  await vi.waitFor(() => expect(chatsApi.pinChat).toHaveBeenCalled());
  // The requests of one chat go out in turn. Sent side by side, the slow pin could reach the
  // service last and win.
  expect(chatsApi.unpinChat).not.toHaveBeenCalled();
  answer();
  await pinning;
  // The pin has just been answered with a value, but a later wish is waiting, so that value must
  // not appear.
  expect(shown()[0]?.pinnedAt).toBeNull();
  await unpinning;
  expect(chatsApi.unpinChat).toHaveBeenCalled();
  expect(shown()[0]?.pinnedAt).toBeNull();
});

test('a chat that is pinned and unpinned without a connection is not shown as pinned', async () => {
  const { list, chatsApi, shown } = openList([chat('a')]);
  await list.refresh();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  for (const request of [chatsApi.getChats, chatsApi.pinChat, chatsApi.unpinChat]) {
    request.mockRejectedValue(new TypeError('Failed to fetch'));
  }
  // The second toggle started from a chat shown as pinned. Going back to what it saw would leave a
  // pin that the service never confirmed, so the way back leads to the last confirmed value, null.
  await Promise.all([list.togglePinned('a'), list.togglePinned('a')]);
  await list.refresh();
  expect(shown()[0]?.pinnedAt).toBeNull();
});

test('a message that comes while its chat is being pinned has its badge', async () => {
  const { list, chatsApi, shown, service } = openList([chat('a', { cryptoMode: 'e2ee_required' })]);
  await list.refresh();
  const answer = holdAnswer(chatsApi.pinChat, { pinnedAt: 'service' });
  const pinning = list.togglePinned('a');
  service.chats = [chat('a', { cryptoMode: 'e2ee_required', unreadCount: 1 })];
  await list.refresh();
  // This answer has the new count but no pin yet. The count is taken over, while the pin under way
  // stays on top of it with its provisional time.
  expect(shown()[0]).toMatchObject({ unreadCount: 1, pinnedAt: expect.any(String) });
  answer();
  await pinning;
  expect(shown()[0]).toMatchObject({ unreadCount: 1, pinnedAt: 'service' });
});

test('a missed call that the list has counted already does not count twice in a protected chat', async () => {
  const [before, at] = ['2026-01-01T08:00:00.000Z', '2026-01-01T09:00:00.000Z'];
  const secret = { cryptoMode: 'e2ee_required', lastMessageAt: at, unreadCount: 1 } as const;
  const { list, shown, protectedChats } = openList([chat('a', secret)]);
  const message = { textSource: 'возьми трубку', attachments: [], createdAt: before };
  protectedChats.localPreviews.mockResolvedValue({ a: message } as never);
  await list.refresh();
  // The call carries the same time as the listed newest message, 09:00, so the listed count of 1
  // includes it. The readable message from 08:00 must not make the call look new.
  list.noteLatest('a', { preview: 'Пропущенный аудиозвонок', at, isUnread: true });
  expect(shown()[0]?.unreadCount).toBe(1);
});

test('an old call does not stand for newer messages that this device cannot read', async () => {
  const { list, shown } = openList([chat('a', { cryptoMode: 'e2ee_required' })]);
  await list.refresh();
  // The chat's newest message is a month younger than this call, so showing the call would hide
  // that there is something unreadable after it.
  list.noteCall('a', { lastMessagePreview: 'call', lastMessageAt: '2025-12-01T00:00:00.000Z' });
  expect(shown()[0]).toMatchObject({ lastMessagePreview: null, lastMessageAt: '2026-01-01T00:00:00.000Z' });
  // An equal time is enough: then the call is itself the newest entry.
  list.noteCall('a', { lastMessagePreview: 'call', lastMessageAt: '2026-01-01T00:00:00.000Z' });
  expect(shown()[0]).toMatchObject({ lastMessagePreview: 'call' });
});

test('a protected chat moves up with what was just written there, and not with what is older', async () => {
  const secret = { cryptoMode: 'e2ee_required' } as const;
  const { list, shown } = openList([chat('a'), chat('b', secret), chat('c', secret)]);
  await list.refresh();
  const write = (id: string, lastMessageAt: string) =>
    list.setLocalHistory(id, { lastMessagePreview: 'new', lastMessageAt });
  // Five seconds after the others, so c moves to the top. The text for b is from the day before
  // and does not lift it above a.
  write('c', '2026-01-01T00:00:05.000Z');
  write('b', '2025-12-31T00:00:00.000Z');
  expect(shown().map(({ id }) => id)).toEqual(['c', 'a', 'b']);
});

test('a chat that is known as one with somebody else is not taken for the one that was asked for', async () => {
  const { list } = openList([chat('with eva', { directUserId: 'eva' }), chat('group', { type: 'group' })]);
  await list.refresh();
  expect(() => list.checkPartner('with eva', 'clara')).toThrow();
  expect(() => list.checkPartner('group', 'clara')).toThrow();
  list.checkPartner('with eva', 'eva');
  // Nothing is known about this chat, so nothing contradicts the partner; a check that threw here
  // would block every new chat.
  list.checkPartner('new', 'clara');
});

test('a call of which no event told is what the list shows, and is looked for once', async () => {
  const [before, at] = ['2026-01-01T08:00:00.000Z', '2026-01-01T09:00:00.000Z'];
  const secret = { cryptoMode: 'e2ee_required', lastMessageAt: at } as const;
  // The listed time is 09:00 for broken and max, but the device has at most a message from 08:00,
  // so something may be missing. For read both times are 08:00, and a group is not asked about.
  const { services, list, shown, protectedChats } = openList([
    chat('broken', secret),
    chat('max', secret),
    chat('read', { ...secret, lastMessageAt: before }),
    chat('group', { ...secret, type: 'group' }),
  ]);
  const message = { textSource: 'возьми трубку', attachments: [], createdAt: before };
  protectedChats.localPreviews.mockResolvedValue({ max: message, read: message } as never);
  const missed = { lastMessagePreview: 'Пропущенный аудиозвонок', lastMessageAt: at };
  services.newestCall.mockImplementation(async (id) => {
    if (id === 'broken') throw new Error('offline');
    return missed;
  });
  await list.refresh();
  // A gap alone is not reason enough; the calls are looked for only after events may have been
  // missed.
  expect(services.newestCall).not.toHaveBeenCalled();
  list.noteMissedEvents();
  await list.refresh();
  await vi.waitFor(() => expect(shown()[1]).toMatchObject(missed));
  await list.refresh();
  await vi.waitFor(() => expect(services.newestCall).toHaveBeenCalledTimes(3));
  // The failed question for broken is repeated at the next refresh, while max has its answer and
  // is not asked about again.
  expect(services.newestCall.mock.calls.flat()).toEqual(['broken', 'max', 'broken']);
});

test('a message that came while the previews were being read stays in the list', async () => {
  const at = '2026-01-01T00:00:00.000Z';
  const { list, shown, protectedChats } = openList([chat('a', { cryptoMode: 'e2ee_required' })]);
  const old = { a: { textSource: 'old', attachments: [], createdAt: at } };
  const answer = holdAnswer(protectedChats.localPreviews, old);
  const reading = list.refresh();
  // The old preview must already be on its way when the new message is noted, otherwise there
  // would be no late answer to withstand.
  await vi.waitFor(() => expect(protectedChats.localPreviews).toHaveBeenCalled());
  list.setLocalHistory('a', {
    lastMessagePreview: 'new',
    lastMessageAt: '2026-01-01T00:00:05.000Z',
  });
  answer();
  await reading;
  expect(shown()[0]?.lastMessagePreview).toBe('new');
});
