/*
 * Pages that share one store and one set of locks work at the same time and must neither block nor
 * undo each other's work. Most tests halt one tab at a named step, let another run until it
 * finishes or has to wait, and then release the first. The main chat is shared by the tests and
 * keeps their messages, so checks filter the texts or look at the last ones.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { emptyDraftValue } from '../../renderer/content/draft-value';
import { CryptoTransport } from '../../renderer/e2ee/crypto-transport';
import { type Queue, runInOrder } from '../../renderer/e2ee/queues';
import { RecoveryTransport } from '../../renderer/e2ee/recovery-transport';
import { SelfGroupTransport } from '../../renderer/e2ee/self-group-transport';
import type { ExclusiveLocks } from '../../renderer/e2ee/transport-services';
import type { TransportClass } from './device';
import type { Installation } from './installation';
import { breakOff, interrupt, type Stop, stopAt } from './interrupt';
import { begin } from './trusted-devices';
import { World } from './world';

let world: World;
let anna: Installation;
let boris: Installation;
let chatId: string;

beforeAll(async () => {
  world = await World.start();
  [anna, boris] = (await Promise.all(
    ['Анна', 'Борис'].map(async (name) => (await begin(world, name)).device),
  )) as [Installation, Installation];
  chatId = await world.createGroup([anna, boris]);
  await boris.read(chatId);
  await anna.selfGroup.syncSelf();
});
afterAll(() => world.close());

/**
 * Shared by all tabs, as a browser's locks are. A map for each tab would let their steps overlap.
 */
const queues: Queue = new Map();
let noteWaiting = () => {};
const locks: ExclusiveLocks = {
  request(name, step) {
    // A name that is already in the map is taken as the sign that this step has to queue behind
    // another tab's.
    if (queues.has(name)) noteWaiting();
    return runInOrder(queues, name, step);
  },
};

/**
 * Call this before starting the work that is expected to wait. A request made earlier reaches the
 * previous noteWaiting, and the promise would miss it.
 */
const isAnyWaiting = () =>
  new Promise<void>((resolve) => {
    noteWaiting = resolve;
  });

/** A page of its own over the same store, as a browser's tabs are. */
function openTab(device = anna) {
  // The overrides sit on objects that inherit from the device's own, so everything else, such as
  // fetch, is still looked up there.
  const runtime = Object.create(device.runtime, { capabilities: { value: { kind: 'web' } } });
  // The scope is a new object for each tab and the locks are the common ones: tabs share no memory
  // but do exclude each other.
  const services = Object.create(device.services, { scope: { value: {} }, locks: { value: locks } });
  const open = <T>(type: TransportClass<T>) =>
    new type(runtime, device.userId, device.client.origin, services);
  return { chats: open(CryptoTransport), own: open(SelfGroupTransport), trust: open(RecoveryTransport) };
}

type Work = (tab: ReturnType<typeof openTab>) => Promise<unknown>;

const publish: Work = ({ chats }) => chats.publishKeyPackage();
const renew: Work = ({ chats }) => chats.updateLeaf(chatId);
const backUp: Work = ({ trust }) => trust.flush();
const follow: Work = ({ own }) => own.syncSelf();
const draft: Work = ({ own }) =>
  own.write(chatId, 0, crypto.randomUUID(), { ...emptyDraftValue(), text: 'начато' });

test.each([
  ['publishes keys', publish, /^before core\.ack_key_package$/, publish],
  ['changes a group', renew, /^before POST .*events$/, renew],
  ['makes a backup', backUp, /^before core\.recovery_ack$/, backUp],
  ['reads drafts', follow, /^before GET .*self\/events/, draft],
])('a tab that %s does not stumble over another one', async (_, work, moment, other) => {
  // Gives Anna something new to process before the first tab starts. A second message follows
  // while that tab is halted.
  await boris.transport.send(chatId, 'новое для архива');
  const stop = stopAt(anna, moment);
  const first = work(openTab());
  await stop.reached;
  await boris.transport.send(chatId, 'раньше');
  const isWaiting = isAnyWaiting();
  const second = other(openTab());
  // The second tab either finishes or queues behind the halted one. Awaiting it alone would hang
  // in the latter case, because the first tab goes on only after this line.
  await Promise.race([isWaiting, second]);
  stop.goOn();
  await Promise.all([first, second]);
  // A commit left pending here would mean that one tab had broken into the other's change of the
  // group.
  expect(await anna.run('pending_commit')).toEqual({ pending: null });
});

test('a slow tab of a new account leaves the first draft readable that another one has written', async () => {
  const clara = await world.register('Клара');
  const groupId = await world.createGroup([boris, clara]);
  await clara.read(groupId);
  const [slow, other] = [openTab(clara), openTab(clara)];
  // The slow tab already has its answer about the state, but hasn't acted on it. What it knows is
  // outdated once the other tab writes the first draft.
  const stop = stopAt(clara, /^after GET .*self\/state$/);
  const following = follow(slow);
  await stop.reached;
  const value = { ...emptyDraftValue(), text: 'начато' };
  await other.own.write(groupId, 0, crypto.randomUUID(), value);
  stop.goOn();
  await following;
  await follow(other);
  const next = { ...value, text: 'начато и продолжено' };
  // The second argument was 0 for the first draft and is 1 now that one exists. The slow tab must
  // be able to read this text as well.
  await other.own.write(groupId, 1, crypto.randomUUID(), next);
  expect((await slow.own.read(groupId)).value).toEqual(next);
});

test('a file whose message came too late goes out once, though another tab goes on with it meanwhile', async () => {
  // Boris changes the group right before Anna's message is posted, which makes that message too
  // late.
  interrupt(anna, /^before POST .*events$/, () => boris.transport.updateLeaf(chatId));
  let isReadingOn = (_: Stop) => {};
  const readingOn = new Promise<Stop>((resolve) => (isReadingOn = resolve));
  interrupt(anna, /^after core\.abort_send$/, async () => {
    // Set only once the send has been aborted, so that earlier reads of the chat don't trigger it.
    // The stop is handed out when it is reached, and readingOn thus resolves with the sender
    // already halted before its GET.
    const stop = stopAt(anna, new RegExp(`^before GET .*${chatId}`));
    void stop.reached.then(() => isReadingOn(stop));
  });
  const items = [{ file: new File(['содержимое'], 'заметка.txt'), displayMode: 'file' as const }];
  const sending = openTab().chats.sendAttachments(chatId, 'позже', items);
  const reading = await readingOn;
  const post = stopAt(anna, /^before POST .*events$/);
  const other = openTab().chats.sync(chatId);
  // Now both tabs are in the middle of the same files: the first is about to read on, the other
  // about to post their message. The first finishes before the other is released.
  await post.reached;
  reading.goOn();
  await sending;
  post.goOn();
  await other;
  // Two would mean that each tab had sent a message of its own.
  expect((await boris.read(chatId)).filter((text) => text === 'позже')).toHaveLength(1);
  expect(await anna.run('set_aside_chats')).toEqual({ chatIds: [] });
});

test('tabs send files to one chat one after another, and each file goes up once', async () => {
  const send = (text: string) => {
    const items = [{ file: new File([text], 'заметка.txt'), displayMode: 'file' as const }];
    return openTab().chats.sendAttachments(chatId, text, items, { messageId: crypto.randomUUID() });
  };
  const uploads: string[] = [];
  const { fetch } = anna.services;
  // Tabs look fetch up through anna.services, so replacing it here counts the uploads of all tabs
  // opened below.
  anna.services.fetch = (url, init) => {
    if (init.method === 'PUT') uploads.push(url);
    return fetch(url, init);
  };
  const stop = stopAt(anna, /^after PUT /);
  const first = send('первый');
  await stop.reached;
  const isWaiting = isAnyWaiting();
  // One tab sends a file of its own and another merely reads the chat, where it could come upon
  // the unfinished file and take it up too.
  const others = [send('второй'), openTab().chats.history(chatId)];
  await Promise.race([isWaiting, ...others]);
  stop.goOn();
  await Promise.all([first, ...others]);
  expect((await boris.read(chatId)).slice(-2)).toEqual(['первый', 'второй']);
  // One upload for each of the two files. A tab that repeated the first one would make it three.
  expect(uploads).toHaveLength(2);
});

test('a file goes out although another tab takes back the interrupted one ahead of it', async () => {
  const send = (text: string, messageId: string) => {
    const items = [{ file: new File([text], 'заметка.txt'), displayMode: 'file' as const }];
    return openTab().chats.sendAttachments(chatId, text, items, { messageId });
  };
  const interrupted = crypto.randomUUID();
  // The pattern matches an address that ends right after the attachment's segment, such as
  // /attachments/a, but not /attachments/a/cancel.
  const reconnect = breakOff(anna, /\/attachments\/[^/]+$/);
  await expect(send('прерван', interrupted)).rejects.toThrow();
  reconnect();
  const stop = stopAt(anna, /^before PUT /);
  const sending = send('следующий', crypto.randomUUID());
  await stop.reached;
  // The cancellation names the interrupted message only, so the one that is being sent behind it
  // has to survive.
  expect(await openTab().chats.cancelPending(chatId, interrupted)).toBe('cancelled');
  stop.goOn();
  await sending;
  const texts = await boris.read(chatId);
  expect(texts.at(-1)).toBe('следующий');
  expect(texts).not.toContain('прерван');
});

test('a tab knows of files that another one has left, so that they go on', async () => {
  const { id } = await anna.transport.identity();
  const [tab, other] = [openTab(), openTab()];
  const stop = stopAt(anna, /^before PUT /);
  const items = [{ file: new File(['видео'], 'видео'), displayMode: 'file' as const }];
  const sending = tab.chats.sendAttachments(chatId, 'видео', items);
  await stop.reached;
  // The first is about to send them itself.
  expect(await other.trust.accountSigns(id)).not.toBe(await tab.trust.accountSigns(id));
  stop.goOn();
  await sending;
  // While the first tab was busy with the files, the two gave different answers. Once nothing is
  // left to send, they agree again.
  expect(await other.trust.accountSigns(id)).toBe(await tab.trust.accountSigns(id));
});
