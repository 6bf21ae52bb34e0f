/*
 * Runs the real `GroupUpkeep`, together with the real `CryptoCoordination`, against an account
 * held in memory, and checks which groups a pass looks through and in what order. `openAccount`
 * hands out the same mutable objects that the upkeep reads from, so a test changes marks,
 * sequences, members or pins between two calls of `maintain` and compares the chat IDs that come
 * back. State lasts from one pass to the next within an account, so the order of the calls in a
 * test matters. Time is moved by mocking `performance.now`, which has to be restored before the
 * next test.
 */
import { expect, test, vi } from 'vitest';
import { CryptoCoordination } from './coordination';
import { GroupUpkeep } from './group-upkeep';

/** An account in many groups; one of them, the first, can't be brought into order. */
function openAccount(count: number) {
  // Lives outside the coordination, so it survives `restart`: what is still known about the groups
  // afterwards has come through here.
  const stored = new Map<string, string>();
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  };
  const chats = Array.from({ length: count }, (_, index) => ({
    chatId: `chat ${index}`,
    groupId: 'group',
    sequence: 5,
    upkeepMark: 'first',
  }));
  /** What the device has read of each chat. */
  const here = { groupId: 'group', sequence: 5 };
  const looks: string[] = [];
  const members = [{ deviceId: 'laptop' }];
  /** With whom codes were compared. */
  const pins: Record<string, object> = {};
  const committedMembers = vi.fn(async () => members);
  // Brings nothing by default: a chat whose sequence is above that of `here` stays unread unless a
  // test lets `sync` raise it.
  const receiving = { sync: vi.fn(async (_chatId: string) => {}) };
  /** As their community shows them. */
  const channels: { chatId: string; turn: 'never' }[] = [];
  const newcomers: string[] = [];
  const onLook = vi.fn((_chatId: string) => {});
  // A copy, as a real reading would give: marks that a test changes in the midst of a pass show
  // only once the list is read again. With the shared objects, the pass would see them at once.
  const recoveryChats = vi.fn(async () => structuredClone(chats));
  const parts = {
    link: {
      identity: async () => ({ id: 'laptop' }),
      now: Date.now,
      coordination: new CryptoCoordination(),
      services: { storage, chatsToSetUp: { mark: '', read: async () => channels } },
      store: {
        contact_pins: async () => ({ pins }),
        // With nothing deferred or set aside, a group is urgent only through its own news.
        deferred_send: async () => ({ deferred: null }),
        set_aside_chats: async () => ({ chatIds: [] }),
        forget_left_groups: async () => ({ done: true }),
      },
      withMetadataSnapshot: (step: () => unknown) => step(),
    },
    log: {
      receiving,
      groups: {
        selfChatId: 'self:anna',
        // One checkpoint serves all chats. Its group ID is also theirs, so the device counts as
        // inside, and raising its sequence makes several chats read at once.
        localCheckpoint: async () => here,
        recoveryChats,
        committedMembers,
        // The keys with which the device came into this one are still to be renewed.
        groupState: async (chatId: string) => ({
          joinableDeviceIds: newcomers,
          ...(chatId === 'chat 3' && { leafExpiries: { laptop: 1 } }),
        }),
      },
      membership: {
        async maintainGroupMaterial(chatId: string) {
          // Noted before anything can throw, so that looks that fail are counted, too.
          looks.push(chatId);
          onLook(chatId);
          if (chatId === 'chat 0') throw new Error('Группа ждёт');
        },
      },
    },
    selfGroup: { membership: { maintainGroupMaterial: async () => {} } },
    enrollment: { resumeEnrollment: async () => {}, isProtected: async () => true },
    attachments: { finishInterruptedUpload: () => {} },
  };
  const { link, log, selfGroup, enrollment, attachments } = parts;
  const upkeep = new GroupUpkeep(
    ...([link, log, selfGroup, enrollment, attachments] as unknown as ConstructorParameters<
      typeof GroupUpkeep
    >),
  );
  // The upkeep holds this same `link` object and asks its coordination anew in each pass, so
  // replacing the field is enough to make it build its knowledge of the groups again.
  const restart = () => {
    parts.link.coordination = new CryptoCoordination();
  };
  const maintain = async () => {
    looks.length = 0;
    return { ...(await upkeep.maintainGroups()), looks: [...looks] };
  };
  return {
    ...{ chats, here, members, pins, committedMembers, receiving, channels, newcomers, onLook },
    ...{ recoveryChats, maintain, restart },
  };
}

test('many groups take turns after a start, and one with news goes at once', async () => {
  const { chats, maintain } = openAccount(50);
  const first = await maintain();
  expect(first.waiting).toEqual([{ chatId: 'chat 0', message: 'Группа ждёт' }]);
  expect(first.isComplete).toBe(false);
  // Twenty routine looks are allowed, and chat 0 comes on top because a failed look isn't counted:
  // about 21.
  expect(first.looks.length).toBeLessThan(25);

  chats[5]!.upkeepMark = 'second';
  const second = await maintain();
  expect(second.looks).toContain('chat 5');
  // Besides chat 0 there are 49 groups. Two passes take about 20 each, so some nine are left,
  // which is below the limit.
  const third = await maintain();
  expect(third.isComplete).toBe(true);
  expect(new Set([...first.looks, ...second.looks, ...third.looks]).size).toBe(50);
  expect((await maintain()).looks).toEqual(['chat 0']);
});

test('after a restart only those groups are looked through that need it, and within an hour all', async () => {
  const { chats, maintain, restart } = openAccount(12);
  await maintain();
  restart();
  chats[5]!.upkeepMark = 'second';
  // Chat 0 failed, chat 3 still has its first keys, and chat 5 has a new mark.
  expect((await maintain()).looks).toEqual(['chat 0', 'chat 3', 'chat 5']);

  restart();
  await maintain();
  const hourLater = performance.now() + 3_600_000;
  vi.spyOn(performance, 'now').mockReturnValue(hourLater);
  // But for the one that was looked through just now.
  expect((await maintain()).looks).toHaveLength(11);
  vi.restoreAllMocks();
});

test('a group in which only messages have come is read, and looked through if that fails', async () => {
  const { chats, here, receiving, maintain } = openAccount(4);
  await maintain();
  for (const chat of chats.slice(1)) chat.sequence = 6;
  chats[3]!.upkeepMark = 'second';
  here.sequence = 6;
  // `here` has already reached 6, so chats 1 and 2 count as read without a sync.
  expect((await maintain()).looks).toEqual(['chat 0', 'chat 3']);
  expect(receiving.sync).not.toHaveBeenCalled();

  chats[1]!.sequence = 7;
  receiving.sync.mockRejectedValueOnce(new Error('offline'));
  // The failed sync is swallowed, but the chat remains unread at 6 of 7, so its messages can't be
  // passed over and the group is looked through.
  expect((await maintain()).looks).toEqual(['chat 0', 'chat 1']);
  chats[2]!.sequence = 8;
  receiving.sync.mockImplementationOnce(async () => {
    here.sequence = 8;
  });
  expect((await maintain()).looks).toEqual(['chat 0']);
  expect(receiving.sync).toHaveBeenLastCalledWith('chat 2');
});

test('what is to be done in a group that fails all the time is left to others first, too', async () => {
  const { chats, members, maintain } = openAccount(1);
  members.push({ deviceId: 'phone' }, { deviceId: 'tablet' });
  expect((await maintain()).looks).toEqual(['chat 0']);
  chats[0]!.upkeepMark = 'new';
  // The new mark makes the group urgent, and for urgent groups the other members' devices are
  // considered first. The earlier failure doesn't change that.
  expect((await maintain()).looks).toEqual([]);
  const twoPassesLater = performance.now() + 30_000;
  vi.spyOn(performance, 'now').mockReturnValue(twoPassesLater);
  expect((await maintain()).looks).toEqual(['chat 0']);
  vi.restoreAllMocks();
});

test('a group whose members can not be read keeps no other from its turn', async () => {
  const { chats, committedMembers, maintain } = openAccount(2);
  await maintain();
  // `readMembers` turns this into an empty list. The question is asked outside the `try` of a
  // look, so a rejection getting through would end the whole pass.
  committedMembers.mockRejectedValueOnce(new Error('damaged'));
  for (const chat of chats) chat.upkeepMark = 'second';
  expect((await maintain()).looks).toEqual(['chat 0', 'chat 1']);
});

test('all groups are looked through once more after codes were compared, in turns and over a restart', async () => {
  const { pins, maintain, restart } = openAccount(50);
  for (let isComplete = false; !isComplete; ) ({ isComplete } = await maintain());
  pins['boris'] = { revision: 1, checkpoint: {} };
  const first = await maintain();
  expect(first).toMatchObject({ isComplete: false });
  expect(first.looks.length).toBeLessThan(25);
  // Were the progress lost here, the second pass would repeat the first 21 or so, and three passes
  // would reach only about 41 of the 50.
  restart();
  const second = await maintain();
  const third = await maintain();
  expect(new Set([...first.looks, ...second.looks, ...third.looks]).size).toBe(50);
  expect((await maintain()).looks).toEqual(['chat 0']);
});

test('channels take their turn as their community shows them, and whoever joins meanwhile waits for one of them only', async () => {
  const { chats, channels, newcomers, onLook, maintain } = openAccount(5);
  for (const { chatId } of [...chats].reverse()) channels.push({ chatId, turn: 'never' });
  const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now());
  // Six seconds per look exceed the five after which the list is read again, so the upkeep looks
  // back after each chat of its round.
  onLook.mockImplementation((chatId) => {
    // On a slow line.
    clock.mockReturnValue(performance.now() + 6_000);
    if (chatId !== 'chat 2' || newcomers.length) return;
    newcomers.push('phone');
    for (const chat of chats) chat.upkeepMark = 'second';
  });
  const { looks } = await maintain();
  vi.restoreAllMocks();
  // The marks change during chat 2. Looking back then finds chat 4, after chat 1 it finds chat 3,
  // and after chat 0 it finds chat 2: one earlier chat at a time, between those still ahead.
  expect(looks).toEqual(['chat 4', 'chat 3', 'chat 2', 'chat 4', 'chat 1', 'chat 3', 'chat 0', 'chat 2']);
});

test('the list of chats is not read again for each of many groups that fail', async () => {
  const { chats, recoveryChats, onLook, maintain } = openAccount(30);
  // The clock stands still, so the five seconds before another reading never pass.
  vi.spyOn(performance, 'now').mockReturnValue(performance.now());
  onLook.mockImplementation(() => {
    throw new Error('Группа ждёт');
  });
  // All 30, although routine looks end at 20: only a look that leaves its group in order counts
  // towards that limit.
  expect((await maintain()).looks).toHaveLength(chats.length);
  vi.restoreAllMocks();
  expect(recoveryChats).toHaveBeenCalledOnce();
});
