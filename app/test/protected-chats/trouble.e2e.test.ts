/*
 * Three installations write to one group at once while their applications die at random steps and
 * the service drops answers or returns 503. Each send and each leaf update is repeated until it
 * completes, and at the end nothing may be lost, doubled or ordered differently on one of the
 * devices. The faults are stopped before the histories are read, so that reading goes undisturbed.
 */
import { isGroupMaterialPending } from '@nadri/shared/e2ee/enrollment-error';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { CRYPTO_NETWORK_ERROR } from '../../renderer/e2ee/transport-errors';
import type { Installation } from './installation';
import { World } from './world';

const MESSAGES_EACH = 4;
/** A message takes about a hundred steps. */
const DEATHS_PER_STEP = 0.005;

let world: World;
let devices: Installation[];
let chatId: string;

beforeAll(async () => {
  world = await World.start();
  devices = await Promise.all(['Анна', 'Борис', 'Клара'].map((name) => world.register(name)));
  chatId = await world.createGroup(devices as [Installation, ...Installation[]]);
});
afterAll(() => world.close());

/** Starts the application again as often as it dies, and tries again what the outbox would. */
async function insist(device: Installation, work: () => Promise<unknown>): Promise<void> {
  // Only a death restarts the device. A network error or pending group material leads straight to
  // another attempt, and other errors fail the test. The work may run many times, so it has to be
  // repeatable.
  for (;;) {
    device.watch = () => {
      // At 0.005 per step, an attempt of a hundred steps sees at least one death in about 39 of
      // 100 cases (1 - 0.995^100).
      if (Math.random() > DEATHS_PER_STEP) return 'go on';
      return Math.random() < 0.5 ? 'die before' : 'die after';
    };
    try {
      const isDone = await Promise.race([work().then(() => true), device.death.then(() => false)]);
      if (isDone) return;
      device.restart();
    } catch (error) {
      if ((error as Error).name !== CRYPTO_NETWORK_ERROR && !isGroupMaterialPending(error)) throw error;
    }
  }
}

test('three people write while applications die and answers get lost: all have the same history', async () => {
  const trouble = setInterval(() => {
    const fault = Math.random() < 0.7 ? { dropAnswer: true } : { status: 503 };
    world.service.faults!.add({ path: '^/crypto', ...fault });
  }, 3000);
  const said = await Promise.all(
    devices.map(async (device, who) => {
      const texts = Array.from({ length: MESSAGES_EACH }, (_, index) => `${who}: ${index}`);
      for (const text of texts) {
        // Both ids are drawn outside insist, so repeated attempts carry the same ones. With new
        // ids for each attempt, a text whose answer was lost could appear twice.
        const [messageId, clientEventId] = [crypto.randomUUID(), crypto.randomUUID()];
        await insist(device, () => device.transport.send(chatId, text, { messageId, clientEventId }));
        await insist(device, () => device.transport.updateLeaf(chatId));
      }
      return texts;
    }),
  );
  clearInterval(trouble);
  world.service.faults!.clear();
  for (const device of devices) device.calm();

  const [history, ...others] = await Promise.all(devices.map((device) => device.read(chatId)));
  // Whose text comes first is left to chance, so the 12 texts are compared sorted. The other
  // devices must then match the first one's order exactly.
  expect([...history!].sort()).toEqual(said.flat().sort());
  for (const other of others) expect(other).toEqual(history);
});
