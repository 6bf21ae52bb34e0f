/*
 * Plays a community's change of owner between two installations on one started service. Anna
 * founds it, lets Boris in and closes its first channel to a role before she writes there;
 * HandOver then runs with her credentials and her transport. Afterwards Boris has to write in that
 * channel and read nothing older, while Anna no longer finds the chat.
 */
import { createCommunitiesClient } from '@nadri/api-client';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { HandOver } from '../../renderer/communities/hand-over';
import type { Installation } from './installation';
import { World } from './world';

let world: World;
let anna: Installation;
let boris: Installation;

beforeAll(async () => {
  world = await World.start();
  [anna, boris] = await world.registerAll('Анна', 'Борис');
});
afterAll(() => world.close());

test('whoever takes over a community writes in a channel that only the old owner could see', async () => {
  const name = 'Двор';
  const fields = { name, description: null, cryptoMode: 'e2ee_enrolling' };
  const { community } = (await anna.client.post('/communities', fields)).body;
  const path = `/communities/${community.id}`;
  const { invite } = (await anna.client.post(`${path}/invites`, {})).body;
  await boris.client.post(`/invites/${invite.token}/accept`);
  const { roles } = (await anna.client.get(`${path}/roles`)).body;
  const [{ id, chatId }] = community.channels;
  const closed = { targetType: 'role', targetId: roles[0].id, allow: [], deny: ['VIEW_CHANNEL'] };
  // The channel is closed before anything is written, because Boris has already joined: with the
  // order turned round he could have been let into the chat along with Anna.
  await anna.client.put(`${path}/channels/${id}/permission-overrides`, closed);
  await anna.transport.resumeEnrollment(chatId);
  await anna.transport.send(chatId, 'только для меня');

  const handOver = new HandOver({
    userId: anna.userId,
    communitiesApi: createCommunitiesClient(anna.client.origin, {
      Authorization: `Bearer ${anna.client.accessToken}`,
    }),
    storage: { getItem: () => null, setItem() {}, removeItem() {} },
    admitBeforeLeaving: (...asked) => anna.transport.admitBeforeLeaving(...asked),
    allSent: async () => {},
  });
  // isWanted agrees throughout, so nothing here calls the handover off halfway.
  await handOver.run({ id: community.id, name }, boris.userId, { tell() {}, isWanted: () => true });

  await boris.transport.send(chatId, 'теперь он мой');
  // What was written before isn't for him.
  expect(await boris.read(chatId)).toEqual(['теперь он мой']);
  expect((await anna.client.get(`/chats/${chatId}`)).status).toBe(404);
});
