/*
 * Plays one user with two windows on a small service and compares, after twenty random steps, what
 * each window shows with what the service holds. Steps change `PlayedService`, which tells all
 * windows by events; their `Communities` ask back through the played connection. Time is faked, so
 * waiting costs nothing. All chance comes from one seeded dice, so a failing seed can be played
 * again.
 */
import type { Community } from '@nadri/api-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { playDice } from '../testing/play-dice';
import { PlayedConnection } from '../testing/played-connection';
import { Communities, openChannelOf, openCommunityOf } from './communities';
import { quietPage } from './testing/quiet-page';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * The async variant also lets promises settle between timers, which the requests and `sleep`
 * depend on.
 */
const pause = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const sleep = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

/** A community at the service, as one of its members sees it. */
class PlayedCommunity {
  isMember = true;
  /** Ids of its muted channels, and its own when all of it is muted. */
  readonly muted = new Set<string>();
  readonly channels;

  constructor(readonly id: string) {
    // A hidden channel keeps counting its unread messages, so the right number is there when it is
    // shown again.
    this.channels = [1, 2, 3].map((number) => ({ id: `${id} ${number}`, unreadCount: 0, isHidden: false }));
  }

  /**
   * A new array each time but with the same channel objects, so `change` can compare two of them
   * with `includes`.
   */
  get seen() {
    return this.isMember ? this.channels.filter(({ isHidden }) => !isHidden) : [];
  }
  /**
   * Sums up visible channels only: with 2 unread in one and 1 in a hidden one, the community shows
   * 2.
   */
  get summary() {
    return { id: this.id, unreadCount: this.seen.reduce((sum, { unreadCount }) => sum + unreadCount, 0) };
  }
  get record(): Community {
    // Each channel's id also serves as its chat id, which is why events can name channels by
    // `chatId`. The objects are copies, so later changes don't reach a record already given out.
    const channels = this.seen.map(({ id, unreadCount }) => ({ id, chatId: id, unreadCount }));
    return { ...this.summary, channels } as unknown as Community;
  }
}

class PlayedService {
  readonly communities = ['club', 'school'].map((id) => new PlayedCommunity(id));
  readonly windows: PlayedWindow[] = [];

  tell(event: string, payload: object): void {
    for (const window of this.windows) window.hear(event, payload);
  }

  /** Whoever gains or loses channels learns it from their chats. */
  change<Key extends string>(community: PlayedCommunity, what: Record<Key, boolean>, key: Key): void {
    // To be taken before the flag is toggled, as `seen` is computed from it.
    const before = community.seen;
    what[key] = !what[key];
    const { id: communityId, isMember, seen } = community;
    // Chats are told before the community. Losing membership with three visible channels sends
    // three `chat:removed` and then `community:removed`.
    for (const one of before) if (!seen.includes(one)) this.tell('chat:removed', { chatId: one.id });
    for (const one of seen) if (!before.includes(one)) this.tell('chat:updated', { chatId: one.id });
    this.tell(isMember ? 'community:updated' : 'community:removed', { communityId });
  }

  read(chatId: string): void {
    const channel = this.communities.flatMap(({ seen }) => seen).find(({ id }) => id === chatId);
    // Nothing is told when the channel is hidden, lost or already read, so repeated reading causes
    // no further events.
    if (!channel?.unreadCount) return;
    channel.unreadCount = 0;
    this.tell('chat:read', { chatId, userId: 'anna' });
  }

  mute({ id: communityId, muted }: PlayedCommunity, id: string, isMuted: boolean): void {
    if (isMuted) muted.add(id);
    else muted.delete(id);
    // Undefined when the whole community is meant, whose own id is then the one in `muted`.
    const channelId = id === communityId ? undefined : id;
    this.tell('community:notification-settings:updated', { communityId, channelId });
  }

  answer(name: string, id: string, detail: unknown): unknown {
    // Handled before the others, because here `id` is a chat and not a community.
    if (name === 'read') return this.read(id);
    const own = this.communities.filter(({ isMember }) => isMember);
    if (name === 'getCommunities') return { communities: own.map(({ summary }) => summary) };
    const community = own.find((one) => one.id === id);
    if (!community) throw new Error('Community not found');
    if (name === 'updateNotificationSettings') {
      this.mute(community, id, (detail as { muteIndefinitely: boolean }).muteIndefinitely);
    }
    const { record, muted } = community;
    // One answer serves all remaining requests, each of which takes its own fields from it.
    // `override` is about the channel whose id comes as `detail`.
    const [settings, override] = [{ muted: muted.has(id) }, { muted: muted.has(detail as string) }];
    return { community: record, settings, override, channelIds: [], members: [], roles: [] };
  }
}

/** One of the user's windows: what is on its screen is read, a second later. */
class PlayedWindow extends PlayedConnection {
  reading: string | null = null;
  readonly communities: Communities;
  readonly stop: () => void;

  constructor(service: PlayedService, roll: (sides: number) => number) {
    super(roll, (...request) => service.answer(...request));
    this.communities = new Communities({
      ...quietPage,
      userId: 'anna',
      communitiesApi: new Proxy({} as never, {
        get: (_, name: string) => (id: string, detail: unknown) => this.ask(name, id, detail),
      }),
      realtime: {
        on: this.on,
        off() {},
        voiceSnapshot: async () => ({ channels: [] }),
      } as never,
      // Asks for `reading` at the time of the call, so it follows the user from chat to chat.
      isBeingRead: (chatId) => chatId === this.reading,
    });
    this.stop = this.communities.start();
    // Events reach the window only from here on.
    service.windows.push(this);
  }

  protected follow(): void {
    void this.read();
  }

  /** Also what the user has left since. Without a connection it is tried again. */
  async read(chatId = this.reading): Promise<void> {
    // The chat was fixed when the call was made, so it is still read if the user moves on within
    // this second. A failed request starts over with the same chat and waits another second.
    await sleep(1_000);
    if (chatId) await this.ask('read', chatId).catch(() => this.read(chatId));
  }
}

/** The user in two windows and the others do what they might, as the dice fall. */
async function play(seed: number) {
  // Steps, pauses and connections share this dice, so the seed determines the whole course.
  const roll = playDice(seed);
  const any = <Item>(items: readonly Item[]) => items[roll(items.length)]!;
  const service = new PlayedService();
  const windows = [new PlayedWindow(service, roll), new PlayedWindow(service, roll)];
  await pause(10_000);
  const steps: Record<string, (community: PlayedCommunity, window: PlayedWindow) => void> = {
    write({ channels, seen }) {
      // Drawn from all channels, even those the user can't see: the count rises, but no event is
      // sent.
      const channel = any(channels);
      channel.unreadCount += 1;
      if (seen.includes(channel)) service.tell('chat:updated', { chatId: channel.id });
    },
    look({ id, seen }, window) {
      if (seen.length === 0) return;
      window.reading = any(seen).id;
      window.communities.open(id, window.reading);
      void window.read();
    },
    hideOrShow: (community) => service.change(community, community.channels[2]!, 'isHidden'),
    removeOrInvite: (community) => service.change(community, community, 'isMember'),
    mute(_, { communities }) {
      // Mutes what is open in this window, which needn't be the community that was drawn.
      const open = openCommunityOf(communities.state.getState());
      if (open) void communities.toggleMuted(open.id);
    },
    muteChannel(community) {
      const { id } = any(community.channels);
      service.mute(community, id, !community.muted.has(id));
    },
    changeNetwork: (_, window) => window.changeNetwork(),
  };
  const done: string[] = [];
  for (let count = 0; count < 20; count += 1) {
    // Ten entries, three of them `write` and two `look`, so that there is often something unread
    // and something on the screen.
    const name = any([...Object.keys(steps), 'write', 'write', 'look']);
    // The three shortest pauses are below the second that reading takes, so steps often fall in
    // between.
    const [community, place, ms] = [any(service.communities), roll(2), any([0, 60, 700, 3_000])];
    done.push(`${name} ${community.id} ${place} ${ms}`);
    steps[name]!(community, windows[place]!);
    await pause(ms);
  }
  // A window without a connection couldn't catch up. The minute afterwards leaves room for
  // repeated attempts.
  for (const window of windows) if (window.isCut) window.changeNetwork();
  await pause(60_000);
  for (const { stop } of windows) stop();
  return { done, service, windows };
}

test('whatever happens, all windows show in the end what is unread and muted', async () => {
  for (let seed = 1; seed <= 100; seed += 1) {
    const { done, service, windows } = await play(seed);
    const own = service.communities.filter(({ isMember }) => isMember);
    for (const { communities } of windows) {
      const state = communities.state.getState();
      // Without a selected community that the user still belongs to, the first of their own is
      // expected to be open.
      const open = own.find(({ id }) => id === state.selectedCommunityId) ?? own[0];
      const mutes = open && communities.mutes.state.getState()[open.id];
      const isMuted = (id: string) =>
        !!mutes && (id === open.id ? mutes.community : mutes.channelIds.has(id));
      // Mutes are compared for the open community and its visible channels only.
      const ids = open ? [open.id, ...open.seen.map(({ id }) => id)] : [];
      const shown = { list: state.communities, open: openCommunityOf(state), muted: ids.filter(isMuted) };
      const muted = ids.filter((id) => open?.muted.has(id));
      const real = { list: own.map(({ summary }) => summary), open: open?.record, muted };
      // Stands on both sides of the comparison, so that a failure prints the seed and the steps
      // that led to it. The expected `error` is null.
      const facts = { seed, done, error: null };
      expect({ ...facts, ...shown, error: state.loadError }).toEqual({ ...facts, ...real });
      expect(openChannelOf(state) !== undefined).toBe(open !== undefined);
    }
  }
});
