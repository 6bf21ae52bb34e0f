/*
 * Drives a running service over HTTP and checks what it accepts, refuses and repeats for encrypted
 * groups: preparing a chat, ordering events, changing members, naming states, storing files and
 * resetting accounts. One service serves the whole file, while each test gets two newly registered
 * users with a device each. Tests pair a device with a chat path and build events for the group's
 * current place, so an event prepared early goes stale as soon as another one is accepted. Many
 * expectations rest on that: a test has to build an event anew when it wants to see a refusal for
 * some other reason.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import {
  createDeferredEnvelopes,
  type DeferredContext,
  deferredEventDigest,
  openDeferredEnvelope,
} from '@nadri/shared/e2ee/deferred-history';
import { chatResetAdmissionText } from '@nadri/shared/e2ee/device-trust-texts';
import type { ApplicationPayload } from '@nadri/shared/e2ee/history-types';
import { recoveryDeviceKey } from '@nadri/shared/e2ee/recovery-crypto';
import { sha256, signText } from '@nadri/shared/e2ee/roster-fixture';
import { verifyRoster } from '@nadri/shared/e2ee/roster-trust';
import { parseUpdateRequirement } from '@nadri/shared/e2ee/update-requirement';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { LocalService } from '../index';
import { startTestService, TestClient } from '../testing/client';
import { CryptoDevice, GroupDevice, opaque, protectDirectChat } from '../testing/crypto-device';

let service: LocalService;
/**
 * Milliseconds by which the service's clock runs ahead of the real one. The clients don't follow
 * by themselves, so after a large jump a test has to pass the shifted time into its proofs.
 */
let clockOffset = 0;
let anna: CryptoDevice;
let boris: CryptoDevice;

/**
 * The number says how many key packages the device publishes. With 0 it can't be let into a group
 * until it publishes one later; without a number, CryptoDevice.first decides.
 */
const newDevice = async (packages?: number) =>
  CryptoDevice.first(await TestClient.register(service.origin), packages);

beforeAll(async () => {
  // The clock is a closure over clockOffset, so a test can move the time of the running service by
  // assigning the variable.
  service = await startTestService({ clock: () => Date.now() + clockOffset });
});
afterAll(() => service.close());
beforeEach(async () => {
  // This comes before the registrations, because the previous test may have left the service hours
  // ahead.
  clockOffset = 0;
  [anna, boris] = await Promise.all([newDevice(), newDevice()]);
});

/**
 * Anna is always the creator and need not be named. Only the client of each other person is used,
 * so somebody without any device can take part as well.
 */
async function createGroupChat(...others: Pick<CryptoDevice, 'client'>[]): Promise<string> {
  const answer = await anna.client.post('/chats/group', {
    title: 'Поход',
    participantIds: others.map(({ client }) => client.id),
    cryptoMode: 'e2ee_enrolling',
  });
  return answer.body.chatId;
}

/**
 * Calling this for two devices with the same chat gives two views of one group, which lets a test
 * act from both sides.
 */
const inChat = (device: CryptoDevice, chatId: string) => new GroupDevice(device, `/crypto/chats/${chatId}`);

describe('preparing a chat', () => {
  it('lets one device at a time prepare it and finishes when everybody is in', async () => {
    const { body } = await anna.client.post('/chats/direct/enroll', { participantUserId: boris.client.id });
    const [own, other] = [inChat(anna, body.chatId), inChat(boris, body.chatId)];
    // Before anybody has begun, the state is an empty success and not an error.
    expect((await anna.client.get(`${own.path}/state`)).status).toBe(204);
    // The claim belongs to one device at a time. Boris is a full participant and still gets a 409
    // while Anna holds it.
    await own.device.post(`${own.path}/enrollment/claim`);
    const refused = { status: 409, body: { message: 'Another trusted device is preparing this chat' } };
    expect(await other.device.post(`${own.path}/enrollment/claim`)).toMatchObject(refused);
    const groupId = randomUUID();
    expect((await anna.post(`${own.path}/state`, { groupId })).status).toBe(200);
    // Repeating the same groupId succeeds, so a client whose answer got lost can simply send
    // again. A different groupId is taken for a second group and refused.
    expect((await anna.post(`${own.path}/state`, { groupId })).status).toBe(200);
    expect((await anna.post(`${own.path}/state`, { groupId: randomUUID() })).body.message).toBe(
      'Group exists',
    );

    // Boris has a device that isn't in the group yet, so the chat can't be finished. Clients get a
    // code besides the text to tell this case from other conflicts.
    expect(await own.complete()).toMatchObject({
      status: 409,
      body: {
        code: 'RECIPIENT_ADMISSION_PENDING',
        message: 'DirectEnrollmentPending: Recipient group admission pending',
      },
    });
    expect((await own.setPolicy('ready_devices_v1')).status).toBe(200);
    expect((await own.setPolicy('ready_devices_v1')).status).toBe(200);
    // A new group starts at sequence 0 and epoch 0; letting Boris in is its first commit and moves
    // both to 1.
    expect((await own.admit(boris)).body).toMatchObject({ sequence: 1, epoch: 1 });
    // Boris has to be connected before he completes the chat, or he would miss the event that the
    // next lines wait for.
    await boris.client.connect();
    expect((await other.complete()).status).toBe(200);
    expect(await boris.client.next('chat:updated')).toEqual({ chatId: body.chatId });
    boris.client.disconnect();
    // Boris has already finished the chat, so this shows that a second completion by the other
    // side is no error.
    expect((await own.complete()).status).toBe(200);
    expect((await anna.client.get(`/chats/${body.chatId}`)).body.chat.cryptoMode).toBe('e2ee_required');
    // An admission sequence is the place at which a device came in: 0 for Anna, who began the
    // group, and 1 for Boris, who was added by the first commit.
    expect(await own.state()).toMatchObject({
      groupId,
      generation: 1,
      membershipPolicy: 'ready_devices_v1',
      admissionSequences: { [anna.id]: 0, [boris.id]: 1 },
      credentialBindings: { [anna.id]: anna.key.publicKey, [boris.id]: boris.key.publicKey },
      rekeyRequired: false,
    });
  });

  it('lets somebody else start again when the preparing device is gone', async () => {
    // One key package is all that Boris has. The sibling consumes it before being revoked, and
    // Anna admits him only afterwards.
    boris = await newDevice(1);
    const sibling = await anna.admitSibling();
    const { body } = await anna.client.post('/chats/direct/enroll', { participantUserId: boris.client.id });
    await inChat(sibling, body.chatId).begin();
    const consumed = { targetDeviceId: boris.id };
    expect((await sibling.post(`/crypto/chats/${body.chatId}/key-packages/consume`, consumed)).status).toBe(
      200,
    );
    await anna.revoke(sibling);
    const own = inChat(anna, body.chatId);
    // The group of the revoked sibling isn't continued. Anna's is generation 2 and counts sequence
    // and epoch from 0 again.
    expect((await own.begin()).status).toBe(200);
    expect(await own.state()).toMatchObject({ generation: 2, sequence: 0, epoch: 0 });

    // Boris is a member, but was never let in: his device says so.
    await own.setPolicy('ready_devices_v1');
    await own.admit(boris);
    // Passing time alone doesn't let Boris start over: three minutes later he still gets a 409,
    // because the service holds him for a member. Once his device has asked to rejoin, the same
    // call succeeds and gives generation 3.
    clockOffset = 3 * 60_000;
    const other = inChat(boris, body.chatId);
    expect((await other.begin()).status).toBe(409);
    expect((await boris.post(`${own.path}/rejoin`)).status).toBe(200);
    expect((await other.begin()).status).toBe(200);
    expect(await other.state()).toMatchObject({ generation: 3, sequence: 0, epoch: 0 });
  });

  it('waits for nobody without any device, but in a chat of two', async () => {
    const clara = await TestClient.register(service.origin);
    // Clara is registered but has no device. The first completion fails because of Boris, who has
    // one and is still outside; the second succeeds although Clara is still missing.
    const own = inChat(anna, await createGroupChat(boris, { client: clara }));
    await own.begin();
    await own.setPolicy('ready_devices_v1');
    expect((await own.complete()).status).toBe(409);
    expect((await own.admit(boris)).status).toBe(200);
    expect((await own.complete()).status).toBe(200);
    // Finishing the chat doesn't shut Clara out: her first device can be admitted afterwards like
    // any other.
    const device = await CryptoDevice.first(clara);
    expect((await own.admit(device)).status).toBe(200);

    // In a chat of two, the person without a device still shows up among the rosters, with version
    // 0 as the mark of an empty one.
    const dora = await TestClient.register(service.origin);
    const direct = await anna.client.post('/chats/direct/enroll', { participantUserId: dora.id });
    const { body: rosters } = await anna.client.get(`/crypto/chats/${direct.body.chatId}/rosters`);
    expect(rosters).toContainEqual(expect.objectContaining({ userId: dora.id, version: 0 }));
  });

  it('keeps history for those who cannot be taken in yet', async () => {
    // Without key packages this device can't be added to the group, but its history key lets
    // others encrypt copies of messages for it.
    const late = await newDevice(0);
    const { publicKey, privateKey: historyKey } = await recoveryDeviceKey();
    await late.publishHistoryKey(publicKey);
    const chatId = await createGroupChat(boris, late);
    const own = inChat(anna, chatId);
    await own.begin();
    expect(await own.state()).toMatchObject({
      canUseDeferredHistory: true,
      deferredHistoryUserIds: [late.client.id],
    });
    expect((await own.setPolicy('deferred_history_v1')).status).toBe(200);
    await own.admit(boris);
    // Under the policy set above, a device that is waiting with a history key doesn't hold up
    // completion, as it would otherwise.
    expect((await own.complete()).status).toBe(200);
    expect((await own.state()).deferredHistoryDeviceIds).toEqual([late.id]);
    // Without a copy the late device could never read the message.
    const bare = await own.message();
    // The message itself is in order; it is refused because the group has a waiting device and the
    // message brings no envelope for it.
    expect((await own.post(bare)).status).toBe(409);
    // The empty header overrides what the test client would announce. A client that doesn't know
    // deferred history is told to update, with a 426, and doesn't get the 409 that it couldn't
    // make sense of.
    const headers = { ...anna.proof('POST', `${own.path}/events`, bare), 'X-Nadri-Crypto-Capabilities': '' };
    const old = await anna.client.post(`${own.path}/events`, bare, headers);
    expect(old).toMatchObject({ status: 426, body: { code: 'CLIENT_UPDATE_REQUIRED' } });
    expect(parseUpdateRequirement(old.body.updateRequirement)).toMatchObject({ reason: 'deferred-history' });

    const message = await own.message();
    const state = await own.state();
    const { body: rosters } = await anna.client.get(`${own.path}/rosters`);
    // The context ties a copy to one event. Its sequence is the place that the message is about to
    // take, one after the current state, so nothing may be posted between reading the state and
    // sending.
    const context: DeferredContext = {
      chatId,
      groupId: state.groupId,
      generation: state.generation,
      epoch: state.epoch,
      sequence: state.sequence + 1,
      clientEventId: message.clientEventId,
      eventDigest: await deferredEventDigest(message.bytes),
      senderUserId: anna.client.id,
      senderDeviceId: anna.id,
    };
    const payload = { kind: 'message', textSource: 'Привет' } as ApplicationPayload;
    const recipients = [{ userId: late.client.id, deviceId: late.id }];
    // The sender signs each envelope with the device key, so the reader can check who made the
    // copy. The signing helper takes text, which is why the bytes are turned into a string first.
    const deferredEnvelopes = await createDeferredEnvelopes(
      context,
      payload,
      recipients,
      rosters,
      async (bytes) => signText(anna.key, Buffer.from(bytes).toString()),
    );
    // Everything but the signature stays valid, so the 400 shows that the service checks
    // signatures itself and doesn't leave that to the late device. The refusal uses up no place:
    // the same message passes on the next line.
    const forged = deferredEnvelopes.map((envelope) => ({ ...envelope, signature: opaque(64) }));
    expect((await own.post({ ...message, deferredEnvelopes: forged })).status).toBe(400);
    expect((await own.post({ ...message, deferredEnvelopes })).status).toBe(200);

    const history = `${own.path}/deferred-history`;
    const [item, ...more] = (await late.get(`${history}?afterSequence=0`)).body;
    expect(more).toEqual([]);
    expect(item).toMatchObject({ context, event: { bytes: message.bytes, sequence: context.sequence } });
    // Opening takes the private history key of the late device and Anna's public key. The context
    // comes from the service's answer, so this also shows that it was handed back unchanged.
    const opened = await openDeferredEnvelope(item.context, item.envelope, historyKey, anna.key.publicKey);
    expect(opened).toEqual(payload);

    await late.publishKeyPackage();
    expect((await own.admit(late)).status).toBe(200);
    // Being let into the group doesn't remove the copy, since the device can't read older messages
    // through the group. It goes only when the device confirms it by group, generation and
    // sequence.
    expect((await late.get(`${history}?afterSequence=0`)).body).toHaveLength(1);
    const { groupId, generation, sequence } = context;
    await late.post(`${history}/ack`, { groupId, generation, sequence });
    expect((await late.get(`${history}?afterSequence=0`)).body).toEqual([]);
  });
});

describe('the order of events', () => {
  it('accepts one of two at the same place and answers every repeat as the first time', async () => {
    const { chatId, own, other } = await protectDirectChat(anna, boris);
    await boris.client.connect();
    // Both messages are prepared before either is sent, so they ask for the same place. Place 1
    // went to Boris's admission, so the winner gets 2.
    const [first, second] = [await own.message(), await other.message()];
    // The service handles the request but its answer never arrives. Anna sees a failure, while the
    // event that Boris receives proves that her message was stored.
    service.faults?.add({ method: 'POST', path: '/events$', dropAnswer: true });
    await expect(own.post(first)).rejects.toThrow();
    expect(await boris.client.next('mls:event')).toEqual({ chatId, sequence: 2 });
    expect(await other.post(second)).toMatchObject({
      status: 409,
      body: { message: 'Group state changed' },
    });
    // A message built anew asks for the place after Anna's and gets 3.
    expect((await other.post(await other.message())).body.sequence).toBe(3);
    // By now the place that this message asks for is long taken. It is recognised by its event id
    // before its place matters, so the answer is again sequence 2. The same id with other bytes is
    // a different event and is refused as such.
    const repeated = await own.post(first);
    expect(repeated).toMatchObject({ status: 200, body: { sequence: 2, epoch: 1 } });
    expect(await own.post({ ...first, bytes: opaque() })).toMatchObject({
      status: 409,
      body: { message: 'Event ID reused with different bytes' },
    });

    // The number is exclusive: after 1 come Anna's event at 2 and Boris's at 3. Neither the
    // refused message nor the repeat has left a trace.
    const { body: events } = await anna.client.get(`${own.path}/events?afterSequence=1`);
    expect(events).toHaveLength(2);
    const { kind, bytes, clientEventId, messageId } = first;
    expect(events[0]).toMatchObject({
      sequence: 2,
      epoch: 1,
      kind,
      bytes,
      clientEventId,
      messageId,
      senderDeviceId: anna.id,
      createdAt: repeated.body.createdAt,
      targetMessageId: null,
      moderation: false,
      attachmentObjectIds: [],
    });
    // Anna's message counts once in spite of being sent again, and Boris's own one doesn't count
    // for him.
    const { chats } = (await boris.client.get('/chats')).body;
    expect(chats.find(({ id }: { id: string }) => id === chatId)).toMatchObject({ unreadCount: 1 });
    boris.client.disconnect();
  });

  it('takes no message for somebody who has not agreed to the conversation', async () => {
    await boris.client.patch('/users/me/privacy', { messagePermission: 'contacts' });
    const asked = await anna.client.post('/conversation-requests', { recipientUserId: boris.client.id });
    const own = inChat(anna, asked.body.chatId);
    await own.begin();
    const message = await own.message();
    // A group exists already, so only the missing consent stands in the way. The refusal leaves
    // the message unused, and the very same one is accepted once Boris has agreed.
    expect(await own.post(message)).toMatchObject({
      status: 403,
      body: { message: 'This user accepts messages from contacts only' },
    });
    await boris.client.post(`/conversation-requests/${asked.body.id}/accept`);
    expect((await own.post(message)).status).toBe(200);
  });

  it('takes nothing but a deletion for somebody who lets only contacts write', async () => {
    const { own } = await protectDirectChat(anna, boris);
    const message = await own.message();
    const { sequence } = (await own.post(message)).body;
    await boris.client.patch('/users/me/privacy', { messagePermission: 'contacts' });
    // Each change is built at the current place, so a 403 comes from the privacy setting and not
    // from a stale position. A pin has to be marked as moderation; without the mark it would be
    // refused as malformed.
    const change = async (applicationKind: string) => {
      const target = { targetMessageId: message.messageId, targetSequence: sequence };
      const moderation = applicationKind === 'pin';
      return (await own.post(await own.message({ applicationKind, moderation, ...target }))).status;
    };
    expect([await change('edit'), await change('reaction'), await change('pin')]).toEqual([403, 403, 403]);
    // Taking something back stays possible, though the three other changes to the same message
    // have just been refused.
    expect(await change('delete')).toBe(200);
  });

  it('refuses for ever what was cancelled, and tells what was accepted before', async () => {
    const { own } = await protectDirectChat(anna, boris);
    // Both messages are prepared for the same place, and only the first is sent. The second is
    // then cancelled without ever having reached the service.
    const [kept, dropped] = [await own.message(), await own.message()];
    const { body: accepted } = await own.post(kept);
    const cancel = ({ clientEventId }: typeof kept) =>
      anna.post(`${own.path}/cancel`, { clientEventId, objectIds: [] });
    // Cancelling comes too late here, so the answer hands back the stored bytes, place and time.
    // The client can then finish the message as sent.
    expect((await cancel(kept)).body).toEqual({
      status: 'accepted',
      bytes: kept.bytes,
      sequence: accepted.sequence,
      createdAt: accepted.createdAt,
    });
    expect((await cancel(dropped)).body).toEqual({ status: 'cancelled' });
    // The place is renewed before sending. Otherwise the message would be stale anyway, and the
    // 409 wouldn't show that the cancellation is remembered.
    expect(await own.post({ ...dropped, ...(await own.place()) })).toMatchObject({
      status: 409,
      body: { message: 'SEND_CANCELLED' },
    });
  });

  it('keeps events out that members could never read past', async () => {
    const { own, other } = await protectDirectChat(anna, boris);
    const message = await own.message();
    const { sequence } = (await own.post(message)).body;
    const target = { targetMessageId: message.messageId, targetSequence: sequence };
    // All of these come from Boris and concern Anna's message. In order: her message id used
    // again, an edit of somebody else's message, a wrong target sequence, a pin and a deletion
    // without the moderation mark, a missing target, an unknown kind and a blank id.
    const misfits = [
      { messageId: message.messageId },
      { applicationKind: 'edit', ...target },
      { applicationKind: 'reaction', ...target, targetSequence: sequence + 1 },
      { applicationKind: 'pin', ...target },
      { applicationKind: 'delete', ...target },
      { applicationKind: 'reaction' },
      { applicationKind: 'dance', ...target },
      { messageId: ' ' },
    ];
    for (const misfit of misfits) {
      // Building each event anew keeps the place right, so the 400 is about the content. The
      // misfit is given as the label, because a bare status wouldn't tell which one failed.
      expect((await other.post(await other.message(misfit))).status, JSON.stringify(misfit)).toBe(400);
    }
    // The edit names a message that the service has never stored, and it passes: only a known
    // target can be checked for its author and sequence. The deletion comes last because the
    // reaction and the pin need the message to be there.
    const fitting = [
      { applicationKind: 'reaction', ...target },
      { applicationKind: 'pin', ...target, moderation: true },
      { applicationKind: 'edit', targetMessageId: randomUUID(), targetSequence: 1 },
      { applicationKind: 'delete', ...target, moderation: true },
    ];
    for (const action of fitting) {
      expect((await other.post(await other.message(action))).status, JSON.stringify(action)).toBe(200);
    }
    const chats = (await boris.client.get('/chats')).body.chats;
    // Anna's message has been deleted by now, and Boris's own events don't count as unread for
    // him.
    expect(chats[0]).toMatchObject({ unreadCount: 0 });
  });

  it('keeps encrypted drafts until they are sent', async () => {
    const { chatId, own } = await protectDirectChat(anna, boris);
    // Drafts are encrypted for the group of Anna's own devices, not for the chat, so this group
    // has to exist before a draft can be stored.
    const self = new GroupDevice(anna, '/crypto/self');
    const selfGroupId = randomUUID();
    await anna.post('/crypto/self/state', { groupId: selfGroupId });
    const place = await self.place();
    // A draft carries two positions: baseRevision is the version of the draft that it replaces,
    // and the spread place is its position in the self group.
    const draft = {
      baseRevision: 0,
      mutationId: randomUUID(),
      ...place,
      value: {
        format: 'nadri.e2ee.draft.mls.v1',
        selfGroupId,
        epoch: 0,
        senderDeviceId: anna.id,
        clientEventId: randomUUID(),
        mlsBytes: opaque(),
      },
    };
    const path = `/chats/${chatId}/draft`;
    // Only the format differs, so the 400 shows that a draft which isn't marked as encrypted is
    // kept out.
    const readable = { ...draft, value: { ...draft.value, format: 'plain' } };
    expect((await anna.put(path, readable)).status).toBe(400);
    // The plain client sends no proof of the device, and being logged in isn't enough to change a
    // protected draft.
    expect((await anna.client.put(path, draft)).status).toBe(401);
    expect((await anna.put(path, draft)).body).toMatchObject({ accepted: true, state: { revision: 1 } });
    // The same mutation again is answered with revision 1 and not counted as a second change.
    expect((await anna.put(path, draft)).body).toMatchObject({ accepted: true, state: { revision: 1 } });
    // The base revision and both ids are new and fit, but the place in the self group is still the
    // one that the first draft took. The answer says that nothing was accepted and carries the
    // current state, so the client can catch up.
    const late = { ...draft, baseRevision: 1, mutationId: randomUUID() };
    const stale = { ...late, value: { ...draft.value, clientEventId: randomUUID() } };
    expect((await anna.put(path, stale)).body).toMatchObject({ accepted: false, state: { revision: 1 } });
    // An accepted draft is an ordinary event of the self group. There is only one, so the repeat
    // and the stale attempt added none.
    const { body: events } = await anna.client.get('/crypto/self/events');
    expect(events).toMatchObject([{ sequence: 1, bytes: draft.value.mlsBytes, kind: 'application' }]);

    // Ending plain chats doesn't affect protected ones.
    await inChat(boris, chatId).post(await own.message());
    // This goes past HTTP and calls the running service directly. The draft and the unread message
    // must both survive it.
    service.service.retirement.retirePlainChats(Date.now());
    expect((await anna.client.get(path)).body).toMatchObject({ revision: 1, value: draft.value });
    expect((await anna.client.get('/chats')).body.chats[0]).toMatchObject({ unreadCount: 1 });

    // The message names the exact draft that it was made from, and accepting it clears that draft.
    // An empty value with revision 2 stays behind, so other devices can tell a cleared draft from
    // one they haven't fetched.
    await own.post(await own.message({ draftVersion: { revision: 1, mutationId: draft.mutationId } }));
    expect((await anna.client.get(path)).body).toMatchObject({ revision: 2, value: null });
    expect((await anna.client.get('/crypto/self/drafts')).body).toEqual([
      { chatId, revision: 2, value: null },
    ]);
  });
});

describe('members', () => {
  it('stops messages until the devices of those who left are out, and lets these learn that they left', async () => {
    const vera = await newDevice();
    const chatId = await createGroupChat(boris, vera);
    const own = inChat(anna, chatId);
    await own.begin();
    await own.admit(boris);
    await own.admit(vera);
    await own.complete();
    // Prepared while Vera is still a member. It is used twice below: as Anna's stale message and,
    // with another kind, as Vera's attempt to commit after leaving.
    const prepared = await own.message();
    await vera.client.post(`/chats/${chatId}/leave`);
    expect((await own.state()).rekeyRequired).toBe(true);
    expect((await own.post(prepared)).status).toBe(409);
    // While Vera's device is still in the group, even another membership change is refused; hers
    // has to be removed first.
    expect((await own.remove(boris)).status).toBe(409);

    const left = inChat(vera, chatId);
    expect((await vera.client.get(`${left.path}/rosters`)).status).toBe(403);
    // Somebody who has left gets an empty list here, while rosters and state answer with 403. A
    // stranger is treated differently again and gets a 404 further down.
    expect((await vera.client.get(`${left.path}/events`)).body).toEqual([]);
    const late = { ...prepared, kind: 'commit' };
    expect((await left.post(late)).status).toBe(409);
    expect((await vera.client.get(`${left.path}/state`)).status).toBe(403);

    expect((await own.remove(vera)).status).toBe(200);
    expect((await own.post(await own.message())).status).toBe(200);
    const { body: rosters } = await anna.client.get(`${own.path}/rosters`);
    // Vera's roster stays in the list after she is out, marked as unable to read, and it still has
    // to pass verification.
    const former = rosters.find(({ userId }: { userId: string }) => userId === vera.client.id);
    expect(former.canRead).toBe(false);
    await verifyRoster(former);
    const stranger = await newDevice();
    expect((await stranger.client.get(`${own.path}/rosters`)).status).toBe(404);
  });

  it('have another mark to look after for each one who leaves, and the first one again when all are out', async () => {
    const vera = await newDevice();
    const chatId = await createGroupChat(boris, vera);
    const own = inChat(anna, chatId);
    await own.begin();
    // Anna is new in this test and has a single chat, so the first entry is the right one.
    const mark = async () => (await anna.get('/crypto/recovery/chats')).body[0].upkeepMark;
    const marks: string[] = [];
    // One after the other, because each admission is a commit that takes the next place.
    for (const device of [boris, vera]) await own.admit(device);
    const before = await mark();
    for (const device of [boris, vera]) {
      await device.client.post(`/chats/${chatId}/leave`);
      // The mark is read between leaving and removal, while there is something to do. Together
      // with the one from before that makes three different values; if both departures gave the
      // same mark, the set would hold only two.
      marks.push(await mark());
      await own.remove(device);
    }
    expect(new Set([before, ...marks]).size).toBe(3);
    expect(await mark()).toBe(before);
  });

  it('brings a device back with a new welcome, whatever is repeated on the way', async () => {
    const { own } = await protectDirectChat(anna, boris);
    const listed = async () => (await boris.get('/crypto/welcomes')).body;
    const [welcome] = await listed();
    expect(welcome).toMatchObject({ sequence: 1, epoch: 1 });
    const path = `/crypto/welcomes/${welcome.id}`;
    await boris.post(`${path}/refresh`);
    expect((await listed())[0].refreshRequestedAt).toBeTypeOf('string');
    const requests = (await anna.get(`${own.path}/welcome-refreshes`)).body;
    // The request is shown to Anna, who can answer it, and not to the device that made it.
    expect(requests).toEqual([{ id: welcome.id, recipientDeviceId: boris.id }]);
    expect((await boris.get(`${own.path}/welcome-refreshes`)).body).toEqual([]);

    // The refresh is a commit of its own, so sequence and epoch go from 1 to 2 and the welcome is
    // replaced.
    const refreshed = await own.admit(boris, 'refresh', { refreshWelcomeId: welcome.id });
    expect(refreshed.body).toMatchObject({ sequence: 2, epoch: 2 });
    expect((await boris.post(`${path}/refresh`)).status).toBe(404);
    // The old welcome can no longer be refreshed, but a late confirmation of it is accepted and
    // leaves the new one in the list.
    expect((await boris.post(`${path}/ack`)).status).toBe(200);
    const [next] = await listed();
    expect(next).toMatchObject({ sequence: 2 });
    // The device counts as admitted from the refresh on, so its admission sequence moves from 1 to
    // 2.
    expect((await own.state()).admissionSequences[boris.id]).toBe(2);
    expect((await boris.post(`/crypto/welcomes/${next.id}/ack`)).status).toBe(200);
    // Boris has confirmed the welcome, yet Anna may send it again, or even the older one, when she
    // missed an answer. Both calls succeed, and neither brings a welcome back into his list.
    const again = { recipientDeviceId: boris.id, sequence: 2, epoch: 2, bytes: opaque() };
    expect((await anna.post(`${own.path}/welcomes`, again)).status).toBe(200);
    expect((await anna.post(`${own.path}/welcomes`, { ...again, sequence: 1, epoch: 1 })).status).toBe(200);
    expect(await listed()).toEqual([]);

    // Asking twice leaves one open request, so the others don't let the device in twice.
    await boris.post(`${own.path}/rejoin`);
    await boris.post(`${own.path}/rejoin`);
    expect((await anna.get(`${own.path}/welcome-refreshes`)).body).toHaveLength(1);
  });

  it('gives a key package to one claimer and group, the same one until it is used', async () => {
    const late = await newDevice(1);
    const chatId = await createGroupChat(boris, late);
    const [own, other] = [inChat(anna, chatId), inChat(boris, chatId)];
    await own.begin();
    await own.admit(boris);
    // The target has a single package, so whoever claims it leaves nothing for the others.
    const consume = (group: GroupDevice) =>
      group.device.post(`${group.path}/key-packages/consume`, { targetDeviceId: late.id });
    const { body: claimed } = await consume(own);
    expect((await consume(own)).body).toEqual(claimed);
    expect((await consume(other)).status).toBe(404);
    const elsewhere = inChat(anna, await createGroupChat(late));
    await elsewhere.begin();
    // Even for Anna herself the claim holds for one group only: the device counts as joinable
    // where the package was claimed and not in her other chat.
    for (const [group, isJoinable] of [
      [own, true],
      [elsewhere, false],
    ] as const)
      expect((await group.state()).joinableDeviceIds.includes(late.id)).toBe(isJoinable);
    // Knowing the id of the package isn't enough: Boris can build the commit, but the service
    // refuses it because the claim is Anna's.
    const stolen = await other.commit('add', { targetDeviceId: late.id, keyPackageId: claimed.id });
    expect((await other.post(stolen)).status).toBe(409);
    expect((await own.admit(late)).status).toBe(200);
    expect((await consume(own)).status).toBe(404);
  });

  it('refuses a commit that was prepared for other rosters', async () => {
    const { own } = await protectDirectChat(anna, boris);
    // The commit is built on the rosters of this moment. Boris's second device changes them before
    // it is sent, so it is refused, and one built afterwards passes.
    const update = await own.commit('update');
    await boris.admitSibling();
    expect((await own.post(update)).status).toBe(409);
    expect((await own.post(await own.commit('update'))).status).toBe(200);
  });
});

it('names rosters and states by all that they say, and sends none again that is unchanged', async () => {
  const vera = await newDevice(0);
  const chatId = await createGroupChat(boris, vera);
  const own = inChat(anna, chatId);
  await own.begin();
  const capabilities = { 'X-Nadri-Crypto-Capabilities': 'ready-devices-v1,deferred-history-v1' };
  // Empty names and texts make the first look find a change in both answers, so it only serves to
  // fill in the starting point.
  const known = { rosters: { tag: '', text: '' }, state: { tag: '', text: '' } };
  /** Whether the answers differ from those of the last look, and whether the service sends any of them again. */
  const look = async () => {
    const found = { isChanged: false, isSent: false };
    for (const what of ['rosters', 'state'] as const) {
      const path = `${own.path}/${what}`;
      const { tag, text } = known[what];
      // Each look asks twice: once with the name from the last look, to see whether the service
      // sends the answer again, and once without it, to get the full body and compare it.
      const named = await anna.client.get(path, { ...capabilities, 'X-Nadri-Known': tag });
      const { body, headers } = await anna.client.get(path, capabilities);
      // The sequence grows with each event, so it isn't part of what the name covers. It is taken
      // out before comparing and must arrive in a header, also when the service answers 304
      // without a body.
      if (what === 'state') {
        expect(named.headers.get('X-Nadri-Sequence')).toBe(String(body.sequence));
        delete body.sequence;
      }
      known[what] = { tag: headers.get('ETag')!, text: JSON.stringify(body) };
      const isChanged = known[what].text !== text;
      // A changed answer behind an old name would leave clients with outdated keys, so this is
      // checked at once. Needless sending is only recorded, for the callers to judge.
      if (isChanged) expect(named.status).toBe(200);
      found.isChanged ||= isChanged;
      found.isSent ||= named.status !== 304;
    }
    return found;
  };
  await look();
  await own.setPolicy('deferred_history_v1');
  expect(await look()).toMatchObject({ isChanged: true });

  // The order matters, since each step builds on the ones before: Boris has to be in before he can
  // rejoin or leave, and Vera's first keys have to run out before new ones make a difference.
  const steps: [string, () => unknown][] = [
    ['a new member', () => own.admit(boris)],
    ['a member who asks to be let in again', () => boris.post(`${own.path}/rejoin`)],
    ['keys of somebody outside', () => vera.publishKeyPackage(60)],
    [
      'their end',
      () => {
        // No request changes anything here; the keys just published run out by the clock alone,
        // and the names must differ all the same.
        clockOffset = 120_000;
      },
    ],
    ['another history key', () => boris.publishHistoryKey()],
    ['a new device', () => boris.admitSibling()],
    ['renewed keys', async () => own.post(await own.commit('update'))],
    ['somebody who leaves', () => boris.client.post(`/chats/${chatId}/leave`)],
    ['their device', () => own.remove(boris)],
    ['new keys of somebody outside', () => vera.publishKeyPackage()],
    ['their admission', () => own.admit(vera)],
  ];
  for (const [name, step] of steps) {
    await step();
    // The first look after a step must find and receive the change, and the second must find
    // nothing and receive nothing. That catches names that miss a change as well as names that
    // differ without one.
    expect(await look(), name).toEqual({ isChanged: true, isSent: true });
    expect(await look(), name).toEqual({ isChanged: false, isSent: false });
  }
  // A message moves only the sequence, so both names stay valid.
  expect((await own.post(await own.message())).status).toBe(200);
  expect(await look()).toEqual({ isChanged: false, isSent: false });
  // Boris has left the chat. Even with the current name he gets a 403 and no 304, which would
  // confirm to him that nothing has changed.
  const named = { 'X-Nadri-Known': known.rosters.tag };
  expect((await boris.client.get(`${own.path}/rosters`, named)).status).toBe(403);
});

describe('encrypted files', () => {
  const upload = (device: CryptoDevice, path: string, bytes: Buffer) => {
    const form = new FormData();
    form.append('ciphertext', new Blob([new Uint8Array(bytes)]), 'ciphertext');
    return device.put(path, form);
  };

  it('are reserved, uploaded once and bound to one message', async () => {
    const { own, other } = await protectDirectChat(anna, boris);
    const path = `${own.path}/attachments`;
    const bytes = randomBytes(5000);
    // The reservation fixes size and digest in advance, and the upload is measured against them.
    const reservation = {
      objectId: randomUUID(),
      ciphertextSize: bytes.length,
      ciphertextDigest: sha256(bytes),
      formatVersion: 1,
      clientEventId: randomUUID(),
    };
    const file = `${path}/${reservation.objectId}`;
    const attachmentObjectIds = [reservation.objectId];
    expect((await anna.post(path, reservation)).body).toEqual({ status: 'reserved' });
    // The file is reserved but not uploaded yet, and a message can't refer to something that
    // others couldn't fetch.
    expect((await own.post(await own.message({ attachmentObjectIds }))).status).toBe(409);
    // The length is right and only the content differs, so it is the digest that gives this away.
    expect((await upload(anna, file, randomBytes(5000))).status).toBe(400);
    expect((await upload(boris, file, bytes)).status).toBe(404);
    expect((await upload(anna, file, bytes)).status).toBe(200);
    expect((await upload(anna, file, bytes)).status).toBe(200);
    // The same reservation now answers that the file is stored, so a client that starts over can
    // skip the upload. A changed size under the same id is refused.
    expect((await anna.post(path, reservation)).body).toEqual({ status: 'stored' });
    expect((await anna.post(path, { ...reservation, ciphertextSize: 4999 })).status).toBe(409);
    // Boris can't attach Anna's file, and Anna herself can attach it to one message only; the
    // second try fails although it is a new event.
    expect((await other.post(await other.message({ attachmentObjectIds }))).status).toBe(409);
    expect((await own.post(await own.message({ attachmentObjectIds }))).status).toBe(200);
    expect((await own.post(await own.message({ attachmentObjectIds }))).status).toBe(409);

    // This cancels a different event but names the file that is already bound. The cancellation
    // succeeds, and the file must still be there for Boris afterwards.
    const cancel = { clientEventId: randomUUID(), objectIds: attachmentObjectIds };
    expect((await anna.post(`${own.path}/cancel`, cancel)).body.status).toBe('cancelled');
    const answer = await boris.client.get(file);
    expect(answer.headers.get('content-length')).toBe('5000');
    expect(Buffer.compare(answer.body, bytes)).toBe(0);
  });

  it('expire when no message takes them', async () => {
    const { own } = await protectDirectChat(anna, boris);
    const path = `${own.path}/attachments`;
    const bytes = randomBytes(100);
    const reservation = {
      objectId: randomUUID(),
      ciphertextSize: 100,
      ciphertextDigest: sha256(bytes),
      formatVersion: 1,
    };
    await anna.post(path, reservation);
    await upload(anna, `${path}/${reservation.objectId}`, bytes);
    // The service is now 25 hours ahead of the client. Anna logs in again, and her proofs have to
    // be made for the service's time.
    clockOffset = 25 * 60 * 60_000;
    await anna.client.login();
    const proof = anna.proof('POST', path, reservation, Date.now() + clockOffset);
    expect(await anna.client.post(path, reservation, proof)).toMatchObject({
      status: 410,
      body: { message: 'ATTACHMENT_EXPIRED' },
    });
    expect((await anna.client.get(`${path}/${reservation.objectId}`)).status).toBe(404);

    const cancel = { clientEventId: randomUUID(), objectIds: [reservation.objectId] };
    const post = (url: string, body: object) =>
      anna.client.post(url, body, anna.proof('POST', url, body, Date.now() + clockOffset));
    // The expired id stays blocked until it is cancelled. After that it can be reserved again like
    // a new one, which the last line shows.
    expect((await post(`${own.path}/cancel`, cancel)).body.status).toBe('cancelled');
    expect((await post(path, reservation)).body.status).toBe('reserved');
  });
});

describe('account resets', () => {
  it('take a member of a group back on another member’s word only', async () => {
    const chatId = await createGroupChat(boris);
    const own = inChat(anna, chatId);
    await own.begin();
    await own.admit(boris);
    await own.complete();
    const fresh = await resetAccount(boris);
    // The new device belongs to the same user as before, but the group still contains only the old
    // one.
    await fresh.settle(1);
    const path = `${own.path}/reset-admissions`;
    // Anna is in the group and may vouch for others. The new device is outside and can't vouch,
    // not even for itself.
    expect((await anna.client.get(path)).body).toEqual({ scoped: true, canSponsor: true, admissions: [] });
    expect((await fresh.client.get(path)).body).toMatchObject({ canSponsor: false });
    const { events } = await fresh.roster();
    // The statement names this group and the hash of the latest event in the new roster, so it
    // can't be used for another group or a later reset.
    const unsigned = {
      formatVersion: 1 as const,
      chatId,
      groupId: (await own.state()).groupId,
      targetUserId: boris.client.id,
      resetEventHash: events.at(-1)!.eventHash,
      sponsorUserId: anna.client.id,
      sponsorDeviceId: anna.id,
      sponsorPublicKey: anna.key.publicKey,
    };
    // The signed text is made from exactly the fields that are sent along. The same fields with a
    // different signature get a 400.
    const admission = { ...unsigned, signature: signText(anna.key, chatResetAdmissionText(unsigned)) };
    expect((await anna.post(path, { ...admission, signature: opaque(64) })).status).toBe(400);
    expect((await anna.post(path, admission)).status).toBe(200);
    expect((await anna.client.get(path)).body.admissions).toEqual([admission]);
    // Anna's word alone changes nothing in the group. The old device has to be taken out and the
    // new one admitted by ordinary commits.
    expect((await own.remove(boris)).status).toBe(200);
    expect((await own.admit(fresh)).status).toBe(200);
  });
});

/**
 * Keeps the client, and with it the user and the login, but gives it a device with a new id and
 * key. The challenge comes before the signature and the completion, and one operationId ties the
 * two requests together.
 */
async function resetAccount(device: CryptoDevice): Promise<CryptoDevice> {
  const fresh = new CryptoDevice(device.client);
  const operationId = randomUUID();
  const headers = { 'X-Nadri-Crypto-Capabilities': 'account-reset-v2' };
  const identity = { deviceId: fresh.id, publicKey: fresh.key.publicKey };
  const proof = { operationId, ...identity, password: 'correct horse battery' };
  await device.client.post('/crypto/account-reset/challenge', proof, headers);
  const { signature } = await fresh.sign('account_reset', fresh.id, fresh.key.publicKey);
  const answer = await device.client.post('/crypto/account-reset/complete', {
    operationId,
    confirmHistoryLoss: true,
    signature,
  });
  // Failing here shows the service's own answer; otherwise a later expectation would break for no
  // visible reason.
  if (answer.status !== 200) throw new Error(JSON.stringify(answer.body));
  return fresh;
}
