/*
 * Tests Communities as a whole against a service in memory and a fake clock. Each test changes
 * what the service has stored, emits realtime events or calls a method, lets the clock run, and
 * then looks at the state, the callbacks or the names of the requests made. Races are played out
 * by holding a call: its answer is fixed when it is asked for and delivered later, after newer
 * changes. Before each test a new object has finished its first load with "club" open, and the
 * list of requests is emptied.
 */
import {
  ApiError,
  type CommunitiesClient,
  type Community,
  type CommunityChannel,
  createCommunitiesClient,
} from '@nadri/api-client';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { RealtimeEventName, RealtimeEvents } from '../core/realtime-events';
import { Communities, openChannelOf } from './communities';

/**
 * The chat id is derived from the channel id, so "photos" has the chat "chat-photos"; message
 * events name the chat, community events the channel. The cast lets the tests leave out fields
 * that they don't need.
 */
const channel = (communityId: string, id: string, position: number) =>
  ({
    id,
    communityId,
    name: id,
    type: 'text',
    categoryId: null,
    position,
    chatId: `chat-${id}`,
    unreadCount: 0,
    effectivePermissions: [],
  }) as unknown as CommunityChannel;

/**
 * Positions follow the order of the arguments: in community('club', 'general', 'photos') "general"
 * is at 0 and "photos" at 1.
 */
const community = (id: string, ...channelIds: string[]) =>
  ({
    id,
    name: id,
    unreadCount: 0,
    ownerId: 'anna',
    updatedAt: 'then',
    categories: [],
    channels: channelIds.map((channelId, position) => channel(id, channelId, position)),
  }) as unknown as Community;

/** Responds from `stored`; a call named in `held` waits until it is released. */
class FakeService {
  stored: Community[] = [community('club', 'general', 'photos'), community('city', 'square')];
  requests: string[] = [];
  readonly held = new Map<string, Promise<void>>();
  /**
   * A string is used as a pattern too, so it refuses each call whose name contains it.
   * 'getNotificationSettings' does not hit 'getChannelNotificationSettings', while /Pinned/ hits
   * both reading and reordering the pins.
   */
  failing: string | RegExp | null = null;
  responseMs = (_name: string): number => 0;
  areChannelsMuted = false;
  pins: string[] = [];
  mutedUntil: string | null = null;
  pin = (_channelId: string): unknown => ({});
  private readonly listeners = new Map<string, (payload: never) => void>();

  /**
   * There is one listener for each event name, and off does nothing. A second Communities that
   * starts therefore takes the events over from the first.
   */
  readonly realtime = {
    connected: false,
    on: (event: string, listener: (payload: never) => void) => void this.listeners.set(event, listener),
    off: () => {},
    voiceSnapshot: async () => ({ channels: [] }),
  };

  /**
   * The listener runs before emit returns, but the requests it causes need settle to finish. An
   * event without a listener is ignored.
   */
  emit<Name extends RealtimeEventName>(event: Name, payload: RealtimeEvents[Name]): void {
    this.listeners.get(event)?.(payload as never);
  }

  /** The next such call reads `stored` at once, but responds only after the returned function was called. */
  hold(name: string): () => void {
    // A Promise runs its function at once, so this placeholder has been replaced by the real
    // resolver before it is returned.
    let release = () => {};
    const wait = new Promise<void>((resolve) => {
      release = resolve;
    });
    this.held.set(name, wait);
    return release;
  }

  /** With calls of its own for those that a test gives it. */
  readonly api = new Proxy({} as CommunitiesClient, {
    // A method that a test assigns to the client lands on the target object and is found first.
    // Such calls bypass everything below: they are not recorded, held, delayed or refused.
    get: (own, name: keyof CommunitiesClient) =>
      own[name] ??
      (async (id: string, detail: string) => {
        // Recorded before the wait, so calls that are held or refused later count as well.
        this.requests.push(name);
        // The copy fixes the answer at the time of the request, which makes it an old one if the
        // test changes the stored data meanwhile. It also gives new objects each time, so an
        // unchanged identity in the state means that the state kept its own.
        const answer = structuredClone(name === 'pinChannel' ? this.pin(detail) : this.answer(name, id));
        const wait = this.held.get(name);
        // Removed before waiting, so one call is held and the next of the same name goes through.
        this.held.delete(name);
        await wait;
        const responseMs = this.responseMs(name);
        if (responseMs) await new Promise((resolve) => setTimeout(resolve, responseMs));
        // Looked at after the wait, so a test may decide that a call fails while it is still on
        // its way.
        if (this.failing && name.match(this.failing)) throw new Error('refused');
        return answer;
      }),
  });

  /**
   * Names that are not in the table get an empty object. A community counts as muted here when it
   * has an end time, so a mute without an end needs a method of the test's own.
   */
  private answer(name: string, id: string): unknown {
    const answers: Record<string, unknown> = {
      getCommunities: { communities: this.stored },
      getCommunity: { community: this.stored?.find((one) => one.id === id) },
      getPinnedChannels: { channelIds: this.pins },
      getChannelMembers: { members: [{ userId: 'boris', online: false }] },
      getRoles: { roles: [] },
      getNotificationSettings: { settings: { muted: this.mutedUntil !== null, mutedUntil: this.mutedUntil } },
      getChannelNotificationSettings: { override: { muted: this.areChannelsMuted } },
      reorderStructure: { communityUpdatedAt: 'now' },
    };
    return answers[name] ?? {};
  }
}

let service: FakeService;
let communities: Communities;
let stop: () => void;
const onOpenCommunityGone = vi.fn();
const onChatsLeft = vi.fn();
const hangUp = vi.fn();
let allSent: (chatIds: readonly string[]) => Promise<void>;
let admitBeforeLeaving: (chatId: string) => Promise<boolean>;
let stored: Map<string, string>;

/**
 * Builds a new object around the current service and storage. What the earlier one stored is still
 * there, since the map is replaced only before each test.
 */
function start(): void {
  communities = new Communities({
    userId: 'anna',
    communitiesApi: service.api,
    realtime: service.realtime as never,
    storage: {
      getItem: (key) => stored.get(key) ?? null,
      setItem: (key, value) => void stored.set(key, value),
      removeItem: (key) => void stored.delete(key),
    },
    // Two chats have a fixed role: "chat-boris" is an ordinary conversation and no channel, and
    // messages in "chat-general" are read as they come.
    isMessengerChat: (chatId) => chatId === 'chat-boris',
    isBeingRead: (chatId) => chatId === 'chat-general',
    opensChannelByItself: () => true,
    onOpenCommunityGone,
    hangUp,
    onChatsLeft,
    // Wrapped in functions that look the variable up at each call, so a test can assign another
    // behaviour after the object was built.
    admitBeforeLeaving: (chatId) => admitBeforeLeaving(chatId),
    allSent: (chatIds) => allSent(chatIds),
  });
  stop = communities.start();
}

// The clock is replaced before anything starts, so that every timer runs on it. The first load is
// awaited and its requests forgotten, which lets a test count from zero.
beforeEach(async () => {
  vi.useFakeTimers();
  onOpenCommunityGone.mockClear();
  allSent = async () => {};
  admitBeforeLeaving = async () => true;
  stored = new Map();
  service = new FakeService();
  start();
  await settle();
  service.requests = [];
});
// Going back to real timers also drops those that are pending, as the object of the test is not
// stopped here.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Moves the clock by nothing: calls that answer at once can finish, while a timer with a real
 * delay stays pending.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);
const state = () => communities.state.getState();
const leave = () => communities.changes.leaveCommunity('club', () => {});
/**
 * Sorted by position, since a move need not change the order of the array.
 */
const order = () =>
  state()
    .records['club']?.channels.toSorted((one, other) => one.position - other.position)
    .map(({ id }) => id);
const swap = () =>
  communities.moveChannel('club', 'photos', {
    categoryId: null,
    beside: { channelId: 'general', placement: 'before' },
  });

// The loop lets no time pass, so 200 events fall on one moment. Five seconds later they must have
// led to a single request for the open community.
it('loads once a second at most, however many messages come and are read', async () => {
  for (let count = 0; count < 50; count++) {
    service.emit('message:new', { chatId: 'chat-photos' } as never);
    service.emit('chat:read', { chatId: 'chat-photos', userId: `reader-${count}`, lastReadAt: '' });
    service.emit('chat:updated', { chatId: 'chat-boris' });
    // A message that is read at once changes no count.
    service.emit('message:new', { chatId: 'chat-general' } as never);
  }
  await vi.advanceTimersByTimeAsync(5_000);
  expect(service.requests).toEqual(['getCommunity']);
});

// The messages go on for 100 times 300 ms, that is 30 seconds, in the channel that is being read.
// The one in "photos" accounts for the first request, and the second may come only after the
// stream has ended.
it('does not read a community again and again while somebody reads its liveliest channel', async () => {
  const club = community('club', 'general', 'photos');
  // The last message is always unread until its receipt comes.
  service.stored = [{ ...club, channels: club.channels.map((one) => ({ ...one, unreadCount: 1 })) }];
  service.emit('message:new', { chatId: 'chat-photos' } as never);
  for (let count = 0; count < 100; count++) {
    await vi.advanceTimersByTimeAsync(300);
    service.emit('message:new', { chatId: 'chat-general' } as never);
  }
  expect(service.requests).toEqual(['getCommunity']);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(service.requests).toEqual(['getCommunity', 'getCommunity']);
});

// An answer takes 1,500 ms and messages come every 300 ms, so several arrive during each load.
// They belong to "square" in the other community, which is no reason to read "club" more than
// once.
it('does not read the open community again and again on a slow line while another one is lively', async () => {
  service.responseMs = () => 1_500;
  service.emit('message:new', { chatId: 'chat-photos' } as never);
  for (let count = 0; count < 100; count++) {
    await vi.advanceTimersByTimeAsync(300);
    service.emit('message:new', { chatId: 'chat-square' } as never);
  }
  expect(service.requests.filter((name) => name === 'getCommunity')).toHaveLength(1);
});

it('shows what is unread in the open community also while its channels cannot be read', async () => {
  const shown = () => state().communities[0]?.unreadCount;
  // The dollar sign ends the pattern, so reading one community fails while the list of all of them
  // still answers. The count of 2 can thus come only from the list.
  service.failing = 'getCommunity$';
  service.stored = [{ ...community('club', 'general', 'photos'), unreadCount: 2 }];
  service.emit('message:new', { chatId: 'chat-photos' } as never);
  await vi.advanceTimersByTimeAsync(3_000);
  expect(shown()).toBe(2);
  service.failing = null;
  service.stored = [community('club', 'general', 'photos')];
  // The receipt is the user's own, and it is what sets off the reading that brings the count to 0
  // and clears the error.
  service.emit('chat:read', { chatId: 'chat-general', userId: 'anna', lastReadAt: '' });
  await vi.advanceTimersByTimeAsync(3_000);
  expect(shown()).toBe(0);
  expect(state().loadError).toBeNull();
});

// Twenty events come at one moment. The bound of three leaves room for a reading under way and for
// repeats after it, but not for one per event.
it('reads everything only a few times, however many changes come at once', async () => {
  for (let count = 0; count < 20; count++) service.emit('community:updated', { communityId: 'club' });
  await settle();
  for (const name of [
    'getCommunities',
    'getCommunity',
    'getRoles',
    'getPinnedChannels',
    'getChannelMembers',
  ]) {
    expect(service.requests.filter((request) => request === name).length, name).toBeLessThanOrEqual(3);
  }
});

it('loads the mutes of new channels only, and keeps unchanged objects', async () => {
  // Kept for the comparison of identity below. The service answers with fresh copies, so the same
  // object can be there only if the state recognised it as unchanged.
  const [general] = state().records['club']?.channels ?? [];
  service.stored = [community('club', 'general', 'photos', 'news'), community('city', 'square')];
  service.emit('community:updated', { communityId: 'club' });
  await settle();
  const count = (name: string) => service.requests.filter((request) => request === name).length;
  // The one request is for "news"; the mutes of "general" and "photos" are known already.
  expect(count('getChannelNotificationSettings')).toBe(1);
  expect(state().records['club']?.channels[0]).toBe(general);

  // An event that names a channel may cost one more request, for that channel alone, which makes
  // two.
  service.emit('community:notification-settings:updated', { communityId: 'club', channelId: 'photos' });
  await settle();
  expect(count('getChannelNotificationSettings')).toBe(2);
});

it('marks a muted channel also after it was hidden from the user for a while', async () => {
  service.areChannelsMuted = true;
  service.emit('community:notification-settings:updated', { communityId: 'club', channelId: 'photos' });
  await settle();
  const showOnly = async (...channelIds: string[]) => {
    service.stored = [community('club', ...channelIds)];
    service.emit('community:updated', { communityId: 'club' });
    await settle();
  };
  // "photos" is missing from the community when the next event comes, so its mute cannot be among
  // those of the visible channels. It must still be known when the channel returns.
  await showOnly('general');
  service.emit('community:notification-settings:updated', { communityId: 'club' });
  await settle();
  await showOnly('general', 'photos');
  expect(communities.mutes.state.getState()['club']?.channelIds).toContain('photos');
});

it('keeps a new order when an older record arrives', async () => {
  // The answer is fixed here with "general" first and arrives after the move, so taking it over as
  // it stands would undo the new order.
  const answer = service.hold('getCommunity');
  const refreshed = communities.refresh('club');
  await settle();
  // The save is held as well, so the old record arrives while the move is not yet confirmed.
  const saved = service.hold('reorderStructure');
  const moved = swap();
  expect(order()).toEqual(['photos', 'general']);
  answer();
  await refreshed;
  expect(order()).toEqual(['photos', 'general']);
  saved();
  await moved;
});

it('keeps a new order on its way when a message comes', async () => {
  const saved = service.hold('reorderStructure');
  const moved = swap();
  // The message makes the community load again within the second. The service still has the old
  // order then, since the save has not been answered.
  service.emit('message:new', { chatId: 'chat-photos' } as never);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(order()).toEqual(['photos', 'general']);
  saved();
  await moved;
});

it('restores the old order after a refusal, and shows the error only in that community', async () => {
  service.failing = 'reorderStructure';
  await swap();
  expect(order()).toEqual(['general', 'photos']);
  expect(state().actionError?.title).toBe('Не удалось изменить порядок каналов');
  // Other events don't hide it.
  service.emit('community:updated', { communityId: 'club' });
  await settle();
  expect(state().actionError).not.toBeNull();

  // The save is refused again, but the refusal arrives after the user has gone to "city", where an
  // error about "club" must not show.
  const answer = service.hold('reorderStructure');
  const moved = swap();
  communities.open('city');
  answer();
  await moved;
  expect(state().actionError).toBeNull();
  expect(openChannelOf(state())?.id).toBe('square');
});

it('moves a channel although another admin has just changed the order', async () => {
  const sent: unknown[] = [];
  service.api.reorderStructure = async (_, { channelGroups }) => {
    // The first group holds the channels without a category, which are all the channels in this
    // community.
    sent.push(channelGroups[0]?.channelIds);
    if (sent.length > 1) return { communityUpdatedAt: 'now' };
    // The first attempt meets another order: "news" has come in front. Moving "photos" before
    // "general" in that order gives news, photos, general, which is what the second attempt must
    // send.
    service.stored = [community('club', 'news', 'general', 'photos')];
    throw new ApiError('Changed meanwhile', 409);
  };
  // Holds the new reading between the two attempts, so that the busy flag can be seen while the
  // move is still going on.
  const answer = service.hold('getCommunity');
  const moved = swap();
  await settle();
  // A second move would take the place of this one.
  expect(state().structureBusy).toBe(true);
  answer();
  await moved;
  expect(sent).toEqual([
    ['photos', 'general'],
    ['news', 'photos', 'general'],
  ]);
  expect(state().actionError).toBeNull();
});

it('takes a new order back when the service never answers', async () => {
  const silent = createCommunitiesClient(
    'https://nadri.example',
    {},
    {
      // This request never answers and ends only when its signal is aborted. The move can
      // therefore finish only through a time limit in the client, which has to pass within the
      // minute below.
      fetch: (_url, { signal }) =>
        new Promise((_resolve, reject) => signal?.addEventListener('abort', () => reject(signal.reason))),
    },
  );
  service.api.reorderStructure = (...change) => silent.reorderStructure(...change);
  const moved = swap();
  expect(order()).toEqual(['photos', 'general']);
  await vi.advanceTimersByTimeAsync(60_000);
  await moved;
  expect(order()).toEqual(['general', 'photos']);
  expect(state().actionError?.reason).toBe('Сервер не ответил вовремя. Попробуйте ещё раз.');
});

it('stays in a community that was just joined, whatever an older list says', async () => {
  // The list is read now, before the new community is stored, and arrives when that one is already
  // open. Its absence there must not count as having been taken away.
  const oldList = service.hold('getCommunities');
  communities.reload();
  await settle();
  service.stored = [...service.stored, community('new', 'welcome', 'rules')];
  communities.open('new', 'rules');
  oldList();
  await settle();
  expect(state().selectedCommunityId).toBe('new');
  expect(openChannelOf(state())?.id).toBe('rules');
});

it('stays in a community that the user has left and joined again, whatever an older list says', async () => {
  const all = service.stored;
  // The first community is cut off before the list is read, so the held answer lacks "club". By
  // the time it arrives the user has left and come back, and both the community and the requested
  // channel must stay.
  service.stored = all.slice(1);
  const oldList = service.hold('getCommunities');
  communities.reload();
  await settle();
  service.emit('community:removed', { communityId: 'club' });
  service.stored = all;
  communities.open('club', 'photos');
  oldList();
  await settle();
  expect(openChannelOf(state())?.id).toBe('photos');
});

it('does not show a community again that is gone when an older list arrives', async () => {
  const oldList = service.hold('getCommunities');
  communities.reload();
  await settle();
  service.emit('community:removed', { communityId: 'club' });
  // Holds the next list too. Otherwise its newer answer could remove "club" again and hide that
  // the old one had brought it back.
  service.hold('getCommunities');
  oldList();
  await settle();
  expect(state().communities.map(({ id }) => id)).toEqual(['city']);
});

it('never shows another community without the requested channel', () => {
  // The subscription sees every state in between, not just the last. The set must contain "square"
  // alone, so even one update without a channel or with another one would fail the test.
  const shown: unknown[] = [];
  const stop = communities.state.subscribe(({ selectedCommunityId, selectedChannelIds }) => {
    shown.push(selectedCommunityId && selectedChannelIds[selectedCommunityId]);
  });
  communities.closeChannel();
  // Forgets the states that closing the channel has caused.
  shown.length = 0;
  communities.open('city', 'square');
  stop();
  expect(new Set(shown)).toEqual(new Set(['square']));
});

it('opens another channel when the open one is gone, and leaves a deleted community', async () => {
  communities.open('club', 'photos');
  await settle();
  // "photos" is gone from the stored community but is open in the state, so the reading after the
  // event has to choose another channel.
  service.stored = [community('club', 'general'), community('city', 'square')];
  service.emit('community:updated', { communityId: 'club' });
  await settle();
  expect(openChannelOf(state())?.id).toBe('general');

  service.stored = [community('city', 'square')];
  service.emit('community:removed', { communityId: 'club' });
  await settle();
  expect(onOpenCommunityGone).toHaveBeenCalledOnce();
  expect(state().selectedCommunityId).toBe('city');
});

// In the first case "club" vanishes while no event could tell of it; in the second the id was
// never in the list. Both must call back once and drop the record of "club".
it.each([
  ['was taken away during an outage', () => service.emit('realtime:ready', {})],
  ["is still in the browser's address", () => communities.open('former', 'news')],
])('leads away from a community that %s, and not into another conversation', async (_, happen) => {
  service.stored = [community('city', 'square')];
  happen();
  await settle();
  expect(onOpenCommunityGone).toHaveBeenCalledOnce();
  expect(state().records['club']).toBeUndefined();
});

it('goes on to the next community when the user leaves one', async () => {
  const answer = service.hold('leaveCommunity');
  const left = leave();
  await settle();
  // Before the service throws them out of the voice channel.
  expect(hangUp).toHaveBeenCalledWith(['general', 'photos']);
  service.stored = [community('city', 'square')];
  // The event about the removal overtakes the answer to the request. It must not look like being
  // thrown out: the chats are reported after the answer, and the callback for a lost community
  // stays silent.
  service.emit('community:removed', { communityId: 'club' });
  answer();
  expect(onChatsLeft).not.toHaveBeenCalled();
  await left;
  expect(onChatsLeft).toHaveBeenCalledWith(['chat-general', 'chat-photos']);
  expect(onOpenCommunityGone).not.toHaveBeenCalled();
  expect(state().selectedCommunityId).toBe('city');
});

it('has left a community of which only the answer was lost', async () => {
  service.failing = 'leaveCommunity';
  // The call is held and will be refused when released. By then the stored list lacks "club", and
  // that list, not the error, shows that leaving has worked.
  const answer = service.hold('leaveCommunity');
  const left = leave();
  await settle();
  // The event was lost as well.
  service.stored = [community('city', 'square')];
  // Forgets earlier calls, since this mock is not cleared before each test and the count below
  // must be exact.
  onChatsLeft.mockClear();
  answer();
  await left;
  expect(onChatsLeft).toHaveBeenCalledOnce();
  expect(onOpenCommunityGone).not.toHaveBeenCalled();
});

it('has not left a community when neither that nor the list of communities could be asked for', async () => {
  stop();
  // The pattern refuses the list and the leaving, but not the reading of a single community.
  // "club" can be opened, yet nothing tells whether the user is still in it, so the error is
  // passed on and the record stays.
  service.failing = /getCommunities|leaveCommunity/;
  start();
  communities.open('club');
  await settle();
  onChatsLeft.mockClear();
  await expect(leave()).rejects.toThrow('refused');
  expect(onChatsLeft).not.toHaveBeenCalled();
  expect(state().records['club']).toBeDefined();
});

it('has deleted a channel of which only the answer was lost, but not one that is still there', async () => {
  const [general, photos] = state().records['club']?.channels ?? [];
  service.failing = 'deleteChannel';
  // Both deletions are refused. "photos" is missing from the stored community, so it counts as
  // deleted; "general" is still there, so its error comes through.
  service.stored = [community('club', 'general')];
  await communities.changes.deleteChannel(photos!);
  await expect(communities.changes.deleteChannel(general!)).rejects.toThrow('refused');
});

it('hangs up before the user deletes the channel in which they talk', async () => {
  // The answer never comes in this test, so hanging up cannot be something that waits for it. The
  // last call is compared because earlier tests use the same mock.
  service.hold('deleteChannel');
  void communities.changes.deleteChannel(channel('club', 'kitchen', 2));
  await settle();
  expect(hangUp).toHaveBeenLastCalledWith(['kitchen']);
});

it('counts no ordinary group as left that the service names as a channel', async () => {
  // The channel "boris" gets the chat id "chat-boris", which is known as an ordinary conversation.
  // Reporting it as left would take that conversation away, so "chat-general" is the only one
  // expected.
  service.stored = [community('club', 'general', 'boris')];
  communities.reload();
  await settle();
  await leave();
  expect(onChatsLeft).toHaveBeenLastCalledWith(['chat-general']);
});

it('says that it sends the last messages before it leaves', async () => {
  const tell = vi.fn();
  let send = () => {};
  const sent = new Promise<void>((resolve) => {
    send = resolve;
  });
  // Only a question that includes "chat-photos" has to wait; for other chats everything counts as
  // sent. Leaving may be requested once this promise resolves.
  allSent = (chatIds) => (chatIds.includes('chat-photos') ? sent : Promise.resolve());
  const left = communities.changes.leaveCommunity('club', tell);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(tell).toHaveBeenCalledOnce();
  expect(service.requests).not.toContain('leaveCommunity');
  send();
  await left;
  expect(service.requests).toContain('leaveCommunity');
});

it('says in one warning all that is lost, and leaves when it is asked again, however slowly somebody reads', async () => {
  allSent = () => new Promise(() => {});
  admitBeforeLeaving = async () => false;
  // The expectation is attached before the clock moves, so the refusal is already handled when it
  // happens. One message must name both the unsent messages and the channel where nobody else can
  // write.
  const refused = expect(leave()).rejects.toThrow(/ещё не отправлены.*«general»/);
  await vi.advanceTimersByTimeAsync(4 * 60_000);
  await refused;
  expect(service.requests).not.toContain('leaveCommunity');
  // The second attempt is not asked to solve anything: the messages are still unsent and the
  // answer is still no, but the user has been warned and the request goes out within 30 seconds.
  const left = leave();
  await vi.advanceTimersByTimeAsync(30_000);
  await left;
  expect(service.requests).toContain('leaveCommunity');
});

it('leaves many channels on a slow line without a false warning', async () => {
  const ids = Array.from({ length: 60 }, (_, index) => `${index}`);
  service.stored = [community('club', ...ids)];
  communities.reload();
  await settle();
  // Sixty questions of 3 seconds each would need 180 seconds one after the other, but the test
  // allows 60. Slow answers must not be taken for missing ones either.
  admitBeforeLeaving = () => new Promise((resolve) => setTimeout(() => resolve(true), 3_000));
  const left = leave();
  await vi.advanceTimersByTimeAsync(60_000);
  await left;
});

// The number is how often the user has to ask. A doubt about "photos" costs one warning and a
// second press, whereas an outright refusal to answer does not stop the first.
it.each<[presses: number, string, () => Promise<boolean>]>([
  [2, 'nobody else can write in a channel', async () => false],
  [2, 'the service never says who can', () => new Promise(() => {})],
  [1, 'it refuses to say so', () => Promise.reject(new Error('refused'))],
])('leaves a community with press %i when %s', async (presses, _, admit) => {
  // Keeps warnings out of the test's output.
  vi.spyOn(console, 'warn').mockReturnValue();
  admitBeforeLeaving = async (chatId) => (chatId === 'chat-photos' ? admit() : true);
  const told: unknown[] = [];
  // Asks again until the request to leave has gone out, and notes what came of each attempt. An
  // attempt that neither succeeds nor fails within 30 seconds would leave the test hanging at the
  // await.
  while (!service.requests.includes('leaveCommunity')) {
    const left = leave().then(
      () => 'left',
      (error) => error.message,
    );
    await vi.advanceTimersByTimeAsync(30_000);
    told.push(await left);
  }
  expect(told).toEqual(presses === 1 ? ['left'] : [expect.stringContaining('«photos»'), 'left']);
});

it('says in which of several channels of the same name nobody else can write', async () => {
  const school = community('club', 'a1', 'a2');
  // Makes a category for each channel under the channel's own id, while both channels get the same
  // name. The name alone would not tell them apart, so the warning must add the category of "a2".
  const categories = school.channels.map(({ id, position }) => ({ id, name: `Курс ${id}`, position }));
  const channels = school.channels.map((one) => ({ ...one, name: 'Домашка', categoryId: one.id }));
  service.stored = [{ ...school, categories, channels } as Community];
  communities.reload();
  await settle();
  admitBeforeLeaving = async (chatId) => chatId !== 'chat-a2';
  await expect(leave()).rejects.toThrow('«Домашка · Курс a2»');
});

// Nothing is awaited, so the error has to appear and go in the same step as the opening. It is
// kept for "club" while "city" is open, shown on the return, and forgotten when the user leaves
// again.
it('tells of a failure as soon as the user is back in its community, and only then', () => {
  const error = () => state().actionError?.title;
  communities.open('city');
  communities.fail('club', 'Изменения не сохранены', new Error('x'));
  expect(error()).toBeUndefined();
  communities.open('club');
  expect(error()).toBe('Изменения не сохранены');
  communities.open('city');
  communities.open('club');
  expect(error()).toBeUndefined();
});

it('keeps the error of a community when the list loads', async () => {
  service.failing = 'getCommunity';
  // The list arrives after the community has already failed. Its success says nothing about "club"
  // and must not wipe out that error.
  const list = service.hold('getCommunities');
  communities.reload();
  await settle();
  list();
  await settle();
  expect(state().loadError).not.toBeNull();
  communities.open('city');
  expect(state().loadError).toBeNull();
  await settle();
  service.failing = null;
  communities.reload();
  await settle();
  expect(state().loadError).toBeNull();
});

it('says that the members of the open channel could not be loaded, until they are or another one opens', async () => {
  service.failing = 'getChannelMembers';
  communities.reload();
  await settle();
  expect(state().loadError).not.toBeNull();
  service.failing = null;
  communities.reload();
  await settle();
  expect(state().loadError).toBeNull();

  // The held reading belongs to "general". It is refused only after "photos" has been opened and
  // its members have been read, so the late error concerns a channel that nobody is looking at.
  const answer = service.hold('getChannelMembers');
  communities.reload();
  await settle();
  communities.open('club', 'photos');
  await settle();
  service.failing = 'getChannelMembers';
  answer();
  await settle();
  expect(state().loadError).toBeNull();
});

it('counts messages that came just before the user opened another community', async () => {
  // The switch comes in the same moment, before any delayed reading can have run. The count for
  // "club" must be brought up to date although it is no longer the open community.
  service.emit('message:new', { chatId: 'chat-photos' } as never);
  communities.open('city');
  service.stored = [
    { ...community('club', 'general', 'photos'), unreadCount: 1 },
    community('city', 'square'),
  ];
  await vi.advanceTimersByTimeAsync(1_000);
  expect(state().communities.find(({ id }) => id === 'club')?.unreadCount).toBe(1);
});

it('has open dialogs load their data again after an outage, whose changes are not reported', async () => {
  // The value itself means nothing here; what matters is that it becomes another one as soon as
  // the connection is ready, without waiting for a request.
  const before = state().updates['club'];
  service.emit('realtime:ready', {});
  expect(state().updates['club']).not.toBe(before);
});

it('reads the mutes again that another device may have changed during an outage', async () => {
  service.emit('disconnect', { reason: 'transport close' });
  service.emit('realtime:ready', {});
  await settle();
  // Two requests are one for each channel of "club".
  expect(service.requests.filter((name) => name === 'getChannelNotificationSettings')).toHaveLength(2);
});

it('shows who came while the members were being read', async () => {
  // The held answer still says that "boris" is offline. The event comes during the reading and is
  // newer, so his flag must be laid over the answer.
  const answer = service.hold('getChannelMembers');
  communities.reload();
  await settle();
  service.emit('presence:user_online', { userId: 'boris' });
  answer();
  await settle();
  expect(state().channelMembers['general']).toMatchObject([{ userId: 'boris', online: true }]);
});

it('pins channels one after the other, so that neither a late response nor a second click hides a pin', async () => {
  const [general, photos] = state().records['club']?.channels ?? [];
  const pinned = new Set<string>();
  // Collects the pins across calls and answers with all of them so far, as a copy of the set.
  service.pin = (channelId) => ({ channelIds: [...pinned.add(channelId)] });
  const answer = service.hold('pinChannel');
  // The third click repeats the first before its answer is there. It must not be taken as a wish
  // to unpin, so both channels are expected at the end.
  const changes = [general!, photos!, general!].map((channel) => communities.togglePin(channel));
  await settle();
  answer();
  await Promise.all(changes);
  expect(state().pinnedChannelIds['club']).toEqual(['general', 'photos']);
});

it('shows a pinned channel while the next one is still being pinned', async () => {
  const [general, photos] = state().records['club']?.channels ?? [];
  service.pin = () => ({ channelIds: ['general'] });
  const answer = service.hold('pinChannel');
  void communities.togglePin(general!);
  await settle();
  void communities.togglePin(photos!);
  // The delay is looked up after the hold ends, so it applies to the first call as well. That one
  // answers at 1,000 ms and the second, which waits for it, at 2,000; at 1,500 the result of the
  // first must already be visible.
  service.responseMs = () => 1_000;
  answer();
  await vi.advanceTimersByTimeAsync(1_500);
  expect(state().pinnedChannelIds['club']).toEqual(['general']);
});

it('keeps the order of pinned channels that are moved one right after the other', async () => {
  service.stored = [community('club', 'a', 'b', 'c', 'd')];
  service.pins = ['a', 'b', 'c', 'd'];
  communities.reload();
  await settle();
  service.responseMs = (name) => (name === 'reorderPinnedChannels' ? 1_000 : 0);
  // The moved channel takes the place of the target: a, b, c, d becomes b, a, c, d, then b, a, d,
  // c, then a, b, d, c. A save takes 1,000 ms and the moves are 600 ms apart, so each later move
  // starts before the earlier one is saved.
  for (const [moved, target] of [
    ['b', 'a'],
    ['d', 'c'],
    ['a', 'b'],
  ] as const) {
    void communities.movePinned('club', moved, target);
    await vi.advanceTimersByTimeAsync(600);
  }
  await vi.advanceTimersByTimeAsync(3_000);
  expect(state().pinnedChannelIds['club']).toEqual(['a', 'b', 'd', 'c']);
});

it('keeps the order in which the user puts pinned channels while another one is being pinned', async () => {
  service.stored = [community('club', 'a', 'b', 'c')];
  service.pins = ['a', 'b'];
  communities.reload();
  await settle();
  service.pin = () => ({ channelIds: ['a', 'b', 'c'] });
  service.responseMs = () => 1_000;
  const reorder = vi.fn(async () => {
    await new Promise((resolve) => setTimeout(resolve, 1_000));
  });
  service.api.reorderPinnedChannels = reorder;
  void communities.togglePin(channel('club', 'c', 2));
  void communities.movePinned('club', 'b', 'a');
  void communities.togglePin(channel('other', 'x', 0));
  // At 800 ms the user's own move shows. The pin answers at 1,000 ms with a, b, c, from which the
  // new "c" is taken but not the order, and it stays so at 1,600 and 2,400.
  for (const shown of ['ba', 'bac', 'bac']) {
    await vi.advanceTimersByTimeAsync(800);
    expect(state().pinnedChannelIds['club']).toEqual([...shown]);
  }
  // One save is enough, and it must include the channel that was pinned meanwhile.
  expect(reorder).toHaveBeenCalledExactlyOnceWith('club', ['b', 'a', 'c']);
});

it.each(['before', 'after'])(
  'keeps the order of pinned channels when an older one arrives %s it is saved',
  async (time) => {
    service.pins = ['general', 'photos'];
    communities.reload();
    await settle();
    // Both answers are held. The reading starts after the move but before the save is through, so
    // it brings the old order; the two are then released in either sequence and the order is
    // checked after each.
    const answers = [service.hold('getPinnedChannels'), service.hold('reorderPinnedChannels')];
    void communities.movePinned('club', 'photos', 'general');
    await settle();
    communities.reload();
    for (const answer of time === 'before' ? answers : answers.reverse()) {
      await settle();
      answer();
      await settle();
      expect(state().pinnedChannelIds['club']).toEqual(['photos', 'general']);
    }
  },
);

it('keeps a channel that was pinned elsewhere while the order of the others is being saved', async () => {
  service.pins = ['general', 'photos'];
  communities.reload();
  await settle();
  const answer = service.hold('reorderPinnedChannels');
  void communities.movePinned('club', 'photos', 'general');
  // "news" was pinned elsewhere, and the list read during the save contains it. The result needs
  // the user's order for the first two and the new pin after them.
  service.pins = ['general', 'photos', 'news'];
  communities.reload();
  await settle();
  answer();
  await settle();
  expect(state().pinnedChannelIds['club']).toEqual(['photos', 'general', 'news']);
});

it('keeps a channel that was just pinned when the order of the others can not be saved', async () => {
  service.stored = [community('club', 'a', 'b', 'c')];
  service.pins = ['a', 'b'];
  communities.reload();
  await settle();
  service.pin = () => ({ channelIds: ['a', 'b', 'c'] });
  const refuse = async () => Promise.reject(new TypeError('Failed to fetch'));
  // The pins cannot be read again either, so the order to go back to must come from what is
  // already known: the old a, b together with "c", whose pinning has succeeded.
  Object.assign(service.api, { reorderPinnedChannels: refuse, getPinnedChannels: refuse });
  void communities.togglePin(channel('club', 'c', 2));
  await communities.movePinned('club', 'b', 'a');
  expect(state().pinnedChannelIds['club']).toEqual(['a', 'b', 'c']);
});

it('shows a channel as muted that was muted elsewhere while the mutes were being read', async () => {
  service.emit('disconnect', { reason: 'transport close' });
  // The reading that starts after the outage is fixed with the channel not muted. The mute and its
  // event come later, so the old answer must not overwrite them.
  const answer = service.hold('getChannelNotificationSettings');
  service.emit('realtime:ready', {});
  await settle();
  service.areChannelsMuted = true;
  service.emit('community:notification-settings:updated', { communityId: 'club', channelId: 'general' });
  answer();
  await settle();
  expect(communities.mutes.state.getState()['club']?.channelIds).toContain('general');
});

it('shows which channels are muted although the settings of one can never be read', async () => {
  service.emit('disconnect', { reason: 'transport close' });
  // One channel's settings fail each time. The mute of the other must be shown all the same, and
  // nothing is claimed about "general".
  service.api.getChannelNotificationSettings = async (_, channelId) => {
    if (channelId === 'general') throw new Error('refused');
    return { override: { mode: 'inherit', muted: true, mutedUntil: null, muteIndefinitely: true } };
  };
  service.emit('realtime:ready', {});
  await settle();
  expect([...communities.mutes.state.getState()['club']!.channelIds]).toEqual(['photos']);
});

it('shows mutes, and switches them, although one answer about them never comes', async () => {
  service.emit('disconnect', { reason: 'transport close' });
  service.api.getChannelNotificationSettings = async (_, channelId) => {
    // This promise never settles, unlike a refusal. Anything that waits for all channels at once
    // would be stuck, so the mute of "photos" and both clicks must get by without it.
    if (channelId === 'general') await new Promise(() => {});
    return { override: { mode: 'inherit', muted: true, mutedUntil: null, muteIndefinitely: true } };
  };
  const sent: unknown[] = [];
  service.api.updateNotificationSettings = async (_, { muteIndefinitely }) => sent.push(muteIndefinitely);
  service.emit('realtime:ready', {});
  await settle();
  // The first click mutes and the second unmutes. The muted channel is expected both times, as the
  // switch of the community must not touch it.
  for (const isMuted of [true, false]) {
    void communities.toggleMuted('club');
    await vi.advanceTimersByTimeAsync(3_000);
    expect(communities.mutes.state.getState()['club']).toEqual({
      community: isMuted,
      channelIds: new Set(['photos']),
    });
  }
  expect(sent).toEqual([true, false]);
});

it('shows a mute with an end only until then', async () => {
  service.mutedUntil = new Date(Date.now() + 15 * 60_000).toISOString();
  service.emit('community:notification-settings:updated', { communityId: 'club' });
  // The mute lasts 15 minutes: after 14 it is still shown, and after 16 it is gone without any
  // further event.
  await vi.advanceTimersByTimeAsync(14 * 60_000);
  const isMuted = () => communities.mutes.state.getState()['club']?.community;
  expect(isMuted()).toBe(true);
  await vi.advanceTimersByTimeAsync(2 * 60_000);
  expect(isMuted()).toBe(false);
});

it('shows a mute until its end although the clock is wrong at first and set right later', async () => {
  const now = Date.now();
  stop();
  // The computer's clock is three hours ahead, so by local time a mute with 15 minutes to go ended
  // 2 hours 45 minutes ago.
  vi.setSystemTime(now + 3 * 3_600_000);
  service.mutedUntil = new Date(now + 15 * 60_000).toISOString();
  start();
  await settle();
  // Sets the time of the service beside the wrong local one, taken at the same moment. Their
  // difference of three hours is what allows the end of the mute to be judged correctly.
  const seen = { serverTime: now, observedAt: performance.now(), localTime: Date.now() };
  vi.stubGlobal('__nadriDeviceProofClocks', new Map([['', seen]]));
  // Also takes the global away when an expectation fails, so that later tests don't see it.
  onTestFinished(() => void vi.unstubAllGlobals());
  await vi.advanceTimersByTimeAsync(2 * 60_000);
  const isMuted = () => communities.mutes.state.getState()['club']?.community;
  expect(isMuted()).toBe(true);
  // Sets the clock right without running any timers. Two minutes have passed at this point and 15
  // more follow, which makes 17, past the end of the mute.
  vi.setSystemTime(now + 2 * 60_000);
  await vi.advanceTimersByTimeAsync(15 * 60_000);
  expect(isMuted()).toBe(false);
});

it('shows no mute that another device has ended before the answer to the own click', async () => {
  // Holds the answer to the user's own click while the other device mutes and then unmutes. What
  // that late answer confirms is out of date, and the last state read from the service has to win.
  const answer = service.hold('updateNotificationSettings');
  const click = communities.toggleMuted('club');
  // On the phone, the user thinks better of it.
  for (const mutedUntil of [new Date(Date.now() + 60_000).toISOString(), null]) {
    service.mutedUntil = mutedUntil;
    service.emit('community:notification-settings:updated', { communityId: 'club' });
    await settle();
  }
  answer();
  await click;
  expect(communities.mutes.state.getState()['club']?.community).toBe(false);
});

// The promise resolves in spite of the refusal, and the failure is told through the state.
it('says so when a community could not be muted', async () => {
  service.failing = 'updateNotificationSettings';
  await communities.toggleMuted('club');
  expect(state().actionError?.title).toBe('Не удалось изменить уведомления');
});

it.each(['message:new', 'community:updated'] as const)(
  'opens the first channel although there is a new %s all the time',
  async (event) => {
    service.responseMs = () => 1_500;
    start();
    // A change comes every 400 ms while each answer takes 1,500 ms. If a change made a running
    // load start anew or its answer void, no load would ever finish and no channel would open.
    const changes = setInterval(
      () => service.emit(event, { communityId: 'club', chatId: 'chat-general' } as never),
      400,
    );
    await vi.advanceTimersByTimeAsync(60_000);
    clearInterval(changes);
    expect(openChannelOf(state())?.id).toBe('general');
  },
);

it('waits for the open channel again after a start without the service', async () => {
  stop();
  // Refuses every call, so the chosen community and channel are known by id alone and were never
  // read.
  service.failing = /./;
  start();
  communities.open('club', 'photos');
  await settle();
  expect(state().loadError).not.toBeNull();
  stop();
  service.failing = null;
  // Starts the same object again and does not build a new one, so it must remember which channel
  // was wanted. The error has to go at once, before any answer.
  communities.start();
  expect(state().loadError).toBeNull();
  await settle();
  expect(openChannelOf(state())?.id).toBe('photos');
});

it('reads mutes again whose reading after an outage failed', async () => {
  service.emit('disconnect', { reason: 'transport close' });
  service.mutedUntil = new Date(Date.now() + 15 * 60_000).toISOString();
  // Only the settings of the community fail; those of its channels still load.
  service.failing = 'getNotificationSettings';
  service.emit('realtime:ready', {});
  await settle();
  service.failing = null;
  // This event says nothing about mutes, yet it has to be taken as an occasion to read those that
  // are still missing.
  service.emit('community:updated', { communityId: 'club' });
  await settle();
  expect(communities.mutes.state.getState()['club']?.community).toBe(true);
});

it('shows the old order of the pinned channels when the new one was not saved', async () => {
  service.pins = ['general', 'photos'];
  communities.reload();
  await settle();
  // Refuses the saving and the new reading of the pins alike, so the old order has to be restored
  // from memory.
  service.failing = /Pinned/;
  await communities.movePinned('club', 'photos', 'general');
  expect(state().pinnedChannelIds['club']).toEqual(['general', 'photos']);
  expect(state().actionError).not.toBeNull();
});

describe('a community whose members take long to read', () => {
  const READ_MS = 3_000;
  const members = (channelId: string) => state().channelMembers[channelId];
  const countReadings = () => service.requests.filter((name) => name === 'getChannelMembers').length;

  // Runs after the general preparation. The reading takes 3,000 ms, which is more than 300, so the
  // channel rests until ten times that after its start: 30 seconds, of which 3 have passed when a
  // test begins.
  beforeEach(async () => {
    service.responseMs = (name) => (name === 'getChannelMembers' ? READ_MS : 0);
    communities.reload();
    await vi.advanceTimersByTimeAsync(READ_MS);
    service.requests = [];
  });

  // No time passes while the category is saved, although the members would need 3 seconds. Saving
  // must therefore not wait for them.
  it('keeps no dialog open until they have been read', async () => {
    let isSaved = false;
    void communities.changes.saveCategory('club', null, 'Поход').then(() => {
      isSaved = true;
    });
    service.emit('community:updated', { communityId: 'club' });
    await settle();
    expect(isSaved).toBe(true);
  });

  it('reads them once for many changes of others, and at once after a change of the user', async () => {
    // Twenty seconds of changes end 23 seconds after the reading began, still within the rest of
    // 30, so the members are not read yet.
    for (let count = 0; count < 20; count++) {
      service.emit('community:updated', { communityId: 'club' });
      await vi.advanceTimersByTimeAsync(1_000);
    }
    expect(countReadings()).toBe(0);
    // A change of the user's own ends the rest. The load that the earlier changes had put off must
    // not follow as a second reading in the ten minutes after.
    communities.membersChanged('club');
    await settle();
    expect(countReadings()).toBe(1);
    await vi.advanceTimersByTimeAsync(10 * 60_000);
    expect(countReadings()).toBe(1);
    service.emit('community:updated', { communityId: 'club' });
    await settle();
    expect(countReadings()).toBe(2);
  });

  it('shows them as soon as they can be read, when the user comes back or after a failure', async () => {
    communities.open('club', 'photos');
    await vi.advanceTimersByTimeAsync(READ_MS);
    // "general" is still resting, but its members were dropped when those of "photos" were shown.
    // It is read all the same, or the user would see no members until the rest is over.
    communities.open('club', 'general');
    await vi.advanceTimersByTimeAsync(READ_MS);
    expect(members('general')).toHaveLength(1);

    service.failing = 'getChannelMembers';
    communities.open('club', 'photos');
    await vi.advanceTimersByTimeAsync(READ_MS);
    service.failing = null;
    // The failed reading left nothing to show for "photos", so the rest from its first reading
    // must not delay this attempt.
    communities.reload();
    await vi.advanceTimersByTimeAsync(READ_MS);
    expect(members('photos')).toHaveLength(1);
  });
});
