/*
 * Drives LiveSessions with a fake call, voice channel, platform and tab, and checks in which order
 * sessions end and begin. The fakes write actions to `done` and texts to `shown`, so tests can
 * compare whole lists. A test sets the state of the fakes, announces a change of the channel
 * through `voiceChanged`, and answers questions through the coordinator. Each test gets a new
 * world with an empty localStorage, and its sessions are stopped afterwards.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { type DirectCallState, idleCallState } from '../../calls/call-state';
import type { DirectCallController } from '../../calls/direct-call-controller';
import type { SessionActivity } from '../../core/session-activity';
import { LiveSessions } from './live-sessions';

const target = { chatId: 'chat', userId: 'boris', displayName: 'Борис' };

/** Fakes of a call and a voice channel that act at once. */
class Surroundings {
  readonly done: string[] = [];
  readonly shown: string[] = [];
  isMeetingOpen = false;
  otherVoiceSessionIds: string[] = [];
  /**
   * Stands for the whole state of the fake channel: "conflict" means joined, "none" fully
   * disconnected, and "cleanup" neither of them.
   */
  activity: SessionActivity = 'none';
  /**
   * Becomes the listener that LiveSessions registers. Setting `activity` alone tells nobody, so a
   * test calls this when the change has to be noticed.
   */
  voiceChanged = () => {};
  /** Joining a voice channel takes until it is left again. */
  isSlow = false;
  /**
   * Lets a slow `connect` finish; does nothing while none is waiting.
   */
  private arrive = () => {};
  postponedUpdates = 0;
  isInCallElsewhere = false;
  /** Plays another tab that takes the place of this one. */
  loseTab: (() => void) | null = null;
  readonly keys: Record<string, () => void> = {};
  readonly call = createStore<DirectCallState>(() => idleCallState);
  readonly sessions: LiveSessions;
  readonly stop: () => void;

  constructor() {
    const { done, call, keys } = this;
    // The getters of `voice` have that object as their `this`, so they need another way to the
    // surroundings.
    const self = this;
    const talk = (where: string) => ({
      press: () => done.push(`talk in ${where} true`),
      release: () => done.push(`talk in ${where} false`),
    });
    const controller = {
      state: call,
      startCall: () => done.push('call'),
      accept: async () => done.push('accept'),
      end: () => done.push('hang up'),
      toggleMicrophone: () => done.push('mute call'),
      talk: talk('call'),
      // Also a ringing call counts as a conflict here; LiveSessions itself has to tell it apart by
      // its status.
      sessionActivity: () => (call.getState().status === 'idle' ? 'none' : 'conflict'),
      transitionDiagnostics: () => ({ conflictReason: null }),
      // Notes the end of the call but leaves the store as it is, so the status stays "connected"
      // afterwards.
      endForVoiceChannelTransition: async () => {
        if (call.getState().status !== 'idle') done.push('hang up');
      },
    };
    const voice = {
      status: 'connected',
      get isJoined() {
        return self.activity === 'conflict';
      },
      get isFullyDisconnected() {
        return self.activity === 'none';
      },
      sessionActivity: () => this.activity,
      transitionDiagnostics: () => null,
      subscribe: (listener: () => void) => {
        this.voiceChanged = listener;
        return () => {};
      },
      connect: async (channelId: string, others: readonly string[]) => {
        // Without other sessions the trim leaves "join room"; with one it reads "join room
        // tablet".
        done.push(`join ${channelId} ${others}`.trim());
        if (this.isSlow) {
          this.activity = 'conflict';
          await new Promise<void>((resolve) => {
            this.arrive = resolve;
          });
        }
      },
      disconnect: async () => {
        done.push('leave');
        // Ends the waiting `connect`, or the promise of a slow join would never settle.
        this.arrive();
        this.activity = 'none';
      },
      dismissed: () => this.activity === 'conflict' && done.push('lose the channel'),
      talk: talk('channel'),
      toggleMicrophone: () => done.push('mute channel'),
    };
    const key = (name: string) => (listener: () => void) => {
      keys[name] = listener;
      return () => {};
    };
    this.sessions = new LiveSessions(controller as unknown as DirectCallController, {
      userId: 'anna',
      voice,
      realtime: {
        on: () => {},
        off: () => {},
        voiceSnapshot: async () => ({ channels: [], otherVoiceSessionIds: this.otherVoiceSessionIds }),
      },
      platform: {
        onPushToTalkStart: key('press'),
        onPushToTalkEnd: key('release'),
        onMicrophoneToggle: key('toggle'),
        onHiddenToTray: key('hide'),
        // `push` returns the new length, which is at least 1, so the notification counts as shown.
        showNotification: async ({ body }) => !!this.shown.push(body),
        postponeUpdate: () => this.postponedUpdates++,
      },
      tab: {
        // Keeps the callback without calling it; a test calls it to play the loss of the tab.
        take: (onTaken) => {
          this.loseTab = onTaken;
        },
        leave: () => {
          this.loseTab = null;
        },
      },
      callTab: {
        take: () => {},
        leave: () => {},
        isTakenElsewhere: async () => this.isInCallElsewhere,
      },
      isMeetingOpen: () => this.isMeetingOpen,
      showError: (text) => this.shown.push(text),
    });
    // Subscribes to the fakes, so they have to be complete by now.
    this.stop = this.sessions.start();
  }

  get question() {
    const { phase, scenario } = this.sessions.coordinator.state.getState();
    // A scenario counts as a question only while the coordinator waits for an answer.
    return phase === 'confirming' ? scenario : null;
  }

  ring(callId: string | null): void {
    // Replaces the state instead of merging into it, so nothing of an earlier call is left over.
    this.call.setState(callId ? { status: 'incoming', callId } : idleCallState, true as never);
  }
}

let world: Surroundings;
beforeEach(() => {
  // A choice remembered by one test would suppress the question in the next.
  localStorage.clear();
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  world = new Surroundings();
});
afterEach(() => {
  world.stop();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

it('leaves the voice channel before it accepts a call, and asks until the choice is remembered', async () => {
  world.activity = 'conflict';
  world.ring('one');
  // Not awaited yet, as it settles only after the question is answered.
  const answered = world.sessions.acceptIncomingCall();
  expect(world.question).toBe('accept_call_from_voice_channel');
  // Returns without effect because the coordinator is busy with the open question, so "call" is
  // missing from the list below.
  await world.sessions.startDirectCall(target);
  // `true` also remembers the choice, which is why the second acceptance goes through without a
  // question.
  await world.sessions.coordinator.confirm(true);
  await answered;
  expect(world.done).toEqual(['leave', 'accept']);

  // Leaving has set the activity to "none". The fake call still rings after `accept`, so it can be
  // accepted once more.
  world.activity = 'conflict';
  await world.sessions.acceptIncomingCall();
  expect(world.done).toEqual(['leave', 'accept', 'leave', 'accept']);
  // Otherwise its restart would cut the call off.
  expect(world.postponedUpdates).toBe(2);
});

it('closes a question that has become pointless', async () => {
  world.activity = 'conflict';
  world.ring('one');
  const answered = world.sessions.acceptIncomingCall();
  // The call that the question was about is gone, so the question closes and neither session is
  // touched.
  world.ring(null);
  await answered;
  expect([world.question, world.done]).toEqual([null, []]);

  const started = world.sessions.startDirectCall(target);
  expect(world.question).toBe('start_call_from_voice_channel');
  world.activity = 'none';
  // With the channel gone there is nothing left to ask, so the call starts without a confirmation
  // and no choice is stored.
  world.voiceChanged();
  await started;
  expect(world.done).toEqual(['call']);
  expect(localStorage).toHaveLength(0);
});

it('ends the call before it joins a voice channel, once for two clicks', async () => {
  world.otherVoiceSessionIds = ['tablet'];
  world.call.setState({ status: 'connected', callId: 'one' });
  // The first click marks the way into the channel before it waits for the snapshot, so the second
  // returns at once.
  const joined = [world.sessions.joinVoiceChannel('room'), world.sessions.joinVoiceChannel('room')];
  // The other device is asked about first, because the snapshot is read before the call is
  // considered.
  await vi.waitFor(() => expect(world.question).toBe('transfer_voice_device'));
  void world.sessions.coordinator.confirm(false);
  await vi.waitFor(() => expect(world.question).toBe('join_voice_channel_from_call'));
  void world.sessions.coordinator.confirm(false);
  await Promise.all(joined);
  expect(world.done).toEqual(['hang up', 'join room tablet']);
});

it('asks whether to leave a voice channel for a call also while the channel is connecting', async () => {
  world.isSlow = true;
  const joined = world.sessions.joinVoiceChannel('room');
  await vi.waitFor(() => expect(world.done).toEqual(['join room']));
  world.ring('one');
  const answered = world.sessions.acceptIncomingCall();
  // The question can come up because connecting is not a part of the switch: the coordinator is
  // free again while `connect` waits.
  expect(world.question).toBe('accept_call_from_voice_channel');
  void world.sessions.coordinator.confirm(false);
  // Leaving also ends the slow `connect`, so both promises settle.
  await Promise.all([answered, joined]);
  expect(world.done).toEqual(['join room', 'leave', 'accept']);
});

it('shows why a session cannot begin', async () => {
  world.isMeetingOpen = true;
  await world.sessions.startDirectCall(target);
  expect(world.shown).toEqual(['Сначала закройте встречу, чтобы начать другой звонок']);
  world.isMeetingOpen = false;

  // The channel never disconnects.
  vi.useFakeTimers();
  // Neither free nor in conflict: there is no question, only a wait for the channel to disconnect.
  world.activity = 'cleanup';
  const started = world.sessions.startDirectCall(target);
  // Passes the limit of 5 seconds, after which an error is shown and the call isn't started.
  await vi.advanceTimersByTimeAsync(6_000);
  await started;
  expect([world.shown.length, world.done]).toEqual([2, []]);
});

it('stops a switch when the account is closed', async () => {
  vi.useFakeTimers();
  world.activity = 'cleanup';
  const started = world.sessions.startDirectCall(target);
  // Cancels the switch while it waits for the channel to disconnect.
  world.stop();
  await started;
  // Even a channel that becomes free afterwards must not let the cancelled call begin.
  world.activity = 'none';
  await vi.advanceTimersByTimeAsync(100);
  expect(world.done).toEqual([]);
  expect(world.sessions.coordinator.busy).toBe(false);
});

it('ends what goes on here when the user goes on in another tab, but not a call that only rings', () => {
  world.ring('one');
  expect(world.loseTab).toBeNull();
  world.activity = 'conflict';
  world.voiceChanged();
  // The call still rings, so losing the tab ends just the channel.
  world.loseTab?.();
  expect(world.done).toEqual(['lose the channel']);

  world.activity = 'none';
  // Merged into the state, so it is the same call "one", now past ringing.
  world.call.setState({ status: 'connecting' });
  world.loseTab?.();
  expect(world.done).toEqual(['lose the channel', 'hang up']);
  world.ring(null);
  expect(world.loseTab).toBeNull();

  // Takes the tab by itself, with no event from the call or the channel.
  world.sessions.setMeeting(() => world.done.push('leave the meeting'));
  world.loseTab?.();
  expect(world.done.at(-1)).toBe('leave the meeting');
  world.sessions.setMeeting(null);
  expect(world.loseTab).toBeNull();
});

it('sends the release of a key to the session that got the press', () => {
  // There is no session yet, so this press reaches nobody.
  world.keys['press']?.();
  world.call.setState({ status: 'connected', callId: 'one' });
  world.keys['press']?.();
  world.activity = 'conflict';
  // The call still holds the key, so the list has no "talk in channel true". The first release
  // goes to the call that got the press, the second to the channel, which is the active session by
  // then.
  world.keys['press']?.();
  world.keys['toggle']?.();
  world.keys['release']?.();
  world.keys['release']?.();
  expect(world.done).toEqual([
    'talk in call true',
    'mute channel',
    'talk in call false',
    'talk in channel false',
  ]);
});

it('tells whoever closes the window into the tray during a conversation that they stay in it', () => {
  const { keys, sessions, shown } = world;
  // Nobody can hear the user yet, so no notice is due.
  keys['hide']!();
  expect(shown).toEqual([]);
  world.activity = 'conflict';
  keys['hide']!();
  world.activity = 'none';
  // A meeting alone is enough for the notice, with no call or channel going on.
  sessions.setMeeting(() => {});
  keys['hide']!();
  const notice = expect.stringContaining('вы остаётесь в разговоре');
  expect(shown).toEqual([notice, notice]);
});

it('leaves the call in another tab alone', async () => {
  world.isInCallElsewhere = true;
  // The other tab is asked because nothing goes on in this one; the call is then refused with a
  // text and not started.
  await world.sessions.startDirectCall(target);
  expect(world.done).toEqual([]);
  expect(world.shown).toEqual([expect.stringContaining('в другой вкладке')]);
});
