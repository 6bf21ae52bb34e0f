/*
 * Checks what the user reads after a click on the notice of a screen share. `open` starts
 * ShareNotices with just the services that a click needs, catches the listener it registers and
 * calls it, then waits for one outcome. Either the stage is asked to watch, or an error is shown
 * and its text returned.
 */
import { expect, test, vi } from 'vitest';
import type { StreamNotificationTarget } from '../../src/bridge/types';
import { ShareNotices } from './share-notices';

const TARGET = { communityId: 'club', channelId: 'room', userId: 'oleg' } as StreamNotificationTarget;

const ALL_RIGHTS = ['VIEW_CHANNEL', 'CONNECT_VOICE'];

/** Clicks the notice and returns what the user then reads, or nothing when they watch the screen. */
async function open(getCommunity: () => Promise<unknown>, sharers: string[]): Promise<string | undefined> {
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
    communitiesApi: { getCommunity, getVoiceAccess: async () => ({ activeScreenShareUserIds: sharers }) },
  } as unknown as ConstructorParameters<typeof ShareNotices>[0]).start();
  click(TARGET);
  // The listener returns no promise, so the outcome shows only in the calls.
  await vi.waitFor(() => expect(watch.mock.calls.length + showError.mock.calls.length).toBe(1));
  return showError.mock.lastCall?.[0];
}

// In the first row oleg still shares, so the text can only come from the missing CONNECT_VOICE; in
// the second the rights are all there and only oleg is missing from the sharers.
test.each([
  [
    'a channel that is closed since',
    ['VIEW_CHANNEL'],
    ['oleg'],
    'Нет доступа к голосовому каналу или трансляции',
  ],
  ['a share that has ended since', ALL_RIGHTS, ['vera'], 'Трансляция уже завершена'],
  ['a share that goes on', ALL_RIGHTS, ['vera', 'oleg'], undefined],
])('the click on the notice of %s', async (_, effectivePermissions, sharers, text) => {
  const getCommunity = async () => ({ community: { channels: [{ id: 'room', effectivePermissions }] } });
  expect(await open(getCommunity, sharers)).toBe(text);
});

test('a notice opened without a network says nothing of missing rights', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const text = await open(() => Promise.reject(new TypeError('Failed to fetch')), []);
  expect(text).not.toMatch(/Нет доступа/);
});
