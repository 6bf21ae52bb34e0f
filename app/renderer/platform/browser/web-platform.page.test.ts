/*
 * Checks the browser's platform adapter together with the helpers for the protected store, file
 * names and system names. The tests replace what lies at the edge: `CryptoStoreClient.invoke`, the
 * `Worker` class, `fetch` or `window.open`. Where waiting matters, fake timers move the clock, so
 * minutes pass at once.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { beginCryptoActivity } from '../../e2ee/crypto-activity';
import { CryptoStoreClient, type StoreReply } from './crypto-store-client';
import { sanitizeDownloadName } from './save-blob';
import { browserPlatformName, WebPlatformAdapter } from './web-platform';

// The tests change a prototype, globals and the clock, which would otherwise reach into the next
// test.
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test('a page knows no session but asks for one, and forgets it at sign-out', () => {
  const platform = new WebPlatformAdapter();
  // An empty token in a session means "not asked yet", and `getToken` reports it as null. After
  // sign-out the session itself is null.
  expect([platform.getToken(), platform.getSession()]).toEqual([null, { accessToken: '', refreshToken: '' }]);
  platform.saveSession('access');
  expect([platform.getToken(), platform.getSession()?.refreshToken]).toEqual(['access', '']);
  platform.removeToken();
  expect([platform.getToken(), platform.getSession()]).toEqual([null, null]);
});

test('a start ends the session that was to be left, but not the next one', () => {
  const platform = new WebPlatformAdapter();
  platform.offline.setLeaving(true);
  platform.saveSession('of the cookie');
  // A token renewed through the cookie still belongs to the session that is to be left.
  expect(platform.offline.isLeaving()).toBe(true);
  platform.offline.startOfflineSession('of a sign-in');
  expect(platform.offline.isLeaving()).toBe(false);
});

test('old archives are removed once the user is not busy any more, and not again for a while', async () => {
  vi.useFakeTimers();
  // `invokeCrypto` asks for persistent storage after the first 'identity'.
  Object.defineProperty(navigator, 'storage', { value: { persist: async () => true }, configurable: true });
  const invoke = vi.spyOn(CryptoStoreClient.prototype, 'invoke').mockResolvedValue({});
  const operations = () => invoke.mock.calls.map(([, operation]) => operation);
  const platform = new WebPlatformAdapter();
  const endActivity = beginCryptoActivity('anna');
  // The first call sets the account's next sweep to `Infinity`, so the second starts none. That is
  // why a single 'archive_gc' follows.
  for (let time = 0; time < 2; time++) await platform.invokeCrypto('anna', 'identity');
  await vi.advanceTimersByTimeAsync(10_000);
  // Ten seconds pass, but the activity of this account still holds the removal back.
  expect(operations()).toEqual(['identity', 'identity']);
  endActivity();
  await vi.advanceTimersByTimeAsync(2_000);
  expect(operations()).toEqual(['identity', 'identity', 'archive_gc']);
  await platform.invokeCrypto('anna', 'identity');
  await vi.advanceTimersByTimeAsync(2_000);
  // The finished sweep has set a later time for the next one, so this 'identity' is followed by
  // nothing.
  expect(operations().at(-1)).toBe('identity');
});

test('the protected store is started again when its script does not come', async () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Each start of a worker is recorded here: index 0 is the silent one, index 1 its successor.
  const workers: FakeWorker[] = [];
  class FakeWorker extends EventTarget {
    terminate = vi.fn();
    postMessage = vi.fn();
    constructor() {
      super();
      workers.push(this);
    }
    say(data: StoreReply) {
      this.dispatchEvent(new MessageEvent('message', { data }));
    }
  }
  vi.stubGlobal('Worker', FakeWorker);
  const store = new CryptoStoreClient();
  // The expectation is attached before the clock moves; a rejection without a handler would fail
  // the run.
  const refused = expect(store.invoke('anna', 'identity')).rejects.toThrow('Secure storage unavailable');
  await vi.advanceTimersByTimeAsync(60_000);
  await refused;
  expect(workers[0]!.terminate).toHaveBeenCalled();

  const answer = store.invoke('anna', 'identity');
  // The same first word that the real worker posts once its script has run. From here on slowness
  // is no reason to give up.
  workers[1]!.say({ id: 0, result: {} });
  // A long history takes its time.
  await vi.advanceTimersByTimeAsync(120_000);
  // Id 2 belongs to the second call of this client; the first one was refused.
  workers[1]!.say({ id: 2, result: { id: 'device' } });
  expect(await answer).toEqual({ id: 'device' });
});

// 'iPhone' contains neither 'win' nor 'mac', and a missing platform counts as empty text, so both
// end at 'linux'.
test.each([
  ['Win32', 'win32'],
  ['MacIntel', 'darwin'],
  ['iPhone', 'linux'],
  [undefined, 'linux'],
])('the system %s is called %s', (platform, name) => {
  expect(browserPlatformName({ platform })).toBe(name);
});

// Colon, slash, backslash, question mark and the null character each become one underscore, while
// inner spaces and dots stay. A name of nothing but spaces gets a substitute.
test.each([
  ['отчёт: 1/2?.txt', 'отчёт_ 1_2_.txt'],
  ['..\\..\\a\u0000.exe', '.._.._a_.exe'],
  ['  ', 'download'],
])('the file %o is saved as %s', (name, saved) => {
  expect(sanitizeDownloadName(name)).toBe(saved);
});

test('only addresses of pages and mails are opened, without a way back to this page', async () => {
  const open = vi.spyOn(window, 'open').mockReturnValue(null);
  const platform = new WebPlatformAdapter();
  // A relative address is resolved against the page, hence the origin in the expected one.
  await platform.openExternal('/legal/terms');
  expect(open).toHaveBeenCalledWith(`${location.origin}/legal/terms`, '_blank', 'noopener,noreferrer');
  for (const url of ['javascript:alert(1)', 'data:text/html,a', 'file:///etc/passwd']) {
    await expect(platform.openExternal(url)).rejects.toThrow('Unsupported URL protocol');
  }
  // Still the one call from above: the refused addresses were stopped before `window.open`.
  expect(open).toHaveBeenCalledTimes(1);
});

test('a part of an upload can be cancelled', async () => {
  // This request is never answered; only its signal can end it.
  const fetching = vi.fn(
    (_url: string, { signal }: RequestInit) =>
      new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason))),
  );
  vi.stubGlobal('fetch', fetching);
  const platform = new WebPlatformAdapter();
  const upload = platform.uploadS3Part('one', 'https://storage.test/part', new Uint8Array(3).subarray(1));
  platform.cancelS3Part('another');
  platform.cancelS3Part('one');
  await expect(upload).rejects.toMatchObject({ name: 'AbortError' });
  // The view leaves out the first of three bytes. Two must be sent, not the whole buffer behind
  // the view.
  expect((fetching.mock.calls[0]![1].body as Uint8Array).byteLength).toBe(2);
});
