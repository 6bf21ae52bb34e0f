/*
 * Tests ReactionProfileCache on its own first, then through useReactionProfiles in a rendered
 * hook, with clients that answer, fail or never finish. Mostly only Date is faked: the tests move
 * expiry times by hand while promises and waitFor run as usual. A focus event on the window serves
 * as the prompt to look for newer profiles. Tests that open a chat twice pass the same client
 * object, because caches are kept by client and chat.
 */
import { ApiError } from '@nadri/api-client';
import { act, cleanup, renderHook, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Message } from '../content/message';
import { type KnownProfile, type PublicProfileClient, ReactionProfileCache } from './reaction-profile-cache';
import { useReactionProfiles } from './use-reaction-profiles';

const profile = (id: string, displayName: string, observedAt?: number) => ({
  id,
  displayName,
  avatarUrl: null,
  observedAt,
});

beforeEach(() => {
  // Timeouts stay real, since waitFor depends on them. The start value leaves room for older
  // times, such as the 5 in a test below.
  vi.useFakeTimers({ toFake: ['Date'], now: 1_000_000 });
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(false);
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('a profile is asked for once, and again after its time', async () => {
  const getPublicProfile = vi.fn(async (id: string) => profile(id, 'Анна'));
  const cache = new ReactionProfileCache({ getPublicProfile });
  // The second read gets the promise of the first, which is still in flight.
  await Promise.all([cache.read('a'), cache.read('a')]);
  vi.advanceTimersByTime(29_999);
  await cache.read('a');
  expect(getPublicProfile).toHaveBeenCalledTimes(1);
  // At exactly 30,000 ms the profile is due again, as read compares with a strict less-than.
  vi.advanceTimersByTime(1);
  // An answer about somebody else counts as a failure: the known name stays, and the next request
  // waits 10,000 ms. The read at 9,999 ms therefore asks nobody.
  getPublicProfile.mockResolvedValueOnce(profile('b', 'Борис'));
  expect(await cache.read('a')).toMatchObject({ displayName: 'Анна' });
  vi.advanceTimersByTime(9_999);
  await cache.read('a');
  expect(getPublicProfile).toHaveBeenCalledTimes(2);
});

test('what was learned elsewhere wins over a response on its way, unless it is older', async () => {
  let answer = (_name: string) => {};
  const getPublicProfile = (id: string) =>
    new Promise<ReturnType<typeof profile>>((resolve) => {
      answer = (name) => resolve(profile(id, name));
    });
  const cache = new ReactionProfileCache({ getPublicProfile });
  const reading = cache.read('a');
  cache.seed(profile('a', 'Новое имя'));
  // Observed at 5, long before the name seeded at 1,000,000, so seed drops it.
  cache.seed(profile('a', 'Старое имя', 5));
  // The request must have reached the client by now, or the empty answer would run and reading
  // would never end. The first seed raised the revision from 0 to 1, so fetch discards this
  // response and returns the seeded name.
  answer('Имя из ответа');
  expect(await reading).toMatchObject({ displayName: 'Новое имя' });
});

test('a chat with many authors loads a few at a time and changes the page once', async () => {
  let running = 0;
  let most = 0;
  const getPublicProfile = vi.fn(async (id: string) => {
    running += 1;
    most = Math.max(most, running);
    // Keeps each request open for a moment, so that those running together are counted in most.
    await Promise.resolve();
    running -= 1;
    return profile(id, `Имя ${id}`);
  });
  const users = Array.from({ length: 50 }, (_, index) => ({
    id: `${index}`,
    displayName: '?',
    avatarUrl: null,
  }));
  const me = { id: 'me', displayName: '?', avatarUrl: null };
  const messages = [
    { reactions: [{ emoji: '👍', count: 51, me: true, users: [...users, me] }] },
  ] as Message[];
  const client = { getPublicProfile };
  let drawings = 0;
  const { result, rerender } = renderHook(
    ({ list, chatId }: { list: Message[]; chatId: string | null }) => {
      drawings += 1;
      return useReactionProfiles('me', chatId, list, profile('me', 'Я'), client);
    },
    { initialProps: { list: messages, chatId: 'chat' as string | null } },
  );
  await waitFor(() => expect(result.current(users[49]!).displayName).toBe('Имя 49'));
  // Four requests at once is the cache's limit. Two drawings are the first one and a single one
  // for all 50 names.
  expect([most, drawings]).toEqual([4, 2]);
  expect(result.current(me).displayName).toBe('Я');

  // A new array with the same messages and a focus event cause no request, because the clock has
  // not moved and all profiles are fresh. The count of 50 also shows that the user's own profile
  // is never asked for.
  rerender({ list: [...messages], chatId: 'chat' });
  await act(async () => window.dispatchEvent(new Event('focus')));
  expect(getPublicProfile).toHaveBeenCalledTimes(50);
  rerender({ list: messages, chatId: null });
  // Without a chat, people come back as the very objects passed in, while the user's own name
  // still applies.
  expect(result.current(users[0]!)).toBe(users[0]);
  expect(result.current(me).displayName).toBe('Я');
});

test('who has left a protected chat keeps the name on their messages, which is asked for once', async () => {
  const getPublicProfile = vi.fn(async (id: string) => {
    if (id === 'deleted') throw new ApiError('User not found', 404);
    return profile(id, 'Глеб');
  });
  const client = { getPublicProfile };
  const messages = [{ senderId: 'gone' }, { senderId: 'deleted' }, { senderId: 'anna' }] as Message[];
  const participants = [profile('anna', 'Анна')];
  const open = () =>
    renderHook(() => useReactionProfiles('me', 'family', messages, null, client, participants));
  const { result, unmount } = open();
  const nameOf = (id: string) => result.current({ id, displayName: '', avatarUrl: null }).displayName;
  await waitFor(() => expect(nameOf('gone')).toBe('Глеб'));

  unmount();
  // Longer than the 30 s after which read would ask again, but within the 10 minutes for which a
  // missing account is remembered. The two calls are for gone and deleted; anna is among the
  // participants.
  vi.advanceTimersByTime(60_000);
  open();
  await act(async () => window.dispatchEvent(new Event('focus')));
  expect(getPublicProfile).toHaveBeenCalledTimes(2);
});

/**
 * The participants are the hook's props, so rerender can replace them. nameOf passes an empty
 * name, which means that any name it returns was found by the hook.
 */
const inChat = (messages: object[], chatId: string, client: PublicProfileClient, known: KnownProfile[]) => {
  const { result, rerender, unmount } = renderHook(
    (people) => useReactionProfiles('me', chatId, messages as Message[], null, client, people),
    { initialProps: known },
  );
  const nameOf = (id: string) => result.current(profile(id, '')).displayName;
  return { nameOf, rerender, unmount };
};
const anna = profile('anna', 'Анна');
const byGleb = { senderId: 'gleb' };
/**
 * Here gleb only reacted, while in byGleb he is an author. An author who has left is asked for
 * once, a person who reacted again and again.
 */
const likedByGleb = { senderId: 'anna', reactions: [{ emoji: '👍', users: [{ id: 'gleb' }] }] };
const refresh = () => act(async () => window.dispatchEvent(new Event('focus')));

test('a chat that is opened again without a connection names whoever has left it', async () => {
  const client = { getPublicProfile: async (id: string) => profile(id, 'Глеб') };
  const first = inChat([byGleb], 'family', client, [anna]);
  await waitFor(() => expect(first.nameOf('gleb')).toBe('Глеб'));
  first.unmount();
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
  const again = inChat([byGleb], 'family', client, [anna]);
  await refresh();
  expect(again.nameOf('gleb')).toBe('Глеб');
});

test('the name that somebody has in a community stays there', async () => {
  const client = { getPublicProfile: async (id: string) => profile(id, 'Глеб') };
  const channel = inChat([likedByGleb], 'channel', client, [anna, profile('gleb', 'Капитан')]);
  await refresh();
  channel.unmount();
  // The client is the same but the chat is not, so the name from the channel must not turn up
  // here.
  const family = inChat([byGleb], 'family', client, [anna]);
  await refresh();
  expect(family.nameOf('gleb')).toBe('Глеб');
});

test('who wrote before the list of people named them is shown as they are in it', async () => {
  const client = { getPublicProfile: async (id: string) => profile(id, 'Глеб') };
  const { nameOf, rerender } = inChat([byGleb], 'family', client, [anna]);
  await waitFor(() => expect(nameOf('gleb')).toBe('Глеб'));
  // The clock stands still, so this name is no newer than the fetched one and has to win all the
  // same. At equal times, seed keeps the known profile only if name and picture are the same.
  rerender([anna, profile('gleb', 'Глеб Орлов')]);
  await refresh();
  expect(nameOf('gleb')).toBe('Глеб Орлов');
});

test('who reacted is asked for again after 10 s, even if the service knew nobody', async () => {
  const getPublicProfile = vi.fn(async (id: string) => profile(id, 'Глеб'));
  getPublicProfile.mockRejectedValueOnce(new ApiError('User not found', 404));
  const { nameOf } = inChat([likedByGleb], 'family', { getPublicProfile }, [anna]);
  await refresh();
  // After a 404 the cache sets two times: 10 s for read and 10 minutes for readOnce. Exactly 10 s
  // later read may ask again, and this time it gets a name.
  vi.advanceTimersByTime(10_000);
  await refresh();
  expect(nameOf('gleb')).toBe('Глеб');
});

test('a request without an answer keeps back no other name, and takes away none', async () => {
  // Fakes timeouts as well as Date, so that wait moves both.
  vi.useFakeTimers();
  const getPublicProfile = vi.fn((_: string) => new Promise<KnownProfile>(() => {}));
  // Only the first call is answered, and it has to be the one for gleb: for olga the id would not
  // match, and the answer would be thrown away.
  getPublicProfile.mockResolvedValueOnce(profile('gleb', 'Глеб'));
  const { nameOf } = inChat([likedByGleb, { senderId: 'olga' }], 'family', { getPublicProfile }, [anna]);
  const wait = (seconds: number) => act(() => vi.advanceTimersByTimeAsync(seconds * 1000));
  await wait(2);
  expect(nameOf('gleb')).toBe('Глеб');
  // After 42 s in all, gleb's profile is past its 30 s. The name must stay although no newer
  // answer ever comes.
  await wait(40);
  expect(getPublicProfile).toHaveBeenCalledTimes(3);
  expect(nameOf('gleb')).toBe('Глеб');
});
