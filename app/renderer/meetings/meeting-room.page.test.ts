/*
 * Tests how a MeetingRoom behaves when actions, answers and failures overlap. A World holds a real
 * room with a fake client and platform; the room gets FakeVisit instead of a real visit, and a
 * mocked microphone. Tests hold back an answer by putting an unresolved promise in its place, act
 * on the room meanwhile, then let the answer through and read the state, the leave tokens and the
 * visits. Timers are fake, so the room's regular status checks run only when a test advances the
 * clock.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { MicrophonePostponedError } from '../audio/microphone';
import { finishBeforeClosing } from '../core/closing';
import type { PlatformAdapter } from '../platform/platform';
import { MeetingHttpError } from './meeting-request';
import { MeetingRoom, meetingUrl } from './meeting-room';
import { MeetingVisit, type MeetingVisitServices } from './meeting-visit';
import type { MeetingsClient } from './meetings-client';

const LINK = 'a'.repeat(32);
/**
 * Stands for an answer that doesn't come, such as that of a lost network or an open permission
 * prompt.
 */
const never = () => new Promise<never>(() => {});

class FakeVisit {
  /**
   * In order of creation, so that at(-1) is the latest visit. Emptied before each test.
   */
  static all: FakeVisit[] = [];
  static publishing: Promise<void> | undefined;
  isClosed = false;
  hand = never;
  microphone: unknown;
  readonly state = createStore(() => ({ cameraOn: true, microphone: 'muted' }));

  constructor(readonly services: MeetingVisitServices) {
    FakeVisit.all.push(this);
  }

  get leaveToken() {
    return this.services.access.leaveToken;
  }
  /**
   * The microphone comes first, then publishing. A pending `publishing` therefore holds a visit
   * that already has its microphone, and a rejected one makes the connection fail. Without a
   * microphone the state stays "muted".
   */
  async connect(openMicrophone: () => Promise<unknown>) {
    this.microphone = await openMicrophone();
    await FakeVisit.publishing;
    if (this.microphone) this.state.setState({ microphone: 'on' });
  }
  stopCamera = () => this.state.setState({ cameraOn: false });
  dropMicrophone = () => {};
  toggleHand = () => this.hand();
  close() {
    this.isClosed = true;
  }
}

/**
 * Holds only microphones that have really opened. It isn't emptied between tests: the test that
 * reads the first element and expects a length of two relies on no earlier test having opened one.
 */
const microphones: { close: () => void }[] = [];
let hasMicrophone = true;
let permission: Promise<void> | undefined;
// Vitest moves this call above the imports, so the factory may use the variables above only inside
// `open`, which runs later.
vi.mock('./meeting-microphone', () => ({
  MeetingMicrophone: class {
    close = vi.fn();
    open = async () => {
      if (!hasMicrophone) throw new Error('No device');
      // The value counts at the moment of opening; assigning another promise later doesn't release
      // an opening that already waits.
      await permission;
      microphones.push(this);
    };
  },
}));

class World {
  readonly left: string[] = [];
  readonly platform = { capabilities: { displaySourcePicker: false }, listDisplayMediaSources: never };
  joins = 0;
  joined: unknown[] = [];
  /**
   * These answers are fields that the client below looks up at each call, so a test can replace
   * them although the room exists already.
   */
  create = async () => ({ url: meetingUrl('c'.repeat(32)), expiresAt: '2026-01-01T16:00:00Z' });
  status = async () => ({ expiresAt: '2026-01-01T16:00:00Z' });
  join = async () => this.access();
  end = async () => {};
  /**
   * Has to stand after `platform`, because fields are initialized in order and the room receives
   * that object. Tests later change its properties in place.
   */
  readonly room = new MeetingRoom(
    {
      client: {
        getToken: () => null,
        canRecord: never,
        isHost: async () => false,
        create: () => this.create(),
        end: () => this.end(),
        status: () => this.status(),
        join: (...details: unknown[]) => {
          this.joined = details;
          return this.join();
        },
        // The network is gone: nothing may wait for it.
        leave: (_link: string, token: string) => {
          this.left.push(token);
          return never();
        },
      } as unknown as MeetingsClient,
      platform: this.platform as unknown as PlatformAdapter,
      displayName: 'Анна',
      link: LINK,
    },
    async () => ({ MeetingVisit: FakeVisit as unknown as typeof MeetingVisit }),
  );

  /**
   * Numbers the participations, so the tokens in `left` tell which of them was ended. Where a test
   * calls it inside a delayed answer, the join counts only once answered.
   */
  access() {
    this.joins += 1;
    return { leaveToken: `token ${this.joins}`, serverUrl: '', participantToken: '' };
  }

  get state() {
    return this.room.state.getState();
  }
}

let world: World;
let stop: () => void;
beforeEach(() => {
  // Comes before the room starts, so that its timers are fake from the beginning.
  vi.useFakeTimers();
  vi.stubGlobal('fetch', never);
  FakeVisit.all = [];
  FakeVisit.publishing = undefined;
  world = new World();
  stop = world.room.start();
  // The room starts with the microphone wanted. This switches it off, so a test that needs one
  // toggles once more.
  world.room.toggleJoinMicrophone();
});
afterEach(() => {
  // The room stops while the fake timers and the stubbed fetch are still in place. Clearing the
  // storage keeps one test's microphone choice from reaching the next.
  stop();
  localStorage.clear();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test('leaving and switching the camera off wait for no action and no answer, and one can join again at once', async () => {
  const { room } = world;
  await room.joinMeeting();
  // The raised hand is never answered, so the room stays busy for the rest of this visit.
  void room.toggleHand();
  expect(world.state.busy).toBe(true);
  room.toggleCamera();
  expect(FakeVisit.all[0]?.state.getState().cameraOn).toBe(false);
  room.leave();
  expect(world.state).toMatchObject({ visit: null, busy: false, statusText: 'Вы вышли из встречи' });
  expect(world.left).toEqual(['token 1']);

  await room.joinMeeting();
  const [first, second] = FakeVisit.all;
  expect(first?.isClosed).toBe(true);
  // The first visit is closed by now. Its late reports must not touch the second, which would
  // otherwise be thrown out or show a stranger's error.
  first?.services.lost(false);
  first?.services.showError('late');
  expect(world.state).toMatchObject({ visit: second, errorText: '', statusText: 'Вы во встрече' });
});

test('a participation that begins after the user has gone is ended', async () => {
  let answer = () => {};
  world.join = () => new Promise((resolve) => (answer = () => resolve(world.access())));
  const joining = world.room.joinMeeting();
  // Advancing by 0 ms lets the pending promise steps run without moving the clock, so the join
  // request is under way when the room stops.
  await vi.advanceTimersByTimeAsync(0);
  stop();
  answer();
  await joining;
  // The service has let the user in although nobody is there any more, so the room has to give
  // back this token and create no visit.
  expect(world.left).toEqual(['token 1']);
  expect(FakeVisit.all).toEqual([]);
});

test('a guest who still talks in another tab, perhaps in a meeting, is told where', async () => {
  const { room } = world;
  // The bracket notation reaches a private field, which TypeScript would refuse with a dot.
  Object.assign(room['services'], { isTalkingElsewhere: async () => true });
  await room.joinMeeting();
  expect(world.joins).toBe(0);
  expect(world.state.errorText).toMatch(/в другой вкладке.*встречи/);
});

// The choice is changed while the service is still answering. In the first round it goes from off
// to on, and a microphone opens late. In the second it goes from on to off, so the microphone that
// was opened before the request must be closed and not passed to the visit.
test('who switches the microphone off while joining is not heard, and who switches it on is', async () => {
  const { room } = world;
  const joinAfterChange = async () => {
    let answer = () => {};
    world.join = () => new Promise((resolve) => (answer = () => resolve(world.access())));
    const joining = room.joinMeeting();
    await vi.advanceTimersByTimeAsync(0);
    room.toggleJoinMicrophone();
    answer();
    await joining;
    return FakeVisit.all.at(-1)?.microphone;
  };
  expect(await joinAfterChange()).toBe(microphones[0]);
  room.leave();
  expect(await joinAfterChange()).toBe(null);
  expect(microphones).toHaveLength(2);
  expect(microphones[1]?.close).toHaveBeenCalled();
});

test('who switches off a microphone that the browser still asks about comes in without an answer', async () => {
  permission = never();
  // The variable belongs to the whole module and beforeEach doesn't reset it, so each test that
  // sets it has to clear it.
  onTestFinished(() => {
    permission = undefined;
  });
  const { room } = world;
  room.toggleJoinMicrophone();
  void room.joinMeeting();
  await vi.advanceTimersByTimeAsync(0);
  // The room opens the microphone before it asks the service, so no join has been counted yet.
  // Switching the microphone off must end that wait, although the prompt stays open.
  expect(world.joins).toBe(0);
  room.toggleJoinMicrophone();
  await vi.advanceTimersByTimeAsync(0);
  expect(world.state).toMatchObject({ visit: FakeVisit.all[0], busy: false });
});

test('what the user fills in while the browser asks about the microphone counts', async () => {
  let allow = () => {};
  permission = new Promise((resolve) => (allow = resolve));
  onTestFinished(() => {
    permission = undefined;
  });
  const { room } = world;
  room.toggleJoinMicrophone();
  const joining = room.joinMeeting();
  await vi.advanceTimersByTimeAsync(0);
  room.setDisplayName('Анна Белова');
  room.recordingNotice.setConsent('r1');
  allow();
  await joining;
  // Name and consent have to be read after the wait for the microphone, not when joining began.
  expect(world.joined).toEqual([LINK, 'Анна Белова', 'r1']);
});

test('a recording that is asked for while somebody comes in does not throw them out, nor does a lost connection', async () => {
  const { room } = world;
  // The notice and its error both arrive between the request and its answer, while there is no
  // visit yet.
  world.join = async () => {
    room.recordingNotice.state.setState({ notice: { id: 'r1', mode: 'audio' } });
    room.recordingNotice.state.setState({ error: 'Не удалось проверить режим записи.' });
    return world.access();
  };
  await room.joinMeeting();
  expect(world.state.visit).not.toBe(null);
});

test('who was muted is not heard when they come back to the meeting, in this window or another', async () => {
  const isHeard = async ({ room }: World) => {
    await room.joinMeeting();
    return FakeVisit.all.at(-1)!.microphone !== null;
  };
  world.room.toggleJoinMicrophone();
  expect(await isHeard(world)).toBe(true);
  FakeVisit.all[0]!.state.setState({ microphone: 'muted' });
  world.room.leave();
  expect(await isHeard(world)).toBe(false);

  const inNewWindow = async () => {
    // Unlike beforeEach, this doesn't toggle the microphone, so the result comes from what the
    // earlier window has left in the storage.
    const elsewhere = new World();
    const close = elsewhere.room.start();
    const answer = await isHeard(elsewhere);
    FakeVisit.all.at(-1)!.state.setState({ microphone: 'on' });
    close();
    return answer;
  };
  // The first window follows a muted visit and is silent. It then closes with the microphone on,
  // so the second is heard. The array awaits them in this order.
  expect([await inNewWindow(), await inNewWindow()]).toEqual([false, true]);
});

test('who was muted only for a moment is heard again, and in the next meeting, too', async () => {
  const { room } = world;
  room.toggleJoinMicrophone();
  await room.joinMeeting();
  const say = (microphone: string) => FakeVisit.all.at(-1)!.state.setState({ microphone });
  say('muted');
  say('on');
  // The last state before the connection is lost is "on", so the short muting leaves no trace.
  FakeVisit.all[0]!.services.lost(false);
  expect(world.state.joinWithMicrophoneOff).toBe(false);
  await room.joinMeeting();
  // This time the user leaves muted, but opens another meeting afterwards; the muting belongs to
  // the meeting in which it happened.
  say('muted');
  room.leave();
  room.startNewMeeting();
  room.openMeetingLink(meetingUrl('b'.repeat(32)));
  expect(world.state.joinWithMicrophoneOff).toBe(false);
});

test('who closes the computer while their microphone is being published is not in the meeting on waking', async () => {
  let publish = () => {};
  FakeVisit.publishing = new Promise((resolve) => (publish = resolve));
  const joining = world.room.joinMeeting();
  await vi.advanceTimersByTimeAsync(0);
  // The visit is lost while connect still waits for publishing. When that succeeds afterwards, the
  // room must not take the user for present: it leaves with the token, and hasLeft stays false
  // because they never got in.
  FakeVisit.all[0]!.services.lost(false);
  publish();
  await joining;
  expect(world.left).toEqual(['token 1']);
  expect(FakeVisit.all[0]!.isClosed).toBe(true);
  const errorText = 'Не удалось подключиться';
  expect(world.state).toMatchObject({ visit: null, busy: false, hasLeft: false, statusText: '', errorText });
});

test('who closes the computer while the service lets them in is not heard on waking', async () => {
  let answer = () => {};
  world.join = () =>
    new Promise((resolve) => {
      answer = () => resolve(world.access());
    });
  world.room.toggleJoinMicrophone();
  const joining = world.room.joinMeeting();
  await vi.advanceTimersByTimeAsync(1_000);
  // Moves the clock by eight hours without running any timer, as a sleeping computer does. The
  // next second of timers gives the room the chance to notice the gap before the answer arrives.
  vi.setSystemTime(Date.now() + 8 * 3_600_000);
  await vi.advanceTimersByTimeAsync(1_000);
  answer();
  await joining;
  expect(world.state).toMatchObject({ visit: null, busy: false, errorText: 'Не удалось подключиться' });
  expect(world.left).toEqual(['token 1']);
});

test('whom the organizer removes while they are joining reads that', async () => {
  FakeVisit.publishing = never();
  void world.room.joinMeeting();
  await vi.advanceTimersByTimeAsync(0);
  // True stands for access that was taken away, false for a lost connection; the two show
  // different texts. The message has to appear although the joining itself never finishes.
  FakeVisit.all[0]?.services.lost(true);
  expect(world.state.errorText).toBe('Доступ к встрече завершён');
});

test('the application waits until the service knows that the user has left', async () => {
  await world.room.joinMeeting();
  const quit = vi.fn();
  void finishBeforeClosing().then(quit);
  await vi.advanceTimersByTimeAsync(0);
  expect(world.left).toEqual(['token 1']);
  // The leave request is never answered here, so closing has to be still waiting for it.
  expect(quit).not.toHaveBeenCalled();
});

test('an ended meeting is left without telling the service', async () => {
  await world.room.joinMeeting();
  world.status = () => Promise.reject(new MeetingHttpError('Встреча завершена.', 410));
  await vi.advanceTimersByTimeAsync(5000);
  expect(world.state).toMatchObject({ ended: true, visit: null, statusText: 'Встреча завершена' });
  expect(FakeVisit.all[0]?.isClosed).toBe(true);
  // The meeting no longer exists for the service, so there is no participation to give back.
  expect(world.left).toEqual([]);
});

test('a link that leads nowhere keeps no microphone open that is being tested', async () => {
  await world.room.startMicrophoneTest();
  world.status = () => Promise.reject(new MeetingHttpError('Встреча не найдена.', 404));
  await vi.advanceTimersByTimeAsync(5000);
  expect(world.state.unavailable).toBe(true);
  expect(microphones.at(-1)!.close).toHaveBeenCalled();
});

test('whoever opens a meeting while theirs is being created stays in it', async () => {
  const { room } = world;
  let answer = () => {};
  // Taken out before the replacement below, which calls it for the real answer.
  const { create } = world;
  world.create = () => new Promise((resolve) => (answer = () => resolve(create())));
  room.startNewMeeting();
  const creating = room.createMeeting();
  room.openMeetingLink(meetingUrl(LINK));
  answer();
  await creating;
  // The created meeting would have brought the link made of "c", but the link opened in the
  // meantime wins.
  expect(world.state.link).toBe(LINK);
});

test('who creates a meeting on a bad line reads of no failure once the line is good again', async () => {
  const { room, status } = world;
  room.startNewMeeting();
  // A TypeError is what fetch throws when the network fails. Creating succeeds here, and only the
  // status check after it fails; the next good check has to clear the message.
  world.status = () => Promise.reject(new TypeError('Failed to fetch'));
  await room.createMeeting();
  await vi.advanceTimersByTimeAsync(0);
  expect(world.state.errorText).toBe('Не удалось подключиться');
  world.status = status;
  await vi.advanceTimersByTimeAsync(5000);
  expect(world.state).toMatchObject({ errorText: '', statusText: 'Встреча открыта' });
});

test('a meeting that has ended shows no failure because the answer to that was lost', async () => {
  let lose = () => {};
  world.end = () => new Promise((_, reject) => (lose = () => reject(new TypeError('Failed to fetch'))));
  const ending = world.room.endMeetingForAll();
  world.status = () => Promise.reject(new MeetingHttpError('Встреча завершена.', 410));
  // A status check learns of the end first. The lost answer to the request that caused it comes
  // afterwards and must not be shown as a failure.
  await vi.advanceTimersByTimeAsync(5000);
  lose();
  await ending;
  expect(world.state).toMatchObject({ ended: true, errorText: '' });
});

test('shows at once that a meeting has ended when somebody joins too late', async () => {
  // 410 means that the meeting is over, so it is shown as ended and not as an error, without
  // waiting for the next check. Other refusals, such as the 409 below, show their message.
  world.join = () => Promise.reject(new MeetingHttpError('Встреча завершена.', 410));
  await world.room.joinMeeting();
  expect(world.state).toMatchObject({ ended: true, busy: false, errorText: '' });
});

test('who could not join sees why, and was never inside', async () => {
  world.join = () => Promise.reject(new MeetingHttpError('Встреча переполнена.', 409));
  await world.room.joinMeeting();
  expect(world.state).toMatchObject({ errorText: 'Встреча переполнена.', hasLeft: false, busy: false });
});

test('who could not join can still read why when the news of the meeting comes late', async () => {
  let answer = () => {};
  const { status } = world;
  world.status = () => new Promise((resolve) => (answer = () => resolve(status())));
  world.join = () => Promise.reject(new MeetingHttpError('Встреча переполнена.', 409));
  world.room.openMeetingLink(meetingUrl('b'.repeat(32)));
  await world.room.joinMeeting();
  answer();
  await vi.advanceTimersByTimeAsync(0);
  // The late news may update the status text, but must not wipe the reason why joining failed.
  expect(world.state).toMatchObject({ errorText: 'Встреча переполнена.', statusText: 'Встреча открыта' });
});

test('a visit that has ended leaves the microphone to the next one', async () => {
  // This is the real class: only the room is given the fake. After close, `send` must leave the
  // microphone alone, since the next visit may be using it.
  const visit = new MeetingVisit({ access: world.access() } as MeetingVisitServices);
  visit.close();
  const microphone = { close: vi.fn(), stream: null };
  await visit.send(microphone as never);
  expect(microphone.close).not.toHaveBeenCalled();
});

test('a microphone that never opened for an earlier attempt does not end the one that others hear', async () => {
  const { room } = world;
  room.toggleJoinMicrophone();
  permission = never();
  void room.joinMeeting();
  // Lets the second attempt open at once, while the first goes on waiting for its own promise. The
  // first never gets as far as a visit, so element 0 below belongs to the second.
  permission = undefined;
  room.leave();
  await room.joinMeeting();
  FakeVisit.all[0]!.state.setState({ microphone: 'muted' });
  await vi.advanceTimersByTimeAsync(0);
  expect(microphones.at(-1)!.close).not.toHaveBeenCalled();
});

test('who has agreed to a recording need not do it again when the connection fails', async () => {
  const { recordingNotice } = world.room;
  recordingNotice.setConsent('r1');
  FakeVisit.publishing = Promise.reject(new Error('Connection failed'));
  await world.room.joinMeeting();
  expect(world.left).toEqual(['token 1']);
  // The connection failed and the token was given back, but the consent remains for the next
  // attempt.
  expect(recordingNotice.state.getState().consentGeneration).toBe('r1');
});

test('says that the screen can not be shown, not that the connection has failed, when the system lists none', async () => {
  world.platform.capabilities.displaySourcePicker = true;
  world.platform.listDisplayMediaSources = () => Promise.reject(new Error('No display'));
  await world.room.joinMeeting();
  world.room.toggleScreenShare();
  await vi.advanceTimersByTimeAsync(0);
  // This is the beginning of failScreenShare's text; a general connection message would not match.
  expect(world.state.errorText).toMatch(/^Не удалось показать экран\./);
});

test.each([
  ['comes in', false],
  ['is heard if there is one by now', true],
])('who has no microphone reads how to come in, and %s with the next click', async (_, isPluggedIn) => {
  hasMicrophone = false;
  onTestFinished(() => {
    hasMicrophone = true;
  });
  const { room } = world;
  room.toggleJoinMicrophone();
  await room.joinMeeting();
  expect(world.state.errorText).toContain('«Войти во встречу» ещё раз');
  // The first click fails and explains how to go on. The second tries the microphone again: if one
  // is there by now it is used, otherwise the user comes in without.
  hasMicrophone = isPluggedIn;
  await room.joinMeeting();
  expect(world.state).toMatchObject({ visit: FakeVisit.all[0], errorText: '' });
  expect(FakeVisit.all[0]!.microphone !== null).toBe(isPluggedIn);
});

test('who wants to be asked about the microphone later reads of no broken one, outside or inside', async () => {
  const postponed = new MicrophonePostponedError();
  permission = Promise.reject(postponed);
  onTestFinished(() => {
    permission = undefined;
  });
  const { room } = world;
  room.toggleJoinMicrophone();
  await room.joinMeeting();
  expect(world.state).toMatchObject({ visit: null, errorText: postponed.message });
  // The second click comes in without a microphone, as it does when there is none. Switching it on
  // inside asks again, and the postponement shows its own message there, too.
  await room.joinMeeting();
  expect(world.state).toMatchObject({ visit: FakeVisit.all[0], errorText: '' });
  room.toggleMicrophone();
  await vi.advanceTimersByTimeAsync(0);
  expect(world.state.errorText).toBe(postponed.message);
});
