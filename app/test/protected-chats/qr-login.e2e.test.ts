/*
 * Plays how a new computer gets its session and the history from a phone that is already trusted.
 * The computer shows a public key, the phone inspects and approves the request, and the computer
 * opens the envelope, redeems the request for tokens and asks for a transfer, which both sides
 * then carry forward in turns. Some tests go through the login itself, while others start from a
 * computer that has signed in already. World and phone are shared, so invitations and devices of
 * one test are still there in the next.
 */
import { TestClient } from '@nadri/local-service/testing/client';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  exportLoginPublicKey,
  generateLoginKeyPair,
  HISTORY_DECLINED,
  LOGIN_KEY_CHANGED,
  loginEnvelopeCode,
  loginKeyDigest,
  loginQrText,
  openLoginEnvelope,
  postQrLogin,
  type QrLoginRequest,
} from '../../renderer/e2ee/devices/qr-login';
import type { Installation } from './installation';
import { surviveDeaths } from './many-deaths';
import { begin, pageOf, qrLoginOf, signIn, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
let phone: Installation;
let boris: Installation;
let chatId: string;

beforeAll(async () => {
  world = await World.start();
  ({ device: phone } = await begin(world, 'Анна'));
  boris = await world.register('Борис');
  const begun = await phone.transport.beginDirect(boris.userId, 'привет');
  chatId = begun.chatId;
});
afterAll(() => world.close());

/** Nobody is signed in there yet: only the service's address is known. */
async function showCode() {
  const stranger = new TestClient(world.service.origin);
  const services = {
    ...phone.services,
    // Requests of the page go through the plain fetch, not through that of the phone, whose other
    // services it borrows.
    fetch: (url: string, init: RequestInit) => fetch(url, init),
    scope: {},
  };
  const page = pageOf({ client: stranger, services });
  const keys = await generateLoginKeyPair();
  const publicKey = await exportLoginPublicKey(keys);
  const shown = await postQrLogin<QrLoginRequest>('create', { publicKey }, null, page);
  return { stranger, page, keys, shown };
}

test('a computer signs in by the code on its screen and has the history', async () => {
  const { stranger, page, keys, shown } = await showCode();
  const scanned = await qrLoginOf(phone).inspectLogin(loginQrText(shown.id));
  // Each side computes the code from its own copy of the request, so equal codes show that both
  // hold the same one.
  expect(await loginEnvelopeCode(scanned)).toBe(await loginEnvelopeCode(shown));
  const approval = await surviveDeaths(phone, /qr_invitation_create$|decision$/, () =>
    qrLoginOf(phone).approveLogin(scanned),
  );
  // The pattern names two steps, the creation of the invitation and the decision, and the count
  // shows that the approval was interrupted at both and still came to its end.
  expect(approval.deaths).toHaveLength(2);

  const { id } = shown;
  const { ciphertext } = await postQrLogin<QrLoginRequest>('poll', { id }, null, page);
  // Opened with the key pair made in `showCode`, of which the service was sent only the public
  // half.
  const invitation = await openLoginEnvelope(shown, keys, ciphertext!);
  const tokens = await postQrLogin<{ accessToken: string; refreshToken: string }>(
    'consume',
    { id },
    null,
    page,
  );
  // The client takes tokens in the form of a whole answer, so they are wrapped in one.
  stranger.useTokens({ status: 200, body: tokens, headers: new Headers() });
  expect(stranger.id).toBe(invitation.userId);

  const computer = world.install(stranger);
  // The installation goes on with the scope of the login page, so what the page has put there
  // during the login stays within reach.
  computer.services = { ...computer.services, scope: page.scope };
  expect(await qrLoginOf(computer).hasTrustedLocalHistory()).toBe(false);
  const request = await qrLoginOf(computer).createTransfer(JSON.stringify(invitation), id);
  const isReady = () => qrLoginOf(computer).loginHistoryReady(request.id);
  // The phone needs several passes, and `false` means that it is not done yet. Here the first two
  // give false, with the computer asking in between, and only the third gives true.
  expect(await qrLoginOf(phone).advanceLogin()).toBe(false);
  expect(await isReady()).toBe(false);
  expect(await qrLoginOf(phone).advanceLogin()).toBe(false);
  // The computer takes the offer just as the phone repeats it.
  const { fetch: send } = phone.services;
  phone.services.fetch = async (url, init) => {
    // The question is asked before the request goes out, so the computer is ready although this
    // repetition has not reached the service yet.
    if (url.endsWith('/envelope')) expect(await isReady()).toBe(true);
    return send(url, init);
  };
  expect(await qrLoginOf(phone).advanceLogin()).toBe(true);
  phone.services.fetch = send;
  await qrLoginOf(computer).acknowledgeLogin(id);
  expect(await qrLoginOf(phone).phoneLoginStatus(id)).toEqual({ status: 'completed' });
  // Another pass after the end reports the same and breaks nothing.
  expect(await qrLoginOf(phone).advanceLogin()).toBe(true);
  expect(await computer.read(chatId)).toEqual(['привет']);
  expect(await qrLoginOf(computer).hasTrustedLocalHistory()).toBe(true);
});

test('a phone refuses a key that the service has put in the place of the one in the code', async () => {
  const { shown } = await showCode();
  // The digest of the true key travels in the code itself, past the service, which gives the phone
  // something to compare the answer with.
  const qrText = loginQrText(shown.id, await loginKeyDigest(shown.publicKey));
  const publicKey = await exportLoginPublicKey(await generateLoginKeyPair());
  // Only the answer to the inspection is changed, and in it only the key.
  phone.falsify = (path, answer) =>
    path === '/crypto/qr-login/inspect' ? { ...(answer as QrLoginRequest), publicKey } : answer;
  await expect(qrLoginOf(phone).inspectLogin(qrText)).rejects.toThrow(LOGIN_KEY_CHANGED);
  // The same code works once the answer is true again, so the refusal has not used it up.
  phone.falsify = (_, answer) => answer;
  expect(await qrLoginOf(phone).inspectLogin(qrText)).toMatchObject({ publicKey: shown.publicKey });
});

test('a scanned code whose request never reached the service stands in the way of no other road', async () => {
  const computer = await signIn(world, phone);
  const askInVain = async (invitation: object) => {
    // The pattern is anchored at both ends, so it fits the creation of a transfer and no longer
    // path. The expected 503 shows that the attempt failed because of this fault and not for
    // another reason.
    world.service.faults!.add({ path: '^/crypto/transfers$', method: 'POST', status: 503 });
    await expect(trustOf(computer).createTransfer(JSON.stringify(invitation))).rejects.toThrow(' 503:');
  };
  for (let scan = 0; scan < 2; scan++) {
    // The phone is shared by the tests and goes through this loop twice, so an invitation that is
    // still open is withdrawn before the next one is made.
    await trustOf(phone).cancelQrInvitation();
    await askInVain((await trustOf(phone).createQrInvitation()).invitation);
  }
  // Asked without an invitation after two failed scans: the request must go through and must not
  // be tied to either code.
  const request = await trustOf(computer).createTransfer();
  expect(await trustOf(phone).matchesQr(request)).toBe(false);
});

test('who has asked by codes in vain can have the code on the screen scanned', async () => {
  const computer = await signIn(world, phone);
  // This request without a code stays undecided while the one with the scanned code follows.
  await trustOf(computer).createTransfer();
  await trustOf(phone).cancelQrInvitation();
  const { invitation } = await trustOf(phone).createQrInvitation();
  const request = await trustOf(computer).createTransfer(JSON.stringify(invitation));
  // Neither side can finish alone: each round in which the phone is not done lets the computer
  // take its next step.
  while (!(await qrLoginOf(phone).advanceLogin())) await qrLoginOf(computer).loginHistoryReady(request.id);
  expect(await computer.read(chatId)).toEqual(['привет']);
});

test('a computer hears that its user has declined the history after all', async () => {
  const computer = await signIn(world, phone);
  await trustOf(phone).cancelQrInvitation();
  const { invitation } = await trustOf(phone).createQrInvitation();
  const request = await trustOf(computer).createTransfer(JSON.stringify(invitation));
  expect(await qrLoginOf(computer).loginHistoryReady(request.id)).toBe(false);
  await trustOf(phone).decide(request, false, undefined, true);
  // A refusal rejects, whereas waiting gives `false` as above, so the computer can tell the two
  // apart.
  await expect(qrLoginOf(computer).loginHistoryReady(request.id)).rejects.toThrow(HISTORY_DECLINED);
});
