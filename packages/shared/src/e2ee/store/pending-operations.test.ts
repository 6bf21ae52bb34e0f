/*
 * Takes sends, commits, key packages and credential rotations through their steps, in the orders
 * that are allowed and in some that must be refused. The state of a TestStore is a text to which
 * core operations add their names, as in 'new>remove_member', so a test can read from it what was
 * kept and what was undone. The requests to the core and the count of writes show whether a step
 * did any work. Every test starts with its own store.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { PendingAttachmentUpload } from '../crypto-record';
import { chatId, message, TestStore, userId } from './store-fixture';

/**
 * Takes both IDs from the payload, so that the request and what is encrypted agree. Through fields
 * a test can replace anything, such as the chat.
 */
const sendOf = (payload: { clientEventId: string; messageId: string }, fields = {}) => ({
  chatId,
  clientEventId: payload.clientEventId,
  messageId: payload.messageId,
  expectedSequence: 0,
  expectedEpoch: 1,
  payload,
  ...fields,
});

test('a send is in the history once the service has accepted it, however often that is told', async () => {
  const store = new TestStore();
  const send = sendOf(message());
  const { pending } = await store.run('prepare_send', send);
  expect((await store.run('pending_send')).pending).toMatchObject({ ...pending, attachmentObjectIds: [] });
  // A pending message is not part of the history yet.
  expect((await store.run('get_history', { chatId })).messages).toEqual([]);
  await expect(store.run('prepare_send', sendOf(message()))).rejects.toThrow(
    'Pending operation must be resolved',
  );
  // Reading the members is held up by a pending send, while reading the checkpoint is not.
  await expect(store.run('members', { chatId })).rejects.toThrow('Pending operation must be resolved');
  await store.run('get_checkpoint', { chatId });

  const ack = { chatId, clientEventId: send.clientEventId, sequence: 5, createdAt: '2026-01-01' };
  expect(await store.run('ack_send', ack)).toEqual({ sequence: 5 });
  const writes = store.writes;
  // The same acknowledgement is answered from the remembered receipt, without a write. With
  // another sequence it contradicts that receipt and is refused.
  expect(await store.run('ack_send', ack)).toEqual({ sequence: 5 });
  expect(store.writes).toBe(writes);
  await expect(store.run('ack_send', { ...ack, sequence: 6 })).rejects.toThrow('SECURITY_SEND_RECEIPT');
  const { messages } = await store.run('get_history', { chatId });
  expect(messages).toMatchObject([{ messageId: send.messageId, sequence: 5, senderUserId: userId }]);
});

test('a payload that could never be recorded is not even encrypted', async () => {
  const store = new TestStore();
  const linkPreview = { url: 'https://a.example/', domain: 'a.example', imageUrl: 'data:image/png;base64,' };
  const send = sendOf(message('https://a.example/', { linkPreview }));
  await expect(store.run('prepare_send', send)).rejects.toThrow('SECURITY_PREVIEW');
  // The payload was refused before the core was asked, so no state has moved on for a message that
  // can't be kept.
  expect(store.requests).toEqual([]);
  // The refusal has left nothing pending that would hold up this send.
  await store.run('prepare_send', sendOf(message()));
});

test('only the last hundred receipts are remembered', async () => {
  const store = new TestStore();
  const acks = [];
  // With 101 receipts the one for sequence 1 drops out, and sequence 2 is the oldest that is still
  // known.
  for (let sequence = 1; sequence <= 101; sequence++) {
    const send = sendOf(message());
    await store.run('prepare_send', send);
    acks.push({ chatId, clientEventId: send.clientEventId, sequence });
    await store.run('ack_send', acks.at(-1));
  }
  // Without its receipt, a repeated acknowledgement looks like one for a send that was never
  // prepared.
  await expect(store.run('ack_send', acks[0])).rejects.toThrow('Pending send mismatch');
  expect(await store.run('ack_send', acks[1])).toEqual({ sequence: 2 });
});

test('a refused send is taken back and encrypted again under another event id', async () => {
  const store = new TestStore();
  const send = sendOf(message());
  await store.run('prepare_send', send);
  await store.run('abort_send', send);
  // The state is the one from before the send, but the message itself is kept as deferred and
  // holds up a new one in its chat.
  expect(store.record.state).toBe('new');
  await expect(store.run('prepare_send', sendOf(message()))).rejects.toThrow(
    'Pending operation must be resolved',
  );
  // In another chat, a commit can be prepared although the message waits.
  const elsewhere = { chatId: randomUUID(), clientEventId: randomUUID(), membershipAction: 'add' };
  await store.run('prepare_commit', elsewhere);
  await store.run('abort_commit', elsewhere);
  // It may be waiting for a change of its own group.
  const commit = { chatId, clientEventId: randomUUID(), membershipAction: 'remove' };
  // The same must work in the chat of the waiting message, or a send refused because of its
  // group's members could never go out.
  await store.run('prepare_commit', commit);
  await store.run('ack_commit', { ...commit, sequence: 2 });
  const again = randomUUID();
  const { pending } = await store.run('prepare_deferred_send', { chatId, clientEventId: again });
  // The message keeps its ID and changes only the event ID, inside the encrypted payload as well.
  // The bytes of the fixture are readable JSON, so this can be checked.
  expect(pending).toMatchObject({ messageId: send.messageId, clientEventId: again });
  expect(JSON.parse(pending.bytes).clientEventId).toBe(again);
  // The message is pending again and no longer deferred; it must not be in both places.
  expect((await store.run('deferred_send', { chatId })).deferred).toBeNull();
});

test('a cancelled message is gone, with its attachments, and cannot be sent any more', async () => {
  const store = new TestStore();
  const send = sendOf(message());
  // Has the same message ID as the send, so cancelling the send must remove this upload too.
  const upload = { chatId, messageId: send.messageId, clientEventId: send.clientEventId, objects: [] };
  store.record = { ...store.record, attachmentUpload: upload as unknown as PendingAttachmentUpload };
  await store.run('prepare_send', send);
  await store.run('abort_send', send);
  const again = randomUUID();
  await store.run('prepare_deferred_send', { chatId, clientEventId: again });

  await store.run('cancel_local_send', { chatId, clientEventId: again });
  // Both event IDs are remembered: the one that was pending and the one from before the message
  // was encrypted again.
  expect(store.record).toMatchObject({ state: 'new', cancelledSendIds: [again, send.clientEventId] });
  expect(store.record.pendingSend ?? store.record.attachmentUpload).toBeUndefined();
  // Either ID may still turn up in a late attempt to send, and neither may bring the message back.
  for (const clientEventId of [again, send.clientEventId]) {
    await expect(store.run('prepare_send', { ...send, clientEventId })).rejects.toThrow('SEND_CANCELLED');
  }
});

test('a message that was encrypted again several times is cancelled under its first event id too', async () => {
  const store = new TestStore();
  const send = sendOf(message());
  await store.run('prepare_send', send);
  let clientEventId = send.clientEventId;
  // Two rounds give the message three event IDs in all. The cancellation below names only the last
  // one, yet the first must be refused too.
  for (let attempt = 0; attempt < 2; attempt++) {
    await store.run('abort_send', { chatId, clientEventId });
    clientEventId = randomUUID();
    await store.run('prepare_deferred_send', { chatId, clientEventId });
  }
  await store.run('cancel_local_send', { chatId, clientEventId });
  await expect(store.run('prepare_send', send)).rejects.toThrow('SEND_CANCELLED');
});

test('cancelling one message leaves the upload of another', async () => {
  const store = new TestStore();
  // Belongs to another message ID than the send that is cancelled, and so has to stay.
  const upload = { chatId, messageId: randomUUID(), clientEventId: randomUUID(), objects: [] };
  store.record = { ...store.record, attachmentUpload: upload as unknown as PendingAttachmentUpload };
  const send = sendOf(message());
  await store.run('prepare_send', send);
  await store.run('cancel_local_send', send);
  expect(store.record.attachmentUpload).toMatchObject(upload);
});

test('only a draft for the own devices can be dropped', async () => {
  const store = new TestStore();
  const send = sendOf(message());
  await store.run('prepare_send', send);
  // A message in an ordinary chat can't be dropped, even with the right event ID.
  await expect(store.run('drop_send', send)).rejects.toThrow('Pending self draft mismatch');
  await store.run('abort_send', send);
  // Clears the waiting message away, so that it doesn't stand in the way of the draft.
  await store.run('cancel_local_send', send);

  // The chat 'self:' with the user's own ID is the group of their own devices, where drafts
  // travel.
  const draft = sendOf(message('', { kind: 'draft', userId }), { chatId: `self:${userId}` });
  await store.run('prepare_send', draft);
  // Ordinary messages have this list even when it is empty, drafts don't have it at all.
  expect((await store.run('pending_send')).pending).not.toHaveProperty('attachmentObjectIds');
  await store.run('drop_send', draft);
  expect(store.record).toMatchObject({ state: 'new' });

  // Dropping is not cancelling: the same event ID may be prepared again.
  await store.run('prepare_send', draft);
  await store.run('ack_send', { ...draft, sequence: 1 });
  // The draft was sent through the group of the own devices, but is found under the chat for which
  // it was written.
  expect((await store.run('get_draft_payload', { chatId })).saved).toMatchObject({
    clientEventId: draft.clientEventId,
  });
});

test('a commit is undone exactly or kept once accepted', async () => {
  const store = new TestStore();
  const commit = { chatId, clientEventId: randomUUID(), membershipAction: 'suspend', targetDeviceId: 'd' };
  // Every ordinary object inherits 'constructor', so this fails only if the action is looked up
  // among the own entries.
  await expect(store.run('prepare_commit', { ...commit, membershipAction: 'constructor' })).rejects.toThrow(
    'Invalid membership action',
  );
  const { pending } = await store.run('prepare_commit', commit);
  expect(store.record.state).toBe('new>remove_member');
  expect(pending).toMatchObject({ ...commit, bytes: 'commit' });
  // The earlier state stays in the record, where abort_commit needs it, and is not handed out.
  expect(pending).not.toHaveProperty('beforeState');
  await store.run('get_committed_members', { chatId });
  // The record is already at 'new>remove_member', but the service has accepted only 'new', and its
  // members are the ones asked for.
  expect(store.requests.at(-1)).toMatchObject({ op: 'members', state: 'new' });
  await store.run('abort_commit', commit);
  expect(store.record.state).toBe('new');

  await store.run('prepare_commit', commit);
  expect(await store.run('ack_commit', { ...commit, sequence: 3, epoch: 2 })).toEqual({ sequence: 3 });
  // The epoch of the acknowledgement is what the core is told to expect at the checkpoint.
  expect(store.requests.at(-1)).toMatchObject({ op: 'checkpoint', sequence: 3, expectedEpoch: 2 });
  // Unlike a send, an accepted commit leaves no receipt, so a repeated acknowledgement is refused.
  await expect(store.run('ack_commit', { ...commit, sequence: 3 })).rejects.toThrow(
    'Pending Commit mismatch',
  );
});

test('one key package waits until it is published', async () => {
  const store = new TestStore();
  const { pending } = await store.run('prepare_key_package', { ttlSeconds: 60, retainedRefs: [] });
  // The waiting package is offered again as it is, and the new lifetime has no effect on it.
  expect(await store.run('prepare_key_package', { ttlSeconds: 90 })).toEqual({ pending });
  await expect(store.run('ack_key_package', { id: randomUUID() })).rejects.toThrow(
    'Pending KeyPackage mismatch',
  );
  await store.run('ack_key_package', { id: pending.id });
  expect(await store.run('pending_key_package')).toEqual({ pending: null });
});

// The limit lies between the two cases: a package that has waited for 23 hours is still offered,
// after 25 hours a new one takes its place.
test.each([
  [23, true],
  [25, false],
])('a key package that has waited for %i hours is published: %s', async (hours, isKept) => {
  const store = new TestStore();
  const ttlSeconds = 30 * 86_400;
  const { pending } = await store.run('prepare_key_package', { ttlSeconds, retainedRefs: [] });
  // Makes the package look as if it had been made that many hours ago. After 25 hours, 90,000 of
  // its 2,592,000 seconds are gone and 2,502,000 are left.
  const lastExpiry = Date.now() / 1000 + ttlSeconds - hours * 3600;
  store.replies.key_package_refs = { refs: ['ref'], lastExpiry };
  const { pending: offered } = await store.run('prepare_key_package', { ttlSeconds, retainedRefs: [] });
  expect(offered.id === pending.id).toBe(isKept);
  // Whichever package was offered can be acknowledged, so a replacement must have become the
  // pending one.
  await store.run('ack_key_package', { id: offered.id });
});

test('a credential rotation goes through its phases and holds sends up meanwhile', async () => {
  const store = new TestStore();
  const place = { version: 2, previousHash: 'a'.repeat(64) };
  // Nothing has been prepared yet that could be moved to another place.
  await expect(store.run('rebase_credential_rotation', place)).rejects.toThrow('cannot rebase');
  await store.run('prepare_credential_rotation', place);
  // Between preparation and activation no message may be encrypted.
  await expect(store.run('prepare_send', sendOf(message()))).rejects.toThrow('Credential transition pending');
  await expect(store.run('finish_credential_rotation')).rejects.toThrow('Credential rotation incomplete');
  // While it is only prepared, the rotation can move to another version; oldPublicKey still names
  // the key in use.
  const { pending } = await store.run('rebase_credential_rotation', { ...place, version: 3 });
  expect(pending).toMatchObject({ phase: 'prepared', oldPublicKey: 'key', body: { version: 3 } });

  const activation = { eventHash: pending.eventHash, publicKey: pending.body.publicKey };
  // Activation must name the event that was prepared, so a hash from before the rebase wouldn't do
  // either.
  await expect(store.run('activate_credential_rotation', { ...activation, eventHash: '' })).rejects.toThrow(
    'SECURITY_CREDENTIAL_TRANSITION',
  );
  await store.run('activate_credential_rotation', activation);
  const requests = store.requests.length;
  await store.run('activate_credential_rotation', activation);
  // Repeating the activation is allowed and asks the core for nothing, so a caller who missed the
  // first answer can simply try again.
  expect(store.requests.length).toBe(requests);
  expect(store.record.publicKey).toBe(activation.publicKey);
  const send = sendOf(message());
  // Sending works again from activation on, even before the rotation is finished.
  await store.run('prepare_send', send);
  await store.run('finish_credential_rotation');
  // The key that is retired is the old one; the new one stays in record.publicKey.
  expect(store.requests.at(-1)).toMatchObject({ op: 'retire_signing_key', publicKey: 'key' });
  expect(await store.run('credential_rotation')).toEqual({ pending: null });
  // A message that is taken back must not bring the old key back.
  await store.run('abort_send', send);
  // The send was prepared before the old key was retired, so the state it held had to be brought
  // up to date as well. The result ends with both steps of the rotation and shows no trace of the
  // send.
  expect(store.record.state).toMatch(/>activate_signing_key>retire_signing_key$/);
});

// Each case gives the operation, its input, the core operation that refuses, and the expected
// text. The last two have no message of their own and pass on the core's.
test.each([
  ['prepare_send', sendOf(message()), 'send', 'Crypto send preparation failed'],
  ['prepare_commit', { membershipAction: 'add' }, 'add_member', 'Crypto Commit preparation failed'],
  ['prepare_key_package', {}, 'key_package', 'KeyPackage preparation failed'],
  ['device_proof', {}, 'sign', 'Crypto request signature failed'],
  ['get_committed_members', {}, 'members', 'Crypto core: refused'],
  ['key_package', {}, 'key_package', 'Crypto core: refused'],
])('%s changes nothing when the core refuses', async (op, input, coreOp, text) => {
  const store = new TestStore();
  // The refusal also carries a state, so an operation that stored it without looking at the error
  // would be noticed.
  store.replies[coreOp] = { error: 'refused', state: 'changed' };
  await expect(store.run(op, input)).rejects.toThrow(text);
  expect(store.writes).toBe(0);
});
