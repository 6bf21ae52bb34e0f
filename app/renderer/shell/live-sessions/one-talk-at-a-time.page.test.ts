/*
 * Plays random joins, calls, moves and hang-ups against a played service and checks that no two
 * microphones are open at once. play() seeds the dice, builds the service and a window of
 * controllers around it, and runs fourteen steps under fake time. One service object is both the
 * realtime link and the communities API, so requests and events share a single queue. After the
 * last step things get time to settle; then the channel the session shows is compared with the
 * seat the service holds.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DirectCallController } from '../../calls/direct-call-controller';
import type { CallMedia } from '../../calls/running-call';
import { ConnectionTrace } from '../../core/connection-trace';
import type { RealtimeEventName } from '../../core/realtime-events';
import { playDice } from '../../testing/play-dice';
import { AccountVoice } from '../../voice/account-voice';
import { LiveSessions } from './live-sessions';

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
const nothing = () => {};

/** What the service knows of Anna. It does one thing after the other, at the pace of the dice. */
class PlayedService {
  seat: { channelId: string; voiceSessionId: string } | null = null;
  hasThrownOut = false;
  /** Whether it answers requests at all. */
  isWell = true;
  readonly connected = true;
  private callId: string | null = null;
  private lastMove = '';
  private busyUntil = 0;
  private readonly listeners = new Map<string, Set<(payload: object) => void>>();

  constructor(private readonly roll: (sides: number) => number) {}

  /**
   * Work is done in the order it was asked for, because busyUntil never goes back. Asked at 0 with
   * a roll of 300, the first piece is due at 300; asked at 100 with a roll of 50, the second gets
   * max(300, 150) and comes right behind it.
   */
  private async inTurn<T>(work: () => T): Promise<T> {
    this.busyUntil = Math.max(this.busyUntil, Date.now() + this.roll(400));
    await pause(this.busyUntil - Date.now());
    return work();
  }
  /**
   * Listeners are looked up when the turn comes, so one removed in the meantime hears nothing.
   */
  private tell(event: RealtimeEventName, payload: object): void {
    void this.inTurn(() => {
      for (const listener of this.listeners.get(event) ?? []) listener(payload);
    });
  }
  on = (event: string, listener: () => void) =>
    this.listeners.set(event, (this.listeners.get(event) ?? new Set()).add(listener));
  off = (event: string, listener: () => void) => this.listeners.get(event)?.delete(listener);
  setUrgent = nothing;
  updateVoiceState = nothing;
  waitUntilConnected = async () => {};

  /**
   * While isWell is false this promise never settles. The other requests are still answered, so a
   * join can hang here while a leave goes through.
   */
  getVoiceAccess = () => (this.isWell ? this.inTurn(() => ({})) : new Promise(nothing));
  voiceSnapshot = () => this.inTurn(() => ({ channels: [] }));
  connectVoice = (channelId: string, _: unknown, voiceSessionId: string) =>
    this.inTurn(() => {
      this.seat = { channelId, voiceSessionId };
      return { connection: { channelId, serverMuted: false } };
    });
  disconnectVoice = (_: unknown, voiceSessionId: string) =>
    this.inTurn(() => {
      // A late leave from a session that has been replaced carries another id and must not clear
      // the newer seat.
      if (this.seat?.voiceSessionId === voiceSessionId) this.seat = null;
    });
  move(channelId: string): void {
    this.lastMove = crypto.randomUUID();
    this.tell('voice:moderation:command', { type: 'move', channelId, requestId: this.lastMove });
  }
  /** Whoever could not be moved loses their place. */
  reportVoiceMoveResult = (requestId: string, ok: boolean) =>
    this.inTurn(() => {
      // Just a failed answer to the newest move costs the seat; a report on an earlier move is
      // ignored.
      if (ok || !this.seat || requestId !== this.lastMove) return;
      // Has to come before the seat is cleared, since the payload copies channelId and
      // voiceSessionId from it.
      this.tell('voice:disconnected', { reason: 'move_failed', ...this.seat });
      this.seat = null;
      this.hasThrownOut = true;
    });

  ring(): void {
    // Ringing again before endCall repeats the same call id instead of starting another call.
    this.callId ??= crypto.randomUUID();
    this.tell('call:incoming', { callId: this.callId, chatId: 'chat', peerUserId: 'boris' });
  }
  acceptCall = (callId: string) => this.tell('call:accepted', { callId });
  signalCall = nothing;
  confirmCallMedia = nothing;
  endCall = (callId: string) => {
    this.callId = null;
    this.tell('call:ended', { callId, reason: 'ended', result: 'completed' });
  };
  /**
   * Field initialisers run from top to bottom, so endCall has to stand above this one.
   */
  rejectCall = this.endCall;
}

/** Anna's window, with all that uses her microphone. */
function openWindow(service: PlayedService) {
  const microphones = new Set<object>();
  const openMicrophone = () => {
    const open = async () => void microphones.add(microphone);
    const close = () => microphones.delete(microphone);
    const microphone = { open, close, setOpen: nothing, setEnabled: nothing, stream: null };
    return microphone;
  };
  const media = {
    prepare: nothing,
    microphone: openMicrophone,
    connection: ({ onConnected }: Parameters<CallMedia['connection']>[0]) => {
      setTimeout(onConnected, 100);
      return { isConnected: true, close: nothing };
    },
  };
  const openRoom = async () => {
    const microphone = openMicrophone();
    const { close } = microphone;
    return { microphone, isConnected: true, connect: nothing, voices: { apply: nothing }, close };
  };
  const startTrace = () => new ConnectionTrace('voice_channel');
  const tab = { take: nothing, leave: nothing };
  const getInputSettings = () => ({ microphoneActivationMode: 'automatic' });
  // The platform proxy answers to any method name: apart from the input settings, each method
  // returns a no-op function, which can serve as an unsubscribe.
  const around = {
    realtime: service,
    communitiesApi: service,
    callsApi: { getIceServers: async () => ({}) },
    telemetry: { startTrace, finishTrace: nothing, record: nothing },
    platform: new Proxy(
      {},
      { get: (_, name) => (name === 'getInputSettings' ? getInputSettings : () => nothing) },
    ),
    tab,
    callTab: tab,
    showError: nothing,
    media,
  };
  const call = new DirectCallController(around as never);
  const voice = new AccountVoice({ ...around, isTalkingElsewhere: async () => false } as never);
  const { session } = voice;
  Object.assign(session['services'], { openRoom, sounds: { preload: async () => {}, play: nothing } });
  Object.assign(session['voiceLevels'], { start: nothing, stop: nothing });
  const sessions = new LiveSessions(call, { ...around, voice: session } as never);
  const stops = [call.start(), voice.start(), sessions.start()];
  const close = () => {
    for (const stop of stops) stop();
  };
  return { call, session, sessions, microphones, close };
}

/** Anna and the others do what they might, as the dice fall. Returns what is wrong. */
async function play(seed: number) {
  const roll = playDice(seed);
  const service = new PlayedService(roll);
  const { call, session, sessions, microphones, close } = openWindow(service);
  const room = () => ['workshop', 'store'][roll(2)]!;
  const steps = {
    join: () => sessions.joinVoiceChannel(room()),
    leave: () => session.disconnect(),
    accept: () => sessions.acceptIncomingCall(),
    hangUp: () => (call.state.getState().status === 'incoming' ? call.reject() : call.end()),
    agree: () => sessions.coordinator.confirm(false),
    isCalled: () => service.ring(),
    isMoved: () => service.seat && service.move(room()),
    isLeftWaiting: () => {
      service.isWell = !service.isWell;
    },
  };
  const names = Object.keys(steps) as (keyof typeof steps)[];
  const done: string[] = [];
  const wrong = new Set<string>();
  for (let count = 0; count < 14; count += 1) {
    const name = names[roll(names.length)]!;
    const ms = [0, 100, 500, 5_000][roll(4)]!;
    done.push(`${name} ${ms}`);
    // Not awaited: a join may still be on its way when the next step begins, above all after a
    // wait of 0.
    void steps[name]();
    await vi.advanceTimersByTimeAsync(ms);
    if (microphones.size > 1) wrong.add('heard in two places');
  }
  // The service may still be silent at this point, so a join without an answer has to give up by
  // itself within this minute.
  await vi.advanceTimersByTimeAsync(60_000);
  if (service.hasThrownOut) wrong.add('thrown out of a channel that she has chosen');
  if (session.status === 'connecting') wrong.add('on the way for ever');
  if (session.channelId !== (service.seat?.channelId ?? null)) wrong.add('seen elsewhere');
  close();
  // Checked right after close() without moving the clock, so stopping must close the microphones
  // synchronously.
  if (microphones.size > 0) wrong.add('heard after the end');
  return { done, wrong: [...wrong] };
}

beforeEach(() => {
  // Replaces Date as well, which keeps Date.now() in inTurn in step with the timers.
  vi.useFakeTimers();
  for (const level of ['info', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(nothing);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('whatever happens, Anna talks in one place at a time, and where she wants to', async () => {
  for (let seed = 1; seed <= 600; seed += 1) {
    const { done, wrong } = await play(seed);
    // Seed and steps are equal on both sides, so a mismatch can come from `wrong` alone; they are
    // included to show in the failure which run to replay.
    expect({ seed, done, wrong }).toEqual({ seed, done, wrong: [] });
  }
});
