/*
 * Supplies false answers of the service and the two checks that put them to a listening device.
 * Both checks use the listener's `falsify` hook: it gets the path asked for and the true answer,
 * and what it returns is what the device sees. What `lies` holds must be refused with a given code
 * and leave the device's records as they were, while `forgeries` are passed over in silence and
 * the chat goes on. A check that passes puts the old hook back, so the next one can use the same
 * chat.
 */
import { TestAccount } from '@nadri/shared/e2ee/roster-fixture';
import { expect } from 'vitest';
import type { ChatCryptoState, ChatRoster, CryptoEvent } from '../../renderer/e2ee/chat-records';
import { type Device, textsOf } from './device';

/** Whom the service lies about: an account with two devices, whose first one has written. */
interface Speaker {
  userId: string;
  deviceId: string;
  siblingId: string;
}

type Lie<T> = (answer: T, speaker: Speaker) => unknown;

/**
 * Narrows a lie to the speaker's roster: the fields that `lie` returns replace those of the true
 * one, and the rosters of other accounts pass unchanged.
 */
const aboutRosters =
  (lie: (roster: ChatRoster, speaker: Speaker) => object): Lie<ChatRoster[]> =>
  (rosters, speaker) =>
    rosters.map((roster) =>
      roster.userId === speaker.userId ? { ...roster, ...lie(roster, speaker) } : roster,
    );

/** Each with the code that refuses it. */
export const lies: [what: string, path: string, lie: Lie<never>, refusal: string][] = [
  [
    'a device that nobody has signed for',
    'rosters',
    aboutRosters(({ version, events, devices }) => {
      // The forged event continues the chain correctly in number and hash, so after version 2 it
      // becomes version 3. Everything else is copied from the last event, which was signed for
      // another device, and so the signature is what gives it away.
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
    aboutRosters((_, { userId, deviceId }) => {
      // The account and device ids are the true ones and just the keys are new. The roster agrees
      // with itself, so it takes what the listener remembers to tell it apart.
      const impostor = new TestAccount(userId);
      impostor.add(undefined, deviceId);
      return impostor.roster;
    }),
    'SECURITY_IDENTITY_CHANGED_OR_ROLLBACK',
  ],
  [
    'an older record of the devices',
    'rosters',
    aboutRosters(({ events, devices }, { deviceId }) => ({
      version: 1,
      events: events.slice(0, 1),
      devices: devices.filter(({ id }) => id === deviceId),
    })),
    'SECURITY_ROSTER_ROLLBACK',
  ],
  [
    "a member who claims another member's device",
    'rosters',
    (rosters: ChatRoster[], { deviceId }) => {
      // `canRead: false` makes no difference: a device id may not belong to two accounts, even if
      // one of them reads nothing.
      const stranger = new TestAccount();
      stranger.add(undefined, deviceId);
      return [...rosters, { ...stranger.roster, canRead: false }];
    },
    'SECURITY_CHAT_ROSTER',
  ],
  [
    'somebody who reads along in a chat of two',
    'rosters',
    (rosters: ChatRoster[]) => {
      // This device has an id of its own; what is refused here is a third reader in a chat of two.
      const stranger = new TestAccount();
      stranger.add();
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
    'an event of a device outside the chat',
    'events',
    (events: CryptoEvent[]) => events.map((event) => ({ ...event, senderDeviceId: crypto.randomUUID() })),
    'SECURITY_UNTRUSTED_SENDER',
  ],
] as [string, string, Lie<never>, string][];

/** A member could bring the same about, so that they can't be refused for ever: what they touch is not shown. */
export const forgeries: [what: string, lie: Lie<CryptoEvent[]>][] = [
  [
    'a message in the place of another one',
    ([first, second, ...rest]) => [
      { ...first!, bytes: second!.bytes },
      { ...second!, bytes: first!.bytes },
      ...rest,
    ],
  ],
  [
    'an event in the name of another device',
    (events, { siblingId }) => events.map((event) => ({ ...event, senderDeviceId: siblingId })),
  ],
  [
    'a message passed off as a deletion by a moderator',
    (events) => events.map((event) => ({ ...event, applicationKind: 'delete', moderation: true })),
  ],
];

async function speakerOf(device: Device, sibling: Device): Promise<Speaker> {
  const [own, other] = await Promise.all([device.transport.identity(), sibling.transport.identity()]);
  return { userId: device.userId, deviceId: own.id, siblingId: other.id };
}

/** What the device has of the chat and of whom it trusts. */
const standing = async (device: Device, chatId: string, contactId: string) => [
  await device.run('get_checkpoint', { chatId }),
  await device.run('get_history', { chatId }),
  await device.run('get_trust', { peerUserId: contactId }),
  await device.run('get_trust', { peerUserId: `group-policy:${chatId}` }),
  await device.run('contact_view', { targetUserId: contactId }),
];

/** Two messages of the speaker reach the listener falsified. */
export async function expectSkipped(
  [, lie]: (typeof forgeries)[number],
  chatId: string,
  listener: Device,
  speaking: Device,
  sibling: Device,
): Promise<void> {
  const speaker = await speakerOf(speaking, sibling);
  const before = textsOf(await listener.transport.history(chatId));
  // Two messages, because the forgery that swaps contents needs a first and a second event.
  for (const text of ['подмена', 'ещё одна']) await speaking.transport.send(chatId, text);
  const { falsify } = listener;
  listener.falsify = (asked, answer) =>
    asked === `/crypto/chats/${chatId}/events` && (answer as unknown[]).length !== 0
      ? lie(answer as CryptoEvent[], speaker)
      : answer;
  expect(textsOf(await listener.transport.history(chatId))).toEqual(before);
  listener.falsify = falsify;
  // Once the truth returns, just the new text is added: the two falsified messages stay hidden and
  // don't block what follows.
  await speaking.transport.send(chatId, 'правда');
  expect(textsOf(await listener.transport.history(chatId))).toEqual([...before, 'правда']);
}

/** `listener` has unread messages of the speaker; afterwards it has them still. */
export async function expectRefusal(
  [, path, lie, refusal]: (typeof lies)[number],
  chatId: string,
  listener: Device,
  speaking: Device,
  sibling: Device,
): Promise<void> {
  const speaker = await speakerOf(speaking, sibling);
  // Checkpoint, history, trust and contact view are compared as a whole, so a refusal that had
  // already stored part of the answer would show up.
  const before = await standing(listener, chatId, speaker.userId);
  const { falsify } = listener;
  // The state is an object without `length`, and `undefined !== 0` lets the lie through for it
  // too; just empty lists are left alone.
  listener.falsify = (asked, answer) =>
    asked === `/crypto/chats/${chatId}/${path}` && (answer as unknown[]).length !== 0
      ? lie(answer as never, speaker)
      : answer;
  await expect(listener.transport.sync(chatId)).rejects.toThrow(refusal);
  expect(await standing(listener, chatId, speaker.userId)).toEqual(before);
  // With false rosters or a false state a send must fail as well, and leave nothing pending that
  // could go out later. False events are not put to this check.
  if (path !== 'events') {
    await expect(listener.transport.send(chatId, 'тайна')).rejects.toThrow('SECURITY_');
    expect(await listener.run('pending_send')).toEqual({ pending: null });
  }
  listener.falsify = falsify;
}
