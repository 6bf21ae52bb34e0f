/*
 * Plays a protected message that is announced while its channel is on screen but arrives after the
 * user has looked away, and expects the channel's count to be fetched again.
 */
import { expect, test, vi } from 'vitest';
import { ChatEvents } from './chat-events';
import { listed, PlayedService, userId } from './testing/played-chats';

test('a message that comes as the user leaves a channel counts as unread there', async () => {
  const service = new PlayedService(listed('channel', 'e2ee_required'));
  // Channels are in no list.
  service.chatsApi.getChats.mockResolvedValue({ chats: [], legacyHistoryPurged: false });
  const conversation = await service.open('channel');
  conversation.show();
  await vi.waitFor(() => expect(conversation.state.getState().loaded).toBe(true));
  let hear = (_event: object) => {};
  let isVisible = true;
  const channels = { refresh: vi.fn(async () => {}) };
  const events = new ChatEvents({
    ...service,
    userId,
    realtime: {
      // Keeps the one listener the test needs, so start must run before hear does anything.
      on: (name: string, listener: typeof hear) => {
        if (name === 'mls:event') hear = listener;
      },
    },
    channels,
    conversations: { peek: () => conversation, values: () => [conversation] },
    isVisible: () => isVisible,
    now: () => 0,
  } as never);
  events.start();
  const arrive = service.hold();
  hear({ chatId: 'channel', sequence: 1 });
  // Visibility changes between the event and the held arrival; a decision made when the event came
  // would wrongly take the message as read.
  isVisible = false;
  arrive();
  // The community doesn't count what is read at once.
  await vi.waitFor(() => expect(channels.refresh).toHaveBeenCalledWith('channel'), 1_000);
});
