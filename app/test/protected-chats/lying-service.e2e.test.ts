import { TestAccount } from '@nadri/shared/e2ee/roster-fixture';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { ChatCryptoState, ChatRoster, CryptoEvent } from '../../renderer/e2ee/chat-records';
import type { Installation } from './installation';
import { World } from './world';

vi.setConfig({ testTimeout: 300_000, hookTimeout: 300_000 });

let world: World;
let anna: Installation;
let boris: Installation;
let borisLaptop: Installation;
let chatId: string;

const idOf = async ({ transport }: Installation) => (await transport.identity()).id;

beforeAll(async () => {
  world = await World.start();
  [anna, boris] = await Promise.all([world.register('Анна'), world.register('Борис')]);
  borisLaptop = await world.addDevice(boris);
  chatId = (await anna.transport.beginDirect(boris.userId, 'привет', 'plain', {}, crypto.randomUUID()))
    .chatId;
  await boris.transport.send(chatId, 'один');
  await boris.transport.send(chatId, 'два');
});
afterAll(() => world.close());

type Lie<T> = (answer: T, ids: { boris: string; laptop: string }) => unknown;

const aboutRosters =
  (lie: (roster: ChatRoster, ids: { boris: string; laptop: string }) => object): Lie<ChatRoster[]> =>
  (rosters, ids) =>
    rosters.map((roster) => (roster.userId === boris.userId ? { ...roster, ...lie(roster, ids) } : roster));

const lies: [what: string, path: string, lie: Lie<never>, refusal: string][] = [
  [
    'a device that nobody has signed for',
    'rosters',
    aboutRosters(({ version, events, devices }) => {
      const last = events.at(-1)!;
      const targetDeviceId = crypto.randomUUID();
      const forged = { ...last, version: version + 1, previousHash: last.eventHash, targetDeviceId };
      const device = { ...devices[0]!, id: targetDeviceId, credentialPublicKey: last.credentialPublicKey! };
      return { version: version + 1, events: [...events, forged], devices: [...devices, device] };
    }),
    'SECURITY_ROSTER_SIGNATURE',
  ],
  [
    'another key for the same device',
    'rosters',
    aboutRosters((_, ids) => {
      const impostor = new TestAccount(boris.userId);
      impostor.add(undefined, ids.boris);
      return impostor.roster;
    }),
    'SECURITY_IDENTITY_CHANGED_OR_ROLLBACK',
  ],
  [
    'an older record of the devices',
    'rosters',
    aboutRosters(({ events, devices }, ids) => ({
      version: 1,
      events: events.slice(0, 1),
      devices: devices.filter(({ id }) => id === ids.boris),
    })),
    'SECURITY_ROSTER_ROLLBACK',
  ],
  [
    "a member who claims another member's device",
    'rosters',
    (rosters: ChatRoster[], ids) => {
      const stranger = new TestAccount();
      stranger.add(undefined, ids.boris);
      return [...rosters, { ...stranger.roster, canRead: true }];
    },
    'SECURITY_CHAT_ROSTER',
  ],
  [
    'a group without the policy that it has had',
    'state',
    (state: ChatCryptoState) => ({ ...state, membershipPolicy: undefined, membershipPolicyProof: undefined }),
    'SECURITY_GROUP_POLICY_ROLLBACK',
  ],
  ['events in another order', 'events', (events: CryptoEvent[]) => [...events].reverse(), 'MLS event gap'],
  [
    'a gap where an event was left out',
    'events',
    (events: CryptoEvent[]) => events.slice(1),
    'MLS event gap',
  ],
  [
    'a message in the place of another one',
    'events',
    ([first, second, ...rest]: CryptoEvent[]) => [
      { ...first!, bytes: second!.bytes },
      { ...second!, bytes: first!.bytes },
      ...rest,
    ],
    'SECURITY_APPLICATION_EVENT',
  ],
  [
    'an event of a device outside the chat',
    'events',
    (events: CryptoEvent[]) => events.map((event) => ({ ...event, senderDeviceId: crypto.randomUUID() })),
    'SECURITY_UNTRUSTED_SENDER',
  ],
  [
    'an event in the name of another device',
    'events',
    (events: CryptoEvent[], { laptop }) => events.map((event) => ({ ...event, senderDeviceId: laptop })),
    'SECURITY_MLS_SENDER_MISMATCH',
  ],
  [
    'a message passed off as a deletion by a moderator',
    'events',
    (events: CryptoEvent[]) =>
      events.map((event) => ({ ...event, applicationKind: 'delete', moderation: true })),
    'SECURITY_APPLICATION_EVENT',
  ],
] as [string, string, Lie<never>, string][];

const standing = async () => [
  await anna.run('get_checkpoint', { chatId }),
  await anna.run('get_history', { chatId }),
];

test.each(lies)('%s: refused, and nothing changes', async (_, path, lie, refusal) => {
  const ids = { boris: await idOf(boris), laptop: await idOf(borisLaptop) };
  const before = await standing();
  anna.falsify = (asked, answer) =>
    asked === `/crypto/chats/${chatId}/${path}` && (answer as unknown[]).length !== 0
      ? lie(answer as never, ids)
      : answer;
  await expect(anna.transport.sync(chatId)).rejects.toThrow(refusal);
  expect(await standing()).toEqual(before);
  if (path !== 'events') {
    await expect(anna.transport.send(chatId, 'тайна')).rejects.toThrow('SECURITY_');
    expect(await anna.run('pending_send')).toEqual({ pending: null });
  }
  anna.falsify = (_, answer) => answer;
});

test('once the service tells the truth again, the chat goes on', async () => {
  expect(await anna.read(chatId)).toEqual(['привет', 'один', 'два']);
});
