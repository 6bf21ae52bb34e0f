/*
 * Drives the application's composers, drafts and outbox against a real service and kills it at
 * chosen steps, to check that what somebody writes arrives once and leaves no draft. A watch
 * function sees the name of each step and decides whether the application goes on or dies before
 * or after it; the test then awaits the death and restarts the desk. Each restart replaces the
 * shared desk, so composers taken from the old one must not be used further. The two chats made at
 * the beginning keep their messages from test to test, which is why tests compare with what was
 * there before.
 */
import { TestClient } from '@nadri/local-service/testing/client';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { Desk } from './desk';
import type { Installation } from './installation';
import { retryUntilReady } from './retry-until-ready';
import { World } from './world';

// What a killed application had begun never ends in this process, so its successor would wait for it.
vi.mock('../../renderer/e2ee/crypto-activity', () => ({
  beginCryptoActivity: () => () => {},
  markCryptoActivity: () => {},
  waitForCryptoQuiet: async () => {},
}));

let world: World;
let anna: Installation;
let boris: Installation;
let desk: Desk;
let safeId: string;
let plainId: string;

beforeAll(async () => {
  // Each failure that is told to the user is logged.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  world = await World.start();
  [anna, boris] = await world.registerAll('Анна', 'Борис');
  safeId = await world.createGroup([anna, boris]);
  await boris.read(safeId);
  const group = { title: 'Открыто', participantIds: [boris.userId], cryptoMode: 'legacy_plain' };
  // The open chat is made by a plain request to the service, since world.createGroup is used for
  // the protected ones.
  plainId = (await anna.client.post('/chats/group', group)).body.chatId;
  desk = new Desk(anna);
});
afterAll(async () => {
  // If the setup fails early, desk or world may not be set yet, and closing must not hide the
  // first error.
  desk?.close();
  await world?.close();
});

async function readByBoris(chatId: string): Promise<string[]> {
  if (chatId === safeId) return boris.read(safeId);
  const { body } = await boris.client.get(`/chats/${chatId}/messages`);
  // The service lists the newest message first. Turning the list round gives the same order as
  // reading a protected chat.
  return body.messages.map(({ text }: { text: string }) => text).reverse();
}

const chatOf = (kind: string) => (kind === 'plain' ? plainId : safeId);

/** Sends like somebody who looks at the screen: what still stands in the composer after a death is sent again. */
async function say(kind: string, text: string, deadly: RegExp, fate: 'die before' | 'die after') {
  const chatId = chatOf(kind);
  let isAlive = true;
  desk.composer(chatId).change({ text });
  anna.watch = (step) => {
    // Only the first matching step is deadly. The restarted application comes past the same step
    // again and has to survive it.
    if (!isAlive || !deadly.test(step)) return 'go on';
    isAlive = false;
    return fate;
  };
  // Not awaited, because the application dies in the middle and the promise may never settle. The
  // death is what the test waits for.
  void desk.composer(chatId).submit();
  await anna.death;
  desk = desk.restart();
  desk.composer(chatId);
  await vi.waitFor(
    async () => {
      // Text still in the composer was not taken over, so the user sends it again. If the outbox
      // already holds it, the composer has to be empty, or the text would arrive twice.
      if (desk.text(chatId)) await desk.composer(chatId).submit();
      desk.reconnect();
      expect([desk.text(chatId), desk.waiting]).toEqual(['', []]);
      expect(await readByBoris(chatId)).toContain(text);
    },
    { timeout: 60_000, interval: 200 },
  );
}

test.each([
  ['plain', /core\.outbox_put/],
  ['plain', /POST .*\/messages/],
  ['plain', /core\.outbox_patch/],
  ['protected', /core\.outbox_put/],
  ['protected', /core\.prepare_send/],
  ['protected', /POST .*\/events/],
  ['protected', /core\.ack_send/],
  ['protected', /core\.outbox_patch/],
])('a %s text whose application dies at %s arrives once and leaves no draft', async (kind, step) => {
  const chatId = chatOf(kind);
  const before = await readByBoris(chatId);
  // The step is part of the text, as in "до /core\.outbox_put/", so that rows which share a chat
  // do not write the same words.
  const texts = [`до ${step}`, `после ${step}`];
  await say(kind, texts[0]!, step, 'die before');
  await say(kind, texts[1]!, step, 'die after');
  // Comparing the whole list shows that both texts arrived, each of them once and in the order of
  // writing.
  expect(await readByBoris(chatId)).toEqual([...before, ...texts]);
  // The draft at the service may vanish a little later than the message arrives, so it is asked
  // for repeatedly.
  await vi.waitFor(
    async () => expect((await anna.client.get(`/chats/${chatId}/draft`)).body.value).toBeNull(),
    { timeout: 60_000, interval: 300 },
  );
  expect(desk.text(chatId)).toBe('');
});

test.each(['plain', 'protected'])(
  '%s texts written during an outage arrive in order, also after a restart',
  async (kind) => {
    const chatId = chatOf(kind);
    const before = await readByBoris(chatId);
    const texts = ['раз', 'два', 'три'];
    // The draft has to be opened while there is still a connection.
    await desk.writing.drafts.open(chatId);
    anna.isOnline = false;
    for (const text of texts) {
      desk.composer(chatId).change({ text });
      await desk.composer(chatId).submit();
    }
    await vi.waitFor(() => expect(desk.waiting).toEqual(texts));
    desk = desk.restart();
    // There is still no connection, so the restarted desk can know the texts and their order only
    // from the store.
    await vi.waitFor(() => expect(desk.waiting).toEqual(texts));
    anna.isOnline = true;
    await vi.waitFor(
      async () => {
        desk.reconnect();
        expect(await readByBoris(chatId)).toEqual([...before, ...texts]);
      },
      { timeout: 60_000, interval: 200 },
    );
    await vi.waitFor(() => expect(desk.waiting).toEqual([]));
  },
);

test.each(['a restart', 'an update'])(
  'the caption of files that go out after %s is nowhere a draft any more',
  async (what) => {
    const caption = `Смета: ${what}`;
    const draft = async () => (await anna.selfGroup.read(safeId)).value;
    const composer = desk.composer(safeId);
    await desk.writing.drafts.open(safeId);
    composer.addFiles([new File(['Итого: 100'], 'Смета.txt')]);
    composer.changeCaption(caption, []);
    // Waits until the caption really is a draft. Without this the null at the end would prove
    // nothing.
    await expect.poll(draft).toMatchObject({ text: caption });
    const { invokeCrypto } = anna.runtime;
    if (what === 'an update') {
      // The version before has noted neither the files nor which draft is their caption.
      anna.runtime.invokeCrypto = async (userId, op, input: { entry?: object; pending?: object } = {}) => {
        // Leaves out the whole note about the files and answers as if it had been stored.
        if (input.entry && 'files' in input.entry) return {};
        const pending = input.pending && { ...input.pending, draftVersion: undefined };
        return invokeCrypto(userId, op, { ...input, ...(pending && { pending }) });
      };
    }
    anna.watch = (step) => (/^PUT .*attachments/.test(step) ? 'die before' : 'go on');
    void composer.sendAttachments(true);
    await anna.death;
    desk = desk.restart();
    // Reading the chat goes on with the interrupted upload, which then sends the files with their
    // caption.
    await anna.read(safeId);
    await expect.poll(() => boris.read(safeId)).toContain(caption);
    expect(await draft()).toBeNull();
    desk.composer(safeId).show();
    // Checks the copy on this device as well: neither its own draft nor the one it knows from the
    // service may still hold the caption.
    const { secureStore } = desk.writing.drafts;
    await expect
      .poll(() => secureStore.entry(safeId), { timeout: 10_000 })
      .toMatchObject({ local: null, server: { value: null } });
  },
);

test('a refused protected message keeps no other chat waiting, and arrives once when it is repeated', async () => {
  const otherId = await world.createGroup([anna, boris]);
  await boris.read(otherId);
  // Refuses one message in this chat only. The path contains its id, so the other chat is not
  // affected.
  world.service.faults!.add({ method: 'POST', path: `${safeId}/events$`, status: 403 });
  const write = (chatId: string, text: string) => {
    desk.composer(chatId).change({ text });
    return desk.composer(chatId).submit();
  };
  await write(safeId, 'нельзя');
  await write(otherId, 'а здесь можно');
  await vi.waitFor(async () => expect(await boris.read(otherId)).toEqual(['а здесь можно']));
  const refused = await vi.waitFor(() => {
    const [item] = desk.writing.outbox.itemsOf(safeId).filter(({ state }) => state === 'error');
    // Not retryable means that the outbox does not repeat it by itself. The user still can, as the
    // call of retry below shows.
    expect(item).toMatchObject({ text: 'нельзя', failureCode: 'SEND_FORBIDDEN', retryable: false });
    return item!;
  });
  // The refused text must outlive a restart, so that the user does not lose it without noticing.
  desk = desk.restart();
  await vi.waitFor(() => expect(desk.waiting).toEqual(['нельзя']));
  await desk.writing.outbox.retry(refused.id);
  await vi.waitFor(() => expect(desk.waiting).toEqual([]));
  expect((await boris.read(safeId)).filter((text) => text === 'нельзя')).toHaveLength(1);
});

test('texts to old and new chats go out side by side', async () => {
  const others = await Promise.all(['Ева', 'Женя', 'Зоя'].map((name) => world.register(name)));
  const oldIds = await Promise.all(others.map((one) => world.createGroup([anna, one])));
  // Gives six targets: for each of the three people a new chat, named by the person, and an old
  // group, named by its id.
  const targets = others.flatMap(({ userId }, index) => [
    { person: { userId, displayName: 'Она' } },
    { chatId: oldIds[index]! },
  ]);
  // All six are submitted without waiting for one another, so that setting up the new chats
  // overlaps with sending to the old ones.
  await Promise.all(
    targets.map((target) => {
      const composer = desk.writing.composers.composer(target);
      composer.change({ text: target.person ? 'первое' : 'ещё' });
      return composer.submit();
    }),
  );
  await vi.waitFor(() => expect(desk.waiting).toEqual([]), { timeout: 60_000, interval: 200 });
  for (const [index, one] of others.entries()) {
    // The id of a new chat is not known beforehand. The outbox item for this person has learned it
    // by now.
    const first = desk.writing.outbox.state
      .getState()
      .items.find(({ targetUserId }) => targetUserId === one.userId);
    expect([await one.read(first!.chatId!), await one.read(oldIds[index]!)]).toEqual([['первое'], ['ещё']]);
  }
});

test('a first message that waits for the keys of its reader does not go out once it is deleted', async () => {
  // Lia has an account but no device, so there are no keys with which the first message could be
  // protected.
  const client = await TestClient.register(world.service.origin, 'Лия');
  const userId = client.id;
  const composer = desk.writing.composers.composer({ person: { userId, displayName: 'Лия' } });
  composer.change({ text: 'передумала' });
  await composer.submit();
  const { outbox } = desk.writing;
  // The item has to reach its waiting state first, so that the deletion meets a message that would
  // otherwise be tried again.
  const item = await vi.waitFor(() => {
    const found = outbox.state.getState().items.find(({ targetUserId }) => targetUserId === userId);
    expect(found).toMatchObject({ state: 'error', retryable: true });
    return found!;
  });
  expect(await outbox.discard(item.chatId!, item.id)).toBe('cancelled');

  const lia = world.install(client);
  await lia.transport.registerFirstDevice();
  await lia.transport.ensureKeyPackage();
  // Now the chat can be set up for Lia. If the deletion had missed a stored first message, it
  // would go out here.
  await retryUntilReady(() => anna.transport.resumeEnrollment(item.chatId!));
  expect(await lia.read(item.chatId!)).toEqual([]);
});

test('two people whose first messages cross find both in one chat', async () => {
  const ira = await world.register('Ира');
  const there = new Desk(ira);
  const write = (from: Desk, userId: string, text: string) => {
    const composer = from.writing.composers.composer({ person: { userId, displayName: 'Она' } });
    composer.change({ text });
    return composer.submit();
  };
  // Both begin before either can know of the other's chat, so two separate chats could arise.
  await Promise.all([write(desk, ira.userId, 'ты первая'), write(there, anna.userId, 'нет, ты')]);
  await vi.waitFor(
    () => {
      for (const one of [desk, there]) one.reconnect();
      expect([desk.waiting, there.waiting]).toEqual([[], []]);
    },
    { timeout: 60_000, interval: 500 },
  );
  // This is the first item in Ira's new outbox. Anna reads the same id below, which shows that
  // both ended up in one chat.
  const { chatId } = there.writing.outbox.state.getState().items[0]!;
  const texts = await anna.read(chatId!);
  // Which of the two comes first is left open, but both sides have to see the same order, as the
  // next check demands.
  expect([...texts].sort()).toEqual(['нет, ты', 'ты первая']);
  expect(await ira.read(chatId!)).toEqual(texts);
  there.close();
});

test('a first message survives a death in the middle, and the next words go on in its chat', async () => {
  const dima = await world.register('Дима');
  const person = { userId: dima.userId, displayName: 'Дима' };
  // A function and not a constant, because after the restart the composer has to come from the new
  // desk.
  const writeToDima = () => desk.writing.composers.composer({ person });
  writeToDima().change({ text: 'привет' });
  // The group has been created, but the application dies before it can go on, so the restarted one
  // must continue with it and not begin a second chat.
  anna.watch = (step) => (step === 'core.create_group' ? 'die after' : 'go on');
  void writeToDima().submit();
  await anna.death;
  desk = desk.restart();
  // Typed while the chat may have no known id yet, so the draft belongs to the person for now.
  writeToDima().change({ text: 'а ещё' });
  const chatId = await vi.waitFor(
    () => {
      desk.reconnect();
      const item = desk.writing.outbox.state.getState().items.find(({ text }) => text === 'привет');
      expect(item).toMatchObject({ state: 'accepted', chatId: expect.any(String) });
      return item!.chatId!;
    },
    { timeout: 60_000, interval: 200 },
  );
  expect(await dima.read(chatId)).toEqual(['привет']);
  // As soon as the chat is known, the draft moves there. It must not stay with the person too, or
  // it could be sent twice.
  await vi.waitFor(() => expect(desk.text(chatId)).toBe('а ещё'));
  expect(writeToDima().state.getState().text).toBe('');
});

test.each([
  ['before the service has the file', /PUT .*\/attachments/, 'die before'],
  ['before the message is out', /POST .*\/events/, 'die before'],
  ['when the message is out', /POST .*\/events/, 'die after'],
] as const)(
  'a file with its caption arrives once although its application dies %s',
  async (_, step, fate) => {
    const before = await boris.read(safeId);
    // The step and the fate make each caption different, so that a caption from an earlier row
    // cannot be taken for this one.
    const caption = `подпись ${step} ${fate}`;
    const composer = desk.composer(safeId);
    composer.change({ text: caption });
    composer.addFiles([new File(['содержимое'], 'заметка.txt')]);
    void composer.sendAttachments(true);
    let isCaptionSafe = false;
    anna.watch = (name) => {
      // The application may die only once the upload has been noted. The flag stays set, and the
      // next matching step after it is deadly.
      isCaptionSafe ||= /attachment_upload_set/.test(name);
      return isCaptionSafe && step.test(name) ? fate : 'go on';
    };
    await anna.death;
    desk = desk.restart();
    const stopShowing = desk.composer(safeId).show();
    // Opening the chat goes on with what was interrupted.
    await vi.waitFor(async () => expect(await anna.read(safeId)).toEqual([...before, caption]));
    expect(await boris.read(safeId)).toEqual([...before, caption]);
    await vi.waitFor(() => {
      desk.reconnect();
      expect(desk.text(safeId)).toBe('');
    });
    stopShowing();
  },
);

test.each(['plain', 'protected'])(
  'a %s draft follows its user to another device, and ends there when it is sent',
  async (kind) => {
    const chatId = chatOf(kind);
    const laptop = await world.addDevice(anna);
    // The new device has to be known to the user's own group on both sides before protected drafts
    // can pass between them.
    await retryUntilReady(() => anna.selfGroup.syncSelf());
    await retryUntilReady(() => laptop.selfGroup.syncSelf());
    const there = new Desk(laptop);
    // Both devices show the chat at the same time, so each has to take over the other's changes
    // while it is open.
    const leave = [desk, there].map((one) => one.composer(chatId).show());
    const isOnBoth = async (text: string) => {
      await vi.waitFor(() => {
        for (const one of [desk, there]) one.reconnect();
        expect([desk.text(chatId), there.text(chatId)]).toEqual([text, text]);
      });
    };
    desk.composer(chatId).change({ text: 'начато здесь' });
    await isOnBoth('начато здесь');
    there.composer(chatId).change({ text: 'начато здесь, кончено там' });
    await isOnBoth('начато здесь, кончено там');
    // Sent from the first device, though the last words were typed on the other. Boris has to get
    // the newer text.
    await desk.composer(chatId).submit();
    await isOnBoth('');
    await vi.waitFor(async () =>
      expect((await readByBoris(chatId)).at(-1)).toBe('начато здесь, кончено там'),
    );
    for (const one of [desk, there]) {
      // Taking turns is no conflict, so neither device may report one after the draft has gone
      // back and forth.
      expect(one.composer(chatId).state.getState()).toMatchObject({ draftConflict: null, draftError: null });
    }
    for (const end of leave) end();
    there.close();
  },
);
