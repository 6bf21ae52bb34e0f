/*
 * Plays several tabs of one browser against a played service, in played time, and checks who is
 * signed in where afterwards. The tabs share one window, one localStorage and the one cookie that
 * PlayedService keeps, so what one tab stores or renews reaches the others. Five stories are
 * fixed; the last test runs `play` with 70 seeds, whose dice choose the steps. Before each test
 * playStorage must fake the timers and the service must take the place of fetch; after it the tabs
 * are closed while the timers are still fake.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { playDice } from '../../testing/play-dice';
import { loadTab, PlayedService, PlayedTab, playStorage, type TabModule } from './testing/played-tabs';

// The codes themselves are none of a tab's business, and real keys would not wait for the played time.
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
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;
const MOST_TABS = 5;
const pause = (ms: number) => vi.advanceTimersByTimeAsync(ms);
/**
 * The tabs listen on the same window, so one event reaches every tab that has a renewal schedule
 * running.
 */
const comeBack = () => window.dispatchEvent(new Event('online'));

const modules: TabModule[] = [];
let tabs: PlayedTab[];
let service: PlayedService;

/**
 * The count of open tabs picks the module, so no two tabs of a browser share one, and a sixth
 * would find none to build on.
 */
function open(): PlayedTab {
  const tab = new PlayedTab(modules[tabs.length]!);
  tabs.push(tab);
  return tab;
}

function startBrowser() {
  localStorage.clear();
  tabs = [];
  service = new PlayedService();
  vi.stubGlobal('fetch', service.fetch);
}

function closeBrowser() {
  for (const tab of tabs) tab.close();
  vi.clearAllTimers();
}

beforeAll(async () => {
  while (modules.length < MOST_TABS) modules.push(await loadTab());
});
beforeEach(() => {
  playStorage();
  startBrowser();
});
afterEach(() => {
  closeBrowser();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test('who signs in while another tab waits for the history after a QR code is not thrown out when that comes', async () => {
  const [first, second] = [open(), open()];
  await pause(SECOND);
  first.scan('anna');
  // The phone lets the tab in after 9 s and has the history after 70 s, so boris comes in between,
  // 20 s after the scan.
  await pause(20 * SECOND);
  void second.signIn('boris');
  await pause(2 * MINUTE);
  expect([first.user, second.user]).toEqual([null, 'boris']);
});

test('who opens a second tab while the first waits for the history after a QR code can go on in it', async () => {
  const first = open();
  await pause(SECOND);
  first.scan('anna');
  await pause(20 * SECOND);
  const second = open();
  await pause(2 * MINUTE);
  expect([first.user, second.user]).toEqual(['anna', 'anna']);
});

test('who accepts new documents stays signed in, though the other tab was just renewing the session', async () => {
  const first = open();
  await pause(SECOND);
  void first.signIn('anna');
  await pause(SECOND);
  service.due.add('anna');
  const second = open();
  await pause(150);
  service.latency = () => SECOND;
  // The latency is read as each way begins: this renewal takes a second to the service and, once
  // pause(0) has sent it, only 50 ms back.
  comeBack();
  await pause(0);
  service.latency = () => 50;
  await pause(MINUTE);
  void second.accept();
  await pause(20 * MINUTE);
  expect(second.user).toBe('anna');
});

test('a late answer to a closed tab takes nobody into the account of whoever was there before', async () => {
  const [first, second] = [open(), open()];
  await pause(SECOND);
  void first.signIn('anna');
  await pause(SECOND);
  // Five seconds are enough for boris to sign in before the renewal of anna's session is answered;
  // its cookie then replaces his.
  service.latency = () => 5 * SECOND;
  void service.renewForClosedTab();
  service.latency = () => 50;
  void second.signIn('boris');
  await pause(20 * MINUTE);
  expect([second.user, second.message]).toEqual([null, 'Сессия истекла. Войдите снова']);
  const next = open();
  await pause(SECOND);
  expect(next.user).toBeNull();
});

test('a renewal in vain is soon tried again, also when a refused request has asked for it', async () => {
  const tab = open();
  await pause(SECOND);
  void tab.signIn('anna');
  await pause(SECOND);
  vi.stubGlobal('fetch', async (url: string) => {
    if (url.endsWith('/auth/refresh')) throw new TypeError('Failed to fetch');
    return Response.json({}, { status: 401 });
  });
  tab.comeBack();
  await pause(10 * SECOND);
  const fetch = vi.fn(service.fetch);
  vi.stubGlobal('fetch', fetch);
  // The schedule retries 15 s after a failure, so the one renewal falls between the 10th and the
  // 25th second.
  await pause(15 * SECOND);
  expect(fetch.mock.calls.map(([url]) => new URL(url).pathname)).toEqual(['/auth/refresh']);
});

/**
 * Over a slow line, people do what they might, as the dice fall. Then one of them uses the browser for an hour, or opens
 * another tab.
 */
async function play(seed: number) {
  const roll = playDice(seed * 7919);
  startBrowser();
  service.latency = () => roll(3_900);
  const tab = () => tabs[roll(tabs.length)] ?? open();
  const person = () => ['anna', 'boris'][roll(2)]!;
  const steps = {
    // One module stays free for `next`, which is opened at the end.
    open: () => tabs.length < MOST_TABS - 1 && open(),
    closeWhileItStarts: () => service.renewForClosedTab(),
    signIn: () => tab().signIn(person()),
    scan: () => tab().scan(person()),
    signOut: () => tab().signOut(),
    changeDocuments: () => service.due.add(person()),
    accept: () => tab().accept(),
    comeBack,
  };
  const names = Object.keys(steps) as (keyof typeof steps)[];
  const done: string[] = [];
  for (let count = 0; count < 14; count += 1) {
    const name = names[roll(names.length)]!;
    const ms = [0, 500, 3_000, 9_000, 20_000][roll(5)]!;
    done.push(`${name} ${ms}`);
    // Steps may fail over the slow line, and they overlap: the next begins after `ms`, whether or
    // not this one is done.
    Promise.resolve(steps[name]()).catch(() => {});
    await pause(ms);
  }

  service.latency = () => 50;
  service.due.clear();
  const last = tab();
  // A request took less than about 8 s there and back, so what is still under way can end before
  // the last tab is used.
  await pause(15 * SECOND);
  last.accept().catch(() => {});
  await pause(SECOND);
  void last.signIn('anna');
  await pause(SECOND);
  const { user } = last;
  // Without the cookie of its user, a session ends with the next renewal.
  const stays = user === service.cookieOwner ? user : null;
  await pause(roll(2) * HOUR);
  const next = open();
  await pause(SECOND);
  const others = tabs.flatMap((one) => (one.user && one.user !== user ? one.user : []));
  closeBrowser();
  return { done, user, stays, last: last.user, next: next.user, others, thrownOut: service.thrownOut };
}

test('whoever uses a browser stays signed in, and nobody else is in another of its tabs', async () => {
  for (let seed = 1; seed <= 70; seed += 1) {
    const { done, stays, ...rest } = await play(seed);
    // The seed and the steps are on both sides, so that a failed comparison shows them.
    const expected = { user: expect.any(String), last: stays, next: stays, others: [], thrownOut: [] };
    expect({ seed, done, ...rest }).toEqual({ seed, done, ...expected });
  }
});
