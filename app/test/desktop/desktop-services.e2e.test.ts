/*
 * Checks the services that the desktop application offers its page: viewers, sound, metrics,
 * saving files and uploading parts. Small servers on the local machine play the service and the
 * storage, and each test steers the application through its page and looks at the result in
 * windows, on the disk or in the requests that arrived. Tests that leave the application running
 * share one installation, while those that end it or need their own environment get a fresh one.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { DesktopApi } from '../../src/bridge/desktop-api';
import { Installation, type RunningApplication, waitUntil } from '../support/application';

/** What the tests use of the pages' global scope. */
interface PageScope {
  desktopApi: DesktopApi;
  Audio: new (url: string) => { duration: number; oncanplaythrough: unknown; onerror: unknown };
  /**
   * The tests create `closedStreams` and `frames` themselves, to collect in the page what its
   * callbacks receive.
   */
  closedStreams: string[];
  frames: number[];
  imageViewer: { close(): void };
  streamViewer: { onFrame(callback: (frame: Uint8Array) => void): void };
  document: { querySelector(selector: string): { naturalWidth: number } | null };
}

/**
 * The image viewer's test relies on this picture being 64 pixels wide.
 */
const PICTURE = readFileSync(join(import.meta.dirname, '../../resources/tray-icon.png'));

let installation: Installation;
const servers: Server[] = [];

beforeEach(() => {
  installation = new Installation();
});
afterEach(() => installation.remove());
afterAll(() => {
  for (const server of servers) {
    // A server does not finish closing while a connection is in use, and the endless and silent
    // answers below are never completed.
    server.closeAllConnections();
    server.close();
  }
});

async function listen(server: Server): Promise<number> {
  servers.push(server);
  server.listen(0, '127.0.0.1');
  // The event is emitted only after the current code has run, so listening for it after the call
  // to `listen` does not miss it.
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

/**
 * Every call has its own server and thus its own origin. The default for `place` is evaluated at
 * each call, so it is the installation of the test that is running.
 */
async function startSignedIn(
  serve: (request: IncomingMessage, response: ServerResponse) => void,
  place = installation,
) {
  const port = await listen(createServer(serve));
  const environment = { NADRI_API_ORIGIN: `http://127.0.0.1:${port}` };
  const application = await place.start({ environment });
  await application.api('saveSession', 'access', 'refresh');
  return application;
}

/** The newest page of this file that is still open. */
function viewerPage(application: RunningApplication, file: string): Promise<Page> {
  return waitUntil(`${file} is open`, () =>
    application.page
      .context()
      .pages()
      .findLast((page) => page.url().includes(file) && !page.isClosed()),
  );
}

// The order of these tests matters: the first one finds the image viewer as the second reported
// window, which holds only as long as no other viewer has been opened.
describe('in one run of the application', () => {
  const shared = new Installation();
  let application: RunningApplication;

  beforeAll(async () => {
    application = await startSignedIn((request, response) => {
      // A browser accepts an answer to a request with credentials only if it names the exact
      // origin; a wildcard would not do.
      response.setHeader('Access-Control-Allow-Origin', request.headers.origin ?? '');
      response.setHeader('Access-Control-Allow-Credentials', 'true');
      if (request.headers.authorization !== 'Bearer access') response.statusCode = 401;
      response.end(PICTURE);
    }, shared);
  });
  afterAll(() => shared.remove());

  it('opens the image viewer, hides it, loses its page and opens it again', async () => {
    const images = [{ id: '1', url: '/attachments/1', alt: 'Фото' }];
    // Two things must hold: the page has decoded the picture, whose `naturalWidth` is 0 until
    // then, and the application reports the window as visible. Index 0 is the main window, index 1
    // the viewer.
    const isShown = async () => {
      const page = await viewerPage(application, 'image-viewer.html');
      await waitUntil('the picture is there', () =>
        page.evaluate(() => {
          const { document } = globalThis as unknown as PageScope;
          return document.querySelector('img')?.naturalWidth === 64;
        }),
      );
      await waitUntil('the viewer is on the screen', async () => (await application.report()).windows[1]);
      return page;
    };

    expect(await application.api('openImageViewer', { images, activeIndex: 0 })).toBe(true);
    const page = await isShown();
    await page.evaluate(() => (globalThis as unknown as PageScope).imageViewer.close());
    await waitUntil('the viewer is hidden', async () => !(await application.report()).windows[1]);
    expect(await application.api('openImageViewer', { images, activeIndex: 0 })).toBe(true);
    await isShown();

    // The wait begins before the command, or the event could pass unnoticed. It is set on the page
    // from the first opening, so it also shows that hiding and reopening kept that page.
    const crashed = page.waitForEvent('crash');
    const tools = await page.context().newCDPSession(page);
    // A crashed page may never answer the command, so its failure is ignored.
    tools.send('Page.crash').catch(() => {});
    await crashed;
    // Only the main window is left, so the next opening needs a new one.
    await waitUntil('the window is gone', async () => (await application.report()).windows.length === 1);

    expect(await application.api('openImageViewer', { images, activeIndex: 0 })).toBe(true);
    await isShown();
  });

  it('brings every picture of a stream to its viewer in order, ten a second', async () => {
    const stream = { streamId: 'stream', title: 'Анна', channelName: 'Общий' };
    expect(await application.api('openStreamViewer', stream)).toBe(true);
    const viewer = await viewerPage(application, 'stream-viewer.html');
    // The callback has to be registered in the loaded document; one set earlier would vanish with
    // the blank page.
    await viewer.waitForLoadState();
    await viewer.evaluate(() => {
      const page = globalThis as unknown as PageScope;
      page.frames = [];
      // The first byte is enough, because the sender fills each picture with its number.
      page.streamViewer.onFrame((frame) => page.frames.push(frame[0] as number));
    });

    await application.page.evaluate(async () => {
      const page = globalThis as unknown as PageScope;
      page.closedStreams = [];
      page.desktopApi.onStreamViewerClosed((id) => page.closedStreams.push(id));
      for (let number = 0; number < 20; number++) {
        // Twenty pictures of 200,000 bytes, 100 ms apart, take about two seconds.
        page.desktopApi.sendStreamViewerFrame('stream', new Uint8Array(200_000).fill(number));
        await new Promise((resolve) => setTimeout(resolve, 100));
      }
    });
    const received = () => viewer.evaluate(() => (globalThis as unknown as PageScope).frames);
    await waitUntil('the last picture is there', async () => (await received()).length >= 20);
    // Waiting for at least 20 and then comparing the whole list reveals a picture that is lost,
    // doubled or out of place.
    expect(await received()).toEqual(Array.from({ length: 20 }, (_, number) => number));

    await viewer.close();
    await waitUntil('the page knows that the viewer closed', () =>
      application.page.evaluate(() => (globalThis as unknown as PageScope).closedStreams.includes('stream')),
    );
  });

  it('lets the page play its sounds and tells it what the application uses', async () => {
    const duration = await application.page.evaluate(async () => {
      const page = globalThis as unknown as PageScope;
      const sound = new page.Audio(await page.desktopApi.getNotificationSoundUrl());
      await new Promise((resolve, reject) => {
        sound.oncanplaythrough = resolve;
        // A sound that cannot be loaded rejects the promise, which fails the test at once instead
        // of leaving it waiting.
        sound.onerror = reject;
      });
      return sound.duration;
    });
    expect(duration).toBeGreaterThan(0);
    const { process_cpu_percent: cpu, process_memory_mb: memory } =
      await application.api('getResourceMetrics');
    expect(cpu).toBeGreaterThan(0);
    expect(memory).toBeGreaterThan(100);
    expect((await application.api('getTelemetryDiagnostics')).chromium_version).toMatch(/^\d+\./);
  });
});

it('saves a file whole, and leaves the old one untouched when the application ends on the way', async () => {
  const path = join(installation.folder, 'photo.png');
  // Unfinished downloads lie next to the target under a name ending in `.part`.
  const unfinished = () => readdirSync(installation.folder).filter((name) => name.endsWith('.part'));
  writeFileSync(path, 'old');
  const serve = (request: IncomingMessage, response: ServerResponse) => {
    // Writes without ending the answer, so the download stays under way for as long as the
    // application lives.
    if (request.url === '/attachments/endless') response.write(PICTURE);
    else response.end(PICTURE);
  };
  // Returns in the middle of a save. The dialog's answer is set first, because the save asks for
  // it; the result of the save is ignored, since the application ends before there is one. Bytes
  // on the disk prove that the download has really begun.
  const beginEndlessSave = async (application: RunningApplication) => {
    application.play({ answerSaveDialog: path });
    application.api('saveAttachment', '/attachments/endless', 'photo.png').catch(() => {});
    await waitUntil('the first bytes are on the disk', () =>
      unfinished().some((name) => statSync(join(installation.folder, name)).size > 0),
    );
  };

  let application = await startSignedIn(serve);
  await beginEndlessSave(application);
  await application.quit();
  // An orderly end removes the partial file as well.
  expect(unfinished()).toEqual([]);
  expect(readFileSync(path, 'utf8')).toBe('old');

  application = await startSignedIn(serve);
  await beginEndlessSave(application);
  // A killed process cannot tidy up, so a leftover partial file is allowed here. What counts is
  // that the target still has its old content.
  application.kill();
  await application.ended;
  expect(readFileSync(path, 'utf8')).toBe('old');

  application = await startSignedIn(serve);
  application.play({ answerSaveDialog: path });
  const answer = await application.api('saveAttachment', '/attachments/whole', 'photo.png');
  expect(answer).toEqual({ saved: true, filePath: path });
  expect(readFileSync(path).equals(PICTURE)).toBe(true);
});

it('sends upload parts to the storage, and stops when told to', async () => {
  const [key, cert] = ['key.pem', 'certificate.pem'].map((name) => join(installation.folder, name)) as [
    string,
    string,
  ];
  // Clients compare an address with the alternative names of a certificate, so the IP has to be
  // listed there; the common name alone would not be enough.
  const subject = ['-subj', '/CN=127.0.0.1', '-addext', 'subjectAltName=IP:127.0.0.1'];
  execFileSync(
    'openssl',
    ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-days', '2', '-keyout', key, '-out', cert, ...subject],
    { stdio: 'ignore' },
  );
  const seen: unknown[] = [];
  const storage = createSecureServer(
    { key: readFileSync(key), cert: readFileSync(cert) },
    (request, response) => {
      const { method, url, headers } = request;
      seen.push([method, url, headers['content-length'], headers.authorization]);
      // The body has to be read off, otherwise 'end' never comes and no answer is sent.
      request.resume();
      // Each path is one case: '/refused' answers 403 but still carries an ETag, '/moved' points
      // to '/part', '/silent' never answers, and everything else succeeds. '/moved' has its own
      // ending because no header can be set after `writeHead`.
      if (url === '/refused') response.statusCode = 403;
      if (url === '/moved') response.writeHead(303, { Location: '/part' });
      if (url === '/moved') request.on('end', () => response.end());
      else if (url !== '/silent') request.on('end', () => response.setHeader('ETag', '"abc"').end());
    },
  );
  const address = `https://127.0.0.1:${await listen(storage)}`;
  // Node reads this variable when the process starts, so the certificate must exist before the
  // application does.
  const application = await installation.start({ environment: { NODE_EXTRA_CA_CERTS: cert } });
  // The id is one digit repeated 36 times, so a test can name it again when cancelling. A failure
  // comes back as its message, which lets both outcomes be compared as text.
  const upload = (path: string, number: number) =>
    application.page.evaluate(
      ([url, id]) =>
        (globalThis as unknown as PageScope).desktopApi
          .uploadS3Part(id as string, url as string, new Uint8Array(1000))
          .catch((error: Error) => error.message),
      [address + path, `${number}`.repeat(36)],
    );

  expect(await upload('/part', 1)).toBe('"abc"');
  // The storage gets the exact length and no Authorization header.
  expect(seen).toEqual([['PUT', '/part', '1000', undefined]]);
  expect(await upload('/refused', 2)).toBe('S3 part upload failed with status 403');
  // The redirect is not followed; otherwise the answer would be the ETag of '/part'.
  expect(await upload('/moved', 3)).toBe('S3 part upload failed with status 303');
  const silent = upload('/silent', 4);
  // The silent request is the fourth to arrive. Cancelling before that could stop an upload that
  // had not yet reached the storage.
  await waitUntil('the storage has the part', () => seen.length === 4);
  await application.api('cancelS3Part', '4'.repeat(36));
  expect(await silent).toMatch(/abort/);
});
