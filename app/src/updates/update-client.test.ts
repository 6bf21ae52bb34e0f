/*
 * Runs the update client against a signed feed on the loopback address. Downloads really land in a
 * temporary folder, while the installation only notes what it was asked to do. Before each test
 * the feed offers version 1.1.0; the tests then spoil the settings, the manifest or the package
 * and compare the category of the error. A client checks, downloads and finishes in this order, so
 * the moment of spoiling decides which step meets the fault.
 */
import { generateKeyPairSync, randomBytes } from 'node:crypto';
import { existsSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { TestFeed } from './test-feed';
import { type DownloadProgress, UpdateClient } from './update-client';
import { releaseNotesText, type UpdateFeedSettings } from './update-feed';
import { categorizeUpdaterError } from './updater-lifecycle';

let root: string;
let feed: TestFeed;
let installed: string[];
/**
 * The feed serves this very buffer in all tests, so a test that wants damaged bytes must change a
 * copy.
 */
const content = randomBytes(300_000);
/**
 * A function, because `root` is new for each test.
 */
const downloads = () => join(root, 'downloads');
beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'update-'));
  installed = [];
  feed = new TestFeed();
  await feed.start();
  feed.offer(content);
});
afterEach(() => {
  feed.stop();
  rmSync(root, { recursive: true, force: true });
});

/**
 * Reads the feed's settings at once, so the feed must be running. `settings` replaces single
 * fields of them.
 */
function createClient(settings: Partial<UpdateFeedSettings> = {}, runningVersion = '1.0.0'): UpdateClient {
  return new UpdateClient({
    feed: { ...feed.settings, ...settings },
    runningVersion,
    installation: {
      downloadFolder: downloads(),
      cleanUp: () => undefined,
      unpack: async () => '',
      install: async (version) => void installed.push(version),
      // Goes into the same list as the versions, so a test sees which came first.
      startAfterEnd: () => void installed.push('restart'),
    },
    feedTimeoutMs: 2_000,
    stallTimeoutMs: 2_000,
  });
}

/**
 * Success becomes a word too: where a refusal is expected, an accepted feed or package fails the
 * comparison instead of passing unnoticed.
 */
const categoryOf = (promise: Promise<unknown>) =>
  promise.then(
    () => 'accepted',
    (error: unknown) => categorizeUpdaterError(error),
  );

test('a signed newer version is found, downloaded and installed when the application quits', async () => {
  const client = createClient();
  expect(await client.checkForUpdates()).toMatchObject({
    version: '1.1.0',
    releaseName: 'Новая версия',
    releaseNotes: 'Стало лучше.',
  });
  const reports: DownloadProgress[] = [];
  await client.downloadUpdate((progress) => reports.push(progress));
  expect(reports[0]).toMatchObject({ total: content.length });
  // The mask drops the file type and leaves the permissions: only the owner may enter.
  expect(statSync(downloads()).mode & 0o777).toBe(0o700);
  await client.finish({ restart: true });
  // The restart is arranged before the installation. The real starter waits for the end of this
  // process, so it still meets the new version, and it is in place even if installing fails.
  expect(installed).toEqual(['restart', '1.1.0']);
  expect(existsSync(downloads())).toBe(false);
});

// The feed offers 1.1.0 throughout. Here a beta is older than its release, unlike in
// `compareVersions` of the release notes, where the two are equal.
test.each([
  ['1.1.0', false],
  ['1.2.0', false],
  ['1.1.0-beta.2', true],
  ['1.0.9', true],
])('to %s the version 1.1.0 is an update: %s', async (running, isUpdate) => {
  expect((await createClient({}, running).checkForUpdates()) !== null).toBe(isUpdate);
});

test('a pre-release is older than its release', async () => {
  feed.offer(content, { version: '1.1.0-beta.2' });
  expect(await createClient({}, '1.1.0').checkForUpdates()).toBeNull();
});

// The files are listed by platform and architecture. A missing entry means no update, not an
// error.
test('a computer for which the release has no package gets no offer', async () => {
  feed.offer(content, { files: {} });
  expect(await createClient().checkForUpdates()).toBeNull();
});

describe('a feed is refused', () => {
  // `spoil` may return settings for the client. The cases that only change the feed use `void` to
  // return undefined and so keep the normal settings.
  test.each<[name: string, category: string, spoil: () => Partial<UpdateFeedSettings> | undefined]>([
    [
      'when one byte changed',
      'integrity',
      () => {
        const manifest = feed.files.get('/latest.json') as Buffer;
        // Changes the served buffer in place while its signature stays. The byte is a closing
        // brace, 0x7D, and becomes "|", 0x7C, so the JSON is broken as well; the expected
        // 'integrity' means that the signature counts before the content.
        manifest[manifest.length - 2]! ^= 1;
        return undefined;
      },
    ],
    [
      'when another key signed it',
      'integrity',
      () => void feed.offer(content, {}, generateKeyPairSync('ed25519').privateKey),
    ],
    ['when no key is trusted', 'integrity', () => ({ publicKeys: [] })],
    ['for another product', 'feed', () => void feed.offer(content, { product: 'other' })],
    ['for another channel', 'feed', () => void feed.offer(content, { channel: 'beta' })],
    [
      'whose version leads out of its folder',
      'feed',
      () => void feed.offer(content, { version: '../2.0.0' }),
    ],
    ['that is a web page', 'integrity', () => void feed.files.set('/latest.json', Buffer.from('<html>'))],
    ['that is missing', 'feed', () => void feed.files.delete('/latest.json.sig')],
    ['that never ends', 'feed', () => void feed.files.set('/latest.json', Buffer.alloc(2 << 20))],
    ['that is silent', 'network', () => void feed.files.set('/latest.json', () => undefined)],
    ['that nobody serves', 'network', () => ({ url: 'http://127.0.0.1:9/latest.json' })],
    ['over plain HTTP from elsewhere', 'feed', () => ({ url: 'http://example.org/latest.json' })],
  ])('%s', async (_name, category, spoil) => {
    // The feed is spoiled before the client's first request, and the returned settings must be
    // known when the client is made.
    const client = createClient(spoil() ?? {});
    expect(await categoryOf(client.checkForUpdates())).toBe(category);
  });
});

describe('a package is refused and leaves nothing behind', () => {
  test.each<[name: string, category: string, spoil: () => void]>([
    [
      'when one byte changed',
      'integrity',
      () => {
        // A copy, as later tests need the original. The length stays the same, so only the hash
        // can give the change away.
        const changed = Buffer.from(content);
        changed[1000]! ^= 1;
        feed.files.set('/package.tgz', changed);
      },
    ],
    ['when it is cut off', 'integrity', () => feed.files.set('/package.tgz', content.subarray(0, 1000))],
    [
      'when it is too long',
      'integrity',
      () => feed.files.set('/package.tgz', Buffer.concat([content, content])),
    ],
    ['when it is missing', 'feed', () => feed.files.delete('/package.tgz')],
    [
      'when the connection breaks',
      'network',
      () =>
        feed.files.set('/package.tgz', (_request, response) => {
          // Promises 300,000 bytes, sends 1,000 and cuts the connection. This counts as a network
          // error, while the shortened file above arrives as a complete response and fails the
          // integrity check.
          response.writeHead(200, { 'content-length': content.length });
          response.write(content.subarray(0, 1000), () => response.destroy());
        }),
    ],
    [
      'when it stalls',
      'network',
      () =>
        feed.files.set(
          '/package.tgz',
          (_request, response) => void response.write(content.subarray(0, 1000)),
        ),
    ],
  ])('%s', async (_name, category, spoil) => {
    const client = createClient();
    await client.checkForUpdates();
    // Only after the check, so that the client holds an intact manifest and the download is what
    // fails.
    spoil();
    expect(await categoryOf(client.downloadUpdate(() => undefined))).toBe(category);
    expect(existsSync(downloads())).toBe(false);
    // Quitting after a failed download must not install anything.
    await client.finish({ restart: false });
    expect(installed).toEqual([]);
  });

  test('also when it changed after the download', async () => {
    const client = createClient();
    await client.checkForUpdates();
    await client.downloadUpdate(() => undefined);
    // The download has already been accepted here, so only another check in `finish` can notice
    // the change.
    writeFileSync(join(downloads(), 'package'), 'something else');
    expect(await categoryOf(client.finish({ restart: true }))).toBe('integrity');
    // The application was promised to come back.
    expect(installed).toEqual(['restart']);
  });
});

// Notes in a list are joined by an empty line; entries with an empty note or none are left out. If
// nothing remains, the result is undefined rather than an empty text.
test.each([
  ['text', 'text'],
  [[{ note: 'one' }, { version: '1' }, { note: '' }, { note: 'two' }], 'one\n\ntwo'],
  [[{ note: '' }], undefined],
  [null, undefined],
])('release notes %o are shown as %o', (notes, text) => {
  expect(releaseNotesText(notes)).toBe(text);
});
