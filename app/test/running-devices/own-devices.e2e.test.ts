/*
 * Gives an account's further devices its chat history, first by two codes between signed-in
 * devices, then by a code on the screen of a device without a session, and finally revokes one
 * device. The tests build on each other: the laptop signed in by the first is revoked by the
 * third, and texts sent in one are expected in the next. Both sides work at the same time while
 * their applications are killed at chosen steps. Calls to a killed application never settle, so
 * the work given to surviveDeaths must be repeatable from its beginning.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { QrLoginTransport } from '../../renderer/e2ee/qr-login-transport';
import { buildTestPages } from '../browser/test-pages';
import { surviveDeaths } from '../protected-chats/many-deaths';
import { retryUntilReady } from '../protected-chats/retry-until-ready';
import { maintain, protect, trustOf } from '../protected-chats/trusted-devices';
import { waitUntil } from '../support/application';
import { ComputerScreen } from './computer-screen';
import type { PageDevice } from './page-device';
import { RunningWorld } from './running-world';

/** A whole start of the other side may come in between. */
const OTHER_SIDE_MS = 500_000;

let world: RunningWorld;
/** The phone and the computer are browsers. */
let phone: PageDevice;
let laptop: PageDevice;
let computer: PageDevice;
let boris: PageDevice;
let chatId: string;

beforeAll(async () => {
  world = await RunningWorld.start({ pages: await buildTestPages() });
  const protectedPhone = world.register('Анна', world.openBrowser).then(async (device) => {
    await protect(device);
    return device;
  });
  [phone, boris, computer] = await Promise.all([
    protectedPhone,
    world.register('Борис'),
    world.openBrowser(),
  ]);
  const messageId = crypto.randomUUID();
  chatId = (await phone.transport.beginDirect(boris.userId, 'привет', { messageId })).chatId;
});
afterAll(() => world?.close());

const qrOf = (device: PageDevice) => device.open(QrLoginTransport);

function loseAnswers(...paths: string[]): void {
  for (const path of paths) world.service.faults!.add({ path, dropAnswer: true });
}

test('a second device gets the history by two codes, though both are killed and answers get lost', async () => {
  laptop = await world.signIn((await phone.client.get('/auth/me')).body.email);
  loseAnswers('/decision$', '/download$', '/complete$');
  // The two codes travel through the test's memory, as if a person carried them between the
  // screens, and so outlive both applications. The connection code goes from laptop to phone, the
  // confirmation code back.
  let connectionCode = '';
  let confirmationCode = '';

  const give = () =>
    waitUntil(
      'the phone has given the history',
      () =>
        retryUntilReady(async () => {
          const [request] = await trustOf(phone).pending();
          if (!request || !connectionCode) return false;
          if (request.status === 'pending') await trustOf(phone).decide(request, true, connectionCode);
          // The status is the one read at the start of this round. A pending request is therefore
          // decided in one round, which still ends with false, and finished in a later round that
          // reads it as accepted.
          if (request.status !== 'accepted') return false;
          // Its key comes with the next look of the other device.
          const offer = await trustOf(phone)
            .finishAccepted(request)
            .catch((error: Error) => {
              // Only the missing key is a reason to look again; the offer is then undefined and
              // the round yields false. Other errors are passed on.
              if (!error.message.includes('awaits the new device backup key')) throw error;
            });
          confirmationCode = offer?.confirmationCode ?? '';
          return !!offer;
        }),
      OTHER_SIDE_MS,
    );
  const take = async () => {
    // On a fresh installation this makes the store of the account.
    await laptop.transport.identity();
    const { pending, restored } = await laptop.run('transfer_pending');
    // What the store says decides where a repetition after a death goes on. With nothing pending
    // or restored although a confirmation code exists, there is nothing left to do. If nothing is
    // restored yet, the request and its code are obtained again; otherwise only the consuming
    // remains.
    if (!pending && !restored && confirmationCode) return;
    if (!restored) {
      const request = await retryUntilReady(() => trustOf(laptop).createTransfer());
      connectionCode = await trustOf(laptop).fingerprint(request);
    }
    await waitUntil(
      'the laptop has the history',
      () =>
        retryUntilReady(async () => {
          await trustOf(laptop).initialize();
          // An empty confirmation code is passed as undefined, because the phone may not have
          // given it yet. Answers without `completed` lead to another look.
          return 'completed' in (await trustOf(laptop).consumeTransfer(confirmationCode || undefined));
        }),
      OTHER_SIDE_MS,
    );
  };
  const [given, taken] = await Promise.all([
    surviveDeaths(phone, /^core\.transfer_approve$|^PUT .*envelope$/, give),
    surviveDeaths(laptop, /^POST \/crypto\/transfers$|^core\.transfer_open$/, take),
  ]);
  // Each pattern names two steps, and each application must have died at both of them.
  expect([given.deaths.length, taken.deaths.length]).toEqual([2, 2]);

  expect(await trustOf(laptop).initialize()).toEqual({ created: false });
  await maintain(phone);
  await boris.transport.send(chatId, 'привет обоим');
  expect(await laptop.read(chatId)).toEqual(['привет', 'привет обоим']);
});

test('a computer where nobody was signed in gets session and history by the code on its screen', async () => {
  loseAnswers('/qr-login/(?:inspect|consume)$', '/envelope$');
  const screen = computer.open(ComputerScreen);
  const qrText = await screen.showCode();
  const scanned = await qrOf(phone).inspectLogin(qrText);
  // The scanned request is held by the test, so the approval can be repeated after the restart
  // without scanning again.
  const approval = await surviveDeaths(phone, /decision$/, () =>
    retryUntilReady(() => qrOf(phone).approveLogin(scanned)),
  );
  expect(approval.deaths).toHaveLength(1);
  const transferId = await screen.enter();
  // Until now the computer had no account. Its user id comes from this session and goes along with
  // every later call to its page, so this must precede them.
  await computer.shareSession();
  expect(computer.userId).toBe(phone.userId);

  const serve = () =>
    waitUntil(
      'the phone has served the computer',
      () => retryUntilReady(() => qrOf(phone).advanceLogin()),
      OTHER_SIDE_MS,
    );
  const enter = () =>
    waitUntil(
      'the computer has the history',
      () => retryUntilReady(() => qrOf(computer).loginHistoryReady(transferId)),
      OTHER_SIDE_MS,
    );
  // Run together because the computer waits for a history that the phone has to serve.
  const [served, entered] = await Promise.all([
    surviveDeaths(phone, /^core\.qr_request_approve$/, serve),
    surviveDeaths(computer, /^POST .*complete$/, enter),
  ]);
  expect([served.deaths.length, entered.deaths.length]).toEqual([1, 1]);
  await qrOf(phone).finishPhoneLogin(scanned.id);

  expect(await qrOf(computer).hasTrustedLocalHistory()).toBe(true);
  expect(await trustOf(computer).initialize()).toEqual({ created: false });
  await maintain(phone);
  await computer.transport.send(chatId, 'я за компьютером');
  const texts = ['привет', 'привет обоим', 'я за компьютером'];
  const devices = [phone, laptop, computer, boris];
  expect(await Promise.all(devices.map((device) => device.read(chatId)))).toEqual(devices.map(() => texts));
});

test('a lost device reads nothing more', async () => {
  const { id } = await laptop.transport.identity();
  loseAnswers('/revoke$');
  await retryUntilReady(async () => {
    const { devices } = await trustOf(phone).devices();
    // The answer to the revocation gets lost, so a repetition first asks whether the device is
    // still active and does not revoke it a second time.
    if (devices.some((device) => device.id === id && device.status === 'active')) {
      await trustOf(phone).revokeDevice(id);
    }
  });
  // Both remaining devices do their upkeep before Boris writes, as his next message must no longer
  // be readable on the laptop.
  await Promise.all([maintain(phone), maintain(computer)]);
  await boris.transport.send(chatId, 'без ноутбука');
  for (const device of [phone, computer]) expect(await device.read(chatId)).toContain('без ноутбука');

  // It is still signed in.
  await laptop.restart();
  await expect(laptop.read(chatId)).rejects.toThrow();
  await expect(laptop.transport.send(chatId, 'чужой')).rejects.toThrow();
  await expect(trustOf(laptop).initialize()).rejects.toThrow('Trusted device approval required');
  expect(await boris.read(chatId)).toEqual(await phone.read(chatId));
});
