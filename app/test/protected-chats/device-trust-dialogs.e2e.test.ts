/*
 * Plays the dialogs by which an account's devices let each other in, out and back, against one
 * real service, and checks the state a user would be shown. A test signs in devices, wraps each in
 * a Gate and drives it by explicit passes and by actions on its trust object. The helpers hold the
 * usual exchange: ask, accept by the code, then receive, with passes taken in turns because each
 * device can only go on from what the other has done. The world is shared by all tests, so each of
 * them starts an account of its own, while the gates are stopped after every test.
 */
import { PASSWORD, TestClient } from '@nadri/local-service/testing/client';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import {
  exportLoginPublicKey,
  generateLoginKeyPair,
  loginQrText,
  openLoginEnvelope,
  postQrLogin,
  type QrLoginRequest,
} from '../../renderer/e2ee/devices/qr-login';
import { type Queue, runInOrder } from '../../renderer/e2ee/queues';
import { Gate } from './gate';
import type { Installation } from './installation';
import { breakOff, interrupt } from './interrupt';
import { begin, pageOf, qrLoginOf, signIn, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
/**
 * A gate that a test stops or restarts itself stays in this list, so stop() is called on it once
 * more after the test and has to bear that.
 */
const gates: Gate[] = [];

beforeAll(async () => {
  // Breaks are provoked on purpose below, so warnings and errors are swallowed. A failing test
  // therefore shows little but its assertion; take these mocks out while looking for a cause.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  world = await World.start();
});
afterEach(() => {
  // splice(0) empties the list as it hands the gates over, so the next test starts with none.
  for (const gate of gates.splice(0)) gate.stop();
});
afterAll(() => world.close());

async function open(device: Installation): Promise<Gate> {
  const gate = new Gate(device);
  // Listed before the first pass, so that a gate whose pass throws is stopped as well.
  gates.push(gate);
  await gate.pass();
  return gate;
}

/**
 * The old gate is stopped before its device restarts, and a new one is opened over the same
 * device. Callers must go on with the returned gate, as the old one stays stopped.
 */
async function restart(gate: Gate): Promise<Gate> {
  gate.stop();
  gate.device.restart();
  return open(gate.device);
}

/** A new computer of the account that has sent its request. */
async function ask(account: Installation): Promise<Gate> {
  const gate = await open(await signIn(world, account));
  await gate.trust.sendRequest();
  return gate;
}

/**
 * The pass comes first, so that a request sent since the last one is known before its code is
 * typed. A wrong code does not throw here: it only shows as codeMismatch in the state.
 */
async function accept(trusted: Gate, code: string): Promise<void> {
  await trusted.pass();
  trusted.trust.typeRequestCode(code);
  await trusted.trust.acceptRequest();
}

/** The new computer makes its keys, and gets the history by the code that the trusted one shows then. */
async function receive(trusted: Gate, sibling: Gate): Promise<void> {
  // The order counts: until the sibling has made its keys, the trusted device is still preparing
  // and its transferCode is empty. That is why the code is read from the state only after all
  // three passes, and not taken as an argument.
  await sibling.pass();
  await trusted.pass();
  await sibling.pass();
  await sibling.trust.receiveHistory(trusted.state.transferCode);
  await sibling.pass();
}

/**
 * Compared by toMatchObject, so fields left out here are not checked. Tests spread it first and
 * add or override what else they expect.
 */
const isConnected = { needsTrust: false, deviceTrusted: true, connectOpen: false, actionError: '' };

test('a recovery set that nobody has saved is shown again on a revoked device, and opens the account', async () => {
  let gate = await open(world.install(await TestClient.register(world.service.origin, 'Анна')));
  const { recoverySet } = gate.state;
  expect(recoverySet).toMatch(/^NADRI1-/);
  await gate.trust.revokeThisDevice();
  gate = await restart(gate);
  // The same set must survive both the revocation and the restart. While it is shown the connect
  // dialog stays closed, since whoever moved on now would have no way back into the account.
  expect(gate.state).toMatchObject({ recoverySet, needsTrust: true, connectOpen: false });
  await gate.trust.confirmSaved();
  // From here on the state no longer holds the set, so the restore below types the copy that was
  // taken at the start.
  gate = await restart(gate);
  expect(gate.state).toMatchObject({ recoverySet: '', connectOpen: true });
  gate.trust.typeRecovery(recoverySet);
  gate.trust.askToRestore(true);
  await gate.trust.restore();
  await gate.pass();
  expect(gate.state).toMatchObject(isConnected);
});

test("an account's first device asks nobody for its own history, though its set is not saved yet", async () => {
  const gate = await open(world.install(await TestClient.register(world.service.origin, 'Анна')));
  const { recoverySet } = gate.state;
  // The unsaved set is still on show at this point, and yet the call must leave no outgoing
  // request behind.
  await gate.trust.sendRequest();
  await gate.pass();
  expect(gate.state).toMatchObject({ ...isConnected, recoverySet, outgoingRequest: null });
});

test('a device that another one has revoked shows nobody the unsaved set', async () => {
  const gate = await open(world.install(await TestClient.register(world.service.origin, 'Анна')));
  const laptop = await ask(gate.device);
  await accept(gate, laptop.state.outgoingCode);
  await receive(gate, laptop);
  // This is the first device's own id: the laptop, once let in, turns out the device that let it
  // in.
  const { id } = await gate.device.transport.identity();
  await trustOf(laptop.device).revokeDevice(id);
  // Unlike a device that has revoked itself, this one must lose the set: it goes straight to the
  // connect dialog.
  expect((await restart(gate)).state).toMatchObject({ recoverySet: '', connectOpen: true });
});

test('whoever has begun a reset and got the history another way is not led into giving it up', async () => {
  const { device: anna } = await begin(world, 'Анна');
  const home = await open(anna);
  let laptop = await open(await signIn(world, anna));
  await laptop.trust.prepareAccountReset(PASSWORD);
  // The restart shows that the begun reset is kept by the device and not just by the open page.
  laptop = await restart(laptop);
  expect(laptop.state).toMatchObject({ accountResetOpen: true, resetChallengeReady: true });
  laptop.trust.askToReset(false);
  await laptop.trust.sendRequest();
  await accept(home, laptop.state.outgoingCode);
  await receive(home, laptop);
  expect(laptop.state).toMatchObject(isConnected);
  laptop = await restart(laptop);
  expect(laptop.state).toMatchObject({ ...isConnected, accountResetOpen: false });
  // A closed dialog alone would not prove it: the store itself must have dropped the reset, or a
  // later start could offer it again.
  expect(await laptop.device.run('account_reset_status')).toEqual({ pending: null });
});

test('whoever confirms a restore when the history is on its way already revokes no other device', async () => {
  const { device: anna, code } = await begin(world, 'Анна');
  const home = await open(anna);
  const laptop = await ask(anna);
  laptop.trust.typeRecovery(code);
  // The question is opened before the approval and answered after it, so restore() runs when the
  // laptop has already been accepted.
  laptop.trust.askToRestore(true);
  await accept(home, laptop.state.outgoingCode);
  await laptop.trust.restore();
  await receive(home, laptop);
  await home.pass();
  // The home computer is checked too, because a restore that went through would have left it
  // untrusted.
  expect([home.state, laptop.state]).toMatchObject([
    isConnected,
    { ...isConnected, restoreConfirmOpen: false },
  ]);
});

test('a new computer that never takes its history does not hold up the next one', async () => {
  const { device: anna } = await begin(world, 'Анна');
  const home = await open(anna);
  const asked = await ask(anna);
  const { outgoingCode } = asked.state;
  // Its user comes back to it later.
  asked.stop();
  // Two requests are now open. This second one is accepted first and gets as far as a code on the
  // home computer, then its gate stops for good.
  const lost = await ask(anna);
  await accept(home, lost.state.outgoingCode);
  await lost.pass();
  await home.pass();
  const { transferCode } = home.state;
  expect(transferCode).not.toBe('');
  lost.stop();
  // The first computer has not passed since it asked, so it has no keys yet: the home computer
  // shows that it is preparing, and no longer shows the lost computer's code.
  await accept(home, outgoingCode);
  await home.pass();
  expect(home.state).toMatchObject({ transferPreparing: true, transferCode: '' });
  // Nobody waits for it any more.
  home.trust.closeTransferCode();
  await home.pass();
  // With the newer transfer closed, the code of the lost one comes back, unchanged. It must still
  // not block the first computer, which returns next.
  expect(home.state.transferCode).toBe(transferCode);
  const early = await open(asked.device);
  await receive(home, early);
  expect(early.state).toMatchObject(isConnected);
});

test.each(['while its history is being prepared', 'instead of typing the code'])(
  'a computer that asks anew %s is let in by its new request',
  async (moment) => {
    const { device: anna } = await begin(world, 'Анна');
    const home = await open(anna);
    const laptop = await ask(anna);
    await accept(home, laptop.state.outgoingCode);
    // Without these passes the approval is all that has happened; with them the laptop has made
    // its keys and the home computer already shows a code.
    if (moment === 'instead of typing the code') for (const gate of [laptop, home]) await gate.pass();
    laptop.trust.dismissRequest();
    await laptop.trust.sendRequest();
    // One pass has to be enough to drop the earlier approval, along with any code shown for it,
    // and to put the new request in its place.
    await home.pass();
    expect(home.state).toMatchObject({
      incomingRequest: { status: 'pending' },
      transferPreparing: false,
      transferCode: '',
    });
    await accept(home, laptop.state.outgoingCode);
    await receive(home, laptop);
    expect(laptop.state).toMatchObject(isConnected);
    await home.pass();
    expect(home.state).toMatchObject({ transferPreparing: false, transferCode: '' });
  },
);

test('of two new computers that ask at once each is let in by its code', async () => {
  const { device: anna } = await begin(world, 'Анна');
  const home = await open(anna);
  const [one, two] = [await ask(anna), await ask(anna)];
  // A code that fits neither request accepts neither, so both can still be let in below.
  await accept(home, 'ffff');
  expect(home.state).toMatchObject({ codeMismatch: true, transferPreparing: false });
  // The later request is accepted first, which shows that the typed code picks the request and not
  // the order of arrival.
  await accept(home, two.state.outgoingCode);
  expect(home.state).toMatchObject({ codeMismatch: false, transferPreparing: true });
  await receive(home, two);
  await accept(home, one.state.outgoingCode);
  await receive(home, one);
  expect([one.state, two.state]).toMatchObject([isConnected, isConnected]);
});

test.each(['codes', 'qr'] as const)(
  'a computer whose approver is gone asks another one by %s',
  async (method) => {
    const { device: anna } = await begin(world, 'Анна');
    const home = await open(anna);
    const laptop = await ask(anna);
    await accept(home, laptop.state.outgoingCode);
    await receive(home, laptop);
    const phone = await ask(anna);
    await accept(home, phone.state.outgoingCode);
    // The approver goes after accepting but before preparing the history, so the phone makes its
    // keys and then waits in the accepted state.
    home.stop();
    await phone.pass();
    expect(phone.state.outgoingRequest?.status).toBe('accepted');

    phone.trust.dismissRequest();
    if (method === 'codes') {
      await phone.trust.sendRequest();
      await accept(laptop, phone.state.outgoingCode);
      await receive(laptop, phone);
    } else {
      // The invitation carries what the typed code would otherwise prove, so the laptop accepts
      // without typeRequestCode. The passes below keep the order of receive(), but no transfer
      // code has to be entered.
      const { invitation } = await trustOf(laptop.device).createQrInvitation();
      await qrLoginOf(phone.device).createTransfer(JSON.stringify(invitation));
      await laptop.pass();
      await laptop.trust.acceptRequest();
      for (const gate of [phone, laptop, phone]) await gate.pass();
    }
    expect(phone.state).toMatchObject(isConnected);
  },
);

test('a restore that goes on by itself is not said to have failed, nor after a restart', async () => {
  const { device: anna, code } = await begin(world, 'Анна');
  let laptop = await open(await signIn(world, anna));
  let mend = breakOff(laptop.device, /recovery\/restore$/);
  laptop.trust.typeRecovery(code);
  laptop.trust.askToRestore(true);
  await laptop.trust.restore();
  const goesOn = { openRestore: 'goes on', actionError: '', restoreConfirmOpen: false, connectOpen: false };
  expect(laptop.state).toMatchObject(goesOn);
  mend();
  // restart() is not used here, because the break must be set between the restart of the device
  // and the first pass of the new gate. Otherwise that pass would simply finish the restore.
  laptop.device.restart();
  mend = breakOff(laptop.device, /recovery\/restore$/);
  laptop.stop();
  laptop = await open(laptop.device);
  expect(laptop.state).toMatchObject(goesOn);
  mend();
  await laptop.pass();
  expect(laptop.state).toMatchObject({ ...isConnected, openRestore: '' });
});

test('printed emergency codes are replaced by another computer only after it has said so', async () => {
  const { device: anna, code } = await begin(world, 'Анна');
  const home = await open(anna);
  const laptop = await ask(anna);
  await accept(home, laptop.state.outgoingCode);
  await receive(home, laptop);
  const settings = trustOf(laptop.device);
  expect(await settings.emergencyCodes()).toEqual({ codes: null });

  // The call is reported as failed, yet the set was made: the ten codes can be read on this device
  // afterwards.
  const mend = breakOff(anna, /emergency-set$/, true);
  await expect(trustOf(anna).generateEmergencyCodes(code, true)).rejects.toThrow();
  mend();
  expect((await trustOf(anna).emergencyCodes()).codes).toHaveLength(10);

  // The refusal is what tells this computer of the other set. Only then does it report
  // isElsewhere, and the same call, repeated, replaces the codes.
  await expect(settings.generateEmergencyCodes(code, true)).rejects.toThrow('EMERGENCY_SET_CHANGED');
  expect(await trustOf(laptop.device).emergencyCodes()).toEqual({ codes: null, isElsewhere: true });
  const { codes } = await settings.generateEmergencyCodes(code, true);
  expect(codes).toHaveLength(10);
  // Whoever made the current set can replace it at once, without a refusal in between.
  expect((await settings.generateEmergencyCodes(code, true)).codes).not.toEqual(codes);
  expect(await trustOf(anna).emergencyCodes()).toEqual({ codes: null, isElsewhere: true });
});

test('a computer that was taken out and let in again has its name in the list of devices', async () => {
  const { device: anna } = await begin(world, 'Анна');
  const home = await open(anna);
  const laptop = await ask(anna);
  // Reads outgoingCode at each call, so the second call accepts the second request and not the one
  // already used.
  const listed = async () => {
    await accept(home, laptop.state.outgoingCode);
    await receive(home, laptop);
    const { devices, currentId } = await trustOf(laptop.device).devices();
    return devices.find(({ id }) => id === currentId)!;
  };
  const { id, displayName } = await listed();
  expect(displayName).toContain('Nadri');
  await trustOf(anna).revokeDevice(id);
  await laptop.pass();
  await laptop.trust.sendRequest();
  const again = await listed();
  // A revoked id is not used again: the computer returns as a new device and only its name carries
  // over.
  expect(again.id).not.toBe(id);
  expect(again.displayName).toBe(displayName);
});

test('a computer that was closed right after its approval by QR does not keep the next one out', async () => {
  const { device: phone } = await begin(world, 'Анна');
  // Plays a computer that shows a login QR code and is gone once the phone has approved it:
  // nothing here ever collects the answer. The page gets a scope of its own and the plain fetch,
  // so that it is not the phone's page.
  const approve = async () => {
    const services = {
      ...phone.services,
      fetch: (url: string, init: RequestInit) => fetch(url, init),
      scope: {},
    };
    const page = pageOf({ client: new TestClient(world.service.origin), services });
    const publicKey = await exportLoginPublicKey(await generateLoginKeyPair());
    const { id } = await postQrLogin<QrLoginRequest>('create', { publicKey }, null, page);
    await qrLoginOf(phone).approveLogin(await qrLoginOf(phone).inspectLogin(loginQrText(id)));
  };
  // There is no expect here: the test holds if neither the second approval nor the invitation
  // throws.
  await approve();
  await approve();
  await trustOf(phone).createQrInvitation();
});

/** The passes that follow each other while nothing happens. */
function passLater(gate: Gate): Promise<void> {
  // The real clock is bound before the spy replaces it, or the mock would call itself. It stays 15
  // seconds ahead until the test ends, so later passes see the shifted time too.
  const now = performance.now.bind(performance);
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now() + 15_000);
  onTestFinished(() => void clock.mockRestore());
  return gate.pass();
}

test.each([false, true])(
  'whoever has left the screen where they let a computer in is asked about its history (after a failure: %s)',
  async (seemsToFail) => {
    const { device } = await begin(world, 'Анна');
    const phone = await open(device);
    const computer = await signIn(world, device);
    const page = pageOf(computer);
    const { accessToken } = computer.client;
    const keys = await generateLoginKeyPair();
    const publicKey = await exportLoginPublicKey(keys);
    const shown = await postQrLogin<QrLoginRequest>('create-history', { publicKey }, accessToken, page);
    const { id } = shown;
    const scanned = await qrLoginOf(device).inspectLogin(loginQrText(id));
    // Breaking off both the decision and the inspection makes the approval look failed to the
    // phone, although it took effect: the computer gets its ciphertext below in either case.
    const mend = seemsToFail ? breakOff(device, /qr-login\/(decision|inspect)$/, true) : () => {};
    const approval = qrLoginOf(device).approveLogin(scanned);
    if (seemsToFail) await expect(approval).rejects.toThrow();
    else await approval;
    mend();
    const { ciphertext } = await postQrLogin<QrLoginRequest>('poll-history', { id }, accessToken, page);
    const invitation = await openLoginEnvelope(shown, keys, ciphertext!);
    const request = await qrLoginOf(computer).createTransfer(JSON.stringify(invitation), id);

    await phone.pass();
    // The screen may still be open.
    expect(phone.state.incomingRequest).toBeNull();
    await passLater(phone);
    expect(phone.state).toMatchObject({ incomingRequest: { id: request.id }, incomingViaQr: true });
    // The request alone lists nobody; the computer joins the list only by an acceptance.
    expect((await trustOf(device).devices()).devices).toHaveLength(1);
    await phone.trust.acceptRequest();
    // Accepting does not hand over the history yet; the phone's next pass does.
    expect(await qrLoginOf(computer).loginHistoryReady(request.id)).toBe(false);
    await phone.pass();
    expect(await qrLoginOf(computer).loginHistoryReady(request.id)).toBe(true);
  },
);

/**
 * Shared by all tabs, as a browser's locks are shared by its pages: steps under the same name run
 * one after another, whichever tab asks.
 */
const queues: Queue = new Map();

/** A page of its own over the same store, as a browser's tabs are. */
function tabOf(device: Installation): Installation {
  const locks = { request: <T>(name: string, step: () => Promise<T>) => runInOrder(queues, name, step) };
  // What is not named here is read from the device through the prototype, so the tabs share its
  // store. Each gets an empty scope of its own and so meets the others only through the store, the
  // service and the locks.
  return Object.create(device, {
    runtime: { value: { ...device.runtime, capabilities: { kind: 'web' } } },
    services: { value: { ...device.services, scope: {}, locks } },
    userId: { value: device.userId },
    client: { value: device.client },
  });
}

test.each(['core.recovery_device_key', 'core.restore_complete'])(
  'two tabs agree that the account is restored, though the other one looks after %s',
  async (step) => {
    const { device: anna, code } = await begin(world, 'Анна');
    const device = await signIn(world, anna);
    const tab = tabOf(device);
    const [one, two] = [await open(tab), await open(tabOf(device))];
    let looking: Promise<void> | undefined;
    interrupt(tab, new RegExp(`^after ${step}$`), async () => {
      // Started but not awaited inside the callback: the first tab is held at this step, and if
      // the second needed a lock that the first has, both would wait for ever.
      looking = two.pass();
    });
    one.trust.typeRecovery(code);
    one.trust.askToRestore(true);
    await one.trust.restore();
    await looking;
    await Promise.all([one.pass(), two.pass()]);
    const expected = { ...isConnected, restoreConfirmOpen: false };
    expect([one.state, two.state]).toMatchObject([expected, expected]);
  },
);
