/*
 * Brings two pieces of work on one device into each other's way at exact points and checks that
 * both still finish. `stopAt` holds a step until `goOn`, and a second transport from `elsewhere`
 * supplies the competing work. The pattern is to hold one piece, bring the other to its half-done
 * state, let the first run into it, then release everything. Boris's history shows whether
 * messages arrived once and in the right order.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { CryptoTransport } from '../../renderer/e2ee/crypto-transport';
import type { Installation } from './installation';
import { interrupt, stopAt } from './interrupt';
import { retryUntilReady } from './retry-until-ready';
import { trustOf } from './trusted-devices';
import { World } from './world';

/** The store refuses most operations while a send or a change of a group is half done. */

const EVENT_POST = /^before POST .*events$/;

let world: World;
let anna: Installation;
let boris: Installation;
let chatId: string;
let otherId: string;

beforeAll(async () => {
  world = await World.start();
  [anna, boris] = await world.registerAll('Анна', 'Борис');
});
beforeEach(async () => {
  anna.restart();
  chatId = await world.createGroup([anna, boris]);
  otherId = await world.createGroup([anna, boris]);
  // Boris joins now, so that he can write into the group at once when a test needs him to be
  // first.
  await boris.read(chatId);
});
afterAll(() => world.close());

/**
 * Another transport on the same installation, so its work meets the same store as that of
 * `anna.transport`.
 */
const elsewhere = () => anna.open(CryptoTransport);

async function beginGroup(): Promise<string> {
  // This creates the chat at the service alone. The group behind it is made later, when
  // `resumeEnrollment` gets to `core.create_group`.
  const group = { title: 'Поход', participantIds: [boris.userId], cryptoMode: 'e2ee_enrolling' };
  return (await anna.client.post('/chats/group', group)).body.chatId;
}

/** Lets the device go on once the store has refused the step, or has let it pass. */
async function awaitRefusal(step: RegExp, first: { goOn(): void }, work: Promise<unknown>): Promise<void> {
  // Set up before the first stop is released, or a quick second attempt could slip past.
  const second = stopAt(anna, step);
  first.goOn();
  // If the store refuses, the retry reaches the step again; if it lets the step pass, the work
  // ends without coming back. Waiting for the retry alone would hang in the second case.
  await Promise.race([second.reached, work]);
  second.goOn();
}

test('what a killed application has left goes on at the next start, though nobody opens its chat', async () => {
  const messageId = await boris.transport.send(otherId, 'видно?');
  await anna.read(otherId);
  const acts = [
    () => anna.transport.send(chatId, 'половина'),
    () => anna.transport.action(otherId, 'reaction', messageId, { emoji: '👍', operation: 'toggle' }),
  ];
  for (const act of acts) {
    // The store has prepared the event, but the application dies before it can go on to post it.
    anna.watch = (step) => (step === 'core.prepare_send' ? 'die after' : 'go on');
    void act();
    await anna.death;
    anna.restart();
    // Nobody opens a window or a chat here: the start and one round of upkeep have to send the
    // rest.
    await trustOf(anna).initialize();
    await trustOf(anna).maintainGroups();
  }
  expect(await boris.read(chatId)).toEqual(['половина']);
  expect(await boris.transport.history(otherId)).toMatchObject([{ reactionUsers: { '👍': [anna.userId] } }]);
});

test('a new chat is set up although a message of another one is on its way', async () => {
  const step = /^before core\.create_group$/;
  const founding = stopAt(anna, step);
  const newId = await beginGroup();
  const creation = retryUntilReady(() => anna.transport.resumeEnrollment(newId));
  await founding.reached;
  // The founding is already held, so the message gets as far as its post and is half done when the
  // founding is let go.
  const posting = stopAt(anna, EVENT_POST);
  const sending = elsewhere().send(chatId, 'тем временем');
  await posting.reached;
  await awaitRefusal(step, founding, creation);
  posting.goOn();
  await Promise.all([sending, creation]);
  expect(await boris.read(chatId)).toEqual(['тем временем']);
  expect(await boris.read(newId)).toEqual([]);
});

test('a message goes out although a change of its group is taken back while it is prepared', async () => {
  const step = /^before core\.prepare_send$/;
  // The message takes its position from the change that is on its way.
  const positioning = stopAt(anna, /^before core\.get_history$/);
  const sending = retryUntilReady(() => anna.transport.send(chatId, 'моё'));
  await positioning.reached;
  const posting = stopAt(anna, EVENT_POST);
  const updating = elsewhere().updateLeaf(chatId);
  await posting.reached;
  const preparing = stopAt(anna, step);
  positioning.goOn();
  await preparing.reached;
  // Boris's message reaches the service while Anna's change of the group is held before its post.
  // The change is now too late and has to be taken back, just when her own message is being
  // prepared.
  await boris.transport.send(chatId, 'раньше');
  await awaitRefusal(step, preparing, sending);
  posting.goOn();
  await Promise.all([sending, updating]);
  expect(await boris.read(chatId)).toEqual(['раньше', 'моё']);
});

test('a message that came too late goes out again although another group is changing', async () => {
  // A message is prepared by this step when its first attempt came too late, so stopping here
  // catches the second attempt.
  const step = /^before core\.prepare_deferred_send$/;
  const preparing = stopAt(anna, /^before core\.prepare_send$/);
  const sending = retryUntilReady(() => anna.transport.send(chatId, 'моё'));
  await preparing.reached;
  const changing = stopAt(anna, /^before core\.prepare_commit$/);
  const updating = elsewhere().updateLeaf(otherId);
  await changing.reached;
  // Boris's message slips in as Anna posts hers, which makes hers too late and forces it to be
  // prepared again.
  interrupt(anna, EVENT_POST, () => boris.transport.send(chatId, 'раньше'));
  const renewing = stopAt(anna, step);
  preparing.goOn();
  await renewing.reached;
  const posting = stopAt(anna, EVENT_POST);
  // The change of the other group now goes on to its own post and stays half done there, so the
  // renewed message meets a busy store.
  changing.goOn();
  await posting.reached;
  await awaitRefusal(step, renewing, sending);
  posting.goOn();
  await Promise.all([sending, updating]);
  // Boris came first, and Anna's message is there once in spite of its two attempts.
  expect(await boris.read(chatId)).toEqual(['раньше', 'моё']);
});
