/*
 * Runs `Relationships` on fake timers against a service whose loads the tests settle by hand, to
 * check which of two overlapping results stays in the cache and when a poll loads people or chats
 * again. `open` builds the object under test, and `start` sets off its polls, which read the
 * shared `listed`. Time moves only when a test advances it, so ten seconds stand for one poll.
 */
import type { ConversationRelationship, ConversationRequest } from '@nadri/api-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isConversationBlocked, isOutgoingRequestRejected } from './conversation-requests';
import { Relationships, type RelationshipsServices } from './relationships';

const REQUEST: ConversationRequest = {
  id: 'request',
  direction: 'incoming',
  status: 'pending',
  reason: null,
  createdAt: '2026-05-01T10:00:00Z',
  resolvedAt: null,
  senderUserId: 'ilya',
  recipientUserId: 'me',
  chatId: 'chat',
  canAccept: true,
  canReject: true,
  canMessage: false,
  canSendRequest: false,
};
const ACCEPTED = { ...REQUEST, status: 'accepted', canMessage: true } as const;

function relationship(...requests: ConversationRequest[]): ConversationRelationship {
  return { counterpartUserId: 'ilya', canMessage: false, canSendRequest: true, requests };
}

/**
 * Both settle the load that began last: each new load replaces them. A test that needs an older
 * load has to keep its function before the next one starts.
 */
let answer: (value: ConversationRelationship) => void;
let fail: (error: Error) => void;
/**
 * Each poll gets this same object, so a test changes what the service lists by assigning
 * `requests`.
 */
const listed = { requests: [] as ConversationRequest[] };
const chatsApi = {
  getConversationRelationshipState: vi.fn(
    () =>
      new Promise<ConversationRelationship>((resolve, reject) => {
        answer = resolve;
        fail = reject;
      }),
  ),
  listConversationRequests: vi.fn(async () => listed),
  acceptConversationRequest: async () => ACCEPTED,
};
const refreshChats = vi.fn(async () => {});

beforeEach(() => {
  vi.clearAllMocks();
  vi.useFakeTimers();
  listed.requests = [];
});
afterEach(() => vi.useRealTimers());

function open(): Relationships {
  // The status is null here, so an `active` contact in a test can only come from accepting a
  // request. `checkPartner` is left out, so `sendRequest` can't run on this object.
  const usersApi = { checkContact: async () => ({ status: null }) };
  return new Relationships({ chatsApi, usersApi, refreshChats } as unknown as RelationshipsServices);
}
/**
 * Advancing by zero lets waiting promise callbacks run without reaching the next poll.
 */
const settled = () => vi.advanceTimersByTimeAsync(0);

test('an accepted request is newer than a load that began before', async () => {
  const relationships = open();
  relationships.show('ilya');
  // The second place joins the load that the first one began, so the service is asked once.
  relationships.show('ilya');
  expect(chatsApi.getConversationRelationshipState).toHaveBeenCalledOnce();
  await relationships.acceptRequest('request');
  // Accepting has already put a newer entry into the cache and dropped the running load, so this
  // answer with the pending request is ignored.
  answer(relationship(REQUEST));
  await settled();
  const known = relationships.cache.get('ilya');
  expect(known).toMatchObject({ canMessage: true, contactStatus: 'active', requests: [ACCEPTED] });
  expect(refreshChats).toHaveBeenCalledOnce();
});

test('a failed load is tried again with the next poll, and takes away nothing that is known', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const relationships = open();
  const stop = relationships.start();
  relationships.show('ilya');
  // The first poll finds an empty list, which equals the initial state, and so starts no load of
  // its own.
  await settled();
  fail(new Error('down'));
  await settled();
  const { state } = relationships.cache;
  expect(state.getState().errors).toHaveProperty('ilya');
  // This poll asks again because of the error alone: the list is unchanged and there is no entry
  // yet.
  await vi.advanceTimersByTimeAsync(10_000);
  const known = { ...relationship(), canMessage: true };
  answer(known);
  await settled();
  expect(state.getState()).toMatchObject({ errors: {}, entries: { ilya: known } });
  // Asked for directly, since a poll leaves a person alone who can be written to and has no error.
  // The failure then sets the error that makes the next poll load again.
  void relationships.refresh('ilya');
  fail(new Error('down'));
  await settled();
  expect(relationships.cache.get('ilya')).toMatchObject(known);
  await vi.advanceTimersByTimeAsync(10_000);
  answer(relationship(REQUEST));
  await settled();
  expect(relationships.cache.get('ilya')).toMatchObject(relationship(REQUEST));
  stop();
});

test('only requests that changed cause a reload', async () => {
  const relationships = open();
  const stop = relationships.start();
  await settled();
  expect(refreshChats).not.toHaveBeenCalled();
  const other = { ...REQUEST, id: 'other' };
  listed.requests = [REQUEST, other];
  await vi.advanceTimersByTimeAsync(10_000);
  // The poll sorts before it compares, so another order counts as the same list.
  listed.requests = [other, REQUEST];
  await vi.advanceTimersByTimeAsync(10_000);
  expect(refreshChats).toHaveBeenCalledOnce();
  stop();
  // Would count as a change if the timer still ran.
  listed.requests = [];
  await vi.advanceTimersByTimeAsync(10_000);
  expect(refreshChats).toHaveBeenCalledOnce();
});

test('what a changed request means is read again, also while an older response is on its way', async () => {
  const relationships = open();
  const stop = relationships.start();
  relationships.show('ilya');
  await settled();
  // The poll below starts a second load, which replaces `answer`.
  const answerLate = answer;
  listed.requests = [ACCEPTED];
  // The list goes from empty to one accepted request, so the poll outdates the running load and
  // begins another. When the late answer arrives, its load is no longer the current one and
  // changes nothing.
  await vi.advanceTimersByTimeAsync(10_000);
  answerLate(relationship(REQUEST));
  answer({ ...relationship(ACCEPTED), canMessage: true });
  await settled();
  expect(relationships.cache.get('ilya')).toMatchObject({ canMessage: true, requests: [ACCEPTED] });
  stop();
});

test('a closed chat opens by itself when the other person has added the user to their contacts', async () => {
  const relationships = open();
  const stop = relationships.start();
  relationships.show('ilya');
  answer(relationship());
  await settled();
  expect(relationships.cache.get('ilya')?.canMessage).toBe(false);
  // The list stays empty, so it is the entry's `canMessage: false` that makes this poll ask again.
  await vi.advanceTimersByTimeAsync(10_000);
  answer({ ...relationship(), canMessage: true });
  await settled();
  expect(relationships.cache.get('ilya')?.canMessage).toBe(true);
  // Six more polls pass without a load, because the entry now allows messages.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(chatsApi.getConversationRelationshipState).toHaveBeenCalledTimes(2);
  stop();
});

test('no poll begins while the last one waits for its response', async () => {
  let respond = (_: typeof listed) => {};
  // This first list request stays open until `respond` is called, so the six timer ticks in the
  // next minute return at once.
  chatsApi.listConversationRequests.mockReturnValueOnce(new Promise((resolve) => (respond = resolve)));
  const stop = open().start();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(chatsApi.listConversationRequests).toHaveBeenCalledOnce();
  respond(listed);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(chatsApi.listConversationRequests).toHaveBeenCalledTimes(2);
  stop();
});

test('a poll that fails changes nothing', async () => {
  listed.requests = [REQUEST];
  const stop = open().start();
  await settled();
  // The first poll saw a new request and reloaded the chats; only calls after it matter here.
  refreshChats.mockClear();
  chatsApi.listConversationRequests.mockRejectedValueOnce(new Error('The response has another form'));
  // Two polls: one fails, the next gets the same list as at the start. Had the failure cleared the
  // remembered list, the second would look like a change and reload the chats.
  await vi.advanceTimersByTimeAsync(20_000);
  stop();
  expect(chatsApi.listConversationRequests).toHaveBeenCalledTimes(3);
  expect(refreshChats).not.toHaveBeenCalled();
});

test('a correction does not wait for ever when the service never says whether the two may write', async () => {
  const goOn = vi.fn();
  // Nobody answers this load, so only the time limit ends the wait. With nothing in the cache,
  // there is no reason to refuse.
  void open().assertMayWrite('ilya').then(goOn);
  await vi.runAllTimersAsync();
  expect(goOn).toHaveBeenCalled();
});

test('the newest request decides', () => {
  // The later request stands last in the lists below, so taking simply the first one would not
  // pass.
  const refused = { ...REQUEST, direction: 'outgoing', status: 'rejected' } as const;
  const later = { ...REQUEST, createdAt: '2026-05-02T10:00:00Z' };
  expect(isOutgoingRequestRejected(relationship(refused))).toBe(true);
  expect(isOutgoingRequestRejected(relationship(refused, later))).toBe(false);
  expect(isConversationBlocked({ ...relationship(refused), canMessage: true })).toBe(false);
  expect(isConversationBlocked({ ...relationship(refused, later), canMessage: true })).toBe(true);
});
