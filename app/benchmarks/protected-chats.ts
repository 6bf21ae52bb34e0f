// Prints how long a message takes to the other side, how long a device catches up with many of them, and which requests
// to the core they cost.
//   npx tsx app/benchmarks/protected-chats.ts [MESSAGES]
import { CoreStarter } from '../src/e2ee/core-starter';
import { post } from '../test/protected-chats/post-message';
import { World } from '../test/protected-chats/world';

const DELIVERIES = 20;
const missed = Number(process.argv[2] ?? 1000);

const seconds = (milliseconds: number) => `${(milliseconds / 1000).toFixed(2)} s`;

async function time(step: () => Promise<unknown>): Promise<number> {
  const started = performance.now();
  await step();
  return performance.now() - started;
}

/**
 * Shared by all cores of this process: how often each operation was requested since the last
 * clearing.
 */
const coreRequests = new Map<string, number>();
const startCore = CoreStarter.prototype.start;
// Replaced on the prototype before the world starts, so that each starter whose start is called
// from here on hands out a counting core.
CoreStarter.prototype.start = function (onEnd) {
  const core = startCore.call(this, onEnd);
  const exchange = (request: string) => {
    const { op } = JSON.parse(request);
    coreRequests.set(op, (coreRequests.get(op) ?? 0) + 1);
    return core.exchange(request);
  };
  // The counting object inherits from the real core, so everything except exchange is still found
  // there. The inner call goes to the core itself and does not count twice.
  return Object.assign(Object.create(core), { exchange });
};

/** Since the last time, for each message. */
function takeCoreRequests(messages: number): string {
  // With 40 requests of one operation for 20 messages, this prints 2.00.
  const counts = [...coreRequests].map(([op, count]) => `${op} ${(count / messages).toFixed(2)}`);
  coreRequests.clear();
  return `core requests for each message: ${counts.join(', ')}`;
}

const world = await World.start({ withCoreProgram: true });
try {
  const [anna, boris] = await Promise.all([world.register('Анна'), world.register('Борис')]);
  const begin = () => anna.transport.beginDirect(boris.userId, 'привет');
  const { chatId } = await begin();
  await boris.read(chatId);
  await boris.client.connect();

  // Drops what starting the chat and the first reading have cost.
  coreRequests.clear();
  const sends: number[] = [];
  const arrivals: number[] = [];
  for (let count = 0; count < DELIVERIES; count++) {
    boris.client.received.length = 0;
    const started = performance.now();
    // The wait begins before the message is sent, because the event may come before send has
    // returned. Both times count from the same start, so an arrival includes the sending.
    const arrival = boris.client.next('mls:event').then(async () => {
      await boris.transport.incrementalHistory(chatId);
      arrivals.push(performance.now() - started);
    });
    await anna.transport.send(chatId, `сообщение ${count}`);
    sends.push(performance.now() - started);
    // The next message waits until this one is read, so no two deliveries overlap.
    await arrival;
  }
  // Sorts the given array in place. With 20 times it takes index 10, the upper of the two in the
  // middle.
  const median = (times: number[]) => times.sort((first, second) => first - second)[times.length >> 1]!;
  console.log(
    `send: ${seconds(median(sends))}; read by the other side: ${seconds(median(arrivals))} (median)`,
  );
  console.log(takeCoreRequests(DELIVERIES));

  for (let count = 0; count < missed; count++) await post(anna, chatId, `пропущенное ${count}`);
  // Clears what posting has cost, so that the next report covers the catching up alone.
  coreRequests.clear();
  const caughtUp = await time(() => boris.transport.incrementalHistory(chatId));
  console.log(`catching up ${missed} messages: ${seconds(caughtUp)}`);
  console.log(takeCoreRequests(missed));
} finally {
  // Runs after a failed measurement too, so that the world does not outlive it.
  await world.close();
}
