/*
 * Lets several devices write at once while the membership of their group changes, then compares
 * what each has read. Talking, inviting and leaving run side by side, and a device with nobody at
 * it does the upkeep meanwhile. After the last change one more message is written, which marks who
 * is still inside. The histories, the member list and the removed member's local copy are checked
 * against it.
 */
import { isGroupMaterialPending } from '@nadri/shared/e2ee/enrollment-error';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Installation } from './installation';
import { compose, retryUntilReady } from './retry-until-ready';
import { World } from './world';

let world: World;
/** Two devices of Anna, Boris and Clara each. */
let anna: Installation[];
let boris: Installation[];
let clara: Installation[];
let dima: Installation;
let eva: Installation;
let chatId: string;

beforeAll(async () => {
  world = await World.start();
  // The second device belongs to the account of the first, so it has to wait for it. Different
  // accounts are set up side by side.
  const withSibling = async (name: string) => {
    const first = await world.register(name);
    return [first, await world.addDevice(first)];
  };
  [anna, boris, clara, dima, eva] = (await Promise.all([
    withSibling('Анна'),
    withSibling('Борис'),
    withSibling('Клара'),
    world.register('Дима'),
    world.register('Ева'),
  ])) as [Installation[], Installation[], Installation[], Installation, Installation];
  // One device of each account is named here; the second ones have to find their way into the
  // group during the test.
  chatId = await world.createGroup([anna[0]!, boris[0]!, clara[0]!]);
});
afterAll(() => world.close());

const say = (device: Installation, text: string) => compose(device, chatId, text)();

async function chatter(device: Installation, name: string, count: number): Promise<string[]> {
  // The numbers make each text unique, as in 'Анна 1' to 'Анна 4', so a lost or doubled message
  // shows in the comparison.
  const said = Array.from({ length: count }, (_, index) => `${name} ${index + 1}`);
  for (const text of said) await say(device, text);
  return said;
}

/** What every application does in the background, here on a device whose user is away. */
async function maintain({ transport }: Installation, until: Promise<unknown>): Promise<void> {
  let isDone = false;
  void until.finally(() => {
    isDone = true;
  });
  // The flag is looked at between rounds, so this returns up to about a second after the work it
  // accompanies.
  while (!isDone) {
    await transport.resumeEnrollment(chatId).catch((error) => {
      // Keys that have not arrived yet are normal here, and the next round tries again. Any other
      // error ends the test.
      if (!isGroupMaterialPending(error)) throw error;
    });
    await new Promise((resolve) => setTimeout(resolve, 1000));
  }
}

async function invite({ userId }: Installation): Promise<void> {
  const answer = await anna[0]!.client.post(`/chats/${chatId}/participants`, { participantUserId: userId });
  expect(answer.status).toBe(200);
}

test('eight devices of five accounts keep one history while members come and go', async () => {
  // Boris leaves and Dima is removed, so four of the first six devices have to hold the whole
  // history.
  const staying = [...anna, clara[0]!, clara[1]!];
  const talking = Promise.all([
    chatter(anna[0]!, 'Анна', 4),
    chatter(anna[1]!, 'Анна за компьютером', 3),
    chatter(clara[1]!, 'Клара', 3),
    (async () => {
      await invite(dima);
      await invite(eva);
      // Anna adds the newcomers before Dima writes; he can't encrypt for a group he is not in.
      await retryUntilReady(() => anna[0]!.transport.resumeEnrollment(chatId));
      await say(dima, 'Дима здесь');
      await boris[0]!.client.post(`/chats/${chatId}/leave`);
      await say(eva, 'Ева тоже');
      return ['Дима здесь', 'Ева тоже'];
    })(),
  ]);
  // Clara's first device does not talk, so it can play the one whose user is away. It keeps going
  // until all the talkers are done.
  await maintain(clara[0]!, talking);
  const said = await talking;
  // Dima is removed before the next message, which is therefore the one he must not get.
  await anna[0]!.client.delete(`/chats/${chatId}/participants/${dima.userId}`);
  await say(clara[0]!, 'без Димы');

  const [history, ...others] = await Promise.all(staying.map((device) => device.read(chatId)));
  // 4 + 3 + 3 + 2 messages and the last one make 13. Both sides are sorted because nobody can
  // foretell the order among simultaneous senders; the next check wants the same order on each
  // device.
  expect([...history!].sort()).toEqual([...said.flat(), 'без Димы'].sort());
  for (const other of others) expect(other).toEqual(history);
  // Who came later has everything since, in the same order.
  const later = await eva.read(chatId);
  // If Eva has read five messages, they must be the last five of the thirteen. An empty history
  // fails, since `slice(-0)` returns the whole array.
  expect(later).toEqual(history!.slice(-later.length));
  expect(later).toContain('без Димы');

  const state = await anna[0]!.transport.chatState(chatId);
  const expected = await Promise.all(
    [...staying, eva].map(async ({ transport }) => (await transport.identity()).id),
  );
  // The four staying devices and Eva's: both of Boris's and Dima's must be gone.
  expect(Object.values(state!.members).sort()).toEqual(expected.sort());
  // What they have read stays theirs; nothing written since gets there.
  const removed = await dima.transport.localHistory(chatId);
  expect(removed.map(({ textSource }) => textSource)).not.toContain('без Димы');
  await expect(dima.transport.send(chatId, 'я ещё тут')).rejects.toThrow();
});
