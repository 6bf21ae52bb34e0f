/*
 * Plays a conversation whose `assertMayWrite` rejects each time it is asked, and reads from the
 * recorded protected actions what still went out. The reaction and the pin must end in an action
 * error with the message unchanged, while the deletion after them is sent.
 */
import { expect, test, vi } from 'vitest';
import { UserError } from '../../core/user-error';
import { listed, PlayedService, row } from '../testing/played-chats';
import { AccountConversation } from './account-conversation';

test('nothing but a deletion goes to somebody who has closed their chat, though the service would take it', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const service = new PlayedService(listed('olga', 'e2ee_required'));
  service.history = [row(1)];
  await service.list.refresh();
  const assertMayWrite = async () => {
    throw new UserError('Переписка закрыта.');
  };
  const conversation = new AccountConversation('olga', { ...service.services, assertMayWrite });
  conversation.show();
  await conversation.load();
  const [message] = conversation.state.getState().messages;
  await conversation.toggleReaction(message!.id, '😡');
  await conversation.togglePin(message!.id);
  expect(conversation.state.getState()).toMatchObject({
    messages: [message],
    actionError: { reason: 'Переписка закрыта.' },
  });
  await conversation.deleteMessages([message!.id]);
  // Keeps the first three arguments of each action. The single expected entry also proves that
  // neither the reaction nor the pin got this far.
  const actions = service.protectedChats.action.mock.calls.map((call: unknown[]) => call.slice(0, 3));
  expect(actions).toEqual([['olga', 'delete', message!.id]]);
});
