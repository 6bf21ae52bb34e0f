/*
 * Plays through the reset of an account whose trusted devices are out of reach, and what it does
 * to contacts, unsent messages, rival resets and other computers. The first three tests share one
 * account, its first device and a direct chat with Boris, and they build on each other: the second
 * ends the session of that first device. The last two begin accounts of their own but still write
 * to the shared Boris. A reset runs through prepareAccountReset with the password,
 * completeAccountReset and then initialize, and the tests cut it off or overtake it between these
 * calls.
 */
import { PASSWORD } from '@nadri/local-service/testing/client';
import { accountResetElsewhere, recipientAdmissionWaiting } from '@nadri/shared/e2ee/enrollment-error';
import type { RecoverySnapshot } from '@nadri/shared/e2ee/recovery-crypto';
import { TestAccount } from '@nadri/shared/e2ee/roster-fixture';
import type { DeviceRoster } from '@nadri/shared/e2ee/roster-trust';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ContactState } from '../../renderer/e2ee/groups/rosters';
import { Gate } from './gate';
import type { Installation } from './installation';
import { surviveDeaths } from './many-deaths';
import { begin, compareCodes, qrLoginOf, resetAccount, signIn, trustOf } from './trusted-devices';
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
  const begun = await lost.transport.beginDirect(boris.userId, 'привет');
  chatId = begun.chatId;
  expect(await boris.read(chatId)).toEqual(['привет']);
  // Fetched before any reset, so the second test can serve it again as the backup of an identity
  // that has been given up.
  oldBackup = await lost.transport.request('GET', '/crypto/recovery');
});
afterAll(() => world.close());

/**
 * Walks through the refusals around the password in order: completing without preparation fails, a
 * wrong password gets a 403 and prepares nothing that stops the right one. Once the right one is
 * accepted, starting over is refused, because the prepared operation could still go through.
 */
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
  // The confirmation takes place on the device, and the application ends before anything that
  // follows it.
  device.watch = (step) => (step === 'core.account_reset_confirm' ? 'die after' : 'go on');
  // The dead device may leave its call unsettled, so the wait also ends with the death.
  await Promise.race([trustOf(device).completeAccountReset(), device.death]);
  device.restart();
  // Another device of the account changes the roster meanwhile.
  await lost.transport.request('GET', '/crypto/devices');
  await trustOf(lost).rotateSigningCredential();
  // The roster has moved on since the confirmation, so the begun reset no longer fits. The device
  // asks for approval as if it had never started, and no pending reset remains to block the next
  // preparation.
  await expect(trustOf(device).initialize()).rejects.toThrow('Trusted device approval required');
  expect(await device.run('account_reset_status')).toEqual({ pending: null });
});

test('an account without devices and codes gets a new identity, and its contacts notice', async () => {
  const device = await signIn(world, lost);
  const lena = await world.register('Лена');
  // Serves twice: as the template of what is written and, further down, as the expected content of
  // the first outbox entry.
  const unsent = {
    text: 'до сброса',
    sourceText: 'до сброса',
    contentFormat: 'plain',
    route: `chat:${chatId}`,
  };
  // Puts an entry straight into the outbox without sending it. Fresh ids on each call keep the two
  // entries apart.
  const write = (text: string) => {
    const ids = { id: crypto.randomUUID(), clientEventId: crypto.randomUUID() };
    const item = { ...unsent, text, sourceText: text, ...ids, createdAt: new Date().toISOString() };
    return device.run('outbox_put', { item });
  };
  await write('до сброса');
  await trustOf(device).prepareAccountReset(PASSWORD);
  const [before] = await boris.transport.contactStates(chatId);
  // The password was prepared before, so that request is not among the deaths. What remains is the
  // local confirmation, the request to the service and the local acknowledgement, and the reset
  // must come through an end at each of these three.
  const steps = /^core\.account_reset_(confirm|ack)$|^POST \/crypto\/account-reset/;
  const reset = await surviveDeaths(device, steps, () => trustOf(device).completeAccountReset());
  expect(reset.deaths).toHaveLength(3);
  // Written after the reset was completed but before initialize has run. This entry belongs to the
  // new identity and must stay waiting, while the earlier one must fail.
  await write('после сброса');
  // Between completion and initialize the account can't let anybody in yet, so a new direct chat
  // is only left waiting.
  const waiting = device.transport.beginDirect(lena.userId, 'привет');
  await expect(waiting).rejects.toThrow(recipientAdmissionWaiting);

  // The service still has the backup whose code the user has given up.
  const { fetch } = device.services;
  // Replaces the answer for the backup alone; other requests still reach the service. Initialize
  // has to notice that this backup isn't bound to the new identity and stop, and it must be able
  // to succeed later once the real answer is back.
  device.services.fetch = async (url, init) =>
    url.endsWith('/crypto/recovery') ? Response.json(oldBackup) : fetch(url, init);
  await expect(trustOf(device).initialize()).rejects.toThrow('SECURITY_RECOVERY_BIND');
  device.services.fetch = fetch;
  const start = await surviveDeaths(device, /^core\.account_reset_finish/, () =>
    trustOf(device).initialize(),
  );
  // The recovery code must still reach the user although the application died while finishing.
  // Without it the new backup could not be opened.
  expect(start.result).toMatchObject({ created: true, code: expect.any(String) });
  const { items } = await device.run('outbox_list');
  expect(items).toMatchObject([
    { ...unsent, state: 'error', failureCode: 'SEND_ACCOUNT_RESET' },
    { text: 'после сброса', state: 'waiting' },
  ]);

  const [after] = await boris.transport.contactStates(chatId);
  // Boris never compared codes, so the contact goes from unverified to changed, not from verified.
  // The old fingerprint has to be named as the previous one, which ties the warning to the
  // identity he knew.
  expect([before?.status, after?.status]).toEqual(['unverified', 'changed']);
  expect(after?.previousFingerprint).toBe(before?.currentFingerprint);
  await expect(boris.transport.send(chatId, 'это ты?')).rejects.toThrow('SECURITY_CONTACT_IDENTITY_CHANGED');
  // Boris passes on the payload he was shown, so his consent covers this one new identity. Before
  // that his device refuses to send.
  await boris.transport.continueUnverified(chatId, device.userId, String(after?.payload));
  await boris.transport.send(chatId, 'это ты?');
  expect(await device.read(chatId)).toEqual(['это ты?']);
  // The reset ended the session of the old device, so the service turns it away before any
  // question of keys comes up.
  await expect(lost.transport.send(chatId, 'нет, я')).rejects.toThrow(' 401:');
});

test('a device whose reset was overtaken by another one can be let in again', async () => {
  const late = await signIn(world, lost);
  await trustOf(late).prepareAccountReset(PASSWORD);
  // Here the service has carried out the reset and the device dies before it can act on the
  // answer. In the first test the death came earlier, before the service was asked.
  late.watch = (step) => (step.endsWith('/account-reset/complete') ? 'die after' : 'go on');
  await Promise.race([trustOf(late).completeAccountReset(), late.death]);
  late.restart();

  // A second reset of the same account replaces the identity that the late device had just
  // created.
  const trusted = await resetAccount(world, lost);

  // The later reset also ended this session, so a login has to come before any other call.
  await late.client.login();
  await expect(trustOf(late).initialize()).rejects.toThrow('Trusted device approval required');
  const request = await trustOf(late).createTransfer();
  await trustOf(trusted).decide(request, true, await trustOf(late).fingerprint(request));
  // Nothing new is created: the device joins the identity of the other one, and the approved
  // transfer is still to be consumed.
  expect(await trustOf(late).initialize()).toEqual({ created: false, transferPending: true });
});

/**
 * Lets a sibling in through a trusted device. The order matters: the trusted side decides with the
 * fingerprint that the sibling shows, the sibling's initialize takes up the approval, and only
 * then can the trusted side finish it and hand out the confirmation code that the sibling
 * consumes.
 */
async function handOver(trusted: Installation, sibling: Installation): Promise<void> {
  const request = await trustOf(sibling).createTransfer();
  await trustOf(trusted).decide(request, true, await trustOf(sibling).fingerprint(request));
  await trustOf(sibling).initialize();
  const [accepted] = await trustOf(trusted).pending();
  await trustOf(sibling).consumeTransfer((await trustOf(trusted).finishAccepted(accepted!)).confirmationCode);
}

/**
 * Asks the device's own store for its history, which shows what was kept or dropped apart from
 * what a read would bring in.
 */
const storedTexts = async (device: Installation, chatId: string): Promise<string[]> =>
  (await device.run('get_history', { chatId })).messages.map(
    ({ textSource }: { textSource: string }) => textSource,
  );

test('after a reset the other computers keep what they have until their user says so, and then get in', async () => {
  const { device: home } = await begin(world, 'Вера');
  const { chatId: ownChat } = await home.transport.beginDirect(boris.userId, 'до сброса');
  await boris.read(ownChat);
  const siblings = [await signIn(world, home), await signIn(world, home)];
  for (const sibling of siblings) await handOver(home, sibling);
  await compareCodes(home, ownChat, boris);
  for (const sibling of siblings) await sibling.selfGroup.syncSelf();

  const renewed = await signIn(world, home);
  await trustOf(renewed).prepareAccountReset(PASSWORD);
  await trustOf(renewed).completeAccountReset();
  const { code } = await trustOf(renewed).initialize();
  await trustOf(renewed).confirmSaved();
  // Boris has to accept the new identity before he can write to it, even though he had compared
  // codes with the old one.
  const [contact] = (await boris.transport.contactStates(ownChat)) as [ContactState];
  await boris.transport.continueUnverified(ownChat, home.userId, contact.payload!);
  // Collects everything written since the reset. Each computer is expected to read exactly this
  // list once it is in, including what was sent before it joined.
  const since = ['после сброса'];
  await boris.transport.send(ownChat, since[0]!);
  expect(await renewed.read(ownChat)).toEqual(since);
  await compareCodes(renewed, ownChat, boris);

  // One way in for each computer, matched by index: home is let in by a transfer, the first
  // sibling by a QR invitation, the second by the recovery code. The last must stay last, since it
  // revokes the others.
  const ways: ((device: Installation) => Promise<unknown>)[] = [
    (device) => handOver(renewed, device),
    async (device) => {
      // Each way is tried twice, first in vain and then after startAnew, so an invitation left
      // from the first try has to go before another is created.
      await trustOf(renewed).cancelQrInvitation();
      const { invitation } = await trustOf(renewed).createQrInvitation();
      expect(await qrLoginOf(device).hasTrustedLocalHistory()).toBe(false);
      const { id } = await qrLoginOf(device).createTransfer(JSON.stringify(invitation));
      await expect
        .poll(async () => {
          // Nothing else drives the trusted side here, so each round of the poll also moves its
          // part of the login forward.
          await qrLoginOf(renewed).advanceLogin();
          return qrLoginOf(device).loginHistoryReady(id);
        })
        .toBe(true);
    },
    // Revokes all others.
    (device) => trustOf(device).restore(String(code)),
  ];
  for (const [index, device] of [home, ...siblings].entries()) {
    await device.client.login();
    // Knowing a way in isn't enough: until the user agrees to start anew the device refuses, and
    // its old messages stay where they are.
    await expect(ways[index]!(device)).rejects.toThrow(accountResetElsewhere);
    expect(await storedTexts(device, ownChat)).toEqual(['до сброса']);
    // Dropping the old state is repeated over deaths at the re-enrollment step, after which
    // nothing of the old history may be left.
    await surviveDeaths(device, /prepare_reenrollment$/, () => trustOf(device).startAnew());
    expect(await storedTexts(device, ownChat)).toEqual([]);
    await ways[index]!(device);
    await trustOf(device).initialize();
    // Adds one text from Boris and one from the computer. For index 0 the list becomes three long,
    // and after all three computers it holds seven.
    since.push(`сюда, компьютер ${index}`, `компьютер ${index} здесь`);
    await boris.transport.send(ownChat, since.at(-2)!);
    await device.transport.send(ownChat, since.at(-1)!);
    expect(await device.read(ownChat)).toEqual(since);
    expect(await boris.read(ownChat)).toEqual(['до сброса', ...since]);
    // The comparison of codes was made on the renewed computer, and the others must take its
    // result over instead of asking the user again.
    const [{ status }] = (await device.transport.contactStates(ownChat)) as [ContactState];
    expect(status).toBe('verified');
    // The backup that the last one restores.
    await trustOf(device).flush();
  }
});

test('a reset that the service has made up costs nothing that is stored', async () => {
  const { device, code } = await begin(world, 'Глеб');
  const { chatId: ownChat } = await device.transport.beginDirect(boris.userId, 'важное');
  await compareCodes(device, ownChat, boris);
  const { events, devices } = await device.transport.request<DeviceRoster>('GET', '/crypto/devices');
  // Copies the genuine events and devices and appends a reset of its own, so the forged roster
  // continues the real history. Only the answer to this one path is exchanged.
  const impostor = new TestAccount(device.userId);
  impostor.events.push(...events);
  impostor.devices.push(...devices);
  impostor.reset();
  device.falsify = (path, answer) => (path === '/crypto/devices' ? impostor.roster : answer);

  let gate = new Gate(device);
  await gate.pass();
  expect(gate.state).toMatchObject({ needsTrust: true, resetElsewhere: true, connectOpen: true });
  // The user tries what the gate offers, the code as well as a request to another device. Neither
  // may replace the local state on the strength of the forged roster.
  gate.trust.typeRecovery(code);
  gate.trust.askToRestore(true);
  await gate.trust.restore();
  await gate.trust.sendRequest();
  await gate.pass();
  gate.stop();
  device.restart();
  gate = new Gate(device);
  await gate.pass();
  // The suspicion survives a restart, no request is left open, and the stored message is still
  // there.
  expect(gate.state).toMatchObject({ resetElsewhere: true, outgoingRequest: null });
  expect(await storedTexts(device, ownChat)).toEqual(['важное']);

  // With genuine answers the next pass opens the gate without any action by the user.
  device.falsify = (_, answer) => answer;
  await gate.pass();
  expect(gate.state).toMatchObject({ needsTrust: false, resetElsewhere: false, connectOpen: false });
  gate.stop();
  await boris.transport.send(ownChat, 'всё в порядке?');
  expect(await device.read(ownChat)).toEqual(['важное', 'всё в порядке?']);
  // The earlier comparison of codes still counts, so nothing of the trust was lost on the way.
  const [{ status }] = (await device.transport.contactStates(ownChat)) as [ContactState];
  expect(status).toBe('verified');
});
