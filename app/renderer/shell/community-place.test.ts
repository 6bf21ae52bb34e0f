/*
 * Checks which pane a phone shows as communities load, vanish or change. A real Navigation and
 * CommunityPlace run on a plain store in place of the communities, so each test sets that store
 * and reads the resulting place.
 */
import type { Community } from '@nadri/api-client';
import { beforeEach, expect, it } from 'vitest';
import { createStore, type StoreApi } from 'zustand/vanilla';
import { fakeChatList } from '../chats/testing/fake-chat-list';
import type { Communities, CommunitiesState } from '../communities/communities';
import { CommunityPlace } from './community-place';
import { Navigation } from './window/navigation';

type Shown = Pick<
  CommunitiesState,
  'loaded' | 'loadError' | 'selectedCommunityId' | 'selectedChannelIds' | 'records'
>;

let communities: StoreApi<Shown>;
let navigation: Navigation;

beforeEach(() => {
  const club = { id: 'club', channels: [{ id: 'general', chatId: 'chat' }] } as Community;
  // Starts with everything loaded and one channel selected, so that each test only has to take
  // something away.
  communities = createStore(() => ({
    loaded: true,
    loadError: null,
    selectedCommunityId: 'club',
    selectedChannelIds: { club: 'general' },
    records: { club },
  }));
  navigation = new Navigation({
    chats: { list: fakeChatList(), conversation: () => undefined as never, setVisibleChat: () => {} },
    screen: { layout: () => 'phone', isInView: () => true, subscribe: () => () => {} },
  });
  navigation.start();
  const known = { state: communities, open: () => {}, closeChannel: () => {} } as unknown as Communities;
  const stage = { state: createStore(() => ({ channelId: null })), show: () => {} };
  new CommunityPlace(navigation, known, stage as never, new EventTarget()).start();
  // Comes after both starts, so each test begins from an opened channel.
  navigation.openChannel('club', 'general');
});

const place = () => navigation.state.getState();

it('keeps the place of a channel that is still to come', () => {
  // While loading, a community is still due, so the pane stays. In the second step the community
  // is selected but has no record yet, which also counts as expected.
  communities.setState({ loaded: false, selectedCommunityId: null, records: {} });
  communities.setState({ loaded: true, selectedCommunityId: 'club' });
  expect(place().compactPane).toBe('chat');
});

it('leads a phone back to a list when the only community is gone', () => {
  // Loading is over and nothing is selected, so no channel can be expected any more.
  communities.setState({ selectedCommunityId: null, selectedChannelIds: {}, records: {} });
  expect(place().compactPane).toBe('list');
});

it('leads a phone to the chats when the open community is taken away and the next one is still to come', () => {
  // A selected community without a record is still expected, so this change alone gives no reason
  // to leave the pane; leaveCommunities does that.
  communities.setState({ selectedCommunityId: 'city', selectedChannelIds: { city: null }, records: {} });
  navigation.leaveCommunities();
  expect(place()).toMatchObject({ activeWorkspace: 'messenger', compactPane: 'list' });
});

it('shows the list to whoever comes from a chat in a narrow window while no channel is open', () => {
  communities.setState({ selectedCommunityId: null, selectedChannelIds: {}, records: {} });
  navigation.openChat('chat');
  // The change of workspace makes CommunityPlace report the missing channel again, without any
  // change in the communities.
  navigation.showWorkspace('community');
  expect(place().compactPane).toBe('list');
});
