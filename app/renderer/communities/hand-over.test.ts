import { ApiError, type CommunitiesClient, type PermissionRule } from '@nadri/api-client';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { HandOver } from './hand-over';
import { LastWords } from './last-words';

type Rights = Pick<PermissionRule, 'allow' | 'deny'>;
const EVERYONE = 'everyone';
const CLOSED: Rights = { allow: [], deny: ['VIEW_CHANNEL'] };

/** Anna's community. She alone is in the chats of its closed channels; in each, Boris has another rule of his own. */
let rules: Record<string, Record<string, Rights>>;
let ownerId: string;
let inside: Set<string>;
let hasDevice: boolean;
let isOnline: boolean;
/** What happens to the request that hands the community over. */
let transfer: () => void;
let stored: Map<string, string>;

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
  updateChannelPermissionOverride(id, { targetId, allow, deny }) {
    if (ownerId !== 'anna') throw new ApiError('Missing permission', 403);
    rules[id]![targetId] = { allow, deny };
  },
  transferOwnership: () => transfer(),
};
const communitiesApi = new Proxy({} as CommunitiesClient, {
  get: (_, name: string) => async (_id: string, channelId: string, detail: PermissionRule) => {
    if (!isOnline) throw new TypeError('Failed to fetch');
    return structuredClone(requests[name]!(channelId, detail));
  },
});

const admitBeforeLeaving = vi.fn<(chatId: string, userId: string) => Promise<boolean>>();
const open = () =>
  new HandOver(
    {
      userId: 'anna',
      communitiesApi,
      storage: {
        getItem: (key) => stored.get(key) ?? null,
        setItem: (key, value) => void stored.set(key, value),
        removeItem: (key) => void stored.delete(key),
      },
      admitBeforeLeaving,
    },
    new LastWords(async () => {}),
  );
const farewell = { tell: vi.fn(), isWanted: () => true };
const run = (handOver = open()) => handOver.run({ id: 'yard', name: 'Двор' }, 'boris', farewell);

let before: typeof rules;
beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
  rules = {
    square: {},
    diary: { [EVERYONE]: CLOSED, boris: { allow: [], deny: [] } },
    cash: { [EVERYONE]: CLOSED, boris: { allow: ['SPEAK'], deny: ['VIEW_CHANNEL'] } },
  };
  before = structuredClone(rules);
  ownerId = 'anna';
  inside = new Set();
  hasDevice = true;
  isOnline = true;
  transfer = () => {
    ownerId = 'boris';
  };
  stored = new Map();
  farewell.isWanted = () => true;
  admitBeforeLeaving.mockReset().mockImplementation(async (chatId, userId) => {
    if (hasDevice && sees(chatId, userId)) inside.add(`${userId} in ${chatId}`);
    return inside.has(`${userId} in ${chatId}`);
  });
});

it('lets the new owner into the chats of closed channels before the old one loses them', async () => {
  transfer = () => {
    ownerId = 'boris';
    expect([...inside]).toEqual(['boris in diary', 'boris in cash']);
  };
  await run();
  expect(ownerId).toBe('boris');
  expect(farewell.tell).toHaveBeenCalledWith(expect.stringContaining('2 из 2'));
  expect(stored.size).toBe(0);
});

it('takes an answer that was lost for none', async () => {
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
      transfer = () => {
        isOnline = false;
        throw new TypeError('Failed to fetch');
      };
    },
  ],
  [
    'the application ends before',
    () => {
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
  await vi.waitFor(() => expect(hasFailed || admitBeforeLeaving.mock.calls.length === 2).toBe(true));
  // The next start, or the next connection.
  isOnline = true;
  await open().tidyUp();
  expect(rules).toEqual(before);
  expect([ownerId, stored.size]).toEqual(['anna', 0]);
});

it('warns that nobody could let the new owner in, and hands over when it is asked again', async () => {
  hasDevice = false;
  const handOver = open();
  await expect(run(handOver)).rejects.toThrow('«diary»');
  expect(rules).toEqual(before);
  expect(ownerId).toBe('anna');
  await run(handOver);
  expect(ownerId).toBe('boris');
});

it('waits for more keys of somebody who has come into many channels', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let hasKeys = false;
  setTimeout(() => {
    hasKeys = true;
  }, 5_000);
  admitBeforeLeaving.mockImplementation(
    async (chatId, userId) => sees(chatId, userId) && (hasKeys || chatId === 'diary'),
  );
  const handedOver = run();
  await vi.advanceTimersByTimeAsync(10_000);
  await handedOver;
  expect(ownerId).toBe('boris');
});
