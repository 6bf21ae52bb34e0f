/*
 * Tests the cache in front of the core with a fake core that records its requests and a fake
 * reader that splits a state into parts. The tests count the recorded requests to tell a cached
 * answer from a new one. They cover separate answers per state and chat, lifetimes, results that
 * must not be reused, and what part of a state the core receives.
 */
import { expect, test } from 'vitest';
import { CoreCache } from './core-cache';
import type { CoreRequest } from './store-operation';

/** Chats have their own part when the state names them: "second other=5". */
const readerOfState = (state: string) => {
  // For the chat "other", the state "one=1 other=1" gives "other=1". A state without such a part,
  // like "first", is returned whole.
  const partOf = (chatId: unknown) => state.split(' ').find((part) => part.startsWith(`${chatId}=`)) ?? state;
  return {
    answer: ({ op }: CoreRequest) => (op === 'key_package_refs' ? { refs: [state] } : undefined),
    partFor: ({ op, chatId }: CoreRequest) => (op === 'sign' ? 'key' : partOf(chatId)),
    wholeWith: (changedPart: string, { chatId }: CoreRequest) => state.replace(partOf(chatId), changedPart),
    membershipOf: partOf,
    readerAfter: () => undefined,
  };
};

/**
 * The answers repeat operation, state and chat, so a result from the wrong entry is recognized by
 * its text. The clock is an object so that tests can move the time.
 */
function openCore() {
  const requests: CoreRequest[] = [];
  const clock = { now: 1_000_000 };
  const core = async ({ op, state, chatId }: CoreRequest) => {
    requests.push({ op, state, chatId });
    if (chatId === 'refused') return { error: 'unknown' };
    return { members: [{ deviceId: `${op} ${state} ${chatId}` }] };
  };
  const { call } = new CoreCache(core, readerOfState, () => clock.now);
  const answer = async (op: string, state: string, chatId = 'chat') =>
    ((await call({ op, state, chatId })).members as { deviceId: string }[])[0];
  return { call, answer, requests, clock };
}

test('a changed state never gets the result of another one', async () => {
  const { answer, requests } = openCore();
  const ops = ['members', 'group_status'];
  // Switching back and forth, as when a prepared message is undone.
  const states = ['first', 'second', 'first', 'third', 'fourth', 'fifth', 'sixth', 'first'];
  for (const state of states) {
    for (const chatId of ['one', 'other']) {
      // Each operation is asked twice, so that the second round can come from the cache.
      for (const op of [...ops, ...ops]) {
        expect(await answer(op, state, chatId)).toEqual({ deviceId: `${op} ${state} ${chatId}` });
      }
    }
  }
  expect(requests.length).toBe(6 * ops.length * 2);
});

test('what the state says without a core starts none', async () => {
  const { call, requests } = openCore();
  for (const state of ['first', 'second']) {
    expect(await call({ op: 'key_package_refs', state })).toEqual({ refs: [state] });
  }
  expect(requests).toEqual([]);
});

test('what a caller does to a result stays with that caller', async () => {
  const { answer, requests } = openCore();
  for (let time = 0; time < 3; time++) {
    // The first round gets the answer to a real request and the later ones a cached one. Changing
    // either must not show up in the next round.
    const member = await answer('members', 'state');
    expect(member).toEqual({ deviceId: 'members state chat' });
    if (member) member.deviceId = 'changed';
  }
  expect(requests.length).toBe(1);
});

test('signatures, changes and refusals are never cached', async () => {
  const { call, requests } = openCore();
  for (const request of [
    { op: 'sign', state: 'state', bytes: 'same' },
    { op: 'send', state: 'state' },
    { op: 'members', state: 'state', chatId: 'refused' },
  ]) {
    // Empties the shared list, so each case counts only its own two requests.
    requests.length = 0;
    await call(request);
    await call(request);
    expect(requests.length).toBe(2);
  }
});

test('only a status that is recent is used again', async () => {
  const { answer, requests, clock } = openCore();
  await answer('group_status', 'state');
  // After 59 seconds the status is still valid. One more second makes it 60, which is already too
  // old.
  clock.now += 59_000;
  await answer('group_status', 'state');
  expect(requests.length).toBe(1);
  clock.now += 1_000;
  await answer('group_status', 'state');
  expect(requests.length).toBe(2);
  // The status now seems to come from the future. Its age is unknown, so it is asked for again.
  clock.now -= 3_600_000;
  await answer('group_status', 'state');
  expect(requests.length).toBe(3);
});

test('the core gets the group that a request is about, and a change of it leaves all others as they were', async () => {
  const requests: string[] = [];
  const { call } = new CoreCache(async ({ op, state }) => {
    requests.push(`${op}: ${state}`);
    return op === 'send' ? { state: `${state}+` } : {};
  }, readerOfState);
  let state = 'one=1 other=1 third=1';
  for (let time = 0; time < 2; time++) {
    for (const chatId of ['one', 'other']) await call({ op: 'members', state, chatId });
    // The core gets "other=1" and returns "other=1+". The caller gets the whole state back, "one=1
    // other=1+ third=1".
    state = (await call({ op: 'send', state, chatId: 'other' })).state!;
    await call({ op: 'sign', state });
  }
  expect(state).toBe('one=1 other=1++ third=1');
  // The second round has no request for the members of "one": its part is unchanged, although the
  // whole state is not.
  expect(requests).toEqual([
    'members: one=1',
    'members: other=1',
    'send: other=1',
    'sign: key',
    'members: other=1+',
    'send: other=1+',
    'sign: key',
  ]);
});
