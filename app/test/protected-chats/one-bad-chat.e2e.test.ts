import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { emptyDraftValue } from '../../renderer/content/draft-value';
import { DeviceLink } from '../../renderer/e2ee/device-link';
import { createGroupLog } from '../../renderer/e2ee/groups/group-log';
import { textsOf } from './device';
import type { Installation } from './installation';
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
  const first = await begin(world, 'Анна');
  anna = first.device;
  boris = await world.register('Борис');
  clara = await world.register('Клара');
  otherId = await world.createGroup([anna, clara]);
  await clara.read(otherId);
});
afterAll(() => world.close());

/** The service fails with whatever is written to the chat. Returns what ends that. */
function spoil(chatId: string): () => void {
  const { services } = anna;
  const { fetch } = services;
  services.fetch = async (url, init) => {
    const isHit = init.method !== 'GET' && new URL(url).pathname.includes(chatId);
    return isHit ? Response.json({ message: 'Internal Server Error' }, { status: 500 }) : fetch(url, init);
  };
  return () => {
    services.fetch = fetch;
  };
}

const files = () => [{ file: new File(['содержимое'], 'заметка.txt'), displayMode: 'file' as const }];
const draft = (text: string) => ({ ...emptyDraftValue(), text });

async function writeDraft(chatId: string, text: string): Promise<unknown> {
  const { revision } = (await anna.selfGroup.read(chatId)).state;
  return anna.selfGroup.write(chatId, revision, crypto.randomUUID(), draft(text));
}

const messageIds = [crypto.randomUUID(), crypto.randomUUID()] as const;
const acts: [string, (chatId: string) => Promise<unknown>, string[]][] = [
  ['a message', (chatId) => anna.transport.send(chatId, 'привет', 'plain', messageIds[0]), ['привет']],
  [
    'a file',
    (chatId) => anna.transport.sendAttachments(chatId, 'файл', 'plain', files(), undefined, messageIds[1]),
    ['файл'],
  ],
  ['a draft', (chatId) => writeDraft(chatId, 'не дописано'), []],
  ['new keys', (chatId) => anna.transport.updateLeaf(chatId), []],
];

test.each(acts)('%s that one chat can not deliver holds up nothing else', async (name, act, expected) => {
  const chatId = await world.createGroup([anna, boris]);
  await boris.read(chatId);
  const mend = spoil(chatId);
  await expect(act(chatId)).rejects.toThrow();

  await anna.transport.send(otherId, `после: ${name}`);
  expect((await clara.read(otherId)).at(-1)).toBe(`после: ${name}`);
  await anna.transport.sendAttachments(otherId, '', 'plain', files());
  await writeDraft(otherId, name);
  expect((await anna.selfGroup.read(otherId)).value?.text).toBe(name);
  await trustOf(anna).flush();

  mend();
  await maintain(anna);
  await anna.transport.send(chatId, 'снова');
  await expect
    .poll(async () => textsOf(await boris.transport.history(chatId)))
    .toEqual([...expected, 'снова']);
});

test('a message that one chat can not deliver keeps this device out of no other', async () => {
  const chatId = await world.createGroup([anna, boris]);
  const mend = spoil(chatId);
  await expect(anna.transport.send(chatId, 'привет')).rejects.toThrow();
  // Takes one of Anna's keys, which she has to replace.
  const nextId = await world.createGroup([boris, anna]);
  await boris.transport.send(nextId, 'сюда');
  await trustOf(anna).ensureKeyPackage();
  expect(await anna.read(nextId)).toEqual(['сюда']);
  mend();
});

/** A killed application has left a message behind. Whenever its chat goes on with it, a message for the other chat is next. */
async function leaveBehind(chatId: string, text: string, fate: 'die before' | 'die after') {
  anna.watch = (step) => (/POST .*\/events/.test(step) ? fate : 'go on');
  void anna.transport.send(chatId, text);
  await anna.death;
  anna.restart();
  const link = new DeviceLink(anna.runtime, anna.userId, anna.client.origin, anna.services);
  const { delivery } = createGroupLog(link);
  const write = () => {
    const ids = { messageId: crypto.randomUUID(), clientEventId: crypto.randomUUID() };
    const place = { chatId: otherId, senderUserId: anna.userId, contentVersion: 1, ...ids } as const;
    const payload = { ...place, kind: 'message', textSource: 'и сюда', contentFormat: 'plain' } as const;
    return delivery.prepareAndDeliver(otherId, payload);
  };
  await write();
  anna.watch = (step) => {
    if (step === 'core.take_up') write().catch(() => {});
    return 'go on';
  };
}

test('a message that has arrived counts as sent, also when it is set aside once more', async () => {
  const chatId = await world.createGroup([anna, boris]);
  await leaveBehind(chatId, 'дошло', 'die after');
  expect(await anna.read(chatId)).toEqual(['дошло']);
  await anna.transport.send(chatId, 'дальше');
  expect(await boris.read(chatId)).toEqual(['дошло', 'дальше']);
});

test('a message that was set aside can be taken back', async () => {
  const chatId = await world.createGroup([anna, boris]);
  await leaveBehind(chatId, 'передумала', 'die before');
  expect(await anna.transport.cancelPending(chatId)).toBe('cancelled');
  expect(await anna.read(chatId)).toEqual([]);
  expect(await boris.read(chatId)).toEqual([]);
});

test('a message that is encrypted again does not seem cancelled while another chat reads on', async () => {
  const chatId = await world.createGroup([anna, boris]);
  await boris.read(chatId);
  const { fetch } = anna.services;
  let isOvertaken = false;
  const steps = new Set<string>();
  const reached = (step: string) => vi.waitFor(() => expect(steps).toContain(step), 10_000);
  anna.services.fetch = async (url, init) => {
    const { pathname } = new URL(url);
    if (pathname.endsWith(`${otherId}/events`)) {
      steps.add('reading on');
      await reached('catching up');
    } else if (pathname.endsWith(`${chatId}/events`) && init.method === 'POST' && !isOvertaken) {
      isOvertaken = true;
      await boris.transport.send(chatId, 'раньше');
    } else if (pathname.endsWith(`${chatId}/events`) && steps.has('core.abort_send')) {
      steps.add('catching up');
      await new Promise((resolve) => setTimeout(resolve, 300));
    }
    return fetch(url, init);
  };
  anna.watch = (step) => {
    steps.add(step);
    return 'go on';
  };
  const history = anna.transport.history(otherId);
  await reached('reading on');
  await anna.transport.send(chatId, 'позже');
  await history;
  expect(await boris.read(chatId)).toEqual(['раньше', 'позже']);
  anna.services.fetch = fetch;
});
