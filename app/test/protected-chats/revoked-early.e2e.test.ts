/*
 * A device is let in, but the trust ends before the history has arrived: either the waiting laptop
 * is revoked, or the phone that accepted it. Two gates pass in turn, each pass taking up what the
 * other side did, until the request shows as declined and a new one can be made.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { Gate } from './gate';
import { begin, signIn, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
beforeAll(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  world = await World.start();
});
afterAll(() => world.close());

test.each([false, true])(
  'a computer that is revoked before it has its history says so, and can ask again (after a restart: %s)',
  async (isRestarted) => {
    const { device: anna } = await begin(world, 'Анна');
    const home = new Gate(anna);
    let laptop = new Gate(await signIn(world, anna));
    // Reads the laptop variable at each call, so it also works with the gate that replaces the
    // first one after a restart.
    const letIn = async () => {
      await laptop.trust.sendRequest();
      await home.pass();
      home.trust.typeRequestCode(laptop.state.outgoingCode);
      await home.trust.acceptRequest();
      await laptop.pass();
    };
    await laptop.pass();
    await letIn();
    expect(laptop.state).toMatchObject({ outgoingRequest: { status: 'accepted' } });

    await trustOf(anna).revokeDevice((await laptop.device.transport.identity()).id);
    await home.pass();
    // The home device must drop the transfer too, or it would still offer a code for a revoked
    // laptop.
    expect(home.state).toMatchObject({ transferPreparing: false, transferCode: '' });
    if (isRestarted) {
      laptop.stop();
      laptop.device.restart();
      // A new gate on the same installation has only what the device stored, so the decline must
      // be found without the old gate's memory.
      laptop = new Gate(laptop.device);
      await laptop.pass();
    }
    await laptop.pass();
    expect(laptop.state).toMatchObject({ needsTrust: true, outgoingRequest: { status: 'declined' } });

    // The whole exchange runs again with a new request, and this time the history is received.
    await letIn();
    await home.pass();
    await laptop.pass();
    await laptop.trust.receiveHistory(home.state.transferCode);
    await laptop.pass();
    expect(laptop.state).toMatchObject({ needsTrust: false, deviceTrusted: true, connectOpen: false });
    home.stop();
    laptop.stop();
  },
);

test('a computer that was let in by one that is revoked since waits for no history from there', async () => {
  const { device: anna } = await begin(world, 'Анна');
  const phone = await world.addDevice(anna);
  const laptop = await signIn(world, anna);
  const request = await trustOf(laptop).createTransfer();
  await trustOf(phone).decide(request, true, await trustOf(phone).fingerprint(request));
  await trustOf(anna).revokeDevice((await phone.transport.identity()).id);
  expect(await trustOf(laptop).consumeTransfer()).toMatchObject({ status: 'declined' });
  // A declined request is not handed out again; the next one has its own id.
  expect((await trustOf(laptop).createTransfer()).id).not.toBe(request.id);
});
