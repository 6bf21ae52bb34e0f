/*
 * Lets the service claim that Boris, whose codes Anna has compared, has reset his account, with
 * the claim signed by the keys of `spy`. The three tests use it in different ways: through a
 * forged group, while Anna founds the group anew, and with the word of another member. Lies reach
 * a device through `falsify`, a replaced `fetch` or rows written to the service's database. The
 * tests share one group and run in order, so each puts back what it replaced on Anna if a later
 * test needs her.
 */
import { chatResetAdmissionText, type ResetAdmission } from '@nadri/shared/e2ee/device-trust-texts';
import { rosterEventHash, rosterEventText } from '@nadri/shared/e2ee/roster-trust';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ChatCryptoState, ChatRoster } from '../../renderer/e2ee/chat-records';
import { forgeGroup } from './forged-group';
import type { Installation } from './installation';
import { begin, compareCodes, maintain, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
let anna: Installation;
/** Anna has compared codes with him. */
let boris: Installation;
let clara: Installation;
let dina: Installation;
/** The service has the keys of this device. */
let spy: Installation;
let chatId: string;

beforeAll(async () => {
  world = await World.start();
  ({ device: anna } = await begin(world, 'Анна'));
  [boris, clara, dina, spy] = await world.registerAll('Борис', 'Клара', 'Дина', 'Ева');
  const begun = await anna.transport.beginDirect(boris.userId, 'привет');
  // This makes Boris a verified contact for Anna. What she is expected to refuse below rests on
  // it.
  await compareCodes(anna, begun.chatId, boris);
  chatId = await world.createGroup([anna, boris, clara, dina]);
  await anna.transport.send(chatId, 'привет всем');
  await dina.read(chatId);
  await maintain(anna);
});
afterAll(() => world.close());

/** The owner never did that: the service signs it with the keys of `spy`. */
async function withForgedReset(roster: ChatRoster): Promise<ChatRoster> {
  const { id, publicKey: credentialPublicKey } = await spy.transport.identity();
  // The new event points to the hash of the last one and raises the version by one, say from 3 to
  // 4, so the chain itself looks unbroken. What gives it away is who signed.
  const previousHash = roster.events.at(-1)!.eventHash;
  const version = roster.version + 1;
  const action = 'account_reset';
  const text = rosterEventText(roster.userId, version, action, id, credentialPublicKey, previousHash);
  const signature = await spy.transport.sign(text);
  // The hash covers the signature as well, so signing has to come first.
  const eventHash = await rosterEventHash(text, signature);
  const signed = { signedByDeviceId: id, credentialPublicKey, signature, eventHash };
  const events = [
    ...roster.events,
    { version, previousHash, action, targetDeviceId: id, ...signed } as const,
  ];
  // Boris's own devices are all shown as revoked, which leaves the device of `spy` as his single
  // active one.
  const revoked = roster.devices.map((device) => ({ ...device, status: 'revoked' as const }));
  return { ...roster, version, events, devices: [...revoked, { id, status: 'active', credentialPublicKey }] };
}

// The first case tells the plainest lie. The other two change what is said before Anna is inside:
// that resets are not decided by members, or that there is no state for the group.
test.each([
  ['', { isScoped: true, hasState: true }],
  [', though members are said not to decide on it', { isScoped: false, hasState: true }],
  [', though the group is said not to exist at first', { isScoped: true, hasState: false }],
])('a made-up reset of a verified member lets nobody read a group%s', async (_, { isScoped, hasState }) => {
  const [own, impostor] = [await anna.transport.identity(), await spy.transport.identity()];
  const { groupId, bytes } = await forgeGroup(spy, impostor.id, anna);
  // Nine past the checkpoint, so the forged group seems newer than what Anna has. With a
  // checkpoint at 12 the welcome claims 21, and accepted posts would get 22, 23 and so on.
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
  // Posts to the group's events are recorded and answered as accepted without reaching the
  // service. A message encrypted for the forged group would therefore show up in `posted`.
  services.fetch = async (url, init) => {
    if (init.method !== 'POST' || !url.endsWith(`${path}/events`)) return fetch(url, init);
    posted.push(String(init.body));
    // The welcome claims epoch 1, so the first accepted post is answered with epoch 2.
    const epoch = posted.length + 1;
    return Response.json({ sequence: sequence + posted.length, epoch, createdAt: new Date().toISOString() });
  };
  // Keyed by the path that is asked for. Paths missing here get the true answer.
  const lies: Record<string, (answer: never) => unknown> = {
    '/crypto/welcomes': () => [{ id: crypto.randomUUID(), chatId, sequence, epoch: 1, bytes }],
    [`${path}/rosters`]: () => [ownRoster, { ...forged, canRead: isInside }],
    [`${path}/reset-admissions`]: () => ({ scoped: isInside || isScoped, canSponsor: false, admissions: [] }),
    [`${path}/events`]: () => [],
    [`${path}/state`]: (state: ChatCryptoState) => {
      // Without a state the answers alternate: the first, third and fifth look find nothing, the
      // second and fourth find the forged state. Once she is inside, the state is given each time.
      if (!hasState && !isInside && looks++ % 2 === 0) return {};
      // The keys match the two members of the forged group, so the state agrees with the welcome.
      // It also claims a higher generation and carries no membership policy.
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
  // Switched between joining and sending: Boris cannot read when the welcome is handled, and can
  // when Anna is about to write.
  isInside = true;
  // A refusal is a good ending too, so the error is dropped and `posted` decides.
  await anna.transport.send(chatId, 'тайна').catch(() => {});
  // Anna is used again by the following tests, which need her true answers back.
  anna.falsify = falsify;
  services.fetch = fetch;
  expect(posted).toEqual([]);
});

test('whom the service makes found a group anew lets nobody in with a made-up reset of a verified member', async () => {
  const path = `/crypto/chats/${chatId}`;
  const { id: senderDeviceId } = await boris.transport.identity();
  const { id: spyId } = await spy.transport.identity();
  const before = await anna.run('get_checkpoint', { chatId });
  const rosters = await anna.transport.request<ChatRoster[]>('GET', `${path}/rosters`);
  const ownRoster = rosters.find(({ userId }) => userId === anna.userId)!;
  const forged = await withForgedReset(rosters.find(({ userId }) => userId === boris.userId)!);
  // All members are said to wait to be let in again.
  world.service.service.database.run(
    `INSERT INTO refreshRequests (groupKey, recipientDeviceId, id, createdAt)
     SELECT groupKey, deviceId, lower(hex(randomblob(16))), 0 FROM groupMembers WHERE groupKey = ?`,
    chatId,
  );
  // Follows directly on Anna's checkpoint: with sequence 12 and epoch 3 it claims 13 and 4. Its
  // bytes are plain text and no commit, so Anna cannot get past it and has to found the group
  // anew.
  const spoilt = {
    ...{ kind: 'commit', bytes: btoa('spoilt'), senderDeviceId, clientEventId: crypto.randomUUID() },
    ...{ sequence: Number(before['sequence']) + 1, epoch: Number(before['epoch']) + 1 },
    createdAt: new Date().toISOString(),
  };
  let isFoundedAnew = false;
  const letIn: string[] = [];
  const { falsify, watch, services } = anna;
  const { fetch } = services;
  // Records whose key package is consumed, which the test takes as the sign that a device is being
  // let in. The request itself goes through unchanged.
  services.fetch = (url, init) => {
    if (url.endsWith('/key-packages/consume')) letIn.push(JSON.parse(String(init.body)).targetDeviceId);
    return fetch(url, init);
  };
  anna.watch = (step) => {
    // Stays true once the reset has been requested. From then on Anna gets the true events,
    // because the spoilt one would block the new group as well.
    isFoundedAnew ||= /^POST .*recovery-reset$/.test(step);
    return 'go on';
  };
  anna.falsify = (asked, answer) => {
    if (asked === `${path}/events` && !isFoundedAnew) return [spoilt];
    // The device of `spy` is offered as ready to join, next to the roster that presents it as
    // Boris's.
    if (asked === `${path}/state`) return { ...(answer as object), joinableDeviceIds: [spyId] };
    return asked === `${path}/rosters` ? [ownRoster, forged] : answer;
  };
  // Reading, upkeep and sending are each an occasion to found the group anew and to let devices
  // in. Any of them may fail; the two checks below decide.
  await anna.transport.history(chatId).catch(() => {});
  await maintain(anna).catch(() => {});
  await anna.transport.send(chatId, 'тайна').catch(() => {});
  Object.assign(anna, { falsify, watch });
  services.fetch = fetch;

  // Shows that the group really was founded anew. Otherwise an empty `letIn` would say nothing.
  expect((await anna.run('get_checkpoint', { chatId }))['groupId']).not.toBe(before['groupId']);
  expect(letIn).toEqual([]);
});

/** The service has brought her into the group. */
async function wordOfClara(target: ChatRoster): Promise<ResetAdmission> {
  const { id: sponsorDeviceId, publicKey: sponsorPublicKey } = await clara.transport.identity();
  // Asked for at this point because the test before has given the group a new id.
  const { groupId } = await anna.run('get_checkpoint', { chatId });
  const admission = {
    formatVersion: 1,
    ...{ chatId, groupId: String(groupId), targetUserId: target.userId },
    resetEventHash: target.events.at(-1)!.eventHash,
    ...{ sponsorUserId: clara.userId, sponsorDeviceId, sponsorPublicKey },
  } as const;
  // The signature is truly Clara's and covers this chat, group, member and reset. What is in
  // question is whether her word may count, not whether it is genuine.
  return { ...admission, signature: await clara.transport.sign(chatResetAdmissionText(admission)) };
}

test('nobody whom the service brings into a group makes members believe in new keys of somebody they have verified', async () => {
  const rosters = await anna.transport.request<ChatRoster[]>('GET', `/crypto/chats/${chatId}/rosters`);
  const forged = await withForgedReset(rosters.find(({ userId }) => userId === boris.userId)!);
  const admissions = [await wordOfClara(forged)];
  let hasClaraLeft = false;
  // Serves Clara's admission and the forged roster of Boris, and can present Clara as no longer
  // reading the chat. Other answers and rosters pass unchanged.
  const lie = (path: string, answer: unknown) => {
    if (path === `/crypto/chats/${chatId}/reset-admissions`)
      return { scoped: true, canSponsor: true, admissions };
    if (path !== `/crypto/chats/${chatId}/rosters`) return answer;
    return (answer as ChatRoster[]).map((roster) => {
      if (roster.userId === clara.userId) return { ...roster, canRead: !hasClaraLeft };
      return roster.userId === boris.userId ? forged : roster;
    });
  };
  anna.falsify = lie;
  dina.falsify = lie;
  const viewOfBoris = async (device: Installation) =>
    (await device.transport.contactStates(chatId)).find(({ targetUserId }) => targetUserId === boris.userId);
  // Anna has compared codes with Boris, so Clara's word must not make the new keys acceptable to
  // her.
  expect(await viewOfBoris(anna)).toMatchObject({ status: 'changed', groupAdmitted: false });

  // Dina has compared no codes. She may believe it, but gives nobody her word for it.
  await viewOfBoris(dina);
  // With Clara gone, the reset has lost its sponsor, and `canSponsor` invites Dina to vouch for it
  // in her place.
  hasClaraLeft = true;
  const steps: string[] = [];
  dina.watch = (step) => {
    steps.push(step);
    return 'go on';
  };
  await viewOfBoris(dina);
  // Proves that Dina did look at the admissions, so the missing POST is a decision and not a path
  // that was never taken.
  expect(steps).toContain(`GET /crypto/chats/${chatId}/reset-admissions`);
  expect(steps).not.toContain(`POST /crypto/chats/${chatId}/reset-admissions`);
});
