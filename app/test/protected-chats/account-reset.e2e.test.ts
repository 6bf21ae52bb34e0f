import { PASSWORD } from '@nadri/local-service/testing/client';
import type { RecoverySnapshot } from '@nadri/shared/e2ee/recovery-crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Installation } from './installation';
import { surviveDeaths } from './many-deaths';
import { begin, signIn, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
let lost: Installation;
let boris: Installation;
let chatId: string;
let oldBackup: RecoverySnapshot;

beforeAll(async () => {
  world = await World.start();
  ({ device: lost } = await begin(world, 'Анна'));
  boris = await world.register('Борис');
  const begun = await lost.transport.beginDirect(boris.userId, 'привет', 'plain', {}, crypto.randomUUID());
  chatId = begun.chatId;
  expect(await boris.read(chatId)).toEqual(['привет']);
  oldBackup = await lost.transport.request('GET', '/crypto/recovery');
});
afterAll(() => world.close());

async function confirmPassword(device: Installation): Promise<void> {
  await expect(trustOf(device).completeAccountReset()).rejects.toThrow('Account confirmation required');
  await expect(trustOf(device).prepareAccountReset('wrong')).rejects.toThrow(' 403:');
  await trustOf(device).prepareAccountReset(PASSWORD);
  await expect(trustOf(device).restartAccountReset()).rejects.toThrow(
    'Recovery operation may still complete',
  );
}

test('a reset that was confirmed too late gives way to a new one', async () => {
  const device = await signIn(world, lost);
  await expect(trustOf(device).initialize()).rejects.toThrow('Trusted device approval required');
  await confirmPassword(device);
  device.watch = (step) => (step === 'core.account_reset_confirm' ? 'die after' : 'go on');
  await Promise.race([trustOf(device).completeAccountReset(), device.death]);
  device.restart();
  // Another device of the account changes the roster meanwhile.
  await lost.transport.request('GET', '/crypto/devices');
  await trustOf(lost).rotateSigningCredential();
  await expect(trustOf(device).initialize()).rejects.toThrow('Trusted device approval required');
  expect(await device.run('account_reset_status')).toEqual({ pending: null });
});

test('an account without devices and codes gets a new identity, and its contacts notice', async () => {
  const device = await signIn(world, lost);
  const unsent = {
    text: 'до сброса',
    sourceText: 'до сброса',
    contentFormat: 'plain',
    route: `chat:${chatId}`,
  };
  const ids = { id: crypto.randomUUID(), clientEventId: crypto.randomUUID() };
  await device.run('outbox_put', { item: { ...unsent, ...ids, createdAt: new Date().toISOString() } });
  await trustOf(device).prepareAccountReset(PASSWORD);
  const [before] = await boris.transport.contactStates(chatId);
  const steps = /^core\.account_reset_(confirm|ack)$|^POST \/crypto\/account-reset/;
  const reset = await surviveDeaths(device, steps, () => trustOf(device).completeAccountReset());
  expect(reset.deaths).toHaveLength(3);

  // The service still has the backup whose code the user has given up.
  const { fetch } = device.services;
  device.services.fetch = async (url, init) =>
    url.endsWith('/crypto/recovery') ? Response.json(oldBackup) : fetch(url, init);
  await expect(trustOf(device).initialize()).rejects.toThrow('SECURITY_RECOVERY_BIND');
  device.services.fetch = fetch;
  const start = await surviveDeaths(device, /^core\.account_reset_finish/, () =>
    trustOf(device).initialize(),
  );
  expect(start.result).toMatchObject({ created: true, code: expect.any(String) });
  const { items } = await device.run('outbox_list');
  expect(items).toMatchObject([{ ...unsent, state: 'error', failureCode: 'SEND_ACCOUNT_RESET' }]);

  const [after] = await boris.transport.contactStates(chatId);
  expect([before?.status, after?.status]).toEqual(['unverified', 'changed']);
  expect(after?.previousFingerprint).toBe(before?.currentFingerprint);
  await expect(boris.transport.send(chatId, 'это ты?')).rejects.toThrow('SECURITY_CONTACT_IDENTITY_CHANGED');
  await boris.transport.continueUnverified(chatId, device.userId, String(after?.payload));
  await boris.transport.send(chatId, 'это ты?');
  expect(await device.read(chatId)).toEqual(['это ты?']);
  await expect(lost.transport.send(chatId, 'нет, я')).rejects.toThrow(' 401:');
});

test('a device whose reset was overtaken by another one can be let in again', async () => {
  const late = await signIn(world, lost);
  await trustOf(late).prepareAccountReset(PASSWORD);
  late.watch = (step) => (step.endsWith('/account-reset/complete') ? 'die after' : 'go on');
  await Promise.race([trustOf(late).completeAccountReset(), late.death]);
  late.restart();

  const trusted = await signIn(world, lost);
  await trustOf(trusted).prepareAccountReset(PASSWORD);
  await trustOf(trusted).completeAccountReset();
  await trustOf(trusted).initialize();

  await late.client.login();
  await expect(trustOf(late).initialize()).rejects.toThrow('Trusted device approval required');
  const request = await trustOf(late).createTransfer();
  await trustOf(trusted).decide(request, true, await trustOf(late).fingerprint(request));
  expect(await trustOf(late).initialize()).toEqual({ created: false, transferPending: true });
});
