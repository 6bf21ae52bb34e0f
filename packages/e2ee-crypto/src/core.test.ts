/*
 * Runs the core through devices that each hold their state as one text, which a successful change
 * replaces, so a test can save it, put it back and take another way from the same point. Most
 * scenarios start from a shared group and pass messages, commits and welcomes from one device to
 * another by hand, giving each event its sequence. A group of two starts in epoch 1 with event 2
 * next, a group of three in epoch 2 with event 3 next. The tests after the groups hold the reader
 * of the state, which works on parts of that text, against what the core makes of the whole.
 */
import { createHash, createPublicKey, verify } from 'node:crypto';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { sharedGroup, TestDevice } from '../test/devices';
import { readerOfState } from './device-state';
import { invokeCore } from './node';

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
/**
 * One id serves many tests, because groups live in the state of devices that each test creates
 * anew.
 */
const chatId = '5f0c8a52-2c5e-4b8e-9a57-1d7b6a1b3c11';

/**
 * Checks a signature with Node's own crypto, so that the core does not confirm itself. A JWK wants
 * the raw key in base64url, hence the change of encoding, and Ed25519 does its own hashing, so
 * verify gets null for the digest.
 */
function isSignedBy(publicKey: string, bytes: string, signature: string): boolean {
  const x = Buffer.from(publicKey, 'base64').toString('base64url');
  const key = createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x }, format: 'jwk' });
  return verify(null, Buffer.from(bytes, 'base64'), key, Buffer.from(signature, 'base64'));
}

/**
 * Only Date is replaced, so real timers and promises go on working. The new time counts from
 * Date.now(), which may already be a moved clock, so jumps add up: 179 days and then 2 more make
 * 181. Between jumps the clock stands still.
 */
function travel(milliseconds: number): void {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + milliseconds });
}

// Without this, a test after one that travels would start in the future, with a clock that does
// not move.
afterEach(() => void vi.useRealTimers());

describe('signing keys', () => {
  it('changes the key in two steps and forgets the old one in a third', async () => {
    const device = await TestDevice.create('laptop');
    const bytes = Buffer.from('nadri').toString('base64');
    const old = device.publicKey;
    expect(isSignedBy(old, bytes, (await device.run('sign', { bytes })).signature)).toBe(true);
    // No next key exists before it is prepared, and signing with it must fail rather than fall
    // back to the current one.
    await expect(device.run('sign_next', { bytes })).rejects.toThrow('signing_key_missing');

    const { publicKey } = await device.run('prepare_signing_key');
    // Preparing again returns the key that already waits, so a repeated request cannot replace a
    // key that has been announced elsewhere.
    expect((await device.run('prepare_signing_key')).publicKey).toBe(publicKey);
    expect(isSignedBy(publicKey, bytes, (await device.run('sign_next', { bytes })).signature)).toBe(true);
    expect(isSignedBy(old, bytes, (await device.run('sign', { bytes })).signature)).toBe(true);
    // The old key still signs at this point, and a key that signs cannot be retired. Activation
    // has to come first.
    await expect(device.run('retire_signing_key', { publicKey: old })).rejects.toThrow('in_use');

    // This package is made under the old key. Without it the empty list at the end of the test
    // would prove nothing about retirement.
    await device.keyPackage();
    await device.run('activate_signing_key', { publicKey });
    expect(isSignedBy(publicKey, bytes, (await device.run('sign', { bytes })).signature)).toBe(true);
    await device.run('retire_signing_key', { publicKey: old });
    // The state is searched as text, so the old public key may not linger in any field of it.
    expect(device.state).not.toContain(old);
    expect((await device.run('key_package_refs')).refs).toEqual([]);
  });

  it('signs several texts at once as each by itself', async () => {
    const device = await TestDevice.create('laptop');
    const texts = ['bmFkcmk=', 'YQ=='];
    // Ed25519 gives the same signature for the same key and bytes, so single and joint signing can
    // be compared for equality.
    const alone = await Promise.all(texts.map((bytes) => device.run('sign', { bytes })));
    const { signatures } = await device.run('sign', { bytes: texts });
    expect(signatures).toEqual(alone.map(({ signature }) => signature));
    // A list is checked item by item: a number among the texts fails the request.
    await expect(device.run('sign', { bytes: [1] })).rejects.toThrow();
  });

  it('brings a changed key into a group with the next update, also after the old one is retired', async () => {
    const [first, second, third] = (await sharedGroup(chatId, ['a', 'b', 'c'])) as [
      TestDevice,
      TestDevice,
      TestDevice,
    ];
    // All three steps of the key change are done before the group hears of it, so the other
    // members still know only the old key.
    const { publicKey } = await first.run('prepare_signing_key');
    await first.run('activate_signing_key', { publicKey });
    await first.run('retire_signing_key', { publicKey: first.publicKey });

    // The message must open although the sender has retired its key: the group takes the new one
    // only with the update below.
    const { bytes } = await first.run('send', { chatId, payload: { n: 1 } });
    expect((await second.run('receive', { chatId, bytes, sequence: 3 })).senderDeviceId).toBe('a');
    await third.run('receive', { chatId, bytes, sequence: 3 });

    // The sender's expectedEpoch is the epoch it is in, here 2, while those who apply the commit
    // name the epoch it leads to, 3.
    const { commit } = await first.run('self_update', { chatId, targetDeviceId: 'a', expectedEpoch: 2 });
    for (const member of [second, third]) {
      await member.run('apply_commit', { chatId, commit, sequence: 4, expectedEpoch: 3 });
      const { members } = await member.run('members', { chatId });
      expect(members[0]).toEqual({ deviceId: 'a', publicKey });
    }
    const later = await first.run('send', { chatId, payload: { n: 2 } });
    expect((await third.run('receive', { chatId, bytes: later.bytes, sequence: 5 })).payload).toEqual({
      n: 2,
    });
    const reply = await third.run('send', { chatId, payload: { n: 3 } });
    // A sender does not receive its own events. The checkpoint moves it past them, up to 5, before
    // it takes event 6 from another device.
    await first.run('checkpoint', { chatId, sequence: 5 });
    expect((await first.run('receive', { chatId, bytes: reply.bytes, sequence: 6 })).payload).toEqual({
      n: 3,
    });
  });
});

describe('key packages', () => {
  it('names a package by the digest of its bytes and keeps it while a welcome may come', async () => {
    const device = await TestDevice.create('phone');
    const text = await device.keyPackage(60);
    // The digest covers the decoded bytes, not the base64 text, and is written in hex.
    const ref = createHash('sha256').update(Buffer.from(text, 'base64')).digest('hex');
    expect((await device.run('key_package_refs')).refs).toEqual([ref]);

    // By now the package is long past its 60 seconds and also past the time in which a welcome for
    // it is accepted. Old packages are dropped when a new one is made, and retainedRefs is what
    // holds this one back.
    travel(181 * DAY);
    const fields = { identity: 'phone', ttlSeconds: 60 };
    await device.run('key_package', { ...fields, retainedRefs: [ref] });
    expect((await device.run('key_package_refs')).refs).toContain(ref);
    await device.run('key_package', { ...fields, retainedRefs: [] });
    expect((await device.run('key_package_refs')).refs).not.toContain(ref);
  });

  it('joins with a package once, and says when the package is unknown or expired', async () => {
    const creator = await TestDevice.create('a');
    await creator.run('create_group', { chatId, identity: 'a' });
    // The target is normally the device that made the package. A second argument lets a test name
    // another one, which must be refused.
    const invite = async (device: TestDevice, targetDeviceId = device.id) =>
      (await creator.run('add_member', { chatId, keyPackage: await device.keyPackage(60), targetDeviceId }))
        .welcome;

    const joined = await TestDevice.create('b');
    const welcome = await invite(joined);
    await joined.run('join', { chatId, welcome, sequence: 1, expectedEpoch: 1 });
    // Joining uses up the package's private part, so the same welcome finds nothing the second
    // time. The anchored pattern demands the bare code, with no further text around it.
    await expect(joined.run('join', { chatId, welcome, sequence: 1 })).rejects.toThrow(
      /^welcome_key_package_missing$/,
    );

    const late = await TestDevice.create('c');
    const missed = await invite(late);
    // This welcome leads to epoch 2, as c is the second member added, so 7 cannot match. The
    // failed attempt must not use up the package, for the same welcome is needed again below.
    await expect(
      late.run('join', { chatId, welcome: missed, sequence: 2, expectedEpoch: 7 }),
    ).rejects.toThrow(/^join_failed$/);
    // The 60 seconds limit how long the package can be used to add the device, not how long the
    // welcome can be taken: joining still works after 179 days.
    travel(179 * DAY);
    const { state } = late;
    await late.run('join', { chatId, welcome: missed, sequence: 2 });
    // Putting the state back returns the used package, so that the next attempt fails because of
    // its age (179 + 2 = 181 days) and not because the package is gone.
    late.state = state;
    travel(2 * DAY);
    await expect(late.run('join', { chatId, welcome: missed, sequence: 2 })).rejects.toThrow(
      /^welcome_lifetime_expired$/,
    );
    const other = await TestDevice.create('d');
    await expect(invite(other, 'e')).rejects.toThrow('key_package_device');
    const keyPackage = await other.keyPackage(60);
    // One second more than the package's lifetime of 60 seconds, so adding the device is refused.
    travel(61_000);
    await expect(creator.run('add_member', { chatId, keyPackage, targetDeviceId: 'd' })).rejects.toThrow();
  });
});

describe('a group', () => {
  it('counts events and epochs, and takes nothing twice or out of order', async () => {
    const [first, second] = (await sharedGroup(chatId, ['a', 'b'])) as [TestDevice, TestDevice];
    const sent = await first.run('send', { chatId, payload: { text: 'да' }, expectedEpoch: 1 });
    const event = { chatId, bytes: sent.bytes, sequence: 2, expectedEpoch: 1 };
    const before = second.state;
    // Each entry spoils one field of a good event: the epoch, a sequence that is already taken,
    // the bytes, the chat. All four give the same code, which does not tell the causes apart.
    for (const wrong of [{ expectedEpoch: 2 }, { sequence: 1 }, { bytes: 'AAAA' }, { chatId: 'unknown' }]) {
      await expect(second.run('receive', { ...event, ...wrong })).rejects.toThrow(/^message_rejected$/);
    }
    // A refusal leaves the state as it was to the letter, which is why the good event can still
    // follow.
    expect(second.state).toBe(before);
    await second.run('receive', event);
    // The new sequence is in order here, so it is the message itself that cannot be opened a
    // second time.
    await expect(second.run('receive', { ...event, sequence: 3 })).rejects.toThrow('message_rejected');

    await expect(first.run('checkpoint', { chatId, sequence: 2, expectedEpoch: 2 })).rejects.toThrow();
    // Sending has not moved the sender's own place: it still stands before event 2 and can go
    // there once. The second attempt is no longer ahead.
    await first.run('checkpoint', { chatId, sequence: 2 });
    await expect(first.run('checkpoint', { chatId, sequence: 2 })).rejects.toThrow('sequence_not_ahead');
    expect(await first.run('get_checkpoint', { chatId })).toMatchObject({
      sequence: 2,
      epoch: 1,
      applicationCount: 1,
    });
    await expect(first.run('send', { chatId, payload: {}, expectedEpoch: 0 })).rejects.toThrow(
      'epoch_mismatch',
    );
    await expect(first.run('remove_member', { chatId, targetDeviceId: 'a' })).rejects.toThrow('own_device');
    await expect(first.run('create_group', { chatId, identity: 'a' })).rejects.toThrow('group_exists');
  });

  it('opens several messages as it does one after another, also past one that nobody can open', async () => {
    const [first, second] = (await sharedGroup(chatId, ['a', 'b'])) as [TestDevice, TestDevice];
    const events: object[] = [];
    for (const text of ['раз', 'два', 'три']) {
      const { bytes } = await first.run('send', { chatId, payload: { text } });
      // With skipInvalid an event that cannot be opened gives a null payload and is passed over,
      // where it would otherwise fail. The sequences run 2, 3, 4.
      const event = { chatId, bytes, sequence: events.length + 2, expectedEpoch: 1, skipInvalid: true };
      // The sender did encrypt the second text, so the third message comes after a gap in its keys
      // and must open all the same.
      events.push(text === 'два' ? { ...event, bytes: 'AAAA' } : event);
    }
    const before = second.state;
    const { opened } = await second.run('receive_some', { events });
    expect(opened).toEqual([
      { payload: { text: 'раз' }, senderDeviceId: 'a' },
      { payload: null },
      { payload: { text: 'три' }, senderDeviceId: 'a' },
    ]);
    const together = second.state;
    // From the same starting point the events are taken singly. The states are compared as text,
    // so the joint way may not leave anything behind or out.
    second.state = before;
    for (const event of events) await second.run('receive', { ...event });
    expect(second.state).toBe(together);
  });

  it('keeps no keys for messages that were given up', async () => {
    const [first, second] = (await sharedGroup(chatId, ['a', 'b'])) as [TestDevice, TestDevice];
    const { bytes: givenUp } = await first.run('send', { chatId, payload: { n: 1 } });
    const { bytes } = await first.run('send', { chatId, payload: { n: 2 } });
    // Opening the second message first gives up the one before it. Its key is not kept for a late
    // arrival, so the message is refused even under a sequence that is in order.
    await second.run('receive', { chatId, bytes, sequence: 2 });
    await expect(second.run('receive', { chatId, bytes: givenUp, sequence: 3 })).rejects.toThrow(
      'message_rejected',
    );
  });

  it('inspects a commit without taking it', async () => {
    const [first, second] = (await sharedGroup(chatId, ['a', 'b'])) as [TestDevice, TestDevice];
    const { commit } = await first.run('self_update', { chatId });
    const before = second.state;
    const request = { chatId, commit, sequence: 2, expectedEpoch: 2 };
    expect((await second.run('inspect_commit', request)).senderDeviceId).toBe('a');
    expect(second.state).toBe(before);
    // The same request still works after the inspection, so looking at a commit uses up nothing
    // that applying it needs.
    await second.run('apply_commit', request);
  });

  it('responds about a chat without a group', async () => {
    const device = await TestDevice.create('a');
    expect(await device.run('members', { chatId })).toEqual({ members: [] });
    expect(await device.run('group_status', { chatId })).toEqual({ epoch: 0, leafRefresh: [] });
    // A plain lookup of this id in an object would find the prototype instead of nothing, so it
    // has to be treated as any unknown chat.
    const checkpoint = await device.run('get_checkpoint', { chatId: '__proto__' });
    expect(checkpoint).toEqual({ sequence: 0, epoch: 0, applicationCount: 0, rotationRequired: false });
  });

  it('starts at a given event only while its creator is alone and has written nothing', async () => {
    const device = await TestDevice.create('a');
    await device.run('create_group', { chatId, identity: 'a' });
    await device.run('checkpoint', { chatId, sequence: 40, recoveryBootstrap: true });
    // Going back from 40 to 7 is possible only with recoveryBootstrap; an ordinary checkpoint must
    // be ahead of the last one.
    await device.run('checkpoint', { chatId, sequence: 7, recoveryBootstrap: true });
    expect((await device.run('get_checkpoint', { chatId })).sequence).toBe(7);
    await device.run('send', { chatId, payload: {} });
    await expect(
      device.run('checkpoint', { chatId, sequence: 6, recoveryBootstrap: true }),
    ).rejects.toThrow();
    const [shared] = (await sharedGroup(chatId, ['a', 'b'])) as [TestDevice];
    // Sequence 9 is ahead of the group's place, so the refusal comes from the second member and
    // not from the order.
    await expect(
      shared.run('checkpoint', { chatId, sequence: 9, recoveryBootstrap: true }),
    ).rejects.toThrow();
  });

  it('asks for new keys after 256 own messages, until the next update', async () => {
    const device = await TestDevice.create('a');
    await device.run('create_group', { chatId, identity: 'a' });
    // The limit is tested from both sides: 255 messages do not ask for new keys, the next one
    // does. The update then starts the count again.
    for (let sent = 0; sent < 255; sent++) await device.run('send', { chatId, payload: {} });
    expect((await device.run('get_checkpoint', { chatId })).rotationRequired).toBe(false);
    await device.run('send', { chatId, payload: {} });
    expect((await device.run('get_checkpoint', { chatId })).rotationRequired).toBe(true);
    await device.run('self_update', { chatId });
    expect((await device.run('get_checkpoint', { chatId })).rotationRequired).toBe(false);
  });

  it('lists the own leaf early and those of others when they have expired', async () => {
    const [creator, second, third] = (await sharedGroup(chatId, ['a', 'b', 'c'])) as [
      TestDevice,
      TestDevice,
      TestDevice,
    ];
    const refresh = async (device: TestDevice) => (await device.run('group_status', { chatId })).leafRefresh;
    expect(await refresh(second)).toEqual([]);
    travel(HOUR + 15 * 60_000);
    // After an hour and a quarter b lists its own leaf while c lists nothing yet, so the moment is
    // not the same for every device. Neither mentions the leaves of others, which have not
    // expired.
    expect(await refresh(second)).toEqual([{ deviceId: 'b', expired: false }]);
    expect(await refresh(third)).toEqual([]);
    // Added to the first jump, this makes 8 days and 75 minutes.
    travel(8 * DAY);
    expect(await refresh(creator)).toEqual([
      { deviceId: 'a', expired: false },
      { deviceId: 'b', expired: true },
      { deviceId: 'c', expired: true },
    ]);
    const { commit } = await second.run('self_update', { chatId });
    // The update renews b's leaf and takes it off the list. The leaf of a is missing too, since
    // others are listed only once expired and a's is not.
    expect(await refresh(second)).toEqual([{ deviceId: 'c', expired: true }]);
    await creator.run('apply_commit', { chatId, commit, sequence: 3 });
    // Applying b's commit removes b from the creator's list as well, which leaves a and c.
    expect(await refresh(creator)).toHaveLength(2);
  });

  it('lets a device catch up after months', async () => {
    const [creator, second] = (await sharedGroup(chatId, ['a', 'b'])) as [TestDevice, TestDevice];
    const added = await TestDevice.create('c');
    const keyPackage = await added.keyPackage(60);
    const { commit } = await creator.run('add_member', { chatId, keyPackage, targetDeviceId: 'c' });
    // The commit carries a package that was valid for 60 seconds. The receiver may apply it 300
    // days later, so the lifetime is not held against its clock at that time.
    travel(300 * DAY);
    await second.run('apply_commit', { chatId, commit, sequence: 2 });
  });

  it('turns a refreshed device away from its old place', async () => {
    const [creator, second] = (await sharedGroup(chatId, ['a', 'b'])) as [TestDevice, TestDevice];
    const request = { chatId, keyPackage: await second.keyPackage(), targetDeviceId: 'b' };
    const { commit, welcome } = await creator.run('refresh_member', request);
    // The commit puts a new leaf in the place of the one b holds, so b cannot follow it with its
    // old keys and has to come in through the welcome.
    await expect(second.run('apply_commit', { chatId, commit, sequence: 2 })).rejects.toThrow(
      /^commit_rejected$/,
    );
    await second.run('join', { chatId, welcome, sequence: 2, expectedEpoch: 2 });
  });

  it('is forgotten but for its place, and starts again with a new welcome', async () => {
    const [creator, second] = (await sharedGroup(chatId, ['a', 'b'])) as [TestDevice, TestDevice];
    // Sent before the group is forgotten and not yet received, this message could still be opened
    // if any keys were left.
    const { bytes } = await creator.run('send', { chatId, payload: {} });
    const place = await second.run('get_checkpoint', { chatId });
    await second.run('forget_group', { chatId, identity: 'b' });
    const forgotten = JSON.parse(second.state).groups[chatId];
    expect(await second.run('get_checkpoint', { chatId })).toEqual({ ...place, removed: true });
    expect((await second.run('members', { chatId })).members).toHaveLength(1);
    // Without the mark the state looks like that of a member again, so the refusal below must come
    // from the missing keys and not from the mark. The core is called directly, which leaves the
    // device's own state alone.
    delete forgotten.removed;
    const asBefore = JSON.stringify({ ...JSON.parse(second.state), groups: { [chatId]: forgotten } });
    const read = { op: 'receive', state: asBefore, chatId, bytes, sequence: 2, expectedEpoch: 1 };
    expect(await invokeCore(read)).toEqual({ error: 'message_rejected' });

    const keyPackage = await second.keyPackage();
    const { welcome } = await creator.run('refresh_member', { chatId, keyPackage, targetDeviceId: 'b' });
    await second.run('join', { chatId, welcome, sequence: 3, expectedEpoch: 2 });
    const again = await creator.run('send', { chatId, payload: { back: true } });
    const { payload } = await second.run('receive', { chatId, bytes: again.bytes, sequence: 4 });
    expect(payload).toEqual({ back: true });
  });

  it('ends for a removed device and starts again with a new welcome', async () => {
    const [creator, second] = (await sharedGroup(chatId, ['a', 'b'])) as [TestDevice, TestDevice];
    const { commit } = await creator.run('remove_member', { chatId, targetDeviceId: 'b' });
    await second.run('apply_commit', { chatId, commit, sequence: 2, expectedEpoch: 2 });
    // The removed device moves on to event 2 but stays in epoch 1, as it has no keys for epoch 2.
    expect(await second.run('get_checkpoint', { chatId })).toMatchObject({ sequence: 2, epoch: 1 });
    const { bytes } = await creator.run('send', { chatId, payload: { secret: true } });
    await expect(second.run('receive', { chatId, bytes, sequence: 3 })).rejects.toThrow('message_rejected');
    await expect(second.run('send', { chatId, payload: {} })).rejects.toThrow('not_a_member');

    const keyPackage = await second.keyPackage();
    const { welcome } = await creator.run('add_member', { chatId, keyPackage, targetDeviceId: 'b' });
    // Removal led to epoch 2 and the new addition to epoch 3. The sequence may skip event 3, which
    // this device could not read.
    await second.run('join', { chatId, welcome, sequence: 4, expectedEpoch: 3 });
    const again = await creator.run('send', { chatId, payload: { back: true } });
    expect((await second.run('receive', { chatId, bytes: again.bytes, sequence: 5 })).payload).toEqual({
      back: true,
    });
  });
});

it('reads without the core, or from a part of the state, what it reads from all of it', async () => {
  const [device, other] = (await sharedGroup(chatId, ['a', 'b'])) as [TestDevice, TestDevice];
  // A second group, a key package and a changed signing key give the state more than one entry of
  // each kind, so that a part which picks the wrong one shows.
  await device.run('create_group', { chatId: 'second', identity: 'a' });
  await device.keyPackage();
  const { publicKey } = await device.run('prepare_signing_key');
  await device.run('activate_signing_key', { publicKey });
  const { state } = device;
  const reader = readerOfState(state);
  const withoutCore = new Set<string>();
  const questions = [
    { op: 'sign', bytes: 'bmFkcmk=' },
    { op: 'key_package_refs' },
    ...['members', 'get_checkpoint', 'group_status'].flatMap((op) =>
      [chatId, 'second', 'missing', ''].map((id) => ({ op, chatId: id })),
    ),
  ];
  for (const question of questions) {
    const whole = await invokeCore({ ...question, state });
    // The reader answers by itself where it can. Where it gives nothing, its part of the state
    // must be enough for the core to say the same as with the whole.
    const answer = reader.answer(question);
    if (answer) {
      expect(answer).toEqual(whole);
      withoutCore.add(question.op);
      continue;
    }
    const part = reader.partFor(question);
    expect(await invokeCore({ ...question, state: part })).toEqual(whole);
    // Secret seeds go into the part only when something is to be signed; other questions must do
    // without them.
    expect(part.includes('"seed"')).toBe(question.op === 'sign');
    expect(part.length).toBeLessThan(state.length / 2);
  }
  // A set keeps the order of insertion, so this follows the order of the questions: the package
  // refs come before the checkpoints.
  expect([...withoutCore]).toEqual(['key_package_refs', 'get_checkpoint']);
  const before = reader.partFor({ op: 'members', chatId: 'second' });
  const { bytes } = await other.run('send', { chatId, payload: {} });
  await device.run('receive', { chatId, bytes, sequence: 2 });
  // A message in one group must leave the part for another group the same text, which lets that
  // text stand for an unchanged group.
  expect(readerOfState(device.state).partFor({ op: 'members', chatId: 'second' })).toBe(before);
});

it('changes one group by its part as it changes it in the whole state', async () => {
  const [device, other] = (await sharedGroup(chatId, ['a', 'b'])) as [TestDevice, TestDevice];
  for (const id of ['second', 'third']) await device.run('create_group', { chatId: id, identity: 'a' });
  // Kept from before the changes, as the other state that the exchanges below are given.
  const earlier = device.state;
  const { publicKey } = await device.run('prepare_signing_key');
  const { bytes } = await other.run('send', { chatId, payload: { textSource: 'Привет' } });
  const { commit } = await other.run('remove_member', { chatId, targetDeviceId: 'a' });

  // The order counts. The message was sent in epoch 1 and has to be read before the commit that
  // removes this device, and the new key must be active before the old one can be retired.
  const changes = [
    { op: 'checkpoint', chatId: 'second', sequence: 7, expectedEpoch: 0 },
    { op: 'checkpoint', chatId: 'third', sequence: 7, recoveryBootstrap: true },
    { op: 'receive', chatId, bytes, sequence: 2, expectedEpoch: 1 },
    { op: 'activate_signing_key', publicKey },
    { op: 'retire_signing_key', publicKey: device.publicKey },
    { op: 'apply_commit', chatId, commit, sequence: 3, expectedEpoch: 2 },
    { op: 'exchange_group', chatId, other: earlier },
    { op: 'exchange_group', chatId, other: earlier.replaceAll(chatId, 'fourth') },
    { op: 'exchange_group', chatId, other: earlier },
  ];
  let reader = readerOfState(device.state);
  for (const change of changes) {
    const whole = await device.run(change.op, change);
    // The state in this answer covers only the part, so it is taken out under another name and the
    // whole is rebuilt from it before the comparison.
    const { state: changedPart, ...answer } =
      reader.answer(change) ?? (await invokeCore({ ...change, state: reader.partFor(change) }));
    expect({ ...answer, state: reader.wholeWith(String(changedPart), change) }).toEqual(whole);
    // It goes on with what it has written, and only with that.
    expect(reader.readerAfter(earlier)).toBeUndefined();
    // The text given here equals the one that wholeWith has just written, so a reader comes back.
    // The next change therefore builds on all earlier ones instead of on a fresh reading.
    reader = reader.readerAfter(device.state)!;
  }
});

it('moves on to the next event without the core, which alone says why it must not', async () => {
  const [device] = (await sharedGroup(chatId, ['a', 'b'])) as [TestDevice];
  const reader = readerOfState(device.state);
  const next = { op: 'checkpoint', chatId, sequence: 2, expectedEpoch: 1 };
  // None of these may be answered with an error by the reader. It returns nothing, and the core is
  // left to decide and to name the reason.
  const wrong = [
    { sequence: 1 },
    { sequence: 2.5 },
    { sequence: '2' },
    { expectedEpoch: 2 },
    { chatId: 'other' },
  ];
  for (const fields of wrong) expect(reader.answer({ ...next, ...fields })).toBeUndefined();
  expect(reader.answer(next)).toEqual(await device.run(next.op, next));
});

it('goes through the members of a group again only when they or their keys have changed', async () => {
  const [device, other] = (await sharedGroup(chatId, ['a', 'b'])) as [TestDevice, TestDevice];
  // Every call makes a new reader, so an identical object means that the membership outlives the
  // reader and is found again for a different state text.
  const membership = () => readerOfState(device.state).membershipOf(chatId);
  const before = membership();
  const { bytes } = await other.run('send', { chatId, payload: {} });
  await device.run('receive', { chatId, bytes, sequence: 2 });
  await device.run('send', { chatId, payload: {} });
  expect(membership()).toBe(before);

  // The same epoch with other members, as when a change is taken back and somebody else's counts.
  const { state } = device;
  // The set tells objects apart by identity, so three entries mean that neither addition was given
  // an earlier membership.
  const all = new Set([before]);
  for (const id of ['c', 'd']) {
    // Both additions start from the same state and end in the same epoch, so the epoch alone
    // cannot decide whether a known membership still holds.
    device.state = state;
    const keyPackage = await (await TestDevice.create(id)).keyPackage();
    await device.run('add_member', { chatId, keyPackage, targetDeviceId: id });
    all.add(membership());
  }
  expect(all.size).toBe(3);
});

it('refuses what is no request, with a code and nothing else', async () => {
  const { state } = await TestDevice.create('a');
  // In order: an operation named like a method that every object inherits, no state, a state of
  // another form, no chat id, and bytes that are not base64. The last has no code of its own and
  // gets the general one.
  const refusals = await Promise.all(
    [
      { op: 'toString', state },
      { op: 'members', chatId },
      { op: 'members', chatId, state: '{"v":2}' },
      { op: 'members', state },
      { op: 'sign', state, bytes: '***' },
    ].map(invokeCore),
  );
  expect(refusals).toEqual([
    { error: 'operation_unknown' },
    { error: 'state_missing' },
    { error: 'state_invalid' },
    { error: 'chatId_invalid' },
    { error: 'operation_failed' },
  ]);
});
