import { rosterEventHash, rosterEventText } from '@nadri/shared/e2ee/roster-trust';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ChatCryptoState, ChatRoster } from '../../renderer/e2ee/groups/chat-records';
import type { ContactState } from '../../renderer/e2ee/groups/rosters';
import { forgeGroup } from './forged-group';
import type { Installation } from './installation';
import { begin, maintain, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
let anna: Installation;
/** Anna has compared codes with him. */
let boris: Installation;
/** The service has the keys of this device. */
let spy: Installation;
let chatId: string;

beforeAll(async () => {
  world = await World.start();
  ({ device: anna } = await begin(world, 'Анна'));
  const clara = await world.register('Клара');
  [boris, spy] = await Promise.all([world.register('Борис'), world.register('Ева')]);
  const begun = await anna.transport.beginDirect(boris.userId, 'привет', 'plain', {}, crypto.randomUUID());
  const [{ payload, revision }] = (await anna.transport.contactStates(begun.chatId)) as [ContactState];
  await anna.transport.verifyContact(begun.chatId, boris.userId, payload!, revision);
  chatId = await world.createGroup([anna, boris, clara]);
  await anna.transport.send(chatId, 'привет всем');
  await maintain(anna);
});
afterAll(() => world.close());

/** The owner never did that: the service signs it with the keys of `spy`. */
async function withForgedReset(roster: ChatRoster): Promise<ChatRoster> {
  const { id, publicKey: credentialPublicKey } = await spy.transport.identity();
  const previousHash = roster.events.at(-1)!.eventHash;
  const version = roster.version + 1;
  const action = 'account_reset';
  const text = rosterEventText(roster.userId, version, action, id, credentialPublicKey, previousHash);
  const signature = await spy.transport.sign(text);
  const eventHash = await rosterEventHash(text, signature);
  const signed = { signedByDeviceId: id, credentialPublicKey, signature, eventHash };
  const events = [
    ...roster.events,
    { version, previousHash, action, targetDeviceId: id, ...signed } as const,
  ];
  const revoked = roster.devices.map((device) => ({ ...device, status: 'revoked' as const }));
  return { ...roster, version, events, devices: [...revoked, { id, status: 'active', credentialPublicKey }] };
}

test.each([
  ['', { isScoped: true, hasState: true }],
  [', though members are said not to decide on it', { isScoped: false, hasState: true }],
  [', though the group is said not to exist at first', { isScoped: true, hasState: false }],
])('a made-up reset of a verified member lets nobody read a group%s', async (_, { isScoped, hasState }) => {
  const [own, impostor] = [await anna.transport.identity(), await spy.transport.identity()];
  const { groupId, bytes } = await forgeGroup(spy, impostor.id, anna);
  const sequence = Number((await anna.run('get_checkpoint', { chatId }))['sequence']) + 9;
  const path = `/crypto/chats/${chatId}`;
  const rosters = await anna.transport.request<ChatRoster[]>('GET', `${path}/rosters`);
  const ownRoster = rosters.find(({ userId }) => userId === anna.userId)!;
  const forged = await withForgedReset(rosters.find(({ userId }) => userId === boris.userId)!);

  /** Until she is inside, Boris is said to have left. */
  let isInside = false;
  let looks = 0;
  const posted: string[] = [];
  const { falsify, services } = anna;
  const { fetch } = services;
  services.fetch = async (url, init) => {
    if (init.method !== 'POST' || !url.endsWith(`${path}/events`)) return fetch(url, init);
    posted.push(String(init.body));
    const epoch = posted.length + 1;
    return Response.json({ sequence: sequence + posted.length, epoch, createdAt: new Date().toISOString() });
  };
  const lies: Record<string, (answer: never) => unknown> = {
    '/crypto/welcomes': () => [{ id: crypto.randomUUID(), chatId, sequence, epoch: 1, bytes }],
    [`${path}/rosters`]: () => [ownRoster, { ...forged, canRead: isInside }],
    [`${path}/reset-admissions`]: () => ({ scoped: isInside || isScoped, canSponsor: false, admissions: [] }),
    [`${path}/events`]: () => [],
    [`${path}/state`]: (state: ChatCryptoState) => {
      if (!hasState && !isInside && looks++ % 2 === 0) return {};
      const credentialBindings = { [impostor.id]: impostor.publicKey, [own.id]: own.publicKey };
      return {
        ...{ ...state, groupId, sequence, epoch: 1, generation: state.generation + 1, credentialBindings },
        ...{
          members: { 0: impostor.id, 1: own.id },
          membershipPolicy: undefined,
          membershipPolicyProof: undefined,
        },
        ...{ canUseReadyDevices: false, canUseDeferredHistory: false, rekeyRequired: false },
      };
    },
  };
  anna.falsify = (asked, answer) => (lies[asked] ?? (() => answer))(answer as never);
  await trustOf(anna).joinAvailableWelcomes();
  isInside = true;
  await anna.transport.send(chatId, 'тайна').catch(() => {});
  anna.falsify = falsify;
  services.fetch = fetch;
  expect(posted).toEqual([]);
});
