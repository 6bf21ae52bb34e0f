/*
 * Admits a laptop to an account twice, with a revocation in between, and compares the names under
 * which it is listed. `connect` plays a whole admission from the request to the lookup of the
 * laptop's own entry, and `gate.pass()` is awaited wherever the laptop has to go on after a step.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Gate } from './gate';
import { begin, signIn, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;

beforeAll(async () => {
  world = await World.start();
});
afterAll(() => world.close());

test('a computer that was taken out and let in again has its name in the list of devices', async () => {
  const { device: computer } = await begin(world, 'Анна');
  const laptop = await signIn(world, computer);
  const gate = new Gate(laptop);
  const connect = async () => {
    const request = await trustOf(laptop).createTransfer();
    await trustOf(computer).decide(request, true, await trustOf(computer).fingerprint(request));
    await gate.pass();
    // Looked up again after the decision, because the request from before it does not show the
    // acceptance.
    const accepted = (await trustOf(computer).pending()).find(({ id }) => id === request.id)!;
    const { confirmationCode } = await trustOf(computer).finishAccepted(accepted);
    await trustOf(laptop).consumeTransfer(confirmationCode);
    await gate.pass();
    const { devices, currentId } = await trustOf(laptop).devices();
    return devices.find(({ id }) => id === currentId)!;
  };
  const before = await connect();
  expect(before.displayName).toContain('Nadri');
  await trustOf(computer).revokeDevice(before.id);
  await gate.pass();
  const after = await connect();
  // A new id proves that the laptop was really admitted anew; with the old entry still in place,
  // equal names would show nothing.
  expect(after.id).not.toBe(before.id);
  expect(after.displayName).toBe(before.displayName);
  gate.stop();
});
