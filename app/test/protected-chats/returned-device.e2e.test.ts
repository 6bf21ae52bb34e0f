/*
 * A tablet writes while it is unconfirmed or revoked, and the tests check what leaves it once it
 * is trusted. What was written on a new device goes out by itself; what was written on a revoked
 * one waits until its user sends it again. Each test sets the shared tablet before it opens a
 * window, since the helpers below read tablet, window and chatId at the time they are called. Both
 * groups are made anew for each test, so texts do not carry over.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { ChatWindow, playPage } from './chat-window';
import { Gate } from './gate';
import type { Installation } from './installation';
import { begin, maintain, signIn, trustOf } from './trusted-devices';
import { World } from './world';

/** Olga has given her tablet away, and revoked it. Somebody writes on it before she has it back. */

let world: World;
let olga: Installation;
let nastya: Installation;
let code: string;
let chatId: string;
let otherId: string;
let tablet: Installation;
let window: ChatWindow;
let isSilent = false;

beforeAll(async () => {
  playPage();
  for (const name of ['info', 'warn', 'error'] as const) vi.spyOn(console, name).mockImplementation(() => {});
  world = await World.start();
  ({ device: olga, code } = await begin(world, 'Ольга'));
  nastya = await world.register('Настя');
});
beforeEach(async () => {
  chatId = await world.createGroup([olga, nastya]);
  otherId = await world.createGroup([olga, nastya]);
});
afterAll(() => world.close());

const openWindow = () => {
  // Opening a window also ends the silence, so a restart brings the connection back.
  isSilent = false;
  const { fetch } = tablet.services;
  // The flag is read at each request. Once it is set, later requests get a promise that never
  // settles, as if the service did not answer.
  tablet.services.fetch = (...request) => (isSilent ? new Promise(() => {}) : fetch(...request));
  window = new ChatWindow(tablet, 'Ольга');
};
const restart = () => {
  window.close();
  tablet.restart();
  openWindow();
};
const shown = (text: string) => {
  const { messages } = window.chats.conversation(chatId).state.getState();
  return messages.find((message) => message.text === text);
};
/**
 * Returns the polling assertion itself, so the caller adds the matcher and has to await it. A
 * message not shown yet counts as undefined.
 */
const failureOf = (text: string) => expect.poll(() => shown(text)?.outbox?.failureCode);
const arrived = () => expect.poll(() => nastya.read(chatId));
/**
 * Counts the entries that hold changes: two of them cut the text into three pieces, and one less
 * than that is 2.
 */
const begun = async () =>
  JSON.stringify(await tablet.run('get_draft_journal')).split('"changes":{').length - 1;

async function connectByCodes(): Promise<void> {
  const [home, away] = [new Gate(olga), new Gate(tablet)];
  await away.pass();
  await away.trust.sendRequest();
  await home.pass();
  home.trust.typeRequestCode(away.state.outgoingCode);
  await home.trust.acceptRequest();
  // The tablet learns of the acceptance, the home device then prepares the transfer, and the
  // tablet looks once more. Only after that is the transfer code read.
  for (const gate of [away, home, away]) await gate.pass();
  await away.trust.receiveHistory(home.state.transferCode);
  for (const gate of [away, home]) {
    await gate.pass();
    gate.stop();
  }
}

test('what is written on a new computer goes out by itself once it is confirmed', async () => {
  tablet = await signIn(world, olga);
  openWindow();
  window.open(chatId);
  await window.write(chatId, 'раз');
  await failureOf('раз').toBe('SEND_DEVICE_UNCONFIRMED');
  await connectByCodes();
  await arrived().toEqual(['раз']);
  window.close();
});

test.each([
  ['by codes', connectByCodes],
  ['by the recovery set', () => trustOf(tablet).restore(code)],
])(
  'nothing goes out by itself that was written on a revoked device, once it is back %s',
  async (_, comeBack) => {
    tablet = await world.addDevice(olga);
    await trustOf(tablet).initialize();
    await maintain(olga);
    for (const text of ['первое', 'второе']) await olga.transport.send(chatId, text);
    openWindow();
    const conversation = window.open(chatId);
    await expect.poll(() => shown('второе')).toBeDefined();

    await trustOf(olga).revokeDevice((await tablet.transport.identity()).id);
    // Whoever has the device may also keep the service from saying so.
    const faults = world.service.faults!;
    // The list of devices stays unavailable, yet the failure must still name the revocation, so it
    // has to be learnt in another way.
    faults.add({ method: 'GET', path: '/crypto/devices$', status: 503, times: 1_000 });
    await window.write(chatId, 'раз');
    await failureOf('раз').toBe('SEND_DEVICE_REVOKED');
    faults.clear();
    // A wrong guess already gives the device another identity, under which files wait for the next one.
    await expect(trustOf(tablet).restore('1234')).rejects.toThrow();
    const item = { file: new File(['запись'], 'голос.ogg'), displayMode: 'file' as const };
    await expect(tablet.transport.sendAttachments(chatId, 'файл', [item])).rejects.toThrow();
    // The application ends before the service answers.
    isSilent = true;
    // Neither call is awaited, as the silent service never lets them finish; the test waits for
    // their journal entries instead.
    conversation.forward([shown('первое')!.id], otherId, () => 'Ольга').catch(() => {});
    conversation.deleteMessages([shown('второе')!.id]).catch(() => {});
    await expect.poll(begun).toBe(2);
    restart();
    // After the restart both entries are gone, so the forward and the deletion are dropped and not
    // taken up again.
    await expect.poll(begun).toBe(0);

    // Whoever has the device may ask for trust, and write on.
    await trustOf(tablet).createTransfer();
    window.open(chatId);
    await window.write(chatId, 'два');
    await failureOf('два').toBe('SEND_DEVICE_REVOKED');

    await comeBack();
    restart();
    window.open(chatId);
    await window.write(chatId, 'это я');
    // The new message arrives alone: neither "раз" nor "два" nor the file has gone out before it.
    await arrived().toEqual(['первое', 'второе', 'это я']);
    // An explicit retry by the user sends this one message, and it lands behind the newer one.
    await window.chats.conversation(chatId).retrySend(shown('раз')!);
    await arrived().toEqual(['первое', 'второе', 'это я', 'раз']);
    expect(await nastya.read(otherId)).toEqual([]);
    window.close();
  },
);
