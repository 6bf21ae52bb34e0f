import { beforeEach, expect, it, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { fakeChatList } from '../../chats/testing/fake-chat-list';
import type { Communities } from '../../communities/communities';
import { Navigation } from '../window/navigation';
import { BrowserHistory } from './browser-history';

const communities = {
  state: createStore(() => ({ selectedCommunityId: null, selectedChannelIds: {} })),
} as unknown as Communities;

function signIn(userId: string) {
  const navigation = new Navigation({
    chats: { list: fakeChatList(), conversation: () => undefined as never, setVisibleChat: () => {} },
    screen: { layout: () => 'wide', isInView: () => true, subscribe: () => () => {} },
  });
  const browserHistory = new BrowserHistory(navigation, communities, {
    userId,
    isSavedOnly: () => false,
    trace: undefined,
  });
  const stops = [navigation.start(), browserHistory.start()];
  const signOut = async () => {
    for (const stop of stops) stop();
    await browserHistory.forget();
  };
  return { navigation, signOut };
}

beforeEach(() => history.replaceState(null, '', '/'));

it('leads nobody back to whom the user before has looked up', async () => {
  const anna = signIn('anna');
  anna.navigation.openChat('11111111-1111-4111-8111-111111111111');
  await vi.waitFor(() => expect(location.search).toContain('chat='));
  anna.navigation.openPerson({ userId: 'vera', displayName: 'Вера' });
  await vi.waitFor(() => expect(location.search).toBe(''));
  // The settings, from which she signs out.
  history.pushState(history.state, '');
  await anna.signOut();

  const { navigation } = signIn('boris');
  history.back();
  await new Promise((resolve) => window.addEventListener('popstate', resolve, { once: true }));
  expect(navigation.state.getState().directDraftUser).toBeNull();
});
