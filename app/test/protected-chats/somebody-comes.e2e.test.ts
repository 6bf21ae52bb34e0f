/*
 * Lets a guest be invited at the moment when a device has read the members of a chat but not yet
 * the state of its group, and checks that what is being sent still arrives. The moment is made by
 * wrapping the fetch of the device's services, which holds the state back until the rosters are
 * answered. The first test does this to a message and a correction, the second to the founding of
 * a group.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Installation } from './installation';
import { World } from './world';

let world: World;
beforeAll(async () => {
  world = await World.start();
});
afterAll(() => world.close());

/** Anna invites somebody after the device has read who takes part in the chat, and before it reads the state of the group. */
function inviteInBetween(
  anna: Installation,
  device: Installation,
  chatId: string,
  guest: Installation,
): void {
  const { services } = device;
  const { fetch } = services;
  let rostersAreRead = () => {};
  const rosters = new Promise<void>((resolve) => {
    rostersAreRead = resolve;
  });
  services.fetch = async (url, init) => {
    // Rosters and state have to be under way together. A device that waited for the state before
    // asking for the rosters would hang here.
    if (url.endsWith(`${chatId}/state`) && init.method === 'GET') {
      await rosters;
      // Put back before the invitation, so that only one read of the state is held and one guest
      // invited.
      services.fetch = fetch;
      await anna.client.post(`/chats/${chatId}/participants`, { participantUserId: guest.userId });
    }
    const answer = await fetch(url, init);
    if (url.endsWith(`${chatId}/rosters`)) rostersAreRead();
    return answer;
  };
}

test.each(['message', 'correction'])('a %s goes out while somebody is being invited', async (what) => {
  const [anna, boris, clara, gleb] = await world.registerAll('Анна', 'Борис', 'Клара', 'Глеб');
  const chatId = await world.createGroup([anna, boris, clara]);
  await boris.read(chatId);
  const messageId = await boris.transport.send(chatId, 'начало');
  inviteInBetween(anna, boris, chatId, gleb);
  const text = { textSource: 'важное', contentFormat: 'plain' };
  await (what === 'correction'
    ? boris.transport.action(chatId, 'edit', messageId, text)
    : boris.transport.send(chatId, text.textSource));
  expect((await clara.read(chatId)).at(-1)).toBe('важное');
});

test('the first message of a new group goes out though somebody who is away is invited at that moment', async () => {
  const [anna, boris, clara, gleb] = await world.registerAll('Анна', 'Борис', 'Клара', 'Глеб');
  // Others have used up his keys.
  const { id } = await gleb.transport.identity();
  // With no key packages left for his device, Gleb can't be added to the group at once, and the
  // message must not wait for him.
  world.service.service.database.run('DELETE FROM keyPackages WHERE deviceId = ?', id);
  const participantIds = [boris, clara].map(({ userId }) => userId);
  const group = { title: 'Поход', participantIds, cryptoMode: 'e2ee_enrolling' };
  const { chatId } = (await anna.client.post('/chats/group', group)).body;
  const { fetch } = anna.services;
  // The group has been founded by then, and its state is read together with the rosters.
  anna.services.fetch = async (url, init) => {
    const answer = await fetch(url, init);
    if (init.method === 'POST' && url.endsWith(`${chatId}/state`)) {
      // The plain fetch has to be back first, because inviteInBetween keeps the current one to
      // restore later. Otherwise it would bring this wrapper back.
      anna.services.fetch = fetch;
      inviteInBetween(anna, anna, chatId, gleb);
    }
    return answer;
  };
  await anna.transport.resumeEnrollment(chatId, 'send');
  await anna.transport.send(chatId, 'важное');
  expect(await boris.read(chatId)).toEqual(['важное']);
});
