/*
 * Checks that trouble in one chat stays there: other chats, drafts, the backup and new devices
 * have to go on, and the troubled chat has to catch up once the trouble is over. Anna's
 * application is the one disturbed, through a replaced fetch, falsified answers, faults at the
 * service, or a watch that stops or kills her at a named step. World and people are shared by the
 * tests, so a test makes a chat of its own to spoil and puts a replaced fetch back. beginAnew
 * gives Anna a new account and a new chat with Clara.
 */
import { TestAccount } from '@nadri/shared/e2ee/roster-fixture';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { emptyDraftValue } from '../../renderer/content/draft-value';
import type { ChatCryptoState, ChatRoster } from '../../renderer/e2ee/chat-records';
import { CryptoTransport } from '../../renderer/e2ee/crypto-transport';
import { textsOf } from './device';
import type { Installation } from './installation';
import { breakOff, interrupt, stopAt } from './interrupt';
import { begin, maintain, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
let anna: Installation;
let boris: Installation;
let clara: Installation;
/** Anna's and Clara's: what must go on whatever happens elsewhere. */
let otherId: string;

beforeAll(async () => {
  world = await World.start();
  [boris, clara] = await world.registerAll('Борис', 'Клара');
  await beginAnew();
});
afterAll(() => world.close());

async function beginAnew(): Promise<void> {
  anna = (await begin(world, 'Анна')).device;
  otherId = await world.createGroup([anna, clara]);
  await clara.read(otherId);
}

/**
 * The real request comes as a function, so each trouble decides whether the service gets to see it
 * at all. The init is needed for its abort signal.
 */
type Trouble = (request: () => Promise<Response>, init: RequestInit) => Promise<Response>;

/**
 * Never calls the request it is given: the refusal is made up here, and the service does not learn
 * of the attempt.
 */
const refuseWith = (status: number) => async () => Response.json({ message: 'Нет' }, { status });

const troubles: [string, Trouble][] = [
  ['requests for some chats are refused', refuseWith(403)],
  ['requests for some chats fail', refuseWith(500)],
  ['requests for some chats are never answered', (_, { signal }) => runOut(signal!)],
  [
    'the answers to requests for some chats are lost',
    async (request) => {
      // The service has done its work by the time the error is thrown. To the sender this looks
      // the same as a request that never arrived, which is the difficulty here.
      await request();
      throw new TypeError('fetch failed');
    },
  ],
];

/** The request's time limit is over at once. It was set right before the request. */
function runOut(signal: AbortSignal): Promise<never> {
  // Takes the callback of the latest timer of 15 seconds or more, so that it can be run by hand
  // instead of waited for. This works only while the test's spy on setTimeout is in place.
  const limit = vi.mocked(setTimeout).mock.calls.findLast(([, delay]) => delay! >= 15_000)![0];
  return new Promise((_, fail) => {
    // The listener is attached first and the callback runs in a microtask afterwards, so the abort
    // cannot be missed. Nothing else settles this promise.
    signal.addEventListener('abort', () => fail(signal.reason));
    queueMicrotask(limit);
  });
}

const files = () => [{ file: new File(['содержимое'], 'заметка.txt'), displayMode: 'file' as const }];

async function writeDraft(chatId: string, text: string): Promise<void> {
  // A write names the revision it builds on, so the current one has to be read first.
  const { revision } = (await anna.selfGroup.read(chatId)).state;
  await anna.selfGroup.write(chatId, revision, crypto.randomUUID(), { ...emptyDraftValue(), text });
}

/** Each with the texts that the chat has once it goes on. */
const acts: [string, (chatId: string) => Promise<unknown>, string[]][] = [
  ['a message', (id) => anna.transport.send(id, 'привет', { messageId: crypto.randomUUID() }), ['привет']],
  ['a file', (id) => anna.transport.sendAttachments(id, 'файл', files()), ['файл']],
  ['a draft', (id) => writeDraft(id, 'не дописано'), []],
  ['new keys', (id) => anna.transport.updateLeaf(id), []],
];

/**
 * Runs while the bad chats are still failing, so it also shows that a new group can be made and a
 * new device let in during the trouble.
 */
async function expectAllElseGoesOn(): Promise<void> {
  await anna.transport.sendAttachments(otherId, 'файл', files());
  expect((await clara.read(otherId)).at(-1)).toBe('файл');
  await writeDraft(otherId, 'черновик');
  expect((await anna.selfGroup.read(otherId)).value?.text).toBe('черновик');
  expect(await trustOf(anna).flush()).toHaveProperty('version');

  const nextId = await world.createGroup([clara, anna]);
  await clara.transport.send(nextId, 'сюда');
  expect(await anna.read(nextId)).toEqual(['сюда']);

  const laptop = await world.addDevice(anna);
  await maintain(anna);
  await clara.transport.send(otherId, 'и ноутбуку');
  expect(await laptop.read(otherId)).toContain('и ноутбуку');
}

test.each(troubles)('%s: all other chats and everything else go on', async (_, trouble) => {
  await beginAnew();
  // Timers keep working as usual; the spy only records them, so that runOut can find the time
  // limit of a request.
  const timers = vi.spyOn(globalThis, 'setTimeout');
  const { fetch } = anna.services;
  const badChats: string[] = [];
  anna.services.fetch = (url, init) => {
    // Reading stays possible, as GET requests are let through. A chat is added to badChats only
    // after it was created and Boris has read it, so the trouble meets the act and not the
    // preparation.
    const isHit = init.method !== 'GET' && badChats.some((id) => url.includes(id));
    return isHit ? trouble(() => fetch(url, init), init) : fetch(url, init);
  };
  for (const [name, act] of acts) {
    const chatId = await world.createGroup([anna, boris]);
    await boris.read(chatId);
    badChats.push(chatId);
    // Whether the act fails depends on the trouble and does not matter here. What counts is that
    // the next message to Clara gets through.
    await act(chatId).catch(() => {});
    await anna.transport.send(otherId, `после: ${name}`);
    expect((await clara.read(otherId)).at(-1)).toBe(`после: ${name}`);
  }
  await expectAllElseGoesOn();

  anna.services.fetch = fetch;
  timers.mockRestore();
  await maintain(anna);
  // What was left waiting has to arrive before the new message, and just once. After "a message"
  // Boris sees "привет" and "снова", while after "a draft" he sees only "снова".
  for (const [index, [name, , texts]] of acts.entries()) {
    await anna.transport.send(badChats[index]!, 'снова');
    const history = await boris.transport.history(badChats[index]!);
    expect(textsOf(history), name).toEqual([...texts, 'снова']);
  }
});

/** A killed application has left a message behind. Whenever its chat goes on with it, one for the other chat is next. */
async function leaveBehind(chatId: string, text: string, fate: 'die before' | 'die after'): Promise<void> {
  anna.watch = (step) => (/POST .*\/events/.test(step) ? fate : 'go on');
  // Only the death is awaited, since the send of a killed application may never settle.
  void anna.transport.send(chatId, text);
  await anna.death;
  anna.restart();
  await anna.transport.send(otherId, 'и сюда');
  anna.watch = (step) => {
    // Sent through a separately opened transport and not awaited, because the watch has to return
    // its answer for this step straight away.
    if (step === 'core.take_up') void anna.open(CryptoTransport).send(otherId, 'и снова сюда');
    return 'go on';
  };
}

test('a message that has arrived counts as sent, though its application died before it knew', async () => {
  const chatId = await world.createGroup([anna, boris]);
  // The application dies after the request, so once restarted it does not know the message's fate.
  // Sending it again as a new one would give Boris three texts instead of two.
  await leaveBehind(chatId, 'дошло', 'die after');
  expect(await anna.read(chatId)).toEqual(['дошло']);
  await anna.transport.send(chatId, 'дальше');
  expect(await boris.read(chatId)).toEqual(['дошло', 'дальше']);
});

/** Only what this device writes to the chat meets it. */
function troubleWriting(chatId: string, trouble: () => Promise<Response>, isMet = (_body: string) => true) {
  const { fetch } = anna.services;
  // Reading the same chat and writing to others pass through untouched. With isMet, even the
  // writing can be narrowed down by the body of the request.
  anna.services.fetch = (url, init) =>
    init.method === 'POST' && url.endsWith(`${chatId}/events`) && isMet(String(init.body))
      ? trouble()
      : fetch(url, init);
  return () => {
    anna.services.fetch = fetch;
  };
}

test.each([
  ['refuses for now', refuseWith(429)],
  ['does not get', () => Promise.reject(new TypeError('fetch failed'))],
])('what others write can be read while the service %s what this device has written', async (_, trouble) => {
  const chatId = await world.createGroup([anna, boris]);
  await boris.read(chatId);
  const mend = troubleWriting(chatId, trouble);
  await expect(anna.transport.send(chatId, 'сейчас')).rejects.toThrow();
  await boris.transport.send(chatId, 'ты где?');
  const shown = await anna.transport.history(chatId);
  expect(shown.map(({ textSource }) => textSource)).toEqual(['ты где?']);
  mend();
  // The message was not given up when its send was rejected. It goes out once the service takes
  // it, and therefore stands behind what Boris wrote in the meantime.
  expect(await anna.read(chatId)).toEqual(['ты где?', 'сейчас']);
});

test('what others write can be read though the answer to a message was lost, and the service refuses more for now', async () => {
  const chatId = await world.createGroup([anna, boris]);
  await boris.read(chatId);
  // The service keeps the message and only its answer is dropped, so the send below is rejected
  // although the message has arrived.
  world.service.faults!.add({ method: 'POST', path: `${chatId}/events$`, dropAnswer: true });
  await expect(anna.transport.send(chatId, 'ты где?')).rejects.toThrow();
  const mend = troubleWriting(chatId, refuseWith(429));
  await boris.transport.send(chatId, 'здесь');
  // Further POST requests are still refused with 429 at this point, so her own message can only be
  // recognised as sent by reading the chat.
  expect(textsOf(await anna.transport.history(chatId))).toEqual(['ты где?', 'здесь']);
  mend();
});

test.each([404, 422])(
  'a chat goes on after the service has refused an edit there with %s',
  async (status) => {
    const chatId = await world.createGroup([anna, boris]);
    const messageId = await anna.transport.send(chatId, 'начало');
    // Only the edit is refused, and the message after it gets through. The edit has to be dropped
    // for good, otherwise it would block the chat: Boris reads "начало" unchanged, followed by
    // "дальше".
    const mend = troubleWriting(chatId, refuseWith(status), (body) => body.includes('"edit"'));
    const text = { textSource: 'конец', contentFormat: 'plain' };
    await expect(anna.transport.action(chatId, 'edit', messageId, text)).rejects.toThrow(`${status}`);
    await anna.transport.send(chatId, 'дальше');
    expect(await boris.read(chatId)).toEqual(['начало', 'дальше']);
    mend();
  },
);

test('a message that waits with its chat can be taken back', async () => {
  const chatId = await world.createGroup([anna, boris]);
  await leaveBehind(chatId, 'передумала', 'die before');
  // The application died before the request, so the service has nothing and the message can still
  // be withdrawn. One that has arrived gives "accepted" instead, as the next test shows.
  expect(await anna.transport.cancelPending(chatId)).toBe('cancelled');
  expect(await anna.read(chatId)).toEqual([]);
  expect(await boris.read(chatId)).toEqual([]);
});

test.each([
  ['has arrived', { dropAnswer: true }],
  ['has not arrived', { status: 503 }],
])(
  'a message that %s counts once, though its group is joined anew before that is known',
  async (_, fault) => {
    const chatId = await world.createGroup([anna, boris]);
    await boris.read(chatId);
    world.service.faults!.add({ method: 'POST', path: `${chatId}/events$`, ...fault });
    await expect(anna.transport.send(chatId, 'один раз')).rejects.toThrow();
    // Anna asks to be let in again while the fate of her message is open. Boris's maintenance lets
    // her in, and she then joins by a new welcome, so the waiting message dates from before the
    // new membership.
    await anna.transport.request('POST', `/crypto/chats/${chatId}/rejoin`, {}, true);
    await boris.transport.maintainGroupMaterial(chatId);
    expect((await trustOf(anna).joinAvailableWelcomes()).joined).toEqual([chatId]);

    // Asked only where the message has arrived. In the other case cancelling could take away the
    // very message that is expected below.
    if ('dropAnswer' in fault)
      expect(await anna.open(CryptoTransport).cancelPending(chatId)).toBe('accepted');
    await anna.transport.send(chatId, 'дальше');
    for (const one of [anna, boris]) expect(await one.read(chatId)).toEqual(['один раз', 'дальше']);
  },
);

test('a message that is encrypted again does not seem cancelled while another chat reads on', async () => {
  const chatId = await world.createGroup([anna, boris]);
  await boris.read(chatId);
  const { fetch } = anna.services;
  let isOvertaken = false;
  const steps = new Set<string>();
  // The requests and the watch add to one set of steps, and each side waits for what the other has
  // added. This fixes the order of two operations that run at the same time.
  const reached = (step: string) => vi.waitFor(() => expect(steps).toContain(step), 10_000);
  anna.services.fetch = async (url, init) => {
    const { pathname } = new URL(url);
    // Reading the other chat is held here until the send has been overtaken, aborted and has begun
    // to catch up. Only then does it go on, right in the middle of the catching up.
    if (pathname.endsWith(`${otherId}/events`)) {
      steps.add('reading on');
      await reached('catching up');
    } else if (pathname.endsWith(`${chatId}/events`) && init.method === 'POST' && !isOvertaken) {
      // Set before Boris writes, so that only Anna's first attempt is overtaken and her repeated
      // one passes.
      isOvertaken = true;
      await boris.transport.send(chatId, 'раньше');
    } else if (pathname.endsWith(`${chatId}/events`) && steps.has('core.abort_send')) {
      steps.add('catching up');
      // Keeps the catching up open for 300 ms, which gives the released reading time to run within
      // it.
      await new Promise((resolve) => setTimeout(resolve, 300));
    }
    return fetch(url, init);
  };
  anna.watch = (step) => {
    steps.add(step);
    return 'go on';
  };
  const history = anna.transport.history(otherId);
  // The send may start only once the reading is under way, otherwise the two might not overlap.
  await reached('reading on');
  await anna.transport.send(chatId, 'позже');
  await history;
  expect(await boris.read(chatId)).toEqual(['раньше', 'позже']);
  anna.services.fetch = fetch;
});

/** The service answers nothing that is asked about the chat until the end. */
function silenceIn(chatId: string) {
  const { fetch } = anna.services;
  const unanswered: (() => void)[] = [];
  anna.services.fetch = async (url, init) => {
    // The requests are held rather than failed, and once released they go out through the fetch
    // saved above.
    if (url.includes(chatId)) await new Promise<void>((resolve) => unanswered.push(resolve));
    return fetch(url, init);
  };
  const end = () => {
    // Put back before the held requests are released, so that whatever follows from them is not
    // held again.
    anna.services.fetch = fetch;
    for (const answer of unanswered) answer();
  };
  return { unanswered, end };
}

test('nobody waits for a chat in which the service does not answer', async () => {
  const chatId = await world.createGroup([anna, boris]);
  await boris.read(chatId);
  const silence = silenceIn(chatId);
  const reading = anna.transport.sync(chatId);
  await anna.transport.send(otherId, 'мимо');
  expect((await clara.read(otherId)).at(-1)).toBe('мимо');
  silence.end();
  await reading;

  for (const act of [
    () => anna.transport.send(chatId, 'дождалось'),
    () => writeDraft(chatId, 'не дописано'),
    () => anna.transport.updateLeaf(chatId),
  ]) {
    // One pattern serves all three acts, as it covers the events of the chat as well as its draft.
    // Each act is held just before its request goes out, and Anna has to write and read elsewhere
    // in the meantime.
    const post = stopAt(anna, new RegExp(`^before P(?:OST|UT) .*${chatId}/(?:events|draft)$`));
    const acting = act();
    await post.reached;
    await anna.transport.send(otherId, 'и снова мимо');
    expect((await anna.read(otherId)).at(-1)).toBe('и снова мимо');
    post.goOn();
    await acting;
  }
  expect(await boris.read(chatId)).toEqual(['дождалось']);
});

test.each([
  ['a message', (chatId: string) => boris.transport.send(chatId, 'раньше')],
  ['new keys', (chatId: string) => boris.transport.updateLeaf(chatId)],
])('nobody waits for a chat that falls silent after %s came first there', async (_, comeFirst) => {
  const chatId = await world.createGroup([anna, boris]);
  await boris.read(chatId);
  // Boris gets in right before Anna's request, so hers comes too late and has to be aborted. The
  // silence starts only after that abort and so meets the catching up.
  interrupt(anna, new RegExp(`^before POST .*${chatId}/events$`), () => comeFirst(chatId));
  let silence: ReturnType<typeof silenceIn> | undefined;
  interrupt(anna, /^after core\.abort_send$/, async () => {
    silence = silenceIn(chatId);
  });
  let isOver = false;
  const sending = anna.transport.send(chatId, 'позже').finally(() => {
    isOver = true;
  });
  // There is no silence at first, so the poll waits for two things: that it has begun, and that at
  // least one request is held by it.
  await expect.poll(() => silence?.unanswered.length).toBeGreaterThan(0);
  await anna.transport.send(otherId, 'мимо');
  // The first send must still be open here, otherwise the message to Clara might have gone out
  // merely because the wait was over.
  expect(isOver).toBe(false);
  silence!.end();
  await sending;
  expect((await boris.read(chatId)).at(-1)).toBe('позже');
});

test('files go up although the service takes none in another chat for now', async () => {
  const chatId = await world.createGroup([anna, boris]);
  await boris.read(chatId);
  const send = (id: string, text: string) =>
    anna.transport.sendAttachments(id, text, files(), { messageId: crypto.randomUUID() });
  const upload = stopAt(anna, new RegExp(`^before PUT .*${chatId}`));
  // Both are started without waiting for the first, yet Boris has to get them in this order.
  const waiting = [send(chatId, 'первый'), send(chatId, 'второй')];
  await upload.reached;
  await send(otherId, 'мимо');
  expect((await clara.read(otherId)).at(-1)).toBe('мимо');
  upload.goOn();
  await Promise.all(waiting);

  anna.watch = (step) => (/^PUT .*attachments/.test(step) ? 'die before' : 'go on');
  send(chatId, 'прерван').catch(() => {});
  await anna.death;
  anna.restart();
  // The interrupted file is taken up again by the restarted application and has to come before
  // this one, as the final list shows.
  await send(chatId, 'следующий');
  expect(await boris.read(chatId)).toEqual(['первый', 'второй', 'прерван', 'следующий']);
});

test('a chat is read on while its files are refused for now, and while they go up', async () => {
  const chatId = await world.createGroup([anna, boris]);
  await boris.read(chatId);
  anna.watch = (step) => (/^PUT .*attachments/.test(step) ? 'die before' : 'go on');
  anna.transport.sendAttachments(chatId, 'файл', files()).catch(() => {});
  await anna.death;
  anna.restart();

  // Two refusals for files are in store while a file still waits from before the restart. The text
  // from Boris has to be readable regardless.
  world.service.faults!.add({ method: 'POST', path: `${chatId}/attachments$`, status: 503, times: 2 });
  await boris.transport.send(chatId, 'один');
  expect(await anna.read(chatId)).toEqual(['один']);
  world.service.faults!.clear();
  const reconnect = breakOff(anna, /attachments\/[^/]+$/);
  expect(await anna.transport.history(chatId)).not.toHaveProperty('failure');
  reconnect();

  const upload = stopAt(anna, /^before PUT .*attachments/);
  await boris.transport.send(chatId, 'два');
  let texts: string[] = [];
  const reading = anna.read(chatId).then((read) => (texts = read));
  await upload.reached;
  // The texts have to be there while the upload is still held, so this check must come before
  // goOn.
  await expect.poll(() => texts).toEqual(['один', 'два']);
  upload.goOn();
  await reading;
  await expect.poll(() => boris.read(chatId)).toEqual(['один', 'два', 'файл']);
});

test('a lie about a member costs no other chat its backup, also once it is over', async () => {
  const chatId = await world.createGroup([anna, boris]);
  await boris.read(chatId);
  const { falsify } = anna;
  // Anybody can invent a reset. Once it is over, the user has to decide which keys are true.
  anna.falsify = (path, answer) => {
    // Only the rosters of this one chat are altered, and in them only the entry for Boris. His
    // real events and devices are kept and an invented reset is added behind them.
    if (path !== `/crypto/chats/${chatId}/rosters`) return answer;
    return (answer as ChatRoster[]).map((roster) => {
      if (roster.userId !== boris.userId) return roster;
      const account = new TestAccount(boris.userId);
      account.events.push(...roster.events);
      account.devices.push(...roster.devices);
      account.reset();
      return { ...roster, ...account.roster };
    });
  };
  await anna.transport.sync(chatId).catch(() => {});
  anna.falsify = falsify;
  const expectBackup = async () => {
    await clara.transport.send(otherId, 'для архива');
    expect(await trustOf(anna).flush()).toHaveProperty('version');
  };
  await boris.transport.send(chatId, 'привет');
  // The true rosters are served again by now, and still the chat is refused. The backup has to
  // work all the same, even after a new chat with Boris has been added.
  await expect(anna.transport.sync(chatId)).rejects.toThrow('SECURITY_CONTACT_IDENTITY_CHANGED');
  await expectBackup();
  await boris.transport.send(await world.createGroup([boris, anna]), 'и сюда');
  await expectBackup();
  await expect(anna.transport.send(chatId, 'тайна')).rejects.toThrow('SECURITY_');
});

test('no backup is made for an older list of the own devices', async () => {
  // A genuine answer, kept from before the laptop is added. The flush below acquaints Anna with
  // the longer list, so serving this one later is a step back that has to be refused.
  const former = await anna.transport.request('GET', '/crypto/devices');
  await world.addDevice(anna);
  await trustOf(anna).flush();
  await clara.transport.send(otherId, 'для архива');
  const { falsify } = anna;
  anna.falsify = (path, answer) => (path === '/crypto/devices' ? former : answer);
  await expect(trustOf(anna).flush()).rejects.toThrow('SECURITY_ROSTER_ROLLBACK');
  anna.falsify = falsify;
  expect(await trustOf(anna).flush()).toHaveProperty('version');
});

test('a chat that denies the keys of a device keeps it out of no other, and of itself for a minute', async () => {
  // The member counts below require Anna to have a single device, and earlier tests have given her
  // more.
  await beginAnew();
  await world.addDevice(boris);
  const { fetch } = anna.services;
  let denied = '';
  anna.services.fetch = (url, init) => {
    if (!url.endsWith('/key-packages/consume')) return fetch(url, init);
    const request = url + init.body;
    // Nobody else is in the group yet.
    denied ||= request;
    return request === denied ? refuseWith(404)() : fetch(url, init);
  };
  const chatId = await world.createGroup([anna, boris]);
  const nextId = await world.createGroup([anna, boris]);
  const countMembers = async (id: string) => {
    const path = `/crypto/chats/${id}/state`;
    const { members } = await anna.transport.request<ChatCryptoState>('GET', path);
    return Object.keys(members).length;
  };
  // The first chat has Anna's device and one of Boris's two, which makes 2. The next chat is not
  // affected by the refusal and has all 3.
  expect([await countMembers(chatId), await countMembers(nextId)]).toEqual([2, 3]);

  anna.services.fetch = fetch;
  const start = performance.now();
  // The clock stands 61 seconds ahead during the send, just past the minute for which the chat
  // leaves the device out. The send itself then has to bring in the third member.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(start + 61_000);
  await anna.transport.send(chatId, 'теперь все');
  clock.mockRestore();
  expect(await countMembers(chatId)).toBe(3);
});
