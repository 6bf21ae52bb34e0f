/*
 * Checks which chats ManagedChats lists for two communities and when it asks the service for them
 * again. The helper open serves both from records, counts the requests and keeps the realtime
 * listeners, so a test can announce a change itself. The mark is compared before and after a look,
 * since a different mark means that another look is worthwhile.
 */
import { expect, test, vi } from 'vitest';
import { ManagedChats } from './managed-chats';

type Listeners = Record<string, (event: object) => void>;

function open() {
  const listeners: Listeners = {};
  const channel = (chatId: string, ...effectivePermissions: string[]) => ({ chatId, effectivePermissions });
  // Of these, yard is listed for its owner and voice for MANAGE_CHANNELS. The news chat gets the
  // turn "never", which the read helper drops, and "anna and boris" is left out as a messenger
  // chat, although its community is owned.
  const records: Record<string, object> = {
    own: { currentMember: { isOwner: true }, channels: [channel('yard'), channel('anna and boris')] },
    joined: {
      currentMember: { isOwner: false },
      channels: [channel('news', 'VIEW_CHANNEL'), channel('voice', 'VIEW_CHANNEL', 'MANAGE_CHANNELS')],
    },
  };
  const getCommunity = vi.fn(async (id: string) => ({ community: records[id] }));
  const managed = new ManagedChats({
    communitiesApi: { getCommunity } as never,
    realtime: { on: (name: string, listener: never) => (listeners[name] = listener), off() {} } as never,
    communities: () => Object.keys(records).map((id) => ({ id })),
    newGroupIds: () => ['friends'],
    isMessengerChat: (chatId) => chatId === 'anna and boris',
  });
  managed.start();
  const read = async () =>
    (await managed.read()).flatMap(({ chatId, turn }) => (turn === 'never' ? [] : chatId));
  return { managed, read, getCommunity, records, listeners };
}

test('a community is read again only after a change, and tells by its mark that there was one', async () => {
  const { managed, read, getCommunity, records, listeners } = open();
  expect(await read()).toEqual(['yard', 'voice', 'friends']);
  const { mark } = managed;
  await read();
  expect(getCommunity).toHaveBeenCalledTimes(2);
  expect(managed.mark).toBe(mark);

  records['joined'] = {
    currentMember: { isOwner: true },
    channels: [{ chatId: 'new', effectivePermissions: [] }],
  };
  // Replacing the record alone goes unnoticed. The event forgets only this community, so the next
  // look makes one request, the third in all.
  listeners['community:updated']?.({ communityId: 'joined' });
  expect(managed.mark).not.toBe(mark);
  expect(await read()).toEqual(['yard', 'new', 'friends']);
  expect(getCommunity).toHaveBeenCalledTimes(3);
});

test('a community whose answer never comes holds up no other one', async () => {
  vi.useFakeTimers();
  const { read, getCommunity } = open();
  // The first request is for own, which comes first in the records. After 5 seconds the look ends
  // without it.
  getCommunity.mockReturnValueOnce(new Promise(() => {}));
  const found = read();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await found).toEqual(['voice', 'friends']);
  vi.useRealTimers();
});

test('a community is found although another one changes while it is being read', async () => {
  const { read, getCommunity, listeners } = open();
  // The event removes the entry of joined only. The entry of own is still there when its answer
  // arrives, so that answer is kept.
  getCommunity.mockImplementationOnce(async () => {
    listeners['community:updated']?.({ communityId: 'joined' });
    return {
      community: {
        currentMember: { isOwner: true },
        channels: [{ chatId: 'yard', effectivePermissions: [] }],
      },
    };
  });
  expect(await read()).toContain('yard');
});

test('a community that could not be read is looked for again at once, but not for ever', async () => {
  const { managed, read, getCommunity, listeners } = open();
  const look = async () => {
    const { mark } = managed;
    const chats = await read();
    return { chats, isLookedForAgain: managed.mark !== mark };
  };
  getCommunity.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  expect(await look()).toEqual({ chats: ['voice', 'friends'], isLookedForAgain: true });
  // This look succeeds and sets the count of partial looks from 1 back to 0, which changes the
  // mark once more; only the look after it leaves the mark alone.
  expect((await look()).chats).toEqual(['yard', 'voice', 'friends']);
  expect((await look()).isLookedForAgain).toBe(false);

  listeners['community:updated']?.({ communityId: 'own' });
  getCommunity.mockRejectedValue(new TypeError('Failed to fetch'));
  // The count of partial looks goes 1, 2, 3 and stays at 3, so the sixth look no longer changes
  // the mark.
  for (let count = 0; count < 5; count++) await look();
  expect((await look()).isLookedForAgain).toBe(false);
});
