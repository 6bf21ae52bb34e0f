/*
 * Runs a real test service with three users and checks what retiring plain chats does to a direct
 * chat. It first creates an unread message and a draft, then retires the chats directly on the
 * service, and from there on looks at the results through HTTP. The order matters, because the
 * later checks compare with the state built before the retirement.
 */
import { expect, it } from 'vitest';
import { startTestService, TestClient } from '../testing/client';

it('ends plain chats for everybody and keeps the rest', async () => {
  const running = await startTestService();
  const anna = await TestClient.register(running.origin, 'Анна');
  const boris = await TestClient.register(running.origin, 'Борис');
  const vera = await TestClient.register(running.origin, 'Вера');
  const opening = { participantUserId: boris.id, text: 'Привет', clientMessageId: 'a' };
  const { chatId } = (await anna.post('/chats/direct/messages', opening)).body;
  await anna.put(`/chats/${chatId}/draft`, {
    baseRevision: 0,
    mutationId: 'd',
    value: { text: 'и ещё', contentFormat: 'plain', mentions: [], dismissedPreviewUrls: [] },
  });
  // Fixes the state before the retirement, so that the zero count and missing preview below prove
  // a change.
  expect((await boris.get('/chats')).body).toMatchObject({
    legacyHistoryPurged: false,
    chats: [{ unreadCount: 1, lastMessagePreview: 'Привет' }],
  });

  // Narrows who may write to Anna, so that the two answers below differ only by the earlier
  // conversation.
  await anna.patch('/users/me/privacy', { messagePermission: 'contacts' });
  running.service.retirement.retirePlainChats(Date.now());
  // Anna has written to Boris first, so he may still answer.
  const canMessage = async (client: TestClient) =>
    (await client.get(`/conversation-requests/with/${anna.id}`)).body.canMessage;
  expect([await canMessage(boris), await canMessage(vera)]).toEqual([true, false]);
  expect((await boris.get('/chats')).body).toMatchObject({
    legacyHistoryPurged: true,
    chats: [{ id: chatId, cryptoMode: 'e2ee_enrolling', unreadCount: 0, lastMessagePreview: null }],
  });
  // No attachment named x was created, so this expects the refusal to come before any lookup.
  for (const path of [`/chats/${chatId}/messages?limit=5`, '/attachments/x', '/chats/link-preview?url=x']) {
    expect((await boris.get(path)).body.message).toMatch('Старая переписка удалена');
  }
  // The draft is emptied but its revision goes on: after one put on base 0 it is expected at 2,
  // not back at 0.
  expect((await anna.get(`/chats/${chatId}/draft`)).body).toMatchObject({ revision: 2, value: null });
  expect((await anna.get(`/chats/${chatId}/calls?`)).status).toBe(200);
  // %6D is an encoded m, so both paths name the same route. A check on the raw address would miss
  // the second.
  for (const path of ['/chats/direct/messages', '/chats/direct/%6Dessages']) {
    // A new client id and another recipient make this a fresh send, not a repeat of the opening
    // message.
    const again = { ...opening, clientMessageId: 'b', participantUserId: vera.id };
    expect((await anna.post(path, again)).status).toBe(410);
  }
  expect((await anna.post('/chats/group', { title: 'Новый', cryptoMode: 'legacy_plain' })).status).toBe(409);
  await running.close();
});
