/*
 * Checks on a hand-driven clock when a device gets its turn to set up chats, and how long a
 * resting chat stays hidden. Time moves only where a test advances it, by looks of 15 s.
 * `NewChats` keeps its progress between calls, so each test opens its own and the order of calls
 * matters.
 */
import { ChatWaitingError, enrollmentParticipantWaiting } from '@nadri/shared/e2ee/enrollment-error';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ListedChat, NewChats } from './new-chats';

const LOOK_MS = 15_000;
const MINUTE = 60_000;

beforeEach(() => void vi.useFakeTimers({ toFake: ['performance'] }));
afterEach(() => void vi.useRealTimers());

const channel = (chatId: string, turn: ListedChat['turn'] = 'first', communityId = 'yard'): ListedChat => ({
  ...{ chatId, turn, communityId },
});
/**
 * The first eight hex digits modulo 3 set the delay: 0 gives 2 * 14 s = 28 s, so help is due at
 * the look at 30 s. A remainder of 2 would give 56 s, too late for the first test's bound.
 */
const open = () => new NewChats('00000000-0000');

/** How long it takes until the device sets one up; what the others do meanwhile is up to `look`. */
function timeUntil(look: () => readonly ListedChat[]): number {
  const begin = performance.now();
  // Gives up after 500 looks, 125 minutes, so a turn that never comes breaks the caller's bound
  // instead of hanging.
  for (let count = 0; count < 500 && !look().length; count++) vi.advanceTimersByTime(LOOK_MS);
  return performance.now() - begin;
}

test("progress in one community puts off nobody's turn in another one", () => {
  const newChats = open();
  let busy = Array.from({ length: 60 }, (_, index) => channel(`busy ${index}`, 'later', 'busy'));
  const left = channel('left', 'later');
  const time = timeUntil(() => {
    // One chat fewer restarts the clock of `busy` at each look, while that of `yard` runs on.
    busy = busy.slice(1);
    return newChats.inTurn([...busy, left]);
  });
  expect(time).toBeLessThan(MINUTE);
  expect(busy).not.toEqual([]);
});

test.each(['first', 'later'] as const)(
  'nobody begins the next channel while people are let into a large one, also whose turn is %s',
  (turn) => {
    const newChats = open();
    const [large, next] = [channel('large', turn), channel('next', turn)];
    let people = 0;
    // The sequence reaches 40 at 600 s and then stands still; 28 s later falls between looks, so
    // the turn comes at 630 s.
    const look = () => newChats.inTurn([next], new Map([[large, Math.min(people++, 40)]]));
    const time = timeUntil(look);
    // Whoever was at it is gone.
    expect(time).toBeGreaterThan(40 * LOOK_MS);
    expect(time).toBeLessThan(40 * LOOK_MS + MINUTE);
  },
);

test('who has left the channels of a community to another device sets up at once what comes later', () => {
  const newChats = open();
  const [old, fresh] = [channel('old'), channel('fresh')];
  expect(newChats.inTurn([old])).toEqual([old]);
  newChats.noteFailure(old, new Error('Crypto API POST /claim 409: taken'));
  // The clock stands still here, so only the arrival of a new chat can end the leaving to others.
  expect(newChats.inTurn([])).toEqual([]);
  expect(newChats.inTurn([fresh])).toEqual([fresh]);
});

test.each([
  [
    'waits for somebody without a device',
    (newChats: NewChats, chat: ListedChat) =>
      newChats.noteFailure(chat, new ChatWaitingError(enrollmentParticipantWaiting)),
  ],
  ['is for its owner to set up', (newChats: NewChats, chat: ListedChat) => newChats.noteOthers(chat)],
])('a chat that %s is looked at again within minutes, however long that goes on', (_, note) => {
  const newChats = open();
  const chat = channel('chat');
  for (let looks = 0; looks < 500; looks++) {
    for (const one of newChats.waiting([chat])) note(newChats, one);
    vi.advanceTimersByTime(LOOK_MS);
  }
  // Rests of 1, 2 and 4 minutes are followed by 5 at most, plus up to one look.
  expect(timeUntil(() => newChats.waiting([chat]))).toBeLessThan(6 * MINUTE);
});
