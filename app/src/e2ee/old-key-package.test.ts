/*
 * Follows a key package that was prepared but never confirmed as published. Asked again at once,
 * the store gives the same pending package; after the clock has moved past the lifetime, the
 * package it gives must still get this device into a friend's group.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { invokeCore } from '@nadri/e2ee-crypto/node';
import { afterEach, expect, test, vi } from 'vitest';
import { TestDevice } from '../../../packages/e2ee-crypto/test/devices';
import { coreHere } from './core-here';
import { DesktopCryptoStore } from './desktop-crypto-store';
import { TestCipher } from './testing/test-cipher';

const userId = '00000000-0000-4000-8000-000000000001';
const chatId = '00000000-0000-4000-8000-000000000003';
const ttlSeconds = 30 * 24 * 60 * 60;

afterEach(() => vi.useRealTimers());

test('keys whose way to the service was cut off before a long absence are not published after it', async () => {
  // Only Date is faked, so file access and real timers keep working.
  vi.useFakeTimers({ toFake: ['Date'] });
  const root = await mkdtemp(join(tmpdir(), 'nadri-keys-'));
  const store = new DesktopCryptoStore(root, coreHere(invokeCore as never), new TestCipher());
  const { id } = await store.invoke(userId, 'identity');
  const prepare = async () =>
    (await store.invoke(userId, 'prepare_key_package', { ttlSeconds, retainedRefs: [] })).pending as {
      bytes: string;
    };
  const first = await prepare();
  expect(await prepare()).toEqual(first);

  // 31 days is one more than the lifetime of 2,592,000 seconds given to the first package.
  vi.setSystemTime(Date.now() + 31 * 24 * 60 * 60 * 1000);
  const { bytes: keyPackage } = await prepare();
  const friend = await TestDevice.create('friend');
  await friend.run('create_group', { chatId, identity: friend.id });
  await friend.run('add_member', { chatId, keyPackage, targetDeviceId: id });
  await rm(root, { recursive: true, force: true });
});
