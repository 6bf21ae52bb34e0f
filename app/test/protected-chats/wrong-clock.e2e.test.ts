/*
 * Moves both devices through a history transfer in one process while one of them has a wrong
 * clock. Date.now is mocked to return the true time plus `lead`, and `withClock` sets that lead
 * for the length of one step, so two devices in the same process can seem to have different
 * clocks. The world gets the unmocked clock. Because `lead` and the noted service time are global,
 * steps of the two devices must be awaited one after the other and must not overlap.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import {
  exportLoginPublicKey,
  generateLoginKeyPair,
  loginQrText,
  openLoginEnvelope,
  postQrLogin,
  type QrLoginRequest,
} from '../../renderer/e2ee/devices/qr-login';
import { begin, pageOf, qrLoginOf, signIn, trustOf } from './trusted-devices';
import { World } from './world';

const HOUR = 3_600_000;
/**
 * Bound before the spy is installed, so this stays the true time. If the mock read Date.now
 * itself, it would call itself without end.
 */
const now = Date.now.bind(Date);
/**
 * Milliseconds that Date.now runs ahead of the true time; negative means behind. Three hours ahead
 * is 10,800,000.
 */
let lead = 0;
let world: World;

/** As a page knows it from each response of the service; only https addresses count otherwise. */
const knowServiceTime = (ago = 0) =>
  Object.assign(globalThis, {
    __nadriDeviceProofClocks: new Map([
      ['', { serverTime: now() - ago, observedAt: performance.now() - ago, localTime: Date.now() - ago }],
    ]),
  });

beforeAll(async () => {
  // Shifts Date.now alone. performance.now() and `new Date()` without arguments keep following the
  // real clock.
  vi.spyOn(Date, 'now').mockImplementation(() => now() + lead);
  world = await World.start({ clock: now } as object);
});
afterAll(async () => {
  Reflect.deleteProperty(globalThis, '__nadriDeviceProofClocks');
  vi.restoreAllMocks();
  await world.close();
});

/** What happens on a computer whose clock is wrong. */
async function withClock<T>(hours: number, work: () => Promise<T>): Promise<T> {
  // Noted while `lead` is still 0, so localTime equals the service's time and the clock seems to
  // jump right afterwards.
  knowServiceTime();
  lead = hours * HOUR;
  // Resets when the work rejects, too, or a failed step would shift the clock for the tests after
  // it. The lead goes back to 0 and not to its former value, so calls cannot be nested.
  return work().finally(() => {
    lead = 0;
  });
}

test.each([
  ['new', 3],
  ['new', -3],
  ['trusted', 3],
  ['trusted', -3],
])(
  'the history comes by codes although the clock of the %s computer is %d hours ahead',
  async (wrong, hours) => {
    const { device: trusted } = await begin(world, 'Анна');
    const boris = await world.register('Борис');
    const { chatId } = await trusted.transport.beginDirect(boris.userId, 'привет');
    const fresh = await signIn(world, trusted);
    // `here` is the trusted computer, `there` the new one. One of them gets the hours and the
    // other gets 0, but both pass through withClock, which also renews the noted service time.
    const here = <T>(work: () => Promise<T>) => withClock(wrong === 'trusted' ? hours : 0, work);
    const there = <T>(work: () => Promise<T>) => withClock(wrong === 'new' ? hours : 0, work);

    await there(() =>
      expect(trustOf(fresh).initialize()).rejects.toThrow('Trusted device approval required'),
    );
    const request = await there(() => trustOf(fresh).createTransfer());
    const code = await trustOf(fresh).fingerprint(request);
    // The trusted computer approves by handing in the code derived from the new computer's
    // request, as a person would carry it across.
    await here(async () => {
      const [listed] = await trustOf(trusted).pending();
      await trustOf(trusted).decide(listed!, true, code);
    });
    await there(async () => {
      await trustOf(fresh).ensureRecoveryKey();
      await trustOf(fresh).ensureKeyPackage();
    });
    // Comes after the new computer has made its keys. The code returned here is what
    // consumeTransfer needs on the other side.
    const { confirmationCode } = await here(async () => {
      const [accepted] = await trustOf(trusted).pending();
      return trustOf(trusted).finishAccepted(accepted!);
    });
    expect(await there(() => trustOf(fresh).consumeTransfer(confirmationCode))).toEqual({ completed: true });
    expect(await there(() => fresh.read(chatId))).toEqual(['привет']);
  },
);

test.each([
  ['phone', 3],
  ['computer', 3],
  ['computer', -3],
])('the history comes by QR although the clock of the %s is %d hours ahead', async (wrong, hours) => {
  const { device: phone } = await begin(world, 'Анна');
  const boris = await world.register('Борис');
  const { chatId } = await phone.transport.beginDirect(boris.userId, 'привет');
  const computer = await signIn(world, phone);
  const here = <T>(work: () => Promise<T>) => withClock(wrong === 'phone' ? hours : 0, work);
  const there = <T>(work: () => Promise<T>) => withClock(wrong === 'computer' ? hours : 0, work);

  const page = pageOf(computer);
  const keys = await generateLoginKeyPair();
  const publicKey = await exportLoginPublicKey(keys);
  const token = computer.client.accessToken;
  const shown = await postQrLogin<QrLoginRequest>('create-history', { publicKey }, token, page);
  const { id } = shown;
  await here(async () => qrLoginOf(phone).approveLogin(await qrLoginOf(phone).inspectLogin(loginQrText(id))));
  const { ciphertext } = await postQrLogin<QrLoginRequest>('poll-history', { id }, token, page);
  // The computer's page allows for its clock.
  const invitation = await openLoginEnvelope(shown, keys, ciphertext!, now());
  // The invitation was opened above with the true time given explicitly, since no lead is set
  // outside `here` and `there`. From here on the computer works by its own clock again.
  const request = await there(() => qrLoginOf(computer).createTransfer(JSON.stringify(invitation), id));
  const isReady = () => there(() => qrLoginOf(computer).loginHistoryReady(request.id));
  // Readiness is asked before each advance, so the phone stops as soon as the history is there.
  // After three rounds the loop ends quietly, and the read below is what fails.
  for (let step = 0; step < 3 && !(await isReady()); step++) {
    await here(() => qrLoginOf(phone).advanceLogin());
  }
  expect(await there(() => computer.read(chatId))).toEqual(['привет']);
});

test('files that take minutes go up together from a computer whose clock is an hour behind', async () => {
  const [anna, boris] = await world.registerAll('Анна', 'Борис');
  const chatId = await world.createGroup([anna, boris]);
  const { fetch } = anna.services;
  // Runs while the lead is -1 hour, so the noted localTime is 3,600,000 ms less than serverTime.
  // After a PUT all three readings are 90 seconds old; after other requests they are fresh.
  anna.services.fetch = async (url, init) => {
    const response = await fetch(url, init);
    // Each file takes longer than the page trusts the last time that it has heard.
    knowServiceTime(init.method === 'PUT' ? 90_000 : 0);
    return response;
  };
  const items = ['первый', 'второй'].map((name) => ({
    file: new File([name], `${name}.txt`),
    displayMode: 'file' as const,
  }));
  await withClock(-1, () => anna.transport.sendAttachments(chatId, 'два файла', items));
  expect(await boris.read(chatId)).toEqual(['два файла']);
});
