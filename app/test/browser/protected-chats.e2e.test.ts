import { randomBytes } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ReadableMessage } from '../../renderer/e2ee/history';
import { surviveDeaths } from '../protected-chats/many-deaths';
import type { RunningDevice } from '../running-devices/running-device';
import { RunningWorld } from '../running-devices/running-world';
import type { BrowserDevice } from './browser-device';

let world: RunningWorld;
/** Anna has a browser and a computer, Boris a browser. */
let anna: BrowserDevice;
let annasComputer: RunningDevice;
let boris: BrowserDevice;
let chatId: string;

beforeAll(async () => {
  world = await RunningWorld.start({ withBrowsers: true });
  [anna, boris] = await Promise.all([
    world.register('Анна', world.openBrowser),
    world.register('Борис', world.openBrowser),
  ]);
  annasComputer = await world.addDevice(anna);
});
afterAll(() => world?.close());

/** What everybody sees; all must see the same. */
async function seen(): Promise<ReadableMessage[]> {
  const [own, ...others] = await Promise.all(
    [anna, annasComputer, boris].map((device) => device.transport.history(chatId)),
  );
  for (const other of others) expect(other).toEqual(own);
  return own!;
}

test('browsers and a computer exchange messages and an encrypted picture', async () => {
  const { chatId: direct } = await anna.transport.beginDirect(
    boris.userId,
    'привет',
    'plain',
    {},
    crypto.randomUUID(),
  );
  chatId = direct;
  await boris.transport.send(chatId, 'и тебе *привет*', 'markdown');
  await annasComputer.transport.send(chatId, 'с компьютера');
  const bytes = new Uint8Array(randomBytes(300_000));
  const file = new File([bytes], 'Закат.png', { type: 'image/png' });
  await anna.transport.sendAttachments(chatId, 'смотри', 'plain', [
    { file, displayMode: 'file', kind: 'image' },
  ]);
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
  const messageId = crypto.randomUUID();
  const file = new File(['содержимое'], 'заметка.txt', { type: 'text/plain' });
  const items = [{ file, displayMode: 'file' as const }];
  const sendSteps = /^(?:POST|PUT) |^core\.(?:attachment_upload_set|prepare_send|ack_send)$/;
  const sent = await surviveDeaths(boris, sendSteps, () =>
    boris.transport.sendAttachments(chatId, 'файл', 'plain', items, undefined, messageId),
  );
  expect(sent.deaths).toHaveLength(6);
  const received = await surviveDeaths(anna, /^core\.receive/, () => anna.read(chatId));
  expect(received.deaths).toHaveLength(1);
  const after = await seen();
  expect(after.slice(0, -1)).toEqual(before);
  expect(after.at(-1)).toMatchObject({ messageId, attachments: [{ originalName: 'заметка.txt' }] });
});
