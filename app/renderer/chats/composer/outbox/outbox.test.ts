import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PlayedService } from '../testing/played-service';
import { PlayedWindow, playLocks, SAFE } from '../testing/played-window';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const pause = () => vi.advanceTimersByTimeAsync(5_000);

test.each([
  ['their sending is cancelled', (tab: PlayedWindow) => tab.composer(SAFE).cancelPendingSend()],
  ['their chat is lost', (tab: PlayedWindow) => tab.writing.outbox.removeChat(SAFE)],
])('texts on their way are in the field again, in order, when %s', async (_, takeBack) => {
  const service = new PlayedService();
  const options = {
    locks: playLocks(),
    protectedChats: {
      send: () => new Promise<string>(() => {}),
      unsentMessages: async () => [],
      cancelPending: async () => 'cancelled' as const,
    },
  };
  const other = new PlayedWindow(service, options);
  await pause();
  for (const text of ['один', 'два', 'три', 'четыре']) await other.say(SAFE, text);
  await pause();
  const tab = new PlayedWindow(service, { ...options, disk: other.disk });
  await pause();
  // This tab hasn't heard of it yet.
  const { outbox } = other.writing;
  await outbox.discard(SAFE, outbox.itemsOf(SAFE)[1]!.id);
  await takeBack(tab);
  expect([tab.text(SAFE), tab.writing.outbox.itemsOf(SAFE)]).toEqual(['один\n\nтри\n\nчетыре', []]);
});
