/*
 * Runs a real Navigation against a fake chat list and a fake screen, and checks which chat it
 * selects, which pane and dialogs it shows, and which chat it reports as being read. Tests change
 * the list through `setChats` and the screen through `layout`, `inView` and `screenChanged()`,
 * then read `state()` and `visible`. Selected and visible differ on purpose: a chat can stay
 * selected while nobody can read it.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import type { Conversation } from '../../chats/conversation/conversation';
import { aChat, fakeChatList } from '../../chats/testing/fake-chat-list';
import { Navigation } from './navigation';
import type { Layout } from './screen';

const anna = aChat({ id: 'anna', directUserId: 'user-anna' });
const group = aChat({ id: 'group', type: 'group' });

/**
 * The fakes read these variables at each call, so a test can change them after Navigation has been
 * built. A change to `layout` or `inView` is announced by `screenChanged()`.
 */
let layout: Layout;
let inView: boolean;
let visible: string | null;
let list: ReturnType<typeof fakeChatList>;
let navigation: Navigation;
let screenChanged: () => void;
const jumpTo = vi.fn(async () => true);

beforeEach(() => {
  layout = 'wide';
  inView = true;
  list = fakeChatList();
  jumpTo.mockClear();
  visible = null;
  navigation = new Navigation({
    chats: {
      list,
      conversation: () => ({ jumpTo }) as unknown as Conversation,
      // Records the last chat reported as visible, null meaning none; the tests use it to tell
      // what counts as being read.
      setVisibleChat: (chatId) => {
        visible = chatId;
      },
    },
    screen: {
      layout: () => layout,
      isInView: () => inView,
      subscribe(listener) {
        screenChanged = listener;
        return () => {};
      },
    },
  });
  navigation.start();
});

const state = () => navigation.state.getState();
const setChats = (...chats: (typeof anna)[]) => list.state.setState({ chats });

it('opens the first chat by itself, but not on a phone', () => {
  setChats(anna, group);
  expect(state().selectedChatId).toBe('anna');

  layout = 'phone';
  navigation.showList('messenger');
  screenChanged();
  navigation.showList('messenger');
  expect(state().selectedChatId).toBeNull();
});

it('opens no chat by itself while a clicked notification may still name one', () => {
  // Holds back the automatic choice: the list arrives and nothing is selected. Ending the wait
  // afterwards must not replace 'group', which was opened in the meantime, with the first chat.
  navigation.awaitPush(true);
  setChats(anna, group);
  expect(state().selectedChatId).toBeNull();
  navigation.openChat('group');
  navigation.awaitPush(false);
  expect(state().selectedChatId).toBe('group');
});

it('does not take the list away from a user who reads it in a narrow window', () => {
  layout = 'tablet';
  screenChanged();
  setChats(anna);
  // The first chat is selected here too, but the narrow window keeps showing the list, so the chat
  // does not count as visible until it is opened explicitly.
  expect(state()).toMatchObject({ selectedChatId: 'anna', compactPane: 'list' });
  expect(visible).toBeNull();
  navigation.openChat('anna');
  expect(visible).toBe('anna');
});

it.each([
  [
    'the window is behind another one or under a dialog',
    () => {
      inView = false;
      screenChanged();
    },
  ],
  ['another workspace is shown', () => navigation.showWorkspace('community')],
  ['an invitation lies in its place', () => navigation.showGroupInvitation(true)],
  ['the account has been left', () => navigation.start()()],
])('the open chat is not being read while %s', (_, happen) => {
  // Each case starts with 'anna' selected and visible. What happens next may only clear the
  // visible chat; the selection has to survive so that the chat can come back.
  setChats(anna);
  expect(visible).toBe('anna');
  happen();
  expect(state().selectedChatId).toBe('anna');
  expect(visible).toBeNull();
});

it('finds its chat again after a visit to the community workspace', () => {
  setChats(anna, group);
  navigation.openChat('group');
  navigation.openChannel('community', 'channel');
  navigation.showWorkspace('messenger');
  expect(visible).toBe('group');
});

it('reads the channel on the screen, not the one left before', () => {
  // Stands in for the part that finds a channel's chat: it answers each new request right inside
  // the state change. Opening 'a' and then 'b' must therefore end with the chat of 'b' visible.
  navigation.state.subscribe(({ requestedChannel }, before) => {
    if (requestedChannel !== before.requestedChannel)
      navigation.showChannelChat(`chat of ${requestedChannel?.channelId}`, true);
  });
  navigation.openChannel('community', 'a');
  navigation.openChannel('community', 'b');
  expect(visible).toBe('chat of b');
});

it('puts whoever is led to a chat or channel where they can write', () => {
  setChats(anna);
  for (const open of [() => navigation.openChat('anna'), () => navigation.openChannel('community')]) {
    // Only a change of `writing` is checked, not its value. It has to change at every opening,
    // even for 'anna', which is already selected.
    const { writing } = state();
    open();
    expect(state().writing).not.toBe(writing);
  }
});

it('leaves a chat that is gone, and only then', () => {
  setChats(anna, group);
  // 'new' is not in the list, so opening it asks for one refresh. A list still without it changes
  // nothing; only after a list has contained it does its absence count as gone, and the first
  // remaining chat, 'group', takes over with the list in front.
  navigation.openChat('new');
  expect(list.asked).toEqual([['refresh']]);
  setChats(group, anna);
  expect(state().selectedChatId).toBe('new');
  setChats(group, anna, aChat({ id: 'new' }));
  setChats(group, anna);
  expect(state()).toMatchObject({ selectedChatId: 'group', compactPane: 'list' });
});

it('leaves a channel open when the chat read before it is gone', () => {
  layout = 'tablet';
  setChats(anna, group);
  navigation.openChat('group');
  navigation.openChannel('community', 'channel');
  // 'group' disappears while a channel is in front. The workspace and pane must stay, and the
  // replacement, 'anna', shows only on the return to the messenger.
  setChats(anna);
  expect(state()).toMatchObject({ activeWorkspace: 'community', compactPane: 'chat' });
  navigation.showWorkspace('messenger');
  expect(state().selectedChatId).toBe('anna');
});

it.each([
  ['a search for chats', () => navigation.openChat('anna'), () => navigation.openChannel('community')],
  ['a search for channels', () => navigation.openChannel('community'), () => navigation.openChat('anna')],
])('hides nothing with %s from whoever a link leads to the other workspace', (_, begin, followLink) => {
  // Each case begins in one workspace, searches there and then follows a link into the other,
  // where the leftover query would filter what is shown.
  begin();
  navigation.searchChats('Борис');
  followLink();
  expect(state().chatSearchQuery).toBe('');
});

it.each([
  ['keeps a chat that was made while the first list was being read', 'new', [anna, aChat({ id: 'new' })]],
  ['leaves a chat from the address that no list has', 'anna', [anna]],
])('%s', async (_, selected, secondList) => {
  // Keeps the refresh open until the test calls `endRead`, so the state can be checked between the
  // first list and the end of the second read.
  let endRead = () => {};
  const secondRead = new Promise<void>((resolve) => {
    endRead = resolve;
  });
  list.state.setState({ loaded: false });
  list.refresh = () => secondRead;
  navigation.openChat('new');
  list.state.setState({ chats: [anna], loaded: true });
  // The first list lacks 'new', but the refresh is still under way, so the chat is not given up
  // yet.
  expect(state().selectedChatId).toBe('new');
  setChats(...secondList);
  endRead();
  // Continuations attached to this promise earlier run before the test goes on, so the decision
  // made at the end of the read can be checked next.
  await secondRead;
  expect(state().selectedChatId).toBe(selected);
});

it('shows the list to whoever comes from a channel in a narrow window and has no chats yet', () => {
  layout = 'tablet';
  screenChanged();
  // With no chats there is nothing to select, so keeping the 'chat' pane from the channel would
  // leave the narrow window without its list.
  navigation.openChannel('community', 'channel');
  navigation.showWorkspace('messenger');
  expect(state().compactPane).toBe('list');
});

it('leads to a message', () => {
  setChats(anna, group);
  navigation.openChat('group', 'message');
  expect(jumpTo).toHaveBeenCalledWith('message');
});

it('opens a person as the chat with them, and leaves an empty one only for a protected chat', () => {
  const person = { userId: 'user-anna', displayName: 'Анна' };
  // 'anna' is a plain chat with this person. Its arrival in the list leaves the empty draft alone,
  // but opening the person again selects it.
  list.state.setState({ chatCryptoModes: { anna: 'legacy_plain' } });
  setChats(group);
  navigation.openPerson(person);
  setChats(anna, group);
  expect(state()).toMatchObject({ selectedChatId: null, directDraftUser: person });
  navigation.openPerson(person);
  expect(state()).toMatchObject({ selectedChatId: 'anna', directDraftUser: null });
  setChats(group);
  navigation.openPerson(person);

  // A protected chat with the same person replaces the draft as soon as it is listed. It is also
  // the one opened later, although 'anna' comes first in the list.
  setChats(anna, group, aChat({ id: 'protected', directUserId: 'user-anna' }));
  expect(state()).toMatchObject({ selectedChatId: 'protected', directDraftUser: null });
  navigation.openChat('group');
  navigation.openPerson(person);
  expect(state()).toMatchObject({ selectedChatId: 'protected', directDraftUser: null });
});

it('closes dialogs one at a time, and all of them for a chat', () => {
  setChats(anna);
  navigation.openDialog({ kind: 'new-chat', mode: 'direct' });
  navigation.openProfile('user');
  navigation.closeDialog('profile');
  expect(state().openDialogs).toEqual([{ kind: 'new-chat', mode: 'direct' }]);
  navigation.openSettings();
  navigation.openProfile('user');
  // Before this call the stack is new-chat, settings, profile. Opening the settings again leaves a
  // single settings entry with the new section and removes the profile, while new-chat below
  // stays.
  navigation.openSettings('notifications');
  expect(state().openDialogs.slice(1)).toEqual([{ kind: 'settings', section: 'notifications' }]);
  navigation.openChat('anna');
  expect(state().openDialogs).toEqual([]);
});
