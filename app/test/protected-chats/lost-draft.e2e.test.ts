/*
 * Shows that a draft which went with a lost computer doesn't block later drafts for the same chat.
 * The computer writes it after its last backup, a second device restores from that backup, and
 * this one must then write over an entry that it knows just by its revision.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { emptyDraftValue } from '../../renderer/content/draft-value';
import { Desk } from './desk';
import type { Installation } from './installation';
import { begin, signIn, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
let boris: Installation;

beforeAll(async () => {
  world = await World.start();
  boris = await world.register('Борис');
});
afterAll(() => world.close());

test('a draft that was lost with its computer keeps no later one from the other devices', async () => {
  const { device: lost, code } = await begin(world, 'Анна');
  const { chatId } = await lost.transport.beginDirect(boris.userId, 'привет');
  await trustOf(lost).flush();
  // No backup has it any more.
  await lost.selfGroup.write(chatId, 0, crypto.randomUUID(), { ...emptyDraftValue(), text: 'до кражи' });

  const device = await signIn(world, lost);
  await trustOf(device).restore(code);
  const desk = new Desk(device);
  const composer = desk.composer(chatId);
  composer.show();
  // The lost draft was written against revision 0 and so counts as 1. Waiting for it makes sure
  // that the change below comes after it.
  const known = async () => (await device.run('get_draft_journal'))['journal'][chatId]?.server.revision;
  await expect.poll(known, { timeout: 10_000 }).toBe(1);
  composer.change({ text: 'после' });
  // A failed read becomes a string, so the poll goes on.
  const draft = () => device.selfGroup.read(chatId).then(({ value }) => value?.text, String);
  await expect.poll(draft, { timeout: 10_000 }).toBe('после');
  desk.close();
});
