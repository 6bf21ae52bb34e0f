/*
 * Drives a store through messages that are set aside, taken up, aborted or encrypted again, and
 * checks that chats neither block one another nor mix up their messages. Each test starts with a
 * new store, and its steps build on the record that the earlier ones left.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { chatId, message, TestStore } from './store-fixture';

const sendIn = (chat: string) => {
  const payload = message('Привет', { chatId: chat });
  const { clientEventId, messageId } = payload;
  // The ids are those of the payload, so the same object can be passed to prepare_send, set_aside
  // and ack_send.
  return { chatId: chat, clientEventId, messageId, payload, expectedSequence: 0, expectedEpoch: 1 };
};
const held = 'Pending operation must be resolved';

test('what one chat waits with holds up no other, and its own chat goes on with it', async () => {
  const store = new TestStore();
  const [here, elsewhere] = [sendIn(chatId), sendIn(randomUUID())];
  await store.run('prepare_send', here);
  await store.run('set_aside', here);
  await store.run('prepare_send', elsewhere);
  // The other chat's message occupies the record's one place for a pending event. Its
  // acknowledgement below frees that place.
  await expect(store.run('take_up', { chatId })).rejects.toThrow(held);
  await store.run('ack_send', { ...elsewhere, sequence: 1 });

  // Its group stands where the service last had it, so nothing may change it meanwhile.
  for (const op of ['receive', 'apply_commit', 'prepare_commit']) {
    await expect(store.run(op, { chatId, membershipAction: 'update' })).rejects.toThrow(held);
  }
  await store.run('take_up', { chatId });
  // The original clientEventId shows that the same event is back, not a second one for the same
  // message.
  expect((await store.run('pending_send')).pending).toMatchObject({ clientEventId: here.clientEventId });
  await store.run('ack_send', { ...here, sequence: 5 });
  expect((await store.run('get_history', { chatId })).messages).toMatchObject([
    { messageId: here.messageId },
  ]);
  expect(await store.run('set_aside_chats')).toEqual({ chatIds: [] });
});

test.each(['just now', 'long ago'])(
  'a message that a tab of an earlier version has sent %s is not taken up again',
  async (time) => {
    const store = new TestStore();
    const send = sendIn(chatId);
    await store.run('prepare_send', send);
    await store.run('set_aside', send);
    // Without `setAside` the record looks as it does to a tab that doesn't know the field, and
    // that tab sends the message itself.
    const { setAside, ...known } = store.record;
    store.record = known;
    await store.run('prepare_send', send);
    await store.run('ack_send', { ...send, sequence: 5 });
    const { state, sendReceipts } = store.record;
    // The old entry comes back beside the sent message. With the receipts emptied, only the
    // messageId in the history still shows that it was sent.
    store.record = { ...store.record, setAside, sendReceipts: time === 'just now' ? sendReceipts : {} };
    expect(await store.run('take_up', { chatId })).toEqual({ takenUp: false });
    // The group state must stay as the other tab left it, and the outdated entry must be gone.
    expect(store.record).toMatchObject({ state, setAside: {} });
    expect((await store.run('pending_send', { chatId })).pending).toBeNull();
  },
);

test('each chat keeps its own message that is to be encrypted again', async () => {
  const store = new TestStore();
  const sends = [sendIn(chatId), sendIn(randomUUID())];
  // Both messages are aborted before either is sent again, so two of them wait at the same time.
  for (const send of sends) {
    await store.run('prepare_send', send);
    await store.run('abort_send', send);
  }
  for (const send of sends) {
    await store.run('take_up', send);
    const again = { chatId: send.chatId, clientEventId: randomUUID() };
    // The new event has its own clientEventId, so the messageId tells whether this chat's message
    // was picked.
    expect((await store.run('prepare_deferred_send', again)).pending.messageId).toBe(send.messageId);
    await store.run('ack_send', { ...again, sequence: 2 });
  }
});

test('a message that waited is encrypted again once its group has been joined anew', async () => {
  const store = new TestStore();
  const send = sendIn(chatId);
  await store.run('prepare_send', send);
  await store.run('set_aside', send);
  store.replies['members'] = { members: [] };
  await store.run('join', { chatId, welcome: 'welcome', sequence: 3, allowedMembers: {} });
  // The held message is now a deferred one, as withoutOldGroup builds it. It is marked as possibly
  // arrived because the first attempt was never settled.
  expect((await store.run('deferred_send', { chatId })).deferred).toMatchObject({
    messageId: send.messageId,
    mayHaveArrived: true,
  });
});
