/*
 * Sends a conversation request over a connection that first stays silent, and follows the dialog
 * until a second try succeeds. It uses the real chats client and the real Relationships, so the
 * timeout it meets is the program's own, and a fake clock gets through it quickly.
 */
import { type ChatsClient, createChatsClient } from '@nadri/api-client';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PageActionsContext } from '../core/page-actions';
import { silentFor } from '../testing/silent-service';
import { ConversationRequestGate } from './conversation-request-gate';
import { Relationships } from './relationships';
import { RelationshipsContext } from './relationships-context';

beforeEach(() => {
  // The fake clock also advances with real time, so a timer that is awaited between the explicit
  // steps doesn't stall the test.
  vi.useFakeTimers({ shouldAdvanceTime: true });
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('the dialog of a request without an answer says so, and sends it again or closes', async () => {
  const { answered, connection } = silentFor(/POST/, {
    ...{ id: 'r', direction: 'outgoing', status: 'pending', chatId: 'chat' },
    ...{ senderUserId: 'anna', recipientUserId: 'ilya' },
  });
  const chatsApi: ChatsClient = createChatsClient('', {}, connection);
  const relationships = new Relationships({
    chatsApi,
    usersApi: {} as never,
    checkPartner: () => {},
    refreshChats: async () => {},
  });
  const openChat = vi.fn();
  // With no requests and canSendRequest set, the gate shows the button that opens the dialog and
  // no card.
  const relationship = { counterpartUserId: 'ilya', canMessage: false, canSendRequest: true, requests: [] };
  render(
    <PageActionsContext value={{ openChat } as never}>
      <RelationshipsContext value={relationships}>
        <ConversationRequestGate relationship={relationship} />
      </RelationshipsContext>
    </PageActionsContext>,
  );
  fireEvent.click(screen.getByRole('button', { name: 'Отправить запрос' }));
  fireEvent.click(screen.getByRole('button', { name: 'Отправить' }));
  // After 10 seconds the request is still under way and the dialog can't be closed. After 30 in
  // all it has failed, so both the message and the close button must be there.
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  expect(screen.queryByRole('button', { name: 'Закрыть' })).toBeNull();
  await act(() => vi.advanceTimersByTimeAsync(20_000));
  screen.getByText('Сервер не ответил вовремя. Попробуйте ещё раз.');
  screen.getByRole('button', { name: 'Закрыть' });
  // The dialog is still open after the failure, so the second try needs no other step.
  fireEvent.click(screen.getByRole('button', { name: 'Отправить' }));
  await act(() => vi.advanceTimersByTimeAsync(1000));
  // One answer and one opened chat: the try that timed out adds to neither.
  expect([answered.length, openChat.mock.calls.length]).toEqual([1, 1]);
  expect(screen.queryByRole('dialog')).toBeNull();
});
