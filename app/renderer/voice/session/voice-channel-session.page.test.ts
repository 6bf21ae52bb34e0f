/*
 * Runs the real session against a fake service and fake media rooms, and judges it by a shared log
 * of steps and by its public state. Surroundings holds the switches with which a test delays,
 * refuses or loses answers, and every opened room writes to the same log, so the order across
 * service and rooms can be checked. Time is faked throughout: timeouts and retries happen only
 * when a test advances the timers, and a sleeping computer is a jump of the clock.
 */
import { ApiError, type VoiceAccess } from '@nadri/api-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ConnectionTrace } from '../../core/connection-trace';
import type { VoiceConnectResult } from '../../core/realtime-client';
import { VoiceChannelSession } from './voice-channel-session';
import type { VoiceRoom, VoiceRoomSurroundings } from './voice-room';

/**
 * All rights granted; tests copy it and take single ones away.
 */
const ACCESS: VoiceAccess = {
  serverUrl: 'http://service',
  participantToken: 'token',
  canPublish: true,
  canPublishCamera: true,
  canPublishScreenShare: true,
};

/** Does at once what a room does, and notes it. */
class FakeRoom {
  /**
   * The session reads these flags as it would on a real room. A test sets them directly to play
   * the media server's part.
   */
  isConnected = false;
  isOver = false;
  userId = 'anna';
  hasDeviceTrouble = false;
  maySpeak = true;
  readonly microphone = {
    isOpen: false,
    isHeard: false,
    isWanted: false,
    stream: null,
    setOpen: (isOpen: boolean) => {
      // Only changes are noted, so a 'talk' or 'mute' in the log is a real transition and repeated
      // calls leave no trace.
      if (isOpen !== this.microphone.isOpen) this.log.push(isOpen ? 'talk' : 'mute');
      this.microphone.isOpen = isOpen;
    },
    open: async () => {
      // Wanted from the moment of asking, while the step is noted only after the user has given
      // permission.
      this.microphone.isWanted = true;
      await this.permission;
      this.log.push('open microphone');
    },
  };
  readonly camera = { start: async () => {}, stop: () => this.log.push('stop camera') };
  readonly screenShare = { start: async () => {}, stop: () => this.log.push('stop sharing') };
  readonly voices = { heardOn: 'speakers', apply: () => this.chooseOutput(), setGameMode() {} };

  constructor(
    readonly around: VoiceRoomSurroundings,
    private readonly log: string[],
    private readonly permission?: Promise<void>,
  ) {}

  /** Browsers allow the chosen headphones only together with the microphone. */
  private chooseOutput(): void {
    // Looks into the shared log, so the microphone must have been opened since the log was last
    // emptied.
    if (this.log.includes('open microphone')) this.voices.heardOn = 'headphones';
  }

  async connect(): Promise<void> {
    this.log.push('connect');
    this.isConnected = true;
  }

  async waitUntilConnected(): Promise<boolean> {
    return this.isConnected;
  }

  close(): void {
    this.log.push('close');
  }

  lose(isDismissed = false): void {
    // The flags change before the session is told, so that it finds the room already over when it
    // reacts.
    this.isConnected = false;
    this.isOver = true;
    this.around.lost(isDismissed);
  }
}

class Surroundings {
  readonly log: string[] = [];
  readonly rooms: FakeRoom[] = [];
  readonly realtime = {
    connected: true,
    // Fails at once when the service is away, where a real client would first wait.
    waitUntilConnected: async () => {
      if (!this.realtime.connected) throw new Error('signaling reconnect timeout');
    },
    connectVoice: async (channelId: string): Promise<VoiceConnectResult> => {
      // Noted before the pause, so that an entry which never gets its answer still shows in the
      // log.
      this.log.push(`enter ${channelId}`);
      await this.pause;
      const connection = { channelId, communityId: 'club', channelName: '', communityName: '' };
      return { ok: true, connection: { ...connection, serverMuted: this.serverMuted } };
    },
    disconnectVoice: async () => {
      this.log.push('leave');
      return { ok: true };
    },
    updateVoiceState() {},
    setUrgent() {},
  };
  serverMuted = false;
  pause: Promise<void> | undefined;
  connecting: Promise<void> | undefined;
  /** The user's, to use the microphone. */
  permission: Promise<void> | undefined;
  /**
   * Replaced by tests at any moment. The session gets a wrapper that looks this property up at
   * each call, so a replacement counts from the next question on.
   */
  getVoiceAccess = async () => ACCESS;
  readonly session = new VoiceChannelSession({
    realtime: this.realtime,
    communitiesApi: { getVoiceAccess: () => this.getVoiceAccess() },
    telemetry: {
      startTrace: () => new ConnectionTrace('voice_channel'),
      finishTrace() {},
      record: () => undefined,
    },
    sounds: { preload: async () => new Uint8Array(), play: async () => {} },
    platform: {
      ensureAudioOutputUnmuted: async () => ({ wasMuted: false, isMuted: false }),
      selectDisplayMediaSource: async () => {},
      listDisplayMediaSources: async () => [],
    },
    openRoom: async (around) => {
      // Holds back the opening of a room, so a test can let something happen between the grant of
      // access and the room.
      await this.connecting;
      const room = new FakeRoom(around, this.log, this.permission);
      this.rooms.push(room);
      return room as unknown as VoiceRoom;
    },
  });

  get room(): FakeRoom {
    // The newest room. After a recovery this is the replacement and not the one that was lost.
    return this.rooms.at(-1)!;
  }

  /** What has been done since the last question. */
  done(): string[] {
    // Empties the log in place, because the rooms hold the same array.
    return this.log.splice(0);
  }
}

let around: Surroundings;
let session: VoiceChannelSession;

beforeEach(() => {
  // Replaces the clock together with the timers, which the tests of sleep rely on.
  vi.useFakeTimers();
  vi.stubGlobal(
    'AudioContext',
    class {
      close = async () => {};
    },
  );
  vi.stubGlobal('AnalyserNode', class {});
  // Failures are provoked on purpose and would fill the output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  around = new Surroundings();
  session = around.session;
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const state = () => session.state.getState();

test('a moderator has muted the user before they come: nothing is said on the way in', async () => {
  // There must be no 'talk' before the moderator's mute is lifted, not even for a moment between
  // connecting and the first state. Lifting it then opens the microphone without another join.
  around.serverMuted = true;
  await session.connect('workshop');
  expect(around.done()).toEqual(['enter workshop', 'connect', 'open microphone']);
  session.setServerMuted(false);
  expect(around.done()).toEqual(['talk']);
});

test('mute and deafness go along into another channel, and end with the stay', async () => {
  await session.connect('workshop');
  session.setMuted(true);
  session.setDeafened(true);
  around.done();
  await session.connect('store');
  // The old place is left and closed before the new one is entered. The missing 'talk' shows that
  // the mute came along.
  expect(around.done()).toEqual(['leave', 'close', 'enter store', 'connect', 'open microphone']);
  expect(state()).toMatchObject({ muted: true, deafened: true, status: 'connected' });
  const activities: string[] = [];
  // Asks at each change of state, so the last one must already announce that nothing is going on;
  // a value that is right only afterwards would reach no subscriber.
  session.subscribe(() => activities.push(session.sessionActivity()));
  await session.disconnect();
  expect(activities.at(-1)).toBe('none');
  expect(state()).toMatchObject({ muted: false, deafened: false, status: 'idle', error: null });
  expect(session.isFullyDisconnected).toBe(true);
});

test('who leaves while joining has not joined', async () => {
  let goOn = () => {};
  // Keeps the entry unanswered until goOn() is called, well after the user has left.
  around.pause = new Promise((resolve) => {
    goOn = resolve;
  });
  const joining = session.connect('workshop');
  await session.disconnect();
  // A request that hangs must not keep the next join waiting.
  await joining;
  // The answer comes late. It must not lead to a 'connect', and the seat has been given back
  // already.
  goOn();
  await vi.advanceTimersByTimeAsync(30_000);
  expect(around.done()).toEqual(['enter workshop', 'leave']);
  expect(state().status).toBe('idle');
});

test('a failed join says why, gives the seat back, and leaves nothing open', async () => {
  around.getVoiceAccess = async () => {
    // The word 'signaling' is what makes joinErrorText choose the text about the connection.
    throw new Error('signaling is away');
  };
  const text = 'Нет соединения с сервером. Дождитесь восстановления подключения и попробуйте снова.';
  await expect(session.connect('workshop')).rejects.toThrow(text);
  expect(state()).toMatchObject({ status: 'failed', desired: { kind: 'idle' }, error: text });
  // The seat was taken before access was refused, so it has to be given back, although no room was
  // ever opened.
  expect(around.done()).toEqual(['enter workshop', 'leave']);
  expect(session.sessionActivity()).toBe('none');
});

test('the service was away: a healthy room goes on, with what a moderator has decided meanwhile', async () => {
  await session.connect('workshop');
  around.done();
  session.connectionLost();
  // Decided during the outage, so the session can learn it only from the answer to its next entry.
  around.serverMuted = true;
  expect(state().status).toBe('reconnecting');
  await vi.advanceTimersByTimeAsync(30_000);
  // Neither 'close' nor 'connect' appears: the seat is taken again while the media room stays the
  // same.
  expect(around.done()).toEqual(['enter workshop', 'mute', 'open microphone']);
  expect(state()).toMatchObject({ status: 'connected', serverMuted: true });
});

test('enters again when the service was away for a moment during a join or a recovery', async () => {
  const loseOnce = () => {
    around.getVoiceAccess = async () => {
      // Restores the normal answer first, so the loss happens just once, in the middle of the
      // question.
      around.getVoiceAccess = async () => ACCESS;
      session.connectionLost();
      return ACCESS;
    };
  };
  loseOnce();
  await session.connect('workshop');
  await vi.advanceTimersByTimeAsync(30_000);
  // The room from the first pass is kept. The loss noticed during the join leads to one more
  // entry, but to no second 'connect'.
  expect(around.done()).toEqual([
    'enter workshop',
    'connect',
    'talk',
    'open microphone',
    'enter workshop',
    'open microphone',
  ]);
  loseOnce();
  around.room.lose();
  await vi.advanceTimersByTimeAsync(30_000);
  // The first entry belongs to the recovery, the second to the outage that came during it.
  expect(around.done().filter((step) => step === 'enter workshop')).toHaveLength(2);
  expect(state().status).toBe('connected');
});

test('a lost room is replaced', async () => {
  await session.connect('workshop');
  around.done();
  around.room.lose();
  await vi.advanceTimersByTimeAsync(30_000);
  // The new seat comes before the old room is closed, and the new room is connected only after
  // that.
  expect(around.done()).toEqual(['enter workshop', 'close', 'connect', 'talk', 'open microphone']);
  expect(state().status).toBe('connected');
});

test('others are heard on the chosen headphones as soon as the microphone is allowed', async () => {
  await session.connect('workshop');
  // Opening the microphone does not move the sound by itself. The session has to apply the output
  // again afterwards, or the fake stays on the speakers.
  expect(around.room.voices.heardOn).toBe('headphones');
});

test('one lost answer keeps nobody out of the channel, neither on the way in nor on the way back', async () => {
  const loseAnswer = () => {
    around.getVoiceAccess = () => {
      around.getVoiceAccess = async () => ACCESS;
      // A promise that never settles plays the lost answer; the question after it is answered
      // normally.
      return new Promise(() => {});
    };
  };
  loseAnswer();
  // Not awaited, because the join can only go on once the timers below are advanced.
  void session.connect('workshop');
  // Six seconds have to be enough to give up waiting, ask again and finish.
  await vi.advanceTimersByTimeAsync(6_000);
  expect(state().status).toBe('connected');
  loseAnswer();
  around.room.lose();
  await vi.advanceTimersByTimeAsync(6_000);
  expect(state().status).toBe('connected');
});

test('a lost room is replaced although the service is slow', async () => {
  await session.connect('workshop');
  around.getVoiceAccess = async () => {
    // Every answer takes 9 seconds, longer than the 6 in which a lost one must be made good above.
    // Asking again must therefore not make slow answers worthless.
    await new Promise((resolve) => setTimeout(resolve, 9_000));
    return ACCESS;
  };
  around.room.lose();
  await vi.advanceTimersByTimeAsync(30_000);
  expect(state().status).toBe('connected');
});

test('a recovery ends in time although no answer comes', async () => {
  await session.connect('workshop');
  // Set after the join, so only the recovery is left without answers. It has to fail by its own
  // limit within 30 seconds.
  around.getVoiceAccess = () => new Promise(() => {});
  around.room.lose();
  await vi.advanceTimersByTimeAsync(30_000);
  expect(state().status).toBe('failed');
});

test('somebody who already sees a shared screen waits for nobody', async () => {
  await session.connect('workshop');
  // The wanted stream is put straight into the state, so watching has nothing left to wait for.
  session.state.setState({ videoStreams: [{ source: 'screen', userId: 'boris' }] as never });
  // Any step that asks for access would hang here and keep the promise from resolving.
  around.getVoiceAccess = () => new Promise(() => {});
  const watched = vi.fn();
  void session.watchScreenShare('workshop', 'boris').then(watched);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(watched).toHaveBeenCalled();
});

test('who may not enter hears of it although the first answer was lost', async () => {
  around.getVoiceAccess = () => {
    around.getVoiceAccess = async () => {
      // The refusal comes only with the second question. It has to end the join as a first answer
      // would.
      throw new ApiError('Forbidden', 403);
    };
    return new Promise(() => {});
  };
  // The rejection is expected, and without the catch it would count as unhandled.
  session.connect('workshop').catch(() => {});
  await vi.advanceTimersByTimeAsync(60_000);
  expect(state().status).toBe('failed');
});

test('a change of the rights is noticed although the questions of an outage were never answered', async () => {
  await session.connect('workshop');
  around.getVoiceAccess = () => new Promise(() => {});
  // This question stays open forever and must not block the one that follows after the outage.
  session.refreshMediaPermissions();
  await vi.advanceTimersByTimeAsync(10_000);
  around.getVoiceAccess = async () => ({ ...ACCESS, canPublishCamera: false });
  session.refreshMediaPermissions();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(state().canPublishCamera).toBe(false);
});

test('who is sent away does not come back by themselves', async () => {
  await session.connect('workshop');
  around.done();
  // True marks an end that the media server wanted. The reason follows from the service a moment
  // later, so the session must hold its recovery back meanwhile.
  around.room.lose(true);
  await vi.advanceTimersByTimeAsync(100);
  session.dismissed('forced', session.voiceSessionId ?? '');
  await vi.advanceTimersByTimeAsync(30_000);
  // No 'enter workshop' in the half minute that follows.
  expect(around.done()).toEqual(['close', 'leave']);
  expect(state()).toMatchObject({
    status: 'failed',
    error: 'Вы были отключены от голосового канала модератором',
  });
});

test('a recovery that was given up holds neither the microphone nor a call back', async () => {
  await session.connect('workshop');
  // From here on each wait for the service fails, so the recovery can't succeed.
  around.realtime.connected = false;
  session.connectionLost();
  await vi.advanceTimersByTimeAsync(30_000);
  expect(state()).toMatchObject({
    status: 'failed',
    desired: { kind: 'joined', channelId: 'workshop' },
    error: 'Не удалось восстановить голосовое подключение',
  });
  // A later loss of the service must not start the recovery again or bring the activity back.
  session.connectionLost();
  expect([session.isJoined, session.sessionActivity(), state().status]).toEqual([false, 'none', 'failed']);
});

test('nobody is heard by opening a computer that has slept since yesterday', async () => {
  const sleep = async (hours: number) => {
    // Moves the clock without running any timer, as sleep does. The second that follows lets
    // overdue work notice the jump.
    vi.setSystemTime(Date.now() + hours * 3_600_000);
    await vi.advanceTimersByTimeAsync(1_000);
  };
  const loseService = async () => {
    session.connectionLost();
    await vi.advanceTimersByTimeAsync(1_000);
  };
  // Async only to have the same type as the other steps.
  const loseRoom = async () => around.room.lose();
  // The service may be missed only afterwards, or already while the network goes to sleep first.
  for (const steps of [
    [() => sleep(8), loseService, loseRoom],
    [loseService, () => sleep(8), loseRoom],
    [loseRoom, () => sleep(8)],
  ]) {
    // The round before has left the entry hanging; the next join needs an answer.
    around.pause = undefined;
    await session.connect('workshop');
    // From now on entering never succeeds, so a recovery that is under way is still unfinished
    // when the computer wakes.
    around.pause = new Promise(() => {});
    around.done();
    for (const step of steps) await step();
    // Only a few seconds of timers have run, so the stay must end because of the jump of 8 hours
    // and not because a timeout was used up.
    expect(around.done().slice(-2)).toEqual(['close', 'leave']);
    const error = 'Не удалось восстановить голосовое подключение';
    expect(state()).toMatchObject({ status: 'failed', error });
  }
});

test('nobody is heard who closes the computer while they enter a channel or come back to it', async () => {
  // Returns while the join is still under way, which is the moment the test is about.
  const join = async () => void session.connect('workshop');
  const comeBack = async () => {
    await session.connect('workshop');
    around.room.lose();
  };
  for (const begin of [join, comeBack]) {
    await begin();
    around.done();
    // The answers would all come normally after waking. The microphone must stay shut all the
    // same, as hours have passed since the user asked to join.
    vi.setSystemTime(Date.now() + 8 * 3_600_000);
    await vi.advanceTimersByTimeAsync(30_000);
    expect(around.done()).not.toContain('open microphone');
    expect(state().status).toBe('failed');
  }
});

test('a short sleep is like a short outage, and a clock that is set right like nothing', async () => {
  await session.connect('workshop');
  around.done();
  vi.setSystemTime(Date.now() + 60_000);
  session.connectionLost();
  await vi.advanceTimersByTimeAsync(1_000);
  // A minute away is made good by entering again; the room was never lost and stays.
  expect(around.done()).toEqual(['enter workshop', 'open microphone']);
  // A jump of hours alone must not end the stay while the media room is still connected. In the
  // long sleep above, the room is lost as well.
  vi.setSystemTime(Date.now() + 3 * 3_600_000);
  // The realtime library takes the jump for a missing heartbeat.
  session.connectionLost();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(around.done()).toEqual(['enter workshop', 'open microphone']);

  // Also while the user is still asked for the microphone.
  let allow = () => {};
  // Handed to rooms when they are opened, so it takes effect with the move to 'store' and not in
  // the present room.
  around.permission = new Promise((resolve) => (allow = resolve));
  const joining = session.connect('store');
  await vi.advanceTimersByTimeAsync(1_000);
  vi.setSystemTime(Date.now() + 3 * 3_600_000);
  session.connectionLost();
  // Permission comes only after the jump and the reported loss, and the join has to end well
  // nevertheless.
  allow();
  await joining;
  await vi.advanceTimersByTimeAsync(1_000);
  expect(state()).toMatchObject({ status: 'connected', error: null });
});

test('who was muted is not heard when they come back after a lost connection, however they do', async () => {
  await session.connect('workshop');
  session.setMuted(true);
  session.setDeafened(true);
  // Makes the recovery fail, so the stay ends without the user having left.
  around.realtime.connected = false;
  session.connectionLost();
  await vi.advanceTimersByTimeAsync(30_000);
  expect(state().status).toBe('failed');
  // The first attempt fails, and the user closes the message.
  around.getVoiceAccess = () => Promise.reject(new Error('signaling is away'));
  await expect(session.connect('workshop')).rejects.toThrow();
  // This only dismisses the message of a failed attempt. Unlike leaving a working channel, it must
  // not forget mute and deafness.
  await session.disconnect();
  expect(state()).toMatchObject({ status: 'idle', error: null });
  around.getVoiceAccess = async () => ACCESS;
  around.done();
  await session.connect('workshop');
  // The state alone would not do: a 'talk' followed by a 'mute' would also end up muted.
  expect(around.done()).not.toContain('talk');
  expect(state()).toMatchObject({ status: 'connected', muted: true, deafened: true });
});

test('a move does not bring back who has just left', async () => {
  await session.connect('workshop');
  await session.move('store');
  expect(state().connection?.channelId).toBe('store');
  // The move is still under way when the user leaves, so leaving has to win.
  const moving = session.move('workshop');
  await session.disconnect();
  await expect(moving).rejects.toThrow('Пользователь уже вышел из голосового канала');
  around.done();
  await expect(session.move('workshop')).rejects.toThrow();
  // Without a stay there is nothing to move, and the refusal must come before any step is taken.
  expect(around.done()).toEqual([]);
});

test('a user without the right to speak is silent until it is back', async () => {
  await session.connect('workshop');
  around.done();
  // The right is taken away and then given back, each time with two seconds to notice it.
  for (const canPublish of [false, true]) {
    around.getVoiceAccess = async () => ({ ...ACCESS, canPublish });
    session.refreshMediaPermissions();
    await vi.advanceTimersByTimeAsync(2_000);
  }
  // Just the sending changes. The room stays, and the microphone is not opened a second time.
  expect(around.done()).toEqual(['mute', 'talk']);
});

test('a listener can speak as soon as the media server allows it too', async () => {
  around.getVoiceAccess = async () => ({ ...ACCESS, canPublish: false });
  await session.connect('workshop');
  // A listener is never asked for the microphone.
  expect(around.done()).toEqual(['enter workshop', 'connect']);
  around.getVoiceAccess = async () => ACCESS;
  // The service grants the right before the media server does. Until both agree, opening the
  // microphone would be too early.
  around.room.maySpeak = false;
  session.refreshMediaPermissions();
  await vi.advanceTimersByTimeAsync(2_000);
  // Also when the service is lost meanwhile.
  session.connectionLost();
  await vi.advanceTimersByTimeAsync(2_000);
  expect(state().status).toBe('connected');
  expect(around.done()).not.toContain('open microphone');
  around.room.maySpeak = true;
  // The room reports that its rights have changed, and the session must look again at what it had
  // put off.
  around.room.around.rightsChanged();
  await vi.advanceTimersByTimeAsync(2_000);
  // There is no 'talk' here although the microphone ends up open: setOpen was called earlier, and
  // only the device was still waiting.
  expect(around.done()).toEqual(['open microphone']);
  expect(around.room.microphone.isOpen).toBe(true);
});

test('who loses the right to speak on the way back into a channel comes back as a listener', async () => {
  await session.connect('workshop');
  around.done();
  around.getVoiceAccess = async () => {
    // The right is withdrawn while an answer that still grants it is on its way, so the older
    // answer must not win.
    around.getVoiceAccess = async () => ({ ...ACCESS, canPublish: false });
    session.refreshMediaPermissions();
    return ACCESS;
  };
  // Holds the room back for a second, so the newer answer arrives before there is a room to apply
  // it to.
  around.connecting = new Promise((resolve) => setTimeout(resolve, 1_000));
  around.room.lose();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(around.done()).not.toContain('open microphone');
  expect(state()).toMatchObject({ status: 'connected', isListener: true });
});

test('lost rights end camera and sharing, a lost channel the stay', async () => {
  await session.connect('workshop');
  around.done();
  around.getVoiceAccess = async () => ({ ...ACCESS, canPublishScreenShare: false });
  // Two questions in a row must stop the sharing just once.
  session.refreshMediaPermissions();
  session.refreshMediaPermissions();
  await vi.advanceTimersByTimeAsync(1);
  expect(around.done()).toEqual(['stop sharing']);
  expect(state()).toMatchObject({ canPublishCamera: true, canPublishScreenShare: false });
  // No further refresh is called from here on, so the session has to ask once more by itself to
  // learn that the channel is gone.
  around.getVoiceAccess = async () => {
    throw new ApiError('Community channel not found', 404);
  };
  await vi.advanceTimersByTimeAsync(2_000);
  // A missing channel ends the whole stay at once, with no attempt to enter again.
  expect(around.done()).toEqual(['close', 'leave']);
  expect(state()).toMatchObject({ status: 'failed', error: 'Доступ к голосовому каналу отозван' });
});
