/*
 * Plays random sequences of user actions, network cuts, window closings and revocations on three
 * simulated installations of one account, each driving a DeviceTrust against an in-memory service.
 * PlayedComputer supplies the transport that DeviceTrust calls, and its answers read and change
 * the shared PlayedService, so a decision made on one computer reaches another at its next
 * request. After sixty steps per seed the windows are open and online again, get a minute of fake
 * time, and each screen must agree with what the service and the installation hold.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { isRequestActive, type TransferRequest } from '../e2ee/devices/transfer-request';
import { cryptoNetworkError } from '../e2ee/transport-errors';
import { playDice } from '../testing/play-dice';
import { DeviceTrust } from './device-trust';
import type { DeviceTrustState } from './trust-state';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const refusal = (status: number) => new Error(`Crypto API POST /crypto ${status}: refused`);

/** One person's account at the service. */
class PlayedService {
  readonly devices = new Map<string, 'active' | 'revoked'>();
  readonly requests: TransferRequest[] = [];

  /**
   * The assertion hides a miss: an unknown or missing id gives undefined, which consumeTransfer
   * passes on when it has no code and the device is not revoked.
   */
  find = (id: string | undefined) => this.requests.find((one) => one.id === id)!;

  /**
   * Revoking a device leaves the status of its request as it was, so the device has to be looked
   * up here as well.
   */
  get open() {
    return this.requests.filter(
      (one) => isRequestActive(one) && this.devices.get(one.deviceId) !== 'revoked',
    );
  }
}

/** One installation: what it has stored, and its window while that is open. */
class PlayedComputer {
  deviceId: string = crypto.randomUUID();
  hasHistory = false;
  pending: TransferRequest | null = null;
  isCut = false;
  trust: DeviceTrust | undefined;
  close = () => {};

  constructor(
    private readonly service: PlayedService,
    private readonly roll: (sides: number) => number,
  ) {}

  get status() {
    return this.service.devices.get(this.deviceId);
  }
  get screen() {
    return this.trust?.state.getState();
  }

  open(): void {
    if (this.trust) return;
    const quiet = async () => ({ pending: null, waiting: [], joined: [], isComplete: true });
    // A method that own lacks resolves to the same empty answer, so DeviceTrust may call more of
    // the transport and the store than is played here.
    const withRest = (own: object) => new Proxy(own, { get: (_, name) => Reflect.get(own, name) ?? quiet });
    this.trust = new DeviceTrust({
      createTransport: () => withRest(this.transport),
      store: withRest({ transfer_pending: async () => ({ pending: this.pending }) }),
      realtime: { on() {}, off() {} },
      signals: { isOnline: () => true, isHidden: () => false },
      quiet,
      historyChanged() {},
    } as never);
    const stop = this.trust.start();
    // Clearing trust lets open start a new window and strands the calls still travelling for the
    // old one. It is an arrow function because the test calls close detached from its computer.
    this.close = () => {
      this.trust = undefined;
      stop();
    };
  }

  private async ask<T>(work: (service: PlayedService) => T, isSigned = false): Promise<T> {
    // Kept from the start of the call and compared by identity, so an answer meant for a closed
    // window does not reach one reopened in the meantime.
    const { trust } = this;
    const travel = async () => {
      await new Promise((resolve) => setTimeout(resolve, [5, 40, 300, 1_500][this.roll(4)]));
      // What a closed window waits for never comes.
      if (this.trust !== trust) await new Promise(() => {});
      if (this.isCut) throw cryptoNetworkError();
    };
    await travel();
    // Checked on arrival, so a device revoked while its signed call was travelling is refused too.
    if (isSigned && this.status !== 'active') throw refusal(403);
    // The work takes effect before the way back: a cut then loses the answer but not the change.
    // The copy keeps DeviceTrust from seeing later changes to the service's objects without asking
    // again.
    const answer = structuredClone(work(this.service));
    await travel();
    return answer;
  }

  private readonly transport = {
    withAccountSnapshot: (step: () => unknown) => step(),
    unsavedCode: async () => '',
    matchesQr: async () => false,
    fingerprint: async ({ id }: TransferRequest) => id,
    ownPlace: () => this.ask(() => ({ id: this.deviceId, isActive: this.status === 'active' })),
    hasTrustedLocalHistory: () => this.ask(() => this.hasHistory && this.status === 'active'),
    initialize: () =>
      this.ask(() => {
        if (!this.pending && this.status !== 'active') throw new Error('Trusted device approval required');
        return { transferPending: !!this.pending };
      }),
    createTransfer: () =>
      this.ask((service) => {
        // A revoked installation returns as a new device. Its new id has no entry in devices, so
        // its status is undefined until somebody accepts it, while the old id stays revoked.
        if (this.status === 'revoked') {
          Object.assign(this, { deviceId: crypto.randomUUID(), hasHistory: false, pending: null });
        }
        // Asking again before a decision yields the same request; after one, a new request is
        // made. Ids count up from 1000 by the number of requests so far.
        if (this.pending && service.find(this.pending.id).status === 'pending') return this.pending;
        const id = String(1_000 + service.requests.length);
        // The same object goes into the service's list, so what decide and finishAccepted write
        // there shows in this.pending at once.
        this.pending = { id, deviceId: this.deviceId, status: 'pending' } as TransferRequest;
        service.requests.push(this.pending);
        return this.pending;
      }),
    consumeTransfer: (code?: string) =>
      this.ask((service) => {
        const request = service.find(this.pending?.id);
        if (this.status === 'revoked') return { ...request, status: 'declined' };
        if (!code || request.status !== 'accepted') return request;
        // The digest is missing until finishAccepted has run, so a code that comes earlier is
        // refused like a wrong one.
        if (code !== request.envelopeDigest) throw refusal(403);
        request.status = 'completed';
        Object.assign(this, { hasHistory: true, pending: null });
        return { completed: true };
      }),
    pending: () => this.ask((service) => service.open, true),
    decide: ({ id }: TransferRequest, isAccepted: boolean) =>
      this.ask((service) => {
        const { status, deviceId } = service.find(id);
        // A request is decided once: when two computers answer it, the later one gets 409.
        if (status !== 'pending' || service.devices.get(deviceId) === 'revoked') throw refusal(409);
        if (isAccepted) service.devices.set(deviceId, 'active');
        const decision = { status: isAccepted ? 'accepted' : 'declined', authorizerDeviceId: this.deviceId };
        Object.assign(service.find(id), decision);
      }, true),
    finishAccepted: ({ id, deviceId }: TransferRequest) =>
      this.ask((service) => {
        if (service.devices.get(deviceId) !== 'active') throw new Error('No backup key yet');
        // Request 1000 gets the code c000. The code depends on the id alone, so repeating the call
        // after a lost answer gives the same one.
        const { envelopeDigest } = Object.assign(service.find(id), { envelopeDigest: `c${id.slice(1)}` });
        return { confirmationCode: envelopeDigest, waiting: [] };
      }, true),
  };
}

const isAsked = ({ incomingRequest, transferPreparing, transferCode }: DeviceTrustState) =>
  incomingRequest && !transferPreparing && !transferCode;

/** What the user can do at one computer, as soon as its screen offers it, with the codes that the others show. */
const steps: Record<
  string,
  (trust: DeviceTrust, screen: DeviceTrustState, others: DeviceTrustState[]) => unknown
> = {
  open: (trust, { needsTrust }) => needsTrust && trust.open(),
  ask: (trust, { connectOpen, outgoingRequest }) =>
    connectOpen && !isRequestActive(outgoingRequest) && trust.sendRequest(),
  turnAway: (trust, { outgoingRequest }) => outgoingRequest && trust.dismissRequest(),
  letIn(trust, screen, others) {
    const asking = others.find(({ outgoingRequest }) => outgoingRequest?.status === 'pending');
    if (!asking || !isAsked(screen)) return;
    // The code has to be typed first, because acceptRequest is given none.
    trust.typeRequestCode(asking.outgoingCode);
    void trust.acceptRequest();
  },
  decline: (trust, screen) => isAsked(screen) && trust.declineRequest(),
  receive(trust, { outgoingRequest }, others) {
    const giving = others.find(({ transferCode }) => transferCode);
    if (giving && outgoingRequest?.envelopeDigest) void trust.receiveHistory(giving.transferCode);
  },
  closeCode: (trust) => trust.closeTransferCode(),
};

test('whatever happens, each computer says in the end whether it is let in, and nothing waits in vain', async () => {
  vi.useFakeTimers();
  for (const name of ['warn', 'error'] as const) vi.spyOn(console, name).mockImplementation(() => {});
  for (let seed = 1; seed <= 150; seed += 1) {
    const roll = playDice(seed);
    const any = <Item>(items: readonly Item[]) => items[roll(items.length)]!;
    const service = new PlayedService();
    const computers = [1, 2, 3].map(() => new PlayedComputer(service, roll));
    const first = Object.assign(computers[0]!, { hasHistory: true });
    service.devices.set(first.deviceId, 'active');
    const done: string[] = [];
    for (let count = 0; count < 60; count += 1) {
      const computer = any(computers);
      computer.open();
      // The seven steps are listed twice and the three disturbances once, so each step has 2
      // chances in 17 and each disturbance 1.
      const name = any([...Object.keys(steps), ...Object.keys(steps), 'close', 'cutOrJoin', 'revoke']);
      done.push(`${name} ${computers.indexOf(computer)}`);
      const others = computers.flatMap((one) => (one === computer ? [] : (one.screen ?? [])));
      steps[name]?.(computer.trust!, computer.screen!, others);
      if (name === 'close') computer.close();
      if (name === 'cutOrJoin') computer.isCut = !computer.isCut;
      // The first computer is spared, so there is always an active device with history that can
      // let the others in.
      const isRevoked = name === 'revoke' && computer !== first && computer.status;
      if (isRevoked) service.devices.set(computer.deviceId, 'revoked');
      await vi.advanceTimersByTimeAsync(any([0, 1_000, 4_000, 16_000]));
    }
    for (const computer of computers) Object.assign(computer, { isCut: false }).open();
    await vi.advanceTimersByTimeAsync(60_000);
    // Taken from the service, not from a screen, to tell whether the computers that are in should
    // be showing a question.
    const isAsking = service.open.some(({ status }) => status === 'pending');
    for (const { status, hasHistory, pending, screen, close } of computers) {
      const { needsTrust, busy, incomingRequest, outgoingRequest } = screen!;
      const waitsInVain = outgoingRequest?.status === 'accepted' && status === 'revoked';
      const isIn = status === 'active' && hasHistory && !pending;
      const real = { needsTrust: !isIn, busy: false, waitsInVain: false, asks: isIn && isAsking };
      // The list done stands on both sides, so it cannot fail the comparison but appears in the
      // report of a failure, along with the computer each step ran on.
      expect({ done, needsTrust, busy, waitsInVain, asks: !!incomingRequest }).toEqual({ done, ...real });
      close();
    }
  }
});
