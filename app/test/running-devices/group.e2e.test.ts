import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { buildTestPages } from '../browser/test-pages';
import { surviveDeaths } from '../protected-chats/many-deaths';
import { compose, retryUntilReady } from '../protected-chats/retry-until-ready';
import type { PageDevice } from './page-device';
import { RunningWorld } from './running-world';

/** How often an application looks after its chats when nothing is announced. */
const MAINTENANCE_MS = 15_000;

type Pair = [PageDevice, PageDevice];

let world: RunningWorld;
/** Two devices of Anna, Boris and Clara each, of which Clara's second and Eva's only one are browsers. */
let anna: Pair;
let boris: Pair;
let clara: Pair;
let dima: PageDevice;
let eva: PageDevice;
let chatId: string;

beforeAll(async () => {
  world = await RunningWorld.start({ pages: await buildTestPages() });
  const withSibling = async (name: string, install?: () => Promise<PageDevice>): Promise<Pair> => {
    const first = await world.register(name);
    return [first, await world.addDevice(first, install)];
  };
  [anna, boris, clara, dima, eva] = await Promise.all([
    withSibling('Анна'),
    withSibling('Борис'),
    withSibling('Клара', world.openBrowser),
    world.register('Дима'),
    world.register('Ева', world.openBrowser),
  ]);
  chatId = await world.createGroup([anna[0], boris[0], clara[0]]);
});
afterAll(() => world?.close());

/** What the next requests and all sockets suffer. */
function disturb(): void {
  const { faults, origin } = world.service;
  faults!.add({ method: 'POST', path: '^/crypto/.*/events$', dropAnswer: true });
  faults!.add({ method: 'GET', path: '^/crypto/.*/(?:rosters|events)$', dropAnswer: true });
  faults!.add({ path: '^/crypto/.*/events$', status: 503 });
  void fetch(`${origin}/faults/cut-connections`, { method: 'POST' });
}

/** Says the texts one after another while the application dies after each kind of step that fits. */
async function chatter(device: PageDevice, steps: RegExp, texts: readonly string[]): Promise<void> {
  const messages = texts.map((text) => compose(device, chatId, text));
  const { deaths } = await surviveDeaths(device, steps, async () => {
    for (let message = messages[0]; message; message = messages[0]) {
      await message();
      messages.shift();
      disturb();
    }
  });
  // Which steps happen depends on who is faster.
  expect(deaths.length).toBeGreaterThan(0);
}

/** What an application does in the background, whenever something is announced and now and then by itself. */
async function attend({ client, transport }: PageDevice, until: Promise<unknown>): Promise<void> {
  let isOver = false;
  const end = until.finally(() => {
    isOver = true;
  });
  while (!isOver) {
    client.received.length = 0;
    await retryUntilReady(() => transport.resumeEnrollment(chatId));
    await retryUntilReady(() => transport.history(chatId));
    const news = vi.waitUntil(() => client.received.length, { timeout: MAINTENANCE_MS });
    await Promise.race([end, news.catch(() => {})]);
  }
}

async function invite({ userId }: PageDevice): Promise<void> {
  const answer = await anna[0].client.post(`/chats/${chatId}/participants`, { participantUserId: userId });
  expect(answer.status).toBe(200);
}

/** The application dies with a message on its way, and the account leaves before it is started again. */
async function leaveInMidSentence([talking, other]: Pair): Promise<void> {
  talking.watch = (step) => (step === 'core.prepare_send' ? 'die after' : 'go on');
  void compose(talking, chatId, 'не успел')();
  await talking.death;
  expect((await other.client.post(`/chats/${chatId}/leave`)).status).toBe(200);
  await talking.restart();
}

/** The newest event that those who are outside now may have read. */
async function lastSequence(): Promise<number> {
  return (await anna[0].client.get(`/crypto/chats/${chatId}/state`)).body.sequence;
}

test('members come and go while messages flow, answers get lost and applications are killed', async () => {
  const sending = /^core\.(?:prepare_send|ack_send)$|^POST .*\/events$/;
  const committing = /^core\.(?:prepare_commit|ack_commit)$|^POST .*\/events$/;
  const said = {
    first: ['Начинаем'],
    anna: ['Анна 1', 'Анна 2', 'Анна 3', 'Анна 4'],
    clara: ['Клара 1', 'Клара 2', 'Клара 3', 'Клара 4'],
    boris: ['Борис уходит'],
    dima: ['Дима здесь'],
    eva: ['Ева тоже', 'Ева осталась'],
  };
  const ends = new Map<PageDevice, number>();
  // Clara's second device dies while it reads, and may be faster than everybody who writes from now on.
  await compose(anna[0], chatId, said.first[0]!)();
  const flow = Promise.all([
    chatter(anna[0], sending, said.anna),
    surviveDeaths(anna[1], committing, () =>
      retryUntilReady(() => anna[1].transport.updateLeaf(chatId)),
    ).then(({ deaths }) => expect(deaths).toHaveLength(3)),
    chatter(clara[1], /^core\.(?:receive|receive_batch|apply_commit)$/, said.clara),
    (async () => {
      await compose(boris[1], chatId, said.boris[0]!)();
      await leaveInMidSentence(boris);
      const end = await lastSequence();
      for (const device of boris) ends.set(device, end);
    })(),
    (async () => {
      await invite(dima);
      await chatter(dima, /^core\.(?:join|ack_send)$/, said.dima);
      const path = `/chats/${chatId}/participants/${dima.userId}`;
      expect((await anna[0].client.delete(path)).status).toBe(200);
      ends.set(dima, await lastSequence());
    })(),
    invite(eva).then(() => chatter(eva, /^core\.(?:join|prepare_send)$/, said.eva)),
  ]);
  await clara[0].client.connect();
  const attended = surviveDeaths(clara[0], /^core\.(?:receive|receive_batch|apply_commit)$/, () =>
    attend(clara[0], flow),
  );
  await Promise.all([flow, attended]);
  world.service.faults!.clear();

  const inside = [...anna, ...clara, eva];
  const lastWords = inside.map((_, index) => `на посошок ${index}`);
  await Promise.all(inside.map((device, index) => compose(device, chatId, lastWords[index]!)()));
  const [history, ...others] = await Promise.all(inside.map((device) => device.read(chatId)));
  expect([...history!].sort()).toEqual([...Object.values(said).flat(), ...lastWords].sort());
  const later = others.pop()!;
  for (const other of others) expect(other).toEqual(history);
  // Who came later has everything since.
  expect(later).toEqual(history!.slice(-later.length));
  expect(later).toEqual(expect.arrayContaining([...said.eva, ...lastWords]));

  for (const [device, end] of ends) {
    await device.read(chatId).catch(() => {});
    const known = await device.transport.localHistory(chatId);
    expect(known.length).toBeGreaterThan(0);
    expect(known.filter(({ sequence }) => sequence > end)).toEqual([]);
    await expect(device.transport.send(chatId, 'я ещё тут')).rejects.toThrow();
  }
  // What they had under way in the lost chat keeps them from nothing else.
  const aside = await boris[0].transport.beginDirect(dima.userId, 'а мы тут');
  expect(await dima.read(aside.chatId)).toEqual(['а мы тут']);
  expect(await boris[1].read(aside.chatId)).toEqual(['а мы тут']);
});
