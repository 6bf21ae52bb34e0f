/*
 * Checks that a conversation shown before the list is read loads its messages once the list brings
 * the mode.
 */
import { expect, test, vi } from 'vitest';
import { listed, minutes, PlayedService, row } from '../testing/played-chats';
import { AccountConversation } from './account-conversation';

test('a chat that the address names opens with the list, whatever else the service leaves unanswered', async () => {
  const service = new PlayedService(listed('chat', 'e2ee_required'));
  service.history = minutes(1, 3).map((minute) => row(minute));
  // The request for the single chat never settles, which leaves the list as the source of the
  // mode.
  service.chatsApi.getChat.mockImplementation(() => new Promise(() => {}));
  const conversation = new AccountConversation('chat', service.services);
  conversation.show();
  await service.list.refresh();
  conversation.followMode();
  await vi.waitFor(() => expect(conversation.state.getState().messages).toHaveLength(3));
});
