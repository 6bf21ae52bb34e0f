/*
 * Runs core operations through a `TestStore` whose core replies are scripted, then checks the
 * result, the number of writes and the record left behind. `receiving` pairs a reply with an input
 * that fits it, and the tests spoil one part at a time to see which check refuses it. The batch
 * test replaces the core with one that opens a single event per call, so that the state has to
 * travel from call to call.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { chatId, message, TestStore, userId } from './store-fixture';

const sender = randomUUID();
/**
 * The sizes agree with each other: one plaintext byte plus the 17 bytes that secretstream adds to
 * a chunk gives 18.
 */
const attachment = {
  chatId,
  objectId: randomUUID(),
  algorithm: 'secretstream-xchacha20poly1305',
  formatVersion: 1,
  chunkFormatVersion: 1,
  fileKey: `${'A'.repeat(43)}=`,
  header: 'A'.repeat(32),
  plaintextSize: 1,
  plaintextSha256: 'a'.repeat(64),
  ciphertextSize: 18,
  ciphertextSha256: 'b'.repeat(64),
  originalName: '',
  mimeType: '',
  type: 'image',
  displayMode: 'media',
};

function receiving(payload = message('Привет', { attachments: [attachment] })) {
  const store = new TestStore();
  store.replies.receive = { state: 'next', payload, senderDeviceId: sender };
  // `op` and `state` are there to be overridden. `passToCore` spreads the input first and sets
  // both afterwards, so the core must see 'receive' and the record's own state.
  const input: Record<string, unknown> = {
    chatId,
    sequence: 1,
    expectedSenderDeviceId: sender,
    expectedClientEventId: payload.clientEventId,
    senderUserId: userId,
    routing: {},
    expectedAttachmentObjectIds: [attachment.objectId],
    op: 'sign',
    state: 'forged',
  };
  return { store, input };
}

test('a received message that fits its announcement is stored with the new state', async () => {
  const { store, input } = receiving();
  const result = await store.run('receive', input);
  expect(result).not.toHaveProperty('state');
  // 'new' is the state the record starts with; 'forged' here would mean that a caller can choose
  // the state.
  expect(store.requests).toMatchObject([{ op: 'receive', state: 'new' }]);
  expect(store.record).toMatchObject({ state: 'next', historyByChat: { [chatId]: [{ sequence: 1 }] } });
});

// Each row spoils one field of an input that otherwise fits. `checkSender` and `checkAnnounced`
// never look at `senderUserId`, so the last row depends on `withApplication`.
test.each([
  [{ expectedSenderDeviceId: randomUUID() }, 'SECURITY_MLS_SENDER_MISMATCH'],
  [{ routing: { applicationKind: 'edit' } }, 'SECURITY_APPLICATION_EVENT'],
  [{ expectedClientEventId: randomUUID() }, 'SECURITY_MLS_EVENT_ID_MISMATCH'],
  [{ expectedAttachmentObjectIds: [] }, 'SECURITY_ATTACHMENT_BINDING'],
  [{ senderUserId: randomUUID() }, 'SECURITY_APPLICATION_EVENT'],
])(
  'a received message that differs in %o is refused, or skipped where that is asked for',
  async (fields, text) => {
    const { store, input } = receiving();
    await expect(store.run('receive', { ...input, ...fields })).rejects.toThrow(text);
    // The core had already answered with 'next', but a refusal must not store it.
    expect(store.writes).toBe(0);
    // The same event with `skipInvalid` does move the state on, so it counts as read, while the
    // history stays untouched.
    const skipped = await store.run('receive', { ...input, ...fields, skipInvalid: true });
    expect(skipped).toEqual({ payload: null, senderDeviceId: sender });
    expect(store.record.state).toBe('next');
    expect(store.record.historyByChat).toBeUndefined();
  },
);

test('several messages take one write, and one that is refused refuses them all', async () => {
  const payloads = [message('один'), message('два')];
  const store = new TestStore();
  // As many at a time as fit into one answer: here one.
  store.callCore = async ({ state, events }) => {
    // Opening only the first event forces another call with the rest and with the state just
    // returned: 'new' becomes 'new>1', then 'new>1>2'.
    const [{ sequence }] = events as [{ sequence: number }];
    return {
      state: `${state}>${sequence}`,
      opened: [{ payload: payloads[sequence - 1], senderDeviceId: sender }],
    };
  };
  const events = payloads.map(({ clientEventId }, index) => ({
    chatId,
    sequence: index + 1,
    expectedSenderDeviceId: sender,
    expectedClientEventId: clientEventId,
    senderUserId: userId,
  }));
  // Only the second event is wrong, so the first has been opened by the time the batch is refused,
  // and its effect must be dropped too.
  const forged = { ...events[1], expectedSenderDeviceId: randomUUID() };
  const refused = store.run('receive_batch', { chatId, events: [events[0], forged] });
  await expect(refused).rejects.toThrow('SECURITY_MLS_SENDER_MISMATCH');
  expect(store.writes).toBe(0);

  expect(await store.run('receive_batch', { chatId, events })).toEqual({ payloads });
  expect(store.writes).toBe(1);
  expect(store.record).toMatchObject({
    state: 'new>1>2',
    historyByChat: { [chatId]: [{ sequence: 1 }, { sequence: 2 }] },
  });
});

// In the row with 17 events each one names the right chat, so only their number can be the reason.
test.each([
  { chatId },
  { chatId, events: [] },
  { chatId, events: Array(17).fill({ chatId }) },
  { chatId, events: [{ chatId: sender }] },
  { chatId: `self:${userId}`, events: [{ chatId: `self:${userId}` }] },
])('%o is no batch of messages', async (input) => {
  await expect(new TestStore().run('receive_batch', input)).rejects.toThrow('Invalid receive batch');
});

test('only the own devices can set drafts', async () => {
  const draft = message('', { kind: 'draft', targetMessageId: 'none', attachments: undefined });
  const { store, input } = receiving(draft);
  const { kind, messageId } = draft;
  const routing = { applicationKind: kind, messageId, targetMessageId: 'none' };
  // In an ordinary chat the draft agrees with its routing and the call succeeds, yet no draft may
  // be stored.
  await store.run('receive', { ...input, routing, expectedAttachmentObjectIds: [] });
  expect(store.record.draftPayloads).toBeUndefined();
  // This input still has empty routing and expects an attachment. Both are accepted because
  // `checkAnnounced` compares only the event ID in a `self:` chat. The draft is filed under the
  // chat it was written for.
  await store.run('receive', { ...input, chatId: `self:${userId}` });
  expect(store.record.draftPayloads).toMatchObject({ [chatId]: { payload: draft } });
});

// A device may have one key or a list of them, and one match is enough. A matching key under
// another name doesn't count.
test.each([
  [undefined, false],
  [{ [sender]: 'other' }, false],
  [{ constructor: 'key' }, false],
  [{ [sender]: 'key' }, true],
  [{ [sender]: ['old', 'key'] }, true],
])('a group is joined only when every member is allowed: %o', async (allowedMembers, joined) => {
  const store = new TestStore();
  store.replies.members = { members: [{ deviceId: sender, publicKey: 'key' }] };
  const joining = store.run('join', { chatId, allowedMembers });
  if (joined) await joining;
  else await expect(joining).rejects.toThrow('SECURITY_UNTRUSTED_MLS_LEAF');
  expect(store.record.state).toBe(joined ? 'new>join' : 'new');
});

test('reading requests never change the state', async () => {
  const store = new TestStore();
  for (const op of ['sign', 'members', 'key_package_refs', 'get_checkpoint', 'group_status']) {
    expect(await store.run(op, { chatId })).not.toHaveProperty('state');
  }
  expect(store.writes).toBe(0);
});
