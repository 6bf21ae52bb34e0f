/*
 * Plays random meetings of a host, a member and a guest against an imitated service and checks
 * that nobody's agreement is recorded against their choice. MeetingRoom, MeetingsClient and
 * MeetingRecordings run as they are, while `fetch`, the clock and the visit are replaced. Steps
 * and delays are drawn from `roll`, which is seeded for each round, so the seed in a failure
 * message leads back to the same sequence. Agreements are checked after each step, and what the
 * windows show is compared with the service after a quiet minute.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { playDice } from '../testing/play-dice';
import { MeetingRoom } from './meeting-room';
import type { MeetingVisit, MeetingVisitServices } from './meeting-visit';
import { MeetingsClient } from './meetings-client';
import { isAskedForConsent, MeetingRecordings } from './recording/meeting-recordings';
import { hasConsented } from './recording/recording-notice';

const LINK = 'a'.repeat(32);
const TIMES = { createdAt: '2026-05-14T12:00:00Z', expiresAt: '2026-05-21T12:00:00Z' };
const RECORDING = { mode: 'audio', state: 'consenting', captureMayContinue: false, ...TIMES };
const pause = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const sleep = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

let roll: ReturnType<typeof playDice>;
/**
 * Picks by index, so `roll(n)` has to give 0 to n - 1 and the list must not be empty.
 */
const any = <Item>(items: readonly Item[]) => items[roll(items.length)]!;
const refusal = (status: number) => Response.json({ message: 'Отказано.' }, { status });

/** A meeting, as the service knows it. */
class PlayedMeeting {
  /** By their leave tokens. */
  readonly participants = new Map<string, { name: string; agreed: string[] }>();
  /**
   * Leave tokens of those inside the room. `participants` is filled at joining, this set only when
   * `connect` gets that far, so somebody can be registered without being present.
   */
  readonly visits = new Set<string>();
  readonly recordings: (typeof RECORDING & { id: string })[] = [];

  get present() {
    // A token that the service has already deleted yields an empty list and drops out, even if its
    // visit hasn't closed yet.
    return [...this.visits].flatMap((token) => this.participants.get(token) ?? []);
  }
  /** It begins as soon as everybody inside has agreed. */
  get recording() {
    // Reading this getter moves the recording on, so its state is brought up to date whenever a
    // request arrives or the test looks.
    const recording = this.recordings.at(-1);
    if (!recording || recording.state === 'failed') return null;
    // `every` is true for an empty list: with nobody present the state becomes `active` here, and
    // the next line turns it into `failed`.
    if (this.present.every(({ agreed }) => agreed.includes(recording.id))) recording.state = 'active';
    if (this.present.length === 0) recording.state = 'failed';
    return this.present.length === 0 ? null : recording;
  }

  answer(path: string, action: string, token: string, body: Record<string, unknown>): unknown {
    const { recording, participants, recordings } = this;
    const own = participants.get(token);
    if (action === 'GET capabilities') return { enabled: true };
    if (action === 'GET recordings') return [];
    if (action === 'GET host') return { isHost: token === 'host' };
    if (action === 'POST leave') return participants.delete(token);
    if (action === `GET ${LINK}`) return TIMES;
    if (action === 'GET recording-notice') return recording;
    if (action === 'POST join') {
      // Joining during a recording requires consent to that very one. It is then noted as agreed
      // at once, so a newcomer doesn't hold up the start.
      if (recording && recording.id !== body['recordingConsent']) return refusal(409);
      const leaveToken = `${crypto.randomUUID()}.secret`;
      participants.set(leaveToken, { name: String(body['name']), agreed: recording ? [recording.id] : [] });
      return { leaveToken, serverUrl: 'wss://media', participantToken: 'media' };
    }
    if (action === 'POST recording') {
      if (recording) return refusal(409);
      recordings.push({ ...RECORDING, id: `recording ${recordings.length}` });
      return recordings.at(-1);
    }
    // The requests below need the token of a registered participant; those above are answered
    // without this check.
    if (!own) return refusal(401);
    const accepted = own.agreed.includes(recording?.id ?? '');
    if (action === 'GET recording') return { recording, accepted };
    // An answer counts only while consent is being collected and only for the recording named in
    // the path; a late one gets 409.
    if (recording?.state !== 'consenting' || !path.includes(recording.id)) return refusal(409);
    // A single refusal fails the recording for everybody.
    if (body['accepted']) own.agreed.push(recording.id);
    else recording.state = 'failed';
    return {};
  }
}

/** In the room or not: nobody speaks here. */
class PlayedVisit {
  readonly state = createStore(() => ({ microphone: 'muted' }));
  private isClosed = false;
  readonly leaveToken: string;
  constructor({ access }: MeetingVisitServices) {
    this.leaveToken = access.leaveToken;
  }
  async connect() {
    // The waits before and after entering let `close` come at either point. If it comes during the
    // first, the visit never enters the room.
    await sleep(any([50, 2_000]));
    if (!this.isClosed) meeting.visits.add(this.leaveToken);
    await sleep(any([50, 2_000]));
  }
  close() {
    this.isClosed = true;
    meeting.visits.delete(this.leaveToken);
  }
}

/** Somebody at their window, with the panel that stands under every screen. */
function openWindow(name: string) {
  const client = new MeetingsClient(() => (name === 'host' ? name : null));
  const services = { client, platform: {} as never, displayName: name, link: LINK };
  const room = new MeetingRoom(services, async () => {
    // The class of the visit may take 3 seconds to arrive, so other steps can come before it is
    // there.
    await sleep(any([0, 3_000]));
    return { MeetingVisit: PlayedVisit as unknown as typeof MeetingVisit };
  });
  const openPanel = (leaveToken: string | null) => {
    const recordings = new MeetingRecordings({ link: LINK, client, leaveToken });
    return { recordings, close: recordings.start() };
  };
  /** Whether they want to be recorded, by recording. */
  const choices = new Map<string, boolean>();
  const person = { name, room, choices, panel: openPanel(null), close: room.start() };
  room.state.subscribe(({ visit }, { visit: earlier }) => {
    // A panel is bound to one leave token, so it is replaced when the visit changes and left alone
    // on other changes of the state.
    if (visit === earlier) return;
    person.panel.close();
    person.panel = openPanel(visit?.leaveToken ?? null);
  });
  return person;
}
type Person = ReturnType<typeof openWindow>;

/** What the windows offer; false where they don't. */
const steps: Record<string, (person: Person) => unknown> = {
  join({ room }) {
    const { visit, busy } = room.state.getState();
    const mayJoin = !visit && !busy && hasConsented(room.recordingNotice.state.getState());
    // `void` turns the call's result into undefined, so a step that was taken isn't mistaken for
    // `false`.
    return mayJoin && void room.joinMeeting();
  },
  tick({ room, choices }) {
    const { notice, consentGeneration } = room.recordingNotice.state.getState();
    if (!notice) return false;
    // Toggles: if the consent already stands for this notice, the two ids are equal and the tick
    // takes it back.
    const isAgreed = consentGeneration !== notice.id;
    choices.set(notice.id, isAgreed);
    return room.recordingNotice.setConsent(isAgreed ? notice.id : null);
  },
  answer({ panel: { recordings }, choices }) {
    const state = recordings.state.getState();
    if (!isAskedForConsent(state)) return false;
    // Agrees on 1, 2 and 3 and refuses on 0, which makes three out of four.
    const isAgreed = roll(4) > 0;
    choices.set(state.current!.id, isAgreed);
    return void recordings.answer(isAgreed);
  },
  leave: ({ room }) => room.state.getState().visit !== null && room.leave(),
  record({ panel: { recordings }, room }) {
    const { visit, isHost } = room.state.getState();
    return visit !== null && isHost && void recordings.request();
  },
};

let meeting: PlayedMeeting;
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  localStorage.setItem('nadri.muted-meeting', LINK);
  vi.stubGlobal('fetch', async (url: string, { method, headers, body }: RequestInit) => {
    const travel = async () => {
      await sleep(any([20, 200, 1_000]));
      // One in twenty journeys fails, and each request makes two.
      if (roll(20) === 0) throw new TypeError('Failed to fetch');
    };
    await travel();
    const token = new Headers(headers).get('Authorization')?.slice('Bearer '.length) ?? '';
    const details = JSON.parse(String(body ?? '{}'));
    // The method and the last part of the path name the action, such as `POST join`.
    const answer = meeting.answer(url, `${method} ${url.split('/').at(-1)}`, token, details);
    // A failure on the way back comes after the service has acted: the window sees an error
    // although the change has been made.
    await travel();
    return answer instanceof Response ? answer : Response.json(answer);
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  localStorage.clear();
});

test('nobody is recorded against their choice, and all windows tell in the end what is true', async () => {
  for (let seed = 1; seed <= 60; seed += 1) {
    roll = playDice(seed);
    meeting = new PlayedMeeting();
    const people = ['host', 'member', 'guest'].map(openWindow);
    const done: string[] = [];
    for (let tries = 0; tries < 200 && done.length < 30; tries += 1) {
      // `tick` stands three times among seven entries, so consent is given and withdrawn more
      // often than other steps are tried.
      const [step, person] = [any([...Object.keys(steps), 'tick', 'tick']), any(people)];
      // A step not on offer costs 10 ms and a real one at least 60, which is how the next line
      // knows what to list as done.
      const ms = steps[step]!(person) === false ? 10 : any([60, 700, 3_000]);
      if (ms > 10) done.push(`${step} ${person.name} ${ms}`);
      await pause(ms);
      for (const { name, agreed } of meeting.present) {
        const { choices } = people.find((one) => one.name === name)!;
        const against = agreed.filter((id) => !choices.get(id));
        // Seed, steps and name stand on both sides, so they can't cause a failure but appear in
        // its message.
        expect({ seed, done, name, against }).toEqual({ seed, done, name, against: [] });
      }
    }
    // Gives requests under way time to finish and the windows time to catch up with the service.
    await pause(60_000);
    const { recording, present } = meeting;
    for (const { name, room, panel } of people) {
      const { visit, busy } = room.state.getState();
      const shown = [visit !== null, busy, panel.recordings.state.getState().current];
      const isInside = present.some((one) => one.name === name);
      // Somebody outside must show no visit and no recording; somebody inside, exactly the
      // recording that the service has.
      const real = [isInside, false, isInside ? recording : null];
      expect({ seed, done, name, shown }).toEqual({ seed, done, name, shown: real });
    }
    for (const { close } of people) close();
    for (const { panel } of people) panel.close();
    // Timers left over from this round would otherwise fire during the next seed.
    vi.clearAllTimers();
  }
});
