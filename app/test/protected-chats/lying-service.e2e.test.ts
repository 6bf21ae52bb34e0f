/*
 * Plays a service that lies, withholds or repeats old answers, and checks that texts don't reach
 * the wrong reader and that honest answers make the chat work again. A scenario replaces `falsify`
 * or `fetch` on one installation, provokes a refusal or a lie without effect, and puts the old
 * function back. Anna, Boris and their chat are shared, and the order matters: the lies need
 * Boris's two messages unread, and his laptop is revoked after the checks that use it as a
 * sibling.
 */
import type { Chat } from '@nadri/api-client';
import { invokeCore } from '@nadri/e2ee-crypto/node';
import { groupAccessWaiting, groupChangeRefused } from '@nadri/shared/e2ee/enrollment-error';
import { TestAccount } from '@nadri/shared/e2ee/roster-fixture';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { ChatCryptoState, ChatRoster } from '../../renderer/e2ee/chat-records';
import { GroupMovedError } from '../../renderer/e2ee/groups/conflicts';
import { ChatWindow, playPage } from './chat-window';
import { forgeGroup } from './forged-group';
import type { Installation } from './installation';
import { expectRefusal, expectSkipped, forgeries, lies } from './lies';
import { compareCodes, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
let anna: Installation;
let boris: Installation;
let borisLaptop: Installation;
let chatId: string;

beforeAll(async () => {
  world = await World.start();
  [anna, boris] = await world.registerAll('Анна', 'Борис');
  borisLaptop = await world.addDevice(boris);
  chatId = (await anna.transport.beginDirect(boris.userId, 'привет')).chatId;
  // Anna leaves these two unread. The lies about events need them: the answer then holds two
  // events that can be reversed or lose their first.
  await boris.transport.send(chatId, 'один');
  await boris.transport.send(chatId, 'два');
});
afterAll(() => world.close());

// A refused lie changes nothing, so the next one finds the same two unread messages.
test.each(lies)('%s: refused, and nothing changes', (...lie) =>
  expectRefusal(lie, chatId, anna, boris, borisLaptop),
);

test('once the service tells the truth again, the chat goes on', async () => {
  expect(await anna.read(chatId)).toEqual(['привет', 'один', 'два']);
});

test.each(forgeries)('%s: never shown, and the chat goes on', (...forgery) =>
  expectSkipped(forgery, chatId, anna, boris, borisLaptop),
);

test('nobody writes to a device that was revoked, though the service says that it has left the chat', async () => {
  const { id: lostId } = await borisLaptop.transport.identity();
  await trustOf(boris).revokeDevice(lostId);
  const { falsify } = anna;
  anna.falsify = (path, answer) => {
    if (path !== `/crypto/chats/${chatId}/state`) return answer;
    const state = answer as ChatCryptoState;
    // The lie takes the laptop out of the members and denies that new keys are needed, so a device
    // that believed it would go on with keys that the laptop still has.
    const members = Object.entries(state.members).filter(([, id]) => id !== lostId);
    return { ...state, members: Object.fromEntries(members), rekeyRequired: false };
  };
  await expect(anna.transport.send(chatId, 'тайна')).rejects.toThrow(groupChangeRefused);
  // Nothing may stay pending, or the text could go out on a later try.
  expect(await anna.run('pending_send')).toEqual({ pending: null });
  anna.falsify = falsify;
  await anna.transport.send(chatId, 'без ноутбука');
  expect(await boris.read(chatId)).toContain('без ноутбука');
});

test.each<[string, (last: Response) => Response]>([
  ['repeats its old answers', (last) => last.clone()],
  ['calls its old answers unchanged', ({ headers }) => new Response(null, { status: 304, headers })],
])('a service that %s wins no reader for who has left, nor for a revoked device', async (_, repeat) => {
  const [emil, clara, dina] = await world.registerAll('Эмиль', 'Клара', 'Дина');
  const claraLaptop = await world.addDevice(clara);
  const groupId = await world.createGroup([emil, clara, dina]);
  // The service stays honest about this second group, and through it Emil will learn of Clara's
  // revoked laptop.
  const otherId = await world.createGroup([emil, clara]);
  const { fetch } = emil.services;
  const last = new Map<string, Response>();
  let isStubborn = false;
  emil.services.fetch = async (url, init) => {
    // Just the rosters and the state of the first group are touched; a posted message still
    // reaches the true service.
    if (!url.includes(groupId) || !/(?:rosters|state)$/.test(url)) return fetch(url, init);
    if (isStubborn) return repeat(last.get(url)!);
    // While the service is honest, the header is taken out so that full answers come back to be
    // kept. The kept one is a clone because a body can be read once.
    const headers = new Headers(init.headers);
    headers.delete('X-Nadri-Known');
    const answer = await fetch(url, { ...init, headers });
    last.set(url, answer.clone());
    return answer;
  };
  // This send fills `last` for both addresses; without it there would be nothing to repeat.
  await emil.transport.send(groupId, 'втроём');
  isStubborn = true;

  await dina.client.post(`/chats/${groupId}/leave`);
  // The repeated answers still show Dina as a member, and the send ends as one for a group that
  // has moved on.
  await expect(emil.transport.send(groupId, 'уже без Дины')).rejects.toThrow(new GroupMovedError().message);
  await trustOf(clara).revokeDevice((await claraLaptop.transport.identity()).id);
  // Emil now sees Clara's newer roster, so the old one repeated for the first group is a step back
  // and no longer passes.
  await emil.transport.sync(otherId);
  await expect(emil.transport.send(groupId, 'без ноутбука')).rejects.toThrow('SECURITY_ROSTER_ROLLBACK');
  isStubborn = false;
  await emil.transport.send(groupId, 'снова правда');
  expect(await clara.read(groupId)).toContain('снова правда');
});

test('a device does not change its keys again and again for a service that never names the new ones', async () => {
  const groupId = await world.createGroup([anna, boris]);
  const { falsify } = anna;
  // With empty bindings the state names no keys for any device. Anna has to wait then, not try to
  // mend it with new keys of her own.
  anna.falsify = (path, answer) =>
    path === `/crypto/chats/${groupId}/state`
      ? { ...(answer as ChatCryptoState), credentialBindings: {} }
      : answer;
  let changes = 0;
  // Set after the group was made, so the commits of its making don't count.
  anna.watch = (step) => {
    if (step === 'core.prepare_commit') changes++;
    return 'go on';
  };
  await expect(anna.transport.send(groupId, 'привет')).rejects.toThrow(groupAccessWaiting);
  expect(changes).toBe(0);
  anna.watch = () => 'go on';
  anna.falsify = falsify;
  await anna.transport.send(groupId, 'привет');
  expect(await boris.read(groupId)).toEqual(['привет']);
});

test("a service that gives its own keys for a member's device is not let into the chat", async () => {
  const { id: identity } = await boris.transport.identity();
  // A fresh device of the service's own, whose key package carries Boris's device id. Just the
  // bytes are swapped in the answer, so the rest still describes the true package.
  const { state } = await invokeCore({ op: 'create_device' });
  const impostor = { op: 'key_package', state: String(state), identity, ttlSeconds: 3600, retainedRefs: [] };
  const { keyPackage: bytes } = await invokeCore(impostor);
  const { falsify } = anna;
  anna.falsify = (path, answer) =>
    path.endsWith('/key-packages/consume') ? { ...(answer as object), bytes } : answer;
  await expect(world.createGroup([anna, boris])).rejects.toThrow('SECURITY_UNTRUSTED_MLS_LEAF');
  expect(await anna.run('pending_commit')).toEqual({ pending: null });
  anna.falsify = falsify;
});

test("no welcome of a chat leads into the place of the own devices' group", async () => {
  await anna.selfGroup.syncSelf();
  const own = { chatId: `self:${anna.userId}` };
  const before = await anna.run('get_checkpoint', own);
  const { groupId, bytes } = await forgeGroup(boris, (await boris.transport.identity()).id, anna);

  const { falsify, services } = anna;
  const { fetch } = services;
  // Requests under the chat id of the own group are led to a chat that exists, so that they get
  // the answers of a real one.
  services.fetch = (url, init) => fetch(url.replace(`chats/${own.chatId}`, `chats/${chatId}`), init);
  anna.falsify = (path, answer) => {
    if (path === '/crypto/self/state') return { ...(answer as object), groupId };
    // The sequence lies nine ahead of the checkpoint, 12 if that stands at 3, so the welcome can't
    // be dismissed as merely old.
    const welcome = { id: crypto.randomUUID(), ...own, sequence: before['sequence'] + 9, epoch: 1, bytes };
    return path === '/crypto/welcomes' ? [welcome] : answer;
  };
  await trustOf(anna).joinAvailableWelcomes();
  expect(await anna.run('get_checkpoint', own)).toEqual(before);
  anna.falsify = falsify;
  services.fetch = fetch;
});

test('a first message goes to nobody else, whichever chat the service gives for it', async () => {
  const clara = await world.register('Клара');
  const { falsify } = anna;
  anna.falsify = (path, answer) =>
    path === '/chats/direct/enroll' ? { ...(answer as object), chatId } : answer;
  const begun = anna.transport.beginDirect(clara.userId, 'Клара, это тайна');
  await expect(begun).rejects.toThrow('SECURITY_CHAT_ROSTER');
  anna.falsify = falsify;
  // A restart and a resumed enrollment are occasions on which a remembered first message might
  // still go out, into the chat with Boris.
  anna.restart();
  await anna.transport.resumeEnrollment(chatId);
  expect(await boris.read(chatId)).not.toContain('Клара, это тайна');
});

test('a first message goes to nobody in a group whose members the service hides at first', async () => {
  const [emil, clara, dina] = await world.registerAll('Эмиль', 'Клара', 'Дина');
  const groupId = await world.createGroup([emil, clara]);
  await emil.transport.send(groupId, 'начало');
  // Real rosters, each fetched by its own account, are put together to look like a chat of two
  // with Dina.
  const pair = await Promise.all(
    [emil, dina].map(async ({ userId, transport }) => {
      const roster = await transport.request<ChatRoster>('GET', '/crypto/devices');
      return { ...roster, userId, canRead: true };
    }),
  );
  const { falsify } = emil;
  let answers = 0;
  emil.falsify = (path, answer) => {
    if (path === '/chats/direct/enroll') return { ...(answer as object), chatId: groupId };
    if (path === `/chats/${groupId}`) return { chat: { cryptoMode: 'e2ee_required', type: 'direct' } };
    // The first question about rosters gets the false pair, later ones the truth with Clara in it.
    // A single check at the start would be passed, so the members have to be looked at again
    // before the text goes out.
    return path === `/crypto/chats/${groupId}/rosters` && answers++ === 0 ? pair : answer;
  };
  const begun = emil.transport.beginDirect(dina.userId, 'Дина, это тайна');
  await expect(begun).rejects.toThrow('SECURITY_CHAT_ROSTER');
  emil.falsify = falsify;
  await emil.transport.resumeEnrollment(groupId);
  expect(await clara.read(groupId)).toEqual(['начало']);
});

test.each(['e2ee_required', 'legacy_plain'])(
  'a group that was given for a first message (%s) goes on, and nobody there reads it',
  async (cryptoMode) => {
    const [emil, clara, dina] = await world.registerAll('Эмиль', 'Клара', 'Дина');
    const groupId = await world.createGroup([emil, clara]);
    await emil.transport.send(groupId, 'начало');
    emil.restart();
    playPage();
    const window = new ChatWindow(emil, 'Эмиль');
    const { falsify } = emil;
    emil.falsify = (path, answer) =>
      path === '/chats/direct/enroll' ? { ...(answer as object), chatId: groupId, cryptoMode } : answer;
    const composer = window.chats.composer({ person: { userId: dina.userId, displayName: 'Дина' } });
    composer.change({ text: 'Дина, это тайна' });
    await composer.submit();
    // The message for Dina stays in the outbox as failed. What follows shows that it neither holds
    // up the group nor goes out there.
    await expect.poll(() => emil.run('outbox_list')).toMatchObject({ items: [{ state: 'error' }] });
    emil.falsify = falsify;

    await emil.client.post(`/chats/${groupId}/participants`, { participantUserId: boris.userId });
    window.open(groupId);
    await window.write(groupId, 'Борис с нами');
    await expect.poll(() => boris.read(groupId)).toEqual(['Борис с нами']);
    expect(await clara.read(groupId)).toEqual(['начало', 'Борис с нами']);
    window.close();
  },
);

test('nobody reads along in a chat of two whose partner the service does not name any more after a restart', async () => {
  playPage();
  const openList = async () => {
    const window = new ChatWindow(anna, 'Анна');
    await window.chats.list.refresh();
    window.close();
    anna.services.partnerOf = (id) => window.chats.list.partnerOf(id);
  };
  // The first opening gets honest answers and can learn who the partner is; the second one, after
  // the restart, gets a list without `directUserId`.
  await openList();
  anna.restart();
  // Taken before the spy is set, or the mock would call itself.
  const { fetch } = globalThis;
  const listing = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    const answer = await fetch(url, init);
    if (new URL(String(url)).pathname !== '/chats') return answer;
    const { chats } = (await answer.json()) as { chats: Chat[] };
    return Response.json({ chats: chats.map((chat) => ({ ...chat, directUserId: undefined })) });
  });
  await openList();
  listing.mockRestore();

  const stranger = new TestAccount();
  stranger.add();
  const { falsify } = anna;
  anna.falsify = (path, answer) =>
    path === `/crypto/chats/${chatId}/rosters`
      ? [...(answer as ChatRoster[]), { ...stranger.roster, canRead: true }]
      : answer;
  await expect(anna.transport.send(chatId, 'тайна')).rejects.toThrow('SECURITY_CHAT_ROSTER');
  anna.falsify = falsify;
  await anna.transport.send(chatId, 'вдвоём');
  expect(await boris.read(chatId)).toContain('вдвоём');
  anna.restart();
});

test('a verified contact is not replaced, though somebody else in the chat is said to have reset the account', async () => {
  const groupId = await world.createGroup([anna, boris]);
  await compareCodes(anna, groupId, boris);
  // The impostor has Boris's user id and both of his device ids, so the keys are what differs.
  const impostor = new TestAccount(boris.userId);
  impostor.add(undefined, (await boris.transport.identity()).id);
  impostor.add(impostor.roster.devices[0]!.id, (await borisLaptop.transport.identity()).id);
  const stranger = new TestAccount();
  stranger.add();
  // The reset belongs to somebody else, who reads nothing here; it must not excuse the change of
  // Boris's keys.
  stranger.reset();
  const { falsify } = anna;
  anna.falsify = (path, answer) => {
    if (path === `/crypto/chats/${groupId}/reset-admissions`)
      return { scoped: true, canSponsor: false, admissions: [] };
    if (path !== `/crypto/chats/${groupId}/rosters`) return answer;
    const [own] = (answer as ChatRoster[]).filter(({ userId }) => userId === anna.userId);
    return [own, { ...impostor.roster, canRead: true }, { ...stranger.roster, canRead: false }];
  };
  await expect(anna.transport.send(groupId, 'тайна')).rejects.toThrow('SECURITY_CONTACT_IDENTITY_CHANGED');
  await expect(anna.transport.sync(groupId)).rejects.toThrow('SECURITY_CONTACT_IDENTITY_CHANGED');
  anna.falsify = falsify;
  // The user can still see why nothing is sent.
  expect(await anna.transport.contactStates(groupId)).toMatchObject([{ status: 'changed' }]);
});
