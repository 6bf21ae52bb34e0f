import { expect, test, vi } from 'vitest';
import { createLeaveGroup, nobodyInsideText } from './leave-group';

/** What a user sees who clicks on the button twice, and whether the group was left. */
async function leaveTwice(cryptoMode: string, admitBeforeLeaving: () => Promise<boolean>) {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const chatsApi = { leaveGroup: vi.fn(async () => {}) };
  const list = { cryptoMode: async () => cryptoMode };
  const noteLeft = vi.fn(async () => {});
  const leave = createLeaveGroup({ chatsApi, list, protectedChats: { admitBeforeLeaving, noteLeft } });
  const seen: unknown[] = [];
  for (let click = 0; click < 2; click++) {
    const leaving = leave('chat').then(
      () => 'left',
      (error) => error.message,
    );
    await vi.advanceTimersByTimeAsync(20_000);
    seen.push(await leaving, chatsApi.leaveGroup.mock.calls.length);
    expect(noteLeft).toHaveBeenCalledTimes(chatsApi.leaveGroup.mock.calls.length);
  }
  vi.useRealTimers();
  return seen;
}

const never = () => new Promise<boolean>(() => {});

test.each([
  ['somebody stays in it', 'e2ee_required', async () => true, ['left', 1, 'left', 2]],
  ['the others can not be let in', 'e2ee_required', async () => false, [nobodyInsideText, 0, 'left', 1]],
  ['the service never answers', 'e2ee_required', never, [nobodyInsideText, 0, 'left', 1]],
  ['its devices can not be asked for', 'e2ee_required', () => Promise.reject(), ['left', 1, 'left', 2]],
  ['it is not protected', 'legacy_plain', never, ['left', 1, 'left', 2]],
])('leaving a group when %s', async (_, cryptoMode, admit, expected) => {
  expect(await leaveTwice(cryptoMode, admit)).toEqual(expected);
});
