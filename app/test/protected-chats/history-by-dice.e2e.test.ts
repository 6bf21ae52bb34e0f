/*
 * Throws dice for what a user does on three computers of one account and checks that their
 * histories agree in the end. Each Computer joins a PlayedStore, an Installation and, while its
 * window is open, a Gate whose state is the screen; a step looks at that screen and gives either
 * something falsy or a promise of its work. After 90 draws the faults are cleared, every computer
 * gets several passes, and whatever is found wrong is collected for one final comparison. The
 * played clock is shared by both seeds and only moves forward.
 */
import { TestClient } from '@nadri/local-service/testing/client';
import type { DeviceRoster } from '@nadri/shared/e2ee/roster-trust';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { isRequestActive } from '../../renderer/e2ee/devices/transfer-request';
import { GroupUpkeep } from '../../renderer/e2ee/group-upkeep';
import { KeyPackages } from '../../renderer/e2ee/groups/key-packages';
import { SelfGroup } from '../../renderer/e2ee/groups/self-group';
import { Welcomes } from '../../renderer/e2ee/groups/welcomes';
import type { DeviceTrustState } from '../../renderer/security/trust-state';
import { playDice } from '../../renderer/testing/play-dice';
import { Gate } from './gate';
import { Installation } from './installation';
import { PlayedStore } from './played-store';
import { protect, trustOf } from './trusted-devices';
import { World } from './world';

const HOUR = 3_600_000;
/**
 * Taken before the spy is set: calling Date.now inside its own replacement would recurse without
 * end.
 */
const { now } = Date;
let later = 0;
let world: World;

beforeAll(async () => {
  vi.spyOn(Date, 'now').mockImplementation(() => now() + later);
  for (const name of ['warn', 'error'] as const) vi.spyOn(console, name).mockImplementation(() => {});
  // Groups are played elsewhere.
  vi.spyOn(KeyPackages.prototype, 'ensureKeyPackage').mockResolvedValue();
  for (const name of ['syncSelf', 'ensureKeyPackage'] as const) {
    vi.spyOn(SelfGroup.prototype, name).mockResolvedValue();
  }
  vi.spyOn(Welcomes.prototype, 'joinAvailableWelcomes').mockResolvedValue({ joined: [], waiting: [] });
  vi.spyOn(GroupUpkeep.prototype, 'maintainGroups').mockResolvedValue({ waiting: [], isComplete: true });
  // Played time must not outlast the access tokens. A wait adds at most 500 hours, so 90 draws
  // come to at most 45,000 hours or 1,875 days, and both seeds together to 3,750 of the 10,000
  // days.
  world = await World.start({ accessTokenSeconds: 10_000 * 86_400 });
});
afterAll(() => world.close());

/** Without the password, which takes the service longer to check than anything that is played. */
function signIn(client: TestClient): TestClient {
  client.accessToken = world.service.service.sessions.open(client.id).accessToken;
  return client;
}

/** One installation, with its window while that is open. */
class Computer {
  readonly store = new PlayedStore();
  readonly device: Installation;
  gate: Gate | undefined;

  constructor(readonly client: TestClient) {
    this.device = new Installation(() => this.store as never, client);
  }

  get screen() {
    return this.gate?.state;
  }
  get isConnected() {
    return this.screen?.needsTrust === false && this.screen.deviceTrusted;
  }

  open(): void {
    if (this.gate) return;
    const gate = new Gate(this.device);
    this.gate = gate;
    // The comparison keeps a late death from closing a window that was opened after this one.
    void this.device.death.then(() => this.gate === gate && this.close());
  }

  close(): void {
    this.gate?.stop();
    this.gate = undefined;
    this.device.restart();
  }

  /** Closes it in the middle of something. */
  async closeAfter(steps: number): Promise<void> {
    // GET requests and steps named after identity, pending or status don't count. With 3, the
    // third counted step dies before it is done; with 4, the fourth dies after it. Below zero,
    // left is truthy again, so the restarted device goes on. The method only sets this up and
    // returns at once: the death comes during later work.
    let left = steps;
    this.device.watch = (step) => {
      if (!/^GET|identity|pending|status/.test(step)) left -= 1;
      return left ? 'go on' : steps % 2 ? 'die before' : 'die after';
    };
  }

  async pass(): Promise<void> {
    // A restore has ended its session.
    if ((await this.client.get('/chats')).status === 401) {
      signIn(this.client);
      this.close();
    }
    this.open();
    await Promise.race([this.gate!.pass(), this.device.death]);
  }
}

/**
 * Whatever happens, once all is quiet:
 * - A computer counts as connected exactly when it has its history.
 * - All that are connected have the same, with everything that one of them had saved.
 * - Whoever has the recovery set gets that back.
 * - Nobody waits for a code or a history that no computer gives.
 * - Nothing is still being restored, and no backup is missing.
 *
 * Computers that work at the same time really do, so the course of a seed differs a little each time.
 */
test.each([5, 12])('no history is lost on its way, and nobody waits for it in vain (%i)', async (seed) => {
  const roll = playDice(seed);
  const any = <Item>(items: readonly Item[]) => items[roll(items.length)]!;
  const first = new Computer(await TestClient.register(world.service.origin, 'Анна'));
  const set = await protect(first.device);
  const another = () =>
    new Computer(signIn(Object.assign(new TestClient(world.service.origin), { id: first.client.id })));
  const computers = [first, another(), another()];
  const done: string[] = [];
  const saved = new Set<string>();
  /** Of the recovery set. */
  let codes = [set];
  // Closed computers and falsy answers drop out, so taking the first element gives undefined when
  // no screen shows the thing.
  const shown = <Value>(read: (screen: DeviceTrustState) => Value) =>
    computers.flatMap(({ screen }) => (screen && read(screen)) || []);
  const restore = ({ gate }: Computer, code: string) => {
    gate!.trust.typeRecovery(code);
    gate!.trust.askToRestore(true);
    return gate!.trust.restore();
  };

  const save = async ({ store, device }: Computer) => {
    // The number of steps done so far makes each text of a seed unique: after seven it is '7'. The
    // step itself is pushed to done only after this write has begun.
    await store.write(`${done.length}`);
    const { texts } = store;
    for (const _ of ['what was on its way', 'the rest']) await trustOf(device).flush();
    // Reached only when both flushes went through. A save that fails or dies earlier promises
    // nothing, so its text may be missing at the end.
    for (const text of texts) saved.add(text);
  };
  const renew = async ({ device }: Computer) => {
    codes = [set, ...((await trustOf(device).generateEmergencyCodes(set, true)).codes ?? [])];
  };
  const revoke = async ({ device }: Computer, other: Computer) =>
    trustOf(device).revokeDevice((await other.device.transport.identity()).id);
  const fail = async () => {
    const path = `/crypto/.*${any(['', 'transfers', 'recovery', 'devices', 'archives', 'restore'])}`;
    const fault = any([{ status: 503 }, { dropAnswer: true }, { delayMs: 200 }]);
    world.service.faults!.add({ path, times: 1 + roll(4), ...fault });
  };
  const wait = async (hours: number) => {
    later += hours * HOUR;
  };

  /** What the user does at a computer, if its screen offers it. */
  const steps: Record<string, (one: Computer, trust: Gate['trust'], screen: DeviceTrustState) => unknown> = {
    pass: () => Promise.all(computers.filter(({ gate }) => gate).map((one) => one.pass())),
    write: (one) => one.isConnected && save(one),
    ask: (_, trust, { needsTrust, outgoingRequest }) =>
      needsTrust && !isRequestActive(outgoingRequest) && trust.sendRequest(),
    letIn(_, trust, { incomingRequest, transferPreparing, transferCode }) {
      const [asking] = shown((other) => other.outgoingRequest?.status === 'pending' && other);
      if (!asking || !incomingRequest || transferPreparing || transferCode) return;
      trust.typeRequestCode(asking.outgoingCode);
      return trust.acceptRequest();
    },
    receive(_, trust, { outgoingRequest }) {
      const [code] = shown(({ transferCode }) => transferCode);
      return code && outgoingRequest?.envelopeDigest && trust.receiveHistory(code);
    },
    restore: (one, _, { needsTrust }) => needsTrust && !roll(20) && restore(one, any(codes)),
    renew: (one) => one.isConnected && !roll(3) && renew(one),
    revoke: (one) => one.isConnected && !roll(6) && revoke(one, any(computers)),
    close: (one) => !roll(3) && one.closeAfter(1 + roll(20)),
    fail: () => !roll(3) && fail(),
    wait: () => !roll(6) && wait(any([0.2, 1, 25, 500])),
  };
  // pass gets three of the 15 places, letIn and receive two each, the others one. Handing over a
  // history takes several steps in the right order, which even chances would complete less often.
  const names = [...Object.keys(steps), 'pass', 'pass', 'letIn', 'receive'];
  for (let count = 0; count < 90; count += 1) {
    const one = any(computers);
    one.open();
    const name = any(names);
    const work = steps[name]!(one, one.gate!.trust, one.screen!);
    // A step that the screen doesn't offer still uses up one of the 90 draws, but isn't written
    // down in done.
    if (!work) continue;
    done.push(`${name} ${computers.indexOf(one)}`);
    const end = Promise.resolve(work).catch(() => {});
    // Now and then two things happen at once.
    if (roll(4)) await Promise.race([end, one.device.death]);
  }

  world.service.faults!.clear();
  // A countdown from closeAfter may still be running and would kill a computer during the final
  // passes.
  for (const one of computers) one.device.watch = () => 'go on';
  const passAll = async () => {
    // One after another and in four rounds, since what one computer hands over may have to wait
    // for another's next pass.
    for (const one of [...computers, ...computers, ...computers, ...computers]) await one.pass();
  };
  await passAll();
  for (const one of computers) {
    // Its settings tell the user to enter the set.
    if (one.screen?.backupProblem !== 'locked') continue;
    await restore(one, set);
    await passAll();
  }
  const { devices } = await first.device.transport.request<DeviceRoster>('GET', '/crypto/devices');
  const connected = computers.filter(({ isConnected }) => isConnected);
  const faults: string[] = [];
  for (const [index, { device, screen, isConnected }] of computers.entries()) {
    const { id } = await device.transport.identity();
    const { pending: transfer } = await device.run('transfer_pending');
    const { pending: restoring } = await device.run('restore_pending');
    const isListed = devices.some((one) => one.id === id && one.status === 'active');
    const { busy, openRestore, backupProblem, transferPreparing, transferCode, outgoingRequest } = screen!;
    const isHelped = shown((one) => one.transferCode || one.incomingRequest).length > 0;
    // An entry counts as a fault when its value is truthy. Connected must mean listed as active
    // with no transfer pending. An open request is a fault only if some computer is connected and
    // no screen shows a code or an incoming request.
    const found = {
      'is not what it says': isConnected !== (isListed && !transfer),
      'is still busy': busy || openRestore || backupProblem || (isConnected && restoring),
      'prepares a history for nobody': transferPreparing && !transferCode,
      'waits in vain': connected.length && isRequestActive(outgoingRequest) && !isHelped,
    };
    for (const [fault, isFound] of Object.entries(found)) if (isFound) faults.push(`${index} ${fault}`);
  }
  // A fresh computer that is given nothing but the set checks that recovery alone brings
  // everything back. If no other computer is connected, its texts become the expected ones and are
  // still measured against saved.
  const last = another();
  await last.pass();
  await restore(last, set);
  await last.pass();
  const expected = connected[0]?.store.texts ?? last.store.texts;
  expect(expected).toEqual(expect.arrayContaining([...saved]));
  const histories = [...connected, last].map(({ store }) => store.texts);
  // done stands on both sides, so it never causes a failure itself but can be printed with one,
  // which gives the steps that led there.
  expect({ done, faults, histories }).toEqual({ done, faults: [], histories: histories.map(() => expected) });
  for (const one of [...computers, last]) one.close();
});
