/*
 * Tests the desktop crypto store from its request entry point down to the files on disk. Two tests
 * use the real core, built once before all of them; the others that reach a core use a small
 * script, which is enough to check order, refusals and storage. Each test gets an empty folder,
 * and some read or change the files there directly, behind the store's back, to show what was kept
 * or how damage is met. Requests go through a helper that binds a store to one account, so that
 * two accounts can share a store.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CryptoRecord } from '@nadri/shared/e2ee/crypto-record';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { buildCore } from '../../../packages/e2ee-crypto/build.mjs';
import { CoreProcesses } from './core-processes';
import { DesktopCryptoStore } from './desktop-crypto-store';
import { ProtectedRecordStore } from './protected-record-store';
import { uploadOf } from './testing/message-cycle';
import { TestCipher } from './testing/test-cipher';

const ECHO_CORE = join(import.meta.dirname, 'testing/echo-core.cjs');
const userId = '00000000-0000-4000-8000-000000000001';
const otherUserId = '00000000-0000-4000-8000-000000000002';
const chatId = '00000000-0000-4000-8000-000000000003';

let coreFolder: string;
let realCore: string;
let root: string;
const stores: DesktopCryptoStore[] = [];

beforeAll(async () => {
  coreFolder = await mkdtemp(join(tmpdir(), 'nadri-core-'));
  await buildCore(coreFolder);
  realCore = join(coreFolder, 'debug/nadri-mls-native');
});
afterAll(() => rm(coreFolder, { recursive: true, force: true }));

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'nadri-store-'));
});
afterEach(async () => {
  // Taking the stores out of the list while closing them keeps the next test from closing them
  // again.
  for (const store of stores.splice(0)) store.close();
  await rm(root, { recursive: true, force: true });
});

function openStore(core = ECHO_CORE, cipher = new TestCipher()): DesktopCryptoStore {
  // The e2ee folder doesn't exist when a test begins; creating it is left to the stores.
  const store = new DesktopCryptoStore(join(root, 'e2ee'), new CoreProcesses(core), cipher);
  stores.push(store);
  return store;
}

/** One account's requests; the results are as loose as the page gets them. */
const accountOf = (store: DesktopCryptoStore, account: string) => {
  // biome-ignore lint/suspicious/noExplicitAny: the results differ from operation to operation
  return (op: string, input: object = {}): Promise<any> => store.invoke(account, op, { ...input });
};

const message = (senderUserId: string, textSource: string) => ({
  contentVersion: 1,
  kind: 'message',
  clientEventId: crypto.randomUUID(),
  messageId: crypto.randomUUID(),
  chatId,
  senderUserId,
  textSource,
  contentFormat: 'plain',
});

test('two accounts form a group with the real core and read each other, also after a restart', async () => {
  const store = openStore(realCore);
  let [alice, boris] = [accountOf(store, userId), accountOf(store, otherUserId)];
  const [aliceDevice, borisDevice] = await Promise.all([alice('identity'), boris('identity')]);
  // Maps each device to the key it may have in the group. Both forms are accepted, a single key
  // and a list of keys.
  const allowedMembers = {
    [aliceDevice.id]: aliceDevice.publicKey,
    [borisDevice.id]: [borisDevice.publicKey],
  };

  const keyPackage = (await boris('prepare_key_package', { ttlSeconds: 3600, retainedRefs: [] })).pending;
  // Boris confirms the package before Alice uses it; its bytes go into her addition below.
  await boris('ack_key_package', { id: keyPackage.id });
  await alice('create_group', { chatId, identity: aliceDevice.id });
  const addition = {
    chatId,
    clientEventId: crypto.randomUUID(),
    membershipAction: 'add',
    targetDeviceId: borisDevice.id,
    keyPackage: keyPackage.bytes,
    expectedSequence: 0,
    expectedEpoch: 0,
  };
  const onlyAlice = { [aliceDevice.id]: aliceDevice.publicKey };
  // The commit would add Boris's device, which this list doesn't name, so it is refused and the
  // group stays as it was. The same addition then succeeds with both devices listed.
  await expect(alice('prepare_commit', { ...addition, allowedMembers: onlyAlice })).rejects.toThrow(
    'SECURITY_UNTRUSTED_MLS_LEAF',
  );
  const { pending: commit } = await alice('prepare_commit', { ...addition, allowedMembers });
  // A prepared commit is only pending: until it is acknowledged, Alice is still the one committed
  // member.
  expect((await alice('get_committed_members', { chatId })).members).toHaveLength(1);
  // The acknowledgement makes the commit count. It takes sequence 1 and leads to epoch 1, the
  // values that the joining and the messages below build on.
  await alice('ack_commit', { chatId, clientEventId: commit.clientEventId, sequence: 1 });
  const joining = { chatId, welcome: commit.welcome, sequence: 1, expectedEpoch: 1 };
  // Without a list of allowed members, joining is refused too; a missing list doesn't mean that
  // everybody is allowed.
  await expect(boris('join', joining)).rejects.toThrow('SECURITY_UNTRUSTED_MLS_LEAF');
  await boris('join', { ...joining, allowedMembers });

  // Prepares and acknowledges one message and returns what its receiver needs. The expected
  // sequence is that of the event before it: the message with sequence 2 expects 1, the answer
  // with 3 expects 2. The epoch stays 1, as no further commit follows.
  const post = async (sender: typeof alice, payload: ReturnType<typeof message>, sequence: number) => {
    const { clientEventId, messageId } = payload;
    const { pending } = await sender('prepare_send', {
      ...{ chatId, clientEventId, messageId, payload },
      ...{ expectedSequence: sequence - 1, expectedEpoch: 1 },
    });
    await sender('ack_send', { chatId, clientEventId, sequence, createdAt: '2026-01-01T00:00:00.000Z' });
    return { chatId, bytes: pending.bytes, sequence, expectedEpoch: 1, expectedClientEventId: clientEventId };
  };
  const first = await post(alice, message(userId, 'Привет, Борис'), 2);
  const fromAlice = { expectedSenderDeviceId: aliceDevice.id, senderUserId: userId };
  await boris('receive', { ...first, ...fromAlice, createdAt: '2026-01-01T00:00:00.000Z' });

  store.close();
  // A new store on the same folder has only the files to go by, so the answer below proves that
  // both accounts' group states were saved.
  const reopened = openStore(realCore);
  [alice, boris] = [accountOf(reopened, userId), accountOf(reopened, otherUserId)];
  const answer = await post(boris, message(otherUserId, 'Привет, Алиса'), 3);
  const fromBoris = { expectedSenderDeviceId: borisDevice.id, senderUserId: otherUserId };
  await alice('receive', { ...answer, ...fromBoris, createdAt: '2026-01-01T00:00:00.000Z' });

  const histories = [await alice('get_history', { chatId }), await boris('get_history', { chatId })];
  const [texts, same] = histories.map(({ messages }) =>
    messages.map(({ textSource }: { textSource: string }) => textSource),
  );
  // Each history holds the account's own message as well as the received one, in the order of
  // their sequences.
  expect(texts).toEqual(['Привет, Борис', 'Привет, Алиса']);
  expect(same).toEqual(texts);
  // The same message a second time is refused by the core, also after the restart in between.
  await expect(boris('receive', { ...first, ...fromAlice })).rejects.toThrow('Crypto core: message_rejected');
});

test('who is in hundreds of large channels still writes to a friend', async () => {
  const account = accountOf(openStore(realCore), userId);
  const { id: identity } = await account('identity');
  await account('create_group', { chatId, identity });
  // A second record store on the same folder changes the record directly, which spares the test
  // from creating 200 real groups.
  const records = new ProtectedRecordStore(join(root, 'e2ee'), new TestCipher());
  const record = (await records.read(userId))!;
  const device = JSON.parse(record.state);
  // As long as the keys of 250 members; nothing here reads them.
  const channel = { ...device.groups[chatId], mls: 'A'.repeat(100_000) };
  // 200 channels of 100,000 letters make 20,000,000 bytes, more than the 16,777,216 that
  // core-starter.ts accepts as a reply. Sending works only if the core doesn't have to return all
  // groups.
  const channels = Array.from({ length: 200 }, () => [crypto.randomUUID(), channel]);
  const groups = { ...device.groups, ...Object.fromEntries(channels) };
  await records.write(userId, { ...record, state: JSON.stringify({ ...device, groups }) });

  const payload = message(userId, 'Привет');
  await account('prepare_send', { ...payload, payload });
  await account('ack_send', { ...payload, sequence: 1 });
  // The used chat has moved on by one message, while the other 200 groups must come out exactly as
  // they were put in.
  const { [chatId]: used, ...others } = JSON.parse((await records.read(userId))!.state).groups;
  expect(used).toMatchObject({ seq: 1, count: 1 });
  expect(others).toEqual(Object.fromEntries(channels));
});

test('requests run in the order of their calls, whatever fails', async () => {
  const account = accountOf(openStore(), userId);
  // All five are called without waiting for one another. The history comes before the identity
  // exists and fails, the identity is then created, and the last request finds the text that the
  // fourth has saved. The failures of the first and third don't hold up those behind them.
  const results = await Promise.allSettled([
    account('get_history', { chatId }),
    account('identity'),
    account('ack_commit', { clientEventId: 'none' }),
    account('save_initial_send', { chatId, textSource: 'Первое', contentFormat: 'plain' }),
    account('get_initial_send', { chatId }),
  ]);
  expect(results).toMatchObject([
    { reason: { message: 'Crypto identity missing' } },
    { value: { publicKey: 'key' } },
    { reason: { message: 'Pending Commit mismatch' } },
    { value: { initial: { textSource: 'Первое' } } },
    { value: { initial: { textSource: 'Первое' } } },
  ]);
});

// The first account is one digit short, and the second ends in a letter that is no hexadecimal
// digit. The last operation is a name that every plain object inherits, so a careless lookup would
// find something under it.
test.each([
  [userId.slice(1), 'identity'],
  [userId.replace('1', 'g'), 'outbox_list'],
  [userId, 'archive_gc'],
  [userId, 'constructor'],
])('account %s with %s is no request', async (account, op) => {
  await expect(openStore().invoke(account, op)).rejects.toThrow('Invalid crypto request');
});

test('outbox and archive chunks need no identity', async () => {
  const account = accountOf(openStore(), userId);
  expect(await account('outbox_list')).toEqual({ items: [] });
  const bytes = Buffer.alloc(29, 1);
  const digest = Buffer.from(await crypto.subtle.digest('SHA-256', bytes)).toString('hex');
  // Size and digest must belong to these very bytes, since a chunk is checked against its
  // descriptor before it is stored.
  const input = { archiveId: chatId, chunk: { index: 0, ciphertextSize: 29, digest } };
  await account('archive_chunk_put', { ...input, ciphertext: bytes.toString('base64') });
  expect(await account('archive_chunk_get', input)).toEqual({ ciphertext: bytes.toString('base64') });
  // One file in all: neither the outbox request nor the chunk has brought an account record into
  // being.
  expect(await readdir(join(root, 'e2ee'))).toHaveLength(1);
});

test('the files of a message go once it was sent, and those that wait in another chat stay', async () => {
  const account = accountOf(openStore(), userId);
  await account('identity');
  // The id of the other user merely serves as the id of a second chat here.
  const [sent, waiting] = [uploadOf(1, chatId), uploadOf(2, otherUserId)];
  for (const pending of [sent, waiting]) await account('attachment_upload_set', { pending });
  // The message takes over the upload's message id and attachments, which ties the two together.
  const payload = { ...message(userId, ''), messageId: sent.messageId, attachments: sent.attachments };
  const { clientEventId } = payload;
  await account('prepare_send', { ...payload, payload });
  await account('ack_send', { chatId, clientEventId, sequence: 1 });
  await account('attachment_upload_clear', sent);
  expect((await account('attachment_upload_get', waiting)).pending).toEqual(waiting);
  const files = await readdir(join(root, 'e2ee'));
  // Two uploads were set and one was cleared, so one file remains, that of the waiting message.
  expect(files.filter((name) => name.startsWith('upload-'))).toHaveLength(1);
});

test('a damaged record never becomes a new identity', async () => {
  const account = accountOf(openStore(), userId);
  const identity = await account('identity');
  const path = join(root, 'e2ee', `crypto-${userId}.bin`);
  const whole = await readFile(path);
  // Without its first byte the record can't be read, though the file is still there. That must not
  // be taken for an account that has no record yet.
  await writeFile(path, whole.subarray(1));
  for (const op of ['identity', 'device_proof', 'get_history']) {
    await expect(account(op)).rejects.toThrow('Crypto state unavailable or damaged');
  }
  // The failed requests, even the one for an identity, have left the damaged file as it was. So
  // putting the whole file back also brings back the same identity.
  expect(await readFile(path)).toEqual(whole.subarray(1));
  await writeFile(path, whole);
  expect(await account('identity')).toEqual(identity);
});

test('without the secret store nothing is read or written', async () => {
  const cipher = new TestCipher();
  const account = accountOf(openStore(ECHO_CORE, cipher), userId);
  await account('identity');
  // The store holds this same cipher object, so the change reaches it at once. The record exists
  // by now, but it can't be opened.
  cipher.available = false;
  await expect(account('device_proof')).rejects.toThrow('Secure OS storage unavailable');
});

test('the draft journal lies over what the record still holds of it', async () => {
  const entry = (text: string) => ({ server: { chatId }, dirty: true, local: { text } });
  const record = { id: 'id', publicKey: 'key', state: '' } as CryptoRecord;
  const draftJournal = { [chatId]: entry('старый'), [userId]: entry('другой') };
  // Puts the drafts into the record itself, without going through the store's own draft requests.
  await new ProtectedRecordStore(join(root, 'e2ee'), new TestCipher()).write(userId, {
    ...record,
    draftJournal,
  });
  const account = accountOf(openStore(), userId);
  expect(await account('get_draft_journal')).toEqual({ journal: draftJournal });
  await account('set_draft_journal', { chatId, entry: entry('новый') });
  // The new entry hides the record's older one for the same chat, and the other chat's entry still
  // shows through from the record.
  expect(await account('get_draft_journal')).toEqual({
    journal: { [chatId]: entry('новый'), [userId]: entry('другой') },
  });
});
