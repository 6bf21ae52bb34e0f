import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { loadTab, PlayedService, PlayedTab, type TabModule } from './testing/played-tabs';

vi.mock('../../e2ee/devices/qr-login', async (load) => ({
  ...(await load<object>()),
  generateLoginKeyPair: async () => ({}),
  exportLoginPublicKey: async () => 'key',
  loginKeyDigest: async () => '',
  loginEnvelopeCode: async () => '',
  loginQrText: () => 'qr',
  openLoginEnvelope: async (request: object, _: object, userId: string) => ({ ...request, userId }),
}));

const SECOND = 1000;
const MOST_TABS = 4;
const pause = (ms: number) => vi.advanceTimersByTimeAsync(ms);

beforeEach(() => {
  for (const level of ['error', 'warn', 'info'] as const) vi.spyOn(console, level).mockReturnValue();
  const { setItem } = Storage.prototype;
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(function (this: Storage, key, value) {
    setItem.call(this, key, value);
    // Browsers tell the other tabs.
    setTimeout(() => window.dispatchEvent(new StorageEvent('storage', { key })));
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** The same numbers for the same seed. */
function playDice(seed: number): (sides: number) => number {
  let state = seed * 7919;
  return (sides) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % sides;
  };
}

/** Over a slow line, people do what they might, as the dice fall. Then one of them uses the browser for an hour. */
async function play(seed: number, modules: TabModule[]) {
  const roll = playDice(seed);
  localStorage.clear();
  const service = new PlayedService();
  vi.stubGlobal('fetch', service.fetch);
  service.latency = () => roll(3_900);
  const tabs: PlayedTab[] = [];
  const open = () => {
    tabs.push(new PlayedTab(modules[tabs.length]!));
    return tabs.at(-1)!;
  };
  const tab = () => tabs[roll(tabs.length)] ?? open();
  const person = () => ['anna', 'boris'][roll(2)]!;
  const steps = {
    open: () => tabs.length < MOST_TABS && open(),
    signIn: () => tab().signIn(person()),
    scan: () => tab().scan(person()),
    signOut: () => tab().signOut(),
    changeDocuments: () => service.due.add(person()),
    accept: () => tab().accept(),
    comeBack: () => window.dispatchEvent(new Event('online')),
  };
  const names = Object.keys(steps) as (keyof typeof steps)[];
  const done: string[] = [];
  for (let count = 0; count < 14; count += 1) {
    const name = names[roll(names.length)]!;
    const ms = [0, 500, 3_000, 9_000, 20_000][roll(5)]!;
    done.push(`${name} ${ms}`);
    Promise.resolve(steps[name]()).catch(() => {});
    await pause(ms);
  }
  service.latency = () => 50;
  service.due.clear();
  const last = tab();
  await pause(15 * SECOND);
  last.accept().catch(() => {});
  await pause(SECOND);
  void last.signIn('anna');
  await pause(SECOND);
  const { user } = last;
  await pause(3_600 * SECOND);
  const next = open();
  await pause(SECOND);
  const others = tabs.flatMap((one) => (one.user && one.user !== user ? one.user : []));
  for (const one of tabs) one.close();
  vi.clearAllTimers();
  return { done, user, last: last.user, next: next.user, others, thrownOut: service.thrownOut };
}

test('whoever uses a browser stays signed in, and nobody else is in another of its tabs', async () => {
  const modules: TabModule[] = [];
  while (modules.length <= MOST_TABS) modules.push(await loadTab());
  vi.useFakeTimers();
  for (let seed = 1; seed <= 60; seed += 1) {
    const { done, user, ...rest } = await play(seed, modules);
    const expected = { last: user ?? 'somebody', next: user, others: [], thrownOut: [] };
    expect({ seed, done, ...rest }).toEqual({ seed, done, ...expected });
  }
});
