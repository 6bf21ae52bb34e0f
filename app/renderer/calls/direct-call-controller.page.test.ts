/*
 * Drives a real DirectCallController through whole calls, with fakes in place of the service, the
 * peer connection, the microphone and the clock. A test emits service events or calls the
 * controller as the user would, moves the fake time forward, and then looks at the state, the
 * recorded requests and the microphones. Each test gets its own Surroundings, whose fields it
 * changes to make a device or request fail. The peer's callbacks arrive in peerOptions once the
 * controller has created a connection, so a call has to get that far before a test can use them.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { registerExclusiveMedia } from '../audio/media-playback';
import { MicrophonePostponedError } from '../audio/microphone';
import type { RealtimeEventName, RealtimeEvents } from '../core/realtime-events';
import { DirectCallController, type DirectCallServices } from './direct-call-controller';

const CALL = 'b6f2a7de-6a36-4a37-b2c4-6a7a6a2f3a11';
const target = { chatId: 'chat', userId: 'boris', displayName: 'Борис' };
const incoming = {
  callId: CALL,
  chatId: 'chat',
  peerUserId: 'boris',
  peerDisplayName: 'Борис',
  peerAvatarUrl: null,
};

/** Fakes of the other side, the service and the devices. */
class Surroundings {
  /**
   * Requests in the order they were sent, each with its arguments after the name, so the last
   * entry tells how the controller reacted last.
   */
  readonly sent: [event: string, ...details: unknown[]][] = [];
  connected = true;
  /** Whether the microphone is open. */
  isHeard = false;
  /**
   * Looked up at the moment of opening, so a test can replace it even after the call has begun.
   */
  openMicrophone = () => Promise.resolve();
  readonly microphones: { isOpen: boolean }[] = [];
  /**
   * What the service says when asked about a call after an outage. Tests replace the whole object,
   * and resumeCall reads the current one.
   */
  resumed = { active: true, chatId: 'chat' };
  readonly resumeCall = vi.fn(async () => this.resumed);
  readonly reopen = vi.fn();
  getIceServers = vi.fn(async () => ({ iceServers: [] }));
  /**
   * Shared by all fake connections of a test, so the counts go on when a call creates another
   * connection.
   */
  peer = { isConnected: false, resets: 0, offers: 0, hasNewOffer: false };
  peerOptions: Parameters<NonNullable<DirectCallServices['media']>['connection']>[0] | undefined;
  /**
   * Holds one listener for each event; registering a second one for the same event would replace
   * the first.
   */
  private readonly listeners = new Map<string, (payload: never) => void>();
  readonly controller: DirectCallController;
  readonly stop: () => void;

  constructor() {
    const send =
      (event: string) =>
      (...details: unknown[]) =>
        this.sent.push([event, ...details]);
    const unsubscribe = () => () => {};
    const trace = { snapshot: () => ({}), nextAttempt: () => ({}), stageDuration: () => 0 };
    const self = this;
    const services = {
      realtime: {
        // A getter, because the controller must see the value of the moment. It needs self, as
        // this would be the realtime object here.
        get connected() {
          return self.connected;
        },
        on: (event: string, listener: (payload: never) => void) => this.listeners.set(event, listener),
        off: () => {},
        startCall: send('start'),
        acceptCall: send('accept'),
        rejectCall: send('reject'),
        endCall: send('end'),
        signalCall: send('signal'),
        confirmCallMedia: send('media'),
        resumeCall: this.resumeCall,
        waitUntilConnected: async () => {},
        setUrgent() {},
        reopen: this.reopen,
      },
      callsApi: { getIceServers: () => this.getIceServers() },
      telemetry: { startTrace: () => trace, finishTrace() {}, record() {} },
      platform: {
        getInputSettings: () => ({ microphoneActivationMode: 'automatic' }),
        onInputSettingsChanged: unsubscribe,
      },
      media: {
        prepare() {},
        microphone: () => {
          const microphone = { isOpen: false };
          // Recorded on creation, before it is opened, so tests can tell a microphone that was
          // never asked for from one that stayed closed.
          this.microphones.push(microphone);
          return {
            stream: null,
            open: async () => {
              await this.openMicrophone();
              // Reached only if opening succeeds; a rejected openMicrophone leaves the record
              // closed and passes the error on.
              microphone.isOpen = true;
            },
            setEnabled: (isHeard: boolean) => {
              this.isHeard = isHeard;
            },
            close: () => {
              microphone.isOpen = false;
            },
          };
        },
        connection: (options: NonNullable<typeof this.peerOptions>) => {
          this.peerOptions = options;
          const { peer } = this;
          return {
            get isConnected() {
              return peer.isConnected;
            },
            takeNewOffer: () => peer.hasNewOffer,
            offer: async () => {
              peer.offers += 1;
            },
            receive() {},
            replaceTrack: async () => {},
            reset: () => {
              peer.resets += 1;
            },
            close() {},
            // Answers at once with the current value instead of waiting, so a recovery loses no
            // fake time here.
            waitUntilConnected: async () => peer.isConnected,
          };
        },
        playback: () => ({ play: async () => {}, setGameMode() {}, close() {} }),
      },
    };
    this.controller = new DirectCallController(services as unknown as DirectCallServices);
    // Subscribes at once, which fills the listeners that emit() calls. An event emitted earlier
    // would go nowhere.
    this.stop = this.controller.start();
  }

  get state() {
    return this.controller.state.getState();
  }

  /**
   * Delivers the event and then advances the clock by 0 ms, which lets promise callbacks and
   * timers already due run before the test goes on.
   */
  async emit<Name extends RealtimeEventName>(event: Name, payload: RealtimeEvents[Name]): Promise<void> {
    this.listeners.get(event)?.(payload as never);
    await vi.advanceTimersByTimeAsync(0);
  }

  /**
   * The controller makes up a random id, so it is read back from the latest start request. Read it
   * before another call starts if the first one is meant.
   */
  get requestId(): string {
    return this.sent.findLast(([event]) => event === 'start')?.[1] as string;
  }

  /** Anna has called, and the two are talking. */
  async connect(): Promise<void> {
    this.controller.startCall(target);
    await this.emit('call:started', { requestId: this.requestId, callId: CALL });
    await this.emit('call:accepted', { callId: CALL });
    // Set before the callback, so that the controller finds a live connection if it asks while
    // handling onConnected.
    this.peer.isConnected = true;
    this.peerOptions?.onConnected();
  }
}

let world: Surroundings;
beforeEach(() => {
  // Comes before the controller is created, so that its timers and dates belong to the fake clock.
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'info').mockImplementation(() => {});
  world = new Surroundings();
});
afterEach(() => {
  // Stops the controller while the fake clock is still in place, since its timers were created
  // there.
  world.stop();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

// Covers a cancelled request whose call is created late: the id that arrives must be ended,
// without touching the second call that has begun meanwhile.
it('ends a call that was cancelled before it had an id', async () => {
  world.controller.startCall(target);
  const { requestId } = world;
  world.controller.end();
  world.controller.startCall(target);
  await world.emit('call:started', { requestId, callId: CALL });
  expect(world.sent.at(-1)).toEqual(['end', CALL]);
  expect(world.state.status).toBe('outgoing');
  expect(world.state.callId).toBeUndefined();

  // The second call gets no answer either. It fails after its 10 seconds, and the result is shown
  // for another 4 before the state is idle.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(world.state).toMatchObject({ status: 'failed', message: 'Аудиозвонок не состоялся' });
  await vi.advanceTimersByTimeAsync(4_000);
  expect(world.state.status).toBe('idle');
});

it('closes a microphone that opens only after the call', async () => {
  let open = () => {};
  world.openMicrophone = () =>
    new Promise((resolve) => {
      open = resolve;
    });
  await world.emit('call:incoming', incoming);
  // Not awaited, as accept() can't finish until the test calls open().
  void world.controller.accept();
  // Lets accept() get as far as the microphone, so that open is the real resolver and not the
  // empty function.
  await vi.advanceTimersByTimeAsync(0);
  await world.emit('call:ended', { callId: CALL, reason: 'cancelled', result: 'cancelled' });
  open();
  await vi.advanceTimersByTimeAsync(0);
  expect(world.sent.map(([event]) => event)).not.toContain('accept');
  expect(world.state).toMatchObject({ status: 'ended', message: 'Пропущенный аудиозвонок' });
});

it('goes on ringing while the service is away, and then checks the call', async () => {
  await world.emit('call:incoming', incoming);
  await world.emit('disconnect', { reason: 'transport close' });
  expect(world.state.status).toBe('incoming');
  // Ringing alone must not open a microphone.
  expect(world.microphones).toHaveLength(0);
  await world.emit('realtime:ready', {});
  expect(world.state.status).toBe('incoming');

  // Now the service no longer knows the call. The controller asks it to end the call and waits 5
  // seconds for the report; as none comes, the call fails.
  world.resumed = { active: false, chatId: 'chat' };
  await world.emit('realtime:ready', {});
  expect(world.sent.at(-1)).toEqual(['end', CALL]);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(world.state.status).toBe('failed');
});

it.each([
  ['rings', 'incoming', () => world.emit('call:incoming', incoming)],
  ['was going on', 'connected', () => world.connect()],
])('a call that %s is not lost when the new connection dies like the last one', async (_, status, begin) => {
  // Has to run before the property is redefined: connect() assigns isConnected, and assigning to a
  // getter without a setter throws.
  await begin();
  let isDead = true;
  Object.defineProperty(world.peer, 'isConnected', { get: () => !isDead });
  // Only the first check fails. The one after reopen() gets the default answer that the call is
  // active.
  world.resumeCall.mockRejectedValueOnce(new Error('call resume timeout'));
  world.reopen.mockImplementation(() => {
    isDead = false;
    void world.emit('realtime:ready', {});
  });
  await world.emit('disconnect', { reason: 'transport close' });
  await world.emit('realtime:ready', {});
  await vi.advanceTimersByTimeAsync(30_000);
  expect(world.state.status).toBe(status);
});

it('stops ringing when no new connection tells of the call', async () => {
  await world.emit('call:incoming', incoming);
  // Every check takes 5 seconds and fails, and every reopened connection loses the service again.
  // The time limit set at the first loss must not begin anew each time, or the call would ring
  // forever.
  world.resumeCall.mockImplementation(async () => {
    await new Promise((resolve) => setTimeout(resolve, 5_000));
    throw new Error('call resume timeout');
  });
  world.reopen.mockImplementation(() => {
    void world.emit('disconnect', { reason: 'io client disconnect' });
    void world.emit('realtime:ready', {});
  });
  await world.emit('disconnect', { reason: 'transport close' });
  await world.emit('realtime:ready', {});
  await vi.advanceTimersByTimeAsync(60_000);
  expect(world.state.status).toBe('idle');
});

it('neither begins nor goes on after a long sleep', async () => {
  world.resumed = { active: false, chatId: 'chat' };
  // The first round has a call without an id, which the controller fails by itself; the second has
  // a connected one, whose end the service reports.
  for (const begin of [() => world.controller.startCall(target), () => world.connect()]) {
    await begin();
    world.sent.length = 0;
    // Moves the date without running the timers in between, as a sleeping computer does.
    vi.setSystemTime(Date.now() + 8 * 3_600_000);
    await world.emit('disconnect', { reason: 'transport close' });
    await world.emit('realtime:ready', undefined);
    expect(world.sent.map(([event]) => event)).not.toContain('start');
    await world.emit('call:ended', { callId: CALL, reason: 'connection_error', result: 'completed' });
    expect(world.state.status).toMatch(/ended|failed/);
    expect(world.microphones.some(({ isOpen }) => isOpen)).toBe(false);
    // Outlasts the 4 seconds for which the result is shown, so the next round begins from idle.
    await vi.advanceTimersByTimeAsync(5_000);
  }
});

// The call is dropped without telling the service of an end. Its id is therefore not held as ended
// here, and the same call may ring again when it is announced on the new connection.
it('does not ring any more when the computer is opened again, unless the service still tells of the call', async () => {
  await world.emit('call:incoming', incoming);
  vi.setSystemTime(Date.now() + 8 * 3_600_000);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(world.state.status).toBe('idle');
  expect(world.reopen).toHaveBeenCalledOnce();
  await world.emit('call:incoming', incoming);
  expect(world.state.status).toBe('incoming');
});

// The jump of the clock looks like a sleep. As the call has an id, the service is asked, and its
// answer that the call is active counts.
it('goes on when a clock is set right, which ends the connection to the service', async () => {
  await world.connect();
  vi.setSystemTime(Date.now() + 3 * 3_600_000);
  await world.emit('disconnect', { reason: 'ping timeout' });
  await world.emit('realtime:ready', undefined);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(world.state.status).toBe('connected');
});

it('lets the user accept again after postponing the microphone', async () => {
  await world.emit('call:incoming', incoming);
  world.openMicrophone = () => Promise.reject(new MicrophonePostponedError());
  // Postponing is no failure: the state returns to incoming, which is what the second accept()
  // needs in order to do anything.
  await world.controller.accept();
  expect(world.state).toMatchObject({ status: 'incoming', message: expect.stringContaining('отложен') });
  world.openMicrophone = () => Promise.resolve();
  await world.controller.accept();
  expect(world.sent.at(-1)?.[0]).toBe('accept');
});

it('keeps a connection that recovers, and gives up one that does not', async () => {
  await world.connect();
  const { startedAt } = world.state;
  await world.emit('disconnect', { reason: 'transport close' });
  expect(world.state).toMatchObject({ status: 'connected', startedAt });
  // Losing the service alone leaves the media untouched: the single offer is the one that set up
  // the call.
  expect(world.peer).toMatchObject({ offers: 1, resets: 0 });

  world.peer.isConnected = false;
  world.peerOptions?.onLost();
  expect(world.state.status).toBe('reconnecting');
  await vi.advanceTimersByTimeAsync(1_000);
  // Three more offers and two resets are made before the controller gives up. The media did
  // connect once, so the call counts as interrupted and not as failed.
  expect(world.peer).toMatchObject({ offers: 4, resets: 2 });
  expect(world.state).toMatchObject({ status: 'ended', result: 'interrupted' });
  expect(world.sent.at(-1)?.slice(0, 3)).toEqual(['end', CALL, 'reconnect_exhausted']);
  // One microphone serves the whole call, recovery included, and is closed at the end.
  expect(world.microphones).toEqual([{ isOpen: false }]);
});

it('refuses a second call, and stops ringing when another window has answered', async () => {
  await world.emit('call:incoming', incoming);
  await world.emit('call:incoming', { ...incoming, callId: 'other' });
  // The other call is refused without the user being asked, and nothing is sent about the one that
  // rings.
  expect(world.sent).toEqual([['reject', 'other']]);
  // This window has sent no acceptance, so the event must stem from another one.
  await world.emit('call:accepted', { callId: CALL });
  expect(world.state).toMatchObject({ status: 'ended', message: 'Звонок принят на другом устройстве' });
});

it('lets the user be heard only while the key is held, unless muted', async () => {
  await world.connect();
  expect(world.isHeard).toBe(true);
  world.controller.talk.setMode('push-to-talk');
  expect(world.isHeard).toBe(false);
  world.controller.talk.press();
  expect(world.isHeard).toBe(true);
  world.controller.talk.setMuted(true);
  expect(world.isHeard).toBe(false);
  // Muting doesn't forget the key: it is still held, so the user is heard again.
  world.controller.talk.setMuted(false);
  expect(world.isHeard).toBe(true);
  // The key may have been released unnoticed during the outage.
  world.peerOptions?.onUnstable();
  expect(world.isHeard).toBe(false);
});

it('stops ringing when the service stays away', async () => {
  await world.emit('call:incoming', incoming);
  await world.emit('disconnect', { reason: 'transport close' });
  await vi.advanceTimersByTimeAsync(20_000);
  // Goes to idle without showing a failure, and the same id may ring again afterwards.
  expect(world.state.status).toBe('idle');
  await world.emit('call:incoming', incoming);
  expect(world.state.status).toBe('incoming');

  // The service never receives the acceptance.
  await world.controller.accept();
  // A single record also proves that the first ringing opened no microphone.
  expect(world.microphones).toEqual([{ isOpen: true }]);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(world.state).toMatchObject({ status: 'failed', message: 'Аудиозвонок не состоялся' });
  expect(world.microphones).toEqual([{ isOpen: false }]);
});

it('pauses what plays in the window when the user accepts, not while it rings', async () => {
  const pause = vi.fn();
  const unregister = registerExclusiveMedia({ paused: false } as HTMLMediaElement, pause);
  await world.emit('call:incoming', incoming);
  expect(pause).not.toHaveBeenCalled();
  await world.controller.accept();
  expect(pause).toHaveBeenCalledOnce();
  // The registration lives outside the controller, so stopping the world wouldn't remove it.
  unregister();
});

it('makes room for a voice channel only when the service has confirmed the end', async () => {
  await world.connect();
  const ended = world.controller.endForVoiceChannelTransition();
  // The activity is gone as soon as the call is closed here, but the promise still waits for the
  // service.
  expect(world.controller.sessionActivity()).toBe('none');
  await world.emit('call:ended', { callId: CALL, reason: 'ended', result: 'completed' });
  await ended;

  await world.emit('disconnect', { reason: 'transport close' });
  await vi.advanceTimersByTimeAsync(4_000);
  // The same id can ring again because the confirmation above removed it from the unconfirmed
  // ends.
  await world.emit('call:incoming', incoming);
  // The handler is attached before the clock moves; otherwise the rejection would occur with
  // nobody handling it.
  const unconfirmed = world.controller.endForVoiceChannelTransition().catch((error) => error.message);
  expect(world.sent.at(-1)?.[0]).toBe('reject');
  await vi.advanceTimersByTimeAsync(5_000);
  expect(await unconfirmed).toBe('Не удалось дождаться завершения звонка на сервере');
});

it('makes room for a voice channel although the service takes its time', async () => {
  await world.connect();
  const ended = world.controller.endForVoiceChannelTransition();
  // By now the ended call has been displayed for its 4 seconds and cleared. The confirmation must
  // still be matched by its id, within the limit of 5 seconds.
  await vi.advanceTimersByTimeAsync(4_500);
  await world.emit('call:ended', { callId: CALL, reason: 'ended', result: 'completed' });
  await vi.advanceTimersByTimeAsync(500);
  await ended;
});

it('ignores a late answer once the call is connected', async () => {
  await world.connect();
  world.peerOptions?.onSignalFailed(new Error('Called in wrong state: stable'));
  expect(world.state.status).toBe('connected');
});

// Such an event carries no result. The controller takes it for a cancelled call, which lets the
// transition go ahead.
it('lets the user into a voice channel when the ringing call was answered on another device', async () => {
  await world.emit('call:incoming', incoming);
  const ended = world.controller.endForVoiceChannelTransition();
  await world.emit('call:ended', { callId: CALL, dismissed: true, reason: 'answered_elsewhere' });
  await ended;
});

it('says why the microphone could not be opened, also after the service has ended the call', async () => {
  await world.emit('call:incoming', incoming);
  world.openMicrophone = () => Promise.reject(new DOMException('denied', 'NotAllowedError'));
  await world.controller.accept();
  // This ends the call a second time, with a general result. The microphone's message must outlive
  // it, as the service knows nothing of the cause.
  await world.emit('call:ended', { callId: CALL, reason: 'connection_error', result: 'connection_failed' });
  expect(world.state).toMatchObject({ status: 'failed', message: expect.stringContaining('Нет доступа') });
});

it.each([
  ['is lost', () => Promise.reject(new TypeError('Failed to fetch'))],
  ['is never answered', () => new Promise<never>(() => {})],
])('connects although a request %s', async (_, answer) => {
  world.getIceServers.mockImplementationOnce(answer);
  await world.emit('call:incoming', incoming);
  // Not awaited: in the second case the request for the servers stays open, and accept() goes on
  // only after time has passed.
  void world.controller.accept();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(world.sent.at(-1)?.[0]).toBe('accept');
});

it.each([
  ['a call begins', () => world.controller.startCall(target)],
  [
    'the user answers',
    async () => {
      await world.emit('call:incoming', incoming);
      await world.controller.accept();
    },
  ],
])('replaces a connection that has died unnoticed when %s', async (_, act) => {
  await act();
  await vi.advanceTimersByTimeAsync(4_000);
  expect(world.reopen).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(world.reopen).toHaveBeenCalledOnce();
  world.sent.length = 0;
  // Exactly one request is repeated: the start with its old request id, or the acceptance.
  await world.emit('realtime:ready', {});
  expect(world.sent).toHaveLength(1);
});

it('repeats an offer that nobody answers: it may be lost with the network of the other side', async () => {
  world.controller.startCall(target);
  await world.emit('call:started', { requestId: world.requestId, callId: CALL });
  await world.emit('call:accepted', { callId: CALL });
  expect(world.peer.offers).toBe(1);
  // Only the answer itself counts.
  await world.emit('call:signal', { callId: CALL, candidate: { candidate: 'candidate:1' } });
  await vi.advanceTimersByTimeAsync(8_000);
  expect(world.peer.offers).toBeGreaterThan(1);
});

// The limit also holds for the side that was called, which makes no offer itself and can only
// wait.
it('gives up when the other side stays silent after the call was accepted', async () => {
  await world.emit('call:incoming', incoming);
  await world.controller.accept();
  await world.emit('call:accepted', { callId: CALL });
  await vi.advanceTimersByTimeAsync(19_000);
  expect(world.state.status).toBe('connecting');
  await vi.advanceTimersByTimeAsync(1_000);
  expect(world.state.status).toBe('failed');
  expect(world.sent.at(-1)?.slice(0, 2)).toEqual(['end', CALL]);
});
