import type { Community } from '@nadri/api-client';
import { expect, test, vi } from 'vitest';
import type { StreamNotificationTarget } from '../../src/bridge/types';
import { ShareNotices } from './share-notices';

const TARGET = { communityId: 'club', channelId: 'room', userId: 'oleg' } as StreamNotificationTarget;

test.each([
  ['leads to a channel that the user may enter', ['VIEW_CHANNEL', 'CONNECT_VOICE'], true],
  ['leaves the user where they are when the channel is closed to them', ['VIEW_CHANNEL'], false],
])('the click on an old notice %s', async (_, effectivePermissions, isOpened) => {
  let click = (_: StreamNotificationTarget) => {};
  const watch = vi.fn(async () => {});
  const showError = vi.fn();
  new ShareNotices({
    stage: { watch, isIn: () => false, voice: { subscribeScreenShareStarted: () => () => {} } },
    platform: {
      onNotificationOpenStream(listener: typeof click) {
        click = listener;
        return () => {};
      },
    },
    navigation: { showError },
    communitiesApi: {
      getCommunity: async () => ({
        community: { channels: [{ id: 'room', effectivePermissions }] } as unknown as Community,
      }),
      getVoiceAccess: async () => ({}),
    },
  } as unknown as ConstructorParameters<typeof ShareNotices>[0]).start();

  click(TARGET);
  await vi.waitFor(() => expect(watch.mock.calls.length + showError.mock.calls.length).toBe(1));
  expect(watch).toHaveBeenCalledTimes(isOpened ? 1 : 0);
});
