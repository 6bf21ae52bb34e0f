import { isGroupMaterialPending } from '@nadri/shared/e2ee/enrollment-error';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { CryptoTransport } from '../../renderer/e2ee/crypto-transport';
import type { Installation } from './installation';
import { begin, maintain, trustOf } from './trusted-devices';
import { World } from './world';

vi.setConfig({ testTimeout: 60_000, hookTimeout: 120_000 });

let world: World;
let anna: Installation;
let boris: Installation;
let chatId: string;

beforeAll(async () => {
  world = await World.start();
  [anna, boris] = await Promise.all([
    world.register('Анна'),
    begin(world, 'Борис').then(({ device }) => device),
  ]);
  chatId = await world.createGroup([anna, boris]);
  await anna.transport.send(chatId, 'один');
  await boris.read(chatId);
});
afterAll(() => world.close());

/** Puts `meanwhile` between the first such step and its caller. */
function interrupt(device: Installation, step: RegExp, meanwhile: () => Promise<unknown>): void {
  let isDone = false;
  const late = async <T>(name: string, work: () => Promise<T>): Promise<T> => {
    const result = await work();
    if (isDone || !step.test(name)) return result;
    isDone = true;
    await meanwhile();
    return result;
  };
  const { runtime, services } = device;
  const { invokeCrypto } = runtime;
  const { fetch } = services;
  runtime.invokeCrypto = (userId, op, input) => late(`core.${op}`, () => invokeCrypto(userId, op, input));
  services.fetch = (url, init) => late(`${init.method} ${url}`, () => fetch(url, init));
}

test('a message goes out although a newer list of devices was seen while it was prepared', async () => {
  interrupt(anna, /^GET .*rosters$/, async () => {
    await world.addDevice(boris);
    await anna.open(CryptoTransport).contactStates(chatId);
  });
  await anna.transport.send(chatId, 'два');
  expect(await boris.read(chatId)).toEqual(['один', 'два']);
});

test('a reaction and a draft that are written during a send keep nobody waiting', async () => {
  const [target] = await anna.transport.history(chatId);
  let others: Promise<unknown> | undefined;
  interrupt(anna, /^core\.pending_send$/, async () => {
    others = Promise.all([
      anna
        .open(CryptoTransport)
        .action(chatId, 'reaction', target!.messageId, { emoji: '👍', operation: 'toggle' }),
      anna.selfGroup.write(chatId, 0, crypto.randomUUID(), { text: 'черновик' } as never),
    ]);
    others.catch(() => {});
  });
  await Promise.all(['три', 'четыре', 'пять'].map((text) => anna.transport.send(chatId, text)));
  await others;
  const history = await boris.transport.history(chatId);
  expect(history.map(({ textSource }) => textSource).sort()).toEqual([
    'два',
    'один',
    'пять',
    'три',
    'четыре',
  ]);
  expect(history[0]!.reactionUsers).toEqual({ '👍': [anna.userId] });
});

test('a device that dies while it changes its key holds up others for a while, and itself for no backup', async () => {
  const laptop = await world.addDevice(boris);
  await trustOf(laptop).initialize();
  await maintain(boris);
  await maintain(laptop);
  await anna.transport.send(chatId, 'шесть');
  laptop.watch = (step) => (step === 'core.activate_credential_rotation' ? 'die after' : 'go on');
  await Promise.race([trustOf(laptop).rotateSigningCredential(), laptop.death]);
  laptop.restart();

  // It has no key for this device, whose certificate was signed with the old one.
  await maintain(boris);
  expect(await anna.transport.send(chatId, 'семь').catch(isGroupMaterialPending)).toBe(true);
  await trustOf(laptop).initialize();
  expect(await laptop.run('credential_rotation')).toEqual({ pending: null });
  await anna.transport.send(chatId, 'семь');
  expect((await laptop.read(chatId)).at(-1)).toBe('семь');
});
