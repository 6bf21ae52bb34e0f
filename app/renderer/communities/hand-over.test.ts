/*
 * Checks how a community passes from Anna to Boris by running HandOver against a small simulated
 * service. Module variables hold the state of that service: the rules of each channel, the owner,
 * who is inside which chat, and what is stored; beforeEach sets them afresh. Requests go through a
 * proxy that reads and changes this state, while tests replace functions such as transfer or
 * change to make one step fail. Timers are simulated, so minutes of waiting pass when a test
 * advances the clock.
 */
import { ApiError, type CommunitiesClient, type PermissionRule } from '@nadri/api-client';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { HandOver } from './hand-over';

type Rights = Pick<PermissionRule, 'allow' | 'deny'>;
const EVERYONE = 'everyone';
const CLOSED: Rights = { allow: [], deny: ['VIEW_CHANNEL'] };

/** Anna's community. She alone is in the chats of its closed channels; in each, Boris has another rule of his own. */
let rules: Record<string, Record<string, Rights>>;
let ownerId: string;
let inside: Set<string>;
/** With each, somebody can let Boris into one chat. */
let keys: number;
let isOnline: boolean;
/** What happens to the request that hands the community over. */
let transfer: () => void;
/** What happens to a change of the rules. */
let change: (channelId: string, rule: PermissionRule) => void;
let stored: Map<string, string>;

/**
 * The owner sees all channels, and everybody sees the square. Anybody else needs a rule of their
 * own that allows VIEW_CHANNEL, which is what HandOver lends.
 */
const sees = (channelId: string, userId: string) =>
  ownerId === userId ||
  !!rules[channelId]?.[userId]?.allow.includes('VIEW_CHANNEL') ||
  channelId === 'square';
const channels = ['square', 'diary', 'cash'].map((id) => ({ id, name: id, communityId: 'yard', chatId: id }));

const requests: Record<string, (channelId: string, detail: PermissionRule) => unknown> = {
  getCommunity: () => ({ community: { id: 'yard', ownerId, categories: [], channels } }),
  getRoles: () => ({ roles: [{ id: EVERYONE, isEveryone: true, permissions: ['VIEW_CHANNEL'] }] }),
  getChannelMembers: (id) => ({
    members: ['anna', 'boris'].filter((userId) => sees(id, userId)).map((userId) => ({ userId })),
  }),
  getChannelPermissionOverrides: (id) => ({
    overrides: Object.entries(rules[id]!).map(([targetId, rights]) => ({
      targetType: targetId === EVERYONE ? 'role' : 'member',
      targetId,
      ...rights,
    })),
  }),
  // Once Anna is not the owner, a change is refused with 403, and HandOver then drops the loan
  // from its storage. Whoever stops seeing a channel also falls out of its chat, so coming back
  // costs another key.
  updateChannelPermissionOverride(id, rule) {
    change(id, rule);
    const { targetId, allow, deny } = rule;
    if (ownerId !== 'anna') throw new ApiError('Missing permission', 403);
    rules[id]![targetId] = { allow, deny };
    if (!sees(id, targetId)) inside.delete(`${targetId} in ${id}`);
  },
  transferOwnership: () => transfer(),
};
const communitiesApi = new Proxy({} as CommunitiesClient, {
  get: (_, name: string) => async (_id: string, channelId: string, detail: PermissionRule) => {
    // Not an ApiError: endEach stops at such an error and keeps the remaining loans, but after an
    // ApiError it goes on to the next one.
    if (!isOnline) throw new TypeError('Failed to fetch');
    return structuredClone(requests[name]!(channelId, detail));
  },
});

const admitBeforeLeaving = vi.fn<(chatId: string, userId: string) => Promise<boolean>>();
const open = () =>
  new HandOver({
    userId: 'anna',
    communitiesApi,
    storage: {
      getItem: (key) => stored.get(key) ?? null,
      setItem: (key, value) => void stored.set(key, value),
      removeItem: (key) => void stored.delete(key),
    },
    admitBeforeLeaving,
    allSent: async () => {},
  });
const farewell = { tell: vi.fn(), isWanted: () => true };
const run = (handOver = open()) => handOver.run({ id: 'yard', name: 'Двор' }, 'boris', farewell);

let before: typeof rules;
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
  // The two closed channels need different ways back. In diary, VIEW_CHANNEL just disappears from
  // the rule of Boris; in cash, it was denied, so the denial must return while SPEAK stays.
  rules = {
    square: {},
    diary: { [EVERYONE]: CLOSED, boris: { allow: [], deny: [] } },
    cash: { [EVERYONE]: CLOSED, boris: { allow: ['SPEAK'], deny: ['VIEW_CHANNEL'] } },
  };
  before = structuredClone(rules);
  ownerId = 'anna';
  inside = new Set();
  keys = 2;
  isOnline = true;
  transfer = () => {
    ownerId = 'boris';
  };
  change = () => {};
  stored = new Map();
  farewell.isWanted = () => true;
  // Coming in takes sight of the channel and one key; being inside already costs nothing. The
  // reset also clears the recorded calls, which a test below counts.
  admitBeforeLeaving.mockReset().mockImplementation(async (chatId, userId) => {
    const place = `${userId} in ${chatId}`;
    if (!inside.has(place) && sees(chatId, userId) && keys > 0) {
      keys -= 1;
      inside.add(place);
    }
    return inside.has(place);
  });
});
afterEach(() => void vi.useRealTimers());

it('lets the new owner into the chats of closed channels before the old one loses them', async () => {
  transfer = () => {
    ownerId = 'boris';
    expect([...inside]).toEqual(['boris in diary', 'boris in cash']);
  };
  await run();
  expect(ownerId).toBe('boris');
  // The number is channels.length - outside.length + 1: 2 - 2 + 1 = 1 for diary, then 2 - 1 + 1 =
  // 2 for cash.
  expect(farewell.tell).toHaveBeenCalledWith(expect.stringContaining('2 из 2'));
  expect(stored.size).toBe(0);
});

it('takes an answer that was lost for none', async () => {
  // The owner changes before the error, so HandOver asks for the community again, finds Boris
  // there and goes on as after a success.
  transfer = () => {
    ownerId = 'boris';
    throw new TypeError('Failed to fetch');
  };
  await run();
  expect(stored.size).toBe(0);
});

it.each<[string, () => void]>([
  [
    'the service refuses it',
    () => {
      transfer = () => {
        throw new ApiError('The community name does not match', 400);
      };
    },
  ],
  [
    'the connection is lost',
    () => {
      // The question about the owner fails as well, and so does returning the loans. They stay in
      // storage until tidyUp finds them.
      transfer = () => {
        isOnline = false;
        throw new TypeError('Failed to fetch');
      };
    },
  ],
  [
    'the application ends before',
    () => {
      // Boris does not see diary yet, so the first question is answered with no. The second, after
      // lending, hangs with the loan already stored and the rule changed.
      admitBeforeLeaving.mockImplementation((chatId, userId) =>
        sees(chatId, userId) ? new Promise(() => {}) : Promise.resolve(false),
      );
    },
  ],
  [
    'the user closes the dialog before',
    () => {
      farewell.isWanted = () => inside.size === 0;
    },
  ],
])('leaves nobody a right for a community that is not handed over because %s', async (_, fail) => {
  fail();
  let hasFailed = false;
  run().catch(() => {
    hasFailed = true;
  });
  // An attempt that hangs reports no failure, so there the second question is the sign to go on.
  await vi.waitFor(() => expect(hasFailed || admitBeforeLeaving.mock.calls.length === 2).toBe(true));
  // The next start, or the next connection.
  isOnline = true;
  // A new HandOver shares only the storage with the first one, and learns of the loans from there.
  await open().tidyUp();
  expect(rules).toEqual(before);
  expect([ownerId, stored.size]).toEqual(['anna', 0]);
});

/** Resolves with why it was not handed over. */
async function press(handOver: HandOver): Promise<string> {
  const pressed = run(handOver).then(
    () => '',
    (error) => error.message,
  );
  // Longer than the attempts here take, but shorter than the five minutes of a warning, so a
  // second press counts as going ahead all the same.
  await vi.advanceTimersByTimeAsync(2 * 60_000);
  return pressed;
}

it('warns of a channel that the new owner can not get into, and leaves them in the others until they take over', async () => {
  keys = 1;
  const handOver = open();
  expect(await press(handOver)).toContain('«cash»');
  // The connection was lost for a moment.
  await handOver.tidyUp();
  expect(ownerId).toBe('anna');
  expect(await press(handOver)).toBe('');
  // The only key was spent on diary. Had that loan been returned between the two attempts, Boris
  // would have dropped out and could not have come in again.
  expect([ownerId, ...inside]).toEqual(['boris', 'boris in diary']);
});

// While a warning lasts, endEach skips its loans. Giving up clears the warning first; otherwise
// the retry every 30 seconds takes them back once it has run out.
it.each<[string, (handOver: HandOver) => Promise<unknown>]>([
  ['closes the dialog', (handOver) => handOver.giveUp()],
  ['forgets it', () => vi.advanceTimersByTimeAsync(5 * 60_000)],
])('takes everything back when the user is warned and %s', async (_, turnAway) => {
  keys = 1;
  const handOver = open();
  await press(handOver);
  expect(rules).not.toEqual(before);
  await turnAway(handOver);
  expect(rules).toEqual(before);
});

it('soon takes the channels back from somebody who did not become the owner, also when one request fails for ever', async () => {
  transfer = () => {
    throw new ApiError('The community name does not match', 400);
  };
  let failures = 0;
  // Lending passes. Returning diary always fails, and returning cash fails once. The first round
  // leaves both loans, with diary in front again; 30 seconds later diary fails and moves to the
  // end, and cash is returned.
  change = (id, { allow }) => {
    if (allow.includes('VIEW_CHANNEL') || (id === 'cash' && failures++ > 0)) return;
    throw new ApiError('Busy', 503);
  };
  await press(open());
  expect(rules).toEqual({ ...before, diary: rules['diary'] });
  change = () => {};
  await vi.advanceTimersByTimeAsync(30_000);
  expect(rules).toEqual(before);
});

it('lets the new owner into the other channels when there is no answer about one', async () => {
  const answer = admitBeforeLeaving.getMockImplementation()!;
  // The question about diary is given up after 45 seconds, still within the 50 allowed without a
  // success, so cash gets its turn.
  admitBeforeLeaving.mockImplementation((chatId, userId) =>
    chatId === 'diary' ? new Promise(() => {}) : answer(chatId, userId),
  );
  const handOver = open();
  expect(await press(handOver)).toContain('«diary»');
  expect(await press(handOver)).toBe('');
  expect([ownerId, ...inside]).toEqual(['boris', 'boris in cash']);
});

it('lets the new owner into all channels on a slow line', async () => {
  const answer = admitBeforeLeaving.getMockImplementation()!;
  admitBeforeLeaving.mockImplementation(async (...asked) => {
    // Each channel takes two questions, before and after lending, so 50 seconds. Success in diary
    // restarts the count, and cash is done after 100 seconds, within the two minutes of press.
    await new Promise((resolve) => setTimeout(resolve, 25_000));
    return answer(...asked);
  });
  expect(await press(open())).toBe('');
  expect(inside.size).toBe(2);
});

it('waits for more keys of somebody who has come into many channels', async () => {
  keys = 0;
  // Both channels fail at once, and diary again after a pause of 3 seconds. At 6 seconds cash
  // succeeds, and at 9 diary, since each success allows another 10 seconds.
  setTimeout(() => {
    keys = 2;
  }, 5_000);
  expect(await press(open())).toBe('');
  expect(inside.size).toBe(2);
});

it('waits for the keys of a new owner who has opened the application, as the warning asked', async () => {
  keys = 0;
  const handOver = open();
  expect(await press(handOver)).toContain('«diary», «cash»');
  setTimeout(() => {
    keys = 2;
  }, 4_000);
  expect(await press(handOver)).toBe('');
  expect([ownerId, inside.size]).toEqual(['boris', 2]);
});

it('says which of several channels of the same name is meant', async () => {
  const [square, diary] = channels;
  const categories = [{ id: 'home', name: 'Home' }];
  // Rules of categories are not among the requests, so reading them fails and the category counts
  // as closed. The rule of diary closes it anyway.
  const read = vi.spyOn(requests, 'getCommunity').mockReturnValue({
    community: { categories, channels: [square, { ...diary, name: 'square', categoryId: 'home' }] },
  });
  // The requests are shared by all tests and beforeEach does not restore them.
  onTestFinished(() => read.mockRestore());
  keys = 0;
  expect(await press(open())).toContain('«square · Home»');
});

it('names first the channels that it has tried when there was no time for all', async () => {
  // Three questions about diary take 54 seconds, more than the 50 allowed without a success, so
  // cash is never tried. By then diary stands last in the queue, yet the warning keeps the order
  // of the channels.
  admitBeforeLeaving.mockImplementation(
    () => new Promise((resolve) => setTimeout(() => resolve(false), 18_000)),
  );
  expect(await press(open())).toContain('«diary», «cash»');
});

it('leaves a new owner who is away in the channels while another tab opens', async () => {
  keys = 1;
  const handOver = open();
  await press(handOver);
  // The other tab finds the loans in the shared storage, but the warning too, and so leaves them.
  // The function that start returns ends its retries after the test.
  onTestFinished(open().start());
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await press(handOver)).toBe('');
  expect([ownerId, ...inside]).toEqual(['boris', 'boris in diary']);
});
