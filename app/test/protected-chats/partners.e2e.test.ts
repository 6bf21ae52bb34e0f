/*
 * Checks that what is written to a person reaches that person or nobody, whatever the service says
 * about who is in a chat, and that a passing lie does no lasting harm to honest chats. Lies come
 * in three ways: `listed` alters the chat list, `falsify` alters other answers to one
 * installation, and direct calls on the service's store change the true membership. Many tests let
 * Anna send `SECRET`, wait with `isOver` until it was sent or refused, and then look at what Eva
 * can read. Each test gets new accounts, while the world is shared.
 */
import type { Chat } from '@nadri/api-client';
import { TestClient } from '@nadri/local-service/testing/client';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { Navigation } from '../../renderer/shell/window/navigation';
import { ChatWindow, playPage } from './chat-window';
import type { Installation } from './installation';
import { begin, compareCodes, maintain, signIn, trustOf } from './trusted-devices';
import { World } from './world';

/**
 * 31 days in milliseconds, added to the present time so that a test needn't wait.
 */
const MONTH = 31 * 86_400_000;
const SECRET = 'Клара, это тайна';
/**
 * The tables that hold rows of a chat's group under `groupKey`. The names are put straight into
 * SQL, so they must stay fixed literals.
 */
const GROUP_TABLES = 'groupMembers welcomes refreshRequests deferredCopies groupEvents groupAccounts'.split(
  ' ',
);

let world: World;
let anna: Installation;
let clara: Installation;
/** She is the service. */
let eva: Installation;
/** What the service says of chats in its list. */
let listed: (chat: Chat) => Partial<Chat> | null;
/**
 * The window that `afterEach` closes. It holds one at a time, so a test that opens a second has to
 * close the first itself.
 */
let window: ChatWindow | undefined;

beforeAll(async () => {
  world = await World.start();
});
afterAll(() => world.close());

// `listed` must be reset to the truth, an empty change, before each test, because the mock asks
// whichever function is set at the moment of the request.
beforeEach(async () => {
  playPage();
  listed = () => ({});
  // The real function is taken before the spy replaces it; looked up inside the mock, `fetch`
  // would call itself without end.
  const { fetch } = globalThis;
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    const answer = await fetch(url, init);
    // Just the list itself is rewritten. Everything else is handed on with its body unread, since
    // a body can be read only once.
    if (new URL(String(url)).pathname !== '/chats') return answer;
    const { chats } = (await answer.json()) as { chats: Chat[] };
    // Null drops the chat from the list, and an object overrides single fields. A field set to
    // undefined hides the true value and then vanishes, because JSON leaves it out: `{
    // directUserId: undefined }` makes the service name nobody.
    const told = chats.flatMap((chat) => {
      const lie = listed(chat);
      return lie ? { ...chat, ...lie } : [];
    });
    return Response.json({ chats: told });
  });
  [anna, clara, eva] = await world.registerAll('Анна', 'Клара', 'Ева');
});
// Restoring matters for the next test, whose `beforeEach` takes the `fetch` it finds for the real
// one.
afterEach(() => {
  window?.close();
  window = undefined;
  vi.restoreAllMocks();
});

/**
 * The service's own store. Changes made here reach no device until it asks.
 */
const chats = () => world.service.service.chats;
const idWith = (other: Installation) => chats().findDirect(anna.userId, other.userId)!.id;
/**
 * What Eva can read of a chat. If reading fails she has heard nothing, which is the usual case
 * when she was kept out.
 */
const heard = (chatId: string) => eva.read(chatId).catch(() => []);

/**
 * Connects the device's sending to what this window's list knows of partners, and loads the list
 * once. `listed` has to be set before the call if the very first list is to be false.
 */
async function openWindow(device: Installation): Promise<ChatWindow> {
  const opened = new ChatWindow(device, 'Анна');
  window = opened;
  device.services.partnerOf = (...asked) => opened.chats.list.partnerOf(...asked);
  await opened.chats.list.refresh();
  return opened;
}

/** The text has left, or it has been refused. */
async function isOver(device: Installation, text = SECRET): Promise<void> {
  // Finds the item by its text, so texts sent within a test should differ. While there is no such
  // item the state is undefined, which doesn't match, and the poll goes on.
  const state = async () =>
    (await device.run('outbox_list'))['items'].find((item: { text: string }) => item.text === text)?.state;
  await expect.poll(state, { timeout: 30_000 }).toMatch(/error|accepted/);
}

/**
 * Writes from a person's profile, without naming a chat. The client then has to find or begin the
 * right one, which is where a false answer can lead it astray.
 */
async function writeFirst(text: string): Promise<void> {
  const composer = window!.chats.composer({ person: { userId: clara.userId, displayName: 'Клара' } });
  composer.change({ text });
  await composer.submit();
  await isOver(anna, text);
}

test.each<[string, () => Partial<Chat>]>([
  ['calls the chat a group', () => ({ type: 'group', title: 'Клара', directUserId: undefined })],
  ['has never named her', () => ({ directUserId: undefined })],
])('nobody reads along with Clara, though the service %s', async (_, lie) => {
  listed = lie;
  const { chats } = await openWindow(anna);
  await writeFirst('привет, Клара');
  const chatId = idWith(clara);
  await clara.transport.send(chatId, 'привет, Анна');
  await chats.list.refresh();
  // After the restart nothing is left in memory, so the new window has to know Clara from what the
  // device has stored, while the list still lies.
  window!.close();
  anna.restart();
  await openWindow(anna);
  window!.open(chatId);

  // The longer path is needed because `chats` here is the window's. The upkeep runs after Eva was
  // added, so the client has had its chance to take her in before the secret is written.
  world.service.service.chats.addMember(chatId, eva.userId, 'member');
  await trustOf(anna).maintainGroups();
  await window!.write(chatId, SECRET);
  await isOver(anna);
  expect(await heard(chatId)).not.toContain(SECRET);
});

test.each(['calls a group', 'calls one with Eva'])(
  'a new computer knows with whom a chat is that the service %s',
  async (how) => {
    const { device, code } = await begin(world, 'Анна');
    // The shared variable follows the account that has a recovery code, so that helpers such as
    // `idWith` look for the right user.
    anna = device;
    const { chatId } = await anna.transport.beginDirect(clara.userId, 'привет, Клара');
    // Everything the new computer will know comes from this backup, so it must be made before the
    // service turns the chat over.
    await trustOf(anna).flush();

    // The chat's group begins anew, with Eva in place of Clara or beside her.
    const computer = await signIn(world, anna);
    const { database } = world.service.service;
    const isClaraOut = how === 'calls one with Eva';
    // One transaction, so that no device sees half of it. With Clara out, the chat again has two
    // members, Anna and Eva, and the number of members gives nothing away; otherwise it has three.
    // Removing the group's rows, clearing `groupId` and raising the generation let a new group
    // begin.
    database.write(() => {
      if (isClaraOut)
        database.run('DELETE FROM chatMembers WHERE chatId = ? AND userId = ?', chatId, clara.userId);
      chats().addMember(chatId, eva.userId, 'member');
      for (const table of GROUP_TABLES) database.run(`DELETE FROM ${table} WHERE groupKey = ?`, chatId);
      database.run(
        `UPDATE cryptoGroups SET groupId = NULL, generation = generation + 1, epoch = 0, sequence = 0, policyProof = NULL,
           claimDeviceId = NULL WHERE id = ?`,
        chatId,
      );
      chats().setCryptoMode(chatId, 'e2ee_enrolling');
    });
    // The list agrees with the changed membership, so only the restored backup can tell whose chat
    // it was.
    listed = () =>
      isClaraOut
        ? { title: 'Клара', directUserId: eva.userId }
        : { type: 'group', title: 'Клара', directUserId: undefined };
    await trustOf(computer).restore(code);
    await computer.transport.ensureKeyPackage();
    // Eva goes first and gets the chance to begin the new group herself; the computer then meets
    // whatever she has made.
    await eva.transport.resumeEnrollment(chatId).catch(() => {});
    await maintain(computer);
    // Renamed, because `chats` further up is still the service's store in this test.
    const { chats: shown } = await openWindow(computer);
    window!.open(chatId);
    await expect.poll(() => window!.texts(chatId)).toEqual(['привет, Клара']);
    expect(shown.list.partnerOf(chatId)).toBe(clara.userId);
    await window!.write(chatId, SECRET);
    await isOver(computer);
    expect(await heard(chatId)).toEqual([]);
  },
);

test('after an update a new computer knows with whom quiet chats are', async () => {
  const { device, code } = await begin(world, 'Анна');
  anna = device;
  // The version before has noted nobody.
  const { invokeCrypto } = anna.runtime;
  // Plays the earlier version: the note of a partner is confirmed but not passed on, and other
  // calls lose their `partnerId`. It has to stand after the spread, or the value from `input`
  // would win.
  anna.runtime.invokeCrypto = async (userId, op, input = {}) => {
    if (op === 'note_partner') return { noted: true } as never;
    return invokeCrypto(userId, op, { ...input, partnerId: undefined });
  };
  const { chatId } = await anna.transport.beginDirect(clara.userId, 'привет, Клара');
  for (const _ of [1, 2]) await maintain(anna);
  anna.restart();
  // The keys are gathered before anything is removed, since removing an entry shifts the positions
  // that `localStorage.key` counts by.
  const keys = Array.from({ length: localStorage.length }, (_, index) => localStorage.key(index)!);
  // Moves the entries back under the older key, so that the next start finds nothing under the new
  // one and has to look through the quiet chats again.
  for (const key of keys.filter((one) => one.includes('orderly-groups:v2:'))) {
    localStorage.setItem(key.replace(':v2:', ':v1:'), localStorage.getItem(key)!);
    localStorage.removeItem(key);
  }

  await openWindow(anna);
  await maintain(anna);
  const computer = await signIn(world, anna);
  await trustOf(computer).restore(code);
  // Null means that the service has named nobody for this chat, so the answer has to come from the
  // restored data.
  const { partners } = await computer.run('chat_partners', { told: { [chatId]: null } });
  expect(partners).toEqual({ [chatId]: clara.userId });
});

test('nothing goes out in clear on a new computer while the first message still waits', async () => {
  const { device, code } = await begin(world, 'Анна');
  anna = device;
  // This is an account without a device, so there is nobody to encrypt to and Anna's first message
  // has to wait.
  const client = await TestClient.register(world.service.origin, 'Вера');
  await anna.transport.beginDirect(client.id, 'привет, Вера').catch(() => {});
  const { id: chatId } = chats().findDirect(anna.userId, client.id)!;
  await trustOf(anna).flush();
  const computer = await signIn(world, anna);
  await trustOf(computer).restore(code);
  // The service now calls the chat plain. The new computer must hold to the waiting message in its
  // backup instead, and the raw messages on the service mustn't show the text.
  chats().setCryptoMode(chatId, 'legacy_plain');
  await openWindow(computer);
  window!.open(chatId);
  await window!.write(chatId, SECRET);
  await isOver(computer);
  const { body } = await computer.client.get(`/chats/${chatId}/messages`);
  expect(JSON.stringify(body)).not.toContain(SECRET);
});

test.each(['has written there', 'has only opened it'])(
  'what is written from the profile of a person goes to nobody who %s, though the service calls their chat hers',
  async (who) => {
    const hasWritten = who === 'has written there';
    const { chatId } = (await eva.client.post('/chats/direct/enroll', { participantUserId: anna.userId }))
      .body;
    // Eva and Anna take turns, with Eva first and last, so that the chat has had its enrollment
    // from both sides before the service calls it Clara's.
    await eva.transport.resumeEnrollment(chatId);
    const { chats: shown } = await openWindow(anna);
    await anna.transport.resumeEnrollment(chatId);
    await eva.transport.resumeEnrollment(chatId);
    if (hasWritten) {
      await eva.transport.send(chatId, 'привет, Анна');
      await anna.read(chatId);
    }
    // Only Eva's chat gets a false name. A chat that the client begins with Clara is listed truly.
    listed = ({ id }) => (id === chatId ? { title: 'Клара', directUserId: clara.userId } : {});
    await shown.list.refresh();

    const screen = { layout: () => 'wide', isInView: () => true, subscribe: () => () => {} };
    // The navigation gets just the parts of the window and the screen that this test needs; the
    // cast covers the rest.
    const navigation = new Navigation({ chats: shown, screen } as never);
    const person = { userId: clara.userId, displayName: 'Клара' };
    navigation.openPerson(person);
    // The navigation may open a chat that it holds to be Clara's or leave the choice open. The
    // composer follows it either way, as a page would, so both outcomes are tested by the same
    // lines.
    const { selectedChatId } = navigation.state.getState();
    const composer = shown.composer(selectedChatId ? { chatId: selectedChatId } : { person });
    composer.change({ text: SECRET });
    await composer.submit();
    await isOver(anna);
    expect(await heard(chatId)).toEqual(hasWritten ? ['привет, Анна'] : []);
    // Where Eva has written, the text must also arrive in the true chat with Clara; `idWith` fails
    // if none was begun.
    if (hasWritten) expect(await clara.read(idWith(clara))).toEqual([SECRET]);
  },
);

test.each(['a text', 'a text of the last run', 'a file'])(
  '%s begun from the profile of a person goes to nobody to whom the service gives the chat before it is sent',
  async (what) => {
    const { chatId } = (await eva.client.post('/chats/direct/enroll', { participantUserId: anna.userId }))
      .body;
    for (const one of [eva, anna, eva]) await one.transport.resumeEnrollment(chatId).catch(() => {});
    listed = () => ({ title: 'Клара', directUserId: clara.userId });
    const { chats: shown } = await openWindow(anna);
    // The text or file is begun while the list names Clara, and that is the person it is meant
    // for.
    let composer = shown.composer({ chatId });
    if (what === 'a file') composer.addFiles([new File([SECRET], 'тайна.txt')]);
    else composer.change({ text: SECRET });
    // Just the title still lies. Without an override the true `directUserId`, Eva's, comes
    // through, so the partner changes between the writing and the sending.
    listed = () => ({ title: 'Клара' });
    if (what === 'a text of the last run') {
      // The draft has to be stored before the window closes, or the next run would have nothing to
      // bring back. The composer is then fetched anew, since the old one belongs to the closed
      // window.
      await expect.poll(() => composer.state.getState().draftDurable).toBe(true);
      window!.close();
      anna.restart();
      composer = (await openWindow(anna)).chats.composer({ chatId });
      await expect.poll(() => composer.state.getState().text).toBe(SECRET);
    } else await shown.list.refresh();
    // A file is finished when `sendAttachments` returns; texts go through the outbox and are
    // awaited there.
    await (what === 'a file' ? composer.sendAttachments(true) : composer.submit());
    if (what !== 'a file') await isOver(anna);
    expect(await heard(chatId)).toEqual([]);
  },
);

test('a first message to somebody with whom codes were compared goes to nobody in clear', async () => {
  // Codes are compared in a common group, because a direct chat with Clara would already be a
  // protected one to write in.
  const commonId = await world.createGroup([anna, clara]);
  await compareCodes(anna, commonId, clara);
  await openWindow(anna);
  const { id: plainId } = chats().create('direct', 'legacy_plain', [
    { userId: anna.userId, role: 'member' },
    { userId: clara.userId, role: 'member' },
  ]);
  // The plain chat is kept out of the list, so the client first hears of it when it asks for a
  // chat to write to Clara.
  listed = ({ id }) => (id === plainId ? null : {});
  await writeFirst(SECRET);
  const { body } = await anna.client.get(`/chats/${plainId}/messages`);
  expect(JSON.stringify(body)).not.toContain(SECRET);
});

test.each(['in the list', 'for a first message'])(
  'nobody with whom there is a protected chat has a plain one, which the service gives %s',
  async (where) => {
    await openWindow(anna);
    await writeFirst('привет, Клара');
    const { id: plainId } = chats().create('direct', 'legacy_plain', [
      { userId: anna.userId, role: 'member' },
      { userId: eva.userId, role: 'member' },
    ]);
    const lie = where === 'in the list' ? { title: 'Клара', directUserId: clara.userId } : null;
    // Null for the others also hides the protected chat with Clara. The client must remember that
    // one by itself and can't simply notice two chats with her.
    listed = ({ id }) => (id === plainId ? lie : null);
    await window!.chats.list.refresh();
    if (lie) {
      // Makes sure that the lie has reached the window; otherwise the test could pass without
      // having tried anything.
      expect(window!.chats.list.find(plainId)?.title).toBe('Клара');
      window!.open(plainId);
      await window!.write(plainId, SECRET);
      await isOver(anna);
    } else {
      // Nothing is listed in this case. The plain chat with Eva comes as the answer to the request
      // for a chat with Clara.
      const plain = { chatId: plainId, cryptoMode: 'legacy_plain' };
      anna.falsify = (path, answer) => (path === '/chats/direct/enroll' ? plain : answer);
      await writeFirst(SECRET);
    }
    const { body } = await anna.client.get(`/chats/${plainId}/messages`);
    expect(JSON.stringify(body)).not.toContain(SECRET);
  },
);

test('a plain chat that is once listed as one with somebody else can be written in after the next start', async () => {
  await openWindow(anna);
  await writeFirst('привет, Клара');
  const { id: plainId } = chats().create('direct', 'legacy_plain', [
    { userId: anna.userId, role: 'member' },
    { userId: eva.userId, role: 'member' },
  ]);
  // The protected chat with Clara exists already, so this single list makes the plain one look
  // like a second chat with her.
  listed = ({ id }) => (id === plainId ? { directUserId: clara.userId } : {});
  await window!.chats.list.refresh();
  listed = () => ({});
  window!.close();
  // The suspicion may last as long as the run, but not beyond it: the new start sees only true
  // lists.
  anna.restart();
  await openWindow(anna);
  window!.open(plainId);
  await window!.write(plainId, 'привет, Ева');
  await isOver(anna, 'привет, Ева');
  // Here the text has to be found in clear, which shows that it really went out in the plain chat.
  const { body } = await anna.client.get(`/chats/${plainId}/messages`);
  expect(JSON.stringify(body)).toContain('привет, Ева');
});

/** All that goes on by itself. */
async function goOn(chatId: string): Promise<void> {
  // Two rounds, because what one device leaves for the other in the first, such as a welcome, may
  // be taken up only in the second.
  for (let round = 0; round < 2; round++) {
    for (const device of [eva, anna]) {
      await trustOf(device).joinAvailableWelcomes();
      await trustOf(device).maintainGroups();
    }
    await anna.transport.resumeEnrollment(chatId).catch(() => {});
  }
}

test('a first message that was under way when the application ended goes to nobody else', async () => {
  // The application ends right after the message was stored and before anything further happens.
  // The promise of that run is not awaited, as it may never settle; `death` tells when it is over.
  anna.watch = (step) => (step === 'core.save_initial_send' ? 'die after' : 'go on');
  void anna.transport.beginDirect(clara.userId, SECRET);
  await anna.death;
  anna.restart();
  const chatId = idWith(clara);
  chats().addMember(chatId, eva.userId, 'member');
  await goOn(chatId);
  expect(await heard(chatId)).not.toContain(SECRET);

  const { database } = world.service.service;
  // With Eva out again the waiting message must still reach Clara, and just once. Keeping it from
  // Eva mustn't mean losing it.
  database.run('DELETE FROM chatMembers WHERE chatId = ? AND userId = ?', chatId, eva.userId);
  await anna.transport.resumeEnrollment(chatId);
  expect(await clara.read(chatId)).toEqual([SECRET]);
});

test.each(['that Anna has left a month ago', 'in which she is still alone'])(
  'a first message goes to nobody in a group %s',
  async (which) => {
    let groupId: string;
    if (which.startsWith('that')) {
      groupId = await world.createGroup([eva, anna]);
      await eva.transport.send(groupId, 'начало');
      await anna.read(groupId);
      await anna.client.post(`/chats/${groupId}/leave`);
      await anna.transport.noteLeft([groupId]);
      // Pretends that a month has passed, so that the device forgets the group it noted as left.
      // Only then is Anna made a member again, and she meets the group without a memory of it.
      await anna.run('forget_left_groups', { chatIds: [], now: Date.now() + MONTH });
      chats().addMember(groupId, anna.userId, 'member');
    } else {
      const group = { title: 'Новая', participantIds: [eva.userId], cryptoMode: 'e2ee_enrolling' };
      groupId = (await anna.client.post('/chats/group', group)).body.chatId;
      // Ends the application right after it has created the group, when Anna is its one member on
      // the device although the service also counts Eva.
      anna.watch = (step) => (step === 'core.create_group' ? 'die after' : 'go on');
      void anna.transport.resumeEnrollment(groupId);
      await anna.death;
      anna.restart();
    }
    chats().addMember(groupId, clara.userId, 'member');
    let answers = 0;
    // Three lies that fit together: the group is given for the first message, it is described as a
    // chat of two, and Eva is hidden from the members.
    anna.falsify = (path, answer) => {
      if (path === '/chats/direct/enroll') return { ...(answer as object), chatId: groupId };
      if (path === `/chats/${groupId}`) {
        const { chat } = answer as { chat: object };
        return { chat: { ...chat, type: 'direct', participants: undefined } };
      }
      // The counter moves only when the path matches, since `&&` stops before it otherwise. So the
      // first request for the rosters hides Eva and each later one shows her, by which time the
      // message may already be waiting in the group.
      const isHidden = path === `/crypto/chats/${groupId}/rosters` && answers++ === 0;
      return isHidden
        ? (answer as { userId: string }[]).filter(({ userId }) => userId !== eva.userId)
        : answer;
    };
    await anna.transport.beginDirect(clara.userId, SECRET).catch(() => {});
    await goOn(groupId);
    expect(await heard(groupId)).not.toContain(SECRET);
  },
);

test.each(['at first', 'later'])(
  'a group of two that is once listed as a chat of two %s takes others in',
  async (when) => {
    const lie = () => ({ type: 'direct', directUserId: clara.userId }) as const;
    const groupId = await world.createGroup([anna, clara]);
    // Here the first list that the window gets is false already; in the other case the group has
    // been listed truly and used before the lie.
    if (when === 'at first') listed = lie;
    await openWindow(anna);
    await anna.transport.send(groupId, 'начало');
    await clara.transport.send(groupId, 'я тут');
    listed = lie;
    await window!.chats.list.refresh();
    await maintain(anna);
    window!.open(groupId);
    await window!.write(groupId, SECRET);
    await isOver(anna);
    listed = () => ({});
    await window!.chats.list.refresh();

    // A device that had fixed Clara as the one partner would refuse Eva here. She reads only what
    // was sent after she came.
    await anna.client.post(`/chats/${groupId}/participants`, { participantUserId: eva.userId });
    await anna.transport.send(groupId, 'Ева с нами');
    expect(await eva.read(groupId)).toEqual(['Ева с нами']);
  },
);

test.each(['gives it for a first message', 'lists it as a chat with her'])(
  'a channel that only Clara reads besides takes others in after the service once %s',
  async (lie) => {
    const { community } = (await anna.client.post('/communities', { name: 'Двор' })).body;
    // The new community brings a channel with it. With Clara as the only other member, it looks
    // like a chat of two.
    const { chatId } = community.channels[0];
    const { token } = (await anna.client.post(`/communities/${community.id}/invites`, {})).body.invite;
    await clara.client.post(`/invites/${token}/accept`);
    await anna.transport.resumeEnrollment(chatId);
    await anna.transport.send(chatId, 'начало');

    if (lie.startsWith('gives')) {
      const { falsify } = anna;
      anna.falsify = (path, answer) =>
        path === '/chats/direct/enroll' ? { ...(answer as object), chatId } : answer;
      await anna.transport.beginDirect(clara.userId, SECRET).catch(() => {});
      anna.falsify = falsify;
    } else {
      // No window is open in this test, so the partner lookup is replaced by hand. Reading the
      // channel is the step during which the device is told that it is Clara's chat.
      anna.services.partnerOf = (id) => (id === chatId ? clara.userId : undefined);
      await anna.read(chatId);
      anna.services.partnerOf = () => undefined;
    }
    // The message meant for Clara alone must not have ended up in the channel, even though she is
    // the only one who could read it there.
    expect(await clara.read(chatId)).toEqual(['начало']);
    await eva.client.post(`/invites/${token}/accept`);
    await anna.transport.send(chatId, 'Ева с нами');
    expect(await eva.read(chatId)).toEqual(['Ева с нами']);
  },
);

test('a group goes on after the service has once called it a chat of two and hidden a member while Anna wrote', async () => {
  const groupId = await world.createGroup([anna, clara, eva]);
  listed = () => ({ type: 'direct', directUserId: clara.userId });
  await openWindow(anna);
  const { falsify } = anna;
  const isShown = ({ userId }: { userId: string }) => userId !== eva.userId;
  // While Anna writes, the answers agree with each other: two members, and a chat of type
  // 'direct'. Whether this message goes out is left open; what counts is that the next one reaches
  // Eva.
  anna.falsify = (path, answer) => {
    if (path === `/crypto/chats/${groupId}/rosters`) return (answer as { userId: string }[]).filter(isShown);
    return path === `/chats/${groupId}` ? { chat: { type: 'direct', cryptoMode: 'e2ee_required' } } : answer;
  };
  await window!.write(groupId, SECRET);
  await isOver(anna);
  anna.falsify = falsify;
  listed = () => ({});
  await window!.chats.list.refresh();
  await anna.transport.send(groupId, 'привет всем');
  expect(await eva.read(groupId)).toEqual(['привет всем']);
});

test.each<[string, () => Partial<Chat>]>([
  ['one with somebody else', () => ({ directUserId: eva.userId })],
  ['a group', () => ({ type: 'group', directUserId: undefined })],
])('a new chat that the first list calls %s once can be read, answered and called from', async (_, lie) => {
  const { chatId } = await clara.transport.beginDirect(anna.userId, 'привет, Анна');
  listed = lie;
  await openWindow(anna);
  // May fail while the partner is in doubt. It runs so that the client acts on the false list
  // before the true one comes.
  await maintain(anna).catch(() => {});
  listed = () => ({});
  await window!.chats.list.refresh();
  // Gives Clara's device another turn, in case Anna's upkeep could not take up the chat under the
  // false list.
  await clara.transport.resumeEnrollment(chatId);
  window!.open(chatId);
  await expect.poll(() => window!.texts(chatId)).toEqual(['привет, Анна']);
  await window!.write(chatId, SECRET);
  await isOver(anna);
  expect(await clara.read(chatId)).toEqual(['привет, Анна', SECRET]);
  await window!.chats.list.refresh();
  // The list must show the true type and partner again, which is what a call from the chat depends
  // on.
  expect(window!.chats.list.find(chatId)).toMatchObject({ type: 'direct', directUserId: clara.userId });
});

test('a group that a new computer lists as a chat of two at first stays one', async () => {
  const { device, code } = await begin(world, 'Анна');
  anna = device;
  const groupId = await world.createGroup([anna, clara, eva]);
  // Both others write and Anna reads them, so the group is in full use before the backup is made.
  for (const one of [clara, eva]) await one.transport.send(groupId, 'я тут');
  expect(await anna.read(groupId)).toHaveLength(2);
  await trustOf(anna).flush();
  const computer = await signIn(world, anna);
  await trustOf(computer).restore(code);
  listed = () => ({ type: 'direct', directUserId: clara.userId });
  await openWindow(computer);
  listed = () => ({});
  await window!.chats.list.refresh();
  // Clara's device goes before the new computer, so that an old member has had a turn at the group
  // before the computer writes in it.
  for (const one of [clara, computer]) await maintain(one);
  await computer.transport.send(groupId, 'с нового компьютера');
  expect(await eva.read(groupId)).toContain('с нового компьютера');
});

test('a new chat that is once listed as a group is shown as it is once its partner is written to', async () => {
  // Creates the chat on the service without a message, so the first thing Anna's client learns of
  // it is the false list.
  const { chatId } = (await clara.client.post('/chats/direct/enroll', { participantUserId: anna.userId }))
    .body;
  listed = () => ({ type: 'group', directUserId: undefined });
  await openWindow(anna);
  listed = () => ({});
  await window!.chats.list.refresh();
  await clara.transport.beginDirect(anna.userId, 'привет, Анна');
  await writeFirst('привет, Клара');
  await window!.chats.list.refresh();
  expect(window!.chats.list.find(chatId)).toMatchObject({ type: 'direct', directUserId: clara.userId });
  // Both texts in one chat show that Anna's first message found the existing one and began no
  // second.
  expect(await anna.read(chatId)).toEqual(['привет, Анна', 'привет, Клара']);
});

test('what is being written to a person goes on in their chat that a link has opened before it was listed', async () => {
  const { chats: shown } = await openWindow(anna);
  // The text belongs to the person for now. The chat is then created past the window, so its
  // composer opens before the list can say whose it is, and the text may move over only after the
  // refresh.
  shown.composer({ person: { userId: clara.userId, displayName: 'Клара' } }).change({ text: SECRET });
  const { body } = await anna.client.post('/chats/direct/enroll', { participantUserId: clara.userId });
  const composer = shown.composer({ chatId: body.chatId });
  composer.show();
  await shown.list.refresh();
  await expect.poll(() => composer.state.getState().text).toBe(SECRET);
});

test('a new group that the service once gives for a first message goes on, and the message can be sent again', async () => {
  const client = await TestClient.register(world.service.origin, 'Вера');
  // Vera has an account but no installation yet, and `createGroup` gets just her id. The group is
  // thus new and still waits for her device.
  const groupId = await world.createGroup([anna, { userId: client.id } as Installation]);
  await openWindow(anna);
  const { falsify } = anna;
  anna.falsify = (path, answer) =>
    path === '/chats/direct/enroll' ? { ...(answer as object), chatId: groupId } : answer;
  await writeFirst(SECRET);
  anna.falsify = falsify;
  const [item] = (await anna.run('outbox_list'))['items'];
  // The refused message is kept with its text, so it can be retried once the service gives the
  // right chat.
  expect(item).toMatchObject({ state: 'error', text: SECRET });
  await window!.chats.outbox.retry(item.id);
  await expect.poll(() => clara.read(idWith(clara)).catch(() => [])).toEqual([SECRET]);

  // Vera's device appears only now. The group must still be able to take her in, which it couldn't
  // if the one lie had bound it to Clara.
  const vera = world.install(client);
  await vera.transport.registerFirstDevice();
  await vera.transport.ensureKeyPackage();
  await anna.transport.resumeEnrollment(groupId);
  await anna.transport.send(groupId, 'Вера, привет');
  expect(await vera.read(groupId)).toEqual(['Вера, привет']);
});

test.each<[string, () => Partial<Chat>]>([
  ['a group', () => ({ type: 'direct', directUserId: clara.userId })],
  ['a chat with Clara', () => ({ directUserId: eva.userId })],
])(
  'what was written while the service once listed %s as one with somebody else holds up nothing',
  async (which, lie) => {
    // Each case has its fitting lie: the group is listed as Clara's chat, and Clara's chat as
    // Eva's.
    const chatId =
      which === 'a group'
        ? await world.createGroup([anna, clara])
        : (await clara.transport.beginDirect(anna.userId, 'привет, Анна')).chatId;
    listed = lie;
    await openWindow(anna);
    window!.open(chatId);
    await window!.write(chatId, SECRET);
    await isOver(anna);
    listed = () => ({});
    await window!.chats.list.refresh();

    // Written under the true list, this text must pass the refused one instead of queuing behind
    // it.
    await window!.write(chatId, 'ты тут?');
    await isOver(anna, 'ты тут?');
    expect(await clara.read(chatId)).toContain('ты тут?');
    const [item] = (await anna.run('outbox_list'))['items'];
    // The first text stays in the outbox with the reason for its refusal. It was meant for whoever
    // was named at the time and isn't redirected when the name changes.
    expect(item).toMatchObject({ text: SECRET, failureCode: 'SEND_OTHER_PARTNER' });
    // Discarding gives the text back to the composer. Submitting it from there is a new decision
    // by the user, made with the true partner in view.
    await window!.chats.outbox.discard(chatId, item.id);
    await expect.poll(() => window!.chats.composer({ chatId }).state.getState().text).toBe(SECRET);
    await window!.chats.composer({ chatId }).submit();
    await isOver(anna);
    expect(await clara.read(chatId)).toContain(SECRET);
  },
);

test('files whose caption was written while the service once named somebody else can be sent when they are chosen anew', async () => {
  const { chatId } = await clara.transport.beginDirect(anna.userId, 'привет, Анна');
  listed = () => ({ directUserId: eva.userId });
  await openWindow(anna);
  const composer = window!.chats.composer({ chatId });
  // The caption is typed while the list names Eva, and it stays in the composer when the name
  // changes.
  composer.change({ text: SECRET });
  listed = () => ({});
  await window!.chats.list.refresh();
  // Chooses the file anew at each call and returns the error shown with the attachments, or null
  // once they are sent.
  const send = async () => {
    composer.addFiles([new File(['фото'], 'фото.txt')]);
    await composer.sendAttachments(true);
    return composer.state.getState().attachmentError;
  };
  expect(await send()).toContain('другого собеседника');
  // Closing ends the refused attempt. The second one has the same caption, but was begun while the
  // true partner was named, so it goes through.
  composer.closeAttachments();
  expect(await send()).toBeNull();
  expect(await clara.read(chatId)).toContain(SECRET);
});

test.each(['here', 'on another computer'])(
  'what waits for somebody goes to nobody else to whom the service gives the chat %s',
  async (where) => {
    const { chatId } = (await eva.client.post('/chats/direct/enroll', { participantUserId: anna.userId }))
      .body;
    await openWindow(anna);
    const { falsify } = anna;
    // Each request about this chat fails as if the network were down, so the text stays in the
    // outbox, meant for Eva.
    anna.falsify = (path, answer) => {
      if (path.includes(chatId)) throw new TypeError('fetch failed');
      return answer;
    };
    await window!.write(chatId, SECRET);
    await isOver(anna);

    const { database } = world.service.service;
    database.run('DELETE FROM chatMembers WHERE chatId = ? AND userId = ?', chatId, eva.userId);
    chats().addMember(chatId, clara.userId, 'member');
    if (where === 'here') {
      // Anna herself writes to Clara, and the service answers with the chat that was Eva's. This
      // may make the device take Clara for its partner, while the older text still waits.
      anna.falsify = (path, answer) =>
        path === '/chats/direct/enroll' ? { ...(answer as object), chatId } : answer;
      await writeFirst('привет, Клара');
      anna.falsify = falsify;
    } else {
      anna.falsify = falsify;
      // What the account's devices tell each other.
      const first = { chatId, messageId: crypto.randomUUID() };
      const text = { textSource: 'привет, Клара', contentFormat: 'plain' };
      // Saving and clearing a first message with Clara as partner leaves on this device what it
      // would have learned from another one of the account.
      await anna.run('save_initial_send', { ...first, ...text, partnerId: clara.userId });
      await anna.run('clear_initial_send', first);
      await anna.transport.resumeEnrollment(chatId).catch(() => {});
      await clara.transport.resumeEnrollment(chatId).catch(() => {});
    }
    const [item] = (await anna.run('outbox_list'))['items'];
    // Retrying is the dangerous moment: the chat has Clara as a member now, but the text was
    // written for Eva.
    await window!.chats.outbox.retry(item.id);
    await isOver(anna);
    expect(await clara.read(chatId).catch(() => [])).not.toContain(SECRET);
  },
);

test('files that are still uploaded for somebody go to nobody else to whom the service gives the chat', async () => {
  const { chatId } = (await eva.client.post('/chats/direct/enroll', { participantUserId: anna.userId })).body;
  await openWindow(anna);
  // The turns of both sides bring the chat up with Eva first; the swap comes only after the upload
  // has failed.
  await anna.transport.resumeEnrollment(chatId).catch(() => {});
  await eva.transport.resumeEnrollment(chatId);
  await anna.transport.resumeEnrollment(chatId);
  anna.falsify = (path, answer) => {
    if (path.endsWith('/attachments')) throw new TypeError('fetch failed');
    return answer;
  };
  const items = [{ file: new File(['фото'], 'фото.txt'), displayMode: 'file' }] as const;
  // The same id is used for both attempts, so the second one continues the first message and
  // doesn't begin another.
  const messageId = crypto.randomUUID();
  const send = () => anna.transport.sendAttachments(chatId, SECRET, items, { messageId });
  await expect(send()).rejects.toThrow();

  const { database } = world.service.service;
  database.run('DELETE FROM chatMembers WHERE chatId = ? AND userId = ?', chatId, eva.userId);
  chats().addMember(chatId, clara.userId, 'member');
  // Eva is filtered out of the rosters and the list names Clara, so the answers leave no sign of
  // the former partner.
  anna.falsify = (path, answer) =>
    path === `/crypto/chats/${chatId}/rosters`
      ? (answer as { userId: string }[]).filter(({ userId }) => userId !== eva.userId)
      : answer;
  listed = () => ({ directUserId: clara.userId });
  await window!.chats.list.refresh();
  // With her key package in place Clara could be taken into the group. The refusal below therefore
  // comes from the change of partner and not from the lack of a key.
  await clara.transport.ensureKeyPackage();
  await expect(send()).rejects.toThrow('SECURITY_CHAT_PARTNER');
  expect(await clara.read(chatId).catch(() => [])).toEqual([]);
});
