/*
 * Checks that a device gets into a group though the welcome meant for it never came or its own
 * state was set back. Time is faked for `Date` and `performance` and moved by hand between rounds
 * of maintenance, so waiting periods pass without real waiting. `expectToRead` gives both sides a
 * turn in each round, because the member who is still there has to bring the other one in.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Installation } from './installation';
import { maintain } from './trusted-devices';
import { World } from './world';

let world: World;

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'], shouldAdvanceTime: true });
  // A token lasts a day here, so the minutes skipped below don't end a session.
  world = await World.start({ accessTokenSeconds: 86_400 });
});
afterEach(async () => {
  await world.close();
  vi.useRealTimers();
});

/** Both applications run for some minutes, and another member writes. */
async function expectToRead(outsider: Installation, member: Installation, chatId: string): Promise<void> {
  for (let round = 0; round < 4; round++) {
    vi.advanceTimersByTime(60_000);
    await maintain(outsider);
    await maintain(member);
  }
  await member.transport.send(chatId, 'Борис, привет');
  expect(await outsider.read(chatId)).toEqual(['Борис, привет']);
}

/** Anna lets Boris in and is gone before the welcome. */
async function letInWithoutWelcome() {
  const [anna, clara, boris] = await world.registerAll('Анна', 'Клара', 'Борис');
  const chatId = await world.createGroup([anna, clara]);
  await clara.read(chatId);
  await anna.client.post(`/chats/${chatId}/participants`, { participantUserId: boris.userId });
  anna.watch = (step) => (/^POST .*welcomes$/.test(step) ? 'die before' : 'go on');
  // Not awaited: Anna dies in the middle of this call, before the request with the welcome goes
  // out.
  void anna.transport.resumeEnrollment(chatId);
  await anna.death;
  return { chatId, clara, boris };
}

test('a newcomer comes in although the member who has let him in is gone before the welcome', async () => {
  const { chatId, clara, boris } = await letInWithoutWelcome();
  await expectToRead(boris, clara, chatId);
});

test('a newcomer who waits for that does not load what the others write again and again', async () => {
  const { chatId, clara, boris } = await letInWithoutWelcome();
  for (const text of ['где Борис?', 'сейчас придёт']) await clara.transport.send(chatId, text);
  let loads = 0;
  boris.watch = (step) => {
    if (/^GET .*\/events/.test(step)) loads++;
    return 'go on';
  };
  // Clara's application gets no turn here, so Boris stays outside for all five minutes; what she
  // wrote is loaded once, not five times.
  for (let minute = 0; minute < 5; minute++) {
    vi.advanceTimersByTime(60_000);
    await maintain(boris);
    await boris.transport.history(chatId);
  }
  expect(loads).toBe(1);
});

test('a computer that was set back to last week’s disk backup comes into the chats that are newer', async () => {
  const [anna, clara, boris] = await world.registerAll('Анна', 'Клара', 'Борис');
  let chatId = '';
  // The chat is made inside the callback, so it is newer than the state to which Boris goes back.
  await world.setBack([boris], async () => {
    chatId = await world.createGroup([anna, clara, boris]);
    await boris.read(chatId);
  });
  await expectToRead(boris, clara, chatId);
});
