/*
 * Saves attachments and page downloads into a real temporary folder, with a local HTTP server as
 * the service and a function in place of the save dialog. The folder is new for each test, so a
 * listing of all its names also reveals a `.part` sibling that was left behind. The dialog
 * function can change the token or the chosen path while a save is under way, which lets a test
 * place an event between the user's choice and the download.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { HostContext } from '../host-services';
import { MemoryPlatform } from '../testing/memory-platform';
import { AttachmentFiles, isAllowedPresignedUploadUrl } from './attachment-files';
import { downloadsFolder, proposedFileName } from './save-dialog';
import { saveFile } from './save-file';

let folder: string;
/**
 * No file is there yet: a test that needs something to replace writes it first.
 */
let path: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'nadri-saving-'));
  path = join(folder, 'photo.jpg');
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * The mask drops the file type bits that stat reports along with the permissions.
 */
const mode = (file: string) => statSync(file).mode & 0o777;

describe('a saved file', () => {
  it('keeps the rights and the links of the one it replaces', async () => {
    writeFileSync(path, 'old');
    chmodSync(path, 0o640);
    const link = join(folder, 'link.jpg');
    symlinkSync(path, link);
    // Saving goes through the link on purpose: `saveFile` resolves it first, so the rename lands
    // on photo.jpg. Without that step the rename would replace the link itself and photo.jpg would
    // still read "old".
    await saveFile(link, Buffer.from('new'));
    expect(readFileSync(path, 'utf8')).toBe('new');
    expect(mode(path)).toBe(0o640);
    expect(readdirSync(folder).sort()).toEqual(['link.jpg', 'photo.jpg']);
  });

  it('is closed to others when it is secret, whatever it replaces', async () => {
    writeFileSync(path, 'old');
    chmodSync(path, 0o644);
    await saveFile(path, Buffer.from('secret'), { ownerOnly: true });
    expect(mode(path)).toBe(0o600);
  });

  it('leaves the old one untouched when it breaks off', async () => {
    writeFileSync(path, 'old');
    async function* halfAFile() {
      // The bytes before the error give the save something to write, so it fails with a partly
      // filled sibling and not before the sibling exists.
      yield Buffer.alloc(100_000);
      throw new Error('The disk is full');
    }
    await expect(saveFile(path, halfAFile())).rejects.toThrow('The disk is full');
    expect(readFileSync(path, 'utf8')).toBe('old');
    expect(readdirSync(folder)).toEqual(['photo.jpg']);
  });
});

describe('the proposed name', () => {
  // The limit is 255 bytes, not characters. The extension ".jpeg" takes 5, which leaves 250, or
  // 125 letters of two bytes each. An emoji takes 4 bytes: 63 of them make 252, and one more would
  // make 256. The name ".." loses its leading dots, nothing remains, and the fallback "file" is
  // used.
  it.each([
    ['folder/Отчёт.pdf', 'Отчёт.pdf'],
    ['C:\\Users\\anna\\a.txt', 'a.txt'],
    ['a/', 'a'],
    ['..', 'file'],
    ['.bash_profile', 'bash_profile'],
    ['', 'file'],
    ['a\u0000b\n.txt', 'ab.txt'],
    [`${'я'.repeat(500)}.jpeg`, `${'я'.repeat(125)}.jpeg`],
    ['счёт\u202efdp.exe', 'счётfdp.exe'],
    ['😀'.repeat(100), '😀'.repeat(63)],
  ])('of %j is usable', (suggested, name) => {
    expect(proposedFileName(suggested, 'file')).toBe(name);
  });

  it('lies in the folder that the desktop calls downloads', () => {
    const environment = { HOME: folder };
    // With neither a configuration nor a Downloads folder present, the home folder itself is the
    // answer.
    expect(downloadsFolder(environment)).toBe(folder);
    mkdirSync(join(folder, '.config'));
    mkdirSync(join(folder, 'Загрузки'));
    writeFileSync(join(folder, '.config/user-dirs.dirs'), 'XDG_DOWNLOAD_DIR="$HOME/Загрузки"\n');
    expect(downloadsFolder(environment)).toBe(join(folder, 'Загрузки'));
  });
});

describe('an attachment of the service', () => {
  let server: Server;
  let apiOrigin: string;
  let token: string | null;
  let onDialog: () => string | null;
  const dialog = vi.fn(async () => onDialog());

  // Called inside each test, since `apiOrigin` is known only once the server listens. The token is
  // passed as a function, so a change made during the dialog is seen by the download.
  const files = () => {
    const platform = new MemoryPlatform(folder);
    platform.dialogs.save = dialog as never;
    const context = { platform, apiOrigin, accessToken: () => token, mainWindow: () => null };
    return new AttachmentFiles(context as unknown as HostContext);
  };

  beforeEach(async () => {
    token = 'old';
    onDialog = () => path;
    dialog.mockClear();
    server = createServer((request, response) => {
      if (request.url === '/attachments/missing') response.statusCode = 404;
      if (request.url === '/attachments/moved') response.writeHead(303, { Location: '/attachments/1' });
      if (request.url === '/attachments/cut') {
        // Promises 1000 bytes but sends 4. The status is already 200 when the connection drops, so
        // the failure comes while the body is being written and not from the check of the
        // response.
        response.setHeader('Content-Length', 1000);
        response.write('half');
        setTimeout(() => response.destroy(), 20);
        return;
      }
      // Echoes the header, so the saved file itself tells which token was sent.
      response.end(request.headers.authorization);
    });
    // Port 0 lets the system pick a free one; the address can be read only after listening has
    // begun.
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    apiOrigin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  });
  afterEach(() => {
    // Connections that `fetch` keeps open for reuse could otherwise hold up the closing of the
    // server.
    server.closeAllConnections();
    server.close();
  });

  it('is fetched with the token of the moment after the dialog', async () => {
    onDialog = () => {
      token = 'new';
      return path;
    };
    const answer = await files().save({ url: '/attachments/1', suggestedName: 'a' });
    expect(answer).toEqual({ saved: true, filePath: path });
    expect(readFileSync(path, 'utf8')).toBe('Bearer new');
  });

  // The two break at different stages: a 404 is refused before `saveFile` is called, while the cut
  // one fails after the sibling was opened and must remove it again.
  it.each([
    ['missing', 'Не удалось скачать файл: 404'],
    ['cut', 'terminated'],
  ])('that is %s leaves the old file as it was', async (name, message) => {
    writeFileSync(path, 'old');
    await expect(files().save({ url: `/attachments/${name}`, suggestedName: 'a' })).rejects.toThrow(message);
    expect(readFileSync(path, 'utf8')).toBe('old');
    expect(readdirSync(folder)).toEqual(['photo.jpg']);
  });

  it('is not fetched after a sign-out or a cancelled dialog', async () => {
    onDialog = () => {
      token = null;
      return path;
    };
    const request = { url: '/attachments/1', suggestedName: 'a' };
    await expect(files().save(request)).rejects.toThrow('Нет активной сессии');
    onDialog = () => null;
    expect(await files().save(request)).toEqual({ saved: false });
    expect(readdirSync(folder)).toEqual([]);
  });

  // In order: a foreign origin, a path outside /attachments/, a path that the URL parser turns
  // into /chats before the prefix is compared, and text that is no URL at all.
  it.each(['https://other.example/attachments/1', '/crypto/chats/1', '/attachments/../chats', 'http://'])(
    'cannot lie at %s',
    async (url) => {
      await expect(files().save({ url, suggestedName: 'a' })).rejects.toThrow('Недопустимый адрес вложения');
      // The address is checked before the user is asked for a path.
      expect(dialog).not.toHaveBeenCalled();
    },
  );
});

it('a download of the page is saved where the user chooses, and they hear of one that fails', async () => {
  const platform = new MemoryPlatform(folder);
  platform.dialogs.save = (async () => path) as never;
  const files = new AttachmentFiles({
    platform,
    mainWindow: () => null,
    quitReason: () => null,
  } as unknown as HostContext);
  const downloaded = join(folder, 'downloaded');
  writeFileSync(downloaded, 'a recording');
  await files.saveDownload({ name: 'meeting.mp4', file: Promise.resolve(downloaded) });
  expect(readFileSync(path, 'utf8')).toBe('a recording');

  vi.spyOn(console, 'error').mockImplementation(() => {});
  platform.boxAnswers.push({ button: 0, checkboxChecked: false });
  // The source fails only after a path was chosen, so the user must be told; with a quit reason
  // set, `saveDownload` would return silently.
  await files.saveDownload({ name: 'meeting.mp4', file: Promise.reject(new Error('cut off')) });
  expect(platform.boxes).toEqual(['Файл не сохранён']);
  expect(readFileSync(path, 'utf8')).toBe('a recording');

  // The parent folder doesn't exist, so opening the sibling fails with ENOENT. That is neither
  // EACCES nor EPERM, hence there is no attempt to write in place, and the source is never read.
  platform.dialogs.save = (async () => join(folder, 'unplugged', 'meeting.mp4')) as never;
  platform.boxAnswers.push({ button: 0, checkboxChecked: false });
  await files.saveDownload({ name: 'meeting.mp4', file: Promise.resolve(downloaded) });
  expect(platform.boxes).toHaveLength(2);
  // An open file would keep its room on the disk after its deletion.
  expect(execFileSync('ls', ['-l', `/proc/${process.pid}/fd`], { encoding: 'utf8' })).not.toContain(
    downloaded,
  );
});

it('a quit waits until a download that the user has saved is on the disk', async () => {
  const platform = new MemoryPlatform(folder);
  platform.dialogs.save = (async () => path) as never;
  const onWillQuit = vi.spyOn(platform.app, 'onWillQuit');
  const files = new AttachmentFiles({ platform, mainWindow: () => null } as unknown as HostContext);
  // Replaced at once by the resolver below, as a promise runs its executor synchronously.
  let downloaded = (_path: string) => {};
  const file = new Promise<string>((resolve) => {
    downloaded = resolve;
  });
  void files.saveDownload({ name: 'meeting.mp4', file });
  // The handler is registered after the dialog has answered, so it can't be called straight away.
  await vi.waitFor(() => expect(onWillQuit).toHaveBeenCalled());
  // Plays the quit while the source is still pending: the promise returned here may settle only
  // after the file is written, which the read after `await end` confirms.
  const end = onWillQuit.mock.calls[0]?.[0]();
  writeFileSync(join(folder, 'downloaded'), 'a recording');
  downloaded(join(folder, 'downloaded'));
  await end;
  expect(readFileSync(path, 'utf8')).toBe('a recording');
});

// The scheme and the user information decide; the host and the query are not looked at.
it.each([
  ['https://storage.example/part?X-Amz-Signature=1', true],
  ['http://storage.example/part', false],
  ['https://user@storage.example/part', false],
])('sends parts to %s: %s', (url, allowed) => {
  expect(isAllowedPresignedUploadUrl(new URL(url))).toBe(allowed);
});
