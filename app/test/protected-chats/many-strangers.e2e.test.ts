/*
 * Lets ten strangers write to one shop that has been opened once, then checks that the shop reads
 * them all when it is opened again and can answer a second ten. The world and the shop are shared
 * by both tests. Strangers register at the same time but write one after another, so the text with
 * number n belongs to the chat at index n. The second test uses another device of the shop, whose
 * keys are deleted from the service's database before somebody writes.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Installation } from './installation';
import { begin, trustOf } from './trusted-devices';
import { World } from './world';

/** More than the keys that somebody leaves with the service at first. */
const STRANGERS = 10;

let world: World;
let shop: Installation;

beforeAll(async () => {
  world = await World.start();
  shop = (await begin(world, 'Мастерская')).device;
  await open();
});
afterAll(() => world?.close());

/** As the application does after its start, in this order. */
async function open() {
  const trust = trustOf(shop) as ReturnType<typeof trustOf> & { historyRevision: number };
  await trust.ensureKeyPackage();
  await trust.joinAvailableWelcomes();
  // Taken after the welcomes, so that hasRead tells only whether maintainGroups itself raised the
  // revision.
  const before = trust.historyRevision;
  await trust.maintainGroups();
  return { hasRead: trust.historyRevision > before };
}

/** Each writes for the first time and closes the application. */
async function strangersWrite(count: number): Promise<string[]> {
  const strangers = await Promise.all(Array.from({ length: count }, () => world.register('Клиент')));
  const chatIds: string[] = [];
  for (const [number, { transport }] of strangers.entries()) {
    const { chatId } = await transport.beginDirect(shop.userId, `Скрипят тормоза ${number}`);
    chatIds.push(chatId);
  }
  return chatIds;
}

test('who comes back to many strangers sees what each of them wants, and next time can answer them all', async () => {
  const first = await strangersWrite(STRANGERS);
  expect(await open()).toEqual({ hasRead: true });
  const previews = await shop.transport.localPreviews(first);
  // A chat without a preview gives undefined here, so the comparison below fails for it instead of
  // throwing.
  const texts = first.map((chatId) => previews[chatId]?.textSource);
  expect(texts).toEqual(first.map((_, number) => `Скрипят тормоза ${number}`));

  const second = await strangersWrite(STRANGERS);
  await open();
  // Needs no expectation: a send that rejects fails the test.
  for (const chatId of second) await shop.transport.send(chatId, 'Приезжайте');
});

test('a second computer that nobody has let in yet does not take a chat for empty', async () => {
  const second = await world.addDevice(shop);
  // Others have used up its keys.
  const { database } = world.service.service;
  const { id } = await second.transport.identity();
  database.run('DELETE FROM keyPackages WHERE deviceId = ?', id);
  const [chatId] = await strangersWrite(1);
  expect((await second.transport.history(chatId!)).pendingMaterial).toBe(true);
});
