/*
 * Stores a session in a real temporary folder and reads it back, with one in-memory cipher shared
 * by the storage and the assertions so that a test can seal or open the file itself. It covers
 * what loading reports for each kind of content, and what remains of the old and new sessions when
 * the file can't be written.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { MemoryPlatform } from '../testing/memory-platform';
import { type SessionLoadStatus, SessionStorage } from './session-storage';
import { StoredSessionKeeper } from './stored-session';

// Passes everything through to the real module but wraps `writeFileSync`, because the exports of a
// built-in module can't be spied on in place. Vitest moves this call above the imports, so the
// storage gets the wrapped function too.
vi.mock(import('node:fs'), async (original) => {
  const fs = await original();
  return { ...fs, writeFileSync: vi.fn(fs.writeFileSync) };
});

const SESSION = { accessToken: 'access', refreshToken: 'refresh' };
const cipher = new MemoryPlatform('').secretStore;

let folder: string;
let path: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'nadri-session-'));
  path = join(folder, 'session.bin');
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

it('writes one encrypted file that only its owner can read', () => {
  const storage = new SessionStorage(path, cipher);
  storage.save(SESSION);
  // The second save has a file to replace, and the second clear below finds none; neither may
  // throw or leave another file.
  storage.save(SESSION);
  expect(readdirSync(folder)).toEqual(['session.bin']);
  expect(cipher.decryptString(readFileSync(path))).toBe('{"accessToken":"access","refreshToken":"refresh"}');
  expect(statSync(path).mode & 0o777).toBe(0o600);
  storage.clear();
  storage.clear();
  expect(readdirSync(folder)).toEqual([]);
});

const sealed = (value: unknown) => cipher.encryptString(JSON.stringify(value));

// A null content means that no file is written. Unencrypted JSON still loads, whereas text that
// neither decrypts nor parses doesn't. The shape is checked on both routes: a numeric token in a
// sealed file, a lacking refresh token in a plain one.
it.each<[SessionLoadStatus, string | Buffer | null, boolean]>([
  ['missing', null, false],
  ['encrypted', sealed(SESSION), true],
  ['plaintext-fallback', JSON.stringify(SESSION), true],
  ['invalid-json', cipher.encryptString('no JSON'), false],
  ['decrypt-and-fallback-failed', 'damaged', false],
  ['invalid-shape', sealed({ accessToken: 1, refreshToken: 'r' }), false],
  ['invalid-shape', '{"accessToken":"a"}', false],
])('reports a file as %s', (status, content, isLoaded) => {
  if (content !== null) writeFileSync(path, content);
  const onStatus = vi.fn();
  expect(new SessionStorage(path, cipher).load(onStatus)).toEqual(isLoaded ? SESSION : null);
  // Exactly one call, with the status as its sole argument.
  expect(onStatus.mock.calls).toEqual([[status]]);
});

describe('when the file cannot be changed', () => {
  it('goes on with the new session and forgets it at sign-out', () => {
    const error = vi.spyOn(console, 'error').mockImplementation(() => {});
    // Makes the path a directory with something in it, which can be neither overwritten by a file
    // nor unlinked as one.
    mkdirSync(join(path, 'occupied'), { recursive: true });
    const keeper = new StoredSessionKeeper(new SessionStorage(path, cipher), cipher, async () => {});
    keeper.persist(SESSION);
    expect(keeper.current).toEqual(SESSION);
    expect(error).toHaveBeenCalledTimes(1);
    // "access" is the token's value here, so this keeps it out of the log.
    expect(JSON.stringify(error.mock.calls)).not.toContain('access');
    keeper.clear();
    expect(keeper.current).toBeNull();
  });

  it('keeps the newest session on a full disk, where the one before would end the sign-in', () => {
    const storage = new SessionStorage(path, cipher);
    // Its tokens are 15 characters longer than those of the next session, so remains of the old
    // text after the new would spoil the JSON.
    storage.save({ accessToken: 'a long one of before', refreshToken: 'replaced' });
    // Set after the first save, since it fails just the next write; later ones reach the disk
    // again.
    vi.mocked(writeFileSync).mockImplementationOnce(() => {
      throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });
    });
    storage.save(SESSION);
    expect(storage.load()).toEqual(SESSION);
    expect(readdirSync(folder)).toEqual(['session.bin']);
  });

  it('keeps what was stored while encryption is unavailable', () => {
    new SessionStorage(path, cipher).save(SESSION);
    const locked = new SessionStorage(path, { ...cipher, isEncryptionAvailable: () => false });
    locked.save({ accessToken: 'new', refreshToken: 'new' });
    // Read with the working cipher: the save under the locked one must not have touched the file.
    expect(new SessionStorage(path, cipher).load()).toEqual(SESSION);
  });
});
