/*
 * Plays 300 seeded games between two people with two windows each, then compares what every window
 * shows with what the service holds. PlayedService is the single truth; each PlayedWindow runs a
 * real Relationships whose calls reach it through ask, with delays and, on a bad line, losses.
 * play seeds the dice, lets twelve random steps happen on the fake clock, mends all the lines and
 * waits for things to settle. The windows draw from one module-wide roll, so games have to run one
 * after another.
 */
import type { ContactStatus, ConversationRequest } from '@nadri/api-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { playDice } from '../testing/play-dice';
import { isConversationBlocked, latestConversationRequest } from './conversation-requests';
import { Relationships } from './relationships';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const pause = (ms: number) => vi.advanceTimersByTimeAsync(ms);
/**
 * Waits on the fake clock, so it ends only while somebody advances that clock with pause.
 */
const sleep = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

let roll = playDice(1);

type Name = 'anna' | 'boris';
type Sent = Pick<ConversationRequest, 'id' | 'status' | 'createdAt' | 'resolvedAt'> & { sender: Name };
const otherOf = (name: Name): Name => (name === 'anna' ? 'boris' : 'anna');
const REFUSED = 'This user accepts messages from contacts only';

/** What two people allow each other. At first only Anna keeps to her contacts. */
class PlayedService {
  readonly isOpen = { anna: false, boris: true };
  readonly contacts: Record<Name, ContactStatus> = { anna: null, boris: null };
  readonly sent: Sent[] = [];
  private firstWriter: Name | undefined;

  /**
   * A pending request blocks both sides. Otherwise the other's settings decide, or their having
   * written first. At the start Boris may not write, because Anna is closed and has no contacts,
   * but he may send a request. Once Anna has written, firstWriter lets him answer.
   */
  may(name: Name) {
    const other = otherOf(name);
    const isPending = this.sent.some(({ status }) => status === 'pending');
    const isAllowed = this.isOpen[other] || this.contacts[other] === 'active' || this.firstWriter === other;
    const canMessage = isAllowed && !isPending;
    return { canMessage, canSendRequest: !canMessage && !isPending };
  }

  /**
   * The same request looks different to each side: only the recipient can accept or reject it, and
   * only while it is pending.
   */
  private present(name: Name, { sender, ...request }: Sent) {
    const isAsked = sender !== name && request.status === 'pending';
    const people = { senderUserId: sender, recipientUserId: otherOf(sender) };
    const direction = sender === name ? 'outgoing' : 'incoming';
    return { ...request, ...people, direction, canAccept: isAsked, canReject: isAsked, ...this.may(name) };
  }

  /**
   * Giving the same answer twice succeeds, as a window may repeat one whose response was lost or
   * which its twin has given. The opposite answer throws, and the first one stands.
   */
  private resolve(name: Name, id: string, status: 'accepted' | 'rejected') {
    const request = this.sent.find((one) => one.id === id)!;
    if (request.status === 'pending') {
      Object.assign(request, { status, resolvedAt: new Date().toISOString() });
      // Accepting makes each a contact of the other, which allows both to write even if they are
      // closed to strangers.
      if (status === 'accepted') Object.assign(this.contacts, { anna: 'active', boris: 'active' });
    }
    if (request.status !== status) throw new Error('The request has been answered already');
    return this.present(name, request);
  }

  readonly answers: Record<string, (name: Name, id: string) => unknown> = {
    listConversationRequests: (name) => ({ requests: this.sent.map((one) => this.present(name, one)) }),
    getConversationRelationshipState: (name) => ({
      counterpartUserId: otherOf(name),
      requests: this.sent.map((one) => this.present(name, one)),
      ...this.may(name),
    }),
    createConversationRequest: (name) => {
      const pending = this.sent.find(({ status }) => status === 'pending');
      // Returns the pending request whoever sent it, so two people asking at the same time end up
      // with one request, and at most one is ever pending.
      if (pending) return this.present(name, pending);
      if (this.may(name).canMessage) throw new Error('You can already write to this user');
      const createdAt = new Date().toISOString();
      const request: Sent = { id: createdAt, sender: name, status: 'pending', createdAt, resolvedAt: null };
      this.sent.push(request);
      return this.present(name, request);
    },
    acceptConversationRequest: (name, id) => this.resolve(name, id, 'accepted'),
    rejectConversationRequest: (name, id) => this.resolve(name, id, 'rejected'),
    checkContact: (name) => ({ status: this.contacts[name] }),
    addContact: (name) => ({ status: Object.assign(this.contacts, { [name]: 'active' })[name] }),
    declineContact: (name) => ({ status: Object.assign(this.contacts, { [name]: 'declined' })[name] }),
    write: (name) => {
      if (!this.may(name).canMessage) throw new Error(REFUSED);
      this.firstWriter ??= name;
    },
  };
}

/** One of a person's windows, with the chat of the two. */
class PlayedWindow {
  isLineBad = false;
  private hide: (() => void) | undefined;
  private readonly relationships: Relationships;
  readonly stop: () => void;

  constructor(
    readonly name: Name,
    private readonly service: PlayedService,
  ) {
    // Turns any method name into a call of ask, so one object serves as both APIs. Only the first
    // argument is passed on.
    const api = new Proxy({} as never, { get: (_, method: string) => (id: string) => this.ask(method, id) });
    const others = { checkPartner() {}, refreshChats: async () => {} };
    this.relationships = new Relationships({ chatsApi: api, usersApi: api, ...others });
    this.stop = this.relationships.start();
    this.look(true);
  }

  /** Over a bad line half of the requests are lost, and half of the responses. */
  private async ask(method: string, id = ''): Promise<unknown> {
    const travel = async () => {
      await sleep([5, 40, 400, 4_000][roll(4)]!);
      if (this.isLineBad && roll(2) === 0) throw new TypeError('Failed to fetch');
    };
    // A loss here means that the service never heard of the request. A loss on the way back means
    // that it has acted although the caller sees a failure.
    await travel();
    // The copy fixes the answer as it was on arrival at the service. With up to 4 s for the way
    // back, it may be out of date when the window gets it.
    const answer = structuredClone(this.service.answers[method]!(this.name, id));
    await travel();
    return answer;
  }

  /**
   * Without an argument it toggles. Looking while already here keeps the existing hide function,
   * so the chat is not shown twice.
   */
  look(isHere = !this.hide): void {
    if (isHere) this.hide ??= this.relationships.show(otherOf(this.name));
    else this.hide = this.hide?.() as undefined;
  }

  get screen() {
    const known = this.relationships.cache.get(otherOf(this.name));
    const request = latestConversationRequest(known);
    // Until the relationship is known the chat counts as open, so writing is offered and the
    // service may refuse it.
    const isClosed = !!known && isConversationBlocked(known);
    return { known, request, isClosed };
  }

  async write(): Promise<void> {
    await this.ask('write').catch(({ message }: Error) => {
      // Only a refusal says something about the relationship; a message lost on the line changes
      // nothing on the screen.
      if (message === REFUSED) this.relationships.refreshShown();
    });
  }

  /** Presses one of the buttons on the screen, or in the other's profile. */
  press(): string {
    const { relationships } = this;
    const { known, request, isClosed } = this.screen;
    const other = otherOf(this.name);
    // What can be pressed follows from this window's own, possibly outdated, screen. A button may
    // therefore ask for something that the service no longer allows.
    const buttons: [name: string, isThere: boolean | undefined, press: () => Promise<unknown>][] = [
      ['write', !isClosed, () => this.write()],
      ['request', isClosed && known?.canSendRequest, () => relationships.sendRequest(other)],
      ['accept', request?.canAccept, () => relationships.acceptRequest(request!.id)],
      ['reject', request?.canReject, () => relationships.rejectRequest(request!.id)],
      ['add', known?.contactStatus !== 'active', () => relationships.addContact(other)],
      ['do not add', known?.contactStatus === null, () => relationships.declineContact(other)],
    ];
    const there = buttons.filter(([, isThere]) => isThere);
    const [name, , press] = there[roll(there.length)] ?? ['nothing', true, async () => {}];
    // Failures are part of the game. Only the state at the end is checked.
    press().catch(() => {});
    return name;
  }
}

/** Both do what they might, as the dice fall. */
async function play(seed: number) {
  roll = playDice(seed);
  const service = new PlayedService();
  const names = ['anna', 'boris', 'anna', 'boris'] as const;
  const windows = names.map((name) => new PlayedWindow(name, service));
  // A round trip takes at most 8 s, 4 s each way, so what the windows ask for at the start can be
  // answered before the first step.
  await pause(10_000);
  const done: string[] = [];
  for (let count = 0; count < 12; count += 1) {
    const [place, step, ms] = [roll(4), roll(6), [0, 60, 700, 5_000, 12_000][roll(5)]!];
    const window = windows[place]!;
    if (step === 0) window.isLineBad = !window.isLineBad;
    if (step === 1) window.look();
    if (step === 2) service.isOpen[window.name] = !service.isOpen[window.name];
    // Steps 3 to 5 have no name in the list, so half of the throws press a button.
    const what = ['change line', 'look away or back', 'open or close'][step] ?? window.press();
    done.push(`${window.name} ${place}: ${what}, ${ms}`);
    await pause(ms);
  }
  // What has to agree in the end is a window that is looked at over a good line, so both are
  // restored before the wait.
  for (const window of windows) {
    window.isLineBad = false;
    window.look(true);
  }
  await pause(40_000);
  return { done, service, windows };
}

test('whatever happens, every window shows in the end who may write to whom, and who has asked', async () => {
  for (let seed = 1; seed <= 300; seed += 1) {
    const { done, service, windows } = await play(seed);
    const requests = windows.map(({ screen }) => screen.request?.status);
    // That a chat has been closed meanwhile shows with the first message.
    for (const window of windows) if (!window.screen.isClosed) void window.write();
    await pause(40_000);
    const shown = windows.map(({ screen }) => !screen.isClosed);
    for (const { stop } of windows) stop();
    // The seed and the steps stand on both sides and always match; they are there so that a
    // mismatch is reported together with the game that led to it.
    expect({ seed, done, requests, shown }).toEqual({
      ...{ seed, done },
      requests: windows.map(() => service.sent.at(-1)?.status),
      shown: windows.map(({ name }) => service.may(name).canMessage),
    });
  }
});
