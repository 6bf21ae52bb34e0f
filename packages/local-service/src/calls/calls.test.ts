/*
 * Plays whole calls against a running test service, with Anna calling Boris, who is signed in on
 * two devices. The clients, the chat and the call history are shared by all tests, so each one has
 * to end its calls and restore the settings it changes. Most steps emit an event on one client and
 * wait for the matching event on another.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import type { LocalService } from '../index';
import { startTestService, TestClient } from '../testing/client';

let service: LocalService;
let anna: TestClient;
let boris: TestClient;
/** Another device of Boris. */
let tablet: TestClient;
let chatId: string;

beforeAll(async () => {
  service = await startTestService();
  anna = await TestClient.register(service.origin, 'Анна');
  boris = await TestClient.register(service.origin, 'Борис');
  // Signs in with Boris's address, giving a second session of the same user and not a new
  // participant.
  tablet = await new TestClient(service.origin, boris.email).login();
  chatId = (await anna.post('/chats/direct/enroll', { participantUserId: boris.id })).body.chatId;
  for (const client of [anna, boris, tablet]) await client.connect();
});
afterAll(async () => {
  for (const client of [anna, boris, tablet]) client.disconnect();
  await service.close();
});
afterEach(() => {
  vi.useRealTimers();
  // Events that a test didn't consume would otherwise answer a wait in the next one. Setting the
  // length empties the same array that the client holds.
  for (const client of [anna, boris, tablet]) client.received.length = 0;
});

const trace = { connection_trace_id: 't', connection_attempt_id: 'a', attempt_number: 1 };

/**
 * Starts a call from Anna and returns its id. The answer is matched by requestId, so an older
 * call:started can't be mistaken for it.
 */
async function call(requestId = randomUUID()): Promise<string> {
  anna.emit('call:start', { requestId, chatId, targetUserId: boris.id, trace });
  return (await anna.next('call:started', (event) => event['requestId'] === requestId))['callId'] as string;
}

it('connects the answering device, stops the others and keeps one record', async () => {
  const requestId = randomUUID();
  const callId = await call(requestId);
  // Repeating a request, as after a lost answer, must lead to the same call and not ring a second
  // time.
  expect(await call(requestId)).toBe(callId);
  for (const device of [boris, tablet]) {
    expect(await device.next('call:incoming')).toMatchObject({ callId, peerDisplayName: 'Анна', trace });
  }

  boris.emit('call:accept', { callId, trace });
  // The device that didn't answer is told to stop ringing; dismissed tells this apart from the end
  // of the call itself.
  expect(await tablet.next('call:ended')).toMatchObject({ callId, dismissed: true });
  await anna.next('call:accepted');
  await boris.next('call:accepted');
  // A device that was offline asks later.
  tablet.emit('call:resume', { callId, requestId });
  // The call is still running, but for this device it is over.
  expect(await tablet.next('call:resume:result')).toMatchObject({ active: false });
  // Ending from a device that isn't taking part only dismisses it there. The signals exchanged
  // below show that the call goes on.
  tablet.emit('call:end', { callId });
  expect(await tablet.next('call:ended')).toMatchObject({ callId, dismissed: true });

  anna.emit('call:signal', { callId, description: { type: 'offer', sdp: 'v=0' } });
  expect(await boris.next('call:signal')).toEqual({ callId, description: { type: 'offer', sdp: 'v=0' } });
  // The tablet belongs to the callee but didn't answer, so its signal must reach neither side.
  tablet.emit('call:signal', { callId, candidate: {} });
  expect(await tablet.count('call:signal')).toBe(0);
  expect(await anna.count('call:signal')).toBe(0);

  boris.emit('call:media-connected', { callId, trace });
  // Kept to check that both sides later get the same connection time in call:ended.
  const { connectedAt } = await anna.next('call:media-confirmed');
  anna.emit('call:end', { callId, trace });
  for (const side of [anna, boris]) {
    expect(await side.next('call:ended')).toMatchObject({ callId, result: 'completed', connectedAt });
    expect(await side.next('call:history_updated')).toMatchObject({ id: callId, status: 'completed' });
  }
  // The other side often hangs up at nearly the same moment. It gets the result again, but no
  // second history entry is announced.
  boris.emit('call:end', { callId, trace });
  expect(await boris.next('call:ended')).toMatchObject({ result: 'completed' });
  expect(await boris.count('call:history_updated')).toBe(0);

  // The array must match in length too, so this relies on being the first test to make calls in
  // the chat.
  const { messages } = (await anna.get(`/chats/${chatId}/calls?`)).body;
  expect(messages).toMatchObject([{ id: callId, eventType: 'call', createdAt: messages[0].call.startedAt }]);
});

it('lets a busy device refuse for itself alone, and the user for all', async () => {
  const first = await call();
  // A rejection without a trace comes from one device that is busy. The tablet may still answer,
  // so neither side hears of an end.
  boris.emit('call:reject', { callId: first });
  expect(await boris.count('call:ended')).toBe(0);
  expect(await anna.count('call:ended')).toBe(0);
  // With a trace it is the user's own refusal, which ends the call for everybody.
  tablet.emit('call:reject', { callId: first, trace });
  expect(await anna.next('call:ended')).toMatchObject({ reason: 'rejected', result: 'declined' });
  await boris.next('call:ended');

  const second = await call();
  // When each of the callee's devices has refused as busy, nobody is left to answer and the caller
  // learns that the line is busy.
  for (const device of [boris, tablet]) device.emit('call:reject', { callId: second });
  expect(await anna.next('call:ended')).toMatchObject({ callId: second, result: 'busy' });
});

it('counts a call that was given up as missed', async () => {
  // The first chat is the shared one, since Boris has no other until the last test.
  const unread = async () => (await boris.get('/chats')).body.chats[0].unreadCount;
  // Clears what earlier tests left unread, so that the count below comes from this call alone.
  await boris.patch(`/chats/${chatId}/read`, {});
  const callId = await call();
  anna.emit('call:end', { callId, trace });
  expect(await tablet.next('call:ended')).toMatchObject({ result: 'cancelled' });
  expect(await unread()).toBe(1);
  await boris.patch(`/chats/${chatId}/read`, {});
  expect(await unread()).toBe(0);
});

it('keeps events for a side whose connection is down', async () => {
  const callId = await call();
  boris.emit('call:accept', { callId, trace });
  await anna.next('call:accepted');
  anna.disconnect();
  // The service must have noticed the loss first; otherwise the signals would go to the old
  // connection and not be kept.
  await vi.waitFor(() => expect(service.service.realtime.isUserConnected(anna.id)).toBe(false));
  // Two signals, because their order has to survive the waiting as well.
  for (const sdp of ['1', '2']) boris.emit('call:signal', { callId, description: { type: 'answer', sdp } });
  await boris.count('call:signal');
  await anna.connect();
  expect(await anna.next('call:signal')).toMatchObject({ description: { sdp: '1' } });
  expect(await anna.next('call:signal')).toMatchObject({ description: { sdp: '2' } });
  // The reason given by the client decides the result: giving up on reconnecting counts as a
  // failed connection, not as a completed or cancelled call.
  anna.emit('call:end', { callId, reason: 'reconnect_exhausted' });
  expect(await boris.next('call:ended')).toMatchObject({ result: 'connection_failed' });
});

it('ends with the sign-in that takes part in it', async () => {
  // A session of its own, since logging out the shared clients would break the tests that follow.
  const phone = await new TestClient(service.origin, boris.email).login();
  await phone.connect();
  const callId = await call();
  phone.emit('call:accept', { callId, trace });
  await anna.next('call:accepted');
  // With media confirmed, the logout below ends the call as completed.
  phone.emit('call:media-connected', { callId, trace });
  await anna.next('call:media-confirmed');
  await phone.post('/auth/logout-session');
  expect(await anna.next('call:ended')).toMatchObject({ callId, reason: 'ended', result: 'completed' });
  phone.disconnect();
});

it('says why a call can not be made', async () => {
  // The payload is spread last, so each attempt replaces one field of an otherwise valid request.
  const attempt = async (payload: object) => {
    anna.emit('call:start', { requestId: randomUUID(), chatId, targetUserId: boris.id, ...payload });
    return (await anna.next('call:failed'))['reason'];
  };
  expect(await attempt({ chatId: 1 })).toBe('invalid_request');
  expect(await attempt({ targetUserId: anna.id })).toBe('self_call');
  // An unknown chat gets the same reason as a chat without access, so the answer doesn't tell
  // whether it exists.
  expect(await attempt({ chatId: randomUUID() })).toBe('forbidden');
  await boris.patch('/users/me/privacy', { callPermission: 'nobody' });
  expect(await attempt({})).toBe('privacy');
  // Must be undone before the next case, which would otherwise fail for privacy instead of busy.
  await boris.patch('/users/me/privacy', { callPermission: 'everyone' });

  const vera = await TestClient.register(service.origin, 'Вера');
  const other = (await vera.post('/chats/direct/enroll', { participantUserId: boris.id })).body;
  await vera.connect();
  vera.emit('call:start', { requestId: randomUUID(), chatId: other.chatId, targetUserId: boris.id });
  await vera.next('call:started');
  // Vera's call has only been started, not accepted; ringing is enough to make Boris busy.
  expect(await attempt({})).toBe('busy');
  // Unlike a request that is refused outright, a call to a busy user enters the history.
  expect(await anna.next('call:history_updated')).toMatchObject({ status: 'busy' });
  // Vera isn't among the clients that afterAll disconnects.
  vera.disconnect();
});
