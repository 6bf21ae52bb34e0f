/*
 * Checks that taking away two pins of a protected chat at once sends both actions, in order, and
 * leaves no pin marked as busy.
 */
import { expect, test } from 'vitest';
import { listed, minutes, PlayedService, row, timeOf } from '../testing/played-chats';

test('two pins taken away one right after the other both go', async () => {
  const service = new PlayedService(listed('chat', 'e2ee_required'));
  service.history = minutes(1, 3).map((minute) =>
    row(minute, { pinned: { userId: 'other', createdAt: timeOf(minute) } }),
  );
  // Each action takes 50 ms, so the second toggle is called while the first is still under way.
  service.protectedChats.action.mockImplementation(
    () => new Promise<void>((resolve) => setTimeout(resolve, 50)),
  );
  const conversation = await service.open('chat');
  conversation.show();
  await conversation.load();
  const unpinned = () => service.protectedChats.action.mock.calls.map((call: unknown[]) => call.slice(1, 3));
  await Promise.all([conversation.togglePin('m1'), conversation.togglePin('m2')]);
  expect(unpinned()).toEqual([
    ['unpin', 'm1'],
    ['unpin', 'm2'],
  ]);
  expect(conversation.state.getState().pinBusyMessageId).toBeNull();
});
