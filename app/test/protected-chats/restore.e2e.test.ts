import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Installation } from './installation';
import { surviveDeaths } from './many-deaths';
import { begin, maintain, signIn, trustOf } from './trusted-devices';
import { World } from './world';

vi.setConfig({ testTimeout: 600_000, hookTimeout: 600_000 });

let world: World;
let lost: Installation;
let boris: Installation;
let code: string;
let chatId: string;

beforeAll(async () => {
  world = await World.start();
  ({ device: lost, code } = await begin(world, 'Анна'));
  boris = await world.register('Борис');
  const begun = await lost.transport.beginDirect(boris.userId, 'привет', 'plain', {}, crypto.randomUUID());
  chatId = begun.chatId;
  await lost.selfGroup.write(chatId, 0, crypto.randomUUID(), { text: 'черновик' } as never);
  await trustOf(lost).flush();
});
afterAll(() => world.close());

test('a recovery code brings the account back on a new device', async () => {
  const device = await signIn(world, lost);
  await expect(trustOf(device).restore()).rejects.toThrow('Recovery material required');
  const wrong = code.replace(/.$/, (digit) => (digit === '0' ? '1' : '0'));
  await expect(trustOf(device).restore(wrong)).rejects.toThrow('RECOVERY_CODE_INVALID');
  const steps = /^core\.(restore_(?!pending)|recovery_decrypt)|^POST \/crypto\/recovery|recovery-reset/;
  const { deaths } = await surviveDeaths(device, steps, () => trustOf(device).restore(code));
  expect(deaths).toHaveLength(7);
  expect(await device.read(chatId)).toEqual(['привет']);
  expect((await device.selfGroup.read(chatId)).value).toEqual({ text: 'черновик' });
  expect((await trustOf(device).devices()).devices.filter(({ status }) => status === 'active')).toHaveLength(
    1,
  );
  await expect(lost.transport.send(chatId, 'чужой')).rejects.toThrow();
  await boris.transport.send(chatId, 'с возвращением');
  await maintain(boris);
  await maintain(device);
  expect(await device.read(chatId)).toEqual(['привет', 'с возвращением']);
  lost = device;
});

test('an emergency code does the same, also on the device that is still trusted', async () => {
  const list = await trustOf(lost).generateEmergencyCodes(code, true);
  expect(list.codes).toHaveLength(10);
  const before = await lost.transport.identity();
  await trustOf(lost).restore(` ${list.codes![3]!.toLowerCase()} `);
  expect((await lost.transport.identity()).id).not.toBe(before.id);
  expect(await lost.read(chatId)).toEqual(['привет', 'с возвращением']);
  expect(await trustOf(lost).initialize()).toEqual({ created: false });
});
