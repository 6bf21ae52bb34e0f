/*
 * Runs browsers and a computer against one service and checks that protected chats neither lose,
 * double nor hold up messages when tabs die, race or wait, the disk is full or an event is
 * damaged. The devices and the world are started once and shared. The first test creates the chat
 * that several later ones go on using, and they compare with the history found at their start. The
 * last test takes away Boris's storage and with it his device, so it has to stay last.
 */
import { randomBytes } from 'node:crypto';
import type { Route } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ReadableMessage } from '../../renderer/e2ee/history';
import { surviveDeaths } from '../protected-chats/many-deaths';
import { compose } from '../protected-chats/retry-until-ready';
import type { RunningDevice } from '../running-devices/running-device';
import { RunningWorld } from '../running-devices/running-world';
import type { BrowserDevice } from './browser-device';
import { buildTestPages } from './test-pages';

let world: RunningWorld;
/** Anna has a browser and a computer, Boris a browser. */
let anna: BrowserDevice;
let annasComputer: RunningDevice;
let boris: BrowserDevice;
let chatId: string;

beforeAll(async () => {
  world = await RunningWorld.start({ pages: await buildTestPages() });
  [anna, boris] = await Promise.all([
    world.register('Анна', world.openBrowser),
    world.register('Борис', world.openBrowser),
  ]);
  annasComputer = await world.addDevice(anna);
});
// If the start has failed there is no world, and closing it must not add a second error to the
// first.
afterAll(() => world?.close());

/** What everybody sees; all must see the same. */
async function seen(): Promise<ReadableMessage[]> {
  const [own, ...others] = await Promise.all(
    [anna, annasComputer, boris].map((device) => device.transport.history(chatId)),
  );
  // Compares whole messages in their order, so one that is missing, doubled or moved on a single
  // device fails here.
  for (const other of others) expect(other).toEqual(own);
  return own!;
}

test('browsers and a computer exchange messages and an encrypted picture', async () => {
  const { chatId: direct } = await anna.transport.beginDirect(boris.userId, 'привет');
  chatId = direct;
  await boris.transport.send(chatId, 'и тебе *привет*', { contentFormat: 'markdown' });
  await annasComputer.transport.send(chatId, 'с компьютера');
  // With random bytes, any cut or mix-up on the way through encryption, upload and download shows
  // in the comparison at the end.
  const bytes = new Uint8Array(randomBytes(300_000));
  const file = new File([bytes], 'Закат.png', { type: 'image/png' });
  await anna.transport.sendAttachments(chatId, 'смотри', [{ file, displayMode: 'file', kind: 'image' }]);
  const messages = await seen();
  expect(messages.map(({ textSource }) => textSource)).toEqual([
    'привет',
    'и тебе *привет*',
    'с компьютера',
    'смотри',
  ]);
  const received = await boris.download(chatId, messages[3]!.attachments![0]!);
  expect(Buffer.compare(Buffer.from(await received.arrayBuffer()), bytes)).toBe(0);
});

test('a tab that dies right after every kind of step loses and doubles nothing', async () => {
  const before = await seen();
  // Made outside the callback, so that a repeated attempt sends under the same id instead of as a
  // new message.
  const messageId = crypto.randomUUID();
  const file = new File(['содержимое'], 'заметка.txt', { type: 'text/plain' });
  const items = [{ file, displayMode: 'file' as const }];
  // Matches steps by their names: any POST or PUT and three calls of the core. A GET or
  // "core.receive" does not match.
  const sendSteps = /^(?:POST|PUT) |^core\.(?:attachment_upload_set|prepare_send|ack_send)$/;
  const sent = await surviveDeaths(boris, sendSteps, () =>
    boris.transport.sendAttachments(chatId, 'файл', items, { messageId }),
  );
  // An exact number, so a step that the pattern no longer meets fails here instead of being left
  // untested unnoticed. A new kind of matching step changes the number.
  expect(sent.deaths).toHaveLength(6);
  const received = await surviveDeaths(anna, /^core\.receive/, () => anna.read(chatId));
  expect(received.deaths).toHaveLength(1);
  const after = await seen();
  // All but the last message equal the former history, so exactly one was added despite the deaths
  // on both sides.
  expect(after.slice(0, -1)).toEqual(before);
  expect(after.at(-1)).toMatchObject({ messageId, attachments: [{ originalName: 'заметка.txt' }] });
});

test('two tabs set up the same group and write at once', async () => {
  const tab = await anna.openTab();
  await tab.awaitSession();
  const group = { title: 'Поход', participantIds: [boris.userId], cryptoMode: 'e2ee_enrolling' };
  const groupId: string = (await anna.client.post('/chats/group', group)).body.chatId;
  await Promise.all([anna, tab].map((device) => device.transport.resumeEnrollment(groupId)));

  // Shared out by index % 3: texts 0 and 3 go to Anna's first tab, 1 and 4 to her second, 2 and 5
  // to Boris.
  const texts = Array.from({ length: 6 }, (_, index) => `сообщение ${index}`);
  // One that takes long makes the others wait for their next try.
  await Promise.all(texts.map((text, index) => compose([anna, tab, boris][index % 3]!, groupId, text)()));
  const history = await anna.read(groupId);
  // Who comes first is left to chance, so a sorted copy is compared; the texts are in sorted order
  // already. The other devices must then agree with the unsorted history, order included.
  expect([...history].sort()).toEqual(texts);
  expect(await tab.read(groupId)).toEqual(history);
  expect(await boris.read(groupId)).toEqual(history);
});

test('a request of one tab that is not answered holds up no message of another', async () => {
  const tab = await anna.openTab();
  await tab.awaitSession();
  const groupId = await world.createGroup([anna, boris]);
  await tab.transport.send(groupId, 'раз');
  // Will be replaced by the `resolve` of the promise, so that the test itself decides when the
  // held request may go on.
  let answer = () => {};
  const isSent = new Promise<void>((resolve) => {
    answer = resolve;
  });
  await anna.host.page.route(`**/${groupId}/rosters`, (route) => isSent.then(() => route.continue()));
  // Set up before the request is made, else it could pass unnoticed and the wait would not end.
  const asked = anna.host.page.waitForRequest(`**/${groupId}/rosters`);
  let isOver = false;
  const reading = anna.transport.contactStates(groupId).finally(() => {
    isOver = true;
  });
  await asked;
  await tab.transport.send(groupId, 'два');
  // Still open after the other tab has sent its message, which proves that the sending did not
  // wait for this request.
  expect(isOver).toBe(false);
  answer();
  await reading;
});

test('with a full disk nothing is half stored, and the message goes out once there is room', async () => {
  const before = await seen();
  const storage = await boris.host.page.context().newCDPSession(boris.host.page);
  const { origin } = world.service;
  await storage.send('Storage.overrideQuotaForOrigin', { origin, quotaSize: 1 });
  // The browser looks after the space only now and then.
  const entry = { server: { chatId }, dirty: false, local: null };
  // A refused write is the sign of a full disk: the poll repeats this small one until the browser
  // turns it down.
  const isFull = () =>
    boris.run('set_draft_journal', { chatId, entry }).then(
      () => false,
      () => true,
    );
  await expect.poll(isFull).toBe(true);
  // Called twice below, first without room and then with it, so the second call tries the same
  // message again.
  const message = compose(boris, chatId, 'не влезло');
  await expect(message()).rejects.toThrow('Защищённое локальное хранилище заполнено.');
  expect(await seen()).toEqual(before);

  // Without a `quotaSize` the override ends and the browser's usual limit applies again.
  await storage.send('Storage.overrideQuotaForOrigin', { origin });
  await message();
  expect((await seen()).map(({ textSource }) => textSource).at(-1)).toBe('не влезло');
});

test('a spoilt message keeps back none of those that are received with it', async () => {
  const before = await anna.read(chatId);
  const { body: events } = await anna.client.get(`/crypto/chats/${chatId}/events?afterSequence=0`);
  // If the last event is number 40, the three texts below become 41, 42 and 43, and 42 is
  // "испорчено", the one in the middle.
  const spoilt = events.at(-1).sequence + 2;
  // Also for the notifications of Anna's tabs, which may read it first.
  const spoil = async (route: Route) => {
    const response = await route.fetch();
    const received: { sequence: number; bytes: string }[] = await response.json();
    // One event loses the first eight characters of its encoded bytes; its neighbours in the same
    // answer go through unchanged.
    const json = received.map((event) =>
      event.sequence === spoilt ? { ...event, bytes: event.bytes.slice(8) } : event,
    );
    await route.fulfill({ response, json });
  };
  for (const page of anna.host.page.context().pages()) {
    // Some have crashed in earlier tests.
    await page.route(/\/events\?afterSequence=/, spoil).catch(() => {});
  }
  for (const text of ['один', 'испорчено', 'три']) await boris.transport.send(chatId, text);
  expect(await anna.read(chatId)).toEqual([...before, 'один', 'три']);
});

test('a browser whose storage was taken away is a new device that has to be let in', async () => {
  const page = boris.host.page;
  const { id } = await boris.transport.identity();
  const storage = await page.context().newCDPSession(page);
  await storage.send('Storage.clearDataForOrigin', {
    origin: world.service.origin,
    storageTypes: 'indexeddb',
  });
  // Sending fails twice: right after the storage has gone, and again once the browser has a new
  // identity, which alone does not let it into the chat.
  await expect(boris.transport.send(chatId, 'кто я')).rejects.toThrow();
  expect((await boris.transport.identity()).id).not.toBe(id);
  await expect(boris.transport.send(chatId, 'кто я')).rejects.toThrow();
  expect(await anna.read(chatId)).not.toContain('кто я');
});
