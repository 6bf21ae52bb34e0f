import { expect, test, vi } from 'vitest';
import { PlayedDisk, playLocks } from '../composer/testing/played-window';
import { type BegunChange, BegunChanges, type Progress } from './begun-changes';

const copy = { senderId: 'boris', senderName: 'Борис', hasFiles: true };
const chosen = ['m1', 'm2', 'm3'].map((id) => ({ id, copy: { ...copy, id: `copy of ${id}` } }));
const change = { chatId: 'jury', targetChatId: 'show', messages: chosen };

function play() {
  const disk = new PlayedDisk();
  const locks = playLocks();
  const held: string[] = [];
  const open = () => {
    let connect = () => {};
    const done: string[] = [];
    const goOn = vi.fn(async ({ messages }: BegunChange, note: Progress) => {
      for (const [index, { id }] of messages.entries()) {
        done.push(id);
        note(messages.slice(index + 1));
      }
    });
    const changes = new BegunChanges({
      userId: 'anna',
      runtime: disk.store,
      locks,
      realtime: {
        on: (_event: string, listener: () => void) => {
          connect = listener;
        },
        off: () => {},
      } as never,
      protectedChats: { unsentMessages: async () => [...held] },
      goOn,
    });
    return { changes, done, goOn, stop: changes.start(), connect: () => connect() };
  };
  return { disk, held, open };
}

const aMoment = () => new Promise((resolve) => setTimeout(resolve, 20));

test('a copy that its user takes back after the restart is not sent anew', async () => {
  const { held, open } = play();
  const first = open();
  first.changes.begin(change)(chosen.slice(1));
  await aMoment();
  first.stop();
  // It was going up when the application ended, and goes on by itself.
  held.push('copy of m2');
  const second = open();
  await aMoment();
  held.pop();
  second.connect();
  await vi.waitFor(() => expect(second.done).toEqual(['m3']));
  await aMoment();
  second.connect();
  await aMoment();
  expect(second.done).toEqual(['m3']);
});

test('another tab goes on only once the first is closed, and a lost connection is waited for', async () => {
  const { disk, open } = play();
  const first = open();
  first.changes.begin(change);
  await aMoment();
  const second = open();
  second.connect();
  await aMoment();
  expect(second.goOn).not.toHaveBeenCalled();
  first.stop();
  second.goOn.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  second.connect();
  await aMoment();
  expect(second.done).toEqual([]);
  second.connect();
  await vi.waitFor(() => expect(second.done).toEqual(['m1', 'm2', 'm3']));
  await aMoment();
  expect(disk.store.drafts.entries).toEqual({});
});
