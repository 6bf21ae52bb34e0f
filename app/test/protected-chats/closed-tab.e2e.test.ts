import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { CryptoTransport } from '../../renderer/e2ee/crypto-transport';
import { type Queue, runInOrder } from '../../renderer/e2ee/queues';
import { Gate } from './gate';
import type { Installation } from './installation';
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
});
afterAll(() => world.close());

const queues: Queue = new Map();

/** A page of its own over the same store, as a browser's tabs are. With `close` its locks are free. */
function openTab() {
  let close = () => {};
  const closed = new Promise<never>((_, fail) => {
    close = () => fail(new Error('closed'));
  });
  closed.catch(() => {});
  const locks = {
    request: <T>(name: string, step: () => Promise<T>) =>
      runInOrder(queues, name, () => Promise.race([step(), closed])),
  };
  const runtime = { ...anna.runtime, capabilities: { kind: 'web' as const } };
  const services = { ...anna.services, scope: {}, locks };
  const device = Object.create(anna, { runtime: { value: runtime }, services: { value: services } });
  return { device: device as Installation, services, runtime, close };
}

test('files of a tab that was closed go on in the other one', async () => {
  const other = new Gate(openTab().device);
  const look = () => (other.trust as unknown as { maintainTrust(): Promise<void> }).maintainTrust();
  await other.pass();
  // Everything is in order: the next full look is due in five minutes.
  await look();

  const tab = openTab();
  const { fetch } = tab.services;
  let reach = () => {};
  const isUploading = new Promise<void>((resolve) => (reach = resolve));
  tab.services.fetch = (url, init) => {
    if (init.method !== 'PUT') return fetch(url, init);
    reach();
    return new Promise(() => {});
  };
  const transport = new CryptoTransport(tab.runtime, anna.userId, anna.client.origin, tab.services);
  const items = [{ file: new File(['видео'], 'видео'), displayMode: 'file' as const }];
  transport.sendAttachments(chatId, 'видео', items, { messageId: crypto.randomUUID() }).catch(() => {});
  await isUploading;
  await look();
  tab.close();
  await vi.waitFor(
    async () => {
      await look();
      expect(await boris.read(chatId)).toContain('видео');
    },
    { timeout: 20_000, interval: 500 },
  );
  other.stop();
});
