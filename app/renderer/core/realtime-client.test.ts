/*
 * Runs the client against a socket service started for each test, so handshakes, lost connections
 * and message order are those of a real connection. The service notes the tokens and messages it
 * gets, and a test sets its respond function to play the other side. Tests break or close
 * connections from the service's end and then compare what was sent with what the client reported.
 * A promise for an event has to be made before the step that causes it, since events are not kept
 * for late listeners.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SocketService } from '../testing/socket-service';
import { RealtimeClient } from './realtime-client';
import type { RealtimeEventName } from './realtime-events';

let service: SocketService;
let client: RealtimeClient;
/**
 * One mock serves the whole file, so it is cleared before each test; otherwise calls of earlier
 * tests would be counted.
 */
const recordSignaling = vi.fn();

beforeEach(async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  recordSignaling.mockClear();
  service = await SocketService.start();
  client = new RealtimeClient(service.url, { recordSignaling });
});
afterEach(async () => {
  // The client goes first: a deliberate disconnect stops its automatic attempts, which would
  // otherwise begin when the service closes.
  client.disconnect();
  await service.close();
  vi.restoreAllMocks();
});

const next = (event: RealtimeEventName) => new Promise<unknown>((resolve) => client.once(event, resolve));

async function connect(token = 'first') {
  const connected = next('connect');
  client.connect(token);
  await connected;
  // The client's connect event says nothing about what the test has recorded on the other side, so
  // this also waits for the token there.
  await vi.waitFor(() => expect(service.tokens.at(-1)).toBe(token));
}

function confirmJoins() {
  // The answer repeats the chat ID because joinChat ignores results for another chat and would run
  // into its timeout.
  service.respond = (socket, event, payload: { chatId: string }) => {
    if (event === 'chat:join') socket.emit('chat:join:result', { chatId: payload.chatId, ok: true });
  };
}

const joins = () => service.received.filter(([event]) => event === 'chat:join').map(([, payload]) => payload);

test('chats are joined again after a lost connection, but not those that were removed', async () => {
  confirmJoins();
  await connect();
  await Promise.all([client.joinChat('a'), client.joinChat('b')]);
  // The second join is answered from the client's own set of joined chats, which is why only two
  // joins reach the service.
  expect(await client.joinChat('a')).toEqual({ ok: true, chatId: 'a' });
  expect(joins()).toEqual([{ chatId: 'a' }, { chatId: 'b' }]);

  // The client's own listener, added in its constructor, runs before this one. Once the promise
  // resolves, chat b is already forgotten and the connection may break.
  const removed = next('chat:removed');
  service.connections[0]?.emit('chat:removed', { chatId: 'b' });
  expect(await removed).toEqual({ chatId: 'b' });

  const back = next('connect');
  // Closing the underlying transport looks like a network loss, after which the client reconnects
  // by itself. A disconnect sent by the service would not lead to that.
  service.connections[0]?.conn.close();
  await back;
  await vi.waitFor(() => expect(joins()).toHaveLength(3));
  expect(joins().at(-1)).toEqual({ chatId: 'a' });
  expect(recordSignaling.mock.calls.map(([event]) => event)).toEqual([
    'signaling_connected',
    'signaling_disconnected',
    'reconnect_attempt_started',
    'signaling_connected',
  ]);
});

test('a chat left without a connection, or while it breaks, is not joined again', async () => {
  confirmJoins();
  await connect();
  await Promise.all(['gone', 'going', 'kept'].map((chatId) => client.joinChat(chatId)));
  // The service never responds to this one.
  void client.leaveChat('going').catch(() => {});
  const lost = next('disconnect');
  const back = next('connect');
  service.connections[0]?.conn.close();
  // The leave below must find the connection already gone: it then succeeds at once and sends
  // nothing.
  await lost;
  await expect(client.leaveChat('gone')).resolves.toEqual({ ok: true, chatId: 'gone' });
  await back;
  // Four joins are the three from the beginning and one after the reconnection.
  await vi.waitFor(() => expect(joins()).toHaveLength(4));
  const heard = next('pong');
  service.respond = (socket, event) => event === 'ping' && socket.emit('pong');
  // Messages of one connection arrive in order. When the pong comes back, a wrong join sent on
  // reconnecting would already have been recorded.
  client.ping();
  await heard;
  expect(joins().slice(3)).toEqual([{ chatId: 'kept' }]);
});

test('a chat that the service does not let go stays joined', async () => {
  confirmJoins();
  await connect();
  await client.joinChat('a');
  service.respond = (socket, event) => {
    if (event === 'chat:leave') socket.emit('chat:leave:result', { chatId: 'a', ok: false, error: 'no' });
  };
  // The chat was taken out of the joined set when the leave was sent; the refusal puts it back. So
  // the next join is answered locally and the count stays at one.
  await expect(client.leaveChat('a')).rejects.toThrow('no');
  expect(await client.joinChat('a')).toEqual({ ok: true, chatId: 'a' });
  expect(joins()).toHaveLength(1);
});

test('a join asked for while there is no connection yet goes out with it', async () => {
  confirmJoins();
  client.connect('token');
  // The chat is only marked as pending here, and the connect handler sends the join. Emitting it
  // right away too would send it twice, since the socket buffers messages until it is connected.
  await expect(client.joinChat('early')).resolves.toEqual({ chatId: 'early', ok: true });
  expect(joins()).toEqual([{ chatId: 'early' }]);
});

test('without a connection, neither a call nor what a moderator does is kept until there is one', async () => {
  await connect();
  const lost = next('disconnect');
  const back = next('connect');
  service.connections[0]?.conn.close();
  await lost;
  // The socket library keeps what is emitted without a connection and sends it later, so the
  // client has to hold these two back itself. A call is dropped silently, a moderation request
  // fails.
  client.startCall('request', 'chat', 'boris');
  await expect(client.disconnectVoiceParticipant('boris')).rejects.toThrow('not connected');
  await back;
  const heard = next('pong');
  service.respond = (socket, event) => event === 'ping' && socket.emit('pong');
  client.ping();
  await heard;
  // The ping went out last, so anything kept from before would stand in front of it.
  expect(service.received.map(([event]) => event)).toEqual(['ping']);
});

test('after disconnect nothing is joined again, and listeners hear the next connection', async () => {
  confirmJoins();
  await connect();
  await client.joinChat('a');
  const heard = vi.fn();
  // Listeners belong to the client and not to its socket, so this one survives the disconnect and
  // hears the next connection without being added again.
  client.on('pong', heard);
  client.disconnect();
  await expect(client.joinChat('a')).rejects.toThrow('not connected');
  service.respond = (socket, event) => event === 'ping' && socket.emit('pong');
  await connect('second');
  client.ping();
  await vi.waitFor(() => expect(heard).toHaveBeenCalledTimes(1));
  expect(joins()).toHaveLength(1);
});

test('a new token leaves a live connection alone and reopens one that the service closed', async () => {
  await connect('first');
  // Only the token for the next handshake changes. As the connection stays, the service never sees
  // this one.
  client.connect('second');
  expect(client.connected).toBe(true);
  const closed = next('disconnect');
  // After a disconnect by the service the socket does not try again by itself; it takes the
  // connect call below to reopen it.
  service.connections[0]?.disconnect();
  expect(await closed).toEqual({ reason: 'io server disconnect' });
  await connect('third');
  expect(service.tokens).toEqual(['first', 'third']);
});

test('a refused handshake differs from an unreachable service', async () => {
  service.refusedTokens.add('old');
  // Both promises are made before connecting. The client reports connect_error first, and adds the
  // refusal only if the socket has stopped trying, which it does not do when the service is merely
  // out of reach.
  const refused = next('realtime:refused');
  const error = next('connect_error');
  client.connect('old');
  await refused;
  expect(await error).toEqual({ message: 'refused' });
  await connect('new');
});

test.each([
  ['refuses', 0],
  // Until the attempt is given up, and the next one begins.
  ['never answers', 12_000],
])('a network that %s WebSockets has a connection all the same', async (_, waitMs) => {
  service.blockWebSockets(waitMs === 0);
  // Only these two functions are faked, so network traffic goes on in real time. It has to happen
  // before connecting, or the client's timeout would run on the real clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    client.connect('token');
    // An unanswered attempt ends after 10 s. The pause before the next is 750 ms, give or take
    // half, so at most 1,125 ms: it begins by 11,125 ms, and with polling first, as the timeout
    // reversed the order of transports.
    await vi.advanceTimersByTimeAsync(waitMs);
    await vi.waitFor(() => expect(client.connected).toBe(true));
  } finally {
    vi.useRealTimers();
  }
});

test.each<[string, () => unknown]>([
  ['gets no answer', () => vi.advanceTimersByTimeAsync(10_000)],
  ['makes way for one with a new token', () => client.connect('second')],
  ['nobody needs any more', () => client.disconnect()],
])('a WebSocket that %s ends: page engines keep the next one waiting for it', async (_, giveUp) => {
  service.blockWebSockets(false);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    client.connect('first');
    // The service must already hold the unanswered socket, otherwise there would be nothing to
    // give up yet.
    await vi.waitFor(() => expect(service.unanswered).toHaveLength(1));
    await giveUp();
    // Seen from the service's end: the client really closes the transport of an unfinished
    // handshake and does not just forget it.
    await vi.waitFor(() => expect(service.unanswered[0]!.destroyed).toBe(true));
  } finally {
    vi.useRealTimers();
  }
});

test('voice answers: another channel does not count, a refusal does', async () => {
  await connect();
  service.respond = (socket, event) => {
    if (event !== 'voice:connect') return;
    // This success names another channel, so it must not settle the request. The refusal after it
    // names none and therefore counts for whatever request is waiting.
    socket.emit('voice:connect:result', { ok: true, connection: { channelId: 'other' } });
    socket.emit('voice:connect:result', { ok: false, error: 'full' });
  };
  await expect(client.connectVoice('mine')).rejects.toThrow('full');

  service.respond = (socket, event) => {
    if (event === 'voice:disconnect') socket.emit('voice:disconnect:result', { ok: true });
  };
  await client.disconnectVoice();
  // Without a trace or a session ID the disconnect goes out with no payload at all, not even an
  // empty object.
  expect(service.received).toEqual([['voice:connect', { channelId: 'mine' }], ['voice:disconnect']]);
});

test('acknowledged requests carry null', async () => {
  await connect();
  // The acknowledge function comes last among the arguments. If the client left out the null, it
  // would move to the place of nothing, and this answer could not be given.
  service.respond = (_socket, event, nothing: null, acknowledge: (answer: unknown) => void) =>
    acknowledge({ onlineUserIds: [], request: [event, nothing] });
  expect(await client.presenceList()).toMatchObject({ request: ['presence:list', null] });
});

test('a request without a response ends, and a late response changes nothing', async () => {
  await connect();
  // The timers are faked only after connecting, so just the request's timeout of 5 s is stepped
  // through.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const join = client.joinChat('slow').catch((error: Error) => error.message);
    await vi.advanceTimersByTimeAsync(5_000);
    expect(await join).toBe('chat:join timeout');
  } finally {
    vi.useRealTimers();
  }
  const later = next('pong');
  // The request has stopped listening, so this late success does not mark the chat as joined. The
  // pong behind it proves that it has arrived.
  service.connections[0]?.emit('chat:join:result', { chatId: 'slow', ok: true });
  service.connections[0]?.emit('pong');
  await later;
  confirmJoins();
  await client.joinChat('slow');
  // The second join had to be sent again; had the late response counted, there would be only one.
  expect(joins()).toHaveLength(2);
});

test('a connection over which nobody answers a join of a voice channel is replaced: it may be dead', async () => {
  await connect();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const joined = client.connectVoice('hall').catch((error: Error) => error.message);
  await vi.advanceTimersByTimeAsync(5_000);
  // Real time returns before the waiting, because the new connection has to be made over the
  // network.
  vi.useRealTimers();
  expect(await joined).toBe('voice:connect timeout');
  // Only the timeout of a voice join reopens the connection like this; the timed-out chat join
  // above leaves it alone.
  await vi.waitFor(() => expect(service.connections).toHaveLength(2), 30_000);
});

test('waiting for the connection can be cancelled and ends in time', async () => {
  const cancelled = AbortSignal.abort();
  await expect(client.waitUntilConnected(cancelled, 1000)).rejects.toMatchObject({
    name: 'AbortError',
    message: 'Reconnect cancelled',
  });
  const open = new AbortController().signal;
  await expect(client.waitUntilConnected(open, 10)).rejects.toThrow('signaling reconnect timeout');
  await connect();
  // An existing connection is looked at before the signal, so even a cancelled wait succeeds.
  await expect(client.waitUntilConnected(cancelled, 1000)).resolves.toBeUndefined();
});

test('an event comes with the values that the pages rely on, or not at all', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await connect();
  const heard = vi.fn();
  // One mock hears all three events, so its calls also show their order.
  for (const event of ['call:incoming', 'voice:participants', 'call:ended'] as const) client.on(event, heard);
  const [connection] = service.connections;
  const call = { callId: 'c', chatId: 'chat', peerUserId: 'boris' };
  // Without a usable user ID the event is dropped whole. The display name below is less vital: a
  // wrong one becomes an empty text and the call still rings.
  for (const peerUserId of [undefined, 7, {}]) connection?.emit('call:incoming', { ...call, peerUserId });
  connection?.emit('call:incoming', { ...call, peerDisplayName: {} });
  const participants = [null, { userId: 'boris', avatarUrl: 1 }];
  connection?.emit('voice:participants', { channelId: 'hall', participants });
  // Every plain object inherits a member of this name, so a careless lookup in a table of results
  // would find something. It has to count as unknown.
  connection?.emit('call:ended', { callId: 'c', result: 'toString' });
  // Six events were sent; the three calls without a proper user ID are missing.
  await vi.waitFor(() => expect(heard).toHaveBeenCalledTimes(3));
  expect(heard.mock.calls).toMatchObject([
    [{ ...call, peerDisplayName: '', peerAvatarUrl: null }],
    [{ channelId: 'hall', participants: [{ userId: 'boris', displayName: '', avatarUrl: null }] }],
    [{ callId: 'c', reason: '' }],
  ]);
  // Checked apart because toMatchObject says nothing about additional properties.
  expect(heard.mock.lastCall?.[0]).not.toHaveProperty('result');
});

test('a failing listener does not keep the others from the event', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const heard = vi.fn();
  // Added first, so that it throws before the other listener has had its turn.
  client.on('connect', () => {
    throw new Error('broken');
  });
  client.on('connect', heard);
  await connect();
  expect(heard).toHaveBeenCalledTimes(1);
});

test('a lost connection is looked for every second while a call or a voice channel needs it', async () => {
  await connect();
  // Called without an argument, the manager's method returns the current limit. The brackets reach
  // the private socket.
  const longestPause = () => client['socket']?.io.reconnectionDelayMax();
  // Sessions are told apart by object identity, so two empty objects are enough.
  const [call, channel] = [{}, {}];
  for (const session of [channel, call]) client.setUrgent(session, true);
  // A call that rang in the channel was declined.
  client.setUrgent(call, false);
  // The channel still needs the connection. A single flag would have been reset by the declined
  // call, and the limit would be back at 10 s.
  expect(longestPause()).toBe(1_000);
  client.setUrgent(channel, false);
  expect(longestPause()).toBe(10_000);
});
