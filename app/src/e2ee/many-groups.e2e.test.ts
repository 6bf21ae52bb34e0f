/*
 * Checks that a device whose state holds a great many large groups can still send. One group is
 * filled member by member through the core, and its JSON is copied under every channel's id, which
 * spares building each group. That state replaces the one in the record of an existing device, so
 * the device must be created first. It then writes to a friend and to one channel, and each
 * channel's checkpoint is read.
 */
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { buildCore } from '../../../packages/e2ee-crypto/build.mjs';
import { invokeCore } from '../../../packages/e2ee-crypto/src/node';
import { TestDevice } from '../../../packages/e2ee-crypto/test/devices';
import { ProtectedRecordStore } from './protected-record-store';
import { StoreDevice } from './testing/store-device';
import { TestCipher } from './testing/test-cipher';

const userId = '00000000-0000-4000-8000-000000000001';
const MEMBERS = 200;
const CHANNELS = 220;

let root: string;

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'nadri-many-'));
});
afterEach(() => rm(root, { recursive: true, force: true }));

/** The state of a device that is in as many channels of large communities. */
async function stateInChannels(state: string, id: string, chatIds: readonly string[]): Promise<string> {
  // Each operation starts from the state the one before returned, so the calls must run one after
  // another.
  const run = async (op: string, fields: object) => {
    const reply = await invokeCore({ op, state, ...fields });
    expect(reply.error).toBeUndefined();
    state = reply.state!;
  };
  const chatId = chatIds[0]!;
  await run('create_group', { chatId, identity: id });
  // Starts at 1 because the creator is a member already: 199 additions make 200.
  for (let count = 1; count < MEMBERS; count++) {
    const member = await TestDevice.create(crypto.randomUUID());
    await run('add_member', { chatId, keyPackage: await member.keyPackage(), targetDeviceId: member.id });
  }
  const device = JSON.parse(state);
  for (const other of chatIds) device.groups[other] = device.groups[chatId];
  return JSON.stringify(device);
}

test('who is in hundreds of large channels still writes to a friend', async () => {
  await buildCore(join(root, 'core'));
  const device = await StoreDevice.create(root, join(root, 'core/debug/nadri-mls-native'), userId);
  const channels = Array.from({ length: CHANNELS }, () => crypto.randomUUID());
  const [folder] = (await readdir(root)).filter((name) => name !== 'core');
  const records = new ProtectedRecordStore(join(root, folder!), new TestCipher());
  const record = (await records.read(userId))!;
  const state = await stateInChannels(record.state, device.id, channels);
  // Guards the test itself: 16,777,216 characters over 220 channels are about 76,260 each, so much
  // smaller groups would no longer make a long state.
  expect(state.length).toBeGreaterThan(16 * 1024 * 1024);
  await records.write(userId, { ...record, state });

  const friend = crypto.randomUUID();
  await device.send(friend, 1, { textSource: 'Привет' });
  expect(await device.texts(friend)).toEqual(['Привет']);
  const chatId = channels[3]!;
  const payload = device.payload(chatId, { textSource: 'Всем привет' });
  const { clientEventId, messageId } = payload;
  await device.run('prepare_send', { chatId, clientEventId, messageId, payload });
  await device.run('ack_send', { chatId, clientEventId, sequence: 1 });
  const places = await Promise.all(channels.map((chatId) => device.run('get_checkpoint', { chatId })));
  // Only the channel at index 3 was written to; the others must still stand at 0, although all
  // groups began as copies of one.
  expect(places.map(({ sequence }) => sequence)).toEqual(channels.map((_, at) => (at === 3 ? 1 : 0)));
  device.close();
});
