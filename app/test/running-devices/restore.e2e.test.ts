/*
 * Checks that an account can come back after losing its devices: with recovery and emergency
 * codes, or with a full reset that contacts have to accept. One world holds three accounts. Boris
 * is the contact in both tests, while Anna and Vera belong to one test each, so the two can run
 * concurrently. Dropped answers and page deaths are injected into the steps, and retries must
 * still bring each operation to its end.
 */
import { PASSWORD } from '@nadri/local-service/testing/client';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { surviveDeaths } from '../protected-chats/many-deaths';
import { retryUntilReady } from '../protected-chats/retry-until-ready';
import { maintain, protect, trustOf } from '../protected-chats/trusted-devices';
import type { RunningDevice } from './running-device';
import { RunningWorld } from './running-world';

let world: RunningWorld;
let boris: RunningDevice;
/** Has her recovery code. */
let anna: RunningDevice;
let code: string;
/** Has lost everything but the password. */
let vera: RunningDevice;

beforeAll(async () => {
  world = await RunningWorld.start();
  [boris, anna, vera] = await Promise.all([
    world.register('Борис'),
    world.register('Анна'),
    world.register('Вера'),
  ]);
  // Both accounts get a code, but the pattern keeps only the first, Anna's. Vera's test has to
  // manage with the password.
  [code] = await Promise.all([protect(anna), protect(vera)]);
});
afterAll(() => world?.close());

const greet = async (device: RunningDevice): Promise<string> =>
  (await device.transport.beginDirect(boris.userId, 'привет')).chatId;

/**
 * The lost device is still signed in and tells its own e-mail address. It goes on running, so a
 * test can check later that it is refused.
 */
async function install(lost: RunningDevice): Promise<RunningDevice> {
  return world.signIn((await lost.client.get('/auth/me')).body.email);
}

/**
 * Each argument adds one fault, so a path passed twice, like `/emergency-set$` below, adds two.
 */
function loseAnswers(...paths: string[]): void {
  for (const path of paths) world.service.faults!.add({ path, dropAnswer: true });
}

test.concurrent('an account comes back by its recovery code, and again by an emergency code', async () => {
  const chatId = await greet(anna);
  await trustOf(anna).flush();
  const first = await install(anna);
  loseAnswers('^/crypto/recovery$', '/recovery/challenge$', '/recovery-reset$');
  const restored = await surviveDeaths(first, /^core\.restore_(?:set_pending|finish)$|^POST .*restore$/, () =>
    retryUntilReady(() => trustOf(first).restore(code)),
  );
  // The pattern admits three kinds of step: `core.restore_set_pending`, `core.restore_finish` and
  // the POST ending in `restore`.
  expect(restored.deaths).toHaveLength(3);
  // A restored account has its recovery already, so nothing is created here; after the reset in
  // the other test the same call returns `created: true` and a new code.
  expect(await trustOf(first).initialize()).toEqual({ created: false });
  await boris.transport.send(chatId, 'с возвращением');
  expect(await first.read(chatId)).toEqual(['привет', 'с возвращением']);
  await expect(anna.read(chatId)).rejects.toThrow();

  loseAnswers('/emergency-set$', '/emergency-set$');
  const { codes } = await retryUntilReady(() => trustOf(first).generateEmergencyCodes(code));
  await trustOf(first).flush();
  const second = await install(first);
  // An emergency code goes through the same `restore` call as the recovery code. Index 6 takes the
  // seventh of the set.
  await surviveDeaths(second, /^POST .*restore$/, () =>
    retryUntilReady(() => trustOf(second).restore(codes![6]!)),
  );
  // A member of the chat lets the new device in.
  await boris.read(chatId);
  await retryUntilReady(() => second.transport.send(chatId, 'снова я'));
  const texts = ['привет', 'с возвращением', 'снова я'];
  expect(await boris.read(chatId)).toEqual(texts);
  expect(await second.read(chatId)).toEqual(texts);
  await expect(first.read(chatId)).rejects.toThrow();
});

test.concurrent('contacts notice an account reset, accept it, and the chat goes on', async () => {
  const chatId = await greet(vera);
  expect(await boris.read(chatId)).toEqual(['привет']);
  const device = await install(vera);
  loseAnswers('/account-reset/challenge$');
  await retryUntilReady(() => trustOf(device).prepareAccountReset(PASSWORD));
  const reset = await surviveDeaths(device, /reset\/complete$/, () =>
    retryUntilReady(() => trustOf(device).completeAccountReset()),
  );
  expect(reset.deaths).toHaveLength(1);
  const begun = await surviveDeaths(device, /^core\.recovery_ack$/, () =>
    retryUntilReady(() => trustOf(device).initialize()),
  );
  expect(begun.result).toMatchObject({ created: true, code: expect.any(String) });
  await trustOf(device).confirmSaved();

  const [state] = await boris.transport.contactStates(chatId);
  expect(state?.status).toBe('changed');
  const ask = () => boris.transport.send(chatId, 'это ты?');
  await expect(ask()).rejects.toThrow('SECURITY_CONTACT_IDENTITY_CHANGED');
  // Accepting needs the payload of the contact state read above. The same `ask` must fail before
  // this call and succeed after it.
  await boris.transport.continueUnverified(chatId, device.userId, String(state?.payload));
  await ask();
  await maintain(device);
  // The reset device sees nothing from before the reset, so `привет` is absent here, while Boris
  // still has all three messages.
  expect(await device.read(chatId)).toEqual(['это ты?']);
  await device.transport.send(chatId, 'я');
  expect(await boris.read(chatId)).toEqual(['привет', 'это ты?', 'я']);
  await expect(vera.read(chatId)).rejects.toThrow();
});
