/*
 * Plays three stories of two tabs in one browser, with the played service in place of fetch and
 * time moved by hand. Each tab gets one of two separately loaded web platform modules, while the
 * cookie, localStorage and the window are common to both. What one tab stores is announced to both
 * by a storage event in a later timer. Each test closes its tabs itself, before the timers become
 * real again.
 */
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
const MINUTE = 60 * SECOND;
const pause = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const modules: TabModule[] = [];
let service: PlayedService;

beforeEach(async () => {
  // Loaded only before the first test, and while the timers are still real.
  while (modules.length < 2) modules.push(await loadTab());
  vi.useFakeTimers({
    toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'],
  });
  const { setItem } = Storage.prototype;
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(function (this: Storage, key, value) {
    setItem.call(this, key, value);
    setTimeout(() => window.dispatchEvent(new StorageEvent('storage', { key })));
  });
  localStorage.clear();
  service = new PlayedService();
  vi.stubGlobal('fetch', service.fetch);
});
afterEach(() => {
  vi.clearAllTimers();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test('who signs in while another tab waits for the history after a QR code is not thrown out when that comes', async () => {
  const [here, there] = [new PlayedTab(modules[0]!), new PlayedTab(modules[1]!)];
  await pause(SECOND);
  here.scan('anna');
  await pause(20 * SECOND);
  // 20 s after the scan the phone has let the first tab in, at 9 s, but the history comes only
  // after 70 s.
  void there.signIn('boris');
  await pause(2 * MINUTE);
  expect([here.user, there.user]).toEqual([null, 'boris']);
  for (const tab of [here, there]) tab.close();
});

test('who opens a second tab while the first waits for the history after a QR code can go on in it', async () => {
  const first = new PlayedTab(modules[0]!);
  await pause(SECOND);
  first.scan('anna');
  await pause(20 * SECOND);
  const second = new PlayedTab(modules[1]!);
  await pause(2 * MINUTE);
  expect([first.user, second.user]).toEqual(['anna', 'anna']);
  for (const tab of [first, second]) tab.close();
});

test('who accepts new documents stays signed in, though the other tab was just renewing the session', async () => {
  const first = new PlayedTab(modules[0]!);
  await pause(SECOND);
  void first.signIn('anna');
  await pause(SECOND);
  service.due.add('anna');
  const second = new PlayedTab(modules[1]!);
  await pause(150);
  service.latency = () => SECOND;
  window.dispatchEvent(new Event('online'));
  // Sends the renewal while a way takes a second; its answer then comes back in 50 ms.
  await pause(0);
  service.latency = () => 50;
  await pause(MINUTE);
  void second.accept();
  await pause(SECOND);
  expect(second.user).toBe('anna');
  // The token lasts 900 s, so these 20 minutes need a renewal to succeed.
  await pause(20 * MINUTE);
  expect(second.user).toBe('anna');
  for (const tab of [first, second]) tab.close();
});
