/*
 * Starts Links with a fake host, services and navigation, and checks where links and notifications
 * lead. The host's stored links, the registered listeners and the lookup counter are shared
 * variables, reset before each test. Destinations are reported to the one mock `opened` with their
 * kind first, so its calls show what was opened and in which order.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { Links } from './links';

let hostLinks: { invite: string | null; user: string | null };
/**
 * Filled by `startLinks`; there is no listener to call before that.
 */
let hear: Record<'invite' | 'user' | 'notification', (link: string) => void>;
let moves: number;
let ringing: string | null;
const usersApi = { getByUsername: vi.fn() };
const chatsApi = { createDirectChat: vi.fn(), getChat: vi.fn() };
const notificationContext = vi.fn();
const opened = vi.fn();
const openInvite = vi.fn();
const leaveStage = vi.fn();

const take = async (kind: 'invite' | 'user') => {
  // Reads and clears without waiting in between, so of two takers the second gets null.
  const link = hostLinks[kind];
  hostLinks[kind] = null;
  return link;
};

/**
 * A second start replaces the listeners in `hear`, so later events reach the newest Links.
 */
function startLinks(isSavedOnly = false) {
  const listen = (kind: keyof typeof hear) => (listener: (link: string) => void) => {
    hear[kind] = listener;
    return () => {};
  };
  new Links({
    platform: {
      consumeInviteToken: () => take('invite'),
      consumeUserLink: () => take('user'),
      onInviteOpen: listen('invite'),
      onUserLinkOpen: listen('user'),
      onNotificationOpenChat: listen('notification'),
    },
    usersApi,
    chatsApi,
    protectedChats: { notificationContext },
    openInvite,
    leaveStage,
    isRinging: (chatId) => chatId === ringing,
    isSavedOnly: () => isSavedOnly,
    navigation: {
      beginLookup() {
        const move = ++moves;
        return () => move === moves;
      },
      // Any other id has to be looked up through `getChat`.
      knowsChat: (chatId) => chatId === 'listed',
      openChat: (chatId) => opened('chat', chatId),
      openChannel: (communityId, channelId) => opened('channel', communityId, channelId),
      openProfile: (userId) => opened('profile', userId),
      showError: () => opened('error'),
    },
  }).start();
}

beforeEach(() => {
  vi.resetAllMocks();
  hostLinks = { invite: null, user: null };
  hear = {} as typeof hear;
  moves = 0;
  ringing = null;
});

it('follows links that came before the sign-in once, and later ones at once', async () => {
  hostLinks.invite = 'before';
  // With a saved account alone the listeners are registered, but the stored link stays for a later
  // start.
  startLinks(true);
  expect(hostLinks.invite).toBe('before');
  startLinks();
  startLinks();
  await vi.waitFor(() => expect(openInvite).toHaveBeenCalledTimes(1));
  // Has to be stored before the event, because the listener ignores its argument and takes the
  // link from the host.
  hostLinks.invite = 'later';
  hear.invite('later');
  await vi.waitFor(() => expect(openInvite.mock.calls).toEqual([['before'], ['later']]));
  expect(hostLinks.invite).toBeNull();
});

// The answer about the user is followed by the one call expected of `opened`. The user's own entry
// needs no `canMessage`, as `isSelf` is checked first.
it.each([
  ['another person', { id: 'boris', canMessage: true }, ['chat', 'chat-boris']],
  ['the user', { id: 'anna', isSelf: true }, ['profile', 'anna']],
  ['a person who accepts no messages', { id: 'boris', canMessage: false }, ['error']],
  ['nobody', new Error('404'), ['error']],
])('a link to %s', async (_, answer, expected) => {
  usersApi.getByUsername.mockImplementation(async () => {
    // An Error in the table plays a failed request, which ends in the same message as a person who
    // accepts no messages.
    if (answer instanceof Error) throw answer;
    return answer;
  });
  chatsApi.createDirectChat.mockImplementation(async (id) => ({ chatId: `chat-${id}` }));
  hostLinks.user = 'name';
  startLinks();
  await vi.waitFor(() => expect(opened.mock.calls).toEqual([expected]));
});

it('does not pull the user out of what they opened meanwhile', async () => {
  let answer = (_: unknown) => {};
  // Keeps the request waiting until the test calls `answer`.
  chatsApi.getChat.mockReturnValue(new Promise((resolve) => (answer = resolve)));
  startLinks();
  hear.notification('slow');
  // The notification's lookup holds 1 and the counter is now 2, so the answer comes too late to
  // open anything.
  moves++;
  answer({ chat: {} });
  // Lets the promise steps after the answer finish; without this wait the check would pass before
  // Links had a chance to open the chat.
  await new Promise((resolve) => setTimeout(resolve));
  expect(opened).not.toHaveBeenCalled();
});

it('leaves the user in their chat when the notification of a call brings the window up', () => {
  startLinks();
  ringing = 'listed';
  hear.notification('listed');
  expect(opened).not.toHaveBeenCalled();
  ringing = null;
  // A listed chat opens without a request, so nothing has to be awaited before the check.
  hear.notification('listed');
  expect(opened).toHaveBeenCalledOnce();
});

it('opens a notified chat of the list at once, and that of a channel in its community', async () => {
  chatsApi.getChat.mockResolvedValue({ chat: { communityChannel: { communityId: 'club', id: 'news' } } });
  startLinks();
  hear.notification('listed');
  expect(opened).toHaveBeenLastCalledWith('chat', 'listed');
  // The stage is left for a channel, not for a chat that the navigation already knows.
  expect(leaveStage).not.toHaveBeenCalled();
  hear.notification('unlisted');
  await vi.waitFor(() => expect(opened).toHaveBeenLastCalledWith('channel', 'club', 'news'));
  expect(leaveStage).toHaveBeenCalledOnce();

  // Only the notification settings of a protected chat say where it belongs.
  chatsApi.getChat.mockResolvedValue({ chat: { id: 'protected', cryptoMode: 'e2ee_required' } });
  // A mode other than the plain one makes Links ask for this context when the chat names no
  // channel itself.
  notificationContext.mockResolvedValueOnce({ communityId: 'club', channelId: 'secret' });
  hear.notification('protected');
  await vi.waitFor(() => expect(opened).toHaveBeenLastCalledWith('channel', 'club', 'secret'));
  // Without a community and a channel it opens as an ordinary chat, by the id from the
  // notification ("new") and not the one in the answer ("protected").
  notificationContext.mockResolvedValueOnce({});
  hear.notification('new');
  await vi.waitFor(() => expect(opened).toHaveBeenLastCalledWith('chat', 'new'));
});
