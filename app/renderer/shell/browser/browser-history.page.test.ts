/*
 * Runs BrowserHistory with a real Navigation against the page's own history. Each test opens
 * places, waits until the address has followed, then goes back and looks at where that leads. The
 * communities are a plain store shared by the tests, which set its state by hand.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { aChat, fakeChatList } from '../../chats/testing/fake-chat-list';
import type { Communities, CommunitiesState } from '../../communities/communities';
import { Navigation } from '../window/navigation';
import { BrowserHistory } from './browser-history';

/**
 * Four ids in UUID form that differ in the first digit, so finding one in the address can't be
 * mistaken for another.
 */
const [FIRST, LAST, CLUB, GENERAL] = [1, 2, 3, 4].map(
  (digit) => `${digit}1111111-1111-4111-8111-111111111111`,
) as [string, string, string, string];

type Shown = Pick<
  CommunitiesState,
  'loaded' | 'communities' | 'records' | 'selectedCommunityId' | 'selectedChannelIds'
>;
/**
 * Loaded but empty: in this state any community named by an entry counts as gone.
 */
const NONE: Shown = {
  loaded: true,
  communities: [],
  records: {},
  selectedCommunityId: null,
  selectedChannelIds: {},
};
const communities = createStore(() => NONE);

function signIn(userId: string) {
  const list = fakeChatList({ chats: [FIRST, LAST].map((id) => aChat({ id })) });
  // In the wide layout moving from one chat to another place adds an entry, while the first chat
  // opened from the messenger list replaces the list's entry.
  const navigation = new Navigation({
    chats: { list, conversation: () => undefined as never, setVisibleChat: () => {} },
    screen: { layout: () => 'wide', isInView: () => true, subscribe: () => () => {} },
  });
  const browserHistory = new BrowserHistory(navigation, { state: communities } as unknown as Communities, {
    userId,
    isSavedOnly: () => false,
    trace: undefined,
  });
  const stops = [navigation.start(), browserHistory.start()];
  const stop = () => {
    // splice empties the array, so the second call, after a test that has signed out already,
    // finds nothing left to stop.
    for (const stopPart of stops.splice(0)) stopPart();
  };
  onTestFinished(stop);
  const signOut = async () => {
    // Stopped before forgetting, or a late change could write the account's entry back.
    stop();
    await browserHistory.forget();
  };
  return { navigation, signOut };
}

beforeEach(() => {
  history.replaceState(null, '', '/');
  communities.setState(NONE);
});

/**
 * Entries are written only after a short settling time, and going back is asynchronous too, so the
 * address has to be polled.
 */
const address = (text: string) => vi.waitFor(() => expect(location.search).toContain(text));

it('leads nobody back to whom the user before has looked up', async () => {
  const anna = signIn('anna');
  anna.navigation.openChat(FIRST);
  await address('chat=');
  anna.navigation.openPerson({ userId: 'vera', displayName: 'Вера' });
  // A person without a chat has no address, hence the empty query. Who it was is kept in the
  // entry's state alone.
  await vi.waitFor(() => expect(location.search).toBe(''));
  // The settings, from which she signs out.
  history.pushState(history.state, '');
  await anna.signOut();

  const { navigation } = signIn('boris');
  // forget has rewritten only the topmost entry. The one reached here still holds Anna's person,
  // and the differing user id must keep it from being shown.
  history.back();
  await new Promise((resolve) => window.addEventListener('popstate', resolve, { once: true }));
  expect(navigation.state.getState().directDraftUser).toBeNull();
});

it.each([
  ['the channel of a community that is gone', {}],
  [
    'a channel that is gone',
    { communities: [{ id: CLUB }], records: { [CLUB]: { id: CLUB, channels: [] } } },
  ],
])('leads back past %s', async (_, left) => {
  const { navigation } = signIn('anna');
  navigation.openChat(FIRST);
  await address(FIRST);
  navigation.openChannel(CLUB, GENERAL);
  // This store doesn't follow the navigation, so the test makes the selection itself: the place
  // shown is read from here.
  communities.setState({ selectedCommunityId: CLUB, selectedChannelIds: { [CLUB]: GENERAL } });
  await address(GENERAL);
  navigation.openChat(LAST);
  await address(LAST);
  communities.setState({ ...NONE, ...left } as Shown);
  // Noted before going back, since the entry of the lost channel must lead to the list without
  // asking for that channel again.
  const { requestedChannel } = navigation.state.getState();
  history.back();
  await address('workspace=voice');
  expect(navigation.state.getState().requestedChannel).toBe(requestedChannel);
  // A second step back must get past that entry to the first chat, and not be caught there.
  history.back();
  await address(FIRST);
});
