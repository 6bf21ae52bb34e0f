/*
 * Checks `createLeaveGroup` with fake services and a fake clock, so waits of up to an hour pass at
 * once. The function it returns remembers whom it has warned, so each scenario makes its clicks on
 * the same one.
 */
import { expect, test, vi } from 'vitest';
import { createLeaveGroup, nobodyInsideText, sendingText, unsentText } from './leave-group';

/** What a user sees who clicks on the button twice, and whether the group was left. */
async function leaveTwice(cryptoMode: string, admitBeforeLeaving: () => Promise<boolean>) {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const chatsApi = { leaveGroup: vi.fn(async () => {}) };
  const list = { cryptoMode: async () => cryptoMode };
  const noteLeft = vi.fn(async () => {});
  const leave = createLeaveGroup({
    chatsApi,
    list,
    protectedChats: { admitBeforeLeaving, noteLeft },
    // Nothing waits to be sent here, so only the admissions decide the outcome.
    allSent: async () => {},
  });
  const seen: unknown[] = [];
  for (let click = 0; click < 2; click++) {
    // Turns both outcomes into text before the clock moves; a rejection during the advance would
    // otherwise be unhandled.
    const leaving = leave('chat').then(
      () => 'left',
      (error) => error.message,
    );
    // As long as the limit for admissions, so a service that never answers runs into it.
    await vi.advanceTimersByTimeAsync(20_000);
    seen.push(await leaving, chatsApi.leaveGroup.mock.calls.length);
    // A refused attempt must not be noted as a leaving.
    expect(noteLeft).toHaveBeenCalledTimes(chatsApi.leaveGroup.mock.calls.length);
  }
  vi.useRealTimers();
  return seen;
}

/**
 * In the plain group's row it proves that admissions are not asked for: waiting for them would end
 * in a warning.
 */
const never = () => new Promise<boolean>(() => {});

// Each expectation lists outcome and calls so far for both clicks. False and silence warn once,
// then let the user go; a rejection does not hold anybody back.
test.each([
  ['somebody stays in it', 'e2ee_required', async () => true, ['left', 1, 'left', 2]],
  ['the others can not be let in', 'e2ee_required', async () => false, [nobodyInsideText, 0, 'left', 1]],
  ['the service never answers', 'e2ee_required', never, [nobodyInsideText, 0, 'left', 1]],
  ['its devices can not be asked for', 'e2ee_required', () => Promise.reject(), ['left', 1, 'left', 2]],
  ['it is not protected', 'legacy_plain', never, ['left', 1, 'left', 2]],
])('leaving a group when %s', async (_, cryptoMode, admit, expected) => {
  expect(await leaveTwice(cryptoMode, admit)).toEqual(expected);
});

test('a farewell goes out first; who can not wait for it is told, and leaves with the next click', async () => {
  vi.useFakeTimers();
  const left = vi.fn(async () => {});
  const told: (string | null)[] = [];
  // Resolves the latest `allSent`, once that has been called.
  let send = () => {};
  const leave = createLeaveGroup({
    chatsApi: { leaveGroup: left },
    list: { cryptoMode: async () => 'legacy_plain' },
    protectedChats: { admitBeforeLeaving: async () => true, noteLeft: async () => {} },
    allSent: () => new Promise((resolve) => (send = resolve)),
  });
  const click = () => leave('chat', (text) => told.push(text)).catch((error: Error) => error.message);
  const waiting = click();
  // Already told without any await: the text comes before the function first pauses.
  expect(told).toEqual([sendingText]);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(left).not.toHaveBeenCalled();
  send();
  await waiting;
  expect([left.mock.calls.length, told]).toEqual([1, [sendingText, null]]);

  const inVain = click();
  // The wait gives up after 20 seconds and warns, so the warning is 40 seconds old when the clock
  // stops. That is within its 60 seconds, and the next click leaves without waiting.
  await vi.advanceTimersByTimeAsync(60_000);
  expect([await inVain, left.mock.calls.length]).toEqual([unsentText, 1]);
  await click();
  expect(left).toHaveBeenCalledTimes(2);
  // Later there may be another farewell.
  await vi.advanceTimersByTimeAsync(3_600_000);
  // The warning is more than an hour old by now, so this click waits for the sending again and the
  // count stays at 2.
  void click();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(left).toHaveBeenCalledTimes(2);
  vi.useRealTimers();
});
